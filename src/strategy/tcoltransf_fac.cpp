/*
 * Keeps the list of strategy files in step with the folders and hands out strategies by name.
 * Synchronize lists the files anew and drops the shared strategies that no longer agree with them.
 * Questions go through FindStored, which reads a file into stored_ at the first request, whereas
 * GetColTransf loads an object of its own for whoever wants to work with it. The maps are guarded
 * by the library's loading lock, which the private helpers expect their caller to hold.
 */
#include "strategy/tcoltransf_fac.h"

#include <algorithm>

#include "ink/database/tinkdatabase.h"
#include "platform/parallel/parallel_for.h"
#include "platform/text/messages.h"
#include "platform/text/names.h"
#include "platform/text/reasons.h"
#include "strategy/change_of_kind.h"
#include "strategy/file/strategy_file.h"

// The marker is created first so that Synchronize has a state of it to record; without one
// HasChanged has to list the folders each time.
TColTransfFac::TColTransfFac(std::shared_ptr<TLibrary> library) : TQorObj(std::move(library)) {
  CreateFileIfMissing(GetMarker());
  Synchronize();
}

TColTransfFac::~TColTransfFac() = default;

// ---- files ----

fs::path TColTransfFac::GetMarker() const {
  return GetLibrary()->GetPath("coltrfrm", "timestamp", "dat", "w");
}

// The write area is gone through first and try_emplace keeps the earlier entry: with A.ctr in both
// areas, the map holds the one from "w", with isWriteProtected false.
TColTransfFac::Files TColTransfFac::FindFiles() const {
  Files files;
  // A file in the write area hides the one of its name in the read area.
  for (const std::string_view area : {"w", "r"})
    for (const fs::path& path : ListFiles(GetLibrary()->GetPath("coltrfrm", {}, {}, area), "ctr"))
      if (const auto name = TQor_DecodeIllegalCharacters(path.stem().native()); name != kTemporary)
        files.try_emplace(name, File{path, GetFileState(path), area == "r"});
  return files;
}

// While there is a marker the folders are not listed, so a changed file is noticed here only if
// the marker was renewed with it.
bool TColTransfFac::HasChanged() const {
  const auto lock = GetLibrary()->LockLoading();
  const auto marker = GetFileState(GetMarker());
  // Without a marker the files themselves tell.
  return (marker ? marker != marker_ : FindFiles() != files_) ||
         ListInkNameRecords(*GetLibrary()) != inkNames_;
}

void TColTransfFac::Synchronize() {
  const auto lock = GetLibrary()->LockLoading();
  // Before the files: what changes meanwhile is found the next time.
  marker_ = GetFileState(GetMarker());
  auto inkNames = ListInkNameRecords(*GetLibrary());
  // Has to be compared before the swap, after which inkNames holds the former records.
  const bool haveInksNewNames = inkNames != inkNames_;
  inkNames_.swap(inkNames);
  Files files = FindFiles();
  // Needs files_ as it was listed before, so that is replaced last. Erasing an entry gives up the
  // map's reference alone; holders keep their object.
  std::erase_if(shared_, [&](const auto& entry) {
    const auto before = files_.find(entry.first), now = files.find(entry.first);
    if (before == files_.end() || now == files.end() || now->second != before->second) return true;
    if (haveInksNewNames && !FindNewInkNames(*GetLibrary(), now->second.path).empty()) return true;
    // What it lacked may have come by now.
    const std::string& lacks = entry.second->GetLacks();
    if (lacks.empty()) return false;
    // Loaded just to compare what is lacking; if that fails, the shared strategy stays.
    const Strategy present = Make(now->first, StrategyFile::Read(now->second.path));
    return present && present->GetLacks() != lacks;
  });
  // Pointers from FindStored end here; the next question reads the file again.
  stored_.clear();
  files_.swap(files);
}

void TColTransfFac::ReadAgain(const std::string& name) {
  const auto lock = GetLibrary()->LockLoading();
  if (const auto shared = shared_.find(name); shared != shared_.end()) shared_.erase(shared);
  Relist(name);
}

// ---- strategies ----

TColTransfFac::Strategy TColTransfFac::Make(const std::string& name,
                                            const std::optional<StrategyFile>& file) const {
  // A file of exactly kEngineVersion still loads.
  if (file && file->GetEngineVersion() <= kEngineVersion) return TColTransf::Load(GetLibrary(), name, *file);
  error_mess_fl("Color Strategy " + name +
                " could not be loaded: " + (file ? "later version" : "empty file"));
  return nullptr;
}

// Each name must be in files_, as the result of find is used untested. Threads parse the files,
// each writing to its own elements of a vector sized beforehand; stored_ is filled afterwards by
// one thread, since a map cannot be filled by several at once.
void TColTransfFac::Read(const std::vector<std::string>& names) const {
  std::vector<std::optional<StrategyFile>> files(names.size());
  const auto read = [&](std::int32_t first, std::int32_t end) {
    for (std::int32_t i = first; i < end; ++i)
      files[i] = StrategyFile::Read(files_.find(names[i])->second.path);
    return 0;
  };
  constexpr std::int32_t kFew = 8;
  TQor::ParallelFor(read, static_cast<std::int32_t>(names.size()), kFew);
  // A file that cannot be loaded gets an entry too, with a null strategy, so that asking again
  // does not read it again.
  for (std::size_t i = 0; i < names.size(); ++i)
    stored_[names[i]] = {Make(names[i], files[i]), files[i] ? files[i]->GetEngineVersion() : -1};
}

const TColTransfFac::Stored* TColTransfFac::FindStored(std::string_view name) const {
  const auto file = files_.find(name);
  if (file == files_.end()) return nullptr;
  if (!stored_.contains(file->first)) Read({file->first});
  const Stored& found = stored_[file->first];
  return found.strategy ? &found : nullptr;
}

TColTransfFac::Strategy TColTransfFac::FindCopy(std::string_view name) const {
  const auto copy = copies_.find(name);
  return copy == copies_.end() ? nullptr : copy->second.lock();
}

bool TColTransfFac::Exists(std::string_view name) const {
  const auto lock = GetLibrary()->LockLoading();
  return FindStored(name) || FindCopy(name);
}

// Gives the spelling of the list: asked for "abc" with a file ABC.ctr, it returns "ABC".
std::optional<std::string> TColTransfFac::FindName(std::string_view name) const {
  const auto lock = GetLibrary()->LockLoading();
  return FindStored(name) ? std::optional(files_.find(name)->first) : std::nullopt;
}

TColTransfFac::Strategy TColTransfFac::GetColTransf(std::string_view name, Share share,
                                                    ReportMissing report) {
  const auto lock = GetLibrary()->LockLoading();
  const auto file = files_.find(name);
  if (file == files_.end()) {
    // An unsaved copy is found under its own name only with Share::own; there is no file to copy
    // it from.
    const Strategy copy = share == Share::own ? FindCopy(name) : nullptr;
    if (!copy && report == ReportMissing::yes) error_mess_fl(ThereIsNo("strategy", name, ListAll()));
    return copy;
  }
  const auto shared = shared_.find(name);
  if (share == Share::own && shared != shared_.end()) return shared->second;

  // Read from the file instead of taken from stored_, whose objects answer questions and must not
  // change in a caller's hands.
  const Strategy strategy = Make(file->first, StrategyFile::Read(file->second.path));
  if (!strategy || strategy->IsLost()) return nullptr;
  if (share == Share::own) {
    shared_[strategy->GetName()] = strategy;
  } else {
    // The random name keeps the copy apart from the stored strategy. copies_ holds it weakly, so
    // entries whose holders are gone are cleared out on this occasion.
    strategy->SetName(MakeRandomName(file->first + "_"));
    std::erase_if(copies_, [](const auto& copy) { return copy.second.expired(); });
    copies_[strategy->GetName()] = strategy;
  }
  return strategy;
}

TColTransfFac::Strategy TColTransfFac::NewConvertType(std::string_view name, TQor::ColTransfType type,
                                                      std::string_view newName,
                                                      const TQor::ColTransfConversionParameters& parameters) {
  return ChangeType(GetColTransf(name, Share::own, ReportMissing::yes), type, newName, parameters);
}
