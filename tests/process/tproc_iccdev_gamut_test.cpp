/*
 * Checks which colours the gamut of an ICC profile holds and how its surface and its grid of inks
 * are built. The fixture opens the sample library anew for each test and takes a press with four
 * inks, one with seven and a screen from it. GetGamutData gives the surface as triangles in Lab,
 * which FindEdge cuts with a ray to see how far the gamut reaches in one direction.
 */
#include <gmock/gmock.h>

#include <Eigen/Dense>
#include <random>

#include "library/tlibrary.h"
#include "process/tproc_iccdev.h"
#include "process/tprocfac.h"
#include "support/profiles.h"
#include "support/sample_library.h"
#include "tqor/library.h"

namespace {

using testing::ElementsAre;
using Colour = std::array<double, 3>;

class IccGamut : public testing::Test {
 protected:
  // Members are initialised in the order they are declared, so the library must stay above the
  // processes that are made from it.
  const std::shared_ptr<TQorLibrary> opened_ = TQor_Init(SampleLibrary().string());
  const std::shared_ptr<TLibrary> library_ = opened_->Get();
  const std::shared_ptr<TProc> press_ = library_->GetProcFac()->MakeProc("ISOCoated_v2_eci.icc"),
                               sevenInks_ = library_->GetProcFac()->MakeProc("Seven inks.icc"),
                               screen_ = library_->GetProcFac()->MakeProc("srgb.icc");
};

TEST_F(IccGamut, HasASurfaceAsFineAsTheTable) {
  const auto grey = NewProfile(cmsSigOutputClass, cmsSigGrayData);
  // The surface is split by the steps of the table: 9 points make 8 steps, so each of 24 triangles
  // becomes 8 * 8 and the press has 1536. Three colours span a cube with 6 faces of two triangles,
  // hence the 12 for the screen, 2700 in all.
  const struct {
    std::shared_ptr<TProc> proc;
    int triangles;
  } cases[] = {{press_, 24 * 8 * 8},                 // a table of 9 points
               {sevenInks_, (24 + 3 * 12) * 4 * 4},  // of 5
               {screen_, 12 * 15 * 15},              // without a table
               {std::make_shared<TProcICCDev>(library_, BytesOf(grey)), 0}};
  for (const auto& [proc, triangles] : cases) {
    // Grey spans no surface and answers 0 triangles, which is not the same as the empty answer of
    // a process without a profile.
    EXPECT_EQ(proc->GetGamutData(nullptr, nullptr, false, {}), triangles) << proc->GetName();
    EXPECT_FALSE(proc->GetGamutData(nullptr, nullptr, true, {}));
  }
  EXPECT_FALSE(TProcICCDev(library_, "no profile").GetGamutData(nullptr, nullptr, false, {}));
}

// How many times the way leads from the centre to the surface.
double FindEdge(std::span<const double> triangles, const Eigen::Vector3d& centre,
                const Eigen::Vector3d& way) {
  constexpr double kRounding = 1e-9;
  double edge = 0;
  for (std::size_t i = 0; i < triangles.size(); i += 9) {
    // Nine numbers are one triangle. Eigen stores by columns, so each column is a corner, seen
    // from the centre.
    const Eigen::Matrix3d corners = Eigen::Matrix3d::Map(&triangles[i]).colwise() - centre;
    // Writes the way as a sum of the three corners. If no share is negative, the ray passes
    // through the triangle, whose points have shares that sum to 1. A sum of 0.5 thus means that
    // the surface lies at twice the way.
    const Eigen::Vector3d shares = corners.fullPivLu().solve(way);
    // The last condition drops flat triangles, for which the solver returns shares that do not
    // lead to the way. The largest hit wins, as a ray can cross several triangles.
    if (shares.minCoeff() >= -kRounding && shares.sum() > 0 && (corners * shares).isApprox(way))
      edge = std::max(edge, 1 / shares.sum());
  }
  return edge;
}

TEST_F(IccGamut, LiesWithinItsSurface) {
  const Eigen::Vector3d kCentre(55, 0, 0);
  for (const auto& proc : {press_, screen_}) {
    std::vector<double> vertices;
    const auto triangles = proc->GetGamutData(&vertices, nullptr, false, {});
    ASSERT_TRUE(triangles);
    ASSERT_EQ(std::ssize(vertices), 9 * *triangles);
    std::mt19937 random(1);
    std::uniform_real_distribution<double> anyValue(0, 1);
    for (int i = 0; i < 300; ++i) {
      std::vector<double> device(proc->GetNrInks());
      for (double& value : device) value = anyValue(random);
      Eigen::Vector3d lab;
      ASSERT_EQ(proc->ToLab(device, std::span<double, 3>(lab.data(), 3), {}), 0);
      const double distance = (lab - kCentre).norm();
      // Distance times edge is where the surface lies, and a colour may stand out by less than 1:
      // at 40 from the centre, an edge of 0.98 gives 39.2 + 1, which is enough.
      EXPECT_GT(distance * FindEdge(vertices, kCentre, lab - kCentre) + 1, distance);
    }
  }
}

TEST_F(IccGamut, TellsWhatCanBePrinted) {
  // Each process has a colour that another one lacks, and the last colour is beyond all three.
  struct {
    Colour lab;
    bool onPress, withSevenInks, onScreen;
  } cases[] = {{{60, 0, 0}, true, true, true},      {{55, -35, -46}, true, true, false},
               {{47, 71, -3}, true, true, true},    {{65, -62, 25}, false, true, false},
               {{86, -76, 76}, false, false, true}, {{50, 110, 0}, false, false, false}};
  for (const auto& [lab, onPress, withSevenInks, onScreen] : cases) {
    SCOPED_TRACE(testing::PrintToString(lab));
    Colour white, xyz;
    library_->GetWhiteXYZ(nullptr, nullptr, white);
    // The colours are given as Lab relative to the white of the library, while IsInsideGamut
    // expects XYZ.
    TLabSpace(white).LabToXYZ(lab, xyz);
    EXPECT_EQ(press_->IsInsideGamut(nullptr, nullptr, xyz), onPress);
    EXPECT_EQ(sevenInks_->IsInsideGamut(nullptr, nullptr, xyz), withSevenInks);
    EXPECT_EQ(screen_->IsInsideGamut(nullptr, nullptr, xyz), onScreen);
  }
}

TEST_F(IccGamut, IsSampledOnTheGridOfTheTable) {
  const auto grid = sevenInks_->DoGetGridCombinations();
  ASSERT_EQ(grid.size(), 7u);
  // A table of 5 points gives steps of 0.25, from bare paper at 1 down to full ink. Without a
  // table only the two ends remain.
  EXPECT_THAT(grid[6], ElementsAre(1.0, 0.75, 0.5, 0.25, 0.0));
  EXPECT_THAT(screen_->DoGetGridCombinations()[0], ElementsAre(1.0, 0.0));
}

TEST_F(IccGamut, IsSearchedInGroupsOfNeighbouringInks) {
  EXPECT_THAT(press_->GetInkOrder(), ElementsAre(ElementsAre(1, 2, 3, 0)));
  // Each row is a group with one entry per ink: its place in the order, or -1 if it is not in the
  // group. The second row takes ink 3 first, then 4, 1 and 2. Ink 3 leads every group.
  EXPECT_THAT(sevenInks_->GetInkOrder(),
              ElementsAre(ElementsAre(1, 2, 3, 0, -1, -1, -1), ElementsAre(-1, 2, 3, 0, 1, -1, -1),
                          ElementsAre(1, -1, 3, 0, -1, 2, -1), ElementsAre(1, 2, -1, 0, -1, -1, 3),
                          ElementsAre(-1, 2, -1, 0, 1, -1, -1), ElementsAre(-1, -1, 2, 0, 1, -1, -1),
                          ElementsAre(-1, -1, 2, 0, -1, 1, -1), ElementsAre(1, -1, -1, 0, -1, 2, -1),
                          ElementsAre(1, -1, -1, 0, -1, -1, 2), ElementsAre(-1, 1, -1, 0, -1, -1, 2)));
}

}  // namespace
