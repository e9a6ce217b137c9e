/*
 * Builds the upper skin of the colours that inks print, seen along one axis of the colour space. A
 * surface is the grid of overprints of two inks, with the other inks fixed, cut into triangles
 * whose heights can be looked up. The skin starts from pairs of single inks on paper, in which
 * higher surfaces displace lower ones and covered inks are dropped as darkening. Only then does it
 * grow outwards, by a third ink over pairs that are solid in one ink. Device values are 1 for no
 * ink and 0 for solid.
 */
#include "separation/top_surface.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <locale>
#include <numbers>
#include <ostream>
#include <sstream>

#include "platform/numeric/geometry.h"
#include "platform/text/messages.h"

namespace {

using Colour = TPrimComb::Colour;
constexpr double kTurn = 2 * std::numbers::pi;
// Heights closer than this count as equal, so that shared corners and rounding do not make one
// surface cover another.
constexpr double kSameHeight = 1e-5;

// Each side of a surface joins two corners: 0 is without ink, 1 ink A, 2 ink B, 3 both.
constexpr std::array<std::array<int, 2>, 4> kSides{{{0, 1}, {0, 2}, {1, 3}, {2, 3}}};

}  // namespace

std::optional<double> PlaneAngle(double x, double y) {
  // A point on the axis has no hue. Other angles are moved from the range of atan2 into one turn
  // from 0, so straight down gives three quarters of a turn.
  if (x == 0 && std::abs(y) <= 0.001) return std::nullopt;
  const double angle = std::atan2(y, x);
  return angle < 0 ? angle + kTurn : angle;
}

// Looks for a whole number of turns that brings phi into the interval, which may thus reach beyond
// one turn: 0.1 lies in 6 to 6.5, since 0.1 + 6.283 does. The bounds themselves belong to it.
bool AngleInInterval(double phi, double low, double high) {
  return low <= high && std::ceil((low - phi) / kTurn) <= std::floor((high - phi) / kTurn);
}

// ---- one surface ----

TPrimComb::TPrimComb(const PrintedColours& press, int inkA, int inkB, std::vector<double> base,
                     int maskingInk)
    : inkA_(inkA),
      inkB_(inkB),
      maskingInk_(maskingInk),
      base_(std::move(base)),
      levelsA_(press.levels[inkA]),
      levelsB_(press.levels[inkB]),
      x_(press.mode == 0 ? 1 : 0),
      y_(press.mode < 2 ? 2 : 1),
      height_(press.mode) {
  // -1 marks the two inks that vary. No real device value equals it, so comparing bases tells
  // whether two surfaces have the same pair and the same fixed inks, and counting solids leaves
  // the pair out.
  base_[inkA_] = base_[inkB_] = -1;
  // Row after row, as the index row * Columns() + column expects elsewhere. The masking needs the
  // whole grid and comes last.
  for (int row = 0; row < Rows(); ++row)
    for (int column = 0; column < Columns(); ++column) colours_.push_back(press.convert(Device(column, row)));
  MaskCrossingTriangles();
}

std::vector<double> TPrimComb::Device(int column, int row) const {
  std::vector<double> device = base_;
  device[inkA_] = levelsA_[column];
  device[inkB_] = levelsB_[row];
  return device;
}

bool TPrimComb::HasAtLeastAsManySolids(const TPrimComb& other) const {
  return std::ranges::count(base_, 0.0) >= std::ranges::count(other.base_, 0.0);
}

// A cell gives two triangles that share its diagonal, the even one below and the odd one above.
// With 9 columns, triangle 17 is the upper half of cell 8, at column 0 and row 1. Fewer than two
// columns would divide by zero, which Make rules out.
std::array<std::pair<int, int>, 3> TPrimComb::CornersOf(int triangle) const {
  const int cell = triangle / 2, column = cell % (Columns() - 1), row = cell / (Columns() - 1);
  const bool isUpper = triangle % 2 != 0;
  return {{isUpper ? std::pair(column + 1, row + 1) : std::pair(column, row),
           {column + 1, row},
           {column, row + 1}}};
}

// Empty when the colour is not over or under the triangle. The height of the colour itself plays
// no part. The box test spares the projection for the many triangles that are far away.
std::optional<double> TPrimComb::HeightOf(int triangle, const Colour& colour) const {
  Triangle corners;
  std::ranges::transform(CornersOf(triangle), corners.begin(),
                         [&](const auto& point) { return At(point.first, point.second); });
  for (const int axis : {x_, y_}) {
    const auto [low, high] = std::minmax({corners[0][axis], corners[1][axis], corners[2][axis]});
    if (colour[axis] < low || colour[axis] > high) return std::nullopt;
  }
  Colour up{};
  up[height_] = 1;
  const auto hit = proj_on_triangle_parline(corners, colour, up);
  return hit ? std::optional(hit->point[height_]) : std::nullopt;
}

// If the surface folds over itself, the triangles that touch the solid end of the masking ink are
// taken out, and the hiding is done afresh without them. What they covered in the first round can
// thus come back.
void TPrimComb::MaskCrossingTriangles() {
  std::vector<char> masked(CountTriangles());
  if (!HideCoveredTriangles(masked) || !HasInk(maskingInk_)) return;
  for (int triangle = 0; triangle < CountTriangles(); ++triangle)
    masked[triangle] = std::ranges::any_of(CornersOf(triangle), [&](const auto& point) {
      return maskingInk_ == inkA_ ? point.first == Columns() - 1 : point.second == Rows() - 1;
    });
  HideCoveredTriangles(masked);
}

// Tests the centre of a triangle against the others. A hidden triangle goes on covering unless it
// was masked from the start, so the result does not depend on the order. The return value tells
// whether something was hidden beyond the masked ones.
bool TPrimComb::HideCoveredTriangles(const std::vector<char>& masked) {
  isHidden_ = masked;
  bool folds = false;
  for (int triangle = 0; triangle < CountTriangles(); ++triangle) {
    Colour centre{};
    for (const auto& [column, row] : CornersOf(triangle))
      for (int i = 0; i < 3; ++i) centre[i] += At(column, row)[i] / 3;
    for (int other = 0; other < CountTriangles() && !isHidden_[triangle]; ++other) {
      if (other == triangle || masked[other]) continue;
      const auto height = HeightOf(other, centre);
      if (height && *height > centre[height_] + kSameHeight) isHidden_[triangle] = folds = true;
    }
  }
  return folds;
}

// A point counts if at least one visible triangle has it as a corner.
std::vector<Colour> TPrimComb::UsablePoints() const {
  std::vector<char> isUsable(colours_.size());
  for (int triangle = 0; triangle < CountTriangles(); ++triangle)
    if (!isHidden_[triangle])
      for (const auto& [column, row] : CornersOf(triangle)) isUsable[row * Columns() + column] = true;
  std::vector<Colour> points;
  for (std::size_t i = 0; i < colours_.size(); ++i)
    if (isUsable[i]) points.push_back(colours_[i]);
  return points;
}

std::optional<double> TPrimComb::LocatePoint(const Colour& colour) const {
  std::optional<double> highest;
  // An empty optional compares as less than any height, so misses do not disturb the maximum, and
  // the result stays empty if no visible triangle is hit.
  for (int triangle = 0; triangle < CountTriangles(); ++triangle)
    if (!isHidden_[triangle]) highest = std::max(highest, HeightOf(triangle, colour));
  return highest;
}

bool TPrimComb::LiesAbove(const Colour& colour) const {
  const auto height = LocatePoint(colour);
  return height && *height > colour[height_] + kSameHeight;
}

// ---- two surfaces ----

Colour TPrimComb::Corner(int number) const {
  return At(number % 2 ? Columns() - 1 : 0, number / 2 ? Rows() - 1 : 0);
}

// Keeps -1 for the ink that varies along the side and fixes the other one. Side 2 joins corners 1
// and 3, so ink A is solid and ink B varies. Two surfaces that share a side therefore give equal
// vectors.
std::vector<double> TPrimComb::DeviceOfSide(int side) const {
  const auto [from, to] = kSides[side];
  std::vector<double> device = base_;
  if (from % 2 == to % 2) device[inkA_] = from % 2 ? 0 : 1;
  if (from / 2 == to / 2) device[inkB_] = from / 2 ? 0 : 1;
  return device;
}

bool TPrimComb::CPsOnSameSideOfStraightCmnBound(int side, const Colour& colour) const {
  const Colour from = Corner(kSides[side][0]), to = Corner(kSides[side][1]);
  // Twice the area that a point spans with the side, above 0 on its left.
  const auto area = [&](const Colour& point) {
    return (to[x_] - from[x_]) * (point[y_] - from[y_]) - (to[y_] - from[y_]) * (point[x_] - from[x_]);
  };
  // The two corners on the side add nothing, so the sign of the sum tells on which side the
  // surface lies.
  double inner = 0;
  for (int corner = 0; corner < 4; ++corner) inner += area(Corner(corner));
  const double outside = std::copysign(1.0, inner) * -area(colour);
  // The area is the length of the side times the distance from it, so the tolerance is a distance
  // of 1e-5, whatever the length.
  return outside <= 1e-5 * std::hypot(to[x_] - from[x_], to[y_] - from[y_]);
}

// True if the surfaces share a side and both far corners of the other one lie beyond it. The first
// common side decides; without one the answer is no, and heights have to be compared.
bool TPrimComb::OnlyTouches(const TPrimComb& other) const {
  for (int side = 0; side < 4; ++side)
    for (int same = 0; same < 4; ++same) {
      if (DeviceOfSide(side) != other.DeviceOfSide(same)) continue;
      const auto& common = kSides[same];
      for (int corner = 0; corner < 4; ++corner)
        if (std::ranges::find(common, corner) == common.end() &&
            CPsOnSameSideOfStraightCmnBound(side, other.Corner(corner)))
          return false;
      return true;
    }
  return false;
}

// Tells where the other surface lies as seen from this one: Above means that the other is higher.
// Just the points of the other are looked up here, so swapping the two can give another answer.
TPrimComb::Place TPrimComb::CompareWith(const TPrimComb& other) const {
  if (base_ == other.base_) return Place::Same;
  if (OnlyTouches(other)) return Place::Beside;
  const auto points = other.UsablePoints();
  bool isUnder = false, isAbove = false, isBeside = points.empty();
  for (const Colour& point : points) {
    const auto height = LocatePoint(point);
    if (!height)
      isBeside = true;
    else if (std::abs(*height - point[height_]) > kSameHeight)
      (*height > point[height_] ? isUnder : isAbove) = true;
  }
  if (isUnder && isAbove) return Place::Crossing;
  if (isUnder) return Place::Under;
  if (isAbove) return Place::Above;
  // Points that miss this surface matter only if no height differed. Then a single miss is enough
  // for Beside.
  return isBeside ? Place::Beside : Place::Same;
}

// ---- hues ----

std::optional<HueInterval> TPrimComb::DeterminePosPhiMinPosDeltaPhi() const {
  struct Quadrant {
    double low = kTurn, high = -1;
    bool IsUsed() const { return high >= 0; }
  };
  std::array<Quadrant, 4> quadrants;
  for (const Colour& colour : colours_)
    if (const auto angle = PlaneAngle(colour[x_], colour[y_])) {
      // Rounding can turn a tiny negative angle into a full turn, which would be quadrant 4.
      Quadrant& quadrant = quadrants[std::min(3, static_cast<int>(*angle / (kTurn / 4)))];
      quadrant.low = std::min(quadrant.low, *angle);
      quadrant.high = std::max(quadrant.high, *angle);
    }
  const auto used = std::ranges::count_if(quadrants, &Quadrant::IsUsed);
  // With four quadrants in use the colours may surround the axis, and no interval would describe
  // them. The loops below rely on this too: one used and one unused quadrant make them stop.
  if (used == 0 || used == 4) return std::nullopt;

  int first = 0, last = 3;
  const bool goesThroughZero = quadrants[0].IsUsed() && quadrants[3].IsUsed();
  if (goesThroughZero) {
    for (first = 3; quadrants[first - 1].IsUsed();) --first;
    for (last = 0; quadrants[last + 1].IsUsed();) ++last;
  } else {
    while (!quadrants[first].IsUsed()) ++first;
    while (!quadrants[last].IsUsed()) --last;
  }
  // An interval through zero ends beyond a full turn: hues from 350 to 20 degrees become 350 with
  // a range of 30.
  const double low = quadrants[first].low, high = quadrants[last].high + (goesThroughZero ? kTurn : 0);
  return HueInterval{low, high - low};
}

std::vector<TPrimComb> TPrimComb::MakeSaturatingPrimCombs(const PrintedColours& press,
                                                          const TPrimary& third) const {
  // A third ink whose solid colour falls onto the surface in the plane, at whatever height, does
  // not widen it.
  if (HasInk(third.index) || LocatePoint(third.colour)) return {};
  std::vector<double> solid = base_;
  solid[inkA_] = solid[inkB_] = 0;
  const Colour two = press.convert(solid);
  solid[third.index] = 0;
  const Colour three = press.convert(solid);
  const auto saturation = [&](const Colour& colour) { return std::hypot(colour[x_], colour[y_]); };
  // The third ink over both solids has to land outside the surface and no nearer to the axis. Its
  // hue must also lie within that of the surface, if that has an interval.
  if (LocatePoint(three) || saturation(three) < saturation(two)) return {};
  const auto hue = PlaneAngle(three[x_], three[y_]);
  const auto hues = DeterminePosPhiMinPosDeltaPhi();
  if (hues && !(hue && AngleInInterval(*hue, hues->phiMin, hues->phiMin + hues->range))) return {};

  // One surface varies A and the third ink over solid B, the other B and the third ink over solid
  // A, so they continue the pair from its two solid sides. The third ink is the masking one if
  // they fold.
  std::vector<double> overB = base_, overA = base_;
  overB[inkB_] = overA[inkA_] = 0;
  return {{press, inkA_, third.index, overB, third.index}, {press, inkB_, third.index, overA, third.index}};
}

// ---- plots ----

TPrimComb::Grid TPrimComb::Differences(const Grid& values, Along along, Step step) const {
  const bool alongA = along == Along::A;
  const auto& levels = alongA ? levelsA_ : levelsB_;
  const int last = static_cast<int>(levels.size()) - 1;
  Grid slopes;
  for (int row = 0; row < Rows(); ++row)
    for (int column = 0; column < Columns(); ++column) {
      const int here = alongA ? column : row;
      const int to = std::min(here + 1, last);
      // At the ends the step is shortened or moved inwards. With levels 0 to 8, the forward step
      // at 8 uses 7 and 8 again, and the central step at 0 uses 0 and 1. Neighbouring levels must
      // differ.
      const int from = step == Step::Central ? std::max(here - 1, 0) : std::min(here, last - 1);
      const auto at = [&](int level) {
        return values[alongA ? row * Columns() + level : level * Columns() + column];
      };
      Colour slope;
      for (int i = 0; i < 3; ++i) slope[i] = (at(to)[i] - at(from)[i]) / (levels[to] - levels[from]);
      slopes.push_back(slope);
    }
  return slopes;
}

void TPrimComb::Dump(std::ostream& out, Values values) const {
  // Writing into a stream of its own keeps the locale and number format of `out` untouched.
  std::ostringstream text;
  text.imbue(std::locale::classic());
  text << std::fixed;
  const auto write = [&](const auto& numbers) {
    for (const double number : numbers) text << number << ' ';
  };
  if (values == Values::Colours) {
    for (int column = 0; column < Columns(); ++column)
      for (int row = 0; row < Rows(); ++row) {
        write(At(column, row));
        write(Device(column, row));
        text << '\n';
      }
    out << text.str();
    return;
  }
  Grid alongA = Differences(colours_, Along::A, Step::Forward);
  Grid alongB = Differences(colours_, Along::B, Step::Forward);
  if (values == Values::SecondDerivatives) {
    alongA = Differences(alongA, Along::A, Step::Central);
    alongB = Differences(alongB, Along::B, Step::Central);
  }
  for (int row = 0; row < Rows(); ++row) {
    for (int column = 0; column < Columns(); ++column) {
      const Colour &a = alongA[row * Columns() + column], &b = alongB[row * Columns() + column];
      write(std::array{levelsA_[column], levelsB_[row]});
      if (values == Values::Determinant) {
        // How the plane area changes with the two inks. Where it changes sign, the surface turns
        // over.
        write(std::array{a[x_] * b[y_] - b[x_] * a[y_]});
      } else {
        write(a);
        write(b);
      }
      text << '\n';
    }
    text << "\n\n";
  }
  out << text.str();
}

// ---- the top of all ----

std::optional<TTriangularTopSurface> TTriangularTopSurface::Make(PrintedColours press) {
  const auto hasRange = [](const auto& levels) { return levels.size() >= 2; };
  // A single level would leave no cells and no slopes, and the mode is used as an index of a
  // colour axis.
  if (press.levels.empty() || !std::ranges::all_of(press.levels, hasRange) || !press.convert ||
      press.mode < 0 || press.mode > 2) {
    error_mess_fl("TTriangularTopSurface::TTriangularTopSurface : Invalid Parameters");
    return std::nullopt;
  }
  TTriangularTopSurface surface(std::move(press));
  // The order matters: pairs need the sorted primaries, and the third inks build on the finished
  // pairs and skip the inks found to be darkening.
  surface.MakePrimaries();
  surface.DetermineNonSaturatedUmbrellaParts();
  surface.DetermineSaturatedUmbrellaParts();
  return surface;
}

void TTriangularTopSurface::MakePrimaries() {
  const std::vector<double> paper(press_.levels.size(), 1.0);
  for (std::size_t ink = 0; ink < paper.size(); ++ink) {
    std::vector<double> device = paper;
    device[ink] = 0;
    primaries_.push_back({press_.convert(device), static_cast<int>(ink)});
  }
  // From the highest down, so that the pairs of high inks are placed first. Equal heights keep the
  // order of the channels.
  std::ranges::stable_sort(primaries_, std::greater(),
                           [&](const TPrimary& primary) { return primary.colour[press_.mode]; });
}

void TTriangularTopSurface::DetermineNonSaturatedUmbrellaParts() {
  const std::vector<double> paper(press_.levels.size(), 1.0);
  for (std::size_t i = 0; i < primaries_.size(); ++i)
    for (std::size_t j = i + 1; j < primaries_.size(); ++j) {
      const TPrimary &a = primaries_[i], &b = primaries_[j];
      // The flags are read again for every pair, since a pair added before may have covered one of
      // these inks.
      if (!a.isDarkening && !b.isDarkening && AddPrimComb({press_, a.index, b.index, paper}))
        RemoveCoveredPrimaries();
    }
}

void TTriangularTopSurface::DetermineSaturatedUmbrellaParts() {
  // A copy, because AddPrimComb changes parts_ during the loop, and because the new surfaces are
  // not to be extended in their turn.
  const std::vector<TPrimComb> parts = parts_;
  for (const TPrimary& primary : primaries_)
    for (const TPrimComb& part : parts)
      if (!primary.isDarkening)
        for (const TPrimComb& saturated : part.MakeSaturatingPrimCombs(press_, primary))
          AddPrimComb(saturated);
}

// The first present surface that is not beside the new one decides: the new one takes its place or
// is dropped. To replace, it must lie above and have no more solid inks in its base. The result
// tells whether it was kept.
bool TTriangularTopSurface::AddPrimComb(const TPrimComb& part) {
  for (TPrimComb& present : parts_) {
    const auto place = present.CompareWith(part);
    if (place == TPrimComb::Place::Beside) continue;
    const bool replaces = place == TPrimComb::Place::Above && present.HasAtLeastAsManySolids(part);
    if (replaces) present = part;
    return replaces;
  }
  parts_.push_back(part);
  return true;
}

void TTriangularTopSurface::RemoveCoveredPrimaries() {
  // Begins with the lowest ink. Its surfaces go at once, so they no longer cover the inks that are
  // tested after it.
  for (auto primary = primaries_.rbegin(); primary != primaries_.rend(); ++primary) {
    if (primary->isDarkening || !IsPrimaryCovered(*primary)) continue;
    primary->isDarkening = true;
    std::erase_if(parts_, [&](const TPrimComb& part) { return part.HasInk(primary->index); });
  }
}

const TPrimComb* TTriangularTopSurface::FindCombAbove(const Colour& colour) const {
  const auto part = std::ranges::find_if(parts_, [&](const auto& p) { return p.LiesAbove(colour); });
  return part == parts_.end() ? nullptr : &*part;
}

// Surfaces with the ink itself are left out, since its colour is one of their own points.
bool TTriangularTopSurface::IsPrimaryCovered(const TPrimary& primary) const {
  return std::ranges::any_of(parts_, [&](const TPrimComb& part) {
    return !part.HasInk(primary.index) && part.LiesAbove(primary.colour);
  });
}

std::optional<TPrimary> TTriangularTopSurface::FindDarkeningPrimary() const {
  // The primaries are sorted from high to low, so the search from the back finds the lowest
  // darkening one.
  const auto lowest = std::find_if(primaries_.rbegin(), primaries_.rend(),
                                   [](const TPrimary& primary) { return primary.isDarkening; });
  if (lowest != primaries_.rend()) return *lowest;
  error_mess_fl(
      "TTriangularTopSurface::FindDarkeningPrimaries : Not yet supported, for every part of the umbrella we "
      "need to find darkening inks first");
  return std::nullopt;
}

HueInterval TTriangularTopSurface::DeterminePosPhiMinPosDeltaPhi() const {
  double low = std::numeric_limits<double>::infinity(), high = 0;
  for (const TPrimComb& part : parts_)
    if (const auto hues = part.DeterminePosPhiMinPosDeltaPhi()) {
      low = std::min(low, hues->phiMin);
      high = std::max(high, hues->phiMin + hues->range);
    }
  // Without a surface that has an interval, the start values remain, infinity and 0, and the
  // result is empty.
  if (high <= low) return {};
  if (high - low >= kTurn) return {0, kTurn};
  return {low * 0.9, std::min((high - low) * 1.1, kTurn)};
}
