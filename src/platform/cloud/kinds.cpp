#include "platform/cloud/kinds.h"

#include <algorithm>

namespace Cloud {

bool IsFolderOfObjects(std::string_view name) {
  return name == kTemporary || std::ranges::count(kKinds, name, &Kind::folder) > 0;
}

bool BelongsInFolder(std::string_view type, std::string_view folder) {
  return folder == kTemporary || std::ranges::any_of(kKinds, [&](const Kind& kind) {
           return kind.folder == folder && kind.type == type;
         });
}

bool BelongsInObject(std::string_view type, std::string_view objectType) {
  return std::ranges::none_of(kKinds, [&](const Kind& kind) {
    return kind.type == type || (kind.part == type && kind.type != objectType);
  });
}

}  // namespace Cloud
