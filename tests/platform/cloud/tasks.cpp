/*
 * Lets the test program run one of its functions in another process, found by name. The map is a
 * function's static, so it exists for TaskName variables of whichever file is initialised first.
 * RunTask throws on unknown names.
 */
#include "platform/cloud/tasks.h"

#include <map>

namespace {

std::map<std::string, Task>& Tasks() {
  static std::map<std::string, Task> tasks;
  return tasks;
}

}  // namespace

TaskName::TaskName(const std::string& name, Task task) { Tasks()[name] = std::move(task); }

Process StartTask(const std::string& name, const std::vector<std::string>& arguments) {
  std::vector<std::string> words{"--task", name};
  words.insert(words.end(), arguments.begin(), arguments.end());
  return {"/proc/self/exe", words};
}

int RunTask(const std::vector<std::string>& nameAndArguments) {
  return Tasks().at(nameAndArguments.at(0))({nameAndArguments.begin() + 1, nameAndArguments.end()});
}
