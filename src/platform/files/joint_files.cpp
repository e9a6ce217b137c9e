#include "platform/files/joint_files.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <set>

#include "platform/files/failures.h"
#include "platform/files/files.h"
#include "platform/files/library_files.h"
#include "platform/text/names.h"

namespace {

constexpr std::string_view kDraft = ".tqor-";

// Below the folder, however the record came to its content.
bool IsInside(const fs::path& relative) {
  return !relative.empty() && relative.is_relative() &&
         std::ranges::none_of(relative, [](const fs::path& part) { return part == ".."; });
}

// The host is told of a file that can't go.
bool CanRemove(const fs::path& file) {
  if (IsDirectory(file))
    errno = EISDIR;
  else if (faccessat(AT_FDCWD, file.parent_path().c_str(), W_OK, AT_EACCESS) == 0)
    return true;
  KeepFailure("file", file, "removed", errno);
  return false;
}

}  // namespace

// What the record holds: texts that end with a zero byte. Paths are relative, as others may see the folder
// under another name.
struct JointFiles::Plan {
  struct Step {
    bool removes;
    std::string file, backup;
  };
  std::string drafts;  // begins the names of the new files, until they are in place
  std::vector<Step> steps;

  std::string Format() const {
    std::string text = drafts + '\0';
    for (const Step& step : steps)
      text.append(step.removes ? "-" : "+").append(step.file) += '\0' + step.backup + '\0';
    return text;
  }

  static std::optional<Plan> Read(const fs::path& record) {
    const auto text = ReadFile(record);
    if (!text) return std::nullopt;
    std::size_t at = 0;
    const auto next = [&] {
      const std::size_t end = std::min(text->find('\0', at), text->size());
      std::string part = text->substr(at, end - at);
      at = std::min(end + 1, text->size());  // the last one may be cut
      return part;
    };
    Plan plan{.drafts = next(), .steps = {}};
    while (at < text->size()) {
      const std::string file = next(), backup = next();
      if (file.empty() || !IsInside(file.substr(1)) || (!backup.empty() && !IsInside(backup)))
        return std::nullopt;
      plan.steps.push_back({file[0] == '-', file.substr(1), backup});
    }
    const bool isSound = plan.drafts.starts_with(kDraft) && IsPlainName(plan.drafts) && text->ends_with('\0');
    return isSound ? std::optional(std::move(plan)) : std::nullopt;
  }

  std::string DraftName(std::size_t step) const { return drafts + "-" + std::to_string(step); }
  fs::path DraftOf(std::size_t step, const fs::path& target) const {
    return target.parent_path() / DraftName(step);
  }
};

JointFiles::JointFiles(fs::path folder, fs::path record)
    : folder_(std::move(folder)), record_(std::move(record)), drafted_(record_) {
  drafted_.replace_extension("new");
}

bool JointFiles::Replace(std::span<const Change> changes) const {
  if (!Finish()) return false;
  if (changes.empty()) return true;
  Plan plan{.drafts = MakeRandomName(kDraft), .steps = {}};
  for (const auto& [file, content, backup] : changes)
    plan.steps.push_back({!content, file.lexically_relative(folder_).native(),
                          backup.empty() ? "" : backup.lexically_relative(folder_).native()});
  // The next program would not finish others.
  if (!std::ranges::all_of(plan.steps, IsInside, &Plan::Step::file)) return false;
  MakeFolderOf(record_);
  AtomicFile record(record_, AtomicFile::Access::asBefore, drafted_.filename().native());
  record.Stream() << plan.Format();
  // Once the record is in place it is decided.
  if (!record.Flush() || !WriteDrafts(plan, changes) || !record.Commit()) {
    const int cause = errno;
    RemoveDrafts(plan);
    errno = cause;
    return false;
  }
  return PutInPlace(plan);
}

// The disk is waited for once when there are many.
bool JointFiles::WriteDrafts(const Plan& plan, std::span<const Change> changes) const {
  constexpr std::size_t kFew = 16;
  const bool areFew = changes.size() <= kFew;
  std::set<fs::path> folders;
  for (std::size_t i = 0; i < changes.size(); ++i) {
    const auto& [file, content, backup] = changes[i];
    if (!content && !CanRemove(FollowLinks(file))) return false;
    if (!content) continue;
    MakeFolderOf(file);
    AtomicFile draft(file, AtomicFile::Access::asBefore, plan.DraftName(i));
    draft.Stream() << *content;
    if ((areFew && !draft.Flush()) || !draft.Leave()) return false;
    folders.insert(FollowLinks(file).parent_path());
  }
  return areFew || std::ranges::all_of(folders, [](const fs::path& folder) {
           const int descriptor = open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
           const bool isSafe = descriptor >= 0 && syncfs(descriptor) == 0;
           if (descriptor >= 0) close(descriptor);
           return isSafe;
         });
}

void JointFiles::RemoveDrafts(const Plan& plan) const {
  for (std::size_t i = 0; i < plan.steps.size(); ++i)
    unlink(plan.DraftOf(i, FollowLinks(folder_ / plan.steps[i].file)).c_str());
}

// May have been done in part before.
bool JointFiles::PutInPlace(const Plan& plan) const {
  std::set<fs::path> folders;
  for (std::size_t i = 0; i < plan.steps.size(); ++i) {
    const auto& [removes, file, backup] = plan.steps[i];
    const fs::path target = FollowLinks(folder_ / file), draft = plan.DraftOf(i, target);
    folders.insert(target.parent_path());
    if (!removes && !backup.empty() && IsExistingNonDirectory(draft)) KeepAsBackup(target, folder_ / backup);
    const bool isDone = (removes ? unlink(target.c_str()) : rename(draft.c_str(), target.c_str())) == 0;
    if (!isDone && errno != ENOENT) {
      KeepFailure("file", target, removes ? "removed" : "written", errno);
      return false;
    }
  }
  std::ranges::for_each(folders, SyncFolder);
  return unlink(record_.c_str()) == 0;
}

bool JointFiles::IsUnfinished() const { return IsExistingNonDirectory(record_); }

bool JointFiles::Finish() const {
  if (IsExistingNonDirectory(drafted_)) {
    if (const auto plan = Plan::Read(drafted_)) RemoveDrafts(*plan);
    unlink(drafted_.c_str());
  }
  if (!IsUnfinished()) return true;
  const auto plan = Plan::Read(record_);
  return plan ? PutInPlace(*plan) : unlink(record_.c_str()) == 0;
}
