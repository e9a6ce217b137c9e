#include "cloud/queries.h"

#include <nlohmann/json.hpp>

#include "cloud/cloud_names.h"
#include "platform/text/fold.h"
#include "platform/text/json_getters.h"

namespace TQor::Cloud {

std::string TextOf(const nlohmann::json& answer, const char* key, const std::string& otherwise) {
  return JsonGetOptionalString(answer, key, otherwise);
}

std::vector<::Cloud::Field> Fields(::Cloud::PropertyType type, std::initializer_list<const char*> names,
                                   std::vector<::Cloud::Field> more) {
  for (const char* const name : names) more.emplace_back(type, name);
  return more;
}

::Cloud::Query IsPublished() {
  return ::Cloud::Field(::Cloud::PropertyType::Boolean, "isTempCalibrationObject") != true;
}

::Cloud::Query IsOfType(ColorObjectType type) {
  return ::Cloud::Field(::Cloud::PropertyType::Attribute, "nodeType") == ColorObjectTypeToNodeType(type) &&
         IsPublished();
}

const std::vector<::Cloud::Field>& BriefFields() {
  using enum ::Cloud::PropertyType;
  static const auto& fields =
      *new std::vector<::Cloud::Field>(Fields(Attribute,
                                              {"nodeId", "state", "name", "nodeType", "modificationDate",
                                               "createdByFirstName", "createdByLastName", "createdByEmail"},
                                              Fields(Plain, {"repo-accountNumber", "repo-repositoryID"})));
  return fields;
}

std::vector<::Cloud::Field> DescriptionFields(std::vector<::Cloud::Field> more) {
  using enum ::Cloud::PropertyType;
  return Fields(
      Text, {"caseSensitiveName", "descriptiveName", "contentCreationInfo.lastModifiedDate"},
      Fields(Attribute,
             {"nodeId", "state", "name", "createdByFirstName", "createdByLastName", "createdByEmail"},
             std::move(more)));
}

void ReadDescription(const nlohmann::json& found, TColorObjectInfo& info) {
  info.nodeId = TextOf(found, "nodeId");
  info.name = TextOf(found, "caseSensitiveName");
  if (const std::string name = TextOf(found, "name", info.name); !EqualsCi(name, info.name)) info.name = name;
  info.description = TextOf(found, "descriptiveName", info.name);
  info.lastModifiedDate = ParseIsoDateTime(TextOf(found, "contentCreationInfo.lastModifiedDate"));
  if (info.lastModifiedDate == 0) info.lastModifiedDate = ParseIsoDateTime(TextOf(found, "modificationDate"));
  info.creator = CreatorOf(found);
}

TCreatorInfo CreatorOf(const nlohmann::json& found) {
  return {TextOf(found, "createdByLastName") + ", " + TextOf(found, "createdByFirstName"),
          TextOf(found, "createdByEmail")};
}

::Cloud::Node MakeNode(const std::vector<::Cloud::Property>& properties, const std::string& nodeType,
                       std::int64_t time) {
  ::Cloud::Node node(properties, nodeType);
  node.AddProperties({DateProperty(time), OwnerProperty()});
  return node;
}

::Cloud::Property DateProperty(std::int64_t time) {
  return {"contentCreationInfo.lastModifiedDate", FormatIsoDateTime(time)};
}

::Cloud::Property OwnerProperty() { return {"ownedBy", "User"}; }

int ResponseStatusWithChildren(const ::Cloud::RepoAPIFunction& request) {
  if (const int status = request.GetResponse().status(); status != 200) return status;
  for (const auto& [name, child] : request.GetChildFunctions())
    if (const int status = child->GetResponse().status(); status != 200) return status;
  return 200;
}

}  // namespace TQor::Cloud
