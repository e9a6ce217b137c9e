/*
 * Converts records of referenced objects to and from JSON, and maps the variants of those objects
 * to the kinds that the library's own classes use. The tables of pairs are read in both
 * directions, so one table serves writing and reading. Members go through shared visitors for the
 * same reason: writing passes a function that stores them, reading one that fills them. Reading
 * first makes an object of the right type with its unknown values, then replaces those that the
 * document has. Books carry their inks as nested records, which are converted by recursion.
 */
#include "exchange/referenced_object.h"

#include <nlohmann/json.hpp>
#include <utility>

#include "devicelink/tproc_link.h"
#include "ink/book/tinkbook.h"
#include "ink/tink.h"
#include "platform/text/fold.h"
#include "platform/text/json_getters.h"
#include "platform/text/json_helpers.h"
#include "platform/text/pairs.h"
#include "process/tproc.h"

using nlohmann::json;

namespace TQor {

namespace {

using Key = ReferencedObjectExtraMetaDataKey;
using Value = ReferencedObjectExtraMetaDataValue;
using SubType = ReferencedObjectSubType;
using enum ReferencedObjectType;

// These texts are stored in records. If one is changed, records with the old text read back as no
// known type and are dropped.
constexpr std::pair<ReferencedObjectType, std::string_view> kTypes[] = {{Strategy, "strategy"},
                                                                        {DeviceLink, "deviceLink"},
                                                                        {InputProfile, "inputProfile"},
                                                                        {OutputProfile, "outputProfile"},
                                                                        {InkBook, "inkBook"},
                                                                        {Ink, "ink"},
                                                                        {DotGainCurve, "dotGainCurve"},
                                                                        {ReferenceCurve, "referenceCurve"},
                                                                        {CalvoraCurveSet, "calvoraCurveSet"},
                                                                        {TargetProfile, "targetProfile"}};

// The variants of all types share this table, so a text must not occur twice, even for different
// types of object; reading it back would be ambiguous.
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

// Variants, by the kinds of the objects themselves.
constexpr std::pair<SubType, std::string_view> kProcesses[] = {{SubType::PressOrProofer, "print"},
                                                               {SubType::Monitor, "mon"}};

constexpr std::pair<SubType, ColTransfType> kStrategies[] = {
    {SubType::DigitalStrategy, ColTransfType::Digital},
    {SubType::OrlendStrategy, ColTransfType::Orlend},
    {SubType::ProofStrategy, ColTransfType::Proof}};

constexpr std::pair<SubType, ProcLink::FileType> kLinks[] = {
    {SubType::TableLink, ProcLink::FileType::Table},
    {SubType::MultiChannelLink, ProcLink::FileType::MultiChannel},
    {SubType::UnifiedLink, ProcLink::FileType::Unified}};

// Three kinds of book become the same variant, so the way back from it can't tell which of the
// three it was.
constexpr std::pair<SubType, InkBookType> kInkBooks[] = {
    {SubType::OwnInkBook, InkBookType::Local},
    {SubType::OwnInkBook, InkBookType::Cloud},
    {SubType::OwnInkBook, InkBookType::UsedToBeCloud},
    {SubType::ColourLibraryInkBook, InkBookType::ColourLibrary}};

// The first that an ink is.
constexpr std::pair<SubType, bool (TInk::*)() const> kInks[] = {
    {SubType::LabInk, &TInk::IsLabInk},
    {SubType::RGBInk, &TInk::IsRGBInk},
    {SubType::SolidInk, &TInk::IsSingleMeasurementInk},
    {SubType::SolidAndSubstrateInk, &TInk::IsSolidAndSubstrateInk},
    {SubType::SolidAndTintsInk, &TInk::IsSolidAndTintsInk},
    {SubType::SolidAndTintsInk, &TInk::IsOfColourLibrary},
    {SubType::SolidTintsAndOverprintsInk, &TInk::IsRealInk}};

// The name of the book has a key here but is not among the extra metadata listed for an ink below,
// so it isn't written; reading takes it from the enclosing book.
constexpr std::pair<Key, std::string_view> kKeys[] = {
    {Key::InkSet, "inkSet"},
    {Key::MeasurementCondition, "measurementCondition"},
    {Key::Product, "product"},
    {Key::NumberOfInksInContentStream, "numberOfInksInContentStream"},
    {Key::NumberOfInksInReferencedCloudObject, "numberOfInksInReferencedCloudObject"},
    {Key::InkBookName, "inkBookName"},
    {Key::Lab, "lab"}};

constexpr const char *kExtraMetaData = "extraMetaData", *kReferencedObjects = "referencedObjects";

// What is also told of objects of that type, with the values that stand for unknown.
std::map<Key, Value> ExtraMetaDataOf(ReferencedObjectType type) {
  // This decides two things: which keys are written and read for a type, and which kind of value
  // each one holds. The -1 makes a number, the empty string a text and the empty vector a list of
  // numbers. A new key needs an entry here and a name in the table of keys.
  switch (type) {
    case InputProfile:
    case OutputProfile:
    case TargetProfile:
      return {{Key::InkSet, -1}, {Key::MeasurementCondition, std::string()}};
    case DeviceLink:
      return {{Key::Product, std::string()}};
    case InkBook:
      return {{Key::NumberOfInksInContentStream, -1}, {Key::NumberOfInksInReferencedCloudObject, -1}};
    case Ink:
      return {{Key::Lab, std::vector<double>()}, {Key::MeasurementCondition, std::string()}};
    default:
      return {};
  }
}

bool IsProfile(ReferencedObjectType type) {
  return type == InputProfile || type == OutputProfile || type == TargetProfile;
}

bool HasContentStream(ReferencedObjectType type) { return type != None && type != Strategy && type != Ink; }

// Show `visit` each member and its key in the file.
template <class Object, class Visit>
void VisitMembers(Object& object, Visit visit) {
  // Both directions use this list, so a member that is added here is written and read under the
  // same key.
  auto& info = object.info;
  visit("qorName", info.qorName);
  visit("guiName", info.guiName);
  visit("cloudHash", object.cloudHash);
  visit("cloudLastModificationDate", object.cloudLastModificationDate);
  // The type must be set before the visit, or the content stream and the cloud object are passed
  // over.
  if (!HasContentStream(info.type)) return;
  visit("contentStreamId", info.contentStreamId);
  visit("contentStreamStateNr", info.contentStreamStateNr);
  visit("contentStreamLastModificationDate", info.contentStreamLastModificationDate);
  visit("cloudObjectVanuCloudAccount", info.cloudObjectVanuCloudAccount);
  visit("cloudObjectNodeId", info.cloudObjectNodeId);
  visit("cloudObjectStateNr", info.cloudObjectStateNr);
  visit("cloudObjectDate", object.cloudObjectDate);
}

template <class Object, class Visit>
void VisitLocalMembers(Object& object, Visit visit) {
  // Kept apart from the other members because writing for a repository must leave these out.
  visit("localHash", object.info.localHash);
  visit("localLastModificationDateWhenHashWasCalculated",
        object.info.localLastModificationDateWhenHashWasCalculated);
}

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

bool AreSameProcess(const ReferencedObjectInfo& a, const ReferencedObjectInfo& b) {
  // An input profile "Press" and an output profile "press" are the same process; two device links
  // of one name are not, as neither is a profile.
  return IsProfile(a.type) && IsProfile(b.type) && EqualsCi(a.qorName, b.qorName);
}

ReferencedObject ReferencedObject::OfType(ReferencedObjectType type, std::string_view name) {
  ReferencedObject object;
  object.info.type = type;
  object.info.qorName = object.info.guiName = name;
  // Every key of the type is present from the start, which lets reading go through this map to
  // find what to look for.
  object.info.extraMetaData = ExtraMetaDataOf(type);
  return object;
}

// Two empty hashes are equal as well, so an object without either counts as unchanged.
bool ReferencedObject::IsUnchanged() const { return EqualsCi(cloudHash, info.localHash); }

void ReferencedObject::SetCloudStateFromLocalState() {
  cloudHash = info.localHash;
  // The date goes with the hash: it tells when the local object had the content that is now taken
  // as the cloud's.
  cloudLastModificationDate = info.localLastModificationDateWhenHashWasCalculated;
  for (ReferencedObject& object : referencedObjects) object.SetCloudStateFromLocalState();
}

json ReferencedObject::ToJson(For reader) const {
  json document = {{"type", ReferencedObjectTypeToName(info.type)},
                   {"subType", ReferencedObjectSubTypeToName(info.subType)}};
  const auto write = [&document](const char* key, const auto& member) { document[key] = member; };
  VisitMembers(*this, write);
  if (reader == For::library) {
    VisitLocalMembers(*this, write);
    // Written only when true; without it, reading keeps the default, false.
    if (allReferencedObjectsAreUnchanged) document["allReferencedObjectsAreUnchanged"] = true;
  }
  // The keys of the type lead, not those the object has: a missing one is written with its unknown
  // value, and one that doesn't belong to the type is left out. An ink without a colour thus still
  // gets an empty list under "lab".
  for (const auto& [key, unknown] : ExtraMetaDataOf(info.type)) {
    const auto found = info.extraMetaData.find(key);
    std::visit([&, name = ReferencedObjectExtraMetaDataKeyToName(key)](
                   const auto& value) { document[kExtraMetaData][name] = value; },
               found == info.extraMetaData.end() ? unknown : found->second);
  }
  // The first push turns the absent member into an array; an object without inks gets no such
  // member.
  for (const ReferencedObject& object : referencedObjects)
    document[kReferencedObjects].push_back(object.ToJson(reader));
  return document;
}

std::optional<ReferencedObject> ReferencedObject::FromJson(const json& document) {
  const auto type = ReferencedObjectTypeFromName(JsonGetOptionalString(document, "type", {}));
  // Strategies can be written but are not read back. The same holds for nested records, as each
  // goes through this function.
  if (type == None || type == Strategy) return std::nullopt;
  // Must come before the visits: it sets the type that they depend on and the values that stay if
  // the document lacks a member.
  ReferencedObject object = OfType(type);
  object.info.subType = ReferencedObjectSubTypeFromName(JsonGetOptionalString(document, "subType", {}));
  // The present value of the member is also the fallback, so a missing key changes nothing.
  const auto read = [&document](const char* key, auto& member) {
    member = JsonGetOptional(document, key, member);
  };
  VisitMembers(object, read);
  // A record that was written for a repository lacks these, and they stay as they were made.
  VisitLocalMembers(object, read);
  read("allReferencedObjectsAreUnchanged", object.allReferencedObjectsAreUnchanged);

  const json& more = JsonHelpers::FindConstJsonRefInJson(document, kExtraMetaData);
  // Goes through the known keys, so others in the document are ignored. The visit keeps the kind
  // of value that the type prescribes: a list of numbers is read as one and never becomes a text.
  for (auto& [key, value] : object.info.extraMetaData)
    std::visit([&, name = ReferencedObjectExtraMetaDataKeyToName(key)](
                   auto& known) { known = JsonGetOptional(more, name, known); },
               value);
  for (const json& element : JsonHelpers::FindConstJsonRefInJson(document, kReferencedObjects)) {
    auto child = FromJson(element);
    // One unreadable element is left out without losing its neighbours or the object around it.
    if (!child) continue;
    // The record of an ink doesn't name its book, but finding the ink in the library takes both
    // names. In a book "Spot" each ink gets "Spot" here, so the book's own name must have been
    // read before. An ink that is read by itself has no book name.
    if (child->info.type == Ink) child->info.extraMetaData[Key::InkBookName] = object.info.qorName;
    object.referencedObjects.push_back(std::move(*child));
  }
  return object;
}

// ---- variants, by the kinds of the objects themselves ----

SubType SubTypeOf(const TProc& process) {
  // The table has lower-case texts, so a type "Print" is found as "print".
  return FirstOf(kProcesses, JsonHelpers::ToLower(process.GetType()));
}

SubType SubTypeOf(const TProcLink& link) { return FirstOf(kLinks, link.GetFileType()); }

SubType SubTypeOf(const TInkBook& book) { return FirstOf(kInkBooks, book.GetInkBookType()); }

SubType SubTypeOf(const TInk& ink) {
  // The order of the table decides, since an ink can pass several tests: one that is both a Lab
  // ink and a real ink becomes a Lab ink because that row comes first. A new row must stand before
  // the more general ones that would also match.
  for (const auto& [subType, isOne] : kInks)
    if ((ink.*isOne)()) return subType;
  return SubType::None;
}

SubType SubTypeOf(ColTransfType strategy) { return FirstOf(kStrategies, strategy); }

// The view is of a text in the table, which lasts as long as the program.
std::string_view ProcessTypeOf(SubType subType) { return SecondOf(kProcesses, subType); }

ProcLink::FileType LinkFileTypeOf(SubType subType) { return SecondOf(kLinks, subType); }

// The fallback is given here, so a variant of another type of object, such as a monitor, yields
// None.
InkBookType InkBookTypeOf(SubType subType) { return SecondOf(kInkBooks, subType, InkBookType::None); }

ColTransfType StrategyTypeOf(SubType subType) {
  // Variants that are not of a strategy give Unknown in the same way.
  return SecondOf(kStrategies, subType, ColTransfType::Unknown);
}

}  // namespace TQor
