/*
 * Checks that a library stays usable when a program that writes to it is killed at an arbitrary
 * moment. Each round starts a child that saves without end, kills it after a short wait, and lets
 * a second child examine what is left. The test program does not open the library itself, so no
 * child inherits an open one.
 */
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <chrono>
#include <random>
#include <string>
#include <thread>

#include "support/sample_library.h"
#include "tqor/process.h"
#include "tqor/tqor_db.h"

namespace {

constexpr const char *kCoated = "ISOCoated_v2_eci.icc", *kUncoated = "Uncoated press.icc",
                     *kShared = "Shared.icc";

// Runs the body in a program of its own, which has no threads of this one.
template <class Body>
pid_t Start(Body&& body) {
  // The child leaves through _exit, so it does not run the exit handlers of the test program or
  // write out its buffered output a second time.
  const pid_t program = fork();
  if (program == 0) _exit(body());
  return program;
}

int ResultOf(pid_t program) {
  // Stays -1 if waiting fails, so that this is not taken for an exit with 0.
  int status = -1;
  waitpid(program, &status, 0);
  return status;
}

std::array<double, 3> Green(const std::shared_ptr<TQorLibrary>& library, const char* name) {
  const std::array device{0.0, 1.0, 0.0, 1.0};
  std::array<double, 3> lab{};
  TQor_ProcToLAB(TQor_ProcDBNew(library, name), false, device.data(), lab.data(), nullptr, 1);
  return lab;
}

// Saves one process over and over, and registers others.
int SaveForEver(const std::string& root) {
  const auto library = TQor_Init(root);
  for (int i = 0;; ++i) {
    TQorDB_ProcCopy(library, i % 2 ? kCoated : kUncoated, kShared, true);
    // The process id and the counter keep the names apart, also between the savers of different
    // rounds.
    const std::string name = "measured " + std::to_string(getpid()) + " " + std::to_string(i);
    TQorDB_ProcAdd(library, name.c_str(), "print", 0, 200, 0, 0, nullptr, nullptr, nullptr, -1, 0, 0, {});
    TQorDB_ProcFlush(library);
  }
}

// 0 for a library in order, otherwise what is wrong.
int Examine(const std::string& root) {
  const auto library = TQor_Init(root);
  if (!library) return 1;
  const auto green = Green(library, kShared);
  // The colour tells which profile is stored under the shared name. It has to be wholly one of the
  // two; a mixture or an unreadable file would match neither.
  if (green != Green(library, kCoated) && green != Green(library, kUncoated)) return 2;
  if (TQorDB_ProcCopy(library, kCoated, kShared, true) != 0) return 3;
  if (TQorDB_ProcAdd(library, "later", "print", 0, 200, 0, 0, nullptr, nullptr, nullptr, -1, 0, 0, {}) != 0)
    return 4;
  if (TQorDB_ProcFlush(library) != 0) return 5;
  // Removed again so that the next round can add the same name.
  return TQorDB_ProcRem(library, "later", false) == 0 ? 0 : 6;
}

}  // namespace

TEST(KilledPrograms, LeaveTheOldProcessOrTheNewOne) {
  const SampleCopy sample;
  const std::string root = sample.root.string();
  ASSERT_EQ(ResultOf(Start([&] { return TQorDB_ProcCopy(TQor_Init(root), kCoated, kShared, false); })), 0);

  std::mt19937 random(1);
  for (int round = 0; round < 40; ++round) {
    const pid_t saver = Start([&] { return SaveForEver(root); });
    // Waits from 15 to just under 45 milliseconds. The fixed seed repeats the same waits on each
    // run, though not the same moments within a save.
    std::this_thread::sleep_for(std::chrono::microseconds(15'000 + random() % 30'000));
    kill(saver, SIGKILL);
    // Waits until the saver is really gone before another program opens the library.
    ResultOf(saver);
    ASSERT_EQ(WEXITSTATUS(ResultOf(Start([&] { return Examine(root); }))), 0) << "round " << round;
  }
}
