/*
 * Replaces each kind of ink by each other kind and expects the result to look as if the former had
 * never been there. Five inks, known by Lab values, a spectrum, profile amounts or an entry of
 * another book, give 25 pairs, each under a name of its own in one book. Put first adds the former
 * of each pair and later puts the latter in its place. ExpectReplaced then compares the outcome in
 * memory, after saving and reopening, after export and import, and at a second site.
 */
#include <nlohmann/json.hpp>

#include "exchange/site.h"
#include "ink/book/ink_entry.h"
#include "ink/database/tinkdatabase.h"
#include "tqor/inkdatabase.h"
#include "tqor/tqor_db.h"

// An ink in the place of another one, however the colours of either are known.

namespace {

constexpr const char* kBook = "House";

// Everything that is told of it.
nlohmann::json Describe(TInk& ink) {
  // The name is set to the same word for each ink, since the compared inks are stored under
  // different names and only their other data should count.
  return {TQor::InkBook::MakeInkEntry(ink, "any", {}, TQor::InkBookType::Local),
          TQor::InkBook::MakeTintEntry(ink)};
}

class ReplacedInks : public TwoSites, public testing::WithParamInterface<bool> {
 protected:
  using Handle = std::shared_ptr<TQorLibrary>;

  std::vector<std::shared_ptr<TInk>> MakeInks() const {
    const Handle& library = here.Handle();
    const double lab[] = {50, 40, 20}, amounts[] = {0.2, 0.9, 0.5, 1};
    const std::vector<double> spectrum(36, 0.3);
    return {TIDB_GetColorInk(library, "lab", lab), TIDB_GetColorInk(library, "spec", spectrum.data()),
            TIDB_GetColorInk(library, "Uncoated press.icc", amounts),
            TIDB_GetColorInk(library, "Sample press", amounts), TIDB_GetInk(library, "goec", "Moss")};
  }
  // Both numbers are part of the name, so "3 after 1" is the ink with index 3 that replaced the
  // one with index 1.
  static std::string NameOf(std::size_t former, std::size_t latter) {
    return std::to_string(latter) + " after " + std::to_string(former);
  }
  // The name depends on the pair and not on the ink that is put in, so the second call for a pair
  // meets the entry of the first.
  void Put(std::size_t former, std::size_t latter, bool replaces) const {
    const auto inks = MakeInks();
    const auto& ink = inks[replaces ? latter : former];
    EXPECT_EQ(TIDB_AddInk(here.Handle(), kBook, -1, 0, 0, ink, NameOf(former, latter).c_str(), replaces), 0);
  }
  void ForEachPair(const std::function<void(std::size_t former, std::size_t latter)>& body) const {
    for (std::size_t former = 0; former < kInks; ++former)
      for (std::size_t latter = 0; latter < kInks; ++latter) body(former, latter);
  }
  // As if the former had never been there.
  void ExpectReplaced(const Handle& library, const char* book) const {
    SCOPED_TRACE(book);
    const auto find = [&](std::size_t former, std::size_t latter) {
      const auto ink = TIDB_GetInk(library, book, NameOf(former, latter).c_str());
      // A missing ink gives null. The check for null below is needed because two missing inks
      // would otherwise compare equal.
      return ink ? Describe(*ink) : nlohmann::json();
    };
    ForEachPair([&](std::size_t former, std::size_t latter) {
      const auto ink = find(former, latter);
      EXPECT_FALSE(ink.is_null());
      // The yardstick is the ink that replaced its own kind: "3 after 1" must equal "3 after 3".
      // Anything left of the former makes them differ.
      EXPECT_EQ(ink, find(latter, latter)) << NameOf(former, latter);
    });
  }

  static constexpr std::size_t kInks = 5;
};

}  // namespace

TEST_P(ReplacedInks, LeaveNothingBehind) {
  const bool isJson = GetParam();
  const Handle& library = here.Handle();
  ASSERT_EQ(TIDB_CreateInkBook(library, kBook, kBook, 1, 5, 5, TQor::InkBookType::Local, isJson), 0);
  ForEachPair([&](std::size_t former, std::size_t latter) { Put(former, latter, false); });
  ASSERT_EQ(TIDB_SaveBook(library, kBook), 0);
  const Site::Key key{kBook, TQor::Cloud::ColorObjectType::InkBook, cloud.north};
  // The other site has to hold the former inks before they are replaced, so that its later
  // download must replace them too and does not start from nothing.
  if (isJson) {
    ASSERT_EQ(here.Publish(key).first, TQor::Cloud::PublishResult::Success);
    ASSERT_EQ(there.Download(key).first, TQor::Cloud::DownloadResult::Success);
  }

  ForEachPair([&](std::size_t former, std::size_t latter) { Put(former, latter, true); });
  ExpectReplaced(library, kBook);
  ASSERT_EQ(TIDB_SaveBook(library, kBook), 0);
  // Closing the book makes the next look depend on what was saved and not on the inks still held
  // in memory.
  ASSERT_EQ(TIDB_CloseBook(library, kBook), 0);
  ExpectReplaced(library, kBook);
  const std::string archive = (hereTree.root / "House.ink").string();
  ASSERT_EQ(TIDB_ExportInkBook(library, kBook, archive.c_str()), 0);
  ASSERT_EQ(TIDB_ImportInkBook(library, archive.c_str(), "Copy"), 0);
  ExpectReplaced(library, "Copy");
  if (!isJson) return;
  here.SetEditRights(key);
  ASSERT_EQ(here.PublishChanges(key).first, TQor::Cloud::PublishChangesResult::Success);
  ASSERT_EQ(there.DownloadChanges(key).first, TQor::Cloud::DownloadResult::Success);
  ExpectReplaced(there.Handle(), kBook);
}

INSTANTIATE_TEST_SUITE_P(Books, ReplacedInks, testing::Bool(),
                         [](const auto& info) { return info.param ? "OfToday" : "OfOlderPrograms"; });
