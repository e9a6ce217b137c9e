#include "picture.h"

#include <png.h>
#include <tqor/process.h>

#include <algorithm>
#include <cmath>

#include "photograph.h"

bool PaintPhotograph(Page& page, int width, int height, const std::shared_ptr<TProc>& press) {
  const Numbers labs = Photograph(width, height);
  const int count = width * height;
  Numbers device(std::size_t{4} * count);
  if (TQor_ProcFromLAB(press, true, labs.data(), device.data(), nullptr, nullptr, {}, {}, count, nullptr,
                       TQor::CmykPolicy::Always, 0, TQor::BlackGeneration::Separation, true) != 0)
    return false;
  for (int pixel = 0; pixel < count; ++pixel)
    for (int ink = 0; ink < 4; ++ink)
      page.GetPlanes()[ink][pixel] =
          static_cast<std::uint8_t>(std::lround(255 * (1 - device[4 * pixel + ink])));
  return true;
}

Numbers Show(const std::shared_ptr<TProc>& screen, const Numbers& labs) {
  Numbers colours(labs.size());
  TQor_ProcFromLAB(screen, true, labs.data(), colours.data(), nullptr, nullptr, {}, {},
                   static_cast<int>(labs.size() / 3), nullptr, {}, 0, TQor::BlackGeneration::None, false);
  return colours;
}

void Picture::Place(const Numbers& colours, int width, int left, int top) {
  const std::size_t row = std::size_t{3} * width;
  for (std::size_t i = 0; i < colours.size(); ++i)
    bytes_[3 * ((top + i / row) * width_ + left) + i % row] =
        static_cast<std::uint8_t>(std::lround(255 * std::clamp(colours[i], 0.0, 1.0)));
}

bool Picture::Write(const char* file) const {
  png_image image{};
  image.version = PNG_IMAGE_VERSION;
  image.width = width_;
  image.height = static_cast<png_uint_32>(bytes_.size() / 3 / width_);
  image.format = PNG_FORMAT_RGB;
  return png_image_write_to_file(&image, file, 0, bytes_.data(), 0, nullptr);
}
