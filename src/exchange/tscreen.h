#pragma once

#include <string>
#include <utility>
#include <vector>

#include "cloud/progress.h"
#include "library/tqorobj.h"
#include "tqor/cloud_account.h"
#include "tqor/cloud_objects.h"
#include "tqor/cloud_operations.h"

namespace Cloud {
struct Property;
}

namespace TQor {

// A screen on its way to a repository of shared colours. Libraries keep none.
class TScreen : public TQorObj {
 public:
  TScreen(std::shared_ptr<TLibrary> library, std::string name, std::string mnemonics)
      : TQorObj(std::move(library)), name_(std::move(name)), mnemonics_(std::move(mnemonics)) {}

  const std::string& GetName() const { return name_; }
  const std::string& GetMnemonics() const { return mnemonics_; }
  std::vector<::Cloud::Property> GetCloudProperties() const;
  std::pair<Cloud::PublishResult, std::string> PublishToCloud(const ::Cloud::BasicUbaInfo& account,
                                                              const Cloud::Progress& progress) const;

 private:
  const std::string name_, mnemonics_;
};

}  // namespace TQor

// What a library does with the screens of a repository.
class TScreenFactory : public TQorObj {
 public:
  using TQorObj::TQorObj;
  using Key = TQor::Cloud::TColorObjectTypeNameAndUBA;

  std::pair<TQor::Cloud::PublishResult, std::string> PublishScreenToCloud(
      const Key& key, std::string mnemonics, const TQor::Cloud::Progress& progress) const;
  // By the identifier, when there is one, whatever the name.
  TQor::Cloud::DeleteResult DeleteScreenFromCloud(const Key& key, const std::string& nodeId) const;
};
