/*
 * Ink limitations are written to bytes, read back and compared, once with measured charts, once
 * with values chosen by eye and once with no step done. The other tests cut, damage or forge such
 * bytes. What counts there is that a file either fails to open or still brings its limits, since a
 * limitation that silently lost its total would let too much ink through.
 */
#include "inklimit/inklimit_file.h"

#include <gmock/gmock.h>

#include <sstream>

#include "inklimit/reference_charts.h"
#include "inklimit/tinklimit.h"
#include "printed_chart.h"
#include "support/sample_library.h"

namespace {

using Step = TInkLimit::Step;

class InkLimitFiles : public testing::Test {
 protected:
  // The callback takes the messages and drops them, as the thousands of broken files below would
  // flood the output. It is taken back after the last test of the suite.
  static void SetUpTestSuite() {
    TQorIL_SetLogCallBacks(nullptr, [](const char*) {});
  }
  static void TearDownTestSuite() { TQorIL_SetLogCallBacks(nullptr, nullptr); }

  // Null stands for both kinds of failure: bytes that cannot be read, and content that makes no
  // ink limitation.
  std::shared_ptr<TInkLimit> Open(const std::string& bytes) const {
    const auto content = ReadInkLimitFile(bytes);
    return content ? TInkLimit::Make(library_->Get(), *content, "a file") : nullptr;
  }
  // Chosen by eye: no chart could tell a total that got lost.
  std::shared_ptr<TInkLimit> Choose() const {
    auto limit = TInkLimit::Make(library_->Get(), TQor::InkSet::CMYK);
    EXPECT_EQ(limit->SetStep1fromVisual(std::vector{90.0, 57.0, 100.0, 95.0}), 0);
    EXPECT_EQ(limit->SetStep3fromVisual(std::vector{290.0, 170.0}), 0);
    EXPECT_EQ(limit->SetValueForWhite(80), 0);
    // The name contains the separator of the fields and the character that ends the file, so it
    // only survives if the writer masks them.
    limit->SetReferenceProfile("A name @INKLIMITFIELD ]");
    return limit;
  }

  const std::shared_ptr<TQorLibrary> library_ = TQor_Init(SampleLibrary().string());
};

TEST_F(InkLimitFiles, HoldAllOfAnInkLimitation) {
  const Press press("cmyk", {.gain = 0.15});
  const auto measured = TInkLimit::Make(library_->Get(), TQor::InkSet::CMYK);
  // The patches come from the limitation as it stands, so the chart of a step is asked for only
  // after the steps before it are set.
  const auto chart = [&](Step step) {
    const auto patches = measured->GetDevCoord(step, 0, TInkLimit::ChartFor::instrument).at(0);
    return PrintChart(press, *patches, {.scatter = Scatter::usual});
  };
  ASSERT_EQ(measured->SetStep1fromCgats(chart(Step::SingleInks)), 0);
  ASSERT_EQ(measured->SetStep2fromCgats(chart(Step::Tones), SolidBlack::asMeasured), 0);
  ASSERT_EQ(measured->SetStep3fromCgats(chart(Step::TotalInk), 0), 0);
  for (const auto& limit : {measured, Choose(), TInkLimit::Make(library_->Get(), TQor::InkSet::CMYKOGV)}) {
    const std::string bytes = WriteInkLimitFile(limit->GetContent());
    const auto opened = Open(bytes);
    ASSERT_TRUE(opened);
    EXPECT_TRUE(opened->Equals(*limit));
    EXPECT_EQ(opened->GetValues(), limit->GetValues());
    EXPECT_EQ(opened->GetReferenceProfile(), limit->GetReferenceProfile());
    // Writing what was read must give the same bytes again, so nothing is lost or added on the
    // way.
    EXPECT_EQ(WriteInkLimitFile(opened->GetContent()), bytes);
  }
}

TEST_F(InkLimitFiles, CutOrDamagedNeverOpenWithoutTheirLimits) {
  const auto limit = Choose();
  const std::string bytes = WriteInkLimitFile(limit->GetContent());
  for (std::size_t size = 0; size < bytes.size(); ++size)
    EXPECT_FALSE(Open(bytes.substr(0, size))) << "cut to " << size;
  for (std::size_t place = 0; place < bytes.size(); ++place)
    for (const int flipped : {1, 2, 4, 16, 64, 128, bytes[place] ^ ']'}) {  // the last ends the file there
      // Where the byte already is a closing bracket, the last flip is 0 and the file stays whole,
      // which passes as well.
      std::string damaged = bytes;
      damaged[place] = static_cast<char>(damaged[place] ^ flipped);
      const auto opened = Open(damaged);
      // Damage inside a name, for instance, may go unnoticed. An opened file must still have
      // reached the last step, though, for at an earlier one its total would be missing.
      EXPECT_TRUE(!opened || opened->GetCurrentStep() == Step::TotalInk) << damaged;
    }
}

TEST_F(InkLimitFiles, RefuseWhatCannotBe) {
  // A semicolon stands for the field separator, to keep the cases readable.
  const auto file = [](std::string fields) {
    for (std::size_t at; (at = fields.find(';')) != fields.npos;) fields.replace(at, 1, " @INKLIMITFIELD ");
    return "[" + fields + "]";
  };
  const std::string head = "version 6 ;inkset 0 ;", limits = "valueset 5 Step1 4 90 90 90 90 ;";
  // Both of these must open, or the refusals below would prove nothing.
  ASSERT_TRUE(Open(file(head)));
  ASSERT_TRUE(Open(file(head + limits)));
  // Each entry has one thing wrong, such as an unknown version, a step given twice, a count that
  // does not fit the inks, or a limit that is no number. The huge counts must be refused, not
  // believed.
  const std::string wrong[] = {
      "version 7 ;inkset 0 ;",
      "version 6 ;inkset -2 ;",
      "version 6 ;inkset 2000000000 ;",
      "version 6 ;",
      head + limits + limits,
      head + "valueset 5 Step1 2000000000 90 90 90 90 ;",
      head + "valueset 5 Step1 3 90 90 90 ;",
      head + "valueset 5 Step1 4 90 90 90 900 ;",
      head + "valueset 5 Step1 4 90 90 90 nan ;",
      head + limits + "valueset 5 Step3 1 -765 ;",
      head + limits + "cgats 5 Step2 2000000000 x ;",
      head + limits + "cgats 5 Step2 7 nothing ;",
  };
  for (const std::string& fields : wrong) EXPECT_FALSE(Open(file(fields))) << fields;
}

TEST_F(InkLimitFiles, TellTheirVersionAtOnce) {
  // The first start has no end and is still known, so the answer cannot depend on the rest of the
  // file. The version may also follow another field.
  const struct {
    const char* start;
    bool isKnown;
  } cases[] = {{"[version 6  @INKLIMITFIELD and so on", true},
               {"[version 7  @INKLIMITFIELD ]", false},
               {"[inkset 0  @INKLIMITFIELD version 1  @INKLIMITFIELD ]", true},
               {"[inkset 0  @INKLIMITFIELD ]", false},
               {"[version ", false},
               {"", false}};
  for (const auto& [start, isKnown] : cases) {
    std::istringstream file(start);
    EXPECT_EQ(HasKnownInkLimitVersion(file), isKnown) << start;
  }
}

}  // namespace
