#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "tqor/curve.h"
#include "tqor/export.h"
#include "tqor/library.h"

// The curves of a library: a host makes, edits, saves and exchanges them.
//
//   TQor_CurveDGCNew(library, "Press.dgc");
//   TQor_CurveDGCAddMeasuredValue(library, "Press.dgc", TQor::CurveType::DotGain, 50, 65, 0);
//   TQor_CurveResourceSaveAs(library, "Press.dgc", TQor::CurveType::DotGain, "");
//
// A curve is named by its file name, in any letter case, and its type, whose extension the name may lack:
// ".dgc", ".icpro" for strategies or ".calvset" for calibration sets. A file gets that extension, whatever
// other one its name has. An empty name makes a new curve without one.
//
// The first call that needs what a curve says opens it. From then on everybody finds it as it is there: jobs,
// combiners, strategies and archives see its unsaved edits, and what other programs do to its file counts
// after TQor_Synchronize, which leaves unsaved edits alone. Its own file changes with a save. Curves are
// edited by one thread at a time.
//
// What can't be done is thrown as a TQor::CurveException: NoLibrary for an empty library, and when a curve is
// saved in one without a folder for curves; NoCurve for an unknown curve, Failed where there is nothing more
// to tell, and below that
//
//   -2  the curve cannot be read, or is of another kind
//   -3  a value out of its range
//   -4  something named is not there
//   -5  no name for a file
//   -6  the file could not be written, and is as it was
//
// Only functions with a value in brackets give that for an unknown curve. Values that a function fills are
// then as they were. Null is an empty text.

// ---- any curve ----

TQOR_EXPORT bool TQor_CurveDoesExist(std::shared_ptr<TQorLibrary> library, const std::string& name,
                                     TQor::CurveType type);
// False for a curve that a newer version has made.
TQOR_EXPORT bool TQor_CurveCheckVersion(std::shared_ptr<TQorLibrary> library, const std::string& name,
                                        TQor::CurveType type);
// Whether there is something to save (false).
TQOR_EXPORT bool TQor_CurveResourceIsChanged(std::shared_ptr<TQorLibrary> library, const std::string& name,
                                             TQor::CurveType type);
// 2 dot-gain curve, 8 strategy, 16 reference curve, 64 calibration curve set, 256 combiner (-1).
TQOR_EXPORT int TQor_CurveGetMavelType(std::shared_ptr<TQorLibrary> library, const std::string& name,
                                       TQor::CurveType type);
// Stands for the open curve until that is closed. With the type None, the curve of any type that the name
// means (null).
TQOR_EXPORT TQor::CurveResourceHandle TQor_CurveGetMavelHandle(std::shared_ptr<TQorLibrary> library,
                                                               const std::string& name, TQor::CurveType type);
// The same among the reference curves, or among the others (null).
TQOR_EXPORT TQor::CurveResourceHandle TQor_InitCurveResource(std::shared_ptr<TQorLibrary> library,
                                                             const std::string& name, bool reference);
// The name, in lower case, by which the other functions know the curve, also one made without a name.
TQOR_EXPORT TQor::CurveWarning TQor_CurveGetNameAndTypeByHandle(std::shared_ptr<TQorLibrary> library,
                                                                TQor::CurveResourceHandle curve,
                                                                std::string& name, TQor::CurveType& type);
// As it was opened or made; empty for a curve without a name.
TQOR_EXPORT TQor::CurveWarning TQor_CurveGetResourceMavelName(std::shared_ptr<TQorLibrary> library,
                                                              const std::string& name, TQor::CurveType type,
                                                              std::string& ownName);
// Of the file, in seconds since 1970: -1 without a file or library (now).
TQOR_EXPORT std::int64_t TQor_CurveGetModifiedDate(std::shared_ptr<TQorLibrary> library,
                                                   const std::string& name, TQor::CurveType type);
// Of the file; empty when it failed.
TQOR_EXPORT std::string TQor_CurveGetContentHash(std::shared_ptr<TQorLibrary> library,
                                                 const std::string& name, TQor::CurveType type, bool& failed);
TQOR_EXPORT TQor::CurveWarning TQor_CurveGetAnnotation(std::shared_ptr<TQorLibrary> library,
                                                       const std::string& name, TQor::CurveType type,
                                                       std::string& annotation);
// Combiners take none.
TQOR_EXPORT TQor::CurveWarning TQor_CurveSetAnnotation(std::shared_ptr<TQorLibrary> library,
                                                       const std::string& name, TQor::CurveType type,
                                                       const std::string& annotation);

// Without a new name the curve itself is saved, else a copy of it.
TQOR_EXPORT TQor::CurveWarning TQor_CurveResourceSaveAs(std::shared_ptr<TQorLibrary> library,
                                                        const std::string& name, TQor::CurveType type,
                                                        const std::string& newName);
// Removes the file, too.
TQOR_EXPORT TQor::CurveWarning TQor_RemoveCurve(std::shared_ptr<TQorLibrary> library, const std::string& name,
                                                TQor::CurveType type);
// Closes the curve, without unsaved changes. The next call that names it reads its file again.
TQOR_EXPORT TQor::CurveWarning TQor_CurveRemoveFromCache(std::shared_ptr<TQorLibrary> library,
                                                         const std::string& name, TQor::CurveType type);

// File names in rising order, ended by null; release the list with one free(). Without the flag, here and in
// the next one, copies of shared curves are left out that have integrity issues: see
// TQor_CurveHasIntegrityIssues.
TQOR_EXPORT char** TQor_CurveListResources(std::shared_ptr<TQorLibrary> library, TQor::CurveType type,
                                           bool keepsAll = true);
TQOR_EXPORT std::vector<std::pair<std::string, TQor::CurveType>> TQor_CurveListAllResources(
    std::shared_ptr<TQorLibrary> library, bool keepsAll = true);
// Dot-gain curves, then calibration sets and strategies.
TQOR_EXPORT std::vector<std::pair<std::string, TQor::CurveType>> TQor_CurveListAllWithIntegrityIssues(
    std::shared_ptr<TQorLibrary> library);

// ---- what a curve corrects ----
// Strategies and sets have a curve for each ink, dot shape, ruling, angle and type of image; empty texts and
// 0.0 leave it open. All values are fractions, 0 to 1. Where there is no curve for the question the values
// stay uncorrected.

TQOR_EXPORT TQor::CurveWarning TQor_CurveGetCompensationName(std::shared_ptr<TQorLibrary> library,
                                                             const std::string& name, TQor::CurveType type,
                                                             const char* book, const char* ink,
                                                             const char* dot, double ruling, double angle,
                                                             TQor::CurveGraphicDataType data,
                                                             std::string& curve);
// Entry i of n belongs to i / (n - 1).
TQOR_EXPORT TQor::CurveWarning TQor_CurveGetCompensationTable(std::shared_ptr<TQorLibrary> library,
                                                              const std::string& name, TQor::CurveType type,
                                                              int count, double* table, const char* book,
                                                              const char* ink, const char* dot, double ruling,
                                                              double angle, TQor::CurveGraphicDataType data);
TQOR_EXPORT TQor::CurveWarning TQor_CurveGetCompensationValue(std::shared_ptr<TQorLibrary> library,
                                                              const std::string& name, TQor::CurveType type,
                                                              double value, double* corrected,
                                                              const char* book, const char* ink,
                                                              const char* dot, double ruling, double angle,
                                                              TQor::CurveGraphicDataType data);
// Converts so many percentages with a dot-gain curve: 0, or 1 with a message (1). Throws nothing.
TQOR_EXPORT int TQor_DGCConvert(std::shared_ptr<TQorLibrary> library, const char* name, const double* input,
                                double* output, double count);

// ---- dot-gain and reference curves ----

// New identities take the place of an open curve of that name (null).
TQOR_EXPORT TQor::CurveResourceHandle TQor_CurveDGCNew(std::shared_ptr<TQorLibrary> library,
                                                       const std::string& name);
// From a text of two percentages a line, after the skipped lines; the separator, blanks and tabs stand
// between them. Values up to 1 and bytes up to 255 are known as such. Without a name the curve takes the
// file's.
TQOR_EXPORT TQor::CurveWarning TQor_CurveDGCNewFromASCIIFile(std::shared_ptr<TQorLibrary> library,
                                                             const std::string& file, int skippedLines,
                                                             char separator, const char* name);
// The measured values, or the curve in steps of 1 % when it has none. Separator 0 is a tab.
TQOR_EXPORT TQor::CurveWarning TQor_CurveDGCSaveAsASCII(std::shared_ptr<TQorLibrary> library,
                                                        const std::string& name, TQor::CurveType type,
                                                        const char* file, char separator);
TQOR_EXPORT bool TQor_CurveDGCIsRef(std::shared_ptr<TQorLibrary> library, TQor::CurveResourceHandle curve);

// A dot-gain curve with a desired curve, which is a reference curve, was measured on the press: the table and
// the values of its compensation make the press print the desired one. All others, such as colour strategies,
// processes, combiners and TQor_DGCConvert, apply the curve itself, whatever it desires. The name has its
// ".dgc" when got; empty for none.
TQOR_EXPORT TQor::CurveWarning TQor_CurveDGCSetDesiredCurve(std::shared_ptr<TQorLibrary> library,
                                                            const std::string& name, const char* desired);
TQOR_EXPORT TQor::CurveWarning TQor_CurveGetDesiredCurve(std::shared_ptr<TQorLibrary> library,
                                                         const std::string& name, std::string& desired);
TQOR_EXPORT TQor::CurveWarning TQor_CurveSaveDGCAsDesiredCurve(std::shared_ptr<TQorLibrary> library,
                                                               const std::string& name, const char* desired);

// Measured pairs stand in rising order; an index is a place in it. Side 0 is the input, 1 the output. With
// unit 0 numbers are percentages, else they are of the measured type of their side. Adding and changing one
// pair answer its new index; these two and the count answer -1 for an unknown curve, and adding throws
// nothing but for the library.
TQOR_EXPORT int TQor_CurveDGCAddMeasuredValue(std::shared_ptr<TQorLibrary> library, const std::string& name,
                                              TQor::CurveType type, double input, double output, int unit);
TQOR_EXPORT TQor::CurveWarning TQor_CurveDGCAddMeasuredValues(std::shared_ptr<TQorLibrary> library,
                                                              const std::string& name, TQor::CurveType type,
                                                              int count, const double* inputs,
                                                              const double* outputs, int unit);
TQOR_EXPORT int TQor_CurveDGCChangeMeasuredValue(std::shared_ptr<TQorLibrary> library,
                                                 const std::string& name, TQor::CurveType type, double input,
                                                 double output, double newInput, double newOutput, int unit);
TQOR_EXPORT int TQor_CurveDGCChangeMeasuredValueByIndex(std::shared_ptr<TQorLibrary> library,
                                                        const std::string& name, TQor::CurveType type,
                                                        int index, int side, double value, int unit);
TQOR_EXPORT TQor::CurveWarning TQor_CurveDGCDeleteMeasuredValue(std::shared_ptr<TQorLibrary> library,
                                                                const std::string& name, TQor::CurveType type,
                                                                double input, double output, int unit);
TQOR_EXPORT TQor::CurveWarning TQor_CurveDGCDeleteMeasuredValueByIndex(std::shared_ptr<TQorLibrary> library,
                                                                       const std::string& name,
                                                                       TQor::CurveType type, int index);
TQOR_EXPORT TQor::CurveWarning TQor_CurveDGCGetMeasuredValue(std::shared_ptr<TQorLibrary> library,
                                                             const std::string& name, TQor::CurveType type,
                                                             double* value, int index, int side, int unit);
TQOR_EXPORT int TQor_CurveDGCGetNrOfMeasuredValues(std::shared_ptr<TQorLibrary> library,
                                                   const std::string& name, TQor::CurveType type);
// Inputs become outputs, with their types.
TQOR_EXPORT TQor::CurveWarning TQor_CurveDGCSwapMeasuredValues(std::shared_ptr<TQorLibrary> library,
                                                               const std::string& name, TQor::CurveType type);

// What the curve prints, in percent: at i * 100 / (n - 1), at the given inputs, at one input. Combiners
// answer, too.
TQOR_EXPORT TQor::CurveWarning TQor_CurveDGCGetDotGainTable(std::shared_ptr<TQorLibrary> library,
                                                            const std::string& name, TQor::CurveType type,
                                                            int count, double* outputs);
TQOR_EXPORT TQor::CurveWarning TQor_CurveDGCGetDotGainTableAdvanced(std::shared_ptr<TQorLibrary> library,
                                                                    const std::string& name,
                                                                    TQor::CurveType type, int count,
                                                                    const double* inputs, double* outputs);
TQOR_EXPORT TQor::CurveWarning TQor_CurveDGCGetDotGainValue(std::shared_ptr<TQorLibrary> library,
                                                            const std::string& name, TQor::CurveType type,
                                                            double input, double* output);

// ---- the settings of a dot-gain or reference curve ----
// Each has a function that reads and one that changes it, such as TQor_CurveDGCGetKeep0(library, name, type,
// &value) and TQor_CurveDGCSetKeep0(library, name, type, value). Numbers that tell no unit are percentages.

#define TQOR_CURVE_RESULT(Name, Value)                                                                 \
  TQOR_EXPORT TQor::CurveWarning TQor_CurveDGCGet##Name(std::shared_ptr<TQorLibrary> library,          \
                                                        const std::string& name, TQor::CurveType type, \
                                                        std::add_pointer_t<Value> value)
#define TQOR_CURVE_SETTING(Name, Value)                  \
  TQOR_CURVE_RESULT(Name, Value);                        \
  TQOR_EXPORT TQor::CurveWarning TQor_CurveDGCSet##Name( \
      std::shared_ptr<TQorLibrary> library, const std::string& name, TQor::CurveType type, Value value)

TQOR_CURVE_SETTING(Keep0, int);          // 1: no ink stays none, whatever was measured
TQOR_CURVE_SETTING(Keep0Range, double);  // with Keep0, the highest input that prints nothing
TQOR_CURVE_SETTING(Keep100, int);        // 1: solid stays solid
TQOR_CURVE_SETTING(MinValue, double);    // limits of all other outputs
TQOR_CURVE_SETTING(MaxValue, double);
TQOR_CURVE_SETTING(Optimize, int);  // 1: a rounded course between the measured pairs, 0: straight lines
TQOR_CURVE_SETTING(SmoothingFactor, double);      // how far smoothing reaches along the inputs; 0: off
TQOR_CURVE_SETTING(BumpLeft, int);                // 1: the highlights follow a course of their own
TQOR_CURVE_SETTING(LeftBumpRange, double);        // the input where it ends
TQOR_CURVE_RESULT(BumpParams, double);            // the output there
TQOR_CURVE_SETTING(LeftDerivativeValue, double);  // the slope with which it begins
TQOR_CURVE_SETTING(LeftMeasuredType, int);        // inputs are 0: percentages, 1: densities above paper
TQOR_CURVE_SETTING(RightMeasuredType, int);       // outputs, the same
TQOR_CURVE_SETTING(MaxDensity, double);           // of solid ink, above paper

#undef TQOR_CURVE_SETTING
#undef TQOR_CURVE_RESULT

// ---- curve strategies ----
// Trees of the nodes that TQor::NodeProperties tells. Buffers hold TQor::kCurveNodeTextSize bytes.

// Takes the place of an open strategy of that name (null).
TQOR_EXPORT TQor::CurveResourceHandle TQor_CurveStrategyNew(std::shared_ptr<TQorLibrary> library,
                                                            const std::string& name);
TQOR_EXPORT TQor::CurveWarning TQor_CurveStrategyGetInfoOfRoot(std::shared_ptr<TQorLibrary> library,
                                                               const std::string& name,
                                                               TQor::NodeProperties* info);
TQOR_EXPORT TQor::CurveWarning TQor_CurveStrategyGetInfoOfChild(std::shared_ptr<TQorLibrary> library,
                                                                const std::string& name, const char* node,
                                                                int index, TQor::NodeProperties* info);
// The letter of NodeProperties; Failed for an unknown strategy.
TQOR_EXPORT int TQor_CurveStrategyGetCurveNodeType(std::shared_ptr<TQorLibrary> library,
                                                   const std::string& name, const char* node);
// The letters of all types that a new child may have.
TQOR_EXPORT TQor::CurveWarning TQor_CurveStrategyGetAllowedElementTypesForInsertion(
    std::shared_ptr<TQorLibrary> library, const std::string& name, const char* node, char* types);
// `inserted` receives the node that holds the values now. When another child did already, it is that one, and
// the answer is -202.
TQOR_EXPORT TQor::CurveWarning TQor_CurveStrategyInsertNode(std::shared_ptr<TQorLibrary> library,
                                                            const std::string& name,
                                                            const std::string& parent, char type,
                                                            const char* value, const char* value2,
                                                            char* inserted);
// Without a type it stays as it is. With a sibling that says the same, -202 is thrown, and `changed` is that
// one.
TQOR_EXPORT TQor::CurveWarning TQor_CurveStrategyChangeValuesOfNode(std::shared_ptr<TQorLibrary> library,
                                                                    const std::string& name, const char* node,
                                                                    const char* type, const char* value,
                                                                    const char* value2, char* changed);
// The node becomes its parent.
TQOR_EXPORT TQor::CurveWarning TQor_CurveStrategyRemoveNode(std::shared_ptr<TQorLibrary> library,
                                                            const std::string& name, char* node);
TQOR_EXPORT TQor::CurveWarning TQor_CurveStrategySetExpandedStateOfNode(std::shared_ptr<TQorLibrary> library,
                                                                        const std::string& name,
                                                                        const char* node, int expanded);
// The curve, or the calibration curve set, that a node hands to one ink, or without an ink to all, in the
// place of the one it had. `changed` receives its node.
TQOR_EXPORT TQor::CurveWarning TQor_CurveStrategySetDGCNode(std::shared_ptr<TQorLibrary> library,
                                                            const std::string& name, const char* parent,
                                                            const char* book, const char* ink,
                                                            const char* curve, char* changed);
TQOR_EXPORT TQor::CurveWarning TQor_CurveStrategySetCVCurveSetNode(std::shared_ptr<TQorLibrary> library,
                                                                   const std::string& name,
                                                                   const char* parent, const char* book,
                                                                   const char* ink, const char* set,
                                                                   char* changed);

// What its nodes name. These throw Failed for an unknown strategy.
TQOR_EXPORT TQor::CurveWarning TQor_CurveStrategyGetAllUsedCurves(std::shared_ptr<TQorLibrary> library,
                                                                  const std::string& name,
                                                                  std::set<std::string>& files);
TQOR_EXPORT TQor::CurveWarning TQor_CurveStrategyGetAllUsedDotshapes(std::shared_ptr<TQorLibrary> library,
                                                                     const std::string& name,
                                                                     std::set<std::string>& dots);
TQOR_EXPORT TQor::CurveWarning TQor_CurveStrategyGetAllUsedRulings(std::shared_ptr<TQorLibrary> library,
                                                                   const std::string& name,
                                                                   std::set<double>& rulings);
// The curve for one question; Failed also when there is none.
TQOR_EXPORT TQor::CurveWarning TQor_CurveStrategyGetCompensationFileNameForDot(
    std::shared_ptr<TQorLibrary> library, const std::string& name, const std::string& book,
    const std::string& ink, const std::string& dot, std::string& file);
TQOR_EXPORT TQor::CurveWarning TQor_CurveStrategyGetCompensationFileNameForRuling(
    std::shared_ptr<TQorLibrary> library, const std::string& name, double ruling, std::string& file);
// Every curve, also those without a file, in the order of the tree (none).
TQOR_EXPORT std::vector<std::string> TQor_CurveStrategyGetReferencedObjects(
    std::shared_ptr<TQorLibrary> library, const std::string& name);
// Books and inks (none).
TQOR_EXPORT std::set<std::pair<std::string, std::string>> TQor_CurveStrategyGetUsedInks(
    std::shared_ptr<TQorLibrary> library, const std::string& name);

// ---- calibration curve sets ----

// An empty one takes the place of an open set of that name (null).
TQOR_EXPORT TQor::CurveResourceHandle TQor_CurveCalvoraStratNew(std::shared_ptr<TQorLibrary> library,
                                                                const std::string& name);
// Books and inks (none).
TQOR_EXPORT std::set<std::pair<std::string, std::string>> TQor_CurveCalvoraStrategyGetUsedInks(
    std::shared_ptr<TQorLibrary> library, const std::string& name);

// ---- combiners ----
// Several dot-gain curves, reference curves and combiners, one after the other, as they are now. A combiner
// has no file and no name: TQor_CurveGetNameAndTypeByHandle tells the one to ask for it by. `inverse` applies
// a curve backwards.

// Null when a curve cannot be taken; `refused`, which may be null, is then its index, else -1.
TQOR_EXPORT TQor::CurveResourceHandle TQor_CurveCombinerNew(std::shared_ptr<TQorLibrary> library,
                                                            const char* const* names, int count);
TQOR_EXPORT TQor::CurveResourceHandle TQor_CurveCombinerNewAdvanced(std::shared_ptr<TQorLibrary> library,
                                                                    const char* const* names, int count,
                                                                    int* refused);
TQOR_EXPORT TQor::CurveResourceHandle TQor_CurveCombinerNewFromResources(
    std::shared_ptr<TQorLibrary> library, const TQor::CurveResourceHandle* curves, int count, int* refused);
TQOR_EXPORT TQor::CurveWarning TQor_CurveCombinerAdd(std::shared_ptr<TQorLibrary> library,
                                                     TQor::CurveResourceHandle combiner, const char* name);
TQOR_EXPORT TQor::CurveWarning TQor_CurveCombinerAddAdvanced(std::shared_ptr<TQorLibrary> library,
                                                             TQor::CurveResourceHandle combiner,
                                                             const char* name, int inverse);
TQOR_EXPORT TQor::CurveWarning TQor_CurveCombinerAddResource(std::shared_ptr<TQorLibrary> library,
                                                             TQor::CurveResourceHandle combiner,
                                                             TQor::CurveResourceHandle curve, int inverse);

// ---- archives ----
// An archive holds curves with all that these name, and named streams of the host.

using TQorCurveStreams = std::map<std::string, std::vector<char>>;

namespace TQor {
// The library went on with curves of its own that differ from those of an archive, as a norm of the same name
// does. The error list names them.
inline constexpr CurveWarning kOwnCurvesUsed{1};
}  // namespace TQor

// As the curve is saved.
TQOR_EXPORT TQor::CurveWarning TQor_CurveResourceExport(std::shared_ptr<TQorLibrary> library,
                                                        const std::string& name, const char* archive,
                                                        const TQorCurveStreams& streams);
// Installs the curve, under the new name when there is one, in the place of one of the same name, which the
// user must have the right to edit; the curves it needs only where they are missing. Fills the streams, which
// may be null.
TQOR_EXPORT TQor::CurveWarning TQor_CurveResourceImport(std::shared_ptr<TQorLibrary> library,
                                                        const std::string& archive, const char* newName,
                                                        TQorCurveStreams* streams);
TQOR_EXPORT std::shared_ptr<TQor::CurveInfo> TQor_CurveResourceGetImportInfo(
    std::shared_ptr<TQorLibrary> library, const std::string& archive);
// The first line of such an archive; for None that of a pack of several curves.
TQOR_EXPORT std::string TQor_CurveGetArchiveHeaderType(TQor::CurveType type);

// A pack of several curves lives until it is closed. Names are ended by null (null).
TQOR_EXPORT TQor::CurvePackHandle TQor_CurveFilePackerNew(std::shared_ptr<TQorLibrary> library,
                                                          const char* const* names, const char* archive);
// Of one curve alone when that has a name (null).
TQOR_EXPORT TQor::CurvePackHandle TQor_CurveFilePackerOpen(std::shared_ptr<TQorLibrary> library,
                                                           const char* archive, const char* only);
// Writes a new one, and installs an opened one; without `overwrite` the curves of the library stay, with
// kOwnCurvesUsed when they differ.
TQOR_EXPORT TQor::CurveWarning TQor_CurveFilePackerPack(std::shared_ptr<TQorLibrary> library,
                                                        TQor::CurvePackHandle pack);
TQOR_EXPORT TQor::CurveWarning TQor_CurveFilePackerUnpack(std::shared_ptr<TQorLibrary> library,
                                                          TQor::CurvePackHandle pack, bool overwrite);
TQOR_EXPORT TQor::CurveWarning TQor_CurveFilePackerClose(std::shared_ptr<TQorLibrary> library,
                                                         TQor::CurvePackHandle pack);
// All its curves, and those that the library has or lacks: lists as of TQor_CurveListResources.
TQOR_EXPORT char** TQor_CurveFilePackerListAllResourcesInPack(std::shared_ptr<TQorLibrary> library,
                                                              TQor::CurvePackHandle pack);
TQOR_EXPORT char** TQor_CurveFilePackerListExistingResources(std::shared_ptr<TQorLibrary> library,
                                                             TQor::CurvePackHandle pack);
TQOR_EXPORT char** TQor_CurveFilePackerListMissingResources(std::shared_ptr<TQorLibrary> library,
                                                            TQor::CurvePackHandle pack);

// ---- all curves of a library ----
// These answer false when done in vain, also for an empty library.

// Whether names such as "Press <D50>" open as calibration curves, which have no file; they do at first.
TQOR_EXPORT bool TQor_CurveSetCalvoraSupport(std::shared_ptr<TQorLibrary> library, bool on);
// Whether the library has a folder of curves.
TQOR_EXPORT bool TQor_IsMavelLibraryInitialized(std::shared_ptr<TQorLibrary> library);
// Hears of each failed open, save and import, and of curves that an import finds with other content, which
// stay; null for no more. It may wait for threads that use the library.
TQOR_EXPORT bool TQor_SetMavelLogFunction(std::shared_ptr<TQorLibrary> library, TQor::CurveLogFunction log);
