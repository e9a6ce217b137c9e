#pragma once

#include <map>
#include <memory>
#include <nlohmann/json.hpp>
#include <string>

#include "cloud/cloud_metadata.h"

namespace TQor::Cloud {

// An object as it was fetched. Only source files include this.
struct TColorObjectDownloadData {
  std::map<std::string, nlohmann::json> properties;
  std::shared_ptr<const TCloudColorObjectMetaData> metaData;  // for the local copy
  std::map<std::string, std::string> contentStreams;          // whole profiles: move them
};

}  // namespace TQor::Cloud
