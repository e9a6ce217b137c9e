/*
 * Prepares a job, runs samples through it and ends it. InitConvert empties jobs_, has PrepareJob
 * build a ConversionJob and enters it; Convert and ConvertAligned look it up through Run, and
 * EndConvert takes it out. PrepareJob makes a second attempt if the host changes the strategy
 * during a progress call, and PrepareJobOnce repeats its setup while the library changes. What
 * went wrong is left in the strategy's error.
 */
#include <chrono>
#include <cstdint>
#include <new>
#include <optional>
#include <tuple>

#include "library/tlibrary.h"
#include "platform/files/files.h"
#include "platform/files/library_files.h"
#include "strategy/job/conversion_setup.h"
#include "strategy/job/link_settings.h"
#include "strategy/tcoltransf.h"
#include "tqor/conversion_log.h"

// From the beginning of a job to its end.

namespace {

// What a host hears while all tables of a job are made. Each begins anew, but the host is never told less
// than before.
class JobProgress {
 public:
  JobProgress(TColTransf& strategy, ConversionRequest::Progress& progress) {
    if (!progress) return;
    progress = [this, &strategy, host = std::move(progress)](TProcLink* link, int total, int done) {
      // Fractions are compared crosswise, in 64 bits so that the products can't overflow. After 30
      // of 100, a new table's 1 of 4 gives 100 against 120, and the host hears 30 of 100 again; 2
      // of 4 gives 200 and passes. The first call needs its own test, as both products are 0 then.
      const bool isFurther = std::int64_t{done} * total_ > std::int64_t{done_} * total;
      if (total_ == 0 || isFurther) std::tie(total_, done_) = std::pair(total, done);
      const int changes = strategy.CountChanges();
      const TColTransf::Error error = strategy.GetError();
      const int answer = host(link, total_, done_);
      // The exception unwinds the making of the tables up to PrepareJob. An answer other than 0
      // goes back to the caller even if the strategy has changed.
      if (answer == 0 && strategy.CountChanges() != changes) throw TColTransf::Changed();
      strategy.SetError(error);  // he may have begun another job there
      return answer;
    };
  }
  // The wrapped callback holds this object's address, so the object must stay in place while the
  // request may call it.
  JobProgress(const JobProgress&) = delete;

 private:
  int total_ = 0, done_ = 0;
};

}  // namespace

std::shared_ptr<const OutputSpace> TColTransf::GetOutputSpace() const {
  const auto job = jobs_.Find(RunningJobs::Use::asked).job;
  // The pointer shares ownership of the whole job, so the output space outlives EndConvert for
  // whoever still holds it.
  return job ? std::shared_ptr<const OutputSpace>(job, &job->GetOutputSpace()) : nullptr;
}

int TColTransf::InitConvert(const ConversionRequest& request) {
  SetError({});
  // Emptied before the preparation, so that a failure doesn't leave an earlier job to convert
  // with.
  jobs_.Begin(nullptr);
  auto job = PrepareJob(request);
  if (!job) return -1;
  jobs_.Begin(std::move(job));
  return 0;
}

std::shared_ptr<ConversionJob> TColTransf::PrepareJob(const ConversionRequest& request) {
  try {
    return PrepareJobOnce(request);
  } catch (const Changed&) {
    // Who is not asked again changes nothing more.
    ConversionRequest withoutProgress = request;
    withoutProgress.progress = nullptr;
    // Clears what the abandoned attempt left, since the callback throws before it restores the
    // error.
    SetError({});
    return PrepareJobOnce(std::move(withoutProgress));
  }
}

std::shared_ptr<ConversionJob> TColTransf::PrepareJobOnce(ConversionRequest request) {
  using Clock = std::chrono::steady_clock;
  const auto start = Clock::now();
  if (const std::string problem = request.encoding.GetProblem(); !problem.empty()) {
    Fail("TColTransf::InitConvert : " + problem);
    return nullptr;
  }
  const auto loaded = GetLibrary()->StayLoaded();
  if (!HasProcesses()) return nullptr;
  const JobProgress progress(*this, request.progress);
  request.inks = NameInksOfJob(request.inks);
  ConversionJob::Prepared prepared;
  logs_ |= IsLoggingAsked();
  if (logs_) prepared.log = StartLog(request);
  // A press or an ink that is replaced meanwhile would print a part of the job alone.
  constexpr int kMostTimes = 10;
  const Error before = GetError();
  std::optional<ConversionSetup> setup;
  for (int i = 0, changeNumber = -1; i < kMostTimes && changeNumber != GetLibrary()->GetChangeNumber(); ++i) {
    // The number is read before the setup and compared after it. If it was 7 and is 8 afterwards,
    // another round runs; if it then stays 8, the loop ends. After kMostTimes rounds the last
    // result counts, whether the library has changed again or not.
    changeNumber = GetLibrary()->GetChangeNumber();
    SetError(before);
    FollowBlackPresets();
    prepared.conversion = setup.emplace(*this, request).Make();
  }
  if (!prepared.conversion) {
    const Error error = GetError();
    if (error.text.ends_with(kStoppedByHost)) return nullptr;
    std::string problem = GetLightProblem();
    const Profiles names = GetSrcDstProfileNames().WithDefaults();
    for (const std::string& name : {names.source, names.destination})
      if (const auto process = GetLibrary()->GetProcFac()->FindProc(name); process && problem.empty())
        problem = process->TellReplaced();
    if (!problem.empty()) SetError(error.text + ". " + problem, error.isWarning);
    return nullptr;
  }
  prepared.inputNeedsConvert = FindChangedInks(request.inks, request.opacities, setup->GetOutputSpace());
  prepared.isAbsolute = GetIntent() == TQor::RenderingIntent::Absolute;
  prepared.time = Clock::now() - start;
  return std::make_shared<ConversionJob>(setup->GetOutputSpace(), std::move(prepared));
}

std::unique_ptr<ColTransfLogger> TColTransf::StartLog(const ConversionRequest& request) {
  const std::vector<TQor::InkInfo> inks = NamesOf(request.inks);
  std::vector<double> opacities = request.opacities;
  // The log gets a bare pointer and the number of inks, so there must be an opacity for each;
  // those that are missing become 0.
  opacities.resize(inks.size());
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  auto time = std::chrono::duration_cast<std::chrono::milliseconds>(now).count();
  // Jobs that begin at the same time have a log each, whichever program they belong to.
  do {
    // If the number 1000 is taken, 1001 is tried next. Where creation fails though no such file
    // exists, as in a folder that can't be written, the loop ends instead of counting forever.
    logPath_ = GetLibrary()->GetPath("coltrfrmlog", "log_" + std::to_string(time++), "txt", "w");
    MakeFolderInSilence(logPath_.parent_path());
  } while (!CreateNewFile(logPath_) && IsExistingNonDirectory(logPath_));
  auto log = std::make_unique<ColTransfLogger>();
  log->StartLogging(logPath_.native());
  log->LogInitConvert(inks, opacities.data(), static_cast<int>(inks.size()));
  return log;
}

int TColTransf::Convert(const std::uint8_t* const* in, std::uint8_t* const* out, int count, int inStep,
                        int outStep) {
  return Run(count, [=](ConversionJob& job) { return job.Convert(in, out, count, inStep, outStep); });
}

int TColTransf::ConvertAligned(const std::uint8_t* in, std::uint8_t* out, int count) {
  return Run(count, [=](ConversionJob& job) { return job.ConvertAligned(in, out, count); });
}

int TColTransf::Run(int count, const std::function<int(ConversionJob&)>& convert) {
  // The local pointer keeps the job alive while convert runs, even if another thread ends it
  // meanwhile. Run takes the strategy's lock only on the failing paths below, not around the
  // conversion.
  const auto [job, isUnclear] = jobs_.Find(RunningJobs::Use::converted);
  if (isUnclear) return FailWithUnclearJob("Convert");
  if (!job) {
    const auto lock = Lock();
    // What the preparation of a job lacked says more.
    if (!IsUsable()) return Refuse(GetError().text);
    return FailForAll("TColTransf::Convert : Strategy \"" + name_ +
                      "\" has no job yet. TQor_ColTransfInitConvert begins one.");
  }
  try {
    return convert(*job);
  } catch (const std::bad_alloc&) {
    const auto lock = Lock();
    return FailForAll("TColTransf::Convert : Unable to allocate memory for " + std::to_string(count) +
                      " samples in strategy " + name_);
  }
}

// Who has begun a job asks what went wrong with it in other threads.
int TColTransf::FailForAll(std::string_view text) {
  Fail(text);
  errors_.TellOthers();
  return -1;
}

int TColTransf::FailWithUnclearJob(std::string_view operation) {
  const auto lock = Lock();
  return FailForAll("TColTransf::" + std::string(operation) + " : Strategy " + name_ +
                    " has had several jobs at once, and this thread has begun none of them, so that nothing "
                    "tells which one it means. End a job before its thread begins the next one, or take a "
                    "copy of the strategy for each job.");
}

int TColTransf::EndConvert(SpotLinks links) {
  if (!jobs_.End()) return FailWithUnclearJob("EndConvert");
  // Nobody waits for another job that is being prepared, and needs the links.
  if (const std::unique_lock free(*mutex_, std::try_to_lock); free && links == SpotLinks::release)
    links_.spots = {};
  SetError({});
  return 0;
}
