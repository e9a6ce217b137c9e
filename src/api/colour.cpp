#include "tqor/colour.h"

#include "api/exported.h"
#include "platform/colour/labspace.h"

const char* const* TQor_GetColorSpaceList() { return TColorSpace::GetColorSpaceList().data(); }
int TQor_GetColorSpaceListSize() { return static_cast<int>(TColorSpace::GetColorSpaceList().size()); }

const char* const* TQor_GetDifferenceFunctionList(int colorSpace) {
  return TColorSpace::GetDifferenceFunctionList(colorSpace).data();
}
int TQor_GetDifferenceFunctionListSize(int colorSpace) {
  return static_cast<int>(TColorSpace::GetDifferenceFunctionList(colorSpace).size());
}

const char* const* TQor_GetDensityFunctionList(int* count) {
  const auto names = TSpectrum::GetDensityList();
  Write(count, static_cast<int>(names.size()));
  return names.data();
}
