#pragma once

#include <string>
#include <string_view>

#include "tqor/referenced_objects.h"

namespace TQor {

// As records of referenced objects spell them. Empty without a name, as of curve strategies and CGATS files.
std::string ReferencedObjectTypeToName(ReferencedObjectType type);
std::string ReferencedObjectSubTypeToName(ReferencedObjectSubType subType);
std::string ReferencedObjectExtraMetaDataKeyToName(ReferencedObjectExtraMetaDataKey key);

// None for any other text; letter case counts.
ReferencedObjectType ReferencedObjectTypeFromName(std::string_view name);
ReferencedObjectSubType ReferencedObjectSubTypeFromName(std::string_view name);

}  // namespace TQor
