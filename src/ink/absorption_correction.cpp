/*
 * Reduces ink amounts where inks lie over each other, and finds the numbers for that. Apply goes
 * through the channels in printing order, adds up what lies beneath and asks GetShare how much of
 * the next ink takes. FindAbsorptionCorrection reads the numbers from the settings or, when the
 * setting is negative, searches for them: MakeOverprints chooses ink combinations, Comparison
 * keeps what the process prints for them, and a grid of candidates is measured against that. The
 * candidate with the smallest sum of squared Lab differences is returned.
 */
#include "ink/absorption_correction.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <fstream>
#include <iomanip>
#include <limits>

#include "ink/database/tinkdatabase.h"
#include "ink/overprint.h"
#include "inkset/inksettable.h"
#include "library/tconfig.h"
#include "library/tlibrary.h"
#include "platform/colour/labspace.h"
#include "process/tproc.h"

namespace {

using Colour = std::array<double, 3>;

// The settings are percentages, of which 0 means the default.
double GetPart(const TLibrary& library, const Setting& setting, double otherwise) {
  // A start of 0 can't be set this way, as it gives the default, though the search may still
  // return it.
  const int percent = GetSetting(library, setting);
  return percent ? percent / 100.0 : otherwise;
}

// The channels of all inks with a hue.
std::vector<int> FindColours(const TProc& proc) {
  std::vector<int> channels;
  const auto inks = GetInkSetInks(*proc.GetLibrary(), proc.GetInkInfo(), true);
  for (std::size_t i = 0; i < inks.size(); ++i)
    if (inks[i] != TQor::InkSetInk::None && inks[i] != TQor::InkSetInk::Black)
      channels.push_back(static_cast<int>(i));
  return channels;
}

// Amounts of ink for two or three colours together, as far as the process knows what they print.
std::vector<std::vector<double>> MakeOverprints(TProc& proc, std::span<const int> colours) {
  constexpr double kAmounts[] = {0.25, 0.5, 0.75, 1};
  std::vector<std::vector<double>> overprints;
  const auto add = [&](std::initializer_list<std::pair<int, double>> inks) {
    std::vector<double> device(proc.GetNrInks(), 1.0);
    // Device values run against amounts: 1 is bare paper and 0 a solid, so 0.75 of an ink is
    // stored as 0.25.
    for (const auto& [ink, amount] : inks) device[ink] = 1 - amount;
    if (proc.AcceptsChannelValues(device)) overprints.push_back(std::move(device));
  };
  for (const double first : kAmounts)
    for (const double second : kAmounts) {
      // Each pair of colours gets 16 combinations of amounts, and the triples take the first three
      // colours with the first one solid. Three colours make 48 pairs and 16 triples, less those
      // that the process refuses.
      for (std::size_t a = 0; a < colours.size(); ++a)
        for (std::size_t b = a + 1; b < colours.size(); ++b) add({{colours[a], first}, {colours[b], second}});
      add({{colours[0], 1}, {colours[1], first}, {colours[2], second}});
    }
  return overprints;
}

Colour GetWhite(const TLibrary& library) {
  Colour white;
  library.GetWhiteXYZ(nullptr, nullptr, white);
  return white;
}

// How far the inks, when they take as the correction tells, are from what the process prints.
class Comparison {
 public:
  // What the process prints doesn't depend on the correction, so it is worked out once for the
  // many candidates. The inks are kept by reference and must outlive this object.
  Comparison(TProc& proc, std::vector<std::vector<double>> overprints, const Overprint& inks)
      : overprints_(std::move(overprints)), inks_(inks), lab_(GetWhite(*proc.GetLibrary())) {
    for (const auto& device : overprints_) {
      Colour& printed = printed_.emplace_back();
      proc.ToXYZOneInit(device, printed, {});
      lab_.XYZToLab(printed, printed);
    }
  }

  double GetMiss(const AbsorptionCorrection& correction) const {
    constexpr double kLevels = 255;  // at which inks are prepared
    Overprint::Printer printer(inks_);
    double sum = 0;
    for (std::size_t i = 0; i < overprints_.size(); ++i) {
      std::vector<double> device = overprints_[i];
      // With flags of -1 each channel counts as a spot ink and is reduced by what was printed
      // before it.
      correction.Apply(device, std::vector<int>(device.size(), -1));
      // Rounding follows the correction: 0.5 becomes 128 / 255, about 0.502.
      for (double& value : device) value = std::round(value * kLevels) / kLevels;
      Colour colour;
      printer.PrintXYZ(device, colour);
      lab_.XYZToLab(colour, colour);
      for (std::size_t k = 0; k < colour.size(); ++k) sum += std::pow(colour[k] - printed_[i][k], 2);
    }
    return sum;
  }
  // The root of the mean square: a sum of 50 over two overprints gives 5. Large misses weigh more
  // than in a plain mean.
  double GetDeltaE(double miss) const { return std::sqrt(miss / overprints_.size()); }

 private:
  const std::vector<std::vector<double>> overprints_;
  const Overprint& inks_;
  const TLabSpace lab_;
  std::vector<Colour> printed_;
};

}  // namespace

double AbsorptionCorrection::GetShare(double beneath) const {
  // This order of checks avoids a division by zero when start equals end: the share then drops
  // from 1 to the rate at once. With the defaults, 0.75 beneath lies halfway and gives 0.85.
  if (beneath < start) return 1;
  return beneath < end ? std::lerp(1.0, rate, (beneath - start) / (end - start)) : rate;
}

void AbsorptionCorrection::Apply(std::span<double> device, const std::vector<int>& flags,
                                 const std::map<int, double>& opacities) const {
  double all = 0, spots = 0;  // that can be seen
  for (std::size_t i = 0; i < device.size(); ++i) {
    // The flags are indexed like the device values, so there must be at least as many.
    const bool isSpot = flags[i] < 0;
    const auto opaque = opacities.find(static_cast<int>(i));
    const double opacity = opaque == opacities.end() ? 0 : opaque->second;
    // Opacity leads the share back to 1. With the defaults and two solid, transparent spot inks,
    // the first keeps its amount of 1, and the second gets 0.7, which makes its device value 0.3.
    const double amount = (1 - device[i]) * std::lerp(GetShare(isSpot ? all : spots), 1.0, opacity);
    // An opaque ink hides what it covers: with amount 1 and opacity 1 the sum becomes 1, whatever
    // it was. This must follow the line above, as an ink doesn't lie beneath itself.
    all += amount - amount * opacity * all;
    if (isSpot) spots += amount - amount * opacity * spots;
    device[i] = 1 - amount;
  }
}

std::optional<AbsorptionCorrection> FindAbsorptionCorrection(TProc& proc) {
  const TLibrary& library = *proc.GetLibrary();
  const int setting = GetSetting(library, Settings::kAbsorptionCorrection);
  if (setting == 0 || !library.GetInkDatabase()) return std::nullopt;
  // Above 0 the numbers come from the settings, without a look at the inks of the process.
  if (setting > 0)
    return AbsorptionCorrection{GetPart(library, Settings::kReductionRate, 0.7),
                                GetPart(library, Settings::kReductionStart, 0.5),
                                GetPart(library, Settings::kReductionEnd, 1)};

  const auto colours = FindColours(proc);
  const auto inks = proc.GetInks();
  // MakeOverprints reads three colours by index, so this check must come before it.
  if (colours.size() < 3 || std::ranges::count(inks, nullptr)) return std::nullopt;
  const auto paper = proc.ToMeasurement(std::vector<double>(inks.size(), 1.0), true);
  if (!paper) return std::nullopt;
  const auto overprint = Overprint::Make(cdb_color_new_from_measurement(proc.GetLibrary(), *paper), inks);
  if (!overprint || !overprint->IsSpectral()) return std::nullopt;

  const Comparison comparison(proc, MakeOverprints(proc, colours), *overprint);
  // A rate of 1 reduces nothing, so this is what the uncorrected inks miss by, and it is returned
  // when no candidate does better.
  AbsorptionCorrection best{.rate = 1};
  double least = comparison.GetMiss(best);
  std::ofstream log;
  if (GetSetting(library, Settings::kLogAbsorptionCorrection) > 0) log.open("AbsorptionCorrection.log");
  log.imbue(std::locale::classic());
  log << std::fixed << std::setprecision(2) << "Calculating reduction rates for profile " << proc.GetName()
      << '\n';
  // 10 rates, 11 starts and 6 ends make 660 comparisons. Whole percentages keep rounding errors
  // from adding up in the loops, and start doesn't pass end, as they meet at 100.
  for (int rate = 95; rate >= 50; rate -= 5) {
    double leastOfRate = std::numeric_limits<double>::infinity();
    for (int start = 0; start <= 100; start += 10)
      for (int end = 100; end <= 200; end += 20) {
        const AbsorptionCorrection next{rate / 100.0, start / 100.0, end / 100.0};
        const double miss = comparison.GetMiss(next);
        leastOfRate = std::min(leastOfRate, miss);
        // On a tie the earlier candidate stays, which favours higher rates, as those come first.
        if (miss >= least) continue;
        best = next;
        least = miss;
      }
    log << "The average delta E for reduction rate " << rate / 100.0 << " was "
        << comparison.GetDeltaE(leastOfRate) << '\n';
  }
  log << "\nThe best reduction rate was " << best.rate << " with an average delta E of "
      << comparison.GetDeltaE(least) << "\nThe best starting value was " << best.start
      << "\nThe best end value was " << best.end << '\n';
  return best;
}
