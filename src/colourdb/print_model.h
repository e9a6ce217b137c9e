#pragma once

#include <array>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "platform/colour/labspace.h"
#include "tqor/measurement_file.h"

class md_tetrad;
class neugeb_model_t;

// A press as the chart of its measurement file tells it. Converts on many threads at once.
//
// Colours of a grid are interpolated in it. Where there is none, and for all that black does, the overprints
// of solids are mixed, by the dot gain that the wedges tell.
class PrintModel {
 public:
  // Null, with a message, for what is no measurement file, and for a chart that is cut or tells too little.
  static std::shared_ptr<const PrintModel> FromBytes(std::string bytes);
  ~PrintModel();

  const std::string& GetBytes() const { return bytes_; }  // the whole file
  int GetNrInks() const { return inks_; }
  int GetNrSamples() const { return samples_; }  // that it was made of
  // At which each ink was measured: of the grid, or else of the wedges.
  int GetNrLevels() const { return levels_; }

  // Device values from 1.0 for the paper to 0.0 for the solid, black last.
  void ToXYZ(std::span<const double> device, ColorOut xyz) const;

 private:
  explicit PrintModel(std::string bytes);

  bool ReadGrid(const SFM_PROC_ID& header, int colours);
  bool ReadOverprints(const SFM_PROC_ID& header);

  std::string bytes_;
  int inks_ = 0, samples_ = 0, levels_ = 0;
  std::array<double, 3> paper_{};
  std::optional<TLabSpace> onPaper_;
  std::unique_ptr<const neugeb_model_t> overprints_;

  // Labs by the step of each ink in the grid, from 0 for the first to 1 for the last.
  struct Range {
    double paper, solid;  // where these lie on that way
  };
  std::unique_ptr<md_tetrad> grid_;
  std::vector<Range> ranges_;
};
