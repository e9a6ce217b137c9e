/*
 * Fills a book in the older format with 2,000 inks of several kinds, stores it, and reads it
 * through a second library opened on the same folder. Writer and reader share nothing but files,
 * so whatever agrees has really been stored. A second test builds presses from the same measured
 * inks in an older and a newer book, and compares how near each comes to the simulated press that
 * supplied the measurements. Books must be flushed before the reader opens them.
 */
#include <gtest/gtest.h>

#include <boost/filesystem/operations.hpp>
#include <random>

#include "ink/book/tinkbookjsonfactory.h"
#include "ink/book/tinkbookrdb.h"
#include "ink/press_inks.h"
#include "ink/tprocink.h"
#include "support/sample_library.h"
#include "tqor/library.h"

namespace {

// As many as the 20 * 10 * 10 places of the book below, so the last ink takes the last place.
constexpr int kInks = 2'000;

// Each stands for a program of its own.
struct Program {
  explicit Program(const fs::path& root) : handle(TQor_Init(root.string())) {}

  std::shared_ptr<TQorLibrary> handle;
  // Depends on handle, so it has to stay declared after it.
  std::shared_ptr<TLibrary> library = handle->Get();
};

std::string NameOf(int ink) { return "Spot " + std::to_string(ink); }

// With the tints that are usual, and others that no file holds exactly.
InkHandle Measure(const std::shared_ptr<TLibrary>& library, int ink, TInk::Type type) {
  // Twelve steps from 0 to 1 in elevenths, such as 1/11 = 0.0909..., which no finite decimal gives
  // exactly.
  std::vector<double> fractions;
  for (int step = 0; step < 12; ++step) fractions.push_back(step / 11.0);
  // One letter of "cmyk" in turn: inks 0 to 3 are cyan, magenta, yellow and black, an order that
  // the press at the end relies on.
  const auto tints = PrintTints(std::string_view("cmyk").substr(ink % 4, 1), fractions, 0.2 * ink / kInks);
  return std::make_shared<TInk>(library, TInk::Description{.type = type}, TRealInk::Make(tints));
}

// Kinds in turn: measured in print, solid and tints, Lab, the inks of a press, and an opaque white.
InkHandle MakeInk(const std::shared_ptr<TLibrary>& library, int ink) {
  const auto colour = [&](std::string_view process, std::vector<double> values, double opacity = 0) {
    return std::make_shared<TInk>(library, TInk::Description{.opacity = opacity},
                                  cdbi_color_new(library, values, process));
  };
  // Runs from 0 to just below 1, so inks of the same kind differ from one another. Cases 0 and 1
  // share their tints for the same ink / 5 and differ in type.
  const double part = 1.0 * ink / kInks;
  switch (ink % 5) {
    case 0:
      return Measure(library, ink / 5, TInk::Type::Raster);
    case 1:
      return Measure(library, ink / 5, TInk::Type::LwInk);
    case 2:
      return colour("lab", {20 + 70 * part, 100.0 / 3, -30 * part});
    case 3:
      return colour("crom_offs", {200 * part, 100, 200 - 200 * part, 10});
    default:
      return colour("lab", {90 + 9 * part, 0, 0}, 0.5 + part / 2);
  }
}

Spectrum Print(const TInk& ink, double free) { return ink.GetRealInk()->GetSpectrumAtTint(free, nullptr); }

// What both print on white, in solid and in tints.
void ExpectSameColours(const TInk& ink, const TInk& other) {
  constexpr double kSame = 0.01;
  ASSERT_EQ(ink.IsRealInk(), other.IsRealInk());
  if (ink.IsRealInk()) {
    // The fractions 0.3, 1/3 and 0.8 lie between the measured elevenths, so values between the
    // stored tints are compared too.
    for (const double free : {0.0, 0.3, 1 / 3.0, 0.8, 1.0})
      EXPECT_LT(Difference(Print(ink, free), Print(other, free), TQor::DifferenceFunction::CIE1976), kSame);
    return;
  }
  const auto lab = ink.GetLabValue(nullptr, nullptr, TInk::RelativeTo::light),
             same = other.GetLabValue(nullptr, nullptr, TInk::RelativeTo::light);
  ASSERT_TRUE(lab && same);
  // Half the limit for each value keeps the whole distance below it: three differences of 0.005
  // make at most 0.005 * sqrt(3) = 0.0087.
  for (std::size_t i = 0; i < lab->size(); ++i) EXPECT_NEAR((*lab)[i], (*same)[i], kSame / 2);
}

// Of many colours, on average.
double DifferenceFromTruth(TProcInk& press) {
  constexpr int kColours = 200;
  const Press truth("cmyk");
  // The fixed seed gives each press the same 200 colours, without which the two averages could not
  // be compared.
  std::mt19937 random(1);
  double sum = 0;
  for (int i = 0; i < kColours; ++i) {
    std::vector<double> device(4);
    for (double& value : device) value = std::uniform_real_distribution<double>(0, 1)(random);
    const auto measured = press.ToMeasurement(device, true);
    Spectrum printed;
    std::ranges::copy(measured->GetUniformSpectrum(), printed.begin());
    sum += Difference(printed, truth.Print(device));
  }
  return sum / kColours;
}

}  // namespace

TEST(LargeOlderBook, IsTheSameForAnotherProgram) {
  const SampleCopy sample;
  const TemporaryFolder memory("/dev/shm");  // for thousands of files
  // The folder has to go first, as a link cannot be made where something of that name exists. Both
  // steps come before the programs open the library.
  fs::remove_all(sample.root / "w/idb");
  fs::create_directory_symlink(memory.Path(), sample.root / "w/idb");
  const Program writer(sample.root), reader(sample.root);
  const auto written = TInkBookRdb::Create(writer.library, {.name = "Spots", .dimensions = {20, 10, 10}});
  std::vector<InkHandle> given;
  for (int i = 0; i < kInks; ++i) {
    given.push_back(MakeInk(writer.library, i));
    // No place is given, so the book assigns the next free one. The checks after reading rely on
    // this order.
    ASSERT_TRUE(written->AddInk(*given.back(), {}, NameOf(i))) << NameOf(i);
  }
  ASSERT_TRUE(written->Flush());

  const auto read = TInkBookRdb::Open(reader.library, "Spots");
  ASSERT_TRUE(read);
  ASSERT_EQ(read->GetNumberOfInks(), kInks);
  for (int i = 0; i < kInks; ++i) {
    SCOPED_TRACE(NameOf(i));
    const InkHandle ink = read->GetInk(NameOf(i)), same = written->GetInk(NameOf(i));
    ASSERT_TRUE(ink);
    bool failed = false;
    // The hash must agree exactly with the ink as the writer's book gives it. The ink that was
    // handed in is compared within limits further down, since the files round numbers such as 100
    // / 3.
    EXPECT_EQ(ink->GetContentHash(failed), same->GetContentHash(failed));
    EXPECT_FALSE(failed);
    // Ten rows to a column and ten columns to a page: ink 1234 lies at {12, 3, 4}.
    EXPECT_EQ(read->GetPositionOfInk(NameOf(i)), (TBookPosition{i / 100, i / 10 % 10, i % 10}));
    EXPECT_NEAR(ink->GetOpacity(), given[i]->GetOpacity(), 1e-12);
    ExpectSameColours(*ink, *given[i]);
  }
}

// Presses made of inks from both kinds of book.
TEST(LargeOlderBook, PrintsAsAnyOther) {
  const SampleCopy sample;
  const Program program(sample.root);
  const auto older = TInkBookRdb::Create(program.library, {.name = "Older", .dimensions = {1, 2, 2}});
  const auto books = TInkBookJsonFactory::Create(program.library);
  const auto newer = books->CreateBook("Newer", {1, 2, 2}, TQor::InkBookType::Local, "");
  for (const std::shared_ptr<TInkBook>& book :
       std::initializer_list<std::shared_ptr<TInkBook>>{older, newer}) {
    for (int i = 0; i < 4; ++i)
      ASSERT_TRUE(book->AddInk(*Measure(program.library, i, TInk::Type::Raster), {}, NameOf(i)));
    ASSERT_TRUE(book->Flush());
  }
  const auto makePress = [](TInkBook& book) {
    std::vector<InkHandle> inks;
    for (int i = 0; i < 4; ++i) inks.push_back(book.GetInk(NameOf(i)));
    // Index 3 is black, as Measure gave out the letters in the order c, m, y, k.
    return std::make_shared<TProcInk>(inks[0]->GetLibrary(), TProcInk::Inks{.inks = inks, .kInk = 3});
  };
  // Opened after both books were flushed, so that the inks come from the files and not from the
  // memory of the program that made them.
  const Program reader(sample.root);
  const auto stored = TInkBookRdb::Open(reader.library, "Older");
  const auto otherBooks = TInkBookJsonFactory::Create(reader.library);
  const auto press = makePress(*stored), other = makePress(*otherBooks->FindBook("Newer"));
  // Each press is measured against the truth, not against the other, so small differences in
  // rounding are allowed for.
  EXPECT_NEAR(DifferenceFromTruth(*press), DifferenceFromTruth(*other), 0.05);
}
