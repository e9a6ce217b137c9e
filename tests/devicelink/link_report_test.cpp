/*
 * Checks the text reports on stored links against the links themselves. For each case a link is
 * made, named and saved, and its report is written to the folder that ZEL_QOR_LOG names. The
 * report must hold certain passages and a certain number of colour rows. The bytes of these rows
 * are then read back and sent through the stored link, which has to print exactly what the report
 * says.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <sstream>

#include "platform/files/files.h"
#include "support/library_tree.h"
#include "support/sample_library.h"
#include "tqor/devicelink.h"
#include "tqor/process.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

constexpr const char *kCoated = "ISOCoated_v2_eci.icc", *kUncoated = "Uncoated press.icc";

// The bytes in front of the next bar; nothing for a line of text.
Bytes ReadBytes(std::istream& line) {
  std::string column;
  std::getline(line, column, '|');
  // A row of a curve such as "0     0.00    0.00" has dots and so counts as text, as does a
  // heading with letters.
  if (column.find_first_not_of(" 0123456789") != std::string::npos) return {};
  std::istringstream numbers(column);
  Bytes bytes;
  for (int byte; numbers >> byte;) bytes.push_back(static_cast<std::uint8_t>(byte));
  return bytes;
}

class LinkReports : public testing::Test {
 protected:
  // The members are made before this body runs, so the folder exists by now and the library is
  // already open when the variable is set.
  LinkReports() { setenv("ZEL_QOR_LOG", folder_.Path().c_str(), 1); }
  ~LinkReports() override { unsetenv("ZEL_QOR_LOG"); }

  const TemporaryFolder folder_;
  const SampleCopy sample_;
  const std::shared_ptr<TQorLibrary> library_ = TQor_Init(sample_.root.string());
};

TEST_F(LinkReports, TellWhatLinksPrint) {
  // noInk is the byte that stands for an unprinted channel: 0 for inks, 255 for the screen, whose
  // white gives no ink. colours counts the rows with bytes on both sides of the first bar, for
  // example 33 * 33 * 33 + 256 = 36193 where black is apart.
  const struct {
    const char *name, *source, *destination;
    TQor::ProcLinkPar settings;
    int noInk;
    std::size_t colours;
    std::vector<const char*> texts;
  } cases[] = {
      {"Four inks, v1.2",
       kCoated,
       kUncoated,
       {},
       0,
       16 * 16 * 16 * 16,
       {"No input curves\n\nNo output curves\n\n",
        "  C   M   Y   K  -->  C   M   Y   K  | DeltaE | DE2000 | TAC(%)\n"
        "-------------------------------------|--------|--------|--------\n"
        "  0   0   0   0  |    0   0   0   0  |   0.00 |   0.00 |   0\n",
        "\nMaximum TAC     = "}},
      {"Black apart",
       kCoated,
       kUncoated,
       {.blackMap = TQor::BlackGeneration::Black},
       0,
       33 * 33 * 33 + 256,
       {"Input curves\n         C       M       Y       K\n  0     0.00    0.00    0.00    0.00\n"}},
      {"Screen",
       "srgb.icc",
       kCoated,
       {},
       255,
       33 * 33 * 33,
       {"  R   G   B  -->  C   M   Y   K  | DeltaE", "\n255 255 255  |    0   0   0   0  |   0.00"}},
      {"Seven inks", "Seven inks.icc", kUncoated, {}, 0, 4 * 28561 + 78125, {"\nAverage deltaE = | "}},
      {"Unified", kCoated, kUncoated, {.unified = true}, 0, 83521, {"\nThe FromLab Table \n/"}},
  };
  for (const auto& [name, source, destination, settings, noInk, colours, texts] : cases) {
    SCOPED_TRACE(name);
    const auto made = TQor_ProcLinkNew(library_, "dorvu", TQor_ProcDBNew(library_, source),
                                       TQor_ProcDBNew(library_, destination), settings);
    ASSERT_EQ(TQor_ProcLinkSetName(made, name), 0);
    ASSERT_EQ(TQor_ProcLinkSaveInDB(made, 0), 0);
    ASSERT_EQ(TQor_PLSnoop(library_, "dorvu", name), 0);
    const auto files = ListFiles(folder_.Path(), "txt");
    // Each round removes its report after reading it, so a single file here is the one of this
    // case.
    ASSERT_EQ(files.size(), 1u);
    const std::string text = ReadFile(files[0]).value_or("");
    fs::remove(files[0]);
    for (const char* const part : texts) EXPECT_NE(text.find(part), std::string::npos) << part;

    Bytes in, out;
    // Rows behind that title are left out. Where the title is missing, find gives npos and substr
    // keeps the whole text.
    std::istringstream lines(text.substr(0, text.find("The FromLab Table")));
    std::size_t count = 0;
    for (std::string line; std::getline(lines, line);) {
      std::istringstream columns(line);
      // The source column has to be read first, as both calls take from the same stream. What
      // follows the second bar, the differences and the coverage, is never read.
      const Bytes from = ReadBytes(columns), to = columns ? ReadBytes(columns) : Bytes();
      if (from.empty() || to.empty()) continue;
      in.insert(in.end(), from.begin(), from.end());
      out.insert(out.end(), to.begin(), to.end());
      ++count;
    }
    EXPECT_EQ(count, colours);
    const auto link = TQor_ProcLinkDBNew(library_, "dorvu", name, noInk, 255 - noInk, 0, 255);
    Bytes printed(out.size());
    // The channels follow from the totals: 35937 rows of the screen with 107811 source bytes make
    // 3 for each colour.
    EXPECT_EQ(
        TQor_ProcLinkConvertAligned(link, in.data(), static_cast<int>(in.size() / count), printed.data(),
                                    static_cast<int>(out.size() / count), static_cast<int>(count)),
        0);
    EXPECT_EQ(printed, out);
  }
  EXPECT_EQ(TQor_PLSnoop(library_, "dorvu", "Missing"), -1);
  setenv("ZEL_QOR_LOG", (folder_.Path() / "missing").c_str(), 1);
  // This link was stored by the loop above, so it is the folder that makes the call fail.
  EXPECT_EQ(TQor_PLSnoop(library_, "dorvu", "Screen"), -1);
}

}  // namespace
