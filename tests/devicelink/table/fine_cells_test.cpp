/*
 * Packs the points of fine cells into a string, reads them back into cells of the same layout and
 * compares each cell and part. Damaged strings and cells that don't fit the table then have to be
 * refused. The random numbers start from a fixed seed, so each run sees the same bytes.
 */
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
  // Nine bits take two bytes, and there are seven groups of points: three cells and four parts.
  const std::string none(2 * 7, '\0');  // a bit for each of nine points
  ASSERT_TRUE(fine.TakePoints(table, none));
  EXPECT_EQ(fine.PackPoints(table), none);

  for (FineCells* const cells : {&fine, &fine.finer[0]}) {
    cells->packed = {};
    // Nine points for each cell, each with a byte for every printed ink.
    cells->vertices.resize(cells->cells.size() * 9 * kPrinted);
    for (std::uint8_t& ink : cells->vertices) ink = static_cast<std::uint8_t>(random() % 2);
  }
  const std::string packed = fine.PackPoints(table);
  FineCells read = CellsAnd(kPart);
  ASSERT_TRUE(read.TakePoints(table, packed));
  for (const std::uint32_t cell : fine.cells)
    EXPECT_EQ(read.FindPoints(table, cell), fine.FindPoints(table, cell)) << cell;
  for (const std::uint32_t part : fine.finer[0].cells)
    EXPECT_EQ(read.FindPointsOfPart(table, part), fine.FindPointsOfPart(table, part)) << part;
  EXPECT_EQ(read.PackPoints(table), packed);
  EXPECT_TRUE(read.Fit(2, kPrinted, 4));

  const struct {
    const char* what;
    std::uint32_t part;
    std::string packed;
  } cases[]{{"too short", kPart, packed.substr(1)},
            {"too long", kPart, packed + '\0'},
            {"a part of no cell", 18, packed},
            {"a part beyond the table", 48, packed}};
  for (const auto& [what, part, damaged] : cases) {
    FineCells cells = CellsAnd(part);
    // Either step may find the damage, so a case fails the test only when both accept it.
    EXPECT_FALSE(cells.TakePoints(table, damaged) && cells.Fit(2, kPrinted, 4)) << what;
  }
}

}  // namespace
