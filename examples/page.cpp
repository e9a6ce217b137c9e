#include "page.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

// Letters are drawn with a round pen along lines between the points of a grid, four wide and six high: "0600"
// goes from the lower left to the upper left corner.
struct Letter {
  char name;
  std::string_view lines;
};
constexpr Letter kLetters[]{{'A', "062046 1434"},
                            {'D', "00063645413000"},
                            {'E', "40000646 0333"},
                            {'F', "400006 0333"},
                            {'G', "41301001051636454323"},
                            {'H', "0006 4046 0343"},
                            {'I', "0006"},
                            {'K', "0006 400346"},
                            {'L', "000646"},
                            {'M', "0600234046"},
                            {'N', "06004640"},
                            {'O', "103041453616050110"},
                            {'R', "06003041423303 2346"},
                            {'S', "413010010213334445361605"},
                            {'T', "0040 2026"},
                            {'U', "000516364540"},
                            {'W', "0016233640"}};

constexpr double kPen = 0.42, kGap = 1.7, kSpace = 2.2;  // in steps of the grid

std::string_view LinesOf(char letter) {
  const auto found = std::ranges::find(kLetters, letter, &Letter::name);
  return found == std::end(kLetters) ? std::string_view() : found->lines;
}

double WidthOf(char letter) { return letter == ' ' ? kSpace : letter == 'I' ? 0 : 4; }

double DistanceToLine(double x, double y, double x1, double y1, double x2, double y2) {
  const double dx = x2 - x1, dy = y2 - y1;
  const double along = std::clamp(((x - x1) * dx + (y - y1) * dy) / (dx * dx + dy * dy), 0.0, 1.0);
  return std::hypot(x - x1 - along * dx, y - y1 - along * dy);
}

double DistanceToLetter(char letter, double x, double y) {
  const std::string_view lines = LinesOf(letter);
  double nearest = std::numeric_limits<double>::max();
  for (std::size_t i = 0; i + 3 < lines.size(); i += 2) {
    if (lines[i + 2] == ' ') {  // the pen goes up
      ++i;
      continue;
    }
    const auto at = [&](std::size_t k) { return lines[i + k] - '0'; };
    nearest = std::min(nearest, DistanceToLine(x, y, at(0), at(1), at(2), at(3)));
  }
  return nearest;
}

}  // namespace

void Page::Cover(int column, int row, double part, const Colour& colour) {
  const std::size_t pixel = std::size_t{1} * row * width_ + column;
  for (int ink = 0; ink < kInks; ++ink) {
    std::uint8_t& byte = planes_[ink][pixel];
    byte = static_cast<std::uint8_t>(std::lround(std::lerp(byte, 255 * colour[ink], part)));
  }
}

// Asks for the covered part of a pixel and its colour at the pixel's middle.
template <class PartAt, class ColourAt>
void Page::Paint(const Box& around, PartAt partAt, ColourAt colourAt) {
  const int left = std::max(0, static_cast<int>(around.x) - 1),
            top = std::max(0, static_cast<int>(around.y) - 1);
  const int right = std::min(width_, static_cast<int>(around.x + around.width) + 2);
  const int bottom = std::min(height_, static_cast<int>(around.y + around.height) + 2);
  for (int row = top; row < bottom; ++row)
    for (int column = left; column < right; ++column) {
      const double part = std::clamp(partAt(column + 0.5, row + 0.5), 0.0, 1.0);
      if (part > 0) Cover(column, row, part, colourAt(column + 0.5));
    }
}

void Page::PaintBox(const Box& box, const Colour& left, const Colour& right) {
  const auto overlap = [](double middle, double start, double length) {
    return std::clamp(std::min(middle + 0.5, start + length) - std::max(middle - 0.5, start), 0.0, 1.0);
  };
  Paint(
      box, [&](double x, double y) { return overlap(x, box.x, box.width) * overlap(y, box.y, box.height); },
      [&](double x) {
        Colour colour;
        const double part = std::clamp((x - box.x) / box.width, 0.0, 1.0);
        for (int ink = 0; ink < kInks; ++ink) colour[ink] = std::lerp(left[ink], right[ink], part);
        return colour;
      });
}

void Page::PaintDisc(double x, double y, double radius, const Colour& colour) {
  Paint(
      {x - radius, y - radius, 2 * radius, 2 * radius},
      [&](double column, double row) { return radius + 0.5 - std::hypot(column - x, row - y); },
      [&](double) { return colour; });
}

void Page::PaintText(std::string_view text, double x, double y, double height, const Colour& colour) {
  const double step = height / 6;
  for (const char letter : text) {
    Paint(
        {x - step, y - step, 6 * step, 8 * step},
        [&](double column, double row) {
          return step * (kPen - DistanceToLetter(letter, (column - x) / step, (row - y) / step)) + 0.5;
        },
        [&](double) { return colour; });
    x += step * (WidthOf(letter) + kGap);
  }
}

double Page::GetWidthOf(std::string_view text, double height) {
  double width = -kGap;
  for (const char letter : text) width += WidthOf(letter) + kGap;
  return width * height / 6;
}
