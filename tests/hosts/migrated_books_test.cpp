/*
 * Checks that an ink book prints the same bytes after TIDB_MigrateBook as before it. The test
 * stores a book of three inks and one job for each of two strategy types, closes that library, and
 * prints through newly opened handles before and after the migration. Print finds strategy and
 * inks by name, so book and jobs go through storage on the way. What is compared is one string of
 * bytes per ink, and one for two inks printed together.
 */
#include <gtest/gtest.h>

#include <array>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "support/sample_library.h"
#include "tqor/inkdatabase.h"
#include "tqor/strategy.h"
#include "tqor/strategy_jobs.h"
#include "tqor/tqor_db.h"

namespace {

using Library = std::shared_ptr<TQorLibrary>;
using Bytes = std::vector<std::uint8_t>;

constexpr const char* kInks[] = {"Measured", "Sand", "Cream"};

// 256 levels of each ink of the book, and what lies between the first two of them, on another press.
std::map<std::string, Bytes> Print(const Library& library, TQor::ColTransfType type) {
  // The test saves its jobs under names built in the same way, and both must agree.
  const std::string name = "Job " + std::to_string(static_cast<int>(type));
  const auto strategy = TQor_ColTransfDBNew(library, name.c_str());
  std::map<std::string, Bytes> printed;
  const auto print = [&](const std::string& what, const std::vector<std::shared_ptr<TInk>>& inks) {
    constexpr int kLevels = 256;
    std::vector<Bytes> in(inks.size(), Bytes(kLevels)), out(4, Bytes(kLevels));
    // The first ink is an even ramp. The second gets level times 37 cut to a byte, so level 7
    // gives 259 and is stored as 3; as 37 is odd, it still takes all 256 values, once each.
    for (std::size_t ink = 0; ink < in.size(); ++ink)
      for (int level = 0; level < kLevels; ++level) in[ink][level] = ink == 0 ? level : level * 37;
    std::vector<const std::uint8_t*> from;
    std::vector<std::uint8_t*> to;
    for (const Bytes& plane : in) from.push_back(plane.data());
    for (Bytes& plane : out) to.push_back(plane.data());
    // ASSERT needs a function without a result, which this lambda is and Print isn't.
    ASSERT_EQ(TQor_ColTransfInitConvert(strategy, inks, nullptr, 1, 0, 255, 1, 0, 255, false, kLevels, {}, {},
                                        nullptr, nullptr, nullptr, false),
              0)
        << what;
    EXPECT_EQ(TQor_ColTransfConvert(strategy, from.data(), to.data(), kLevels, 0, 0), 0) << what;
    TQor_ColTransfEndConvert(strategy, true);
    for (const Bytes& plane : out) printed[what].insert(printed[what].end(), plane.begin(), plane.end());
  };
  const auto find = [&](const char* ink) { return TIDB_GetInk(library, "Mine", ink); };
  for (const char* const ink : kInks) print(ink, {find(ink)});
  print("together", {find(kInks[0]), find(kInks[1])});
  return printed;
}

Library OpenAnew(const SampleCopy& sample) {
  return TQor_Init(sample.root.string(), "", nullptr, false, true);
}

}  // namespace

TEST(MigratedInkBook, PrintsTheSameBytesAsBefore) {
  const SampleCopy sample;
  constexpr TQor::ColTransfType kTypes[] = {TQor::ColTransfType::Classic, TQor::ColTransfType::Digital};
  {
    // Released at the end of this block, so that what follows can't lean on books or jobs in its
    // memory.
    const Library library = OpenAnew(sample);
    ASSERT_EQ(TIDB_CreateInkBook(library, "Mine", "", 1, 2, 2, TQor::InkBookType::Local, false, ""), 0);
    const double cream[] = {88, 2, 25};
    const std::shared_ptr<TInk> inks[] = {TIDB_GetInk(library, "process", "Magenta"),
                                          TIDB_GetInk(library, "pms1000c", "Sand"),
                                          TIDB_GetColorInk(library, "lab", cream, 0.9, "", nullptr, "")};
    for (std::size_t i = 0; i < std::size(inks); ++i)
      ASSERT_EQ(TIDB_AddInk(library, "Mine", -1, -1, -1, inks[i], kInks[i], false), 0) << kInks[i];
    ASSERT_EQ(TIDB_SaveBook(library, "Mine"), 0);
    for (const auto type : kTypes) {
      const auto strategy = TQor_ColTransfNew(library, type, "dorvu", "ISOCoated_v2_eci.icc",
                                              "Uncoated press.icc", {}, TQor::BlackGeneration::Separation,
                                              TQor::RenderingIntent::Relative, 0, nullptr, nullptr);
      const std::string name = "Job " + std::to_string(static_cast<int>(type));
      ASSERT_EQ(TQor_ColTransfSave(strategy, name.c_str(), nullptr, true, false), 0);
    }
  }
  std::map<TQor::ColTransfType, std::map<std::string, Bytes>> before;
  for (const auto type : kTypes) before[type] = Print(OpenAnew(sample), type);
  ASSERT_EQ(TIDB_MigrateBook(OpenAnew(sample), "Mine", nullptr), 0);
  for (const auto type : kTypes) {
    // Ten different bytes at least show that something was printed; two blank results would be
    // equal as well.
    for (const auto& [what, bytes] : before[type])
      EXPECT_GE(std::set(bytes.begin(), bytes.end()).size(), 10u) << what;
    EXPECT_EQ(Print(OpenAnew(sample), type), before[type]);
  }
}
