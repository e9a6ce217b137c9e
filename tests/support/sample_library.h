#pragma once

#include "platform/files/files.h"
#include "platform/files/paths.h"

// A whole library to open: processes of every kind that the engine reads, over synthetic presses.
//
//   "ISOCoated_v2_eci.icc"  four inks on coated paper
//   "Uncoated press.icc"    the same inks on greyer paper, with more dot gain
//   "Seven inks.icc"        with orange, green and violet
//   "srgb.icc"              a screen
//   "crom_offs"             a measured press

// Writes it into a new folder; its curves go beside it.
void WriteSeed(const fs::path& root);

// The library that the build has made. For reading only: others read it at the same time.
const fs::path& SampleLibrary();

// A copy of it for one test, which goes with the object.
struct SampleCopy {
  SampleCopy();

 private:
  TemporaryFolder folder_;

 public:
  const fs::path root;
};
