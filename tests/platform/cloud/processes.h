#pragma once

#include <sys/types.h>

#include <functional>
#include <string>
#include <vector>

// A function of the test program in a process of its own: other clients of a repository, and victims.
using Task = std::function<int(const std::vector<std::string>& arguments)>;

// Makes the function known under a name; for variables at namespace scope.
struct TaskName {
  TaskName(const std::string& name, Task task);
};

class Process {
 public:
  Process(const std::string& task, const std::vector<std::string>& arguments);
  ~Process();
  Process(const Process&) = delete;

  void WaitForOutput();
  void Kill();
  std::string ReadOutput();  // all of it; waits until the process has ended
  int Wait();                // its exit code; -1 when it was killed

 private:
  pid_t process_;
  int output_;
};

// What the program does when it was started as a Process.
int RunTask(const std::vector<std::string>& nameAndArguments);
