#pragma once

#include <initializer_list>
#include <nlohmann/json_fwd.hpp>
#include <string>
#include <vector>

#include "platform/cloud/repo_api.h"
#include "platform/cloud/search_api.h"
#include "tqor/cloud_objects.h"

namespace TQor::Cloud {

// A text in what a repository has answered. Without one, or of another kind: `otherwise`.
std::string TextOf(const nlohmann::json& answer, const char* key, const std::string& otherwise = {});

// What a search gives back: these fields of one type, and more.
std::vector<::Cloud::Field> Fields(::Cloud::PropertyType type, std::initializer_list<const char*> names,
                                   std::vector<::Cloud::Field> more = {});

// What lies in "Temp" is not there yet, and what lies where none of its type belongs is none of them.
::Cloud::Query IsPublished();
::Cloud::Query IsOfType(ColorObjectType type);

// What a repository itself knows of a node, which is never much.
const std::vector<::Cloud::Field>& BriefFields();
// What describes an object of any type, and more.
std::vector<::Cloud::Field> DescriptionFields(std::vector<::Cloud::Field> more = {});
// The description by what a search has found of either. "modificationDate" stands in for the date of the
// content, when it is asked for. An object goes by the name under which it lies, whatever it says of itself.
void ReadDescription(const nlohmann::json& found, TColorObjectInfo& info);

// Who made the node that a search has found.
TCreatorInfo CreatorOf(const nlohmann::json& found);

// A node as it is published, with the time of the change and who owns what is published here.
::Cloud::Node MakeNode(const std::vector<::Cloud::Property>& properties, const std::string& nodeType,
                       std::int64_t time);
::Cloud::Property DateProperty(std::int64_t time);
::Cloud::Property OwnerProperty();

// Waits for the answers to a request that was sent and, inside a bulk, to its children: the first status that
// is not 200, or 200.
int ResponseStatusWithChildren(const ::Cloud::RepoAPIFunction& request);

}  // namespace TQor::Cloud
