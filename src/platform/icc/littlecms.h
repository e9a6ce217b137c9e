#pragma once

#include <lcms2.h>

#include <array>
#include <memory>
#include <string>
#include <string_view>

#include "platform/parallel/forks.h"

// What the .cpp files of this folder share of Little CMS.

// The one context of the process. It refuses blocks larger than any that a profile of the permitted size
// needs, whatever sizes a damaged one claims; its messages become warnings.
cmsContext GetCmsContext();

template <auto Close>
struct CloseWith {
  template <class T>
  void operator()(T* handle) const {
    Close(handle);
  }
};
// Forks wait for it: Little CMS locks what all threads use, and nobody would unlock that in a child.
class ProfileHandle : TQor::NoFork, public std::unique_ptr<void, CloseWith<cmsCloseProfile>> {
 public:
  using unique_ptr::unique_ptr;
};

// The bytes must outlive it. Null when they are no profile.
ProfileHandle OpenProfile(std::string_view bytes);

// Empty when the profile cannot be written, or would exceed the permitted size.
std::string SaveProfile(cmsHPROFILE profile);

// The D50 of the ICC format, which its XYZ are relative to.
inline std::array<double, 3> WhiteOfFormat() {
  const cmsCIEXYZ& white = *cmsD50_XYZ();
  return {white.X, white.Y, white.Z};
}

// The white of the medium, or the one above when the profile has none that is a white.
std::array<double, 3> GetMediaWhite(cmsHPROFILE profile);
