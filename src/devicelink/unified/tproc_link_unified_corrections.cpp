#include <algorithm>
#include <array>
#include <cmath>

#include "devicelink/unified/tproc_link_unified.h"
#include "devicelink/unified/unified_tables.h"
#include "ink/tprocunified.h"
#include "platform/colour/labspace.h"

namespace {

// The numbers that the settings have for the inks of the source: those of the process that spot inks are
// printed with. -1 for the others.
std::vector<int> GetInkNumbers(const TProc& source) {
  if (const auto* const unified = dynamic_cast<const TProcUnified*>(&source)) return unified->GetInkFlags();
  constexpr int kNumbered = 4;
  std::vector<int> numbers(source.GetNrInks(), -1);
  for (int ink = 0; ink < std::min(source.GetNrInks(), kNumbered); ++ink) numbers[ink] = ink;
  return numbers;
}

// What a single ink of the destination must be to look like a Lab, next to the value that it starts from.
class SingleInk {
 public:
  SingleInk(const TProcLinkPar& par, int ink) : par_(par), ink_(ink) {}

  double Find(ColorIn wanted, double start) const {
    constexpr double kStep = 0.01, kMostAbove = 0.2;
    double best = start, error = GetError(wanted, start);
    const double above = GetError(wanted, start + kStep), below = GetError(wanted, start - kStep);
    if (error <= std::min(above, below)) return best;
    const double step = above < error ? kStep : -kStep;
    for (double value = start + step; value <= start + kMostAbove && value > -kStep; value += step) {
      const double next = GetError(wanted, value);
      if (next >= error) break;
      best = value;
      error = next;
    }
    return std::clamp(best, 0.0, 1.0);
  }

 private:
  double GetError(ColorIn wanted, double value) const {
    std::vector<double> device(par_.destination->GetNrInks(), 1.0);
    device[ink_] = std::clamp(value, 0.0, 1.0);
    std::array<double, 3> lab{};
    par_.destination->ToLab(device, lab, par_.ToXYZ(par_.intent));
    return TLabSpace::CalcSquareDeltaEConvertedStatic(wanted, lab, TQor::DifferenceFunction::CIE2000);
  }

  const TProcLinkPar& par_;
  const int ink_;
};

constexpr int kLevels = 16, kStep = 17;  // of the ink, up to 255

// Through the device values at these levels. Towards the solid the ink goes over to what it is in the source,
// so that solids stay solid.
UDLCleanChannels::Curve MakeCurve(const std::array<double, kLevels>& values) {
  constexpr double kKept = 0.75;
  UDLCleanChannels::Curve curve;
  for (int byte = 0; byte < 256; ++byte) {
    const int level = std::min(byte / kStep, kLevels - 2);
    const double value =
        std::lerp(values[level], values[level + 1], static_cast<double>(byte - level * kStep) / kStep);
    const double ink = byte / 255.0, kept = std::max(0.0, (ink - kKept) / (1 - kKept));
    curve[byte] = static_cast<float>(255 * (1 - std::lerp(value, 1 - ink, kept)));
  }
  return curve;
}

}  // namespace

// Only while the tables give their inks uncorrected.
std::optional<UDLCleanChannels> TProcLinkUnified::MakeCleanChannels(const UnifiedTables& tables) {
  const TProcLinkPar& par = GetProcLinkPar();
  TCleanColorsSettings settings = par.cleanColors;
  const int black = par.source->GetKInk(), printedBlack = par.destination->GetKInk();
  const bool isBlackPure = par.blackMap == TQor::BlackGeneration::SamePure && black >= 0 && printedBlack >= 0;

  const std::vector<int> numbers = GetInkNumbers(*par.source);
  const int inks = par.source->GetNrInks(), printedInks = par.destination->GetNrInks();
  const auto findInk = [&](int number) {
    const auto found = std::ranges::find(numbers, number);
    return number < 0 || number >= printedInks || found == numbers.end()
               ? -1
               : static_cast<int>(found - numbers.begin());
  };

  std::vector<UDLCleanChannels::Primary> primaries;
  const auto add = [&](int ink, int printed, const auto& getValue) {
    std::array<double, kLevels> values;
    for (int level = 0; level < kLevels; ++level)
      if (!getValue(level * kStep, values[level])) return false;
    primaries.push_back({ink, printed, MakeCurve(values)});
    return true;
  };
  for (const int number : settings.GetPrimaries()) {
    const int ink = findInk(number);
    if (ink < 0 || (isBlackPure && ink == black)) continue;
    const SingleInk single(par, number);
    const bool isAdded = add(ink, number, [&](int byte, double& value) {
      std::vector<std::uint8_t> amounts(inks);
      std::vector<double> device(inks, 1.0);
      std::array<double, 3> lab;
      amounts[ink] = static_cast<std::uint8_t>(byte);
      device[ink] = 1 - byte / 255.0;
      const auto printed = tables.ConvertAmounts(amounts);
      if (!printed || par.source->ToLab(device, lab, par.ToXYZ(par.intent)) != 0) return false;
      value = single.Find(lab, 1 - (*printed)[number] / 255.0);
      return true;
    });
    if (!isAdded) return std::nullopt;
  }
  if (isBlackPure) {
    // The exact way prints black alone with black.
    const auto pipeline = GetPipeline();
    if (!pipeline) return std::nullopt;
    const bool isAdded =
        add(black, printedBlack, [&, sample = pipeline->MakeSample()](int byte, double& value) {
          std::vector<double> device(inks, 1.0), printed(printedInks);
          device[black] = 1 - byte / 255.0;
          if (sample(device, printed, nullptr) != 0) return false;
          value = printed[printedBlack];
          return true;
        });
    if (!isAdded) return std::nullopt;
  }

  std::vector<UDLCleanChannels::Secondary> secondaries;
  for (const auto& [first, second] : settings.GetSecondaries())
    if (const std::array sources{findInk(first), findInk(second)};
        std::ranges::min(sources) >= 0 && first != second)
      secondaries.push_back({sources, {first, second}});
  return UDLCleanChannels(inks, std::move(primaries), std::move(secondaries));
}

std::optional<UDLSolidCorrection> TProcLinkUnified::MakeSolidCorrection(const UnifiedTables& tables) const {
  const TProcLinkPar& par = GetProcLinkPar();
  const std::size_t inks = par.source->GetNrInks(), printedInks = par.destination->GetNrInks();
  std::vector<UDLSolidCorrection::Solid> solids;
  for (std::size_t ink = 0; ink < std::min(inks, par.solids.size()); ++ink) {
    const auto& wanted = par.solids[ink];
    if (wanted.size() < printedInks) continue;
    std::vector<std::uint8_t> solid(inks);
    solid[ink] = 255;
    const auto printed = tables.ConvertAmounts(solid);
    if (!printed) return std::nullopt;
    std::vector<float> difference;
    for (std::size_t i = 0; i < printedInks; ++i)
      difference.push_back(static_cast<float>(255 * (1 - std::clamp(wanted[i], 0.0, 1.0)) - (*printed)[i]));
    solids.push_back({static_cast<int>(ink), std::move(difference)});
  }
  const auto* const unified = dynamic_cast<const TProcUnified*>(par.source.get());
  return UDLSolidCorrection(static_cast<int>(inks), std::move(solids),
                            unified ? unified->GetOpaqueSpotInks() : UDLSolidCorrection::Opacities());
}

bool TProcLinkUnified::AddCorrections(UnifiedTables& tables) {
  if (HasLab()) {
    auto clean = MakeCleanChannels(tables);
    if (!clean) return false;
    tables.SetCleanChannels(std::move(*clean));
  }
  auto solids = MakeSolidCorrection(tables);
  if (!solids) return false;
  tables.SetSolidCorrection(std::move(*solids));
  return true;
}
