/*
 * Dot gain files with different values go into the folders r and w of a test library, and the pit
 * cache is asked for them by name. The answers show which folder wins, that a name cannot lead out
 * of its folder, and that one lookup, even a failed one, settles the answer for later calls and
 * other threads.
 */
#include "ink/trealpitcache.h"

#include <gtest/gtest.h>

#include <future>

#include "ink/tpit.h"
#include "library/tlibrary.h"
#include "platform/curves/curvecontent.h"
#include "support/library_tree.h"

TEST(TRealPitCache, ReadsEachDotGainOnce) {
  const LibraryTree tree;
  const auto write = [&](const char* file, double at50) {
    fs::create_directories((tree.root / file).parent_path());
    ASSERT_TRUE(SaveFile(tree.root / file, Mavel::Format(DotGainData{.pairs = {{50, at50}}})));
  };
  write("r/pit/both.dgc", 60);
  write("w/pit/both.dgc", 70);
  write("w/pit/wet proof.dgc", 80);
  auto handle = tree.Open();
  const auto cache = handle->Get()->GetRealPitCache();
  // No ink is 1 here, so 60 at 50 reads 1 - 0.6 = 0.4. The 70 in w would give 0.3.
  struct {
    const char *name, *curve;
    double at50;
  } cases[] = {{"Both", "both.dgc", 0.4},
               {"wet proof", "wet proof.dgc", 0.2},
               {"missing", "missing.dgc", 0.5},
               {"../../r/pit/both", "../../r/pit/both.dgc", 0.5}};
  for (const auto& [name, curve, at50] : cases) {
    const auto pit = cache->Get(name);
    ASSERT_TRUE(pit) << name;
    EXPECT_EQ(pit->GetNames().dotGainCurve, curve);
    EXPECT_NEAR(pit->NominalToPrinted(0.5), at50, 1e-9) << name;
  }
  EXPECT_EQ(cache->Get(""), nullptr);

  // This name was asked for before its file existed, so the miss must have been remembered,
  // whatever the letter case.
  write("w/pit/missing.dgc", 90);
  EXPECT_FALSE(cache->Get("MISSING")->HasDotGain());

  std::vector<std::future<std::shared_ptr<const TPit>>> answers;
  for (int i = 0; i < 8; ++i)
    answers.push_back(std::async(std::launch::async, [&] { return cache->Get("new"); }));
  const auto first = cache->Get("new");
  for (auto& answer : answers) EXPECT_EQ(answer.get(), first);

  handle.reset();
  EXPECT_NEAR(cache->Get("both")->NominalToPrinted(0.5), 0.4, 1e-9);
  EXPECT_EQ(cache->Get("wet proof"), cache->Get("Wet Proof"));
}
