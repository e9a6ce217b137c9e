#include "exchange/library_objects.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <iterator>

#include "cloud/cloud_metadata.h"
#include "cloud/cloud_state.h"
#include "curve/tcurvefactory.h"
#include "devicelink/tproc_link_fac.h"
#include "devicelink/tproc_link_registration.h"
#include "exchange/referenced_object.h"
#include "exchange/referenced_object_sub_types.h"
#include "ink/book/tinkbookjson.h"
#include "ink/database/tinkdatabase.h"
#include "inkset/standardinks.h"
#include "library/dependent_strategies.h"
#include "library/tlibrary.h"
#include "process/tprocfac.h"
#include "strategy/tcoltransf_fac.h"

namespace TQor {

namespace {

using Key = ReferencedObjectExtraMetaDataKey;
using Progress = std::function<void(int percent)>;
using Inks = std::vector<std::string>;
using enum ReferencedObjectType;

template <class Object>
std::optional<std::string> HashOf(Object& object) {
  bool failed = false;
  std::string hash = object.GetContentHash(failed);
  return failed ? std::nullopt : std::optional(std::move(hash));
}

std::vector<ObjectUser> UsersOf(ReferencedObjectType type, const std::vector<std::string>& names) {
  std::vector<ObjectUser> users;
  for (const std::string& name : names) users.push_back({type, name});
  return users;
}

void EnterCopy(ReferencedObjectInfo& info, const std::shared_ptr<const TCloudColorObjectMetaData>& record) {
  if (!record || record->nodeId.empty()) return;
  info.cloudObjectVanuCloudAccount = record->accountInfo.accountId;
  info.cloudObjectNodeId = record->nodeId;
  info.cloudObjectStateNr = static_cast<std::int32_t>(record->objectStateNr);
}

class ProcessObject final : public LibraryObject {
 public:
  explicit ProcessObject(std::shared_ptr<TProc> process) : process_(std::move(process)) {}

  std::int64_t GetDate() const override { return process_->GetFileTime(); }
  std::optional<std::string> GetContentHash() const override { return HashOf(*process_); }
  void Describe(ReferencedObjectInfo& info) const override {
    info.subType = SubTypeOf(*process_);
    info.extraMetaData[Key::InkSet] = static_cast<std::int32_t>(process_->GetInkSet(true));
    info.extraMetaData[Key::MeasurementCondition] = process_->GetHeader().meascondition;
    EnterCopy(info, process_->GetCloudInfo());
  }
  Origin GetOrigin() const override {
    const auto record = process_->GetCloudInfo();
    const bool isCopy = process_->IsCloudCache();
    return {.isCopy = isCopy,
            .hasLocalChanges = isCopy && record->HasLocalChanges(),
            .wasCopy = process_->IsUsedToBeCloud(),
            .isShipped = process_->IsReadOnly(TProc::CloudRights::ignored),
            .isProtected = process_->IsReadOnly(TProc::CloudRights::counted)};
  }
  std::vector<ObjectUser> GetUsers() const override {
    const auto& library = process_->GetLibrary();
    ProcReferences found;
    library->GetProcFac()->IsProcReferenced(process_->GetName(), &found);
    auto users = UsersOf(Strategy, found.strategies);
    for (std::size_t i = 0; i < found.procLinks.size(); ++i) {
      // Running jobs have what they need.
      const auto link = library->GetProcLinkFac()->FindProcLink(found.products[i], found.procLinks[i]);
      if (link && link->IsPermanent()) users.push_back({DeviceLink, found.procLinks[i], found.products[i]});
    }
    return users;
  }
  bool Write(std::ostream& out, const Inks&, const Progress& progress) const override {
    return process_->Export(out, {}, progress) == 0;
  }

 private:
  const std::shared_ptr<TProc> process_;
};

class LinkObject final : public LibraryObject {
 public:
  explicit LinkObject(std::shared_ptr<TProcLink> link) : link_(std::move(link)) {}

  std::int64_t GetDate() const override { return link_->GetFileTime(); }
  std::optional<std::string> GetContentHash() const override { return HashOf(*link_); }
  void Describe(ReferencedObjectInfo& info) const override {
    info.subType = SubTypeOf(*link_);
    info.extraMetaData[Key::Product] = link_->GetProduct();
  }
  Origin GetOrigin() const override {
    const auto& place = link_->GetRegistration();
    const bool isShipped = place && place->IsReadOnly();
    return {.isShipped = isShipped, .isProtected = isShipped};
  }
  std::vector<ObjectUser> GetUsers() const override {
    return UsersOf(Strategy,
                   ListStrategiesForLink(*link_->GetLibrary(), link_->GetProduct(), link_->GetName()));
  }
  bool Write(std::ostream& out, const Inks&, const Progress&) const override {
    return link_->ForBinaryStream(out);
  }

 private:
  const std::shared_ptr<TProcLink> link_;
};

class BookObject final : public LibraryObject {
 public:
  BookObject(std::shared_ptr<TInkDatabase> database, std::string book)
      : database_(std::move(database)), book_(std::move(book)) {}

  std::int64_t GetDate() const override { return database_->GetLastChangeOfBook(book_); }
  void Describe(ReferencedObjectInfo& info) const override {
    const auto lock = database_->Lock();
    const auto book = database_->GetBook(book_);
    info.subType = book ? SubTypeOf(*book) : ReferencedObjectSubType::None;
    if (!book || book->GetInkBookType() != InkBookType::Cloud) return;
    info.extraMetaData[Key::NumberOfInksInReferencedCloudObject] = book->GetNumberOfInks();
    if (const auto shared = std::dynamic_pointer_cast<TInkBookJson>(book))
      EnterCopy(info, shared->GetCloudMetaData());
  }
  Origin GetOrigin() const override {
    const auto lock = database_->Lock();
    const auto book = database_->GetBook(book_);
    if (!book) return {};
    const InkBookType type = book->GetInkBookType();
    return {.isCopy = type == InkBookType::Cloud || type == InkBookType::ColourLibrary,
            .hasLocalChanges = database_->CachedCloudBookHasLocalChanges(book_),
            .wasCopy = type == InkBookType::UsedToBeCloud,
            .isShipped = book->IsInReadArea(),
            .isProtected = book->IsWriteProtected() || IsStandardInkBook(book_)};  // every library has those
  }
  std::vector<ObjectUser> GetUsers() const override {
    const auto strategies = database_->GetLibrary()->GetColTransfFac();
    return UsersOf(Strategy, strategies->ListForInkBook(book_, WithProcessInks::yes));
  }
  bool Write(std::ostream& out, const Inks& inks, const Progress& progress) const override {
    return database_->ExportBookToStream(book_, out, progress, inks);
  }

 private:
  const std::shared_ptr<TInkDatabase> database_;
  const std::string book_;
};

class InkObject final : public LibraryObject {
 public:
  InkObject(std::shared_ptr<TInkDatabase> database, std::string book, InkHandle ink)
      : database_(std::move(database)), book_(std::move(book)), ink_(std::move(ink)) {}

  std::int64_t GetDate() const override { return database_->GetLastChangeOfBook(book_); }
  std::optional<std::string> GetContentHash() const override { return HashOf(*ink_); }
  void Describe(ReferencedObjectInfo& info) const override {
    info.subType = SubTypeOf(*ink_);
    info.extraMetaData[Key::MeasurementCondition] = ink_->GetDescription().measurementCondition;
    if (const auto lab = ink_->GetValue("lab", {.intent = RenderingIntent::Absolute}))
      info.extraMetaData[Key::Lab] = lab->values;
  }
  Origin GetOrigin() const override {
    Origin origin = BookObject(database_, book_).GetOrigin();
    origin.hasLocalChanges = database_->CachedCloudInkHasLocalChanges(book_, ink_->GetName());
    return origin;
  }
  std::vector<ObjectUser> GetUsers() const override {
    const auto strategies = database_->GetLibrary()->GetColTransfFac();
    auto users = UsersOf(Strategy, strategies->ListForInk({book_, ink_->GetName()}, WithProcessInks::yes));
    std::ranges::move(UsersOf(OutputProfile, ink_->IsUsedByProcesses()), std::back_inserter(users));
    return users;
  }

 private:
  const std::shared_ptr<TInkDatabase> database_;
  const std::string book_;
  const InkHandle ink_;
};

class CurveObject final : public LibraryObject {
 public:
  explicit CurveObject(std::shared_ptr<TCurve> curve) : curve_(std::move(curve)) {}

  void Describe(ReferencedObjectInfo& info) const override {
    EnterCopy(info, curve_->GetCloudState().GetRecord());
  }
  std::int64_t GetDate() const override { return curve_->GetModifiedDate(); }
  std::optional<std::string> GetContentHash() const override { return HashOf(*curve_); }
  Origin GetOrigin() const override {
    CloudState& state = curve_->GetCloudState();
    return {.isCopy = state.IsCopy(),
            .hasLocalChanges = state.HasLocalChanges(),
            .wasCopy = curve_->IsUsedToBeCloud(),
            .isProtected = !state.MayEdit()};
  }
  std::vector<ObjectUser> GetUsers() const override {
    const auto& library = curve_->GetLibrary();
    const std::string &name = curve_->GetName(), file = Mavel::FileNameOf(name, Mavel::kDotGainType);
    const CurveType type = curve_->GetType();
    std::vector<ObjectUser> users;
    if (type != CurveType::Reference) users = UsersOf(Strategy, ListStrategiesForCurve(*library, file));
    for (const auto& [user, kind] : library->GetCurveFactory()->FindReferencingCurves(name, type))
      users.push_back({CurveTypeToReferencedObjectType(kind), user});
    return users;
  }
  bool Write(std::ostream& out, const Inks&, const Progress&) const override {
    return curve_->WriteResourceContent(out);
  }

 private:
  const std::shared_ptr<TCurve> curve_;
};

// As it is stored, whatever a host does with it meanwhile.
class StrategyObject final : public LibraryObject {
 public:
  StrategyObject(std::shared_ptr<TColTransfFac> strategies, std::string name)
      : strategies_(std::move(strategies)), name_(std::move(name)) {}

  std::int64_t GetDate() const override { return strategies_->GetLastModificationDate(name_); }
  std::optional<std::string> GetContentHash() const override {
    const std::string hash = strategies_->GetContentHash(name_);
    return hash.empty() ? std::nullopt : std::optional(hash);
  }
  void Describe(ReferencedObjectInfo& info) const override {
    info.subType = SubTypeOf(strategies_->GetType(name_));
  }

 private:
  const std::shared_ptr<TColTransfFac> strategies_;
  const std::string name_;
};

template <class Object, class Found>
std::unique_ptr<LibraryObject> Make(Found found) {
  return found ? std::make_unique<Object>(std::move(found)) : nullptr;
}

}  // namespace

std::string GetText(const ReferencedObjectInfo& info, Key key, std::string_view otherwise) {
  const auto found = info.extraMetaData.find(key);
  const auto* const text =
      found == info.extraMetaData.end() ? nullptr : std::get_if<std::string>(&found->second);
  return text && !text->empty() ? *text : std::string(otherwise);
}

std::unique_ptr<LibraryObject> LibraryObject::Find(const TLibrary& library,
                                                   const ReferencedObjectInfo& info) {
  const std::string& name = info.qorName;
  const auto inks = library.GetInkDatabase();
  if (!inks) return nullptr;  // the library is closed
  switch (info.type) {
    case InputProfile:
    case OutputProfile:
    case TargetProfile:
      return Make<ProcessObject>(library.GetProcFac()->FindProc(name));
    case DeviceLink:
      return Make<LinkObject>(
          library.GetProcLinkFac()->FindProcLink(GetText(info, Key::Product, kCachedLinks), name));
    case ReferencedObjectType::InkBook:
      return inks->ResolveBookName(name) ? std::make_unique<BookObject>(inks, name) : nullptr;
    case Ink: {
      const std::string book = GetText(info, Key::InkBookName);
      InkHandle ink = inks->NewInkByName(book, name);
      return ink ? std::make_unique<InkObject>(inks, book, std::move(ink)) : nullptr;
    }
    case DotGainCurve:
    case ReferenceCurve:
    case CurveStrategy:
    case CalvoraCurveSet:
      return Make<CurveObject>(
          library.GetCurveFactory()->GetCurve(name, ReferencedObjectTypeToCurveType(info.type)));
    case Strategy: {
      const auto strategies = library.GetColTransfFac();
      return strategies->GetLastModificationDate(name) >= 0
                 ? std::make_unique<StrategyObject>(strategies, name)
                 : nullptr;
    }
    default:
      return nullptr;
  }
}

namespace {

constexpr std::int64_t kUnknown = -1;

std::int64_t InMilliseconds(std::int64_t seconds) { return seconds > 0 ? seconds * 1000 : seconds; }

// Dates of files are whole seconds: what was changed just now can change once more and keep its date.
bool IsSettled(std::int64_t date) {
  using std::chrono::milliseconds;
  constexpr std::int64_t kTwoSeconds = 2000;
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  return std::abs(std::chrono::duration_cast<milliseconds>(now).count() - date) > kTwoSeconds;
}

}  // namespace

bool LookAt(const TLibrary& library, ReferencedObject& object) {
  ReferencedObjectInfo& info = object.info;
  std::int64_t& seen = info.localLastModificationDateWhenHashWasCalculated;
  const auto found = LibraryObject::Find(library, info);
  const std::int64_t date = found ? InMilliseconds(found->GetDate()) : kUnknown;
  const bool isAsSeen = date == seen && (date != kUnknown || (!found && info.localHash.empty()));
  if (isAsSeen) return false;

  const auto hash = found ? found->GetContentHash() : std::nullopt;
  const bool isComplete = hash || info.type == ReferencedObjectType::InkBook;
  info.localHash = hash.value_or("");
  seen = isComplete && IsSettled(date) ? date : kUnknown;
  object.allReferencedObjectsAreUnchanged = false;
  if (found) found->Describe(info);
  return true;
}

bool LookAtInks(const TLibrary& library, ReferencedObject& book) {
  const std::int64_t date = book.info.localLastModificationDateWhenHashWasCalculated;
  bool isAnyNew = false;
  for (ReferencedObject& ink : book.referencedObjects)
    if (date == kUnknown || ink.info.localLastModificationDateWhenHashWasCalculated != date)
      isAnyNew |= LookAt(library, ink);
  return isAnyNew;
}

}  // namespace TQor
