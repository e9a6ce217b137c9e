/*
 * Saves links in one opened library and loads them in others on the same folder, after something
 * on disk has changed in between: the press was measured again, the list of links was cut, or
 * files and entries were put back into an older form. What is compared is mostly the printed
 * result, since a link that loads but prints with the wrong inks would be worse than one that is
 * refused. Data passes between the libraries through the files of the sample copy, and in one test
 * also through a binary stream.
 */
#include <gmock/gmock.h>

#include <array>
#include <map>
#include <set>

#include "devicelink/table/tproc_link_pl.h"
#include "devicelink/tproc_link_fac.h"
#include "library/tlibrary.h"
#include "measured/press_of_charts.h"
#include "platform/colour/tcgats.h"
#include "platform/files/files.h"
#include "platform/text/messages.h"
#include "process/tprocfac.h"
#include "support/charts.h"
#include "support/measuring.h"
#include "support/sample_library.h"
#include "tqor/messages.h"
#include "tqor/tqor_db.h"

// What a library finds of its stored links when it is opened later, or by another program.

namespace {

constexpr const char *kScreen = "srgb.icc", *kCoated = "ISOCoated_v2_eci.icc",
                     *kUncoated = "Uncoated press.icc", *kSevenInks = "Seven inks.icc";
using Bytes = std::vector<std::uint8_t>;

// One opening of the library. Two of them on the same root stand for two programs, or for one that
// is started again, and each has a handle of its own.
struct Program {
  explicit Program(const fs::path& root) : handle(TQor_Init(root.string(), "", nullptr, false, true)) {}

  TProcLinkFac& Links() const { return *handle->Get()->GetProcLinkFac(); }
  std::shared_ptr<TProcLink> Make(const char* source, const char* destination,
                                  const TQor::ProcLinkPar& request) const {
    const auto processes = handle->Get()->GetProcFac();
    return Links().MakeProcLink("dorvu", processes->MakeProc(source), processes->MakeProc(destination),
                                request);
  }

  const std::shared_ptr<TQorLibrary> handle;
};

// Prints 200 pixels that are the same in every call, so that results of two links can be compared
// byte by byte. The values run through the whole range of a byte by wrapping: for i = 50, 2500 / 7
// is 357, which is stored as 101.
Bytes Print(TProcLink& link) {
  constexpr std::size_t kCount = 200;
  const std::size_t inks = link.GetProcLinkPar().source->GetNrInks();
  const std::size_t outputs = link.GetProcLinkPar().destination->GetNrInks();
  Bytes pixels, printed(kCount * outputs);
  for (std::size_t i = 0; i < kCount * inks; ++i) pixels.push_back(static_cast<std::uint8_t>(i * i / 7));
  const auto steps = [](std::size_t step) { return static_cast<std::ptrdiff_t>(step); };
  EXPECT_EQ(link.ConvertAligned(pixels.data(), steps(inks), printed.data(), steps(outputs), kCount), 0);
  return printed;
}

struct StoredLinks : testing::Test {
  // The registry without the items that older programs don't write.
  void MakeEntriesOld(const fs::path& registry) const {
    // The keys that stay. Others are dropped together with their values, so a reader has to manage
    // without them.
    const std::set<std::string> known{"src_process",
                                      "dst_process",
                                      "date",
                                      "kmap",
                                      "nobm",
                                      "singlecolorblack",
                                      "usesmoothblack",
                                      "useb2a",
                                      "bgmc",
                                      "cmatch",
                                      "illum",
                                      "ucpl",
                                      "gamut mapping technique",
                                      "CMYK Policy",
                                      "black point compensation"};
    std::istringstream lines(ReadFile(registry).value());
    std::string line, old;
    while (std::getline(lines, line))
      if (line.starts_with('[') || known.contains(line.substr(0, line.find('=')))) old += line + "\n";
    ASSERT_TRUE(SaveFile(registry, old));
  }

  const SampleCopy sample;
};

// The first version of files with a single table over three inks: the place of each point stood before its
// seven values. Others stay.
std::string WithPlacesOfPoints(std::string file) {
  constexpr std::string_view kVersion = "version 2 ", kTable = " table ", kEnd = " @ENDMCDLFIELD";
  // Files of other kinds come back unchanged, so callers can pass any link file.
  if (file.find(kVersion) == file.npos) return file;
  file.replace(file.find(kVersion), kVersion.size(), "version 1 ");
  const std::size_t begin = file.find(kTable) + kTable.size(), end = file.find(kEnd, begin);
  std::string points;
  // Each group of seven bytes gets three in front of it, so a table of 14 bytes grows to 20. They
  // are the same letters for every point and tell no real place, so a reader that relied on them
  // would print something else.
  for (std::size_t point = begin; point < end; point += 7) points += "xyz" + file.substr(point, 7);
  return file.replace(begin, end - begin, points);
}

// For testing::Pointwise, which hands over pairs of one printed and one expected value. Bytes are
// widened to int before the subtraction, so the difference can be negative and doesn't wrap.
MATCHER(IsWithinOne, "") { return std::abs(std::get<0>(arg) - std::get<1>(arg)) <= 1; }

// A press may be measured anew, with its inks in another order or with others.
TEST_F(StoredLinks, NeverTakeOneInkForAnother) {
  constexpr const char* kCartons = "Cartons";
  // Measures a chart of a simulated press with these inks and saves the result under the same name
  // each time. Links stored for that name then meet a press that may have other inks.
  const auto measure = [](const Program& program, std::string_view inks) {
    const auto chart = TCgats::FromText(WriteFile(Measure(Press(inks), SmallChart(inks)), {.inks = inks}));
    const auto press = MakePressOfCharts(program.handle->Get(), {.tables = {&chart}}, nullptr, nullptr);
    ASSERT_TRUE(press && press->Save(kCartons, true) == 0);
  };
  // Green, by the letters of the inks. Empty when nothing is printed.
  const auto print = [](TProcLink& link, std::string_view inks) {
    std::map<char, double> printed;
    const std::array green{0.0, 0.7, 0.0};
    std::vector<double> device(inks.size());
    if (link.CalculateSamples(green, device) == 0)
      for (std::size_t ink = 0; ink < inks.size(); ++ink) printed[inks[ink]] = 1 - device[ink];
    // Process values have 1 for no ink, so this turns them into amounts. Keyed by letter, they can
    // be compared even when the inks have changed places.
    return printed;
  };

  const Program program(sample.root);
  measure(program, "cmykg");
  // The first link shows that green is normally used for this colour. The second leaves out the
  // fifth ink, which is green while the order is "cmykg".
  const auto like = program.Make(kScreen, kCartons, {}),
             masked = program.Make(kScreen, kCartons,
                                   {.reuse = false, .inkMask = {true, true, true, true, false}});
  ASSERT_GT(print(*like, "cmykg")['g'], 0.5);
  const auto ofFunction = program.Links().MakeUserDefinedProcLink(
      *like, TQor::BlackGeneration::Separation,
      [](std::span<const double> page, std::span<double> device, double*) {
        std::ranges::fill(device, 1.0);
        // Writes to the fifth ink by its number. For the page colour with 0.7 in the middle it
        // sets 0.3, which print reports as 0.7 of green. In the order "cmygk" the same number
        // would be black.
        device[4] = 1 - page[1];
        return 0;
      },
      {});
  for (const auto& [name, link] : {std::pair{"Without green", masked}, {"Of a function", ofFunction}}) {
    link->SetName(name);
    ASSERT_EQ(program.Links().SaveProcLinkInDB(link), 0);
  }
  // Written before the press is measured again, so the stream, too, tells of the inks as they
  // were.
  std::ostringstream sent;
  ASSERT_TRUE(ofFunction->ForBinaryStream(sent));

  // First the same inks, then green and black exchanged, then no green at all.
  for (const std::string_view now : {"cmykg", "cmygk", "cmyk"}) {
    measure(program, now);
    // Both the library that has been open all along and one opened just now have to notice the
    // change. The first might still hold what it knew of the old press.
    for (const Program& any : {program, Program(sample.root)}) {
      SCOPED_TRACE(now);
      auto printed = print(*any.Links().MakeProcLink("dorvu", "Without green", LinkEncoding{}), now);
      ASSERT_FALSE(printed.empty());
      // This link must go on printing with all three sets of inks. Where the press has no green,
      // the map creates the missing entry as 0, so the same check holds.
      EXPECT_EQ(printed['g'], 0);
      // Empties the messages, so that the one looked for below belongs to the link of the
      // function.
      TQor_TakeMessages();
      printed = print(*any.Links().MakeProcLink("dorvu", "Of a function", LinkEncoding{}), now);
      // Its values can't be calculated again for other inks, so the link has to fail even when the
      // inks have merely changed places. The stream below has to be refused in the same cases.
      EXPECT_EQ(printed.empty(), now != "cmykg");
      std::istringstream received(sent.str());
      EXPECT_EQ(!TProcLink::FromBinaryStream(received, *any.handle->Get(), {.product = "dorvu"}),
                now != "cmykg");
      if (printed.empty()) {
        EXPECT_THAT(TQor_TakeMessages(), testing::HasSubstr("Its processes have other inks by now"));
      } else {
        EXPECT_NEAR(printed['g'], 0.7, 0.01);
      }
    }
  }
}

TEST_F(StoredLinks, AreNotLostWithADamagedList) {
  const fs::path list = sample.root / "w/dorvu/zelqor_proc_link.res";
  // Opens the library anew for each link, so that the list is read from disk as the test has left
  // it.
  const auto save = [&](const char* name) {
    const Program program(sample.root);
    const auto link = program.Make(kCoated, kUncoated, {});
    link->SetName(name);
    return program.Links().SaveProcLinkInDB(link);
  };
  ASSERT_EQ(save("First"), 0);
  const std::string whole = ReadFile(list).value(), cut = whole.substr(0, whole.size() / 2);
  const struct {
    // A list cut in half may still hold links, so saving has to fail and leave it alone. An empty
    // one has nothing to lose and is written anew.
    std::string bytes, told;
    int result;
  } cases[] = {{cut, " is damaged", -1}, {"", " is empty", 0}};
  for (const auto& [bytes, told, result] : cases) {
    ASSERT_TRUE(SaveFile(list, bytes));
    TakeMessages();
    EXPECT_EQ(save("Second"), result) << told;
    // The file must be byte for byte the same when saving failed, and must have changed when it
    // succeeded.
    EXPECT_EQ(ReadFile(list) == bytes, result != 0) << told;
    EXPECT_THAT(TakeMessages(), testing::Contains(testing::Field(&LoggedMessage::text,
                                                                 testing::HasSubstr(list.string() + told))));
  }
}

// Their colours came from a function of the host, so that nothing but their files can tell them.
TEST_F(StoredLinks, OfOlderProgramsAreTakenAsTheyAre) {
  // The three cases end in three different lists, by their destinations and by whether the link is
  // unified.
  const struct {
    const char *source, *destination, *registry;
    bool unified = false;
  } cases[] = {{kCoated, kUncoated, "zelqor_proc_link.res"},
               {kScreen, kSevenInks, "qor_device_link.res"},
               {kCoated, kUncoated, "qor_device_link_unified.res", true}};
  for (const auto& [source, destination, registry, unified] : cases) {
    SCOPED_TRACE(registry);
    // The product of two inputs keeps the function from being linear. Inputs from 0 to 1 give
    // results from 0.5 to 1: with 0.4 first and 0.6 second, the second output is 0.5 + 0.6 * 0.4 /
    // 2 = 0.62.
    const auto mix = [](std::span<const double> in, std::span<double> out, double*) {
      for (std::size_t i = 0; i < out.size(); ++i) out[i] = 0.5 + in[i % in.size()] * in[0] / 2;
      return 0;
    };
    Bytes printed;
    fs::path file;
    {
      const Program program(sample.root);
      const auto like = program.Make(source, destination, {});
      const auto link = unified ? program.Links().MakeUnifiedUserDefinedProcLink(*like, mix)
                                : program.Links().MakeUserDefinedProcLink(
                                      *like, TQor::BlackGeneration::Separation, mix, {});
      link->SetName(registry);
      ASSERT_EQ(program.Links().SaveProcLinkInDB(link), 0);
      printed = Print(*link);
      file = link->GetFilePath();
    }
    std::string content = ReadFile(file).value();
    // Takes the digest off the end, as it would not fit the content once that is changed below.
    // The search runs from the back, because the bytes of a table could contain the same letters.
    content.resize(content.rfind("\nMD5 "));
    MakeEntriesOld(sample.root / "w/dorvu" / registry);
    for (const std::string& old : {content, WithPlacesOfPoints(content)}) {
      ASSERT_TRUE(SaveFile(file, old));
      // This library is gone at the end of the statement, so the link has to be able to print
      // without its handle.
      const auto stored = Program(sample.root).Links().FindProcLink("dorvu", registry);
      ASSERT_TRUE(stored);
      // Tables may round once more than a function.
      EXPECT_THAT(Print(*stored), testing::Pointwise(IsWithinOne(), printed));
    }
  }
}

// Their entries tell nothing of the press that they were made for.
TEST_F(StoredLinks, OfOlderProgramsNoticeWhenTheirPressChangesLater) {
  constexpr const char *kPress = "Press.icc", *kRegistry = "zelqor_proc_link.res", *kName = "old";
  // Puts the data of another process under the name of the press and replaces what was there. The
  // link goes by that name and so meets another press.
  const auto put = [](const Program& program, const char* process) {
    ASSERT_EQ(TQorDB_ProcCopy(program.handle, process, kPress, true), 0);
  };
  {
    const Program program(sample.root);
    put(program, kUncoated);
    const auto link = program.Make(kCoated, kPress, {});
    link->SetName(kName);
    ASSERT_EQ(program.Links().SaveProcLinkInDB(link), 0);
  }
  MakeEntriesOld(sample.root / "w/dorvu" / kRegistry);
  // Printed from the shortened entry while the press is still the one the link was made for. This
  // is what the result after the change is compared with.
  const Bytes asSaved = Print(*Program(sample.root).Links().MakeProcLink("dorvu", kName, {}));
  // The press changes after the old entry has already been read once. The link must then print
  // differently, although its entry has nothing to compare the press with.
  put(Program(sample.root), kCoated);
  EXPECT_NE(Print(*Program(sample.root).Links().MakeProcLink("dorvu", kName, {})), asSaved);
}

}  // namespace
