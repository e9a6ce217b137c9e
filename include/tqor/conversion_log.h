#pragma once

#include <cstdint>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "tqor/export.h"
#include "tqor/inkinfo.h"

// What a strategy was asked to convert, to examine or repeat it later.
struct ColTransfLog {
  int inkCount = 0;
  std::vector<double> values;  // the opacity of each ink
  std::vector<TQor::InkInfo> inks;
  std::vector<std::vector<std::uint8_t>> records;  // of each call the samples, pixel after pixel
};

// Writes such a log while a job runs. Without an open file nothing happens.
class TQOR_EXPORT ColTransfLogger {
 public:
  // Goes on with an existing file, and makes missing folders.
  void StartLogging(const std::filesystem::path& file);
  void StopLogging();

  void LogInitConvert(const std::vector<TQor::InkInfo>& inks, const double* values, int count);
  // One plane for each ink; the step is the bytes between neighbouring samples of a plane.
  void LogConvert(const std::uint8_t* const* planes, int pixels, int step);

  // What a damaged file lacks is empty, or zeros.
  static ColTransfLog ReadLog(const std::string& file);
  const std::filesystem::path& GetLogFilePath() const { return file_; }

 private:
  std::filesystem::path file_;
  std::ofstream stream_;
  int inks_ = 0;
};
