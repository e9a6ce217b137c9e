#include "tqor/referenced_objects.h"

#include "devicelink/tproc_link.h"
#include "exchange/referenced_object_names.h"
#include "ink/book/tinkbook.h"
#include "platform/text/fold.h"
#include "platform/text/pairs.h"
#include "process/tproc.h"
#include "tqor/ink.h"

using TQor::CurveType;
using TQor::ReferencedObjectType;

namespace TQor {

namespace {

using SubType = ReferencedObjectSubType;
using Key = ReferencedObjectExtraMetaDataKey;

constexpr std::pair<ReferencedObjectType, std::string_view> kTypes[] = {
    {ReferencedObjectType::Strategy, "strategy"},
    {ReferencedObjectType::DeviceLink, "deviceLink"},
    {ReferencedObjectType::InputProfile, "inputProfile"},
    {ReferencedObjectType::OutputProfile, "outputProfile"},
    {ReferencedObjectType::InkBook, "inkBook"},
    {ReferencedObjectType::Ink, "ink"},
    {ReferencedObjectType::DotGainCurve, "dotGainCurve"},
    {ReferencedObjectType::ReferenceCurve, "referenceCurve"},
    {ReferencedObjectType::CalvoraCurveSet, "calvoraCurveSet"},
    {ReferencedObjectType::TargetProfile, "targetProfile"}};

constexpr std::pair<SubType, std::string_view> kSubTypes[] = {
    {SubType::DigitalStrategy, "digital"},
    {SubType::OrlendStrategy, "orlend"},
    {SubType::ProofStrategy, "proof"},
    {SubType::TableLink, "classic"},
    {SubType::MultiChannelLink, "multiChannel"},
    {SubType::UnifiedLink, "unified"},
    {SubType::PressOrProofer, "pressOrProofer"},
    {SubType::Monitor, "monitor"},
    {SubType::OwnInkBook, "vanu"},
    {SubType::ColourLibraryInkBook, "pantoneLive"},
    {SubType::RGBInk, "rgb"},
    {SubType::LabInk, "lab"},
    {SubType::SolidInk, "solid"},
    {SubType::SolidAndSubstrateInk, "solidAndSubstrate"},
    {SubType::SolidAndTintsInk, "solidAndTints"},
    {SubType::SolidTintsAndOverprintsInk, "solidTintsAndOverprints"}};

constexpr std::pair<Key, std::string_view> kKeys[] = {
    {Key::InkSet, "inkSet"},
    {Key::MeasurementCondition, "measurementCondition"},
    {Key::Product, "product"},
    {Key::NumberOfInksInContentStream, "numberOfInksInContentStream"},
    {Key::NumberOfInksInReferencedCloudObject, "numberOfInksInReferencedCloudObject"},
    {Key::InkBookName, "inkBookName"},
    {Key::Lab, "lab"}};

constexpr std::pair<SubType, std::string_view> kProfiles[] = {{SubType::PressOrProofer, "print"},
                                                              {SubType::Monitor, "mon"}};

constexpr std::pair<SubType, ColTransfType> kStrategies[] = {
    {SubType::DigitalStrategy, ColTransfType::Digital},
    {SubType::OrlendStrategy, ColTransfType::Orlend},
    {SubType::ProofStrategy, ColTransfType::Proof}};

constexpr std::pair<SubType, ProcLink::FileType> kLinks[] = {
    {SubType::TableLink, ProcLink::FileType::Table},
    {SubType::MultiChannelLink, ProcLink::FileType::MultiChannel},
    {SubType::UnifiedLink, ProcLink::FileType::Unified}};

constexpr std::pair<SubType, InkBookType> kInkBooks[] = {
    {SubType::OwnInkBook, InkBookType::Local},
    {SubType::OwnInkBook, InkBookType::Cloud},
    {SubType::OwnInkBook, InkBookType::UsedToBeCloud},
    {SubType::ColourLibraryInkBook, InkBookType::ColourLibrary}};

// The first that an ink is.
constexpr std::pair<SubType, bool (*)(std::shared_ptr<TInk>)> kInks[] = {
    {SubType::LabInk, TInk_IsLabInk},
    {SubType::RGBInk, TInk_IsRGBInk},
    {SubType::SolidInk, TInk_IsSingleMeasurementInk},
    {SubType::SolidAndSubstrateInk, TInk_IsSolidAndSubstrateInk},
    {SubType::SolidAndTintsInk, TInk_IsSolidAndTintsInk},
    {SubType::SolidAndTintsInk, TInk_IsPantoneLiveInk},
    {SubType::SolidTintsAndOverprintsInk, TInk_IsProfiledInk}};

}  // namespace

std::string ReferencedObjectTypeToName(ReferencedObjectType type) {
  return std::string(SecondOf(kTypes, type));
}

std::string ReferencedObjectSubTypeToName(SubType subType) {
  return std::string(SecondOf(kSubTypes, subType));
}

std::string ReferencedObjectExtraMetaDataKeyToName(Key key) { return std::string(SecondOf(kKeys, key)); }

ReferencedObjectType ReferencedObjectTypeFromName(std::string_view name) { return FirstOf(kTypes, name); }

SubType ReferencedObjectSubTypeFromName(std::string_view name) { return FirstOf(kSubTypes, name); }

SubType MapProfileToReferencedObjectSubType(std::shared_ptr<TProc> proc) {
  return proc ? FirstOf(kProfiles, JsonHelpers::ToLower(proc->GetType())) : SubType::None;
}

std::string MapReferencedObjectSubTypeToProfileType(SubType subType) {
  return std::string(SecondOf(kProfiles, subType));
}

SubType MapColorStrategyTypeToReferencedObjectSubType(ColTransfType type) {
  return FirstOf(kStrategies, type);
}

ColTransfType MapReferencedObjectSubTypeToColorStrategyType(SubType subType) {
  return SecondOf(kStrategies, subType, ColTransfType::Unknown);
}

SubType MapDeviceLinkToReferencedObjectSubType(std::shared_ptr<TProcLink> link) {
  return link ? FirstOf(kLinks, link->GetFileType()) : SubType::None;
}

ProcLink::FileType MapReferencedObjectSubTypeToProcLinkFileType(SubType subType) {
  return SecondOf(kLinks, subType);
}

SubType MapInkBookToReferencedObjectSubType(std::shared_ptr<TInkBook> book) {
  return book ? FirstOf(kInkBooks, book->GetInkBookType()) : SubType::None;
}

InkBookType MapReferencedObjectSubTypeToInkBookType(SubType subType) {
  return SecondOf(kInkBooks, subType, InkBookType::None);
}

SubType MapInkToReferencedObjectSubType(std::shared_ptr<TInk> ink) {
  for (const auto& [subType, isOne] : kInks)
    if (isOne(ink)) return subType;
  return SubType::None;
}

}  // namespace TQor

namespace {

constexpr std::pair<ReferencedObjectType, CurveType> kCurves[] = {
    {ReferencedObjectType::DotGainCurve, CurveType::DotGain},
    {ReferencedObjectType::ReferenceCurve, CurveType::Reference},
    {ReferencedObjectType::CurveStrategy, CurveType::Strategy},
    {ReferencedObjectType::CalvoraCurveSet, CurveType::CalibrationSet}};

}  // namespace

ReferencedObjectType TQor_CurveTypeToReferencedObjectType(CurveType type) { return FirstOf(kCurves, type); }

CurveType TQor_ReferencedObjectTypeToCurveType(ReferencedObjectType type) {
  return SecondOf(kCurves, type, CurveType::None);
}
