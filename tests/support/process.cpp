/*
 * Starts a program with posix_spawn and keeps the reading end of a pipe on its standard output.
 * The reading methods take bytes straight from that pipe, so what one has taken the next does not
 * see. process_ holds the id until Wait has collected the exit status, then 0, which tells the
 * destructor that nothing is left to kill.
 */
#include "support/process.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <stdexcept>

Process::Process(const std::string& program, const std::vector<std::string>& arguments,
                 const std::string& errors) {
  std::vector<std::string> words{program};
  words.insert(words.end(), arguments.begin(), arguments.end());
  // The pointers lead into words, which must not change before the spawn.
  std::vector<char*> argv;
  for (std::string& word : words) argv.push_back(word.data());
  argv.push_back(nullptr);

  std::array<int, 2> ends;
  if (pipe2(ends.data(), O_CLOEXEC) != 0) throw std::runtime_error("No pipe");
  output_ = ends[0];
  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  posix_spawn_file_actions_adddup2(&actions, ends[1], STDOUT_FILENO);
  if (!errors.empty())
    posix_spawn_file_actions_addopen(&actions, STDERR_FILENO, errors.c_str(), O_WRONLY | O_CREAT | O_APPEND,
                                     S_IRUSR | S_IWUSR);
  // What this program has open is its own: a connection lasts until all who have it have closed it.
  posix_spawn_file_actions_addclosefrom_np(&actions, STDERR_FILENO + 1);
  const int failure = posix_spawn(&process_, program.c_str(), &actions, nullptr, argv.data(), environ);
  posix_spawn_file_actions_destroy(&actions);
  // As long as this copy of the writing end is open, reading finds no end of the output.
  close(ends[1]);
  if (failure) throw std::runtime_error("No process");
}

Process::~Process() {
  if (process_) {
    Kill();
    Wait();
  }
  close(output_);
}

void Process::WaitForOutput() {
  pollfd output{.fd = output_, .events = POLLIN, .revents = 0};
  poll(&output, 1, -1);
}

// Not after Wait: the id is 0 then, and kill takes 0 for the caller's whole process group.
void Process::Signal(int signal) { kill(process_, signal); }

void Process::Kill() { Signal(SIGKILL); }

std::string Process::ReadLine() {
  std::string line;
  // Byte by byte, so that what follows the line stays in the pipe for the next reader.
  for (char c; read(output_, &c, 1) == 1 && c != '\n';) line += c;
  return line;
}

std::string Process::ReadOutput() {
  std::string output;
  std::array<char, 4096> part;
  for (ssize_t size; (size = read(output_, part.data(), part.size())) > 0;) output.append(part.data(), size);
  return output;
}

int Process::Wait() {
  int status = 0;
  waitpid(process_, &status, 0);
  process_ = 0;
  return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}
