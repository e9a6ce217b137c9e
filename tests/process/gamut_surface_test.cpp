/*
 * Checks the triangles with which a process describes the surface of the colours it can print.
 * GetGamutData returns their number, or nothing where it makes no surface, and fills in nine
 * numbers a triangle, three Lab corners, if given a vector. The tests look at the count, at
 * whether the surface is closed and faces outwards, at the effect of an ink mask, and at the order
 * of the triangles. Processes come from the sample library or are calculated from its inks.
 */
#include "process/gamut_surface.h"

#include <gtest/gtest.h>

#include <Eigen/Dense>

#include "library/tlibrary.h"
#include "process/tprocfac.h"
#include "support/sample_library.h"
#include "tqor/inkdatabase.h"
#include "tqor/library.h"
#include "tqor/process.h"

namespace {

class GamutSurfaces : public testing::Test {
 protected:
  // An ink is looked for in the "process" book first and in "ClassicColors" only if that has none,
  // which is how Orange, Green and Violet are found beside Cyan. kInk is the position of black
  // among the names, or -1 without black.
  std::shared_ptr<TProc> MakeInkProc(std::initializer_list<const char*> names, int kInk) const {
    std::vector<std::shared_ptr<TInk>> inks;
    for (const char* const name : names) {
      inks.push_back(TIDB_GetInk(opened_, "process", name));
      if (!inks.back()) inks.back() = TIDB_GetInk(opened_, "ClassicColors", name);
    }
    return factory_->MakeProc({.inks = inks, .kInk = kInk, .alwaysNew = true});
  }

  const std::shared_ptr<TQorLibrary> opened_ = TQor_Init(SampleLibrary().string());
  const std::shared_ptr<TProcFac> factory_ = opened_->Get()->GetProcFac();
};

TEST_F(GamutSurfaces, HaveFacesStripsAndFans) {
  // 432 equals six faces of 6 by 6 squares with two triangles each. Each ink beyond the four adds
  // 456. Four inks without black, or only two inks, give no surface.
  const struct {
    std::shared_ptr<TProc> proc;
    std::optional<int> triangles;
  } cases[] = {
      {MakeInkProc({"Cyan", "Magenta", "Yellow"}, -1), 432},
      {MakeInkProc({"Cyan", "Magenta", "Yellow", "Black"}, 3), 684},
      {MakeInkProc({"Cyan", "Magenta", "Yellow", "Black", "Orange", "Green"}, 3), 684 + 2 * 456},
      {MakeInkProc({"Black", "Cyan", "Magenta", "Yellow"}, 0), 684},
      {MakeInkProc({"Cyan", "Magenta", "Yellow", "Orange"}, -1), std::nullopt},
      {MakeInkProc({"Cyan", "Magenta"}, -1), std::nullopt},
      {factory_->MakeProc("crom_offs"), 24 * 20 * 20},
      {factory_->MakeProc("calibrator"), std::nullopt},
  };
  for (const auto& [proc, triangles] : cases) {
    ASSERT_TRUE(proc);
    SCOPED_TRACE(proc->GetNrInks());
    EXPECT_EQ(proc->GetGamutData(nullptr, nullptr, false, {}), triangles);
    EXPECT_FALSE(proc->GetGamutData(nullptr, nullptr, true, {}));
    std::vector<double> vertices;
    EXPECT_EQ(proc->GetGamutData(&vertices, nullptr, false, {}), triangles);
    // Where there is no surface the vector has to stay empty, hence the 0.
    EXPECT_EQ(std::ssize(vertices), 9 * triangles.value_or(0));
  }
}

// Between the triangles and a point. Only for a closed surface that faces outwards everywhere is it the same
// from each point.
double GetVolume(std::span<const double> triangles, const Eigen::Vector3d& from) {
  // Each triangle forms a tetrahedron with the point, and its volume has a sign. Corners at 1 on
  // the three axes give a determinant of 1 and so 1/6 seen from the origin; with two corners
  // swapped it is -1/6. Over a closed surface the parts outside the body cancel. The numbers must
  // come in groups of nine.
  double volume = 0;
  for (std::size_t i = 0; i < triangles.size(); i += 9) {
    const Eigen::Matrix3d corners = Eigen::Matrix3d::Map(&triangles[i]).colwise() - from;
    volume += corners.determinant() / 6;
  }
  return volume;
}

TEST_F(GamutSurfaces, FaceOutwards) {
  const struct {
    std::shared_ptr<TProc> proc;
    double least, most;
  } cases[] = {
      {factory_->MakeProc("ISOCoated_v2_eci.icc"), 410'000, 420'000},
      {factory_->MakeProc("srgb.icc"), 825'000, 840'000},
      {factory_->MakeProc("crom_offs"), 300'000, 500'000},
      {MakeInkProc({"Cyan", "Magenta", "Yellow"}, -1), 300'000, 500'000},
      {MakeInkProc({"Cyan", "Magenta", "Yellow", "Black"}, 3), 300'000, 500'000},
      // In another order.
      {MakeInkProc({"Black", "Yellow", "Magenta", "Cyan"}, 0), 300'000, 500'000},
      {MakeInkProc({"Violet", "Green", "Orange"}, -1), 200'000, 300'000},
      {TQor_ProcMakeICCProfile(factory_->MakeProc("ISOCoated_v2_eci.icc"), std::array{3, 0, 2, 1}.data()),
       410'000, 420'000},
  };
  for (const auto& [proc, least, most] : cases) {
    SCOPED_TRACE(proc->GetName());
    std::vector<double> vertices;
    ASSERT_TRUE(proc->GetGamutData(&vertices, nullptr, false, {}));
    const double volume = GetVolume(vertices, {0, 0, 0});
    EXPECT_GT(volume, least);
    EXPECT_LT(volume, most);
    // This point lies far outside the body, so a hole or a single triangle turned round would
    // change the sum by much more than the 1 allowed.
    EXPECT_NEAR(GetVolume(vertices, {900, 900, 900}), volume, 1);
  }
}

TEST_F(GamutSurfaces, AreThoseOfTheInksThatMayPrint) {
  const auto volumeOf = [](TProc& press, const std::vector<bool>& mask) {
    std::vector<double> vertices;
    EXPECT_TRUE(press.GetGamutData(&vertices, nullptr, false, mask));
    return GetVolume(vertices, {0, 0, 0});
  };
  // An empty mask lets all inks print. The seven ink profile held to its first four must come
  // close to the four ink one, while taking the fourth ink from the measured process, or green
  // from the calculated one, must cost over a tenth of the volume.
  const auto profile = factory_->MakeProc("Seven inks.icc"), measured = factory_->MakeProc("crom_offs"),
             calculated = MakeInkProc({"Green", "Black", "Cyan", "Magenta", "Yellow"}, 1);
  EXPECT_NEAR(volumeOf(*profile, {true, true, true, true, false, false, false}),
              volumeOf(*factory_->MakeProc("ISOCoated_v2_eci.icc"), {}), 1000);
  EXPECT_LT(volumeOf(*measured, {true, true, true, false}), 0.9 * volumeOf(*measured, {}));
  EXPECT_LT(volumeOf(*calculated, {false, true, true, true, true}), 0.9 * volumeOf(*calculated, {}));
}

TEST_F(GamutSurfaces, BeginAtThePaperAndEndWhereAllInksAreSolid) {
  const auto proc = MakeInkProc({"Cyan", "Magenta", "Yellow", "Black"}, 3);
  std::vector<double> vertices;
  ASSERT_TRUE(proc->GetGamutData(&vertices, nullptr, false, {}));
  const std::vector<double> first{1, 1, 1, 1, 5 / 6., 1, 1, 1, 5 / 6., 5 / 6., 1, 1};
  const std::vector<double> last{0, 1, 1 / 6., 0, 0, 1, 0, 0, 0, 0, 0, 0};
  // A device value of 1 is no ink and 0 a solid. The first triangle starts at the paper and goes
  // one step of 1/6 into cyan, then into magenta. The last of the 684 triangles has index 683, so
  // its numbers start at 9 * 683; this place has to follow if the count changes.
  for (const auto& [device, place] : {std::pair(first, 0), std::pair(last, 9 * 683)}) {
    std::array<double, 9> labs;
    ASSERT_EQ(proc->ToLab(device, labs, {}), 0);
    for (int i = 0; i < 9; ++i) EXPECT_NEAR(vertices[place + i], labs[i], 1e-6) << i;
  }
}

}  // namespace
