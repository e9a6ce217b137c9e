#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files/paths.h"

// Colours that came from elsewhere, in the two older forms of exchange.

// ---- CIO: a file of topics, one for each colour ----

struct TColourFileColour {
  std::string name;
  // "spec", "lab", "calibrator", or a process of which the values are percentages of ink.
  std::string process;
  std::vector<double> values;
  int start = 0, end = 0;  // of a spectrum: the wavelengths of its ends in nm; 0 when they are not known
};

struct TColourFile {
  std::vector<TColourFileColour> colours;
  int columns = 5, rows = 5;  // on a page
};

// Nothing, with a message, for a file that is none.
std::optional<TColourFile> cdb_read_cio(const fs::path& file);

// ---- CSV: a line for each colour, with its book, its name and amounts of ink ----

struct TCsvColour {
  std::string name, book;
  std::vector<double> values;  // whole percentages, one for each separation; 101 when none are given
};

// Nothing, with a message, for a file that is none, or has a damaged line.
std::optional<std::vector<TCsvColour>> cdb_read_csv(const fs::path& file);
