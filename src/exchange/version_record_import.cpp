#include <algorithm>
#include <array>
#include <boost/algorithm/string/join.hpp>
#include <nlohmann/json.hpp>
#include <ranges>

#include "exchange/arrived_object.h"
#include "exchange/library_objects.h"
#include "exchange/version_record.h"
#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "platform/files/files.h"
#include "platform/text/fold.h"
#include "tqor/cloud_operations.h"

// How what an object depends on gets into another library.

namespace TQor {

namespace {

using Record = TReferencedObjectsVersionInfo;
using Decision = ReferencedObjectConflictResolution;
using Key = ReferencedObjectExtraMetaDataKey;
using enum ReferencedObjectType;

// Nothing that is stored needs what comes after it.
constexpr std::array kOrder{ReferencedObjectType::InkBook,
                            InputProfile,
                            OutputProfile,
                            TargetProfile,
                            DeviceLink,
                            ReferenceCurve,
                            DotGainCurve,
                            CalvoraCurveSet};

// Hosts see what a download says of an object, and the library can say something else of the local one.
const Decision* FindResolution(const Record::Resolutions& resolutions, const ReferencedObjectInfo& info) {
  const auto found = std::ranges::find_if(resolutions, [&](const auto& entry) {
    return entry.first.type == info.type && EqualsCi(entry.first.qorName, info.qorName);
  });
  return found == resolutions.end() ? nullptr : &found->second;
}

enum class State { missing, equal, different };
State Compare(const TLibrary& library, ReferencedObject& object) {
  const auto found = LibraryObject::Find(library, object.info);
  if (!found) return State::missing;
  object.info.localHash = found->GetContentHash().value_or("");
  return object.IsUnchanged() ? State::equal : State::different;
}

// Copies follow their repository, and what is protected stays, unless it came with an earlier download.
bool MayChange(const LibraryObject& object) {
  const auto origin = object.GetOrigin();
  return !origin.isShipped && !origin.isCopy && (origin.wasCopy || !origin.isProtected);
}

}  // namespace

std::string Record::MakeContentStreamName(ReferencedObjectType type, std::string_view name) {
  std::string kind = ReferencedObjectTypeToName(type);
  if (kind.empty() || type == Strategy || type == Ink) return {};
  kind.front() = static_cast<char>(kind.front() - 'a' + 'A');
  const bool isSingle = type == DeviceLink || type == InputProfile || type == OutputProfile;
  return "referencedObject" + kind + (isSingle ? std::string() : '_' + std::string(name));
}

// ---- what would become of each object ----

bool Record::MayBeReplaced(const ReferencedObjectInfo& info) const {
  const auto found = LibraryObject::Find(*library_, info);
  return !found || (MayChange(*found) && FindOtherUsers(info).empty());
}

Record::Resolutions Record::GetReferencedObjectsAndConflictResolutions(bool allowReplace) {
  const auto inks = library_->GetInkDatabase();
  const auto conflict = [&](const ReferencedObjectInfo& info) {
    const auto found = LibraryObject::Find(*library_, info);
    if (!found || !MayChange(*found)) return Decision::Conflict;
    if (const auto users = FindOtherUsers(info); !users.empty()) {
      std::vector<std::string> names;
      for (const ObjectUser& user : users) names.push_back(user.name);
      neededByOthers_.insert(info.qorName + " is used by " + boost::algorithm::join(names, ", "));
      return Decision::Conflict;
    }
    const bool isOwn = info.type == DeviceLink || found->GetOrigin().wasCopy;
    return allowReplace && isOwn && IsUsedByTopObject(info) ? Decision::UseCloud : Decision::Conflict;
  };

  Resolutions resolutions;
  for (ReferencedObject& object : referencedObjects_) {
    if (object.info.type != ReferencedObjectType::InkBook) {
      const State state = Compare(*library_, object);
      resolutions[object.info] = state == State::missing ? Decision::UseCloud
                                 : state == State::equal ? Decision::KeepLocal
                                                         : conflict(object.info);
      continue;
    }
    const InkBookType local = inks->GetTypeOfBook(object.info.qorName);
    const bool hasOwnBook = local != InkBookType::None && local != InkBookType::UsedToBeCloud;
    bool isChanged = local == InkBookType::None, hasConflict = false;
    for (ReferencedObject& ink : object.referencedObjects) {
      const State state = Compare(*library_, ink);
      const bool isMissing = state == State::missing && !hasOwnBook;
      const Decision resolution = isMissing               ? Decision::UseCloud
                                  : state == State::equal ? Decision::KeepLocal
                                                          : conflict(ink.info);
      resolutions[ink.info] = resolution;
      isChanged |= state != State::equal;
      hasConflict |= resolution == Decision::Conflict;
    }
    const bool isOfLibrary = object.info.subType == ReferencedObjectSubType::ColourLibraryInkBook;
    resolutions[object.info] = hasConflict   ? Decision::Conflict
                               : !isChanged  ? Decision::KeepLocal
                               : isOfLibrary ? Decision::Skip
                               : hasOwnBook  ? Decision::KeepLocal
                                             : Decision::UseCloud;
  }
  return resolutions;
}

std::string Record::TellNeeded(std::string_view answer) const {
  std::string text(answer);
  if (neededByOthers_.empty()) return text;
  if (!text.empty()) text += ": ";
  return text + boost::algorithm::join(neededByOthers_, "; ");
}

Record::Decided Record::DecideConflicts(Resolutions& resolutions, const Cloud::TDownloadOptions& options) {
  if (options.decideConflictResolutions) {
    if (!options.decideConflictResolutions(resolutions)) return Decided::cancelled;
  } else {
    for (auto& [info, resolution] : resolutions)
      if (resolution == Decision::Conflict) resolution = options.defaultConflictResolution;
  }
  const bool isAnyLeft =
      std::ranges::any_of(resolutions, [](const auto& entry) { return entry.second == Decision::Conflict; });
  return isAnyLeft ? Decided::notAll : Decided::all;
}

// ---- taking them in ----

namespace {

// Whatever a host has decided. A book keeps its inks, but for those that come.
bool MayTake(const Record& record, const ReferencedObject& object) {
  const TLibrary& library = *record.GetLibrary();
  if (object.info.type != ReferencedObjectType::InkBook) return record.MayBeReplaced(object.info);
  const auto book = LibraryObject::Find(library, object.info);
  if (!book) return true;
  const bool mayChange =
      MayChange(*book) && library.GetInkDatabase()->BookUsesNewFileFormat(object.info.qorName);
  return mayChange && std::ranges::all_of(object.referencedObjects, [&](ReferencedObject ink) {
           return Compare(library, ink) != State::different || record.MayBeReplaced(ink.info);
         });
}

// Those that are to come, in the order in which they are stored. Nothing when one of them cannot be taken.
using Arrived = std::vector<std::pair<ReferencedObjectInfo, ArrivedObject>>;
std::optional<Arrived> ReadAll(const Record& record, const std::map<std::string, std::string>& streams,
                               const Record::Resolutions& resolutions) {
  Arrived arrived;
  for (const ReferencedObjectType type : kOrder)
    for (const ReferencedObject& object : record.GetReferencedObjects()) {
      const ReferencedObjectInfo& info = object.info;
      if (info.type != type) continue;
      const Decision* const resolution = FindResolution(resolutions, info);
      if (!resolution || *resolution == Decision::Conflict) return std::nullopt;
      const auto isSame = [&](const auto& read) { return AreSameProcess(read.first, info); };
      if (*resolution != Decision::UseCloud || std::ranges::any_of(arrived, isSame)) continue;
      const auto stream = streams.find(Record::MakeContentStreamName(info.type, info.qorName));
      if (stream == streams.end() || !MayTake(record, object)) return std::nullopt;
      auto read = ReadArrivedObject(record.GetLibrary(), info, stream->second);
      if (!read) return std::nullopt;
      arrived.emplace_back(info, std::move(read));
    }
  return arrived;
}

}  // namespace

bool Record::ImportFromJsonAndContentStreams(const std::map<std::string, std::string>& streams,
                                             const Resolutions& resolutions,
                                             const std::function<bool()>& storeTopObject,
                                             const Cloud::Progress& progress) {
  constexpr int kBegun = 10, kStep = 90 / static_cast<int>(kOrder.size());
  int percent = kBegun;
  Cloud::IsStopped(progress, percent);
  const auto objects = ReadAll(*this, streams, resolutions);
  if (!objects) return false;

  const fs::path file = GetFile();
  const auto former = ReadFile(file);
  std::vector<TakeBack> stored;
  const auto store = [&](const auto& object) {
    auto loading = library_->LockLoading();
    stored.push_back(object.second());
    loading.unlock();
    if (stored.back()) Cloud::IsStopped(progress, percent += kStep);
    return stored.back() != nullptr;
  };
  if (!std::ranges::all_of(*objects, store) || !WriteFile() || !storeTopObject()) {
    if (former)
      SaveFile(file, *former);
    else
      TLibrary::RemoveFile(file);
    const auto loading = library_->LockLoading();
    for (const TakeBack& takeBack : stored | std::views::reverse)  // what depends on others goes first
      if (takeBack) takeBack();
    return false;
  }
  // What the library kept of its own is an integrity issue from now on. Without this it would be one later.
  GetReferencedObjectsWithChanges(true);
  Cloud::IsStopped(progress, 100);
  return true;
}

}  // namespace TQor
