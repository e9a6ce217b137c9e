/*
 * Prints a small page through saved strategies before and after inks are renamed, and expects the
 * same bytes. Save stores a strategy that refers to two inks by name, and Print opens it again by
 * its own name and looks the inks up under the names they have at that moment. The inks must
 * therefore be passed in the same order each time, whatever they are called. The first test stays
 * within one library, the second sends the renamed book from one site to another.
 */
#include <gmock/gmock.h>

#include "exchange/site.h"
#include "strategy/tcoltransf_fac.h"
#include "tqor/inkdatabase.h"
#include "tqor/messages.h"
#include "tqor/process.h"
#include "tqor/strategy.h"
#include "tqor/strategy_inks.h"
#include "tqor/strategy_items.h"
#include "tqor/strategy_jobs.h"
#include "tqor/strategy_settings.h"

// What strategies say of an ink when it gets another name.

namespace {

using Bytes = std::vector<std::uint8_t>;
using TQor::ColTransfType;
using Library = std::shared_ptr<TQorLibrary>;

constexpr const char *kCoated = "ISOCoated_v2_eci.icc", *kUncoated = "Uncoated press.icc";

// One ink with amounts of its own, and one with a curve.
std::shared_ptr<TColTransf> Save(const Library& library, ColTransfType kind, const char* book,
                                 const char* name) {
  const auto strategy = TQor_ColTransfNew(library, kind, "dorvu", kCoated, kUncoated, {});
  const double amounts[] = {0.3, 0.8, 1, 1};
  EXPECT_EQ(TQor_ColTransfAdvItemAdd(strategy, -1, "Amounts", book, TQor::ColTransfInkOption::CustomValues, 4,
                                     amounts),
            0);
  EXPECT_EQ(TQor_ColTransfSetInkBasedDGC(strategy, book, "Curve", "gain15.dgc"), 0);
  EXPECT_EQ(TQor_ColTransfSave(strategy, name), 0) << TQor_ColTransfGetError(strategy);
  return strategy;
}

// Gives an empty result when the conversion cannot be started. Two failures would compare equal,
// so a caller who needs proof of a real print has to check for that.
Bytes Print(const Library& library, const char* strategyName, const char* book,
            const std::vector<std::string>& names) {
  // The process inks of the profile come first and the named inks follow in the order given, which
  // fixes the channels of the page below.
  auto inks = TQor_ProcGetInks(TQor_ProcDBNew(library, kCoated));
  for (const std::string& name : names) inks.push_back(TIDB_GetInk(library, book, name.c_str()));
  const auto strategy = TQor_ColTransfDBNew(library, strategyName);
  const int status = TQor_ColTransfInitConvert(strategy, inks, nullptr, 0, 0, 255, 0, 0, 255, 1, 0, {}, {},
                                               nullptr, nullptr, nullptr, true);
  if (status != 0) return {};
  // With two names a pixel has six bytes, four for the process inks and one for each name. The
  // first pixel is 255 of the first name, the second is 128 of the second, so each ink shows up in
  // a pixel of its own.
  const Bytes page{0, 0, 0, 0, 255, 0, 0, 0, 0, 0, 0, 128};
  Bytes printed(2 * TQor_ColTransfGetNumberOfOutputInks(strategy));
  EXPECT_EQ(TQor_ColTransfConvertAligned(strategy, page.data(), printed.data(), 2), 0);
  TQor_ColTransfEndConvert(strategy);
  return printed;
}

}  // namespace

TEST(RenamedInks, KeepWhatStrategiesSayOfThem) {
  const SampleCopy sample("/dev/shm");
  const Library library = TQor_Init(sample.root.string(), {}, nullptr, false, true);
  const double colour[] = {50, 10, -50};
  const std::pair<ColTransfType, const char*> kinds[] = {{ColTransfType::Classic, "Classic"},
                                                         {ColTransfType::Orlend, "Orlend"},
                                                         {ColTransfType::Digital, "Digital"},
                                                         {ColTransfType::Proof, "Proof"}};
  // Both ways of storing a book are tried, under different book names so that the strategies of
  // one round do not meet those of the other.
  for (const bool isJson : {true, false}) {
    const char* const book = isJson ? "House" : "Older house";
    ASSERT_EQ(TIDB_CreateInkBook(library, book, book, 1, 3, 3, TQor::InkBookType::Local, isJson), 0);
    for (const char* const ink : {"Amounts", "Curve"})
      ASSERT_EQ(TIDB_AddInk(library, book, -1, 0, 0, TIDB_GetColorInk(library, "lab", colour), ink), 0);
    ASSERT_EQ(TIDB_SaveBook(library, book), 0);
    std::vector<Bytes> before;
    for (const auto& [kind, name] : kinds) {
      const std::string strategy = std::string(name) + " of " + book;
      Save(library, kind, book, strategy.c_str());
      before.push_back(Print(library, strategy.c_str(), book, {"Amounts", "Curve"}));
      EXPECT_FALSE(before.back().empty());
    }
    // The order matters: "Amounts" has to be free before "Curve" can take it. Afterwards a
    // strategy that kept the old names would still find an ink called "Amounts", but the wrong
    // one, so the reuse reveals what a plain rename would not.
    EXPECT_EQ(TIDB_RenameInk(library, book, "Amounts", "Sky"), 0);
    EXPECT_EQ(TIDB_RenameInk(library, book, "Curve", "Amounts"), 0);
    EXPECT_EQ(TIDB_SaveBook(library, book), 0);
    for (std::size_t i = 0; i < std::size(kinds); ++i) {
      const std::string strategy = std::string(kinds[i].second) + " of " + book;
      // "Sky" stands where "Amounts" stood and "Amounts" where "Curve" stood, so each channel
      // still carries the same ink as in the first print.
      EXPECT_EQ(Print(library, strategy.c_str(), book, {"Sky", "Amounts"}), before[i]) << strategy;
    }
  }

  // Books of which one is printed as the other.
  for (const auto& [book, lightness] : {std::pair("From", 80.0), {"To", 40}}) {
    const double lab[] = {lightness, 10, -50};
    ASSERT_EQ(TIDB_CreateInkBook(library, book, book, 1, 3, 3), 0);
    ASSERT_EQ(TIDB_AddInk(library, book, -1, 0, 0, TIDB_GetColorInk(library, "lab", lab), "Sky"), 0);
    ASSERT_EQ(TIDB_SaveBook(library, book), 0);
  }
  const auto mapped = Save(library, ColTransfType::Classic, "House", "Mapped");
  ASSERT_EQ(TQor_ColTransfAddInkBookMapping(mapped, "From", "To", "", "", "", ""), 0);
  // Save has already stored the strategy without the mapping. Print opens it by name, so the
  // mapping has to be stored as well before it can count.
  ASSERT_EQ(TQor_ColTransfSave(mapped, "Mapped", {}, true), 0);
  const Bytes asOther = Print(library, "Mapped", "From", {"Sky"});
  EXPECT_EQ(asOther, Print(library, "Mapped", "To", {"Sky"}));
  // A strategy without the mapping has to print otherwise, or the equality above would prove
  // nothing.
  EXPECT_NE(asOther, Print(library, "Classic of House", "From", {"Sky"}));
  // After the first round the ink is "Sea" in one book and still "Sky" in the other, and after the
  // second it is "Sea" in both. The mapping has to hold in either state.
  for (const char* const book : {"From", "To"}) {
    EXPECT_EQ(TIDB_RenameInk(library, book, "Sky", "Sea"), 0);
    EXPECT_EQ(TIDB_SaveBook(library, book), 0);
    EXPECT_EQ(Print(library, "Mapped", "From", {"Sea"}), asOther) << book;
  }

  // One that came with the library cannot follow.
  const auto strategies = library->Get()->GetColTransfFac();
  const auto shipped = Save(library, ColTransfType::Classic, "House", "Own");
  ASSERT_EQ(strategies->SaveColTransf(shipped, "Shipped", TColTransfFac::Existing::keep, "r"), 0);
  // Drops what earlier calls have reported, so that the text checked below comes from the rename
  // alone.
  TQor_TakeMessages();
  // The ink now called "Amounts" is the former "Curve", but the stored strategy refers to that
  // name, and as it cannot be changed the rename is refused as a whole.
  EXPECT_EQ(TIDB_RenameInk(library, "House", "Amounts", "Sea"), -1);
  EXPECT_THAT(TQor_TakeMessages(), testing::HasSubstr("the strategy \"Shipped\""));
}

// A printer has strategies of his own for the inks of a brand, and one of the brand itself.
class RenamedSharedInks : public TwoSites {};
TEST_F(RenamedSharedInks, AreFollowedByStrategiesOfOtherSites) {
  using TQor::Cloud::ColorObjectType;
  using TQor::Cloud::DownloadResult;
  using TQor::Cloud::PublishChangesResult;
  using TQor::Cloud::PublishResult;
  constexpr const char *kBook = "Brand", *kShared = "Of the brand";
  const Site::Key book{kBook, ColorObjectType::InkBook, cloud.north},
      shared{kShared, ColorObjectType::Strategy, cloud.north};
  ASSERT_EQ(TIDB_CreateInkBook(here.Handle(), kBook, kBook, 1, 3, 3), 0);
  // Lightness 40 becomes "Amounts" and 60 becomes "Curve".
  for (const double lightness : {40, 60}) {
    const double colour[] = {lightness, 10, -50};
    ASSERT_EQ(TIDB_AddInk(here.Handle(), kBook, -1, 0, 0, TIDB_GetColorInk(here.Handle(), "lab", colour),
                          lightness < 50 ? "Amounts" : "Curve"),
              0);
  }
  ASSERT_EQ(TIDB_SaveBook(here.Handle(), kBook), 0);
  Save(here.Handle(), ColTransfType::Classic, kBook, kShared);
  // The book and the curve go first because the strategy refers to both, and an object whose
  // references are not yet shared is not accepted.
  for (const Site::Key& key : {book, {"gain15.dgc", ColorObjectType::DotGainCurve, cloud.north}, shared}) {
    const auto [result, message] = here.Publish(key);
    ASSERT_EQ(result, PublishResult::Success) << message;
  }
  ASSERT_EQ(there.Download(book).first, DownloadResult::Success);
  ASSERT_EQ(there.Download(shared).first, DownloadResult::Success);

  const std::pair<ColTransfType, const char*> kinds[] = {{ColTransfType::Classic, "Classic"},
                                                         {ColTransfType::Orlend, "Orlend"},
                                                         {ColTransfType::Digital, "Digital"},
                                                         {ColTransfType::Proof, "Proof"}};
  std::vector<Bytes> before;
  for (const auto& [kind, name] : kinds) {
    // These strategies exist only at the receiving site, so the publisher cannot adapt them. They
    // have to follow when the changed book is downloaded.
    Save(there.Handle(), kind, kBook, name);
    before.push_back(Print(there.Handle(), name, kBook, {"Amounts", "Curve"}));
  }
  // One takes the former name of the other.
  EXPECT_EQ(TIDB_RenameInk(here.Handle(), kBook, "Amounts", "Sky"), 0);
  EXPECT_EQ(TIDB_RenameInk(here.Handle(), kBook, "Curve", "Amounts"), 0);
  EXPECT_EQ(TIDB_SaveBook(here.Handle(), kBook), 0);
  ASSERT_EQ(here.PublishChanges(book).first, PublishChangesResult::Success);
  const auto [result, told] = there.DownloadChanges(book);
  EXPECT_EQ(result, DownloadResult::Success);
  // The strategies are told in alphabetical order, not in that of the list above. The downloaded
  // one is left as it is and only reported, since its change has to come from the site that
  // published it.
  EXPECT_EQ(told,
            "In the shared ink book Amounts is called Sky, Curve is called Amounts, followed by Classic, "
            "Digital, Orlend, Proof, and the former names stand in Of the brand");
  for (std::size_t i = 0; i < std::size(kinds); ++i)
    EXPECT_EQ(Print(there.Handle(), kinds[i].second, kBook, {"Sky", "Amounts"}), before[i])
        << kinds[i].second;

  // The publisher's strategy followed the rename in its own library, so there is a change to
  // publish. Once the other site has it, nothing is left to report and both print alike.
  ASSERT_EQ(here.PublishChanges(shared).first, PublishChangesResult::Success);
  EXPECT_EQ(there.DownloadChanges(shared), std::pair(DownloadResult::Success, std::string()));
  EXPECT_EQ(Print(there.Handle(), kShared, kBook, {"Sky", "Amounts"}),
            Print(here.Handle(), kShared, kBook, {"Sky", "Amounts"}));
}
