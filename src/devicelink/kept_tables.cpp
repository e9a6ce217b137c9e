#include "devicelink/kept_tables.h"

#include <link.h>
#include <unistd.h>

#include <algorithm>
#include <boost/filesystem/operations.hpp>
#include <cstdint>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

#include "devicelink/link_sources.h"
#include "devicelink/table/fine_cells.h"
#include "ink/tbackground.h"
#include "ink/tprocunified.h"
#include "library/tconfig.h"
#include "library/tlibrary.h"
#include "platform/files/files.h"
#include "platform/text/digests.h"
#include "platform/text/names.h"

namespace {

constexpr std::string_view kFolder = "cmn.cache", kExtension = "tables";
constexpr std::size_t kMostOfPress = 16, kDigestSize = 64;

// What the linker has told this engine by, which changes with all that it was built of. Empty where it has
// told none.
std::string FindBuild() {
  std::string build;
  const auto visit = [](dl_phdr_info* module, std::size_t, void* told) {
    const auto addressOf = [&](const auto& part) { return module->dlpi_addr + part.p_vaddr; };
    const auto holdsUs = [&](const auto& part) {
      return part.p_type == PT_LOAD &&
             reinterpret_cast<std::uintptr_t>(&FindBuild) - addressOf(part) < part.p_memsz;
    };
    const std::span headers(module->dlpi_phdr, module->dlpi_phnum);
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

// All that a process is asked for by a link. Nothing for one that a job has made for itself, which the next
// one makes anew; but that may print on another ground than a listed one, or with spot inks.
std::optional<std::string> TellProcess(TProc& proc) {
  if (const auto* const unified = dynamic_cast<const TProcUnified*>(&proc)) {
    const auto press = TellProcess(*unified->GetProcOfInks()), inks = unified->TellInks();
    return press && inks ? std::optional(*press + *inks) : std::nullopt;
  }
  const auto& ground = proc.GetWFC();
  if (proc.IsPartProc() || !(proc.IsDatabaseProc() || ground)) return std::nullopt;
  bool failed = false;
  std::string text = proc.GetContentHash(failed);
  if (!failed && ground) text += ground->background->GetInk()->GetContentHash(failed);
  for (const int ink : proc.GetCmykInks()) text += " " + std::to_string(ink);
  return failed ? std::nullopt : std::optional(std::move(text));
}

std::optional<std::string> TellState(const TProcLinkPar& par, const std::string& settings) {
  static const auto& build = *new std::string(FindBuild());
  const auto source = TellProcess(*par.source), destination = TellProcess(*par.destination);
  const auto config = par.GetLibrary()->GetConfig();
  if (build.empty() || !source || !destination || !config) return std::nullopt;
  const std::string tableOfProfile = par.UsesTableOfProfile() ? "table" : "";  // hosts may force it
  return SHA256String(build + settings + *source + *destination + tableOfProfile + DigestOfSources(par) +
                      config->ToText());
}

// Others are made as fast as they are read.
bool AreWorthIt(const TProcLinkPar& par) {
  return par.destination->IsDatabaseProc() && (FineCells::AreUsual(par) || !par.UsesTableOfProfile());
}

// Which ends a file. False for one that was cut or altered.
bool TakeDigestOfKept(std::string& file) {
  if (file.size() < kDigestSize) return false;
  const std::string digest = file.substr(file.size() - kDigestSize);
  file.resize(file.size() - kDigestSize);
  return SHA256String(file) == digest;
}

// The files of one press are called by it and by what they were made from.
class Files {
 public:
  explicit Files(const TProc& press)
      : press_(EncodeProcessName(press.GetName()) + "."),
        folder_(press.GetLibrary()->GetPath(kFolder, {}, {}, "w")) {}

  fs::path Find(const std::string& state) const {
    return PathInTree(folder_, press_ + state + "." + std::string(kExtension));
  }

  // Without a word where that can't be.
  void Save(const std::string& state, std::string_view bytes) const {
    boost::system::error_code error;
    fs::create_directories(folder_, error);
    if (euidaccess(folder_.c_str(), W_OK) != 0 || !SaveFile(Find(state), bytes)) return;
    RemoveAllBut(kMostOfPress);
  }
  void RemoveAllBut(std::size_t count) const {
    std::vector<std::pair<std::pair<std::int64_t, std::int64_t>, fs::path>> files;
    for (const fs::path& file : ListFiles(folder_, kExtension)) {
      const auto state =
          file.stem().native().starts_with(press_) && file.stem().size() == press_.size() + kDigestSize
              ? GetFileState(file)
              : std::nullopt;
      if (state) files.push_back({{state->seconds, state->nanoseconds}, file});
    }
    std::ranges::sort(files, std::greater());
    boost::system::error_code isGone;  // by another program
    for (std::size_t i = count; i < files.size(); ++i) fs::remove(files[i].second, isGone);
  }

 private:
  const std::string press_;
  const fs::path folder_;
};

}  // namespace

KeptTables::Tables KeptTables::TakeOrMake(const TProcLinkPar& par, const std::string& settings,
                                          const Form& form) {
  const auto state = AreWorthIt(par) ? TellState(par, settings) : std::nullopt;
  if (!state) return form.make();
  const Files files(*par.destination);
  const fs::path file = files.Find(*state);
  if (auto bytes = ReadFile(file); bytes && TakeDigestOfKept(*bytes))
    if (auto tables = form.read(*std::move(bytes))) {
      TouchFile(file);
      return tables;
    }
  auto tables = form.make();
  if (const auto bytes = tables ? form.write(*tables) : std::nullopt)
    files.Save(*state, *bytes + SHA256String(*bytes));
  return tables;
}

void KeptTables::Remove(const TProc& press) { Files(press).RemoveAllBut(0); }
