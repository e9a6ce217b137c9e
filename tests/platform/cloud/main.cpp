#include <gmock/gmock.h>

#include <string_view>

#include "platform/cloud/tasks.h"

int main(int argc, char** argv) {
  if (argc > 2 && std::string_view(argv[1]) == "--task") return RunTask({argv + 2, argv + argc});
  testing::InitGoogleMock(&argc, argv);
  return RUN_ALL_TESTS();
}
