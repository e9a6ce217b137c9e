/*
 * Runs whole refinements against a simulated press. A chart colour and its measured Lab go into
 * Generate, Iterate closes the round, and the output of each pair is what gets printed and
 * measured next. The fixture shares one copy of the sample library and print_, the press of the
 * day, which tests replace to change how it prints. Colours come in three forms: patches in
 * percent, device values where 1 is no ink, and bytes where 255 is full ink. Tests compare prints
 * with their targets, or a refinement with its stored self.
 */
#include "refinement/tprocrefinement.h"

#include <gmock/gmock.h>

#include <boost/filesystem/operations.hpp>
#include <cmath>
#include <random>

#include "devicelink/tproc_link_fac.h"
#include "library/tlibrary.h"
#include "measured/press_of_charts.h"
#include "platform/colour/tcgats.h"
#include "platform/files/files.h"
#include "platform/text/messages.h"
#include "platform/text/topic_text.h"
#include "process/tprocfac.h"
#include "refinement/tspotcolorrefinement.h"
#include "support/charts.h"
#include "support/measuring.h"
#include "support/sample_library.h"
#include "tqor/tqor_db.h"

namespace {

using testing::AnyOf;
using testing::ElementsAre;

constexpr const char* kPress = "ISOCoated_v2_eci.icc";
using Device = std::vector<double>;
using Bytes = std::vector<std::uint8_t>;

// Turns percent into device values, which run the other way: 30 percent becomes 0.7, and no ink
// becomes 1.
Device DeviceOf(std::span<const double> percent) {
  Device device;
  for (const double value : percent) device.push_back(1 - value / 100);
  return device;
}

// Inks spread more and are thinner than the profile says.
MeasuredPrint MakePrint(std::string_view inks) {
  return {Press(inks, {.gain = 0.08, .density = 0.95}), Scatter::usual};
}

class ProcRefinement : public testing::Test {
 protected:
  std::shared_ptr<TLibrary> GetLibrary() const { return opened_->Get(); }

  // Refines four inks to the absolute colours of kPress. The two empty texts stand for no process
  // link and no log.
  TProcRefinement Make() const {
    TProcRefinement refinement(GetLibrary(), {.inks = 4});
    EXPECT_EQ(refinement.InitForProfile(kPress, false, "", ""), 0);
    return refinement;
  }

  // The first print, as it would be without a refinement.
  void Begin(TProcRefinement& refinement, const Patches& chart) {
    // The colour is printed just as it was asked for, so one device value serves both as the name
    // of the colour and as what is measured.
    for (const auto& patch : chart) {
      const Device device = DeviceOf(patch);
      // Answers down to -2 are accepted; the refusals -4 and -5 would mean that the chart was not
      // taken.
      EXPECT_GE(refinement.Generate(device, print_.Measure(device)), -2);
    }
    EXPECT_EQ(refinement.Iterate(0), 0);
  }

  // What the refinement wants to print next.
  void PrintRounds(TProcRefinement& refinement, int rounds) {
    for (; rounds > 0; --rounds) {
      // The input tells the refinement which colour is meant, while the measurement is of the
      // output that was printed for it. With the output in both places the colour would not be
      // recognised.
      for (const TRefinementPair& pair : refinement.GetPairs())
        refinement.Generate(DeviceValues(pair.GetInput()), print_.Measure(pair.GetOutput()));
      EXPECT_EQ(refinement.Iterate(0), 0);
    }
  }

  // From ramps of all inks.
  int SetCurves(TProcRefinement& refinement) {
    // Measures 51 steps for each of the four inks, 204 patches, with the other inks at 0. The
    // status goes back to the caller, because a refinement may refuse curves, as one does that has
    // refined colours without them.
    Patches ramps;
    for (int ink = 0; ink < 4; ++ink)
      for (int percent = 0; percent <= 100; percent += 2) ramps.emplace_back(4)[ink] = percent;
    TCgats::Lists measured{.device = ramps, .lab = {}};
    for (const auto& patch : ramps) {
      const LabColour lab = print_.Measure(DeviceOf(patch));
      measured.lab.emplace_back(lab.begin(), lab.end());
    }
    return refinement.SetLinearizationCurves(TCgats(measured), {}, false);
  }

  // After InitConvert.
  static Bytes Convert(const TProcRefinement& refinement, Bytes colour) {
    // Input and output planes are the same bytes, so the colour is converted in place. It was
    // passed by value, which leaves the caller's own as it is.
    const auto planes = PlanesOf(colour.data(), static_cast<int>(colour.size()));
    const std::vector<const std::uint8_t*> in(planes.begin(), planes.end());
    EXPECT_EQ(refinement.Convert({.in = in, .inStep = 1, .out = planes, .outStep = 1, .count = 1}), 0);
    return colour;
  }

  // All colours of a chart, until the press prints them as its profile says.
  TProcRefinement RefineChart(const char* process, std::string_view inks, TQor::InkSet inkSet,
                              const Patches& patches) {
    // Set for the whole fixture, so that MeanDifference and Difference later measure the same
    // press.
    print_ = MakePrint(inks);
    TProcRefinement refinement(GetLibrary(), {.inks = static_cast<int>(inks.size()), .inkSet = inkSet});
    EXPECT_EQ(refinement.InitForProfile(process, false, "", ""), 0);
    // The base chart is printed without the extra gain of print_, so it shows the press as its
    // profile describes it.
    EXPECT_EQ(refinement.SetBaseChart(TCgats(Measure(Press(inks), patches)), 10'000), 0);
    const auto chart = refinement.GetBaseChart();
    // The colours are read back from the base chart and not from the given patches, since the
    // chart may hold fewer of them and in another order of inks.
    Patches begin;
    for (int i = 0; i < chart->GetNrSamples(); ++i) {
      const auto percent = chart->GetCoordinates(i);
      begin.emplace_back(percent.begin(), percent.end());
    }
    Begin(refinement, begin);
    PrintRounds(refinement, 1);
    return refinement;
  }

  // How far a colour is from what the process says of it, when it is printed through a converter.
  double Difference(TProc& process, const Bytes& colour, const LinkConverter& converter) const {
    // The converter overwrites this copy; the colour itself is still needed to ask the process for
    // the wanted Lab.
    Bytes printed = colour;
    const auto planes = PlanesOf(printed.data(), static_cast<int>(colour.size()));
    const std::vector<const std::uint8_t*> in(planes.begin(), planes.end());
    EXPECT_EQ(converter.Convert({.in = in, .inStep = 1, .out = planes, .outStep = 1, .count = 1}), 0);
    LabColour wanted;
    process.ToLab(DeviceValues(colour), wanted, {});
    return Distance(print_.LabOf(printed), wanted);
  }

  // Measures what would be printed next, not what was measured last, so it tells the effect of the
  // latest Iterate. Without pairs it gives 0 / 0, which is not a number and fails each comparison.
  double MeanDifference(const TProcRefinement& refinement) const {
    double sum = 0;
    for (const TRefinementPair& pair : refinement.GetPairs())
      sum += Distance(print_.LabOf(pair.GetOutput()), pair.GetTarget());
    return sum / static_cast<double>(refinement.GetPairs().size());
  }

  // The library is opened from this copy, so the copy has to be declared before it; it also
  // outlives the library, as members are destroyed in reverse order.
  const SampleCopy copy_;
  const std::shared_ptr<TQorLibrary> opened_ = TQor_Init(copy_.root.string());
  MeasuredPrint print_ = MakePrint("cmyk");
};

// Each extra ink in the place of its complement.
Patches ChartOfSevenInks() {
  // Gives 4 x 6 x 64 = 1536 patches: all steps of three inks, with six steps of black, once plain
  // and once for each extra ink. Patches without the ink that is swapped come out as they are in
  // the plain part, so some occur more than once.
  Patches chart;
  for (std::size_t extra = 0; extra < 4; ++extra)
    for (const double black : {0, 20, 40, 60, 80, 100})
      for (auto patch : FullGrid(3, {0, 100 / 3.0, 200 / 3.0, 100})) {
        // Black takes place 3 and the extra inks 4 to 6 begin at 0. The swap then moves cyan to
        // place 4, magenta to 5 or yellow to 6, and leaves 0 behind.
        patch.insert(patch.end(), {black, 0, 0, 0});
        if (extra > 0) std::swap(patch[extra - 1], patch[3 + extra]);
        chart.push_back(std::move(patch));
      }
  return chart;
}

// With up to four inks, where extra ones take the place of their complements.
std::vector<Bytes> RandomColours(std::size_t inks) {
  // The fixed seed gives the same colours in each run, so the limits in the tests do not depend on
  // chance.
  std::mt19937 random(1);
  std::vector<Bytes> colours(1000, Bytes(inks));
  for (Bytes& colour : colours) {
    for (int ink = 0; ink < 4; ++ink) colour[ink] = static_cast<std::uint8_t>(random());
    // The number is drawn for four inks too, so the first four values of each colour are the same
    // for both kinds of press. With seven inks a 3 leaves the colour plain, and 0 to 2 swap an
    // ink.
    if (const int extra = static_cast<int>(random() % 4); inks > 4 && extra < 3)
      std::swap(colour[extra], colour[4 + extra]);
  }
  return colours;
}

TEST_F(ProcRefinement, BringsAllColoursOfAPressToItsProfile) {
  // The average without correction has to be above the first limit, which proves that there is
  // something to correct, and with correction below the second.
  const struct {
    const char *process, *inks;
    TQor::InkSet inkSet;
    Patches chart;
    double before, after;
  } cases[] = {{kPress, "cmyk", TQor::InkSet::CMYK, FullGrid(4, {0, 20, 40, 60, 80, 100}), 4.3, 0.8},
               {"Seven inks.icc", "cmykogv", TQor::InkSet::CMYKOGV, ChartOfSevenInks(), 4, 1}};
  for (const auto& [name, inks, inkSet, patches, before, after] : cases) {
    SCOPED_TRACE(inks);
    const TProcRefinement refinement = RefineChart(name, inks, inkSet, patches);
    const auto process = GetLibrary()->GetProcFac()->MakeProc(name);
    const auto converter = refinement.GetConverter(0, 255);
    ASSERT_TRUE(converter);
    double without = 0, with = 0;
    // These colours are seldom those of the chart, so they test what the converter makes of the
    // space between refined pairs.
    const auto colours = RandomColours(refinement.GetNrInks());
    for (const Bytes& colour : colours) {
      LabColour wanted;
      process->ToLab(DeviceValues(colour), wanted, {});
      without += Distance(print_.LabOf(colour), wanted) / static_cast<double>(colours.size());
      with += Difference(*process, colour, *converter) / static_cast<double>(colours.size());
    }
    EXPECT_GT(without, before);
    EXPECT_LT(with, after);
  }
}

// On any day: nothing gets worse, what is right stays as it is, and so does black text.
TEST_F(ProcRefinement, ImprovesAPressFromTheFirstCorrection) {
  // This process is not the one that the other tests start from. Its presses print with more gain,
  // and the last case is thinner as well, which is why it may keep a larger average.
  constexpr const char* kMeasured = "Sample press";
  const Bytes black{0, 0, 0, 255};
  const struct {
    Press::Settings press;
    double most;  // in the average after a correction
  } cases[] = {
      {{.gain = 0.12, .density = 1.05}, 0.5}, {{.gain = 0.16}, 0.5}, {{.gain = 0.14, .density = 0.95}, 0.8}};
  for (const auto& [press, most] : cases) {
    SCOPED_TRACE(testing::Message() << press.gain << ' ' << press.density);
    print_ = {Press("cmyk", press), Scatter::usual};
    TProcRefinement refinement(GetLibrary(), {.inks = 4});
    ASSERT_EQ(refinement.InitForProfile(kMeasured, false, "", ""), 0);
    for (const auto& patch : FullGrid(4, {0, 30, 60, 100}))
      refinement.Generate(DeviceOf(patch), print_.Measure(DeviceOf(patch)));
    for (int round = 0; round < 2; ++round) {
      // Copied, because Iterate changes the outputs, and the old ones are needed to tell whether a
      // colour got worse.
      const std::vector<TRefinementPair> before = refinement.GetPairs();
      ASSERT_EQ(refinement.Iterate(1), 0);
      for (std::size_t i = 0; i < before.size(); ++i) {
        const TRefinementPair& pair = refinement.GetPairs()[i];
        const auto differenceOf = [&](const Bytes& inks) {
          return Distance(print_.LabOf(inks), pair.GetTarget());
        };
        // A colour that was within tolerance when last measured has to keep its output to the
        // byte.
        if (before[i].GetLast().isWithinTolerance) {
          EXPECT_EQ(pair.GetOutput(), before[i].GetOutput());
        }
        // A single colour may lose less than 1, as long as the average below comes under its
        // limit.
        EXPECT_LT(differenceOf(pair.GetOutput()), differenceOf(before[i].GetOutput()) + 1)
            << testing::PrintToString(pair.GetInput());
        if (pair.GetInput() == black) {
          EXPECT_EQ(pair.GetOutput(), black);
        }
      }
      EXPECT_LT(MeanDifference(refinement), most);
      // The corrected outputs are printed for the second time around; without this Iterate would
      // have no new measurements to go by.
      for (const TRefinementPair& pair : refinement.GetPairs())
        refinement.Generate(DeviceValues(pair.GetInput()), print_.Measure(pair.GetOutput()));
    }
  }
}

// Reds that the press prints too pale get orange, which some jobs may not use.
TEST_F(ProcRefinement, CorrectsJobsThatLackAnInk) {
  constexpr int kOrange = 4;
  const char* const press = "Seven inks.icc";
  const TProcRefinement refinement = RefineChart(press, "cmykogv", TQor::InkSet::CMYKOGV, ChartOfSevenInks());
  const auto process = GetLibrary()->GetProcFac()->MakeProc(press);
  // The last argument lists the inks that the jobs lack, by their place in cmykogv. The refinement
  // itself was made with all seven.
  const auto converter =
      refinement.GetConverter(0, 255, TProcRefinement::ToneCurves::applied, std::array{kOrange});
  ASSERT_TRUE(converter);
  std::vector<Bytes> colours = RandomColours(refinement.GetNrInks());
  // Jobs without orange cannot hold such colours, so only the others are asked for.
  std::erase_if(colours, [](const Bytes& colour) { return colour[kOrange] > 0; });
  // The limit of 7 is for each single colour and not for the average.
  for (const Bytes& colour : colours) EXPECT_LT(Difference(*process, colour, *converter), 7);
}

// The process is made from a chart whose columns begin with violet among the extra inks, though
// the ink set is the same as cmykogv. Colours only come close to their targets if the order of the
// process is followed, and the stored refinement has to find its way to a converter too.
TEST_F(ProcRefinement, KnowsInWhichOrderAPressHasItsInks) {
  constexpr std::string_view kInks = "cmykvgo";
  const TCgats measured(Measure(Press(kInks), ExtendedChart(kInks)));
  const auto press = MakePressOfCharts(GetLibrary(), {.tables = {&measured}}, nullptr, nullptr);
  ASSERT_TRUE(press);
  ASSERT_EQ(press->Save("Violet first", false), 0);
  TProcRefinement refinement =
      RefineChart("Violet first", kInks, TQor::InkSet::CMYKOGV, ExtendedChart(kInks));
  EXPECT_LT(MeanDifference(refinement), 1);
  ASSERT_EQ(refinement.Save("Press"), 0);
  EXPECT_TRUE(TProcRefinement::Load(GetLibrary(), "Press")->GetConverter(0, 255));
}

// The press is measured anew, with its inks in another order or with others.
TEST_F(ProcRefinement, CorrectsTheInksThatItWasMadeFor) {
  constexpr const char* kCartons = "Cartons";
  constexpr std::string_view kBefore = "cmykog";
  constexpr int kInks = 6, kOrange = 4;
  // Replaces the process under the same name by one with the given inks, so what was stored for
  // Cartons meets a changed press.
  const auto measure = [&](std::string_view inks) {
    const TCgats measured(Measure(Press(inks), SmallChart(inks)));
    const auto press = MakePressOfCharts(GetLibrary(), {.tables = {&measured}}, nullptr, nullptr);
    ASSERT_TRUE(press && press->Save(kCartons, true) == 0);
  };
  const auto tint = [](int ink, double percent) {
    std::vector<double> patch(kInks);
    patch[ink] = percent;
    return patch;
  };
  constexpr double kTint = 70;
  // Of a tint of each ink, by its letter.
  const auto print = [&](const TProcRefinement& refinement, std::string_view inks) {
    // Tints are stored under the letter of their ink and not its place, so that results from
    // presses with different orders can be compared. If there is no converter the map stays empty,
    // and the test fails on it.
    std::map<char, Bytes> printed;
    const auto converter = refinement.GetConverter(0, 255);
    for (int ink = 0; ink < kInks && converter; ++ink) {
      Bytes& colour = printed[inks[ink]] = InkBytes(DeviceOf(tint(ink, kTint)));
      const auto planes = PlanesOf(colour.data(), kInks);
      const std::vector<const std::uint8_t*> in(planes.begin(), planes.end());
      EXPECT_EQ(ConvertPixels(*converter, {in, 1, planes, 1, 1}), 0);
      // Sorting removes the place of the ink from the result: a tint of orange gives the same
      // bytes whether orange is the fifth ink or the third.
      std::ranges::sort(colour);
    }
    return printed;
  };

  // Has to come first, as InitForProfile and SetProfile below look up the process by its name.
  measure(kBefore);
  Patches ramps;
  for (int ink = 0; ink < kInks; ++ink)
    for (int percent = 0; percent <= 100; percent += 2) ramps.push_back(tint(ink, percent));
  TProcRefinement::NewRefinement what{.inks = kInks, .inkSet = TQor::InkSet::CMYKOG, .isGlobal = false};
  TProcRefinement colours(GetLibrary(), what);
  ASSERT_EQ(colours.InitForProfile(kCartons, false, "", ""), 0);
  // Orange printed at 70 percent is measured as if it were 80, so the refinement learns to print
  // less of it. No other ink is touched.
  colours.Generate(DeviceOf(tint(kOrange, kTint)), Press(kBefore).Lab(DeviceOf(tint(kOrange, kTint + 10))));
  ASSERT_EQ(colours.Iterate(0), 0);
  // Orange alone gets a target other than 0, so that its curve differs from those of the other
  // inks and a mix-up of inks would show.
  what.toneTargets = tint(kOrange, 40);
  // The first of these knows no process at all, the second is tied to Cartons. Both must act alike
  // when the press changes.
  TProcRefinement tones(GetLibrary(), what), tonesOfPress(GetLibrary(), what);
  ASSERT_EQ(tonesOfPress.SetProfile(kCartons), 0);
  const std::pair<const char*, TProcRefinement*> refinements[] = {
      {"Colours", &colours}, {"Tones", &tones}, {"Tones of the press", &tonesOfPress}};
  for (const auto& [name, refinement] : refinements) {
    // The curves come from ramps of the press as it was before; the refinement of colours goes
    // without them.
    if (refinement->HasOnlyTones())
      refinement->SetLinearizationCurves(TCgats(Measure(Press(kBefore), ramps)), {}, false);
    ASSERT_EQ(refinement->Save(name), 0);
  }

  // Written while the press still has its first order of inks, and read again below after each
  // change.
  const fs::path spotFile = copy_.root / "spots";
  const TSpotColorRefinement::SpotColour spot{.build = DeviceOf(tint(kOrange, kTint)),
                                              .target = {70, 40, 60}};
  ASSERT_EQ(
      TSpotColorRefinement::Make(GetLibrary(), {.profile = kCartons}, {&spot, 1})->WriteToFile(spotFile), 0);

  // An empty text means that the press is accepted, which holds for the same six inks in whatever
  // order. Otherwise the text names what is lacking and what is new.
  constexpr std::pair<std::string_view, std::string_view> kCases[] = {
      {"cmykog", ""},
      {"cmykgo", ""},
      {"gkoymc", ""},
      {"cmykov", "Cartons lacks Green, and has Violet"},
      {"cmykogv", "Cartons has Violet as well"},
      {"cmyko", "Cartons lacks Green"}};
  for (const auto& [now, refusal] : kCases) {
    measure(now);
    int status = 0;
    const auto spots = TSpotColorRefinement::ReadFromFile(GetLibrary(), spotFile, status);
    ASSERT_EQ(spots != nullptr, refusal.empty()) << now;
    if (spots) {
      // The build follows its ink to the new place: in gkoymc orange is looked for at 2, where it
      // was at 4 before.
      EXPECT_GT(spots->GetPairs()[0].GetInput()[now.find('o')], 0) << now;
    }
    for (const auto& [name, refinement] : refinements) {
      SCOPED_TRACE(testing::Message() << name << " on " << now);
      const auto before = print(*refinement, kBefore);
      // After sorting, the last byte is the tint itself. Orange must be more than 10 of 255 below
      // green, or the comparison further down could not tell them apart.
      EXPECT_LT(before.at('o').back(), before.at('g').back() - 10);
      const auto stored = TProcRefinement::Load(GetLibrary(), name);
      ASSERT_TRUE(stored);
      // Only the stored refinement is given the new press. The one in memory keeps printing in the
      // old order and serves as the measure.
      EXPECT_EQ(stored->SetPress(GetLibrary()->GetProcFac()->MakeProc(kCartons)), refusal);
      if (refusal.empty()) {
        EXPECT_EQ(print(*stored, now), before);
      }
    }
  }
}

// Whenever that is: before the first round, with half of a sheet measured or all of it, and between rounds.
TEST_F(ProcRefinement, GoesOnAlikeAfterItWasStored) {
  using enum TProcRefinement::PreviousCurves;
  constexpr const char *kMeasured = "Sample press", *kProofer = "Uncoated press.icc";
  const auto processes = GetLibrary()->GetProcFac();
  const auto links = GetLibrary()->GetProcLinkFac();
  const auto link =
      links->MakeProcLink("dorvu", processes->MakeProc(kPress), processes->MakeProc(kProofer), {});
  link->SetName("Proof");
  ASSERT_EQ(links->SaveProcLinkInDB(link), 0);
  const Patches chart = FullGrid(4, {0, 100});
  // The cases that continue need this one in the library, with curves and one round of colours.
  TProcRefinement may(GetLibrary(), {.inks = 4});
  ASSERT_EQ(may.InitForProfile(kMeasured, false, "", ""), 0);
  ASSERT_EQ(SetCurves(may), 0);
  Begin(may, chart);
  ASSERT_EQ(may.Save("May"), 0);

  enum class Stored { once, always };
  const struct {
    const char* name;
    const char* process;
    TProcRefinement::NewRefinement what;
    TProcRefinement::PreviousCurves curves = ignored;
    const char* link = "";
    bool isRelative = false, hasBaseChart = false;
  } cases[] = {
      {.name = "with a base chart",
       .process = kPress,
       .what = {.inks = 4},
       .isRelative = true,
       .hasBaseChart = true},
      {.name = "continuing", .process = kMeasured, .what = {.inks = 4, .previous = "May"}},
      {.name = "with its curves",
       .process = kMeasured,
       .what = {.inks = 4, .previous = "May"},
       .curves = taken},
      {.name = "proofer", .process = kProofer, .what = {.inks = 4, .isGlobal = false}, .link = "Proof"}};
  for (const auto& refined : cases) {
    SCOPED_TRACE(refined.name);
    // Goes through the same three rounds either with one object or with one that is stored and
    // loaded again at each stop. Answers and files have to be the same in both runs.
    const auto refine = [&](Stored when) {
      auto refinement = std::make_shared<TProcRefinement>(GetLibrary(), refined.what, refined.curves);
      EXPECT_EQ(refinement->InitForProfile(refined.process, refined.isRelative, refined.link, ""), 0);
      if (refined.hasBaseChart) {
        EXPECT_EQ(refinement->SetBaseChart(TCgats(TCgats::Lists{.device = chart}), 1000), 0);
      }
      std::vector<int> answers;
      const auto store = [&] {
        if (when == Stored::once) return;
        ASSERT_EQ(refinement->Save("Press"), 0) << answers.size();
        // From here on the loaded object is used, so whatever the file leaves out is missing in
        // the rest of the run.
        refinement = TProcRefinement::Load(GetLibrary(), "Press");
        ASSERT_TRUE(refinement);
      };
      // Made anew for each run, so that both begin with the press in the same state.
      MeasuredPrint print = MakePrint("cmyk");
      for (int round = 0; round < 3; ++round) {
        // The first round of a link takes no measurements, and the store before it is left out;
        // those halfway and at the end of the round are still made.
        const bool isOfLink = *refined.link && round == 0;
        if (!isOfLink) store();
        // A status other than 0 means that there is nothing to convert with yet, so the colours
        // are printed as they are.
        const bool isPlain = refinement->InitConvert(0, 255) != 0;
        std::vector<Bytes> printed;
        // The whole sheet is converted before the first answer goes back. The store halfway
        // replaces the object by one on which InitConvert was not called.
        for (const auto& patch : chart)
          printed.push_back(isPlain ? InkBytes(DeviceOf(patch))
                                    : Convert(*refinement, InkBytes(DeviceOf(patch))));
        for (std::size_t i = 0; i < chart.size(); ++i) {
          const Device device = DeviceOf(chart[i]);
          answers.push_back(isOfLink ? refinement->GenerateForProcLink(device)
                                     : refinement->Generate(device, print.Measure(printed[i])));
          // With 16 patches this stops after the ninth, in the middle of a sheet.
          if (i == chart.size() / 2) store();
        }
        store();
        answers.push_back(refinement->Iterate(0));
        std::ranges::copy(refinement->GetIndicesToRefine(), std::back_inserter(answers));
      }
      EXPECT_EQ(refinement->Save("Press"), 0);
      auto files = TProcRefinement::ReadFiles(*GetLibrary(), "Press");
      // Clears the name for the second run, whose first stores would otherwise meet a refinement
      // that is further on.
      EXPECT_EQ(TProcRefinement::Remove(*GetLibrary(), "Press"), 0);
      return std::pair(answers, std::move(files));
    };
    const auto once = refine(Stored::once), always = refine(Stored::always);
    EXPECT_EQ(once.first, always.first);
    EXPECT_TRUE(once.second == always.second);
  }
}

TEST_F(ProcRefinement, IsNotReplacedByOneThatHasLess) {
  const Device colour{1, 0.5, 1, 1};
  // The second is a copy of the first before either has a process or colours, so they differ only
  // by the rounds that follow.
  TProcRefinement finished(GetLibrary(), {.inks = 4, .isGlobal = false}), begun(finished);
  for (TProcRefinement* const refinement : {&finished, &begun})
    ASSERT_EQ(refinement->InitForProfile(kPress, false, "", ""), 0);
  // Together with the two rounds below this makes three rounds for one colour.
  Begin(finished, {{0, 50, 0, 0}});
  PrintRounds(finished, 2);
  ASSERT_EQ(finished.Save("Press"), 0);
  const auto files = TProcRefinement::ReadFiles(*GetLibrary(), "Press");

  // One round only for the same colour, which is less than what is stored under that name.
  begun.Generate(colour, print_.Measure(colour));
  begun.Iterate(0);
  TProcRefinement tones(GetLibrary(), {.inks = 4, .toneTargets = std::vector<double>()});
  for (TProcRefinement* const other : {&begun, &tones}) {
    EXPECT_EQ(other->Save("Press"), -1);
    EXPECT_EQ(TProcRefinement::ReadFiles(*GetLibrary(), "Press"), files);
    // Under a free name the begun one is stored, so it was refused above for what it would replace
    // and not for its own state.
    EXPECT_EQ(other->Save("Other"), other == &tones ? -1 : 0) << "without curves there is nothing to store";
  }
  // With a second round it may replace the finished one, even though that has three.
  PrintRounds(begun, 1);
  EXPECT_EQ(begun.Save("Press"), 0);

  // Here the number of colours decides: this one has two, and the begun one with a single colour
  // is refused afterwards.
  TProcRefinement larger(GetLibrary(), {.inks = 4, .isGlobal = false});
  ASSERT_EQ(larger.InitForProfile(kPress, false, "", ""), 0);
  Begin(larger, {{0, 50, 0, 0}, {50, 0, 0, 0}});
  PrintRounds(larger, 2);
  EXPECT_EQ(larger.Save("Press"), 0);
  EXPECT_EQ(begun.Save("Press"), -1) << "it has fewer colours";
}

TEST_F(ProcRefinement, GoesOnWithNeighboursThatAStoredOneHasPrinted) {
  const Device colour{0.5, 0.6, 0.7, 1};
  TProcRefinement begun(GetLibrary(), {.inks = 4, .isGlobal = false});
  ASSERT_EQ(begun.InitForProfile(kPress, false, "", ""), 0);
  Begin(begun, {{50, 40, 30, 0}});
  PrintRounds(begun, 1);
  ASSERT_EQ(begun.Save("Press"), 0);
  // Edits the stored file into one whose last round waits for neighbours: the proofed value is
  // taken out and two grid points are put in, of which the first is the colour itself.
  const fs::path path = copy_.root / "w/procref/Press.procref";
  TopicText file = TopicText::Parse(ReadFile(path).value());
  RdbTopic& pair = *file.Find("Pair_0");
  ASSERT_TRUE(pair.Remove("Proofed_2"));
  pair.Set("NrGridPoints_2", "2");
  pair.Set("GridPoint_2_0", "0.5 0.6 0.7 1");
  pair.Set("GridPoint_2_1", "0.6 0.6 0.7 1");
  ASSERT_TRUE(SaveFile(path, file.Format("=\t")));

  const auto stored = TProcRefinement::Load(GetLibrary(), "Press");
  ASSERT_TRUE(stored);
  // The points to print come from the edited file; their measurements have to go back in the same
  // order.
  const auto grids = stored->GetGridPoints();
  ASSERT_EQ(grids.size(), 1u);
  std::vector<LabColour> labs;
  for (const Device& point : grids[0].points) labs.push_back(print_.Measure(point));
  ASSERT_EQ(labs.size(), 2u);
  // The answer 8 comes for a colour with neighbours still to be processed. ProcessGridPoint has to
  // follow it, and then no grid points are left.
  EXPECT_EQ(stored->Generate(colour, labs[0]), 8);
  EXPECT_GE(stored->ProcessGridPoint(colour, labs, 0), 0);
  EXPECT_THAT(stored->GetGridPoints(), testing::IsEmpty());
  stored->Iterate(0);
  PrintRounds(*stored, 2);
  EXPECT_LT(MeanDifference(*stored), 1.5);
}

// Colours stay what they were to become. Only the way there is told by the new process.
TEST_F(ProcRefinement, GoesOnWithAnotherProcessOfItsPress) {
  TProcRefinement refinement = Make();
  Begin(refinement, FullGrid(4, {0, 30, 60, 100}));
  PrintRounds(refinement, 2);
  const double before = MeanDifference(refinement);
  // The process is changed between two rounds, and the refinement keeps its pairs. The average may
  // end at most 10 percent above what it was.
  ASSERT_EQ(refinement.SetProfile("Sample press"), 0);
  PrintRounds(refinement, 1);
  EXPECT_LT(MeanDifference(refinement), 1.1 * before);
}

TEST_F(ProcRefinement, BeginsWithWhatTheOneBeforePrints) {
  const Patches chart = FullGrid(4, {0, 50, 100});
  TProcRefinement may = Make();
  Begin(may, chart);
  PrintRounds(may, 4);
  ASSERT_EQ(may.Save("May"), 0);

  TProcRefinement june(GetLibrary(), {.inks = 4, .previous = "May"});
  ASSERT_EQ(june.InitForProfile(kPress, false, "", ""), 0);
  // Stored before anything was measured, so that the later Save under this name meets a file that
  // has nothing but its link to May.
  ASSERT_EQ(june.Save("June"), 0);
  for (const TRefinementPair& pair : may.GetPairs())
    june.Generate(DeviceValues(pair.GetInput()), print_.Measure(pair.GetOutput()));
  ASSERT_EQ(june.GetPairs().size(), chart.size());
  // The first round of the new refinement has to carry the last outputs of the old one, not the
  // plain input, for each colour of the chart.
  for (std::size_t i = 0; i < chart.size(); ++i)
    EXPECT_EQ(june.GetPairs()[i].GetRounds().front().device, DeviceValues(may.GetPairs()[i].GetOutput()));
  EXPECT_EQ(june.Iterate(0), 0);
  EXPECT_EQ(june.Save("June"), 0) << "the stored one prints as May, and is the same";
  // It continues May, so it must not take that name.
  EXPECT_EQ(june.Save("May"), -1);
  TProcRefinement july(GetLibrary(), {.inks = 4, .previous = "unknown"});
  july.InitForProfile(kPress, false, "", "");
  EXPECT_EQ(july.Generate(Device{1, 1, 1, 1}, {95, 0, -2}), -2);
}

// However a host continues a refinement, the press never prints worse than it did.
TEST_F(ProcRefinement, GoesOnFromTheLastPrintOfTheOneBefore) {
  using enum TProcRefinement::PreviousCurves;
  constexpr const char* kMeasured = "Sample press";
  const auto process = GetLibrary()->GetProcFac()->MakeProc(kMeasured);
  std::vector<Bytes> chart;
  for (const auto& patch : FullGrid(4, {0, 50, 100})) chart.push_back(InkBytes(DeviceOf(patch)));

  // Leaves the choice of the earlier refinement and of its curves to the caller; all else is the
  // same in each case.
  const auto make = [&](std::string previous, TProcRefinement::PreviousCurves curves) {
    TProcRefinement refinement(GetLibrary(), {.inks = 4, .previous = std::move(previous)}, curves);
    EXPECT_EQ(refinement.InitForProfile(kMeasured, false, "", ""), 0);
    return refinement;
  };
  // How far the chart is off, and each colour goes back to the refinement.
  const auto print = [&](TProcRefinement& refinement) {
    // The chart is printed as a host would do it, through InitConvert if there is anything to
    // convert. The average is of this print, taken before Iterate corrects it.
    const bool isPlain = refinement.InitConvert(0, 255) != 0;
    double sum = 0;
    for (const Bytes& colour : chart) {
      const Bytes printed = isPlain ? colour : Convert(refinement, colour);
      LabColour wanted;
      process->ToLab(DeviceValues(colour), wanted, {});
      sum += Distance(print_.LabOf(printed), wanted);
      EXPECT_GE(refinement.Generate(DeviceValues(colour), print_.Measure(printed)), -3);
    }
    EXPECT_EQ(refinement.Iterate(1), 0);
    return sum / static_cast<double>(chart.size());
  };

  struct {
    bool hadCurves;
    double laterGain;  // of the press while the colours are refined
  } cases[] = {{false, 0.08}, {true, 0.08}, {true, 0.16}};
  for (const auto& [hadCurves, laterGain] : cases) {
    print_ = MakePrint("cmyk");
    TProcRefinement may = make("", ignored);
    if (hadCurves) {
      ASSERT_EQ(SetCurves(may), 0);
    }
    // Curves are made with a gain of 0.08, and in the last case the press has 0.16 by the time
    // colours are refined, so the curves no longer fit it.
    print_ = {Press("cmyk", {.gain = laterGain, .density = 0.95}), Scatter::usual};
    double last = 0;
    for (int round = 0; round < 4; ++round) last = print(may);
    ASSERT_EQ(may.Save("May"), 0);
    // Curves can be set anew only where there were some; colours that were refined without them
    // stand in the way.
    EXPECT_EQ(SetCurves(may), hadCurves ? 0 : -1);

    for (const auto curves : {ignored, taken})
      for (const bool getsCurves : {false, true}) {
        SCOPED_TRACE(testing::Message() << hadCurves << laterGain << (curves == taken) << getsCurves);
        TProcRefinement june = make("May", curves);
        if (getsCurves) {
          EXPECT_EQ(SetCurves(june), hadCurves ? 0 : -1);
        }
        ASSERT_EQ(june.Save("June"), 0);
        // Printed through a loaded copy, since print also measures and iterates, and june itself
        // has to begin its first round below.
        EXPECT_LT(print(*TProcRefinement::Load(GetLibrary(), "June")), last + 0.2) << "stored at once";
        // The margin of 0.2 is counted from the fourth print of May in each round, so the later
        // rounds may not drift away either.
        for (int round = 0; round < 3; ++round) EXPECT_LT(print(june), last + 0.2) << "round " << round;
        EXPECT_EQ(june.GetTones().IsEmpty(), !hadCurves) << "colours between those of the chart need them";
      }
  }
}

TEST_F(ProcRefinement, FollowsANewProfileOfItsPressWhenAnotherOneContinuesIt) {
  // Puts another process under the name Press and replaces the one that is there, while
  // refinements keep referring to the name.
  const auto profile = [&](const char* as) { ASSERT_EQ(TQorDB_ProcCopy(opened_, as, "Press", true), 0); };
  const auto make = [&](std::string previous) {
    TProcRefinement refinement(GetLibrary(), {.inks = 4, .previous = std::move(previous)});
    EXPECT_EQ(refinement.InitForProfile("Press", false, "", ""), 0);
    return refinement;
  };
  profile("crom_offs");
  TProcRefinement may = make("");
  Begin(may, FullGrid(4, {0, 50, 100}));
  PrintRounds(may, 3);
  ASSERT_EQ(may.Save("May"), 0);

  profile("Sample press");
  TProcRefinement june = make("May");
  // The new refinement gets the colours in the order of the old one, which lets the loop below
  // compare both by index.
  for (const TRefinementPair& pair : may.GetPairs())
    june.Generate(DeviceValues(pair.GetInput()), print_.Measure(pair.GetOutput()));
  double before = 0;
  // Prints of May are held against the targets of june, which come from the new profile. This is
  // how far off the press is before it follows that profile.
  for (std::size_t i = 0; i < may.GetPairs().size(); ++i)
    before += Distance(print_.LabOf(may.GetPairs()[i].GetOutput()), june.GetPairs()[i].GetTarget()) /
              static_cast<double>(may.GetPairs().size());
  june.Iterate(0);
  PrintRounds(june, 3);
  EXPECT_LT(MeanDifference(june), before / 3) << before;
}

TEST_F(ProcRefinement, CorrectsAProoferBehindALink) {
  const auto processes = GetLibrary()->GetProcFac();
  const auto links = GetLibrary()->GetProcLinkFac();
  const char* const proofer = "Uncoated press.icc";
  const auto link = links->MakeProcLink("dorvu", processes->MakeProc("crom_offs"),
                                        processes->MakeProc(proofer), TQor::ProcLinkPar());
  link->SetName("Proof");
  ASSERT_EQ(links->SaveProcLinkInDB(link), 0);

  // Far from its profile on purpose, with much gain, darker paper and thin inks, so that a fall to
  // a third is a real test.
  print_ = MeasuredPrint(Press("cmyk", {.gain = 0.24, .paper = 0.85, .density = 0.7}), Scatter::usual);
  TProcRefinement refinement(GetLibrary(), {.inks = 4, .isGlobal = false});
  // An unknown link is refused, and the same object can still be set up with a known one.
  EXPECT_EQ(refinement.InitForProfile(proofer, false, "unknown", ""), -1);
  ASSERT_EQ(refinement.InitForProfile(proofer, false, "Proof", ""), 0);
  // No Lab is given, because the first round of a link goes without measurements; after it,
  // Iterate counts one iteration all the same.
  for (const auto& patch : FullGrid(4, {0, 30, 60})) refinement.GenerateForProcLink(DeviceOf(patch));
  EXPECT_GT(refinement.GetPairs().size(), 60u);
  EXPECT_EQ(refinement.Iterate(0), 0);
  EXPECT_EQ(refinement.GetIteration(), 1);
  const double before = MeanDifference(refinement);
  PrintRounds(refinement, 4);
  EXPECT_LT(MeanDifference(refinement), before / 3) << before;
}

// Paper differs from lot to lot.
TEST_F(ProcRefinement, LeavesWhitePaperAndSolidBlackOfAPressAlone) {
  const Patches chart = FullGrid(4, {0, 50, 100});
  for (const Press::Settings& today :
       {Press::Settings{.paper = 0.96, .density = 1.1}, {.paper = 1.03, .density = 0.9}}) {
    print_ = {Press("cmyk", today), Scatter::usual};
    TProcRefinement refinement = Make();
    Begin(refinement, chart);
    PrintRounds(refinement, 1);
    // Convert relies on this call, and 0 shows that there is a correction, without which unchanged
    // bytes would prove nothing.
    ASSERT_EQ(refinement.InitConvert(0, 255), 0);
    for (const Bytes& kept : {Bytes{0, 0, 0, 0}, Bytes{0, 0, 0, 255}})
      EXPECT_EQ(Convert(refinement, kept), kept) << "on paper of " << today.paper;
  }
}

// Hosts print again until nothing is left.
// It decides nothing, and its row can be measured again.
TEST_F(ProcRefinement, NamesAMisreadPatch) {
  // Counts from 0, while the message counts rows from 1 and so names row 41.
  constexpr int kMisread = 40;
  const Patches chart = FullGrid(4, {0, 33, 67, 100});
  // The run without a misread patch shows that the message does not come from the usual scatter.
  for (const bool isRight : {true, false}) {
    TProcRefinement refinement = Make();
    for (int row = 0; row < std::ssize(chart); ++row) {
      const Device device = DeviceOf(chart[row]);
      refinement.Generate(device, isRight || row != kMisread ? print_.Measure(device) : LabColour{});
    }
    // Drops what was said before, so that only the messages of Iterate are looked at.
    TakeMessages();
    EXPECT_EQ(refinement.Iterate(0), 0);
    const auto messages = TakeMessages();
    EXPECT_EQ(messages.empty(), isRight);
    if (!messages.empty()) {
      EXPECT_THAT(messages.back().text, testing::HasSubstr("Row 41 contradicts"));
    }
  }
}

// On grey board all colours would be off by much, and every answer 0.
TEST_F(ProcRefinement, TakesLabsOnlyByTheWhiteThatItWasMadeFor) {
  const Patches chart = FullGrid(4, {0, 50, 100});
  const auto process = GetLibrary()->GetProcFac()->MakeProc(kPress);
  for (const bool isRelative : {false, true})
    for (const auto intent : {TQor::RenderingIntent::Absolute, TQor::RenderingIntent::Relative}) {
      // Two of the four combinations fit: relative Labs for a relative refinement and absolute
      // ones for an absolute.
      const bool isRight = isRelative == (intent == TQor::RenderingIntent::Relative);
      TProcRefinement refinement(GetLibrary(), {.inks = 4});
      ASSERT_EQ(refinement.InitForProfile(kPress, isRelative, "", ""), 0);
      for (const auto& patch : chart) {
        LabColour lab;
        // The Labs come from the process itself, so the white that they refer to is the only thing
        // that can be wrong.
        ASSERT_EQ(process->ToLab(DeviceOf(patch), lab, {.intent = intent}), 0);
        refinement.Generate(DeviceOf(patch), lab);
      }
      TakeMessages();
      // The wrong white is noticed for the round as a whole, once all its colours are known, and
      // not by Generate.
      EXPECT_EQ(refinement.Iterate(0), isRight ? 0 : -1);
      if (!isRight) {
        EXPECT_THAT(TakeMessages().back().text, testing::HasSubstr("relative to the paper"));
      }
    }
}

// Also of a few colours, until it was measured so again.
TEST_F(ProcRefinement, PrintsAColourAsBeforeWhenItsPatchWasMisread) {
  constexpr std::size_t kMisread = 3;
  TProcRefinement refinement(GetLibrary(), {.inks = 4, .isGlobal = false});
  ASSERT_EQ(refinement.InitForProfile(kPress, false, "", ""), 0);
  const Patches chart = AnyPatches("cmyk", 10, 200);
  const auto measure = [&](bool isMisread) {
    for (std::size_t i = 0; i < chart.size(); ++i) {
      // Goes through bytes and back, so that the device value is one that the bytes of a pair can
      // hold exactly.
      const Device device = DeviceValues(InkBytes(DeviceOf(chart[i])));
      refinement.Generate(device, isMisread && i == kMisread ? LabColour{} : print_.Measure(device));
    }
    TakeMessages();
    EXPECT_EQ(refinement.Iterate(0), 0);
  };
  // A function and not a reference, so that the pair is looked up anew after each Iterate.
  const auto& pair = [&]() -> const TRefinementPair& { return refinement.GetPairs()[kMisread]; };
  measure(true);
  EXPECT_THAT(TakeMessages().back().text, testing::HasSubstr("Row 4 contradicts"));
  // An output equal to the input means that the misread patch has led to no correction; after a
  // proper measurement there has to be one.
  EXPECT_EQ(pair().GetOutput(), pair().GetInput());
  measure(false);
  EXPECT_THAT(TakeMessages(), testing::IsEmpty());
  EXPECT_NE(pair().GetOutput(), pair().GetInput());
}

TEST_F(ProcRefinement, EndsWhenAllColoursAreOnTarget) {
  TProcRefinement refinement = Make();
  const auto process = GetLibrary()->GetProcFac()->MakeProc(kPress);
  for (const auto& patch : FullGrid(4, {0, 50, 100})) {
    LabColour lab;
    // The wanted Labs are handed in as measurements, so each difference is 0 and nothing is left
    // to refine, even before the round is closed.
    ASSERT_EQ(process->ToLab(DeviceOf(patch), lab, {.intent = TQor::RenderingIntent::Absolute}), 0);
    refinement.Generate(DeviceOf(patch), lab);
  }
  EXPECT_THAT(refinement.GetIndicesToRefine(), testing::IsEmpty());
  ASSERT_EQ(refinement.Iterate(0), 0);
  EXPECT_THAT(refinement.GetIndicesToRefine(), testing::IsEmpty());
}

TEST_F(ProcRefinement, EndsThoughMeasurementsAreNoisy) {
  MeasuredPrint press(Press("cmyk", {.gain = 0.14, .density = 1.06}), Scatter::usual);
  TProcRefinement refinement = Make();
  const Patches chart = FullGrid(4, {0, 50, 100});
  int rounds = 0;
  // Stops after 15 rounds at the latest, so a refinement that chases the noise fails the test
  // instead of running forever.
  for (bool goesOn = true; goesOn && rounds < 15; ++rounds) {
    for (const auto& patch : chart) {
      // Before the first measurement a colour has no pair, the index is negative, and the colour
      // is printed as it is. Later its output is printed.
      const int pair = refinement.FindPair(DeviceOf(patch));
      refinement.Generate(DeviceOf(patch), press.Measure(pair < 0 ? InkBytes(DeviceOf(patch))
                                                                  : refinement.GetPairs()[pair].GetOutput()));
    }
    ASSERT_EQ(refinement.Iterate(0), 0);
    goesOn = !refinement.GetIndicesToRefine().empty();
  }
  EXPECT_LT(rounds, 15);
}

TEST_F(ProcRefinement, AnswersWhatWasDecided) {
  constexpr LabColour kGrey{50, 0, 0};
  const Device device{1, 0.5, 1, 1}, other{0.5, 1, 1, 1};
  TProcRefinement refinement(GetLibrary(), {.inks = 4, .isGlobal = false});
  ASSERT_EQ(refinement.InitForProfile(kPress, false, "", ""), 0);
  // A measurement that is not a number is refused and leaves no trace: the proper one after it is
  // taken as the first.
  EXPECT_EQ(refinement.Generate(device, {50, NAN, 0}), -4);
  EXPECT_EQ(refinement.Generate(device, print_.Measure(device)), 3);
  // A colour can be measured once in a round; the second time gives -5, until Iterate begins the
  // next round.
  EXPECT_EQ(refinement.Generate(device, kGrey), -5);
  refinement.Iterate(1);
  // A colour that was not in the first round cannot be added in a later one.
  EXPECT_EQ(refinement.Generate(other, kGrey), -4);
  EXPECT_EQ(refinement.ProcessGridPoint(other, {}, 0), -2);
  EXPECT_EQ(refinement.ProcessGridPoint(device, {}, 0), -2) << "it has no neighbours";
  EXPECT_EQ(refinement.GenerateForProcLink(device), -2);
  EXPECT_THAT(refinement.GetIndicesToRefine(), ElementsAre(0));
  EXPECT_NE(refinement.Generate(device, print_.Measure(device)), -5) << "the next round has begun";
  refinement.Iterate(1);
  // The difference to grey decides between the two answers. Either way the colour counts as
  // measured, as the next call shows.
  EXPECT_THAT(refinement.Finalize(device, kGrey), AnyOf(4, 7));
  EXPECT_EQ(refinement.Finalize(device, kGrey), -5);
  ASSERT_EQ(refinement.Save("Press"), 0);
  const auto reopened = TProcRefinement::Load(GetLibrary(), "Press");
  ASSERT_TRUE(reopened);
  // The loaded refinement takes one more measurement of the colour and then answers -5 again, as
  // within a round.
  EXPECT_NE(reopened->Generate(device, print_.Measure(device)), -5) << "it was printed again later";
  EXPECT_EQ(reopened->Generate(device, kGrey), -5);

  // A refinement of tones only takes neither a profile nor colours, and answers -1 to both.
  TProcRefinement tones(GetLibrary(), {.inks = 4, .toneTargets = std::vector<double>()});
  EXPECT_EQ(tones.InitForProfile(kPress, false, "", ""), -1);
  EXPECT_EQ(tones.Generate(device, kGrey), -1);
  TProcRefinement withoutProcess(GetLibrary(), {.inks = 4});
  // An unknown profile is no error here, but colours are refused until SetProfile names a process
  // with the right number of inks.
  EXPECT_EQ(withoutProcess.InitForProfile("unknown", false, "", ""), 0);
  EXPECT_EQ(withoutProcess.Generate(device, kGrey), -1);
  EXPECT_EQ(withoutProcess.SetProfile("Seven inks.icc"), -1);
  EXPECT_EQ(withoutProcess.SetProfile(kPress), 0);
  EXPECT_GT(withoutProcess.Generate(device, kGrey), -4);
}

TEST_F(ProcRefinement, WritesALogOfEachRoundInsideTheFolder) {
  const fs::path logs = copy_.root / "logs";
  fs::create_directories(logs / "job");
  // Set for the class and not for an object, so it holds for all the refinements below.
  ASSERT_EQ(TProcRefinement::SetLogPath(logs), 0);
  EXPECT_EQ(TProcRefinement::SetLogPath({}), -1);
  const struct {
    const char *name, *folder;
    std::vector<const char*> files;
  } cases[] = {{"Press", "", {"Press Cycle 0.txt", "Press Cycle 2.txt"}},
               {"Press", "job", {"job/Press Cycle 0.txt", "job/Press Cycle 2.txt"}},
               {"", "job", {}},
               {"../Press", "job", {}},
               {"Press", "..", {}}};
  std::size_t expected = 2;  // the folders
  for (const auto& [name, folder, files] : cases) {
    TProcRefinement refinement(GetLibrary(), {.inks = 4, .logSubFolder = folder, .isGlobal = false});
    refinement.InitForProfile(kPress, false, "", name);
    // Device values 1 0 1 1 appear in the log as the bytes 0 255 0 0.
    refinement.Generate({{1, 0, 1, 1}}, {48, 75, -4});
    refinement.Iterate(0);
    refinement.Iterate(1);
    for (const char* const file : files)
      EXPECT_THAT(ReadFile(logs / file).value_or(""), testing::StartsWith("   1 -   0 255   0   0  - "))
          << file;
    expected += files.size();
  }
  // The iterator does not visit the log folder itself, hence the 1. With two folders and four
  // files both sides are 6, so a file in a wrong place inside the folder would show.
  EXPECT_EQ(std::distance(fs::recursive_directory_iterator(logs), fs::recursive_directory_iterator()) + 1,
            expected);
}

// What a base chart has lies before the colours that a host counts.
TEST_F(ProcRefinement, CountsColoursAfterThoseOfTheBaseChart) {
  TProcRefinement refinement(GetLibrary(), {.inks = 7, .inkSet = TQor::InkSet::CMYKOGV});
  refinement.InitForProfile("Seven inks.icc", false, "", "");
  const std::string_view order = "cmykvgo";
  // The columns are in the order of the press, with violet before green and orange, while the
  // refinement counts them as cmykogv.
  const TCgats chart =
      TCgats::FromText(WriteFile(Measure(Press(order), ExtendedChart(order)), {.inks = order}));
  const Device device{0.5, 0.5, 1, 1, 1, 1, 1};
  // The host's colour is taken before the base chart is set, and still lies behind the chart's
  // pairs afterwards.
  refinement.Generate(device, Press("cmykogv", {.gain = 0.08}).Lab(device));
  EXPECT_EQ(refinement.SetBaseChart(chart, 800), 0);
  EXPECT_EQ(refinement.SetBaseChart(chart, 800), -1);
  const auto base = refinement.GetBaseChart();
  EXPECT_THAT(base->GetNrSamples(), testing::AllOf(testing::Gt(600), testing::Lt(800)));
  // The coordinates are read as cmykogv; if the columns had not been sorted, orange and violet
  // would be swapped and the Labs would not agree within 0.5.
  for (int i = 0; i < base->GetNrSamples(); ++i)
    EXPECT_THAT(base->GetLab(i), testing::Pointwise(testing::DoubleNear(0.5),
                                                    Press("cmykogv").Lab(DeviceOf(base->GetCoordinates(i)))))
        << "the columns are in the order of the press";
  EXPECT_GT(refinement.GetPairs().size(), 1u);
  EXPECT_EQ(refinement.GetPairs().front().GetAction(), RefinementAction::Eclipsed);
  // Index 0 is the first colour of the host, although the first entry of GetPairs belongs to the
  // base chart.
  EXPECT_THAT(refinement.GetIndicesToRefine(), ElementsAre(0));
}

}  // namespace
