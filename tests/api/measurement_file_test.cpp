/*
 * Checks the reader of measurement files against content that FormatMeasurements makes from a
 * known header and four colours. The fixture keeps that content as a string and as a file, so a
 * test can patch bytes and read them through either way in. The file reader keeps its place in
 * file_ between calls, which makes the order of reads matter. The last test needs no file and
 * checks which ink amounts belong to an index in a chart.
 */
#include "colourdb/measurement_file.h"

#include <gmock/gmock.h>

#include "platform/files/files.h"
#include "platform/streams/raw_numbers.h"
#include "platform/text/messages.h"
#include "support/measurements.h"

namespace {

using XYZ = std::array<double, 3>;

constexpr std::size_t kFirstColour = 1552;

// The paper and three colours.
class MeasurementFile : public testing::Test {
 protected:
  MeasurementFile() {
    header_.name = "A chart";
    header_.inkCount = 3;
    header_.steps = {5, 5, 5, 0};
    header_.last = {100, 99.5, 98, 0};
    header_.inks = {"Orange", "Warm Red, the one with a long name", "Yellow", "Black"};
    header_.books = {"pms1000c", "pms1000c", "process", "process"};
    header_.wedgeSteps = 11;
    header_.at480 = {1, 2, 3, 4};
    content_ = FormatMeasurements(
        header_, std::vector<XYZ>{{81, 85, 70.5}, {80, 85, 70.5}, {79, 85, 70.5}, {78, 85, 70.5}});
    Save();
  }

  // Reads on, and tells how that ended.
  int Read(int index) { return sfm_read_from_raw_data_file(file_, path_.c_str(), read_, index, xyz_.data()); }
  // Changes content_ only; Save must follow before the file reader can see it.
  void Put(std::size_t at, std::uint32_t value) { StoreRaw(&content_[at], value); }
  void Save() { ASSERT_TRUE(SaveFile(path_, content_)); }

  TemporaryFolder folder_;
  const fs::path path_ = folder_.Path() / "press.meas";
  SFM_PROC_ID header_, read_;
  std::string content_;
  // Empty until a read opens the file. The read that opens it gives the paper, and later ones give
  // the colour with the index.
  std::shared_ptr<fdbtyp> file_;
  XYZ xyz_{};
};

TEST_F(MeasurementFile, GivesThePaperAndThenEveryColour) {
  EXPECT_EQ(Read(0), 0);
  EXPECT_EQ(xyz_, (XYZ{81, 85, 70.5}));
  EXPECT_EQ(read_.name, "A chart");
  EXPECT_EQ(read_.last, header_.last);
  // 30 characters are kept, the closing space among them.
  EXPECT_EQ(read_.inks[1], "Warm Red, the one with a long ");
  EXPECT_EQ(read_.books, header_.books);
  EXPECT_EQ(read_.wedgeSteps, 11);
  EXPECT_EQ(read_.at480, header_.at480);
  // The index leaves out the paper: 0 is the second colour given to FormatMeasurements, and 2 is
  // the last, 80 - 2 = 78.
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(Read(i), 0);
    EXPECT_EQ(xyz_, (XYZ{80.0 - i, 85, 70.5}));
    EXPECT_EQ(sfm_read_from_buffer(content_, i), xyz_);
  }
  // Past the last index, 2, the answer is 100 and file_ stays open, so an earlier colour can still
  // be read.
  EXPECT_EQ(Read(3), 100);
  EXPECT_EQ(Read(1), 0) << "after the end";
  EXPECT_EQ(sfm_close_file(file_), 0);
  EXPECT_FALSE(file_);
}

// Ink names were shorter, and wedges of the first version always had 21 steps.
TEST_F(MeasurementFile, OlderVersionsAreRead) {
  for (const std::uint32_t version : {1, 2}) {
    Put(12, version);
    // Four names of 10 bytes replace 40 bytes, so nothing behind them moves. "Warm Red 2" fills
    // its 10 bytes and has no closing zero.
    content_.replace(228, 40, std::string("Green\0\0\0\0\0Warm Red 2", 20) + std::string(20, '\0'));
    content_[269] = 9;
    const auto old = sfm_read_header_from_buffer(content_);
    ASSERT_TRUE(old);
    EXPECT_EQ(old->inks, (std::array<std::string, 4>{"Green", "Warm Red 2", "", ""}));
    EXPECT_EQ(old->books[0], "process");
    EXPECT_EQ(old->wedgeSteps, version == 1 ? 21 : 9);
  }
}

TEST_F(MeasurementFile, InksWithoutNamesAreProcessInks) {
  // An empty first name is enough: the other three are still stored, yet all four fall back.
  content_[228] = content_[352] = 0;
  const auto header = sfm_read_header_from_buffer(content_);
  ASSERT_TRUE(header);
  EXPECT_EQ(header->inks, (std::array<std::string, 4>{"C", "M", "Y", "K"}));
  EXPECT_EQ(header->books[3], "process");
}

TEST_F(MeasurementFile, DamagedContentIsRefused) {
  TakeMessages();
  const auto expectMessage = [](const std::string& text) {
    const auto messages = TakeMessages();
    ASSERT_EQ(messages.size(), 1u) << text;
    EXPECT_EQ(messages[0].text, text);
  };
  EXPECT_EQ(Read(0), 0);
  // Colour 1 is spoilt and colour 0 is not, so reading fails at the damage and not before it.
  Put(kFirstColour + 16, 4);
  Save();
  EXPECT_EQ(Read(0), 0);
  EXPECT_EQ(sfm_read_from_buffer(content_, 1), std::nullopt);
  expectMessage("sfm_read_from_buffer : Error in reading from buffer");
  EXPECT_EQ(sfm_read_from_buffer(content_, 3), std::nullopt);
  expectMessage("sfm_read_from_buffer : Cannot read in buffer");

  sfm_close_file(file_);
  EXPECT_EQ(Read(0), 0);
  EXPECT_EQ(Read(1), -1);
  expectMessage("sfm_read_from_raw_data_file : Incorrect data in file " + path_.string());
  EXPECT_FALSE(file_);

  for (const std::uint32_t version : {0, 4}) {
    Put(12, version);
    Save();
    EXPECT_EQ(Read(0), -1);
    expectMessage("sfm_read_from_raw_data_file : Unsupported file format");
    EXPECT_FALSE(sfm_read_header_from_buffer(content_));
    expectMessage("sfm_read_from_buffer : Unsupported file format");
  }
  // The version is still 4 here, yet the missing bytes are what is reported.
  content_.resize(100);
  Save();
  EXPECT_EQ(Read(0), -1);
  expectMessage("sfm_read_from_raw_data_file : Cannot read in file " + path_.string());
}

TEST(MeasurementCharts, TellTheInksOfTheirColours) {
  SFM_PROC_ID grid = ChartFor(Press("cmyk"), 5), old = grid;
  old.version = 2;
  const SFM_PROC_ID solids = ChartFor(Press("cmyk"));
  // With 5 steps cyan runs fastest: 1 + 2 * 5 + 4 * 25 is 25 % cyan, 50 % magenta and 100 %
  // yellow. Behind these 125 come 16 solids whose bits choose the inks, 5 being cyan and yellow,
  // then a wedge of 21 steps of 5 % for each ink. In version 2 a black wedge stands between grid
  // and solids, so 125 + 21 + 8 is solid black.
  const struct {
    SFM_PROC_ID chart;
    int index;
    std::array<double, 4> amounts;
  } cases[] = {{grid, 0, {0, 0, 0, 0}},           {grid, 1 + 2 * 5 + 4 * 25, {25, 50, 100, 0}},
               {grid, 125 + 5, {100, 0, 100, 0}}, {grid, 125 + 16 + 2 * 21 + 3, {0, 0, 15, 0}},
               {old, 125 + 3, {0, 0, 0, 15}},     {old, 125 + 21 + 8, {0, 0, 0, 100}},
               {solids, 5, {100, 0, 100, 0}},     {solids, 16 + 4 * 21 - 1, {0, 0, 0, 100}}};
  for (const auto& [chart, index, amounts] : cases) {
    std::array<double, 4> found;
    std::array<int, 4> steps;
    EXPECT_EQ(sfm_det_dev_coord(index, chart, found.data(), steps.data()), 0);
    EXPECT_THAT(found, testing::ElementsAreArray(amounts)) << index;
  }
  std::array<double, 4> amounts;
  std::array<int, 4> steps;
  // 16 solids and 4 wedges of 21 make 100 colours, so 99 is the last index.
  EXPECT_EQ(sfm_det_dev_coord(16 + 4 * 21, solids, amounts.data(), steps.data()), -1);
  EXPECT_EQ(sfm_det_dev_coord(-1, solids, amounts.data(), steps.data()), -1);
  grid.order[0] = 4;
  EXPECT_EQ(sfm_det_dev_coord(0, grid, amounts.data(), steps.data()), -1);
}

}  // namespace
