#include "devicelink/table/fine_cells.h"

#include <gtest/gtest.h>

#include <random>

#include "platform/numeric/tetrab.h"

namespace {

// Of a table with four points on each of two inputs.
FineCells CellsAnd(std::uint32_t lastPart) {
  return {.cells = {0, 5, 10}, .finer = {{.cells = {0, 8, 17, lastPart}}}};
}

TEST(FineCells, ComeBackFromThePointsThatAreNoMixtures) {
  constexpr std::uint32_t kPart = 40;
  constexpr int kPrinted = 5;
  std::mt19937 random(1);
  md_tetrab table = *md_tetrab_new(2, kPrinted, 4);
  for (std::uint8_t& ink : md_tetrab_dataptr(table)) ink = static_cast<std::uint8_t>(random());
  FineCells fine = CellsAnd(kPart);
  const std::string none(2 * 7, '\0');  // a bit for each of nine points
  ASSERT_TRUE(fine.TakePoints(table, none));
  EXPECT_EQ(fine.PackPoints(table), none);

  for (auto* const points : {&fine.vertices, &fine.finer[0].vertices})
    for (int i = 0; i < 8; ++i) (*points)[random() % points->size()] ^= 1;
  const std::string packed = fine.PackPoints(table);
  FineCells read = CellsAnd(kPart);
  ASSERT_TRUE(read.TakePoints(table, packed));
  EXPECT_EQ(read.vertices, fine.vertices);
  EXPECT_EQ(read.finer[0].vertices, fine.finer[0].vertices);
  EXPECT_TRUE(read.Fit(2, kPrinted, 4));

  const struct {
    const char* what;
    std::uint32_t part;
    std::string packed;
  } cases[]{{"too short", kPart, packed.substr(1)},
            {"too long", kPart, packed + '\0'},
            {"a part of no cell", 18, packed},
            {"a part beyond the table", 48, packed}};
  for (const auto& [what, part, damaged] : cases)
    EXPECT_FALSE(CellsAnd(part).TakePoints(table, damaged)) << what;
}

}  // namespace
