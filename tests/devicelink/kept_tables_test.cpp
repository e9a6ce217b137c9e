/*
 * Prints a fixed page over and over and watches which table files the library leaves in its cache
 * folder, to show when they are taken again, made anew, added to or dropped. Each print opens the
 * library afresh, so files below the sample's root are what one job hands to the next. The fixture
 * saves two small processes first; a test then prints, notes the inodes or the number of the
 * files, changes something and prints again. Equal bytes show that kept tables alter no result,
 * equal inodes that no file was replaced.
 */
#include "library/kept_tables.h"

#include <gtest/gtest.h>

#include <boost/filesystem/operations.hpp>
#include <ctime>
#include <functional>
#include <random>
#include <set>
#include <span>

#include "devicelink/tproc_link_fac.h"
#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "platform/files/files.h"
#include "platform/files/library_files.h"
#include "process/tprocfac.h"
#include "support/read_only.h"
#include "support/sample_library.h"
#include "tqor/library.h"
#include "tqor/messages.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

// Each job is that of a program that has just been started.
class KeptTablesOfPress : public testing::Test {
 protected:
  // Source and destination both have cyan and magenta, so a pixel has two bytes on either side.
  // The bodies of the tests rely on both processes being there.
  KeptTablesOfPress() {
    SavePress("Magenta", "Pages");
    SavePress("Magenta");
  }

  std::shared_ptr<TQorLibrary> Open() const {
    return TQor_Init(sample_.root.string(), "", nullptr, false, true);
  }

  // Returns void because ASSERT_EQ needs that; a failure leaves this function alone, and the
  // caller goes on. Saving once more under a name puts the new inks in place of the old ones, by
  // which a test changes the press between two prints.
  void SavePress(const char* ink, const char* as = "Press") const {
    const auto library = Open();
    std::vector<std::shared_ptr<TInk>> inks;
    for (const char* const name : {"Cyan", ink})
      inks.push_back(library->Get()->GetInkDatabase()->NewInkByInfo({"process", name}));
    ASSERT_EQ(library->Get()->GetProcFac()->MakeProc({.inks = inks, .alwaysNew = true})->Save(as, true), 0);
  }

  Bytes Print(const TQor::ProcLinkPar& request = {}) const {
    const auto library = Open();
    const auto processes = library->Get()->GetProcFac();
    const auto link = library->Get()->GetProcLinkFac()->MakeProcLink("dorvu", processes->MakeProc("Pages"),
                                                                     processes->MakeProc("Press"), request);
    Bytes page, printed;
    // Gives 1000 bytes, or 500 pixels of two inks. The squares are cut to a byte, so the amounts
    // run through their range again and again, at a different pace for different i: i = 30 gives
    // 128, i = 50 gives 357 - 256 = 101.
    for (int i = 0; i < 2 * 500; ++i) page.push_back(static_cast<std::uint8_t>(i * i / 7));
    printed.resize(page.size());
    EXPECT_EQ(link->ConvertAligned(page.data(), 2, printed.data(), 2, page.size() / 2), 0);
    return printed;
  }

  std::vector<fs::path> ListKept() const { return ListFiles(folder_, "tables"); }
  // Inodes tell a file that was replaced from one that was left alone, which names and contents
  // can't do when the same tables are made twice. The files must still exist when their state is
  // read.
  std::set<std::uint64_t> ListInodes() const {
    std::set<std::uint64_t> inodes;
    for (const fs::path& file : ListKept()) inodes.insert(GetFileState(file)->inode);
    return inodes;
  }

  // Stands before folder_, which is made from its root. Both are ready before the constructor's
  // body saves the processes.
  const SampleCopy sample_;
  const fs::path folder_ = sample_.root / "w/cmn/cache";
};

TEST_F(KeptTablesOfPress, AreTakenByTheNextProgram) {
  const Bytes printed = Print();
  const auto kept = ListInodes();
  ASSERT_EQ(kept.size(), 1U);
  EXPECT_EQ(Print(), printed);
  EXPECT_EQ(ListInodes(), kept) << "nothing is made again";

  // Another request needs other tables, so a second file joins the first; printing with it again
  // adds none.
  const Bytes ofUnified = Print({.unified = true});
  EXPECT_EQ(ListKept().size(), 2U);
  EXPECT_EQ(Print({.unified = true}), ofUnified);
  EXPECT_EQ(ListKept().size(), 2U);
  // With the folder gone the tables have to be made anew, and the page must come out as it did
  // from the kept ones.
  fs::remove_all(folder_);
  EXPECT_EQ(Print(), printed);

  // The folder was emptied and then filled by one plain print, so the front file is the one that
  // the next prints look for.
  const fs::path file = ListKept().front();
  const std::string whole = ReadFile(file).value();
  std::string altered = whole;
  // One flipped bit leaves the length as it was, so only the contents can give the damage away.
  // The other two cases are a file cut in half and an empty one. After each, the print must be
  // right and the file must have its former bytes again, which also asks that making the tables
  // gives the same bytes each time.
  altered[whole.size() / 2] ^= 1;
  for (const std::string& damaged : {altered, whole.substr(0, whole.size() / 2), std::string()}) {
    ASSERT_TRUE(SaveFile(file, damaged));
    EXPECT_EQ(Print(), printed);
    EXPECT_EQ(ReadFile(file), whole);
  }
}

// Proofs, too, which have a table of their own for pixels without spot inks.
TEST_F(KeptTablesOfPress, GrowWithProofsToManyInks) {
  constexpr std::size_t kInks = 4, kPrinted = 7;
  const auto print = [&](const Bytes& page) {
    const auto library = Open();
    const auto processes = library->Get()->GetProcFac();
    const auto link = library->Get()->GetProcLinkFac()->MakeProcLink(
        "dorvu", processes->MakeProc("ISOCoated_v2_eci.icc"), processes->MakeProc("CMYKOGV_ClassicColors"),
        {.unified = true});
    // Two pixels of four bytes become two of seven: 8 / 4 * 7 = 14 bytes.
    Bytes printed(page.size() / kInks * kPrinted);
    EXPECT_EQ(link->ConvertAligned(page.data(), kInks, printed.data(), kPrinted, page.size() / kInks), 0);
    return printed;
  };
  const Bytes first{40, 0, 90, 0, 200, 30, 0, 10}, other{0, 120, 60, 20, 9, 9, 9, 0};
  const Bytes printed = print(first);
  const auto kept = ListInodes();
  EXPECT_EQ(print(first), printed);
  EXPECT_EQ(ListInodes(), kept) << "nothing is made again";
  const Bytes afterFirst = print(other);
  EXPECT_NE(ListInodes(), kept) << "the next program has the new ones, too";
  // Printing the second page without the first one's tables must give the same bytes, so what was
  // kept earlier leaves no trace in the result.
  fs::remove_all(folder_);
  EXPECT_EQ(print(other), afterFirst);
}

// Whatever pages have come before, and in whatever order their pixels came.
TEST_F(KeptTablesOfPress, GrowWithThePagesToManyInks) {
  constexpr std::size_t kInks = 4, kPrinted = 7, kPixels = 300;
  const auto print = [&](const Bytes& page) {
    const auto library = Open();
    const auto processes = library->Get()->GetProcFac();
    const auto link = library->Get()->GetProcLinkFac()->MakeProcLink(
        "dorvu", processes->MakeProc("ISOCoated_v2_eci.icc"), processes->MakeProc("CMYKOGV_ClassicColors"),
        {.maxCoverage = 200});
    Bytes printed(page.size() / kInks * kPrinted);
    EXPECT_EQ(link->ConvertAligned(page.data(), kInks, printed.data(), kPrinted, page.size() / kInks), 0);
    return printed;
  };
  // The fixed seed gives the same page in each run, so that a failure can be repeated.
  std::mt19937 random(1);
  Bytes first(kInks * kPixels);
  std::ranges::generate(first, [&] { return static_cast<std::uint8_t>(random()); });
  const Bytes ofFirst = print(first);
  const auto kept = ListInodes();
  EXPECT_EQ(print(first), ofFirst);
  EXPECT_EQ(ListInodes(), kept) << "nothing is made again";

  Bytes both(first);
  // Flipping the bit of value 8 moves each byte by exactly 8, up or down: 0 becomes 8, 40 becomes
  // 32. The second half thus has near neighbours of the first half's pixels, but not those pixels
  // themselves.
  for (std::size_t i = 0; i < first.size(); ++i) both.push_back(static_cast<std::uint8_t>(first[i] ^ 8));
  const Bytes ofBoth = print(both);
  EXPECT_TRUE(std::ranges::equal(ofFirst, std::span(ofBoth).first(ofFirst.size())));
  EXPECT_NE(ListInodes(), kept) << "the next program has the new ones, too";
  fs::remove_all(folder_);
  // Swaps the two halves of 1200 bytes, so that the neighbours come first, and into an empty
  // folder. The print has halves of 2100 bytes, which are swapped back before the comparison.
  std::ranges::rotate(both, both.begin() + std::ssize(first));
  Bytes turned = print(both);
  std::ranges::rotate(turned, turned.begin() + std::ssize(ofFirst));
  EXPECT_EQ(turned, ofBoth);
}

// Each change must lead to a new file beside the old ones. The changes add up: the configuration
// is altered while the press already has yellow, so there it is the count of files that tells
// whether the setting matters.
TEST_F(KeptTablesOfPress, AreThoseOfWhatThePressIsNow) {
  const Bytes before = Print();
  const std::function<Bytes()> changes[]{
      [&] { return Print({.maxCoverage = 120}); },
      [&] {
        SavePress("Yellow");
        return Print();
      },
      [&] {
        EXPECT_TRUE(SaveFile(sample_.root / "w/cmn/qor.cfg", "[resolutions]\nfastpri3=3\n"));
        return Print();
      },
  };
  for (const auto& change : changes) {
    const std::size_t kept = ListKept().size();
    EXPECT_NE(change(), before);
    EXPECT_EQ(ListKept().size(), kept + 1);
  }
}

TEST_F(KeptTablesOfPress, AreThoseOfTheInksThatAPageHas) {
  // Adds a spot ink to the two of the saved pages, so the source has three bytes a pixel and the
  // print two. The argument black is an index into these inks, and -1 stands for none of them.
  const auto print = [this](const char* spot, int black = -1) {
    const auto library = Open();
    const auto processes = library->Get()->GetProcFac();
    const auto pages = processes->MakeProc("Pages");
    auto inks = pages->GetInks();
    inks.push_back(library->Get()->GetInkDatabase()->NewInkByInfo({"ClassicColors", spot}));
    const auto link = library->Get()->GetProcLinkFac()->MakeProcLink(
        "dorvu", processes->MakeUnifiedProc({.inks = inks, .base = pages, .kInk = black}),
        processes->MakeProc("Press"), {.unified = true});
    Bytes page, printed(2 * 500);
    for (int i = 0; i < 3 * 500; ++i) page.push_back(static_cast<std::uint8_t>(i * i / 7));
    EXPECT_EQ(link->ConvertAligned(page.data(), 3, printed.data(), 2, 500), 0);
    return printed;
  };
  const Bytes orange = print("Orange");
  const auto kept = ListInodes();
  ASSERT_EQ(kept.size(), 1U);
  EXPECT_EQ(print("Orange"), orange);
  EXPECT_EQ(ListInodes(), kept);
  EXPECT_NE(print("Green"), orange);
  EXPECT_EQ(ListKept().size(), 2U);
  // The inks are those of the first print, but the one at index 1 now counts as black, and that
  // alone must lead to a third file.
  print("Orange", 1);
  EXPECT_EQ(ListKept().size(), 3U) << "one of them is black";
}

// Its inks have other names each time.
TEST_F(KeptTablesOfPress, AreLeftOutForASourceThatAJobHasMadeForItself) {
  const auto library = Open()->Get();
  const auto ink = library->GetInkDatabase()->NewInkByInfo({"process", "Cyan"});
  const auto processes = library->GetProcFac();
  const auto link = library->GetProcLinkFac()->MakeProcLink("dorvu", processes->MakeProc({.inks = {ink}}),
                                                            processes->MakeProc("Press"), {});
  // Makes the tables without converting a pixel. They must succeed, so that the empty folder means
  // that they weren't kept, not that there were none.
  ASSERT_EQ(link->MakeAcceleration(), 0);
  EXPECT_TRUE(ListKept().empty());
}

TEST_F(KeptTablesOfPress, AreFewAndGoWithIt) {
  constexpr int kDay = 24 * 60 * 60;  // by which the clock was set back
  for (char digit = 'a'; digit < 'z'; ++digit) {
    const fs::path older = folder_ / ("Press." + std::string(64, digit) + ".tables");
    ASSERT_TRUE(SaveLibraryFile(older, "older"));
    // Of the 25 files from a to y, only a, c and e keep the present time; the other 22 lie a day
    // ahead. If those were simply taken as the newest, they would push out the table that Print is
    // about to save.
    if (digit % 2 == 0 || digit > 'f') fs::last_write_time(older, std::time(nullptr) + kDay);
  }
  // Its name starts with "Press." as well, so matching by that beginning alone would count it, or
  // remove it, with those of the press.
  const fs::path ofOther = folder_ / ("Press.2." + std::string(64, 'a') + ".tables");
  ASSERT_TRUE(SaveFile(ofOther, "of another press"));
  Print();
  const auto kept = ListInodes();
  // Sixteen files of the press and the one of the other press. With the new table there were 27,
  // so ten have gone.
  EXPECT_EQ(kept.size(), 17U);
  Print();
  EXPECT_EQ(ListInodes(), kept) << "the newest ones stay";
  Open()->Get()->GetProcFac()->RemoveProc("Press", TProcFac::InUse::removeToo);
  EXPECT_EQ(ListKept(), std::vector{ofOther});
}

TEST_F(KeptTablesOfPress, AreMissedInSilenceWhereNothingCanBeWritten) {
  const ReadOnlyFolder readOnly(sample_.root.parent_path());
  // Takes away what the setup may have reported, so that the later call shows the messages of the
  // two prints alone.
  TQor_TakeMessages();
  EXPECT_EQ(Print(), Print());
  EXPECT_EQ(TQor_TakeMessages(), "");
  EXPECT_TRUE(ListKept().empty());
}

}  // namespace
