#include <algorithm>
#include <new>

#include "ink/tbackground.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "strategy/job/conversion_setup.h"
#include "tqor/conversion_log.h"

// From the beginning of a job to its end.

namespace {

constexpr int kWarningLevel = 6;

// Stands for the calling thread as long as that lives.
const std::shared_ptr<const void>& ThisThread() {
  thread_local const std::shared_ptr<const void> thread = std::make_shared<char>();
  return thread;
}

// The strategy whose job this thread has ended last, and has begun no other since. It is only compared.
thread_local const TColTransf* endedHere = nullptr;

}  // namespace

// ---- the jobs of all threads ----

TColTransf::Job TColTransf::FindJob() const {
  const std::scoped_lock lock(jobsMutex_);
  const auto own =
      std::ranges::find(jobs_, ThisThread(), [](const BegunJob& begun) { return begun.thread.lock(); });
  if (own != jobs_.end()) return own->job;
  return jobs_.empty() ? nullptr : jobs_.back().job;
}

void TColTransf::PutJob(Job job) {
  std::vector<BegunJob> ended;  // destroyed after the lock
  const std::scoped_lock lock(jobsMutex_);
  const auto goesOn = [](const BegunJob& begun) {
    const auto thread = begun.thread.lock();
    return begun.job && thread && thread != ThisThread();
  };
  const auto others = std::ranges::stable_partition(jobs_, goesOn);
  ended.assign(std::make_move_iterator(others.begin()), std::make_move_iterator(others.end()));
  jobs_.erase(others.begin(), others.end());
  jobs_.push_back({ThisThread(), std::move(job)});
}

std::shared_ptr<const OutputSpace> TColTransf::GetOutputSpace() const {
  const Job job = FindJob();
  return job ? std::shared_ptr<const OutputSpace>(job, &job->GetOutputSpace()) : nullptr;
}

// ---- one job ----

int TColTransf::InitConvert(const ConversionRequest& request) {
  error_ = {};
  endedHere = nullptr;
  PutJob(nullptr);
  Job job = PrepareJob(request);
  if (!job) return -1;
  PutJob(std::move(job));
  // The library has no refinements of processes as yet.
  if (!request.refinement.empty() && !EqualsCi(request.refinement, "None")) {
    SetError("TColTransf::InitConvert : Profile refinement ignored - failed to load the refinement file.",
             true);
    reuse_warn(kWarningLevel, error_.text);
  }
  return 0;
}

TColTransf::Job TColTransf::PrepareJob(const ConversionRequest& request) {
  using Clock = std::chrono::steady_clock;
  const auto start = Clock::now();
  const auto loaded = GetLibrary()->StayLoaded();
  ConversionJob::Prepared prepared;
  logs_ |= IsLoggingAsked();
  if (logs_) prepared.log = StartLog(request);
  ConversionSetup setup(*this, request);
  prepared.conversion = setup.Make();
  if (!prepared.conversion) return nullptr;
  const auto mask = request.inkMask.empty() ? GetMcChannelMask() : request.inkMask;
  for (const InkHandle& ink : request.inks) prepared.inputNeedsConvert.push_back(InkNeedsConvert(ink, mask));
  prepared.isAbsolute = settings_.intent == TQor::RenderingIntent::Absolute;
  prepared.time = Clock::now() - start;
  return std::make_shared<ConversionJob>(setup.GetOutputSpace(), std::move(prepared));
}

std::unique_ptr<ColTransfLogger> TColTransf::StartLog(const ConversionRequest& request) {
  std::vector<TQor::InkInfo> inks;
  for (const InkHandle& ink : request.inks) inks.push_back(ink ? ink->GetInkInfo() : TQor::InkInfo());
  std::vector<double> opacities = request.opacities;
  opacities.resize(inks.size());
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  const auto time = std::chrono::duration_cast<std::chrono::milliseconds>(now).count();
  logPath_ = GetLibrary()->GetPath("coltrfrmlog", "log_" + std::to_string(time), "txt", "w");
  auto log = std::make_unique<ColTransfLogger>();
  log->StartLogging(logPath_.native());
  log->LogInitConvert(inks, opacities.data(), static_cast<int>(inks.size()));
  return log;
}

int TColTransf::Convert(const std::uint8_t* const* in, std::uint8_t* const* out, int count, int inStep,
                        int outStep) {
  const Job job = FindJob();
  return job ? Run(count, [&] { return job->Convert(in, out, count, inStep, outStep); }) : -1;
}

int TColTransf::ConvertAligned(const std::uint8_t* in, std::uint8_t* out, int count) {
  const Job job = FindJob();
  return job ? Run(count, [&] { return job->ConvertAligned(in, out, count); }) : -1;
}

int TColTransf::Run(int count, const std::function<int()>& convert) {
  try {
    return convert();
  } catch (const std::bad_alloc&) {
    const auto lock = Lock();
    return Fail("TColTransf::Convert : Unable to allocate memory for " + std::to_string(count) +
                " samples in strategy " + name_);
  }
}

int TColTransf::EndConvert(SpotLinks links) {
  // Nobody waits for another job that is being prepared, and needs the links.
  if (const std::unique_lock free(mutex_, std::try_to_lock); free) {
    if (links == SpotLinks::release) links_.spots = {};
    error_ = {};
  }
  Job ended;  // destroyed after the lock
  const std::scoped_lock lock(jobsMutex_);
  auto job =
      std::ranges::find(jobs_, ThisThread(), [](const BegunJob& begun) { return begun.thread.lock(); });
  if (job != jobs_.end())
    endedHere = this;
  else if (jobs_.size() == 1 && endedHere != this)  // who ends his own job twice means no other
    job = jobs_.begin();
  if (job == jobs_.end()) return 0;
  ended = std::move(job->job);
  jobs_.erase(job);
  return 0;
}
