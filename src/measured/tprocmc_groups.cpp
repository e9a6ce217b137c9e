#include <algorithm>

#include "inkset/inksettable.h"
#include "library/tlibrary.h"
#include "measured/tprocmc.h"
#include "process/gamut_surface.h"
#include "separation/black_separation.h"
#include "separation/cluster_inversion.h"
#include "separation/txyz2devmcmethod.h"

// How the inks of colours are found within the series of a chart.

namespace {

using Grid = TProcDataStructure;
using SubMethod = TXYZ2DevMcMethod::SubMethod;

constexpr int kFirstInks = 4;

// Asks with the same choice of inks every time.
class ChosenInks : public TXYZ2DevMcMethod {
 public:
  ChosenInks(const TLibrary& library, TXYZ2DevSetup setup, std::vector<SubMethod> main,
             std::vector<SubMethod> extra, TQor::InkSet inkSet, InkChoice choice)
      : TXYZ2DevMcMethod(library, std::move(setup), std::move(main), std::move(extra), inkSet),
        choice_(std::move(choice)) {}

  using TXYZ2DevMethod::Convert;
  bool Convert(const TMap& options, ColorIn xyz, std::span<double> device, double& distance,
               const InkChoice&) const override {
    return TXYZ2DevMcMethod::Convert(options, xyz, device, distance, choice_);
  }

 private:
  const InkChoice choice_;
};

using Print = decltype(TXYZ2DevSetup::toXYZ);

// The place of each channel in a group, without those that may not print. Nothing for a series that prints
// one of them solid, and for one without inks or with more than four.
std::vector<int> ChannelsOf(const Grid::Series& series, const std::vector<bool>& mayPrint) {
  std::vector<int> channels;
  int count = 0;
  for (std::size_t ink = 0; ink < series.keys.size(); ++ink) {
    const int key = series.keys[ink];
    if (key == Grid::kSolid && !mayPrint[ink]) return {};
    const bool isVaried = key >= Grid::kPrimary && mayPrint[ink];
    channels.push_back(isVaried              ? count++
                       : key == Grid::kSolid ? TXYZ2DevMcMethod::kSolid
                                             : TXYZ2DevMcMethod::kUnused);
  }
  return count == 0 || count > kFirstInks ? std::vector<int>() : channels;
}

// Groups tell inks by their places: first cyan, magenta, yellow and black, then the extra ones. Tables can
// have them in another order.
bool HasInksInOrderOfSet(const TProc& press) {
  const auto inks = GetStandardInks(press);
  return inks.empty() || inks == GetInkSetInksInInkSet(StandardizeInkSetNumber(press.GetInkSet(false)));
}

// Whether each series prints with inks that may print, or is part of one that does.
bool KeepsGroups(std::span<const Grid::Series> groups, const std::vector<bool>& mayPrint) {
  const auto isPartOf = [&](const Grid::Series& part, const Grid::Series& whole) {
    for (std::size_t ink = 0; ink < mayPrint.size(); ++ink) {
      if (whole.keys[ink] != Grid::kAbsent && !mayPrint[ink]) return false;
      if (part.keys[ink] != Grid::kAbsent && mayPrint[ink] && whole.keys[ink] == Grid::kAbsent) return false;
    }
    return true;
  };
  return std::ranges::all_of(groups, [&](const Grid::Series& part) {
    return std::ranges::any_of(groups, [&](const Grid::Series& whole) { return isPartOf(part, whole); });
  });
}

// In a group of four with an extra ink, that one has the part of black.
int BlackChannelOf(const std::vector<int>& channels, int black) {
  for (std::size_t ink = channels.size(); ink-- > kFirstInks;)
    if (channels[ink] >= 0) return channels[ink];
  return black >= 0 ? std::max(channels[black], -1) : -1;
}

SubMethod MakeGroup(std::vector<int> channels, int black, const Print& toXYZ,
                    const std::array<double, 3>& paper) {
  constexpr int kGridLevels = 9;
  const int count = static_cast<int>(std::ranges::count_if(channels, [](int place) { return place >= 0; }));
  TXYZ2DevSetup setup{
      .channels = count,
      .blackChannel = BlackChannelOf(channels, black),
      .toXYZ =
          [toXYZ, channels, count](std::span<const double> values, std::span<double> xyz) {
            std::vector<double> device;
            device.reserve(xyz.size() / 3 * channels.size());
            for (; !values.empty(); values = values.subspan(count))
              for (const int place : channels)
                device.push_back(place >= 0 ? values[place] : place == TXYZ2DevMcMethod::kSolid ? 0.0 : 1.0);
            return toXYZ(device, xyz);
          },
      .paper = paper};
  SubMethod group{nullptr, std::move(channels)};
  if (count == kFirstInks)
    group.method = std::make_unique<TXYZ2DevS2SMethod>(std::move(setup), kGridLevels);
  else
    group.method = std::make_unique<TXYZ2DevClgMethod>(std::move(setup), kGridLevels, count);
  return group;
}

}  // namespace

std::shared_ptr<const TXYZ2DevMethod> TProcMC::CreateFromXYZMethod(const InkFinders::Condition& condition) {
  const Grid& grid = Measured().GetStructure();
  const auto& mayPrint = condition.mayPrint;
  // Where one series holds all that may print, nothing has to be put together.
  const auto holdsAll = [&](const Grid::Series& series) {
    for (std::size_t ink = 0; ink < mayPrint.size(); ++ink)
      if (mayPrint[ink] ? series.keys[ink] < Grid::kPrimary : series.keys[ink] == Grid::kSolid) return false;
    return true;
  };
  if (std::ranges::count(mayPrint, true) <= kFirstInks && std::ranges::any_of(grid.GetSeries(), holdsAll))
    return nullptr;
  if (!HasInksInOrderOfSet(*this)) return nullptr;

  const Print toXYZ = [this, light = condition.illuminant, observer = *condition.observer](
                          std::span<const double> device, std::span<double> xyz) {
    return DoToXYZArray(device, xyz, {.illuminant = light, .observer = &observer});
  };
  std::array<double, 3> paper;
  if (toXYZ(std::vector(mayPrint.size(), 1.0), paper) != 0) return nullptr;

  // The groups go by which extra inks a request leaves out. Without one of the first inks they are others,
  // and where a group is lost whose other inks no other one has.
  const int measured = static_cast<int>(grid.GetSeries().size()) - grid.GetNrOfExtendedSeries();
  const bool areKept = std::find(mayPrint.begin(), mayPrint.end(), false) - mayPrint.begin() >= kFirstInks &&
                       KeepsGroups(grid.GetSeries().first(measured), mayPrint);
  const std::vector<bool> all(mayPrint.size(), true);
  std::vector<SubMethod> main, extra;
  const auto add = [&](int series, std::vector<SubMethod>& groups) {
    auto channels = ChannelsOf(grid.GetSeries()[series], areKept ? all : mayPrint);
    if (!channels.empty()) groups.push_back(MakeGroup(std::move(channels), GetKInk(), toXYZ, paper));
  };
  for (int series = 0; series < measured; ++series) add(series, main);
  for (int series = measured; areKept && series < std::ssize(grid.GetSeries()); ++series) add(series, extra);
  if (main.empty()) return nullptr;
  // The first group only has its turn when the others lack hues; without black they all lack greys.
  if (!areKept) add(0, main);
  TXYZ2DevMethod::InkChoice choice;
  if (areKept) choice = {.mask = mayPrint, .extendedGamut = IsExtendedGamutProc()};
  TXYZ2DevSetup setup{.channels = GetNrInks(), .blackChannel = GetKInk(), .toXYZ = toXYZ};
  if (areKept) setup.inks = GetInkSetInks(*GetLibrary(), GetInkInfo(), false);
  setup.isKnown = [this](std::span<const double> device) { return AcceptsChannelValues(device); };
  return std::make_shared<ChosenInks>(*GetLibrary(), std::move(setup), std::move(main), std::move(extra),
                                      GetInkSet(false), std::move(choice));
}
