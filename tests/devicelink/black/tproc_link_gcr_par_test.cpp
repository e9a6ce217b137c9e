/*
 * Checks the two kinds of black generation sets without a library: the classic one and the one for
 * ink saving. Their values are brought into range when a set is made, and the rest of their
 * behaviour follows from these values and the flags: the version they need, whether they are
 * empty, and whether two of them are equal.
 */
#include "devicelink/black/tproc_link_gcr_par.h"

#include <gtest/gtest.h>

namespace {

using Classic = TProcLinkGCRParClassic;
using InkSave = TProcLinkGCRParInkSave;
using Set = std::shared_ptr<const TProcLinkGCRPar>;

Set MakeClassic(const char* name, const Classic::Values& values, GCRFlags flags = {}) {
  return std::make_shared<Classic>(name, values, flags);
}

Set MakeInkSave(const char* name, const InkSave::Values& values) {
  return std::make_shared<InkSave>(name, values);
}

constexpr auto kMode1 = static_cast<TQor::BlackGenMode>(1);

TEST(BlackGeneration, KeepsValuesWithinTheirRange) {
  // Values beyond a limit move to it: -0.2 becomes 0, 12000 becomes 10000 and a keep of 1.5
  // becomes 1. The strength of 2.5 stays, and the inks that keep leaves out get 0.
  const Classic set("", {.strength = 2.5, .start = -0.2, .ucrSelection = 12000, .keep = {1.5, 0.3}});
  EXPECT_EQ(set.GetStrength(), 2.5);
  EXPECT_EQ(set.GetStart(), 0);
  EXPECT_EQ(set.GetUCRSelection(), 10000);
  EXPECT_EQ(set.GetKeep(), (std::array{1.0, 0.3, 0.0, 0.0}));
  EXPECT_EQ(Classic("", {.strength = -1}).GetStrength(), 0);
  EXPECT_EQ(InkSave("", {.tac = 3}).GetTAC(), 1);
}

TEST(BlackGeneration, TellsWhichBuildReadsIt) {
  struct {
    Set set;
    double version;
    int build;
  } cases[] = {{TProcLinkGCRPar::NewDefault(), 1.0, 76},
               {TProcLinkGCRPar::NewDefault({.singleColorBlack = true}), 1.1, 711},
               {MakeClassic("", {}, {.smoothBlack = true, .singleColorBlack = true}), 1.2, 1202},
               {MakeInkSave("", {}), 2.0, 1202}};
  for (const auto& [set, version, build] : cases) {
    EXPECT_EQ(set->GetVersion(), version);
    EXPECT_EQ(set->GetMinimumBuild(), build);
  }
}

TEST(BlackGeneration, IsEmptyWithoutValues) {
  EXPECT_TRUE(TProcLinkGCRPar::NewDefault()->IsEmpty());
  EXPECT_TRUE(MakeClassic("a", {}, {.smoothBlack = true})->IsEmpty());
  EXPECT_FALSE(MakeClassic("a", {.endCMY = {0, 0, 0.1}})->IsEmpty());
  // A mode alone does not fill a set, and a range of 0.505 still counts as none, while 0.52 does
  // not.
  EXPECT_TRUE(MakeInkSave("a", {.mode = kMode1, .range = 0.505})->IsEmpty());
  EXPECT_FALSE(MakeInkSave("a", {.range = 0.52})->IsEmpty());
}

TEST(BlackGeneration, EqualsWhatMakesTheSameBlack) {
  const Set gcr = MakeClassic("GCR strong", {.strength = 1});
  const Set saving = MakeInkSave("Save", {.tac = 0.2});
  // Names are compared without letter case. Classic values differ from 0.001 on, while ink saving
  // allows a little: 0.2 equals 0.205 but not 0.22. For empty sets neither name nor kind counts,
  // but flags and mode do, so an empty ink saving set equals an empty classic one only if that has
  // smooth black.
  struct {
    Set a, b;
    bool equal;
  } cases[] = {{gcr, MakeClassic("gcr STRONG", {.strength = 1}), true},
               {gcr, MakeClassic("GCR", {.strength = 1}), false},
               {gcr, MakeClassic("GCR strong", {.strength = 1.001}), false},
               {gcr, MakeClassic("GCR strong", {.strength = 1}, {.singleColorBlack = true}), false},
               {gcr, TProcLinkGCRPar::NewDefault(), false},
               {saving, MakeInkSave("Save", {.tac = 0.205}), true},
               {saving, MakeInkSave("Save", {.tac = 0.22}), false},
               {saving, MakeClassic("Save", {.strength = 1}, {.smoothBlack = true}), false},
               // Empty ones.
               {MakeClassic("a", {}), MakeClassic("b", {}), true},
               {MakeClassic("a", {}), TProcLinkGCRPar::NewDefault(), true},
               {MakeInkSave("a", {}), TProcLinkGCRPar::NewDefault({.smoothBlack = true}), true},
               {MakeInkSave("a", {}), TProcLinkGCRPar::NewDefault(), false},
               {MakeInkSave("a", {}), MakeInkSave("a", {.mode = kMode1}), false}};
  for (const auto& [a, b, equal] : cases) {
    SCOPED_TRACE(a->GetName() + " and " + b->GetName());
    EXPECT_EQ(a->IsEqual(*b), equal);
    // The two may be of different classes, each with its own comparison, so both directions have
    // to agree.
    EXPECT_EQ(b->IsEqual(*a), equal);
  }
}

}  // namespace
