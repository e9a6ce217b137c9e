/*
 * Reads what an ICC process knows from its profile and copies it to places that the host provides.
 * Calls reach the ICC process through WithIccProc, which turns away other kinds of process; those
 * that copy plain tags or header data go on through TakeFromProfile, which also demands a loaded
 * profile and non-null places. The private data need a process of the house kind as well. Apart
 * from the reading, one call sets a switch on the process and one hands out the bytes of the whole
 * profile.
 */
#include <algorithm>
#include <cstdlib>

#include "api/exported.h"
#include "api/kept_texts.h"
#include "devicelink/black/tproc_link_gcr_par.h"
#include "platform/icc/iccprofile.h"
#include "platform/text/words.h"
#include "process/tproc_iccdev.h"
#include "tqor/process.h"

// What the profile of an ICC process tells.

namespace {

// The text functions take no length from the host, so this size is what they pass for its buffer.
// A host must provide at least 256 characters for each text.
constexpr std::size_t kTextSize = 256;

// Runs the body on the ICC process; for a part on the one that it belongs to.
template <class Result, class Body>
Result WithIccProc(const std::shared_ptr<TProc>& proc, Result otherwise, Body&& body) {
  return Exported(proc, otherwise, [&](TProc& p) {
    // The cast gives null for a process of another kind, and the caller's `otherwise` is then the
    // answer. The shared pointer keeps the base process alive while the body runs.
    const auto icc = std::dynamic_pointer_cast<TProcICCDev>(p.GetBaseProc());
    return icc ? body(*icc) : otherwise;
  });
}

// Where the host wants the answer; it may have forgotten a place.
using Places = std::initializer_list<const void*>;

// `failure` is the message when the profile cannot be loaded.
template <class Body>
int TakeFromProfile(const std::shared_ptr<TProc>& proc, Places places, std::string_view failure,
                    Body&& body) {
  // The checks run from the kind of process to the places to the profile, and the body writes only
  // after all have passed. One forgotten place thus stops the whole answer, so the host never gets
  // half of it.
  return WithIccProc(proc, -1, [&](TProcICCDev& icc) {
    if (std::ranges::count(places, nullptr) > 0) return -1;
    const TICCDeviceProf* const profile = icc.GetProfile();
    // This failure is the one that reports a message; a wrong kind of process or a null place
    // gives -1 silently.
    if (!profile) {
      error_mess_fl(failure, "tqor_proc");
      return -1;
    }
    body(*profile);
    return 0;
  });
}

}  // namespace

int TQor_ProcICCGetCopyRightTag(std::shared_ptr<TProc> proc, char* text) {
  return TakeFromProfile(
      proc, {text}, "TQor_ProcICCGetCopyRightTag : Could not get the CopyRight Tag of the ICC profile",
      [&](const TICCDeviceProf& profile) { strncpy_w0(text, kTextSize, profile.GetCopyRight()); });
}

int TQor_ProcICCGetProfileDescriptionTag(std::shared_ptr<TProc> proc, char* text) {
  return TakeFromProfile(
      proc, {text},
      "TQor_ProcICCGetProfileDescriptionTag : Could not get the ProfileDescription Tag of the ICC profile",
      [&](const TICCDeviceProf& profile) { strncpy_w0(text, kTextSize, profile.GetProfileDescription()); });
}

int TQor_ProcICCGetMediaWhitePointTag(std::shared_ptr<TProc> proc, double* xyz) {
  // The copy writes as many values as the media white holds, so `xyz` must have room for them.
  return TakeFromProfile(
      proc, {xyz},
      "TQor_ProcICCGetMediaWhitePointTag : Could not get the MediaWhitePoint Tag of the ICC profile",
      [&](const TICCDeviceProf& profile) { std::ranges::copy(profile.GetMediaWhite(), xyz); });
}

int TQor_ProcICCGetHeaderData(std::shared_ptr<TProc> proc, unsigned char* majorVersion,
                              unsigned char* minorVersion, unsigned char* month, unsigned char* day,
                              unsigned char* hour, unsigned char* minute, unsigned int* year) {
  // All seven places are listed because the body writes through each of them without a test.
  return TakeFromProfile(proc, {majorVersion, minorVersion, month, day, hour, minute, year},
                         "TQor_ProcICCGetHeaderData : Could not get the header data of the ICC profile",
                         [&](const TICCDeviceProf& profile) {
                           const auto header = profile.GetHeaderData();
                           *majorVersion = header.major;
                           *minorVersion = header.minor;
                           *month = header.month;
                           *day = header.day;
                           *hour = header.hour;
                           *minute = header.minute;
                           *year = header.year;
                         });
}

int TQor_ProcICCGetNrOfGridPointsA2B(std::shared_ptr<TProc> proc) {
  // -1 stands both for a process that is not ICC and for a profile without a number of grid points
  // to tell.
  return WithIccProc(proc, -1, [](TProcICCDev& icc) { return icc.GetNrOfGridPointsA2B().value_or(-1); });
}

int TQor_ProcICCGetNrOfGridPointsB2A(std::shared_ptr<TProc> proc) {
  return WithIccProc(proc, -1, [](TProcICCDev& icc) { return icc.GetNrOfGridPointsB2A().value_or(-1); });
}

TQor::GamutMapping TQor_ProcICCGetGamutMappingTechnique(std::shared_ptr<TProc> proc) {
  // OfProcess doubles as the answer for a process that is not ICC, so it does not prove that a
  // profile was read.
  return WithIccProc(proc, TQor::GamutMapping::OfProcess,
                     [](TProcICCDev& icc) { return icc.GetGamutMappingTechnique(); });
}

std::shared_ptr<const TProcLinkGCRPar> TQor_ProcICCGetGCRParam(std::shared_ptr<TProc> proc) {
  return WithIccProc(proc, std::shared_ptr<const TProcLinkGCRPar>(),
                     [](TProcICCDev& icc) { return icc.GetGCRPar(); });
}

int TQor_ProcICCGetGCRName(std::shared_ptr<TProc> proc, const char** name) {
  // Goes through the function above, so a process that is not ICC yields empty parameters and ends
  // in -1 with `name` unwritten.
  const auto blackGeneration = TQor_ProcICCGetGCRParam(proc);
  if (!blackGeneration || !name) return -1;
  *name = blackGeneration->GetName().c_str();
  return 0;
}

bool TQor_ProcIsICCProcWithPrivateTag(std::shared_ptr<TProc> proc) {
  return WithIccProc(proc, false, [](TProcICCDev& icc) {
    // The tag is looked up in the profile, so an ICC process whose profile cannot be had answers
    // false.
    const TICCDeviceProf* const profile = icc.GetProfile();
    return profile && profile->GetVanuPrivateTag();
  });
}

int TQor_ProcICCGetPrivateData(std::shared_ptr<TProc> proc, char* measuredProfile,
                               const char* const** dotGainCurves, const char* const** refinementCurves,
                               TQor::Resolution* resolution) {
  // The places are checked before the first write. The profile name and the resolution are then
  // cleared at once, so they read as empty if the call fails later; the two curve pointers are
  // written on success alone.
  if (!measuredProfile || !dotGainCurves || !refinementCurves || !resolution) return -1;
  *measuredProfile = '\0';
  *resolution = {};
  return WithIccProc(proc, -1, [&](TProcICCDev& icc) {
    // Having a resolution is the condition for all that follows: a process that is not of the
    // house kind gets none here and leaves with -1 before the private tag is dereferenced.
    const auto resolutionOfTable = icc.IsHouseICCProc() ? icc.GetResolution() : std::nullopt;
    if (!resolutionOfTable) return -1;
    // The host gets no count with the curves, so each list is brought to exactly one text per ink.
    // With 4 inks, a tag that names 2 curves is filled up with 2 empty texts, and one with 6 loses
    // the last 2.
    const auto keepForAllInks = [&](std::vector<std::string> names) {
      names.resize(icc.GetNrInks());
      return KeepTexts(names);
    };
    const ICCPrivateTag& tag = *icc.GetPrivateTag();
    strncpy_w0(measuredProfile, kTextSize, tag.measuredProfileName);
    *dotGainCurves = keepForAllInks(tag.dotGainSimulationCurves);
    *refinementCurves = keepForAllInks(tag.refinementCurves);
    *resolution = *resolutionOfTable;
    return 0;
  });
}

int TQor_ProcICCSetForceB2A(std::shared_ptr<TProc> proc, bool force) {
  // 0 says that the switch was set, whichever way; -1 says that there was no ICC process to set it
  // on.
  return WithIccProc(proc, -1, [force](TProcICCDev& icc) {
    icc.SetForceB2A(force);
    return 0;
  });
}

char* TQor_ProcICCToBinaryStream(std::shared_ptr<TProc> proc, int* size) {
  // Returns a copy of the profile in a block from malloc, which the host owns and must release
  // with free. The bytes may contain zeros, so their number comes from `size` and not from a
  // terminator.
  return WithIccProc(size ? proc : nullptr, static_cast<char*>(nullptr), [&](TProcICCDev& icc) -> char* {
    *size = 0;
    const TICCDeviceProf* const profile = icc.GetProfile();
    if (!profile) return nullptr;
    const std::string& bytes = profile->GetProfile();
    char* const block = static_cast<char*>(std::malloc(bytes.size()));
    // `size` still holds 0 at this point and gets its real value after the copy, so a null block
    // is never paired with a length.
    if (!block) return nullptr;
    std::ranges::copy(bytes, block);
    *size = static_cast<int>(bytes.size());
    return block;
  });
}
