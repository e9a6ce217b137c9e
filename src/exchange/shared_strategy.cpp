/*
 * Adapts one strategy to the interface for the exchange with the cloud. It holds a name and the
 * factory but no strategy, so each method works on what is stored at that moment and has to expect
 * that it is gone. For sending, Flush saves the strategy again if its light or ink names are out
 * of date, Read gives the text of the file and GetProperties the metadata. For receiving, Fetch
 * checks the download and StoreFile writes it, without its device link if another one has taken
 * that name. Two further methods tell in words what can't be shared and what is lacking here.
 */
#include <algorithm>
#include <boost/algorithm/string/join.hpp>
#include <nlohmann/json.hpp>

#include "cloud/cloud_names.h"
#include "cloud/download_data.h"
#include "cloud/object_reference.h"
#include "cloud/tcloudapi.h"
#include "devicelink/black/ready_black_sets.h"
#include "devicelink/black/tproc_link_gcr_par.h"
#include "devicelink/tproc_link_refinement.h"
#include "exchange/referenced_object.h"
#include "exchange/shared_object.h"
#include "inkset/inksettable.h"
#include "library/tlibrary.h"
#include "platform/cloud/values.h"
#include "platform/resourcedb/marked_text.h"
#include "platform/text/topic_text.h"
#include "strategy/file/strategy_file.h"
#include "strategy/strategy_record.h"
#include "strategy/tcoltransf_fac.h"

using nlohmann::json;

namespace TQor::Cloud {

namespace {

// A floor for the versionNumber in GetProperties: a requirement of 18500 is raised to 19000, while
// 21000 stays.
constexpr int kFirstSharedVersion = 19000;
constexpr const char* kType = "strategyType";

// Collects the names for several types in a set, so an object that turns up under two of them,
// such as a profile for input and output, is referenced once.
json MakeReferences(const TReferencedObjectsVersionInfo& record,
                    std::initializer_list<ReferencedObjectType> types, ColorObjectType type) {
  std::set<std::string> names;
  for (const auto each : types)
    for (const auto& info : record.GetReferencedObjectsInfo(each)) names.insert(info.qorName);
  return MakeCloudObjectReferences(*record.GetLibrary(), names, type);
}

json DescribeProcess(const std::string& name, const std::shared_ptr<TProc>& process) {
  // A profile that can't be loaded must not stop the upload, so null gives no inks and an unknown
  // ink set beside the name.
  const auto inks = process ? process->GetInkInfo() : std::vector<InkInfo>();
  const auto inkSet = process ? process->GetInkSet(true) : InkSet::Unknown;
  return {{"name", name},
          {"inkSet", InkSetToName(inkSet)},
          {"inkList", process ? MakeInkList(*process->GetLibrary(), inks) : json::array()}};
}

// As it is stored, whatever a host does with it meanwhile.
class SharedStrategy final : public SharedObject {
 public:
  // The base is built before strategies_ is set, so the factory has to be taken from the library
  // here. FindName supplies the stored name, if there is one.
  SharedStrategy(const Library& library, std::string_view name)
      : SharedObject(library, ColorObjectType::Strategy, name, library->GetColTransfFac()->FindName(name)),
        strategies_(library->GetColTransfFac()) {}

  std::int64_t GetDate() const override { return strategies_->GetLastModificationDate(GetName()); }
  std::optional<std::string> GetContentHash() const override {
    const std::string hash = strategies_->GetContentHash(GetName());
    // The factory answers with an empty string if it has no hash. Turned into nothing here, so
    // that two strategies without a hash don't look equal.
    return hash.empty() ? std::nullopt : std::optional(hash);
  }
  void Describe(ReferencedObjectInfo& info) const override {
    info.subType = SubTypeOf(strategies_->GetType(GetName()));
  }

 private:
  // Looked up by name on each call, since no strategy is held that could carry it.
  CloudState& GetState() const override { return GetCloudState(*GetLibrary(), GetName()); }
  // Asked in this order, as another program may make it a copy meanwhile, which nobody may edit at first.
  bool IsShipped() const override { return strategies_->IsWriteProtected(GetName()) && !GetCopy(); }
  // Null if the strategy isn't stored. Each call asks the factory again, so a method that needs
  // several values from one state should keep the result, as GetProperties does.
  std::shared_ptr<TColTransf> GetStored() const {
    return strategies_->GetColTransf(GetName(), TColTransfFac::Share::copy);
  }

  // Others compare their light with the one that it prints in now. They have no record of inks with new
  // names.
  bool Flush() const override {
    const auto strategy = GetStored();
    // Nothing to save isn't a failure: a missing strategy, or one that may not be edited, gives
    // true.
    if (!strategy || !GetState().MayEdit()) return true;
    const StrategySettings& settings = strategy->GetSettings();
    const std::string light = GetLibrary()->GetDigestOfLight(settings.illuminant);
    // Looked for in the file, not in the loaded strategy, because the file is what Read sends.
    const bool hasPresentNames = FindNewInkNames(*GetLibrary(), GetFile()).empty();
    // The save is skipped if the ink names are current and the light either has no digest or has
    // the stored one. With a digest of "a" now and "b" in the settings the strategy is saved, and
    // with a new ink name it is saved whatever the light is.
    return (hasPresentNames && (light.empty() || light == settings.digestOfLight)) || SaveAgain();
  }
  // Loads the strategy and writes it back under the same name. Both Flush and SetCopy use this to
  // have the file made again.
  bool SaveAgain() const {
    return strategies_->SaveColTransf(GetStored(), GetName(), TColTransfFac::Existing::replace) == 0;
  }
  std::string GetContentName() const override { return "strategyData"; }
  int GetNewestVersion() const override { return kEngineVersion; }
  // Shared by Flush and Read, so the names are checked in the very file that is sent.
  fs::path GetFile() const {
    return GetLibrary()->GetPath("coltrfrm", GetName(), "ctr", "w", FileName::encoded);
  }
  std::optional<std::string> Read() const override { return ReadFile(GetFile()); }
  // The record may be null only if the strategy is missing, because the references below are read
  // from it.
  std::vector<::Cloud::Property> GetProperties(const VersionRecord* record) const override {
    const auto strategy = GetStored();
    if (!strategy) return {};
    const auto profiles = strategy->GetSrcDstProfileNames().WithDefaults();
    const auto inks = strategy->GetNamesOfOutputInks(TColTransf::Channels::all, TColTransf::McInks::included);
    using enum ReferencedObjectType;
    return {
        {"caseSensitiveName", GetName()},
        {"descriptiveName", GetName()},
        {"inkList", MakeInkList(*GetLibrary(), inks)},
        {"inkSet", InkSetToName(strategy->GetDstInkSetExcludingInksMC(true))},
        {"versionNumber", std::max(strategy->GetRequiredEngineVersion(), kFirstSharedVersion)},
        {kType, ColTransfTypeToName(strategy->GetType())},
        {"inputProfile", DescribeProcess(profiles.source, strategy->LoadSrcProc())},
        {"outputProfile", DescribeProcess(profiles.destination, strategy->LoadDstProc())},
        {"referencedInkBooks", MakeReferences(*record, {InkBook}, ColorObjectType::InkBook)},
        {"referencedProfiles",
         MakeReferences(*record, {InputProfile, OutputProfile}, ColorObjectType::Profile)},
        {"referencedDotGainCurves", MakeReferences(*record, {DotGainCurve}, ColorObjectType::DotGainCurve)}};
  }
  // The copy that is there already is passed on with the request. Any result other than Success is
  // handed back as it came.
  TDownloaded Fetch(const Account& account, const Record& copy, const Progress& progress) const override {
    auto fetched =
        TCloudAPI(*GetLibrary()).DownloadColorObject(GetKey(account), {{kType, {}}}, progress, copy);
    if (fetched.result != DownloadResult::Success) return fetched;
    // What is none brings nothing along.
    const auto& streams = fetched.data->contentStreams;
    const auto text = streams.find(GetContentName());
    // Two checks: the type property must be a string, where an absent one reads as null, and a
    // text that came along must contain the topic of a strategy.
    const bool isStrategy = fetched.data->properties[kType].is_string() &&
                            (text == streams.end() || TopicText::Parse(text->second).Find("Color Strategy"));
    if (isStrategy) return fetched;
    // Returned without the data, so that a caller has nothing to store.
    return {DownloadResult::LocalStoreFailed, "Error creating a strategy from the content stream", {}};
  }
  // Needs both the type and the text in the data, as at() throws if either is absent. That the
  // type is a string has been checked in Fetch.
  bool StoreFile(const TColorObjectDownloadData& data) const override {
    const auto type = ColTransfTypeFromName(data.properties.at(kType).get<std::string>());
    const std::string& text = data.contentStreams.at(GetContentName());
    return strategies_->StoreText(GetName(), type, HasItsLink() ? text : WithoutOwnLink(text, type));
  }
  // What the strategy depends on is stored by now. Where somebody else's link has the name that its own had
  // at home, that stays.
  bool HasItsLink() const {
    // Without a record there is nothing to compare, and the text is then stored unchanged. With
    // one, a single device link among the changed objects is enough for the link to be taken out.
    const auto record = LoadRecord();
    return !record || std::ranges::none_of(
                          record->GetReferencedObjectsWithChanges(false),
                          [](const auto& info) { return info.type == ReferencedObjectType::DeviceLink; });
  }
  // So that it is made anew. Links that hosts name are found by their name all the same.
  std::string WithoutOwnLink(const std::string& text, ColTransfType type) const {
    StrategyFile file = StrategyFile::Parse(text);
    // Read before the entry is cleared below, as the link policy decides whether that may happen
    // at all.
    const StrategySettings settings = ReadSettings(file.text, type, *GetLibrary());
    // Points into the parsed file, so setting a value through it changes what is formatted at the
    // end.
    RdbTopic* const conversions = file.text.Find("Default Conversions");
    // Only a cached link is taken out. With any other policy, or without this topic, the text is
    // returned exactly as it came, not formatted again.
    if (!conversions || settings.linkPolicy != ColTransfDeviceLinkPolicy::Cached) return text;
    conversions->Set("CMYK Process Link", "");
    return MarkedText::Format(file.text, "=\t");
  }

  // The file tells whether it needs an engine that knows shared strategies.
  bool SetCopy(const Record& record) const override {
    // The record goes first, so that the strategy is no longer a copy when it is saved. If that
    // fails, there is no save.
    if (!record) return GetState().SetRecord(nullptr) && SaveAgain();
    // Here the save comes first, and a failure leaves the strategy without a record. If it is a
    // copy already, replacing the record is enough.
    return (GetCopy() || SaveAgain()) && GetState().SetRecord(record);
  }
  bool RemoveLocal() override { return strategies_->DeleteColTransf(GetName()) == 0; }

  VersionRecord::TopObjectType GetTopObjectType() const override {
    return VersionRecord::TopObjectType::Strategy;
  }
  std::string FillVersionRecord(VersionRecord& record) const override {
    const auto strategy = GetStored();
    // A strategy that is gone is reported by its own name, in place of an answer from FillRecord.
    return strategy ? FillRecord(*strategy, record) : GetName();
  }
  // Gives a list for people to read, such as "black preset A, device-link refinement B". It is
  // empty if nothing stands in the way or the strategy is missing.
  std::string TellUnsupportedObjects() const override {
    const auto strategy = GetStored();
    if (!strategy) return {};
    const StrategySettings& settings = strategy->GetSettings();
    std::vector<std::string> files;
    const auto add = [&files](const char* kind, const std::string& name) {
      // The inner brackets matter: they join the space to the name first. Without them the space
      // would be added to a pointer as a number. An empty name leaves just the kind.
      files.push_back(name.empty() ? kind : kind + (' ' + name));
    };
    // Goes over pointers to the settings themselves, not copies, so that the address can tell
    // below which of the two sets is at hand.
    for (const InkChoice* choice : {&settings.process, &settings.special}) {
      const TProcLinkGCRPar& set = *choice->gcr;
      const bool isPreset = set.GetKind() == TProcLinkGCRPar::Kind::Preset;
      // What every library has comes along with the values that the strategy holds.
      const bool isReady = std::ranges::any_of(GetReadyBlackSets(),
                                               [&set](const auto& ready) { return ready->IsSameSet(set); });
      // A preset is listed for either set, even if it equals a ready one. Other values are listed
      // for the process set alone, and only if they are neither empty nor the same as a ready set.
      // A special set with values of its own is therefore never listed.
      if (isPreset || (choice == &settings.process && !set.IsEmpty() && !isReady))
        add(isPreset ? "black preset" : "black generation", set.GetName());
    }
    for (const std::string& name : strategy->ListLinkRefinements()) add("device-link refinement", name);
    return boost::algorithm::join(files, ", ");
  }
  std::string TellLacks() const override {
    const auto strategy = GetStored();
    if (!strategy) return {};
    // Either of these two texts may be empty. They are put in all the same and sorted out before
    // the join.
    std::vector<std::string> lacks{strategy->GetLacks(),
                                   TellOtherLight(*GetLibrary(), strategy->GetSettings())};
    // Others may have published them.
    for (const std::string& name : strategy->ListLinkRefinements())
      if (GetLibrary()->GetProcLinkRefinementFactory()->Find(name).empty())
        lacks.push_back(TellMissingRefinement(name));
    // Otherwise each empty text would leave a blank line: "", "x" and "" become just "x".
    std::erase(lacks, "");
    return boost::algorithm::join(lacks, "\n");
  }

  // The only thing held besides what the base keeps. Changes to the stored strategy therefore show
  // up in the next call.
  const std::shared_ptr<TColTransfFac> strategies_;
};

}  // namespace

// Gives an object even if no strategy has this name. The base then gets no stored name, and
// methods that load the strategy find null.
std::unique_ptr<SharedObject> MakeSharedStrategy(const SharedObject::Library& library,
                                                 std::string_view name) {
  return std::make_unique<SharedStrategy>(library, name);
}

}  // namespace TQor::Cloud
