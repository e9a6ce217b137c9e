/*
 * Translates the enumerators of referenced objects to the words that records use, and back. One
 * table of pairs serves types and subtypes in both directions: the ToName functions search it by
 * enumerator, the FromName functions by word, so a single new row makes a kind both writable and
 * readable. The keys of extra metadata go one way, from enumerator to word.
 */
#include "exchange/referenced_object_names.h"

#include "platform/text/pairs.h"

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

// The words do not follow the enumerators: TableLink is written "classic" and OwnInkBook "vanu".
// An enumerator can be renamed freely, but a changed word no longer matches the records that hold
// the former one.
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

}  // namespace

std::string ReferencedObjectTypeToName(ReferencedObjectType type) {
  // Copies the word out of the table, so that the caller owns a string that does not depend on the
  // view.
  return std::string(SecondOf(kTypes, type));
}

std::string ReferencedObjectSubTypeToName(SubType subType) {
  return std::string(SecondOf(kSubTypes, subType));
}

std::string ReferencedObjectExtraMetaDataKeyToName(Key key) { return std::string(SecondOf(kKeys, key)); }

ReferencedObjectType ReferencedObjectTypeFromName(std::string_view name) { return FirstOf(kTypes, name); }

SubType ReferencedObjectSubTypeFromName(std::string_view name) { return FirstOf(kSubTypes, name); }

}  // namespace TQor
