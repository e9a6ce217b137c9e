/*
 * Works out which strategies and curves still need an object once the record's top object, and
 * what counts as together with it, is set aside. FindOtherUsers starts from the users that the
 * library knows, then takes out the top object, its parts, and copies whose own stored records
 * lead to the same repository node. GetNodeOf supplies that node, so copies are matched by it
 * rather than by their local names. IsUsedByTopObject asks about the top object alone.
 */
#include <algorithm>

#include "curve/tcurvefactory.h"
#include "exchange/version_record.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "strategy/tcoltransf_fac.h"

// Who needs an object of a library, beside the one that is being downloaded again.

namespace TQor {

namespace {

using Record = TReferencedObjectsVersionInfo;
using Key = ReferencedObjectExtraMetaDataKey;
using enum ReferencedObjectType;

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
  // The settings are a reference into the strategy, so the lock is held until the returned list is
  // built.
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
  if (user.type != Strategy && ReferencedObjectTypeToCurveType(user.type) == CurveType::None) return nullptr;
  const auto found = LibraryObject::Find(*library, ReferencedObject::OfType(user.type, user.name).info);
  if (!found || !found->GetOrigin().isCopy) return nullptr;
  return Record::Load(library, user.name, user.type, Branch::w);
}

}  // namespace

// The node of the repository that the object is; an ink is part of its book's.
std::string Record::GetNodeOf(const ReferencedObjectInfo& info) const {
  const bool isInk = info.type == Ink;
  const ReferencedObjectType type = isInk ? ReferencedObjectType::InkBook : info.type;
  const std::string name = isInk ? GetText(info, Key::InkBookName) : info.qorName;
  // AreSameProcess is a second way to match when type or name differ. The first match counts, and
  // none gives an empty string, which FindOtherUsers takes as no node.
  const auto found = std::ranges::find_if(referencedObjects_, [&](const ReferencedObject& object) {
    return (object.info.type == type && EqualsCi(object.info.qorName, name)) ||
           AreSameProcess(object.info, info);
  });
  return found == referencedObjects_.end() ? std::string() : found->info.cloudObjectNodeId;
}

bool Record::IsUsedByTopObject(const ReferencedObjectInfo& info) const {
  const ObjectUser top{topObject_.info.type, topObject_.info.qorName};
  if (top.type != Strategy)
    return library_->GetCurveFactory()->CurveReferences(top.name, ReferencedObjectTypeToCurveType(top.type),
                                                        info.qorName, info.type);
  // A strategy is looked for among the users of the object, while a curve was asked above through
  // the curve factory.
  const auto found = LibraryObject::Find(*library_, info);
  return found &&
         std::ranges::any_of(found->GetUsers(), [&](const ObjectUser& user) { return AreSame(user, top); });
}

std::vector<ObjectUser> Record::FindOtherUsers(const ReferencedObjectInfo& info) const {
  const auto found = LibraryObject::Find(*library_, info);
  if (!found) return {};
  const ObjectUser top{topObject_.info.type, topObject_.info.qorName};
  std::vector<ObjectUser> users = found->GetUsers(), together = WithParts(*library_, top);
  const std::string node = GetNodeOf(info);
  // Two records that both lack the object would give equal empty nodes, and real users would be
  // dropped as if they belonged together. So copies are compared just when the node is known.
  if (!node.empty())
    for (const ObjectUser& user : users)
      if (const auto record = LoadRecordOfCopy(library_, user); record && record->GetNodeOf(info) == node)
        std::ranges::move(WithParts(*library_, user), std::back_inserter(together));
  // Say strategy S is at the top and the users are S, T and a curve C made by the site. S goes
  // because it is in the list itself, T goes when its record gives the same node, and C stays
  // because it has no record to load.
  std::erase_if(users, [&](const ObjectUser& user) {
    const bool isOfSameKind = user.type != Strategy && user.type == top.type;  // those curves don't count
    return isOfSameKind || std::ranges::any_of(together, [&](const auto& one) { return AreSame(one, user); });
  });

  const auto strategy = info.type == DeviceLink ? FindStrategy(*library_, top) : nullptr;
  // This comes after the erasing, so the entry stays in the result even when no other user is
  // left. FindStrategy gives null unless the top object is a strategy.
  if (strategy && strategy->GetSettings().linkPolicy == ColTransfDeviceLinkPolicy::Named)
    users.push_back({None, "hosts"});  // which name it, too
  return users;
}

}  // namespace TQor
