#pragma once

#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <stop_token>
#include <vector>

#include "platform/parallel/forks.h"
#include "strategy/job/conversion.h"

class ColTransfLogger;

// A job that a host has begun, or of which it only wants to know the channels. It owns whatever it was
// prepared with, so that nothing that becomes of its strategy or library concerns it. Any number of threads
// convert with it at once.
class ConversionJob {
 public:
  explicit ConversionJob(OutputSpace output);
  struct Prepared {
    std::unique_ptr<const Conversion> conversion{};
    std::vector<bool> inputNeedsConvert{};
    bool isAbsolute = false;                 // the paper, too, is converted
    std::unique_ptr<ColTransfLogger> log{};  // null: none
    std::chrono::steady_clock::duration time{};
  };
  ConversionJob(OutputSpace output, Prepared prepared);
  ~ConversionJob();

  const OutputSpace& GetOutputSpace() const { return output_; }
  bool Converts() const { return prepared_.conversion != nullptr; }
  // Steps of 0 stay as they are, others hold from now on. Without a count it is that of the request.
  int Convert(const std::uint8_t* const* in, std::uint8_t* const* out, int count, int inStep, int outStep);
  int ConvertAligned(const std::uint8_t* in, std::uint8_t* out, int count);
  // Threads that are converting fail soon.
  void End();
  // One value for each ink.
  bool SampleNeedsConvert(const int* sample) const;
  bool UsesCurves() const;

 private:
  const OutputSpace output_;
  const Prepared prepared_;
  std::atomic<std::ptrdiff_t> inStep_ = 1, outStep_ = 1;
  std::atomic<std::chrono::steady_clock::duration> time_;
  TQor::MutexOverForks logMutex_;
  std::stop_source end_;
};
