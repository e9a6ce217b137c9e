/*
 * Checks what a strategy says about converting, and then whether that is true. NeedsConvert judges
 * a list of inks from the settings alone, while SampleNeedsConvert and InitGetUseCurves speak of
 * the job last given to InitConvert. Two tests go through fixed settings with known answers. The
 * largest one lets MakeAnyJob draw jobs from a seeded Dice, converts pixels with them and compares
 * the result with what the strategy foretold.
 */
#include <gtest/gtest.h>

#include <random>

#include "devicelink/tproc_link_refinement.h"
#include "strategy/strategies.h"

using enum TQor::ColTransfNeedsConvert;

TEST(NeedsConvert, UnlessInksPassAsTheyAre) {
  const StrategyLibrary library;
  const InkHandle cyan = library.Ink("process", "Cyan"), black = library.Ink("process", "Black"),
                  brick = library.Ink("pms1000c", "Brick");
  // The press has both inks of the first list but not Brick. Without further settings the answers
  // are therefore None and Some, and each row shows how a setting moves them.
  const std::vector<InkHandle> process{cyan, black}, mixed{cyan, brick};
  const struct {
    const char* why;
    std::function<void(TColTransf&)> set;
    TQor::ColTransfNeedsConvert process, mixed;
    // Empty unless a row needs it. In the last row the first channel, cyan, is not to be used:
    // black still passes in the first list, while neither cyan nor Brick does in the second.
    std::vector<bool> mask{};
  } cases[] = {
      {"process inks stay", [](TColTransf&) {}, None, Some},
      {"extra inks stay",
       [](TColTransf& s) {
         s.AddExtraOutputInk({"pms1000c", "Brick"});
       },
       None, None},
      {"the paper is printed", [](TColTransf& s) { s.SetRenderingIntent(TQor::RenderingIntent::Absolute); },
       All, All},
      {"another substrate", [](TColTransf& s) { s.SetOverruleSubstrateColor("pms1000c", "Sand"); }, All, All},
      {"an ink is mapped",
       [](TColTransf& s) {
         // Black no longer passes but cyan does, hence Some for the first list. The second has no
         // black and owes its Some to Brick.
         s.AddInkMapping({{"process", "Black"}, {"goec", "Plum"}});
       },
       Some, Some},
      {"a mapping leads nowhere",
       [](TColTransf& s) {
         // A mapping counts here even if the ink it leads to cannot be found.
         s.AddInkMapping({{"process", "Black"}, {"goec", "Gone"}});
       },
       Some, Some},
      {"dot gain of all", [](TColTransf& s) { s.SetDefaultDGC("gain15"); }, All, All},
      {"dot gain of an ink",
       [](TColTransf& s) {
         // Cyan now has to be converted in both lists; together with Brick, that is all of the
         // second.
         s.SetInkBasedDGC({"process", "Cyan"}, "gain15");
       },
       Some, All},
      {"no dot gain of an ink",
       [](TColTransf& s) {
         // An empty curve name means no curve, so the answers are those without any setting.
         s.SetInkBasedDGC({"process", "Cyan"}, "");
       },
       None, Some},
      {"a printed ink is tuned",
       [](TColTransf& s) {
         // Yellow is in neither list, but it is a channel of the press, and a curve on one of
         // those affects every ink.
         s.SetTuningCurve({"process", "Yellow"}, "gain15");
       },
       All, All},
      {"another ink is tuned",
       [](TColTransf& s) {
         // This ink is no channel of the press, so its curve changes nothing here.
         s.SetTuningCurve({"goec", "Plum"}, "gain15");
       },
       None, Some},
      {"an ink is left free",
       [](TColTransf& s) {
         s.SetInksForMC({{"process", "Black"}}, {}, {});
       },
       Some, Some},
      {"there can be too much ink", [](TColTransf& s) { s.SetMaxCoverage(150); }, All, All},
      {"the job leaves an ink free", [](TColTransf&) {}, Some, All, {false, true, true, true}},
  };
  for (const auto& [why, set, ofProcess, ofMixed, mask] : cases) {
    // Source and destination have to be the same press for inks to pass at all; the check after
    // the loop shows that another destination makes it All.
    const auto strategy = library.New(kCoated, kCoated);
    set(*strategy);
    EXPECT_EQ(strategy->NeedsConvert(process, mask), ofProcess) << why;
    EXPECT_EQ(strategy->NeedsConvert(mixed, mask), ofMixed) << why;
    // Without inks there is nothing to convert, unless the absolute intent has the paper itself
    // printed.
    EXPECT_EQ(strategy->NeedsConvert({}, mask),
              strategy->GetIntent() == TQor::RenderingIntent::Absolute ? All : None);
  }
  const auto other = library.New(kCoated, kUncoated);
  EXPECT_EQ(other->NeedsConvert(process, {}), All);
}

TEST(NeedsConvert, WhereASampleHasSuchAnInk) {
  const StrategyLibrary library;
  const auto strategy = library.New(kCoated, kCoated);
  // Samples follow the order of the job's inks. The smallest amount of Brick must count, while
  // full cyan without Brick passes.
  const int spot[] = {0, 1}, process[] = {255, 0};
  EXPECT_FALSE(strategy->SampleNeedsConvert(spot)) << "without a job";
  const ConversionRequest job{.inks = {library.Ink("process", "Cyan"), library.Ink("pms1000c", "Brick")}};
  ASSERT_EQ(strategy->InitConvert(job), 0);
  EXPECT_TRUE(strategy->SampleNeedsConvert(spot));
  EXPECT_FALSE(strategy->SampleNeedsConvert(process));

  const auto limited = library.New(kCoated, kCoated);
  limited->SetMaxCoverage(150);
  ASSERT_EQ(limited->InitConvert({.inks = {library.Ink("process", "Cyan"), library.Ink("process", "Black")}}),
            0);
  // With 255 as solid this makes 78 + 100 = 178 percent, above the limit of 150. The other sample
  // stays at 100.
  const int both[] = {200, 255};
  EXPECT_TRUE(limited->SampleNeedsConvert(both)) << "more ink than may be";
  EXPECT_FALSE(limited->SampleNeedsConvert(process));

  strategy->SetRenderingIntent(TQor::RenderingIntent::Absolute);
  // A changed setting takes effect for samples with the next InitConvert, not in the middle of a
  // job.
  EXPECT_FALSE(strategy->SampleNeedsConvert(process)) << "as the job began";
  ASSERT_EQ(strategy->InitConvert(job), 0);
  EXPECT_TRUE(strategy->SampleNeedsConvert(process));
}

// ---- whatever a strategy is set to ----

class Dice {
 public:
  // The same seed gives the same throws, so a failing job can be made again from its number.
  explicit Dice(unsigned seed) : random_(seed) {}
  // Gives 0 to count - 1. The count must be above zero, as it is the divisor.
  int operator()(int count) { return static_cast<int>(random_() % count); }

 private:
  std::mt19937 random_;
};

// The test saves the refinement under this name before it makes jobs; MakeAnyJob merely refers to
// it.
constexpr const char* kLighter = "Lighter";

// The request holds inks chosen for this very strategy, so the two belong together. The name
// collects each setting as it is made and is shown when a check fails.
struct AnyJob {
  std::shared_ptr<TColTransf> strategy;
  ConversionRequest request;
  std::string name;
};

// Of all process inks and some spot inks. Many of them change only a little of what passes.
AnyJob MakeAnyJob(const StrategyLibrary& library, Dice& any) {
  using Option = TQor::ColTransfInkOption;
  // Three of the four entries keep the same press on both sides, which leaves inks a chance to
  // pass unchanged; with another destination everything converts.
  constexpr std::pair<const char*, const char*> kPresses[] = {
      {kCoated, kCoated}, {kCoated, kCoated}, {kSevenInks, kSevenInks}, {kCoated, kUncoated}};
  constexpr TQor::ColTransfType kKinds[] = {TQor::ColTransfType::Classic, TQor::ColTransfType::Orlend,
                                            TQor::ColTransfType::Digital, TQor::ColTransfType::Proof};
  // Each throw moves the dice on, so adding, dropping or moving one changes what every seed gives
  // from there on.
  const auto& [source, destination] = kPresses[any(4)];
  const int kind = any(4);
  AnyJob job{library.New(source, destination, kKinds[kind]), {.inks = {}, .makesTables = false}, {}};
  TColTransf& strategy = *job.strategy;
  job.name = std::string(source) + " to " + destination + ", kind " + std::to_string(kind + 1);

  auto& inks = job.request.inks;
  inks = strategy.LoadSrcProc()->GetInks();
  // Each gets in with a chance of one in three, at any place including the end, so spot inks also
  // stand between process inks. Green is a channel of the seven-ink press and may then be in the
  // job twice.
  for (const auto& [book, ink] :
       {std::pair("pms1000c", "Brick"), {"pms1000c", "Moss"}, {"ClassicColors", "Green"}})
    if (any(3) == 0)
      inks.insert(inks.begin() + any(static_cast<int>(inks.size()) + 1), library.Ink(book, ink));
  const auto set = [&](const TQor::InkInfo& ink, const char* what) {
    job.name += ", " + ink.GetInkName() + " " + what;
  };
  // By reference, since an ink with another opacity has to replace the one in the request.
  for (InkHandle& ink : inks) {
    const TQor::InkInfo info = ink->GetInkInfo();
    const bool isSpot = !strategy.InkIsProcessInk(info);
    if (isSpot && any(2) == 0) {
      ink = library.Get()->GetInkDatabase()->NewChangedOpacity(*ink, 0.9);
      set(info, "opaque");
    }
    // A spot ink is left out in 1 of 8 cases, kept in 5 and left as it is in 2. For a process ink
    // it is 1, 1 and 23 of 25, so that most of them can pass.
    const int option = any(isSpot ? 8 : 25);
    if (option == 0) {
      strategy.AdvItemAdd(-1, {.ink = info}, Option::DoNotProof);
      set(info, "left out");
    } else if (option == 1 || (isSpot && option < 6)) {
      strategy.AdvItemAdd(-1, {.ink = info}, Option::KeepInOutput);
      set(info, "kept");
      // A kept process ink may stand beside the channel that the press has of it. Taking the extra
      // ink away again in half of the cases covers the job with just one such channel.
      if (!isSpot && any(2)) {
        strategy.RemoveExtraOutputInk(info);
        job.name += " with its like";
      }
    }
    if (any(20) == 0) {
      strategy.SetInkBasedDGC(info, any(2) ? "gain15" : "");
      set(info, "with dot gain or none");
    }
    if (any(20) == 0) {
      strategy.SetTuningCurve(info, "gain15");
      set(info, "tuned");
    }
  }
  if (any(4) == 0) {
    strategy.SetProcLinkRefinementFile(kLighter);
    strategy.SetProcLinkRefinementSpotColors(any(2));
    job.name += ", refined";
  }
  if (any(12) == 0) {
    strategy.SetDefaultDGC("gain15");
    job.name += ", dot gain";
  }
  if (any(12) == 0) {
    strategy.AddInkMapping({{"process", "Black"}, {"pms1000c", "Moss"}});
    job.name += ", Moss for black";
  }
  if (any(12) == 0) {
    strategy.SetMaxCoverage(250);
    job.name += ", at most 250 %";
  }
  if (any(6) == 0) {
    // One value for each ink, so this has to come after the last ink is inserted.
    job.request.opacities.assign(inks.size(), 0.5);
    job.name += ", all opaque for the host";
  }
  return job;
}

// Takes the printed pixels as the truth. Per job, NeedsConvert must agree with whether any pixel
// changed; per pixel, SampleNeedsConvert must announce each change, and ink may fall only on
// channels reported as used.
TEST(NeedsConvert, TellsWhetherAPageChanges) {
  const StrategyLibrary library;
  const std::vector<int> corrections(4 * TProcLinkRefinement::kRegions, -20);
  ASSERT_EQ(library.Get()->GetProcLinkRefinementFactory()->Save(
                *TProcLinkRefinement::Make(TQor::InkSet::CMYK, corrections), kLighter),
            0);
  constexpr int kJobs = 120, kPixels = 60;
  int unchanged = 0;
  for (int number = 0; number < kJobs; ++number) {
    // The job and then its pixels are drawn from these dice, so the number in the trace is enough
    // to repeat both.
    Dice any(number);
    const auto [strategy, request, name] = MakeAnyJob(library, any);
    SCOPED_TRACE(std::to_string(number) + ": " + name);
    // Asked before InitConvert, so the answer rests on the settings and the inks alone.
    const auto needs = strategy->NeedsConvert(request.inks, {});
    ASSERT_EQ(strategy->InitConvert(request), 0) << strategy->GetError().text;
    const auto channels =
        strategy->GetNamesOfOutputInks(TColTransf::Channels::all, TColTransf::McInks::included);
    const auto used =
        strategy->GetNamesOfOutputInks(TColTransf::Channels::used, TColTransf::McInks::included);
    bool changes = false;
    for (int pixel = 0; pixel < kPixels; ++pixel) {
      std::vector<std::uint8_t> page, printed(channels.size()), passed(channels.size());
      // An ink without a channel has no place in passed. Any amount of it is lost in print and
      // counts as a change.
      bool isDropped = false;
      for (const InkHandle& ink : request.inks) {
        // The first pixel is solid in all inks. After that an ink is solid in about 1 of 4 cases,
        // absent in 3 of 8 and anything in the rest, so inks also occur alone and in small
        // amounts.
        page.push_back(static_cast<std::uint8_t>(pixel == 0 || any(4) == 0 ? 255 : any(2) * any(256)));
        // An ink that the press has, too, may be kept beside that.
        const auto own = std::find(channels.rbegin(), channels.rend(), ink->GetInkInfo());
        // The search runs from the end and finds the last channel of that ink. The subtraction
        // turns the reverse position into an index: a hit at the very end of six channels gives 6
        // - 1 = 5.
        if (own != channels.rend())
          passed[channels.rend() - own - 1] = page.back();
        else
          isDropped |= page.back() > 0;
      }
      ASSERT_EQ(strategy->ConvertAligned(page.data(), printed.data(), 1), 0);
      const bool isChanged = isDropped || printed != passed;
      changes |= isChanged;
      // Channels are looked up by their ink, so two channels of one ink count as used together.
      for (std::size_t channel = 0; channel < channels.size(); ++channel)
        EXPECT_TRUE(printed[channel] == 0 || std::ranges::count(used, channels[channel]) > 0)
            << channels[channel].GetInkName() << " is used";
      const std::vector<int> sample(page.begin(), page.end());
      // Holds in one direction: a changed sample must be announced, but an announced one may still
      // print as it was.
      EXPECT_FALSE(isChanged && !strategy->SampleNeedsConvert(sample.data()))
          << testing::PrintToString(sample) << " prints " << testing::PrintToString(printed);
    }
    // Only the job itself knows what the host tells of its inks.
    if (request.opacities.empty()) {
      // Here both directions count: None for a job that changes some pixel is as wrong as a
      // conversion foretold for a job that changes none.
      EXPECT_EQ(needs != None, changes);
    }
    unchanged += !changes;
  }
  // If nearly all jobs changed something, the answer None would hardly be tested; more than 10 of
  // the 120 must pass untouched.
  EXPECT_GT(unchanged, 10) << "of the jobs";
}

TEST(InitGetUseCurves, TellsOfThoseOfTheJob) {
  const StrategyLibrary library;
  const ConversionRequest job{.inks = {library.Ink("process", "Cyan")}};
  const struct {
    const char* why;
    std::function<void(TColTransf&)> set;
    bool uses;
  } cases[] = {
      {"none", [](TColTransf&) {}, false},
      {"dot gain", [](TColTransf& s) { s.SetDefaultDGC("gain15"); }, true},
      {"tuning",
       [](TColTransf& s) {
         s.SetTuningCurve({"process", "Cyan"}, "gain15");
       },
       true},
      {"tuning of no ink here",
       [](TColTransf& s) {
         s.SetTuningCurve({"goec", "Moss"}, "gain15");
       },
       false},
  };
  for (const auto& [why, set, uses] : cases) {
    const auto strategy = library.New(kCoated, kCoated);
    set(*strategy);
    // Even with a curve set the answer is no until a job has begun.
    EXPECT_FALSE(strategy->InitGetUseCurves()) << why;
    ASSERT_EQ(strategy->InitConvert(job), 0) << why;
    EXPECT_EQ(strategy->InitGetUseCurves(), uses) << why;
  }
}
