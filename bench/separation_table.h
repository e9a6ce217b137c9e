/*
 * Measures how closely and how smoothly a press finds inks for colours it can print itself.
 * ExamineAll forks a program for each core it may use; these take press numbers from a shared
 * counter, run an Examination and leave a plain Result in shared memory, which the parent gathers
 * for ShowResults. An Examination rolls patches, turns them into Lab, asks the press for these
 * colours and compares what it then prints. Its steps share one set of dice, so their order
 * decides what is rolled. Device values run from 0, full ink, to 1, bare paper. ShowPress and
 * ShowJumpsOfPress list single cases of one press.
 */
#pragma once

#include <sched.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <ctime>
#include <functional>
#include <new>
#include <optional>

#include "devicelink/tproc_link.h"
#include "devicelink/tproc_link_fac.h"
#include "measure.h"
#include "process/tprocfac.h"
#include "random_presses.h"
#include "support/sample_library.h"

// What becomes of colours that random presses print themselves.

namespace separation_table {

using Values = std::vector<double>;

constexpr int kColours = 250, kWays = 5, kWaysAlone = 25;
constexpr double kStep = 0.25;    // Lab, between neighbours on a way
// Change of one device value between two neighbours: from 0.50 to 0.63 is a jump, from 0.50 to
// 0.60 is none.
constexpr double kJump = 0.12;    // of a plate
// An ink counts when its device value is below 0.98.
constexpr double kPrints = 0.02;  // less of an ink doesn't count
constexpr int kLimit = 280;       // percent
// Images take longer than everything else: every so many presses print some.
constexpr int kPressesWithoutImages = 5, kPixels = 4000, kPixelsForSpeed = 1'000'000;
// Where each ink of a page changes by a byte at most, from one pixel to the next.
constexpr int kGradients = 50, kPixelsOfGradient = 256, kRange = 100;
// Of presses with vivid inks, from any colour to any other one, for each way to make black.
constexpr int kVignettes = 100;
// Compared with bytes of printed pages, so 50 is about a fifth of the full range.
constexpr int kLargeJump = 50, kSmallJump = 25;  // of 255
constexpr std::array kWaysOfBlack{std::pair(TQor::BlackGeneration::SameAmount, "black kept"),
                                  std::pair(TQor::BlackGeneration::Separation, "any black")};
// The values index Result::colours and kQuestionNames, so all three keep one order. Ask answers
// the first three, PrintImage the last one.
enum Question { allInks, someBarred, limited, images, kQuestions };
constexpr std::array<const char*, kQuestions> kQuestionNames{"all inks", "one or two barred", "280 %",
                                                             "images"};

// Of one press; plain, to go from one program to another.
struct Result {
  // The counts overlap: a colour that is 4 off is in over1 and in over3. `worst` is the number of
  // the colour with the largest `off`, and stays 0 if none is off.
  struct Colours {
    int asked, over1, over3, over10, worst;
    double off;
  };
  std::array<Colours, kQuestions> colours;
  int steps, jumps, ofManyInks;
  // `setUp` is the time of the very first colour; `conversion` belongs to the `converted` colours
  // that follow, those on the ways included.
  double setUp, conversion;  // seconds of processor time
  int converted;
  double tables, pixels;  // of images
  int stepsInGradients, jumpsOfImages, jumpsOfSingles;
  struct Vignettes {
    int printed, withLargeJump, withSmallJump, compared, over1, over3;
  };
  std::array<Vignettes, kWaysOfBlack.size()> vignettes;
  // Also serves as a divisor in ShowResults, so that means over images leave out presses without
  // them.
  bool hasImages;
};

// What a press prints, and what it prints when it is asked for that colour.
struct Case {
  // For images, `patch` holds the four inks of the page and `found` the inks of the press, so
  // their lengths may differ.
  Question question;
  int number;
  Values patch, found;
  double off;
};

// Cuts the text after 199 characters.
template <class... Values>
std::string Text(const char* format, Values... values) {
  char text[200];
  std::snprintf(text, sizeof text, format, values...);
  return text;
}

// Counts processor time of this program, so waiting for a core doesn't add to it.
inline double Now() { return static_cast<double>(std::clock()) / CLOCKS_PER_SEC; }

// Straight distance in Lab; both pointers must lead to three values.
inline double Apart(const double* a, const double* b) {
  return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
}

// Takes colours one after another: eight values of a press with four inks are two colours and give
// six Lab values. The intent is the one in options_, or the way back would be compared on another
// scale.
inline Values ToLab(TProc& proc, const Values& device) {
  Values lab(device.size() / proc.GetNrInks() * 3);
  Require(proc.ToLab(device, lab, {.intent = TQor::RenderingIntent::Relative}) == 0,
          "A press prints no colours.");
  return lab;
}

class Examination {
 public:
  // Keeps a reference, so the press must outlive the examination. The seed keeps presses apart
  // while their numbers stay below 1000: press 7 rolls with 1007 for seed 0 and with 2007 for seed
  // 1.
  Examination(const RandomPress& press, int number, int seed = 0)
      : press_(press), number_(number), dice_(1000 * (seed + 1) + number) {}

  // The questions come before the images, so a press rolls the same colours for them with and
  // without `cases`. That lets ShowPress find a colour again that the table names as worst.
  Result Run(std::vector<Case>* cases) {
    for (const Question question : {allInks, someBarred, limited}) {
      // Drops the mask or the coverage of the question before; otherwise the inks barred there
      // would stay barred under the coverage limit.
      options_.limits = {};
      if (question == someBarred) BarInks();
      if (question == limited) options_.limits.maxCoverage = kLimit;
      Ask(question, cases);
      // Follows the ways while no limit is set, so that jumps don't come from barred inks or a cut
      // coverage.
      if (question == allInks) FollowWays(kWays);
    }
    // Asking for cases brings images for other presses too.
    if (number_ % kPressesWithoutImages == 0 || cases) {
      PrintImage(cases);
      PrintGradients();
    }
    if (RandomPress::KindOf(number_) == RandomPress::vivid) PrintVignettes();
    return result_;
  }

  Result RunVignettes() {
    PrintVignettes();
    return result_;
  }

  // More ways from patch to patch, and nothing else.
  struct Jump {
    // `lab` is the colour of the second neighbour, the one where the inks have changed; `before`
    // and `after` are the inks of both.
    Values lab, before, after;
  };
  Result RunWays(std::vector<Jump>* jumps) {
    FollowWays(kWaysAlone, jumps);
    return result_;
  }

 private:
  int Inks() const { return press_.proc->GetNrInks(); }

  // Shuffles the ink numbers and bars the first one or two, so no ink is barred twice. Black may
  // be among them. The mask has a place for each ink, true where it may print.
  void BarInks() {
    std::vector<int> inks(Inks());
    std::iota(inks.begin(), inks.end(), 0);
    dice_.Shuffle(inks);
    options_.limits.mask.assign(Inks(), true);
    for (int i = dice_.Below(2); i >= 0; --i) options_.limits.mask[inks[i]] = false;
  }

  const std::vector<int>& RollGroup() { return press_.groups[dice_.Below(std::ssize(press_.groups))]; }
  // One to three inks of a group that may print, and perhaps black.
  std::vector<int> RollInks(const std::vector<int>& group) {
    const auto mayPrint = [&](int ink) { return options_.limits.Allows(ink); };
    std::vector<int> inks;
    std::ranges::copy_if(group, std::back_inserter(inks), mayPrint);
    dice_.Shuffle(inks);
    // Shrinks the list to at most three inks. If the whole group is barred it is empty, and the
    // patch is bare paper or black alone.
    inks.resize(std::min<std::size_t>(inks.size(), 1 + dice_.Below(3)));
    if (press_.black >= 0 && mayPrint(press_.black) && dice_.Below(2)) inks.push_back(press_.black);
    return inks;
  }
  // Starts from bare paper. A chosen ink gets a random amount two times in three and is solid
  // otherwise, so that corners of the gamut come up often.
  Values RollPatch(const std::vector<int>& inks) {
    Values patch(Inks(), 1);
    double sum = 0;
    for (const int ink : inks) sum += 1 - (patch[ink] = dice_.Below(3) ? dice_.Between(0, 1) : 0);
    const double most = options_.limits.maxCoverage / 100.0;
    // Scales the amounts, not the device values, to keep their proportions. Three solid inks make
    // 3.0 against 2.8: each amount becomes 2.8 / 3 = 0.933, its value 0.067, and the sum 280 %. A
    // limit of 0 changes nothing.
    if (most > 0 && sum > most)
      for (double& value : patch) value = 1 - (1 - value) * most / sum;
    return patch;
  }

  // Relative to the paper. False when it fails.
  bool Find(std::span<const double> labs, std::span<double> device) const {
    // The limits that options_ holds at this moment apply, so Run must set them before it asks.
    return press_.proc->FromLab(labs, device, {}, options_) == 0;
  }
  // Makes room for the answer before the clock starts, so that only the search is timed. Needs
  // three Lab values for each colour.
  Values Convert(const Values& labs) {
    Values device(labs.size() / 3 * Inks());
    const double begin = Now();
    Require(Find(labs, device), "A press finds no inks.");
    result_.conversion += Now() - begin;
    result_.converted += static_cast<int>(labs.size() / 3);
    return device;
  }

  // Asks for colours that the press has just printed within the same limits. So a combination of
  // inks that matches exactly is known to exist, and a difference is due to the search, not to a
  // colour out of reach.
  void Ask(Question question, std::vector<Case>* cases) {
    Values patches;
    for (int i = 0; i < kColours; ++i) {
      const Values patch = RollPatch(RollInks(RollGroup()));
      patches.insert(patches.end(), patch.begin(), patch.end());
    }
    const Values labs = ToLab(*press_.proc, patches);
    // The first colour finds everything made.
    Values first(Inks());
    const double begin = Now();
    // Repeated for each question, as its limits are new, but timed for the first one alone. The
    // result may be ignored here: Convert asks for this colour again and requires success.
    Find(std::span(labs).first(3), first);
    if (question == allInks) result_.setUp = Now() - begin;

    // The inks found are printed again, since other inks than those of the patch may give the same
    // colour; only the colours are compared.
    const Values found = Convert(labs), printed = ToLab(*press_.proc, found);
    for (int i = 0; i < kColours; ++i) {
      const auto inks = std::span(found).subspan(i * Inks(), Inks());
      if (question == allInks) result_.ofManyInks += CountColours(inks) > 3;
      Note(question, i, std::span(labs).subspan(3 * i, 3), std::span(printed).subspan(3 * i, 3),
           std::span(patches).subspan(i * Inks(), Inks()), inks, cases);
    }
  }

  void Note(Question question, int number, std::span<const double> wanted, std::span<const double> printed,
            std::span<const double> from, std::span<const double> found, std::vector<Case>* cases) {
    // Thresholds are exclusive: exactly 1 off isn't counted in over1.
    const double off = std::hypot(wanted[0] - printed[0], wanted[1] - printed[1], wanted[2] - printed[2]);
    auto& colours = result_.colours[question];
    ++colours.asked;
    colours.over1 += off > 1;
    colours.over3 += off > 3;
    colours.over10 += off > 10;
    // The comma keeps both assignments under the condition. Among equals the first colour stays.
    if (off > colours.off) colours.off = off, colours.worst = number;
    if (cases)
      cases->push_back({question, number, {from.begin(), from.end()}, {found.begin(), found.end()}, off});
  }

  // Without black, press_.black is negative and equals no ink, so all inks are looked at.
  int CountColours(std::span<const double> device) const {
    int count = 0;
    for (int ink = 0; ink < Inks(); ++ink) count += ink != press_.black && device[ink] < 1 - kPrints;
    return count;
  }

  // From one patch towards another one.
  void FollowWays(int ways, std::vector<Jump>* jumps = nullptr) {
    for (int way = 0; way < ways; ++way) {
      // Both ends come from one group, so the way between them doesn't mix inks of different
      // groups.
      const auto& group = RollGroup();
      const Values labs = PlaceEvenly(RollPatch(RollInks(group)), RollPatch(RollInks(group))),
                   found = Convert(labs);
      // Starts with the second neighbour. A way shorter than kStep has one colour and thus no
      // step.
      for (std::size_t i = Inks(); i < found.size(); i += Inks()) {
        // Neighbours lie side by side in `found`, so one span covers the inks of both.
        const auto inks = std::span(found).subspan(i - Inks(), 2 * Inks());
        const double most = FindMostChange(inks.first(Inks()), inks.last(Inks()));
        ++result_.steps;
        result_.jumps += most > kJump;
        if (jumps && most > kJump) {
          // Turns a place among inks into one among Lab values: with 6 inks, i = 12 is colour 2,
          // whose Lab values begin at 6.
          const auto end = found.begin() + i, lab = labs.begin() + i / Inks() * 3;
          jumps->push_back({{lab, lab + 3}, {end - Inks(), end}, {end, end + Inks()}});
        }
      }
    }
  }
  // Blends the inks of both ends in 400 pieces, prints them and sets points along this line in
  // Lab, kStep apart. So the steps look equally large, however unevenly the inks change, and all
  // lie on a way the press can print. What is left at the end, shorter than a step, gets no point.
  Values PlaceEvenly(const Values& from, const Values& to) const {
    constexpr int kPieces = 400;
    Values device;
    for (int i = 0; i <= kPieces; ++i)
      for (int ink = 0; ink < Inks(); ++ink)
        device.push_back(std::lerp(from[ink], to[ink], i / double{kPieces}));
    const Values way = ToLab(*press_.proc, device);
    Values labs(way.begin(), way.begin() + 3);
    // Carried from piece to piece. A piece 0.6 long gets points at 0.25 and 0.5; 0.1 remains, so
    // the next point is 0.15 into the following piece.
    double left = kStep;  // to the next neighbour
    for (std::size_t i = 3; i < way.size(); i += 3) {
      const double length = Apart(&way[i - 3], &way[i]);
      double done = 0;
      // `left` stays above 0, so a piece without length never enters the loop and isn't divided
      // by.
      for (; done + left <= length; left = kStep) {
        done += left;
        for (int axis = 0; axis < 3; ++axis)
          labs.push_back(std::lerp(way[i - 3 + axis], way[i + axis], done / length));
      }
      left -= length - done;
    }
    return labs;
  }

  // From pages of CMYK, through tables and as single colours.
  struct Images {
    // Inside the constructor `press` is the parameter; elsewhere in Images it is the member, the
    // process itself.
    Images(const RandomPress& press, TQor::BlackGeneration black) : press(*press.proc) {
      TLibrary& library = *press.proc->GetLibrary();
      source = library.GetProcFac()->MakeProc("ISOCoated_v2_eci.icc");
      link = library.GetProcLinkFac()->MakeProcLink("dorvu", source, press.proc, {.blackMap = black});
      // A missing link or pipeline is passed on as null, so that the one check below covers both.
      pipeline = link ? link->GetPipeline() : nullptr;
      tables = pipeline ? link->GetConverter() : nullptr;
      Require(tables != nullptr, "A press prints no images.");
      // Single colours and tables come from the same link, so a difference between them is that of
      // the tables.
      sample = pipeline->MakeSample();
    }

    void Print(std::vector<std::uint8_t>& page, std::vector<std::uint8_t>& printed) const {
      // Inks lie pixel by pixel on both sides. `printed` must already have room for the inks of
      // page.size() / 4 pixels; it isn't enlarged here.
      const int inks = press.GetNrInks();
      Require(tables->Convert({.in = PlanesOf<const std::uint8_t>(page.data(), 4),
                               .inStep = 4,
                               .out = PlanesOf(printed.data(), inks),
                               .outStep = inks,
                               .count = page.size() / 4}) == 0,
              "An image cannot be printed.");
    }
    // Of one pixel. Tells minus the difference that remains.
    double PrintSingle(std::span<const std::uint8_t> pixel, Values& colour, Values& printed) const {
      double quality = 0;
      // Fills `colour` as well: callers note it as the patch.
      source->BytesToDevice(pixel, 0, 255, colour);
      Require(sample(colour, printed, &quality) == 0, "A press finds no inks.");
      return quality;
    }

    TProc& press;
    std::shared_ptr<TProc> source;
    std::shared_ptr<TProcLink> link;
    std::shared_ptr<const LinkPipeline> pipeline;
    std::shared_ptr<const LinkConverter> tables;
    LinkSample sample;
  };

  // Random pixels that the press can print.
  void PrintImage(std::vector<Case>* cases) {
    std::vector<std::uint8_t> page(4 * kPixels), printed(std::size_t(Inks()) * kPixels);
    for (std::uint8_t& byte : page) byte = static_cast<std::uint8_t>(dice_.Below(256));
    // This time includes making the link, not just printing the first 4000 pixels.
    double begin = Now();
    const Images made(press_, TQor::BlackGeneration::Separation);
    made.Print(page, printed);
    result_.tables = Now() - begin;
    result_.hasImages = true;

    std::vector<std::uint8_t> large, ofLarge(std::size_t(Inks()) * kPixelsForSpeed);
    // Repeats the page 250 times to reach a million pixels. kPixelsForSpeed must be a multiple of
    // kPixels, or `large` would have more pixels than `ofLarge` has room for.
    for (int i = 0; i < kPixelsForSpeed; i += kPixels) large.insert(large.end(), page.begin(), page.end());
    begin = Now();
    made.Print(large, ofLarge);
    result_.pixels = Now() - begin;

    Values colour(4), single(Inks()), image(Inks());
    for (int i = 0; i < kPixels; ++i) {
      // Leaves out pixels whose single colour remains more than 1 off, as they lie out of reach.
      // So fewer than kPixels may be asked.
      if (made.PrintSingle(std::span(page).subspan(4 * i, 4), colour, single) < -1) continue;
      press_.proc->BytesToDevice(std::span(printed).subspan(Inks() * i, Inks()), 0, 255, image);
      // The single colour is what is wanted here, not the page: this measures what the tables
      // lose.
      Note(images, i, ToLab(*press_.proc, single), ToLab(*press_.proc, image), colour, image, cases);
    }
  }

  // With the black of the page.
  void PrintGradients() {
    const Images made(press_, TQor::BlackGeneration::SameAmount);
    std::vector<std::uint8_t> page;
    for (int gradient = 0; gradient < kGradients; ++gradient) {
      std::array<int, 4> from, to;
      for (int ink = 0; ink < 4; ++ink) {
        // Cyan, magenta and yellow start anywhere; black starts at 0 in about half of the
        // gradients.
        from[ink] = ink < 3 || dice_.Below(2) ? dice_.Below(256) : 0;
        // Rolls a change from -100 to 100. From 200, a roll of 180 gives 280, clamped to 255.
        // Spread over 255 steps, this moves no ink by more than a byte from one pixel to the next.
        to[ink] = std::clamp(from[ink] + dice_.Below(2 * kRange + 1) - kRange, 0, 255);
      }
      for (int i = 0; i < kPixelsOfGradient; ++i)
        for (int ink = 0; ink < 4; ++ink)
          page.push_back(static_cast<std::uint8_t>(
              std::lround(std::lerp(from[ink], to[ink], i / (kPixelsOfGradient - 1.0)))));
    }
    std::vector<std::uint8_t> printed(page.size() / 4 * Inks());
    made.Print(page, printed);
    Values colour(4), image(Inks()), imageBefore, single(Inks()), singleBefore;
    bool isPrinted = false;
    for (int i = 0; i < kGradients * kPixelsOfGradient; ++i) {
      press_.proc->BytesToDevice(std::span(printed).subspan(Inks() * i, Inks()), 0, 255, image);
      // Hands over the answer of the pixel before while storing that of this one. PrintSingle must
      // run for each pixel, since it also fills `single`.
      const bool wasPrinted =
          std::exchange(isPrinted, made.PrintSingle(std::span(page).subspan(4 * i, 4), colour, single) > -1);
      // The first pixel of a gradient follows the last of another one, which is no step: i = 256
      // begins the second gradient. At i = 0 this also keeps the empty values of a pixel before
      // from being read.
      if (i % kPixelsOfGradient > 0 && wasPrinted && isPrinted) {
        ++result_.stepsInGradients;
        result_.jumpsOfImages += FindMostChange(image, imageBefore) > kJump;
        result_.jumpsOfSingles += FindMostChange(single, singleBefore) > kJump;
      }
      // Kept even for pixels that aren't printed; the next step is skipped then, as wasPrinted is
      // false.
      imageBefore = image;
      singleBefore = single;
    }
  }

  // Uses the count in the result as its loop variable. It must begin at 0: a second call on the
  // same examination would print nothing more.
  void PrintVignettes() {
    for (std::size_t way = 0; way < kWaysOfBlack.size(); ++way) {
      const Images made(press_, kWaysOfBlack[way].first);
      Result::Vignettes& vignettes = result_.vignettes[way];
      for (; vignettes.printed < kVignettes; ++vignettes.printed) {
        auto page = RollVignette();
        std::vector<std::uint8_t> printed(page.size() / 4 * Inks());
        made.Print(page, printed);
        // The largest change of the whole vignette, so one with several jumps counts once. A
        // change of 60 counts as large and as small.
        const int change = FindMostChange(printed);
        vignettes.withLargeJump += change > kLargeJump;
        vignettes.withSmallJump += change > kSmallJump;
        Compare(made, page, printed, vignettes);
      }
    }
  }
  // Ends differ by 255 at most and lie 255 steps apart, so the page itself changes by no more than
  // a byte a pixel, and larger changes arise on the way to the press.
  std::vector<std::uint8_t> RollVignette() {
    std::array<std::array<int, 4>, 2> ends;
    for (auto& end : ends)
      end = {RollAmount(256, 2), RollAmount(256, 2), RollAmount(256, 2), RollAmount(120, 1)};
    std::vector<std::uint8_t> page;
    for (int i = 0; i < kPixelsOfGradient; ++i)
      for (int ink = 0; ink < 4; ++ink)
        page.push_back(static_cast<std::uint8_t>(
            std::lround(std::lerp(ends[0][ink], ends[1][ink], i / (kPixelsOfGradient - 1.0)))));
    return page;
  }
  // Of three ones so many are printed.
  int RollAmount(int below, int printed) { return dice_.Below(3) < printed ? dice_.Below(below) : 0; }
  // From pixel to pixel.
  int FindMostChange(std::span<const std::uint8_t> printed) const {
    int most = 0;
    // Compares an ink with the same ink one pixel earlier, so it begins at the second pixel. The
    // bytes are subtracted as int and may give a negative difference.
    for (std::size_t i = Inks(); i < printed.size(); ++i)
      most = std::max(most, std::abs(printed[i] - printed[i - Inks()]));
    return most;
  }
  // Some pixels with what they are as single colours.
  void Compare(const Images& made, std::span<const std::uint8_t> page, std::span<const std::uint8_t> printed,
               Result::Vignettes& vignettes) const {
    // Takes pixels 4, 12 and so on to 252: 32 of the 256.
    constexpr int kEvery = 8;
    Values colour(4), single(Inks()), image(Inks());
    for (int i = kEvery / 2; i < kPixelsOfGradient; i += kEvery) {
      if (made.PrintSingle(page.subspan(4 * i, 4), colour, single) < -1) continue;
      press_.proc->BytesToDevice(printed.subspan(Inks() * i, Inks()), 0, 255, image);
      // Both temporary colours last until the end of this statement, so their pointers hold during
      // the call.
      const double off = Apart(ToLab(*press_.proc, single).data(), ToLab(*press_.proc, image).data());
      ++vignettes.compared;
      vignettes.over1 += off > 1;
      vignettes.over3 += off > 3;
    }
  }

  // The largest change of a single ink, not the sum over inks. `after` must be at least as long as
  // `before`.
  static double FindMostChange(std::span<const double> before, std::span<const double> after) {
    double most = 0;
    for (std::size_t ink = 0; ink < before.size(); ++ink)
      most = std::max(most, std::abs(after[ink] - before[ink]));
    return most;
  }

  const RandomPress& press_;
  const int number_;
  Dice dice_;
  // Only the limits change during a run.
  TProc::FromLabOptions options_{.intent = TQor::RenderingIntent::Relative,
                                 .resolution = TQor::Resolution{2},
                                 .blackGeneration = TQor::BlackGeneration::Separation};
  // Must start from zeros, as the counts are only added to.
  Result result_{};
};

// Each core takes the next press as soon as it has finished one. Programs of their own, on one core each,
// know how much time each press takes.
using Results = std::vector<std::optional<Result>>;
// Examines presses 0, `every`, 2 * `every` and so on; the others stay empty in the results.
// `examine` runs in a forked program, so what it changes outside the returned Result is lost to
// the parent.
template <class Examine>
Results ExamineAll(int every, const Examine& examine) {
  // May hold no pointers to memory of a child: the parent sees these pages, but not the child's
  // heap.
  struct Shared {
    std::atomic<int> next;
    std::array<Result, RandomPress::kCount> results;
  };
  // Must be mapped before the first fork, so that the children inherit the same pages instead of
  // copies.
  void* const memory =
      mmap(nullptr, sizeof(Shared), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  Require(memory != MAP_FAILED, "There is no memory for the results.");
  Shared& shared = *new (memory) Shared{};
  cpu_set_t cores;
  sched_getaffinity(0, sizeof cores, &cores);
  std::vector<pid_t> programs;
  for (int core = 0; core < CPU_SETSIZE; ++core) {
    if (!CPU_ISSET(core, &cores)) continue;
    programs.push_back(fork());
    // The parent goes on to the next core. A failed fork leaves -1 in the list, which the wait
    // below reports.
    if (programs.back() != 0) continue;
    cpu_set_t own;
    CPU_ZERO(&own);
    CPU_SET(core, &own);
    // Comes before the engine starts, which takes as many threads as the program has cores by
    // then.
    sched_setaffinity(0, sizeof own, &own);
    const auto handle = TQor_Init(SampleLibrary().string());
    // fetch_add hands a number to one program alone: with `every` 10 they get 0, 10, 20. Quick
    // programs simply take more. Each runs the counter past the end once and then stops.
    for (int number; (number = shared.next.fetch_add(every)) < RandomPress::kCount;)
      shared.results[number] = examine(MakeRandomPress(handle->Get(), number), number);
    // _exit doesn't write out what stdout still holds, and it skips the exit handlers inherited
    // from the parent.
    std::fflush(stdout);
    _exit(0);
  }
  for (const pid_t program : programs) {
    int status = -1;
    // The check of `program` comes first, because waitpid with -1 would wait for some other child.
    // Status 0 means that the program ended by itself with code 0.
    Require(program > 0 && waitpid(program, &status, 0) == program && status == 0, "A press failed.");
  }
  Results results(RandomPress::kCount);
  for (int number = 0; number < RandomPress::kCount; number += every)
    results[number] = shared.results[number];
  munmap(memory, sizeof(Shared));
  return results;
}

// Without what no press was asked.
inline void ShowResults(const Results& results) {
  // The last group is all of them.
  const auto isIn = [&](int group, int number) {
    // Checks for a result first, so callers may dereference results[number] once this is true.
    return results[number] && (group == RandomPress::kKinds || RandomPress::KindOf(number) == group);
  };
  const auto line = [&](const std::string& name, const auto& ofGroup) {
    std::printf("%-42s", name.c_str());
    for (int group = 0; group <= RandomPress::kKinds; ++group)
      std::printf("%16s", std::string(ofGroup(group)).c_str());
    std::printf("\n");
  };
  // Divides sums instead of averaging ratios, so presses with more steps weigh more: 1 of 10 and
  // 30 of 100 give 31 / 110, or 28 %, not 20 %. Nothing to divide by gives 0.
  const auto ratio = [&](const std::string& name, int digits, double factor, const auto& part,
                         const auto& whole) {
    line(name, [&](int group) {
      double parts = 0, wholes = 0;
      for (int number = 0; number < RandomPress::kCount; ++number)
        if (isIn(group, number)) parts += part(*results[number]), wholes += whole(*results[number]);
      return Text("%.*f", digits, wholes > 0 ? factor * parts / wholes : 0);
    });
  };

  // The order must match the numbers of RandomPress::KindOf, with the column for all at the end.
  line("", [](int group) {
    return std::array{"CMYK and spots", "spots alone", "measured", "vivid", "all"}[group];
  });
  const auto isAny = [&](const auto& value) {
    return std::ranges::any_of(results, [&](const auto& result) { return result && value(*result); });
  };
  for (int question = 0; question < kQuestions; ++question) {
    // Leaves out questions that weren't asked, as after RunWays.
    if (!isAny([&](const Result& r) { return r.colours[question].asked; })) continue;
    const auto share = [&](const char* name, int Result::Colours::*off) {
      ratio(
          Text("%s, %s (%%)", name, kQuestionNames[question]), 2, 100,
          [&](const Result& r) { return r.colours[question].*off; },
          [&](const Result& r) { return r.colours[question].asked; });
    };
    share("more than 1 off", &Result::Colours::over1);
    share("more than 3 off", &Result::Colours::over3);
    share("more than 10 off", &Result::Colours::over10);
    line("worst (press/colour)", [&](int group) {
      int press = -1;
      const auto worst = [&](int number) { return results[number]->colours[question]; };
      // Among equals the press with the lowest number stays. The pair printed can be looked up
      // with ShowPress.
      for (int number = 0; number < RandomPress::kCount; ++number)
        if (isIn(group, number) && (press < 0 || worst(number).off > worst(press).off)) press = number;
      return press < 0 ? "" : Text("%.1f (%d/%d)", worst(press).off, press, worst(press).worst);
    });
  }
  // As a divisor it counts presses, which turns a ratio into a mean for each press.
  const auto one = [](const Result&) { return 1; };
  ratio("jumps over 12 % in 1,000 steps", 2, 1000, std::mem_fn(&Result::jumps), std::mem_fn(&Result::steps));
  ratio("more than three colours beside black (%)", 2, 100, std::mem_fn(&Result::ofManyInks),
        [](const Result& r) { return r.colours[allInks].asked; });
  ratio("microseconds a colour", 1, 1e6, std::mem_fn(&Result::conversion), std::mem_fn(&Result::converted));
  ratio("set-up, seconds of processor time", 3, 1, std::mem_fn(&Result::setUp), one);
  if (const auto hasImages = std::mem_fn(&Result::hasImages); isAny(hasImages)) {
    ratio("images: tables, seconds of processor time", 2, 1, std::mem_fn(&Result::tables), hasImages);
    const auto jumps = [&](const char* name, int Result::*count) {
      ratio(name, 2, 1000, std::mem_fn(count), std::mem_fn(&Result::stepsInGradients));
    };
    jumps("images: jumps over 12 % in 1,000 pixels", &Result::jumpsOfImages);
    jumps("the same as single colours", &Result::jumpsOfSingles);
    // Seconds for a million pixels become nanoseconds for one: 0.02 s are 20 ns.
    ratio("images: nanoseconds a pixel", 1, 1e9 / kPixelsForSpeed, std::mem_fn(&Result::pixels), hasImages);
  }
  for (std::size_t way = 0; way < kWaysOfBlack.size(); ++way) {
    const auto printed = [&](const Result& r) { return r.vignettes[way].printed; };
    if (!isAny(printed)) continue;
    const auto share = [&](int jump, int Result::Vignettes::*with) {
      ratio(
          Text("vignettes, %s: jumps over %d (%%)", kWaysOfBlack[way].second, jump), 2, 100,
          [&](const Result& r) { return r.vignettes[way].*with; }, printed);
    };
    share(kLargeJump, &Result::Vignettes::withLargeJump);
    share(kSmallJump, &Result::Vignettes::withSmallJump);
    const auto compared = [&](const Result& r) { return r.vignettes[way].compared; };
    const auto off = [&](int most, int Result::Vignettes::*over) {
      ratio(
          Text("vignettes, %s: more than %d off (%%)", kWaysOfBlack[way].second, most), 2, 100,
          [&](const Result& r) { return r.vignettes[way].*over; }, compared);
    };
    off(1, &Result::Vignettes::over1);
    off(3, &Result::Vignettes::over3);
  }
  std::fflush(stdout);
}

}  // namespace separation_table

// Of each `every`-th press.
inline void ShowSeparationTable(int every) {
  using namespace separation_table;
  ShowResults(ExamineAll(
      every, [](const RandomPress& press, int number) { return Examination(press, number).Run(nullptr); }));
}

// Only how often plates jump on the way from colour to colour. Each seed has other ways.
inline void ShowJumps(int every, int seed) {
  using namespace separation_table;
  ShowResults(ExamineAll(every, [&](const RandomPress& press, int number) {
    return Examination(press, number, seed).RunWays(nullptr);
  }));
}

// Only those of presses with vivid inks.
inline void ShowVignettes(int every, int seed) {
  using namespace separation_table;
  ShowResults(ExamineAll(every, [&](const RandomPress& press, int number) {
    // An empty result adds nothing to the sums of the vignettes, neither above nor below the line.
    return RandomPress::KindOf(number) == RandomPress::vivid ? Examination(press, number, seed).RunVignettes()
                                                             : Result{};
  }));
}

inline void ShowJumpsOfPress(int number, int seed) {
  using namespace separation_table;
  const auto handle = TQor_Init(SampleLibrary().string());
  const RandomPress press = MakeRandomPress(handle->Get(), number);
  std::vector<Examination::Jump> jumps;
  // The same number and seed roll the same ways as in ShowJumps, so its jumps can be listed here.
  Examination(press, number, seed).RunWays(&jumps);
  std::printf("press %d: %s\n", number, press.inks.c_str());
  const auto show = [](const Values& device) {
    // Shows percent of ink: a device value of 0.25 is printed as 75.
    for (const double value : device) std::printf(" %.0f", 100 * (1 - value));
  };
  for (const auto& jump : jumps) {
    std::printf("%.1f %.1f %.1f:", jump.lab[0], jump.lab[1], jump.lab[2]);
    show(jump.before);
    std::printf(" becomes");
    show(jump.after);
    std::printf("\n");
  }
}

inline void ShowPress(int number) {
  using namespace separation_table;
  Require(number >= 0 && number < RandomPress::kCount, "There is no such press.");
  const auto handle = TQor_Init(SampleLibrary().string());
  const RandomPress press = MakeRandomPress(handle->Get(), number);
  std::vector<Case> cases;
  // Uses seed 0, as ShowSeparationTable does, and therefore meets the same colours.
  const Result result = Examination(press, number).Run(&cases);
  std::printf("press %d: %s\n%d jumps in %d steps\n", number, press.inks.c_str(), result.jumps, result.steps);
  std::ranges::sort(cases, std::greater(), &Case::off);
  // Shortens the list to the worst 20. The three questions alone note 750 cases, so nothing is
  // filled up.
  cases.resize(20);
  const auto show = [](const Values& device) {
    for (const double value : device) std::printf(" %.0f", 100 * (1 - value));
  };
  for (const Case& one : cases) {
    std::printf("%6.1f off, %s, colour %d:", one.off, kQuestionNames[one.question], one.number);
    show(one.patch);
    std::printf(" becomes");
    show(one.found);
    std::printf("\n");
  }
}
