/*
 * Sends a stored strategy to a repository as content streams, searchable properties and a version
 * record. Both entry points first check the local cloud state, take a Snapshot, fill the record
 * from it and refuse references that the repository could not resolve. They then hand a
 * Publication with two callbacks to the cloud layer: take collects the content from the Snapshot,
 * and keep writes the record and the cloud state locally once there is something published. The
 * callbacks share one record, so what take changes in it is what keep writes to disk.
 */
#include <algorithm>
#include <nlohmann/json.hpp>
#include <sstream>

#include "cloud/cloud_metadata.h"
#include "cloud/cloud_names.h"
#include "cloud/cloud_state.h"
#include "cloud/object_reference.h"
#include "cloud/publication.h"
#include "devicelink/black/tproc_link_gcr_par.h"
#include "exchange/version_record.h"
#include "inkset/inksettable.h"
#include "library/tlibrary.h"
#include "platform/cloud/values.h"
#include "platform/text/messages.h"
#include "strategy/strategy_record.h"
#include "strategy/tcoltransf_fac.h"

// How stored strategies get to a repository of shared colours, with all that they depend on.

using nlohmann::json;
using TQor::Cloud::ColorObjectType;
using TQor::Cloud::IsStopped;
using TQor::Cloud::Outcome;
using TQor::Cloud::PartOf;
using TQor::Cloud::PublishChangesResult;
using TQor::Cloud::PublishResult;
using TQor::Cloud::TObjectContent;
using Record = StrategyRecord;
using enum TQor::ReferencedObjectType;

namespace {

// Lower bound for the version that searches see: a strategy that needs 18000 is announced as
// 19000, one that needs 20000 as 20000.
constexpr int kFirstSharedVersion = 19000;

// Gathers the names of several object types in one set, so a profile that serves as both input and
// output gives a single reference. The set also fixes the order, which therefore doesn't depend on
// how the record lists its objects.
json MakeReferences(const Record& record, std::initializer_list<TQor::ReferencedObjectType> types,
                    ColorObjectType type) {
  std::set<std::string> names;
  for (const auto each : types)
    for (const auto& info : record.GetReferencedObjectsInfo(each)) names.insert(info.qorName);
  json references = json::array();
  // A name for which no reference can be made is left out, so the array may be shorter than the
  // set.
  for (const std::string& name : names)
    if (json reference = TQor::MakeCloudObjectReference(*record.GetLibrary(), name, type); !reference.empty())
      references.push_back(std::move(reference));
  return references;
}

// A process that could not be loaded still gives an object with the same three fields, with an
// unknown ink set and an empty ink list. Searches then find the name at least.
json Describe(const std::string& name, const std::shared_ptr<TProc>& process) {
  const auto inks = process ? process->GetInkInfo() : std::vector<TQor::InkInfo>();
  const auto inkSet = process ? process->GetInkSet(true) : TQor::InkSet::Unknown;
  return {{"name", name},
          {"inkSet", TQor::InkSetToName(inkSet)},
          {"inkList", process ? TQor::MakeInkList(*process->GetLibrary(), inks) : json::array()}};
}

// What searches find the strategy by.
std::vector<Cloud::Property> MakeProperties(TColTransf& strategy, const std::string& name,
                                            const Record& record) {
  const auto profiles = strategy.GetSrcDstProfileNames().WithDefaults();
  const auto inks = strategy.GetNamesOfOutputInks(TColTransf::Channels::all, TColTransf::McInks::included);
  return {
      {"caseSensitiveName", name},
      {"descriptiveName", name},
      {"inkList", TQor::MakeInkList(*strategy.GetLibrary(), inks)},
      {"inkSet", TQor::InkSetToName(strategy.GetDstInkSetExcludingInksMC(true))},
      {"versionNumber", std::max(strategy.GetRequiredEngineVersion(), kFirstSharedVersion)},
      {"strategyType", TQor::ColTransfTypeToName(strategy.GetType())},
      {"inputProfile", Describe(profiles.source, strategy.LoadSrcProc())},
      {"outputProfile", Describe(profiles.destination, strategy.LoadDstProc())},
      {"referencedInkBooks", MakeReferences(record, {InkBook}, ColorObjectType::InkBook)},
      {"referencedProfiles", MakeReferences(record, {InputProfile, OutputProfile}, ColorObjectType::Profile)},
      {"referencedDotGainCurves", MakeReferences(record, {DotGainCurve}, ColorObjectType::DotGainCurve)}};
}

// Files that no repository takes. Without them a strategy would print other colours.
bool HasUnsupportedObjects(const StrategySettings& settings) {
  // Looks at the kind alone, because a preset counts as unsupported even where the set is
  // otherwise empty.
  const auto isPreset = [](const TProcLinkGCRPar& set) {
    return set.GetKind() == TProcLinkGCRPar::Kind::Preset;
  };
  // The two sets are judged differently: the one for the process must be empty and no preset,
  // while the special one may hold values as long as it isn't a preset.
  return !settings.process.gcr->IsEmpty() || isPreset(*settings.process.gcr) ||
         isPreset(*settings.special.gcr) || !settings.linkRefinement.empty();
}

// Ink books and curves are told by name, since a strategy can depend on several of them. The
// default case also takes any type that has no case of its own.
std::string FailureToGet(const TQor::ReferencedObjectInfo& info) {
  switch (info.type) {
    case InputProfile:
      return "Unable to get input profile contents";
    case OutputProfile:
      return "Unable to get output profile contents";
    case DeviceLink:
      return "Unable to get device link contents";
    case InkBook:
      return "Unable to get ink book contents: " + info.qorName;
    default:
      return "Unable to get dot gain curves contents: " + info.qorName;
  }
}

// A stored strategy as it is at one moment, whatever hosts do with it.
class Snapshot {
 public:
  // Reads text and strategy so that both belong to the same state of the file. Callers must test
  // the Snapshot before they dereference it, because the strategy may be null.
  Snapshot(TColTransfFac& strategies, const std::string& name)
      : name_(name),
        file_(strategies.GetLibrary()->GetPath("coltrfrm", name, "ctr", "w", FileName::encoded)) {
    // What another program has written is what is sent, too.
    if (strategies.HasChanged()) strategies.Synchronize();
    // The state is noted before reading and compared afterwards. If the file is written in
    // between, the states differ and both parts are read again, so old text can't be paired with a
    // new strategy.
    do {
      state_ = GetFileState(file_);
      // An unreadable file doesn't stop the constructor. It leaves the text empty, and Take
      // reports that.
      text_ = ReadFile(file_).value_or("");
      strategy_ = strategies.GetColTransf(name, TColTransfFac::Share::copy);
    } while (GetFileState(file_) != state_);
  }
  TColTransf& operator*() const { return *strategy_; }
  TColTransf* operator->() const { return strategy_.get(); }
  explicit operator bool() const { return strategy_ != nullptr; }

  // All that it depends on, or what the repository lacks of it. Answers why that cannot be had.
  enum class Objects { all, changed };
  // Fills the content and answers an empty string, or the reason for the failure. After a failure
  // the content may be half filled and must not be sent.
  std::string Take(const std::shared_ptr<Record>& record, Objects objects, TObjectContent& content) const {
    if (text_.empty()) return "Unable to get strategy contents: Cannot read " + Ostrel::ToUTF8String(file_);
    // The bytes go as they were read, not as the strategy would write them now.
    content.streams["strategyData"] = text_;
    content.properties = MakeProperties(*strategy_, name_, *record);

    // Held until Take returns, so that finding the changes and writing the streams happen under
    // one lock. The function stored in makeRecord runs later, without it.
    const auto lock = strategy_->GetLibrary()->LockLoading();
    const auto changed = record->GetReferencedObjectsWithChanges(false);
    for (const TQor::ReferencedObject& object : record->GetReferencedObjects()) {
      const TQor::ReferencedObjectInfo& info = object.info;
      // With Objects::changed, a profile that has a stream id and no changes is skipped, while a
      // newly added ink book is sent because its id is still empty. With Objects::all nothing is
      // skipped here.
      if (objects == Objects::changed && !info.contentStreamId.empty() && !changed.contains(info)) continue;
      std::ostringstream stream;
      const auto written = record->WriteContentStreamOf(info.type, info.qorName, stream);
      if (written == Record::Written::failed) return FailureToGet(info);
      // Any other outcome adds no stream and is no failure either.
      if (written == Record::Written::done)
        content.streams[Record::MakeContentStreamName(info.type, info.qorName)] = std::move(stream).str();
    }
    // Reached only when no object failed, so an early return above leaves these parts of the
    // record as they were.
    record->UpdateProperties();
    record->SetCloudStateFromLocalState();
    // The function holds the record by shared pointer, so it may outlive this call. The streams
    // are entered before the JSON is made, as the text would otherwise lack them.
    content.makeRecord = [record](const std::vector<TQor::Cloud::TContentStreamInfo>& streams) {
      record->SetContentStreams(streams);
      return record->ToJson(TQor::ReferencedObject::For::repository).dump();
    };
    return {};
  }

  // What to keep beside the strategy once that is published. Hosts may have saved it meanwhile.
  TQor::CloudState::Record GetCopyOf(const TQor::CloudState::Record& published) const {
    // If the file differs from the one that was read, the published state no longer describes it.
    // It is then marked as changed now, so that the newer edit still counts as unpublished.
    return GetFileState(file_) == state_ ? published : TQor::WithChangeNow(*published);
  }

 private:
  const std::string name_;
  const fs::path file_;
  // State of the file that text_ and strategy_ were read from. GetCopyOf compares it with the file
  // again after publishing.
  std::optional<FileState> state_;
  std::string text_;
  std::shared_ptr<TColTransf> strategy_;
};

}  // namespace

// First publication of a strategy that is not yet a copy. The cloud layer is asked to publish only
// after all the checks here have passed, and each refusal has its own result for the host.
std::pair<PublishResult, std::string> TColTransfFac::PublishStrategyToCloud(const Key& key,
                                                                            const CancelFunction& progress) {
  using enum PublishResult;
  const std::string& name = key.name;
  const auto& library = GetLibrary();
  if (!IsListedFor("PublishStrategyToCloud", name))
    return {LocalObjectNotFound, "Local color object does not exist"};
  auto& state = GetCloudState(*library, name);
  if (state.IsCopy()) return {AlreadyCloudObject, "Local color object is already cloud cache"};
  const Snapshot strategy(*this, name);
  if (!strategy) return {LocalObjectNotFound, "Local color object does not exist"};
  if (HasUnsupportedObjects(strategy->GetSettings()))
    return {UnsupportedReferencedObjects, "Local color object has unsupported referenced objects"};
  // Begins with a null JSON instead of a stored record, so no stream ids of an earlier record are
  // taken over.
  const auto record =
      std::make_shared<Record>(library, name, Record::TopObjectType::Strategy, TQor::Branch::w, json());
  // Filling the record takes up the first 20 percent of the progress, which is where the
  // publication below begins.
  if (!FillRecord(*strategy, *record, [&](int percent) { IsStopped(PartOf(progress, 0, 20), percent); }))
    return {VersionRecordFailed, "Error creating objects version info"};
  // These three checks need the filled record. They keep out references that the repository
  // doesn't have, no longer has for this library, or has in another state than the local one.
  if (!record->GetNonCloudReferencedObjects(true).empty())
    return {NonCloudReferencedObjects, "Local color object has non cloud referenced objects"};
  if (!record->GetUsedToBeCloudReferencedObjects().empty())
    return {UsedToBeCloudReferencedObjects, "Local color object has used to be cloud referenced objects"};
  if (!record->GetCloudReferencedObjectsWithLocalChanges().empty())
    return {ReferencedObjectsChanged, "Local object has cloud referenced objects with changes"};
  // It could never become a copy, and its name would be taken for good.
  if (!key.accountInfo.IsIncomplete() && IsWriteProtected(name)) return {LocalUpdateFailed, {}};

  // The callbacks capture locals by reference, so the publication must be finished with before
  // this method returns.
  TQor::Cloud::Publication<PublishResult> publication{
      .key = {name, ColorObjectType::Strategy, key.accountInfo},
      .state = state,
      .percents = {.begun = 20, .taken = 60, .sent = 95},
      .texts = {.exists = "Cloud color object already exists",
                .cannotTakeBack = " Could not cancel strategy publishing and remove strategy from cloud."}};
  publication.take = [&](TObjectContent& content, const CancelFunction&) -> Outcome<PublishResult> {
    std::string failure = strategy.Take(record, Snapshot::Objects::all, content);
    return {failure.empty() ? Success : Error, std::move(failure)};
  };
  publication.keep = [&](const auto& published, const TObjectContent&) -> Outcome<PublishResult> {
    // Must come before the strategy is saved below. That save rewrites the file, and GetCopyOf
    // would then take it for an edit by a host. The steps that follow stop at the first that
    // fails, with the cloud state last, so the strategy becomes a copy only when record and file
    // are written.
    const auto copy = strategy.GetCopyOf(published.metaData);
    // The file tells from now on that it needs an engine which knows shared strategies.
    const bool isKept = record->WriteFile() &&
                        SaveColTransf(GetColTransf(name, Share::copy), name, Existing::replace) == 0 &&
                        state.SetRecord(copy);
    if (isKept) state.SetEditRights(true);
    return {isKept ? Success : LocalUpdateFailed, {}};
  };
  return TQor::Cloud::Publish(TQor::TCloudAPI(*library), publication, progress);
}

// Sends a new version of a strategy that is already a copy. Unlike the first publication it keeps
// working on the record that exists, whose stream ids let Take leave out unchanged objects.
std::pair<PublishChangesResult, std::string> TColTransfFac::PublishCloudStrategyChanges(
    std::string_view name, const CancelFunction& progress) {
  using enum PublishChangesResult;
  const auto& library = GetLibrary();
  if (!IsListedFor("PublishCloudStrategyChanges", name))
    return {LocalObjectNotFound, "Local color object does not exist"};
  auto& state = GetCloudState(*library, name);
  const auto local = state.GetRecordOfCopy();
  if (!local) return {NotCloudObject, "Local color object is not cloud cache"};
  const auto record = FindRecord(library, name);
  if (!record) return {NotCloudObject, {}};
  const Snapshot strategy(*this, std::string(name));
  if (!strategy) return {LocalObjectNotFound, "Local color object does not exist"};
  if (HasUnsupportedObjects(strategy->GetSettings())) return {UnsupportedReferencedObjects, {}};
  if (!FillRecord(*strategy, *record)) return {Error, "Error creating objects version info"};
  if (!record->GetNonCloudReferencedObjects(false).empty()) return {NonCloudReferencedObjects, {}};
  // Such references are refused here only if they have changed, whereas a first publication
  // refuses them in any case.
  if (!record->GetChangedUsedToBeCloudReferencedObjects().empty())
    return {UsedToBeCloudReferencedObjectsChanged, {}};
  if (!record->GetCloudReferencedObjectsWithLocalChanges().empty()) return {ReferencedObjectsChanged, {}};

  TQor::Cloud::Publication<PublishChangesResult> publication{
      .key = {std::string(name), ColorObjectType::Strategy, local->accountInfo},
      .state = state,
      .percents = {.begun = 10, .taken = 50, .sent = 95}};
  publication.take = [&](TObjectContent& content, const CancelFunction&) -> Outcome<PublishChangesResult> {
    std::string failure = strategy.Take(record, Snapshot::Objects::changed, content);
    return {failure.empty() ? Success : Error, std::move(failure)};
  };
  // The strategy itself isn't saved again here, so GetCopyOf can be asked after the record is
  // written.
  publication.keep = [&](const auto& published, const TObjectContent&) -> Outcome<PublishChangesResult> {
    if (record->WriteFile() && state.SetRecord(strategy.GetCopyOf(published.metaData))) return {Success, {}};
    return {RepositoryFailed, "Error saving strategy"};
  };
  return TQor::Cloud::PublishChanges(TQor::TCloudAPI(*library), publication, *local, progress);
}
