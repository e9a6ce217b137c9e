#include <gtest/gtest.h>

#include <array>

#include "support/library_tree.h"

TEST(HostPaths, FitTheirBufferOrAreRefused) {
  const LibraryTree tree;
  const auto library = tree.Open();
  ASSERT_TRUE(library);
  EXPECT_EQ(TQor_GetRoot(library), tree.root.string() + "/");
  EXPECT_EQ(TQor_GetCurveRoot(library), "");

  std::array<char, 500> buffer;
  const auto path = [&](const char* name, int size) {
    return TQor_GetPath(library, buffer.data(), size, "cmn", name, nullptr, "r", false, "");
  };
  const std::string folder = (tree.root / "r/cmn/").string();
  const int length = static_cast<int>(folder.size());
  EXPECT_EQ(path("", length + 1), 0);
  EXPECT_EQ(buffer.data(), folder);
  EXPECT_EQ(path("", length), -1);
  EXPECT_STREQ(buffer.data(), "");
  EXPECT_EQ(path("../../../x", buffer.size()), -1);
  EXPECT_STREQ(buffer.data(), "");

  EXPECT_EQ(TQor_SearchFile(library, buffer.data(), buffer.size(), "cmn", "zelqor_proc", "res", false, ""),
            0);
  EXPECT_EQ(buffer.data(), folder + "zelqor_proc.res");
  EXPECT_EQ(TQor_SearchFileInQorDirectory(library, buffer.data(), buffer.size(), "cmn", "zelqor_proc", "res",
                                          "w", false, ""),
            -2);
  EXPECT_EQ(TQor_SearchFile(library, buffer.data(), 10, "cmn", "zelqor_proc", "res", false, ""), -1);
}

TEST(HostConfiguration, FollowsItsFileWhenReloaded) {
  const LibraryTree tree;
  const auto library = tree.Open();
  const auto ask = [&] { return TQor_GetConfigItem(library, "B2A", "kstart", 33); };
  EXPECT_EQ(ask(), 33);
  ASSERT_TRUE(SaveFile(tree.root / "w/cmn/qor.cfg", "[B2A]\nkstart = 40\n"));
  EXPECT_EQ(ask(), 33);
  EXPECT_EQ(TQor_ReloadConfig(library), 0);
  EXPECT_EQ(ask(), 40);
}

TEST(HostFunctions, AnswerForAnEmptyLibrary) {
  EXPECT_EQ(TQor_GetRoot(nullptr), "");
  EXPECT_EQ(TQor_MakeProduct(nullptr, "x"), -1);
  EXPECT_FALSE(TQor_NeedsSynchronize(nullptr));
  EXPECT_EQ(TQor_Synchronize(nullptr), TQor::SynchronizationResult::Failed);
  EXPECT_FALSE(TQor_BlockSynchronization(nullptr));
  EXPECT_EQ(TQor_GetConfigItem(nullptr, "a", "b", 7), 7);
  EXPECT_EQ(TQor_ReloadConfig(nullptr), -1);
  EXPECT_EQ(TQor_GetQorVersionInfo(nullptr).majorVersion, -1);
}
