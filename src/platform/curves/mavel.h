#pragma once

#include <functional>
#include <map>
#include <memory>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "platform/curves/tonecurve.h"
#include "platform/files/paths.h"
#include "tqor/curve.h"

// Curve files and what is done with them: dot-gain and reference curves (".dgc"), curve strategies
// (".icpro"), calibration curve sets (".calvset"), combiners of curves and curve archives.
//
// - A library or curve may be null, as after a failed open, and a curve may be of another kind than a
// function works
//   on: the answer is then a failure (NoCurve, null, false or an empty container).
// - An int is 0 or more when done, else a Status. Out values are written only on success, unless told. A
// number that
//   is not finite is a BadValue everywhere.
// - Letting go of the last pointer closes a curve or a library; nothing is written then.
// - A curve is edited by one thread at a time. Edits change the open curve only; its file changes with a
// save.

namespace Mavel {

enum Status : int {
  Done = 0,
  OwnUsed = 1,  // done, but the library has another curve of a name that came along, which it goes on with
  NoCurve = -2,
  BadValue = -3,
  NotThere = -4,
  BadName = -5,
  NotWritten = -6,
  NotNoted = -20,  // saved, but not what others have to know of it
  Missing = -51,   // the results of an open from here on
  Damaged = -52,
  NewerVersion = -54,
  NodeExists = -202,  // hosts take it for a result, not a failure
};

// What the exported functions make of any exception from below.
struct Exception {
  std::string message;
  int code = 0;
};

// The type codes of curves.
inline constexpr int kDotGainType = 2, kStrategyType = 8, kReferenceType = 16, kSetType = 64,
                     kCombinerType = 256;

// The file name of a curve of this type: the name with the extension of the type, which it may have already.
// What can be no file's name stays.
std::string FileNameOf(const std::string& name, int type);

struct CurveFile;
class Library;   // one curve root
class Resource;  // one open curve
using LibraryPtr = std::shared_ptr<Library>;
using ResourcePtr = std::shared_ptr<Resource>;
using Inks = std::set<std::pair<std::string, std::string>>;  // book, ink
using Streams = std::map<std::string, std::vector<char>>;    // what hosts add to an archive

// For what a compensation is wanted, in the order in which hosts pass it. Empty texts and 0.0 mean "not
// said".
struct Question {
  std::string book = {}, ink = {}, dot = {};
  double ruling = 0, angle = 0;
  int data = 2;  // TQor::CurveGraphicDataType
};

}  // namespace Mavel

// ---- The library.

// Null only for an empty path; reads nothing.
Mavel::LibraryPtr MavelInitByRootDir(const fs::path& root);
// Closes all curves that hosts have open. They keep the library until then.
void MavelExit(const Mavel::LibraryPtr& library);
// Of the latest open; -13 without library.
int MavelGetLastError(const Mavel::LibraryPtr& library);
// Gets a text for each failed open, save or import: a warning when there is no such curve, else an error.
void MavelSetLogFunction(const Mavel::LibraryPtr& library, TQor::CurveLogFunction log);
// Whether calibration names such as "<D50>" open without a file; on at first. True when done.
bool MavelSetCalvoraSupport(const Mavel::LibraryPtr& library, bool on);
// File names with extension, ascending. The mask adds type codes: 2 or 3 dot-gain curves, 8 strategies, 16
// reference curves, 64 calibration curve sets. The extension decides, in any letter case: a file without one
// opens but is not listed.
std::vector<std::string> MavelListResources(const Mavel::LibraryPtr& library, int mask);
// Every curve with its type code: the codes 2, 8, 64 and 16, in this order.
std::vector<std::pair<std::string, int>> MavelListAllResources(const Mavel::LibraryPtr& library);
// The list that hosts receive: ended by null, one block of malloc that one free releases. Never null.
char** MavelMakeNameList(std::span<const std::string> names);

// ---- Any curve.

// An open curve or a file of this name decides; reference curves have a folder of their own. Without them the
// calibration name in the text is the curve, from its '<' on.
Mavel::ResourcePtr MavelResourceOpen(const Mavel::LibraryPtr& library, const std::string& name,
                                     bool reference);
TQor::CurveResourceHandle MavelHandleOf(const Mavel::ResourcePtr& curve);
Mavel::ResourcePtr MavelResourceByHandle(const Mavel::LibraryPtr& library, TQor::CurveResourceHandle handle);
// 2 dot-gain curve, 8 strategy, 16 reference curve, 64 calibration curve set, 256 combiner, 0 null.
int MavelResourceGetType(const Mavel::ResourcePtr& curve);
// As opened or created; may be empty.
int MavelResourceGetName(const Mavel::ResourcePtr& curve, std::string& name);
// New, or unlike what was opened or last saved.
bool MavelResourceIsChanged(const Mavel::ResourcePtr& curve);
// Before bytes from outside replace a curve of this type code: 0, Damaged or NewerVersion.
int MavelCheckContent(std::string_view bytes, int type);
// Empty name: in place. Another name: a further file; the curve keeps its own name. An open curve of that
// file is closed.
int MavelResourceSaveAs(const Mavel::ResourcePtr& curve, const std::string& newName);
int MavelGetAnnotation(const Mavel::ResourcePtr& curve, std::string& text);
int MavelSetAnnotation(const Mavel::ResourcePtr& curve, const std::string& text);

// The correction to print with. All values are fractions, 0 to 1; entry i of n belongs to i / (n - 1).
// NotThere: there is no curve for the question.
//
// A dot-gain curve with a desired curve was measured on the press: the answer is what prints the desired
// value. Any other curve is the correction itself. Sets and strategies hand the question on to the curve they
// name for it.
int MavelResourceGetCompensationTable(const Mavel::ResourcePtr& curve, const Mavel::Question& question,
                                      std::span<double> table);
int MavelResourceGetCompensationValue(const Mavel::ResourcePtr& curve, const Mavel::Question& question,
                                      double value, double* result);
// The curve that a set or strategy names for the question; for other kinds the curve's own name.
int MavelResourceGetCompensationName(const Mavel::ResourcePtr& curve, const Mavel::Question& question,
                                     std::string& name);

// ---- Dot-gain and reference curves.

// The course of a dot-gain curve, without regard to its desired curve, for those who correct inks with it.
// Empty, silently, when there is none; a calibration name is none.
ToneCurve MavelDGCGetCourse(const Mavel::LibraryPtr& library, const std::string& name);
Mavel::ResourcePtr MavelDGCNew(const Mavel::LibraryPtr& library,
                               const std::string& name = {});  // the identity
// Two numbers a line, in percent, after the skipped lines; the separator, blanks and tabs stand between them.
// Without a name it is the file's. Null when a line holds anything else.
Mavel::ResourcePtr MavelDGCNewFromASCIIFile(const Mavel::LibraryPtr& library, const fs::path& file,
                                            int skippedLines, char separator, const std::string& name);
// The measured pairs in percent, or the curve at 0, 1, ... 100 when it has none. Separator 0 is a tab.
int MavelDGCSaveAsASCII(const Mavel::ResourcePtr& curve, const fs::path& file, char separator);
// Saves a reference curve of this name, without desired curve.
int MavelDGCSaveAsRef(const Mavel::ResourcePtr& curve, const std::string& name);
// The desired curve: set with or without ".dgc", empty for none; got without.
int MavelDGCSetReference(const Mavel::ResourcePtr& curve, const std::string& name);
int MavelDGCGetReference(const Mavel::ResourcePtr& curve, std::string& name);
bool MavelDGCIsRef(const Mavel::ResourcePtr& curve);

// Measured pairs, kept ascending by input, then output; an index is a place in that order. Side 0 is the
// input, 1 the output. Unit 0: the numbers are percent, else they have the column's own type. Adding and
// changing one pair answer its new index. A pair is found within 0.000001.
int MavelDGCAddMeasuredValue(const Mavel::ResourcePtr& curve, double input, double output, int unit);
int MavelDGCAddMeasuredValues(const Mavel::ResourcePtr& curve, std::span<const double> inputs,
                              std::span<const double> outputs, int unit);
int MavelDGCChangeMeasuredValue(const Mavel::ResourcePtr& curve, double input, double output, double newInput,
                                double newOutput, int unit);
int MavelDGCChangeMeasuredValueByIndex(const Mavel::ResourcePtr& curve, int index, int side, double value,
                                       int unit);
int MavelDGCDeleteMeasuredValue(const Mavel::ResourcePtr& curve, double input, double output, int unit);
int MavelDGCDeleteMeasuredValueByIndex(const Mavel::ResourcePtr& curve, int index);
int MavelDGCGetMeasuredValue(const Mavel::ResourcePtr& curve, double* value, int index, int side, int unit);
int MavelDGCGetNrOfMeasuredValues(const Mavel::ResourcePtr& curve);
int MavelDGCSwapMeasuredValues(const Mavel::ResourcePtr& curve);  // inputs become outputs, with their types

// The curve as it stands, in percent, of a combiner too: at i * 100.0 / (n - 1), at the given inputs, at one
// input.
int MavelDGCGetDotGainTable(const Mavel::ResourcePtr& curve, std::span<double> outputs);
int MavelDGCGetDotGainTableAdvanced(const Mavel::ResourcePtr& curve, std::span<const double> inputs,
                                    std::span<double> outputs);
int MavelDGCGetDotGainValue(const Mavel::ResourcePtr& curve, double input, double* output);
int MavelDGCGetBumpParams(const Mavel::ResourcePtr& curve, double* joint);  // the output where the bump ends

namespace Mavel {
std::shared_ptr<const DotGainData> DotGainOf(const ResourcePtr& curve);  // null for other kinds
// Changes a copy and keeps it when `change` answers 0 or more and the settings are in their ranges; BadValue
// also for the curve of a calibration name, which has none.
int Edit(const ResourcePtr& curve, const std::function<int(DotGainData&)>& change);

template <auto Member>
using ValueOf = std::remove_cvref_t<decltype(std::declval<DotGainData>().*Member)>;
}  // namespace Mavel

template <auto Member>
int MavelDGCGet(const Mavel::ResourcePtr& curve, Mavel::ValueOf<Member>* value) {
  const auto data = Mavel::DotGainOf(curve);
  if (!data || !value) return Mavel::NoCurve;
  *value = (*data).*Member;
  return Mavel::Done;
}

template <auto Member>
int MavelDGCSet(const Mavel::ResourcePtr& curve, Mavel::ValueOf<Member> value) {
  return Mavel::Edit(curve, [&](DotGainData& data) {
    data.*Member = value;
    return Mavel::Done;
  });
}

// MavelDGCGetKeep0(curve, &value), MavelDGCSetKeep0(curve, value) and so on, for each setting.
#define MAVEL_DGC_GETTER(Name, member) \
  inline constexpr auto MavelDGCGet##Name = MavelDGCGet<&DotGainData::member>;
#define MAVEL_DGC_SETTING(Name, member) \
  MAVEL_DGC_GETTER(Name, member)        \
  inline constexpr auto MavelDGCSet##Name = MavelDGCSet<&DotGainData::member>;
MAVEL_DGC_SETTING(BumpLeft, bumpLeft)
MAVEL_DGC_SETTING(LeftBumpRange, leftBumpRange)
MAVEL_DGC_SETTING(LeftDerivativeValue, leftDerivativeValue)
MAVEL_DGC_SETTING(Keep0, keep0)
MAVEL_DGC_SETTING(Keep0Range, keep0Range)
MAVEL_DGC_SETTING(Keep100, keep100)
MAVEL_DGC_SETTING(MaxDensity, maxDensity)
MAVEL_DGC_SETTING(MinValue, minValue)
MAVEL_DGC_SETTING(MaxValue, maxValue)
MAVEL_DGC_SETTING(Optimize, optimize)
MAVEL_DGC_SETTING(SmoothingFactor, smoothingFactor)
MAVEL_DGC_GETTER(LeftMeasuredType, leftMeasuredType)
MAVEL_DGC_GETTER(RightMeasuredType, rightMeasuredType)
#undef MAVEL_DGC_SETTING
#undef MAVEL_DGC_GETTER
// A new type converts the column's numbers, so that the curve stays.
int MavelDGCSetLeftMeasuredType(const Mavel::ResourcePtr& curve, int type);
int MavelDGCSetRightMeasuredType(const Mavel::ResourcePtr& curve, int type);

// ---- Curve strategies: trees of the nodes that TQor::NodeProperties tells. Neither the root's values nor
// the root itself can be changed.

Mavel::ResourcePtr MavelStrategyNew(const Mavel::LibraryPtr& library,
                                    const std::string& name);  // a bare root
int MavelStrategyGetInfoOfRoot(const Mavel::ResourcePtr& strategy, TQor::NodeProperties* info);
int MavelStrategyGetInfoOfChild(const Mavel::ResourcePtr& strategy, const std::string& node, int index,
                                TQor::NodeProperties* info);
int MavelStrategyGetCurveNodeType(const Mavel::ResourcePtr& strategy, const std::string& node);
// A path has each condition at most once and a node at most one curve: gives the types that are left.
int MavelStrategyGetAllowedElementTypesForInsertion(const Mavel::ResourcePtr& strategy,
                                                    const std::string& node, std::string& types);
// `result` receives the identifier of the node that now holds the content; with NodeExists, of the sibling
// that already did.
int MavelStrategyInsertNode(const Mavel::ResourcePtr& strategy, const std::string& parent, char type,
                            const std::string& value, const std::string& value2, std::string& result);
int MavelStrategyChangeValuesOfNode(const Mavel::ResourcePtr& strategy, const std::string& node,
                                    const std::string& type,  // empty: as it is
                                    const std::string& value, const std::string& value2, std::string& result);
int MavelStrategyRemoveNode(const Mavel::ResourcePtr& strategy, std::string& node);  // becomes the parent's
int MavelStrategySetExpandedStateOfNode(const Mavel::ResourcePtr& strategy, const std::string& node,
                                        int expanded);
// The curve or set that `parent` hands to one ink, or with book and ink empty to all. Replaces the one it
// had, and makes the ink's node when missing.
int MavelStrategySetDGCNode(const Mavel::ResourcePtr& strategy, const std::string& parent,
                            const std::string& book, const std::string& ink, const std::string& curve,
                            std::string& result);
int MavelStrategySetCVCurveSetNode(const Mavel::ResourcePtr& strategy, const std::string& parent,
                                   const std::string& book, const std::string& ink, const std::string& set,
                                   std::string& result);

// Files only: a calibration name has none to send.
std::set<std::string> MavelStrategyGetAllUsedCurves(const Mavel::ResourcePtr& strategy);
// Every curve named, in tree order.
std::vector<std::string> MavelStrategyGetReferencedObjects(const Mavel::ResourcePtr& strategy);
std::set<std::string> MavelStrategyGetAllUsedDotShapes(const Mavel::ResourcePtr& strategy);
std::set<double> MavelStrategyGetAllUsedRulings(const Mavel::ResourcePtr& strategy);
Mavel::Inks MavelStrategyGetUsedInks(const Mavel::ResourcePtr& strategy);
// Empty when the strategy names no curve for it.
std::string MavelStrategyGetCompensationFileNameForDot(const Mavel::ResourcePtr& strategy,
                                                       const std::string& book, const std::string& ink,
                                                       const std::string& dot);
std::string MavelStrategyGetCompensationFileNameForRuling(const Mavel::ResourcePtr& strategy, double ruling);

// ---- Calibration curve sets. No function fills one: hosts write the file.

Mavel::ResourcePtr MavelCalvoraStratNew(const Mavel::LibraryPtr& library, const std::string& name);
// The entry for all other inks is not among them.
Mavel::Inks MavelCalvoraStratGetInks(const Mavel::ResourcePtr& set);
// Name and kind: 0 reference curve aimed at, 1 profile or chart of the press, 2 reference curve of the press,
// 3 desired printing condition.
std::set<std::pair<std::string, int>> MavelCalvoraStratGetReferencedObjects(const Mavel::ResourcePtr& set);

// ---- Combiners: dot-gain curves, reference curves, calibration names and combiners, applied in the order
// given; `inverse` other than 0 applies one backwards. The combiner keeps their course as it is now. Null
// when one of them cannot be taken; `refused` is then its index, else -1.

Mavel::ResourcePtr MavelCombinerNew(const Mavel::LibraryPtr& library, std::span<const std::string> names,
                                    int* refused = nullptr);
Mavel::ResourcePtr MavelCombinerNewFromResources(const Mavel::LibraryPtr& library,
                                                 std::span<const Mavel::ResourcePtr> curves, int* refused);
int MavelCombinerAdd(const Mavel::ResourcePtr& combiner, const std::string& name, int inverse = 0);
int MavelCombinerAddResource(const Mavel::ResourcePtr& combiner, const Mavel::ResourcePtr& curve,
                             int inverse);

// ---- Archives: the curves asked for, all that these name, and the host's streams. Nothing is installed from
// an archive with any damaged curve or unsafe name.

// As TQor::CurveInfo, with the type code of the curve; 0 for a pack of several.
struct MavelImportInfo {
  bool readable = false;
  int type = 0;
  std::string name;
  bool exists = false;
  std::string annotation;
  std::string referenceList;
};

// The archive's first line, for a type code; 0 for a pack of several.
std::string MavelGetArchiveHeaderType(int type);
int MavelResourceExport(const Mavel::LibraryPtr& library, const std::string& name, const fs::path& archive,
                        const Mavel::Streams& streams);
// Installs the curve, under newName when given, over one of the same name; the curves it needs only where
// they are missing, and OwnUsed where it has others. Fills `streams` when not null.
int MavelResourceImport(const Mavel::LibraryPtr& library, const fs::path& archive, const std::string& newName,
                        Mavel::Streams* streams);
MavelImportInfo MavelResourceGetImportInfo(const Mavel::LibraryPtr& library, const fs::path& archive);

// A pack lives in its library until it is closed: new ones are written by Pack; opened ones, of which `only`
// leaves out all other curves unless it is empty, are installed by Unpack.
TQor::CurvePackHandle MavelFilePackerNew(const Mavel::LibraryPtr& library, std::span<const std::string> names,
                                         const fs::path& archive);
TQor::CurvePackHandle MavelFilePackerOpen(const Mavel::LibraryPtr& library, const fs::path& archive,
                                          const std::string& only);
int MavelFilePackerPack(const Mavel::LibraryPtr& library,
                        TQor::CurvePackHandle pack);  // NotThere: a name is missing
int MavelFilePackerUnpack(const Mavel::LibraryPtr& library, TQor::CurvePackHandle pack, bool overwrite);
int MavelFilePackerClose(const Mavel::LibraryPtr& library, TQor::CurvePackHandle pack);
std::vector<std::string> MavelFilePackerListAllResourcesInPack(const Mavel::LibraryPtr& library,
                                                               TQor::CurvePackHandle pack);
// Those that the library has, and those that it lacks.
std::vector<std::string> MavelFilePackerListExistingResources(const Mavel::LibraryPtr& library,
                                                              TQor::CurvePackHandle pack);
std::vector<std::string> MavelFilePackerListMissingResources(const Mavel::LibraryPtr& library,
                                                             TQor::CurvePackHandle pack);
