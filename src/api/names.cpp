#include "tqor/names.h"

#include <algorithm>

#include "api/exported.h"
#include "platform/text/names.h"

namespace {

// Puts the legal name into the buffer of a host, which may be that of the source. 1 when it has other
// characters.
int WriteLegal(std::string_view source, std::string_view legal, char* destination) {
  if (!destination) {
    error_mess_fl("A legal name needs a place to go.");
    return -1;
  }
  const bool isSame = source.starts_with(legal);
  *std::ranges::copy(legal, destination).out = 0;
  return isSame ? 0 : 1;
}

}  // namespace

int TQor_MakeLegalInkBookName(const char* source, char* destination) {
  return WriteLegal(View(source), MakeLegalName(View(source)), destination);
}

int TQor_MakeLegalProcName(const char* source, char* destination) {
  return WriteLegal(View(source), MakeLegalName(View(source)), destination);
}

int TQor_MakeLegalInkName(const char* source, char* destination) {
  return WriteLegal(View(source), MakeLegalInkName(View(source)), destination);
}
