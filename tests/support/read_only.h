/*
 * Takes the write permission from a folder tree for the life of an object, and for root also
 * changes the effective user, because permission bits don't hold root back.
 */
#pragma once

#include <unistd.h>

#include <cstdlib>
#include <stdexcept>
#include <string>

#include "platform/files/paths.h"

// While it lives, this program may read what lies in a folder, and write nothing there.
class ReadOnlyFolder {
 public:
  explicit ReadOnlyFolder(const fs::path& folder) : folder_(folder) {
    Change("go+rX,a-w");
    if (isRoot_ && seteuid(kNobody) != 0) throw std::runtime_error("root stays root");
  }
  ~ReadOnlyFolder() {
    // The rights of root must be back first: kNobody may not change the mode of files that belong
    // to others.
    if (isRoot_ && seteuid(0) != 0) std::abort();
    Change("u+w");
  }
  ReadOnlyFolder(const ReadOnlyFolder&) = delete;
  ReadOnlyFolder& operator=(const ReadOnlyFolder&) = delete;

 private:
  static constexpr uid_t kNobody = 65534;
  void Change(const std::string& mode) const {
    if (std::system(("chmod -R " + mode + " '" + folder_.string() + "'").c_str()) != 0)
      throw std::runtime_error("chmod " + mode);
  }

  const fs::path folder_;
  const bool isRoot_ = getuid() == 0;
};
