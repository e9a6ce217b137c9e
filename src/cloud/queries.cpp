#include "cloud/queries.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "platform/text/fold.h"
#include "platform/text/json_getters.h"

namespace TQor::Cloud {

std::vector<::Cloud::Field> Fields(::Cloud::PropertyType type, std::initializer_list<const char*> names,
                                   std::vector<::Cloud::Field> more) {
  for (const char* const name : names) more.emplace_back(type, name);
  return more;
}

::Cloud::Query IsPublished() {
  return ::Cloud::Field(::Cloud::PropertyType::Boolean, "isTempCalibrationObject") != true;
}

TCreatorInfo CreatorOf(const nlohmann::json& found) {
  const auto text = [&found](const char* key) { return JsonGetOptionalString(found, key, {}); };
  return {text("createdByLastName") + ", " + text("createdByFirstName"), text("createdByEmail")};
}

::Cloud::Query PrintingParameterClause(const ::Cloud::Query& query,
                                       const PrintingParameters::value_type& parameter) {
  const ::Cloud::Field field(::Cloud::PropertyType::Nested,
                             "standardization.printingParameters." + parameter.first);
  return query && field == parameter.second;
}

::Cloud::Query PrintingParametersQuery(const PrintingParameters& parameters, ::Cloud::Query query) {
  for (const auto& parameter : parameters) query = PrintingParameterClause(query, parameter);
  return query;
}

bool PrintingParameterMatches(const nlohmann::json& found, const PrintingParameters::value_type& parameter) {
  return EqualsCi(JsonGetOptionalString(found, parameter.first, {}), parameter.second);
}

bool AllPrintingParametersMatch(const PrintingParameters& parameters, const nlohmann::json& found) {
  return std::ranges::all_of(
      parameters, [&found](const auto& parameter) { return PrintingParameterMatches(found, parameter); });
}

int ResponseStatusWithChildren(const ::Cloud::RepoAPIFunction& request) {
  if (const int status = request.GetResponse().get().status(); status != 200) return status;
  for (const auto& [name, child] : request.GetChildFunctions())
    if (const int status = child->GetResponse().get().status(); status != 200) return status;
  return 200;
}

}  // namespace TQor::Cloud
