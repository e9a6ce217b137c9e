#pragma once

#include <tqor/inkinfo.h>

#include <vector>

#include "page.h"

// The front and the side of a tea carton.
struct Carton {
  static constexpr int kSize = 780;
  // Its plates, in the order in which they print.
  enum : int { Cyan, Magenta, Yellow, Black, Blue, Orange, Leaf, Varnish, kInks };
};

Page PaintCarton();

// A printed carton, and beside it each of its plates in the colour of its ink.
Page ShowPlates(const Page& carton, const std::vector<TQor::InkInfo>& inks);
