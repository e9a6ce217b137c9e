#include "cgats/misread_strip.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "platform/numeric/scattered_values.h"

namespace {

using Matrix = ScatteredValues::Matrix;
using Points = std::vector<int>;

// Two strips, the points of which have each other's values: the first of both, and what follows them.
struct Strips {
  int a, b;
  int step;  // of b, while a goes on by 1: -1 from its other end
  int first = 0, last = 0;

  Points GetPoints() const {
    Points points;
    for (int i = first; i <= last; ++i) points.insert(points.end(), {a + i, b + i * step});
    std::ranges::sort(points);
    return points;
  }
};

class Search {
 public:
  Search(const ScatteredValues& values, double sameValue)
      : points_(values.GetPoints()),
        evidence_(values.GetEvidence()),
        slips_(values.GetSlips()),
        sameValue_(sameValue),
        doubtOfSlips_(GetDoubt(slips_)) {}

  Points FindExchanged() const {
    for (int a = 0; a < Count(); ++a)
      for (int b = a + 1; b < Count(); ++b) {
        if (Count() > kFew && GetGain({{a, b}}) < kHint) continue;
        for (const int step : {1, -1})
          if (Points points = Grow({a, b, step}); !points.empty()) return points;
      }
    return {};
  }

  // Of two strips that are alike the one that contradicts the others.
  Points FindRepeated() const {
    for (int a = 0; a < Count(); ++a)
      for (int b = a + 1; b < Count(); ++b)
        for (const int step : {1, -1}) {
          const auto isSame = [&](int i) {
            const int c = a + i, d = b + i * step;
            return c >= 0 && d < Count() && c < d && IsSame(c, d);
          };
          if (!isSame(0) || isSame(-1)) continue;
          int length = 1;
          while (length < Longest() && isSame(length)) ++length;
          if (length < kShortest) continue;
          Points first(length), second(length);
          std::iota(first.begin(), first.end(), a);
          std::iota(second.begin(), second.end(), step > 0 ? b : b - length + 1);
          const double ofFirst = GetDoubtBesideSlips(first), ofSecond = GetDoubtBesideSlips(second);
          doubt = std::max(doubt, std::max(ofFirst, ofSecond));
          if (std::max(ofFirst, ofSecond) < kSure) continue;
          Pairs pairs;
          for (int i = 0; i < length; ++i) pairs.emplace_back(a + i, b + i * step);
          if (!IsOfInk(pairs)) return ofFirst > ofSecond ? first : second;
        }
    return {};
  }
  static inline double gain = 0, doubt = 0;

 private:
  static constexpr int kShortest = 4, kFew = 150;
  // Logarithms of how much more likely something is, up to a factor.
  static constexpr double kHint = 2, kSure = 20;
  using Pairs = std::vector<std::pair<int, int>>;

  int Count() const { return static_cast<int>(evidence_.values.rows()); }
  int Longest() const { return std::max(kShortest, Count() / 8); }
  bool IsSame(int a, int b) const {
    return (evidence_.values.row(a) - evidence_.values.row(b)).norm() < sameValue_;
  }

  // What it brings to leave some points out.
  double GetDoubt(const Points& points) const {
    if (points.empty()) return 0;
    return GetDoubt(points, evidence_.weights(points, Eigen::all));
  }
  double GetDoubt(const Points& points, const Matrix& weights) const {
    if (points.empty()) return 0;
    return evidence_.precisions(points, points).ldlt().solve(weights).cwiseProduct(weights).sum() /
           std::pow(evidence_.usual, 2);
  }
  double GetDoubtBesideSlips(const Points& points) const {
    const Matrix missed =
        evidence_.precisions(points, points).ldlt().solve(evidence_.weights(points, Eigen::all));
    if (missed.rowwise().norm().mean() < 3 * sameValue_) return 0;
    const Points others = GetSlipsBut(points);
    Points all = others;
    all.insert(all.end(), points.begin(), points.end());
    return GetDoubt(all) - GetDoubt(others);
  }
  Points GetSlipsBut(const Points& points) const {
    Points others;
    std::ranges::set_difference(slips_, points, std::back_inserter(others));
    return others;
  }

  // What it brings when pairs of points exchange their values.
  double GetGain(const Pairs& pairs) const {
    double gain = 0;
    for (std::size_t i = 0; i < pairs.size(); ++i) gain += GetGain(pairs, i);
    return gain;
  }
  // Of one pair after those before it.
  double GetGain(const Pairs& pairs, std::size_t next) const {
    const auto& [all, weights, values, usual] = evidence_;
    const auto [a, b] = pairs[next];
    const auto change = [&values = values](int from, int to) { return values.row(to) - values.row(from); };
    double cost = 2 * change(a, b).dot(weights.row(a) - weights.row(b));
    for (std::size_t i = 0; i <= next; ++i) {
      const auto [c, d] = pairs[i];
      cost += (i < next ? 2 : 1) * change(a, b).dot(change(c, d)) *
              (all(a, c) + all(b, d) - all(a, d) - all(b, c));
    }
    return -cost / (usual * usual);
  }
  // Of whole strips, when slips elsewhere are left out, as they are without the exchange.
  double GetGainBesideSlips(const Pairs& pairs, double gain, const Points& points) const {
    const Points others = GetSlipsBut(points);
    Matrix weights = evidence_.weights(others, Eigen::all);
    for (const auto& [a, b] : pairs)
      weights += (evidence_.precisions(others, a) - evidence_.precisions(others, b)) *
                 (evidence_.values.row(b) - evidence_.values.row(a));
    return gain + GetDoubt(others, weights) - doubtOfSlips_;
  }

  // The best strips through a pair; empty when the sheet is as likely as it is.
  Points Grow(Strips strips) const {
    Pairs pairs{{strips.a, strips.b}};
    double best = GetGain(pairs);
    for (const int way : {1, -1}) {
      Pairs grown = pairs;
      double gain = best;
      for (int i = way;; i += way) {
        const int c = strips.a + i, d = strips.b + i * strips.step;
        const int length = 1 + (way > 0 ? i - strips.first : strips.last - i);
        if (std::min(c, d) < 0 || std::max(c, d) >= Count() || length > Longest() ||
            (strips.step > 0 ? length > strips.b - strips.a : c >= d))
          break;
        grown.emplace_back(c, d);
        gain += GetGain(grown, grown.size() - 1);
        if (gain <= best) continue;
        best = gain;
        pairs = grown;
        (way > 0 ? strips.last : strips.first) = i;
      }
    }
    if (best < kSure || std::ssize(pairs) < (strips.step > 0 ? 3 : 2)) return {};
    Points points = strips.GetPoints();
    const double g = GetGainBesideSlips(pairs, best, points);
    gain = std::max(gain, g);
    return g < kSure || IsOfInk(pairs) ? Points() : points;
  }

  // Whether pairs differ by some amounts of ink in the same way as such pairs do elsewhere: then an ink loses
  // colour again, so that much of it looks like less.
  bool IsOfInk(const Pairs& pairs) const {
    const auto [a, b] = pairs[0];
    const auto isAlike = [&, a = a, b = b](int c, int d) {
      constexpr double kTolerance = 0.005;
      for (Eigen::Index ink = 0; ink < points_.rows(); ++ink) {
        const bool differs = points_(ink, a) != points_(ink, b);
        const double from = points_(ink, differs ? a : c), to = points_(ink, differs ? b : c);
        if (std::abs(points_(ink, c) - from) > kTolerance || std::abs(points_(ink, d) - to) > kTolerance)
          return false;
      }
      return true;
    };
    if (!std::ranges::all_of(pairs, [&](const auto& pair) { return isAlike(pair.first, pair.second); }))
      return false;
    Matrix here = Matrix::Zero(1, evidence_.values.cols()), elsewhere = here;
    int others = 0;
    for (const auto& [c, d] : pairs)
      here += (evidence_.values.row(d) - evidence_.values.row(c)) / double(pairs.size());
    for (int c = 0; c < Count(); ++c)
      for (int d = 0; d < Count(); ++d) {
        if (!isAlike(c, d) || std::ranges::count(pairs, std::pair(c, d)) > 0) continue;
        elsewhere += evidence_.values.row(d) - evidence_.values.row(c);
        ++others;
      }
    if (others == 0) return false;
    elsewhere /= others;
    return (here - elsewhere).norm() < std::max(elsewhere.norm() / 2, 3 * sameValue_);
  }

  Matrix points_;
  ScatteredValues::Evidence evidence_;
  Points slips_;
  double sameValue_;
  double doubtOfSlips_;
};

}  // namespace

std::vector<int> FindMisreadStrip(const ScatteredValues& values, double sameValue) {
  const Search search(values, sameValue);
  Points points = search.FindExchanged();
  return points.empty() ? search.FindRepeated() : points;
}
