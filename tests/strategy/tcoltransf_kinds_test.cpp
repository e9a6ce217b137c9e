#include "strategies.h"

namespace {

TEST(StrategyKinds, NewOnesHaveWhatTheyWereMadeWith) {
  const StrategyLibrary library;
  const auto plain = TColTransf::New(library.Get(), TQor::ColTransfType::Classic);
  EXPECT_EQ(plain->GetSettings().source, kCoated);
  EXPECT_EQ(plain->GetSettings().destination, kCoated);
  const auto strategy = library.New(kCoated, kUncoated);
  ASSERT_TRUE(strategy->LoadDstProc());
  EXPECT_EQ(strategy->GetSrcDstProfileNames().destination, kUncoated);
}

}  // namespace
