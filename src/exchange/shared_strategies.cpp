/*
 * Serves all strategies of a library through one object, on top of the strategy factory. What is
 * sent is the text of the stored file, along with properties that are worked out from the loaded
 * strategy and from a version record of the objects it refers to. What arrives passes through
 * Fetch, which turns away anything that isn't a strategy, and then Store, which hands the text to
 * the factory. SetCopy rewrites the file when a strategy becomes a copy or stops being one.
 */
#include <algorithm>
#include <nlohmann/json.hpp>

#include "cloud/cloud_metadata.h"
#include "cloud/cloud_names.h"
#include "cloud/download_data.h"
#include "cloud/object_reference.h"
#include "cloud/tcloudapi.h"
#include "devicelink/black/tproc_link_gcr_par.h"
#include "exchange/shared_kinds.h"
#include "inkset/inksettable.h"
#include "library/tlibrary.h"
#include "platform/cloud/values.h"
#include "platform/text/topic_text.h"
#include "strategy/file/strategy_file.h"
#include "strategy/strategy_record.h"
#include "strategy/tcoltransf_fac.h"

using nlohmann::json;

namespace TQor::Cloud {

namespace {

// The least versionNumber that is sent. A strategy that requires engine 18000 goes out with 19000,
// one that requires 20000 goes out with 20000.
constexpr int kFirstSharedVersion = 19000;
// One key for the property that Describe sends, Fetch asks for and Store reads.
constexpr const char* kType = "strategyType";

json MakeReferences(const TReferencedObjectsVersionInfo& record,
                    std::initializer_list<ReferencedObjectType> types, ColorObjectType type) {
  // The set drops duplicates across the given types: a profile that serves as both input and
  // output is referenced once. It also puts the names in a fixed order.
  std::set<std::string> names;
  for (const auto each : types)
    for (const auto& info : record.GetReferencedObjectsInfo(each)) names.insert(info.qorName);
  // Set explicitly, so that a strategy without references sends an empty array and not null.
  json references = json::array();
  // An object for which no reference can be made is left out.
  for (const std::string& name : names)
    if (json reference = MakeCloudObjectReference(*record.GetLibrary(), name, type); !reference.empty())
      references.push_back(std::move(reference));
  return references;
}

// Without a process the name is still sent, with an unknown ink set and an empty array of inks.
json DescribeProcess(const std::string& name, const std::shared_ptr<TProc>& process) {
  const auto inks = process ? process->GetInkInfo() : std::vector<InkInfo>();
  const auto inkSet = process ? process->GetInkSet(true) : InkSet::Unknown;
  // Pairs that begin with a string make the JSON library build an object from this list.
  return {{"name", name},
          {"inkSet", InkSetToName(inkSet)},
          {"inkList", process ? MakeInkList(*process->GetLibrary(), inks) : json::array()}};
}

class SharedStrategies final : public SharedKind {
 public:
  explicit SharedStrategies(TLibrary& library)
      : SharedKind(library, ColorObjectType::Strategy), strategies_(library.GetColTransfFac()) {}

 private:
  std::optional<Local> Find(std::string_view name) const override {
    // What another program has written is what is sent, too.
    if (strategies_->HasChanged()) strategies_->Synchronize();
    // From here on the stored name is used, for the state as well as for the result.
    const auto stored = strategies_->FindName(name);
    if (!stored) return std::nullopt;
    CloudState& state = GetCloudState(GetLibrary(), *stored);
    // Read once, so that the record and the shipped flag below can't contradict each other. A
    // write-protected strategy counts as shipped only if it isn't a copy.
    const auto copy = state.GetRecordOfCopy();
    return Local{.name = *stored,
                 .state = state,
                 .copy = copy,
                 .isShipped = !copy && strategies_->IsWriteProtected(name)};
  }

  std::string GetContentName() const override { return "strategyData"; }
  int GetNewestVersion() const override { return kEngineVersion; }
  // The bytes of the file go out as they are, without loading the strategy.
  std::optional<std::string> Read(const std::string& name) const override {
    return ReadFile(GetLibrary().GetPath("coltrfrm", name, "ctr", "w", FileName::encoded));
  }
  // For a strategy that exists the record must not be null, as the references are taken from it. A
  // missing strategy gives an empty list before the record is touched.
  std::vector<::Cloud::Property> Describe(const std::string& name,
                                          const VersionRecord* record) const override {
    const auto strategy = strategies_->GetColTransf(name, TColTransfFac::Share::copy);
    if (!strategy) return {};
    const auto profiles = strategy->GetSrcDstProfileNames().WithDefaults();
    const auto inks = strategy->GetNamesOfOutputInks(TColTransf::Channels::all, TColTransf::McInks::included);
    using enum ReferencedObjectType;
    return {
        {"caseSensitiveName", name},
        {"descriptiveName", name},
        {"inkList", MakeInkList(GetLibrary(), inks)},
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
  TDownloaded Fetch(const Key& key, const CloudState::Record& local,
                    const Progress& progress) const override {
    auto fetched = TCloudAPI(GetLibrary()).DownloadColorObject(key, {{kType, {}}}, progress, local);
    if (fetched.result != DownloadResult::Success) return fetched;
    // What is none brings nothing along.
    const auto& streams = fetched.data->contentStreams;
    const auto text = streams.find(GetContentName());
    // A type property that is absent reads as null here and so isn't a string. Without a content
    // stream the property alone decides. With one, the text must also contain the topic.
    const bool isStrategy = fetched.data->properties[kType].is_string() &&
                            (text == streams.end() || TopicText::Parse(text->second).Find("Color Strategy"));
    if (isStrategy) return fetched;
    // The downloaded data is left out of this result, so nothing of it can be stored.
    return {DownloadResult::LocalStoreFailed, "Error creating a strategy from the content stream", {}};
  }
  Outcome<DownloadResult> Store(const std::string& name, TColorObjectDownloadData& data,
                                bool isNew) const override {
    // The callback refers to the arguments of this call, so it has to run before the call returns.
    // It relies on the type being a string, which Fetch has checked.
    return StoreCopy(GetCloudState(GetLibrary(), name), data, isNew, [&] {
      return strategies_->StoreText(name, ColTransfTypeFromName(data.properties[kType].get<std::string>()),
                                    data.contentStreams.at(GetContentName()));
    });
  }

  // The file tells whether it needs an engine that knows shared strategies.
  bool SetCopy(const Local& local, const CloudState::Record& record) const override {
    // Loads the strategy and writes it back under its own name, so that the file is made again for
    // the present state.
    const auto save = [&] {
      return strategies_->SaveColTransf(strategies_->GetColTransf(local.name, TColTransfFac::Share::copy),
                                        local.name, TColTransfFac::Existing::replace) == 0;
    };
    // To stop being a copy, the record is cleared first and the file saved afterwards, so the save
    // already sees a strategy without a record. If clearing fails, the file isn't touched.
    if (!record) return local.state.SetRecord(nullptr) && save();
    // To become a copy, the order is reversed: if the save fails, no record is set. A strategy
    // that is a copy already gets the new record without a save.
    return (local.copy || save()) && local.state.SetRecord(record);
  }
  bool RemoveLocal(const std::string& name) const override { return strategies_->DeleteColTransf(name) == 0; }

  VersionRecord::TopObjectType GetTopObjectType() const override {
    return VersionRecord::TopObjectType::Strategy;
  }
  // False stands for a missing strategy as well as for a record that couldn't be filled.
  bool FillVersionRecord(const std::string& name, VersionRecord& record) const override {
    const auto strategy = strategies_->GetColTransf(name, TColTransfFac::Share::copy);
    return strategy && FillRecord(*strategy, record);
  }
  bool HasUnsupportedObjects(const std::string& name) const override {
    const auto strategy = strategies_->GetColTransf(name, TColTransfFac::Share::copy);
    // A strategy that is gone has nothing that could be unsupported.
    if (!strategy) return false;
    const auto isPreset = [](const TProcLinkGCRPar& set) {
      return set.GetKind() == TProcLinkGCRPar::Kind::Preset;
    };
    const StrategySettings& settings = strategy->GetSettings();
    // The two black sets are judged differently. For the process set, being a preset or merely not
    // being empty is enough. The special set counts only as a preset, so one with values of its
    // own passes. A single link refinement is enough, too.
    return !settings.process.gcr->IsEmpty() || isPreset(*settings.process.gcr) ||
           isPreset(*settings.special.gcr) || !settings.linkRefinement.empty();
  }

  // The strategies themselves aren't kept, so each method asks the factory by name.
  const std::shared_ptr<TColTransfFac> strategies_;
};

}  // namespace

std::unique_ptr<const SharedKind> MakeSharedStrategies(TLibrary& library) {
  return std::make_unique<SharedStrategies>(library);
}

}  // namespace TQor::Cloud
