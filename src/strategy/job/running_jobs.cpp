/*
 * Keeps the list of running jobs and the entries of their threads in step, under one mutex. Begin
 * drops the jobs that are over and enters a new one, Find settles which job the calling thread
 * means and remembers it, and End removes that job. Entries hold jobs weakly, so a thread whose
 * job is gone counts as working with none.
 */
#include "strategy/job/running_jobs.h"

#include <algorithm>

#include "strategy/job/conversion_job.h"
#include "strategy/job/errors_of_threads.h"

namespace {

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
    // Without its thread a job stays only if it converts and others have used it, or nobody has
    // yet.
    return !other->beginner.expired() ||
           (other->job && other->job->Converts() && other->used != Running::byBeginner);
  };
  const auto others = std::ranges::stable_partition(running_, goesOn);
  ended.assign(others.begin(), others.end());
  running_.erase(others.begin(), others.end());
  // The mark passes on from job to job, so a null one in between does not lose it.
  const bool isInPlaceOfAnother = std::ranges::any_of(ended, [](const auto& other) {
    return IsThisThread(other->beginner) &&
           (other->isInPlaceOfAnother || (other->job && other->job->Converts()));
  });
  std::erase_if(workers_,
                [](const Worker& worker) { return worker.thread.expired() || IsThisThread(worker.thread); });
  // Comes before begun_ counts up: at 3, the others get joinsFrom 3, which shuts out jobs 0 to 2
  // but not the new one, number 3.
  for (const auto& other : ended) TakeFromOthers(other);
  running_.push_back(std::make_shared<Running>(std::move(job), ThisThread(), begun_++, isInPlaceOfAnother));
  workers_.push_back({ThisThread(), running_.back()});
}

void RunningJobs::TakeFromOthers(const std::shared_ptr<Running>& ended) {
  for (Worker& worker : workers_)
    if (!IsThisThread(worker.thread) && worker.with.lock() == ended) worker.joinsFrom = begun_;
}

// Callers hold the mutex. A single job that converts hides those that do not, so the choice is
// clear even beside two of these.
std::vector<std::shared_ptr<RunningJobs::Running>> RunningJobs::GetPrepared() const {
  std::vector<std::shared_ptr<Running>> prepared;
  std::ranges::copy_if(running_, std::back_inserter(prepared),
                       [](const auto& other) { return other->job && other->job->Converts(); });
  if (prepared.empty())
    std::ranges::copy_if(running_, std::back_inserter(prepared),
                         [](const auto& other) { return other->job != nullptr; });
  return prepared;
}

RunningJobs::Found RunningJobs::Find(Use use) {
  const std::scoped_lock lock(mutex_);
  auto worker = FindWorker();
  auto found = worker != workers_.end() ? worker->with.lock() : nullptr;
  if (!found) {
    const auto prepared = GetPrepared();
    if (prepared.empty()) return {};
    found = prepared.front();
    const int joinsFrom = worker != workers_.end() ? worker->joinsFrom : 0;
    if (prepared.size() > 1 || found->isInPlaceOfAnother || found->number < joinsFrom)
      return {.job = nullptr, .isUnclear = true};
    // Inserting can move the entries, so the iterator is taken anew.
    if (worker == workers_.end()) worker = workers_.insert(worker, {ThisThread(), {}});
    worker->with = found;
  }
  if (use == Use::converted) {
    // Once byOthers, it stays so: the beginner replaces byNobody alone.
    if (!IsThisThread(found->beginner))
      found->used = Running::byOthers;
    else if (found->used == Running::byNobody)
      found->used = Running::byBeginner;
  }
  return {.job = found->job, .isUnclear = false};
}

bool RunningJobs::End() {
  std::shared_ptr<Running> ended;
  std::unique_lock lock(mutex_);
  if (const auto worker = FindWorker(); worker != workers_.end()) {
    ended = worker->with.lock();
    // The beginner keeps its entry, so ending again finds an expired job and leaves the others
    // alone.
    if (ended && !IsThisThread(ended->beginner)) workers_.erase(worker);
  } else if (const auto prepared = GetPrepared(); !prepared.empty()) {
    if (prepared.size() > 1) return false;
    ended = prepared.front();
  }
  if (!ended) return true;
  TakeFromOthers(ended);
  std::erase(running_, ended);
  lock.unlock();  // the rest may take a while
  if (ended->job) ended->job->End();
  return true;
}
