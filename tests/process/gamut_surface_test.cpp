#include "process/gamut_surface.h"

#include <gtest/gtest.h>

#include "library/tlibrary.h"
#include "process/tprocfac.h"
#include "support/sample_library.h"
#include "tqor/inkdatabase.h"
#include "tqor/library.h"

namespace {

class GamutSurfaces : public testing::Test {
 protected:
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
  const struct {
    std::shared_ptr<TProc> proc;
    std::optional<int> triangles;
  } cases[] = {
      {MakeInkProc({"Cyan", "Magenta", "Yellow"}, -1), 432},
      {MakeInkProc({"Cyan", "Magenta", "Yellow", "Black"}, 3), 684},
      {MakeInkProc({"Cyan", "Magenta", "Yellow", "Black", "Orange", "Green"}, 3), 684 + 2 * 456},
      {MakeInkProc({"Black", "Cyan", "Magenta", "Yellow"}, 0), std::nullopt},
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
    EXPECT_EQ(std::ssize(vertices), 9 * triangles.value_or(0));
  }
}

TEST_F(GamutSurfaces, BeginAtThePaperAndEndWhereAllInksAreSolid) {
  const auto proc = MakeInkProc({"Cyan", "Magenta", "Yellow", "Black"}, 3);
  std::vector<double> vertices;
  ASSERT_TRUE(proc->GetGamutData(&vertices, nullptr, false, {}));
  const std::vector<double> first{1, 1, 1, 1, 5 / 6., 1, 1, 1, 5 / 6., 5 / 6., 1, 1};
  const std::vector<double> last{0, 1, 1 / 6., 0, 0, 1, 0, 0, 0, 0, 0, 0};
  for (const auto& [device, place] : {std::pair(first, 0), std::pair(last, 9 * 683)}) {
    std::array<double, 9> labs;
    ASSERT_EQ(proc->ToLab(device, labs, {}), 0);
    for (int i = 0; i < 9; ++i) EXPECT_NEAR(vertices[place + i], labs[i], 1e-6) << i;
  }
}

}  // namespace
