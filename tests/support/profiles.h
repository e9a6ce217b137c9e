#pragma once

#include <gtest/gtest.h>
#include <lcms2.h>

#include <cmath>
#include <memory>
#include <string>

#include "platform/files/files.h"

// Profiles that come from elsewhere: installed ones, and some that Little CMS alone makes here.

// Names are below the folder of profiles, or whole paths.
inline std::string ProfilePath(const std::string& name) {
  return name.starts_with('/') ? name : "/usr/share/color/icc/" + name;
}
inline const std::string kCoatedPress = "/usr/share/scribus/profiles/ISOcoated_v2_300_bas.icc";

inline std::string ReadProfile(const std::string& name) { return ReadFile(ProfilePath(name)).value(); }

class InstalledProfiles : public testing::Test {
 protected:
  void SetUp() override {
    for (const char* name :
         {"ghostscript/default_cmyk.icc", "ghostscript/default_gray.icc", "ghostscript/lab.icc"})
      SkipWithout(name, "libgs-common");
    SkipWithout("sRGB.icc", "icc-profiles-free");
    SkipWithout(kCoatedPress, "scribus-data");
  }

 private:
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

// A press whose inks each take away light of their own, by tables of 16-bit numbers in both directions.
inline std::string SevenInkProfile() {
  const auto profile = NewProfile(cmsSigOutputClass, cmsSig7colorData);
  const auto toLab = [](const cmsUInt16Number* inks, cmsUInt16Number* lab, void*) -> cmsInt32Number {
    double light[3] = {1, 1, 1};
    for (int i = 0; i < 7; ++i)
      for (int c = 0; c < 3; ++c) light[c] *= 1 - inks[i] / 65535. * ((i + c) % 3 == 0 ? 0.6 : 0.1);
    lab[0] = std::lround(light[1] * 0xff00);
    lab[1] = std::lround(0x8000 + (light[0] - light[1]) * 0x7000);
    lab[2] = std::lround(0x8000 + (light[1] - light[2]) * 0x7000);
    return 1;
  };
  const auto toInks = [](const cmsUInt16Number* lab, cmsUInt16Number* inks, void*) -> cmsInt32Number {
    for (int i = 0; i < 7; ++i) inks[i] = 65535 - lab[i % 3] / (1 + i / 3);
    return 1;
  };
  const auto write = [&](cmsTagSignature tag, int inputs, int outputs, int grid, cmsSAMPLER16 sample) {
    cmsPipeline* const pipeline = cmsPipelineAlloc(nullptr, inputs, outputs);
    cmsStage* const table = cmsStageAllocCLut16bit(nullptr, grid, inputs, outputs, nullptr);
    cmsStageSampleCLut16bit(table, sample, nullptr, 0);
    cmsPipelineInsertStage(pipeline, cmsAT_BEGIN, table);
    cmsWriteTag(profile.get(), tag, pipeline);
    cmsPipelineFree(pipeline);
  };
  write(cmsSigAToB0Tag, 7, 3, 3, toLab);
  cmsLinkTag(profile.get(), cmsSigAToB1Tag, cmsSigAToB0Tag);
  write(cmsSigBToA0Tag, 3, 7, 9, toInks);
  const cmsCIEXYZ paper{0.8, 0.85, 0.6};
  cmsWriteTag(profile.get(), cmsSigMediaWhitePointTag, &paper);
  return BytesOf(profile);
}
