/*
 * Checks that inks survive being written to a binary stream and read back, and that their content
 * hash depends on what matters for the colour. The fixture makes inks with one colour and inks
 * with measured tints, both with a description full of awkward characters. StreamOf writes them
 * and Read parses bytes, so tests can compare streams, fields and hashes. Further tests feed in
 * handwritten streams and streams cut short, which must give either a complete ink or none.
 */
#include <gmock/gmock.h>

#include <sstream>

#include "ink/tink.h"
#include "ink/tpit.h"
#include "library/tlibrary.h"
#include "support/press.h"
#include "support/sample_library.h"

namespace {

using namespace std::string_literals;
using Type = TInk::Type;

// A wedge of cyan on white, grey and black.
std::shared_ptr<const TRealInk> MeasureCyan(std::vector<double> fractions) {
  // Each fraction is the share of paper left free, so 0 is the solid and 1 the bare paper. Every
  // tint is printed three times, on papers that reflect 1, 0.2 and 0.02, which gives the values on
  // white, grey and black.
  std::vector<TRealInk::Tint> tints;
  for (const double fraction : fractions) {
    const auto on = [&](double paper) {
      return Press("c", {.gain = 0.15, .paper = paper}).Print(std::array{fraction});
    };
    tints.push_back({fraction, on(1), on(0.2), on(0.02)});
  }
  return TRealInk::Make(std::move(tints));
}

class InkStream : public testing::Test {
 protected:
  const std::shared_ptr<TQorLibrary> opened_ = TQor_Init(SampleLibrary().string());
  const std::shared_ptr<TLibrary> library_ = opened_->Get();
  // The texts hold blanks, underscores, percent signs, tildes, brackets and commas, and the
  // parameters include an empty key and an empty value. A writer that does not escape these, or a
  // reader that drops empty parts, would show up in the round trip.
  const TInk::Description description_{
      .name = "Dark Green_2 %",
      .book = "My book",
      .abbreviation = "DG 2",
      .type = Type::LwInk,
      .opacity = 0.3,
      .measurementCondition = "M1 on white",
      .isModified = true,
      .hasExtraMeasurements = true,
      .standard = {.isMaster = true,
                   .master = {"Brand colours", "Green ~20 [old]"},
                   .cloudAccount = "an account",
                   .printingParameters = {{"", "empty"}, {"paper type", "coated, 90 g"}, {"none", ""}}}};

  InkHandle NewInk(TInk::Description description, const std::vector<double>& values = {50, 20, -30},
                   const char* process = "lab") const {
    return std::make_shared<TInk>(library_, std::move(description),
                                  cdbi_color_new(library_, values, process));
  }
  InkHandle NewMeasured(TInk::Description description, std::vector<double> fractions) const {
    return std::make_shared<TInk>(library_, std::move(description), MeasureCyan(std::move(fractions)));
  }
  InkHandle Read(const std::string& stream) const {
    std::istringstream in(stream);
    return TInk::FromBinaryStream(in, library_);
  }
};

// Returns a plain word when writing fails, so that a failure can be compared like any other
// stream.
std::string StreamOf(const TInk& ink) {
  std::ostringstream out;
  return ink.ToBinaryStream(out, ColourForm::stored) ? out.str() : "failed";
}

TEST_F(InkStream, ComesBackWithEveryField) {
  // Covers full and default descriptions, a type that is not set, a spectrum, and wedges of four,
  // two and a single tint.
  const InkHandle inks[] = {
      NewInk(description_),
      NewInk({}),
      NewInk({.type = Type::Unset}, std::vector(36, 0.3), "spec"),
      NewMeasured(description_, {0, 0.3, 0.7, 1}),
      NewMeasured({.name = "two steps"}, {0, 1}),
      NewMeasured({.type = Type::BlackAndWhite}, {0}),
  };
  for (const auto& ink : inks) {
    const std::string stream = StreamOf(*ink);
    // The extra text shows that reading stops right behind the ink: the next character must be the
    // r of "rest". Several inks could not follow each other in one stream if the reader took more.
    std::istringstream in(stream + "rest");
    const auto read = TInk::FromBinaryStream(in, library_);
    ASSERT_TRUE(read) << stream;
    EXPECT_EQ(in.get(), 'r');
    // Writing the ink again must give the same bytes, which also covers fields that are not
    // compared one by one below.
    EXPECT_EQ(StreamOf(*read), stream);
    EXPECT_TRUE(read->IsSameInk(*ink));

    const TInk::Description &expected = ink->GetDescription(), &found = read->GetDescription();
    EXPECT_EQ(found.name, expected.name);
    EXPECT_EQ(found.book, expected.book);
    EXPECT_EQ(found.abbreviation, expected.abbreviation);
    EXPECT_EQ(found.type, expected.type);
    EXPECT_NEAR(read->GetOpacity(), ink->GetOpacity(), 1e-6);
    EXPECT_EQ(found.measurementCondition, expected.measurementCondition);
    EXPECT_EQ(found.isModified, expected.isModified);
    EXPECT_EQ(found.hasExtraMeasurements, expected.hasExtraMeasurements);
    EXPECT_EQ(found.standard, expected.standard);

    ASSERT_EQ(read->IsRealInk(), ink->IsRealInk());
    // Without tints GetRealInk gives null, so the comparisons below would have nothing to read.
    if (!ink->IsRealInk()) continue;
    const auto tints = ink->GetRealInk()->GetTints(), readTints = read->GetRealInk()->GetTints();
    ASSERT_EQ(readTints.size(), tints.size());
    for (std::size_t i = 0; i < tints.size(); ++i) {
      EXPECT_NEAR(readTints[i].fraction, tints[i].fraction, 1e-7);
      // Equality within single precision is enough here, so the tints need not come back to the
      // last bit of a double.
      EXPECT_THAT(readTints[i].onBlack, testing::Pointwise(testing::FloatEq(), tints[i].onBlack));
    }
  }
}

// The bytes that others wrote: names of colours, an older layout, and fields nobody knows.
TEST_F(InkStream, ReadsWhatOthersWrote) {
  // A count of 3 in four bytes, lowest first, is followed by the floats 50, 20 and -30. The suffix
  // s is needed because the text contains zero bytes, at which a plain C string would end.
  const std::string lab =
      "{ color colorname Warm Red procname lab nrofcoord \3\0\0\0 \0\0\x48\x42\0\0\xa0\x41\0\0\xf0\xc1} "s;
  // In the name, an underscore stands for a blank, and ~5f, the hexadecimal code of the
  // underscore, for a real one. So Warm_Red~5f1 reads as "Warm Red_1". The name inside the colour
  // is stored with its blank as it is.
  const std::string solid =
      "[version 1 @ENDINKREPFIELD inkname Warm_Red~5f1  @ENDINKREPFIELD groupname   "
      "@ENDINKREPFIELD primdef color  @ENDINKREPFIELD news 7 @ENDINKREPFIELD cow " +
      lab + " @ENDINKREPFIELD ]";
  const auto ink = Read("[news 7 @ENDINKFIELD inkrep ColorInk " + solid + " @ENDINKFIELD ]");
  // The unknown field news occurs both outside and inside the inner brackets and has to be skipped
  // in both places.
  ASSERT_TRUE(ink);
  EXPECT_EQ(ink->GetName(), "Warm Red_1");
  EXPECT_EQ(ink->GetBookName(), "");
  EXPECT_EQ(ink->GetInkType(), Type::Color);
  EXPECT_EQ(ink->GetInkOnWhite()->GetName(), "Warm Red");
  EXPECT_THAT(ink->GetInkOnWhite()->GetStoredValues(), testing::ElementsAre(50, 20, -30));

  // Without tints: its solid and the paper, on white, grey and black.
  std::string grounds;
  // All five fields repeat the same colour bytes, since the test counts tints and does not look at
  // their values.
  for (const char* const key : {"w", "g", "k", "ig", "ik"})
    grounds += std::string(key) + " " + lab + " @ENDREALINKFIELD ";
  const auto measured = Read("[inkrep RealInk [" + solid + grounds + "] @ENDINKFIELD ]");
  ASSERT_TRUE(measured);
  EXPECT_EQ(measured->GetRealInk()->GetTints().size(), 2);
}

TEST_F(InkStream, NoDamagedStreamGivesAnInk) {
  for (const auto& ink : {NewInk(description_), NewMeasured(description_, {0, 0.5, 1})}) {
    const std::string stream = StreamOf(*ink);
    // Cuts the stream at every seventh length, from nothing up to just below the full size.
    // Besides giving no ink, each cut must leave the stream in a failed state, so that a caller
    // who checks just the stream notices it too.
    for (std::size_t size = 0; size < stream.size(); size += 7) {
      std::istringstream in(stream.substr(0, size));
      EXPECT_FALSE(TInk::FromBinaryStream(in, library_)) << size;
      EXPECT_FALSE(in) << size;
    }
  }
  EXPECT_FALSE(Read("[version 0 @ENDINKFIELD inkrep  @ENDINKFIELD ]"));
  // An ink without a colour cannot be written, and the writer reports this through its result.
  EXPECT_EQ(StreamOf(TInk(library_, {}, ColourHandle())), "failed");
}

TEST_F(InkStream, HashIsThatOfTheColour) {
  const auto hash = [](const InkHandle& ink) {
    // Starts as true so that the call has to clear it; a flag left untouched would count as a
    // failure.
    bool failed = true;
    const std::string text = ink->GetContentHash(failed);
    EXPECT_FALSE(failed);
    return text;
  };
  for (const auto& ink : {NewInk(description_), NewMeasured(description_, {0, 0.3, 0.7, 1})}) {
    auto description = description_;
    // Name, book and measurement condition may differ without changing the hash. Opacity, changed
    // further down from 0.3 to 0.4, may not.
    description.name = "other";
    description.book.clear();
    description.measurementCondition = "M0";
    EXPECT_EQ(hash(ink->WithDescription(description)), hash(ink));
    EXPECT_EQ(hash(Read(StreamOf(*ink))), hash(ink));
    description.opacity = 0.4;
    EXPECT_NE(hash(ink->WithDescription(description)), hash(ink));
  }
  EXPECT_NE(hash(NewInk(description_, {50, 20, -31})), hash(NewInk(description_)));

  // Starts as false here, the opposite of above, to prove that the failing call sets it.
  bool failed = false;
  EXPECT_EQ(TInk(library_, {}, ColourHandle()).GetContentHash(failed), "error creating hash");
  EXPECT_TRUE(failed);
}

}  // namespace
