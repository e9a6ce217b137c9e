#include <nlohmann/json.hpp>

#include "cloud/cloud_metadata.h"
#include "ink/book/conversion_tables.h"
#include "ink/book/events.h"
#include "ink/book/ink_entry.h"
#include "ink/book/tinkbookjson.h"
#include "ink/book/tinkbookjsonfactory.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "platform/text/json_getters.h"
#include "platform/text/json_helpers.h"

// Reading the documents of a book, and following their files.

using JsonHelpers::FindConstJsonRefInJson;
using JsonHelpers::ToLower;
using TQor::InkBook::PositionFromJson;
using enum InkBookFiles::Document;

namespace {

// Of ink names; null for none.
bool HasEntries(const nlohmann::json& document, const char* key) {
  const nlohmann::json& entries = FindConstJsonRefInJson(document, key);
  return document.is_object() && (entries.is_object() || entries.is_null());
}

}  // namespace

InkBookFiles TInkBookJson::GetFiles() const {
  return {GetLibrary(), GetBookName(), area_, GetEncryptionType()};
}

TInkBookJson::FileStates TInkBookJson::GetFileStates() const {
  const InkBookFiles files = GetFiles();
  return {GetFileState(files.GetPath(inks)), GetFileState(files.GetPath(tints))};
}

// ---- reading ----

bool TInkBookJson::LoadInks() {
  using Clock = std::chrono::steady_clock;
  if (inks_) return true;
  if (!RefreshFromDisk() || !lastSeen_.inks || GetVersionNumber() > kNewestVersion) return false;
  // Whoever asks for many inks of a damaged book doesn't wait for each.
  if (Clock::now() < nextTry_) return false;
  const auto document = GetFiles().Read(inks);
  if (document && InstallInks(std::move(*document))) return true;
  nextTry_ = Clock::now() + std::chrono::seconds(1);
  return false;
}

bool TInkBookJson::LoadTintsAndOverprints() {
  if (tints_) return true;
  // Whoever has saved the book since its inks were read here kept the tints that belong to them.
  const InkBookFiles files = GetFiles();
  const bool areFormer = lastSeen_.tints && GetFileState(files.GetPath(tints)) != lastSeen_.tints &&
                         GetFileState(files.GetPath(tints, JsonFileKind::Backup)) == lastSeen_.tints;
  auto document = files.Read(tints, areFormer ? JsonFileKind::Backup : JsonFileKind::Current);
  if (!document || !HasEntries(*document, kTints)) return false;
  tints_ = std::move(document);
  return true;
}

bool TInkBookJson::LoadWhole() {
  if (!tints_) RefreshFromDisk();
  return LoadInks() && LoadTintsAndOverprints();
}

std::shared_ptr<const TRealInk> TInkBookJson::LoadInkTints(std::string_view key) {
  if (!LoadInks() || !LoadTintsAndOverprints()) return nullptr;
  const std::string name(key);
  return TQor::InkBook::ReadInkTints(FindConstJsonRefInJson(FindConstJsonRefInJson(*inks_, kInks), name),
                                     FindConstJsonRefInJson(FindConstJsonRefInJson(*tints_, kTints), name));
}

InkHandle TInkBookJson::MakeInk(const Json& entry) {
  const std::string key = ToLower(TQor::JsonGetOptionalString(entry, "inkName", {}));
  InkHandle ink = TQor::InkBook::MakeInk(GetLibrary(), GetBookName(), GetInkBookType(), entry,
                                         [book = weak_from_this(), key] {
                                           const auto open = book.lock();
                                           return open ? open->LoadInkTints(key) : nullptr;
                                         });
  // Only books that were older ones once tell it.
  std::string technique = TQor::JsonGetOptionalString(*book_, "printingTechnique", {});
  if (!ink || technique.empty()) return ink;
  TInk::Description description = ink->GetDescription();
  description.printingTechnique = std::move(technique);
  return ink->WithDescription(std::move(description));
}

bool TInkBookJson::InstallInks(Json document, std::shared_ptr<Json> tints) {
  if (!HasEntries(document, kInks) || (tints && !HasEntries(*tints, kTints))) return false;
  table_.Clear(GetDimensions());
  Json entries = std::exchange(document[kInks], nullptr);
  for (Json& entry : entries) {
    InkHandle ink = MakeInk(entry);
    std::string key = ink ? ToLower(ink->GetName()) : std::string();
    if (!ink || document[kInks].contains(key)) continue;
    const TBookPosition position = PositionFromJson(entry);
    document[kInks][key] = std::move(entry);
    table_.Put(std::move(key), std::move(ink), position);
  }
  inks_ = std::make_shared<Json>(std::move(document));
  tints_ = std::move(tints);
  return true;
}

// ---- following the files ----

bool TInkBookJson::IsModifiedOnDisk() const {
  return isStored_ && area_ != 1 && GetFileStates() != lastSeen_;
}

bool TInkBookJson::RefreshFromDisk() {
  if (GetFileStates() == lastSeen_) return true;
  const auto factory = factory_.lock();
  auto document = factory ? factory->ReadBookDocument(GetBookName(), area_) : std::nullopt;
  if (!document) return false;
  SetBookDocument(std::move(*document));
  return true;
}

void TInkBookJson::SetBookDocument(Json bookDocument) {
  if (lock_ || !isStored_ || (bookDocument == *book_ && GetFileStates() == lastSeen_)) return;
  Forget();
  *book_ = std::move(bookDocument);
  // Before anything is read: what changes meanwhile is read again the next time.
  lastSeen_ = GetFileStates();
  GetLibrary()->RaiseChangeNumber();
}

void TInkBookJson::Forget() {
  table_.Clear(GetDimensions());
  inks_.reset();
  tints_.reset();
  conversionTables_.reset();
  nextTry_ = {};
}

void TInkBookJson::BecomeNew() {
  Forget();
  isStored_ = false;
  inks_ = std::make_shared<Json>(Json{{kInks, nullptr}});
  tints_ = std::make_shared<Json>(Json{{kTints, nullptr}});
}

void TInkBookJson::Detach() {
  BecomeNew();
  changed_ = {};
  factory_.reset();
  Unlock();
}

// ---- locking ----

bool TInkBookJson::IsLockedFromOutside() const {
  return isStored_ && !lock_ && heldLock_.expired() && GetFiles().IsLocked();
}

bool TInkBookJson::PrepareForEdit() {
  if (IsWriteProtected()) return false;
  Edit edit(*this);
  if (!edit || IsWriteProtected()) return false;  // somebody else may have protected it meanwhile
  edit.Done();
  return true;
}

bool TInkBookJson::Lock(std::chrono::milliseconds patience) {
  if (lock_) return true;
  const auto factory = factory_.lock();
  if (!factory) return false;
  if (!isStored_) return true;  // nobody else knows the book
  lock_ = heldLock_.lock();
  if (lock_) return true;
  const auto lock = GetFiles().Lock(patience);
  if (!lock) return false;
  // What others wrote before is read only now that they can't write any more. The description is read in any
  // case: it may have been read before while somebody had stored the inks, but not yet the page for them.
  auto document = factory->ReadBookDocument(GetBookName(), area_);
  if (document) SetBookDocument(std::move(*document));
  if (GetFileStates() != lastSeen_) return false;
  lock_ = lock;
  return true;
}

TInkBookJson::Edit::Edit(TInkBookJson& book, std::chrono::milliseconds patience)
    : book_(book), wasLocked_(book.lock_ != nullptr), isLocked_(book.Lock(patience)) {}

void TInkBookJson::Edit::Done() {
  isDone_ = true;
  book_.GetLibrary()->RaiseChangeNumber();
}

TInkBookJson::Edit::~Edit() {
  if (!wasLocked_ && !isDone_) book_.Unlock();
}
