/*
 * Checks the processes that take their colours from a measured chart, for presses, or from a
 * screen description, for monitors. Each test works on its own copy of the sample library and
 * reopens it where it matters what was really stored. Conversions are compared with the model
 * press that can be measured, and with themselves there and back. Further tests copy and remove
 * processes with their files, deal with charts that are incomplete, and read exported streams,
 * whole, cut and damaged.
 */
#include "process/tproc_xyzdev.h"

#include <gmock/gmock.h>

#include <boost/filesystem/operations.hpp>
#include <cmath>
#include <random>
#include <sstream>

#include "colourdb/sfm_mon.h"
#include "ink/tink.h"
#include "library/tlibrary.h"
#include "platform/streams/raw_numbers.h"
#include "platform/text/messages.h"
#include "process/tprocfac.h"
#include "support/measurements.h"
#include "support/sample_library.h"
#include "tqor/inkdatabase.h"
#include "tqor/library.h"

namespace {

using testing::Contains;
using testing::Field;
using Colour = std::array<double, 3>;

double Distance(std::span<const double> a, std::span<const double> b) {
  return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
}

std::vector<double> ToLab(TProc& proc, const std::vector<double>& device) {
  // The device values lie one colour after another, so their number divided by the inks is the
  // number of colours, with three Lab values for each.
  std::vector<double> labs(device.size() / proc.GetNrInks() * 3);
  EXPECT_EQ(proc.ToLab(device, labs, {}), 0);
  return labs;
}

std::vector<double> FromLab(TProc& proc, const std::vector<double>& labs, std::vector<double>& quality) {
  std::vector<double> device(labs.size() / 3 * proc.GetNrInks());
  // One quality for each colour, not for each device value.
  quality.resize(labs.size() / 3);
  EXPECT_EQ(proc.FromLab(labs, device, quality, TQor::RenderingIntent::Absolute, TProc::FromXYZPar{}), 0);
  return device;
}

std::string HashOf(TProc& proc) {
  // Starts as failed, so a call that does not set it counts as a failure.
  bool failed = true;
  const std::string hash = proc.GetContentHash(failed);
  return failed ? "" : hash;
}

class OlderPresses : public testing::Test {
 protected:
  void Reopen() {
    // Drops the old library before the new one is opened; the assignment alone would hold both for
    // a moment.
    opened_.reset();
    opened_ = TQor_Init(sample_.root.string());
    factory_ = opened_->Get()->GetProcFac();
  }
  void SetUp() override { Reopen(); }

  // Declared first and so destroyed last, after the library that works in it.
  const SampleCopy sample_;
  std::shared_ptr<TQorLibrary> opened_;
  std::shared_ptr<TProcFac> factory_;
};

TEST_F(OlderPresses, ConvertBothWays) {
  constexpr int kColours = 3000;
  const struct {
    const char* name;
    // Limits for the Lab distance after a round trip. The four-ink press has to be searched for a
    // match and gets more room than the screen.
    double mean, worst;
  } cases[] = {{"crom_offs", 0.01, 0.3}, {"calibrator", 1e-6, 0.001}};
  // A fixed seed, so that each run tries the same colours and a failure can be repeated.
  std::mt19937 random(1);
  std::uniform_real_distribution<double> anyValue(0, 1);
  for (const auto& [name, mean, worst] : cases) {
    const auto proc = factory_->MakeProc(name);
    ASSERT_TRUE(proc);
    EXPECT_TRUE(proc->IsXYZDevProc());
    std::vector<double> device(kColours * proc->GetNrInks()), quality;
    std::ranges::generate(device, [&] { return anyValue(random); });
    // Compares colours and not device values: with four inks different mixtures can print the same
    // colour, so the inks found need not be those that were drawn.
    const auto labs = ToLab(*proc, device), back = ToLab(*proc, FromLab(*proc, labs, quality));
    double sum = 0;
    for (std::size_t i = 0; i < labs.size(); i += 3) {
      const double missed = Distance({&labs[i], 3}, {&back[i], 3});
      EXPECT_LT(missed, worst);
      sum += missed;
    }
    EXPECT_LT(sum / kColours, mean) << name;
    // The colours were made by the process itself, so it can reach them. A negative quality would
    // say it cannot, as for the screen further down.
    EXPECT_GE(std::ranges::min(quality), 0) << name;
  }
}

TEST_F(OlderPresses, PrintLikeTheMeasuredPress) {
  const Press press("cmyk");
  const auto proc = factory_->MakeProc("crom_offs");
  for (int solids = 0; solids < 16; ++solids) {
    std::vector<double> device(4);
    // Each bit of the number stands for one ink, and 0 is full ink, 1 none. Solids 5, binary 0101,
    // gives {0, 1, 0, 1}: the first and third ink in full.
    for (int ink = 0; ink < 4; ++ink) device[ink] = solids >> ink & 1 ? 0 : 1;
    EXPECT_LT(Distance(ToLab(*proc, device), press.Lab(device)), 0.01) << solids;
  }
  for (int ink = 0; ink < 4; ++ink)
    for (int step = 0; step <= 20; ++step) {
      // One ink at a time goes from full to none in steps of 0.05 while the others stay off. Steps
      // between the measured solids may miss by 0.1 instead of 0.01.
      std::vector device(4, 1.0);
      device[ink] = step / 20.0;
      EXPECT_LT(Distance(ToLab(*proc, device), press.Lab(device)), 0.1) << ink << ' ' << step;
    }
  // Each ink has 21 levels, from 1 down to 0. They are compared exactly, so they are computed here
  // as 1 - i / 20.0 and not by adding up steps.
  EXPECT_EQ(proc->DoGetGridCombinations(), std::vector(4, [] {
              std::vector<double> levels;
              for (int i = 0; i < 21; ++i) levels.push_back(1 - i / 20.0);
              return levels;
            }()));
}

TEST_F(OlderPresses, ShowInksOnAScreen) {
  const auto screen = factory_->MakeProc("calibrator");
  std::vector<double> quality;
  // A green too strong for the screen. The nearest colour shown must keep the lightness, and the
  // negative quality tells that the colour was not met.
  const std::vector<double> beyond{60, -70, 0}, shown = ToLab(*screen, FromLab(*screen, beyond, quality));
  EXPECT_NEAR(shown[0], beyond[0], 0.01);
  EXPECT_LT(quality[0], 0);

  const auto magenta = TIDB_GetInk(opened_, "process", "Magenta")
                           ->GetValue("calibrator", {.intent = TQor::RenderingIntent::Relative});
  ASSERT_TRUE(magenta);
  // Magenta on the screen takes much of the first channel and little of the second.
  EXPECT_GT(magenta->values[0], 0.7);
  EXPECT_LT(magenta->values[1], 0.3);
}

TEST_F(OlderPresses, OutliveTheirLibrary) {
  // File names escape some characters by their hexadecimal code: a blank is ~20 and a dot ~2e, so
  // "Press 1.5" becomes Press~201~2e5, while the equals sign stays.
  const struct {
    const char *name, *copy, *file;
    std::vector<double> device;
  } cases[] = {{"crom_offs", "Press 1.5", "w/cmn/Press~201~2e5.meas", {0.3, 0.5, 0.7, 0.9}},
               {"calibrator", "gamma=1 screen", "w/cmn/gamma=1~20screen.mon", {0.3, 0.5, 0.7}}};
  for (const auto& [name, copy, file, device] : cases) {
    SCOPED_TRACE(name);
    const auto lab = ToLab(*factory_->MakeProc(name), device);
    // Taken before copying and reopening, as the yardstick for the copy and for the original
    // afterwards.
    const std::string hash = HashOf(*factory_->MakeProc(name));
    EXPECT_EQ(factory_->ProcCopy(name, copy, false), 0);
    Reopen();
    const auto proc = factory_->MakeProc(copy);
    ASSERT_TRUE(proc);
    EXPECT_EQ(ToLab(*proc, device), lab);
    EXPECT_EQ(HashOf(*proc), hash);
    // Copying must not have changed the original.
    EXPECT_EQ(HashOf(*factory_->MakeProc(name)), hash);

    EXPECT_TRUE(fs::exists(sample_.root / file));
    // The test still holds the process, so removal has to be told to include one in use. The file
    // goes as well.
    EXPECT_EQ(factory_->RemoveProc(copy, TProcFac::InUse::removeToo), 0);
    EXPECT_FALSE(fs::exists(sample_.root / file));
    EXPECT_EQ(ToLab(*proc, device), lab) << "whoever holds it goes on";
  }
  // The next start would give the engine's own screen.
  EXPECT_EQ(factory_->ProcCopy("calibrator", "Default", true), -1);
}

// Their index tells no kind, and people name the files of screens as they like.
TEST_F(OlderPresses, AreKnownByTheirTypeAlone) {
  const fs::path folder = sample_.root / "w/cmn";
  // No subtype is given, so type=print and type=mon are what tells a chart from a screen
  // description.
  ASSERT_TRUE(SaveFile(folder / "zelqor_proc.res",
                       "[proc_global]\n[proc_Old]\ntype=print\nnrinks=3\n"
                       "[proc_Office~20screen]\ntype=mon\nnrinks=3\n"));
  ASSERT_TRUE(SaveFile(folder / "Old.meas", Measure(Press("cmy"), ChartFor(Press("cmy"), 5))));
  ASSERT_TRUE(
      SaveFile(folder / "Office screen.mon", FormatMonitor(*FindKnownMonitor("lpmonitor"), "Office")));
  Reopen();
  // With the values at 1 a press shows its bare paper, about L 95, and a screen its white, L 100.
  // Mistaking one kind for the other would miss by more than the 1 allowed.
  const std::pair<const char*, double> cases[] = {{"Old", 95}, {"Office screen", 100}};
  for (const auto& [name, lightness] : cases) {
    const auto proc = factory_->MakeProc(name);
    ASSERT_TRUE(proc) << name;
    EXPECT_TRUE(proc->IsXYZDevProc());
    EXPECT_NEAR(ToLab(*proc, {1, 1, 1})[0], lightness, 1) << name;
  }
}

TEST_F(OlderPresses, WithoutAWholeChartKeepTheirKind) {
  const std::string file = Measure(Press("cmyk"), ChartFor(Press("cmyk")));
  const fs::path path = sample_.root / "w/cmn/begun.meas";
  // The first 2000 bytes alone: a chart that was begun but not finished.
  ASSERT_TRUE(SaveFile(path, file.substr(0, 2000)));
  ProcHeader header = MakeHeaderOfKind("print", "xyzdevproc");
  header.name = "begun";
  header.inks.resize(4);
  header.isComplete = false;
  ASSERT_EQ(factory_->AddProc(header), 0);
  ASSERT_EQ(factory_->Flush(), 0);
  Reopen();
  auto proc = factory_->MakeProc("begun");
  ASSERT_TRUE(proc);
  // The kind comes from the index and holds without usable measurements, but converting, copying
  // and exporting must each fail with -1.
  EXPECT_TRUE(proc->IsXYZDevProc());
  Colour lab;
  EXPECT_EQ(proc->ToLab(std::vector(4, 1.0), lab, {}), -1);
  EXPECT_EQ(factory_->ProcCopy("begun", "copy", false), -1);
  std::ostringstream out;
  EXPECT_EQ(proc->Export(out, {}), -1);
  // Let go first, because the removal below does not ask to include a process in use.
  proc.reset();
  EXPECT_EQ(factory_->RemoveProc("begun"), 0);
  EXPECT_FALSE(fs::exists(path));
}

// ---- streams ----

class OlderPressStreams : public OlderPresses {
 protected:
  std::string StreamOf(std::string_view name) {
    std::ostringstream out;
    EXPECT_EQ(factory_->MakeProc(name)->Export(out, {}), 0);
    return out.str();
  }
  // Whether the stream is a process; that converts.
  bool Reads(const std::string& stream) {
    std::istringstream in(stream);
    // The stream may be damaged, so no process is a fair answer. One that is returned must
    // convert, whatever the stream held.
    const auto proc = factory_->MakeProcFromBinaryStream(in, "read", IfExists::Refuse);
    if (!proc) return false;
    Colour lab;
    EXPECT_EQ(proc->ToLab(std::vector(proc->GetNrInks(), 0.5), lab, {}), 0);
    // One check covers the three values: infinity or NaN in any of them makes the sum infinite or
    // NaN too.
    EXPECT_TRUE(std::isfinite(lab[0] + lab[1] + lab[2]));
    return true;
  }
};

TEST_F(OlderPressStreams, ReadBackWhole) {
  for (const char* const name : {"crom_offs", "calibrator"}) {
    std::istringstream in(StreamOf(name));
    const auto proc = factory_->MakeProcFromBinaryStream(in, "Read", IfExists::Refuse);
    ASSERT_TRUE(proc);
    EXPECT_EQ(proc->GetName(), "Read");
    // The process now has another name than the one exported, so equal hashes also show that the
    // name is no part of the content.
    EXPECT_EQ(HashOf(*proc), HashOf(*factory_->MakeProc(name)));
    const std::vector<double> device(proc->GetNrInks(), 0.4);
    EXPECT_EQ(ToLab(*proc, device), ToLab(*factory_->MakeProc(name), device));
  }
}

TEST_F(OlderPressStreams, AreRefusedWhenTheyAreCutOrDamaged) {
  for (const char* const name : {"crom_offs", "calibrator"}) {
    const std::string stream = StreamOf(name);
    // Tries each length short of the whole, from nothing up to one byte too few.
    for (std::size_t size = 0; size < stream.size(); ++size)
      EXPECT_FALSE(Reads(stream.substr(0, size))) << size;
    std::mt19937 random(1);
    for (int i = 0; i < 3000; ++i) {
      std::string changed = stream;
      // Flips a single bit, going through the eight in turn: i = 10 flips bit 2, so the byte is
      // combined with 4.
      changed[random() % stream.size()] ^= static_cast<char>(1 << i % 8);
      // The answer is left open, since some flipped bits still give a valid process. Reads itself
      // checks that such a process converts to finite values.
      Reads(changed);
    }
    // Skips the nine characters of the word and its blank to reach the raw number behind it, the
    // size of the block.
    const std::size_t place = stream.find("binblock ") + 9;
    // An empty block, a negative size and one beyond a million have to be turned down for their
    // size, with the message of a bad format.
    for (const int size : {0, -1, 1'000'001}) {
      std::string changed = stream;
      StoreRaw(&changed[place], size);
      TakeMessages();
      EXPECT_FALSE(Reads(changed));
      EXPECT_THAT(TakeMessages(), Contains(Field(&LoggedMessage::text,
                                                 "TProcXYZDev::FromBinaryStream : Invalid file format")));
    }
  }
}

}  // namespace
