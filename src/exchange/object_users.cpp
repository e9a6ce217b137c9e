/*
 * Answers two questions about an object that a strategy or curve refers to: whether that top
 * object uses it, and whether something else does. Both begin with the strategies that the library
 * lists for the object. The second goes on, by type of object, to device links, processes or
 * curves, and leaves out what belongs to the top object itself. The answers are worked out from
 * the library at each call, and names are compared without regard to letter case.
 */
#include "exchange/object_users.h"

#include <algorithm>

#include "curve/tcurvefactory.h"
#include "devicelink/tproc_link_fac.h"
#include "exchange/library_objects.h"
#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "process/tprocfac.h"
#include "strategy/tcoltransf_fac.h"
#include "tqor/tqor_db.h"

namespace TQor {

namespace {

using TopObjectType = TReferencedObjectsVersionInfo::TopObjectType;
using Key = ReferencedObjectExtraMetaDataKey;
using Names = std::vector<std::string>;
using enum ReferencedObjectType;

bool Contains(const Names& names, std::string_view name) {
  return std::ranges::any_of(names, [&](const std::string& each) { return EqualsCi(each, name); });
}

// The name alone is not enough for two types: a device link also needs its product and an ink its
// book, both from the extra metadata. The three curve types that are handled are looked up by file
// name. A reference curve falls to the default, so for it no strategy is ever listed and only
// curves can count as users.
Names ListStrategies(const TLibrary& library, const ReferencedObjectInfo& info) {
  const auto strategies = library.GetColTransfFac();
  const std::string& name = info.qorName;
  switch (info.type) {
    case DeviceLink:
      return strategies->ListForPL(GetText(info, Key::Product, kCachedLinks), name);
    case InputProfile:
    case OutputProfile:
    case TargetProfile:
      return strategies->ListForProfile(name);
    case InkBook:
      return strategies->ListForInkBook(name, WithProcessInks::yes);
    case Ink:
      return strategies->ListForInk({GetText(info, Key::InkBookName), name}, WithProcessInks::yes);
    case DotGainCurve:
    case CalvoraCurveSet:
    case CurveStrategy:
      return strategies->ListForDGC(Mavel::FileNameOf(name, Mavel::kDotGainType));
    default:
      return {};
  }
}

bool IsStrategy(const TopObject& top) { return top.type == TopObjectType::Strategy; }

// Whether nobody but the top object is among them.
bool AreOthers(const Names& strategies, const TopObject& top) {
  // True as soon as one name is not that of the top strategy. For a top strategy "Offset", the
  // list {"offset"} gives false and {"offset", "Proof"} gives true. If the top object is a curve,
  // any listed strategy is another user. An empty list gives false.
  return std::ranges::any_of(
      strategies, [&](const std::string& name) { return !IsStrategy(top) || !EqualsCi(name, top.name); });
}

// What a top strategy has of its own.
struct Parts {
  std::string source, destination, linkProduct, link;
  bool hasNamedLink = false;  // which hosts use by itself, too
};
// Empty for a curve and for a strategy that the library doesn't find. Callers then compare with
// empty names, so no named link or process is taken for the top object's own.
Parts GetParts(const TLibrary& library, const TopObject& top) {
  const auto strategy = IsStrategy(top) ? library.GetColTransfFac()->GetColTransf(top.name) : nullptr;
  if (!strategy) return {};
  // The settings are a reference into the strategy, so the lock must last until their texts are
  // copied into the result. The values there follow the order of the fields in Parts; most are
  // plain strings, and the compiler wouldn't notice a swap.
  const auto lock = strategy->Lock();
  const auto profiles = strategy->GetSrcDstProfileNames().WithDefaults();
  const StrategySettings& settings = strategy->GetSettings();
  return {profiles.source, profiles.destination, settings.linkProduct, settings.linkName,
          settings.linkPolicy == ColTransfDeviceLinkPolicy::Named};
}

// Those of running jobs have what they need.
bool HasOtherLinks(const TLibrary& library, const std::string& process, const Parts& own) {
  ProcReferences users;
  library.GetProcFac()->IsProcReferenced(process, &users);
  for (std::size_t i = 0; i < users.procLinks.size(); ++i) {
    // Links and products are parallel lists, read by the same index. A link is the top object's
    // own only if both match: the same link name under another product is a different link.
    const bool isOwn = EqualsCi(users.procLinks[i], own.link) && EqualsCi(users.products[i], own.linkProduct);
    const auto link = library.GetProcLinkFac()->FindProcLink(users.products[i], users.procLinks[i]);
    if (!isOwn && link && link->IsPermanent()) return true;
  }
  return false;
}

bool HasOtherProcesses(const TLibrary& library, const ReferencedObjectInfo& ink, const Parts& own) {
  const auto found = library.GetInkDatabase()->NewInkByName(GetText(ink, Key::InkBookName), ink.qorName);
  // An ink that the database doesn't find has no other users. With source "A" and destination "B",
  // use by "a" and "B" gives false, and use by "C" as well gives true.
  return found && std::ranges::any_of(found->IsUsedByProcesses(), [&](const std::string& process) {
           return !EqualsCi(process, own.source) && !EqualsCi(process, own.destination);
         });
}

// Curves of the top object's own kind don't count.
bool HasOtherCurves(const TLibrary& library, const ReferencedObjectInfo& curve, const TopObject& top) {
  const auto users = library.GetCurveFactory()->FindReferencingCurves(
      curve.qorName, ReferencedObjectTypeToCurveType(curve.type));
  return std::ranges::any_of(users, [&](const auto& user) {
    return !EqualsCi(user.first, top.name) &&
           TReferencedObjectsVersionInfo::CurveTypeToTopObjectType(user.second) != top.type;
  });
}

}  // namespace

bool IsReferencedByTopObject(const TLibrary& library, const ReferencedObjectInfo& info,
                             const TopObject& top) {
  // For a strategy the search starts at the object and looks for the top name among its users; a
  // curve is asked directly about the one reference.
  if (IsStrategy(top)) return Contains(ListStrategies(library, info), top.name);
  const CurveType type = TReferencedObjectsVersionInfo::TopObjectTypeToCurveType(top.type);
  return library.GetCurveFactory()->CurveReferences(top.name, type, info.qorName, info.type);
}

bool IsInUseElsewhere(const TLibrary& library, const ReferencedObjectInfo& info, const TopObject& top) {
  // Another strategy settles it for every type, and the narrower searches below are spared.
  if (AreOthers(ListStrategies(library, info), top)) return true;
  switch (info.type) {
    case DeviceLink:
      return GetParts(library, top).hasNamedLink;
    case InputProfile:
    case OutputProfile:
    case TargetProfile:
      return HasOtherLinks(library, info.qorName, GetParts(library, top));
    case Ink:
      return HasOtherProcesses(library, info, GetParts(library, top));
    case DotGainCurve:
    case ReferenceCurve:
    case CalvoraCurveSet:
      return HasOtherCurves(library, info, top);
    // Ink books and curve strategies end here: for them the strategies alone decide.
    default:
      return false;
  }
}

}  // namespace TQor
