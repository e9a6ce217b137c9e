#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

#include "tqor/export.h"
#include "tqor/kinds.h"
#include "tqor/library.h"

// Colour strategies on their way from one library to another: in archives, with the inks, processes, device
// link, curves, black presets and refinements that their settings name, or as text alone. Inks that jobs
// print without an item, a mapping or a curve of their own stay at home: TIDB_ExportInkBook takes their books
// along.
//
// Functions that answer an int answer 0 when done and -1 when not, which TQor_ColTransfGetError explains.
// Whatever is asked of an empty library or strategy gives the value in brackets.

class TColTransf;

namespace TQor {

// When a library has other things of the names that an archive brings, as last month's press: an import
// refuses, and tells them all; or the strategy prints with the library's own, and a warning tells them; or
// the archive's take their place, and a warning tells them with the strategies that print with them, too.
// What can only be read isn't replaced: then the import refuses. The standard inks that a library begins with
// give way in any case, as long as none of its strategies prints by their colours.
enum class ColTransfImportIfOthers : std::int32_t { Refuse, Serve, Replace };

// What an archive brings, and what of it a library has already: 1 when it is there, else 0.
struct ColTransfImportInfo {
  bool needsNewerEngine = false;
  std::vector<std::pair<std::string, int>> profiles{}, curves{};
  std::vector<std::tuple<std::string, std::string, int>> inkBooks{};  // with the name that people see
  // Book, ink, and what an import does: 0 adds it, 1 keeps the library's ink, and 2 can't add it, since the
  // book is protected. Inks that such a book has are not told.
  std::vector<std::tuple<std::string, std::string, int>> inks{};
  std::vector<std::tuple<std::string, std::string, int>> deviceLinks{};  // with the product
  std::pair<std::string, int> deviceLinkRefinement{};
  std::vector<std::tuple<std::string, std::string, int>> blackGenerationPresets{};  // "classic" or "veltra"
  bool readOnly = false;
};

}  // namespace TQor

// ---- archives ----

// The contents are a sum: 1 for the inks, 2 for the processes, 4 for the device link, 8 for refinements, and
// 16 for the dot-gain curves. Of each process go the private tags along that a host gives. An older archive
// stays until the new one is whole. A warning tells of inks that no book has, and that jobs have to bring.
// Local copies of strategies that a repository has are not exported.
TQOR_EXPORT int TQor_ColTransfExport(std::shared_ptr<TColTransf> strategy, const char* archive,
                                     void* context = nullptr,
                                     int (*progress)(void* context, float percent) = nullptr,
                                     int contents = 31,
                                     const std::map<std::string, std::vector<char>>& sourceTags = {},
                                     const std::map<std::string, std::vector<char>>& destinationTags = {});
// Into a strategy of the archive's kind, which is then called "_tmp_": save it under another name. What it
// refers to is stored in its library, where that has nothing of the name. What the library has stays, unless
// the host has it replaced; unless that may serve, the strategy prints as at home, or is refused. A damaged
// archive changes nothing.
// The private tags are told by process, unless that is null.
TQOR_EXPORT int TQor_ColTransfImport(
    std::shared_ptr<TColTransf> strategy, const char* archive, void* context = nullptr,
    int (*progress)(void* context, float percent) = nullptr,
    std::map<std::string, std::map<std::string, std::vector<char>>>* privateTags = nullptr,
    TQor::ColTransfImportIfOthers ifOthers = TQor::ColTransfImportIfOthers::Refuse);
// The kind of the strategy in an archive (Unknown).
TQOR_EXPORT TQor::ColTransfType TQor_ColTransfGetImportType(std::shared_ptr<TQorLibrary> library,
                                                            const char* archive);
// Empty for an archive of another kind than the one expected, unless that is Unknown (an empty one).
TQOR_EXPORT std::shared_ptr<TQor::ColTransfImportInfo> TQor_ColTransfGetImportInfo(
    std::shared_ptr<TQorLibrary> library, const std::string& archive,
    TQor::ColTransfType expected = TQor::ColTransfType::Unknown);

// ---- the settings alone ----

// As text, which the host gives back with free(). Answers its length, or -1.
TQOR_EXPORT int TQor_ColTransfExportToStream(std::shared_ptr<TColTransf> strategy, char** text);
// The name stays, and a device link of its own is made anew. A damaged text changes nothing.
TQOR_EXPORT int TQor_ColTransfImportFromStream(std::shared_ptr<TColTransf> strategy, const char* text);
// The same for strategies with the same settings, whatever they are called. The flag tells that there is none
// (an empty text).
TQOR_EXPORT std::string TQor_ColTransfGetContentHash(std::shared_ptr<TColTransf> strategy, bool* failed);
