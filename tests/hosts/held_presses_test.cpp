/*
 * Checks what becomes of a TProc pointer that a host keeps while the stored press of that name is
 * replaced or removed. The fixture opens two library handles on one folder: library is the host,
 * other plays another program, and TQor_Synchronize brings other's changes into library. Helpers
 * store one variant of a press and then a different one under the same name. The tests compare
 * colours, printed bytes, weak pointers, file state and notes with what they expect after the
 * change, often asking a freshly opened handle too.
 */
#include <gtest/gtest.h>

#include <array>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "support/charts.h"
#include "support/sample_library.h"
#include "tqor/cgats.h"
#include "tqor/devicelink.h"
#include "tqor/inkdatabase.h"
#include "tqor/measured.h"
#include "tqor/messages.h"
#include "tqor/process.h"
#include "tqor/strategy.h"
#include "tqor/strategy_jobs.h"
#include "tqor/tqor_db.h"

// What becomes of a press that a host holds, and of its notes on it, when others save and remove presses.

namespace {

using Library = std::shared_ptr<TQorLibrary>;
using Press = std::shared_ptr<TProc>;

constexpr const char *kCoated = "ISOCoated_v2_eci.icc", *kUncoated = "Uncoated press.icc";

// A device value of 0 is full ink, so this is the colour with all inks at once. A failed
// conversion gives an empty vector, which callers must rule out before they compare two results.
// Four values suffice for presses of up to four inks.
std::vector<double> SolidOf(const Press& press) {
  const std::array<double, 4> device{};
  std::vector<double> lab(3);
  return TQor_ProcToLAB(press, false, device.data(), lab.data(), nullptr, 1) == 0 ? lab
                                                                                  : std::vector<double>();
}

bool PutProfile(const Library& library, bool isSecond) {
  return TQorDB_ProcCopy(library, isSecond ? kUncoated : kCoated, "Press.icc", true) == 0;
}

bool PutInkPress(const Library& library, bool isSecond) {
  std::vector<std::shared_ptr<TInk>> inks{TIDB_GetInk(library, "process", "Cyan")};
  if (isSecond) inks.push_back(TIDB_GetInk(library, "process", "Yellow"));
  const auto press = TQor_ProcNew(library, inks, -1, "", nullptr, 0, nullptr, true);
  return TQor_ProcSave(press, "Ink press", true, nullptr, nullptr) == 0;
}

// Of two kinds, whose files have other extensions.
bool PutMeasuredPress(const Library& library, bool isSecond) {
  return TQorDB_ProcCopy(library, isSecond ? "crom_offs" : "Sample press", "Measured press", true) == 0;
}

// A chart of these inks, or a profile.
bool Put(const Library& library, const char* name, const std::string& source, double gain) {
  if (source.ends_with(".icc")) return TQorDB_ProcCopy(library, source.c_str(), name, true) == 0;
  const TemporaryFolder folder;
  const fs::path file = folder.Path() / "chart.txt";
  // The leading :: picks the Press class of the support headers, as plain Press is the alias for a
  // pointer to TProc here. Another gain gives the same inks other colours.
  const ::Press press(source, {.gain = gain});
  return SaveFile(file, WriteFile(Measure(press, SmallChart(source)), {.inks = source})) &&
         TQor_ProcNewImportCGATS(library, TQor_CGATSOpen(file.c_str()), false, name, true);
}

// By the names of its inks; empty when it tells none.
std::map<std::string, std::vector<int>> SolidsOf(const Press& press) {
  std::map<std::string, std::vector<int>> solids;
  const auto inks = TQor_ProcGetInkInfo(press);
  for (std::size_t ink = 0; ink < inks.size(); ++ink) {
    // 1 is no ink, so one channel at 0 gives the solid of a single ink: the second of four is
    // asked for with 1, 0, 1, 1.
    std::vector<double> device(inks.size(), 1.0), lab(3);
    device[ink] = 0;
    if (TQor_ProcToLAB(press, false, device.data(), lab.data(), nullptr, 1) != 0) return {};
    // The doubles lose their fractions here, 53.9 becoming 53. Keys by name make the order of the
    // inks irrelevant when two presses are compared.
    solids[inks[ink].GetInkName()] = {lab.begin(), lab.end()};
  }
  return solids;
}

class HeldPresses : public testing::Test {
 protected:
  Library OpenAnew() const { return TQor_Init(sample.root.string(), "", nullptr, false, true); }

  // Must come before the libraries, which open its folder while they are initialised. Members are
  // destroyed in reverse order, so the handles let go before the sample does.
  const SampleCopy sample;
  const Library library = OpenAnew(), other = OpenAnew();
};

TEST_F(HeldPresses, StayAsTheyAreAndAreSavedAsThat) {
  constexpr struct {
    const char* name;
    bool (*put)(const Library& library, bool isSecond);
  } kPresses[] = {
      {"Press.icc", PutProfile}, {"Ink press", PutInkPress}, {"Measured press", PutMeasuredPress}};
  for (const auto& [press, put] : kPresses) {
    const std::pair<const char*, std::function<bool()>> cases[] = {
        {"replaced", [&] { return put(library, true); }},
        {"replaced by another program", [&] { return put(other, true); }},
        {"replaced, and taken over",
         [&] {
           return put(other, true) && TQor_Synchronize(library) == TQor::SynchronizationResult::Synchronized;
         }},
        {"removed", [&] { return TQorDB_ProcRem(library, press, true) == 0; }},
    };
    for (const auto& [what, change] : cases) {
      SCOPED_TRACE(std::string(press) + ", " + what);
      // Puts the first variant back, since the case before has left the second one.
      ASSERT_TRUE(put(library, false));
      const Press held = TQor_ProcDBNew(library, press);
      const auto solid = SolidOf(held);
      ASSERT_FALSE(solid.empty());
      ASSERT_TRUE(change());
      // Neither answer is fixed, as it depends on the change. What counts is that a press calls
      // itself the database's exactly when a lookup by its name still returns that very pointer.
      EXPECT_EQ(TQor_ProcIsDatabaseProc(held), TQor_ProcDBNew(library, press) == held);
      const std::string backup = std::string("Backup of ") + press;
      EXPECT_EQ(TQor_ProcSave(held, backup.c_str(), true, nullptr, nullptr), 0);
      EXPECT_EQ(SolidOf(held), solid);
      EXPECT_EQ(SolidOf(TQor_ProcDBNew(library, backup.c_str())), solid);
      EXPECT_EQ(SolidOf(TQor_ProcDBNew(OpenAnew(), backup.c_str())), solid);
      TQor_Synchronize(library);
    }
  }
}

// With its tables, which take up to 70 MB.
TEST_F(HeldPresses, GoOnceJobsPrintOnTheNextOne) {
  ASSERT_TRUE(Put(library, "Press", "cmykog", 0.1));
  const auto strategy =
      TQor_ColTransfNew(library, TQor::ColTransfType::Orlend, "dorvu", kCoated, "Press", {});
  // Starts and ends a job without converting a pixel, and returns a weak pointer so that the test
  // itself doesn't keep the press alive.
  const auto print = [&] {
    EXPECT_EQ(TQor_ColTransfInitConvert(strategy, TQor_ProcGetInks(TQor_ProcDBNew(library, kCoated))), 0);
    EXPECT_EQ(TQor_ColTransfEndConvert(strategy), 0);
    return std::weak_ptr(TQor_ProcDBNew(library, "Press"));
  };
  for (const Library& changer : {library, other}) {
    const auto former = print();
    ASSERT_TRUE(Put(changer, "Press", "cmykog", changer == other ? 0.3 : 0.2));
    TQor_Synchronize(library);
    // The strategy may hold the former press until this next job begins, so the pointer is tested
    // after it. Expired means that no shared pointer owns that press any more, neither in the
    // library nor in the strategy.
    print();
    EXPECT_TRUE(former.expired()) << (changer == other ? "after another program's change" : "");
  }
}

// The tables of a stored device link take seconds to make as a whole.
TEST_F(HeldPresses, GiveWayWithoutDelayingTheNextJob) {
  ASSERT_TRUE(Put(library, "Press", "cmykog", 0.1));
  const auto link = TQor_ProcLinkNew(library, "dorvu", TQor_ProcDBNew(library, "srgb.icc"),
                                     TQor_ProcDBNew(library, "Press"), {.inNoInk = 255, .inSolid = 0});
  ASSERT_EQ(TQor_ProcLinkSetName(link, "Pictures"), 0);
  ASSERT_EQ(TQor_ProcLinkSaveInDB(link, 0), 0);
  const fs::path file = sample.root / "w/dorvu/Pictures.mcdl";
  const auto print = [](const Library& where) {
    const std::array<std::uint8_t, 6> page{200, 100, 50, 20, 230, 90};
    std::array<std::uint8_t, 12> printed{};
    const auto stored = TQor_ProcLinkDBNew(where, "dorvu", "Pictures", 255, 0);
    EXPECT_EQ(TQor_ProcLinkConvertAligned(stored, page.data(), 3, printed.data(), 6, 2), 0);
    return printed;
  };
  const auto before = GetFileState(file);
  ASSERT_TRUE(before);
  const auto former = print(library);
  ASSERT_TRUE(Put(other, "Press", "cmykog", 0.3));
  TQor_Synchronize(library);
  const auto now = print(library);
  EXPECT_NE(now, former);
  // The printed bytes follow the new press although the file of the stored link is still the same.
  EXPECT_EQ(GetFileState(file), before);
  EXPECT_EQ(print(OpenAnew()), now);
}

// A program that hasn't used its press yet knows no more than the inks.
TEST_F(HeldPresses, NeverPrintWithOneInkInThePlaceOfAnother) {
  // The same inks in another order can still be matched by name. With one ink more, or one
  // exchanged for another, a press that was opened before the change has to refuse.
  constexpr struct {
    const char *name, *before, *now, *refusal;  // null: it prints
  } kCases[] = {
      {"Measured press", "cmykog", "cmykgo", nullptr},
      {"Measured press", "cmykog", "cmykogv", "was measured anew by another program"},
      {"Measured press", "cmykog", "cmykov", "was measured anew by another program"},
      {"Press.icc", "Seven inks.icc", kCoated, "was replaced by another program"},
  };
  for (const auto& [name, before, now, refusal] : kCases)
    for (const bool isTakenOver : {false, true}) {
      SCOPED_TRACE(std::string(before) + " to " + now + (isTakenOver ? ", taken over" : ""));
      ASSERT_TRUE(Put(other, name, before, 0.1));
      TQor_Synchronize(library);
      const Press held = TQor_ProcDBNew(library, name);
      const auto strategy =
          TQor_ColTransfNew(library, TQor::ColTransfType::Classic, "dorvu", kCoated, name, {});
      ASSERT_TRUE(Put(other, name, now, 0.2));
      if (isTakenOver) TQor_Synchronize(library);

      const auto present = SolidsOf(TQor_ProcDBNew(other, name));
      ASSERT_FALSE(present.empty());
      TQor_TakeMessages();
      // A refused press tells no solids at all, while an accepted one tells those of the new
      // measurement, not of the one it was opened with.
      EXPECT_EQ(SolidsOf(held), refusal ? decltype(present)() : present);
      EXPECT_EQ(TQor_TakeMessages().find(refusal ? refusal : "") != std::string::npos, true);

      const std::vector inks{TIDB_GetInk(library, "process", "Cyan")};
      // The strategy knows its press by name, so after the take-over it prints with the new one
      // even where held still refuses.
      const bool prints = isTakenOver || !refusal;
      EXPECT_EQ(TQor_ColTransfInitConvert(strategy, inks) == 0, prints);
      const std::string error = TQor_ColTransfGetError(strategy);
      // When prints is false there is a refusal, so find never gets a null pointer.
      EXPECT_TRUE(prints || error.find(refusal) != std::string::npos) << error;
      TQor_ColTransfEndConvert(strategy);
      TQor_Synchronize(library);
      EXPECT_EQ(SolidsOf(TQor_ProcDBNew(library, name)), present);
    }
}

TEST_F(HeldPresses, HaveNotesThatUndoNothingOfOthers) {
  // inks is the number that the database tells afterwards, 0 for a press that is gone. The note
  // survives where the press itself has stayed, and there the note of the other program must be
  // kept as well.
  const struct {
    const char* what;
    std::function<bool()> change;
    int inks;
    bool keepsNote;
  } cases[] = {
      {"replaced", [&] { return PutInkPress(other, true); }, 2, false},
      {"removed", [&] { return TQorDB_ProcRem(other, "Ink press", true) == 0; }, 0, false},
      {"noted on by others, too",
       [&] {
         return TQor_ProcSetOrlendID(TQor_ProcDBNew(other, "Ink press"), "id 7") == 0 &&
                TQorDB_ProcFlush(other) == 0;
       },
       1, true},
  };
  for (const bool flushesFirst : {false, true})
    for (const auto& [what, change, inks, keepsNote] : cases) {
      SCOPED_TRACE(std::string(what) + (flushesFirst ? ", flushed" : ""));
      ASSERT_TRUE(PutInkPress(library, false));
      TQor_Synchronize(other);
      ASSERT_EQ(TQor_ProcSetInkType(TQor_ProcDBNew(library, "Ink press"), "UV"), 0);
      ASSERT_TRUE(change());
      if (flushesFirst) {
        // Flushing has to fail when the press of the note has been replaced or removed, instead of
        // putting the note on the newer press.
        EXPECT_EQ(TQorDB_ProcFlush(library) == 0, keepsNote);
      }
      EXPECT_EQ(TQor_Synchronize(library), TQor::SynchronizationResult::Synchronized);
      // The second handle is opened after Synchronize, so in the runs without a flush the pending
      // note has to have been stored by then.
      for (const Library& asked : {library, OpenAnew()}) {
        const Press press = TQor_ProcDBNew(asked, "Ink press");
        EXPECT_EQ(TQorDB_ProcGetNrs(asked, "Ink press"), inks);
        ASSERT_EQ(press != nullptr, inks > 0);
        if (!press) continue;
        EXPECT_FALSE(SolidOf(press).empty());
        EXPECT_EQ(TQor_ProcGetInkType(press), std::string(keepsNote ? "UV" : ""));
        EXPECT_EQ(TQor_ProcGetOrlendID(press), std::string(keepsNote ? "id 7" : ""));
      }
    }
}

}  // namespace
