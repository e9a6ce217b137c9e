/*
 * Runs one prepared conversion for any number of calling threads. Convert settles count, steps and
 * planes, writes the log, and hands the pixels to RunConversion with a token that End can stop.
 * The prepared parts stay constant, so what threads change together is the steps and the total
 * time, which are atomic, the log, which has a lock, and the stop source. Without a conversion,
 * converting gives -1.
 */
#include "strategy/job/conversion_job.h"

#include <algorithm>

#include "platform/text/messages.h"
#include "tqor/conversion_log.h"

using Clock = std::chrono::steady_clock;

namespace {

void KeepTables(const Conversion& job) {
  if (job.withoutLayers) KeepTables(*job.withoutLayers);
  if (job.process) job.process->link->Keep();
  if (job.spots) job.spots->link->Keep();
}

}  // namespace

ConversionJob::ConversionJob(OutputSpace output) : ConversionJob(std::move(output), {}) {}

ConversionJob::ConversionJob(OutputSpace output, Prepared prepared)
    : output_(std::move(output)), prepared_(std::move(prepared)), time_(prepared_.time) {
  if (!prepared_.conversion) return;
  inStep_ = prepared_.conversion->inStep;
  outStep_ = prepared_.conversion->outStep;
}

ConversionJob::~ConversionJob() {
  // The time of preparing plus that of the calls, summed over threads, so it can exceed the time
  // that passed. Below one millisecond nothing is reported.
  const auto milliseconds = std::chrono::duration_cast<std::chrono::milliseconds>(time_.load()).count();
  if (milliseconds > 0)
    dbg("TColTransf::EndConvert : Color Strategy Conversion took " + std::to_string(milliseconds) +
        " milliseconds");
}

int ConversionJob::Convert(const std::uint8_t* const* in, std::uint8_t* const* out, int count, int inStep,
                           int outStep) {
  if (!prepared_.conversion) return -1;
  const auto start = Clock::now();
  const Conversion& job = *prepared_.conversion;
  if (job.fixedCount > 0) {
    // With a fixed count of 100, a request for 0 or 250 pixels becomes 100, and one for 40 stays
    // 40. Steps given by the caller are ignored here.
    count = count < 1 ? job.fixedCount : std::min(count, job.fixedCount);
  } else {
    if (inStep != 0) inStep_ = inStep;
    if (outStep != 0) outStep_ = outStep;
  }
  if (count < 1) {
    error_mess_fl("Number Of Samples to convert = 0");
    return -1;
  }
  // Inks that are not printed need no plane: in its place stands one that there is.
  std::vector<const std::uint8_t*> planes(in, in + job.inputs);
  for (std::size_t ink = 0; ink < planes.size(); ++ink)
    if (!planes[ink] && output_.roads[ink] == InkRoad::none) planes[ink] = std::ranges::max(planes);
  const LinkPixels pixels{.in = planes,
                          .inStep = inStep_,
                          .out = {out, static_cast<std::size_t>(job.channels)},
                          .outStep = outStep_,
                          .count = static_cast<std::size_t>(count)};
  if (!AreUsable(pixels)) return -1;
  if (prepared_.log) {
    // A record goes to the stream in several pieces, which other threads must not interleave. It
    // is written before converting, as the output may lie where the input was.
    const std::scoped_lock lock(logMutex_);
    prepared_.log->LogConvert(planes.data(), count, static_cast<int>(pixels.inStep));
  }
  const int result = RunConversion(job, pixels, end_.get_token());
  auto before = time_.load();
  // A failed exchange loads the newest total into before, so no other thread's time is lost.
  while (!time_.compare_exchange_weak(before, before + (Clock::now() - start))) {
  }
  return result;
}

int ConversionJob::ConvertAligned(const std::uint8_t* in, std::uint8_t* out, int count) {
  if (!prepared_.conversion) return -1;
  const Conversion& job = *prepared_.conversion;
  return Convert(PlanesOf(in, job.inputs).data(), PlanesOf(out, job.channels).data(), count, 0, 0);
}

void ConversionJob::End() {
  // A stop source cannot be reset, so later calls of Convert get a stopped token too.
  end_.request_stop();
  if (prepared_.conversion) KeepTables(*prepared_.conversion);
}

bool ConversionJob::SampleNeedsConvert(const int* sample) const {
  // Inks that hide others are converted in any case.
  const Conversion* job = prepared_.conversion.get();
  if (job && job->withoutLayers) job = job->withoutLayers.get();
  if (prepared_.isAbsolute || (job && job->press)) return true;
  for (std::size_t i = 0; i < prepared_.inputNeedsConvert.size(); ++i)
    if (prepared_.inputNeedsConvert[i] && sample[i] != 0) return true;
  // The inks that are not zero: samples 0, 40, 0, 255 give 4 - 2 = 2.
  const auto printed = job ? job->inputs - std::count(sample, sample + job->inputs, 0) : 0;
  return job && job->limit &&
         Conversion::Limit::MayReduce(printed, job->limit->mostInk, job->limit->black >= 0);
}

bool ConversionJob::UsesCurves() const {
  const auto& job = prepared_.conversion;
  return job && !(job->inputCurves.empty() && job->outputCurves.empty());
}
