/*
 * Opens one sample library again and again and compares the shared pointers, to learn when the
 * facade hands out the old handle, when it fills it anew and when it makes another. A second case
 * starts a conversion whose progress function calls back into the facade, and counts calls and
 * refusals in two file-wide counters. Both cases end with the finalizing call, after which the
 * facade gives out a new handle.
 */
#include "tqor/facade.h"

#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <boost/filesystem/operations.hpp>
#include <system_error>

#include "support/sample_library.h"
#include "tqor/tqor_db.h"

namespace {

constexpr const char *kCoated = "ISOCoated_v2_eci.icc", *kUncoated = "Uncoated press.icc";

// The progress function ignores its context argument, so it counts here, and atomics keep the
// counts right on whichever thread it runs.
std::atomic<int> refused = 0, asked = 0;

int CallFromProgress(void*, int, int) {
  ++asked;
  try {
    TQorMORVA_MatchName2MatchId("relative");
  } catch (const std::system_error& failure) {
    refused += failure.code() == std::errc::resource_deadlock_would_occur;
  }
  return 0;
}

}  // namespace

TEST(Facade, KeepsALibraryUntilItIsOutdated) {
  const SampleCopy sample;
  const std::string root = sample.root.string();
  TQor::InitError error{};
  EXPECT_FALSE(TQorMORVA_InitQorRootDirSpec("", "", &error));
  EXPECT_EQ(error, TQor::InitError::NoAreas);
  const auto reopen = [&](const std::string& curveRoot = {}) {
    // The added slash spells the same folder another way and must not lead to another handle.
    const auto library = TQorMORVA_InitQorRootDirSpec(root + "/", curveRoot, &error);
    EXPECT_EQ(error, TQor::InitError::None);
    return library;
  };
  const auto knows = [](const std::shared_ptr<TQorLibrary>& library, const char* process) {
    return TQorDBMORVA_ProcGetNrs(library, process) == 4;
  };
  const auto copyProcess = [&](const char* name) {
    // The copy goes through a library opened apart from the handle under test, which has to notice
    // the change in the folder by itself.
    TQorDB_ProcCopy(TQor_Init(root, "", nullptr, false, true), kCoated, name, true);
  };

  auto library = TQorMORVA_InitQorRootDirSpec(root, "", &error);
  ASSERT_TRUE(library);
  EXPECT_EQ(reopen(), library);

  // What the host holds stays as it is, also when that is a copy of the handle.
  const auto copy = std::make_shared<TQorLibrary>(*library);
  library.reset();
  copyProcess("New.icc");
  library = reopen();
  EXPECT_TRUE(knows(library, "New.icc"));
  EXPECT_FALSE(knows(copy, "New.icc"));

  // What it has given back takes the change over.
  library.reset();
  copyProcess("Newer.icc");
  library = reopen();
  EXPECT_TRUE(knows(library, "Newer.icc"));
  EXPECT_EQ(reopen(), library);

  const auto curveRoot = sample.root.parent_path() / "curves";
  boost::filesystem::create_directory(curveRoot);
  const auto withOtherCurves = reopen(curveRoot.string());
  EXPECT_NE(withOtherCurves, library);
  // An empty curve root asks for no change, so the handle opened last comes back.
  EXPECT_EQ(reopen(), withOtherCurves);

  TQorMORVA_Finalize();
  EXPECT_EQ(TQorMORVA_ProcGetNrInks(TQorMORVA_ProcDBNew(withOtherCurves, kCoated)), 4);
  EXPECT_NE(reopen(), withOtherCurves);
  TQorMORVA_Finalize();
}

TEST(Facade, RefusesCallsFromAProgressFunction) {
  const auto library = TQorMORVA_InitQorRootDirSpec(SampleLibrary().string(), "", nullptr);
  const auto strategy = TQorMORVA_ColtransfNewSrcDst_Classic(library, "dorvu", kCoated, kUncoated, {}, {},
                                                             TQor::RenderingIntent::Relative);
  const auto inks = TQor_ProcGetInks(TQorMORVA_ProcDBNew(library, kCoated));
  asked = refused = 0;
  EXPECT_EQ(TQorMORVA_ColTransfInitConvert(strategy, inks, nullptr, 4, 0, 255, 4, 0, 255, true, 0,
                                           CallFromProgress, {}),
            0);
  // Without a single call the comparison below would hold as 0 == 0.
  EXPECT_GT(asked, 0);
  EXPECT_EQ(refused, asked);
  EXPECT_EQ(TQorMORVA_ColTransfEndConvert(strategy), 0);
  TQorMORVA_Finalize();
}
