#pragma once

#include <cstdint>
#include <memory>
#include <set>
#include <string>

#include "tqor/kinds.h"
#include "tqor/library.h"
#include "tqor/process.h"
#include "tqor/rendering.h"

// Colour strategies: what turns the inks of a whole job into those of a press. This is how they are made,
// found and stored; strategy_settings.h, strategy_items.h and strategy_inks.h tell what they do, and
// strategy_jobs.h converts. strategy_archives.h takes them to other libraries.
//
// A strategy leads from a source, the press that a job was made for, to a destination, the one that prints
// it. The kinds differ in what they begin with, and in what they can be set to:
//
//   Classic  for any job and press; the one to begin with. It alone takes a stored device link as it is.
//   Orlend   for presses with orange, green or violet beside CMYK, which then print most spot colours
//   Digital  for digital presses, which print spot colours by their solids
//   Proof    for a proofer that is to show what a press prints: the source is that press. With the intent
//            Absolute it shows its paper, too.
//
// A product is a folder of the library that holds device links. Any name will do, and "dorvu" is the usual
// one.
//
// Texts are UTF-8, and names are compared in any letter case. A strategy asked for by name is shared with all
// who ask for it. Any thread may convert with it; whoever wants to change it takes a copy, and saves that in
// its place. Those who hold the former one go on with it, and who asks for the name gets the new one.
// Whatever is asked of an empty library or strategy gives the value in brackets; functions that answer an int
// answer 0 when done and -1 when not, which TQor_ColTransfGetError explains.

class TColTransf;

namespace TQor {

// Settings of Classic strategies that Digital ones don't have.
enum class ColTransfFeature : std::int32_t {
  Illuminant = 0,  // another one than D50
  SubstrateColor = 1,
  InkModifications = 2,
  RenderingIntent = 3,      // another one than the relative
  BlackGeneration = 4,      // of process inks, where it doesn't suit the press
  ProcessInksByColour = 6,  // instead of by the tables of the press's profile
  GamutMapping = 7,
  CmykPolicy = 8,
  DeviceLinkPolicy = 9,
  DeviceLinkRefinement = 10,
  RefinedSpotColors = 11,
  MatchInks = 12,  // rather than solids
  SpecialGamutMapping = 13,
  SpecialBlackSet = 14,
  SpecialInksByColour = 15,
  MaxCoverage = 16,
  OptimizedDotGain = 17,
  TuningCurves = 18,
  InkMappings = 19  // of single inks
};

struct ColTransfConversionParameters {
  std::string BlackSet{};  // for a strategy that has none; empty for none
};

}  // namespace TQor

// ---- making and finding strategies (an empty one) ----

// As a new one of its kind begins. New strategies have no name: they are saved under one.
TQOR_EXPORT std::shared_ptr<TColTransf> TQor_ColTransfNew(std::shared_ptr<TQorLibrary> library,
                                                          TQor::ColTransfType type);
// Between two processes, with device links of that product; without a destination to the source itself. The
// inks are to be channels of their own; a warning names those that there are not, and tells of a destination
// that can't print spot inks. By the black generation Separation, all kinds but Classic choose the one that
// suits the press: set it afterwards to have it all the same.
TQOR_EXPORT std::shared_ptr<TColTransf> TQor_ColTransfNew(
    std::shared_ptr<TQorLibrary> library, TQor::ColTransfType type, const char* product, const char* source,
    const char* destination, TQor::Resolution resolution,
    TQor::BlackGeneration blackGeneration = TQor::BlackGeneration::Separation,
    TQor::RenderingIntent intent = TQor::RenderingIntent::Relative, int count = 0,
    const char* const* books = nullptr, const char* const* inks = nullptr);
// Over a stored device link, which only Classic strategies keep. Others take its processes, and make a link
// of their own between them.
TQOR_EXPORT std::shared_ptr<TColTransf> TQor_ColTransfNew(std::shared_ptr<TQorLibrary> library,
                                                          TQor::ColTransfType type, const char* product,
                                                          const char* link, TQor::Resolution resolution);

// The stored one of that name.
TQOR_EXPORT std::shared_ptr<TColTransf> TQor_ColTransfDBNew(std::shared_ptr<TQorLibrary> library,
                                                            const char* name);
// The same as it is stored, for the caller alone and with a name of its own. To change the stored one, save
// the copy over it.
TQOR_EXPORT std::shared_ptr<TColTransf> TQor_ColTransfDBNewCopy(std::shared_ptr<TQorLibrary> library,
                                                                const char* name);
// The stored one as another kind, without a name; the very same when it is of that kind. Inks that were
// modified, or have an option that the other kind lacks, get the values that they printed with: so do those
// that followed the output profile, but for a change between Classic and Proof, which both have that. What a
// Digital strategy lacks of a Classic one is set to what it works with. All else stays set, and prints as in
// a new strategy of that kind which is set alike. Messages call the new one by `newName`.
//
// A warning tells what the kinds print otherwise by the same settings: inks of the source that were left out,
// and that an Orlend strategy prints; where solids are matched, spot colours that the press can't print; and
// tints of inks with values. Proofs also mix spot inks over others in a way of their own.
TQOR_EXPORT std::shared_ptr<TColTransf> TQor_ColTransfNewConvertType(
    std::shared_ptr<TQorLibrary> library, const char* name, TQor::ColTransfType type,
    const char* newName = nullptr, const TQor::ColTransfConversionParameters& parameters = {});
// The settings that would be lost so (an empty set). What the warning tells is not among them.
TQOR_EXPORT std::shared_ptr<std::set<TQor::ColTransfFeature>> TQor_ColTransfGetUnsupportedFeatures(
    std::shared_ptr<TColTransf> strategy, TQor::ColTransfType type);
// Names of stored strategies, one at each call, as TQorDB_ColTransfList finds them: the first when the marker
// is 0, which becomes 1, and null after the last. The inks count when the flag is set.
TQOR_EXPORT const char* TQor_ColtransfScan(std::shared_ptr<TQorLibrary> library, int* marker, int inks,
                                           bool countsInks, bool unused, bool countsMcInks,
                                           const char* source, const char* destination, const char* unused1,
                                           const char* unused2, int engineVersion, TQor::ColTransfType type,
                                           TQor::InkSet inkSet);

// ---- storing ----

// Stores it under its own name, for null, or as a copy under another one. The progress tells of the device
// link that is stored, too. A warning names inks with an option of their own that have left their books: jobs
// bring them.
TQOR_EXPORT int TQor_ColTransfSave(std::shared_ptr<TColTransf> strategy, const char* name,
                                   TQorProgress progress = nullptr, bool overwrite = false,
                                   bool inReadArea = false);
// Takes the settings of its own file, for null, or of another strategy. Answers 0; the error tells more.
TQOR_EXPORT int TQor_ColTransfReloadFromFile(std::shared_ptr<TColTransf> strategy,
                                             const char* name = nullptr);
// Frees the memory that nobody else uses: running jobs and other strategies go on. What is needed again is
// loaded again.
TQOR_EXPORT void TQor_ColTransfUnload(std::shared_ptr<TColTransf> strategy);

// ---- what a strategy is ----

// It stays good as long as the strategy (null).
TQOR_EXPORT const char* TQor_ColTransfGetName(std::shared_ptr<const TColTransf> strategy);
// What went wrong last, or a warning: then the strategy works all the same. Each thread hears of what it has
// asked for itself, and who has asked for nothing hears the last one. The flag may be null.
TQOR_EXPORT std::string TQor_ColTransfGetError(std::shared_ptr<const TColTransf> strategy,
                                               bool* isWarning = nullptr);
