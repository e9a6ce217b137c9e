/*
 * Decides what becomes of each object that a downloaded record lists, and takes those that are to
 * come into the library, together or not at all. First the resolutions are made, and
 * DecideConflicts settles what they leave open. Then the import reads and checks the streams
 * before it stores anything, and each stored object hands back a function that undoes it. On the
 * way the record gathers in neededByOthers_ and ownOnes_ what the host is to be told; TellNeeded
 * puts that into words, and Forget drops what was replaced.
 */
#include <algorithm>
#include <array>
#include <boost/algorithm/string/join.hpp>
#include <nlohmann/json.hpp>
#include <ranges>
#include <sstream>

#include "cloud/cloud_state.h"
#include "curve/tcurvefactory.h"
#include "devicelink/link_archive.h"
#include "devicelink/tproc_link_fac.h"
#include "exchange/library_objects.h"
#include "exchange/version_record.h"
#include "ink/book/tinkbookjsonfactory.h"
#include "ink/database/tinkdatabase.h"
#include "ink/presses_of_inks.h"
#include "library/tlibrary.h"
#include "platform/files/files.h"
#include "platform/text/fold.h"
#include "process/tprocfac.h"
#include "tqor/cloud_operations.h"

// How what an object depends on gets into another library.

namespace TQor {

namespace {

using Record = TReferencedObjectsVersionInfo;
using Decision = ReferencedObjectConflictResolution;
using Key = ReferencedObjectExtraMetaDataKey;
using enum ReferencedObjectType;

// Copies follow their repository, and what is protected stays, unless it came with an earlier download.
bool MayChange(const LibraryObject& object) {
  const auto origin = object.GetOrigin();
  // Being shipped or a copy forbids a change by itself; having been a copy lifts the protection
  // and nothing else.
  return !origin.isShipped && !origin.isCopy && (origin.wasCopy || !origin.isProtected);
}

// What came along, whatever a host has decided. A book keeps its inks, but for those that come.
bool MayTake(const Record& record, const ReferencedObject& object) {
  const TLibrary& library = *record.GetLibrary();
  const auto mayBeReplaced = [&](const ReferencedObjectInfo& info) {
    const auto found = LibraryObject::Find(library, info);
    // What the library lacks can be taken. What it has must be changeable and must have no user
    // beside the top object, since a user would print differently afterwards.
    return !found || (MayChange(*found) && record.FindOtherUsers(info).empty());
  };
  if (object.info.type != ReferencedObjectType::InkBook) return mayBeReplaced(object.info);
  const auto book = LibraryObject::Find(library, object.info);
  if (!book) return true;
  const bool mayChange =
      MayChange(*book) && library.GetInkDatabase()->BookUsesNewFileFormat(object.info.qorName);
  // One ink that differs here and may not be replaced keeps the whole book out, because the book
  // is stored as one. Inks with the same content do no harm, whoever uses them.
  return mayChange && std::ranges::all_of(object.referencedObjects, [&](const ReferencedObject& ink) {
           return HasContentOf(library, ink) || mayBeReplaced(ink.info);
         });
}

}  // namespace

std::string Record::MakeContentStreamName(ReferencedObjectType type, std::string_view name) {
  std::string kind = ReferencedObjectTypeToName(type);
  // Strategies and inks have no stream of their own; inks travel in that of their book.
  if (kind.empty() || type == Strategy || type == Ink) return {};
  // Counts on a kind that begins with a small letter from a to z: inkBook becomes InkBook.
  kind.front() = static_cast<char>(kind.front() - 'a' + 'A');
  // These types go by the type alone, without the name, so two objects of one such type would
  // share a stream name.
  const bool isSingle = type == DeviceLink || type == InputProfile || type == OutputProfile;
  return "referencedObject" + kind + (isSingle ? std::string() : '_' + std::string(name));
}

// ---- what would become of each object ----

const Decision* Record::FindResolution(const Resolutions& resolutions, const ReferencedObjectInfo& info) {
  // Searched one by one instead of by the map's order, because the match goes by type and by name
  // in any letter case, and leaves the other fields of the info aside.
  const auto found = std::ranges::find_if(resolutions, [&](const auto& entry) {
    return entry.first.type == info.type && EqualsCi(entry.first.qorName, info.qorName);
  });
  return found == resolutions.end() ? nullptr : &found->second;
}

// Finds the others who use the object and notes them for TellNeeded. The set names a user once and
// sorts: users B and A of X give "X is used by A, B". The answer is true if there is at least one.
bool Record::TellOtherUsers(const ReferencedObjectInfo& info, std::string_view what) {
  std::set<std::string> names;
  for (const ObjectUser& user : FindOtherUsers(info)) names.insert(user.name);
  if (!names.empty())
    neededByOthers_.insert(info.qorName + std::string(what) + boost::algorithm::join(names, ", "));
  return !names.empty();
}

// What the repository shares is decided by DecideShared. For the rest, decide compares an object
// with the library's, and replace judges one that is here but differs. A book gets its decision
// last, from those of its inks. Calling this also fills the notes for TellNeeded and the local
// hashes that were still empty.
Record::Resolutions Record::GetReferencedObjectsAndConflictResolutions(bool allowReplace) {
  const auto inks = library_->GetInkDatabase();
  const auto replace = [&](const LibraryObject& found, const ReferencedObjectInfo& info) {
    const auto origin = found.GetOrigin();
    const auto link = info.type == DeviceLink ? LookAtLink(info) : LinkHere::madeHere;
    // Such a link stays without a note to the host; the other reasons for keeping a local object
    // leave one.
    if (link == LinkHere::cameWithLaterOne) return Decision::KeepLocal;
    if (!MayChange(found))
      neededByOthers_.insert(origin.isCopy
                                 ? GetText(info, Key::InkBookName, info.qorName) + " is to be updated, too"
                                 : info.qorName + " is another one here, which can only be read");
    // Nobody is asked for what can't be done.
    if (!MayChange(found) || TellOtherUsers(info)) return Decision::KeepLocal;
    // What every library begins with gives way as long as nothing prints with it.
    if (info.type == Ink && inks->HasStandardInksOnly(GetText(info, Key::InkBookName)))
      return Decision::UseCloud;
    // An object that came from a repository and was not touched since can give way unasked, but
    // only if replacing is allowed and the top object uses it. Otherwise the host has to decide,
    // and ownOnes_ keeps the reason.
    const bool isAsItCame = link == LinkHere::asItCame || (origin.wasCopy && !origin.hasLocalChanges);
    if (allowReplace && isAsItCame && IsUsedByTopObject(info)) return Decision::UseCloud;
    ownOnes_[info] = origin.hasLocalChanges ? " was changed here" : " is another one here";
    return Decision::Conflict;
  };

  Resolutions resolutions;
  const auto decide = [&](ReferencedObject& object, bool mayBeAdded) {
    const auto found = LibraryObject::Find(*library_, object.info);
    // This refers to the hash in the record itself, so what is worked out here stays there;
    // IsUnchanged below needs it.
    std::string& hash = object.info.localHash;  // a record that is kept knows it
    if (found && hash.empty()) hash = found->GetContentHashAs(object.cloudHash).value_or("");
    // The same content stays, a differing object goes through replace, and a missing one comes
    // from the cloud if it may be added. A missing ink of a user's own book may not, and becomes a
    // conflict.
    return resolutions[object.info] = found && object.IsUnchanged() ? Decision::KeepLocal
                                      : found                       ? replace(*found, object.info)
                                      : mayBeAdded                  ? Decision::UseCloud
                                                                    : Decision::Conflict;
  };
  for (ReferencedObject& object : referencedObjects_) {
    // The rule for shared objects goes before those below. The inks of a shared book take over its
    // decision, so book and inks cannot disagree.
    if (const auto decided = DecideShared(object)) {
      resolutions[object.info] = *decided;
      for (const ReferencedObject& ink : object.referencedObjects) resolutions[ink.info] = *decided;
      continue;
    }
    if (object.info.type != ReferencedObjectType::InkBook) {
      decide(object, true);
      continue;
    }
    const InkBookType local = inks->GetTypeOfBook(object.info.qorName);
    // A book made here that holds more than the standard inks. An ink that it lacks is a conflict,
    // while the same ink missing from a book that is not here, or that came from a repository, is
    // simply added.
    const bool hasOwnBook = local != InkBookType::None && local != InkBookType::UsedToBeCloud &&
                            !inks->HasStandardInksOnly(object.info.qorName);
    // A book that is not here counts as changed from the start, even if the record lists no inks
    // for it.
    bool isChanged = local == InkBookType::None, hasConflict = false;
    for (ReferencedObject& ink : object.referencedObjects) {
      const Decision decision = decide(ink, !hasOwnBook);
      isChanged |= decision != Decision::KeepLocal;
      hasConflict |= decision == Decision::Conflict;
    }
    const bool isOfLibrary = object.info.subType == ReferencedObjectSubType::ColourLibraryInkBook;
    // The order of the tests matters. With one ink to come and one in conflict the book is a
    // conflict, but if MayTake refuses it, it stays as it is, since asking would be of no use. A
    // changed book of the colour library is skipped as long as no ink is in conflict.
    resolutions[object.info] = !isChanged                    ? Decision::KeepLocal
                               : isOfLibrary && !hasConflict ? Decision::Skip
                               : !MayTake(*this, object)     ? Decision::KeepLocal
                               : hasConflict                 ? Decision::Conflict
                                                             : Decision::UseCloud;
  }
  return resolutions;
}

// Works on a copy of the notes, so it can be asked repeatedly. The answer "Done" with the notes a
// and b gives "Done: a; b"; without notes it comes back as it was, and IsUpToDate relies on an
// empty text for that.
std::string Record::TellNeeded(std::string_view answer) const {
  std::string text(answer);
  auto all = neededByOthers_;
  for (const auto& [info, what] : ownOnes_) all.insert(info.qorName + what);
  if (all.empty()) return text;
  if (!text.empty()) text += ": ";
  return text + boost::algorithm::join(all, "; ");
}

void Record::Forget(const ReferencedObjectInfo& info) {
  // Compares addresses: GetWhole refers to the one entry that stands for an object, so the note on
  // an ink goes when its book is replaced.
  std::erase_if(ownOnes_, [&](const auto& own) { return &GetWhole(own.first) == &GetWhole(info); });
}

// A host that decides gets the whole map and can change any entry; its refusal cancels. Without
// one the default takes the place of the conflicts and leaves the other entries alone. If the
// default is itself Conflict, the answer is notAll, and ReadAll would refuse such a map.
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

// ---- objects that came along ----

namespace {

// Stores an object, read and checked before, in the place of the local one, whose holders go on with it. A
// book keeps its other inks. It answers how to get the library as it was; an empty function, with nothing
// changed, when that fails. Whoever calls either has locked the loading of the library.
using TakeBack = std::function<void()>;
using ArrivedObject = std::function<TakeBack()>;

using Library = std::shared_ptr<TLibrary>;

CloudState::Record RecordOfArrival(const ReferencedObject& object) {
  return CloudState::MakeRecordOfArrival(object.info.cloudObjectVanuCloudAccount, object.cloudObjectDate);
}

ArrivedObject ReadProcess(const Library& library, const ReferencedObject& object, const std::string& stream) {
  const std::string& name = object.info.qorName;
  const auto processes = library->GetProcFac();
  // Parses the stream anew at each call: once now as a check, and once more when the object is
  // stored.
  const auto make = [=, &stream] {
    std::istringstream in(stream);
    const auto process = processes->MakeProcFromBinaryStream(in, name, IfExists::Replace);
    if (process) process->SetUsedToBeCloud(true);
    return process;
  };
  // While it is held, others would find a new process by its name.
  const auto arrived = make();
  if (!arrived || arrived->GetFilePath("w", name).empty()) return {};
  return [=, arrival = RecordOfArrival(object)]() -> TakeBack {
    // This can find the process of the check, which is still held. The undo therefore takes former
    // for a real predecessor only if it is not arrived, and removes the process otherwise.
    const auto former = processes->FindProc(name);
    const auto changes = former ? former->GetCloudState().GetRecord() : nullptr;
    // Made again, with the inks that the library has by now.
    const auto process = make();
    if (!process || process->Save(name, true) != 0) return {};
    // The record of arrival is set after the process was saved, and the undo keeps the same order
    // when it puts the former one back.
    process->GetCloudState().SetRecord(arrival);
    return [=] {
      if (former && former != arrived)
        former->Save(name, true), former->GetCloudState().SetRecord(changes);
      else
        processes->RemoveProc(name, TProcFac::InUse::removeToo);
    };
  };
}

ArrivedObject ReadLink(const Library& library, const TProcLink::Names& names, const std::string& stream) {
  const auto links = library->GetProcLinkFac();
  const auto make = [=, &stream] {
    std::istringstream in(stream);
    return links->MakeProcLinkFromBinaryStream(in, names, IfExists::Replace);
  };
  // The link made here is thrown away: it shows, before anything is stored, that the stream can be
  // read.
  if (!IsForLinks(*library, names.product) || !make()) return {};
  return [=]() -> TakeBack {
    // Fetched before the new link is saved under the same names, because the undo has to save this
    // one again.
    const auto former = links->FindProcLink(names.product, names.name);
    // Made again, to convert between the processes that the library has by now.
    const auto link = make();
    if (!link || links->SaveProcLinkInDB(link) != 0) return {};
    return [=] {
      if (former)
        links->SaveProcLinkInDB(former);
      else
        links->DeleteProcLink(names.product, names.name);
    };
  };
}

ArrivedObject ReadBook(const Library& library, const ReferencedObjectInfo& info, const std::string& stream) {
  using Book = std::shared_ptr<TInkBookJson>;
  using enum TInkBook::Existing;
  const auto database = library->GetInkDatabase();
  // Held while the stream is read. The returned function does not name the lock and so does not
  // keep it; storing happens under the lock on loading that the caller takes.
  const auto lock = database->Lock();
  const auto books = database->GetJsonBookFactory();
  std::istringstream in(stream);
  const Book arrived = books->MakeFromBinaryStream(info.qorName, info.guiName, in);
  if (!arrived) return {};
  return [=]() -> TakeBack {
    const std::string name = arrived->GetBookName();
    const Book listed = books->FindBook(name);
    if (!listed) {
      // The database may know a book of this name with nothing but the standard inks although no
      // such book is listed. Then these are replaced, and otherwise the book is stored as a new
      // one.
      const bool isStored = database->HasStandardInksOnly(name) ? database->ReplaceStandardInks(*arrived)
                                                                : bool(books->Store(arrived, keep));
      if (!isStored) return {};
      return [=] { database->DestroyBook(name, TInkDatabase::InUse::removeToo); };
    }
    const auto copyListed = [&]() -> Book {  // nobody lists the copy
      std::stringstream copy;
      return listed->ToBinaryStream(copy) ? books->MakeFromBinaryStream({}, {}, copy) : nullptr;
    };
    // Two copies, because one takes in the arriving inks and the other must stay as it was for the
    // undo. With A and B listed and B and C arriving, whole ends with A, the new B and C, while
    // former still has A and the old B.
    const Book former = copyListed(), whole = copyListed();
    // Storing comes last in the chain, so a failed copy or merge leaves the listed book untouched.
    if (!former || !whole || !whole->TakeInksOf(*arrived) || !books->Store(whole, replace)) return {};
    return [=] { books->Store(former, replace); };
  };
}

ArrivedObject ReadCurve(const Library& library, const ReferencedObject& object, const std::string& stream) {
  using enum CurveType;
  const ReferencedObjectInfo& info = object.info;
  // Strategies name any curve that corrects inks as a dot-gain curve.
  const CurveType told = ReferencedObjectTypeToCurveType(info.type);
  // For a dot-gain curve the three types are tried in this order, and the first that fits the
  // content is used. For others the array holds the same type three times, which amounts to one
  // check.
  const std::array types{told, told == DotGain ? CalibrationSet : told, told == DotGain ? Strategy : told};
  const auto* const found = std::ranges::find_if(types, [&](CurveType type) {
    return MavelCheckContent(stream, CurveTypeToMavelType(type)) == Mavel::Done;
  });
  if (found == types.end() || library->GetCurvePath(info.qorName, "dgc").empty()) return {};

  const auto curves = library->GetCurveFactory();
  // Serves both ways: storing writes the stream with the record of arrival, and the undo writes
  // the former bytes with the former mark and record.
  const auto put = [=, name = info.qorName, type = *found](const std::string& content, bool wasCopy,
                                                           const CloudState::Record& changes) {
    std::istringstream in(content);
    if (!curves->WriteCurveFromStream(name, type, in, TCurveFactory::Sender::repository)) return false;
    const auto curve = curves->GetCurve(name, type);
    return curve->SetUsedToBeCloud(wasCopy) && curve->GetCloudState().SetRecord(changes);
  };
  return [=, &stream, name = info.qorName, type = *found, arrival = RecordOfArrival(object)]() -> TakeBack {
    const auto former = curves->GetCurve(name, type);
    std::ostringstream content;
    // A former curve whose content cannot be written out could not be put back later, so nothing
    // is replaced.
    if (former && !former->WriteResourceContent(content)) return {};
    const bool wasCopy = former && former->IsUsedToBeCloud();
    const auto changes = former ? former->GetCloudState().GetRecord() : nullptr;
    if (!put(stream, true, arrival)) return {};
    if (!former) return [=] { curves->RemoveCurve(name, type); };
    return [=, bytes = std::move(content).str()] { put(bytes, wasCopy, changes); };
  };
}

// Nothing for a damaged stream, and for a name that the library cannot store. The stream is needed as long as
// the object.
ArrivedObject ReadArrivedObject(const Library& library, const ReferencedObject& object,
                                const std::string& stream) {
  using enum ReferencedObjectType;
  const ReferencedObjectInfo& info = object.info;
  if (info.qorName.empty()) return {};
  switch (info.type) {
    case InputProfile:
    case OutputProfile:
    case TargetProfile:
      return ReadProcess(library, object, stream);
    case DeviceLink:
      return ReadLink(
          library,
          {GetText(info, ReferencedObjectExtraMetaDataKey::Product, kCachedLinks), info.qorName, {}, {}},
          stream);
    case InkBook:
      return ReadBook(library, info, stream);
    case DotGainCurve:
    case ReferenceCurve:
    case CalvoraCurveSet:
      return ReadCurve(library, object, stream);
    // Strategies and inks end here, too. ReadAll takes the empty function as a failure of the
    // whole import.
    default:
      return {};
  }
}

// ---- taking them in ----

std::shared_ptr<TProc> FindPress(const TLibrary& library, const ReferencedObjectInfo& info) {
  // Null also for what is no process, so callers can pass any object and test the pointer.
  const bool isProcess = SharedTypeOf(info.type) == Cloud::ColorObjectType::Profile;
  return isProcess ? library.GetProcFac()->FindProc(info.qorName) : nullptr;
}

// Those that are to come, in the order in which they are stored. Nothing when one of them cannot be taken.
using Arrived = std::vector<std::pair<ReferencedObjectInfo, ArrivedObject>>;
std::optional<Arrived> ReadAll(const Record& record, const std::map<std::string, std::string>& streams,
                               const Record::Resolutions& resolutions) {
  Arrived arrived;
  // Goes through the types outside and the objects inside, so the result follows the order of
  // storing whatever the order in the record. Objects of one type keep theirs.
  for (const ReferencedObjectType type : kOrderOfStoring)
    for (const ReferencedObject& object : record.GetReferencedObjects()) {
      const ReferencedObjectInfo& info = object.info;
      if (info.type != type) continue;
      const Decision* const resolution = Record::FindResolution(resolutions, info);
      // An object that nobody decided on, or one still in conflict, ends the import while the
      // library is untouched.
      if (!resolution || *resolution == Decision::Conflict) return std::nullopt;
      // One process can be listed in several roles, as input and as output profile, for instance.
      // It is read and stored once.
      const auto isSame = [&](const auto& read) { return AreSameProcess(read.first, info); };
      if (*resolution != Decision::UseCloud || std::ranges::any_of(arrived, isSame)) continue;
      const auto stream = streams.find(Record::MakeContentStreamName(info.type, info.qorName));
      // Without a usable stream the object may be missing here only if it is shared, or if the
      // library already has the same content. Otherwise the top object would depend on something
      // that is not there.
      if (stream == streams.end() || !MayTake(record, object)) {
        // It comes by itself, or is there.
        if (record.IsShared(info) || HasContentOf(*record.GetLibrary(), object)) continue;
        return std::nullopt;
      }
      auto read = ReadArrivedObject(record.GetLibrary(), object, stream->second);
      if (!read) return std::nullopt;
      arrived.emplace_back(info, std::move(read));
    }
  return arrived;
}

}  // namespace

void Record::TellInks(const std::string& press, const std::string& others) {
  if (!others.empty()) neededByOthers_.insert(press + " prints with the library's own ink " + others);
}

void Record::TellOwnInksOfPresses() {
  const auto inks = library_->GetInkDatabase();
  // Inks of shared books change at all sites.
  const auto isOwn = [&](const InkInfo& ink) {
    // Only inks of local books count here, and a press is told of if it uses at least one.
    return inks->GetTypeOfBook(ink.GetBookName()) == InkBookType::Local;
  };
  for (const ReferencedObject& object : referencedObjects_) {
    const auto press = FindPress(*library_, object.info);
    if (press && press->IsInkProc() && std::ranges::any_of(press->GetInkInfo(), isOwn))
      TellInks(object.info.qorName, TellNewInks(*press));
  }
}

// Reading comes first and changes nothing. Then the objects, the record's file and the top object
// are stored in that order, and a failure at any of these steps undoes the earlier ones. The notes
// for the host are brought up to date after success alone.
bool Record::ImportFromJsonAndContentStreams(const std::map<std::string, std::string>& streams,
                                             const Resolutions& resolutions,
                                             const std::function<bool()>& storeTopObject,
                                             const Cloud::Progress& progress) {
  // Whole steps by the number of types. With more objects than types the sum would pass 100, so it
  // is capped there.
  constexpr int kBegun = 10, kStep = 90 / static_cast<int>(kOrderOfStoring.size());
  int percent = kBegun;
  Cloud::IsStopped(progress, percent);
  const auto objects = ReadAll(*this, streams, resolutions);
  if (!objects) return false;

  const fs::path file = GetFile();
  // The bytes are kept before WriteFile replaces them; without a former file the undo removes the
  // new one.
  const auto former = ReadFile(file);
  std::vector<TakeBack> stored;
  const auto store = [&](const auto& object) {
    // Locked for one object at a time and released before progress is reported, so the host's
    // function does not run under the lock.
    auto loading = library_->LockLoading();
    // An empty function is entered as well when storing fails; it ends all_of, and the undo passes
    // over it.
    stored.push_back(object.second());
    loading.unlock();
    percent = std::min(percent + kStep, 100);
    if (stored.back()) Cloud::IsStopped(progress, percent);
    return stored.back() != nullptr;
  };
  if (!std::ranges::all_of(*objects, store) || !WriteFile() || !storeTopObject()) {
    if (former)
      SaveFile(file, *former);
    else
      TLibrary::RemoveFile(file);
    // Held until the last object is back, so that nothing is loaded from a library that is half
    // restored.
    const auto loading = library_->LockLoading();
    for (const TakeBack& takeBack : stored | std::views::reverse)  // what depends on others goes first
      if (takeBack) takeBack();
    return false;
  }
  for (const auto& [info, object] : *objects) {
    // What was replaced is no longer another one here, so its note must not reach the host.
    Forget(info);
    const auto press = FindPress(*library_, info);
    if (press) TellInks(info.qorName, TellOtherInks(*press));
  }
  // What the library kept of its own is an integrity issue from now on. Without this it would be one later.
  GetReferencedObjectsWithChanges(true);
  Cloud::IsStopped(progress, 100);
  return true;
}

}  // namespace TQor
