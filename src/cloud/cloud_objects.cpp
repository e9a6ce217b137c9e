#include "tqor/cloud_objects.h"

#include "platform/text/fold.h"

namespace TQor::Cloud {

bool TColorObjectTypeNameAndUBA::operator==(const TColorObjectTypeNameAndUBA& other) const {
  return type == other.type && EqualsCi(name, other.name) && accountInfo == other.accountInfo;
}

bool TColorObjectTypeNameAndUBA::operator<(const TColorObjectTypeNameAndUBA& other) const {
  if (type != other.type) return type < other.type;
  const int names = strcmp_ci(name, other.name);
  return names != 0 ? names < 0 : accountInfo < other.accountInfo;
}

}  // namespace TQor::Cloud
