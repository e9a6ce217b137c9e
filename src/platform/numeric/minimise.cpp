#include "platform/numeric/minimise.h"

#include <boost/math/tools/minima.hpp>
#include <cstdint>
#include <limits>

// The lower end is tried by hand, the upper one is where Brent's search begins.
Minimum dhsm_solve(const std::function<double(double)>& cost, double low, double high, int iterations) {
  constexpr int kBits = std::numeric_limits<double>::digits / 2;
  std::uintmax_t used = iterations;
  const auto [t, value] = boost::math::tools::brent_find_minima(cost, low, high, kBits, used);
  const bool limit = used >= static_cast<std::uintmax_t>(iterations);
  const double atLow = cost(low);
  return atLow <= value ? Minimum{low, atLow, limit} : Minimum{t, value, limit};
}
