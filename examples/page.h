#pragma once

#include <array>
#include <cstdint>
#include <string_view>
#include <vector>

// A page of a print job: a plane of bytes for each ink, 0 for none and 255 for solid.
class Page {
 public:
  static constexpr int kInks = 6;            // cyan, magenta, yellow, black and two spot colours
  using Colour = std::array<double, kInks>;  // parts of a solid

  using Plane = std::vector<std::uint8_t>;

  Page(int width, int height)
      : width_(width), height_(height), planes_(kInks, Plane(std::size_t{1} * width * height)) {}

  std::vector<Plane>& GetPlanes() { return planes_; }

  // In pixels, from the upper left corner. What lies below is left out.
  struct Box {
    double x, y, width, height;
  };
  // From one colour at the left to another one at the right.
  void PaintBox(const Box& box, const Colour& left, const Colour& right);
  void PaintBox(const Box& box, const Colour& colour) { PaintBox(box, colour, colour); }
  void PaintDisc(double x, double y, double radius, const Colour& colour);
  // Capital letters that high; the place is the upper left corner of the first one.
  void PaintText(std::string_view text, double x, double y, double height, const Colour& colour);
  static double GetWidthOf(std::string_view text, double height);

 private:
  void Cover(int column, int row, double part, const Colour& colour);
  template <class PartAt, class ColourAt>
  void Paint(const Box& around, PartAt partAt, ColourAt colourAt);

  const int width_, height_;
  std::vector<Plane> planes_;
};
