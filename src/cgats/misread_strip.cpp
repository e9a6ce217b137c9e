#include "cgats/misread_strip.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <span>
#include <utility>

namespace {

using Matrix = ScatteredValues::Matrix;
using Points = std::vector<int>;
using Pair = std::pair<int, int>;
using Pairs = std::vector<Pair>;

// Logarithms of how much more likely something is, up to a factor.
constexpr double kHint = 2, kSure = 12;

// Two strips that have something to do with each other: the i-th point of one, from `first` to `last`, with
// the i-th of the other, which may run backwards.
struct Strips {
  int a, b;
  int step;  // of the second: 1, or -1 from its other end
  int first = 0, last = 0;

  std::pair<int, int> At(int i) const { return {a + i, b + i * step}; }
  int GetLength() const { return last - first + 1; }
  Pairs GetPairs() const {
    Pairs pairs;
    for (int i = first; i <= last; ++i) pairs.push_back(At(i));
    return pairs;
  }
  // Each point once, and the first strip before the second.
  bool Has(int i, int count) const {
    const auto [c, d] = At(i);
    const int length = std::max(last, i) - std::min(first, i) + 1;
    return c >= 0 && d >= 0 && d < count && c < d && (step < 0 || length <= b - a);
  }
};

Points Sort(Points points) {
  std::ranges::sort(points);
  return points;
}

class Search {
 public:
  Search(const ScatteredValues::Evidence& evidence, const Eigen::VectorXd& lights, double sameValue)
      : evidence_(evidence),
        lights_(lights),
        sameValue_(sameValue),
        doubtOfSlips_(GetDoubt(evidence.slips)),
        sure_(kSure + evidence.likelierToTurn) {}

  // Of few points the strips that bring most; elsewhere any tell it.
  Points FindExchanged() const {
    constexpr int kFew = 150;  // where whole strips may look alike but for their ends
    Found best;
    for (int a = 0; a < Count(); ++a)
      for (int b = a + 1; b < Count(); ++b) {
        if (const Pair pair(a, b);
            Count() > kFew && (GetMostGain(a, b) <= 0 || GetGain(std::span(&pair, 1)) < kHint))
          continue;
        Found found = Exchange({a, b, 1});
        if (found.gain > best.gain) best = std::move(found);
        if (Count() > kFew && !best.points.empty()) return best.points;
      }
    return best.points;
  }

  // From the middle of a strip to its ends.
  Points FindTurned() const {
    for (int a = 0; a < Count(); ++a)
      for (const int b : {a + 1, a + 2})
        if (b < Count())
          if (Found found = Exchange({a, b, -1}); !found.points.empty()) return found.points;
    return {};
  }

  // Of two strips that are alike the one that contradicts the others.
  Points FindRepeated() const {
    for (int a = 0; a < Count(); ++a)
      for (int b = a + 1; b < Count(); ++b)
        for (const int step : {1, -1}) {
          Strips strips{a, b, step};
          const auto isSame = [&](int i) {
            const auto [c, d] = strips.At(i);
            return Has(strips, i) && (evidence_.values.row(c) - evidence_.values.row(d)).norm() < sameValue_;
          };
          if (!isSame(0) || isSame(-1)) continue;
          while (strips.GetLength() < Longest() && isSame(strips.last + 1)) ++strips.last;
          if (strips.GetLength() < kShortest) continue;
          Points one, other;
          for (const auto& [c, d] : strips.GetPairs()) one.push_back(c), other.push_back(d);
          const double ofOne = GetDoubtBesideSlips(one), ofOther = GetDoubtBesideSlips(other);
          if (std::max(ofOne, ofOther) >= sure_ && !IsOfInk(strips.GetPairs()))
            return Sort(ofOne > ofOther ? one : other);
        }
    return {};
  }

 private:
  struct Found {
    double gain = 0;
    Points points{};
  };

  static constexpr int kShortest = 4;
  static constexpr double kVisible = 5, kVisibleTwice = 3;  // of the same value
  int Longest() const { return std::max(kShortest, Count() / 8); }
  int Count() const { return static_cast<int>(evidence_.values.rows()); }

  // Only points that others tell of.
  bool Has(const Strips& strips, int i) const {
    const auto [a, b] = strips.At(i);
    return strips.Has(i, Count()) && evidence_.precisions(a, a) > 0 && evidence_.precisions(b, b) > 0;
  }

  // What it brings to leave some points out.
  double GetDoubt(const Points& points) const {
    return GetDoubt(points, evidence_.weights(points, Eigen::all));
  }
  double GetDoubt(const Points& points, const Matrix& weights) const {
    if (points.empty()) return 0;
    const Matrix missed = evidence_.precisions(points, points).ldlt().solve(weights);
    return missed.cwiseProduct(weights).sum() / std::pow(evidence_.usual, 2);
  }
  double GetDoubtBesideSlips(const Points& points) const {
    const Matrix missed =
        evidence_.precisions(points, points).ldlt().solve(evidence_.weights(points, Eigen::all));
    if (missed.rowwise().norm().mean() < kVisibleTwice * sameValue_) return 0;
    const Points slips = GetSlipsBut(Sort(points));
    Points all = slips;
    all.insert(all.end(), points.begin(), points.end());
    return GetDoubt(all) - GetDoubt(slips);
  }
  Points GetSlipsBut(const Points& points) const {
    Points others;
    std::ranges::set_difference(evidence_.slips, points, std::back_inserter(others));
    return others;
  }

  // What it brings when the last pair of points, after those before it, exchanges its values.
  double GetGain(std::span<const Pair> pairs) const {
    const Matrix& all = evidence_.precisions;
    const ScatteredValues::Rows& values = evidence_.values;
    const auto [a, b] = pairs.back();
    double cost = -GetMostGain(a, b);
    for (std::size_t i = 0; i < pairs.size(); ++i) {
      const auto [c, d] = pairs[i];
      cost += (i + 1 < pairs.size() ? 2 : 1) *
              (values.row(b) - values.row(a)).dot(values.row(d) - values.row(c)) *
              (all(a, c) + all(b, d) - all(d, a) - all(b, c));
    }
    return -cost / std::pow(evidence_.usual, 2);
  }
  // Of a pair alone, but for the factor.
  double GetMostGain(int a, int b) const {
    const ScatteredValues::Rows &weights = evidence_.weights, &values = evidence_.values;
    return 2 * (values.row(b) - values.row(a)).dot(weights.row(b) - weights.row(a));
  }

  // The same of all pairs when slips elsewhere are left out, as they are without the exchange.
  double LeaveSlipsOut(const Pairs& pairs, const Points& points, double gain) const {
    const Points slips = GetSlipsBut(points);
    Matrix weights = evidence_.weights(slips, Eigen::all);
    for (const auto& [a, b] : pairs)
      weights += (evidence_.precisions(slips, a) - evidence_.precisions(slips, b)) *
                 (evidence_.values.row(b) - evidence_.values.row(a));
    return gain + GetDoubt(slips, weights) - doubtOfSlips_;
  }

  bool IsVisible(const Pairs& pairs) const {
    double change = 0;
    for (const auto& [a, b] : pairs) change += (evidence_.values.row(b) - evidence_.values.row(a)).norm();
    return change > kVisible * sameValue_ * static_cast<double>(pairs.size());
  }

  // Whether the pairs are darker where there is more ink, as prints are: exchanged, they would not be. Points
  // with the most black have others on one side alone, which tell little of how small differences run there.
  bool DarkenAsPrintsDo(const Pairs& pairs) const {
    constexpr double kClearly = 0.5;  // the correlation
    double together = 0, ofInk = 0, ofLight = 0;
    for (const auto& [a, b] : pairs) {
      const double ink = evidence_.points.col(a).sum() - evidence_.points.col(b).sum();
      const double light = lights_[a] - lights_[b];
      together += ink * light;
      ofInk += ink * ink;
      ofLight += light * light;
    }
    return together < -kClearly * std::sqrt(ofInk * ofLight);
  }

  // The best strips through a pair; empty when the sheet is as likely as it is.
  Found Exchange(Strips strips) const {
    if (!Has(strips, 0)) return {};
    Pairs pairs = strips.GetPairs();
    double best = GetGain(pairs);
    for (const int way : {1, -1}) {
      Pairs grown = pairs;
      double gain = best;
      for (int i = way; Has(strips, i) && std::abs(i) < Longest(); i += way) {
        grown.push_back(strips.At(i));
        gain += GetGain(grown);
        if (gain <= best) continue;
        best = gain;
        pairs = grown;
        (way > 0 ? strips.last : strips.first) = i;
      }
    }
    const int shortest = strips.step > 0 ? kShortest - 1 : kShortest / 2;  // ends may be alike
    if (best < sure_ || strips.GetLength() < shortest || !IsVisible(pairs) ||
        (strips.step < 0 && DarkenAsPrintsDo(pairs)))
      return {};
    Points points;
    for (const auto& [a, b] : pairs) points.insert(points.end(), {a, b});
    points = Sort(points);
    const double gain = LeaveSlipsOut(pairs, points, best);
    return gain < sure_ || IsOfInk(pairs) ? Found() : Found{gain, std::move(points)};
  }

  // Whether the pairs differ by some amounts of ink, as others do elsewhere with the same difference of
  // colour: then much of an ink looks like less, since it loses colour again.
  bool IsOfInk(const Pairs& pairs) const {
    const auto [a, b] = pairs[0];
    const auto isAlike = [&, a = a, b = b](int c, int d) {
      constexpr double kTolerance = 0.005;
      const Matrix& points = evidence_.points;
      for (Eigen::Index ink = 0; ink < points.rows(); ++ink) {
        const bool differs = points(ink, a) != points(ink, b);
        const double from = points(ink, differs ? a : c), to = points(ink, differs ? b : c);
        if (std::abs(points(ink, c) - from) > kTolerance || std::abs(points(ink, d) - to) > kTolerance)
          return false;
      }
      return true;
    };
    if (!std::ranges::all_of(pairs, [&](const auto& pair) { return isAlike(pair.first, pair.second); }))
      return false;
    Matrix here = Matrix::Zero(1, evidence_.values.cols()), elsewhere = here;
    int others = 0;
    for (int c = 0; c < Count(); ++c)
      for (int d = 0; d < Count(); ++d) {
        if (!isAlike(c, d)) continue;
        const bool isHere = std::ranges::count(pairs, std::pair(c, d)) > 0;
        (isHere ? here : elsewhere) += evidence_.values.row(d) - evidence_.values.row(c);
        others += !isHere;
      }
    if (others == 0) return false;
    here /= static_cast<double>(pairs.size());
    elsewhere /= others;
    return (here - elsewhere).norm() < std::max(elsewhere.norm() / 2, kVisible * sameValue_);
  }

  const ScatteredValues::Evidence& evidence_;
  const Eigen::VectorXd& lights_;
  double sameValue_;
  double doubtOfSlips_;
  double sure_;  // more where values may turn instead
};

}  // namespace

std::vector<int> FindMisreadStrip(const ScatteredValues::Evidence& evidence, const Eigen::VectorXd& lights,
                                  double sameValue) {
  const Search search(evidence, lights, sameValue);
  Points points = search.FindRepeated();
  if (points.empty()) points = search.FindTurned();
  return points.empty() ? search.FindExchanged() : points;
}
