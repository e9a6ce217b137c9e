/*
 * Moves strategies to and from archives and text, and reads what an archive holds before it is
 * imported. Archive names arrive as UTF-8 and are converted before the strategy code sees them,
 * while the host's progress callback travels together with its context pointer. The work runs in
 * lambdas handed to Exported or WithStrategies, along with the value to answer when the handle is
 * null.
 */
#include "tqor/strategy_archives.h"

#include "api/exported_strategy.h"
#include "strategy/strategy_transfer.h"

int TQor_ColTransfExport(StrategyHandle strategy, const char* archive, void* context,
                         int (*progress)(void* context, float percent), int contents,
                         const std::map<std::string, std::vector<char>>& sourceTags,
                         const std::map<std::string, std::vector<char>>& destinationTags) {
  return Exported(strategy, -1, [&](TColTransf& s) {
    return ExportStrategy(s, Ostrel::FromUTF8String(View(archive)),
                          {contents, sourceTags, destinationTags, ToProgress(progress, context)});
  });
}

int TQor_ColTransfImport(StrategyHandle strategy, const char* archive, void* context,
                         int (*progress)(void* context, float percent),
                         std::map<std::string, std::map<std::string, std::vector<char>>>* privateTags,
                         TQor::ColTransfImportIfOthers ifOthers) {
  std::map<std::string, StrategyArchive::Tags> tags;
  const int result = Exported(strategy, -1, [&](TColTransf& s) {
    return ImportStrategy(s, Ostrel::FromUTF8String(View(archive)), ToProgress(progress, context), tags,
                          ifOthers);
  });
  // Runs whatever the result was, so an import that answers -1 still replaces the map of the
  // caller, with an empty one if no tags were read.
  if (privateTags) *privateTags = std::move(tags);
  return result;
}

TQor::ColTransfType TQor_ColTransfGetImportType(LibraryHandle library, const char* archive) {
  return Exported(library, TQor::ColTransfType::Unknown, [&](TLibrary&) {
    return TColTransfFac::GetImportType(Ostrel::FromUTF8String(View(archive)));
  });
}

std::shared_ptr<TQor::ColTransfImportInfo> TQor_ColTransfGetImportInfo(LibraryHandle library,
                                                                       const std::string& archive,
                                                                       TQor::ColTransfType expected) {
  using Info = std::shared_ptr<TQor::ColTransfImportInfo>;
  return WithStrategies(library, Info(), [&](TColTransfFac& strategies) {
    return strategies.GetImportInfo(Ostrel::FromUTF8String(archive), expected);
  });
}

int TQor_ColTransfExportToStream(StrategyHandle strategy, char** text) {
  // Cleared first, so that the caller finds a null pointer whenever -1 comes back.
  Write(text, nullptr);
  return Exported(text ? strategy : nullptr, -1, [&](TColTransf& s) {
    const std::string exported = ExportToStream(s);
    *text = strdup(exported.c_str());
    // The text comes from strdup, so the caller owns it and releases it with free. The size leaves
    // out the terminating zero, and an empty export answers 0, not -1.
    return *text ? static_cast<int>(exported.size()) : -1;
  });
}

int TQor_ColTransfImportFromStream(StrategyHandle strategy, const char* text) {
  return Exported(strategy, -1, [&](TColTransf& s) { return ImportFromStream(s, View(text)); });
}

std::string TQor_ColTransfGetContentHash(StrategyHandle strategy, bool* failed) {
  std::string hash = Exported(strategy, std::string(), [](TColTransf& s) { return s.GetContentHash(); });
  // An empty hash is the sign of failure, so a null strategy sets the flag as well.
  Write(failed, hash.empty());
  return hash;
}
