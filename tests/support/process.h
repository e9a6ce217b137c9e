#pragma once

#include <sys/types.h>

#include <string>
#include <vector>

// Another program, which is killed with the object. Its output is kept for whoever asks.
class Process {
 public:
  // Its errors go to the end of a file, or where those of this program go.
  Process(const std::string& program, const std::vector<std::string>& arguments,
          const std::string& errors = {});
  ~Process();
  Process(const Process&) = delete;

  pid_t Id() const { return process_; }
  void WaitForOutput();
  void Signal(int signal);
  void Kill();
  std::string ReadLine();    // waits for it; empty when the process has ended
  std::string ReadOutput();  // all of it; waits until the process has ended
  int Wait();                // its exit code; -1 when it was killed

 private:
  pid_t process_;
  int output_;
};
