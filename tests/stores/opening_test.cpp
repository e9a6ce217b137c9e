/*
 * Tests how TQor_Init opens a library tree: what a failure reports, which calls share one handle,
 * and how long a tree lives. Handles are shared by root, so a test that needs a fresh opening lets
 * its handles end first or asks for a new one with the last argument. Several tests compare
 * pointers to tell whether two openings are the same.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <thread>

#include "library/tlibrary.h"
#include "platform/text/messages.h"
#include "process/tprocfac.h"
#include "support/library_tree.h"
#include "tqor/process.h"

using TQor::InitError;

TEST(Opening, ThatFailsTellsWhyAndLeavesTheTreeAsItWas) {
  // Each path is taken relative to the root, so the empty one removes the root itself. ROOT in a
  // message stands for the real path, which is known only once the temporary tree exists.
  struct {
    const char* removed;
    InitError error;
    const char* message;
  } cases[] = {
      {"w", InitError::NoAreas, "TLibrary::TLibrary : Expected subfolder structure under ROOT not present"},
      {"r/cmn/zelqor_proc.res", InitError::NoProcessIndex,
       "TLibrary::TLibrary : File ROOT/r/cmn/zelqor_proc.res could not be accessed"},
      {"", InitError::NoProcessIndex, "There is no folder \"ROOT\"."},
      {"r/cmn/CIE~20Illuminant~20D50.ill", InitError::NotLoaded,
       "TLibrary::CreateIlluminantAndObserverFactory : Could not create illuminant. It lacks "
       "ROOT/r/cmn/CIE~20Illuminant~20D50.ill"},
  };
  for (const auto& [removed, expected, message] : cases) {
    const LibraryTree tree;
    ASSERT_GT(fs::remove_all(tree.root / removed), 0u) << removed;
    const auto before = tree.Content();
    // Called for its effect alone: messages from before this opening must not count.
    TakeMessages();
    InitError error{};
    EXPECT_FALSE(TQor_Init(tree.root.string(), "", &error));
    EXPECT_EQ(error, expected);
    std::string text = message;
    if (const auto root = text.find("ROOT"); root != text.npos) text.replace(root, 4, tree.root.string());
    const auto messages = TakeMessages();
    EXPECT_TRUE(std::ranges::any_of(messages, [&](const auto& m) { return m.text == text; })) << text;
    // The attempt must not create folders or files in a damaged tree.
    EXPECT_EQ(tree.Content(), before);
  }

  for (const char* const root : {"", ".", "a/.."}) {
    InitError error{};
    EXPECT_FALSE(TQor_Init(root, "", &error));
    EXPECT_EQ(error, InitError::NoAreas) << root;
  }
}

TEST(Opening, MakesTheFolderOfSharedProcessesOnce) {
  const LibraryTree tree;
  const fs::path index = tree.root / "w/cloudproc/zelqor_proc.res";
  {
    const auto library = tree.Open();
    ASSERT_TRUE(library);
    EXPECT_EQ(ReadFile(index), kEmptyProcessIndex);
    // The index that the opening itself has just written doesn't count as a change by others.
    EXPECT_FALSE(TQor_NeedsSynchronize(library));
  }
  fs::remove(index);
  EXPECT_TRUE(tree.Open());
  // The folder is there already, so a missing index is accepted and not written again.
  EXPECT_FALSE(fs::exists(index));
}

TEST(Opening, IsSharedByAllWhoNameTheRoot) {
  const LibraryTree tree;
  const std::string root = tree.root.string(), curves = (tree.folder.Path() / "curves").string();
  fs::create_directory(curves);
  const auto library = TQor_Init(root, curves);
  ASSERT_TRUE(library);
  // All four spell the same folder, and none names a curve root, which agrees with the one in use.
  for (const std::string& same : {root, root + "/", root + "/.", root + "/r/.."})
    EXPECT_EQ(TQor_Init(same), library) << same;
  EXPECT_EQ(TQor_Init(root, curves + "/"), library);

  // Another curve root is refused while the library is open, whether the folder exists or not.
  for (const std::string& other : {root, root + "/none"}) {
    InitError error{};
    EXPECT_FALSE(TQor_Init(root, other, &error));
    EXPECT_EQ(error, InitError::OtherCurveRoot);
  }
}

TEST(Opening, KeepsToItsTreeWhenTheHostChangesItsFolder) {
  const LibraryTree tree, otherTree;
  const fs::path before = fs::current_path();
  // Both trees have a root called "library", so the same relative name means a different one after
  // each change of folder.
  fs::current_path(tree.root.parent_path());
  const auto library = TQor_Init("library");
  fs::current_path(otherTree.root.parent_path());
  const auto other = TQor_Init("library");
  // The current folder belongs to the whole process, so it is restored before an assertion can end
  // the test.
  fs::current_path(before);
  ASSERT_TRUE(library && other);
  EXPECT_NE(library, other);
  EXPECT_EQ(TQor_GetRoot(library), tree.root.string() + "/");
  EXPECT_EQ(tree.Open(), library);
}

TEST(Opening, EndsWithTheLastCopyOfItsHandle) {
  const LibraryTree tree;
  auto library = tree.Open();
  ASSERT_TRUE(library);
  // Others may hold the same handle: nobody moves it away from them.
  auto copy = std::make_unique<TQorLibrary>(std::move(*library));
  const auto inside = library->Get();
  const auto xyz = inside->GetProcFac()->MakeXYZProc(5000);

  library.reset();
  EXPECT_TRUE(inside->GetProcFac());
  // The copy alone now keeps the tree open for others to share.
  EXPECT_EQ(tree.Open()->Get(), inside);
  copy.reset();
  // The former tree is still held here, so a new one can't have the same address by chance.
  EXPECT_NE(tree.Open()->Get(), inside);

  // What a host has kept still works.
  std::array<double, 3> white;
  inside->GetWhiteXYZ(nullptr, nullptr, white);
  EXPECT_NEAR(white[1], 100, 1e-9);
  const std::array paper{96.0, 100.0, 82.0};
  // Device values of this process are XYZ themselves, so they must come out unchanged.
  EXPECT_EQ(TQor_ProcToXYZ(xyz, paper.data(), white.data(), nullptr, 1), 0);
  EXPECT_EQ(white, paper);
}

TEST(Opening, AnewLeavesTheFormerOneToItsHolders) {
  const LibraryTree tree;
  auto former = tree.Open();
  const auto latest = TQor_Init(tree.root.string(), "", nullptr, false, true);
  ASSERT_TRUE(former && latest);
  EXPECT_NE(former->Get(), latest->Get());
  EXPECT_TRUE(former->Get()->GetProcFac());
  former.reset();
  // Once a new library has been opened, plain openings get that one.
  EXPECT_EQ(tree.Open(), latest);
}

TEST(Opening, WorksOnManyThreadsAtOnce) {
  const LibraryTree tree;
  constexpr int kRounds = 100;
  // Declared after the tree, so the threads are joined before its folder is removed.
  std::vector<std::jthread> threads;
  for (int thread = 0; thread < 8; ++thread)
    threads.emplace_back([&tree, thread] {
      for (int round = 0; round < kRounds; ++round) {
        // Thread 0 opens anew in rounds 0, 10 and so on up to 90, while the others keep asking for
        // the shared handle.
        const bool anew = thread == 0 && round % 10 == 0;
        const auto library = TQor_Init(tree.root.string(), "", nullptr, thread % 2 == 0, anew);
        ASSERT_TRUE(library);
        ASSERT_TRUE(library->Get()->GetProcFac()->MakeProc("spec"));
        ASSERT_EQ(TQor_GetConfigItem(library, "plfac", "nrcorrectinks", 4), 4);
      }
    });
}

TEST(Opening, TwoThreadsShareANewRoot) {
  const LibraryTree tree;
  std::array<std::shared_ptr<TQorLibrary>, 8> libraries;
  {
    // Each thread writes its own element and is joined at the end of this block, so the array
    // needs no lock.
    std::vector<std::jthread> threads;
    for (auto& library : libraries) threads.emplace_back([&] { library = tree.Open(); });
  }
  // Eight empty handles would be equal too.
  ASSERT_TRUE(libraries[0]);
  EXPECT_EQ(std::ranges::count(libraries, libraries[0]), 8);
}
