/*
 * Hands packed RGB rows to libpng's simplified writer, taking the height from the byte count, so
 * the width must not be 0.
 */
#include "picture.h"

#include <png.h>

bool WritePicture(const char* file, int width, const std::vector<std::uint8_t>& colours) {
  png_image image{};
  image.version = PNG_IMAGE_VERSION;
  image.width = width;
  image.height = static_cast<png_uint_32>(colours.size() / 3 / width);
  image.format = PNG_FORMAT_RGB;
  return png_image_write_to_file(&image, file, 0, colours.data(), 0, nullptr);
}
