#include "platform/files/paths.h"

#include <algorithm>
#include <boost/filesystem/directory.hpp>
#include <boost/filesystem/operations.hpp>
#include <climits>
#include <cstdlib>
#include <ctime>
#include <mutex>
#include <optional>
#include <set>
#include <unordered_map>

#include "platform/files/files.h"
#include "platform/parallel/forks.h"
#include "platform/text/fold.h"

namespace {

constexpr std::size_t kLongestName = 255;

std::vector<fs::directory_entry> Entries(const fs::path& folder) {
  std::vector<fs::directory_entry> entries;
  boost::system::error_code error;
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error))
    entries.push_back(*entry);
  return entries;
}

// The names in a folder, found without regard to letter case.
class FolderNames {
 public:
  explicit FolderNames(const fs::path& folder) {
    for (const auto& entry : Entries(folder)) {
      const std::string name = entry.path().filename().native();
      spellings_[JsonHelpers::ToLower(name)].insert(name);
    }
  }

  // The spelling in the folder; the name itself when nothing there is like it.
  std::string Spelling(const std::string& name) const {
    const auto alike = spellings_.find(JsonHelpers::ToLower(name));
    return alike == spellings_.end() || alike->second.contains(name) ? name : *alike->second.begin();
  }

 private:
  std::unordered_map<std::string, std::set<std::string>> spellings_;
};

// Remembers the names of each folder until the folder changes, so that a search for many missing files lists
// it once.
class KnownFolders {
 public:
  std::string Spelling(const fs::path& folder, const std::string& name) {
    const auto state = GetFileState(folder);
    if (!state) return name;
    const std::lock_guard lock(mutex_);
    auto known = folders_.find(folder.native());
    if (known == folders_.end() || known->second.state != *state) {
      if (folders_.size() >= kMostFolders) folders_.clear();
      Known listed{MayChangeUnseen(*state) ? std::nullopt : state, FolderNames(folder)};
      known = folders_.insert_or_assign(folder.native(), std::move(listed)).first;
    }
    return known->second.names.Spelling(name);
  }

 private:
  struct Known {
    std::optional<FileState> state;  // nothing: list the folder again next time
    FolderNames names;
  };

  static constexpr std::size_t kMostFolders = 1000;

  // File times advance in steps of up to 10 ms: a folder changed just now can change again and keep its time.
  static bool MayChangeUnseen(const FileState& state) {
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    const auto age = (now.tv_sec - state.seconds) * 1'000'000'000 + now.tv_nsec - state.nanoseconds;
    return age < 20'000'000;
  }

  TQor::MutexOverForks mutex_;
  std::unordered_map<std::string, Known> folders_;
};

// The path with every element behind the root as it is spelled on disk.
fs::path Spelled(const fs::path& root, const fs::path& relative) {
  static KnownFolders& folders = *new KnownFolders;  // static objects may look for files as the process ends
  if (relative.empty()) return root;
  boost::system::error_code error;
  if (fs::path asWritten = root / relative; fs::exists(asWritten, error)) return asWritten;
  const fs::path folder = Spelled(root, relative.parent_path());
  return folder / folders.Spelling(folder, relative.filename().native());
}

}  // namespace

namespace Ostrel {

std::string ToUTF8String(const fs::path& path) { return path.native(); }

fs::path FromUTF8String(std::string_view text) { return fs::path(text.begin(), text.end()); }

}  // namespace Ostrel

bool IsDirectory(const fs::path& path) {
  boost::system::error_code error;
  return fs::is_directory(path, error);
}

bool IsExistingNonDirectory(const fs::path& path) {
  boost::system::error_code error;
  const fs::file_status status = fs::status(path, error);
  return fs::exists(status) && !fs::is_directory(status);
}

bool IsPlainName(std::string_view name) {
  using namespace std::string_view_literals;
  return !name.empty() && name.size() <= kLongestName && name != "." && name != ".." &&
         name.find_first_of("/\\\0"sv) == name.npos;
}

fs::path PathInTree(const fs::path& root, const fs::path& relative) {
  if (root.empty() || relative.has_root_path() || relative.size() >= PATH_MAX) return {};
  fs::path inside;
  for (const fs::path& element : relative.lexically_normal()) {
    const std::string& name = element.native();
    if (name == ".") continue;
    if (name == ".." || name.size() > kLongestName || name.find('\0') != name.npos) return {};
    inside /= element;
  }
  return Spelled(root, inside);
}

std::vector<fs::path> ListFiles(const fs::path& folder, std::string_view extension) {
  const std::string suffix = std::string(".").append(extension);
  std::vector<fs::path> files;
  boost::system::error_code error;
  for (const auto& entry : Entries(folder))
    if (entry.path().extension() == suffix && fs::is_regular_file(entry.status(error)))
      files.push_back(entry.path());
  std::ranges::sort(files, {}, &fs::path::native);
  return files;
}

std::string lognam(const char* name) {
  const char* value = std::getenv(name);
  return value ? value : "";
}
