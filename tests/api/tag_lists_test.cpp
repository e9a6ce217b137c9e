/*
 * Packs presses into tag lists, turns the lists into bytes and unpacks them in a second library to
 * see what arrives. The usual path is Pack in the sender, then Unpack in the receiver, with
 * ColoursOf comparing both ends. What comes back depends on the receiver: its own press where it
 * has the same one, otherwise one made from the bytes, which for measured presses and screens is
 * also stored in its folder. Lists that hold a single ICC profile follow other rules and have
 * their own tests, and the last test feeds in cut and altered bytes.
 */
#include "tqor/tag_lists.h"

#include <gmock/gmock.h>

#include <random>

#include "library/tlibrary.h"
#include "platform/files/files.h"
#include "platform/text/messages.h"
#include "process/tprocfac.h"
#include "support/sample_library.h"
#include "tqor/inkdatabase.h"
#include "tqor/process.h"
#include "tqor/tqor_db.h"

namespace {

using Library = std::shared_ptr<TQorLibrary>;
using Press = std::shared_ptr<TProc>;

// Lets a unique_ptr own the untyped list, so that it is freed on each way out of a test. The
// unique_ptr does not call this for null, as when bytes were refused.
struct KillList {
  void operator()(void* list) const { EXPECT_EQ(TQor_TagListKill(list), nullptr); }
};
using TagList = std::unique_ptr<void, KillList>;

// An empty list gives null, which becomes an empty string here. The size is passed on to the
// string because the bytes hold zeros, at which a plain C string would end.
std::string BytesOf(const TagList& list) {
  int size = -1;
  const char* const bytes = TQor_TagListToBinaryStream(list.get(), &size);
  return bytes ? std::string(bytes, size) : std::string();
}
// The result holds null when the bytes are refused, so a caller that feeds doubtful bytes has to
// test it first.
TagList ListOf(const Library& library, const std::string& bytes) {
  return TagList(TQor_TagListFromBinaryStream(library, bytes.data(), static_cast<int>(bytes.size())));
}
// The string is a copy, made before the list is freed at the end of the function.
std::string Pack(const Library& library, const Press& press) {
  const TagList list(TQor_TagListNew(library));
  EXPECT_EQ(TQor_TagListAddProc(list.get(), press), 0);
  return BytesOf(list);
}
// The list is a temporary that dies at the end of this statement, so the press that is returned
// has to outlive the list it came from.
Press Unpack(const Library& library, const std::string& bytes) {
  return TQor_TagListMakeProc(ListOf(library, bytes).get(), 0);
}

// Three colours in the press's own inks, turned into nine Lab numbers. The device values run
// through 0, 0.25, 0.5, 0.75 and 1 over and over: four inks get 0, 0.25, 0.5, 0.75, then 1, 0,
// 0.25, 0.5, then 0.75, 1, 0, 0.25. Two presses can be compared this way only if they have the
// same number of inks.
std::vector<double> ColoursOf(const Press& press) {
  std::vector<double> device, lab(9);
  const int inks = TQor_ProcGetNrInks(press);
  for (int i = 0; i < 3 * inks; ++i) device.push_back(i % 5 / 4.0);
  EXPECT_EQ(TQor_ProcToLAB(press, false, device.data(), lab.data(), nullptr, 3), 0);
  return lab;
}

// The sender has other presses than the receiver under the same names.
class TagLists : public testing::Test {
 protected:
  const SampleCopy here_, there_;
  // Declared after the sample folders, so the libraries let go of them first when the test ends.
  const Library sender_ = TQor_Init(here_.root.string()), receiver_ = TQor_Init(there_.root.string());

  // Saves under one fixed name whatever the inks are; called for both libraries, it gives them
  // different presses that share a name.
  static void SaveInkPress(const Library& library, std::initializer_list<const char*> names) {
    std::vector<std::shared_ptr<TInk>> inks;
    for (const char* name : names) inks.push_back(TIDB_GetInk(library, "process", name));
    const auto press = TQor_ProcNew(library, inks, -1, "", nullptr, 0, nullptr, true);
    EXPECT_EQ(TQor_ProcSave(press, "Of inks", true, nullptr, nullptr), 0);
  }
  // Asks for ink 3 before ink 1, so neither the number of inks nor their order is that of the
  // whole profile.
  static Press PartOf(const Library& library, const char* name) {
    return library->Get()->GetProcFac()->MakeProc(name, std::array{3, 1});
  }
};

TEST_F(TagLists, BringPressesToAnotherLibraryWithTheirColours) {
  // Two different profiles now bear the name Press.icc, one in each library. A receiver that went
  // by the name alone would print with the wrong one.
  ASSERT_EQ(TQorDB_ProcCopy(sender_, "Uncoated press.icc", "Press.icc", false), 0);
  ASSERT_EQ(TQorDB_ProcCopy(receiver_, "ISOCoated_v2_eci.icc", "Press.icc", false), 0);
  SaveInkPress(sender_, {"Cyan", "Magenta"});
  SaveInkPress(receiver_, {"Yellow", "Black"});
  const struct {
    const char* kind;
    Press press;
    bool isKnown;  // to the receiver
  } cases[] = {{"a profile", TQor_ProcDBNew(sender_, "ISOCoated_v2_eci.icc"), true},
               {"a screen's profile", TQor_ProcDBNew(sender_, "srgb.icc"), true},
               {"another profile of that name", TQor_ProcDBNew(sender_, "Press.icc"), false},
               {"other inks under that name", TQor_ProcDBNew(sender_, "Of inks"), false},
               {"some inks of a profile", PartOf(sender_, "Press.icc"), false}};
  for (const auto& [kind, press, isKnown] : cases) {
    SCOPED_TRACE(kind);
    TQor_ProcSetUserName(press, "A user whose name is much longer than others");
    const Press brought = Unpack(receiver_, Pack(sender_, press));
    ASSERT_TRUE(brought);
    EXPECT_EQ(ColoursOf(brought), ColoursOf(press));
    EXPECT_EQ(TQor_ProcIsDatabaseProc(brought), isKnown);
    // A press that the receiver knows is its own, without the sender's user name. Otherwise the
    // name travels, cut to 31 characters.
    EXPECT_STREQ(TQor_ProcGetUserName(brought), isKnown ? "" : "A user whose name is much longe");
  }
}

// These are stored, once for each content.
TEST_F(TagLists, StoreMeasuredPressesAndScreens) {
  const Press measured = TQor_ProcDBNew(sender_, "crom_offs");
  const std::string press = Pack(sender_, measured);
  // Compares pointers: the receiver has the same measurement, so it must hand out its own object
  // and not an equal one.
  EXPECT_EQ(Unpack(receiver_, press), TQor_ProcDBNew(receiver_, "crom_offs"));

  // Another one has the name there.
  const fs::path theirs = there_.root / "r/cmn/crom_offs.meas";
  // One altered byte is enough to make the receiver's file another press under the same name.
  ASSERT_TRUE(SaveFile(theirs, ReadFile(theirs).value().replace(1600, 1, "!")));
  std::string name;
  for (int opened = 0; opened < 2; ++opened) {
    // Opened anew in each round, so that the altered file is read, and so that the second round
    // must find on disk what the first one stored.
    const Library library = TQor_Init(there_.root.string(), "", nullptr, false, true);
    const Press brought = Unpack(library, press);
    ASSERT_TRUE(brought);
    EXPECT_EQ(ColoursOf(brought), ColoursOf(measured));
    EXPECT_EQ(TQor_ProcGetInkInfo(brought), TQor_ProcGetInkInfo(measured));
    EXPECT_EQ(TQor_ProcGetKInk(brought), 3);
    EXPECT_STRNE(TQor_ProcGetName(brought), "crom_offs");
    // The first round has no name to compare with yet. In the second, a different name would mean
    // that the same content was stored twice.
    EXPECT_TRUE(!opened || TQor_ProcGetName(brought) == name) << "it is there already";
    name = TQor_ProcGetName(brought);
  }

  const Press calibrator = TQor_ProcDBNew(sender_, "calibrator");
  std::string tag = Pack(sender_, calibrator);
  EXPECT_EQ(tag.size(), 1536u);
  EXPECT_EQ(Unpack(receiver_, tag), TQor_ProcDBNew(receiver_, "calibrator"));
  // The length is given because the view must include the closing zero: nine letters and the zero
  // make 10. Without that zero the rest of the old name could follow the new one.
  constexpr std::string_view kMine("My screen\0", 10);
  // This alters the tag in place, and only in its name; the numbers of the screen stay. So the
  // receiver meets an unknown screen with known colours, and stores it.
  const Press screen = Unpack(receiver_, tag.replace(184 + 32, kMine.size(), kMine));
  ASSERT_TRUE(screen);
  EXPECT_STREQ(TQor_ProcGetName(screen), "My screen");
  EXPECT_THAT(ColoursOf(screen), testing::Pointwise(testing::DoubleNear(0.001), ColoursOf(calibrator)));
  // The space in the name is written as ~20 in the file's name, but stays a space inside the file.
  EXPECT_THAT(ReadFile(there_.root / "w/cmn/My~20screen.mon").value(),
              testing::StartsWith("My screen\ncvx=0.95300 cvy=1.00000 cvz=0.93050\nY0R="));
}

// A measurement file knows the own paper alone.
TEST_F(TagLists, BringMeasuredPressesOnAnotherPaperAsInks) {
  // Inks get spectra like those of its inks.
  std::vector<std::shared_ptr<TInk>> inks;
  for (const char* name : {"Cyan", "Magenta", "Yellow", "Black"})
    inks.push_back(TIDB_GetInk(sender_, "process", name));
  for (const char* name : {"Orange", "Green", "Violet"})
    inks.push_back(TIDB_GetInk(sender_, "ClassicColors", name));
  // The seven inks must be saved as a press before the copy on Sand is packed, since the spectra
  // are taken from it. Black is at index 3, counted from 0, which is the number given after the
  // inks.
  ASSERT_EQ(TQor_ProcSave(TQor_ProcNew(sender_, inks, 3, "", nullptr, 0, nullptr, true),
                          "CMYKOGV_ClassicColors", true, nullptr, nullptr),
            0);
  const Press onSand = TQor_ProcCopyWithBackground(TQor_ProcDBNew(sender_, "crom_offs"),
                                                   TIDB_GetInk(sender_, "pms1000c", "Sand"));
  const Press brought = Unpack(receiver_, Pack(sender_, onSand));
  ASSERT_TRUE(brought);
  EXPECT_TRUE(TQor_ProcIsInkProc(brought));
  // Here 1 means no ink and 0 a solid, so the first colour is the bare paper and the second a
  // solid of the first ink.
  const double paper[] = {1, 1, 1, 1}, cyan[] = {0, 1, 1, 1};
  for (const double* device : {paper, cyan}) {
    std::array<double, 3> here, there;
    TQor_ProcToLAB(onSand, false, device, here.data(), nullptr, 1);
    TQor_ProcToLAB(brought, false, device, there.data(), nullptr, 1);
    // The inks only imitate the measured press, so half a unit of Lab is allowed, where the other
    // presses had to agree exactly.
    EXPECT_THAT(there, testing::Pointwise(testing::DoubleNear(0.5), here));
  }
}

TEST_F(TagLists, HoldSeveralProcessesInOrder) {
  const TagList list(TQor_TagListNew(sender_));
  EXPECT_EQ(BytesOf(list), "");
  const char* const names[] = {"srgb.icc", "crom_offs", "ISOCoated_v2_eci.icc", "srgb.icc"};
  // Adding srgb.icc a second time still answers 0, but adds no tag: four calls leave three tags.
  for (const char* name : names) EXPECT_EQ(TQor_TagListAddProc(list.get(), TQor_ProcDBNew(sender_, name)), 0);
  EXPECT_EQ(TQor_TagListAddProc(list.get(), TQor_ProcDBNew(sender_, "lab")), -1);
  EXPECT_EQ(TQor_TagListGetNrTags(list.get()), 3) << "none is there twice";

  std::string bytes = BytesOf(list);
  EXPECT_EQ(bytes.size() % 512, 0u);
  bytes[115] = 'x';  // what newer programs may tell there stays
  const TagList read = ListOf(receiver_, bytes);
  EXPECT_EQ(BytesOf(read), bytes);
  ASSERT_EQ(TQor_TagListGetNrTags(read.get()), 3);
  // Three tags are read against four names; the last name is the repeated one and has no tag of
  // its own.
  for (int i = 0; i < 3; ++i) EXPECT_STREQ(TQor_ProcGetName(TQor_TagListMakeProc(read.get(), i)), names[i]);
  for (const int index : {-1, 3}) EXPECT_FALSE(TQor_TagListMakeProc(read.get(), index));
  EXPECT_EQ(TQor_TagListTagsAreEqual(list.get(), read.get(), 1, 1), 1);
  EXPECT_EQ(TQor_TagListTagsAreEqual(list.get(), read.get(), 1, 2), 0);
  // Index 3 is past the end in both lists, and two absent tags do not count as equal.
  EXPECT_EQ(TQor_TagListTagsAreEqual(list.get(), read.get(), 3, 3), 0);
}

TEST_F(TagLists, HoldOneProfileAsItIs) {
  const Press press = TQor_ProcDBNew(sender_, "Uncoated press.icc");
  const TagList list(TQor_TagListNewICC(sender_));
  EXPECT_EQ(TQor_TagListAddProc(list.get(), TQor_ProcDBNew(sender_, "crom_offs")), -1) << "no profile";
  EXPECT_EQ(TQor_TagListAddProc(list.get(), press), 0);
  EXPECT_EQ(TQor_TagListAddProc(list.get(), TQor_ProcDBNew(sender_, "srgb.icc")), -1);
  EXPECT_EQ(TQor_TagListMakeProc(list.get(), 0), press);
  EXPECT_FALSE(TQor_TagListMakeProc(list.get(), 1));
  const std::string bytes = BytesOf(list);
  // Such a list has no header of its own: its bytes are the profile's file, byte for byte.
  EXPECT_EQ(bytes, ReadFile(here_.root / "r/icc/Uncoated press.icc"));

  TagList read = ListOf(receiver_, bytes);
  EXPECT_EQ(BytesOf(read), bytes);
  EXPECT_EQ(TQor_TagListMakeProc(read.get(), 0), TQor_ProcDBNew(receiver_, "Uncoated press.icc"));
  // Equal bytes are not enough for this kind of list: two lists with the same profile differ, and
  // only the list compared with itself is equal.
  EXPECT_EQ(TQor_TagListTagsAreEqual(list.get(), read.get(), 0, 0), 0);
  EXPECT_EQ(TQor_TagListTagsAreEqual(read.get(), read.get(), 0, 0), 1);
}

TEST_F(TagLists, KeepAProfileListedWhenTheyAreTold) {
  const TagList list(TQor_TagListNewICC(sender_));
  const Press unknown =
      TQor_ProcMakeICCProfile(TQor_ProcDBNew(sender_, "srgb.icc"), nullptr, nullptr, nullptr, {},
                              TQor::Resolution{-1}, nullptr, nullptr, nullptr, nullptr);
  ASSERT_EQ(TQor_TagListAddProc(list.get(), unknown), 0);
  // The round without keeping comes first. The other way round, the profile kept by one round
  // would still be found in the next.
  for (const bool keep : {false, true}) {
    TagList read = ListOf(receiver_, BytesOf(list));
    // Copied into a string, because the process is let go at the end of this statement and the
    // list is freed below, before the name is used.
    const std::string name = TQor_ProcGetName(TQor_TagListMakeProc(read.get(), 0));
    if (keep) TQor_TagListSetKeepProcs(read.get());
    // Freeing the list is what takes its profile out of the library again, unless the list was
    // told to keep it; so this must come before the lookup.
    read.reset();
    EXPECT_EQ(TQor_ProcDBNew(receiver_, name.c_str()) != nullptr, keep);
  }
}

// Whatever comes is refused, or makes a process that is sound.
TEST_F(TagLists, TakeNoHarmFromDamagedBytes) {
  SaveInkPress(sender_, {"Cyan"});
  const struct {
    std::vector<const char*> processes;
    int damages;  // the library stores what it can of the first ones
  } cases[] = {{{"calibrator", "crom_offs"}, 300}, {{"Of inks"}, 3000}};
  error_set(1);
  for (const auto& [processes, damages] : cases) {
    const TagList list(TQor_TagListNew(sender_));
    for (const char* name : processes)
      EXPECT_EQ(TQor_TagListAddProc(list.get(), TQor_ProcDBNew(sender_, name)), 0);
    const std::string whole = BytesOf(list);
    // Makes each process that the list claims to have, and drops it again; the point is that this
    // ends well, whatever the bytes say. A refused list counts as 0.
    const auto take = [&](const std::string& bytes) {
      const TagList read = ListOf(receiver_, bytes);
      const int count = read ? TQor_TagListGetNrTags(read.get()) : 0;
      EXPECT_LE(count, std::ssize(processes));
      for (int i = 0; i < count; ++i) TQor_TagListMakeProc(read.get(), i);
      return count;
    };
    // Zeros at the end are padding, and losing only those would go unnoticed. Up to here each
    // shorter piece has lost something that counts, so even one byte less must give no process at
    // all.
    const std::size_t end = whole.find_last_not_of('\0') + 1;
    // Goes byte by byte through the first 1600 bytes, where the structure is dense, then in steps
    // of 97: 1599, 1600, 1697. This keeps the time down for long lists.
    for (std::size_t size = 0; size < end; size += size < 1600 ? 1 : 97)
      EXPECT_EQ(take(whole.substr(0, size)), 0);
    // A fixed seed gives the same damage on each run, so a failure can be repeated.
    std::mt19937 random(1);
    for (int i = 0; i < damages; ++i) {
      std::string bytes = whole;
      // Where sizes and names stand, and anywhere.
      for (const std::size_t area : {std::size_t{500}, bytes.size()})
        bytes[random() % area] = static_cast<char>(random());
      // The count is not checked here: altered bytes may still make a readable list, and take
      // itself checks that it has not grown.
      take(bytes);
    }
  }
  error_set(0);
}

}  // namespace
