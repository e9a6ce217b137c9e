#pragma once

#include <functional>

struct Minimum {
  double t, value;
  bool limit;  // the iterations ran out
};

// The minimum over low to high, both ends included.
Minimum dhsm_solve(const std::function<double(double)>& cost, double low, double high, int iterations = 1000);
