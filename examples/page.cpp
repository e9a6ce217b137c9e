/*
 * Blends shapes and other pages into rows of ink bytes. Painting goes through ForEachPixel, which
 * asks a shape for its depth at pixel centres and hands over the pixels that are at least partly
 * covered; Cover then moves their bytes towards the new ink. Calls act in order, so later ones lie
 * on top.
 */
#include "page.h"

#include <algorithm>
#include <cmath>

namespace {

void Cover(std::uint8_t& byte, double ink, double part) {
  // Rounds to the nearest byte: 100 under solid ink at half cover gives 177.5, stored as 178. The
  // ink must lie within 0 to 1 to fit.
  byte = static_cast<std::uint8_t>(std::lround(std::lerp(byte, 255 * ink, part)));
}

}  // namespace

Page::Colour Mix(const Page::Colour& from, const Page::Colour& to, double part) {
  Page::Colour mixed;
  for (std::size_t ink = 0; ink < mixed.size(); ++ink)
    mixed[ink] = std::lerp(from[ink], to[ink], std::clamp(part, 0.0, 1.0));
  return mixed;
}

// Hands over the bytes of each pixel, the part of it that is covered, and its middle.
template <class Print>
void Page::ForEachPixel(const Shape& shape, Print print) {
  const int left = std::max(0, static_cast<int>(shape.left - 1)),
            right = std::min(width, static_cast<int>(shape.right + 2)),
            bottom = std::min(height, static_cast<int>(shape.bottom + 2));
  for (int row = std::max(0, static_cast<int>(shape.top - 1)); row < bottom; ++row)
    for (int column = left; column < right; ++column) {
      const double x = column + 0.5, y = row + 0.5;
      // Depth counts in pixels from the edge: a box that starts at 10.25 is 0.25 deep at 10.5, the
      // centre of column 10, so that pixel gets 0.75.
      const double part = std::clamp(shape.depth(x, y) + 0.5, 0.0, 1.0);
      if (part > 0) print(At(column, row), part, x, y);
    }
}

void Page::Paint(const Shape& shape, const std::function<Colour(double, double)>& colourAt) {
  ForEachPixel(shape, [&](std::uint8_t* pixel, double part, double x, double y) {
    const Colour colour = colourAt(x, y);
    for (int ink = 0; ink < inks; ++ink) Cover(pixel[ink], colour[ink], part);
  });
}

void Page::Paint(const Shape& shape, const Colour& colour) {
  Paint(shape, [&](double, double) { return colour; });
}

void Page::Paint(const std::vector<Shape>& shapes, const Colour& colour) {
  for (const Shape& shape : shapes) Paint(shape, colour);
}

void Page::Overprint(const std::vector<Shape>& shapes, int ink) {
  for (const Shape& shape : shapes)
    ForEachPixel(shape,
                 [&](std::uint8_t* pixel, double part, double, double) { Cover(pixel[ink], 1, part); });
}

// Copies whole rows without clipping, so the page must lie inside this one.
void Page::Place(const Page& page, int left, int top) {
  for (int row = 0; row < page.height; ++row)
    std::copy_n(page.At(0, row), page.width * inks, At(left, top + row));
}
