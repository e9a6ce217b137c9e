/*
 * Finds installed ICC profiles and wraps those of Little CMS so that their handles close
 * themselves. Tests on installed profiles derive from the fixture, which skips them where a file
 * is missing. For the others NewProfile gives a bare profile to be filled, BytesOf turns one into
 * bytes, and Open reads bytes back.
 */
#pragma once

#include <gtest/gtest.h>
#include <lcms2.h>

#include <memory>
#include <string>

#include "platform/files/files.h"

// Profiles that come from elsewhere: installed ones, and some that Little CMS alone makes here.

inline std::string ProfilePath(const std::string& name) { return "/usr/share/color/icc/" + name; }

inline std::string ReadProfile(const std::string& name) { return ReadFile(ProfilePath(name)).value(); }

class InstalledProfiles : public testing::Test {
 protected:
  void SetUp() override {
    for (const char* name :
         {"ghostscript/default_cmyk.icc", "ghostscript/default_gray.icc", "ghostscript/lab.icc"})
      SkipWithout(name, "libgs-common");
    SkipWithout("sRGB.icc", "icc-profiles-free");
  }

 private:
  // The macro returns from this function alone, so SetUp goes on and reports each missing file;
  // the test body doesn't run.
  static void SkipWithout(const std::string& name, const char* package) {
    if (!IsExistingNonDirectory(ProfilePath(name)))
      GTEST_SKIP() << ProfilePath(name) << " is missing. It comes with the Debian package " << package << ".";
  }
};

struct CloseProfile {
  void operator()(void* profile) const { cmsCloseProfile(profile); }
};
using Profile = std::unique_ptr<void, CloseProfile>;

inline Profile Open(const std::string& bytes) {
  return Profile(cmsOpenProfileFromMem(bytes.data(), bytes.size()));
}

inline std::string BytesOf(const Profile& profile) {
  cmsUInt32Number size = 0;
  // Without a buffer this only works out the size, which the second call needs.
  cmsSaveProfileToMem(profile.get(), nullptr, &size);
  std::string bytes(size, '\0');
  cmsSaveProfileToMem(profile.get(), bytes.data(), &size);
  return bytes;
}

inline Profile NewProfile(cmsProfileClassSignature deviceClass, cmsColorSpaceSignature space,
                          double version = 2.4) {
  Profile profile(cmsCreateProfilePlaceholder(nullptr));
  cmsSetProfileVersion(profile.get(), version);
  cmsSetDeviceClass(profile.get(), deviceClass);
  cmsSetColorSpace(profile.get(), space);
  cmsSetPCS(profile.get(), cmsSigLabData);
  return profile;
}
