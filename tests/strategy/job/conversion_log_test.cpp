/*
 * Writes logs of conversions with ColTransfLogger and reads them back, from whole files and from
 * damaged ones. One test checks the bytes of the file as well as what ReadLog makes of them, the
 * other feeds ReadLog text written by hand. The files live in a temporary folder of the fixture.
 */
#include "tqor/conversion_log.h"

#include <gtest/gtest.h>

#include <array>
#include <cstddef>
#include <string>

#include "platform/files/files.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

const std::vector<TQor::InkInfo> kInks{{"process", "Cyan"}, {"Brand inks", "Deep\tblue"}};

class ConversionLog : public testing::Test {
 protected:
  ColTransfLog Read(std::string_view content) const {
    EXPECT_TRUE(SaveFile(folder_.Path() / "read.txt", content));
    return ColTransfLogger::ReadLog((folder_.Path() / "read.txt").string());
  }

  const TemporaryFolder folder_;
  const std::filesystem::path path_ = (folder_.Path() / "logs" / "log.txt").string();
};

TEST_F(ConversionLog, HoldsTheInksAndTheSamplesOfEachCall) {
  const Bytes packed{1, 10, 2, 20, 3, 30}, cyan{7, 8}, blue{'\n', 9};
  ColTransfLogger logger;
  logger.StartLogging(path_);
  logger.LogInitConvert(kInks, std::array{0.5, 1.0}.data(), 2);
  logger.LogConvert(std::array{packed.data(), &packed[1]}.data(), 3, 2);
  logger.LogConvert(std::array{cyan.data(), blue.data()}.data(), 2, 1);
  logger.LogConvert(std::array{cyan.data(), blue.data()}.data(), 0, 1);
  logger.StopLogging();
  logger.LogConvert(std::array{cyan.data(), blue.data()}.data(), 2, 1);
  EXPECT_EQ(logger.GetLogFilePath(), path_);

  // A record is its number of samples on a line, then the raw bytes, ink by ink within each
  // sample. As 10 and 9 are samples here, only that number tells where a record ends: 3 samples of
  // 2 inks take 6 bytes, one of them a line feed.
  EXPECT_EQ(ReadFile(path_.string()),
            "2\n0.5\n1\nprocess\nCyan\nBrand inks\nDeep\tblue\n3\n\1\n\2\x14\3\x1e\n2\n\7\n\b\t\n0\n\n");
  const ColTransfLog log = ColTransfLogger::ReadLog(path_.string());
  EXPECT_EQ(log.inkCount, 2);
  EXPECT_EQ(log.values, (std::vector{0.5, 1.0}));
  EXPECT_EQ(log.inks, kInks);
  EXPECT_EQ(log.records, (std::vector<Bytes>{packed, {7, '\n', 8, 9}, {}}));
}

TEST_F(ConversionLog, GivesWhatADamagedFileStillHas) {
  const std::string header = "1\n0.5\nprocess\nCyan\n";
  // A record that is cut short keeps its length, with zeros for what is lost, so 2 bytes of 4 give
  // 4. A negative or huge count ends the reading, and the records before it stay.
  struct {
    std::string content;
    int inks;
    std::vector<Bytes> records;
  } const cases[] = {
      {"", 0, {}},
      {"-2\n", 0, {}},
      {"2000000000\n", 0, {}},
      {header + "4\nab", 1, {{'a', 'b', 0, 0}}},
      {header + "1\na\n-1\nb\n", 1, {{'a'}}},
      {header + "1\na\n2000000000\nb\n", 1, {{'a'}}},
  };
  for (const auto& [content, inks, records] : cases) {
    const ColTransfLog log = Read(content);
    EXPECT_EQ(log.inkCount, inks) << content;
    EXPECT_EQ(log.inks.size(), inks) << content;
    EXPECT_EQ(log.records, records) << content;
  }
  EXPECT_EQ(ColTransfLogger::ReadLog((folder_.Path() / "missing.txt").string()).inkCount, 0);
}

}  // namespace
