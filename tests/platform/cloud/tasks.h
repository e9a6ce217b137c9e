#pragma once

#include <functional>
#include <string>
#include <vector>

#include "support/process.h"

// A function of the test program in a process of its own: other clients of a repository, and victims.
using Task = std::function<int(const std::vector<std::string>& arguments)>;

// Makes the function known under a name; for variables at namespace scope.
struct TaskName {
  TaskName(const std::string& name, Task task);
};

Process StartTask(const std::string& name, const std::vector<std::string>& arguments);

// What the program does when it was started for a task.
int RunTask(const std::vector<std::string>& nameAndArguments);
