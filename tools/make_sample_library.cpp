// make_sample_library ROOT: writes a library to try the engine on into a new folder, and its curves into the
// folder zel_data_dgc_v010 beside it.

#include <boost/filesystem/operations.hpp>
#include <iostream>

#include "support/sample_library.h"

int main(int count, char** arguments) {
  if (count != 2) {
    std::cerr << "make_sample_library ROOT\n";
    return 2;
  }
  const fs::path root = fs::absolute(arguments[1]);
  try {
    if (fs::exists(root) && !fs::is_empty(root)) throw std::runtime_error(root.string() + " is not empty");
    WriteSampleLibrary(root);
  } catch (const std::exception& failure) {
    std::cerr << failure.what() << "\n";
    return 1;
  }
}
