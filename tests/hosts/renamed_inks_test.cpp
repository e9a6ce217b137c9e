#include <gtest/gtest.h>

#include <array>
#include <boost/filesystem/operations.hpp>
#include <memory>
#include <string>
#include <vector>

#include "support/sample_library.h"
#include "tqor/inkdatabase.h"
#include "tqor/messages.h"
#include "tqor/process.h"
#include "tqor/strategy.h"
#include "tqor/strategy_items.h"

namespace {

constexpr const char *kCoated = "ISOCoated_v2_eci.icc", *kUncoated = "Uncoated press.icc", *kBook = "House";

}  // namespace

// Else what a strategy says of the ink would be lost, and jobs print it in another way.
TEST(RenamedInks, AreSavedOnceAllThatNamesThemHasFollowed) {
  for (const bool isJson : {true, false}) {
    const SampleCopy sample;
    const auto open = [&] { return TQor_Init(sample.root.string(), "", nullptr, false, true); };
    const auto library = open();
    const double red[] = {40, 45, 15};
    ASSERT_EQ(TIDB_CreateInkBook(library, kBook, kBook, 1, 1, 1, TQor::InkBookType::Local, isJson), 0);
    ASSERT_EQ(TIDB_AddInk(library, kBook, -1, 0, 0, TIDB_GetColorInk(library, "lab", red), "Wine"), 0);
    ASSERT_EQ(TIDB_SaveBook(library, kBook), 0);
    auto inks = TQor_ProcGetInks(TQor_ProcDBNew(library, kCoated));
    inks.push_back(TIDB_GetInk(library, kBook, "Wine"));
    ASSERT_EQ(TQor_ProcSave(TQor_ProcNew(library, inks, 3, ""), "Five inks"), 0);
    const auto strategy =
        TQor_ColTransfNew(library, TQor::ColTransfType::Classic, "dorvu", kCoated, kUncoated, {});
    ASSERT_EQ(TQor_ColTransfAdvItemAdd(strategy, -1, "Wine", kBook, TQor::ColTransfInkOption::KeepInOutput),
              0);
    ASSERT_EQ(TQor_ColTransfSave(strategy, "Labels"), 0);

    // Where a folder has the name of the lock, nothing can be written.
    const std::array users{std::pair("w/cmn/zelqor_proc.lock", "Five inks"),
                           std::pair("w/coltrfrm/Labels.lock", "Labels")};
    std::string name = "Wine";
    for (const auto& [lock, user] : users) {
      SCOPED_TRACE(std::string(user) + (isJson ? "" : ", older book"));
      const std::string newName = "New " + name;
      fs::create_directories(sample.root / lock);
      ASSERT_EQ(TIDB_RenameInk(library, kBook, name.c_str(), newName.c_str()), 0);
      TQor_TakeMessages();
      EXPECT_EQ(TIDB_SaveBook(library, kBook), -1);
      EXPECT_NE(TQor_TakeMessages().find(user), std::string::npos);
      fs::remove(sample.root / lock);
      EXPECT_EQ(TIDB_SaveBook(library, kBook), 0) << TQor_TakeMessages();
      name = newName;

      const auto next = open();
      EXPECT_EQ(TQor_ProcGetInkInfo(TQor_ProcDBNew(next, "Five inks")).back().GetInkName(), name);
      EXPECT_EQ(TQor_ColTransfAdvItemGetInkIndex(TQor_ColTransfDBNew(next, "Labels"), name.c_str(), kBook),
                0);
    }
  }
}
