#pragma once

#include <string_view>

#include "platform/files/files.h"
#include "platform/files/paths.h"

// A whole library to open: processes of every kind that the engine reads, over synthetic presses.
//
//   "ISOCoated_v2_eci.icc"  four inks on coated paper
//   "Uncoated press.icc"    the same inks on greyer paper, with more dot gain
//   "Seven inks.icc"        with orange, green and violet
//   "srgb.icc"              a screen
//   "crom_offs"             a measured press
//   "Sample press"          the same inks with more dot gain, measured as a table of spectra
//   "CMYKOGV_ClassicColors" seven inks, measured in groups of four
//
// and ink books:
//
//   "process"               Cyan, Magenta, Yellow and Black, measured on white, grey and black
//   "ClassicColors"         Red, Orange, Green, Blue and Violet, the same
//   "pms1000c", "goec"      five spot colours each, with their amounts of the four inks
//
// and the charts to print for ink limitations of four to seven inks.

// Writes it into a new folder; its curves go beside it.
void WriteSampleLibrary(const fs::path& root);
// Adds a book of so many measured spot colours, for timing: "Spot 1" and so on.
void WriteBook(const fs::path& root, std::string_view name, int inks);

// The library that the build has made. For reading only: others read it at the same time.
const fs::path& SampleLibrary();

// A copy of it for one test, which goes with the object. Tests that save a lot need not wait for the disk
// when the parent is "/dev/shm".
struct SampleCopy {
  explicit SampleCopy(const fs::path& parent = {});

 private:
  TemporaryFolder folder_;

 public:
  const fs::path root;
};
