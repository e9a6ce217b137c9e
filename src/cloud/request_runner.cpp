/*
 * Turns requests and uploads into calls that block until there is an outcome, yet ask the progress
 * function in between whether to go on. RunRepoFunction reads the answers in order and ends at the
 * first that fails; one with status 420 goes through Repeat first. Upload with a progress function
 * moves the sending to a thread of its own, so that the caller is free to ask.
 */
#include "cloud/request_runner.h"

#include <chrono>
#include <future>
#include <nlohmann/json.hpp>
#include <optional>
#include <stop_token>
#include <thread>

namespace TQor::Cloud {

namespace {

using std::chrono::steady_clock;

constexpr int kDone = 200, kStopped = 400, kSlowDown = 420;
constexpr std::chrono::milliseconds kStep(200);
constexpr std::chrono::seconds kLongestRepetition(120);

// Repeats a request that the repository wants later, and waits twice as long each time. Nothing when it is
// stopped, else the last status.
std::optional<int> Repeat(::Cloud::RepoAPIFunction& request, int percent, const Progress& progress) {
  int status = kSlowDown;
  const auto begin = steady_clock::now();
  // The waits are 0.4 s, 0.8 s, 1.6 s and so on. The limit is looked at only before a wait: after
  // eight of them about 102 s have passed, so a ninth of 102.4 s still begins.
  for (int steps = 2; status == kSlowDown && steady_clock::now() - begin < kLongestRepetition; steps *= 2) {
    for (int step = 0; step < steps; ++step) {
      std::this_thread::sleep_for(kStep);
      if (IsStopped(progress, percent)) return std::nullopt;
    }
    status = request().status();
  }
  return status;
}

}  // namespace

RequestResult RunRepoFunction(const ::Cloud::Request& first, const std::string& context,
                              std::span<const ::Cloud::Request> more, int percent, const Progress& progress) {
  (*first)();
  std::vector<::Cloud::Request> all{first};
  all.insert(all.end(), more.begin(), more.end());
  for (const ::Cloud::Request& request : all) {
    int status = request->GetResponse().status();
    if (IsStopped(progress, percent)) return {kStopped, {}};
    if (status == kSlowDown) {
      const auto last = Repeat(*request, percent, progress);
      if (!last) return {kStopped, {}};
      status = *last;
    }
    if (status != kDone) return {status, context + ": " + request->GetResponse().message()};
  }
  return {};
}

std::optional<::Cloud::UploadResult> Upload(std::shared_ptr<const std::string> bytes,
                                            const nlohmann::json& uploadInformation, int percent,
                                            const Progress& progress) {
  if (!progress) return ::Cloud::UploadContent(*bytes, uploadInformation);
  std::stop_source stop;
  // The task owns what it reads, the bytes through the shared pointer and the JSON as a copy,
  // because after a stop its thread may outlive this call.
  std::packaged_task<::Cloud::UploadResult()> task([bytes, uploadInformation, token = stop.get_token()] {
    return ::Cloud::UploadContent(*bytes, uploadInformation, token);
  });
  auto upload = task.get_future();
  std::thread(std::move(task)).detach();  // nobody waits for one that is stopped, nor does the process
  while (upload.wait_for(kStep) != std::future_status::ready)
    if (IsStopped(progress, percent)) {
      stop.request_stop();
      return std::nullopt;
    }
  // Also throws here, in the caller's thread, what the upload threw in its own.
  return upload.get();
}

}  // namespace TQor::Cloud
