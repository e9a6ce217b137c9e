#include <algorithm>
#include <map>
#include <ostream>
#include <utility>

#include "curve/tcurvefactory.h"
#include "exchange/library_objects.h"
#include "exchange/version_record.h"
#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"

// What a strategy or a curve depends on.

namespace TQor {

namespace {

using Record = TReferencedObjectsVersionInfo;
using Key = ReferencedObjectExtraMetaDataKey;
using enum ReferencedObjectType;

ReferencedObject Named(ReferencedObjectType type, std::string_view name, std::string_view guiName) {
  ReferencedObject object = ReferencedObject::OfType(type);
  object.info.qorName = name;
  object.info.guiName = guiName;
  return object;
}

bool LookAnew(const TLibrary& library, ReferencedObject& object) {
  object.info.localLastModificationDateWhenHashWasCalculated = -1;
  LookAt(library, object);
  return !object.info.localHash.empty();
}

}  // namespace

ReferencedObject* Record::FindReferencedObject(ReferencedObjectType type, std::string_view name) {
  if (type == ReferencedObjectType::InkBook && name.empty()) return nullptr;
  const auto found = std::ranges::find_if(referencedObjects_, [&](const ReferencedObject& object) {
    return object.info.type == type && (name.empty() || EqualsCi(object.info.qorName, name));
  });
  return found == referencedObjects_.end() ? nullptr : &*found;
}

// ---- adding, and looking again ----

bool Record::Add(ReferencedObject object) {
  if (!LibraryObject::Find(*library_, object.info)) return false;
  ReferencedObject* const known = FindReferencedObject(object.info.type, object.info.qorName);
  LookAt(*library_, known ? *known : referencedObjects_.emplace_back(std::move(object)));
  return true;
}

bool Record::AddReferencedProfile(ReferencedObjectType type, std::string_view process) {
  if (type != InputProfile && type != OutputProfile && type != TargetProfile) return false;
  const auto found = library_->GetProcFac()->FindProc(process);
  return found && Add(Named(type, process, found->GetGuiName()));
}

bool Record::AddReferencedDeviceLink(std::string_view product, std::string_view link) {
  ReferencedObject object = Named(DeviceLink, link, link);
  object.info.extraMetaData[Key::Product] = std::string(product);
  return Add(std::move(object));
}

bool Record::AddReferencedCurve(std::string_view name, ReferencedObjectType type) {
  return ReferencedObjectTypeToCurveType(type) != CurveType::None && Add(Named(type, name, name));
}

bool Record::AddReferencedCGATSFile(std::string_view name) {
  if (!FindReferencedObject(CGATSFile, name)) referencedObjects_.push_back(Named(CGATSFile, name, name));
  return true;
}

bool Record::AddReferencedInkBook(std::string_view book, const std::vector<InkInfo>& inks) {
  const auto database = library_->GetInkDatabase();
  const std::string guiName = database->GetBookGuiName(book);
  if (!Add(Named(ReferencedObjectType::InkBook, book, guiName.empty() ? book : guiName)))
    return FindReferencedObject(ReferencedObjectType::InkBook, book);
  ReferencedObject& entry = *FindReferencedObject(ReferencedObjectType::InkBook, book);
  std::map<std::string, ReferencedObject, LessCi> known;
  for (ReferencedObject& ink : std::exchange(entry.referencedObjects, {})) {
    const std::string name = ink.info.qorName;
    known.emplace(name, std::move(ink));
  }
  for (const InkInfo& ink : inks) {
    const std::string& name = ink.GetInkName();
    const auto found = known.find(name);
    ReferencedObject object =
        found != known.end() ? found->second : Named(Ink, name, database->GetGUINameOfInk(book, name));
    object.info.extraMetaData[Key::InkBookName] = entry.info.qorName;
    entry.referencedObjects.push_back(std::move(object));
  }
  LookAtInks(*library_, entry);
  return std::ranges::none_of(entry.referencedObjects,
                              [](const ReferencedObject& ink) { return ink.info.localHash.empty(); });
}

void Record::RemoveReferencedObject(ReferencedObjectType type, std::string_view name) {
  if (const ReferencedObject* const found = FindReferencedObject(type, name))
    referencedObjects_.erase(referencedObjects_.begin() + (found - referencedObjects_.data()));
}

bool Record::UpdateTopObject() { return LookAnew(*library_, topObject_); }

void Record::UpdateProperties() {
  for (ReferencedObject& object : referencedObjects_) {
    ReferencedObjectInfo& info = object.info;
    if (const auto found = LibraryObject::Find(*library_, info)) found->Describe(info);
    if (info.type != ReferencedObjectType::InkBook) continue;
    const bool isSent = info.subType != ReferencedObjectSubType::ColourLibraryInkBook;
    info.extraMetaData[Key::NumberOfInksInContentStream] =
        isSent ? static_cast<std::int32_t>(object.referencedObjects.size()) : -1;
  }
}

// ---- telling ----

Record::Written Record::WriteContentStreamOf(ReferencedObjectType type, std::string_view name,
                                             std::ostream& out,
                                             const std::function<void(int percent)>& progress) {
  const ReferencedObject* const object = FindReferencedObject(type, name);
  if (!object) return Written::failed;
  if (type == CGATSFile || object->info.subType == ReferencedObjectSubType::ColourLibraryInkBook)
    return Written::nothingToSend;
  const auto found = LibraryObject::Find(*library_, object->info);
  std::vector<std::string> inks;
  for (const ReferencedObject& ink : object->referencedObjects) inks.push_back(ink.info.qorName);
  return found && found->Write(out, inks, progress) && out ? Written::done : Written::failed;
}

void Record::SetContentStreams(const std::vector<Cloud::TContentStreamInfo>& streams) {
  for (ReferencedObject& object : referencedObjects_)
    for (const Cloud::TContentStreamInfo& stream : streams) {
      ReferencedObjectInfo& info = object.info;
      if (!EqualsCi(stream.name, MakeContentStreamName(info.type, info.qorName))) continue;
      info.contentStreamId = stream.name;
      info.contentStreamStateNr = stream.version;
      info.contentStreamLastModificationDate = stream.creationDate;
    }
}

}  // namespace TQor
