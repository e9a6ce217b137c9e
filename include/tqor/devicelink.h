#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "tqor/colour.h"
#include "tqor/library.h"
#include "tqor/rendering.h"

// Device links: images and colours from one process to another. This takes a picture in RGB to a press that
// was measured:
//
//   const auto link = TQor_ProcLinkNew(library, "dorvu", TQor_ProcDBNew(library, "srgb.icc"), press,
//                                      {.inNoInk = 255,
//                                       .inSolid = 0,
//                                       .gcr = TQor_ProcLinkGCRParFind(library, "GCR medium"),
//                                       .blackPointCompensation = true});
//   TQor_ProcLinkConvertAligned(link, picture, 3, printed, 4, pixels);
//
// The set lets black hold the greys. Without one, and without a profile that has its own black, they are made
// of cyan, magenta and yellow alone, which a little more gain tints, and shadows take up to 400 percent of
// ink. Matched black points keep the shadows apart: without, all that is darker than the press prints as one
// black, which on uncoated paper are the greys up to 70.
//
// Threads can share a link: any number of them may convert with it at once.
//
// A link is told by its product, the folder of the library that it is stored in, and its name; both are
// compared in any letter case. Texts are UTF-8; those that come back belong to the link and stay good until
// it changes. Whatever is asked of an empty library or link gives the value in brackets; functions that
// answer an int answer 0 when done and -1 when not, unless told otherwise.

class TCleanColorsSettings;
class TProc;
class TProcLink;
class TProcLinkGCRPar;

namespace TQor {

// What a unified link keeps for each combination of its inks: the device values of the destination, or Lab,
// which a second table turns into them.
enum class UnifiedMode : std::int32_t { DeviceValues = 0, Lab = 1 };

// What a device link is to do.
struct ProcLinkPar {
  // Null stands for the library's default.
  const TIlluminant* illuminant = nullptr;
  const TObserver* observer = nullptr;
  const TMeasGeom* geometry = nullptr;

  // The bytes that stand for no ink and for solid, in the source and in the destination. They differ.
  std::int32_t inNoInk = 0, inSolid = 255, outNoInk = 0, outSolid = 255;

  // XYZ, on either side, are colours in the light, which no intent changes. Lab counts from the paper, unless
  // this is Absolute.
  RenderingIntent intent = RenderingIntent::Relative;
  // Text in black alone is printed with black, unless the table of a profile tells the inks.
  BlackGeneration blackMap = BlackGeneration::Separation;
  // Inks from the profile's own table, rather than from the inverse of its colours. Where the request asks
  // for a black of its own, the table tells the colours alone.
  bool useB2A = true;
  GamutMapping gamutMapping = GamutMapping::Default;
  Resolution resolution{};
  CmykPolicy cmykPolicy = CmykPolicy::Off;
  // Of the policy WithinTolerance, which is as Off for unified links. Links to more than four inks that go by
  // it can't be stored.
  double tolerance = 0;
  // How black is made, as "GCR medium" of black_generation.h does. Empty: as little as colours can do with,
  // unless a profile's own table or the black of the source tells it.
  std::shared_ptr<const TProcLinkGCRPar> gcr{};

  // A unified link between the same processes, whose tables a new one may take over.
  std::shared_ptr<TProcLink> baseLink{};
  bool reuse = true;  // take an equal link that exists already

  std::vector<bool> inkMask{};  // which inks of the destination may be used; empty: all
  std::string refinement{};     // the name of a device-link refinement
  // Brings the darkest colour of the source to the darkest grey of the destination, and all others in
  // proportion. Pictures from a screen want it.
  bool blackPointCompensation = false;
  std::shared_ptr<const TCleanColorsSettings> cleanColors{};
  std::int32_t maxCoverage = 0;  // the most ink on a spot, in percent of one solid; 0: any amount

  // For sources with spot inks. Processes of TQor_ProcUnifiedNew have it in any case, unless the policy is
  // WithinTolerance. The mode of the black settings has no effect.
  bool unified = false;
  UnifiedMode unifiedMode = UnifiedMode::Lab;
  std::int32_t blackSettingsMode = 0;
  // For each ink of the source the device values that its solid is to become; empty lists leave that open.
  std::vector<std::vector<double>> solids{};
};

}  // namespace TQor

// ---- making and finding links (an empty one) ----

// A link that does what is asked for, which can be an existing one. RGB pictures go to a press from a process
// like "srgb.icc", and those in Lab, coded as lab_pixels.h tells, from TQor_ProcLabNew, with `inNoInk` 255
// and `inSolid` 0: else their negative is printed.
TQOR_EXPORT std::shared_ptr<TProcLink> TQor_ProcLinkNew(std::shared_ptr<TQorLibrary> library,
                                                        const char* product, std::shared_ptr<TProc> source,
                                                        std::shared_ptr<TProc> destination,
                                                        const TQor::ProcLinkPar& request = {});
// From a process to itself, with another black.
TQOR_EXPORT std::shared_ptr<TProcLink> TQor_ProcLinkGCRNew(std::shared_ptr<TQorLibrary> library,
                                                           const char* product, std::shared_ptr<TProc> proc,
                                                           const TQor::ProcLinkPar& request);
// The stored link of that name, for these bytes.
TQOR_EXPORT std::shared_ptr<TProcLink> TQor_ProcLinkDBNew(std::shared_ptr<TQorLibrary> library,
                                                          const char* product, const char* name,
                                                          int inNoInk = 0, int inSolid = 255,
                                                          int outNoInk = 0, int outSolid = 255);
// Whether stored links are left out where an existing one would do. Answers what it was before (false).
TQOR_EXPORT bool TQor_ProcLinkFacDisableDBSearch(std::shared_ptr<TQorLibrary> library, bool disable);

// Converts one colour, from device values of the source to those of the destination: 1.0 for no ink and 0.0
// for solid. Lab and XYZ come and go as parts of their ranges, 110 for L, -127 to 128 for a and b and 100 for
// XYZ, unless the link has more than four inks. The pointers without a name have no meaning.
using TQorLinkFunction = int (*)(void* data, void*, const double* source, double* destination, double*);

// A link with the processes and bytes of another one, but the colours of a function of the host, which is
// asked at once, on this thread, and never again; -1 is a failure. Curves have 256 values for each ink, from
// solid to none, that stand in the place of its device values before and behind the function; null changes
// nothing. A stored one prints no more once its processes have other inks, or have them in another order.
TQOR_EXPORT std::shared_ptr<TProcLink> TQor_ProcLinkNewUserDefined(std::shared_ptr<TProcLink> link,
                                                                   void* data, TQorLinkFunction function,
                                                                   TQor::BlackGeneration blackMap,
                                                                   const double* sourceCurves,
                                                                   const double* destinationCurves);
// The same without curves; the flag has no meaning.
TQOR_EXPORT std::shared_ptr<TProcLink> TQor_ProcLinkNewUserDefinedMC(std::shared_ptr<TProcLink> link,
                                                                     void* data, TQorLinkFunction function,
                                                                     bool unused);
// With any number of spot inks. The function is asked whenever an image brings a new colour, by one thread at
// a time, as others wait; with any answer but 0 that image fails, and the next one with it asks again.
TQOR_EXPORT std::shared_ptr<TProcLink> TQor_ProcLinkUnifiedNewUserDefined(
    std::shared_ptr<TProcLink> link,
    std::function<int(const double* source, double* destination, double*)> function);

// ---- images ----

// What a pixel becomes depends neither on the size of an image nor on what was converted before. The first
// one, however small, waits for the tables of its link; single colours do without by
// TQor_ProcLinkConvertAlignedDouble.

// A plane of bytes for each ink, or null for one of the destination that nobody wants; steps are the bytes
// between neighbouring pixels and may be negative. Planes may be converted in place.
TQOR_EXPORT int TQor_ProcLinkConvert(std::shared_ptr<TProcLink> link, const std::uint8_t* const* in,
                                     int inStep, std::uint8_t* const* out, int outStep, int count);
// All inks of a pixel side by side, so steps are at least as many: smaller ones are refused.
TQOR_EXPORT int TQor_ProcLinkConvertAligned(std::shared_ptr<TProcLink> link, const std::uint8_t* in,
                                            int inStep, std::uint8_t* out, int outStep, int count);
// The same for pixels of four bytes, with steps in pixels. -1 for links with more inks.
TQOR_EXPORT int TQor_ProcLinkConvertLong(std::shared_ptr<TProcLink> link, const std::uint32_t* in, int inStep,
                                         std::uint32_t* out, int outStep, int count);
// Four inks side by side to those of the destination, as if the source had no others. 1 when that fails, as
// it does for links between processes of up to four inks.
TQOR_EXPORT int TQor_ProcLinkMCConvertAsCMYK(std::shared_ptr<TProcLink> link, const std::uint8_t* in,
                                             int inStep, std::uint8_t* out, int outStep, int count);
// In full precision, but by tables where only these know the colours. Values lie between those for no ink and
// for solid, and steps are in values. It ends with the first colour that cannot be converted.
TQOR_EXPORT int TQor_ProcLinkConvertAlignedDouble(std::shared_ptr<TProcLink> link, const double* in,
                                                  int inStep, double* out, int outStep, int count);

// Tables are made when the first image comes, or here; `anew` even where there are some. -2 when there is not
// enough memory.
TQOR_EXPORT int TQor_ProcLinkMakeAcceleration(std::shared_ptr<TProcLink> link, bool anew);
TQOR_EXPORT int TQor_ProcLinkUnloadAcceleration(std::shared_ptr<TProcLink> link);

// ---- what a link is ----

TQOR_EXPORT const char* TQor_ProcLinkGetName(std::shared_ptr<const TProcLink> link);  // (null)
TQOR_EXPORT const char* TQor_ProcLinkGetProd(std::shared_ptr<const TProcLink> link);  // its product (null)
// Its processes (null).
TQOR_EXPORT const char* TQor_ProcLinkGetSrcName(std::shared_ptr<const TProcLink> link);
TQOR_EXPORT const char* TQor_ProcLinkGetDstName(std::shared_ptr<const TProcLink> link);
// Equal for links that convert the same and keep the same private texts, whatever they are called. When
// `failed` is set, the text tells why.
TQOR_EXPORT std::string TQor_ProcLinkGetContentHash(std::shared_ptr<TProcLink> link, bool& failed);
// The black that the classic separation makes for a Lab by the link's settings, also where a function of the
// host converts; -1 for a destination without black.
TQOR_EXPORT int TQor_ProcLinkGetK(std::shared_ptr<TProcLink> link, const double* lab, double* black);
// Texts that a host keeps in links of more than four inks, by name in any letter case. Each name can be added
// once. Asking answers how long the text is.
TQOR_EXPORT int TQor_ProcLinkAddPrivateTag(std::shared_ptr<TProcLink> link, const char* name,
                                           const char* value);
TQOR_EXPORT int TQor_ProcLinkGetPrivateTag(std::shared_ptr<TProcLink> link, const char* name,
                                           const char** value);

// ---- storing ----

// The next saving stores it under that name. A stored link keeps its former entry, too.
TQOR_EXPORT int TQor_ProcLinkSetName(std::shared_ptr<TProcLink> link, const char* name);
// Into the library, with its tables, in place of another link of that name; -1 when that is a strategy's own,
// and for processes that aren't stored, as those of TQor_ProcUnifiedNew never are.
TQOR_EXPORT int TQor_ProcLinkSaveInDB(std::shared_ptr<TProcLink> link, int unused);
// Makes the folder of a product.
TQOR_EXPORT int TQor_ProcLinkDBNewProduct(std::shared_ptr<TQorLibrary> library, const char* product);
// Writes a list of all stored links to the standard output. Answers 0.
TQOR_EXPORT int TQor_DumpProcLinks(std::shared_ptr<TQorLibrary> library);
// Writes what a stored link prints for each colour that its tables hold, and by how much that misses the
// colour of the source. The file is named after the link, with "_pldump.txt" at the end, and lies in the
// folder that the environment names as ZEL_QOR_LOG, else in the current one.
TQOR_EXPORT int TQor_PLSnoop(std::shared_ptr<TQorLibrary> library, const char* product, const char* name);
