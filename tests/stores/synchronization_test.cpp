#include <gtest/gtest.h>

#include "library/tlibrary.h"
#include "process/tprocfac.h"
#include "support/library_tree.h"

using TQor::SynchronizationResult;

TEST(Synchronization, TakesOverWhatOthersChangedUnlessSomebodyBlocksIt) {
  const LibraryTree tree;
  const auto library = tree.Open(), other = TQor_Init(tree.root.string(), "", nullptr, false, true);
  ASSERT_TRUE(library && other);
  const auto factory = library->Get()->GetProcFac();
  const auto spec = factory->FindProc("spec");
  EXPECT_FALSE(TQor_NeedsSynchronize(library));
  EXPECT_EQ(TQor_Synchronize(library), SynchronizationResult::NothingChanged);

  ASSERT_TRUE(SaveFile(tree.root / "w/cmn/zelqor_proc.res", "[proc_Press]\ntype=print\nnrinks=4\n"));
  EXPECT_TRUE(TQor_NeedsSynchronize(library));
  for (const auto& holder : {library, other}) {
    const auto blocker = TQor_BlockSynchronization(holder);
    EXPECT_EQ(TQor_BlockSynchronization(holder), blocker);
    EXPECT_EQ(TQor_Synchronize(library), SynchronizationResult::Blocked);
    EXPECT_EQ(TQor_SynchronizeICCProfiles(library), SynchronizationResult::Blocked);
    EXPECT_EQ(TQor_Init(tree.root.string(), "", nullptr, true), other);
  }
  EXPECT_FALSE(fs::exists(tree.root / "w/cmn/synchronization_blocker.lock"));
  EXPECT_FALSE(factory->FindProc("Press"));

  EXPECT_EQ(TQor_Synchronize(library), SynchronizationResult::Synchronized);
  EXPECT_TRUE(factory->FindProc("Press"));
  EXPECT_EQ(factory->FindProc("spec"), spec);
  EXPECT_EQ(TQor_Synchronize(library), SynchronizationResult::NothingChanged);

  EXPECT_TRUE(TQor_Init(tree.root.string(), "", nullptr, true));
  EXPECT_TRUE(other->Get()->GetProcFac()->FindProc("Press"));
}
