/*
 * Opens damaged copies of a library tree and checks the error, the message and that nothing in the
 * tree was changed. Each case removes entries from a fresh tree, records what is left, and
 * compares it after TQor_Init has failed.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "platform/text/messages.h"
#include "support/library_tree.h"
#include "tqor/library.h"

using TQor::InitError;

TEST(Opening, ThatFailsTellsWhyAndLeavesTheTreeAsItWas) {
  struct {
    std::vector<const char*> removed;
    InitError error;
    const char* message;
  } cases[] = {
      {{"w"}, InitError::NoAreas, "TLibrary::TLibrary : Expected subfolder structure under ROOT not present"},
      {{"r/cmn/zelqor_proc.res"},
       InitError::NoProcessIndex,
       "TLibrary::TLibrary : File ROOT/r/cmn/zelqor_proc.res could not be accessed"},
      {{""},
       InitError::NoProcessIndex,
       "TLibrary::TLibrary : File ROOT/r/cmn/zelqor_proc.res could not be accessed"},
      {{"r/cmn/CIE~20Illuminant~20D50.ill"},
       InitError::NotLoaded,
       "TLibrary::CreateIlluminantAndObserverFactory : Could not create illuminant."},
  };
  for (const auto& [removed, expected, message] : cases) {
    const LibraryTree tree;
    // The empty name stands for the root itself, so that case removes the whole tree. A count of 0
    // would mean that nothing was there to remove and the case tested nothing.
    for (const char* const name : removed) ASSERT_GT(fs::remove_all(tree.root / name), 0u) << name;
    const auto before = tree.Content();
    // Messages from earlier work are taken away first, so that a match below comes from this
    // opening.
    TakeMessages();
    InitError error{};
    EXPECT_FALSE(TQor_Init(tree.root.string(), "", &error));
    EXPECT_EQ(error, expected);
    std::string text = message;
    // ROOT stands for the path of the tree, which differs from run to run.
    if (const auto root = text.find("ROOT"); root != text.npos) text.replace(root, 4, tree.root.string());
    const auto messages = TakeMessages();
    EXPECT_TRUE(std::ranges::any_of(messages, [&](const auto& m) { return m.text == text; })) << text;
    EXPECT_EQ(tree.Content(), before);
  }

  for (const char* const root : {"", ".", "a/.."}) {
    InitError error{};
    EXPECT_FALSE(TQor_Init(root, "", &error));
    EXPECT_EQ(error, InitError::NoAreas) << root;
  }
}
