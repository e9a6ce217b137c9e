/*
 * Builds ICC profiles from the tables of an invented press and checks that they reproduce it.
 * PrintedLab and Separate define the press in both directions; TablesOf samples them on grids,
 * TICCDeviceProf makes the profile, and Little CMS reads it back as an independent judge at random
 * colours. Further tests read names, texts, paper and gamut from the finished profile, and spoil
 * tables that must then be refused.
 */
#include "platform/icc/iccmake.h"

#include <cmath>
#include <functional>
#include <random>

#include "platform/colour/cie.h"
#include "platform/icc/iccmethod.h"
#include "platform/icc/iccprofile.h"
#include "support/profiles.h"

namespace {

using Color = std::array<double, 3>;

constexpr Color kPaper{80, 84, 66};

// Each ink takes away its own part of the light, in XYZ relative to the paper.
Color PrintedLab(std::span<const double> device) {
  // A device value of 1 is bare paper and 0 is full ink: the first ink alone at 0 leaves 20, 40
  // and 80 of 100.
  constexpr double kTaken[4][3] = {{0.8, 0.6, 0.2}, {0.5, 0.75, 0.4}, {0.1, 0.1, 0.85}, {0.9, 0.9, 0.9}};
  Color color{100, 100, 100};
  for (std::size_t i = 0; i < device.size(); ++i)
    for (int c = 0; c < 3; ++c) color[c] *= 1 - (1 - device[i]) * kTaken[i][c];
  // The white is 100 in all three, so bare paper gives Lab (100, 0, 0) whatever the paper's own
  // colour is.
  TLabSpace(Color{100, 100, 100}).XYZToLab(color, color);
  return color;
}

// Some way to print a Lab. The inks differ, so that none can take the place of another.
std::vector<double> Separate(ColorIn lab, std::size_t inks) {
  // Each value is linear in Lab, so interpolating between grid points adds no error of its own,
  // and a narrow tolerance can be used for this direction. The results stay between 0 and 1 over
  // the whole grid.
  const double values[] = {lab[0] / 110, 0.5 + lab[1] / 300, 0.5 + lab[2] / 400, 0.2 + lab[0] / 200};
  return {values, values + inks};
}

double GamutOf(ColorIn lab) { return std::max(0., std::hypot(lab[1], lab[2]) - 60); }

// Dot gain of the press, and what takes it back.
double Gain(double device) { return device * device; }

TICCTables TablesOf(const std::string& type, std::size_t inks) {
  TICCTables tables{.type = type,
                    .inks = {"Cyan", "Magenta", "Yellow", "Black"},
                    .books = {"goec", "goec", "goec", "process"},
                    .gridA2B = 11,
                    .gridB2A = 17,
                    .paper = kPaper,
                    .description = "Vanu Profile \"Prüfdruck\" converted to ICC profile.",
                    .privateTag = std::string("VER 0\0", 6)};
  tables.inks.resize(inks);
  tables.books.resize(inks);
  const auto forGrid = [](std::size_t axes, int grid, const auto& visit) {
    std::vector<int> place(axes);
    // Counts like an odometer whose first axis runs fastest: for 11 points and two axes (0,0),
    // (1,0) to (10,0), then (0,1). When the last axis wraps too, axis equals axes and the loop
    // ends. The tables rely on this order.
    for (std::size_t axis = 0; axis < axes;) {
      visit(place);
      for (axis = 0; axis < axes && ++place[axis] == grid; ++axis) place[axis] = 0;
    }
  };
  forGrid(inks, tables.gridA2B, [&](const std::vector<int>& place) {
    std::vector<double> device(inks);
    for (std::size_t i = 0; i < inks; ++i) device[i] = place[i] / 10.;
    const Color lab = PrintedLab(device);
    tables.lab.insert(tables.lab.end(), lab.begin(), lab.end());
  });
  forGrid(3, tables.gridB2A, [&](const std::vector<int>& place) {
    // The grid spans the 16-bit Lab of version 2, where 0xff00 means L = 100. The largest number,
    // 0xffff, is therefore 100.390625, and for a and b it is just below 128.
    const Color lab{100.390625 * place[0] / 16, -128 + 255.996 * place[1] / 16,
                    -128 + 255.996 * place[2] / 16};
    const auto device = Separate(lab, inks);
    tables.device.insert(tables.device.end(), device.begin(), device.end());
    tables.gamut.push_back(GamutOf(lab));
  });
  std::array<double, 256> straight, gain;
  for (int i = 0; i < 256; ++i) {
    straight[i] = i / 255.;
    gain[i] = Gain(i / 255.);
  }
  // Only the first ink has curves.
  tables.dotGain.assign(inks, straight);
  tables.refinement = tables.dotGain;
  // Just one ink bends, so a curve that is left out or given to the wrong ink shows up. Both
  // directions get the same curve, and the test expects Gain on the first channel each time.
  tables.dotGain[0] = tables.refinement[0] = gain;
  return tables;
}

TEST(IccMake, GivesThePressToAnyReader) {
  const struct {
    const char* type;
    std::size_t inks;
    cmsColorSpaceSignature space;
  } cases[] = {{"print", 1, cmsSigGrayData},
               {"print", 2, cmsSig2colorData},
               {"print", 3, cmsSigCmyData},
               {"print", 4, cmsSigCmykData},
               {"mon", 3, cmsSigRgbData}};
  for (const auto& [type, inks, space] : cases) {
    SCOPED_TRACE(std::string(type) + " " + std::to_string(inks));
    const TICCDeviceProf made(TablesOf(type, inks));
    ASSERT_EQ(made.GetError(), 0);
    const auto profile = Open(made.GetProfile());
    EXPECT_EQ(cmsGetColorSpace(profile.get()), space);
    EXPECT_EQ(cmsGetDeviceClass(profile.get()),
              type == std::string("mon") ? cmsSigDisplayClass : cmsSigOutputClass);

    const Profile lab(cmsCreateLab2Profile(nullptr));
    // The format names no colour space on purpose, as Little CMS would take ink spaces as
    // percentages from 0 to 100.
    const cmsUInt32Number format = FLOAT_SH(1) | CHANNELS_SH(inks) | BYTES_SH(0);  // 0 to 1
    // RGB and gray grow with light like the device values here, while ink spaces grow with ink: a
    // device value of 0.3 becomes 0.7 there.
    const bool light = space == cmsSigRgbData || space == cmsSigGrayData;
    // Leaves out intent 3, absolute colorimetric, because PrintedLab is relative to the paper.
    for (int intent = 0; intent < 3; ++intent) {
      const auto toLab = cmsCreateTransform(profile.get(), format, lab.get(), TYPE_Lab_DBL, intent, 0);
      const auto fromLab = cmsCreateTransform(lab.get(), TYPE_Lab_DBL, profile.get(), format, intent, 0);
      ASSERT_TRUE(toLab && fromLab);
      std::mt19937 random(1);
      std::uniform_real_distribution<double> anyValue(0, 1);
      for (int i = 0; i < 1000; ++i) {
        std::vector<double> device(inks), channels(inks);
        for (std::size_t c = 0; c < inks; ++c) {
          device[c] = anyValue(random);
          channels[c] = light ? device[c] : 1 - device[c];
        }
        // Must follow the filling of channels: the profile gets the value before the gain and has
        // to apply the gain itself.
        device[0] = Gain(device[0]);
        Color read;
        cmsDoTransform(toLab, channels.data(), read.data(), 1);
        const Color printed = PrintedLab(device);
        // Allows a whole unit, because the printed colour is curved between the 11 grid points of
        // each ink.
        ASSERT_LT(std::hypot(read[0] - printed[0], read[1] - printed[1], read[2] - printed[2]), 1);

        const Color wanted{100 * anyValue(random), 160 * anyValue(random) - 80, 160 * anyValue(random) - 80};
        cmsDoTransform(fromLab, wanted.data(), channels.data(), 1);
        auto separated = Separate(wanted, inks);
        // The profile has to apply the refinement curve after its table, so the expected first
        // channel is bent as well.
        separated[0] = Gain(separated[0]);
        for (std::size_t c = 0; c < inks; ++c)
          ASSERT_NEAR(light ? channels[c] : 1 - channels[c], separated[c], 0.001);
      }
      cmsDeleteTransform(toLab);
      cmsDeleteTransform(fromLab);
    }
  }
}

TEST(IccMake, KeepsNamesTextsPaperAndGamut) {
  const TICCDeviceProf made(TablesOf("print", 4));
  EXPECT_TRUE(made.IsVanu());
  EXPECT_EQ(made.GetInkN(0), "Cyan");
  EXPECT_EQ(made.GetGpN(0), "goec");
  EXPECT_EQ(made.GetKInk(), 3);

  // From here on everything comes from the bytes of the profile, not from the tables it was made
  // of.
  const auto read = TICCDeviceProf::FromBytes(made.GetProfile());
  EXPECT_TRUE(read.IsVanu());
  EXPECT_EQ(read.GetVanuPrivateTag(), std::string("VER 0\0", 6));
  EXPECT_EQ(read.GetProfileDescription(), "Vanu Profile \"Prüfdruck\" converted to ICC profile.");
  EXPECT_EQ(read.GetNrOfGridPointsMultidimLut(TICCTagTable::sA2B1), 11);
  EXPECT_EQ(read.GetNrOfGridPointsMultidimLut(TICCTagTable::sB2A1), 17);
  Color paper;
  // Ones for all four inks are bare paper, so the result must be the paper's own XYZ and not the
  // relative 100.
  read.GetMethod({TICCMethodContext::ToXYZ, 3})->Convert(std::vector<double>(4, 1), paper);
  for (int c = 0; c < 3; ++c) EXPECT_NEAR(paper[c], kPaper[c], 0.01);

  const auto profile = Open(read.GetProfile());
  const auto* gamut = static_cast<cmsPipeline*>(cmsReadTag(profile.get(), cmsSigGamutTag));
  ASSERT_TRUE(gamut);
  // Lab (50.2, 0, 96), a grid point, in the 16-bit form of version 2.
  const cmsUInt16Number lab[3] = {0x8000, 0x8000, 0xe000};
  cmsUInt16Number distance;
  cmsPipelineEval16(lab, &distance, gamut);
  // The chroma of 96 lies 36 beyond the limit of 60 in GamutOf, and the full 16-bit range stands
  // for 256.
  EXPECT_NEAR(distance / 65535. * 256, 36, 0.1);
}

TEST(IccMake, RefusesTablesThatDontFit) {
  const std::function<void(TICCTables&)> faults[] = {
      [](TICCTables& tables) { tables.inks.clear(); }, [](TICCTables& tables) { tables.lab.pop_back(); },
      [](TICCTables& tables) { tables.device.clear(); }, [](TICCTables& tables) { tables.gamut.clear(); },
      [](TICCTables& tables) { tables.refinement.pop_back(); }};
  for (const auto& spoil : faults) {
    // Fresh tables for each fault, of a kind that the first test shows to be accepted, so the
    // error can come from the spoiled part alone.
    auto tables = TablesOf("print", 3);
    spoil(tables);
    EXPECT_NE(TICCDeviceProf(tables).GetError(), 0);
  }
}

}  // namespace
