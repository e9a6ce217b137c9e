/*
 * Checks how much ink a device link allows and how settings for black change what it prints. The
 * fixture opens the sample library for a test, turns preset values into sets, makes links that
 * carry them and prints single colours. Device values run downwards: 1 is no ink and 0 is full
 * ink, so an amount of ink is 1 minus the value. Limits given in percent are compared as sums of
 * such amounts, so 220 becomes 2.2.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <numeric>

#include "devicelink/black/tgcrblackgenerationveltrapreset.h"
#include "devicelink/black/tproc_link_gcr_par.h"
#include "devicelink/tproc_link_fac.h"
#include "library/tlibrary.h"
#include "process/tprocfac.h"
#include "support/sample_library.h"

namespace {

using Set = std::shared_ptr<const TProcLinkGCRPar>;
using Preset = TGcrBlackGenerationVeltraPreset;
using Device = std::vector<double>;

struct MostInkOfLinks : testing::Test {
  Set MakeSet(const Preset::Values& values) const { return Preset(library, values).MakeSet(); }

  std::shared_ptr<TProcLink> MakeLink(const char* destination, Set set, int maxCoverage = 0) const {
    return library->GetProcLinkFac()->MakeProcLink(
        "dorvu", processes->MakeProc("ISOCoated_v2_eci.icc"), processes->MakeProc(destination),
        {.gcr = std::move(set), .reuse = false, .maxCoverage = maxCoverage});
  }

  static Device Print(TProcLink& link, const Device& source) {
    // One value for each ink of the destination, all starting at 1, which is blank paper.
    Device printed(link.GetProcLinkPar().destination->GetNrInks(), 1.0);
    EXPECT_EQ(link.CalculateSamples(source, printed), 0);
    return printed;
  }

  // The order of these members matters: the library comes from the handle, and the processes come
  // from the library.
  const std::shared_ptr<TQorLibrary> handle = TQor_Init(SampleLibrary().string());
  const std::shared_ptr<TLibrary> library = handle->Get();
  const std::shared_ptr<TProcFac> processes = library->GetProcFac();
};

TEST_F(MostInkOfLinks, IsTheLeastThatRequestAndSetAllow) {
  constexpr double kAny = std::numeric_limits<double>::infinity();
  const auto classic = [](const TProcLinkGCRParClassic::Values& values) {
    return std::make_shared<const TProcLinkGCRParClassic>("classic", values);
  };
  const auto saving = [](const TProcLinkGCRParInkSave::Values& values) {
    return std::make_shared<const TProcLinkGCRParInkSave>("saving", values);
  };
  // The expected limits are amounts. A maxK of 0.6 allows 1 - 0.6 = 0.4 of black. With an endCMY
  // of 0.5 three times the sum is 0.4 + 3 * 0.5 = 1.9, which wins over the 2.5 of the request. A
  // coverage of 0 sets no limit, in a request as in a preset.
  const struct {
    const char* name;
    int maxCoverage;
    Set set;
    double all, black;
  } cases[]{
      {"nothing", 0, nullptr, kAny, 1},
      {"coverage", 220, nullptr, 2.2, 1},
      {"classic", 0, classic({.strength = 1, .maxK = 0.6}), kAny, 0.4},
      {"classic with an end", 250, classic({.maxK = 0.6, .endCMY = {0.5, 0.5, 0.5}}), 1.9, 0.4},
      {"ink saving", 300, saving({.maxK = 0.1, .tac = 0.4}), 2.4, 0.9},
      {"preset", 0, MakeSet({.totalInkCoverage = 220, .maxBlack = 40}), 2.2, 0.4},
      {"a preset that allows more", 200, MakeSet({.totalInkCoverage = 220}), 2, 1},
      {"default preset", 0, MakeSet({}), kAny, 1},
      {"preset without coverage", 0, MakeSet({.totalInkCoverage = 0}), kAny, 1},
      {"empty preset", 0, MakeSet({0, 0, 0, 0, 0, false, false, false}), kAny, 1},
  };
  for (const auto& [name, maxCoverage, set, all, black] : cases) {
    const MostInk most = MakeLink("Seven inks.icc", set, maxCoverage)->GetProcLinkPar().GetMostInk();
    // Infinity minus infinity is not a number, so cases without a limit are compared for equality
    // and not for a small difference.
    if (std::isfinite(all)) {
      EXPECT_NEAR(most.all, all, 1e-9) << name;
    } else {
      EXPECT_EQ(most.all, all) << name;
    }
    EXPECT_NEAR(most.black, black, 1e-9) << name;
  }
}

// The other settings change nothing.
TEST_F(MostInkOfLinks, OfPresetsIsThatOfTheSameRequest) {
  // Both sets share the start of black. The limit of 220 comes from the preset in one link and
  // from the request in the other, and the inks must then be exactly equal.
  const Set withLimit = MakeSet({.totalInkCoverage = 220,
                                 .blackStart = 20,
                                 .blackCurve = 1,
                                 .blackWidth = 5,
                                 .fullBlackSeparation = true}),
            withoutLimit = MakeSet({.blackStart = 20});
  for (const char* const press : {"Uncoated press.icc", "Seven inks.icc", "CMYKOGV_ClassicColors"}) {
    const auto preset = MakeLink(press, withLimit), request = MakeLink(press, withoutLimit, 220);
    // Naming Device once fixes the type of the list, and the other braces follow it.
    for (const Device& source : {Device{0, 0, 0, 0}, {0.1, 0.2, 0.2, 1}, {0.5, 0.1, 0.9, 0.3}})
      EXPECT_EQ(Print(*preset, source), Print(*request, source)) << press;
  }
}

TEST_F(MostInkOfLinks, OfPresetsLetsBlackGrowFromItsStart) {
  constexpr int kBlack = 3;
  for (const char* const press : {"Uncoated press.icc", "Seven inks.icc"}) {
    const auto early = MakeLink(press, MakeSet({.blackStart = 10})),
               late = MakeLink(press, MakeSet({.blackStart = 60}));
    // The light grey takes 42 % of cyan. A start of 10 must already print over 3 % of black there,
    // a start of 60 less than 0.1 %. In the dark grey the late start has to print more than 10 %,
    // too.
    const Device light{0.58, 0.63, 0.63, 1}, dark{0.1, 0.2, 0.2, 1};
    EXPECT_LT(Print(*early, light)[kBlack], 0.97) << press;
    EXPECT_GT(Print(*late, light)[kBlack], 0.999) << press;
    EXPECT_LT(Print(*late, dark)[kBlack], 0.9) << press;
  }
}

// The defaults leave black to the press, but only as a whole.
TEST_F(MostInkOfLinks, OfPresetsChangesSteadilyWithTheStart) {
  constexpr int kBlack = 3;
  const Device grey{0.45, 0.52, 0.52, 1};
  for (const char* const press : {"Uncoated press.icc", "Seven inks.icc"}) {
    std::vector<double> blacks;
    for (const int start : {29, 30, 31})
      blacks.push_back(
          1 - Print(*MakeLink(press, MakeSet({.totalInkCoverage = 300, .blackStart = start})), grey)[kBlack]);
    // A special case for one start would show as a jump here: the black at 30 may be at most 0.01
    // away from the mean of its neighbours at 29 and 31.
    EXPECT_NEAR(blacks[1], (blacks[0] + blacks[2]) / 2, 0.01) << press;
    EXPECT_EQ(Print(*MakeLink(press, MakeSet({})), grey),
              Print(*MakeLink(press, MakeSet({.blackCurve = 1, .blackWidth = 5})), grey))
        << press;
  }
}

// Black takes the place of cyan, magenta and yellow alone, and text in black stays.
TEST_F(MostInkOfLinks, LetsInkBeSavedOnAPressOfSevenInks) {
  const auto press = processes->MakeProc("Seven inks.icc");
  const auto saving = std::make_shared<const TProcLinkGCRParInkSave>(
      "saving",
      TProcLinkGCRParInkSave::Values{.mode = TQor::BlackGenMode{0}, .start = 0.7, .maxK = 0.3, .tac = 0.4});
  const auto inkOf = [](const Device& device) {
    // Sums the amounts of all inks: {0.3, 0.4, 0.4, 1} gives 4 - 2.1 = 1.9.
    return static_cast<double>(device.size()) - std::reduce(device.begin(), device.end());
  };
  const auto labOf = [&](const Device& device) {
    std::array<double, 3> lab{};
    EXPECT_EQ(press->ToLab(device, lab, {.intent = TQor::RenderingIntent::Relative}), 0);
    return lab;
  };
  const auto plain = MakeLink("Seven inks.icc", nullptr), saved = MakeLink("Seven inks.icc", saving);
  for (const Device& source : {Device{0.3, 0.4, 0.4, 1}, {0.4, 0.2, 0.3, 0.9}, {0.2, 0.4, 0.5, 0.8}}) {
    const Device before = Print(*plain, source), after = Print(*saved, source);
    // Saving has to take away more than 5 % of the ink, while the colour moves by less than 1 in
    // Lab.
    EXPECT_LT(inkOf(after), 0.95 * inkOf(before));
    const auto asked = labOf(before), printed = labOf(after);
    EXPECT_LT(std::hypot(printed[0] - asked[0], printed[1] - asked[1], printed[2] - asked[2]), 1);
  }

  const auto within =
      library->GetProcLinkFac()->MakeProcLink("gcr", press, press, {.gcr = saving, .reuse = false});
  // Text of 90 % black and nothing else must come back unchanged to the last digit, from a link
  // between a press and itself.
  Device text(7, 1.0);
  text[3] = 0.1;
  EXPECT_EQ(Print(*within, text), text);
}

}  // namespace
