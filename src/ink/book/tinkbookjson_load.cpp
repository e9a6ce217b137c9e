/*
 * Reads the ink and tint documents of a book on demand, keeps them in memory and drops them when
 * their files have changed. LoadInks fills inks_, tints_ and table_, and the file states in
 * lastSeen_ tell whether these are still current. RefreshFromDisk fetches the description through
 * the factory, and SetBookDocument then forgets the loaded inks, so that the next load reads them
 * afresh. Once lock_ is set, SetBookDocument takes nothing more from disk, so Lock has to catch up
 * with the files first.
 */
#include <nlohmann/json.hpp>

#include "ink/book/conversion_tables.h"
#include "ink/book/events.h"
#include "ink/book/ink_entry.h"
#include "ink/book/tinkbookjson.h"
#include "ink/book/tinkbookjsonfactory.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "platform/text/json_getters.h"
#include "platform/text/json_helpers.h"
#include "platform/text/messages.h"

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
  const InkBookFiles files = GetFiles();
  std::shared_ptr<Json> inkDocument, tintDocument;
  std::set<InkBookFiles::Document> damaged;
  const auto isThere = [&](InkBookFiles::Document document) {
    return IsExistingNonDirectory(files.GetPath(document)) ||
           IsExistingNonDirectory(files.GetPath(document, JsonFileKind::Backup));
  };
  // Without the lock the pair is read again until the file states match lastSeen_, so that inks
  // and tints belong together. RefreshFromDisk at the top takes over the newer state for the next
  // round. Under the lock one pass is enough.
  do {
    if (!RefreshFromDisk() || !isThere(inks) || GetVersionNumber() > kNewestVersion) return false;
    // Whoever asks for many inks of a damaged book doesn't wait for each.
    if (Clock::now() < nextTry_) return false;
    damaged.clear();
    // A document counts as damaged when its file can't be used although it or its backup exists;
    // then the backup is tried. With neither there, the result is null and nothing is noted.
    const auto read = [&](InkBookFiles::Document document, const char* key) {
      auto content = files.Read(document);
      if (content && HasEntries(*content, key)) return content;
      if (!isThere(document)) return std::shared_ptr<Json>();
      damaged.insert(document);
      content = files.Read(document, JsonFileKind::Backup);
      return content && HasEntries(*content, key) ? content : nullptr;
    };
    inkDocument = read(inks, kInks);
    tintDocument = read(tints, kTints);
    // Somebody may have saved the book between the two.
  } while (!lock_ && GetFileStates() != lastSeen_);
  damaged_ = std::move(damaged);
  const bool isServed = inkDocument && tintDocument;
  for (const InkBookFiles::Document document : damaged_)
    error_mess_fl(TellDamage(document) +
                  (isServed ? " Its backup serves, which may lack the last change." : ""));
  // The tints may be missing here: the inks are served all the same, and tints_ stays null, at
  // which LoadWhole fails.
  if (inkDocument && InstallInks(std::move(*inkDocument), std::move(tintDocument))) return true;
  nextTry_ = Clock::now() + std::chrono::seconds(1);
  return false;
}

std::string TInkBookJson::TellDamage(InkBookFiles::Document document) const {
  const bool isEnciphered = GetEncryptionType() != TQor::EncryptionType::None;
  return "The file " + Ostrel::ToUTF8String(GetFiles().GetPath(document)) + " of the ink book \"" +
         GetBookName() + "\" cannot be read: it is missing or damaged" +
         (isEnciphered ? ", or was stored with other keys." : ".");
}

// The version comes first because LoadInks fails for it too, without any damage. When no damage
// was noted, the inks file is named.
ChangeOutcome TInkBookJson::RefuseDamaged() const {
  if (GetVersionNumber() > kNewestVersion) return Refuse("was made by a newer program");
  return ChangeOutcome::Refused(TellDamage(damaged_.empty() ? inks : *damaged_.begin()));
}

bool TInkBookJson::LoadWhole() {
  // Somebody may have repaired them.
  if (!tints_) RefreshFromDisk();
  return LoadInks() && tints_;
}

// The document is copied when the first colour has to be added. When there is none, the result is
// inks_ itself, and KeepPrintedColours compares the pointers to see that nothing needs saving. The
// inks must be loaded before.
std::shared_ptr<TInkBookJson::Json> TInkBookJson::TellPrintedColours() const {
  std::shared_ptr<Json> told = inks_;
  for (const auto& [key, entry] : FindConstJsonRefInJson(*inks_, kInks).items()) {
    const InkHandle ink = entry.contains(TQor::InkBook::kPrintedColour) ? nullptr : table_.GetInk(key);
    Json printed = ink ? TQor::InkBook::PrintedColourToJson(*ink) : Json();
    if (printed.is_null()) continue;
    if (told == inks_) told = std::make_shared<Json>(*inks_);
    (*told)[kInks][key][TQor::InkBook::kPrintedColour] = std::move(printed);
  }
  return told;
}

InkHandle TInkBookJson::MakeInk(const Json& entry) const {
  const std::string key = ToLower(TQor::JsonGetOptionalString(entry, "inkName", {}));
  Json tints = tints_ ? FindConstJsonRefInJson(FindConstJsonRefInJson(*tints_, kTints), key) : Json();
  InkHandle ink =
      TQor::InkBook::MakeInk(GetLibrary(), GetBookName(), GetInkBookType(), entry, std::move(tints));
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
  // MakeInk looks up the tints in tints_, so they must be there before the loop.
  tints_ = std::move(tints);
  Json entries = std::exchange(document[kInks], nullptr);
  for (Json& entry : entries) {
    TQor::InkBook::DropFormerPrintedColour(entry);
    InkHandle ink = MakeInk(entry);
    std::string key = ink ? ToLower(ink->GetName()) : std::string();
    // The first of two entries with one name wins: after "Cyan", a later "CYAN" has the key "cyan"
    // as well and is dropped. So is an entry that makes no ink.
    if (!ink || document[kInks].contains(key)) continue;
    const TBookPosition position = PositionFromJson(entry);
    document[kInks][key] = std::move(entry);
    table_.Put(std::move(key), std::move(ink), position);
  }
  inks_ = std::make_shared<Json>(std::move(document));
  return true;
}

// ---- following the files ----

bool TInkBookJson::IsModifiedOnDisk() const { return isStored_ && GetFileStates() != lastSeen_; }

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
  damaged_.clear();
  nextTry_ = {};
}

// Empty documents instead of null pointers let LoadInks and LoadWhole succeed without a look at
// the files.
void TInkBookJson::BecomeNew() {
  Forget();
  isStored_ = false;
  inks_ = std::make_shared<Json>(Json{{kInks, nullptr}});
  tints_ = std::make_shared<Json>(Json{{kTints, nullptr}});
}

// Without its factory the book can't be written any more: Lock and Flush refuse it as closed.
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

ChangeOutcome TInkBookJson::PrepareForEdit() {
  if (ChangeOutcome isOpen = RefuseProtected(); !isOpen) return isOpen;
  Edit edit(*this);
  if (!edit) return edit.GetLock();
  // Somebody else may have protected it meanwhile.
  if (ChangeOutcome isOpen = RefuseProtected(); !isOpen) return isOpen;
  edit.Done();
  return {};
}

std::shared_ptr<FileLock> TInkBookJson::HoldFiles() {
  // The Edit gives lock_ back at the end unless the book was locked before. The result is made
  // before that, so the caller's pointer keeps the files locked, while heldLock_ is just a weak
  // one.
  const Edit edit(*this, {});
  if (edit) heldLock_ = lock_;
  return heldLock_.lock();
}

ChangeOutcome TInkBookJson::RefuseLocked() const {
  return Refuse("cannot be changed now. " + GetFiles().WhyNotLocked());
}

ChangeOutcome TInkBookJson::Lock(std::chrono::milliseconds patience) {
  if (lock_) return {};
  const auto factory = factory_.lock();
  if (!factory) return Refuse("is closed");
  if (!isStored_) return {};  // nobody else knows the book
  lock_ = heldLock_.lock();
  if (lock_) return {};
  const auto lock = GetFiles().Lock(patience);
  if (!lock) return RefuseLocked();
  // What others wrote before is read only now that they can't write any more. The description is read in any
  // case: it may have been read before while somebody had stored the inks, but not yet the page for them.
  auto document = factory->ReadBookDocument(GetBookName(), area_);
  // lock_ must still be empty here, for SetBookDocument ignores its document once it is set. On
  // the refusal below, the local pointer goes out of scope and lets the files go.
  if (document) SetBookDocument(std::move(*document));
  if (GetFileStates() != lastSeen_) return Refuse("has been removed, or has other files by now");
  lock_ = lock;
  return {};
}

// wasLocked_ has to be initialised before Lock runs, so the class must declare it before lock_.
TInkBookJson::Edit::Edit(TInkBookJson& book, std::chrono::milliseconds patience)
    : book_(book), wasLocked_(book.lock_ != nullptr), lock_(book.Lock(patience)) {}

void TInkBookJson::Edit::Done() {
  isDone_ = true;
  book_.GetLibrary()->RaiseChangeNumber();
}

TInkBookJson::Edit::~Edit() {
  // An Edit inside another one leaves the lock to the outer one. After Done the lock stays until
  // Flush has stored the changes.
  if (!wasLocked_ && !isDone_) book_.Unlock();
}
