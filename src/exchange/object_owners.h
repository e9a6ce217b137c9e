#pragma once

#include <memory>
#include <string>
#include <utility>

#include "cloud/progress.h"
#include "tqor/cloud_objects.h"
#include "tqor/cloud_operations.h"

class TLibrary;

namespace TQor::Cloud {

// The store of a library that has the objects of one type, with the same functions for each. These are the
// answers for a type that no library has.
class ObjectOwner {
 public:
  using Key = TColorObjectTypeNameAndUBA;

  virtual ~ObjectOwner() = default;

  virtual bool HasLocalChanges(const std::string& /*name*/) const { return false; }
  virtual bool SetHasEditRights(const std::string& /*name*/, bool /*rights*/) const { return false; }
  virtual bool IsUpToDate(const std::string& /*name*/) const { return false; }

  virtual std::pair<DownloadResult, std::string> DownloadNew(const Key& /*key*/,
                                                             const TDownloadOptions& /*options*/,
                                                             const Progress& /*progress*/) const {
    return {DownloadResult::UnknownObjectType, kUnknown};
  }
  virtual std::pair<DownloadResult, std::string> DownloadChanges(const std::string& /*name*/,
                                                                 const TDownloadOptions& /*options*/,
                                                                 const Progress& /*progress*/) const {
    return {DownloadResult::UnknownObjectType, kUnknown};
  }
  virtual std::pair<PublishResult, std::string> Publish(const Key& /*key*/,
                                                        const Progress& /*progress*/) const {
    return {PublishResult::UnknownObjectType, kUnknown};
  }
  virtual std::pair<PublishChangesResult, std::string> PublishChanges(const std::string& /*name*/,
                                                                      const Progress& /*progress*/) const {
    return {PublishChangesResult::UnknownObjectType, kUnknown};
  }
  virtual DeleteResult Remove(const Key& /*key*/, const std::string& /*nodeId*/, RemoveMode /*mode*/) const {
    return DeleteResult::UnknownObjectType;
  }

 private:
  static constexpr const char* kUnknown = "Unknown color object type";
};

// Never null.
std::unique_ptr<const ObjectOwner> GetOwner(TLibrary& library, ColorObjectType type);

}  // namespace TQor::Cloud
