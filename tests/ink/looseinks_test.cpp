/*
 * Keeps inks findable under numbered names for as long as somebody holds them. Add returns the
 * handle that keeps an ink there, and Find and GetInks see only inks still held, also while other
 * threads add and release theirs.
 */
#include "ink/database/looseinks.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

namespace {

// Without a library: nothing here asks for colours.
const TInk red(nullptr, {.name = "Red", .book = "My book", .abbreviation = "R"}, ColourHandle());

TEST(LooseInks, AreFoundByTheirNamesWhileSomebodyHoldsThem) {
  TLooseInks inks;
  auto first = inks.Add(red);
  const auto second = inks.Add(red);
  EXPECT_EQ(first->GetInkInfo(), TQor::InkInfo("nonsaveable", "ink0"));
  EXPECT_EQ(first->GetShortName(), "R");
  EXPECT_EQ(inks.Find("INK1"), second);
  EXPECT_EQ(inks.GetInks(), (std::vector{first, second}));
  // Apart from case a name has to match exactly, without extra zeros, spaces or signs, and a
  // number too large for an integer must find nothing.
  for (const char* const name : {"", "ink", "ink2", "ink00", "ink0 ", "ink-1", "ink99999999999999999999999"})
    EXPECT_FALSE(inks.Find(name)) << name;

  // This was the last handle of the ink. Its number stays used up, so the next ink is "ink2".
  first.reset();
  EXPECT_FALSE(inks.Find("ink0"));
  EXPECT_EQ(inks.GetInks(), std::vector{second});
  EXPECT_EQ(inks.Add(red)->GetName(), "ink2");
}

TEST(LooseInks, ComeAndGoOnManyThreads) {
  constexpr int kThreads = 8, kInks = 100000;
  TLooseInks inks;
  std::atomic<int> found = 0;
  std::vector<std::thread> threads;
  for (int t = 0; t < kThreads; ++t)
    threads.emplace_back([&] {
      for (int i = 0; i < kInks / kThreads; ++i) {
        const auto ink = inks.Add(red);
        // The handle keeps the ink findable until the pass ends. Eight threads with 12500 passes
        // each make exactly kInks finds.
        found += inks.Find(ink->GetName()) == ink;
      }
    });
  for (int i = 0; i < 100; ++i)
    for (const auto& ink : inks.GetInks()) EXPECT_EQ(ink->GetBookName(), TLooseInks::kBook);
  for (auto& thread : threads) thread.join();
  EXPECT_EQ(found, kInks);
  EXPECT_TRUE(inks.GetInks().empty());
}

}  // namespace
