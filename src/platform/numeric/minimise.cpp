#include "platform/numeric/minimise.h"

#include <algorithm>
#include <boost/math/tools/minima.hpp>
#include <cmath>
#include <limits>
#include <utility>
#include <vector>

namespace {

// The lower end is tried by hand, the upper one is where Brent's search begins.
Minimum Lowest(const std::function<double(double)>& cost, double low, double high, int bits, int iterations) {
  std::uintmax_t used = iterations;
  const auto [t, value] = boost::math::tools::brent_find_minima(cost, low, high, bits, used);
  const bool limit = used >= static_cast<std::uintmax_t>(iterations);
  const double atLow = cost(low);
  return atLow <= value ? Minimum{low, atLow, limit} : Minimum{t, value, limit};
}

using Point = std::vector<double>;

class Descent {
 public:
  Descent(std::span<double> x, const std::function<double(const double*)>& cost)
      : cost_(cost), x_(x), trial_(x.size()), value_(cost(x.data())) {}

  double Value() const { return value_; }

  // To the lowest cost on the line, as far as it runs inside the box. Returns what that gains.
  double Along(const Point& way) {
    constexpr int kBits = 14, kIterations = 100;
    double low = -std::numeric_limits<double>::infinity(), high = -low;
    for (std::size_t i = 0; i < way.size(); ++i) {
      if (way[i] == 0) continue;
      const auto [in, out] = std::minmax({-x_[i] / way[i], (1 - x_[i]) / way[i]});
      low = std::max(low, in), high = std::min(high, out);
    }
    if (!(low < high) || std::isinf(high - low)) return 0;
    const auto best = Lowest([&](double t) { return cost_(At(t, way)); }, low, high, kBits, kIterations);
    if (!(best.value < value_)) return 0;
    std::ranges::copy_n(At(best.t, way), x_.size(), x_.begin());
    return std::exchange(value_, best.value) - best.value;
  }

 private:
  const double* At(double t, const Point& way) {
    for (std::size_t i = 0; i < way.size(); ++i) trial_[i] = std::clamp(x_[i] + t * way[i], 0.0, 1.0);
    return trial_.data();
  }

  const std::function<double(const double*)>& cost_;
  std::span<double> x_;
  Point trial_;
  double value_;
};

}  // namespace

// Powell's method: after each round the way it went as a whole replaces the direction that gained most,
// unless that would make the directions depend on each other.
double condirmin(std::span<double> x, double tolerance, const std::function<double(const double*)>& cost) {
  constexpr int kRounds = 100;
  std::vector<Point> ways(x.size(), Point(x.size()));
  for (std::size_t i = 0; i < x.size(); ++i) ways[i][i] = 1;

  Descent descent(x, cost);
  for (int round = 0; round < kRounds; ++round) {
    const Point start(x.begin(), x.end());
    const double before = descent.Value();
    double most = 0;
    std::size_t steepest = 0;
    for (std::size_t i = 0; i < ways.size(); ++i) {
      const double gain = descent.Along(ways[i]);
      if (gain > most) most = gain, steepest = i;
    }
    if (before - descent.Value() < tolerance) break;

    Point whole(x.size()), beyond(x.size());
    for (std::size_t i = 0; i < x.size(); ++i) {
      whole[i] = x[i] - start[i];
      beyond[i] = std::clamp(x[i] + whole[i], 0.0, 1.0);
    }
    const double now = descent.Value(), further = cost(beyond.data());
    const double bend = 2 * (before - 2 * now + further) * std::pow(before - now - most, 2);
    if (further >= before || bend >= most * std::pow(before - further, 2)) continue;
    descent.Along(whole);
    ways[steepest] = std::move(whole);
  }
  return descent.Value();
}

Minimum dhsm_solve(const std::function<double(double)>& cost, double low, double high, int iterations) {
  return Lowest(cost, low, high, std::numeric_limits<double>::digits / 2, iterations);
}
