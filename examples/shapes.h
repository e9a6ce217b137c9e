#pragma once

#include <functional>
#include <string_view>
#include <utility>
#include <vector>

// What drawings are made of. All places are in pixels, from the upper left corner.
struct Shape {
  double left, top, right, bottom;                  // nothing of it lies beyond
  std::function<double(double x, double y)> depth;  // how far a point lies inside; negative outside
};

Shape Disc(double x, double y, double radius);
Shape Box(double x, double y, double width, double height);
Shape Polygon(std::vector<std::pair<double, double>> corners);  // convex; clockwise on the page

Shape operator&(const Shape& first, const Shape& second);  // what both cover
Shape operator|(const Shape& first, const Shape& second);
Shape operator-(const Shape& shape, const Shape& hole);

// Letters, all of them capitals, drawn with a round pen. The place is the upper left corner of the first one.
struct Lettering {
  double x, y, height;
  double pen = 0.11, gap = 0.3;  // parts of the height
};
std::vector<Shape> Text(std::string_view text, const Lettering& lettering);
double WidthOf(std::string_view text, const Lettering& lettering);
