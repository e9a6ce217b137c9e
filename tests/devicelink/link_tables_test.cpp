/*
 * Checks that the tables with which links convert images print what the exact pipeline gives for
 * single colours. The fixture makes processes from profiles, from inks or from a base with further
 * inks, and links between them. MakePixels or the test itself supplies the pixels, and
 * CompareWithSingleColours sends them both ways and returns the sorted Lab differences. The tests
 * then limit the worst of these, their mean or a percentile, in regions where tables have a hard
 * time. Two further tests compare bytes: strips of different widths, and unified links between
 * colours and inks.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <random>

#include "devicelink/table_accuracy.h"
#include "devicelink/tproc_link_fac.h"
#include "ink/database/tinkdatabase.h"
#include "ink/tprocink.h"
#include "library/tlibrary.h"
#include "process/tprocfac.h"
#include "support/press_profile.h"
#include "support/sample_library.h"
#include "tqor/process.h"

namespace {

// Every kind of link, whatever it makes tables of.
class TablesOfLinks : public testing::Test {
 protected:
  std::shared_ptr<TProc> Find(std::string_view name) const { return library->GetProcFac()->MakeProc(name); }

  std::shared_ptr<TProc> AddPress(const char* inks, const std::string& name) const {
    // The profile is written into the fixture's own copy of the sample library, and the library
    // has to be synchronized before it can find the new name.
    EXPECT_TRUE(SaveFile(sample.root / ("w/icc/" + name), ProfileOf(Press(inks), name)));
    TQor_SynchronizeICCProfiles(handle);
    return Find(name);
  }

  // The order matters to the callers: black is the fourth, at index 3, and the other four inks
  // follow it. Tests cut or erase from this list by position.
  std::vector<std::shared_ptr<TInk>> MakeInks() const {
    std::vector<std::shared_ptr<TInk>> inks;
    for (const char* const ink : {"Cyan", "Magenta", "Yellow", "Black"})
      inks.push_back(library->GetInkDatabase()->NewInkByName("process", ink));
    for (const char* const ink : {"Red", "Orange", "Green", "Blue"})
      inks.push_back(library->GetInkDatabase()->NewInkByName("ClassicColors", ink));
    return inks;
  }

  std::shared_ptr<TProc> MakeInkProcess(std::vector<std::shared_ptr<TInk>> inks) const {
    // Black must be the fourth of the inks passed in, whatever comes after it.
    return std::make_shared<TProcInk>(library, TProcInk::Inks{.inks = std::move(inks), .kInk = 3});
  }

  std::shared_ptr<TProcLink> MakeLink(const std::shared_ptr<TProc>& source,
                                      const std::shared_ptr<TProc>& destination,
                                      const TQor::ProcLinkPar& request) const {
    return library->GetProcLinkFac()->MakeProcLink("dorvu", source, destination, request);
  }

  // The copy has to exist before the library is opened on it and to outlast it, hence its place as
  // the first member.
  const SampleCopy sample;
  const std::shared_ptr<TQorLibrary> handle = TQor_Init(sample.root.string());
  const std::shared_ptr<TLibrary> library = handle->Get();
};

// Overprints of up to four inks, and every ink from paper to solid.
Bytes MakePixels(std::size_t inks, int overprints = 150) {
  // Steps of 51 meet both ends: 0, 51, 102, 153, 204 and 255. Each ink adds six pixels, so four
  // inks with 150 overprints make 174.
  constexpr int kStep = 51;
  // The fixed seed gives the same pixels on every run, so the limits in the tests are held against
  // the same colours.
  std::mt19937 random(1);
  Bytes pixels;
  const auto add = [&](const auto& print) {
    // New bytes are 0, so print only sets the inks it wants. The span is taken after the resize,
    // which may move the memory.
    pixels.resize(pixels.size() + inks);
    print(std::span(pixels).last(inks));
  };
  for (int i = 0; i < overprints; ++i)
    add([&](auto pixel) {
      // The same ink may be drawn more than once, and then the last amount counts. A pixel so has
      // four inks at most.
      for (int k = 0; k < 4; ++k) pixel[random() % inks] = static_cast<std::uint8_t>(random());
    });
  for (std::size_t ink = 0; ink < inks; ++ink)
    for (int amount = 0; amount < 256; amount += kStep)
      add([&](auto pixel) { pixel[ink] = static_cast<std::uint8_t>(amount); });
  return pixels;
}

TEST_F(TablesOfLinks, PrintAPixelTheSameWhateverComesWithIt) {
  const auto coated = Find("ISOCoated_v2_eci.icc"), uncoated = Find("Uncoated press.icc"),
             seven = Find("Seven inks.icc"), eight = MakeInkProcess(MakeInks());
  const struct {
    const char* name;
    std::shared_ptr<TProc> source, destination;
    bool isUnified = false;
    int overprints = 150;
  } cases[]{
      {"3 to 4", Find("srgb.icc"), coated},
      {"4 to 4", coated, uncoated},
      {"4 to 7", coated, seven},
      {"5 to 4", AddPress("cmyko", "Five inks.icc"), uncoated},
      {"7 to 3", seven, Find("srgb.icc"), false, 5000},
      {"8 to 4", eight, uncoated},
      {"8 to Lab", eight, Find("lab")},
      {"spectra", Find("spec"), coated},
      {"unified", seven, uncoated, true},
  };
  for (const auto& [name, source, destination, isUnified, overprints] : cases) {
    SCOPED_TRACE(name);
    const std::size_t in = source->GetNrInks(), out = destination->GetNrInks();
    const Bytes pixels = MakePixels(in, overprints);
    const std::size_t count = pixels.size() / in;
    Bytes whole;
    // The narrow strips come first, when there are no tables yet.
    for (const std::size_t strip : {std::size_t{1}, std::size_t{64}, count}) {
      // Each width of strip gets a link of its own. A reused one would come with the tables of the
      // width before.
      const auto link = MakeLink(source, destination, {.reuse = false, .unified = isUnified});
      ASSERT_TRUE(link);
      for (const char* const when : {"at first", "again"}) {
        Bytes printed(count * out);
        // The last strip is shorter where the count is no multiple: 174 pixels in strips of 64 go
        // as 64, 64 and 46. With a strip of count, the image goes in one call.
        for (std::size_t first = 0; first < count; first += strip)
          ASSERT_EQ(link->ConvertAligned(&pixels[first * in], in, &printed[first * out], out,
                                         std::min(strip, count - first)),
                    0);
        // The first pass, pixel by pixel, sets the measure for all later ones of this case.
        if (whole.empty()) whole = printed;
        EXPECT_TRUE(printed == whole) << "strips of " << strip << ", " << when;
      }
    }
  }
}

// Colours have no inks that a unified link could tell apart.
TEST_F(TablesOfLinks, ConvertColoursTheSameWhenTheyAreToBeUnified) {
  const auto coated = Find("ISOCoated_v2_eci.icc"), lab = Find("lab");
  // Lab is once the destination and once the source, and the outcome has to be the same in both
  // modes of unifying.
  for (const auto& [source, destination] : {std::pair(coated, lab), {lab, coated}})
    for (const auto mode : {TQor::UnifiedMode::DeviceValues, TQor::UnifiedMode::Lab}) {
      const Bytes pixels = MakePixels(source->GetNrInks());
      const std::size_t count = pixels.size() / source->GetNrInks(), out = destination->GetNrInks();
      Bytes plain(count * out), unified = plain;
      const auto convert = [&](const TQor::ProcLinkPar& request, Bytes& printed) {
        return MakeLink(source, destination, request)
            ->ConvertAligned(pixels.data(), source->GetNrInks(), printed.data(), out, count);
      };
      EXPECT_EQ(convert({}, plain), 0);
      EXPECT_EQ(convert({.unified = true, .unifiedMode = mode}, unified), 0);
      EXPECT_TRUE(plain == unified) << source->GetName() << ", mode " << static_cast<int>(mode);
    }
}

// The Lab differences between what images and single colours get, in rising order.
std::vector<double> CompareWithSingleColours(TProcLink& link, const Bytes& pixels) {
  // These refer to processes held by the link, which therefore has to live through the call. A
  // temporary from MakeLink does, up to the end of the caller's full expression.
  TProc &source = *link.GetProcLinkPar().source, &destination = *link.GetProcLinkPar().destination;
  const std::size_t in = source.GetNrInks(), out = destination.GetNrInks(), count = pixels.size() / in;
  Bytes printed(count * out);
  // This is the way of images, in bytes. The samples below take the same pixels as device values
  // through the pipeline and stay unrounded, so the differences include the rounding to bytes.
  EXPECT_EQ(link.ConvertAligned(pixels.data(), in, printed.data(), out, count), 0);
  const auto device = ToDevice(source, pixels);
  std::vector<double> exact(count * out), asked(3 * count), made(3 * count), differences;
  const auto sample = link.GetPipeline()->MakeSample();
  for (std::size_t i = 0; i < count; ++i)
    EXPECT_EQ(sample(std::span(device).subspan(i * in, in), std::span(exact).subspan(i * out, out), nullptr),
              0);
  // Both sides are measured alike on the destination, with this intent even where the link has
  // another.
  const TProc::ToXYZPar toLab{.intent = TQor::RenderingIntent::Relative};
  EXPECT_EQ(destination.ToLab(exact, asked, toLab), 0);
  EXPECT_EQ(destination.ToLab(ToDevice(destination, printed), made, toLab), 0);
  for (std::size_t i = 0; i < made.size(); i += 3)
    differences.push_back(vect_distance(&asked[i], &made[i], 3));
  // Rising order makes back() the worst difference and lets an index stand for a percentile. There
  // must be at least one pixel for that.
  std::ranges::sort(differences);
  return differences;
}

double MeanOf(const std::vector<double>& values) {
  // The list must not be empty, as 0 / 0 is no number and would fail each comparison.
  return std::accumulate(values.begin(), values.end(), 0.0) / static_cast<double>(values.size());
}

TEST_F(TablesOfLinks, PrintAsSingleColoursWhoeverTellsTheBlack) {
  using TQor::BlackGeneration;
  const auto uncoated = Find("Uncoated press.icc");
  // One source has four inks, the other six, so the ways of telling the black are tried with and
  // without inks beside the usual four.
  const std::shared_ptr<TProc> sources[]{Find("ISOCoated_v2_eci.icc"), AddPress("cmykog", "Six inks.icc")};
  const struct {
    const char* name;
    TQor::ProcLinkPar request;
  } cases[]{{"separation", {}},
            {"black", {.blackMap = BlackGeneration::Black}},
            {"same amount", {.blackMap = BlackGeneration::SameAmount}},
            {"same and pure", {.blackMap = BlackGeneration::SamePure}},
            {"maximum", {.blackMap = BlackGeneration::Maximum}},
            {"black point", {.blackPointCompensation = true}}};
  for (const auto& source : sources)
    for (const auto& [name, request] : cases) {
      SCOPED_TRACE(source->GetName() + ", " + name);
      const auto differences =
          CompareWithSingleColours(*MakeLink(source, uncoated, request), MakePixels(source->GetNrInks()));
      // The mean holds the tables to a small error overall, while the limit on the last value
      // still allows a few pixels to be further off.
      EXPECT_LT(MeanOf(differences), 0.7);
      EXPECT_LT(differences.back(), 4);
    }
}

// Greys lie at the edge of the inks then: what is on one side of them is printed as grey, too.
TEST_F(TablesOfLinks, PrintGreysAsSingleColoursWhereAnInkIsBarred) {
  const auto coated = Find("ISOCoated_v2_eci.icc"), uncoated = Find("Uncoated press.icc");
  Bytes greys;
  // A cyan of 100 with a hue of -8 gives 100, 67, 67, 0. At the lowest cyan, 15, the others are 11
  // - 8 = 3, so nothing falls below 0 and wraps around in the cast.
  for (int cyan = 15; cyan < 170; cyan += 5)
    for (const int hue : {-8, -4, 0, 4, 8})
      for (const int ink : {cyan, 3 * cyan / 4 + hue, 3 * cyan / 4 + hue, 0})
        greys.push_back(static_cast<std::uint8_t>(ink));
  // The mask follows the order of the destination's inks, so it is the first of them that may not
  // be used.
  const auto link = MakeLink(coated, uncoated, {.inkMask = {false, true, true, true}});
  EXPECT_LT(CompareWithSingleColours(*link, greys).back(), 1);
}

// Without yellow and green, greys of cyan and orange need less of both than their neighbours do together.
TEST_F(TablesOfLinks, PrintSingleColoursWhereTheseNeedLessInk) {
  const auto link = MakeLink(
      Find("ISOCoated_v2_eci.icc"), Find("Seven inks.icc"),
      {.blackMap = TQor::BlackGeneration::Black, .inkMask = {true, true, false, true, true, false, true}});
  Bytes greys;
  // These are 40 * 4 * 2 = 320 pixels. The largest yellow is 179 * 7 / 6 = 208, which still fits a
  // byte.
  for (int cyan = 140; cyan < 180; ++cyan)
    for (const int magenta : {0, cyan / 4, cyan / 2, 3 * cyan / 4})
      for (const int yellow : {cyan, cyan * 7 / 6})
        for (const int ink : {cyan, magenta, yellow, 0}) greys.push_back(static_cast<std::uint8_t>(ink));
  const auto differences = CompareWithSingleColours(*link, greys);
  // With 320 differences this is index 288, so 31 pixels may lie further off.
  EXPECT_LT(differences[differences.size() * 9 / 10], 1);
}

// Neighbouring colours take quite different inks there, of which a mixture prints another colour.
TEST_F(TablesOfLinks, PrintManyInksWithManyOthersAsSingleColours) {
  using TQor::BlackGeneration;
  const auto seven = Find("Seven inks.icc"), press = Find("CMYKOGV_ClassicColors");
  // The random overprints and ramps come first, 150 + 7 * 6 = 192 pixels. The loops below add 11
  // and 3 that are known to need close tables.
  Bytes pixels = MakePixels(7);
  for (std::uint8_t black = 0; black <= 40; black += 4)
    pixels.insert(pixels.end(), {152, 0, 0, black, 0, 242, 0});  // a brand green, and darker ones
  for (const std::uint8_t trace : {1, 3, 6}) pixels.insert(pixels.end(), {trace, 0, 0, 231, 0, 0, trace});
  const struct {
    const char* name;
    TQor::ProcLinkPar request;
  } cases[]{{"same and pure", {.blackMap = BlackGeneration::SamePure}},
            {"unified, same amount", {.blackMap = BlackGeneration::SameAmount, .unified = true}}};
  for (const auto& [name, request] : cases) {
    SCOPED_TRACE(name);
    const auto differences = CompareWithSingleColours(*MakeLink(seven, press, request), pixels);
    // Of 206 differences this one has index 201. The four behind it only have to stay under the
    // limit for the worst.
    EXPECT_LT(differences[differences.size() * 98 / 100], 1);
    EXPECT_LT(differences.back(), 3);
  }
}

// Also where some inks hide others.
TEST_F(TablesOfLinks, PrintAnyNumberOfInksAsSingleColours) {
  for (const std::size_t count : {9, 13, 20}) {
    auto inks = MakeInks();
    // The first eight inks are the usual ones and the loop fills up to the count. It starts with
    // Lab 66.7, -50, 70 and goes on to darker, redder and bluer inks.
    for (double a = -50; inks.size() < count; a += 8)
      inks.push_back(library->GetInkDatabase()->NewColorInk("lab", std::vector{50 - a / 3, a, 20 - a},
                                                            inks.size() % 3 == 0 ? 0.7 : 0));
    const auto link = MakeLink(MakeInkProcess(inks), Find("ISOCoated_v2_eci.icc"), {});
    const auto differences = CompareWithSingleColours(*link, MakePixels(count));
    EXPECT_LT(MeanOf(differences), 0.9) << count;
    // For 20 inks there are 150 + 20 * 6 = 270 pixels, and index 256 is tested, so the 13 worst
    // may be further off.
    EXPECT_LT(differences[differences.size() * 95 / 100], 4) << count;
  }
}

// Photographs are full of them, and a sum of what each ink prints alone is another colour.
TEST_F(TablesOfLinks, PrintTracesOfInksAsSingleColours) {
  const auto source = MakeInkProcess(MakeInks());
  const auto link =
      MakeLink(source, Find("Uncoated press.icc"), {.blackMap = TQor::BlackGeneration::SamePure});
  Bytes pixels;
  // Each trace is put beside strong black, beside one strong spot ink and among middle amounts.
  // That makes 12 pixels, and the worst of them counts.
  for (const std::uint8_t trace : {2, 6, 11, 20}) {
    pixels.insert(pixels.end(), {0, 0, 0, 240, 0, trace, trace, 0});
    pixels.insert(pixels.end(), {0, trace, 0, 0, 0, 0, 180, 0});
    pixels.insert(pixels.end(), {0, 0, 0, trace, 110, trace, 0, 120});
  }
  EXPECT_LT(CompareWithSingleColours(*link, pixels).back(), 1);
}

// Without yellow, dark colours go over from black to cyan and orange there. Both together print much lighter.
TEST_F(TablesOfLinks, PrintBlackUnderTracesOfOpaqueInksAsSingleColours) {
  const auto coated = Find("ISOCoated_v2_eci.icc");
  auto inks = coated->GetInks();
  // These become the fifth and sixth ink behind the four of the base, so black keeps index 3. The
  // last argument, 1 here and 0 below, is what sets them apart besides their colour.
  inks.push_back(library->GetInkDatabase()->NewColorInk("lab", std::vector{95.0, 0.0, 0.0}, 1));
  inks.push_back(library->GetInkDatabase()->NewColorInk("lab", std::vector{25.0, 10.0, -40.0}, 0));
  const auto source = library->GetProcFac()->MakeUnifiedProc({.inks = inks, .base = coated, .kInk = 3});
  // The mask bars the third ink of the five-ink press, and only that one.
  const auto link =
      MakeLink(source, AddPress("cmyko", "Five inks.icc"), {.inkMask = {true, true, false, true, true}});
  Bytes pixels;
  // White runs from 2 to 38 in 13 steps, which with the three loops inside makes 234 pixels. The
  // sixth ink stays at 0.
  for (std::uint8_t white = 2; white < 40; white += 3)
    for (const std::uint8_t magenta : {20, 81, 140})
      for (const std::uint8_t yellow : {100, 190})
        for (const std::uint8_t black : {200, 230, 255})
          pixels.insert(pixels.end(), {0, magenta, yellow, black, white, 0});
  EXPECT_LT(CompareWithSingleColours(*link, pixels).back(), 6);
}

// On board the colours next to them turn within a few steps, whether there is a dot of black or none.
TEST_F(TablesOfLinks, PrintLightTintsWithTracesOfBlackAsSingleColours) {
  // The destination is a copy of the press on a tinted background, so light tints must be reached
  // from a paper that is itself coloured.
  const auto board = TQor_ProcCopyWithBackground(
      Find("Sample press"), library->GetInkDatabase()->NewColorInk("lab", std::vector{75.0, 8.0, 22.0}, 1));
  const auto seven = Find("Seven inks.icc");
  auto inks = seven->GetInks();
  // Put last, as the eighth ink, so the positions of the base and its black at index 3 stay as
  // they are. The pixels below leave it at 0.
  inks.push_back(library->GetInkDatabase()->NewColorInk("lab", std::vector{95.0, 0.0, 0.0}, 1));
  const auto source = library->GetProcFac()->MakeUnifiedProc({.inks = inks, .base = seven, .kInk = 3});
  const auto link =
      MakeLink(source, board,
               {.intent = TQor::RenderingIntent::Absolute, .blackMap = TQor::BlackGeneration::SamePure});
  Bytes pixels;
  for (std::uint8_t cyan = 35; cyan < 75; cyan += 2)
    for (const std::uint8_t black : {1, 3})
      for (const std::uint8_t magenta : {5, 15, 25})
        pixels.insert(pixels.end(), {cyan, magenta, 2, black, 0, 0, 0, 0});
  EXPECT_LT(CompareWithSingleColours(*link, pixels).back(), 0.7);
}

// Each dot more counts most there.
TEST_F(TablesOfLinks, PrintNearlySolidInksAsSingleColours) {
  auto inks = MakeInks();
  // Leaves the four usual inks, Red and Orange, so the pixels below print yellow, black and
  // orange.
  inks.resize(6);
  const auto press = MakeInkProcess(inks);
  // The base has the very inks that are asked for, so this unified process adds none to it.
  const auto source =
      library->GetProcFac()->MakeUnifiedProc({.inks = press->GetInks(), .base = press, .kInk = 3});
  const auto link = MakeLink(source, Find("ISOCoated_v2_eci.icc"), {.unified = true});
  Bytes pixels;
  // Seven blacks from 234 to 252, about 92 to 99 percent. The solid itself is left out.
  for (std::uint8_t black = 234; black < 254; black += 3)
    pixels.insert(pixels.end(), {0, 0, 135, black, 0, 165});
  EXPECT_LT(CompareWithSingleColours(*link, pixels).back(), 0.9);
}

TEST_F(TablesOfLinks, PrintBlackOverSpotInksAsSingleColours) {
  auto inks = MakeInks();
  // Takes out Red, the first ink behind black. Orange, Green and Blue move up to 4, 5 and 6, and
  // black stays at 3.
  inks.erase(inks.begin() + 4);
  const auto source =
      library->GetProcFac()->MakeUnifiedProc({.inks = inks, .base = Find("ISOCoated_v2_eci.icc"), .kInk = 3});
  const auto link = MakeLink(source, Find("Seven inks.icc"), {.blackMap = TQor::BlackGeneration::SamePure});
  Bytes pixels;
  for (const std::uint8_t black : {110, 150, 200})
    for (const std::uint8_t under : {80, 180})
      for (int spot = 4; spot < 7; ++spot) {
        // Black 110 over 80 with spot 4 gives 0, 0, 0, 110, 0, 80, 80. The fill clears the first
        // three, and the two lines after it set the black and clear the one spot ink.
        Bytes pixel(7, under);
        std::fill_n(pixel.begin(), 3, std::uint8_t{0});
        pixel[3] = black;
        pixel[spot] = 0;
        pixels.insert(pixels.end(), pixel.begin(), pixel.end());
      }
  EXPECT_LT(MeanOf(CompareWithSingleColours(*link, pixels)), 0.5);

  // The part has only black, Orange and Green, in this order.
  const auto part = library->GetProcFac()->MakePart(source, std::array{3, 4, 5});
  const auto ofPart = MakeLink(part, Find("Seven inks.icc"), {.blackMap = TQor::BlackGeneration::SamePure});
  // Both say the same print: the three values of the part stand at positions 3, 4 and 5 of the
  // whole, whose other inks are 0. The two links have to agree to the byte.
  const Bytes some{110, 80, 180}, all{0, 0, 0, 110, 80, 180, 0};
  Bytes printed(7), whole(7);
  ASSERT_EQ(ofPart->ConvertAligned(some.data(), 3, printed.data(), 7, 1), 0);
  ASSERT_EQ(link->ConvertAligned(all.data(), 7, whole.data(), 7, 1), 0);
  EXPECT_EQ(printed, whole);
}

}  // namespace
