/*
 * Describes shapes as bounds with a depth function, which is positive inside, 0 on the edge and
 * negative outside. The operators combine shapes by taking the smaller or larger depth, so results
 * can be combined again. Text looks up the strokes of each letter, turns them into chains of
 * straight lines, and counts as inside what lies within half a stroke's width of them.
 */
#include "shapes.h"

#include <algorithm>
#include <cctype>
#include <cmath>
#include <limits>
#include <ranges>

namespace {

using Point = std::pair<double, double>;
using Path = std::vector<Point>;

// Strokes between the points of a grid, eight high: "0800" goes from the lower left to the upper left corner.
// Those behind "~" are round, and only drawn towards their inner points.
struct Letter {
  char name;
  // Pairs of digits, first across and then down from the top, so "08" is the lower left corner.
  // The largest first digit sets the width of a letter with straight strokes.
  std::string_view strokes;
};
constexpr Letter kLetters[]{{'A', "083068 1555"},
                            {'B', "0008 ~002050542404 ~042464682808"},
                            {'C', "~715000085877"},
                            {'D', "0008 ~002070782808"},
                            {'E', "50000858 0444"},
                            {'F', "500008 0444"},
                            {'G', "~715000087874 7444"},
                            {'H', "0008 6068 0464"},
                            {'I', "0008"},
                            {'J', "~4044480807"},
                            {'K', "0008 6005 2368"},
                            {'L', "000848"},
                            {'M', "0800468088"},
                            {'N', "08006860"},
                            {'O', "~408088080040"},
                            {'P', "0008 ~002060652505"},
                            {'Q', "~408088080040 5588"},
                            {'R', "0008 ~002060652505 3568"},
                            {'S', "~5140000464681807"},
                            {'T', "0060 3038"},
                            {'U', "~000408686460"},
                            {'V', "003860"},
                            {'W', "0028406880"},
                            {'X', "0068 6008"},
                            {'Y', "003460 3438"},
                            {'Z', "00600868"}};
constexpr double kRows = 8, kSpace = 3;

Point Between(const Point& a, const Point& b, double part) {
  return {std::lerp(a.first, b.first, part), std::lerp(a.second, b.second, part)};
}

// Runs through the middle between each two inner points.
Path Round(const Path& corners) {
  // Each inner corner bends one quadratic curve of six chords, which ends halfway to the next
  // inner corner or at the last point. In O the first runs from (4, 0) by way of (8, 0) to (8, 4).
  // Neighbouring curves share a tangent where they meet, so no kink shows.
  constexpr int kSteps = 6;
  Path path{corners.front()};
  for (std::size_t i = 1; i + 1 < corners.size(); ++i) {
    // The start is a copy, because push_back below may move the points of the path; the corners
    // stay put, so a reference will do for them.
    const Point from = path.back(), &over = corners[i];
    const Point to = i + 2 < corners.size() ? Between(over, corners[i + 1], 0.5) : corners.back();
    for (int step = 1; step <= kSteps; ++step) {
      const double part = double(step) / kSteps;
      path.push_back(Between(Between(from, over, part), Between(over, to, part), part));
    }
  }
  return path;
}

std::vector<Path> PathsOf(char letter) {
  const auto found = std::ranges::find(kLetters, std::toupper(letter), &Letter::name);
  std::vector<Path> paths;
  // A space or an unknown character comes back without strokes; Text then draws nothing but still
  // moves on by kSpace units and the gap.
  if (found == std::end(kLetters)) return paths;
  for (std::string_view rest = found->strokes; !rest.empty();) {
    std::string_view stroke = rest.substr(0, rest.find(' '));
    // Drops the blank as well; the last stroke has none behind it, hence the min.
    rest.remove_prefix(std::min(rest.size(), stroke.size() + 1));
    const bool isRound = stroke.front() == '~';
    if (isRound) stroke.remove_prefix(1);
    Path path;
    for (std::size_t i = 0; i < stroke.size(); i += 2)
      path.emplace_back(stroke[i] - '0', stroke[i + 1] - '0');
    paths.push_back(isRound ? Round(path) : path);
  }
  return paths;
}

double WidthOf(const std::vector<Path>& letter) {
  if (letter.empty()) return kSpace;
  double width = 0;
  for (const Path& path : letter)
    for (const Point& point : path) width = std::max(width, point.first);
  return width;
}

double DistanceToLine(const Point& point, const Point& from, const Point& to) {
  const double dx = to.first - from.first, dy = to.second - from.second;
  const double x = point.first - from.first, y = point.second - from.second;
  // Held within 0 to 1, so that beyond an end the distance is to that end, which makes the ends of
  // strokes round. The two points must differ, as the squared length is the divisor.
  const double along = std::clamp((x * dx + y * dy) / (dx * dx + dy * dy), 0.0, 1.0);
  return std::hypot(x - along * dx, y - along * dy);
}

double DistanceTo(const std::vector<Path>& paths, const Point& point) {
  double nearest = std::numeric_limits<double>::max();
  for (const Path& path : paths)
    for (std::size_t i = 1; i < path.size(); ++i)
      nearest = std::min(nearest, DistanceToLine(point, path[i - 1], path[i]));
  return nearest;
}

}  // namespace

Shape Disc(double x, double y, double radius) {
  return {x - radius, y - radius, x + radius, y + radius,
          [=](double column, double row) { return radius - std::hypot(column - x, row - y); }};
}

Shape Box(double x, double y, double width, double height) {
  return {x, y, x + width, y + height, [=](double column, double row) {
            return std::min({column - x, x + width - column, row - y, y + height - row});
          }};
}

// Corners must run clockwise on the page and form a convex outline, since a point is inside only
// when it lies on the inner side of each edge. For the edge from (0, 0) to (10, 0), the point (5,
// 3) gives 30 / 10, so it is 3 deep; the opposite direction gives -3. Neighbouring corners must
// differ.
Shape Polygon(std::vector<Point> corners) {
  const auto [left, right] = std::ranges::minmax(corners | std::views::keys);
  const auto [top, bottom] = std::ranges::minmax(corners | std::views::values);
  return {left, top, right, bottom, [corners = std::move(corners)](double x, double y) {
            double depth = std::numeric_limits<double>::max();
            for (std::size_t i = 0; i < corners.size(); ++i) {
              const auto &from = corners[i], &to = corners[(i + 1) % corners.size()];
              const double dx = to.first - from.first, dy = to.second - from.second;
              depth = std::min(depth, (dx * (y - from.second) - dy * (x - from.first)) / std::hypot(dx, dy));
            }
            return depth;
          }};
}

// A point is inside only where both shapes have it, so the smaller depth counts and the bounds
// shrink to the overlap. The depth functions are copied, so the result doesn't depend on its
// operands staying alive.
Shape operator&(const Shape& first, const Shape& second) {
  return {std::max(first.left, second.left), std::max(first.top, second.top),
          std::min(first.right, second.right), std::min(first.bottom, second.bottom),
          [a = first.depth, b = second.depth](double x, double y) { return std::min(a(x, y), b(x, y)); }};
}

Shape operator|(const Shape& first, const Shape& second) {
  return {std::min(first.left, second.left), std::min(first.top, second.top),
          std::max(first.right, second.right), std::max(first.bottom, second.bottom),
          [a = first.depth, b = second.depth](double x, double y) { return std::max(a(x, y), b(x, y)); }};
}

// Negating the depth turns the hole inside out. The bounds stay, as taking something away cannot
// enlarge the shape.
Shape operator-(const Shape& shape, const Shape& hole) {
  return {shape.left, shape.top, shape.right, shape.bottom,
          [a = shape.depth, b = hole.depth](double x, double y) { return std::min(a(x, y), -b(x, y)); }};
}

std::vector<Shape> Text(std::string_view text, const Lettering& lettering) {
  // A height of 80 with a pen of 0.1 gives grid units of 10 and a pen of 4, half the width of a
  // stroke.
  const double step = lettering.height / kRows, pen = lettering.pen * lettering.height / 2;
  const double y = lettering.y;
  double x = lettering.x;
  std::vector<Shape> letters;
  for (const char name : text) {
    const auto paths = PathsOf(name);
    const double width = step * WidthOf(paths);
    if (!paths.empty())
      letters.push_back(
          {x - pen, y - pen, x + width + pen, y + lettering.height + pen, [=](double column, double row) {
             return pen - step * DistanceTo(paths, {(column - x) / step, (row - y) / step});
           }});
    x += width + lettering.gap * lettering.height;
  }
  return letters;
}

double WidthOf(std::string_view text, const Lettering& lettering) {
  // Each letter adds a gap behind it, so one is taken off first. At height 80 and a gap of 0.25,
  // "HI" comes to -20 + 80 + 20 = 80. What the pen adds beyond both ends isn't counted.
  double width = -lettering.gap * lettering.height;
  for (const char name : text) width += lettering.height * (WidthOf(PathsOf(name)) / kRows + lettering.gap);
  return width;
}
