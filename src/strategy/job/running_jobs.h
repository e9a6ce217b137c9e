#pragma once

#include <memory>
#include <mutex>
#include <vector>

class ConversionJob;

// The jobs that are running from one strategy, and which threads work with which of them.
//
// A thread works with the job that it has begun. One that has begun none joins the job that was begun last,
// and stays with it until it ends, whoever begins others meanwhile. A job ends when somebody who works with
// it says so, or when its own thread begins another one. That thread may be gone by then. But a job with
// which it alone has converted goes with it, since nobody else would end that.
class RunningJobs {
 public:
  using Job = std::shared_ptr<ConversionJob>;

  // In the place of the one that this thread has begun before; null as long as it cannot be prepared.
  void Begin(Job job);
  // Null without one, and when this thread could not prepare its own.
  Job Find();
  // A thread that works with none ends the only one that there is. Who ends a job twice means no other.
  void End();

 private:
  using Thread = std::weak_ptr<const void>;  // gone when the thread has ended
  struct Running {
    Job job;
    Thread beginner;
    enum { byNobody, byBeginner, byOthers } used = byNobody;
  };
  struct Worker {
    Thread thread;
    std::weak_ptr<Running> with;
  };

  std::vector<Worker>::iterator FindWorker();

  std::vector<std::shared_ptr<Running>> running_;  // in the order in which they began
  std::vector<Worker> workers_;
  std::mutex mutex_;
};
