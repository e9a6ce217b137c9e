#pragma once

#include <functional>
#include <span>

// The minimum of the cost over the box 0 to 1 in every value, from the start in x, until a round over all
// values gains less than the tolerance. Leaves the minimum in x and returns its cost.
double condirmin(std::span<double> x, double tolerance, const std::function<double(const double*)>& cost);

struct Minimum {
  double t, value;
  bool limit;  // the iterations ran out
};

// The minimum over low to high, both ends included.
Minimum dhsm_solve(const std::function<double(double)>& cost, double low, double high, int iterations = 1000);
