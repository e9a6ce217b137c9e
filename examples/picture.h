#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "page.h"

class TProc;

// What people see of a page: three numbers for each pixel.
using Numbers = std::vector<double>;

// Separates a photograph for the press, into the first four planes of a page of that width. False when it has
// no such inks.
bool PaintPhotograph(Page& page, int width, int height, const std::shared_ptr<TProc>& press);

// The colours of a screen, from 0 to 1, for Labs relative to the paper.
Numbers Show(const std::shared_ptr<TProc>& screen, const Numbers& labs);

class Picture {
 public:
  Picture(int width, int height) : width_(width), bytes_(std::size_t{3} * width * height, 255) {}

  // Colours of a screen for a part of that width.
  void Place(const Numbers& colours, int width, int left, int top);
  bool Write(const char* file) const;  // as a PNG

 private:
  int width_;
  std::vector<std::uint8_t> bytes_;
};
