/*
 * Runs a table of actions on one library and compares the tree's change number before and after
 * each. The actions form a sequence: the book "Mine" and the process "New.icc" are created,
 * changed and removed by successive entries, so they can't be reordered freely. A second library
 * on the same root plays another program, whose saved changes reach the first one through
 * TQor_Synchronize.
 */
#include <gtest/gtest.h>

#include <array>
#include <functional>

#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "process/tprocfac.h"
#include "strategy/tcoltransf.h"
#include "support/sample_library.h"
#include "tqor/illuminants.h"
#include "tqor/inkdatabase.h"
#include "tqor/strategy.h"
#include "tqor/tqor_db.h"

namespace {

constexpr const char *kCoated = "ISOCoated_v2_eci.icc", *kUncoated = "Uncoated press.icc";

TEST(ChangeNumber, RisesWithEveryChangeOfInksProcessesAndLightsAndNeverElse) {
  const SampleCopy sample;
  // The last argument asks for a library of its own. Without it both names could stand for one
  // handle, and what "another program" does would change the first library directly.
  const auto library = TQor_Init(sample.root.string()),
             other = TQor_Init(sample.root.string(), "", nullptr, false, true);
  ASSERT_TRUE(library && other);
  const auto tree = library->Get();
  const auto inks = tree->GetInkDatabase();
  const auto processes = tree->GetProcFac();
  const auto addRed = [](const std::shared_ptr<TQorLibrary>& to, const char* book) {
    return TIDB_AddInk(to, book, -1, -1, -1, TIDB_GetInk(to, "ClassicColors", "Red"), "Red", true) == 0;
  };
  const auto saveLight = [](const std::shared_ptr<TQorLibrary>& to, double red) {
    const std::array power{1.0, red};
    return TQor_IllumSave(to, "Shop", 380, 780, power.data(), power.size(), 0) == 0;
  };
  // Made before the loop, so that the entry "a conversion" measures the conversion alone.
  const auto strategy = TQor_ColTransfNew(library, TQor::ColTransfType::Proof, "dorvu", kCoated, kUncoated,
                                          {}, TQor::BlackGeneration::Separation,
                                          TQor::RenderingIntent::Relative, 0, nullptr, nullptr);

  const struct {
    const char* what;
    bool rises;
    std::function<bool()> run;
  } cases[] = {
      {"listing inks", false, [&] { return !TIDB_GetBooks(library, TQor::InkBookType::None).empty(); }},
      {"listing processes", false, [&] { return !processes->ScanProcesses().empty(); }},
      {"an ink without a book", false,
       [&] {
         // The ink is made from Lab values and put in no book, so nothing that others could look
         // up has changed.
         return inks->NewColorInk("lab", std::vector{50., 0., 0.}, 0) != nullptr;
       }},
      {"a conversion", false,
       [&] { return strategy->InitConvert({.inks = {inks->NewInkByName("pms1000c", "Brick")}}) == 0; }},
      {"a new book", true,
       [&] {
         return TIDB_CreateInkBook(library, "Mine", "", true, 9, 9, TQor::InkBookType::Local, true, "") == 0;
       }},
      {"a new ink", true, [&] { return addRed(library, "Mine"); }},
      {"another name", true, [&] { return TIDB_RenameInk(library, "Mine", "Red", "Blood") == 0; }},
      {"forgetting changes", true,
       [&] {
         // The book holds "Blood" since the entry before, so the name "Red" is free again. Saving
         // first keeps "Blood" in the file; closing then drops the new "Red", which was not saved.
         return TIDB_SaveBook(library, "Mine") == 0 && addRed(library, "Mine") &&
                TIDB_CloseBook(library, "Mine") == 0;
       }},
      {"reading the books again", true, [&] { return TIDB_Reload(library) == 0; }},
      {"an ink from another program", true,
       [&] {
         // The other library has to synchronize first, since it was opened before the book "Mine"
         // existed. Its new ink then travels through the saved file to the first library.
         return TQor_Synchronize(other) == TQor::SynchronizationResult::Synchronized &&
                addRed(other, "Mine") && TIDB_SaveBook(other, "Mine") == 0 &&
                TQor_Synchronize(library) == TQor::SynchronizationResult::Synchronized;
       }},
      {"removing a book", true, [&] { return TIDB_RemoveBook(library, "Mine", true) == 0; }},
      {"a new process", true, [&] { return TQorDB_ProcCopy(library, kCoated, "New.icc", false) == 0; }},
      {"a process from another program", true,
       [&] {
         // "New.icc" exists since the entry before, now to be replaced by a copy of a different
         // process; hence true as the last argument, where that entry has false.
         return TQorDB_ProcCopy(other, kUncoated, "New.icc", true) == 0 &&
                TQor_Synchronize(library) == TQor::SynchronizationResult::Synchronized;
       }},
      {"other inks of a process", true,
       [&] { return processes->FindProc("New.icc")->SetInks(std::vector<TQor::InkInfo>(4)) == 0; }},
      {"removing a process", true, [&] { return TQorDB_ProcRem(library, "New.icc", true) == 0; }},
      {"a new light", true, [&] { return saveLight(library, 1); }},
      {"a light from another program", true,
       [&] {
         // Red is 2 here and 1 in the entry before, so the light of the same name really differs.
         return saveLight(other, 2) && TQor_Synchronize(library) == TQor::SynchronizationResult::Synchronized;
       }},
  };
  for (const auto& [what, rises, run] : cases) {
    // Read anew for each entry, because a single one may raise the number by more than one.
    const int before = tree->GetChangeNumber();
    // A failed action ends the test, as later entries build on its result.
    ASSERT_TRUE(run()) << what;
    EXPECT_EQ(tree->GetChangeNumber() > before, rises) << what;
  }
}

}  // namespace
