#include "cloud/cloud_metadata.h"

#include <nlohmann/json.hpp>
#include <type_traits>

#include "platform/text/fold.h"
#include "platform/text/json_getters.h"
#include "platform/text/json_helpers.h"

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

}  // namespace

TCloudColorObjectMetaData TCloudColorObjectMetaData::FromJson(const json& document) {
  const json& members = JsonHelpers::FindConstJsonRefInJson(document, kMember);
  TCloudColorObjectMetaData record;
  VisitMembers(record, [&members](const char* key, auto& member) {
    member = JsonGetOptional(members, key, std::decay_t<decltype(member)>());
  });
  // Until version 3 the state and its time had other names.
  const auto state = JsonGetOptionalUnsigned(members, "bookStateNr", 0);
  const auto uploaded = JsonGetOptionalInt64(members, "lastModified", 0);
  if (record.versionNumber < 3 && state > 0 && uploaded > 0) {
    record.versionNumber = 3;
    record.objectStateNr = state;
    record.lastUploaded = uploaded;
  }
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

bool TCloudColorObjectMetaData::IsUpToDateWith(std::string_view node, std::uint32_t state,
                                               std::int64_t date) const {
  const bool isStepAhead = date < lastUploaded && state + 1 >= objectStateNr;  // its publication was cut off
  return EqualsCi(node, nodeId) && (date == lastUploaded || isStepAhead);
}

bool IsCopyOf(const std::shared_ptr<const TCloudColorObjectMetaData>& local,
              const Cloud::TColorObjectTypeNameAndUBA& key, std::string_view nodeId) {
  return local && !local->nodeId.empty() && local->accountInfo.accountId == key.accountInfo.accountId &&
         (nodeId.empty() || local->nodeId == nodeId);
}

}  // namespace TQor
