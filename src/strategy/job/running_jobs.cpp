#include "strategy/job/running_jobs.h"

#include <algorithm>
#include <ranges>

#include "strategy/job/conversion_job.h"

namespace {

// Stands for the calling thread as long as that lives.
const std::shared_ptr<const void>& ThisThread() {
  thread_local const std::shared_ptr<const void> thread = std::make_shared<char>();
  return thread;
}

bool IsThisThread(const std::weak_ptr<const void>& thread) { return thread.lock() == ThisThread(); }

}  // namespace

std::vector<RunningJobs::Worker>::iterator RunningJobs::FindWorker() {
  return std::ranges::find_if(workers_, IsThisThread, &Worker::thread);
}

void RunningJobs::Begin(Job job) {
  std::vector<std::shared_ptr<Running>> ended;  // destroyed after the lock, as it may take a while
  const std::scoped_lock lock(mutex_);
  const auto goesOn = [](const std::shared_ptr<Running>& other) {
    if (IsThisThread(other->beginner)) return false;
    return !other->beginner.expired() || (other->job && other->used != Running::byBeginner);
  };
  const auto others = std::ranges::stable_partition(running_, goesOn);
  ended.assign(others.begin(), others.end());
  running_.erase(others.begin(), others.end());
  std::erase_if(workers_,
                [](const Worker& worker) { return worker.thread.expired() || IsThisThread(worker.thread); });
  running_.push_back(std::make_shared<Running>(std::move(job), ThisThread()));
  workers_.push_back({ThisThread(), running_.back()});
}

RunningJobs::Job RunningJobs::Find() {
  const std::scoped_lock lock(mutex_);
  auto worker = FindWorker();
  auto found = worker != workers_.end() ? worker->with.lock() : nullptr;
  if (!found) {
    const auto latest = std::ranges::find_if(running_ | std::views::reverse,
                                             [](const auto& other) { return other->job != nullptr; });
    if (latest == running_.rend()) return nullptr;
    found = *latest;
    if (worker == workers_.end()) worker = workers_.insert(worker, {ThisThread(), {}});
    worker->with = found;
  }
  if (!IsThisThread(found->beginner))
    found->used = Running::byOthers;
  else if (found->used == Running::byNobody)
    found->used = Running::byBeginner;
  return found->job;
}

void RunningJobs::End() {
  std::shared_ptr<Running> ended;  // destroyed after the lock
  const std::scoped_lock lock(mutex_);
  if (const auto worker = FindWorker(); worker != workers_.end()) {
    ended = worker->with.lock();
    if (ended && !IsThisThread(ended->beginner)) workers_.erase(worker);
  } else if (running_.size() == 1) {
    ended = running_.front();
  }
  std::erase(running_, ended);
  if (ended && ended->job) ended->job->End();
}
