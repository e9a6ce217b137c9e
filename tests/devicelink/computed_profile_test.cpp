/*
 * Checks the ICC profiles that are computed from a press, mostly by reading their bytes with
 * Little CMS as an unrelated program would. A colour goes from the press to Lab, from Lab to inks
 * through the profile, and through the press again; the distance between the two Lab values is the
 * error. On the side of the press, device values are 1 for no ink and 0 for a solid. The later
 * tests use the functions that hosts call, and look at names, curves, ink limits, gamut mapping
 * and cancelling.
 */
#include "devicelink/computed_profile.h"

#include <gmock/gmock.h>

#include <cmath>
#include <numeric>
#include <random>

#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "platform/icc/iccprofile.h"
#include "process/tproc_iccdev.h"
#include "process/tproc_part.h"
#include "process/tprocfac.h"
#include "support/press_profile.h"
#include "support/profiles.h"
#include "support/sample_library.h"
#include "tqor/black_generation.h"
#include "tqor/devicelink.h"
#include "tqor/library.h"
#include "tqor/process.h"

namespace {

// A profile as any other program sees it.
class ForeignReader {
 public:
  // The intent holds for both directions. With the default one, Lab is relative to the paper, so
  // bare paper reads as {100, 0, 0}; the test with a coloured ground also passes the absolute
  // intent, to see the ground itself.
  ForeignReader(const std::string& bytes, int inks, int intent = INTENT_RELATIVE_COLORIMETRIC)
      : profile_(Open(bytes)), lab_(cmsCreateLab2Profile(nullptr)) {
    // Zero bytes mean double precision to Little CMS. No colour space is named, so it takes device
    // values from 0 to 1, not the 0 to 100 percent that it uses for ink spaces.
    const cmsUInt32Number device = FLOAT_SH(1) | CHANNELS_SH(inks) | BYTES_SH(0);
    const auto transform = [=](const Profile& from, cmsUInt32Number in, const Profile& to,
                               cmsUInt32Number out) {
      // Without this flag the library could replace the tables of the profile by a resampled one
      // of its own, which would add errors to those under test.
      return cmsCreateTransform(from.get(), in, to.get(), out, intent, cmsFLAGS_NOOPTIMIZE);
    };
    toLab_.reset(transform(profile_, device, lab_, TYPE_Lab_DBL));
    toDevice_.reset(transform(lab_, TYPE_Lab_DBL, profile_, device));
  }

  std::array<double, 3> ToLab(std::vector<double> device) const {
    // Profiles count ink upwards, so 0.2 here becomes 0.8 there. The vector is taken by value,
    // which leaves that of the caller as it was.
    for (double& value : device) value = 1 - value;
    std::array<double, 3> lab;
    cmsDoTransform(toLab_.get(), device.data(), lab.data(), 1);
    return lab;
  }
  std::vector<double> ToDevice(const std::array<double, 3>& lab, int inks) const {
    std::vector<double> device(inks);
    cmsDoTransform(toDevice_.get(), lab.data(), device.data(), 1);
    // Turns amounts of ink back into values where 1 is bare paper.
    for (double& value : device) value = 1 - value;
    return device;
  }

 private:
  struct Delete {
    // Little CMS hands out transforms as void pointers, which unique_ptr can't free without this.
    void operator()(void* transform) const { cmsDeleteTransform(transform); }
  };

  Profile profile_, lab_;
  std::unique_ptr<void, Delete> toLab_, toDevice_;
};

// The straight distance in Lab, known as Delta E 1976: {50, 3, 4} is 5 away from {50, 0, 0}.
double Distance(const std::array<double, 3>& a, const std::array<double, 3>& b) {
  return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
}

class ComputedProfile : public testing::Test {
 protected:
  const std::shared_ptr<TQorLibrary> opened_ = TQor_Init(SampleLibrary().string());
  const std::shared_ptr<TProcFac> processes_ = opened_->Get()->GetProcFac();

  // Black is at index 3 and the extra inks follow from index 4, which the orders of inks in the
  // tests rely on.
  std::shared_ptr<TProc> MakeProcOfInks(const std::vector<std::string>& extra = {}) const {
    const auto database = opened_->Get()->GetInkDatabase();
    std::vector<std::shared_ptr<TInk>> inks;
    for (const char* name : {"Cyan", "Magenta", "Yellow", "Black"})
      inks.push_back(database->NewInkByInfo({"process", name}));
    for (const std::string& name : extra) inks.push_back(database->NewInkByInfo({"ClassicColors", name}));
    return processes_->MakeProc({.inks = inks, .kInk = 3, .alwaysNew = true});
  }

  // The first is the error of reading inks as a colour; the others are errors of finding inks for
  // a colour, measured after printing them.
  struct Differences {
    double toLab = 0, toDevice = 0;  // on average
    double mostToDevice = 0;
    double nearlyMostToDevice = 0;  // of 99 percent
  };
  // Over colours of at most three solids together.
  static Differences Compare(TProc& press, const std::string& profile) {
    constexpr int kColours = 2000;
    const int inks = press.GetNrInks();
    const ForeignReader reader(profile, inks);
    // The fixed seed gives the same colours on each run, so limits don't fail by chance.
    std::mt19937 random(1);
    std::uniform_real_distribution<double> anyValue(0, 1);
    Differences sum;
    std::vector<double> allToDevice;
    for (int i = 0; i < kColours; ++i) {
      std::vector<double> device(inks);
      // Draws again while the inks add up to more than three solids: {0.1, 0.2, 0.1, 0.3} holds 4
      // - 0.7 = 3.3 and is rejected. A press of up to three inks passes at the first draw.
      do std::ranges::generate(device, [&] { return anyValue(random); });
      while (inks - std::accumulate(device.begin(), device.end(), 0.0) > 3);
      const TProc::ToXYZPar relative{.intent = TQor::RenderingIntent::Relative};
      std::array<double, 3> lab, printed;
      EXPECT_EQ(press.ToLab(device, lab, relative), 0);
      sum.toLab += Distance(reader.ToLab(device), lab) / kColours;
      // The profile may choose other inks than device for this colour, which is why printed
      // colours are compared and not inks.
      EXPECT_EQ(press.ToLab(reader.ToDevice(lab, inks), printed, relative), 0);
      const double missed = Distance(printed, lab);
      sum.toDevice += missed / kColours;
      allToDevice.push_back(missed);
    }
    std::ranges::sort(allToDevice);
    sum.mostToDevice = allToDevice.back();
    // After sorting, index 2000 * 99 / 100 = 1980 leaves 19 colours that may be worse.
    sum.nearlyMostToDevice = allToDevice[kColours * 99 / 100];
    return sum;
  }
};

TEST_F(ComputedProfile, AgreesWithItsPressWhoeverReadsIt) {
  // Measured presses, and those with spot inks, begin to print black more abruptly than others.
  const std::shared_ptr<TProc> presses[] = {
      processes_->MakeProc("Uncoated press.icc"),
      processes_->MakeProc("ISOCoated_v2_eci.icc"),
      processes_->MakeProc("ISOCoated_v2_eci.icc", std::array{2, 0, 1}),
      MakeProcOfInks(),
      processes_->MakeProc("crom_offs"),
      processes_->MakeUnifiedProc({.inks = MakeProcOfInks()->GetInks(),
                                   .base = processes_->MakeProc("ISOCoated_v2_eci.icc"),
                                   .kInk = 3}),
  };
  for (const auto& press : presses) {
    SCOPED_TRACE(press->GetName());
    const auto profile = MakeICCDevProc({.source = press, .resolution = kFinestProfile});
    ASSERT_TRUE(profile);
    EXPECT_EQ(profile->GetName(), press->GetName());
    EXPECT_TRUE(profile->IsHouseICCProc());
    const std::string& bytes = profile->GetProfile()->GetProfile();
    const Differences found = Compare(*press, bytes);
    EXPECT_LT(found.toLab, 0.3);
    EXPECT_LT(found.toDevice, 0.35);
    // The white of the paper must ask for exactly no ink; even a trace would print dots on empty
    // areas.
    const auto onPaper = ForeignReader(bytes, press->GetNrInks()).ToDevice({100, 0, 0}, press->GetNrInks());
    for (const double value : onPaper) EXPECT_EQ(value, 1);
  }
}

// Readers mix few points there, where inks change most from one to the next.
TEST_F(ComputedProfile, IsRightInShadowsAndGreysByDefault) {
  for (const auto& press :
       {processes_->MakeProc("crom_offs"), processes_->MakeProc("Sample press"), MakeProcOfInks()})
    for (const char* const set : {"", "GCR medium"}) {
      SCOPED_TRACE(press->GetName() + ", " + set);
      // No resolution is given, so the limits below apply to the default one.
      const auto profile = MakeICCDevProc({.source = press, .gcr = TQor_ProcLinkGCRParFind(opened_, set)});
      ASSERT_TRUE(profile);
      const std::string& bytes = profile->GetProfile()->GetProfile();
      const Differences found = Compare(*press, bytes);
      EXPECT_LT(found.nearlyMostToDevice, 1.7);
      EXPECT_LT(found.mostToDevice, 3.2);
      const ForeignReader reader(bytes, 4);
      for (int step = 0; step < 50; ++step) {
        // Runs from 15 to 98.3, from deep shadow to nearly bare paper.
        const double lightness = 15 + 1.7 * step;
        std::array<double, 3> printed;
        ASSERT_EQ(press->ToLab(reader.ToDevice({lightness, 0, 0}, 4), printed,
                               {.intent = TQor::RenderingIntent::Relative}),
                  0);
        // A neutral grey has a and b at zero, so this length is the colour cast of what is
        // printed.
        EXPECT_LT(std::hypot(printed[1], printed[2]), 0.7) << "at " << lightness;
      }
    }
}

// Much black beside little of it would print lighter than both, where readers mix them.
TEST_F(ComputedProfile, HasNeighbouringInksThatMixWithoutASetOfBlackGeneration) {
  for (const auto& press :
       {processes_->MakeProc("crom_offs"), processes_->MakeProc("Sample press"), MakeProcOfInks()}) {
    SCOPED_TRACE(press->GetName());
    const auto profile = MakeICCDevProc({.source = press, .resolution = kFinestProfile});
    ASSERT_TRUE(profile);
    // The worst colour counts here, not the average: a single pair of neighbouring points with
    // very different black would vanish in a mean.
    EXPECT_LT(Compare(*press, profile->GetProfile()->GetProfile()).mostToDevice, 1.5);
    // Greys of middle lightness need none, and have none.
    EXPECT_GT(ForeignReader(profile->GetProfile()->GetProfile(), 4).ToDevice({50, 0, 0}, 4)[3], 0.99);
  }
}

// Each lies at the edge of the press, and between points of the table.
TEST_F(ComputedProfile, KeepsSolidsSolid) {
  const auto press = processes_->MakeProc("crom_offs");
  const auto profile = MakeICCDevProc({.source = press});
  ASSERT_TRUE(profile);
  const ForeignReader reader(profile->GetProfile()->GetProfile(), 4);
  // Cyan, magenta and yellow alone, then each pair of them; black takes no part.
  for (const std::vector<double>& solid : {std::vector<double>{0, 1, 1, 1},
                                           {1, 0, 1, 1},
                                           {1, 1, 0, 1},
                                           {1, 0, 0, 1},
                                           {0, 1, 0, 1},
                                           {0, 0, 1, 1}}) {
    std::array<double, 3> asked, printed;
    ASSERT_EQ(press->ToLab(solid, asked, {.intent = TQor::RenderingIntent::Relative}), 0);
    const auto inks = reader.ToDevice(asked, 4);
    ASSERT_EQ(press->ToLab(inks, printed, {.intent = TQor::RenderingIntent::Relative}), 0);
    EXPECT_LT(Distance(printed, asked), 0.1);
    // Checks the inks as well as the colour, since a mix of other inks could come close to the
    // colour and yet not be a solid.
    EXPECT_THAT(inks, testing::Pointwise(testing::DoubleNear(0.002), solid));
  }
}

TEST_F(ComputedProfile, KeepsTheLightestTints) {
  const auto cyan = opened_->Get()->GetInkDatabase()->NewInkByInfo({"process", "Cyan"});
  const auto press = processes_->MakeProc({.inks = {cyan}, .alwaysNew = true});
  const auto profile = MakeICCDevProc({.source = press, .resolution = kFinestProfile});
  ASSERT_TRUE(profile);
  const ForeignReader reader(profile->GetProfile()->GetProfile(), 1);
  // The lightest tint is half a percent of ink. A profile of one ink counts lightness, not ink, so
  // ToDevice, which turns values round, gives about 0.005 for 0.995; the test turns that round
  // again.
  for (const double value : {0.995, 0.985, 0.95}) {
    std::array<double, 3> asked;
    ASSERT_EQ(press->ToLab({{value}}, asked, {.intent = TQor::RenderingIntent::Relative}), 0);
    // Profiles of one ink tell grey.
    EXPECT_NEAR(1 - reader.ToDevice(asked, 1).front(), value, 0.002);
  }
}

// Text would be printed in the last ink, and that ink in black.
TEST_F(ComputedProfile, HasNoBlackThatItsPressLacks) {
  const auto inks = opened_->Get()->GetInkDatabase();
  const auto blue = inks->NewInkByInfo({"ClassicColors", "Blue"});
  const auto coated = processes_->MakeProc("ISOCoated_v2_eci.icc");
  std::vector<InkHandle> four = coated->GetInks();
  // Blue takes the place of black, the last of the four inks, so a reader that took the fourth ink
  // for black would be wrong.
  four.back() = blue;
  for (const auto& pressInks : {std::vector{blue}, four}) {
    SCOPED_TRACE(pressInks.size());
    const auto computed =
        MakeICCDevProc({.source = processes_->MakeProc({.inks = pressInks, .alwaysNew = true})});
    ASSERT_TRUE(computed);
    EXPECT_EQ(computed->GetKInk(), -1);
    ASSERT_EQ(TQor_ProcSave(computed, "Without black.icc", true), 0);
    // Opens the saved file, since the lack of black has to survive in the profile and not just in
    // the object that was computed.
    const auto press = TQor_ProcDBNew(opened_, "Without black.icc");
    EXPECT_EQ(press->GetKInk(), -1);

    std::vector<std::uint8_t> solid(pressInks.size());
    // Bytes count ink upwards: 255 is a solid and 0 is none, so the last ink prints alone.
    solid.back() = 255;
    std::array<std::uint8_t, 4> printed{};
    const auto link = TQor_ProcLinkNew(opened_, "dorvu", press, coated);
    ASSERT_EQ(TQor_ProcLinkConvertAligned(link, solid.data(), std::ssize(solid), printed.data(), 4, 1), 0);
    // On the coated press cyan is output 0 and black output 3: blue has to become mostly cyan,
    // with little black.
    EXPECT_GT(printed[0], 200);
    EXPECT_LT(printed[3], 100);
  }
}

TEST_F(ComputedProfile, FindsTheInksOfColoursOnAnotherGround) {
  const auto ground = opened_->Get()->GetInkDatabase()->NewInkByInfo({"pms1000c", "Sand"});
  for (const char* const name : {"ISOCoated_v2_eci.icc", "Sample press"}) {
    SCOPED_TRACE(name);
    const auto press = TQor_ProcCopyWithBackground(processes_->MakeProc(name), ground);
    const auto profile = MakeICCDevProc({.source = press});
    ASSERT_TRUE(profile);
    const std::string& bytes = profile->GetProfile()->GetProfile();
    // Relative to its own paper the press still begins at white, however coloured the ground is.
    EXPECT_LT(Distance(ForeignReader(bytes, 4).ToLab({1, 1, 1, 1}), {100, 0, 0}), 0.1);
    // The absolute intent keeps the colour of the ground in Lab, and so matches what ToLab of the
    // press gives below with empty parameters.
    const ForeignReader reader(bytes, 4, INTENT_ABSOLUTE_COLORIMETRIC);
    for (const std::vector<double>& device :
         {std::vector<double>{1, 1, 1, 1}, {0.6, 0.8, 0.7, 1}, {0.9, 0.4, 0.5, 0.8}}) {
      std::array<double, 3> asked, printed;
      ASSERT_EQ(press->ToLab(device, asked, {}), 0);
      ASSERT_EQ(press->ToLab(reader.ToDevice(asked, 4), printed, {}), 0);
      EXPECT_LT(Distance(printed, asked), 1);
    }
  }
}

TEST_F(ComputedProfile, LeavesPaperBareWithAnyNumberOfPoints) {
  constexpr double kRounding = 1e-4;  // far below the smallest dot
  for (const auto resolution :
       {TQor::Resolution{0}, TQor::Resolution{1}, TQor::Resolution{666}, kFinestProfile, kSmallestProfile}) {
    const auto profile =
        MakeICCDevProc({.source = processes_->MakeProc("Uncoated press.icc"), .resolution = resolution});
    ASSERT_TRUE(profile);
    const ForeignReader reader(profile->GetProfile()->GetProfile(), 4);
    for (const double value : reader.ToDevice({100, 0, 0}, 4))
      EXPECT_GT(value, 1 - kRounding) << "at " << static_cast<int>(resolution);
  }
}

// Many profiles say so, for dots that are too small to hold.
TEST_F(ComputedProfile, LeavesPaperBareWhereTheFirstDotsDontPrint) {
  // Amounts up to 0.02 print nothing, and the rest is stretched to end at 1: 0.01 gives 0 and 0.51
  // gives 0.5. Several small amounts thus look like bare paper, and the profile has to choose none
  // of them.
  const auto printed = [](double amount) { return std::max(0.0, (amount - 0.02) / 0.98); };
  const auto press = std::make_shared<TProcICCDev>(
      opened_->Get(), WithCurve(ProfileOf(Press(), "Coarse dots"), CurveOf::inks, printed));
  ASSERT_EQ(press->GetErrorCode(), 0);
  const auto profile = MakeICCDevProc({.source = press});
  ASSERT_TRUE(profile);
  EXPECT_THAT(ForeignReader(profile->GetProfile()->GetProfile(), 4).ToDevice({100, 0, 0}, 4),
              testing::Each(testing::Gt(1 - 1e-4)));
}

// Oranges would lose their orange ink if the profile only left it out.
TEST_F(ComputedProfile, HasFourInksAtMostAndFindsColoursAmongThem) {
  // Six inks: 0 to 3 are the process inks, 4 is orange and 5 is green. The order {4, 1, 2, 3} puts
  // orange where cyan was, and leaves out cyan and green.
  const auto press = MakeProcOfInks({"Orange", "Green"});
  const auto profile =
      MakeICCDevProc({.source = press, .inkOrder = {4, 1, 2, 3}, .resolution = kFinestProfile});
  ASSERT_TRUE(profile);
  EXPECT_EQ(profile->GetInkInfo().front().GetInkName(), "Orange");
  // Takes the same four inks of the press in the same order, so that device values mean the same
  // on both sides of the comparison.
  const auto part = std::make_shared<TProcPart>(press, std::array{4, 1, 2, 3}, "");
  EXPECT_LT(Compare(*part, profile->GetProfile()->GetProfile()).toDevice, 1);

  // Without an order of inks, the six are cut down to four.
  EXPECT_EQ(MakeICCDevProc({.source = press, .resolution = kSmallestProfile})->GetNrInks(), 4);
  // Refused are a repeated ink, an index past the last one, which is 5, a negative index, and more
  // than four inks.
  for (const std::vector<int>& order : {std::vector{0, 0}, {6}, {-1}, {0, 1, 2, 3, 4}})
    EXPECT_FALSE(MakeICCDevProc({.source = press, .inkOrder = order, .resolution = kSmallestProfile}));
  EXPECT_FALSE(MakeICCDevProc({.source = processes_->MakeProc("lab")}));
  // This profile loads without an error but describes a colour space and not a press, so no
  // profile of inks can be computed from it.
  const Profile lab(cmsCreateLab2Profile(nullptr));
  cmsSetDeviceClass(lab.get(), cmsSigColorSpaceClass);
  const auto colours = std::make_shared<TProcICCDev>(opened_->Get(), BytesOf(lab));
  ASSERT_EQ(colours->GetErrorCode(), 0);
  EXPECT_FALSE(MakeICCDevProc({.source = colours}));
}

// ---- as hosts call it ----

TEST_F(ComputedProfile, SimulatesAndCorrectsDotGain) {
  const auto press = processes_->MakeProc("ISOCoated_v2_eci.icc");
  // One entry per ink, in the order of the press. Null, empty and identity leave an ink as it is,
  // so the curve of the first ink alone has an effect.
  const char* const curves[] = {"gain15", nullptr, "", "identity"};
  const auto make = [&](const char* const* simulated, const char* const* corrected) {
    return TQor_ProcMakeICCProfile(press, nullptr, simulated, corrected, {}, TQor::Resolution{0}, nullptr,
                                   nullptr, nullptr, nullptr);
  };
  const auto plain = make(nullptr, nullptr), simulating = make(curves, nullptr),
             correcting = make(nullptr, curves);
  ASSERT_TRUE(plain && simulating && correcting);
  const auto reader = [](const std::shared_ptr<TProc>& profile) {
    return ForeignReader(std::dynamic_pointer_cast<TProcICCDev>(profile)->GetProfile()->GetProfile(), 4);
  };
  // Half a dot prints as 65 percent.
  EXPECT_LT(Distance(reader(simulating).ToLab({0.5, 0.5, 0.5, 1}), reader(plain).ToLab({0.35, 0.5, 0.5, 1})),
            1);
  const std::array green{60.0, -30.0, 20.0};
  const auto inks = reader(plain).ToDevice(green, 4), corrected = reader(correcting).ToDevice(green, 4);
  EXPECT_GT(inks[0] - corrected[0], 0.08);
  for (int ink = 1; ink < 4; ++ink) EXPECT_NEAR(inks[ink], corrected[ink], 0.005);

  char name[256];
  const char *const *simulated, *const *correctedNames;
  TQor::Resolution resolution;
  // The profile gives back the names of its press and curves as they were passed in, except that
  // the empty name returns as null.
  ASSERT_EQ(TQor_ProcICCGetPrivateData(simulating, name, &simulated, &correctedNames, &resolution), 0);
  EXPECT_STREQ(name, "ISOCoated_v2_eci.icc");
  EXPECT_STREQ(simulated[0], "gain15");
  EXPECT_EQ(simulated[1], nullptr);
  EXPECT_EQ(simulated[2], nullptr);
  EXPECT_STREQ(simulated[3], "identity");
  EXPECT_EQ(correctedNames[0], nullptr);
  EXPECT_EQ(resolution, TQor::Resolution{0});
  // For a profile that was made elsewhere the call fails and clears name, which still held the
  // text of the call before.
  EXPECT_EQ(TQor_ProcICCGetPrivateData(press, name, &simulated, &correctedNames, &resolution), -1);
  EXPECT_STREQ(name, "") << "another program made it";

  // One unknown name makes the whole call fail; the curve is not silently left out.
  const char* const unknown[] = {"no such curve", nullptr, nullptr, nullptr};
  EXPECT_FALSE(make(unknown, nullptr));
}

TEST_F(ComputedProfile, HasTheNameAndTheMostInkThatTheHostWants) {
  const auto press = processes_->MakeProc("Uncoated press.icc");
  // The value tac is the unused share of all inks: 0.25 leaves 3 of 4, while 300 leaves less than
  // nothing and must give no profile.
  const auto make = [&](double tac) {
    return TQor_ProcMakeICCProfile(press, nullptr, nullptr, nullptr, {}, kSmallestProfile, nullptr, nullptr,
                                   nullptr, TQor_ProcLinkGCRParNewInkSaving("Saving", {}, tac, 0, 0, 0.5));
  };
  char name[256];
  // Read before a user name is set, this is the text built from the name of the process.
  // Afterwards the user name replaces all of it.
  ASSERT_EQ(TQor_ProcICCGetProfileDescriptionTag(make(0.25), name), 0);
  EXPECT_STREQ(name, "Vanu Profile \"Uncoated press.icc\" converted to ICC profile.");
  TQor_ProcSetUserName(press, "House paper");
  ASSERT_EQ(TQor_ProcICCGetProfileDescriptionTag(make(0.25), name), 0);
  EXPECT_STREQ(name, "House paper");
  EXPECT_FALSE(make(300)) << "no ink at all";
}

// Older programs noted the name of a set that saves ink, without its values.
TEST_F(ComputedProfile, OfOlderProgramsKeepsItsMostInk) {
  const auto made = std::dynamic_pointer_cast<TProcICCDev>(TQor_ProcMakeICCProfile(
      processes_->MakeProc("Uncoated press.icc"), nullptr, nullptr, nullptr, {}, TQor::Resolution{666},
      nullptr, nullptr, nullptr, TQor_ProcLinkGCRParNewInkSaving("240 %", {}, 0.4, 0, 0, 0.5)));
  ASSERT_TRUE(made);
  // The tac of 0.4 leaves 4 * (1 - 0.4) = 2.4 inks.
  EXPECT_DOUBLE_EQ(made->GetMostInk(), 2.4);
  TICCDeviceProf profile(*made->GetProfile());
  std::string tag(*profile.GetVanuPrivateTag());
  const auto values = tag.find("GCRVALUES");
  ASSERT_NE(values, tag.npos);
  // Renames the key GCRVALUES to OLDVALUES, so a reader no longer finds it. The new letters are as
  // many as the old ones, so the rest of the tag keeps its place.
  tag.replace(values, 3, "OLD");
  ASSERT_EQ(profile.CreateQVBDTag(tag), 0);
  // A new process reads the changed bytes and has to find the limit from what is left in the
  // profile, so it may be off by 0.05, unlike the value above.
  EXPECT_NEAR(TProcICCDev(made->GetLibrary(), profile.GetProfile()).GetMostInk(), 2.4, 0.05);
}

// Also of a press that has a table of its own, made elsewhere.
TEST_F(ComputedProfile, MapsColoursBeyondThePressAsTheHostWants) {
  constexpr TQor::GamutMapping kOther{1};
  const auto press = processes_->MakeProc("ISOCoated_v2_eci.icc");
  const std::array lab{60., 90., 20.};
  std::vector<double> wanted(4);
  // The expected inks come from the press itself, asked with the same gamut mapping and its own
  // black generation. As kOther is 1, and not the empty value that other tests pass, the choice of
  // the host has to reach the computation.
  ASSERT_EQ(press->FromLab(lab, wanted, {},
                           {.intent = TQor::RenderingIntent::Relative,
                            .blackGeneration = TQor::BlackGeneration::OfProcess,
                            .gamutMapping = kOther}),
            0);
  const auto made = std::dynamic_pointer_cast<TProcICCDev>(
      TQor_ProcMakeICCProfile(press, nullptr, nullptr, nullptr, kOther, TQor::Resolution(1)));
  ASSERT_TRUE(made);
  EXPECT_THAT(ForeignReader(made->GetProfile()->GetProfile(), 4).ToDevice(lab, 4),
              testing::Pointwise(testing::DoubleNear(0.05), wanted));
}

TEST_F(ComputedProfile, StopsWhenTheHostWantsIt) {
  struct Asked {
    int times = 0;
    float last = 0;
    bool rises = true;
  } asked;
  // Captures nothing, so it converts to a plain function pointer, and its state comes through
  // context. It returns 1 at call 20 and 0 at the others, so it asks to stop just once.
  const auto progress = [](void* context, float percent) {
    Asked& to = *static_cast<Asked*>(context);
    // Stays false once the percentage has fallen or gone past 100.
    to.rises &= percent >= to.last && percent <= 100;
    to.last = percent;
    return ++to.times == 20 ? 1 : 0;
  };
  const auto make = [&](int* canceled) {
    asked = {};
    return TQor_ProcMakeICCProfile(processes_->MakeProc("Uncoated press.icc"), nullptr, nullptr, nullptr, {},
                                   TQor::Resolution{0}, &asked, progress, canceled, nullptr);
  };
  // Starts at neither 0 nor 1, so a 1 must come from the call.
  int canceled = -1;
  EXPECT_FALSE(make(&canceled));
  EXPECT_EQ(canceled, 1);
  // Exactly 20 shows that no further call follows the request to stop.
  EXPECT_EQ(asked.times, 20);
  // With a null pointer the request at call 20 is ignored: the profile is finished, and the calls
  // go on far past 20.
  EXPECT_TRUE(make(nullptr)) << "it cannot learn that it was stopped";
  EXPECT_GT(asked.times, 80);
  EXPECT_TRUE(asked.rises);
}

}  // namespace
