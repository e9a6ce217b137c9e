#include <algorithm>
#include <new>

#include "ink/tbackground.h"
#include "library/tlibrary.h"
#include "platform/text/messages.h"
#include "strategy/job/conversion_setup.h"
#include "tqor/conversion_log.h"

// From the beginning of a job to its end.

using Clock = std::chrono::steady_clock;

int TColTransf::InitConvert(const ConversionRequest& request) {
  const auto start = Clock::now();
  EndConvert(SpotLinks::keep);
  logs_ |= IsLoggingAsked();
  if (logs_) StartLog(request);
  try {
    conversion_ = ConversionSetup(*this, request).Make();
  } catch (...) {  // from a callback of the host, too
    output_.reset();
    throw;
  }
  if (!conversion_) {
    output_.reset();
    return -1;
  }
  const auto mask = request.inkMask.empty() ? GetMcChannelMask() : request.inkMask;
  for (const InkHandle& ink : request.inks) inputNeedsConvert_.push_back(InkNeedsConvert(ink, mask));
  convertingTime_ = Clock::now() - start;
  return 0;
}

void TColTransf::StartLog(const ConversionRequest& request) {
  std::vector<TQor::InkInfo> inks;
  for (const InkHandle& ink : request.inks) inks.push_back(ink ? ink->GetInkInfo() : TQor::InkInfo());
  std::vector<double> opacities = request.opacities;
  opacities.resize(inks.size());
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  const auto time = std::chrono::duration_cast<std::chrono::milliseconds>(now).count();
  if (!logger_) logger_ = std::make_unique<ColTransfLogger>();
  logger_->StartLogging(
      GetLibrary()->GetPath("coltrfrmlog", "log_" + std::to_string(time), "txt", "w").native());
  logger_->LogInitConvert(inks, opacities.data(), static_cast<int>(inks.size()));
}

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
  if (count < 1) return Refuse("Number Of Samples to convert = 0");
  const LinkPixels pixels{.in = {in, static_cast<std::size_t>(job.inputs)},
                          .inStep = job.inStep,
                          .out = {out, static_cast<std::size_t>(job.channels)},
                          .outStep = job.outStep,
                          .count = static_cast<std::size_t>(count)};
  if (logger_) logger_->LogConvert(in, count, static_cast<int>(job.inStep));
  const auto convert = [&] {
    try {
      return RunConversion(job, pixels);
    } catch (const std::bad_alloc&) {
      return Fail("TColTransf::Convert : Unable to allocate memory for " + std::to_string(count) +
                  " samples in strategy " + name_);
    }
  };
  const int result = convert();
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

fs::path TColTransf::GetLogPath() const { return logger_ ? logger_->GetLogFilePath().native() : fs::path(); }
