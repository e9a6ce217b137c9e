/*
 * Checks links that convert pixels by a table, first for closeness to single colours, smooth greys
 * and blank paper. The stored ones are then saved in a copy of the sample library, which is opened
 * anew to see whether the same bytes come back and whether the tables had to be computed again.
 * Damaged files must lead to a new computation or, for a link with a host's own function, to a
 * refusal. The last test needs no library: it writes a small table to a string and spoils its
 * fields one by one.
 */
#include "devicelink/table/tproc_link_pl.h"

#include <gmock/gmock.h>

#include <cmath>

#include "devicelink/table_accuracy.h"
#include "devicelink/tproc_link_fac.h"
#include "library/tlibrary.h"
#include "platform/text/digests.h"
#include "process/tprocfac.h"
#include "support/charts.h"
#include "support/sample_library.h"
#include "tqor/measured.h"

namespace {

using testing::Each;

constexpr const char* kCoated = "ISOCoated_v2_eci.icc";
constexpr const char* kUncoated = "Uncoated press.icc";

class TableLink : public testing::Test {
 protected:
  // Takes the library as an argument because the stored tests open others than the member below.
  static std::shared_ptr<TProcLink> MakeLink(const std::shared_ptr<TQorLibrary>& library,
                                             std::string_view source, std::string_view destination,
                                             const TQor::ProcLinkPar& request = {}) {
    const auto processes = library->Get()->GetProcFac();
    return library->Get()->GetProcLinkFac()->MakeProcLink("dorvu", processes->MakeProc(source),
                                                          processes->MakeProc(destination), request);
  }

  // Pixels with all inks side by side, by the table.
  static Bytes Convert(TProcLink& link, const Bytes& pixels) {
    const int in = link.GetProcLinkPar().source->GetNrInks(),
              out = link.GetProcLinkPar().destination->GetNrInks();
    // Dividing first counts whole pixels: 12 bytes of a source with three inks make 12 / 3 * 4 =
    // 16 bytes for a destination with four.
    Bytes printed(pixels.size() / in * out);
    EXPECT_EQ(link.MakeAcceleration(), 0);
    EXPECT_EQ(link.ConvertAligned(pixels.data(), in, printed.data(), out, pixels.size() / in), 0);
    return printed;
  }

  const std::shared_ptr<TQorLibrary> library = TQor_Init(SampleLibrary().string());
};

TEST_F(TableLink, ConvertsPhotographsAsSingleColours) {
  const struct {
    const char *source, *destination;
    TQor::ProcLinkPar request;
  } cases[]{{kCoated, kUncoated, {}},
            {kCoated, kUncoated, {.blackMap = TQor::BlackGeneration::Black}},
            {"xyz", kUncoated, {}},
            {kUncoated, kCoated, {.useB2A = false}},
            {"srgb.icc", kCoated, {}},
            {"srgb.icc", kUncoated, {.useB2A = false}},
            {kCoated, "srgb.icc", {}},
            {"lab", kCoated, {}},
            {"lab", kUncoated, {.useB2A = false}}};
  for (const auto& [from, to, request] : cases) {
    const auto link = MakeLink(library, from, to, request);
    ASSERT_TRUE(link) << from;
    const auto [mean, of99Percent] = MeasureDifferences(*link);
    EXPECT_LT(mean, 1) << from << " to " << to;
    // A good mean can hide a few colours that are far off, hence the second limit.
    EXPECT_LT(of99Percent, 3) << from << " to " << to;
  }
}

TEST_F(TableLink, KeepsPaperAndPrintsGreysWithoutSteps) {
  const struct {
    const char *source, *destination;
    std::vector<int> grey;  // how much of each ink makes it, in 255ths
  } cases[]{{kCoated, kUncoated, {0, 0, 0, 255}},
            {kCoated, kUncoated, {255, 190, 190, 0}},
            {"srgb.icc", kCoated, {255, 255, 255}},
            {kCoated, "srgb.icc", {0, 0, 0, 255}}};
  for (const auto& [from, to, grey] : cases) {
    const auto link = MakeLink(library, from, to);
    Bytes ramp;
    // Scales each ink to the step and rounds down: at byte 128 a part of 190 gives 128 * 190 / 255
    // = 95. Byte 0 is no ink at all and byte 255 gives the full parts.
    for (int byte = 0; byte < 256; ++byte)
      for (const int part : grey) ramp.push_back(byte * part / 255);
    const Bytes printed = Convert(*link, ramp);
    TProc& destination = *link->GetProcLinkPar().destination;
    // The first pixel of the ramp has no ink, so the paper must stay blank in all inks of the
    // destination.
    EXPECT_THAT(Bytes(printed.begin(), printed.begin() + destination.GetNrInks()), Each(0));
    std::vector<double> lab(3 * 256);
    ASSERT_EQ(
        destination.ToLab(ToDevice(destination, printed), lab, {.intent = TQor::RenderingIntent::Relative}),
        0);
    // Starts at 1 because each step is compared with the one before it. A distance of 1.2 or more
    // between neighbours fails as a visible step.
    for (int byte = 1; byte < 256; ++byte)
      EXPECT_LT(vect_distance(&lab[3 * byte], &lab[3 * byte - 3], 3), 1.2) << from << " at " << byte;
  }
}

TEST_F(TableLink, KeepsWhiteColoursPaper) {
  const struct {
    const char* source;
    Bytes white, grey;
  } cases[]{{"lab", {23, 128, 128}, {39, 128, 128}}, {"srgb.icc", {0, 0, 0}, {20, 20, 20}}};
  for (const auto& [source, white, grey] : cases) {
    const auto link = MakeLink(library, source, kCoated);
    EXPECT_THAT(Convert(*link, white), Each(0)) << source;
    // A grey slightly darker than white must put more than 9 into at least one ink, so a link that
    // simply bleaches light colours fails here.
    EXPECT_THAT(Convert(*link, grey), testing::Contains(testing::Gt(9))) << source;
  }
}

// Any function of the inks, in which black goes to black alone.
int MixInks(std::span<const double> in, std::span<double> out, double*) {
  out[0] = in[0] * in[0];
  out[1] = (in[1] + in[2]) / 2;
  out[2] = in[2];
  // The root is steepest near zero, where interpolation between points of a table is least exact.
  out[3] = std::sqrt(in[3]);
  return 0;
}

Bytes SomePixels() {
  Bytes pixels;
  // The squares wrap at 256, so neighbouring bytes differ irregularly: i = 50 gives 357, stored as
  // 101. Each call returns the same 1000 pixels of four inks, which lets results from before and
  // after storing be compared byte by byte.
  for (int i = 0; i < 4000; ++i) pixels.push_back(static_cast<std::uint8_t>(i * i / 7));
  return pixels;
}

// Save fills name, file, content and converted, which the other methods and the tests read, so it
// has to run first. Files are written and damaged under sample.root, not in the library that the
// base class opens.
class StoredTableLink : public TableLink {
 protected:
  // Saves the link in a library of its own, which is closed again.
  void Save(const std::function<std::shared_ptr<TProcLink>(const std::shared_ptr<TQorLibrary>&)>& make) {
    const auto library = TQor_Init(sample.root.string());
    const auto link = make(library);
    // A failed ASSERT leaves only Save, not the test that called it.
    ASSERT_TRUE(link);
    // Converts before saving, so these bytes come from the link just made and serve as the
    // reference for what is read later.
    converted = Convert(*link, SomePixels());
    ASSERT_EQ(library->Get()->GetProcLinkFac()->SaveProcLinkInDB(link), 0);
    name = link->GetName();
    file = link->GetFilePath();
    content = ReadFile(file).value();
  }

  // As a later program does. Tells whether the tables had to be made again.
  std::optional<Bytes> ConvertStored(bool& madeAgain) const {
    const auto library = TQor_Init(sample.root.string());
    const auto link = library->Get()->GetProcLinkFac()->FindProcLink("dorvu", name);
    if (!link) return std::nullopt;
    madeAgain = false;
    // Any call of the listener counts as making the tables again. It has to outlive the conversion
    // below, since it hears only what happens while it exists.
    const TProcLink::Listening listening(*link, [&](TProcLink*, int, int) {
      madeAgain = true;
      return 0;
    });
    const Bytes pixels = SomePixels();
    Bytes printed(pixels.size());
    if (link->ConvertAligned(pixels.data(), 4, printed.data(), 4, pixels.size() / 4) != 0)
      return std::nullopt;
    return printed;
  }

  // A file that ends early, an empty one and one with another byte.
  std::vector<std::string> DamagedFiles() const {
    std::string altered = content;
    // Flipping one bit keeps the length, so only a check of the contents can notice it.
    altered[content.size() / 2] ^= 1;
    return {content.substr(0, content.size() - 1), content.substr(0, 5000), "", altered};
  }

  const SampleCopy sample;
  std::string name, content;
  fs::path file;
  Bytes converted;
};

TEST_F(StoredTableLink, IsReadAgainAndComputedAgainWhenItsFileIsDamaged) {
  Save([](const auto& library) { return MakeLink(library, kCoated, kUncoated); });
  EXPECT_EQ(file.extension(), ".pl");
  bool madeAgain = true;
  EXPECT_EQ(ConvertStored(madeAgain), converted);
  EXPECT_FALSE(madeAgain);
  for (const std::string& damaged : DamagedFiles()) {
    // Each round overwrites the whole file, so what the round before left there does not matter.
    ASSERT_TRUE(SaveFile(file, damaged));
    EXPECT_EQ(ConvertStored(madeAgain), converted) << damaged.size();
    EXPECT_TRUE(madeAgain) << damaged.size();
  }
}

// Images ask the press only where it still has the colours of the file.
TEST_F(StoredTableLink, PrintsWhatItsFileHasWhereThePressHasOtherColours) {
  Save([](const auto& library) { return MakeLink(library, kCoated, kUncoated); });
  const auto stored = ReadLinkTable(content, 4, 4);
  ASSERT_TRUE(stored);
  // With the same value at every point, interpolation gives that value for any pixel, so sevens in
  // the output show that the table of the file was used.
  std::ranges::fill(md_tetrab_dataptr(stored->table), 7);
  std::ostringstream out;
  WriteLinkTable(out, *stored, {});
  const std::string other = std::move(out).str(), digest = MD5String(other);
  // The file ends with its digest, as long as the new one, so the last characters are the former
  // digest.
  const std::string former = content.substr(content.size() - digest.size());
  const fs::path list = sample.root / "w/dorvu/zelqor_proc_link.res";
  std::string listed = ReadFile(list).value();
  ASSERT_NE(listed.find(former), listed.npos);
  listed.replace(listed.find(former), former.size(), digest);
  // The list of links holds the same digest as the end of the file. Both change together, so that
  // the altered table counts as intact and not as damaged.
  ASSERT_TRUE(SaveFile(file, other + std::string(kDigestMark) + digest) && SaveFile(list, listed));
  bool madeAgain = true;
  const auto printed = ConvertStored(madeAgain);
  ASSERT_TRUE(printed);
  EXPECT_THAT(*printed, Each(7));
  EXPECT_FALSE(madeAgain);
}

// On brown board black takes the place of the others within some steps of dark grey.
TEST_F(StoredTableLink, PrintsDarkGreysOfBrownBoardAsSingleColours) {
  constexpr const char* kBoard = "Brown board";
  const auto chart = std::make_shared<TCgats>(
      Measure(Press("cmyk", {.gain = 0.12, .paper = 0.8, .brown = 0.85}), SmallChart("cmyk")));
  // The board has to be in the library before Save, because MakeLink looks it up there by name.
  ASSERT_TRUE(TQor_ProcNewImportCGATS(TQor_Init(sample.root.string()), chart, false, kBoard, false, nullptr,
                                      nullptr, {}, TQor::InkSet::CMYK));
  Save([&](const auto& library) { return MakeLink(library, kCoated, kBoard); });
  bool madeAgain = true;
  EXPECT_EQ(ConvertStored(madeAgain), converted);
  EXPECT_FALSE(madeAgain);

  const auto library = TQor_Init(sample.root.string());
  // Opened once more because ConvertStored hands out only bytes, while the comparison below needs
  // the link itself.
  const auto link = library->Get()->GetProcLinkFac()->FindProcLink("dorvu", name);
  ASSERT_TRUE(link);
  Bytes ramp;
  // Black alone from 200 to 254 in steps of 2 makes 28 pixels; the loop after it adds 16 of the
  // other three inks without black.
  for (int black = 200; black < 256; black += 2)
    ramp.insert(ramp.end(), {0, 0, 0, static_cast<std::uint8_t>(black)});
  // On the last steps before all three are solid, that happens within a part of a cell.
  for (int solid = 240; solid < 256; ++solid) {
    ramp.insert(ramp.end(), 3, static_cast<std::uint8_t>(solid));
    ramp.push_back(0);
  }
  TProc &source = *link->GetProcLinkPar().source, &board = *link->GetProcLinkPar().destination;
  const auto device = ToDevice(source, ramp), printed = ToDevice(board, Convert(*link, ramp));
  for (std::size_t i = 0; i < device.size(); i += 4) {
    std::array<double, 4> exact;
    std::array<double, 3> expected, lab;
    // The reference is calculated for this one colour, the other value comes from the converted
    // ramp. Both pass through the same ToLab of the board, so the distance shows only what the
    // conversion adds. Both presses have four inks, so i fits both arrays.
    ASSERT_EQ(link->CalculateSamples(std::span(device).subspan(i, 4), exact), 0);
    ASSERT_EQ(board.ToLab(exact, expected, {}), 0);
    ASSERT_EQ(board.ToLab(std::span(printed).subspan(i, 4), lab, {}), 0);
    EXPECT_LT(vect_distance(lab.data(), expected.data(), 3), 3)
        << static_cast<int>(ramp[i]) << ' ' << static_cast<int>(ramp[i + 3]);
  }
}

TEST_F(StoredTableLink, OfAHostIsReadAgainAndRefusedWhenItsFileIsDamaged) {
  // Half the first ink of the source, and no more than half of the last one of the destination.
  std::vector<double> source(4 * 256), destination;
  // The remainder is taken first, which gives four equal ramps from 0 to 1, one after the other.
  for (std::size_t i = 0; i < source.size(); ++i) source[i] = i % 256 / 255.0;
  // Copied before the source is changed, so the destination starts from plain ramps.
  destination = source;
  for (int i = 0; i < 256; ++i) {
    source[i] = (source[i] + 1) / 2;
    // The last ink's curve starts at 3 * 256. It stays at 0.5 up to i = 127 (0.498) and follows
    // the ramp from 128 (0.502).
    destination[3 * 256 + i] = std::max(0.5, i / 255.0);
  }
  for (const auto blackMap : {TQor::BlackGeneration::Separation, TQor::BlackGeneration::Black}) {
    Save([&](const auto& library) {
      // Only the parameters of this link are used; the colours come from MixInks between the two
      // sets of curves.
      TProcLinkPar par = MakeLink(library, kCoated, kUncoated, {.blackMap = blackMap})->GetProcLinkPar();
      par.name = "By a host";
      return TProcLinkPl::MakeUserDefined(par, MixInks, {source, destination});
    });
    const Bytes pixels = SomePixels();
    for (std::size_t i = 0; i < pixels.size(); i += 4) {
      // Device values run against the bytes: 0 gives 1 and 255 gives 0.
      const auto device = [&](int ink) { return 1 - pixels[i + ink] / 255.0; };
      const double first = (device(0) + 1) / 2;
      // A byte of 51 is 0.8 for the device, 0.9 after the source curve and 0.81 squared, so about
      // 48 is expected.
      EXPECT_NEAR(converted[i], 255 * (1 - first * first), 2);
      // The curve keeps the value at 0.5 or more, so the ink ends near 127: a byte of 204 gives a
      // root of 0.447, which is raised to 0.5.
      EXPECT_NEAR(converted[i + 3], 255 * (1 - std::max(0.5, std::sqrt(device(3)))), 4);
    }
    bool madeAgain = true;
    EXPECT_EQ(ConvertStored(madeAgain), converted);
    EXPECT_FALSE(madeAgain);
    for (const std::string& damaged : DamagedFiles()) {
      ASSERT_TRUE(SaveFile(file, damaged));
      // Nothing here passes MixInks in again, so the link has to be refused instead of computed
      // anew.
      EXPECT_EQ(ConvertStored(madeAgain), std::nullopt) << damaged.size();
    }
    // Restores the good file before the next round saves under the same name.
    ASSERT_TRUE(SaveFile(file, content));
  }
}

TEST(LinkTableFile, IsReadOnlyWhereItsNumbersFitWhatIsThere) {
  LinkTable::Content content{.table = *md_tetrab_new(3, 4, 3), .sourceCurves = {4, ByteCurve()}};
  // Index 3 is the last of four inks. With only three in the destination, as asked for below, it
  // would lie outside.
  content.sourceBlack = content.black = 3;
  std::ostringstream out;
  WriteLinkTable(out, content, {});
  const std::string file = std::move(out).str();
  EXPECT_TRUE(ReadLinkTable(file, 4, 4));
  EXPECT_FALSE(ReadLinkTable(file, 4, 3));
  EXPECT_FALSE(ReadLinkTable(file.substr(0, file.size() - 1), 4, 4));
  // Where the table's header starts in the file written here. The last four positions count from
  // it, such as 396 + 12 = 408 for the inputs, so a change of layout has to be followed here.
  const int table = 396;
  const struct {
    const char* what;
    int position;
  } cases[]{{"magic", 0},
            {"inks of the source", 16},
            {"black of the destination", 22},
            {"position of the table", 276},
            {"position of the curves", 292},
            {"size of the table's header", table},
            {"size of the table", table + 4},
            {"inputs", table + 12},
            {"points", table + 16}};
  for (const auto& [what, position] : cases) {
    // A fresh copy for each case, so that one damaged field alone must cause the refusal.
    std::string damaged = file;
    // Two such bytes make 32639 as a number of 16 bits, far more than this small table can have.
    damaged[position] = damaged[position + 1] = '\x7f';
    EXPECT_FALSE(ReadLinkTable(damaged, 4, 4)) << what;
  }
}

}  // namespace
