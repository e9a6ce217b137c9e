#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "tqor/export.h"
#include "tqor/kinds.h"
#include "tqor/strategy_options.h"

// Converting a job: its process and spot inks into the output channels of a colour strategy.
//
// A host begins the job with its inks, converts as many strips as it likes, and ends it; the conversion uses
// all cores. The job goes on with the settings, inks and processes that it began with, whatever others save,
// change, remove or close meanwhile.
//
// Threads can have jobs of their own at once, also from the same strategy: each converts with, asks about and
// ends the one that it has begun. A thread that has begun none joins the only one that is running, and stays
// with it until somebody ends it, also when the thread that began it is gone. So a host can begin a job on
// one thread and convert on many, and ends it when none of them has samples left. Threads that share their
// work for several jobs at once need a copy of the strategy for each: where nothing tells which job a thread
// means, it converts nothing and gets -1.
//
// Whatever is asked of an empty strategy gives the value in brackets. Functions that answer an int answer 0
// when done and -1 when not, unless told otherwise; TQor_ColTransfGetError tells why.

class TCgats;
class TColTransf;
class TInk;
class TProc;

// ---- the job ----

// Called at the end of each conversion, with the output as it was converted in the place of both planes. Its
// answer does not matter.
using TQorFinishConversion = int (*)(void* context, const std::uint8_t* const* in, int inStep,
                                     std::uint8_t* const* out, int outStep, int count);

// Most jobs need the strategy and the inks alone: a byte for each ink of a pixel, side by side, 0 for none
// and 255 for solid, and the same for the output channels.
//
//   TQor_ColTransfInitConvert(strategy, inks);
//   TQor_ColTransfConvertAligned(strategy, page, printed, pixels);  // strips of many rows are fastest
//   TQor_ColTransfEndConvert(strategy);
//
// There is an ink for each plane of the input, however many, in the order in which they print: an opaque ink
// hides what is under it, so a white that comes last hides all colours, and text is lost below a silver.
// Opacities are those that spot inks have at least, from 0 to 1; null for none. Steps are the bytes between
// neighbouring samples of a plane; interleaved input always has as many as there are inks: with one more for
// alpha, begin without isInterleaved. Output with a step of 0 has as many as there are channels. Two bytes,
// which differ, tell for the input, and two for the output, what stands for no ink and for solid. In RGB
// these are 255 and 0: a proof for the screen is a negative without. Pictures in RGB go to a press by
// TQor_ProcLinkNew.
//
// With a count above 0 a call converts so many samples when it gives no count of its own, at most so many
// when it does, and always with these steps. `progress` is told of the tables of device links; anything but 0
// stops the work, which TQor_ColTransfGetError tells from a failure. The mask tells which inks of the
// destination may print converted colours; an empty one is that of the strategy. An ink that is kept in the
// output has its plate all the same. `refinement` names a refinement of the destination's press, null or
// "None" for none; one that cannot be read, or is for other inks, is left out, with a warning. `finish` may
// be null. `withoutTables` suits a few single colours: the whole job takes the exact way, which is slow for
// images.
TQOR_EXPORT int TQor_ColTransfInitConvert(std::shared_ptr<TColTransf> strategy,
                                          const std::vector<std::shared_ptr<TInk>>& inks,
                                          const double* opacities = nullptr, int inStep = 0, int inNoInk = 0,
                                          int inSolid = 255, int outStep = 0, int outNoInk = 0,
                                          int outSolid = 255, int isInterleaved = 1, int count = 0,
                                          std::function<int(void* link, int total, int done)> progress = {},
                                          const std::vector<bool>& inkMask = {},
                                          const char* refinement = nullptr, void* context = nullptr,
                                          TQorFinishConversion finish = nullptr, bool withoutTables = false);
// A plane for each ink that is printed, and one for each output channel, or null for a channel that nobody
// wants. Steps of 0 stay as they are; others hold from now on.
TQOR_EXPORT int TQor_ColTransfConvert(std::shared_ptr<TColTransf> strategy, const std::uint8_t* const* in,
                                      std::uint8_t* const* out, int count, int inStep = 0, int outStep = 0);
// All inks of a sample side by side, and all output channels, with the steps of the job.
TQOR_EXPORT int TQor_ColTransfConvertAligned(std::shared_ptr<TColTransf> strategy, const std::uint8_t* in,
                                             std::uint8_t* out, int count);
// Other threads that are converting with the job stop within a tenth of a second: their calls answer -1, and
// have written a part of their output. A job with the same spot inks begins at once when their links are
// kept.
TQOR_EXPORT int TQor_ColTransfEndConvert(std::shared_ptr<TColTransf> strategy, bool keepSpotLinks = false);

// Without converting: what tells the output channels then tells those for these inks. 1 when an ink is
// missing.
TQOR_EXPORT int TQor_ColTransfInitOutputSpace(std::shared_ptr<TColTransf> strategy,
                                              const std::vector<std::shared_ptr<TInk>>& inks);

// ---- what there is to convert ----

// Whether inks have to be converted, or may pass into the output as they are (None): each into the channel of
// its name, with nothing else printed. Inks are as opaque as they tell themselves.
TQOR_EXPORT TQor::ColTransfNeedsConvert TQor_ColTransfNeedsConvert(
    std::shared_ptr<TColTransf> strategy, const std::vector<std::shared_ptr<TInk>>& inks,
    const std::vector<bool>& inkMask = {});
// The same for one sample of the job that is prepared, with a value for each ink: 1 or 0.
TQOR_EXPORT int TQor_ColTransfSampleNeedsConvert(std::shared_ptr<TColTransf> strategy, const int* sample);
// Whether the job applies curves: 1 or 0 (0).
TQOR_EXPORT int TQor_ColTransfInitGetUseCurves(std::shared_ptr<TColTransf> strategy);
// Whether process inks go through a device link (false).
TQOR_EXPORT bool TQor_ColTransfNeedsDeviceLink(std::shared_ptr<TColTransf> strategy);
// Whether spot inks share it with them (false), however many there are.
TQOR_EXPORT bool TQor_GetUseUnifiedDeviceLinkForProcessAndSpot(
    std::shared_ptr<TColTransf> strategy, const std::vector<std::shared_ptr<TInk>>& inks);
TQOR_EXPORT bool TQor_GetUseUnifiedDeviceLinkForProcessAndSpot(TQor::ColTransfType type,
                                                               std::shared_ptr<TProc> source,
                                                               std::shared_ptr<TProc> destination);

// ---- tables of samples ----

// Makes a new table of the samples of another one. With `converts`, it has what the strategy prints for them,
// as it converts images; `before` is a strategy that converts them first, or null. Without, it has their own
// values, for the inks of the strategy's destination. `refinement` is as above.
//
// Unless it is to have values alone, it also tells the colours of the samples: with `converts` those that
// they are to have, on the source of the strategy (after `before`) with its dot gain; else those on its
// destination. Its values then are at most four for each sample, or seven named ones, and stand for the
// sample: 66.6 % of each tell of further inks, and spot inks come as the default press shows them.
//
// Columns of process inks are those of the source, in its order; columns of spot inks name them as
// "book/ink". Answers 0, or -1 for a table in error, -2 for one without samples or inks, -3 without a source
// or for an unknown spot ink, -4 when the source has fewer inks than the table, -5 when a strategy cannot
// convert or the refinement is for other inks, -7 without a destination, -8 for a colour that cannot be told,
// -9 for a new table in error, which comes along, -10 for spot inks that are not converted, and -11 without a
// strategy.
TQOR_EXPORT int TQor_ColTransfConvertCgats(
    std::shared_ptr<TColTransf> strategy, const std::shared_ptr<TCgats>& table,
    std::shared_ptr<TCgats>& converted, int converts = 1, int valuesOnly = 0,
    const char* refinement = nullptr,
    const std::function<int(void* link, int total, int done)>& progress = {},
    std::shared_ptr<TColTransf> before = {});

// ---- the log, which holds all samples of the jobs that begin from now on ----

TQOR_EXPORT void TQor_ColTransfSetLogging(std::shared_ptr<TColTransf> strategy, bool log);
// The file of the last job; empty without one ("").
TQOR_EXPORT std::string TQor_ColTransfGetLogPath(std::shared_ptr<TColTransf> strategy);
