/*
 * Makes whole links between sample presses and checks that clean colours, coverage limits, barred
 * inks and black settings hold together. Colours go through a link in two ways: Convert sends an
 * image through the byte path, which may use tables, while ConvertOne calculates a single colour
 * exactly. The tests compare the two, or two links with different requests, by the distance in Lab
 * of what the destination prints, and they add up the amounts to check limits.
 */
#include <gmock/gmock.h>

#include <numeric>

#include "devicelink/tproc_link_fac.h"
#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "platform/numeric/geometry.h"
#include "process/tprocfac.h"
#include "support/sample_library.h"
#include "tqor/devicelink.h"
#include "tqor/process.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using Process = std::shared_ptr<TProc>;
using Policy = TQor::CmykPolicy;

struct LimitsOfLinks : testing::Test {
  // The order of the names sets the indices of the inks, which black and the tests' colours refer
  // to; -1 means that no ink is black. The four process inks come from one set and all other names
  // from the spot inks.
  Process MakeOfInks(std::initializer_list<std::string_view> names, int black = -1) const {
    TProcFac::Inks wanted{.inks = {}, .kInk = black, .name = "inks"};
    for (const auto name : names) {
      const bool isProcessInk = name == "Cyan" || name == "Magenta" || name == "Yellow" || name == "Black";
      wanted.inks.push_back(
          library->GetInkDatabase()->NewInkByName(isProcessInk ? "process" : "ClassicColors", name));
    }
    return processes->MakeProc(wanted);
  }

  // The inks of the source follow from the size of the input, which must hold whole pixels: 56
  // bytes for 8 pixels make 7 inks.
  Bytes Convert(TProcLink& link, const Bytes& in, std::size_t pixels) const {
    const std::size_t inks = link.GetProcLinkPar().destination->GetNrInks();
    Bytes out(inks * pixels);
    EXPECT_EQ(link.ConvertAligned(in.data(), static_cast<int>(in.size() / pixels), out.data(),
                                  static_cast<int>(inks), pixels),
              0);
    return out;
  }

  // The exact way, without tables.
  static Bytes ConvertOne(TProcLink& link, const Bytes& in) {
    const TProcLinkPar& par = link.GetProcLinkPar();
    std::vector<double> source(in.size()), printed(par.destination->GetNrInks(), 1.0);
    Bytes out(printed.size());
    par.source->BytesToDevice(in, 0, 255, source);
    EXPECT_EQ(link.CalculateSamples(source, printed), 0);
    par.destination->DeviceToBytes(printed, 0, 255, out);
    return out;
  }

  // Of what is printed.
  static double Difference(TProc& press, const Bytes& a, const Bytes& b) {
    const auto labOf = [&](const Bytes& bytes) {
      std::vector<double> device(bytes.size());
      std::array<double, 3> lab{};
      press.BytesToDevice(bytes, 0, 255, device);
      EXPECT_EQ(press.ToLab(device, lab, {}), 0);
      return lab;
    };
    return vect_distance(labOf(a).data(), labOf(b).data(), 3);
  }

  // The library is taken from the handle and the factory from the library, so the three have to be
  // declared in this order.
  const std::shared_ptr<TQorLibrary> handle = TQor_Init(SampleLibrary().string());
  const std::shared_ptr<TLibrary> library = handle->Get();
  const std::shared_ptr<TProcFac> processes = library->GetProcFac();
};

TEST_F(LimitsOfLinks, LeaveImagesLikeSingleColoursWhereSomeAreClean) {
  const Process coated = processes->MakeProc("ISOCoated_v2_eci.icc"),
                uncoated = processes->MakeProc("Uncoated press.icc"),
                seven = processes->MakeProc("Seven inks.icc");
  // Overprints of all inks, and what lies around clean ones.
  const std::vector<Bytes> ofSeven{{0, 0, 0, 0, 22, 255, 0},  {57, 0, 0, 0, 0, 255, 168},
                                   {0, 193, 0, 0, 134, 0, 0}, {200, 0, 0, 0, 0, 0, 0},
                                   {200, 0, 0, 0, 9, 0, 0},   {200, 0, 16, 0, 0, 30, 0},
                                   {120, 0, 0, 60, 0, 0, 0},  {255, 0, 90, 0, 0, 255, 0}};
  const std::vector<Bytes> ofFour{
      {0, 255, 0, 0}, {0, 230, 0, 0}, {255, 0, 0, 0}, {0, 255, 8, 0}, {90, 255, 0, 0}};
  const struct {
    const char* name;
    Process source, destination;
    const std::vector<Bytes>& colours;
    TQor::ProcLinkPar request{};
  } cases[]{
      {"from many inks", seven, uncoated, ofSeven},
      {"with the black of the source", seven, coated, ofSeven, {.blackMap = TQor::BlackGeneration::Black}},
      {"unified, to darker solids", uncoated, coated, ofFour, {.unified = true}}};
  for (const auto& [name, source, destination, colours, request] : cases) {
    SCOPED_TRACE(name);
    TQor::ProcLinkPar wanted = request;
    const auto clean = std::make_shared<TCleanColorsSettings>();
    // Only cyan and magenta are clean. Among the colours are such inks alone and the same with a
    // trace of another, such as 200 of cyan with and without 9 of the fifth ink, where tables
    // could most easily stray from the exact way.
    for (const int ink : {0, 1}) clean->AddPrimary(ink);
    wanted.cleanColors = clean;
    const auto link = library->GetProcLinkFac()->MakeProcLink("dorvu", source, destination, wanted);
    ASSERT_TRUE(link);
    Bytes image;
    for (const Bytes& colour : colours) image.insert(image.end(), colour.begin(), colour.end());
    const Bytes printed = Convert(*link, image, colours.size());
    const std::size_t inks = destination->GetNrInks();
    // Cuts the print into pixels of the destination's inks. Each may differ by 1.5 from what the
    // same colour gives when calculated alone.
    for (std::size_t i = 0; i < colours.size(); ++i) {
      const Bytes pixel(&printed[i * inks], &printed[(i + 1) * inks]);
      EXPECT_LE(Difference(*destination, pixel, ConvertOne(*link, colours[i])), 1.5) << "colour " << i;
    }
  }
}

TEST_F(LimitsOfLinks, HoldForCleanColoursWhichLeaveSpotColoursAlone) {
  const Process coated = processes->MakeProc("ISOCoated_v2_eci.icc"),
                uncoated = processes->MakeProc("Uncoated press.icc"),
                seven = processes->MakeProc("Seven inks.icc"),
                spots = MakeOfInks({"Orange", "Green", "Violet"}), blueInks = MakeOfInks({"Cyan", "Magenta"});
  // Here orange has index 0, and cyan and magenta move to 1 and 2, as the case's lists say.
  const Process withOrange =
      processes->MakeUnifiedProc({.inks = {spots->GetInks()[0], coated->GetInks()[0], coated->GetInks()[1],
                                           coated->GetInks()[2], coated->GetInks()[3]},
                                  .base = coated});
  std::vector<bool> noMagenta(7, true);
  // The mask has one flag for each ink of the destination, and false bars the ink. The case
  // therefore names index 1 as forbidden in the print, not in the source.
  noMagenta[1] = false;
  const Process onKraft = TQor_ProcCopyWithBackground(
      seven, library->GetInkDatabase()->NewColorInk("lab", std::vector<double>{45, 10, 25}, 1));
  const struct {
    const char* name;
    Process source, destination;
    std::vector<int> spots, blue;  // inks of the source: those that cannot be clean, and cyan and magenta
    TQor::ProcLinkPar request{};
    std::vector<int> forbidden{};
  } cases[]{
      {"spot inks", spots, uncoated, {0, 1, 2}, {}},
      {"a spot ink before the others", withOrange, uncoated, {0}, {1, 2}, {.unified = true}},
      {"from many inks", seven, coated, {4, 5, 6}, {0, 1}},
      {"on a ground that is printed, too",
       onKraft,
       coated,
       {0, 1, 2},
       {},
       {.intent = TQor::RenderingIntent::Absolute}},
      {"unified to many inks", coated, seven, {}, {0, 1}, {.unified = true}},
      {"at most 130 %", blueInks, seven, {}, {0, 1}, {.maxCoverage = 130}},
      {"unified, at most 130 %", coated, uncoated, {}, {0, 1}, {.maxCoverage = 130, .unified = true}},
      {"without magenta", coated, seven, {}, {0, 1}, {.inkMask = noMagenta}, {1}},
  };
  for (const auto& [name, source, destination, spotInks, blue, request, forbidden] : cases) {
    SCOPED_TRACE(name);
    const std::size_t inks = source->GetNrInks(), printedInks = destination->GetNrInks();
    std::vector<Bytes> colours;
    // Each spot ink gives a colour of its own, solid on otherwise empty inks. Blue, if there is
    // one, comes last with both of its inks solid, and is found again below by that place.
    for (const int spot : spotInks) colours.emplace_back(inks)[spot] = 255;
    if (!blue.empty()) colours.emplace_back(inks);
    for (const int ink : blue) colours.back()[ink] = 255;
    // Enough for tables.
    constexpr std::size_t kPixels = 200;
    Bytes image;
    for (std::size_t i = 0; i < kPixels; ++i)
      image.insert(image.end(), colours[i % colours.size()].begin(), colours[i % colours.size()].end());

    // Both links get the same request apart from the clean colours, so a difference between their
    // prints comes from these.
    const auto make = [&](std::shared_ptr<TCleanColorsSettings> clean) {
      TQor::ProcLinkPar wanted = request;
      wanted.reuse = false;
      wanted.cleanColors = std::move(clean);
      return library->GetProcLinkFac()->MakeProcLink("dorvu", source, destination, wanted);
    };
    // Pairs alone: single inks are clean without them.
    const auto pairs = std::make_shared<TCleanColorsSettings>();
    // 0 and 1 mean cyan and magenta wherever these stand in the source: the same pair is asked for
    // where orange comes before them.
    pairs->AddSecondary(0, 1);
    // Without a blue, the full set for four inks is asked for, to show that it leaves the solids
    // of spot inks alone.
    const auto plain = make(nullptr),
               clean = make(blue.empty() ? std::make_shared<TCleanColorsSettings>(4) : pairs);
    ASSERT_TRUE(plain && clean);
    std::vector<Bytes> printed;
    // The exact results come first and as many pixels of the image follow, so printed[i] belongs
    // to colour i % colours.size(). With three spot inks and a blue there are eight, and blue is
    // at 3 and 7.
    for (const Bytes& colour : colours) printed.push_back(ConvertOne(*clean, colour));
    const Bytes ofImage = Convert(*clean, image, kPixels);
    for (std::size_t i = 0; i < colours.size(); ++i)
      printed.emplace_back(&ofImage[i * printedInks], &ofImage[(i + 1) * printedInks]);

    for (std::size_t i = 0; i < printed.size(); ++i) {
      const Bytes &colour = colours[i % colours.size()], &amounts = printed[i];
      const auto text = testing::PrintToString(std::vector<int>(colour.begin(), colour.end())) + " as " +
                        testing::PrintToString(std::vector<int>(amounts.begin(), amounts.end()));
      for (const int ink : forbidden) EXPECT_EQ(amounts[ink], 0) << text;
      // The start value is an int, so the bytes are added up as ints and don't wrap at 256.
      const int sum = std::reduce(amounts.begin(), amounts.end(), 0);
      // For 130 % this is 331, with 2 more for rounding. Without a limit it is 1785, all of seven
      // solid inks, which no print can exceed.
      const int most = request.maxCoverage ? request.maxCoverage * 255 / 100 + 2 : 255 * 7;
      EXPECT_LE(sum, most) << text;
      // A limit or a barred ink may force another colour, so the likeness to the plain link and
      // the cleanness of blue are asked for only without them.
      if (request.maxCoverage || !forbidden.empty()) continue;
      EXPECT_LE(Difference(*destination, amounts, ConvertOne(*plain, colour)), 6) << text;
      const bool isBlue = i % colours.size() == spotInks.size();
      if (isBlue) {
        // Blue has to be printed by the first two inks of the destination, cyan and magenta; all
        // others together may have 1 left from rounding.
        EXPECT_LE(sum - amounts[0] - amounts[1], 1) << text;
      }
    }
  }
}

TEST_F(LimitsOfLinks, LeaveAllInksToAPressThatIsMadeOfThem) {
  const Process seven = processes->MakeProc("Seven inks.icc"),
                press = MakeOfInks({"Cyan", "Magenta", "Yellow", "Black", "Orange"}, 3);
  const struct {
    Policy policy;
    int least, most;
  } cases[]{{Policy::Off, 200, 255}, {Policy::Always, 0, 0}};
  for (const auto& [policy, least, most] : cases) {
    const auto link = library->GetProcLinkFac()->MakeProcLink("dorvu", seven, press,
                                                              {.cmykPolicy = policy, .reuse = false});
    // Solid orange of the source, read from index 4 of the press, where MakeOfInks has put orange
    // after black. With the policy off most of it must stay orange; with Always the ink must print
    // nothing at all.
    const int orange = ConvertOne(*link, {0, 0, 0, 0, 255, 0, 0})[4];
    EXPECT_GE(orange, least);
    EXPECT_LE(orange, most);
  }
}

// There is room for these colours, if not for the inks that print them where there may be any amount.
TEST_F(LimitsOfLinks, LeaveColoursThatOtherInksPrintWithLess) {
  // Six inks without a black: three process inks and three given by their Lab values. Dark colours
  // can thus be built in several ways, some of which need less ink.
  TProcFac::Inks inks{.inks = {}, .kInk = -1, .name = "inks"};
  for (const auto name : {"Cyan", "Magenta", "Yellow"})
    inks.inks.push_back(library->GetInkDatabase()->NewInkByName("process", name));
  for (const auto& [L, a, b] : {std::array{68.0, 58.0, 85.0}, {58.0, -70.0, 25.0}, {25.0, 45.0, -55.0}})
    inks.inks.push_back(library->GetInkDatabase()->NewColorInk("lab", std::vector{L, a, b}, 0));
  const Process coated = processes->MakeProc("ISOCoated_v2_eci.icc"), press = processes->MakeProc(inks);
  const auto make = [&](int most) {
    return library->GetProcLinkFac()->MakeProcLink("dorvu", coated, press,
                                                   {.reuse = false, .maxCoverage = most});
  };
  // 240 % of 255 is 612, the most that the bytes of a colour may add up to.
  constexpr int kMost = 240, kMostBytes = kMost * 255 / 100;
  const auto free = make(0), limited = make(kMost);
  for (const Bytes& colour :
       {Bytes{249, 201, 200, 225}, {222, 146, 12, 253}, {210, 62, 240, 255}, {242, 130, 199, 254}}) {
    const Bytes wanted = ConvertOne(*free, colour), printed = ConvertOne(*limited, colour);
    // Makes sure that the limit really binds for this colour; otherwise the two checks that follow
    // would pass without any reduction.
    EXPECT_GT(std::reduce(wanted.begin(), wanted.end(), 0), kMostBytes);
    EXPECT_LE(std::reduce(printed.begin(), printed.end(), 0), kMostBytes);
    EXPECT_LE(Difference(*press, wanted, printed), 2) << testing::PrintToString(colour);
  }
}

// Orange over cyan is dark, too, and prints these colours a little better than black does.
TEST_F(LimitsOfLinks, LetBlackMakeRoomWhereOtherInksGainLittle) {
  const Process coated = processes->MakeProc("ISOCoated_v2_eci.icc");
  // Keeps the four inks of the coated press, with black at index 3, and adds an orange after them.
  TProcFac::Inks inks{.inks = coated->GetInks(), .kInk = 3, .name = "inks"};
  inks.inks.push_back(library->GetInkDatabase()->NewColorInk("lab", std::vector{68.0, 55.0, 75.0}, 0));
  const Process press = processes->MakeProc(inks);
  const auto make = [&](TQor::BlackGeneration blackMap) {
    return library->GetProcLinkFac()->MakeProcLink(
        "dorvu", coated, press, {.blackMap = blackMap, .reuse = false, .maxCoverage = 220});
  };
  const auto link = make(TQor::BlackGeneration::Separation);
  constexpr int kSteps = 50;
  Bytes before;
  // Walks from one dark colour to another in 50 steps. No ink changes by more than 49 over the
  // whole way, so neighbours differ by 1 at most: cyan is 178 at first, 202 halfway and 227 at the
  // end. A jump of more than 10 in the print would mean that it switches between two ways of
  // making the colour.
  for (int step = 0; step <= kSteps; ++step) {
    Bytes colour;
    for (const auto& [from, to] : {std::pair{178, 227}, {58, 67}, {251, 231}, {181, 139}})
      colour.push_back(static_cast<std::uint8_t>(from + (to - from) * step / kSteps));
    const Bytes printed = ConvertOne(*link, colour);
    // At the first step nothing has been printed before, so there is nothing to compare.
    for (std::size_t ink = 0; ink < before.size(); ++ink)
      EXPECT_NEAR(printed[ink], before[ink], 10) << testing::PrintToString(colour);
    before = printed;
  }
  // More of a gain isn't worth the black that is asked for.
  constexpr int kBlack = 193;
  // The source colour adds up to 670, while 220 % allows 561, so about 109 must go. Black may give
  // up 20 of its 193 at most; the rest has to come from the other inks.
  EXPECT_GE(ConvertOne(*make(TQor::BlackGeneration::SameAmount), {230, 0, 247, kBlack})[3], kBlack - 20);
}

TEST_F(LimitsOfLinks, LeaveEveryColourToBlackAlone) {
  const Process coated = processes->MakeProc("ISOCoated_v2_eci.icc");
  for (const auto blackMap : {TQor::BlackGeneration::Separation, TQor::BlackGeneration::Black,
                              TQor::BlackGeneration::SamePure, TQor::BlackGeneration::Maximum}) {
    // The mask leaves black as the only ink that may print, although the source is allowed all
    // four.
    const auto link = library->GetProcLinkFac()->MakeProcLink(
        "dorvu", coated, coated,
        {.blackMap = blackMap, .reuse = false, .inkMask = {false, false, false, true}});
    // This colour has no black of its own, so black must stand in for cyan and magenta. With each
    // of these black maps it has to exceed 100, rather than leave the paper nearly empty.
    const Bytes printed = ConvertOne(*link, {100, 200, 0, 0});
    EXPECT_THAT(printed, testing::ElementsAre(0, 0, 0, testing::Gt(100))) << static_cast<int>(blackMap);
  }
}

}  // namespace
