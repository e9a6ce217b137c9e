/*
 * Moves pages of five inks between memory and TIFF files with libtiff, one line of pixels at a
 * time. Open gives both directions a handle that closes itself, also when Require throws. Read
 * checks the layout before it takes any pixels; Write sets the tags before the first line, and
 * needs width * height * 5 bytes in the page.
 */
#include "tiff_page.h"

#include <tiffio.h>

#include <memory>
#include <stdexcept>
#include <string>

namespace {

void Require(bool done, const char* path, const char* what) {
  if (!done) throw std::runtime_error(std::string(path) + what);
}

std::unique_ptr<TIFF, decltype(&TIFFClose)> Open(const char* path, const char* mode) {
  // A unique_ptr does not call its deleter on null, so a failed opening closes nothing.
  std::unique_ptr<TIFF, decltype(&TIFFClose)> file(TIFFOpen(path, mode), TIFFClose);
  Require(file != nullptr, path, " cannot be opened.");
  return file;
}

}  // namespace

TiffPage TiffPage::Read(const char* path) {
  const auto file = Open(path, "r");
  std::uint16_t inks = 0, bits = 0, order = 0;
  TiffPage page;
  TIFFGetField(file.get(), TIFFTAG_IMAGEWIDTH, &page.width);
  TIFFGetField(file.get(), TIFFTAG_IMAGELENGTH, &page.height);
  // A file without these tags gets the defaults of TIFF, such as one sample per pixel, and is then
  // refused below.
  TIFFGetFieldDefaulted(file.get(), TIFFTAG_SAMPLESPERPIXEL, &inks);
  TIFFGetFieldDefaulted(file.get(), TIFFTAG_BITSPERSAMPLE, &bits);
  TIFFGetFieldDefaulted(file.get(), TIFFTAG_PLANARCONFIG, &order);
  Require(inks == kInks && bits == 8 && order == PLANARCONFIG_CONTIG, path,
          " does not have five inks of 8 bits, side by side.");
  // Widened first, as 5 * 858993460 no longer fits in 32 bits.
  const std::size_t row = std::size_t{kInks} * page.width;
  for (std::uint32_t y = 0; y < page.height; ++y) {
    page.bytes.resize(page.bytes.size() + row);
    Require(TIFFReadScanline(file.get(), &page.bytes[y * row], y) == 1, path, " is damaged.");
  }
  return page;
}

void TiffPage::Write(const char* path) const {
  const auto file = Open(path, "w");
  // The separated kind stands for four inks, so the fifth has to be declared as an extra sample.
  const std::uint16_t spot = EXTRASAMPLE_UNSPECIFIED;
  TIFFSetField(file.get(), TIFFTAG_IMAGEWIDTH, width);
  TIFFSetField(file.get(), TIFFTAG_IMAGELENGTH, height);
  TIFFSetField(file.get(), TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_SEPARATED);
  TIFFSetField(file.get(), TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
  TIFFSetField(file.get(), TIFFTAG_BITSPERSAMPLE, 8);
  TIFFSetField(file.get(), TIFFTAG_SAMPLESPERPIXEL, kInks);
  TIFFSetField(file.get(), TIFFTAG_EXTRASAMPLES, 1, &spot);
  TIFFSetField(file.get(), TIFFTAG_COMPRESSION, COMPRESSION_LZW);
  std::vector<std::uint8_t> row(std::size_t{kInks} * width);
  for (std::uint32_t y = 0; y < height; ++y) {
    row.assign(&bytes[y * row.size()], &bytes[y * row.size()] + row.size());  // which the library may change
    Require(TIFFWriteScanline(file.get(), row.data(), y) == 1, path, " cannot be written.");
  }
  // Closing returns no result, so the last failures to write have to show here.
  Require(TIFFFlush(file.get()) == 1, path, " cannot be written.");
}
