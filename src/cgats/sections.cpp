#include "cgats/exported_tables.h"
#include "ink/database/inksettable.h"
#include "tqor/cgats.h"

std::shared_ptr<TCgats> TQor_CGATSCMYKToOrlend(TableHandle table, TQor::InkSet inkSet) {
  if (!table) return nullptr;
  return Guarded(std::shared_ptr<TCgats>(), [&]() -> std::shared_ptr<TCgats> {
    std::vector<std::shared_ptr<TCgats>> parts;
    for (const auto& places : GetExtraInkChannelSubstitutions(inkSet, Places::ofInks))
      parts.push_back(std::make_shared<TCgats>(*table, places, 0));
    const auto merged = TQor_CGATSMerge(parts, nullptr, inkSet);
    return merged ? TQor_CGATSRemoveDuplicates(merged, nullptr) : nullptr;
  });
}
