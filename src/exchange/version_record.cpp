/*
 * Turns the record of what a top object depends on into JSON and back, and keeps it in a file.
 * Load reads the file and leaves it to the constructor to fill the record; WriteFile stores what
 * ToJson makes for the library, the form that also has the local hash and its date. Loading,
 * writing and deleting get their path from GetFilePath, where an empty one means that there is no
 * record.
 */
#include "exchange/version_record.h"

#include <nlohmann/json.hpp>

#include "curve/tcurvefactory.h"
#include "exchange/library_objects.h"
#include "library/json_files.h"
#include "library/tlibrary.h"
#include "platform/files/library_files.h"
#include "platform/text/json_getters.h"
#include "platform/text/json_helpers.h"
#include "platform/text/messages.h"

using JsonHelpers::FindConstJsonRefInJson;
using nlohmann::json;

namespace TQor {

namespace {

using Record = TReferencedObjectsVersionInfo;
using TopObjectType = Record::TopObjectType;

constexpr const char *kGeneral = "general", *kReferencedObjects = "referencedObjects";
constexpr int kFirstVersion = 1;

}  // namespace

// Reference curves keep no record: None makes the constructor stop early and GetFilePath answer
// with an empty path.
TopObjectType Record::CurveTypeToTopObjectType(CurveType type) {
  return type == CurveType::Reference ? TopObjectType::None : CurveTypeToReferencedObjectType(type);
}

Record::TReferencedObjectsVersionInfo(std::shared_ptr<TLibrary> library, std::string_view topName,
                                      TopObjectType topType, Branch branch, const json& document)
    : library_(std::move(library)), branch_(branch), topObject_(ReferencedObject::OfType(topType, topName)) {
  if (topType == TopObjectType::None) return;
  ReferencedObjectInfo& top = topObject_.info;
  // The library describes the top object first, so that the sub-type and hashes of a document are
  // entered over what it says.
  if (const auto found = LibraryObject::Find(*library_, top)) found->Describe(top);
  if (document.empty()) {
    UpdateTopObject();
    return;
  }
  const json& general = FindConstJsonRefInJson(document, kGeneral);
  // The referenced objects are read after this section, so a document without it gives a record
  // that lists none.
  if (general.empty()) return;
  versionNumber_ = JsonGetOptionalInt(general, "versionNumber", kFirstVersion);
  top.subType = ReferencedObjectSubTypeFromName(JsonGetOptionalString(general, "subType", {}));
  topObject_.cloudHash = JsonGetOptionalString(general, "cloudHash", {});
  top.localHash = JsonGetOptionalString(general, "localHash", {});
  top.localLastModificationDateWhenHashWasCalculated =
      JsonGetOptionalInt64(general, "localLastModificationDateWhenHashWasCalculated", -1);
  // An element that FromJson cannot read is left out, and the others are still taken.
  for (const json& element : FindConstJsonRefInJson(document, kReferencedObjects))
    if (auto object = ReferencedObject::FromJson(element)) referencedObjects_.push_back(std::move(*object));
}

json Record::ToJson(ReferencedObject::For reader) const {
  json document;
  json& general = document[kGeneral];
  const ReferencedObjectInfo& top = topObject_.info;
  // A version below the first is written as the first: 0 becomes 1, 3 stays 3.
  general = {{"cloudHash", topObject_.cloudHash},
             {"subType", ReferencedObjectSubTypeToName(top.subType)},
             {"versionNumber", std::max(versionNumber_, kFirstVersion)}};
  if (reader == ReferencedObject::For::library) {
    general["localHash"] = top.localHash;
    general["localLastModificationDateWhenHashWasCalculated"] =
        top.localLastModificationDateWhenHashWasCalculated;
  }
  for (const ReferencedObject& object : referencedObjects_)
    if (!ReferencedObjectTypeToName(object.info.type).empty())
      document[kReferencedObjects].push_back(object.ToJson(reader));
  return document;
}

void Record::SetCloudStateFromLocalState() {
  topObject_.SetCloudStateFromLocalState();
  for (ReferencedObject& object : referencedObjects_) object.SetCloudStateFromLocalState();
}

// ---- its file ----

fs::path Record::GetFilePath(const TLibrary& library, std::string_view topName, TopObjectType topType,
                             Branch branch) {
  const std::string_view extension = JsonFileKindExtension(JsonFileKind::Current);
  if (topName.empty() || topType == TopObjectType::None) return {};
  // The branch has no part in the path of a curve: its record is the same file for w and r.
  if (topType != TopObjectType::Strategy)
    return library.GetCurvePath(TQor_EncodeIllegalCharacters(topName), extension);
  return library.GetPath("coltrfrm", topName, extension, AreaFolderName(static_cast<int>(branch)),
                         FileName::encoded);
}

std::shared_ptr<Record> Record::Load(std::shared_ptr<TLibrary> library, std::string_view topName,
                                     TopObjectType topType, Branch branch) {
  const fs::path file = GetFilePath(*library, topName, topType, branch);
  const bool isThere = IsExistingNonDirectory(file);
  const auto document = isThere ? LoadJsonFile(file) : nullptr;
  if (document) return std::make_shared<Record>(std::move(library), topName, topType, branch, *document);
  // A missing file is an ordinary case and gives null without a message; one that is there but
  // cannot be read is reported.
  if (isThere) error_mess_fl("The version record " + Ostrel::ToUTF8String(file) + " is damaged.");
  return nullptr;
}

bool Record::WriteFile() {
  const fs::path file = GetFile();
  const json document = ToJson(ReferencedObject::For::library);
  // Both refusals come before the folder is made, so they leave nothing behind on the disk.
  if (file.empty() || !CanBeStored(document)) return false;
  MakeFolderOf(file);
  return SaveJsonFile(file, document);
}

bool Record::DeleteFile() {
  // The objects are forgotten first, so they are gone from the record even if the file cannot be
  // removed. Having no path or no file counts as success.
  referencedObjects_.clear();
  const fs::path file = GetFile();
  return file.empty() || !IsExistingNonDirectory(file) || TLibrary::RemoveFile(file);
}

}  // namespace TQor
