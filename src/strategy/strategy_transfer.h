#pragma once

#include <functional>
#include <map>
#include <string>
#include <string_view>

#include "platform/files/paths.h"
#include "strategy/strategy_archive.h"
#include "tqor/strategy_archives.h"

class TColTransf;

// Colour strategies between a library and an archive. Functions that answer an int answer 0 when done, and -1
// with the error in the strategy when not.

using TransferProgress = std::function<void(float percent)>;

struct StrategyExport {
  enum Content { inks = 1, profiles = 2, deviceLink = 4, refinements = 8, curves = 16 };
  int contents = inks | profiles | deviceLink | refinements | curves;
  StrategyArchive::Tags sourceTags{}, destinationTags{};
  TransferProgress progress{};
};
int ExportStrategy(TColTransf& strategy, const fs::path& archive, const StrategyExport& request);

// The strategy becomes the one in the archive, under the name "_tmp_". What the library has already stays or
// is replaced; a damaged archive changes nothing. The private tags are told by process.
int ImportStrategy(TColTransf& strategy, const fs::path& archive, const TransferProgress& progress,
                   std::map<std::string, StrategyArchive::Tags>& privateTags,
                   TQor::ColTransfImportIfOthers ifOthers = TQor::ColTransfImportIfOthers::Refuse);

// The settings alone, as the file of a strategy holds them. The name stays.
std::string ExportToStream(TColTransf& strategy);
int ImportFromStream(TColTransf& strategy, std::string_view text);
