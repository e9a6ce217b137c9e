#include "cloud/cloud_metadata.h"

#include <boost/filesystem/operations.hpp>
#include <nlohmann/json.hpp>
#include <type_traits>

#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "platform/text/json_getters.h"
#include "platform/text/json_helpers.h"
#include "platform/text/names.h"
#include "platform/text/pairs.h"

using nlohmann::json;

namespace TQor {

namespace {

constexpr const char* kMember = "cloudMetaData";

// Shows `visit` each member and its key in the file.
template <class Record, class Visit>
void VisitMembers(Record& record, Visit visit) {
  visit("versionNumber", record.versionNumber);
  visit("objectStateNr", record.objectStateNr);
  visit("id", record.nodeId);
  visit("lastUploaded", record.lastUploaded);
  visit("localModificationDate", record.localModificationDate);
  visit("vanuCloudAccount", record.accountInfo.accountId);
  visit("repositoryId", record.accountInfo.repositoryId);
  visit("companyCode", record.accountInfo.companyCode);
  visit("readableCloudAccountName", record.accountInfo.accountName);
  visit("creatorName", record.creator.name);
  visit("creatorEmail", record.creator.email);
}

// Until version 3 the state and its time had other names. False when the record needs no change.
bool Upgrade(TCloudColorObjectMetaData& record) {
  if (record.versionNumber >= 3) return false;
  const json& members = JsonHelpers::FindConstJsonRefInJson(*record.document, kMember);
  const auto state = JsonGetOptionalUnsigned(members, "bookStateNr", 0);
  const auto uploaded = JsonGetOptionalInt64(members, "lastModified", 0);
  if (state < 1 || uploaded < 1) return false;
  record.versionNumber = 3;
  record.objectStateNr = state;
  record.lastUploaded = uploaded;
  return true;
}

}  // namespace

TCloudColorObjectMetaData TCloudColorObjectMetaData::FromJson(const json& document) {
  const json& members = JsonHelpers::FindConstJsonRefInJson(document, kMember);
  TCloudColorObjectMetaData record;
  VisitMembers(record, [&members](const char* key, auto& member) {
    member = JsonGetOptional(members, key, std::decay_t<decltype(member)>());
  });
  record.document = std::make_shared<const json>(document);
  return record;
}

json TCloudColorObjectMetaData::ToJson() const {
  json result = document && document->is_object() ? *document : json::object();
  json& members = result[kMember];
  if (!members.is_object()) members = json::object();
  VisitMembers(*this, [&members](const char* key, const auto& member) { members[key] = member; });
  return result;
}

TCloudColorObjectMetaData TCloudColorObjectMetaData::WithLocalModificationDate(std::int64_t time) const {
  TCloudColorObjectMetaData changed = *this;
  changed.localModificationDate = time;
  return changed;
}

bool TCloudColorObjectMetaData::IsUpToDateWith(std::string_view node, std::int64_t date) const {
  return EqualsCi(node, nodeId) && date <= lastUploaded;
}

bool IsCopyOf(const std::shared_ptr<const TCloudColorObjectMetaData>& local,
              const Cloud::TColorObjectTypeNameAndUBA& key, std::string_view nodeId) {
  return local && !local->nodeId.empty() && local->accountInfo.accountId == key.accountInfo.accountId &&
         (nodeId.empty() || local->nodeId == nodeId);
}

fs::path GetCloudMetaDataPath(const TLibrary& library, std::string_view name, int area,
                              CloudMetaDataObjectKind object, JsonFileKind file) {
  using enum CloudMetaDataObjectKind;
  constexpr std::pair<CloudMetaDataObjectKind, std::string_view> kFolders[] = {
      {InkBook, "idb"},           {Process, "cloudproc"},      {ICCProcess, "cloudproc"},
      {Strategy, "coltrfrm"},     {InkLimitation, "inklimit"}, {Curve, ""},
      {ReferenceCurve, "refdgc/"}};
  if (name.empty()) return {};
  const std::string_view extension = JsonFileKindExtension(file);
  const std::string folder(SecondOf(kFolders, object));
  if (object == Curve || object == ReferenceCurve)
    return library.GetCurvePath(folder + "cloudmetadata/" + TQor_EncodeIllegalCharacters(name), extension);
  // Encoded like the profile's own file, and then like every name.
  const std::string encoded =
      object == ICCProcess ? TQor_EncodeIllegalCharacters(name, kProfileFileSet) : std::string(name);
  return library.GetPath(folder + ".cloudmetadata", encoded, extension, AreaFolderName(area),
                         FileName::encoded);
}

std::shared_ptr<const TCloudColorObjectMetaData> LoadCloudMetaData(const TLibrary& library,
                                                                   std::string_view name, int area,
                                                                   CloudMetaDataObjectKind object) {
  const fs::path path = GetCloudMetaDataPath(library, name, area, object, JsonFileKind::Current);
  const auto document = LoadJsonFile(path);
  if (!document) return nullptr;
  auto record = std::make_shared<TCloudColorObjectMetaData>(TCloudColorObjectMetaData::FromJson(*document));
  // A read-only area keeps the old form.
  if (Upgrade(*record)) SaveJsonFile(path, record->ToJson());
  return record;
}

bool SaveCloudMetaData(const TCloudColorObjectMetaData& record, const TLibrary& library,
                       std::string_view name, int area, CloudMetaDataObjectKind object) {
  const auto path = [&](JsonFileKind file) {
    return GetCloudMetaDataPath(library, name, area, object, file);
  };
  const fs::path temporary = path(JsonFileKind::Temporary);
  boost::system::error_code ignored;
  fs::create_directories(temporary.parent_path(), ignored);
  return SaveJsonFile(temporary, record.ToJson()) &&
         CommitJsonFile(temporary, path(JsonFileKind::Current), path(JsonFileKind::Backup));
}

void RemoveCloudMetaData(const TLibrary& library, std::string_view name, int area,
                         CloudMetaDataObjectKind object) {
  for (const JsonFileKind file : {JsonFileKind::Current, JsonFileKind::Backup})
    TLibrary::RemoveFile(GetCloudMetaDataPath(library, name, area, object, file));
}

}  // namespace TQor
