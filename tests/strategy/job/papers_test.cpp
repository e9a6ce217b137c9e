/*
 * Checks how papers other than white affect what strategies print. The fixture writes profiles of
 * several papers into its copy of the library. A test sets up strategies with such a paper as
 * source or destination, converts pixels of process and spot inks, and turns the printed bytes
 * back to Lab through the profile of the destination. Results are mostly compared as distances in
 * Lab, between kinds of strategy, between papers, or with the colour that an ink was made from.
 * The random pixels have fixed seeds, so a failure can be repeated.
 */
#include <algorithm>
#include <random>

#include "platform/colour/labspace.h"
#include "platform/files/files.h"
#include "platform/numeric/geometry.h"
#include "strategy/strategies.h"
#include "support/charts.h"
#include "support/press_profile.h"
#include "tqor/measured.h"

namespace {

using TQor::ColTransfType;
using TQor::RenderingIntent;
using Bytes = std::vector<std::uint8_t>;
using Inks = std::vector<InkHandle>;

constexpr const char *kNewsprint = "Newsprint.icc", *kBoard = "Brown board.icc",
                     *kGreyBoard = "Grey board.icc", *kDarkBoard = "Dark board.icc",
                     *kPressOfInks = "Press of inks";
constexpr int kSpots = 4, kProcess = 4;

// One to four spot inks over each other, and every other time on process inks, which come first.
Bytes MakeOverprints(int count) {
  std::mt19937 random(1);
  const auto amount = [&](bool isPrinted) {
    return static_cast<std::uint8_t>(isPrinted ? random() % 200 : 0);
  };
  Bytes pixels;
  for (int i = 0; i < count; ++i) {
    for (int ink = 0; ink < kProcess; ++ink) pixels.push_back(amount(i % 2 > 0));
    // For pixel 5, 5 / 2 % 4 is 2, so spot inks 0, 1 and 2 print.
    for (int ink = 0; ink < kSpots; ++ink) pixels.push_back(amount(ink <= i / 2 % kSpots));
  }
  return pixels;
}

// The Lab of each pixel, whatever the paper.
std::vector<double> Print(TColTransf& strategy, const Inks& inks, const Bytes& pixels, bool makesTables) {
  const auto press =
      strategy.GetLibrary()->GetProcFac()->MakeProc(strategy.GetSrcDstProfileNames().destination);
  // The press decides how many bytes a printed pixel has: four for CMYK, more for presses with
  // further inks.
  const int printedInks = press->GetNrInks(), count = static_cast<int>(pixels.size() / inks.size());
  Bytes printed(count * printedInks);
  EXPECT_EQ(
      strategy.InitConvert(
          {.inks = inks, .inStep = std::ssize(inks), .outStep = printedInks, .makesTables = makesTables}),
      0)
      << strategy.GetError().text;
  EXPECT_EQ(strategy.ConvertAligned(pixels.data(), printed.data(), count), 0);
  strategy.EndConvert();
  std::vector<double> device(printed.size()), labs(3 * count);
  // The profile takes device values, so bytes from 0 to 255 are scaled first.
  press->BytesToDevice(printed, 0, 255, device);
  EXPECT_EQ(press->ToLab(device, labs, {}), 0);
  return labs;
}

// Gives each test a library of its own with four more papers, and strategies that print on them or
// come from them.
class Papers : public testing::Test {
 protected:
  Papers() {
    // The library is closed while profiles are written into its folder and opened again
    // afterwards, so that the new handle finds them.
    library_.handle.reset();
    const auto add = [&](const char* name, const Press::Settings& settings) {
      EXPECT_TRUE(SaveFile(library_.copy.root / "w/icc" / name, ProfileOf(Press("cmyk", settings), name)));
    };
    add(kNewsprint, {.gain = 0.2, .paper = 0.65, .density = 0.75});
    add(kBoard, {.gain = 0.12, .paper = 0.8, .brown = 0.7});
    add(kGreyBoard, {.gain = 0.12, .paper = 0.4});
    add(kDarkBoard, {.gain = 0.12, .paper = 0.12});
    library_.handle = StrategyLibrary::Open(library_.copy);
  }

  // The brown board's.
  void SavePressOfInks() const {
    const auto processes = library_.Get()->GetProcFac();
    // The process is built from the board's inks instead of loaded from a profile; kInk is the
    // index of black among them.
    const auto press =
        processes->MakeProc({.inks = processes->MakeProc(kBoard)->ToInks(), .kInk = 3, .alwaysNew = true});
    // These stop only this method. The test that called it goes on, and will then miss the press.
    ASSERT_TRUE(press);
    ASSERT_EQ(press->Save(kPressOfInks, false), 0);
  }

  // As on its own paper, with spot inks matched themselves.
  std::shared_ptr<TColTransf> MatchInks(ColTransfType kind, const char* source, const char* press) const {
    // With absolute intent the paper of the source belongs to what has to be matched, which the
    // tests of dark boards rely on.
    auto strategy = TColTransf::New(
        library_.Get(), kind,
        {.product = "dorvu", .source = source, .destination = press, .intent = RenderingIntent::Absolute});
    strategy->SetInksOrSolidsMatch(TQor::ColTransfMatch::Inks);
    return strategy;
  }

  // Must stay before inks_, which is filled from it.
  StrategyLibrary library_;
  // Four process inks and then four spot inks, the order of MakeOverprints. They are looked up
  // before the constructor's body runs, so with the first handle, and are used on after the
  // library is opened again.
  const Inks inks_{library_.Ink("process", "Cyan"),       library_.Ink("process", "Magenta"),
                   library_.Ink("process", "Yellow"),     library_.Ink("process", "Black"),
                   library_.Ink("ClassicColors", "Blue"), library_.Ink("pms1000c", "Sand"),
                   library_.Ink("goec", "Moss"),          library_.Ink("ClassicColors", "Orange")};
};

TEST_F(Papers, ShowInImagesTheColoursThatPixelsHaveByThemselves) {
  // Ten rounds of the eight patterns of MakeOverprints.
  constexpr int kPixels = 80;
  const Bytes pixels = MakeOverprints(kPixels);
  for (const char* const paper : {kCoated, kNewsprint, kBoard})
    for (const auto intent : {RenderingIntent::Relative, RenderingIntent::Absolute})
      for (const auto kind :
           {ColTransfType::Classic, ColTransfType::Orlend, ColTransfType::Digital, ColTransfType::Proof}) {
        const auto strategy =
            TColTransf::New(library_.Get(), kind,
                            {.product = "dorvu", .source = kCoated, .destination = paper, .intent = intent});
        // The same pixels with tables, as for images, and without, which is the reference.
        const auto images = Print(*strategy, inks_, pixels, true),
                   single = Print(*strategy, inks_, pixels, false);
        // The mean shows a general shift, and the maximum a single pixel that the tables miss.
        double sum = 0, most = 0;
        for (int i = 0; i < 3 * kPixels; i += 3) {
          const double off = vect_distance(&images[i], &single[i], 3);
          sum += off;
          most = std::max(most, off);
        }
        const auto where = testing::Message() << paper << ", intent " << static_cast<int>(intent) << ", kind "
                                              << static_cast<int>(kind);
        EXPECT_LT(sum / kPixels, 1) << where;
        EXPECT_LT(most, 3) << where;
      }
}

// Beside its paper a page looks the same, whatever press it was made for.
TEST_F(Papers, OfThePressOfAPageDontChangeWhatSpotInksPrintOverEachOther) {
  const auto database = library_.Get()->GetInkDatabase();
  // Two inks without opacity, one from a book and one that covers by 0.7, so that overprints of
  // both sorts occur.
  const Inks inks{database->NewColorInk("lab", std::array{48.0, -12.0, 30.0}, 0),
                  database->NewColorInk("lab", std::array{35.0, 40.0, 8.0}, 0),
                  library_.Ink("ClassicColors", "Blue"),
                  database->NewColorInk("lab", std::array{70.0, 0.0, -3.0}, 0.7)};
  SavePressOfInks();
  constexpr int kPixels = 40;
  std::mt19937 random(1);
  Bytes pixels(kPixels * inks.size());
  // About half of the amounts are zero, so that pixels differ in how many inks overlap.
  for (auto& byte : pixels) byte = static_cast<std::uint8_t>(random() % 2 ? random() % 256 : 0);
  for (const auto kind :
       {ColTransfType::Classic, ColTransfType::Orlend, ColTransfType::Digital, ColTransfType::Proof}) {
    const auto print = [&](const char* source) {
      return Print(*library_.New(source, kUncoated, kind), inks, pixels, false);
    };
    // The source on coated paper is the reference; only the source changes after this, the
    // destination is the same for all.
    const auto fromWhite = print(kCoated);
    for (const char* const paper : {kNewsprint, kBoard, kGreyBoard, kPressOfInks}) {
      const auto printed = print(paper);
      for (int i = 0; i < 3 * kPixels; i += 3)
        EXPECT_LT(vect_distance(&printed[i], &fromWhite[i], 3), 0.5)
            << paper << ", kind " << static_cast<int>(kind) << ", pixel " << i / 3;
    }
  }
}

// Where single colours exchange the inks that print the board.
TEST_F(Papers, ThatAreGreyShowNoLinesInVignettesUnderSolids) {
  const auto database = library_.Get()->GetInkDatabase();
  // The press gets the four process inks and a green. It is saved before the loop below replaces
  // the last ink, so the press keeps its green while the job prints another colour in fifth place.
  Inks inks(inks_.begin(), inks_.begin() + kProcess);
  inks.push_back(database->NewColorInk("lab", std::array{55.0, -65.0, 25.0}, 0));
  const auto press = library_.Get()->GetProcFac()->MakeProc({.inks = inks, .kInk = 3, .alwaysNew = true});
  ASSERT_TRUE(press);
  ASSERT_EQ(press->Save("With green", false), 0);
  const auto strategy = MatchInks(ColTransfType::Classic, kGreyBoard, "With green");
  Bytes pixels;
  // A vignette of yellow in 256 steps under the full fifth ink.
  for (int yellow = 0; yellow < 256; ++yellow)
    pixels.insert(pixels.end(), {0, 0, static_cast<std::uint8_t>(yellow), 0, 255});
  for (const auto& brand : {std::array{58.0, -17.0, -45.0}, {70, 30, 40}, {60, -40, 20}}) {
    inks.back() = database->NewColorInk("lab", brand, 0);
    // A line in the vignette would be a step where the tables leave the single colours, so each of
    // the 256 pixels is compared and not their mean.
    const auto images = Print(*strategy, inks, pixels, true), single = Print(*strategy, inks, pixels, false);
    for (std::size_t i = 0; i < images.size(); i += 3)
      EXPECT_LT(vect_distance(&images[i], &single[i], 3), 2) << brand[0] << " over " << i / 3;
  }
}

// The board is printed by other inks under the page than under the tint, which takes its place.
TEST_F(Papers, PassGraduallyUnderTintsOnPressesOfManyInks) {
  constexpr const char* kVivid = "Vivid press";
  const auto database = library_.Get()->GetInkDatabase();
  const auto processes = library_.Get()->GetProcFac();
  Inks ofPress(inks_.begin(), inks_.begin() + kProcess);
  // Two strong colours beside the process inks make a press of six inks, with more than one way to
  // print the brown of the board.
  for (const auto& lab : {std::array{68.0, 58.0, 75.0}, {60, -70, 25}})
    ofPress.push_back(database->NewColorInk("lab", lab, 0));
  const auto press = processes->MakeProc({.inks = ofPress, .kInk = 3, .alwaysNew = true});
  ASSERT_TRUE(press);
  ASSERT_EQ(press->Save(kVivid, false), 0);

  Inks inks(inks_.begin(), inks_.begin() + kProcess);
  // A dark blue that is none of the press's own inks, so it has to be printed by them.
  inks.push_back(database->NewColorInk("lab", std::array{24.0, 6.0, -32.0}, 0));
  const auto strategy = TColTransf::New(
      library_.Get(), ColTransfType::Classic,
      {.product = "dorvu", .source = kBoard, .destination = kVivid, .intent = RenderingIntent::Absolute});
  // One page in two colours and one in black alone, since they leave the press different choices
  // of inks.
  constexpr std::uint8_t kPages[][kProcess]{{80, 40, 0, 0}, {0, 0, 0, 80}};
  for (const auto& page : kPages) {
    Bytes pixels;
    // 128 tints from 0 to 254, close enough for neighbours to look almost alike.
    for (int tint = 0; tint < 256; tint += 2) {
      pixels.insert(pixels.end(), std::begin(page), std::end(page));
      pixels.push_back(static_cast<std::uint8_t>(tint));
    }
    const auto printed = Print(*strategy, inks, pixels, false);
    double most = 0;
    // Each pixel is compared with the one before it, so the first is left out. A sudden exchange
    // of inks would show as one large step, even if both colours were close to what was asked.
    for (std::size_t i = 3; i < printed.size(); i += 3)
      most = std::max(most, vect_distance(&printed[i], &printed[i - 3], 3));
    EXPECT_LT(most, 1.2) << "black " << static_cast<int>(page[3]);
  }
}

// The page may have the paper in cyan, magenta and yellow, and the link of spot inks have it in black.
TEST_F(Papers, ThatAreDarkDontChangeSpotInksWhereverTheirBlackComesFrom) {
  using TQor::BlackGeneration;
  const auto database = library_.Get()->GetInkDatabase();
  const std::array lab{80.0, 8.0, 10.0};
  std::array<double, TSpectrum::kCount> spectrum;
  // Rises evenly over the wavelengths, so the second ink is given by a spectrum and the first by
  // Lab alone.
  for (int i = 0; i < TSpectrum::kCount; ++i) spectrum[i] = 0.25 + 0.01 * i;
  const Inks inks{database->NewColorInk("lab", lab, 0), database->NewColorInk("spec", spectrum, 0)};
  // Five pixels of two inks: the solid and a half tint of the first, the same of the second, and
  // both together at 100.
  const Bytes pixels{255, 0, 128, 0, 0, 255, 0, 128, 100, 100};
  for (const char* const press : {kCoated, kSevenInks}) {
    std::vector<double> wanted;
    for (const auto kind :
         {ColTransfType::Classic, ColTransfType::Orlend, ColTransfType::Digital, ColTransfType::Proof})
      for (const auto black : {BlackGeneration::Separation, BlackGeneration::Black,
                               BlackGeneration::SameAmount, BlackGeneration::Maximum}) {
        const auto strategy = MatchInks(kind, kDarkBoard, press);
        strategy->SetBlackGeneration(black);
        const auto printed = Print(*strategy, inks, pixels, false);
        // The first kind with the first black generation sets the reference for this press; the
        // fifteen other combinations must stay within 2 of it. Presses aren't compared with each
        // other.
        if (wanted.empty()) wanted = printed;
        const auto where = testing::Message() << press << ", kind " << static_cast<int>(kind) << ", black "
                                              << static_cast<int>(black);
        // The first pixel is the solid of the first ink, which must have the very Lab it was made
        // from. Without this all combinations could agree on a wrong colour.
        EXPECT_LT(vect_distance(printed.data(), lab.data(), 3), 1) << where;
        for (std::size_t i = 0; i < printed.size(); i += 3)
          EXPECT_LT(vect_distance(&printed[i], &wanted[i], 3), 2) << where << ", pixel " << i / 3;
      }
  }
}

// A light tint has much more yellow there than the board, which is no reason to make a pink yellow. Where
// inks of the page cover the board, a lighter ink over them doesn't light them up.
TEST_F(Papers, ThatAreDarkShowPagesUnderSpotInksAsProofsDo) {
  Inks inks(inks_.begin(), inks_.begin() + kProcess);
  inks.push_back(library_.Get()->GetInkDatabase()->NewColorInk("lab", std::array{80.0, 8.0, 10.0}, 0));
  const struct {
    // The limit is wider for pages in a full ink, 25 instead of 7.
    std::array<std::uint8_t, kProcess> page;
    double most;  // of the difference
  } cases[] = {{{0, 0, 60, 0}, 7},   {{80, 0, 0, 0}, 7},   {{0, 60, 0, 0}, 7},
               {{50, 50, 50, 0}, 7}, {{255, 0, 0, 0}, 25}, {{0, 255, 0, 0}, 25}};
  Bytes pixels;
  for (const auto& [page, most] : cases) {
    pixels.insert(pixels.end(), page.begin(), page.end());
    // The same light tint lies over every page, at 200 of 255.
    pixels.push_back(200);
  }
  for (const char* const press : {kCoated, kSevenInks}) {
    // The proof on the same press is the reference, so what the press can't print affects both
    // sides.
    const auto wanted = Print(*MatchInks(ColTransfType::Proof, kDarkBoard, press), inks, pixels, false);
    for (const auto kind : {ColTransfType::Classic, ColTransfType::Orlend, ColTransfType::Digital}) {
      const auto seen = Print(*MatchInks(kind, kDarkBoard, press), inks, pixels, false);
      for (std::size_t i = 0; i < std::size(cases); ++i)
        EXPECT_LT(vect_distance(&seen[3 * i], &wanted[3 * i], 3), cases[i].most)
            << press << ", kind " << static_cast<int>(kind) << ", page " << i;
    }
  }
}

// Many profiles have no light at all in the darkest colours.
TEST_F(Papers, LeaveDarkPagesDarkUnderTints) {
  // Leaves 1 at 1 and takes the rest down: 0.5 becomes 0.4, and below 1/6 nothing is left, as 0.1
  // would give -0.08.
  const auto darker = [](double lightness) { return std::max(0.0, 1.2 * lightness - 0.2); };
  const char* const press = "Full black.icc";
  // Closed and opened again as in the constructor, since this profile is needed by one test only.
  library_.handle.reset();
  ASSERT_TRUE(SaveFile(library_.copy.root / "w/icc" / press,
                       WithCurve(ProfileOf(Press(), press), CurveOf::lightness, darker)));
  library_.handle = StrategyLibrary::Open(library_.copy);
  Inks inks(inks_.begin(), inks_.begin() + kProcess);
  inks.push_back(library_.Get()->GetInkDatabase()->NewColorInk("lab", std::array{80.0, 8.0, 10.0}, 0));
  // Three pixels of five inks: two dark pages under a weak tint of 30, and a full one in three
  // inks under a strong tint of 200.
  const Bytes pixels{210, 210, 210, 200, 30, 225, 225, 225, 200, 30, 255, 255, 255, 200, 200};
  for (const auto kind : {ColTransfType::Classic, ColTransfType::Digital}) {
    const auto strategy = MatchInks(kind, kNewsprint, press);
    const auto labs = Print(*strategy, inks, pixels, false);
    // Only lightness counts here. A light tint must not lift pages that the press shows as black.
    for (std::size_t i = 0; i < labs.size(); i += 3) EXPECT_LT(labs[i], 2) << "pixel " << i / 3;
  }
}

TEST_F(Papers, OfPressesThatAreMadeOfInksDontChangeTheseInProofs) {
  SavePressOfInks();
  // The job prints with the press's own inks, read back from the saved process.
  const Inks process = library_.Get()->GetProcFac()->MakeProc(kPressOfInks)->GetInks();
  constexpr int kPixels = 40, kMost = 100;
  std::mt19937 random(1);
  Bytes pixels(kPixels * process.size());
  for (auto& byte : pixels) byte = static_cast<std::uint8_t>(random() % kMost);
  const auto print = [&](ColTransfType kind) {
    return Print(*library_.New(kPressOfInks, kCoated, kind), process, pixels, false);
  };
  // Classic sets the colours that the proof has to show, within 1 for each pixel.
  const auto printed = print(ColTransfType::Classic), proof = print(ColTransfType::Proof);
  for (int i = 0; i < 3 * kPixels; i += 3) EXPECT_LT(vect_distance(&printed[i], &proof[i], 3), 1) << i / 3;
}

// The nearest colour that inks have to white there is a darker blue.
TEST_F(Papers, OfBoardShowWhereWhiteInkLies) {
  // Lighter than the board and fully opaque, so no ink on the board can reach it.
  const InkHandle white =
      library_.Get()->GetInkDatabase()->NewColorInk("lab", std::array{94.0, 0.0, -1.0}, 1);
  for (const char* const source : {kCoated, kBoard})
    for (const auto intent : {RenderingIntent::Relative, RenderingIntent::Absolute})
      for (const auto kind :
           {ColTransfType::Classic, ColTransfType::Orlend, ColTransfType::Digital, ColTransfType::Proof}) {
        const auto strategy =
            TColTransf::New(library_.Get(), kind,
                            {.product = "dorvu", .source = source, .destination = kBoard, .intent = intent});
        // Nothing of the ink on one side, all of it on the other.
        const auto bare = Print(*library_.New(kCoated, kBoard, kind), {white}, {0}, false),
                   printed = Print(*strategy, {white}, {255}, false);
        // Exactly equal, not just near: the solid white has to look like the bare board, whatever
        // the source, intent and kind.
        EXPECT_EQ(printed, bare) << source << ", intent " << static_cast<int>(intent) << ", kind "
                                 << static_cast<int>(kind);
      }
}

// Colours that are lighter than the board don't add up to white, and an opaque one is itself.
TEST_F(Papers, ThatAreDarkLeaveSolidsOverEachOtherDarkerThanEachOfThem) {
  const auto database = library_.Get()->GetInkDatabase();
  const std::array blue{55.0, -8.0, -21.0};
  // The single inks have a lightness of 60, 65 and 70, so the limit of 58 below is darker than
  // each of them.
  const Inks inks{database->NewColorInk("lab", std::array{60.0, 25.0, -10.0}, 0),
                  database->NewColorInk("lab", std::array{65.0, -20.0, 15.0}, 0),
                  database->NewColorInk("lab", std::array{70.0, 5.0, 20.0}, 0)},
      opaque{database->NewColorInk("lab", blue, 0.6)};
  // Seven pixels of three inks: each solid alone, the three pairs, and all three together.
  const Bytes pixels{255, 0, 0, 0, 255, 0, 0, 0, 255, 255, 255, 0, 255, 0, 255, 0, 255, 255, 255, 255, 255};
  for (const auto kind :
       {ColTransfType::Classic, ColTransfType::Orlend, ColTransfType::Digital, ColTransfType::Proof}) {
    const auto strategy = TColTransf::New(library_.Get(), kind,
                                          {.product = "dorvu",
                                           .source = kGreyBoard,
                                           .destination = kCoated,
                                           .intent = RenderingIntent::Absolute});
    const auto labs = Print(*strategy, inks, pixels, false);
    // Pixels 3 to 6 are the overprints; the first value of each is its lightness.
    for (int overprint = 3; overprint < 7; ++overprint)
      EXPECT_LT(labs[3 * overprint], 58) << overprint << ", kind " << static_cast<int>(kind);
    // At an opacity of 0.6 the grey board must hardly change the solid.
    EXPECT_LT(vect_distance(Print(*strategy, opaque, {255}, false).data(), blue.data(), 3), 4)
        << static_cast<int>(kind);
  }
}

// Neither lighter than both nor of another hue.
TEST_F(Papers, ThatAreDarkLeaveTintsBetweenThemselvesAndTheSolid) {
  const auto database = library_.Get()->GetInkDatabase();
  constexpr int kSteps = 8;
  Bytes tints;
  // Nine tints: 0, 31, 63 and so on to 255. The first is the bare paper and the last the solid.
  for (int step = 0; step <= kSteps; ++step) tints.push_back(static_cast<std::uint8_t>(255 * step / kSteps));
  // The white is that of D50. Tints are judged in XYZ, where light adds up, rather than in Lab.
  const TLabSpace space(std::array{96.42, 100.0, 82.49});
  for (const char* const paper : {kBoard, kGreyBoard})
    for (const auto kind :
         {ColTransfType::Classic, ColTransfType::Orlend, ColTransfType::Digital, ColTransfType::Proof})
      for (const auto& colour : {std::array{48.0, -12.0, 30.0}, {82.0, 2.0, 38.0}, {88.0, -4.0, 60.0}}) {
        const auto strategy = TColTransf::New(library_.Get(), kind,
                                              {.product = "dorvu",
                                               .source = paper,
                                               .destination = kCoated,
                                               .intent = RenderingIntent::Absolute});
        auto xyz = Print(*strategy, {database->NewColorInk("lab", colour, 0)}, tints, false);
        for (int i = 0; i <= 3 * kSteps; i += 3) {
          // Converts in place, so xyz holds Lab before this loop and XYZ after it.
          const auto tint = std::span(xyz).subspan(i).first<3>();
          space.LabToXYZ(tint, tint);
        }
        for (int i = 3; i < 3 * kSteps; ++i) {
          // The paper's and the solid's value of the same component, in whichever order they lie.
          const auto [least, most] = std::minmax(xyz[i % 3], xyz[3 * kSteps + i % 3]);
          // Clamping leaves a value between the two as it is. Outside them the distance to the
          // nearer one counts: between 20 and 60, 60.4 passes and 60.6 fails.
          EXPECT_NEAR(xyz[i], std::clamp(xyz[i], least, most), 0.5)
              << paper << ", kind " << static_cast<int>(kind) << ", L " << colour[0] << ", tint " << i / 3;
        }
      }
}

// On board most solids are beyond the inks. What the press does print of their overprints stays exact.
TEST(MeasuredPapers, ShowInProofsTheOverprintsOfInksWhoseSolidsNobodyPrints) {
  const StrategyLibrary library;
  // The press has the settings of the fixture's brown board, but comes in as measurements of a
  // chart instead of a finished profile. This test has a library without the fixture's papers, so
  // the name is free.
  const auto chart = std::make_shared<TCgats>(
      Measure(Press("cmyk", {.gain = 0.12, .paper = 0.8, .brown = 0.7}), SmallChart("cmyk")));
  ASSERT_TRUE(TQor_ProcNewImportCGATS(library.handle, chart, false, kBoard, false));
  const Inks inks{library.Ink("ClassicColors", "Blue"), library.Ink("pms1000c", "Sand"),
                  library.Ink("goec", "Moss"), library.Ink("ClassicColors", "Orange")};
  constexpr int kPixels = 60;
  std::mt19937 random(1);
  Bytes pixels(kPixels * inks.size());
  for (auto& byte : pixels) byte = static_cast<std::uint8_t>(random() % 200);
  const auto print = [&](const char* paper, ColTransfType kind) {
    const auto strategy = TColTransf::New(
        library.Get(), kind,
        {.product = "dorvu", .source = kCoated, .destination = paper, .intent = RenderingIntent::Absolute});
    return Print(*strategy, inks, pixels, false);
  };
  // What the inks should look like, what the board's press makes of it, and what the proof shows.
  const auto asked = print(kCoated, ColTransfType::Classic), reached = print(kBoard, ColTransfType::Classic),
             proof = print(kBoard, ColTransfType::Proof);
  double sum = 0;
  int count = 0;
  for (int i = 0; i < 3 * kPixels; i += 3) {
    // Pixels that the press misses by more than 1 say nothing about the proof, so they are left
    // out.
    if (vect_distance(&reached[i], &asked[i], 3) > 1) continue;
    sum += vect_distance(&proof[i], &asked[i], 3);
    ++count;
  }
  // The mean must rest on more than 15 of the 60 pixels. With none at all it would be 0 / 0, which
  // fails the comparison below too.
  EXPECT_GT(count, kPixels / 4);
  EXPECT_LT(sum / count, 1.5);
}

}  // namespace
