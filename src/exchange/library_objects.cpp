/*
 * Finds the objects of a library that others depend on, and keeps the records about them current
 * by date and content hash. LibraryObject::Find turns the type and name in a record into an
 * object: links and inks by the classes here, the rest by way of the shared objects. LookAt
 * compares the date in the record with that of the object to avoid needless hashing, and otherwise
 * enters hash, date and description anew. LookAtInks relies on the date that LookAt has entered
 * for the book, so it has to come after it.
 */
#include "exchange/library_objects.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <iterator>
#include <sstream>

#include "devicelink/tproc_link_fac.h"
#include "devicelink/tproc_link_registration.h"
#include "exchange/referenced_object.h"
#include "exchange/shared_object.h"
#include "ink/database/tinkdatabase.h"
#include "ink/tpit.h"
#include "inkset/standardinks.h"
#include "library/dependent_strategies.h"
#include "library/tlibrary.h"
#include "platform/text/digests.h"
#include "platform/text/fold.h"
#include "platform/text/pairs.h"
#include "process/tprocfac.h"
#include "strategy/tcoltransf_fac.h"

namespace TQor {

namespace {

using Key = ReferencedObjectExtraMetaDataKey;
using enum ReferencedObjectType;

using Shared = Cloud::ColorObjectType;
// Stands for each type without a row in the table below. No row may contain it, or the way back
// would find a type for it.
constexpr Shared kNotShared = Shared::Screen;  // by libraries
// Searched in both directions, so the order counts: three types lead to Profile, and OutputProfile
// stands first among them because Profile has to lead back to it.
constexpr std::pair<ReferencedObjectType, Shared> kSharedTypes[] = {
    {Strategy, Shared::Strategy},
    {OutputProfile, Shared::Profile},
    {InputProfile, Shared::Profile},
    {TargetProfile, Shared::Profile},
    {ReferencedObjectType::InkBook, Shared::InkBook},
    {DotGainCurve, Shared::DotGainCurve},
    {ReferenceCurve, Shared::ReferenceCurve},
    {CurveStrategy, Shared::CurveStrategy},
    {CalvoraCurveSet, Shared::CalvoraCurveSet}};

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
    // A link without a registration counts as not shipped. One in a read-only place is both
    // shipped and protected.
    const auto& place = link_->GetRegistration();
    const bool isShipped = place && place->IsReadOnly();
    return {.isShipped = isShipped, .isProtected = isShipped};
  }
  std::vector<ObjectUser> GetUsers() const override {
    return UsersOf(Strategy,
                   ListStrategiesForLink(*link_->GetLibrary(), link_->GetProduct(), link_->GetName()));
  }
  // Names of inks mean something for books alone, so a link ignores them.
  bool Write(std::ostream& out, const std::vector<std::string>&) const override {
    return link_->ForBinaryStream(out);
  }

 private:
  const std::shared_ptr<TProcLink> link_;
};

class InkObject final : public LibraryObject {
 public:
  InkObject(std::shared_ptr<TInkDatabase> database, std::string book, InkHandle ink)
      : database_(std::move(database)), book_(std::move(book)), ink_(std::move(ink)) {}

  // This is the date of the whole book: a change to one ink moves the date of its neighbours, too.
  // LookAtInks builds on that.
  std::int64_t GetDate() const override { return database_->GetLastChangeOfBook(book_); }
  std::optional<std::string> GetContentHash() const override { return HashOf(*ink_); }
  // Empty when the ink cannot be written, which IsToldByOtherAs takes for no match.
  std::string TellInks() const override {
    std::ostringstream told;
    return ink_->ToBinaryStream(told, ColourForm::hash) ? std::move(told).str() : std::string();
  }
  void Describe(ReferencedObjectInfo& info) const override {
    info.guiName = database_->GetGUINameOfInk(book_, ink_->GetName());
    info.subType = SubTypeOf(*ink_);
    info.extraMetaData[Key::MeasurementCondition] = ink_->GetDescription().measurementCondition;
    if (const auto lab = ink_->GetValue("lab", {.intent = RenderingIntent::Absolute}))
      info.extraMetaData[Key::Lab] = lab->values;
  }
  Origin GetOrigin() const override {
    // An ink takes its origin from its book. Only the local changes are asked for by ink, so that
    // one changed ink doesn't mark the others.
    Origin origin = Cloud::MakeSharedInkBook(database_->GetJsonBookFactory(), book_)->GetOrigin();
    origin.hasLocalChanges = database_->CachedCloudInkHasLocalChanges(book_, ink_->GetName());
    return origin;
  }
  std::vector<ObjectUser> GetUsers() const override {
    const auto& library = database_->GetLibrary();
    const auto strategies = library->GetColTransfFac();
    auto users = UsersOf(
        Strategy, strategies->ListForInk({book_, ink_->GetName()}, WithProcessInks::whoseColourCounts));
    auto presses = ink_->IsUsedByProcesses();
    // Of the presses that use a standard ink, those stay that the library still finds and that are
    // processes of inks. If A is no such process, B is one and C is gone, B alone is left. For
    // other books all names stay.
    if (IsStandardInkBook(book_))  // others tell by themselves what these print
      std::erase_if(presses, [&](const std::string& name) {
        const auto press = library->GetProcFac()->FindProc(name);
        return !press || !press->IsInkProc();
      });
    std::ranges::move(UsersOf(OutputProfile, presses), std::back_inserter(users));
    return users;
  }

 private:
  const std::shared_ptr<TInkDatabase> database_;
  const std::string book_;
  const InkHandle ink_;
};

}  // namespace

std::string GetText(const ReferencedObjectInfo& info, Key key, std::string_view otherwise) {
  const auto found = info.extraMetaData.find(key);
  // A value of another kind, such as the Lab of an ink, gives null here and counts like a missing
  // one.
  const auto* const text =
      found == info.extraMetaData.end() ? nullptr : std::get_if<std::string>(&found->second);
  return text && !text->empty() ? *text : std::string(otherwise);
}

Cloud::ColorObjectType SharedTypeOf(ReferencedObjectType type) {
  return SecondOf(kSharedTypes, type, kNotShared);
}

ReferencedObjectType ReferencedTypeOf(Cloud::ColorObjectType type) { return FirstOf(kSharedTypes, type); }

std::unique_ptr<LibraryObject> LibraryObject::Find(const TLibrary& library,
                                                   const ReferencedObjectInfo& info) {
  const std::string& name = info.qorName;
  const auto inks = library.GetInkDatabase();
  if (!inks) return nullptr;  // the library is closed
  if (info.type == DeviceLink) {
    auto link = library.GetProcLinkFac()->FindPresentLink(GetText(info, Key::Product, kCachedLinks), name);
    return link ? std::make_unique<LinkObject>(std::move(link)) : nullptr;
  }
  if (info.type == Ink) {
    const std::string book = GetText(info, Key::InkBookName);
    InkHandle ink = inks->NewInkByName(book, name);
    return ink ? std::make_unique<InkObject>(inks, book, std::move(ink)) : nullptr;
  }
  auto object = Cloud::FindSharedObjectAsListed(library, SharedTypeOf(info.type), name);
  // An object may be handed out for a name that has nothing behind it, so Exists decides as well.
  if (!object || !object->Exists()) return nullptr;
  return object;
}

bool LibraryObject::IsToldByOtherAs(std::string_view hash) const {
  // An empty hash can match nothing, so the inks are not written out for it. Objects that tell no
  // inks give an empty text and never match.
  const std::string told = hash.empty() ? std::string() : TellInks();
  // The text is recast for the other default dot gain before it is hashed. Letter case is ignored,
  // as hexadecimal digests may come in either.
  return !told.empty() && EqualsCi(MD5String(TellForOtherDefaultDotGain(told)), hash);
}

namespace {

// Means a missing object or a date that must not be relied on. It equals the -1 that GetDate
// answers by default.
constexpr std::int64_t kUnknown = -1;

// Only positive dates are scaled: 5 becomes 5000, while -1 has to stay kUnknown and not become
// -1000.
std::int64_t InMilliseconds(std::int64_t seconds) { return seconds > 0 ? seconds * 1000 : seconds; }

// Dates of files are whole seconds: what was changed just now can change once more and keep its date.
bool IsSettled(std::int64_t date) {
  using std::chrono::milliseconds;
  constexpr std::int64_t kTwoSeconds = 2000;
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  // With the clock at 10000, a date of 9000 is 1000 away and not settled; at 12001 it is 3001 away
  // and settled. The absolute value treats dates slightly in the future the same way.
  return std::abs(std::chrono::duration_cast<milliseconds>(now).count() - date) > kTwoSeconds;
}

}  // namespace

bool LookAt(const TLibrary& library, ReferencedObject& object) {
  ReferencedObjectInfo& info = object.info;
  std::int64_t& seen = info.localLastModificationDateWhenHashWasCalculated;
  const auto found = LibraryObject::Find(library, info);
  const std::int64_t date = found ? InMilliseconds(found->GetDate()) : kUnknown;
  // Two unknown dates prove nothing, except for an object that is missing now and has no hash on
  // record: it was missing before, too.
  const bool isAsSeen = date == seen && (date != kUnknown || (!found && info.localHash.empty()));
  // Earlier programs took what other libraries tell in their own way for another content.
  if (isAsSeen && (!found || object.IsUnchanged() || !found->IsToldByOtherAs(object.cloudHash))) return false;

  // When the other library's way of telling fits, its hash is taken over as it is, so that
  // localHash then equals cloudHash.
  const auto hash = found ? found->GetContentHashAs(object.cloudHash) : std::nullopt;
  // An ink book has no hash of its own, so lacking one doesn't make it incomplete. For other
  // objects the date stays unknown then, and the next look tries again.
  const bool isComplete = hash || info.type == ReferencedObjectType::InkBook;
  info.localHash = hash.value_or("");
  seen = isComplete && IsSettled(date) ? date : kUnknown;
  // Something differs from the last look, so an earlier finding about the referenced objects no
  // longer holds.
  object.allReferencedObjectsAreUnchanged = false;
  if (found) found->Describe(info);
  return true;
}

bool LookAtInks(const TLibrary& library, ReferencedObject& book) {
  const std::int64_t date = book.info.localLastModificationDateWhenHashWasCalculated;
  bool isAnyNew = false;
  // Inks carry the date of their book. With the book at 7000, an unchanged ink at 7000 is skipped,
  // while one at 5000 is looked at. An unknown date of the book has each ink looked at, and a
  // first change doesn't end the loop, since every record must become current.
  for (ReferencedObject& ink : book.referencedObjects)
    if (date == kUnknown || ink.info.localLastModificationDateWhenHashWasCalculated != date ||
        !ink.IsUnchanged())
      isAnyNew |= LookAt(library, ink);
  return isAnyNew;
}

bool HasContentOf(const TLibrary& library, const ReferencedObject& object) {
  // The inks on record decide for a book, which has no hash to compare. A book with none on record
  // passes.
  if (object.info.type == ReferencedObjectType::InkBook)
    return std::ranges::all_of(object.referencedObjects,
                               [&](const ReferencedObject& ink) { return HasContentOf(library, ink); });
  const auto found = LibraryObject::Find(library, object.info);
  // A hash that cannot be found becomes empty, so it doesn't match a cloudHash that has content.
  return found && EqualsCi(found->GetContentHashAs(object.cloudHash).value_or(""), object.cloudHash);
}

}  // namespace TQor
