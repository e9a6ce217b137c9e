/*
 * Checks a process that offers a chosen selection of another process's inks, its master. A made-up
 * four-ink press with results simple enough to work out by hand shows how a part maps its own ink
 * numbers to the master's and back, and what the master gets for the inks left out. The later
 * groups open the sample library: one prints colours and finds their inks again, the other writes
 * a part to a binary stream and reads it back, whole, cut and altered.
 */
#include "process/tproc_part.h"

#include <gmock/gmock.h>

#include <memory>
#include <sstream>
#include <vector>

#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "process/tprocfac.h"
#include "support/found_inks.h"
#include "support/sample_library.h"
#include "tqor/library.h"

namespace {

using testing::ElementsAre;

// The order matters to the tests below: they name inks by their place here, counted from zero, so
// kInk 3 is Black.
ProcHeader FourInkHeader() {
  ProcHeader header;
  header.name = "Press";
  header.type = "print";
  header.subtype = "a kind";
  header.inks = {{"Cyan", "process"}, {"Magenta", "process"}, {"Yellow", "process"}, {"Black", "process"}};
  header.kInk = 3;
  header.full = 200;
  return header;
}

// Its colours tell the device values: X is cyan, Y magenta, and Z yellow and ten times black.
class Press : public TProc {
 public:
  explicit Press(std::shared_ptr<TLibrary> library) : TProc(std::move(library), FourInkHeader()) {}

  bool IsInkDefined() const override { return true; }
  int DoToXYZ(std::span<const double> device, ColorOut xyz, const ToXYZPar&) const override {
    xyz[0] = device[0];
    xyz[1] = device[1];
    // The factor ten keeps yellow and black apart in one value: Z 11 can come from both at 1,
    // while black at 0.2 with yellow at 1 gives 3.
    xyz[2] = device[2] + 10 * device[3];
    return 0;
  }
  int DoFromXYZ(ColorIn xyz, std::span<double> device, double& quality,
                const FromXYZPar& par) const override {
    // Refused before anything is written, so a test can see whether the caller's values survive a
    // failure.
    if (xyz[0] < 0) return -1;
    const double values[] = {xyz[0], xyz[1], xyz[2], 0.5};
    // An ink that the limits bar gets 1, whatever the colour asks for. Black is a fixed 0.5, as no
    // part of XYZ decides it.
    for (std::size_t i = 0; i < 4; ++i) device[i] = par.limits.Allows(i) ? values[i] : 1;
    // A mark that shows the part hands on the master's quality and does not make up its own.
    quality = 7;
    return 0;
  }
};

class PartProcess : public testing::Test {
 protected:
  const std::shared_ptr<TLibrary> library_ = std::make_shared<TLibrary>("", "");
  const std::shared_ptr<TProc> press_ = std::make_shared<Press>(library_);

  // The numbers are places in the master's list of inks, and their order becomes the order of the
  // part's own inks.
  std::shared_ptr<TProcPart> MakePart(const std::vector<int>& inks) const {
    return std::make_shared<TProcPart>(press_, inks, "Part");
  }
};

TEST_F(PartProcess, HasItsInksAndElseAsksItsMaster) {
  const auto part = MakePart({3, 1});
  EXPECT_EQ(part->GetHeader().inks[0].name, "Black");
  EXPECT_EQ(part->GetHeader().inks[1].name, "Magenta");
  EXPECT_THAT(part->GetHeader().inkIds, ElementsAre(3, 1));
  // The part's own count applies: Black is ink 3 of the press but the first of {3, 1}. With {0, 1}
  // there is no black, hence -1.
  EXPECT_EQ(part->GetKInk(), 0);
  EXPECT_EQ(MakePart({0, 1})->GetKInk(), -1);
  EXPECT_EQ(part->GetName(), "Part");
  EXPECT_EQ(part->GetFileName(), "Press");
  EXPECT_EQ(part->GetSubType(), "partproc");
  EXPECT_EQ(part->GetBaseProc(), press_);
  EXPECT_TRUE(part->IsPartProc());
  EXPECT_TRUE(part->IsInkDefined());
  EXPECT_TRUE(part->IsPrintProc());
  EXPECT_FALSE(part->IsICCProc());
}

TEST_F(PartProcess, PrintsItsInksAlone) {
  const auto part = MakePart({3, 1});
  std::array<double, 6> xyz{};
  // Two colours of two inks each, black before magenta. The inks left out reach the master as 1,
  // so the first colour is printed as {1, 0.7, 1, 0.2}, with Z = 1 + 10 * 0.2 = 3, and the second
  // as {1, 0.5, 1, 0}, with Z = 1.
  EXPECT_EQ(part->ToXYZ(std::vector{0.2, 0.7, 0.0, 0.5}, xyz, {}), 0);
  EXPECT_THAT(xyz, ElementsAre(1, 0.7, 1 + 2.0, 1, 0.5, 1));

  std::vector<double> device(2);
  double quality = 0;
  EXPECT_EQ(part->FromXYZOneInit(std::array{0.1, 0.2, 0.3}, device, quality, {}), 0);
  // The press answers {0.1, 0.2, 0.3, 0.5}; the part picks ink 3, then ink 1.
  EXPECT_THAT(device, ElementsAre(0.5, 0.2));
  EXPECT_EQ(quality, 7);
  EXPECT_EQ(part->FromXYZOneInit(std::array{-1.0, 0.2, 0.3}, device, quality, {}), -1);
  // The negative X made the master fail, so the values of the call before must still stand.
  EXPECT_THAT(device, ElementsAre(0.5, 0.2)) << "untouched";
}

TEST_F(PartProcess, OfAPartHasTheSameMaster) {
  // Ink 1 of the part {3, 1} is magenta, which is ink 1 of the press as well. The numbers are
  // resolved down to the press, so black is left out again and counts as 1: Z = 1 + 10 * 1 = 11.
  const auto part = std::make_shared<TProcPart>(MakePart({3, 1}), std::vector{1}, "Smaller");
  EXPECT_EQ(part->GetBaseProc(), press_);
  std::array<double, 3> xyz{};
  EXPECT_EQ(part->DoToXYZ(std::vector{0.7}, xyz, {}), 0);
  EXPECT_THAT(xyz, ElementsAre(1, 0.7, 11));
}

TEST_F(PartProcess, TellsItsMasterWhichInksTheCallerMeans) {
  const auto part = MakePart({0, 3, 1, 2});
  std::vector<double> device(4);
  double quality;
  // The mask counts in the part's order, cyan, black, magenta, yellow, so it bars magenta. Handed
  // on unchanged it would bar the master's ink 2, yellow, and give {0.1, 0.5, 0.2, 1}.
  part->DoFromXYZ(std::array{0.1, 0.2, 0.3}, device, quality,
                  {.limits = {.mask = {true, true, false, true}}});
  EXPECT_THAT(device, ElementsAre(0.1, 0.5, 1, 0.3));
}

TEST_F(PartProcess, ConvertsNothingWithoutItsMaster) {
  // Made from a header alone, a part has inks but nobody to ask. Conversions and loading then fail
  // with -1, and it names itself as its base.
  const auto part = std::make_shared<TProcPart>(library_, FourInkHeader());
  std::array<double, 3> xyz{};
  std::vector<double> device(4);
  double quality;
  EXPECT_EQ(part->ToXYZOneInit(device, xyz, {}), -1);
  EXPECT_EQ(part->FromXYZOneInit(xyz, device, quality, {}), -1);
  EXPECT_EQ(part->Load(), -1);
  EXPECT_FALSE(part->IsInkDefined());
  EXPECT_EQ(part->GetBaseProc(), part);
}

// ---- inks for colours ----

TEST(PartOfAPress, FindsTheInksOfWhatItPrints) {
  const auto opened = TQor_Init(SampleLibrary().string());
  const auto processes = opened->Get()->GetProcFac();
  const auto database = opened->Get()->GetInkDatabase();
  auto inks = database->GetInks("process");
  // Put behind the process inks, so that the unified process has an ink from another book, which
  // the case {4, 2} is meant to include.
  inks.push_back(database->GetInks("ClassicColors").front());
  // This one finds no inks itself.
  const auto unified = processes->MakeUnifiedProc(
      {.inks = inks, .base = processes->MakeProc("ISOCoated_v2_eci.icc"), .kInk = 3});
  const struct {
    std::string process;
    std::vector<int> inks;
  } cases[] = {{"ISOCoated_v2_eci.icc", {3, 1}},
               {"Seven inks.icc", {0, 1, 2, 3}},
               {unified->GetName(), {0, 1, 2, 3}},
               {unified->GetName(), {4, 2}}};
  for (const auto& [process, numbers] : cases) {
    // The first number tells the two cases of the unified process apart, 0 and 4.
    SCOPED_TRACE(process + " " + std::to_string(numbers[0]));
    const Missed missed = PrintThereAndBack(*processes->MakeProc(process, numbers), {});
    EXPECT_LT(missed.average, 0.05);
    EXPECT_LT(missed.nearlyWorst, 0.5);
  }
}

// ---- streams ----

class PartProcessStream : public testing::Test {
 protected:
  const std::shared_ptr<TQorLibrary> opened_ = TQor_Init(SampleLibrary().string());
  const std::shared_ptr<TLibrary> library_ = opened_->Get();
  // Comes from the same library that reads the streams, so the tests can compare masters by
  // pointer.
  const std::shared_ptr<TProc> press_ = library_->GetProcFac()->MakeProc("Uncoated press.icc");

  static std::string Write(TProc& proc) {
    std::ostringstream out;
    EXPECT_TRUE(proc.ForBinaryStream(out));
    return out.str();
  }

  std::shared_ptr<TProcPart> Read(const std::string& bytes) const {
    const auto part = std::make_shared<TProcPart>(library_);
    std::istringstream in(bytes);
    part->FromBinaryStream(in);
    // Checked on each read: the stream is left in a failed state exactly when the part has an
    // error code.
    EXPECT_EQ(in.fail(), part->GetErrorCode() != 0);
    return part;
  }
};

TEST_F(PartProcessStream, BringsTheMasterAndFindsItsInksThere) {
  TProcPart written(press_, std::array{3, 1}, "Part");
  const auto read = Read(Write(written));
  EXPECT_EQ(read->GetErrorCode(), 0);
  EXPECT_EQ(read->GetBaseProc(), press_) << "the library has it already";
  EXPECT_THAT(read->GetHeader().inkIds, ElementsAre(3, 1));
  // Black, ink 3 of the press, comes first in the part.
  EXPECT_EQ(read->GetKInk(), 0);
  const std::vector device = {0.2, 0.7};
  std::array<double, 3> before{}, after{};
  EXPECT_EQ(written.ToXYZOneInit(device, before, {}), 0);
  EXPECT_EQ(read->ToXYZOneInit(device, after, {}), 0);
  EXPECT_EQ(before, after);
}

TEST_F(PartProcessStream, FailsWithoutASoundMaster) {
  TProcPart part(press_, std::array{3, 1}, "Part");
  const std::string whole = Write(part);
  // Nothing at all, the end just before the master, the middle, and a single byte too few: each
  // must give error 2.
  for (const std::size_t size :
       {std::size_t{0}, whole.find("procmaster"), whole.size() / 2, whole.size() - 1})
    EXPECT_EQ(Read(whole.substr(0, size))->GetErrorCode(), 2) << size;

  const auto replaced = [&](std::string_view text, std::string_view by) {
    // Works on a fresh copy each time, so the changes do not add up, and changes the first match.
    // Should the text no longer occur in the stream, replace throws at npos and the test does not
    // pass by accident.
    return std::string(whole).replace(whole.find(text), text.size(), by);
  };
  EXPECT_EQ(Read(replaced("partproc", "inkproc"))->GetErrorCode(), 2);
  EXPECT_EQ(Read(replaced("magenta", "orange"))->GetErrorCode(), 2) << "no ink of the master";
  // The stored number of the black ink does not count; it is found anew from the master's inks.
  EXPECT_EQ(Read(replaced("kink 0", "kink 9"))->GetKInk(), 0) << "the master knows";

  // Parts in parts: a master is none.
  const std::string start =
      whole.substr(0, whole.find("procmaster") + std::string_view("procmaster ").size());
  std::string nested;
  // Each start ends right behind the word that announces a master, so the next one stands where
  // the master is expected. A reader that descended into each would nest 100000 calls and could
  // exhaust the stack; it has to refuse a part as a master.
  for (int depth = 0; depth < 100000; ++depth) nested += start;
  EXPECT_EQ(Read(nested)->GetErrorCode(), 2);
}

}  // namespace
