/*
 * Converts device values to XYZ and back with the methods of TICCDeviceProf and holds the results
 * against Little CMS, which Peer runs on the same bytes. SevenInkProfile builds a press in memory,
 * so that tables for more than four inks are covered beside the installed profiles. Random values
 * come from generators with a fixed seed, so a failure repeats. The remaining tests need no peer:
 * they ask for equal results on many threads, a display white of D50, shadows that do not depend
 * on the version, the distance from the gamut, and failure for values or tables that give no
 * result.
 */
#include "platform/icc/iccmethod.h"

#include <algorithm>
#include <cmath>
#include <random>
#include <thread>

#include "platform/colour/cie.h"
#include "platform/icc/iccprofile.h"
#include "support/profiles.h"

namespace {

using Color = std::array<double, 3>;
constexpr auto kToXYZ = TICCMethodContext::ToXYZ, kFromXYZ = TICCMethodContext::FromXYZ;

// A press whose inks each take away light of their own, by curves around tables of 16-bit numbers in both
// directions.
std::string SevenInkProfile(cmsProfileClassSignature of = cmsSigOutputClass, double version = 2.4) {
  const auto profile = NewProfile(of, cmsSig7colorData, version);
  const auto toLab = [](const cmsUInt16Number* inks, cmsUInt16Number* lab, void*) -> cmsInt32Number {
    double light[3] = {1, 1, 1};
    // Full ink 0 multiplies the first light by 0.4 and the other two by 0.9; inks 3 and 6 act like
    // it, while the rest weigh on the second or third light. Without ink all stay 1, which gives
    // 0xff00, 0x8000, 0x8000, the white of the 16-bit Lab encoding of version 2.
    for (int i = 0; i < 7; ++i)
      for (int c = 0; c < 3; ++c) light[c] *= 1 - inks[i] / 65535. * ((i + c) % 3 == 0 ? 0.6 : 0.1);
    lab[0] = std::lround(light[1] * 0xff00);
    // The difference of two lights lies between -1 and 1, so this value and the next stay between
    // 0x1000 and 0xf000 and cannot overflow 16 bits.
    lab[1] = std::lround(0x8000 + (light[0] - light[1]) * 0x7000);
    lab[2] = std::lround(0x8000 + (light[1] - light[2]) * 0x7000);
    return 1;
  };
  const auto toInks = [](const cmsUInt16Number* lab, cmsUInt16Number* inks, void*) -> cmsInt32Number {
    // The division i / 3 is one of integers: inks 0 to 2 take a whole Lab value, 3 to 5 half of it
    // and ink 6 a third. As the divisor is at least 1, the difference does not fall below 0.
    for (int i = 0; i < 7; ++i) inks[i] = 65535 - lab[i % 3] / (1 + i / 3);
    return 1;
  };
  // The sampler is called once for every node, which limits the grid: 3 levels of 7 inks are 2187
  // nodes, and 9 levels of 3 Lab values are 729.
  const auto write = [&](cmsTagSignature tag, int inputs, int outputs, int grid, cmsSAMPLER16 sample) {
    cmsPipeline* const pipeline = cmsPipelineAlloc(nullptr, inputs, outputs);
    cmsStage* const table = cmsStageAllocCLut16bit(nullptr, grid, inputs, outputs, nullptr);
    cmsStageSampleCLut16bit(table, sample, nullptr, 0);
    cmsPipelineInsertStage(pipeline, cmsAT_BEGIN, table);
    const auto addCurves = [&](cmsStageLoc place, int channels, double gamma) {
      cmsToneCurve* const curve = cmsBuildGamma(nullptr, gamma);
      const std::vector<cmsToneCurve*> curves(channels, curve);
      // The stage copies the curves it is given, so one curve can serve all channels and be freed
      // right after.
      cmsPipelineInsertStage(pipeline, place, cmsStageAllocToneCurves(nullptr, channels, curves.data()));
      cmsFreeToneCurve(curve);
    };
    // The table is already in the pipeline, so these curves land before it and the next ones after
    // it. Curves, table, curves is the order that the table types of the format can store.
    addCurves(cmsAT_BEGIN, inputs, 1.3);
    addCurves(cmsAT_END, outputs, 0.9);
    cmsWriteTag(profile.get(), tag, pipeline);
    cmsPipelineFree(pipeline);
  };
  write(cmsSigAToB0Tag, 7, 3, 3, toLab);
  // Both tags share one table. The saturation intent gets none, and the way from Lab to inks has
  // only its perceptual table.
  cmsLinkTag(profile.get(), cmsSigAToB1Tag, cmsSigAToB0Tag);
  write(cmsSigBToA0Tag, 3, 7, 9, toInks);
  // Clearly yellower than D50, so that absolute and relative results differ and a mix-up of the
  // two would show.
  const cmsCIEXYZ paper{0.8, 0.85, 0.6};
  cmsWriteTag(profile.get(), cmsSigMediaWhitePointTag, &paper);
  return BytesOf(profile);
}

// Little CMS asked directly. Its own formats give inks in percent, the reverse of device values, and Lab as
// such.
class Peer {
 public:
  Peer(const std::string& bytes, int intent) : profile_(Open(bytes)), xyz_(cmsCreateXYZProfile()) {
    // Version 4, which it would have, asks for black-point compensation.
    for (const auto* end : {&profile_, &xyz_}) cmsSetEncodedICCversion(end->get(), 0x02400000);
    space_ = cmsGetColorSpace(profile_.get());
    const int channels = cmsChannelsOf(space_);
    // A size of 0 bytes stands for double, because 8 does not fit the three bits that the format
    // has for it.
    const cmsUInt32Number device =
        FLOAT_SH(1) | COLORSPACE_SH(_cmsLCMScolorSpace(space_)) | CHANNELS_SH(channels) | BYTES_SH(0);
    toXYZ_ = cmsCreateTransform(profile_.get(), device, xyz_.get(), TYPE_XYZ_DBL, intent, 0);
    fromXYZ_ = cmsCreateTransform(xyz_.get(), TYPE_XYZ_DBL, profile_.get(), device, intent, 0);
  }
  ~Peer() {
    cmsDeleteTransform(toXYZ_);
    cmsDeleteTransform(fromXYZ_);
  }

  // Takes device values from 0 to 1, where 1 means no ink, and gives XYZ on a scale of 100. An ink
  // value of 0.25 becomes 75 percent; for Lab, a second value of 0.75 becomes an a of 64. The
  // argument is a copy because it is converted in place.
  Color ToXYZ(std::vector<double> device) const {
    if (space_ == cmsSigLabData)
      device = {100 * device[0], 256 * (device[1] - 0.5), 256 * (device[2] - 0.5)};
    else if (!IsLight())
      for (double& value : device) value = 100 * (1 - value);
    Color xyz;
    cmsDoTransform(toXYZ_, device.data(), xyz.data(), 1);
    for (double& value : xyz) value *= 100;
    return xyz;
  }

  // The reverse of ToXYZ, from a scale of 100 back to device values. Lab returns before the limits
  // of 0 and 1 are applied, and they hold for the other spaces.
  std::vector<double> FromXYZ(Color xyz) const {
    for (double& value : xyz) value /= 100;
    std::vector<double> device(cmsChannelsOf(space_));
    cmsDoTransform(fromXYZ_, xyz.data(), device.data(), 1);
    if (space_ == cmsSigLabData) return {device[0] / 100, device[1] / 256 + 0.5, device[2] / 256 + 0.5};
    for (double& value : device) value = std::clamp(IsLight() ? value : 1 - value / 100, 0., 1.);
    return device;
  }

 private:
  // These spaces already run from 0 to 1 and grow with the light, so they need neither the percent
  // nor the reversal of inks.
  bool IsLight() const { return space_ == cmsSigRgbData || space_ == cmsSigGrayData; }

  Profile profile_, xyz_;
  cmsColorSpaceSignature space_;
  cmsHTRANSFORM toXYZ_, fromXYZ_;
};

TEST_F(InstalledProfiles, ConvertAsLittleCmsDoesByEveryIntent) {
  const std::string profiles[] = {ReadProfile("ghostscript/default_cmyk.icc"),
                                  ReadProfile("sRGB.icc"),
                                  ReadProfile("ghostscript/default_gray.icc"),
                                  ReadProfile("ghostscript/lab.icc"),
                                  SevenInkProfile(),
                                  SevenInkProfile(cmsSigOutputClass, 4.3),
                                  SevenInkProfile(cmsSigColorSpaceClass)};
  for (const auto& bytes : profiles) {
    const auto profile = TICCDeviceProf::FromBytes(bytes);
    const Color d50{0.9642, 1, 0.8249};
    // The type alone does not tell inks from lights here: the colour space class, which is "mon"
    // for Lab, is also given to a seven-ink profile. More than three channels therefore count as
    // inks whatever the type.
    const bool isOfInks = profile.GetNrInks() > 3 || profile.GetType() != "mon";
    const Color paper = isOfInks ? profile.GetMediaWhite() : d50;
    for (int intent = 0; intent < 4; ++intent) {
      SCOPED_TRACE(profile.GetProfileName() + ", intent " + std::to_string(intent));
      const Peer peer(bytes, intent);
      auto toXYZ = profile.GetMethod({kToXYZ, intent});
      // A profile may lack the table of an intent, and -1 takes one that is there. The way back
      // gets no second try below: it has to exist for all four intents, even for the seven inks
      // with their single table.
      if (!toXYZ) toXYZ = profile.GetMethod({kToXYZ, -1});
      const auto fromXYZ = profile.GetMethod({kFromXYZ, intent});
      ASSERT_TRUE(toXYZ && fromXYZ);
      // Relative results of the peer miss the colour of the paper, and its white is rounded.
      Color share;
      // With a paper Z of 0.6, share[2] is about 0.6 / 0.8249 = 0.727 for intents 0 to 2. Intent 3
      // is absolute and has the paper in the peer's result already, so that only the correction
      // for the rounded white remains, which is close to 1.
      for (int c = 0; c < 3; ++c)
        share[c] = WhiteOfD50()[c] / 100 / d50[c] * (intent == 3 ? 1 : paper[c] / d50[c]);

      std::mt19937 random(1);
      std::uniform_real_distribution<double> anyValue(0, 1);
      for (int i = 0; i < 200; ++i) {
        std::vector<double> device(profile.GetNrInks()), back(device.size());
        for (double& value : device) value = anyValue(random);
        Color xyz, relative;
        ASSERT_EQ(toXYZ->Convert(device, xyz), 0);
        const Color expected = peer.ToXYZ(device);
        for (int c = 0; c < 3; ++c) ASSERT_NEAR(xyz[c], expected[c] * share[c], 0.01) << c;

        ASSERT_EQ(fromXYZ->Convert(xyz, back), 0);
        // The way back starts from our own XYZ for both sides, so an error of the first conversion
        // is not counted twice. The peer needs it without the paper, hence the division by the
        // same share.
        for (int c = 0; c < 3; ++c) relative[c] = xyz[c] / share[c];
        const auto expectedBack = peer.FromXYZ(relative);
        for (std::size_t c = 0; c < back.size(); ++c) ASSERT_NEAR(back[c], expectedBack[c], 0.002) << c;
      }
    }
  }
}

// One toXYZ is shared by all threads, whereas each run of convert asks the shared profile for its
// own fromXYZ. A run on a single thread gives the expected numbers, and the others must equal them
// to the last bit.
TEST_F(InstalledProfiles, ConvertTheSameOnManyThreads) {
  for (const auto& bytes :
       {ReadProfile("ghostscript/default_cmyk.icc"), ReadProfile("sRGB.icc"), SevenInkProfile()}) {
    const auto profile = TICCDeviceProf::FromBytes(bytes);
    const auto toXYZ = profile.GetMethod({kToXYZ, 1});
    const auto convert = [&] {
      const auto fromXYZ = profile.GetMethod({kFromXYZ, 0});  // made on many threads at once, too
      std::mt19937 random(1);
      std::uniform_real_distribution<double> anyValue(0, 1);
      std::vector<double> results, device(profile.GetNrInks());
      for (int i = 0; i < 2000; ++i) {
        for (double& value : device) value = anyValue(random);
        Color xyz;
        double extra;
        toXYZ->Convert(device, xyz);
        // Colours near white become lighter than white, so that the way back also meets colours it
        // cannot reach.
        for (double& value : xyz) value *= 1.1;
        fromXYZ->Convert(xyz, device, &extra);
        results.insert(results.end(), xyz.begin(), xyz.end());
        results.insert(results.end(), device.begin(), device.end());
        results.push_back(extra);
      }
      return results;
    };
    const auto expected = convert();
    std::vector<std::vector<double>> results(8);
    std::vector<std::thread> threads;
    // The vector of results has its full size before the first thread starts, so the references
    // stay valid and each thread writes to an element of its own.
    for (auto& result : results) threads.emplace_back([&] { result = convert(); });
    for (auto& thread : threads) thread.join();
    for (const auto& result : results) EXPECT_EQ(result, expected);
  }
}

TEST_F(InstalledProfiles, MakeTheWhiteOfADisplayD50ByEveryIntent) {
  const TICCDeviceProf display(ProfilePath("sRGB.icc"));
  for (int intent = -1; intent < 4; ++intent) {
    Color color{1, 1, 1};
    // Input and output are the same array, here and in the next line, so both conversions must
    // have read all values before they write.
    display.GetMethod({kToXYZ, intent})->Convert(color, color);
    TLabSpace(WhiteOfD50()).XYZToLab(color, color);
    EXPECT_NEAR(color[0], 100, 0.01);
    EXPECT_NEAR(color[1], 0, 0.02);
    EXPECT_NEAR(color[2], 0, 0.02);
  }
}

TEST_F(InstalledProfiles, KeepTheirShadowsInEveryVersionOfTheFormat) {
  std::string bytes = ReadProfile("ghostscript/default_cmyk.icc");
  // Both lambdas refer to bytes and parse them anew on each call, which is how they see the
  // version that the loop below writes. Four zeros are full amounts of all inks.
  const auto solid = [&bytes](int intent) {
    Color xyz;
    TICCDeviceProf::FromBytes(bytes).GetMethod({kToXYZ, intent})->Convert(std::vector<double>(4, 0), xyz);
    return xyz;
  };
  const auto inks = [&bytes](int intent) {
    std::vector<double> device(4);
    TICCDeviceProf::FromBytes(bytes).GetMethod({kFromXYZ, intent})->Convert(Color{2, 2, 2}, device);
    return device;
  };
  for (int intent = 0; intent < 4; ++intent) {
    // Byte 8 of the header holds the major version. Nothing else changes between the two readings,
    // so the results must be exactly equal.
    bytes[8] = 2;
    const auto solid2 = solid(intent);
    const auto inks2 = inks(intent);
    bytes[8] = 4;
    EXPECT_EQ(solid(intent), solid2);
    EXPECT_EQ(inks(intent), inks2);
  }
}

TEST_F(InstalledProfiles, TellHowFarAColourIsFromTheirGamut) {
  for (const char* name : {"ghostscript/default_cmyk.icc", "sRGB.icc"}) {
    SCOPED_TRACE(name);
    const TICCDeviceProf profile{fs::path(ProfilePath(name))};
    const auto toXYZ = profile.GetMethod({kToXYZ, 1});
    Color paper;
    toXYZ->Convert(std::vector<double>(profile.GetNrInks(), 1), paper);
    // Lab is measured against the paper, or the white of the display, which thereby has a
    // lightness of 100.
    const TLabSpace space(paper);
    for (int intent = 0; intent < 4; ++intent) {
      const auto fromXYZ = profile.GetMethod({kFromXYZ, intent});
      // Only the colorimetric intents aim at the very colour asked for. The others may move
      // colours that could be printed, so what they miss is no measure of the gamut.
      const bool isColorimetric = intent == 1 || intent == 3;
      std::mt19937 random(1);
      std::uniform_real_distribution<double> anyValue(0, 1);
      std::vector<double> device(profile.GetNrInks());
      for (int i = 0; isColorimetric && i < 500; ++i) {
        Color xyz{90 * anyValue(random), 90 * anyValue(random), 90 * anyValue(random)}, printed;
        double extra;
        fromXYZ->Convert(xyz, device, &extra);
        toXYZ->Convert(device, printed);
        const double missed = space.CalcDeltaE(xyz, printed, TQor::DifferenceFunction::CIE1976);
        // Up to a difference of 1 a colour counts as reached and extra is 0. Beyond that the
        // tolerance grows with the distance: for 20 missed, extra may be off by 0.21.
        EXPECT_NEAR(extra, missed > 1 ? missed : 0, 0.01 + 0.01 * missed) << missed;
      }

      // No paper is lighter than itself.
      Color light{110, 0, 0};
      double extra;
      space.LabToXYZ(light, light);
      fromXYZ->Convert(light, device, &extra);
      EXPECT_NEAR(extra, 10, 0.5);
    }
  }
}

TEST_F(InstalledProfiles, ConvertNothingButNumbers) {
  const TICCDeviceProf display(ProfilePath("sRGB.icc"));
  for (const auto direction : {kToXYZ, kFromXYZ}) {
    // The sevens show that a failed conversion leaves the output as it was.
    Color out{7, 7, 7};
    EXPECT_EQ(display.GetMethod({direction, 1})->Convert(Color{0.5, std::nan(""), 0.5}, out), -1);
    EXPECT_EQ(out, (Color{7, 7, 7}));
  }
}

TEST(IccMethod, FailsWhereACurveHasNoFiniteValue) {
  const cmsFloat64Number gamma = -100;  // 0.1 to the power of this is more than a float holds
  cmsToneCurve* const curve = cmsBuildParametricToneCurve(nullptr, 1, &gamma);
  const Profile gray(cmsCreateGrayProfile(cmsD50_xyY(), curve));
  cmsFreeToneCurve(curve);
  // The profile is a temporary and gone after this line, so the method must keep alive whatever it
  // needs from it.
  const auto method = TICCDeviceProf::FromBytes(BytesOf(gray)).GetMethod({kToXYZ, 1});
  ASSERT_TRUE(method);
  Color xyz;
  EXPECT_EQ(method->Convert(std::array{1.0}, xyz), 0);
  // The same method has just converted 1.0, since 1 to any power is 1. Failure depends on the
  // value, so the result of each call has to be looked at.
  EXPECT_EQ(method->Convert(std::array{0.1}, xyz), -1);
}

TEST_F(InstalledProfiles, HaveNoMethodWithoutItsTable) {
  // Only a perceptual table: no absolute one, but any will do.
  const TICCDeviceProf perceptual(ProfilePath("ghostscript/lab.icc"));
  EXPECT_EQ(perceptual.GetMethod({kToXYZ, 3}), nullptr);
  EXPECT_NE(perceptual.GetMethod({kToXYZ, -1}), nullptr);
  // Reading succeeds though there is no table, so GetError says nothing about conversions; a
  // caller must test the pointer from GetMethod as well.
  const auto empty = TICCDeviceProf::FromBytes(BytesOf(NewProfile(cmsSigOutputClass, cmsSigCmykData)));
  ASSERT_EQ(empty.GetError(), 0);
  EXPECT_EQ(empty.GetMethod({kToXYZ, -1}), nullptr);
  EXPECT_EQ(empty.GetMethod({kFromXYZ, -1}), nullptr);
}

}  // namespace
