/*
 * Opens and saves profiles through one Little CMS context, which is made at the first call and
 * then serves the whole process. Opening lays a read-only stream over the caller's bytes, so that
 * the library fetches tags from that memory while the handle lives. Saving writes into a new
 * string. The memory functions here bound the blocks that the library gets.
 */
#include "platform/icc/littlecms.h"

#include <lcms2_plugin.h>

#include <cstdlib>
#include <cstring>

#include "platform/icc/iccprofile.h"
#include "platform/text/messages.h"

namespace {

// Tables of bytes are held as 16-bit numbers.
constexpr cmsUInt32Number kLargestBlock = 2 * kMaximumProfileSize;

void* Allocate(cmsContext, cmsUInt32Number size) {
  return size <= kLargestBlock ? std::malloc(size) : nullptr;
}

void* Reallocate(cmsContext, void* block, cmsUInt32Number size) {
  return size <= kLargestBlock ? std::realloc(block, size) : nullptr;
}

void Free(cmsContext, void* block) { std::free(block); }

void Warn(cmsContext, cmsUInt32Number, const char* text) { reuse_warn(kWarning, text); }

// Little CMS's own reader copies the bytes.
cmsIOHANDLER* ReadInPlace(std::string_view bytes) {
  auto* const reader = new cmsIOHANDLER{};
  reader->stream = const_cast<char*>(bytes.data());
  reader->ContextID = GetCmsContext();
  reader->ReportedSize = static_cast<cmsUInt32Number>(bytes.size());
  // What a writer has used is how far this one has read.
  reader->Read = [](cmsIOHANDLER* from, void* to, cmsUInt32Number size, cmsUInt32Number count) {
    // In 64 bits the product cannot wrap, and as UsedSpace never passes ReportedSize, the
    // subtraction cannot either. With 4 bytes left, a request for 2 times 4 gives 0 and leaves the
    // place as it was.
    const std::uint64_t wanted = std::uint64_t{size} * count;
    if (wanted > from->ReportedSize - from->UsedSpace) return cmsUInt32Number{0};
    std::memcpy(to, static_cast<const char*>(from->stream) + from->UsedSpace, wanted);
    from->UsedSpace += static_cast<cmsUInt32Number>(wanted);
    return count;
  };
  reader->Seek = [](cmsIOHANDLER* from, cmsUInt32Number place) -> cmsBool {
    if (place > from->ReportedSize) return FALSE;
    from->UsedSpace = place;
    return TRUE;
  };
  reader->Tell = [](cmsIOHANDLER* from) { return from->UsedSpace; };
  reader->Write = [](cmsIOHANDLER*, cmsUInt32Number, const void*) -> cmsBool { return FALSE; };
  // Frees the reader alone: the bytes belong to the caller.
  reader->Close = [](cmsIOHANDLER* from) -> cmsBool {
    delete from;
    return TRUE;
  };
  return reader;
}

}  // namespace

cmsContext GetCmsContext() {
  static const cmsContext context = [] {
    cmsPluginMemHandler memory{};
    memory.base = {cmsPluginMagicNumber, 2000, cmsPluginMemHandlerSig, nullptr};
    memory.MallocPtr = Allocate;
    memory.FreePtr = Free;
    memory.ReallocPtr = Reallocate;
    // The memory functions have to be given here, since the context's own blocks come from them
    // too.
    const cmsContext made = cmsCreateContext(&memory, nullptr);
    cmsSetLogErrorHandlerTHR(made, Warn);
    return made;
  }();
  return context;
}

ProfileHandle OpenProfile(std::string_view bytes) {
  return ProfileHandle(cmsOpenProfileFromIOhandlerTHR(GetCmsContext(), ReadInPlace(bytes)));
}

std::string SaveProfile(cmsHPROFILE profile) {
  cmsUInt32Number size = 0;
  // Without a buffer the call only finds the size, which the buffer of the second call needs.
  if (!cmsSaveProfileToMem(profile, nullptr, &size) || size > kMaximumProfileSize) return {};
  std::string bytes(size, '\0');
  if (!cmsSaveProfileToMem(profile, bytes.data(), &size)) return {};
  return bytes;
}

std::array<double, 3> GetMediaWhite(cmsHPROFILE profile) {
  const auto* white = static_cast<cmsCIEXYZ*>(cmsReadTag(profile, cmsSigMediaWhitePointTag));
  // One component at or below 0 is enough: a white of 0.96, 1, 0 is replaced whole.
  if (!white || white->X <= 0 || white->Y <= 0 || white->Z <= 0) return WhiteOfFormat();
  return {white->X, white->Y, white->Z};
}
