#pragma once

#include <memory>
#include <mutex>
#include <vector>

#include "platform/parallel/forks.h"

class ConversionJob;

// The jobs that are running from one strategy, and which threads work with which of them.
//
// A thread works with the job that it has begun. One that has begun none joins the only job that there is,
// and stays with it until it ends, whoever begins others meanwhile. A job ends when somebody who works with
// it says so, or when its own thread begins another one. That thread may be gone by then. But a job with
// which it alone has converted goes with it, since nobody else would end that.
//
// Samples of one job would leave the buffers of another. So nobody joins a job who may mean a different one:
// one of several, one that its thread has begun in the place of a job that nobody had ended, or one that was
// there already when somebody else ended the job of this thread.
class RunningJobs {
 public:
  using Job = std::shared_ptr<ConversionJob>;
  enum class Use { asked, converted };
  struct Found {
    Job job{};               // null without one, and when this thread could not prepare its own
    bool isUnclear = false;  // there are jobs, but nothing tells which one this thread means
  };

  // In the place of the one that this thread has begun before; null as long as it cannot be prepared.
  void Begin(Job job);
  Found Find(Use use);
  // A thread that works with none ends the only one that there is. Who ends a job twice means no other. False
  // when there are several, and nothing tells which one is meant.
  bool End();

 private:
  using Thread = std::weak_ptr<const void>;  // gone when the thread has ended
  struct Running {
    Job job;
    Thread beginner;
    int number;  // they count up as they begin
    bool isInPlaceOfAnother;
    enum { byNobody, byBeginner, byOthers } used = byNobody;
  };
  struct Worker {
    Thread thread;
    std::weak_ptr<Running> with;
    int joinsFrom = 0;  // the first number that it can mean
  };

  std::vector<Worker>::iterator FindWorker();
  // Those that convert, or else those that only know their channels.
  std::vector<std::shared_ptr<Running>> GetPrepared() const;
  // Other threads that work with it can mean later ones alone from now on.
  void TakeFromOthers(const std::shared_ptr<Running>& ended);

  std::vector<std::shared_ptr<Running>> running_;  // in the order in which they began
  std::vector<Worker> workers_;
  int begun_ = 0;
  TQor::MutexOverForks mutex_;
};
