/*
 * Saves lights as a host does, by name, range and samples, and looks at what a library then makes
 * of them: it finds them after reopening, uses them for new Lab processes and refuses bad input.
 * Each case has a library tree of its own, so no saved light gets from one case into another.
 */
#include "tqor/illuminants.h"

#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <thread>

#include "support/library_tree.h"
#include "tqor/process.h"

namespace {

int SaveFlatLight(const std::shared_ptr<TQorLibrary>& library, const char* name) {
  const std::array<double, 2> flat{1, 1};
  return TQor_IllumSave(library, name, 380, 730, flat.data(), flat.size(), 3);
}

}  // namespace

TEST(HostIlluminants, AreFoundAgainAndLeaveTheDefaultAlone) {
  const LibraryTree tree;
  {
    const auto library = tree.Open();
    EXPECT_EQ(TQor_GetIlluminant(library, ""), TQor_GetDefaultIlluminant(library));
    EXPECT_EQ(SaveFlatLight(library, "D50"), 0);
    EXPECT_EQ(SaveFlatLight(library, "a/b"), 0);
  }
  // The first handle is gone with its block, so this one has to find the lights by what was saved.
  const auto library = tree.Open();
  EXPECT_STREQ(TQor_IllumGetName(TQor_GetIlluminant(library, "A/B")), "a/b");
  EXPECT_STREQ(TQor_IllumGetName(TQor_GetIlluminant(library, "d50")), "D50");
  EXPECT_STREQ(TQor_IllumGetName(TQor_GetDefaultIlluminant(library)), "CIE Illuminant D50");
}

TEST(HostIlluminants, AreThoseOfNewProcessesForTheirTemperature) {
  const LibraryTree tree;
  const auto library = tree.Open();
  const auto save = [&](double red) {
    const std::array light{1., red};
    ASSERT_EQ(TQor_IllumSave(library, "Shop", 380, 730, light.data(), light.size(), 3), 0);
  };
  save(1.5);
  double x, y, kelvin;
  ASSERT_EQ(TQor_IllumGetChromaticityAndTemperature(library, "Shop", &x, &y, &kelvin), 0);
  const auto whiteOf = [](const std::shared_ptr<TProc>& lab) {
    const std::array white{100., 0., 0.};
    std::array<double, 3> xyz{};
    EXPECT_EQ(TQor_ProcToXYZ(lab, white.data(), xyz.data(), nullptr, 1), 0);
    return xyz;
  };
  const auto held = TQor_ProcLabNew(library, kelvin);
  const auto before = whiteOf(held);
  EXPECT_EQ(TQor_ProcLabNew(library, kelvin), held);
  // The new light differs by little, 1.501 for 1.5, since kelvin still holds the temperature of
  // the first one.
  save(1.501);
  EXPECT_NE(whiteOf(TQor_ProcLabNew(library, kelvin)), before);
  EXPECT_EQ(whiteOf(held), before);
}

TEST(HostIlluminants, CanBeAddedWhileOthersConvert) {
  const LibraryTree tree;
  const auto library = tree.Open();
  std::atomic<bool> isDone = false;
  // The thread is joined when reader is destroyed, which comes before library and isDone go. If
  // isDone were not set by then, the join would never end.
  std::jthread reader([&] {
    while (!isDone) EXPECT_TRUE(TQor_GetIlluminant(library, "D65"));
  });
  for (int i = 0; i < 50; ++i) EXPECT_EQ(SaveFlatLight(library, std::to_string(i).c_str()), 0);
  isDone = true;
}

TEST(HostIlluminants, RefuseWhatIsNoLight) {
  const LibraryTree tree;
  const auto library = tree.Open();
  const auto known = TQor_GetListOfIlluminantNames(library);
  const std::array<double, 2> flat{1, 1};
  // One sample, a range that runs downwards and missing samples are refused in turn.
  EXPECT_EQ(TQor_IllumSave(library, "x", 380, 730, flat.data(), 1, 3), -1);
  EXPECT_EQ(TQor_IllumSave(library, "x", 730, 380, flat.data(), 2, 3), -1);
  EXPECT_EQ(TQor_IllumSave(library, "x", 380, 730, nullptr, 2, 3), -1);
  EXPECT_EQ(SaveFlatLight(library, ""), -1);
  EXPECT_EQ(SaveFlatLight(library, nullptr), -1);
  // Equal lists show that no refused light stayed behind.
  EXPECT_EQ(TQor_GetListOfIlluminantNames(library), known);
  EXPECT_EQ(TQor_CalculateMatchingSpectrum(library, nullptr, nullptr, nullptr), -1);
  // Nothing comes back to compare: the line passes if the nulls do no harm.
  TQor_IllumGetXYZ(nullptr, nullptr);
}
