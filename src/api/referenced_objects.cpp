/*
 * Translates between the subtypes of referenced objects and the types of profiles, colour
 * strategies, device links, ink books, inks and curves. Calls that get an object go through
 * SubTypeOfHandle, while calls that get a plain type pass it straight to the mapping function. No
 * state is kept here, so the calls can come in any order.
 */
#include "tqor/referenced_objects.h"

#include "api/exported.h"
#include "curve/tcurvefactory.h"
#include "exchange/referenced_object.h"

namespace TQor {

using SubType = ReferencedObjectSubType;

namespace {

// One template serves the four kinds of handle; the overload of SubTypeOf is chosen by the
// object's type. A null handle gives SubType::None.
template <class Object>
SubType SubTypeOfHandle(const std::shared_ptr<Object>& object) {
  return Exported(object, SubType::None, [](const Object& known) { return SubTypeOf(known); });
}

}  // namespace

SubType MapProfileToReferencedObjectSubType(std::shared_ptr<TProc> proc) { return SubTypeOfHandle(proc); }

std::string MapReferencedObjectSubTypeToProfileType(SubType subType) {
  // Copied into a string of its own, so the host doesn't depend on the storage behind
  // ProcessTypeOf.
  return std::string(ProcessTypeOf(subType));
}

SubType MapColorStrategyTypeToReferencedObjectSubType(ColTransfType type) { return SubTypeOf(type); }

ColTransfType MapReferencedObjectSubTypeToColorStrategyType(SubType subType) {
  return StrategyTypeOf(subType);
}

SubType MapDeviceLinkToReferencedObjectSubType(std::shared_ptr<TProcLink> link) {
  return SubTypeOfHandle(link);
}

ProcLink::FileType MapReferencedObjectSubTypeToProcLinkFileType(SubType subType) {
  return LinkFileTypeOf(subType);
}

SubType MapInkBookToReferencedObjectSubType(std::shared_ptr<TInkBook> book) { return SubTypeOfHandle(book); }

InkBookType MapReferencedObjectSubTypeToInkBookType(SubType subType) { return InkBookTypeOf(subType); }

SubType MapInkToReferencedObjectSubType(std::shared_ptr<TInk> ink) { return SubTypeOfHandle(ink); }

}  // namespace TQor

TQor::ReferencedObjectType TQor_CurveTypeToReferencedObjectType(TQor::CurveType type) {
  return CurveTypeToReferencedObjectType(type);
}

TQor::CurveType TQor_ReferencedObjectTypeToCurveType(TQor::ReferencedObjectType type) {
  return ReferencedObjectTypeToCurveType(type);
}
