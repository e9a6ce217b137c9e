#pragma once

#include <array>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "platform/files/files.h"
#include "tqor/colour.h"
#include "tqor/measurement_file.h"

// Measurement files as a whole in memory, and writing them.

// The paper, in the functions below; the colours of the chart count from 0.
inline constexpr int kPaper = -1;

// Nothing, with a message, when the content is cut or no measurement file.
std::optional<SFM_PROC_ID> sfm_read_header_from_buffer(std::string_view content);
std::optional<std::array<double, 3>> sfm_read_from_buffer(std::string_view content, int index);
// In the place of a colour that can be read.
void sfm_write_to_buffer(std::string& content, int index, ColorIn xyz);

// Writes the paper first, which makes the file, and then each colour; Commit puts the file in its place.
// False, with a message, when it cannot be written.
bool sfm_add_to_raw_data_file(std::unique_ptr<AtomicFile>& file, const fs::path& path,
                              const SFM_PROC_ID& header, int index, ColorIn xyz);
