#include "platform/parallel/forks.h"

#include <pthread.h>

namespace TQor {
namespace {

// Those who hold off forks share it. A fork that waits comes before whoever asks later.
pthread_rwlock_t together = PTHREAD_RWLOCK_WRITER_NONRECURSIVE_INITIALIZER_NP;
thread_local int held = 0;  // by this thread, which may ask again and even fork
int forks = 0;

void HoldOff() {
  if (held++ == 0) pthread_rwlock_rdlock(&together);
}

void Allow() {
  if (--held == 0) pthread_rwlock_unlock(&together);
}

void BeforeFork() {
  if (held == 0) pthread_rwlock_wrlock(&together);
}

void InParent() {
  if (held == 0) pthread_rwlock_unlock(&together);
}

// None of the other threads is here.
void InChild() {
  ++forks;
  together = PTHREAD_RWLOCK_WRITER_NONRECURSIVE_INITIALIZER_NP;
  if (held > 0) pthread_rwlock_rdlock(&together);
}

[[maybe_unused]] const int isKnown = pthread_atfork(BeforeFork, InParent, InChild);

}  // namespace

NoFork::NoFork() { HoldOff(); }
NoFork::~NoFork() { Allow(); }

ForksMeanwhile::ForksMeanwhile() : isLetting_(held == 1) {
  if (isLetting_) Allow();
}
ForksMeanwhile::~ForksMeanwhile() {
  if (isLetting_) HoldOff();
}

void MutexOverForks::lock() {
  HoldOff();
  mutex_.lock();
}

void MutexOverForks::unlock() {
  mutex_.unlock();
  Allow();
}

int CountForks() { return forks; }

}  // namespace TQor
