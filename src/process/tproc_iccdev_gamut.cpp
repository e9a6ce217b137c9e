#include <algorithm>

#include "ink/database/inksettable.h"
#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "process/tproc_iccdev.h"
#include "separation/txyz2devmethod.h"

namespace {

using TQor::InkSetInk;

constexpr int kBlack = 3;

// Triangles that cover the colours of a process, by the device values of their corners.
class Surface {
 public:
  using Pair = std::array<int, 2>;  // of inks

  Surface(int inks, int levels) : inks_(inks), last_(levels - 1) {}

  const std::vector<double>& Corners() const { return corners_; }
  int Triangles() const { return static_cast<int>(corners_.size()) / inks_ / 3; }

  // All mixtures of a pair, on top of solids.
  void AddSheet(Pair pair, const std::vector<int>& solids = {}) {
    const auto add = [&](const Triangle& triangle) {
      Add(triangle, pair, solids);
      Add(triangle, {pair[1], pair[0]}, solids);
    };
    for (int row = 0; row < last_; ++row) {
      for (int i = 0; i <= row; ++i) add({{{row, i}, {row + 1, i}, {row + 1, i + 1}}});
      for (int i = 0; i < row; ++i) add({{{row, i}, {row, i + 1}, {row + 1, i + 1}}});
    }
  }

  // Where one ink of a pair is solid, down to the solid black.
  void AddWalls(Pair pair) {
    const auto add = [&](const Triangle& triangle) {
      Add(triangle, {pair[1], kBlack}, {pair[0]});
      Add(triangle, {pair[0], kBlack}, {pair[1]});
    };
    for (int row = 0; row < last_; ++row) {
      for (int i = 0; i < last_; ++i) add({{{i, row}, {i, row + 1}, {i + 1, row}}});
      for (int i = 0; i < last_; ++i) add({{{i, row + 1}, {i + 1, row}, {i + 1, row + 1}}});
    }
  }

 private:
  // The levels of two inks at each corner, from 0 for none to the last for a solid.
  using Triangle = std::array<std::array<int, 2>, 3>;

  void Add(const Triangle& triangle, Pair varied, const std::vector<int>& solids) {
    std::vector<double> device(inks_, 1.0);
    for (const int ink : solids) device[ink] = 0;
    for (const auto& levels : triangle) {
      for (const int i : {0, 1}) device[varied[i]] = 1 - static_cast<double>(levels[i]) / last_;
      corners_.insert(corners_.end(), device.begin(), device.end());
    }
  }

  int inks_, last_;
  std::vector<double> corners_;
};

constexpr Surface::Pair kPairs[] = {{0, 1}, {1, 2}, {2, 0}};
int ThirdInk(Surface::Pair pair) { return 3 - pair[0] - pair[1]; }

// Inks that widen the gamut, orange as red and violet as blue, and their neighbours among cyan, magenta and
// yellow.
struct ExtraInk {
  InkSetInk ink;
  std::array<InkSetInk, 2> neighbours;
};
constexpr ExtraInk kRed{InkSetInk::Red, {InkSetInk::Magenta, InkSetInk::Yellow}},
    kGreen{InkSetInk::Green, {InkSetInk::Cyan, InkSetInk::Yellow}},
    kBlue{InkSetInk::Blue, {InkSetInk::Cyan, InkSetInk::Magenta}};

}  // namespace

std::vector<InkSetInk> TProcICCDev::GetStandardInks() const {
  const auto database = GetLibrary()->GetInkDatabase();
  if (!database || GetInkSet(false) == TQor::InkSet::Unknown) return {};
  return GetInkSetInks(*database, GetInkInfo(), false);
}

// ---- the surface ----

std::optional<int> TProcICCDev::GetGamutData(std::vector<double>* vertices, const TIlluminant*, bool flag,
                                             const std::vector<bool>&) {
  if (flag || Load() != 0) return std::nullopt;
  const int levels = GetNrOfGridPointsA2B().value_or(16);
  if (levels < 2) return std::nullopt;

  Surface surface(GetNrInks(), levels);
  if (GetNrInks() >= 3)
    for (const auto pair : kPairs) surface.AddSheet(pair);
  if (GetNrInks() == 3)
    for (const auto pair : kPairs) surface.AddSheet(pair, {ThirdInk(pair)});
  if (GetNrInks() >= 4) {
    for (const auto pair : kPairs) surface.AddWalls(pair);
    for (const auto pair : kPairs) surface.AddSheet(pair, {ThirdInk(pair), kBlack});
  }
  if (GetNrInks() > 4 && GetNrInks() <= 7) {
    const auto inks = GetStandardInks();
    for (const auto& [ink, neighbours] : {kRed, kBlue, kGreen}) {
      const auto found = std::ranges::find(inks, ink);
      if (found == inks.end()) continue;
      const int extra = static_cast<int>(found - inks.begin());
      for (const InkSetInk neighbour : neighbours) surface.AddSheet({static_cast<int>(neighbour), extra});
      for (const InkSetInk neighbour : neighbours) surface.AddWalls({static_cast<int>(neighbour), extra});
    }
  }
  if (vertices) {
    vertices->resize(9 * surface.Triangles());
    if (ToLab(surface.Corners(), *vertices, {}) != 0) return std::nullopt;
  }
  return surface.Triangles();
}

// ---- what can be printed ----

bool TProcICCDev::IsInsideGamut(const TIlluminant* illuminant, const TObserver* observer, ColorIn xyz) {
  if (Load() != 0) return false;
  if (IsReversible()) {
    const TXYZ2DevMethod* const method = CreateFourChannelMethod();
    return method &&
           method->IsInGamut(MakeConversionMap(TQor::RenderingIntent::Absolute, TQor::GamutMapping::OfProcess,
                                               TQor::BlackGeneration::None),
                             xyz);
  }
  // Tables of many inks are coarse: what comes back within this distance counts as printed.
  constexpr double kTolerance = 5;
  std::vector<double> device(GetNrInks());
  double quality = 0;
  const FromXYZPar par{.illuminant = illuminant, .observer = observer, .prefersProfileTable = true};
  return FromXYZOneInit(xyz, device, quality, par) == 0 && quality >= -kTolerance;
}

bool TProcICCDev::IsInsideGamutLab(const TIlluminant* illuminant, const TObserver* observer, ColorIn lab) {
  if (Load() != 0) return false;
  if (IsReversible()) return TProc::IsInsideGamutLab(illuminant, observer, lab);
  std::vector<double> device(GetNrInks());
  double quality = 0;
  const FromXYZPar par{.illuminant = illuminant, .observer = observer, .prefersProfileTable = true};
  return FromLabMWP(lab, device, quality, par) == 0 && quality >= 0;
}

// ---- grids and orders of inks ----

std::vector<std::vector<double>> TProcICCDev::DoGetGridCombinations() {
  const int levels = Load() == 0 ? GetNrOfGridPointsA2B().value_or(2) : 0;
  if (levels < 2) return {};
  std::vector<double> grid(levels);
  for (int i = 0; i < levels; ++i) grid[i] = 1 - i / (levels - 1.0);
  return std::vector(GetNrInks(), grid);
}

std::vector<std::vector<int>> TProcICCDev::GetInkOrder() {
  using enum InkSetInk;
  using Group = std::vector<InkSetInk>;  // in the order of the search, behind them black
  const struct {
    InkSetInk extra;
    Group with[2], without;
  } sectors[] = {
      {Red, {{Red, Magenta, Black}, {Red, Yellow, Black}}, {Magenta, Yellow, Black}},
      {Green, {{Green, Yellow, Black}, {Cyan, Green, Black}}, {Cyan, Yellow, Black}},
      {Blue, {{Cyan, Blue, Black}, {Magenta, Blue, Black}}, {Cyan, Magenta, Black}},
  };
  const auto inks = GetStandardInks();
  if (inks.size() < 4) return TProc::GetInkOrder();

  const TQor::InkSet set = GetInkSet(false);
  const auto channels = GetInkSetInksInInkSet(set);
  std::vector<Group> groups;
  for (const auto& places : GetExtraInkChannelSubstitutions(set, Places::ofInks)) {
    Group& group = groups.emplace_back(4);
    for (std::size_t i = 0; i < places.size(); ++i)
      if (places[i] >= 0) group[places[i]] = channels[i];
  }
  if (inks.size() > 4)
    for (const auto& [extra, with, without] : sectors) {
      if (std::ranges::find(inks, extra) == inks.end())
        groups.push_back(without);
      else
        groups.insert(groups.end(), std::begin(with), std::end(with));
    }

  std::vector<std::vector<int>> orders;
  for (const Group& group : groups) {
    std::vector<int>& order = orders.emplace_back();
    for (const InkSetInk ink : inks) {
      const auto place = std::ranges::find(group, ink) - group.begin();
      const bool isUsed = place < std::ssize(group);
      order.push_back(!isUsed ? -1 : ink == Black ? 0 : static_cast<int>(place) + 1);
    }
  }
  return orders;
}
