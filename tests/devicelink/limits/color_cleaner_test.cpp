#include "devicelink/limits/color_cleaner.h"

#include <gmock/gmock.h>

#include "library/tlibrary.h"
#include "platform/numeric/geometry.h"
#include "process/tprocfac.h"
#include "support/sample_library.h"

namespace {

using Bytes = std::array<std::uint8_t, 4>;

struct CleanedTable : testing::Test {
  std::unique_ptr<md_tetrab> Sample() const {
    const auto link = std::make_shared<TProcLink>(par);
    TableProgress progress(*link, {}, 0);
    return SampleTable(*par.source, *par.destination, layout,
                       TableColours(link->GetPipeline(LinkPipeline::Inks::all)), progress);
  }

  static Bytes Convert(const md_tetrab& table, const Bytes& in) {
    Bytes out;
    md_tetrab_interp(table, std::array{&in[0], &in[1], &in[2], &in[3]}.data(), 1,
                     std::array{&out[0], &out[1], &out[2], &out[3]}.data(), 1, 1);
    return out;
  }

  double Difference(const Bytes& first, const Bytes& second) const {
    std::vector<double> device(8), labs(6);
    par.destination->BytesToDevice(first, 0, 255, std::span(device).first(4));
    par.destination->BytesToDevice(second, 0, 255, std::span(device).last(4));
    par.destination->ToLab(device, labs, {.intent = TQor::RenderingIntent::Relative});
    return vect_distance(&labs[0], &labs[3], 3);
  }

  const std::shared_ptr<TQorLibrary> handle = TQor_Init(SampleLibrary().string());
  const std::shared_ptr<TProcFac> processes = handle->Get()->GetProcFac();
  TProcLinkPar par = *TProcLinkPar::Make("dorvu", processes->MakeProc("ISOCoated_v2_eci.icc"),
                                         processes->MakeProc("Uncoated press.icc"), {});
  const TableLayout layout{.points = 16};
};

TEST_F(CleanedTable, PrintsCleanColoursAloneAndWithoutSteps) {
  par.cleanColors = TCleanColorsSettings(4);
  par.cleanColors.AddPrimary(3);
  const auto before = Sample();
  md_tetrab table = *before;
  CleanColors(table, layout, par);

  // As large a difference as the traces of other inks make. Black is printed by all inks at first; its solid
  // is darker than black alone can be.
  const struct {
    std::vector<int> inks;
    int end;
    double difference;
  } cases[]{{{0}, 255, 6}, {{1}, 255, 6}, {{2}, 255, 4}, {{3}, 210, 1}, {{0, 1}, 255, 6}, {{1, 2}, 255, 8}};
  for (const auto& [inks, end, difference] : cases) {
    for (int byte = 0; byte <= end; ++byte) {
      Bytes in{};
      for (const int ink : inks) in[ink] = byte;
      const Bytes out = Convert(table, in);
      EXPECT_LE(Difference(out, Convert(*before, in)), difference) << inks[0] << " at " << byte;
      if (byte < 17) continue;  // next to the paper, which stays as it is
      for (int ink = 0; ink < 4; ++ink) EXPECT_TRUE(std::ranges::count(inks, ink) || out[ink] == 0) << byte;
    }
    for (int other = 0; other < 4; ++other) {
      if (std::ranges::count(inks, other)) continue;
      Bytes in{};
      for (const int ink : inks) in[ink] = 128;
      for (Bytes last = Convert(table, in); ++in[other] < 60;) {
        const Bytes next = Convert(table, in);
        EXPECT_LE(Difference(last, next), 1.2) << inks[0] << " beside " << other << " at " << int(in[other]);
        last = next;
      }
    }
  }
  const Bytes far{170, 170, 170, 0};
  EXPECT_EQ(Convert(table, far), Convert(*before, far));
}

TEST_F(CleanedTable, KeepsThePaperThatAProofPrints) {
  auto table = *md_tetrab_new(4, 4, 16);
  std::ranges::fill(md_tetrab_dataptr(table), 20);
  par.cleanColors.AddPrimary(0);
  CleanColors(table, layout, par);
  const struct { int cyan, yellow; } cases[]{{0, 20}, {17, 16}, {34, 11}, {85, 0}, {255, 0}};
  for (const auto& [cyan, yellow] : cases) EXPECT_EQ(Convert(table, {std::uint8_t(cyan)})[2], yellow) << cyan;
}

TEST_F(CleanedTable, StaysAsItIsForInksThatItLacks) {
  const auto before = Sample();
  const struct {
    std::vector<int> inputs, primaries;
    std::pair<int, int> secondary;
  } cases[]{{{}, {-1, 4, 1000}, {0, 4}},
            {{kHeldAtNoInk, 0, 1, 2}, {0}, {1, 0}},
            {{0, 1, 2, kHeldAtSolid}, {0}, {1, 0}}};
  for (const auto& [inputs, primaries, secondary] : cases) {
    par.cleanColors = {};
    for (const int ink : primaries) par.cleanColors.AddPrimary(ink);
    par.cleanColors.AddSecondary(secondary.first, secondary.second);
    md_tetrab table = *before;
    CleanColors(table, {.points = 16, .inputs = inputs}, par);
    EXPECT_EQ(table.vertices, before->vertices);
  }
}

}  // namespace
