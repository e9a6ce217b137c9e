/*
 * Opens the one library that a program shares and counts its users: a successful
 * TQor_InitQorRootDirSpec or TQor_Init adds a user, and TQor_End takes one away. The StartUp tests
 * follow when a new root or curve folder takes effect, which handlers hear of it, and what threads
 * may rely on. The later tests open a tree of their own and ask it for paths, settings and
 * versions, or pass no library at all.
 */
#include <gtest/gtest.h>

#include <array>
#include <cstdlib>
#include <stdexcept>
#include <thread>

#include "support/library_tree.h"

// ---- one library for the whole program ----

namespace {

// The program keeps the roots that it was told, so each test begins without any.
class StartUp : public testing::Test {
 protected:
  // An empty root must add no user, or the checks in TearDown would fail.
  void SetUp() override { Use(""); }

  // Adds a user without handlers when it succeeds, which has to be matched by TQor_End(-1).
  static int Use(const fs::path& root) { return TQor_InitQorRootDirSpec(root.c_str(), "", nullptr, nullptr); }
  // Gives an empty string while no library is open, since TQor_GetRoot accepts null.
  static std::string Root() { return TQor_GetRoot(TQor_GetLib()); }

  // A test has to end as many uses as it began; a library left open would reach into the next
  // test. The trees are destroyed after this, so no open library loses its folder.
  void TearDown() override {
    EXPECT_EQ(TQor_NeedTQorEnd(), 0);
    EXPECT_FALSE(TQor_GetLib());
  }

  const LibraryTree first, second;
  // These must follow the trees they are built from. The library reports its root with a slash at
  // the end, hence the one added here.
  const std::string firstRoot = first.root.string() + "/", secondRoot = second.root.string() + "/";
};

}  // namespace

TEST_F(StartUp, OpensTheLibraryThatTheEnvironmentNames) {
  TQor_Init(nullptr, nullptr);
  EXPECT_FALSE(TQor_GetLib());
  EXPECT_EQ(TQor_NeedTQorEnd(), 0);

  // The variable is needed just during TQor_Init. It is removed at once so that later tests in
  // this process don't find it.
  setenv("ZEL_DATA_QOR", first.root.c_str(), 1);
  EXPECT_EQ(TQor_Init(nullptr, nullptr), 0);
  unsetenv("ZEL_DATA_QOR");
  EXPECT_EQ(Root(), firstRoot);
  EXPECT_EQ(TQor_NeedTQorEnd(), 1);
  TQor_End(-1);
}

TEST_F(StartUp, TakesNewRootsWhenNobodyUsesTheOldOnes) {
  EXPECT_EQ(TQor_InitQorRootDirSpec(nullptr, nullptr, nullptr, nullptr), -1);
  EXPECT_EQ(Use(first.root), 0);
  // The new root is accepted but has to wait, because a user without handlers still holds the
  // first one. Both calls count as uses, so it takes two ends to close the library, and the next
  // TQor_Init opens the second root.
  EXPECT_EQ(Use(second.root), 0);
  EXPECT_EQ(Root(), firstRoot);
  TQor_End(-1);
  EXPECT_EQ(Root(), firstRoot);
  TQor_End(-1);
  EXPECT_FALSE(TQor_GetLib());
  EXPECT_EQ(TQor_Init(nullptr, nullptr), 0);
  EXPECT_EQ(Root(), secondRoot);
  TQor_End(-1);

  // A folder that doesn't exist is refused and adds no user.
  EXPECT_EQ(Use(first.root / "none"), -3);
  EXPECT_EQ(TQor_NeedTQorEnd(), 0);
}

TEST_F(StartUp, TellsHandlersOfNewRoots) {
  std::string calls;
  int ended = 0, kept = 0;
  // This handler ends its own use while the change is under way, so its second function must not
  // be called any more. `ended` is captured by reference because its value is filled in later.
  const TQor_RootDirChangeHandlers ends{[&] {
                                          calls += "a";
                                          TQor_End(ended);
                                        },
                                        [&] { calls += "never"; }};
  const TQor_RootDirChangeHandlers stays{[&] { calls += "b" + std::to_string(Root() == firstRoot); },
                                         [&] { calls += "c" + std::to_string(Root() == secondRoot); }};
  TQor_InitQorRootDirSpec(first.root.c_str(), "", &ends, &ended);
  TQor_Init(&stays, &kept);
  EXPECT_EQ(kept, ended + 1);
  EXPECT_EQ(calls, "");
  // Two users are registered and the answer is still 1: it says whether an end is due, not how
  // many.
  EXPECT_EQ(TQor_NeedTQorEnd(), 1);

  // Both users have handlers, so the change happens at once. The first functions run while the old
  // root is open (b1), the second one after the new root is (c1).
  EXPECT_EQ(Use(second.root / ""), 0);
  EXPECT_EQ(calls, "ab1c1");
  // The same root without its final slash is no change, so no handler is called.
  EXPECT_EQ(Use(second.root), 0);
  EXPECT_EQ(calls, "ab1c1");
  // These match the two calls of Use. The user with handlers still keeps the library open until
  // its own id is ended.
  TQor_End(-1);
  TQor_End(-1);
  EXPECT_EQ(Root(), secondRoot);
  TQor_End(kept);
}

TEST_F(StartUp, TakesOtherCurvesForTheSameRoot) {
  std::string calls;
  int id = 0;
  const TQor_RootDirChangeHandlers handlers{[&] { calls += "before "; }, [&] { calls += "after "; }};
  const auto use = [&](const fs::path& curves) {
    return TQor_InitQorRootDirSpec(first.root.c_str(), curves.c_str(), nullptr, nullptr);
  };
  TQor_InitQorRootDirSpec(first.root.c_str(), "", &handlers, &id);
  for (const char* const name : {"a", "b"}) {
    const fs::path curves = first.folder.Path() / name;
    fs::create_directory(curves);
    EXPECT_EQ(use(curves), 0);
    EXPECT_EQ(TQor_GetCurveRoot(TQor_GetLib()), curves.string() + "/");
    EXPECT_EQ(use(curves), 0);
    // Both uses without handlers end here, so that just the user with handlers is left when the
    // next curve folder arrives.
    TQor_End(-1);
    TQor_End(-1);
  }
  // Four calls but two changes: naming the same folder again stays silent.
  EXPECT_EQ(calls, "before after before after ");
  TQor_End(id);
}

TEST_F(StartUp, GoesOnWhenAHandlerThrows) {
  // One throws a standard exception and the other a plain string, so catching std::exception alone
  // would not be enough.
  const TQor_RootDirChangeHandlers throws{[] { throw std::runtime_error("before"); }, [] { throw "after"; }};
  int id = 0;
  TQor_InitQorRootDirSpec(first.root.c_str(), "", &throws, &id);
  EXPECT_EQ(Use(second.root), 0);
  EXPECT_EQ(Root(), secondRoot);
  TQor_End(id);
  TQor_End(-1);
}

TEST_F(StartUp, LetsHandlersAskForTheLibraryWhileTheyGo) {
  // A shared_ptr runs its deleter even for a null pointer. The deleter therefore calls TQor_GetLib
  // at the moment the last copy of the handler is destroyed.
  std::shared_ptr<void> asks(nullptr, [](void*) { TQor_GetLib(); });
  TQor_RootDirChangeHandlers handlers{[asks] {}, {}};
  asks.reset();
  int id = 0;
  TQor_InitQorRootDirSpec(first.root.c_str(), "", &handlers, &id);
  // With the local copies gone, one that the library keeps is destroyed within TQor_End. A lock
  // held at that point would block the call in the deleter.
  handlers = {};
  TQor_End(id);
}

TEST_F(StartUp, KeepsTheLibraryForEveryThreadThatUsesIt) {
  std::vector<std::jthread> threads;
  for (int thread = 0; thread < 8; ++thread)
    threads.emplace_back([&, thread] {
      // Threads with odd and even numbers want different roots. Which one is open doesn't matter,
      // but between Use and TQor_End there must be a library.
      for (int round = 0; round < 50; ++round) {
        ASSERT_EQ(Use(thread % 2 ? first.root : second.root), 0);
        ASSERT_TRUE(TQor_GetLib());
        TQor_End(-1);
      }
    });
  // Destroying a jthread joins it, so the rounds are over before TearDown counts the users.
  threads.clear();
}

// ---- the tree, its configuration and versions ----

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
  // The extra character is for the terminating zero. With one less the call fails and leaves an
  // empty string, not a shortened path.
  EXPECT_EQ(path("", length + 1), 0);
  EXPECT_EQ(buffer.data(), folder);
  EXPECT_EQ(path("", length), -1);
  EXPECT_STREQ(buffer.data(), "");
  // Three steps up from r/cmn/ lead out of the root, which is refused although the buffer is large
  // enough.
  EXPECT_EQ(path("../../../x", buffer.size()), -1);
  EXPECT_STREQ(buffer.data(), "");

  EXPECT_EQ(TQor_SearchFile(library, buffer.data(), buffer.size(), "cmn", "zelqor_proc", "res", false, ""),
            0);
  EXPECT_EQ(buffer.data(), folder + "zelqor_proc.res");
  // The file lies under "r", so a search in "w" alone fails with -2, unlike the -1 for a buffer
  // that is too small.
  EXPECT_EQ(TQor_SearchFileInQorDirectory(library, buffer.data(), buffer.size(), "cmn", "zelqor_proc", "res",
                                          "w", false, ""),
            -2);
  EXPECT_EQ(TQor_SearchFile(library, buffer.data(), 10, "cmn", "zelqor_proc", "res", false, ""), -1);
}

TEST(HostConfiguration, FollowsItsFileWhenReloaded) {
  const LibraryTree tree;
  const auto library = tree.Open();
  const auto ask = [&] { return TQor_GetConfigItem(library, "B2A", "intermediateresolutionsize", 33); };
  EXPECT_EQ(ask(), 33);
  ASSERT_TRUE(SaveFile(tree.root / "w/cmn/qor.cfg", "[B2A]\nintermediateresolutionsize = 40\n"));
  // 33 is the default that the caller passes. The new file counts from TQor_ReloadConfig on, not
  // from the moment it is written.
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
  // Without a library the caller gets its own default back.
  EXPECT_EQ(TQor_GetConfigItem(nullptr, "a", "b", 7), 7);
  EXPECT_EQ(TQor_ReloadConfig(nullptr), -1);
  EXPECT_EQ(TQor_GetQorVersionInfo(nullptr).majorVersion, -1);
}
