#pragma once

#include <string>

#include "exchange/version_record.h"

// Who needs an object of a library, beside the one that is being downloaded again.
namespace TQor {

struct TopObject {
  std::string name;
  TReferencedObjectsVersionInfo::TopObjectType type;
};

bool IsReferencedByTopObject(const TLibrary& library, const ReferencedObjectInfo& info, const TopObject& top);
// Whether its colours would change something else.
bool IsInUseElsewhere(const TLibrary& library, const ReferencedObjectInfo& info, const TopObject& top);

}  // namespace TQor
