#include <cmath>
#include <random>
#include <thread>

#include "library/tlibrary.h"
#include "platform/colour/cie.h"
#include "platform/icc/iccprofile.h"
#include "process/tproc_iccdev.h"
#include "support/profiles.h"

namespace {

using TQor::RenderingIntent;
using Colour = std::array<double, 3>;

const auto library = std::make_shared<TLibrary>("", "");

class IccProcess : public InstalledProfiles {};

// Device values in the order of a process with so many inks.
std::vector<double> RandomDevice(int colours, int inks) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> anyValue(0, 1);
  std::vector<double> device(colours * inks);
  for (double& value : device) value = anyValue(random);
  return device;
}

TEST_F(IccProcess, GivesTheColoursOfItsProfile) {
  for (const char* file : {"ghostscript/default_cmyk.icc", "sRGB.icc"}) {
    const std::string bytes = ReadProfile(file);
    TProcICCDev proc(library, bytes);
    ASSERT_EQ(proc.InitToXYZ({}), 0);
    const auto profile = Open(bytes);
    const Profile lab(cmsCreateLab2Profile(nullptr));
    const bool isRgb = proc.GetNrInks() == 3;
    const cmsHTRANSFORM peer = cmsCreateTransform(profile.get(), isRgb ? TYPE_RGB_DBL : TYPE_CMYK_DBL,
                                                  lab.get(), TYPE_Lab_DBL, INTENT_ABSOLUTE_COLORIMETRIC, 0);
    const int inks = proc.GetNrInks();
    const auto device = RandomDevice(100, inks);
    for (std::size_t i = 0; i < device.size(); i += inks) {
      Colour ours, theirs;
      ASSERT_EQ(proc.DoToXYZ(std::span(device).subspan(i, inks), ours, {}), 0);
      TLabSpace(WhiteOfD50()).XYZToLab(ours, ours);
      double values[4];
      for (int k = 0; k < inks; ++k) values[k] = isRgb ? device[i + k] : 100 * (1 - device[i + k]);
      cmsDoTransform(peer, values, theirs.data(), 1);
      for (int c = 0; c < 3; ++c) EXPECT_NEAR(ours[c], theirs[c], 0.05);
    }
    cmsDeleteTransform(peer);
  }
}

TEST_F(IccProcess, MayBeginToConvertOnManyThreadsAtOnce) {
  ProcHeader header = MakeProcHeader(TICCDeviceProf(ProfilePath("ghostscript/default_cmyk.icc")));
  header.name = "default_cmyk.icc";
  header.fileName.clear();
  header.sourcePath = ProfilePath("ghostscript");
  const auto device = RandomDevice(1000, 4);
  const auto convert = [&](TProcICCDev& proc) {
    std::vector<double> result;
    EXPECT_TRUE(proc.IsToXYZInitialised({}) || proc.InitToXYZ({}) == 0);
    EXPECT_TRUE(proc.IsFromXYZInitialised({}) || proc.InitFromXYZ({}) == 0);
    for (std::size_t i = 0; i < device.size(); i += 4) {
      Colour xyz;
      std::array<double, 4> back;
      double quality;
      EXPECT_EQ(proc.DoToXYZ(std::span(device).subspan(i, 4), xyz, {}), 0);
      EXPECT_EQ(proc.DoFromXYZ(xyz, back, quality, {}), 0);
      result.insert(result.end(), xyz.begin(), xyz.end());
      result.insert(result.end(), back.begin(), back.end());
    }
    return result;
  };
  TProcICCDev first(library, header), fresh(library, header);
  const auto expected = convert(first);
  std::array<std::vector<double>, 8> results;
  std::vector<std::thread> threads;
  for (auto& result : results) threads.emplace_back([&] { result = convert(fresh); });
  for (auto& thread : threads) thread.join();
  for (const auto& result : results) EXPECT_EQ(result, expected);
}

}  // namespace
