/*
 * Lets a host make strategies, fetch or convert stored ones, list their names, save them and ask
 * for their name or error. Calls that need the library's collection of strategies go through
 * WithStrategies, while those that need only a library or one strategy use Exported. Kinds are
 * checked before a strategy is made or converted, and a refusal comes back as a null handle.
 * Scanning is the one call with a protocol: the host keeps a marker between calls.
 */
#include "tqor/strategy.h"

#include "api/exported_strategy.h"
#include "library/rendering_intents.h"
#include "strategy/change_of_kind.h"

using TQor::ColTransfType;

using ConstStrategyHandle = std::shared_ptr<const TColTransf>;

namespace {

// Tells the host when not.
bool IsKind(ColTransfType type) {
  // A range test, so it relies on the valid kinds lying without gaps between Classic and Proof. A
  // kind added outside those two would be refused.
  if (type >= ColTransfType::Classic && type <= ColTransfType::Proof) return true;
  error_mess_fl("There is no such kind of strategy.");
  return false;
}

StrategyHandle GetStored(const LibraryHandle& library, const char* name, TColTransfFac::Share share) {
  // Shared by the two fetch functions, which differ only in the share they ask for; both want a
  // missing name reported.
  return WithStrategies(library, StrategyHandle(), [&](TColTransfFac& strategies) {
    return strategies.GetColTransf(View(name), share, ReportMissing::yes);
  });
}

}  // namespace

// ---- making and finding strategies ----

StrategyHandle TQor_ColTransfNew(LibraryHandle library, ColTransfType type) {
  return Exported(library, StrategyHandle(), [&](TLibrary& tree) {
    return IsKind(type) ? TColTransf::New(tree.GetSharedPtr(), type) : nullptr;
  });
}

StrategyHandle TQor_ColTransfNew(LibraryHandle library, ColTransfType type, const char* product,
                                 const char* source, const char* destination, TQor::Resolution resolution,
                                 TQor::BlackGeneration blackGeneration, TQor::RenderingIntent intent,
                                 int count, const char* const* books, const char* const* inks) {
  // A null product is turned into a null library, because product initialises a member below
  // directly, without passing through View as source and destination do.
  return Exported(product ? library : nullptr, StrategyHandle(), [&](TLibrary& tree) {
    if (!IsKind(type)) return StrategyHandle();
    // Tested on the host's own value, before NormalizeRenderingIntent is applied to it further
    // down.
    if (intent == TQor::RenderingIntent::None) {
      error_mess_fl("TQor_ColtransfNew : illegal rendering intent");
      return StrategyHandle();
    }
    std::vector<TQor::InkInfo> keptInks;
    // Pairs book and ink by index: books {a, b} and inks {x, y} with count 2 give (a, x) and (b,
    // y). If either array is null no inks are kept, whatever count says.
    for (int i = 0; books && inks && i < count; ++i) keptInks.emplace_back(books[i], inks[i]);
    return TColTransf::NewBetweenStored(tree.GetSharedPtr(), type,
                                        {.product = product,
                                         .source = std::string(View(source)),
                                         .destination = std::string(View(destination)),
                                         .resolution = resolution,
                                         .blackGeneration = blackGeneration,
                                         .intent = NormalizeRenderingIntent(intent)},
                                        keptInks);
  });
}

StrategyHandle TQor_ColTransfNew(LibraryHandle library, ColTransfType type, const char* product,
                                 const char* link, TQor::Resolution resolution) {
  // The same guard for product as above; link goes through View instead.
  return Exported(product ? library : nullptr, StrategyHandle(), [&](TLibrary& tree) {
    return IsKind(type) ? TColTransf::New(tree.GetSharedPtr(), type, product, View(link), resolution)
                        : nullptr;
  });
}

StrategyHandle TQor_ColTransfDBNew(LibraryHandle library, const char* name) {
  return GetStored(library, name, TColTransfFac::Share::own);
}

StrategyHandle TQor_ColTransfDBNewCopy(LibraryHandle library, const char* name) {
  return GetStored(library, name, TColTransfFac::Share::copy);
}

StrategyHandle TQor_ColTransfNewConvertType(LibraryHandle library, const char* name, ColTransfType type,
                                            const char* newName,
                                            const TQor::ColTransfConversionParameters& parameters) {
  return WithStrategies(library, StrategyHandle(), [&](TColTransfFac& strategies) {
    // The kind is checked first, so an unknown one does not reach the conversion and no strategy
    // is made under the new name.
    return IsKind(type) ? strategies.NewConvertType(View(name), type, View(newName), parameters) : nullptr;
  });
}

std::shared_ptr<std::set<TQor::ColTransfFeature>> TQor_ColTransfGetUnsupportedFeatures(
    StrategyHandle strategy, ColTransfType type) {
  using Features = std::set<TQor::ColTransfFeature>;
  // The set is allocated outside the wrapper, so a failed call yields an empty set rather than
  // null. An empty answer can thus mean that nothing is unsupported or that there was no strategy
  // to ask.
  return std::make_shared<Features>(
      Exported(strategy, Features(), [&](TColTransf& s) { return GetUnsupportedFeatures(s, type); }));
}

const char* TQor_ColtransfScan(LibraryHandle library, int* marker, int inks, bool countsInks, bool,
                               bool countsMcInks, const char* source, const char* destination, const char*,
                               const char*, int engineVersion, ColTransfType type, TQor::InkSet inkSet) {
  return WithStrategies(
      marker ? library : nullptr, static_cast<const char*>(nullptr), [&](TColTransfFac& strategies) {
        // A marker of 0 starts a new scan and becomes 1; another value continues and is left
        // alone. Starting at 0, the first call has restart true and the second false. The marker
        // holds no position, so the host must set it back to 0 to begin again.
        const bool restart = std::exchange(*marker, *marker == 0 ? 1 : *marker) == 0;
        // The ink count matters only if countsInks is set: inks 4 with countsInks false is passed
        // as 0. The criteria are built afresh on each call, so the host should repeat the same
        // arguments throughout a scan.
        const auto* const name =
            strategies.Scan(restart, MakeCriteria(countsInks ? inks : 0, countsMcInks, source, destination,
                                                  engineVersion, type, inkSet));
        // Null means no name was returned, which is the host's sign to stop.
        return name ? name->c_str() : nullptr;
      });
}

// ---- storing ----

int TQor_ColTransfSave(StrategyHandle strategy, const char* name, TQorProgress progress, bool overwrite,
                       bool inReadArea) {
  using enum TColTransfFac::Existing;
  return Exported(strategy, -1, [&](TColTransf& s) {
    // The collection comes from the strategy's own library, so the host need not pass one. Both
    // levels use -1 as their fallback.
    return WithStrategies(*s.GetLibrary(), -1, [&](TColTransfFac& strategies) {
      // Passes the shared handle rather than s, and keeps an existing strategy of that name unless
      // overwrite is set.
      return strategies.SaveColTransf(strategy, View(name), overwrite ? replace : keep,
                                      inReadArea ? "r" : "w", FromHost(TProcLink::Progress(progress)));
    });
  });
}

int TQor_ColTransfReloadFromFile(StrategyHandle strategy, const char* name) {
  return Do(strategy, [&](TColTransf& s) { s.ReloadFromFile(View(name)); });
}

void TQor_ColTransfUnload(StrategyHandle strategy) {
  Do(strategy, [](TColTransf& s) { s.Unload(); });
}

// ---- what a strategy is ----

const char* TQor_ColTransfGetName(ConstStrategyHandle strategy) {
  // The pointer refers to the strategy's own name, so the caller must hold a handle while using
  // it.
  return Told(strategy ? strategy->GetName().c_str() : nullptr);
}

std::string TQor_ColTransfGetError(ConstStrategyHandle strategy, bool* isWarning) {
  // A null handle is answered with an error text of its own, so the caller sees a message instead
  // of an empty string that would look like success.
  const auto error = strategy ? strategy->GetError() : TColTransf::Error{"Invalid Strategy Pointer."};
  Write(isWarning, error.isWarning);
  return error.text;
}
