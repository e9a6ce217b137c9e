#include <gmock/gmock.h>

#include <cmath>
#include <random>

#include "library/tlibrary.h"
#include "platform/numeric/geometry.h"
#include "process/tproc_iccdev.h"
#include "support/library_tree.h"
#include "support/profiles.h"

namespace {

using testing::ElementsAre;
using Colour = std::array<double, 3>;

std::shared_ptr<TProcICCDev> Make(const std::string& profile) {
  static const LibraryTree tree;
  static const auto library = tree.Open();
  return std::make_shared<TProcICCDev>(library->Get(), profile);
}

// Cyan, magenta, yellow, black, orange, green and violet, with tables of three points.
std::shared_ptr<TProcICCDev> MakeSevenInks() {
  const auto proc = Make(SevenInkProfile());
  using enum TQor::InkSetInk;
  std::vector<TQor::InkInfo> inks;
  for (const auto ink : {Cyan, Magenta, Yellow, Black, Orange, Green, Violet}) inks.emplace_back(ink);
  EXPECT_EQ(proc->SetInks(inks), 0);
  return proc;
}

class IccGamut : public InstalledProfiles {};

TEST_F(IccGamut, HasASurfaceAsFineAsTheTable) {
  const std::string cmyk = ReadProfile("ghostscript/default_cmyk.icc");
  const struct {
    std::shared_ptr<TProcICCDev> proc;
    int triangles;
  } cases[] = {{Make(cmyk), 24 * 8 * 8},
               {Make(ReadProfile("sRGB.icc")), 12 * 15 * 15},
               {Make(ReadProfile("ghostscript/default_gray.icc")), 0},
               {MakeSevenInks(), (24 + 3 * 12) * 2 * 2}};
  for (const auto& [proc, triangles] : cases) {
    EXPECT_EQ(proc->GetGamutData(nullptr, nullptr, false, {}), triangles) << proc->GetName();
    std::vector<double> vertices;
    EXPECT_EQ(proc->GetGamutData(&vertices, nullptr, false, {}), triangles);
    EXPECT_EQ(std::ssize(vertices), 9 * triangles);
  }
  EXPECT_FALSE(Make(cmyk)->GetGamutData(nullptr, nullptr, true, {}));
  EXPECT_FALSE(Make("no profile")->GetGamutData(nullptr, nullptr, false, {}));
}

TEST_F(IccGamut, LiesWithinItsSurface) {
  constexpr Colour kCentre{55, 0, 0};
  for (const auto& proc :
       {Make(ReadProfile("ghostscript/default_cmyk.icc")), Make(ReadProfile("sRGB.icc"))}) {
    std::vector<double> vertices;
    ASSERT_TRUE(proc->GetGamutData(&vertices, nullptr, false, {}));
    TetraVol::TTetraVolume volume;
    for (std::size_t i = 0; i < vertices.size(); i += 9) {
      const std::span all(vertices);
      tetra_volume_add_plane(volume, all.subspan(i).first<3>(), all.subspan(i + 3).first<3>(),
                             all.subspan(i + 6).first<3>());
    }
    std::mt19937 random(1);
    std::uniform_real_distribution<double> anyValue(0, 1);
    for (int i = 0; i < 300; ++i) {
      std::vector<double> device(proc->GetNrInks());
      for (double& value : device) value = anyValue(random);
      Colour lab, beyond;
      ASSERT_EQ(proc->ToLab(device, lab, {}), 0);
      for (int c = 0; c < 3; ++c) beyond[c] = kCentre[c] + 100 * (lab[c] - kCentre[c]);
      const auto edge = tetra_volume_line_intersect(volume, kCentre, beyond);
      ASSERT_TRUE(edge);
      EXPECT_GT(vect_distance(edge->data(), kCentre.data(), 3) + 1,
                vect_distance(lab.data(), kCentre.data(), 3));
    }
  }
}

TEST_F(IccGamut, TellsWhatCanBePrinted) {
  const auto cmyk = Make(ReadProfile(kCoatedPress)), rgb = Make(ReadProfile("sRGB.icc"));
  struct {
    Colour lab;
    bool onPress, onDisplay;
  } cases[] = {{{60, 0, 0}, true, true},  {{55, -35, -45}, true, false}, {{88, -80, 80}, false, true},
               {{48, 70, 0}, true, true}, {{50, 110, 0}, false, false},  {{32, 61, -101}, false, true}};
  for (const auto& [lab, onPress, onDisplay] : cases) {
    Colour white, xyz;
    cmyk->GetLibrary()->GetWhiteXYZ(nullptr, nullptr, white);
    TLabSpace(white).LabToXYZ(lab, xyz);
    EXPECT_EQ(cmyk->IsInsideGamut(nullptr, nullptr, xyz), onPress) << testing::PrintToString(lab);
    EXPECT_EQ(rgb->IsInsideGamut(nullptr, nullptr, xyz), onDisplay) << testing::PrintToString(lab);
    EXPECT_EQ(rgb->IsInsideGamutLab(nullptr, nullptr, lab), onDisplay) << testing::PrintToString(lab);
  }
}

TEST_F(IccGamut, IsSampledOnTheGridOfTheTable) {
  const auto grid = MakeSevenInks()->DoGetGridCombinations();
  ASSERT_EQ(grid.size(), 7u);
  EXPECT_THAT(grid[6], ElementsAre(1.0, 0.5, 0.0));
  EXPECT_THAT(Make(ReadProfile("sRGB.icc"))->DoGetGridCombinations()[0], ElementsAre(1.0, 0.0));
}

TEST_F(IccGamut, IsSearchedInGroupsOfNeighbouringInks) {
  EXPECT_THAT(Make(ReadProfile(kCoatedPress))->GetInkOrder(), ElementsAre(ElementsAre(1, 2, 3, 0)));
  EXPECT_THAT(MakeSevenInks()->GetInkOrder(),
              ElementsAre(ElementsAre(1, 2, 3, 0, -1, -1, -1), ElementsAre(-1, 2, 3, 0, 1, -1, -1),
                          ElementsAre(1, -1, 3, 0, -1, 2, -1), ElementsAre(1, 2, -1, 0, -1, -1, 3),
                          ElementsAre(-1, 2, -1, 0, 1, -1, -1), ElementsAre(-1, -1, 2, 0, 1, -1, -1),
                          ElementsAre(-1, -1, 2, 0, -1, 1, -1), ElementsAre(1, -1, -1, 0, -1, 2, -1),
                          ElementsAre(1, -1, -1, 0, -1, -1, 2), ElementsAre(-1, 1, -1, 0, -1, -1, 2)));
}

}  // namespace
