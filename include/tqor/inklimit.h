#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "tqor/inkset.h"
#include "tqor/library.h"

// Ink limitations: how much ink a press takes, found by printing and measuring charts or by eye.
//
// A host begins with TQorIL_InkLimitNew and does three steps, one after the other. For each it prints the
// charts that TQorIL_GetDevCoord gives, through what the steps before have found, and hands them back
// measured as Lab; or it shows charts and takes what people choose. A step that is refused changes nothing,
// and one that is done again takes back those behind it. Go back to the step before it first, by
// TQorIL_InkLimitRevert: its chart is not to be printed through what it had found itself.
//
// When they are done, all that the press prints goes through the ink limitation, also the chart that makes a
// profile of it: save the ink limitation, and hand its name to TQor_ProcNewImportCGATS as `inklimit` of the
// TQor::ProcInfo. Pages are separated for that profile, and then converted here.
//
// One thread at a time works on an ink limitation. Functions that answer an int answer 0 when done, unless
// told otherwise; whatever is asked of an empty library or ink limitation gives the value in brackets, else
// -1. TQor_TakeMessages tells of failures, and so does the log.

class TCgats;
class TInkLimit;
class TInkLimitation;
class TOneMeasurement;
class TProcLink;

namespace QorInkLimit {

// The steps in which a host finds the limits of a press, and how far it has come.
enum class Step : std::int32_t {
  None = 0,
  SingleInks = 1,  // the most that each ink is worth
  Tones = 2,       // curves that make tones rise evenly
  TotalInk = 3     // how much all inks may be together
};

}  // namespace QorInkLimit

// ---- making one ----

// Whether the ink set can be limited, and the library has the charts for it, if that counts (false).
TQOR_EXPORT bool TQorIL_IsInkSetSupported(std::shared_ptr<TQorLibrary> library, TQor::InkSet inkSet,
                                          bool hasCharts);
// An empty one for other inks than cyan, magenta, yellow, black and more.
TQOR_EXPORT std::shared_ptr<TInkLimit> TQorIL_InkLimitNew(std::shared_ptr<TQorLibrary> library,
                                                          TQor::InkSet inkSet);

// ---- charts ----
// They lie in the library, in its folder r/inklimit/reference. The one that is installed has none: there the
// host prints ramps of its own for the first two steps, and chooses the total.

// To print and measure, with device values only. The third step has one for each group of inks (none).
TQOR_EXPORT std::vector<std::shared_ptr<TCgats>> TQorIL_GetDevCoord(std::shared_ptr<const TInkLimit> limit,
                                                                    QorInkLimit::Step step, int group = 0);
// To print and choose from by eye (none).
TQOR_EXPORT std::vector<std::shared_ptr<TCgats>> TQorIL_GetDevCoordForVisual(
    std::shared_ptr<const TInkLimit> limit, QorInkLimit::Step step);
// What the charts of the third step consist of: for each of `groups` and each of `blackLevels` there are
// `levels` combinations of inks in a series of `seriesLength` amounts. The width is 4, and the last is 1.
TQOR_EXPORT int TQorIL_GetTotalInkLimitFormat(std::shared_ptr<const TInkLimit> limit, int* groups, int* width,
                                              int* levels, int* blackLevels, int* seriesLength, int* one);

// ---- the steps ----

// A measured chart. The group counts for the third step, where only the first one tells the total. With the
// flag the curve of black ends with its solid.
// TQor_TakeMessages tells which rows were passed over, or have to be measured again.
TQOR_EXPORT int TQorIL_SetValuesFromCgats(std::shared_ptr<TInkLimit> limit, QorInkLimit::Step step,
                                          const std::shared_ptr<TCgats>& chart, int group = 0,
                                          bool solidBlack = false);
// Percent of each ink in the first step; of all inks, and of two unless that is 200, in the third, where more
// than 400 and 200 counts as these. The second step has nothing to choose. The total is that of a page:
// limits of inks and tone curves come after it, and mostly let less get to the paper.
TQOR_EXPORT int TQorIL_SetValuesFromVisual(std::shared_ptr<TInkLimit> limit, QorInkLimit::Step step,
                                           const std::vector<double>& values);
// The curves that the second step would find in a chart.
TQOR_EXPORT int TQorIL_SimulateLinearizationFromCgats(std::shared_ptr<const TInkLimit> limit,
                                                      const std::shared_ptr<TCgats>& chart,
                                                      std::vector<double>& values, bool solidBlack);
// Percent of a white ink that prints.
TQOR_EXPORT int TQorIL_SetValueForWhite(std::shared_ptr<TInkLimit> limit, double percent);
TQOR_EXPORT void TQorIL_InkLimitSetReferenceProfile(std::shared_ptr<TInkLimit> limit, const char* name);
// Back to a step that is done. 1 for others.
TQOR_EXPORT int TQorIL_InkLimitRevert(std::shared_ptr<TInkLimit> limit, QorInkLimit::Step step);

// ---- what was found ----

TQOR_EXPORT QorInkLimit::Step TQorIL_InkLimitGetCurrentStep(std::shared_ptr<const TInkLimit> limit);
TQOR_EXPORT int TQorIL_InkLimitIsComplete(std::shared_ptr<const TInkLimit> limit);  // 1 or 0
TQOR_EXPORT int TQorIL_InkLimitGetVersionNumber(std::shared_ptr<const TInkLimit> limit);
// As it was made, or as the measured inks tell.
TQOR_EXPORT TQor::InkSet TQorIL_InkLimitGetInkSetNumber(std::shared_ptr<const TInkLimit> limit, bool actual);
TQOR_EXPORT std::string TQorIL_InkLimitGetReferenceProfile(std::shared_ptr<const TInkLimit> limit);  // ("")
TQOR_EXPORT int TQorIL_GetValueForWhite(std::shared_ptr<const TInkLimit> limit, double* percent);
// What a step found, once it is done. First: how much of each ink is cut off, 0 to 1. Second: the curves of
// all inks, one behind the other, each with percents at equal steps from no ink to solid. Third: percent of
// all inks, and of two.
TQOR_EXPORT int TQorIL_GetValues(std::shared_ptr<const TInkLimit> limit, QorInkLimit::Step step,
                                 std::vector<double>& values);
// The chart that was measured for a step; empty without one.
TQOR_EXPORT std::shared_ptr<TCgats> TQorIL_GetMeasuredLab(std::shared_ptr<const TInkLimit> limit,
                                                          QorInkLimit::Step step, int group = 0);
// What percents of the inks will print. The chart of the first step tells it, if it has spectra (empty).
TQOR_EXPORT std::shared_ptr<TOneMeasurement> TQorIL_GetPredictedColorFromSingleInkLimit(
    std::shared_ptr<const TInkLimit> limit, const std::vector<double>& percents);
// The same limits, found from the same measurements (false).
TQOR_EXPORT bool TQorIL_InkLimitEquals(std::shared_ptr<const TInkLimit> first,
                                       std::shared_ptr<const TInkLimit> second);

// ---- converting ----
// With the steps done so far; -1 before the first one. Any thread may convert, also while a step is set.

// What the bytes of images mean that are converted next: values for no ink and full ink, which differ, as
// they come and as they go. For each ink the number of its plane, negative for none; null when they are in
// order. A white ink may have a plane, too, from 1 on. The count is not used. Images want this call first:
// without it 0 is solid ink and 255 is none.
TQOR_EXPORT int TQorIL_InkLimitInitConvert(std::shared_ptr<TInkLimit> limit, std::uint8_t noInkIn = 0,
                                           std::uint8_t fullInkIn = 255, std::uint8_t noInkOut = 0,
                                           std::uint8_t fullInkOut = 255, int count = 0,
                                           const int* channelOrder = nullptr, int whitePlane = -1);
// Planes of bytes, one for each ink. Steps are the bytes between neighbouring samples of a plane.
TQOR_EXPORT int TQorIL_InkLimitConvert(std::shared_ptr<const TInkLimit> limit, const std::uint8_t* const* in,
                                       int inStep, std::uint8_t* const* out, int outStep, int count);
// The same with so many planes. Those behind the inks are copied.
TQOR_EXPORT int TQorIL_InkLimitConvertExt(std::shared_ptr<const TInkLimit> limit,
                                          const std::uint8_t* const* in, int inStep, std::uint8_t* const* out,
                                          int outStep, int count, int planes);
// One colour, between the values for no ink and full ink. Number `white` is a white ink, unless negative.
TQOR_EXPORT int TQorIL_InkLimitConvertSample(std::shared_ptr<const TInkLimit> limit, const double* in,
                                             double* out, double noInkIn, double fullInkIn, double noInkOut,
                                             double fullInkOut, int white);

// A device link that does the steps done so far, and goes on doing so when others follow. The processes, by
// name, have as many inks as the ink limitation. A table of some colours converts the others: planes convert
// exactly (empty).
TQOR_EXPORT std::shared_ptr<TProcLink> TQorIL_InkLimitToProcLink(std::shared_ptr<const TInkLimit> limit,
                                                                 const char* source, const char* destination);

// ---- keeping them ----
// A library holds ink limitations by name, in any letter case. Other programs may change them at any time.

// To go on with; the library keeps its own until it is saved (empty).
TQOR_EXPORT std::shared_ptr<TInkLimit> TQorIL_InkLimitDBNew(std::shared_ptr<TQorLibrary> library,
                                                            const char* name);
// Into the library that it was made for, also in place of another one.
TQOR_EXPORT int TQorIL_InkLimitSave(std::shared_ptr<TInkLimit> limit, const char* name);
// 1 when it stays, as one does that cannot be opened (1).
TQOR_EXPORT int TQorIL_InkLimitRemove(std::shared_ptr<TQorLibrary> library, const char* name);
// Names in alphabetical order; with those of later versions, which cannot be opened (none).
TQOR_EXPORT std::vector<std::string> TQorIL_ListAll(std::shared_ptr<TQorLibrary> library,
                                                    bool includeUnsupported = false);
// Whether the library came with it (false).
TQOR_EXPORT bool TQorIL_InkLimitIsReadOnly(std::shared_ptr<TQorLibrary> library, const char* name);
TQOR_EXPORT bool TQorIL_InkLimitIsSupported(std::shared_ptr<TQorLibrary> library, const char* name);

// An archive for other libraries, with blocks of the host's own; 0 or 1 (1).
TQOR_EXPORT int TQorIL_InkLimitExport(std::shared_ptr<TQorLibrary> library, const char* name,
                                      const char* archive,
                                      const std::map<std::string, std::vector<char>>& blocks = {});
// It is saved only when the host does so. `status` gets 1 for one of a later version, else 0; that and
// `blocks` may be null (empty).
TQOR_EXPORT std::shared_ptr<TInkLimit> TQorIL_InkLimitImport(
    std::shared_ptr<TQorLibrary> library, const char* archive, int* status = nullptr,
    std::map<std::string, std::vector<char>>* blocks = nullptr);

// As they are stored: what a host holds stays as it is. By name, and all that can be opened (empty).
TQOR_EXPORT std::shared_ptr<const TInkLimitation> TQor_InkLimitationDBNew(
    std::shared_ptr<TQorLibrary> library, const char* name);
TQOR_EXPORT std::vector<std::shared_ptr<const TInkLimitation>> TQor_InkLimitationList(
    std::shared_ptr<TQorLibrary> library);
// With what is known of it as a shared colour object (false).
TQOR_EXPORT bool TQor_InkLimitationRemove(std::shared_ptr<TQorLibrary> library, const char* name);
// Whether it is the copy of a shared colour object, and may be changed there (false).
TQOR_EXPORT bool TQor_InkLimitationIsCloudCache(std::shared_ptr<const TInkLimitation> limitation);
TQOR_EXPORT bool TQor_InkLimitationHasCloudEditRights(std::shared_ptr<const TInkLimitation> limitation);
// Tells that such a copy was changed just now (false).
TQOR_EXPORT bool TQor_InkLimitationUpdateCloudLocalModificationDate(
    std::shared_ptr<const TInkLimitation> limitation);

// ---- the log ----
// One for all ink limitations of the program. The variable QORINKLIMIT_DEBUG, from 1 to 5, makes it tell of
// more than failures. It goes to standard output.

// It goes to the end of that file, too.
TQOR_EXPORT int TQorIL_OpenLogFile(const char* path);
TQOR_EXPORT int TQorIL_CloseLogFile();
// Where messages and failures go instead of standard output; null for there. Any thread may call them. They
// may wait for others that use the library.
TQOR_EXPORT void TQorIL_SetLogCallBacks(void (*message)(const char* text), void (*error)(const char* text));
