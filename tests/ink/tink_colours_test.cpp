/*
 * Checks how an ink turns its stored colour into Lab and into the device values of a process. The
 * fixture opens the sample library, and small helpers build inks from a process name and its
 * values. The tests then ask these inks for Lab under different lights and papers, and for the
 * values that print them on a press. The last part registers a made-up press with five inks in a
 * copy of the library, to show when the fifth ink may replace a mix of four.
 */
#include <gmock/gmock.h>

#include "ink/tink.h"
#include "library/tlibrary.h"
#include "platform/text/messages.h"
#include "process/filter_press.h"
#include "process/tprocfac.h"
#include "support/press.h"
#include "support/sample_library.h"

namespace {

using testing::DoubleNear;
using testing::ElementsAre;
using testing::Optional;
using testing::Pointwise;
using TQor::CmykPolicy;
using TQor::RenderingIntent;
using enum TInk::RelativeTo;
using Values = std::vector<double>;

// Pointwise also compares the lengths, so a result with too few or too many values fails as well.
auto AreNear(const Values& expected, double tolerance) { return Pointwise(DoubleNear(tolerance), expected); }

// The members depend on each other in the order of their declaration: the library comes from the
// opened one and the lamp from the library. Changing that order would use members before they are
// initialized.
class InkColours : public testing::Test {
 protected:
  const std::shared_ptr<TQorLibrary> opened_ = TQor_Init(SampleLibrary().string());
  const std::shared_ptr<TLibrary> library_ = opened_->Get();
  const TIlluminant* const lamp_ = library_->GetIlluminant("CIE Illuminant A");

  InkHandle NewInk(const char* process, const Values& values) const {
    return std::make_shared<TInk>(library_, TInk::Description(), cdbi_color_new(library_, values, process));
  }
  // Device values count the paper left free, so 0 prints the first ink in full and 1 leaves the
  // other three out. The printed spectrum itself becomes the stored colour, with no detour over
  // Lab.
  InkHandle NewCyan() const {
    const auto spectrum = Press().Print(std::array{0.0, 1.0, 1.0, 1.0});
    return NewInk("spec", {spectrum.begin(), spectrum.end()});
  }
};

TEST_F(InkColours, OnlySpectraFollowTheLight) {
  const auto lab = NewInk("lab", {50, 20, -30});
  EXPECT_THAT(lab->GetLabValue(nullptr, nullptr, light), Optional(ElementsAre(50, 20, -30)));
  EXPECT_THAT(lab->GetLabValue(lamp_, nullptr, light), Optional(ElementsAre(50, 20, -30)));

  const auto cyan = NewCyan();
  const auto expected = Press().Lab(std::array{0.0, 1.0, 1.0, 1.0});
  EXPECT_THAT(cyan->GetLabValue(nullptr, nullptr, light), Optional(Pointwise(DoubleNear(1e-9), expected)));
  // A stored Lab has no spectrum to weigh with another light, which is why the same lamp left it
  // unchanged above. Here a* must drop by more than 5.
  const auto underLamp = cyan->GetLabValue(lamp_, nullptr, light);
  ASSERT_TRUE(underLamp);
  EXPECT_LT((*underLamp)[1], expected[1] - 5);
}

TEST_F(InkColours, PaperIsThatOfTheProcess) {
  const char* const press = "Uncoated press.icc";
  const auto unprinted = NewInk(press, {0, 0, 0, 0});
  // Relative to its own paper, an unprinted ink is exactly white. Relative to the light it shows
  // how dark that paper is, which the limit of 96 for L* makes sure of.
  EXPECT_THAT(unprinted->GetLabValue(nullptr, nullptr, paper), Optional(AreNear({100, 0, 0}, 1e-6)));
  const auto onLight = unprinted->GetLabValue(nullptr, nullptr, light);
  ASSERT_TRUE(onLight);
  EXPECT_LT((*onLight)[0], 96);
  // The white of an ink belongs to its process and not to its values: a full second ink gives the
  // same paper as no ink at all.
  EXPECT_THAT(NewInk(press, {0, 200, 0, 0})->GetWhiteLab(nullptr, nullptr),
              Optional(Pointwise(DoubleNear(1e-6), *onLight)));
  // Lab is no printing process, so there is no paper to relate to, and the answer is empty instead
  // of some default white.
  EXPECT_EQ(NewInk("lab", {})->GetLabValue(nullptr, nullptr, paper), std::nullopt);
}

TEST_F(InkColours, GivesWhatPrintsItOnAProcess) {
  const char* const press = "ISOCoated_v2_eci.icc";
  const auto inks = NewInk(press, {50, 0, 200, 100})->GetValue(press, {});
  ASSERT_TRUE(inks);
  // Stored values run from 0 to 200 and device values from 1 to 0, so each is 1 - v / 200: 50
  // gives 0.75, 0 gives 1, 200 gives 0 and 100 gives 0.5.
  EXPECT_THAT(inks->values, ElementsAre(0.75, 1, 0, 0.5));
  EXPECT_TRUE(inks->isInGamut);

  const auto cyan = NewCyan();
  EXPECT_THAT(cyan->GetValue("SPEC", {})->values, testing::SizeIs(36));
  const auto lab = cyan->GetValue("lab", {});
  ASSERT_TRUE(lab);
  EXPECT_THAT(lab->values, Pointwise(DoubleNear(1e-9), *cyan->GetLabValue(nullptr, nullptr, light)));

  for (const auto intent : {RenderingIntent::Absolute, RenderingIntent::Relative}) {
    const auto colour = NewInk("lab", {60, 10, 20});
    const auto device = colour->GetValue(press, {.intent = intent});
    ASSERT_TRUE(device && device->isInGamut);
    std::array<double, 3> back;
    // The way back uses the same intent as the way out. With different ones, the white point would
    // shift the result and the comparison would mean nothing.
    ASSERT_EQ(library_->GetProcFac()->MakeProc(press)->ToLab(device->values, back, {.intent = intent}), 0);
    EXPECT_THAT(back, AreNear({60, 10, 20}, 1));
  }
  // A colour out of reach still gets device values; only the flag tells that they miss it.
  EXPECT_FALSE(NewInk("lab", {90, 90, -90})->GetValue(press, {})->isInGamut);

  // The profile's own table knows no other mapping.
  const TProc::FromLabOptions mapped{.gamutMapping = TQor::GamutMapping::AlongHue};
  std::vector<double> expected(4);
  ASSERT_EQ(
      library_->GetProcFac()->MakeProc(press)->FromLab(std::vector<double>{50, 95, 60}, expected, {}, mapped),
      0);
  EXPECT_THAT(NewInk("lab", {50, 95, 60})->GetValue(press, mapped)->values,
              Pointwise(DoubleNear(1e-3), expected));
}

TEST_F(InkColours, TellsWhyAProcessGivesNothing) {
  // Empties what earlier calls left behind, so that the count below covers the next call alone.
  TakeMessages();
  EXPECT_FALSE(NewCyan()->GetValue("No press", {}));
  const auto messages = TakeMessages();
  ASSERT_EQ(messages.size(), 1);
  EXPECT_EQ(messages[0].text, "TInkRep::GetValue : Profile No press could not be made");
  // Three Lab values do not determine a spectrum, so the request gives nothing.
  EXPECT_FALSE(NewInk("lab", {50, 0, 0})->GetValue("spec", {}));
}

// Misses every colour by 5 unless it may use its fifth ink.
struct FiveInkPress : FilterPress {
  explicit FiveInkPress(std::shared_ptr<TLibrary> library) : FilterPress(std::move(library), 5) {}
  // The base class fills all the device values first; then the quality and the fifth channel are
  // overwritten. Index 4 is the fifth ink, and its 0 means full ink, as for the others.
  int DoFromXYZ(ColorIn xyz, std::span<double> device, double& quality,
                const FromXYZPar& par) const override {
    FilterPress::DoFromXYZ(xyz, device, quality, par);
    quality = par.limits.Allows(4) ? 0 : -5;
    device[4] = par.limits.Allows(4) ? 0 : 1;
    return 0;
  }
};

TEST(InkColoursOnFiveInks, TakeTheFifthOnlyWhereFourMissTheColour) {
  const SampleCopy sample;
  const auto opened = TQor_Init(sample.root.string());
  const auto library = opened->Get();
  const auto press = std::make_shared<FiveInkPress>(library);
  press->SetRegistration(library->GetProcFac()->FindRegAndBuild(TProcRegAndBuild::Kind::Index, "cmn"));
  ASSERT_EQ(library->GetProcFac()->KeepProc(press), 0);

  const TInk ink(library, {}, cdbi_color_new(library, std::array{50.0, 0.0, 0.0}, "lab"));
  // The press misses by 5 with four inks. A tolerance of 4 is too small for that, so the fifth ink
  // prints (0); a tolerance of 6 accepts the miss and leaves it out (1).
  const struct {
    CmykPolicy policy;
    double tolerance, fifth;
  } cases[] = {{CmykPolicy::Off, 0, 0},
               {CmykPolicy::Always, 0, 1},
               {CmykPolicy::WithinTolerance, 4, 0},
               {CmykPolicy::WithinTolerance, 6, 1}};
  for (const auto& [policy, tolerance, fifth] : cases) {
    const auto inks = ink.GetValue("filters", {.cmykPolicy = policy, .tolerance = tolerance});
    ASSERT_TRUE(inks);
    EXPECT_EQ(inks->values[4], fifth) << static_cast<int>(policy) << " within " << tolerance;
    EXPECT_EQ(inks->isInGamut, fifth == 0);
  }
}

}  // namespace
