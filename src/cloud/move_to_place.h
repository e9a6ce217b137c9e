#pragma once

#include <string>
#include <vector>

#include "platform/cloud/connection.h"
#include "tqor/cloud_objects.h"

// How a new object gets to its place in a repository whole: it is put together in a folder where nobody else
// looks.
namespace TQor::Cloud {

// Another one each time.
::Cloud::Path GetTemporaryPath(const std::string& name);

struct MoveToPlace {
  ::Cloud::Request run, look;           // `look` answers what the object is in its place
  std::vector<::Cloud::Request> steps;  // what `run` consists of
};

MoveToPlace MakeMoveToPlace(const ::Cloud::RepoAPI& repository, const ::Cloud::Path& temporary,
                            const std::string& name, ColorObjectType type);

}  // namespace TQor::Cloud
