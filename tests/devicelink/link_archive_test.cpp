/*
 * Exports device links from one library to an archive file and imports them into another, and
 * checks that they print the same there. Opened stands for a library on its own copy of the
 * samples, so a test can change the source and the target independently. The tests go from the
 * plain round trip through names and files that are already taken, and processes that differ, to
 * archives that are cut, repacked or altered. After a refused import the content of the library is
 * compared with a snapshot taken before it.
 */
#include <gmock/gmock.h>

#include <boost/filesystem/operations.hpp>

#include "platform/files/files.h"
#include "platform/streams/file_packer.h"
#include "support/library_tree.h"
#include "support/sample_library.h"
#include "tqor/devicelink.h"
#include "tqor/devicelink_refinement.h"
#include "tqor/illuminants.h"
#include "tqor/messages.h"
#include "tqor/process.h"
#include "tqor/tqor_db.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using testing::ElementsAre;
using testing::StartsWith;
using testing::UnorderedElementsAre;

constexpr const char *kCoated = "ISOCoated_v2_eci.icc", *kUncoated = "Uncoated press.icc",
                     *kRefinement = "Warmer v1.2", *kKind = "Sample link";

// A library that a program has open.
struct Opened {
  std::shared_ptr<TProcLink> Make(const char* name, const char* source = kCoated,
                                  const TQor::ProcLinkPar& settings = {}) const {
    // Every link made here goes to the uncoated press, so its results have four inks. The link
    // gets its name before it is saved, as the database finds it by that name later.
    auto link = TQor_ProcLinkNew(library, "dorvu", TQor_ProcDBNew(library, source),
                                 TQor_ProcDBNew(library, kUncoated), settings);
    EXPECT_EQ(TQor_ProcLinkSetName(link, name), 0);
    EXPECT_EQ(TQor_ProcLinkSaveInDB(link, 0), 0);
    return link;
  }
  void SaveRefinement(int percent) const {
    // All 56 corrections have the same value, so one number tells later whose refinement a library
    // holds.
    const std::vector<int> corrections(4 * 14, percent);
    EXPECT_EQ(TQor_ProcLinkRefinementSave(
                  library, TQor_ProcLinkRefinementNew(library, TQor::InkSet::CMYK, corrections.data()),
                  kRefinement),
              0);
  }
  std::vector<std::string> ListRefinements() const {
    int count = 0;
    const char* const* const names = TQor_ProcLinkRefinementListAll(library, &count);
    // Copies the names into strings, so the caller doesn't depend on the array that the library
    // returned.
    return {names, names + count};
  }

  // The copy of the samples comes before the library, which opens it. Members are destroyed in
  // reverse, so the library lets go before its folder does.
  const SampleCopy sample;
  std::shared_ptr<TQorLibrary> library = TQor_Init(sample.root.string());
};

Bytes Print(const std::shared_ptr<TProcLink>& link, int inks) {
  constexpr int kPixels = 5000;
  Bytes pixels(kPixels * inks), printed(kPixels * 4);
  // A fixed pattern that spreads over the byte values, the same in every run: i = 50 gives 2500 /
  // 7 = 357, which is stored as 101.
  for (std::size_t i = 0; i < pixels.size(); ++i) pixels[i] = static_cast<std::uint8_t>(i * i / 7);
  EXPECT_EQ(TQor_ProcLinkConvertAligned(link, pixels.data(), inks, printed.data(), 4, kPixels), 0);
  return printed;
}

TEST(LinkArchives, TakeLinksToOtherLibraries) {
  const TemporaryFolder folder;
  const std::string archive = (folder.Path() / "link").string();
  const Opened from, to;
  from.SaveRefinement(7);
  // The number of inks belongs to the source and sets how many bytes a pixel has in Print.
  const struct {
    const char* source;
    int inks;
    TQor::ProcLinkPar settings;
  } cases[] = {{kCoated, 4, {.refinement = kRefinement, .maxCoverage = 250}},
               {"Seven inks.icc", 7, {}},
               {kCoated, 4, {.unified = true}}};
  for (const auto& [source, inks, settings] : cases) {
    // The link's name and the one it gets on import both contain a dot, so names that look as if
    // they had an extension are covered, too. The rounds use the same names and the same archive
    // file.
    const auto link = from.Make("Press 1.5", source, settings);
    // Starts with a text so that the check below shows that a successful export empties it.
    std::string error = "?";
    // By a program that has not used it yet.
    const auto exporting = TQor_Init(from.sample.root.string(), {}, nullptr, false, true);
    ASSERT_EQ(TQorDB_ProcLinkExport(exporting, "dorvu", "Press 1.5", archive.c_str(), kKind, &error), 0);
    EXPECT_EQ(error, "");
    // Drops the messages gathered so far. What is taken after the import then belongs to the
    // import alone.
    TQor_TakeMessages();
    ASSERT_EQ(TQorDB_ProcLinkImport(to.library, archive.c_str(), "From 2.0", kKind, &error), 0) << error;
    EXPECT_EQ(error + TQor_TakeMessages(), "");
    const auto imported = TQor_ProcLinkDBNew(to.library, "dorvu", "From 2.0", 0, 255, 0, 255);
    EXPECT_EQ(Print(imported, inks), Print(link, inks));
    bool failed = false;
    // The hash is that of the content: it must agree although the imported link has another name.
    EXPECT_EQ(TQor_ProcLinkGetContentHash(imported, failed), TQor_ProcLinkGetContentHash(link, failed));
  }
  EXPECT_THAT(to.ListRefinements(), ElementsAre(kRefinement));
}

TEST(LinkArchives, LeaveWhatElseALibraryHas) {
  const TemporaryFolder folder;
  const fs::path archive = folder.Path() / "link";
  const Opened from, to;
  from.SaveRefinement(7);
  const auto link = from.Make("Press", kCoated, {.refinement = kRefinement});
  // A file beside the link with the same base name. It travels in the archive, as the check in the
  // other library shows.
  const fs::path side = from.sample.root / "w/dorvu/Press.ilut";
  ASSERT_TRUE(SaveFile(side, "of another program"));
  ASSERT_EQ(TQorDB_ProcLinkExport(from.library, "dorvu", "Press", archive.c_str(), kKind, nullptr), 0);

  // The target has a refinement of the same name with other corrections. The import must keep it
  // and bring its own under a name with 2 added. The second import has to find that one again and
  // not add a third.
  to.SaveRefinement(-20);
  for (int times = 0; times < 2; ++times)
    ASSERT_EQ(TQorDB_ProcLinkImport(to.library, archive.c_str(), "Press", kKind, nullptr), 0);
  EXPECT_THAT(to.ListRefinements(), UnorderedElementsAre(kRefinement, kRefinement + std::string(" 2")));
  EXPECT_EQ(*TQor_ProcLinkRefinementGetUpdateMatrix(TQor_ProcLinkRefinementDBNew(to.library, kRefinement)),
            -20);
  const auto imported = TQor_ProcLinkDBNew(to.library, "dorvu", "Press", 0, 255, 0, 255);
  // Equal prints show that the link uses the corrections of 7 that came with it, not the -20 of
  // its namesake.
  EXPECT_EQ(Print(imported, 4), Print(link, 4));

  EXPECT_EQ(ReadFile(to.sample.root / "w/dorvu/Press.ilut"), "of another program");
  // Removing a link takes the file beside it away, and so does saving a new link under the same
  // name.
  EXPECT_EQ(TQorDB_ProcLinkRemove(to.library, "dorvu", "Press"), 0);
  EXPECT_FALSE(ReadFile(to.sample.root / "w/dorvu/Press.ilut"));
  from.Make("Press", kCoated);
  EXPECT_FALSE(ReadFile(side)) << "a new link has none";

  std::string error;
  // The archive from before must survive this failed export, since it is imported once more below.
  EXPECT_EQ(TQorDB_ProcLinkExport(from.library, "dorvu", "Missing", archive.c_str(), kKind, &error), -1);
  EXPECT_EQ(error, "Device link Missing is not found in the database.");
  // From 380 to 730 in steps of 10 there are 350 / 10 + 1 = 36 values.
  const std::vector<double> white(36, 100);
  ASSERT_EQ(TQor_IllumSave(from.library, "House light", 380, 730, white.data(), 36, 0), 0);
  const auto press = TQor_ProcDBNew(from.library, "Sample press");  // its spectra are known under any light
  const auto inLight = TQor_ProcLinkNew(from.library, "dorvu", press, press,
                                        {.illuminant = TQor_GetIlluminant(from.library, "House light")});
  ASSERT_EQ(TQor_ProcLinkSetName(inLight, "Lit") | TQor_ProcLinkSaveInDB(inLight, 0), 0);
  const fs::path lit = folder.Path() / "lit";
  ASSERT_EQ(TQorDB_ProcLinkExport(from.library, "dorvu", "Lit", lit.c_str(), kKind, &error), 0) << error;
  EXPECT_EQ(TQorDB_ProcLinkImport(to.library, lit.c_str(), "Lit", kKind, &error), -1);
  EXPECT_EQ(error, "The device link \"Lit\" needs the light \"House light\", which the library lacks.");

  const LibraryTree empty;
  EXPECT_EQ(TQorDB_ProcLinkImport(empty.Open(), archive.c_str(), "Press", kKind, &error), -1);
  EXPECT_EQ(error, "The source process ISOCoated_v2_eci.icc is not found in the database.");
}

TEST(LinkArchives, PrintForTheProcessesThatTheLibraryHas) {
  const TemporaryFolder folder;
  const fs::path archive = folder.Path() / "link";
  const Opened from;
  Opened to;
  const auto link = from.Make("Press");
  ASSERT_EQ(TQorDB_ProcLinkExport(from.library, "dorvu", "Press", archive.c_str(), kKind, nullptr), 0);
  // The library is closed while a profile is replaced on disk and opened again afterwards, so that
  // it reads the new one. The uncoated press now has the coated profile under its old name.
  to.library.reset();
  const fs::path profiles = to.sample.root / "r/icc";
  fs::copy_file(profiles / kCoated, profiles / kUncoated, fs::copy_options::overwrite_existing);
  to.library = TQor_Init(to.sample.root.string());
  std::string told;
  // The import succeeds but tells which process differs. The link is then made for the library's
  // own profile: it prints like a link made there and unlike the one exported.
  ASSERT_EQ(TQorDB_ProcLinkImport(to.library, archive.c_str(), "Press", kKind, &told), 0);
  EXPECT_THAT(told, testing::HasSubstr(kUncoated));
  const Bytes printed = Print(TQor_ProcLinkDBNew(to.library, "dorvu", "Press", 0, 255, 0, 255), 4);
  EXPECT_EQ(printed, Print(to.Make("Own"), 4));
  EXPECT_NE(printed, Print(link, 4));

  to.library.reset();
  fs::copy_file(profiles / "Seven inks.icc", profiles / kUncoated, fs::copy_options::overwrite_existing);
  to.library = TQor_Init(to.sample.root.string());
  // Now the name belongs to a press of seven inks. A link for four can't be adapted to it and is
  // refused.
  EXPECT_EQ(TQorDB_ProcLinkImport(to.library, archive.c_str(), "Press", kKind, &told), -1);
  EXPECT_EQ(told, "The device link in the archive is for other inks than the library's " +
                      std::string(kCoated) + " and " + kUncoated + " have");
}

// Whatever comes, the library stays as it was.
TEST(LinkArchives, AreRefusedWhenDamaged) {
  const TemporaryFolder folder;
  const fs::path archive = folder.Path() / "link", changed = folder.Path() / "changed";
  const Opened from, to;
  from.SaveRefinement(7);
  from.Make("Press", kCoated, {.refinement = kRefinement});
  ASSERT_EQ(TQorDB_ProcLinkExport(from.library, "dorvu", "Press", archive.c_str(), kKind, nullptr), 0);
  to.Make("Press");
  const auto before = ContentOf(to.sample.root);
  // Expects a refusal with a reason that begins with the given text, and an untouched library. An
  // empty text fits any reason, but there must be one. The ASSERT leaves just this lambda, so the
  // caller's loop goes on.
  const auto refuse = [&](const std::string& what, const std::string& text) {
    std::string error;
    EXPECT_EQ(TQorDB_ProcLinkImport(to.library, changed.c_str(), "Press", kKind, &error), -1) << what;
    EXPECT_THAT(error, StartsWith(text)) << what;
    EXPECT_NE(error, "") << what;
    ASSERT_TRUE(ContentOf(to.sample.root) == before) << what;
  };

  const std::string whole = ReadFile(archive).value();
  for (std::size_t i = 0; i < 40; ++i) {
    // Keeps i fortieths of the file, from nothing at all up to 39 of 40 parts.
    SaveFile(changed, whole.substr(0, whole.size() * i / 40));
    refuse("cut after part " + std::to_string(i), "");
  }

  std::vector<PackedFile> items;
  FilePacker packer(archive, FilePacker::read);
  // Reading ends at the first result other than 0. The items are kept to build archives that are
  // well formed but wrong in one point.
  for (PackedFile item; packer.UnpackFileAsBuffer(item) == 0;) items.push_back(item);
  ASSERT_EQ(items.size(), 3u);
  const auto pack = [&](std::string_view description, const std::vector<PackedFile>& files) {
    FilePacker changedPacker(changed, FilePacker::write, description);
    for (const PackedFile& file : files) changedPacker.AddFileAsBuffer(file);
    changedPacker.Close();
  };
  // The product names a folder below w, so an empty name, a path or a step upwards must be refused
  // before anything is written.
  for (const char* const product : {"../x", "icc", "w/dorvu", "", ".."}) {
    pack("Sample link: Product=" + std::string(product), items);
    refuse(product, "Product ");
  }
  pack("Other link: Product=dorvu", items);
  refuse("other kind", "Archive is not Sample link");
  // With three items this tries archives of none and of one.
  for (std::size_t count = 0; count < items.size() - 1; ++count) {
    pack("Sample link: Product=dorvu", {items.begin(), items.begin() + count});
    refuse(std::to_string(count) + " items", "");
  }
}

// Hardly a byte means nothing. Any other that has changed makes no link.
TEST(LinkArchives, ComeWholeOrNotAtAll) {
  const TemporaryFolder folder;
  const fs::path archive = folder.Path() / "link";
  const Opened opened;
  opened.SaveRefinement(7);
  const Bytes printed = Print(opened.Make("Press", kCoated, {.refinement = kRefinement}), 4);
  ASSERT_EQ(TQorDB_ProcLinkExport(opened.library, "dorvu", "Press", archive.c_str(), kKind, nullptr), 0);
  const auto before = ContentOf(opened.sample.root);
  const std::string whole = ReadFile(archive).value();
  int refused = 0;
  for (std::size_t i = 0; i < 100; ++i) {
    std::string changed = whole;
    // Flips a single bit in one of 100 places spread evenly over the file. Each round starts from
    // the whole archive, so changes don't add up.
    changed[whole.size() * i / 100] ^= 4;
    SaveFile(archive, changed);
    if (TQorDB_ProcLinkImport(opened.library, archive.c_str(), "Other", kKind, nullptr) != 0) {
      ++refused;
      ASSERT_TRUE(ContentOf(opened.sample.root) == before) << i;
      continue;
    }
    // An altered archive that is still accepted must print exactly what the original does. The
    // link is removed afterwards, or the next comparison with the snapshot would fail.
    ASSERT_EQ(Print(TQor_ProcLinkDBNew(opened.library, "dorvu", "Other", 0, 255, 0, 255), 4), printed) << i;
    ASSERT_EQ(TQorDB_ProcLinkRemove(opened.library, "dorvu", "Other"), 0);
  }
  // At most four of the 100 changes may go unnoticed.
  EXPECT_GT(refused, 95);
}

}  // namespace
