#pragma once

#include <array>
#include <fstream>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "tqor/colour.h"
#include "tqor/measurement_file.h"

// Measurement files: as a whole in memory, and reading one colour after the other.

// The paper, in the functions below; the colours of the chart count from 0.
inline constexpr int kPaper = -1;

// Nothing, with a message, when the content is cut or no measurement file.
std::optional<SFM_PROC_ID> sfm_read_header_from_buffer(std::string_view content);
std::optional<std::array<double, 3>> sfm_read_from_buffer(std::string_view content, int index);
// In the place of a colour that can be read.
void sfm_write_to_buffer(std::string& content, int index, ColorIn xyz);

// An open file. What fails is told in a message.
struct fdbtyp {
  // Fills the header and stands before the paper. Null for what is no measurement file.
  static std::shared_ptr<fdbtyp> Open(const std::string& path, SFM_PROC_ID& header);

  // To a colour of the chart.
  bool GoTo(int index);
  // The colour that comes next, which is stored with this index: 0 for the paper, too.
  enum class Colour { read, none, damaged };
  Colour ReadNext(int index, ColorOut xyz);

 private:
  void Tell(const std::string& problem) const;

  std::ifstream in_;
  std::string path_;
};
