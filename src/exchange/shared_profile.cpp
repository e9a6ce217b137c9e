/*
 * Adapts one profile of the library to the interface that the exchange with the cloud works on.
 * The process is looked up once, when the object is made, and nearly all answers are drawn from
 * it. To send, Flush brings the stored profile up to date, Read gives its bytes and GetProperties
 * its metadata. To receive, Store builds a process from the bytes and saves it, and SetCopy moves
 * the profile into or out of the folder of copies and updates the strategies that use it. Methods
 * that read the held process need a profile that exists.
 */
#include <sstream>

#include "cloud/cloud_names.h"
#include "cloud/download_data.h"
#include "cloud/object_reference.h"
#include "devicelink/tproc_link_fac.h"
#include "exchange/referenced_object.h"
#include "exchange/shared_object.h"
#include "ink/presses_of_inks.h"
#include "inkset/inksettable.h"
#include "library/tlibrary.h"
#include "platform/cloud/values.h"
#include "platform/streams/large_text.h"
#include "process/tproc_registration.h"
#include "process/tprocfac.h"

namespace TQor::Cloud {

namespace {

// The first number goes out with each profile as its versionNumber, whatever the profile holds.
// The second is what GetNewestVersion answers.
constexpr int kFormatVersion = 19000, kNewestVersion = 26200;

class SharedProfile final : public SharedObject {
 public:
  // The base is built before process_, so the process can still be asked for its name here and is
  // moved afterwards. Without a process the base gets no stored name.
  SharedProfile(const Library& library, std::string_view name, std::shared_ptr<TProc> process)
      : SharedObject(library, ColorObjectType::Profile, name,
                     process ? std::optional(process->GetName()) : std::nullopt),
        process_(std::move(process)) {}

  std::int64_t GetDate() const override { return process_->GetFileTime(); }
  std::optional<std::string> GetContentHash() const override { return HashOf(*process_); }
  // An empty answer has two meanings: the profile isn't an ink process, or its stream couldn't be
  // written.
  std::string TellInks() const override {
    if (!process_->IsInkProc()) return {};
    std::ostringstream told;
    const auto press = process_->Clone();  // the listed one isn't loaded for good
    return press->ForBinaryStream(told, TProc::StreamFor::Hash) ? std::move(told).str() : std::string();
  }
  void Describe(ReferencedObjectInfo& info) const override {
    using Key = ReferencedObjectExtraMetaDataKey;
    SharedObject::Describe(info);
    info.guiName = process_->GetGuiName();
    info.subType = SubTypeOf(*process_);
    // Goes in as a number here, while GetProperties sends the name of the ink set.
    info.extraMetaData[Key::InkSet] = static_cast<std::int32_t>(process_->GetInkSet(true));
    info.extraMetaData[Key::MeasurementCondition] = process_->GetHeader().meascondition;
  }
  // The two questions about write protection differ in whether cloud rights count. A profile that
  // is locked by such rights alone is protected but not shipped.
  Origin GetOrigin() const override {
    return {.isCopy = process_->IsCloudCache(),
            .hasLocalChanges = HasLocalChanges() || GetState().IsChangedHere(),
            .wasCopy = process_->IsUsedToBeCloud(),
            .isShipped = process_->IsReadOnly(TProc::CloudRights::ignored),
            .isProtected = process_->IsReadOnly(TProc::CloudRights::counted)};
  }
  // Strategies come first, then links. The lists procLinks and products run in parallel, so one
  // index picks a link together with its product. With three links found, the second of them not
  // permanent, two are added.
  std::vector<ObjectUser> GetUsers() const override {
    ProcReferences found;
    GetLibrary()->GetProcFac()->IsProcReferenced(GetName(), &found);
    auto users = UsersOf(ReferencedObjectType::Strategy, found.strategies);
    for (std::size_t i = 0; i < found.procLinks.size(); ++i) {
      // Running jobs have what they need.
      const auto link = GetLibrary()->GetProcLinkFac()->FindProcLink(found.products[i], found.procLinks[i]);
      // A link may be gone by the time it is looked up, so null is passed over like a temporary
      // one.
      if (link && link->IsPermanent())
        users.push_back({ReferencedObjectType::DeviceLink, found.procLinks[i], found.products[i]});
    }
    return users;
  }
  bool Write(std::ostream& out, const std::vector<std::string>&) const override {
    return process_->Export(out, {}) == 0;
  }

 private:
  // Reached through process_, so it can't be asked for after RemoveLocal has let go of that.
  CloudState& GetState() const override { return process_->GetCloudState(); }
  Record GetRecordOfCopy() const override { return process_->GetCloudInfo(); }
  bool IsShipped() const override {
    // Wider than isShipped in GetOrigin: a file at the "r" path is enough, even if the process
    // isn't read-only. A directory there doesn't count.
    return GetOrigin().isShipped || IsExistingNonDirectory(process_->GetFilePath("r"));
  }

  int GetNewestVersion() const override { return kNewestVersion; }
  // A press that follows its inks is sent as it prints now.
  bool Flush() const override {
    // Without the right to edit, or without new inks, the process is merely flushed. Otherwise the
    // inks are saved, and the change is marked only after that has succeeded.
    if (!GetState().MayEdit() || !HasNewInks(*process_)) return process_->Flush();
    return SaveNewInks(*GetLibrary(), GetName()) && GetState().MarkChanged();
  }
  std::optional<std::string> Read() const override {
    // Held from before Load until the export has ended, so no other holder of this lock gets in
    // between.
    const auto loading = GetLibrary()->LockLoading();
    if (process_->Load() != 0) return std::nullopt;
    LargeText content;
    return process_->Export(content, {}) == 0 ? std::optional(std::move(content.Text())) : std::nullopt;
  }
  std::vector<::Cloud::Property> GetProperties(const VersionRecord*) const override {
    const auto inks = process_->GetInkInfo();
    // The type "mon" goes out as "monitor", any other one as it is.
    const std::string& type = process_->GetType();
    return {{"caseSensitiveName", process_->GetName()},
            {"descriptiveName", process_->GetGuiName()},
            {"versionNumber", kFormatVersion},
            {"inkSet", InkSetToName(process_->GetInkSet(true))},
            {"inkList", MakeInkList(*GetLibrary(), inks)},
            {"measurementCondition", NameOrUnknown(process_->GetHeader().meascondition)},
            {"illuminant", IlluminantToCloudName(process_->GetHeader().illum)},
            {"format", process_->IsICCProc() ? "icc" : "vanu"},
            {"profileType", type == "mon" ? "monitor" : type},
            {"isSpectral", process_->IsSpectral()},
            {"numberOfInks", process_->GetNrInks()},
            {"referencedInkBooks", MakeInkBookReferences(*GetLibrary(), inks)}};
  }
  // The data must hold a stream under the content name, as at() throws otherwise. That stream is
  // moved out, so it can't be read from the data a second time.
  Outcome<DownloadResult> Store(TColorObjectDownloadData& data) const override {
    using enum DownloadResult;
    std::istringstream bytes(std::move(data.contentStreams.at(GetContentName())));
    const auto process =
        GetLibrary()->GetProcFac()->MakeProcFromBinaryStream(bytes, GetName(), IfExists::Replace);
    if (!process) return {LocalStoreFailed, "Error creating a profile from the content stream"};
    // Has to come before Save, so that the process carries its record when it is written.
    process->SetCloudInfo(data.metaData);
    if (process->Save(GetName(), Exists()) != 0)
      return {LocalStoreFailed, "Error saving the downloaded profile"};
    // Foreign inks don't make the download fail: the result is still Success, with a text that
    // names them.
    const std::string others = TellOtherInks(*process);
    return {Success, others.empty() ? "" : "It prints with the library's own ink " + others};
  }

  // Copies lie in a folder of their own. The engine that a strategy needs depends on that.
  bool SetCopy(const Record& record) const override {
    // A copy that remains one just gets the new record. Becoming a copy, or ceasing to be one with
    // a null record, moves the files. Strategies that use the profile are then updated, except
    // those that are copies themselves.
    if (GetCopy() && record) return GetState().SetRecord(record);
    if (!process_->Move(record)) return false;
    for (const std::string& strategy : ListStrategiesForProfile(*GetLibrary(), GetName()))
      if (!GetLibrary()->GetCloudStates().Get(strategy, 0, CloudMetaDataObjectKind::Strategy).IsCopy())
        UpdateStrategy(*GetLibrary(), strategy, {});
    return true;
  }
  std::shared_ptr<void> LockFiles() const override {
    const auto& place = process_->GetRegistration();
    return place ? place->Lock() : nullptr;
  }
  bool RemoveLocal() override {
    // The own hold is dropped before the factory removes the profile. No method that reads
    // process_ may follow.
    process_.reset();  // what somebody holds stays
    return GetLibrary()->GetProcFac()->RemoveProc(GetName()) == 0;
  }
  StrategyUpdate GetUpdate(const TDownloadOptions& options) const override {
    return {.recalculatesLink = true, .updatesItems = options.updateAdvancedItems};
  }

  // Null if the library had no such profile at construction. Const methods can still change the
  // process, since only the pointer is const in them.
  std::shared_ptr<TProc> process_;
};

}  // namespace

// Gives an object for an unknown name, too. Store can run on it, as it builds its own process and
// doesn't touch the held one.
std::unique_ptr<SharedObject> MakeSharedProfile(const SharedObject::Library& library, std::string_view name) {
  return std::make_unique<SharedProfile>(library, name, library->GetProcFac()->FindProc(name));
}

}  // namespace TQor::Cloud
