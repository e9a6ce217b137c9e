/*
 * Builds the surface of a process's colours as a flat list of device values, in which 1 is no ink
 * and 0 a solid. The inks are first arranged by place, so that the geometry can speak of cyan,
 * magenta, yellow and black wherever they stand on the press. Faces then spread from the paper,
 * strips lead down to solid black, and faces or fans close the dark end; the extra inks come last.
 * Neighbouring pieces must use the same levels and run their shared edges in opposite directions,
 * or the surface gets gaps or turned triangles.
 */
#include "process/gamut_surface.h"

#include <algorithm>

#include "inkset/ink_matching.h"
#include "inkset/inksettable.h"
#include "library/tlibrary.h"

namespace {

using TQor::InkSetInk;

constexpr int kBlack = 3;

// Pairs stand in the order of their hues, against the clock in the plane of a* and b*.
constexpr GamutSurface::Pair kPairs[] = {{0, 1}, {1, 2}, {2, 0}};
// The places 0, 1 and 2 add up to 3, so the pair {2, 0} leaves 1. Holds only for pairs of the
// first three.
int ThirdInk(GamutSurface::Pair pair) { return 3 - pair[0] - pair[1]; }

// Inks that widen the gamut, orange as red and violet as blue, and their neighbours among cyan, magenta and
// yellow.
struct ExtraInk {
  InkSetInk ink;
  GamutSurface::Pair neighbours;
};
constexpr ExtraInk kExtraInks[] = {
    {InkSetInk::Red, {1, 2}}, {InkSetInk::Blue, {0, 1}}, {InkSetInk::Green, {2, 0}}};

}  // namespace

// ---- triangles ----

void GamutSurface::AddFace(Pair pair, const std::vector<int>& solids) {
  // Covers the half of the square where the first ink has at least the level of the second.
  // Exchanging the inks gives the other half but mirrors the triangle, so two corners are
  // exchanged as well to keep its direction.
  const auto add = [&](const Triangle& triangle) {
    Add(triangle, pair, solids);
    Add(Turned(triangle), {pair[1], pair[0]}, solids);
  };
  // A row has row + 1 triangles of one kind and row of the other. Three levels make last_ 2, thus
  // 1 + 3 triangles, and 8 with the other half.
  for (int row = 0; row < last_; ++row) {
    for (int i = 0; i <= row; ++i) add({{{row, i}, {row + 1, i}, {row + 1, i + 1}}});
    for (int i = 0; i < row; ++i) add({{{row, i}, {row + 1, i + 1}, {row, i + 1}}});
  }
}

void GamutSurface::AddStrips(Pair pair) {
  // The levels are those of the varied ink, then of black. One strip holds the first ink solid and
  // the other the second; the second strip is the mirror image and therefore turned.
  const auto add = [&](const Triangle& triangle) {
    Add(triangle, {pair[1], kBlack}, {pair[0]});
    Add(Turned(triangle), {pair[0], kBlack}, {pair[1]});
  };
  for (int row = 0; row < last_; ++row) {
    for (int i = 0; i < last_; ++i) add({{{i, row}, {i, row + 1}, {i + 1, row}}});
    for (int i = 0; i < last_; ++i) add({{{i, row + 1}, {i + 1, row + 1}, {i + 1, row}}});
  }
}

void GamutSurface::AddFans(Pair pair, int solidInks) {
  const auto add = [&](const Triangle& triangle, int varied, int solid) {
    Add(triangle, {varied, kBlack}, {solid});
    // The third corner just added is only a stand-by: its values are overwritten with the common
    // tip of the fan, where the first `solidInks` places are solid and the others don't print.
    const auto last = corners_.end() - inks_;
    for (int place = 0; place < inks_; ++place) last[channels_[place]] = place < solidInks ? 0 : 1;
  };
  for (int i = 0; i < last_; ++i) {
    // A fan runs along the edge of its strip at solid black, in the other direction. That is why
    // the turned triangle belongs to the strip that isn't turned.
    const Triangle triangle{{{i, last_}, {i + 1, last_}, {last_, last_}}};
    add(Turned(triangle), pair[1], pair[0]);
    add(triangle, pair[0], pair[1]);
  }
}

void GamutSurface::RemoveUnknown(TProc& proc) {
  const auto isKnown = [&](std::span<const double> triangle) {
    for (; !triangle.empty(); triangle = triangle.subspan(inks_))
      if (!proc.AcceptsChannelValues(triangle.first(inks_))) return false;
    return true;
  };
  // One refused corner takes the whole triangle out. With five inks, a triangle is 15 values in a
  // row.
  std::vector<double> known;
  for (auto triangle = corners_.begin(); triangle != corners_.end(); triangle += 3 * inks_)
    if (isKnown({triangle, triangle + 3 * inks_})) known.insert(known.end(), triangle, triangle + 3 * inks_);
  corners_ = std::move(known);
}

void GamutSurface::Add(const Triangle& triangle, Pair varied, const std::vector<int>& solids) {
  // The values of the solids and of the inks that don't print stay the same for all three corners;
  // only the varied pair is set anew. With five levels last_ is 4, and level 1 gives 0.75.
  std::vector<double> device(inks_, 1.0);
  for (const int ink : solids) device[channels_[ink]] = 0;
  for (const auto& levels : triangle) {
    for (const int i : {0, 1}) device[channels_[varied[i]]] = 1 - static_cast<double>(levels[i]) / last_;
    corners_.insert(corners_.end(), device.begin(), device.end());
  }
}

std::optional<int> GamutSurface::ToLab(TProc& proc, const TProc::ToXYZPar& par,
                                       std::vector<double>* vertices) const {
  // Without `vertices` nothing is converted and only the triangles are counted. Otherwise each
  // corner gets three Lab values.
  const std::size_t corners = corners_.size() / inks_;
  if (vertices) {
    vertices->resize(3 * corners);
    if (proc.ToLab(corners_, *vertices, par) != 0) return std::nullopt;
  }
  return static_cast<int>(corners / 3);
}

// ---- surfaces ----

std::vector<InkSetInk> GetStandardInks(const TProc& proc) {
  if (proc.GetInkSet(false) == TQor::InkSet::Unknown) return {};
  return GetInkSetInks(*proc.GetLibrary(), proc.GetInkInfo(), false);
}

std::string TellOtherInks(const TProc& press, int inks, TQor::InkSet set) {
  if (press.GetNrInks() == inks && (inks <= 4 || StandardizeInkSetNumber(set) == press.GetInkSet(false)))
    return {};
  std::string difference = "has others";
  FindValuesOfInks(GetInksInInkSet(set), press.GetInkInfo(), difference);
  return press.GetName() + " " + difference;
}

namespace {

// Whether the solids of the first three run against the clock, as cyan, magenta and yellow do.
bool FollowTheirHues(TProc& proc, std::span<const int> channels) {
  // Three rows of device values, each with one solid alone.
  const std::size_t inks = channels.size();
  std::vector<double> device(3 * inks, 1.0);
  for (std::size_t i = 0; i < 3; ++i) device[i * inks + channels[i]] = 0;
  std::array<double, 9> labs{};
  proc.ToLab(device, labs, {});
  const auto way = [&](int to, int axis) { return labs[3 * to + axis] - labs[axis]; };
  // The sign of the cross product of the ways from the first solid to the second and third. With
  // a* and b* at (-37, -50), (74, -3) and (-5, 93) it compares 111 * 143 with 47 * 32, which is
  // against the clock. Equal products leave the order as it is.
  return way(1, 1) * way(2, 2) >= way(1, 2) * way(2, 1);
}

// The channel for each place in the surface.
std::vector<int> ArrangeInks(TProc& proc) {
  const int inks = proc.GetNrInks();
  std::vector<int> channels;
  for (const int ink : proc.GetCmykInks())
    if (ink < inks) channels.push_back(ink);
  // Inks that aren't among the CMYK ones follow in the order of the press.
  for (int ink = 0; ink < inks; ++ink)
    if (std::ranges::count(channels, ink) == 0) channels.push_back(ink);
  // Moves black behind the other three, whose order stays: 3 0 1 2 with black in channel 3 becomes
  // 0 1 2 3.
  if (proc.HasCmykBlack())
    std::ranges::stable_partition(std::span(channels).first(kBlack + 1),
                                  [&](int ink) { return ink != proc.GetKInk(); });
  // Others than the standard inks stand in any order.
  if (inks >= 3 && inks <= kBlack + 1 && !FollowTheirHues(proc, channels))
    std::swap(channels[0], channels[1]);
  return channels;
}

}  // namespace

GamutSurface MakeGamutSurface(TProc& proc, int levels, DarkEnd darkEnd, const std::vector<bool>& inkMask) {
  const int inks = proc.GetNrInks();
  const std::vector<int> channels = ArrangeInks(proc);
  const auto prints = [&](int place) {
    return place < inks && InkLimits{.mask = inkMask}.Allows(channels[place]);
  };
  GamutSurface surface(channels, levels);
  if (inks < 3) return surface;
  for (const auto pair : kPairs) surface.AddFace(pair);
  const bool hasBlack = prints(kBlack);
  const int solidInks = darkEnd == DarkEnd::fans ? inks : std::min(inks, kBlack + 1);
  if (hasBlack)
    for (const auto pair : kPairs) surface.AddStrips(pair);
  for (const auto pair : kPairs) {
    // The dark faces are seen from the other side than the light ones, so their pairs are
    // reversed.
    const GamutSurface::Pair fromBelow{pair[1], pair[0]};
    if (!hasBlack)
      surface.AddFace(fromBelow, {ThirdInk(pair)});
    else if (darkEnd != DarkEnd::faces)
      surface.AddFans(pair, solidInks);
    else
      surface.AddFace(fromBelow, {ThirdInk(pair), kBlack});
  }
  if (inks <= 4) return surface;
  // This list goes by channel, while the surface goes by place; hence the second search below. It
  // is empty for an unknown set, and then no extra ink is found.
  const auto standardInks = GetStandardInks(proc);
  for (const auto& [ink, neighbours] : kExtraInks) {
    const auto found = std::ranges::find(standardInks, ink);
    if (found == standardInks.end()) continue;
    const auto channel = static_cast<int>(found - standardInks.begin());
    const auto extra = static_cast<int>(std::ranges::find(channels, channel) - channels.begin());
    if (!prints(extra)) continue;
    // Red between magenta and yellow gives the pairs magenta with red and red with yellow, still
    // in the order of the hues. The face of magenta with yellow stays.
    const GamutSurface::Pair pairs[] = {{neighbours[0], extra}, {extra, neighbours[1]}};
    for (const auto pair : pairs) surface.AddFace(pair);
    if (!hasBlack) continue;
    for (const auto pair : pairs) surface.AddStrips(pair);
    if (darkEnd != DarkEnd::faces)
      for (const auto pair : pairs) surface.AddFans(pair, solidInks);
  }
  return surface;
}
