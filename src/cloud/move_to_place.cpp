#include "cloud/move_to_place.h"

#include <boost/uuid/random_generator.hpp>
#include <boost/uuid/uuid_io.hpp>
#include <nlohmann/json.hpp>

#include "cloud/cloud_names.h"
#include "platform/text/fold.h"

namespace TQor::Cloud {

namespace {

::Cloud::Path TemporaryFolder() { return ::Cloud::CalibrationRoot() / "Temp"; }

}  // namespace

::Cloud::Path GetTemporaryPath(const std::string& name) {
  return TemporaryFolder() /
         (JsonHelpers::ToLower(name) + '_' + to_string(boost::uuids::random_generator()()));
}

MoveToPlace MakeMoveToPlace(const ::Cloud::RepoAPI& repository, const ::Cloud::Path& temporary,
                            const std::string& name, ColorObjectType type) {
  using ::Cloud::BulkMode;
  const std::string finalName = JsonHelpers::ToLower(name);
  const ::Cloud::Path renamed = TemporaryFolder() / finalName;
  const auto rename = repository.RenameNode(temporary, finalName);
  // What a client of old may have left there gives way.
  const auto replace = repository.Bulk(BulkMode::Continue, {repository.DeleteNode(renamed), rename});
  const auto move = repository.MoveNode(renamed, ColorObjectPath({}, type));
  const auto look = repository.GetNode(ColorObjectPath(name, type));
  return {.run = repository.Bulk(BulkMode::AllOrNothing, {replace, move, look}),
          .look = look,
          .steps = {replace, rename, move, look}};
}

}  // namespace TQor::Cloud
