#pragma once

#include <cstdint>
#include <memory>
#include <nlohmann/json_fwd.hpp>
#include <string>
#include <string_view>

#include "tqor/cloud_account.h"
#include "tqor/cloud_objects.h"

namespace TQor {

// What a local object that is also in a repository of shared colours keeps beside its file. Times are
// milliseconds since 1970.
struct TCloudColorObjectMetaData {
  int versionNumber = 4;  // of the file
  std::string nodeId;     // empty: the object is in no repository
  // Of the node when both were equal last, and when that was.
  std::uint32_t objectStateNr = 0;
  std::int64_t lastUploaded = -1;
  std::int64_t localModificationDate = -1;
  ::Cloud::UbaInfo accountInfo{};
  Cloud::TCreatorInfo creator{};
  // What it was read from: members that mean nothing here are written back.
  std::shared_ptr<const nlohmann::json> document{};

  // Whatever is missing or of another kind is 0 or empty.
  static TCloudColorObjectMetaData FromJson(const nlohmann::json& document);
  nlohmann::json ToJson() const;

  bool HasLocalChanges() const { return localModificationDate > lastUploaded; }
  // Whether the copy is of that node, and has what was published of it last, at that time. One that is ahead
  // has not: a backup has taken the repository's place.
  bool IsUpToDateWith(std::string_view node, std::uint32_t state, std::int64_t date) const;
};

// Whether a local object with that record, which may be null, is a copy of the one in a repository. The node
// identifier may be unknown. Others only have the same name: what becomes of the shared one is not their
// affair.
bool IsCopyOf(const std::shared_ptr<const TCloudColorObjectMetaData>& local,
              const Cloud::TColorObjectTypeNameAndUBA& key, std::string_view nodeId);

}  // namespace TQor
