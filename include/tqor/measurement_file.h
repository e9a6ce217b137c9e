#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>

#include "tqor/export.h"

// Measurement files of printing processes (extension "meas"): what was printed, the paper, and the colours of
// the chart. Texts are UTF-8.
//
// The chart holds a grid of up to four inks, then every overprint of solids, then a wedge of each ink. Ink
// amounts are percentages.

// The header of such a file.
struct SFM_PROC_ID {
  std::string name;            // the first 63 bytes are stored, of date and illuminant 31, of other names 30
  std::uint32_t inkCount = 0;  // without black
  // The grid, for each ink: its amount in the first and in the last step, and the number of steps.
  std::array<double, 4> first{}, last{};
  std::array<std::uint32_t, 4> steps{};
  std::array<std::uint32_t, 4> order{};  // which ink changes fastest, which next
  double low = 0;   // of inks that the grid leaves out, and where the range of amounts begins
  double high = 0;  // where it ends
  std::string date, illuminant;
  std::uint32_t hasNoGrid = 0;
  std::array<std::string, 4> inks, books;
  // Bytes from the start of the file, 0 for none.
  std::uint32_t overprintOffset = 0, blackWedgeOffset = 0;
  std::uint32_t version = 0;  // 1 to 3
  std::uint8_t hasNoBlack = 0;
  std::uint8_t wedgeSteps = 0;
  std::uint8_t forcesGrid = 0;  // the grid counts even where the overprints would do
  // Without a meaning here, carried along by their place in the file.
  std::uint32_t at4 = 0, at20 = 0, at496 = 0;
  std::array<std::uint32_t, 4> at480{};
  std::uint8_t at479 = 0;
};

// An open measurement file.
struct fdbtyp;

// Reads one colour after the other. The first call, with an empty file and index 0, opens the file, fills the
// header and gives the XYZ of the paper; the next ones give colour 0, 1, 2 and so on of the chart. Answers 0,
// 100 behind the last colour, and -1 for a file that is none or is damaged, which is then closed.
TQOR_EXPORT int sfm_read_from_raw_data_file(std::shared_ptr<fdbtyp>& file, const char* path,
                                            SFM_PROC_ID& header, int index, double* xyz);
// The ink amounts of a colour of the chart, one for each ink with black last, and for a colour of the grid
// the number of its step on each ink that the grid has. Answers 0, and -1 behind the last colour.
TQOR_EXPORT int sfm_det_dev_coord(int index, const SFM_PROC_ID& header, double* amounts, int* steps);
// 0
TQOR_EXPORT int sfm_close_file(std::shared_ptr<fdbtyp>& file);
