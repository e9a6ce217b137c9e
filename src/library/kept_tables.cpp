/*
 * Stores computed tables in files whose names are made of the press and a digest of engine and
 * state, so that a change in either leads to another file. Find builds that name, Read checks the
 * content against the digest at its end, and Save writes both and then removes the oldest files of
 * the press. The age is the time of the file, which Use renews. The engine is known by the build
 * ID that the linker put into the module holding this code.
 */
#include "library/kept_tables.h"

#include <link.h>
#include <unistd.h>

#include <algorithm>
#include <boost/filesystem/operations.hpp>
#include <cstdint>
#include <functional>
#include <limits>
#include <span>
#include <utility>
#include <vector>

#include "library/tlibrary.h"
#include "platform/files/files.h"
#include "platform/files/library_files.h"
#include "platform/text/digests.h"
#include "platform/text/names.h"

namespace {

constexpr std::string_view kFolder = "cmn.cache", kExtension = "tables";
// A SHA-256 digest in hexadecimal has 64 digits, both in the file name and at the end of the file.
constexpr std::size_t kMostOfPress = 16, kDigestSize = 64;

// What the linker has told this engine by, which changes with all that it was built of. Empty where it has
// told none.
std::string FindBuild() {
  std::string build;
  const auto visit = [](dl_phdr_info* module, std::size_t, void* told) {
    const auto addressOf = [&](const auto& part) { return module->dlpi_addr + part.p_vaddr; };
    const auto holdsUs = [&](const auto& part) {
      // The subtraction is unsigned: an address below the segment wraps round to a huge number, so
      // one comparison checks both ends.
      return part.p_type == PT_LOAD &&
             reinterpret_cast<std::uintptr_t>(&FindBuild) - addressOf(part) < part.p_memsz;
    };
    const std::span headers(module->dlpi_phdr, module->dlpi_phnum);
    // Zero lets the walk go on to the next module; the 1 at the end stops it.
    if (std::ranges::none_of(headers, holdsUs)) return 0;
    for (const auto& part : headers) {
      if (part.p_type != PT_NOTE) continue;
      const auto* const table = reinterpret_cast<const char*>(module->dlpi_phdr);
      const auto behindTable =
          static_cast<std::ptrdiff_t>(addressOf(part) - reinterpret_cast<std::uintptr_t>(table));
      const std::string_view notes(table + behindTable, part.p_memsz);
      for (std::size_t at = 0; at + sizeof(ElfW(Nhdr)) <= notes.size();) {
        const auto& note = *reinterpret_cast<const ElfW(Nhdr)*>(&notes[at]);
        const std::size_t unit = std::max<std::size_t>(part.p_align, sizeof(std::uint32_t));
        // Rounds up to a whole unit: with a unit of 4, a size of 5 takes 8 bytes and a size of 20
        // stays 20.
        const auto padded = [&](std::size_t size) { return (size + unit - 1) / unit * unit; };
        const std::size_t content = at + sizeof note + padded(note.n_namesz);
        if (note.n_type == NT_GNU_BUILD_ID)
          *static_cast<std::string*>(told) = notes.substr(content, note.n_descsz);
        at = content + padded(note.n_descsz);
      }
    }
    return 1;
  };
  dl_iterate_phdr(visit, &build);
  return build;
}

// By which the files of one press begin.
std::string GetPrefix(std::string_view press) { return EncodeProcessName(press) + "."; }

fs::path GetFolder(const TLibrary& library) { return library.GetPath(kFolder, {}, {}, "w"); }

constexpr std::int64_t kAnyTime = std::numeric_limits<std::int64_t>::max();

// Of one press, those that were used last. What is later than `latest`, in seconds, was used before somebody
// set the clock back.
void RemoveAllBut(std::size_t count, const std::string& press, const fs::path& folder,
                  std::int64_t latest = kAnyTime) {
  // The time stands first in each pair, so that sorting in descending order puts the latest files
  // in front.
  std::vector<std::pair<std::pair<std::int64_t, std::int64_t>, fs::path>> files;
  for (const fs::path& file : ListFiles(folder, kExtension)) {
    // The exact length keeps out files of another press whose longer name begins in the same way.
    const auto state =
        file.stem().native().starts_with(press) && file.stem().size() == press.size() + kDigestSize
            ? GetFileState(file)
            : std::nullopt;
    if (!state) continue;
    // A time beyond the limit counts as second 0 and so sorts last, where files are removed first.
    // Otherwise such a file would hold its place until the clock caught up.
    files.push_back({{state->seconds > latest ? 0 : state->seconds, state->nanoseconds}, file});
  }
  std::ranges::sort(files, std::greater());
  boost::system::error_code isGone;  // by another program
  // With a count of 16 and 18 files, those at 16 and 17 go.
  for (std::size_t i = count; i < files.size(); ++i) fs::remove(files[i].second, isGone);
}

}  // namespace

KeptTables::KeptTables(std::string press, fs::path folder, const std::string& state)
    : press_(std::move(press)),
      folder_(std::move(folder)),
      file_(PathInTree(folder_, press_ + state + "." + std::string(kExtension))) {}

std::optional<KeptTables> KeptTables::Find(const TLibrary& library, std::string_view press,
                                           std::string_view state) {
  const std::string& engine = GetEngine();
  if (engine.empty()) return std::nullopt;
  // The engine's digest has a fixed length, so joining it with the state can't make two different
  // pairs look alike.
  return KeptTables(GetPrefix(press), GetFolder(library), SHA256String(engine + std::string(state)));
}

const std::string& KeptTables::GetEngine() {
  // The string is never destroyed, so it can still be used while the program ends.
  static const auto& engine = *new std::string([] {
    const std::string build = FindBuild();
    // An empty build must stay empty, since its digest would look like a known engine.
    return build.empty() ? build : MD5String(build);
  }());
  return engine;
}

// A digest ends the file, and tells whether it was cut or altered.
std::optional<std::string> KeptTables::Read() const {
  auto file = ReadFile(file_);
  // A file of just 64 bytes is let through: it can hold empty tables.
  if (!file || file->size() < kDigestSize) return std::nullopt;
  const std::string digest = file->substr(file->size() - kDigestSize);
  file->resize(file->size() - kDigestSize);
  return SHA256String(*file) == digest ? std::move(file) : std::nullopt;
}

void KeptTables::Use() const { TouchFile(file_); }

void KeptTables::Save(std::string_view tables) const {
  const std::string file(tables);
  // Asks for the rights of the effective user, by which writing is judged too.
  if (!MakeFolderInSilence(folder_) || euidaccess(folder_.c_str(), W_OK) != 0 ||
      !SaveFile(file_, file + SHA256String(file)))
    return;
  constexpr std::int64_t kMinute = 60;
  const auto saved = GetFileState(file_);
  // The limit comes from the time of the file just saved, not from this machine's clock. Saved at
  // second 1000, files up to 1060 keep their rank, which leaves room for other programs that save
  // at the same moment.
  RemoveAllBut(kMostOfPress, press_, folder_, saved ? saved->seconds + kMinute : kAnyTime);
}

void KeptTables::Remove(const TLibrary& library, std::string_view press) {
  // A count of 0 leaves none, whatever engine or state they were made for.
  RemoveAllBut(0, GetPrefix(press), GetFolder(library));
}
