/*
 * Tells which objects differ from their recorded state, where they come from, and who else would
 * be affected if one were replaced. GetReferencedObjectsWithChanges refreshes the hashes and
 * ListChanged reads the result, so the latter is only as fresh as the last refresh. The queries by
 * origin go through Select, which asks the library. FindOtherUsers and LookAtLink go further: they
 * load the records of other copies and compare which repository node or device link those came
 * with.
 */
#include <algorithm>
#include <tuple>

#include "cloud/cloud_metadata.h"
#include "curve/tcurvefactory.h"
#include "exchange/library_objects.h"
#include "exchange/shared_object.h"
#include "exchange/version_record.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "strategy/tcoltransf_fac.h"

// What has changed since it was published or downloaded, and who else needs it.

namespace TQor {

namespace {

using Record = TReferencedObjectsVersionInfo;
using Infos = Record::Infos;
using Key = ReferencedObjectExtraMetaDataKey;
using enum ReferencedObjectType;

// A process is one object to a repository, whatever it is to the strategy.
void Insert(Infos& infos, const ReferencedObjectInfo& info) {
  // Compares with every entry, because the set's own order may tell two infos apart that are the
  // same process.
  const auto isSame = [&](const ReferencedObjectInfo& other) { return AreSameProcess(info, other); };
  if (std::ranges::none_of(infos, isSame)) infos.insert(info);
}

// The repository has other inks of the book than are used of it.
bool HasOtherInks(const ReferencedObject& book) {
  const auto found = book.info.extraMetaData.find(Key::NumberOfInksInContentStream);
  // Null if the entry is missing or holds another type than a 32-bit integer; either way the book
  // does not count as different.
  const auto* const sent =
      found == book.info.extraMetaData.end() ? nullptr : std::get_if<std::int32_t>(&found->second);
  // With 12 sent and 11 in use this is true, with 12 and 12 false. A negative number means that no
  // inks were sent.
  return sent && *sent >= 0 && *sent != std::ssize(book.referencedObjects);
}

// Of those that the library has.
using Fits = std::function<bool(const ReferencedObject& object, const LibraryObject::Origin& origin)>;
// Objects that the library lacks are passed over before fits is asked, so fits can rely on an
// origin.
Infos Select(const TLibrary& library, const std::vector<ReferencedObject>& objects, const Fits& fits) {
  Infos infos;
  for (const ReferencedObject& object : objects)
    if (const auto found = LibraryObject::Find(library, object.info);
        found && fits(object, found->GetOrigin()))
      Insert(infos, object.info);
  return infos;
}

}  // namespace

// Reads the recorded state without looking at the library. A changed ink is listed itself and also
// brings in its book.
Infos Record::ListChanged() const {
  Infos changed;
  if (!topObject_.IsUnchanged()) changed.insert(topObject_.info);
  for (const ReferencedObject& object : referencedObjects_) {
    bool isChanged = !object.IsUnchanged() || HasOtherInks(object);
    for (const ReferencedObject& ink : object.referencedObjects) {
      // Once this flag is set for a book, its inks are no longer judged one by one.
      if (object.allReferencedObjectsAreUnchanged || ink.IsUnchanged()) continue;
      changed.insert(ink.info);
      isChanged = true;
    }
    if (isChanged) changed.insert(object.info);
  }
  return changed;
}

// Does not refresh anything, so call GetReferencedObjectsWithChanges first if the library may have
// changed.
bool Record::HasIntegrityIssues() const { return !ListChanged().empty(); }

// Refreshes the top object, the objects and the inks of books, then lists what differs. With save
// false, the new values stay in memory only.
Infos Record::GetReferencedObjectsWithChanges(bool save) {
  bool isAnyNew = LookAt(*library_, topObject_);
  for (ReferencedObject& object : referencedObjects_) {
    // The operator does not short-circuit, so every object is looked at even after a first new
    // value was found.
    isAnyNew |= LookAt(*library_, object);
    if (object.info.type != ReferencedObjectType::InkBook || object.allReferencedObjectsAreUnchanged)
      continue;
    isAnyNew |= LookAtInks(*library_, object);
    object.allReferencedObjectsAreUnchanged =
        std::ranges::all_of(object.referencedObjects, &ReferencedObject::IsUnchanged);
    // The flag was false on the way in, so true is news that has to be stored.
    isAnyNew |= object.allReferencedObjectsAreUnchanged;
  }
  if (save && isAnyNew) WriteFile();
  return ListChanged();
}

Infos Record::GetCloudReferencedObjectsWithLocalChanges() const {
  return Select(*library_, referencedObjects_, [&](const ReferencedObject& object, const auto& origin) {
    // A changed book counts only if one of the inks recorded for it has changed in the library;
    // changes to its other inks do not matter here.
    return origin.isCopy && origin.hasLocalChanges &&
           (object.info.type != ReferencedObjectType::InkBook ||
            std::ranges::any_of(object.referencedObjects, [&](const ReferencedObject& ink) {
              const auto found = LibraryObject::Find(*library_, ink.info);
              return found && found->GetOrigin().hasLocalChanges;
            }));
  });
}

Infos Record::GetUsedToBeCloudReferencedObjects() const {
  return Select(*library_, referencedObjects_, [](const ReferencedObject& object, const auto& origin) {
    // Curve strategies are left out even if they were copies once.
    return origin.wasCopy && object.info.type != CurveStrategy;
  });
}

Infos Record::GetChangedUsedToBeCloudReferencedObjects() {
  // Refreshes the record and may write the file, so this query is not const, unlike its
  // neighbours.
  const Infos changed = GetReferencedObjectsWithChanges(true);
  Infos infos = GetUsedToBeCloudReferencedObjects();
  std::erase_if(infos, [&](const ReferencedObjectInfo& info) { return !changed.contains(info); });
  return infos;
}

// Lists what the site has of its own. Device links are never listed, and what ships with the
// library is excluded, by a different test for books than for the rest. Former copies come along
// only if asked for.
Infos Record::GetNonCloudReferencedObjects(bool includeUsedToBeCloud) const {
  return Select(*library_, referencedObjects_, [&](const ReferencedObject& object, const auto& origin) {
    const auto type = object.info.type;
    const bool isProtected = type == ReferencedObjectType::InkBook
                                 ? origin.isProtected || origin.isInEveryLibrary
                                 : origin.isShipped;
    return type != DeviceLink && !origin.isCopy && !isProtected && (includeUsedToBeCloud || !origin.wasCopy);
  });
}

std::vector<ReferencedObjectInfo> Record::GetReferencedObjectsInfo(ReferencedObjectType type) const {
  std::vector<ReferencedObjectInfo> infos;
  const auto add = [&](const ReferencedObject& object) {
    if (object.info.type == type) infos.push_back(object.info);
  };
  for (const ReferencedObject& object : referencedObjects_) {
    add(object);
    // Inks are kept inside their books, so asking for Ink collects them from all books. The same
    // name can appear more than once.
    std::ranges::for_each(object.referencedObjects, add);
  }
  return infos;
}

// ---- who needs an object, beside the one that is being downloaded again ----

namespace {

bool AreSame(const ObjectUser& a, const ObjectUser& b) {
  return a.type == b.type && EqualsCi(a.name, b.name) && EqualsCi(a.product, b.product);
}

std::shared_ptr<TColTransf> FindStrategy(const TLibrary& library, const ObjectUser& user) {
  return user.type == Strategy ? library.GetColTransfFac()->GetColTransf(user.name) : nullptr;
}

// With what a strategy has of its own.
std::vector<ObjectUser> WithParts(const TLibrary& library, const ObjectUser& user) {
  const auto strategy = FindStrategy(library, user);
  if (!strategy) return {user};
  // Held until the returned list is built, so that names and settings belong to the same state of
  // the strategy.
  const auto lock = strategy->Lock();
  const auto profiles = strategy->GetSrcDstProfileNames().WithDefaults();
  const StrategySettings& settings = strategy->GetSettings();
  return {user,
          {OutputProfile, profiles.source},
          {OutputProfile, profiles.destination},
          {DeviceLink, settings.linkName, settings.linkProduct}};
}

// The record of a strategy or a curve that is a copy; null for what the site has made itself.
std::shared_ptr<const Record> LoadRecordOfCopy(const std::shared_ptr<TLibrary>& library,
                                               const ObjectUser& user) {
  // Other types are turned away before the library is searched, as only strategies and curves have
  // such records.
  if (user.type != Strategy && ReferencedObjectTypeToCurveType(user.type) == CurveType::None) return nullptr;
  const auto found = LibraryObject::Find(*library, ReferencedObject::OfType(user.type, user.name).info);
  if (!found || !found->GetOrigin().isCopy) return nullptr;
  return Record::Load(library, user.name, user.type, Branch::w);
}

// As another strategy knows the device link that came with that version. Null when that one has none of that
// name, or is of another account. No repository has links of their own.
const ReferencedObject* FindLink(const Record& record, const ReferencedObjectInfo& link,
                                 const Record::Version& version) {
  // Both versions must be known and of the same account. Callers rely on this: a link that was
  // found means that neither version is null. The pointer returned refers into the record, which
  // has to be kept alive meanwhile.
  const auto other = record.GetVersion();
  if (!version || !other || other->accountInfo.accountId != version->accountInfo.accountId) return nullptr;
  const auto& objects = record.GetReferencedObjects();
  const auto found = std::ranges::find_if(objects, [&](const ReferencedObject& object) {
    return object.info.type == DeviceLink && EqualsCi(object.info.qorName, link.qorName) &&
           EqualsCi(GetText(object.info, Key::Product), GetText(link, Key::Product));
  });
  return found == objects.end() ? nullptr : &*found;
}

// Dates of publications are whole seconds. Of those of the same one every site takes the same for the later.
bool IsLater(const TCloudColorObjectMetaData& a, const TCloudColorObjectMetaData& b) {
  // Compares the dates first and the node ids only if those are equal: with 1000 for both, node
  // "b" is later than node "a". The same publication is not later than itself.
  return std::tie(a.lastUploaded, a.nodeId) > std::tie(b.lastUploaded, b.nodeId);
}

// A curve that came along with others changes with them: whoever needs it stands in its place. Colour
// strategies take its course, whatever it aims at.
std::vector<ObjectUser> FindUsers(const TLibrary& library, const LibraryObject& object) {
  std::vector<ObjectUser> users;
  for (const ObjectUser& user : object.GetUsers()) {
    const bool isCurve = ReferencedObjectTypeToCurveType(user.type) != CurveType::None;
    const auto curve =
        isCurve ? LibraryObject::Find(library, ReferencedObject::OfType(user.type, user.name).info) : nullptr;
    // Follows a curve that was a copy up to its own users, by recursion; any other user stands for
    // itself.
    auto through = curve && curve->GetOrigin().wasCopy ? FindUsers(library, *curve) : std::vector{user};
    // A curve that nobody needs is kept as the user, so that it does not vanish from the answer.
    if (through.empty()) through.push_back(user);
    // Strategies reached through a curve are dropped, those that use the object directly stay. If
    // profile P is used by such a curve and the curve only by strategy S, nothing is left; if S
    // uses P itself, S is.
    std::ranges::copy_if(through, std::back_inserter(users),
                         [&](const ObjectUser& each) { return !isCurve || each.type != Strategy; });
  }
  return users;
}

}  // namespace

// Gives the entry that stands for the object in the repository, which for an ink is its book. The
// reference points into the list and is good only until that changes. If nothing is found, an
// empty info comes back, so callers have to check its node id.
const ReferencedObjectInfo& Record::GetWhole(const ReferencedObjectInfo& info) const {
  const bool isInk = info.type == Ink;
  const ReferencedObjectType type = isInk ? ReferencedObjectType::InkBook : info.type;
  const std::string name = isInk ? GetText(info, Key::InkBookName) : info.qorName;
  const auto found = std::ranges::find_if(referencedObjects_, [&](const ReferencedObject& object) {
    return (object.info.type == type && EqualsCi(object.info.qorName, name)) ||
           AreSameProcess(object.info, info);
  });
  // Never destroyed, so references to it stay valid until the program ends.
  static const auto& none = *new ReferencedObjectInfo;
  return found == referencedObjects_.end() ? none : found->info;
}

bool Record::IsUsedByTopObject(const ReferencedObjectInfo& info) const {
  const ObjectUser top{topObject_.info.type, topObject_.info.qorName};
  // Curves are asked through the curve factory, strategies through the list of users of the
  // object.
  if (top.type != Strategy)
    return library_->GetCurveFactory()->CurveReferences(top.name, ReferencedObjectTypeToCurveType(top.type),
                                                        info.qorName, info.type);
  const auto found = LibraryObject::Find(*library_, info);
  return found &&
         std::ranges::any_of(found->GetUsers(), [&](const ObjectUser& user) { return AreSame(user, top); });
}

// A version set on the record goes before the one of the copy in the library. The result can be
// null.
Record::Version Record::GetVersion() const {
  if (version_) return version_;
  const ReferencedObjectInfo& top = topObject_.info;
  const auto local = Cloud::FindSharedObjectAsListed(*library_, SharedTypeOf(top.type), top.qorName);
  return local ? local->GetCopy() : nullptr;
}

// Tells whether the link in the library came with this version, came with a later one or was made
// here.
Record::LinkHere Record::LookAtLink(const ReferencedObjectInfo& info) const {
  using enum LinkHere;
  const auto strategy = FindStrategy(*library_, {topObject_.info.type, topObject_.info.qorName});
  const bool hasOwnLink = strategy && strategy->GetSettings().linkPolicy != ColTransfDeviceLinkPolicy::Named;
  const auto link = LibraryObject::Find(*library_, info);
  const auto version = GetVersion();
  // The answer if no other copy knows the link. It depends on the link policy: anything but Named
  // counts as a link of the strategy's own.
  LinkHere here = hasOwnLink ? asItCame : madeHere;
  for (const ObjectUser& user : link ? link->GetUsers() : std::vector<ObjectUser>()) {
    const auto record = LoadRecordOfCopy(library_, user);
    const auto* const known = record ? FindLink(*record, info, version) : nullptr;
    // The record of another copy says something about the link only if the library still has the
    // content recorded there.
    if (!known || !HasContentOf(*library_, *known)) continue;
    // Neither version can be null here, since FindLink found something. One later version settles
    // the matter: if this one is of 100, a copy of 200 ends the search, while one of 50 only shows
    // that the link came from the repository.
    if (IsLater(*record->GetVersion(), *version)) return cameWithLaterOne;
    here = asItCame;
  }
  return here;
}

// Starts from all who use the object and takes away the top object, the copies that came with the
// same version of it, and the parts of both. What remains would be affected by a replacement
// without getting one itself.
std::vector<ObjectUser> Record::FindOtherUsers(const ReferencedObjectInfo& info) const {
  const auto found = LibraryObject::Find(*library_, info);
  if (!found) return {};
  const ObjectUser top{topObject_.info.type, topObject_.info.qorName};
  std::vector<ObjectUser> users = FindUsers(*library_, *found), together = WithParts(*library_, top);
  // For an ink this is the node of its book.
  const std::string& node = GetWhole(info).cloudObjectNodeId;
  const auto version = info.type == DeviceLink ? GetVersion() : nullptr;
  // Links are compared by name, product and account, other objects by node. An empty node must not
  // match, or two records that both lack one would seem to belong together.
  const auto cameWithIt = [&](const Record& record) {
    return info.type == DeviceLink ? FindLink(record, info, version) != nullptr
                                   : !node.empty() && record.GetWhole(info).cloudObjectNodeId == node;
  };
  // Only users that are copies have a record to compare, so what the site made itself stays among
  // the others, unless it is a part of one that came along.
  for (const ObjectUser& user : users)
    if (const auto record = LoadRecordOfCopy(library_, user); record && cameWithIt(*record))
      std::ranges::move(WithParts(*library_, user), std::back_inserter(together));
  std::erase_if(users, [&](const ObjectUser& user) {
    return std::ranges::any_of(together, [&](const auto& one) { return AreSame(one, user); });
  });
  return users;
}

}  // namespace TQor
