/*
 * Checks that a refinement named in a conversion request corrects what a strategy prints, as a
 * last step after the conversion. The fixture writes refinement files into its library before each
 * test. Print runs a strategy with or without one of them, and Refine applies the same file
 * directly to uncorrected output, which gives the result to expect. Pixels lie in planes, kPixels
 * bytes for one ink and then those of the next. The later tests cover the bounds of the
 * correction: ink masks, the coverage limit, clean colours, pure black, and refinements that a job
 * can't use.
 */
#include <algorithm>
#include <boost/filesystem/operations.hpp>
#include <random>

#include "devicelink/tproc_link_refinement.h"
#include "platform/files/files.h"
#include "platform/text/topic_text.h"
#include "refinement/pair_text.h"
#include "refinement/tprocrefinement.h"
#include "strategy/strategies.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using Inks = std::vector<InkHandle>;
using TQor::ColTransfType;

constexpr const char* kName = "Monday, 2nd press";
// Byte i of an ink is at ink * kPixels + i, so black, the last of the four, starts at 300,000.
// kPixels has to stay a multiple of ten, or the runs of MakePixels would cross from plane to
// plane.
constexpr std::size_t kInks = 4, kPixels = 100'000;

// Jobs end with what corrects their press.
class PressRefinement : public testing::Test {
 protected:
  // GoogleTest makes a new fixture for each test, so the files are written anew each time.
  // "Damaged" gets no more than the first 5000 characters of the good text, and the last test
  // relies on its failing to load.
  PressRefinement() {
    Save(kName, MakeColours());
    Save("Damaged", MakeColours().substr(0, 5000));
    Save("Seven", MakeCurves("cmykogv", TQor::InkSet::CMYKOGV));
  }
  // The folder has to exist before the file can be saved, and creating one that is already there
  // does no harm. A failed save is recorded, but the test goes on.
  void Save(const char* name, const std::string& text) {
    const fs::path file = library_.Get()->GetPath("procref", name, "procref", "w", FileName::encoded);
    fs::create_directories(file.parent_path());
    EXPECT_TRUE(SaveFile(file, text));
  }

  // A little more of each ink, and less of black, wherever there is any.
  static std::string MakeColours() {
    // The pairs cover each combination of three levels in four inks, 3 * 3 * 3 * 3 = 81. The
    // header below repeats this number and the four inks by hand, so all of them have to change
    // together.
    std::vector<TRefinementPair> pairs;
    for (int number = 0; number < 81; ++number) {
      Bytes colour(kInks), printed(kInks);
      // The digits of number in base 3 choose the levels, the lowest digit for the first ink.
      // Number 5 has the digits 2, 1, 0, 0 and gives 255, 127, 0, 0.
      for (int rest = number, ink = 0; ink < 4; ++ink, rest /= 3) {
        colour[ink] = static_cast<std::uint8_t>(rest % 3 * 255 / 2);
        // Number 0 is blank paper and stays blank. In the other pairs even an ink at 0 gets its 15
        // to 17 more, so number 5 prints as 255, 143, 17, 0.
        const int more = number == 0 ? 0 : ink == 3 ? -12 : 15 + ink;
        // Without the clamp, 255 + 15 would wrap round to 14 in a byte, and black at 0 would
        // become 244.
        printed[ink] = static_cast<std::uint8_t>(std::clamp(colour[ink] + more, 0, 255));
      }
      const RefinementRound round{.device = std::vector(kInks, 1.0), .measured = LabColour{}};
      pairs.emplace_back(colour, printed, LabColour{}, std::vector(3, round));
    }
    TopicText topics;
    WritePairs(pairs, topics);
    // The tab after the equals sign is part of the separator, and Format is given the same one so
    // that header and pairs read alike.
    return "[General]\nVersion=\t101\nGlobal=\t1\nNrInks=\t4\nInkSet=\t0\nNrPairs=\t81\n"
           "DifferenceFunction=\t0\n" +
           topics.Format("=\t");
  }
  // Less of all inks.
  static std::string MakeCurves(std::string_view letters, TQor::InkSet inkSet) {
    // This kind of file has no pairs, just a topic with a curve for each ink letter. The number of
    // inks comes from the letters, which therefore have to fit the ink set.
    std::string text = "[General]\nVersion=\t102\nNrInks=\t" + std::to_string(letters.size()) +
                       "\nInkSet=\t" + std::to_string(static_cast<int>(inkSet)) + "\nNrPairs=\t0\n";
    for (const char letter : letters) {
      text += std::string("[LinearizationForInk_") + letter + "]\n";
      for (int percent = 1; percent <= 100; ++percent) {
        // A new key starts at 1, 21, 41, 61 and 81, so each ink gets five lines of twenty values,
        // the first under MappingForPercentages_1-20.
        if (percent % 20 == 1)
          text += (percent == 1 ? "" : "\n") + ("MappingForPercentages_" + std::to_string(percent)) + "-" +
                  std::to_string(percent + 19) + "=\t";
        // Nine tenths in whole numbers, rounded down: 50 becomes 45, 99 becomes 89 and 100 becomes
        // 90.
        text += std::to_string(percent * 9 / 10) + " ";
      }
      text += '\n';
    }
    return text;
  }

  // The tests count on this order when they pick planes by number: 0 is cyan, 1 magenta, 2 yellow
  // and 3 black.
  Inks ProcessInks() const {
    Inks inks;
    for (const char* const name : {"Cyan", "Magenta", "Yellow", "Black"})
      inks.push_back(library_.Ink("process", name));
    return inks;
  }

  // In planes.
  static Bytes Print(TColTransf& strategy, ConversionRequest request, const Bytes& pixels) {
    // The output space is set up first because the size of the buffer depends on the number of
    // output inks, which can be more than the job has. Each call sets up the strategy again, so
    // one strategy can serve several requests in turn. Afterwards it stays ready for the last
    // request, which WorksInPlace makes use of.
    EXPECT_EQ(strategy.InitOutputSpace(request.inks), 0);
    Bytes printed(kPixels * strategy.GetNumberOfOutputInks());
    std::vector<const std::uint8_t*> in;
    std::vector<std::uint8_t*> out;
    // The pointers lead into pixels and printed, so neither vector may be resized before Convert
    // is done.
    for (std::size_t plane = 0; plane < request.inks.size(); ++plane) in.push_back(&pixels[plane * kPixels]);
    for (std::size_t plane = 0; plane < printed.size(); plane += kPixels) out.push_back(&printed[plane]);
    EXPECT_EQ(strategy.InitConvert(request), 0) << strategy.GetError().text;
    EXPECT_EQ(strategy.Convert(in.data(), out.data(), kPixels, 1, 1), 0);
    return printed;
  }

  // As many planes as the refinement has inks.
  Bytes Refine(Bytes printed, const char* name, const LinkEncoding& codes) const {
    // This works without a strategy, so it is an independent way to the expected bytes. The
    // converter takes the output codes, because the refinement acts on what has been printed and
    // not on the pixels of the job.
    const auto refinement = TProcRefinement::Load(library_.Get(), name);
    const auto converter = refinement->GetConverter(codes.outNoInk, codes.outSolid);
    std::vector<std::uint8_t*> planes;
    // Planes after those of the refinement are left as they are. An extra output ink thus passes
    // through uncorrected, as it is expected to in the job.
    for (int ink = 0; ink < refinement->GetNrInks(); ++ink) planes.push_back(&printed[ink * kPixels]);
    const std::vector<const std::uint8_t*> in(planes.begin(), planes.end());
    // Input and output are the same planes. They belong to the copy that was passed by value, so
    // the caller's bytes don't change.
    EXPECT_EQ(ConvertPixels(*converter, {in, 1, planes, 1, kPixels}), 0);
    return printed;
  }

  // Members are initialised before the body of the constructor runs, which lets Save use the
  // library there.
  const StrategyLibrary library_;
};

// In lengths of one colour, as in images.
// Without traces of ink, which under white pass from one print to another.
Bytes MakePixels(std::size_t planes) {
  // The fixed seed gives the same pixels on each call with the same number of planes, so separate
  // runs can be compared.
  std::mt19937 random(1);
  Bytes pixels(planes * kPixels);
  // About a third of the runs are 0 and the others lie between 16 and 239. Values from 1 to 15
  // don't occur. The size is a multiple of ten, so the last run ends exactly at the end of the
  // buffer.
  for (std::size_t i = 0; i < pixels.size(); i += 10)
    std::fill_n(&pixels[i], 10, static_cast<std::uint8_t>(random() % 3 ? 16 + random() % 224 : 0));
  return pixels;
}

// For each kind of job, the print with a refinement has to equal the plain print with the
// refinement applied afterwards, byte for byte.
TEST_F(PressRefinement, CorrectsWhateverAJobPrints) {
  const auto withInks = [&](std::initializer_list<InkHandle> more) {
    Inks inks = ProcessInks();
    inks.insert(inks.end(), more);
    return inks;
  };
  const InkHandle white = library_.Get()->GetInkDatabase()->NewColorInk("lab", std::array{95.0, 0.0, 0.0}, 1);
  const auto onKraft = library_.New();
  onKraft->SetRenderingIntent(TQor::RenderingIntent::Absolute);
  ASSERT_EQ(onKraft->SetOverruleSubstrateColor("goec", "Moss"), 0);
  const auto withExtraInk = library_.New(kCoated, kUncoated, ColTransfType::Proof);
  withExtraInk->AddExtraOutputInk({"pms1000c", "Moss"});
  // The refinement has to fit the inks of the press, not those of the job: the jobs with spot inks
  // or white still use the one for four inks, and just the press of seven inks needs "Seven".
  const struct {
    const char* what;
    std::shared_ptr<TColTransf> strategy;
    Inks inks;
    const char* refinement = kName;
  } cases[] = {
      {"on the same press", library_.New(kCoated, kCoated), ProcessInks()},
      {"through a link", library_.New(), ProcessInks()},
      {"with an extra ink", withExtraInk, withInks({library_.Ink("pms1000c", "Moss")})},
      {"with a spot ink", library_.New(), withInks({library_.Ink("ClassicColors", "Green")})},
      {"on the same press of seven inks", library_.New(kSevenInks, kSevenInks),
       library_.Get()->GetProcFac()->MakeProc(kSevenInks)->GetInks(), "Seven"},
      {"on white on kraft", onKraft, {white, library_.Ink("process", "Cyan")}},
  };
  // Each case runs with both encodings, the second of which has 255 for no ink and 0 for a solid.
  // The pixels aren't turned round with it, so the same bytes are other colours there. That
  // doesn't matter, as the plain and the refined print start from the same ones.
  for (const auto& [what, strategy, inks, refinement] : cases)
    for (const LinkEncoding& codes : {LinkEncoding(), LinkEncoding{255, 0, 255, 0}}) {
      SCOPED_TRACE(testing::Message() << what << ", no ink is " << codes.inNoInk);
      const Bytes pixels = MakePixels(inks.size());
      const Bytes plain = Print(*strategy, {.inks = inks, .encoding = codes}, pixels);
      const Bytes refined =
          Print(*strategy, {.inks = inks, .encoding = codes, .refinement = refinement}, pixels);
      // Makes sure that the refinement changes something, as the next check would also hold for
      // one without effect.
      EXPECT_NE(refined, plain);
      EXPECT_EQ(refined, Refine(plain, refinement, codes));
      EXPECT_TRUE(strategy->IsUsable());
      EXPECT_TRUE(strategy->SampleNeedsConvert(std::vector<int>(inks.size()).data()));
    }
}

// Print comes first for two reasons: it gives the result to compare with, and it leaves the
// strategy set up with the refinement. It doesn't touch pixels, so the second conversion starts
// from the same input and then overwrites it.
TEST_F(PressRefinement, WorksInPlace) {
  const auto strategy = library_.New();
  Bytes pixels = MakePixels(kInks);
  const Bytes refined = Print(*strategy, {.inks = ProcessInks(), .refinement = kName}, pixels);
  std::vector<std::uint8_t*> planes;
  for (std::size_t ink = 0; ink < kInks; ++ink) planes.push_back(&pixels[ink * kPixels]);
  ASSERT_EQ(strategy->Convert(planes.data(), planes.data(), kPixels, 1, 1), 0);
  EXPECT_EQ(pixels, refined);
}

TEST_F(PressRefinement, KeepsToWhatMayBePrinted) {
  const Bytes pixels = MakePixels(kInks);
  const auto strategy = library_.New();
  // The refinement adds yellow to colours that have none, so a correction made without regard to
  // the mask would bring the masked ink back.
  const std::vector<bool> withoutYellow{true, true, false, true};
  const Bytes refined =
      Print(*strategy, {.inks = ProcessInks(), .inkMask = withoutYellow, .refinement = kName}, pixels);
  // Plane 2 is yellow, and all of its 100,000 bytes have to be 0.
  EXPECT_EQ(std::count(&refined[2 * kPixels], &refined[3 * kPixels], 0), std::ptrdiff_t{kPixels});

  constexpr int kMost = 240;
  // The limit is a percentage summed over the inks: 240 * 255 / 100 = 612 in levels. The mask
  // isn't passed this time, so yellow counts again.
  strategy->SetMaxCoverage(kMost);
  const Bytes limited = Print(*strategy, {.inks = ProcessInks(), .refinement = kName}, pixels);
  int most = 0;
  for (std::size_t i = 0; i < kPixels; ++i) {
    int sum = 0;
    for (std::size_t ink = 0; ink < kInks; ++ink) sum += limited[ink * kPixels + i];
    most = std::max(most, sum);
  }
  // Two levels above 612 are left for rounding. The lower bound, more than 602, shows that the
  // inks are reduced to the limit and not far below it.
  EXPECT_LE(most, kMost * 255 / 100 + 2);
  EXPECT_GT(most, kMost * 255 / 100 - 10);
}

// The refinement would print a little of all inks everywhere.
TEST_F(PressRefinement, LeavesCleanColoursClean) {
  constexpr int kMagenta = 1, kYellow = 2, kMost = 255;
  TCleanColorsSettings clean;
  clean.AddPrimary(kMagenta);
  clean.AddSecondary(kMagenta, kYellow);
  // Tints of magenta alone, then with more and more yellow.
  Bytes pixels(kInks * kPixels);
  // Positions 0 to 255 are magenta from nothing to solid, and 256 to 510 add yellow to the solid.
  // Position 300 has magenta 255 and yellow 45. The rest of the planes stays blank.
  for (int i = 0; i <= 2 * kMost; ++i) {
    pixels[kMagenta * kPixels + i] = static_cast<std::uint8_t>(std::min(i, kMost));
    pixels[kYellow * kPixels + i] = static_cast<std::uint8_t>(std::max(i - kMost, 0));
  }
  const struct {
    const char* source;
    ColTransfType type = ColTransfType::Classic;
  } cases[] = {{kCoated}, {kUncoated}, {kUncoated, ColTransfType::Proof}};
  for (const auto& [source, type] : cases) {
    SCOPED_TRACE(testing::Message() << source << ' ' << static_cast<int>(type));
    const auto strategy = library_.New(source, kCoated, type);
    strategy->SetCleanColorsSettings(clean);
    const Bytes printed = Print(*strategy, {.inks = ProcessInks(), .refinement = kName}, pixels);
    // Cyan and black have to be absent from the whole range, but yellow just as far as 255, since
    // the job itself asks for it after that.
    for (int i = 0; i <= 2 * kMost; ++i) {
      EXPECT_EQ(printed[i], 0) << "cyan in " << i;
      EXPECT_EQ(printed[3 * kPixels + i], 0) << "black in " << i;
      EXPECT_FALSE(i <= kMost && printed[kYellow * kPixels + i] > 0) << "yellow in " << i;
    }
    // Without this, a strategy that printed nothing at all would pass.
    EXPECT_GT(printed[kMagenta * kPixels + kMost], 200);
  }
}

// Both refinements print less black, and other inks with it.
TEST_F(PressRefinement, LeavesTextInBlackAlone) {
  constexpr const char* kOfLinks = "Lighter text";
  // The list holds kRegions values for each ink. Taken ink by ink, the two set here are the last
  // of the first ink, raised by 6, and the last of the last ink, lowered by 5.
  std::vector<int> corrections(kInks * TProcLinkRefinement::kRegions);
  corrections[TProcLinkRefinement::kRegions - 1] = 6;
  corrections.back() = -5;
  const auto refinements = library_.Get()->GetProcLinkRefinementFactory();
  ASSERT_EQ(refinements->Save(*TProcLinkRefinement::Make(TQor::InkSet::CMYK, corrections), kOfLinks), 0);
  // ofPress goes into the conversion request, whereas ofLinks is set on the strategy before it is
  // initialised.
  const struct {
    const char* what;
    ColTransfType type;
    const char *source, *ofPress, *ofLinks;
    bool refinesSpotColors = false, isInverted = false;
  } cases[] = {
      {"of the press after a link", ColTransfType::Classic, kUncoated, kName, "", false, true},
      {"of the press without a link", ColTransfType::Classic, kCoated, kName, ""},
      {"of a link by itself", ColTransfType::Classic, kUncoated, "", kOfLinks},
      {"after a unified link", ColTransfType::Proof, kUncoated, "", kOfLinks},
      {"of process and spot inks together", ColTransfType::Classic, kUncoated, "", kOfLinks, true, true},
  };
  // Tints of black alone, then its solid with more and more cyan.
  constexpr int kSolid = 255, kMostCyan = 128;
  // Positions up to 255 are tints of black, and 256 to 383 add cyan to the solid. Position 300 has
  // black 255 and cyan 45.
  Bytes pixels(kInks * kPixels);
  for (int i = 0; i <= kSolid + kMostCyan; ++i) {
    pixels[i] = static_cast<std::uint8_t>(std::max(i - kSolid, 0));
    pixels[3 * kPixels + i] = static_cast<std::uint8_t>(std::min(i, kSolid));
  }
  for (const auto& [what, type, source, ofPress, ofLinks, refinesSpotColors, isInverted] : cases) {
    SCOPED_TRACE(what);
    const auto strategy = library_.New(source, kCoated, type);
    strategy->SetBlackGeneration(TQor::BlackGeneration::SamePure);
    strategy->SetProcLinkRefinementFile(ofLinks);
    strategy->SetProcLinkRefinementSpotColors(refinesSpotColors);
    // The same function serves both ways, since 255 - (255 - x) is x. Pixels are encoded on the
    // way in and decoded on the way out, so the checks below can read 0 as no ink in all cases.
    const auto encode = [&](Bytes bytes) {
      if (isInverted) std::ranges::transform(bytes, bytes.begin(), [](int byte) { return 255 - byte; });
      return bytes;
    };
    const LinkEncoding codes = isInverted ? LinkEncoding{255, 0, 255, 0} : LinkEncoding();
    const Bytes printed = encode(
        Print(*strategy, {.inks = ProcessInks(), .encoding = codes, .refinement = ofPress}, encode(pixels)));
    const auto at = [&](std::size_t ink, int i) -> int { return printed[ink * kPixels + i]; };
    // It starts at 1 because each colour is compared with the one before it. The limit of 5 levels
    // makes the correction set in gradually where cyan joins the black, instead of with a visible
    // edge.
    for (int i = 1; i <= kSolid + kMostCyan; ++i) {
      EXPECT_FALSE(i <= kSolid && at(0, i) + at(1, i) + at(2, i) > 0) << "with black " << i;
      for (std::size_t ink = 0; ink < kInks; ++ink)
        EXPECT_LE(std::abs(at(ink, i) - at(ink, i - 1)), 5) << "ink " << ink << " of colour " << i;
    }
    // The solid stays full, yet with half a solid of cyan black has to be below 250. This shows
    // that the refinement is active and merely spares pure black.
    EXPECT_EQ(at(3, kSolid), kSolid);
    EXPECT_LT(at(3, kSolid + kMostCyan), kSolid - 5);
  }
}

TEST_F(PressRefinement, IsLeftOutWhenAJobCannotUseIt) {
  const auto strategy = library_.New();
  const Bytes pixels = MakePixels(kInks), plain = Print(*strategy, {.inks = ProcessInks()}, pixels);
  // The texts are compared in full. The last one depends on the letters of "Seven": o, g and v are
  // the inks that the press doesn't have.
  const std::string ignored = "TColTransf::InitConvert : Profile refinement ignored - ",
                    warning = ignored + "failed to load the refinement file.",
                    otherInks =
                        ignored + "it is for other inks: " + kUncoated + " lacks Orange, Green, Violet.";
  // One strategy runs through all names, so a message must not outlast its own request. Print
  // expects InitConvert to return 0 even here: a refinement that can't be used costs a warning,
  // and the job prints as if none had been named.
  for (const auto& [name, text] : std::initializer_list<std::pair<const char*, std::string>>{
           {"", ""}, {"none", ""}, {"Missing", warning}, {"Damaged", warning}, {"Seven", otherInks}}) {
    EXPECT_EQ(Print(*strategy, {.inks = ProcessInks(), .refinement = name}, pixels), plain) << name;
    EXPECT_EQ(strategy->GetError().text, text) << name;
    EXPECT_EQ(strategy->GetError().isWarning, !text.empty()) << name;
  }
}

}  // namespace
