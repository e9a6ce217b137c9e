#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>

#include "api/exported.h"
#include "platform/text/names.h"
#include "platform/text/words.h"
#include "tqor/names.h"

namespace {

int MakeLegal(std::string_view source, std::string_view illegal, char replacement, char* destination) {
  int replaced = 0;
  for (const char c : source) {
    const bool isIllegal = illegal.find(c) != illegal.npos;
    if (isIllegal) replaced = 1;
    *destination++ = isIllegal ? replacement : c;
  }
  *destination = 0;
  return replaced;
}

}  // namespace

int TQor_MakeLegalInkBookName(const char* source, char* destination) {
  return MakeLegal(View(source), kNameSet, '_', destination);
}

int TQor_MakeLegalProcName(const char* source, char* destination) {
  return MakeLegal(View(source), kNameSet, '_', destination);
}

int TQor_MakeLegalInkName(const char* source, char* destination) {
  return MakeLegal(CutText(View(source), 255), kInkNameSet, ' ', destination);
}
