#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "shapes.h"

// A page of a print job: a byte for each ink of a pixel, side by side, 0 for none and 255 for solid.
struct Page {
  static constexpr int kMostInks = 12;
  using Colour = std::array<double, kMostInks>;  // parts of a solid

  Page(int width, int height, int inks)
      : width(width), height(height), inks(inks), bytes(std::size_t{1} * width * height * inks) {}

  std::uint8_t* At(int column, int row) { return &bytes[(std::size_t{1} * row * width + column) * inks]; }
  const std::uint8_t* At(int column, int row) const { return const_cast<Page*>(this)->At(column, row); }

  // Covers what lies below, which is left out.
  void Paint(const Shape& shape, const Colour& colour);
  void Paint(const Shape& shape, const std::function<Colour(double x, double y)>& colourAt);
  void Paint(const std::vector<Shape>& shapes, const Colour& colour);
  // Another page with the same inks.
  void Place(const Page& page, int left, int top);
  // Prints one ink over what lies below.
  void Overprint(const std::vector<Shape>& shapes, int ink);

  const int width, height, inks;
  std::vector<std::uint8_t> bytes;

 private:
  template <class Print>
  void ForEachPixel(const Shape& shape, Print print);
};

// From one colour to another.
Page::Colour Mix(const Page::Colour& from, const Page::Colour& to, double part);
