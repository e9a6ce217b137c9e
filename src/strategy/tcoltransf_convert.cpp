#include <algorithm>

#include "ink/tbackground.h"
#include "platform/text/messages.h"
#include "strategy/tcoltransf.h"
#include "tqor/conversion_log.h"

// From the beginning of a job to its end.

using Clock = std::chrono::steady_clock;

int TColTransf::Convert(const std::uint8_t* const* in, std::uint8_t* const* out, int count, int inStep,
                        int outStep) {
  if (!conversion_) return -1;
  const auto start = Clock::now();
  Conversion& job = *conversion_;
  if (job.fixedCount > 0) {
    count = count < 1 ? job.fixedCount : std::min(count, job.fixedCount);
  } else {
    if (inStep != 0) job.inStep = inStep;
    if (outStep != 0) job.outStep = outStep;
  }
  if (count < 1) {
    error_mess_fl("Number Of Samples to convert = 0");
    return -1;
  }
  const LinkPixels pixels{.in = {in, static_cast<std::size_t>(job.inputs)},
                          .inStep = job.inStep,
                          .out = {out, static_cast<std::size_t>(job.channels)},
                          .outStep = job.outStep,
                          .count = static_cast<std::size_t>(count)};
  if (logger_) logger_->LogConvert(in, count, static_cast<int>(job.inStep));
  const int result = RunConversion(job, pixels);
  convertingTime_ += Clock::now() - start;
  return result;
}

int TColTransf::ConvertAligned(const std::uint8_t* in, std::uint8_t* out, int count) {
  if (!conversion_) return -1;
  return Convert(PlanesOf(in, conversion_->inputs).data(), PlanesOf(out, conversion_->channels).data(), count,
                 0, 0);
}

int TColTransf::EndConvert(SpotLinks links) {
  if (logger_) logger_->StopLogging();
  if (links == SpotLinks::release) links_.spots = {};
  conversion_.reset();
  output_.reset();
  inputNeedsConvert_.clear();
  const auto milliseconds = std::chrono::duration_cast<std::chrono::milliseconds>(
      std::exchange(convertingTime_, Clock::duration::zero()));
  if (milliseconds.count() > 0)
    dbg("TColTransf::EndConvert : Color Strategy Conversion took " + std::to_string(milliseconds.count()) +
        " milliseconds");
  error_ = {};
  return 0;
}

fs::path TColTransf::GetLogPath() const { return logger_ ? logger_->GetLogFilePath() : fs::path(); }
