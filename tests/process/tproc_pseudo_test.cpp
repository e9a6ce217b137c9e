/*
 * Checks processes whose device values are not amounts of ink but colours or spectra themselves:
 * XYZ, Lab, Lab along with its white, and reflectances. The fixture opens a library and takes two
 * illuminants from it; expected colours come from the library's white points and a Lab space built
 * on them. The tests cover which white applies, how device values map to bytes, what a given
 * header may change, and what happens without a fitting illuminant.
 */
#include "process/tproc_pseudo.h"

#include <gmock/gmock.h>

#include <array>
#include <memory>
#include <vector>

#include "library/tlibrary.h"
#include "platform/colour/illuminantfactory.h"
#include "support/library_tree.h"

namespace {

using testing::DoubleNear;
using testing::ElementsAre;
using testing::Pointwise;
using XYZ = std::array<double, 3>;
using Bytes = std::array<std::uint8_t, 3>;

// The members depend on each other in the order they are declared: the library comes from the
// opened one and the illuminants from the library, as plain pointers.
class PseudoProcess : public testing::Test {
 protected:
  const std::shared_ptr<TQorLibrary> opened_ = LibraryTree().Open();
  const std::shared_ptr<TLibrary> library_ = opened_->Get();
  const TIlluminant* const d50_ = library_->GetIlluminantFactory()->GetIlluminant("D50");
  const TIlluminant* const d65_ = library_->GetIlluminantFactory()->GetIlluminant("D65");

  XYZ White(const TIlluminant* illuminant) const {
    XYZ white;
    library_->GetWhiteXYZ(illuminant, nullptr, white);
    return white;
  }

  static XYZ ToXYZ(const TProc& proc, const std::vector<double>& device, const TIlluminant* illuminant) {
    XYZ xyz{};
    EXPECT_EQ(proc.DoToXYZ(device, xyz, {.illuminant = illuminant}), 0);
    return xyz;
  }

  // The white decides the result: {100, 0, 0} gives the white itself, and the same Lab gives
  // another XYZ on another white.
  static XYZ ToXYZOfLab(const XYZ& white, const XYZ& lab) {
    XYZ xyz;
    TLabSpace(white).LabToXYZ(lab, xyz);
    return xyz;
  }
};

// Allows 1e-9 of absolute difference in each of the three values, for rounding in the conversions.
auto IsNear(const XYZ& expected) { return Pointwise(DoubleNear(1e-9), expected); }

std::vector<std::string> InkNames(const TProc& proc) {
  std::vector<std::string> names;
  for (const auto& ink : proc.GetHeader().inks) names.push_back(ink.name);
  return names;
}

TEST_F(PseudoProcess, DeviceValuesAreTheColours) {
  const TProcXYZDXX xyz(library_, 6500);
  // The values pass through unchanged, though the process is made for 6500 Kelvin and D50 is asked
  // for.
  EXPECT_EQ(ToXYZ(xyz, {12.5, 40, 99}, d50_), (XYZ{12.5, 40, 99}));

  // Lab on its own white, whatever light is asked for.
  const TProcLabD50 lab(library_, 6500);
  const XYZ colour = ToXYZOfLab(White(d65_), {50, 20, -30});
  EXPECT_THAT(ToXYZ(lab, {50, 20, -30}, d50_), IsNear(colour));
  std::vector<double> device(3);
  // Starts at a value other than the expected 0, so that the call must have set it.
  double quality = -1;
  // The way back ignores the D50 in the parameters too; otherwise the D65 colour would give other
  // Lab values.
  EXPECT_EQ(lab.DoFromXYZ(colour, device, quality, {.illuminant = d50_}), 0);
  EXPECT_THAT(device, IsNear({50, 20, -30}));
  EXPECT_EQ(quality, 0);
}

TEST_F(PseudoProcess, LabMayBringItsWhite) {
  const TProcLabDXX proc(library_);
  // The channels hold hundredths, so 0.5 is L 50. Three zeros for the white mean that the
  // illuminant's white applies; in the next case 0.9, 1.0, 0.8 replaces it by {90, 100, 80}.
  EXPECT_THAT(ToXYZ(proc, {0.5, 0, 0, 0, 0, 0}, d65_), IsNear(ToXYZOfLab(White(d65_), {50, 0, 0})));
  EXPECT_THAT(ToXYZ(proc, {0.5, 0, 0, 0.9, 1.0, 0.8}, d65_), IsNear(ToXYZOfLab({90, 100, 80}, {50, 0, 0})));

  std::vector<double> device = {0, 0, 0, 0.9, 1.0, 0.8};
  double quality;
  // The colour is taken on the illuminant's white, even though the device values hold another.
  // Just the first three are written; the white behind them stays as it was.
  EXPECT_EQ(proc.DoFromXYZ(ToXYZOfLab(White(d65_), {50, 20, -30}), device, quality, {.illuminant = d65_}), 0);
  EXPECT_THAT(device, Pointwise(DoubleNear(1e-9), {0.5, 0.2, -0.3, 0.9, 1.0, 0.8}));

  XYZ xyz;
  // A white with Y of 0 beside other values is neither left out nor usable as a reference.
  EXPECT_NE(proc.DoToXYZ(std::vector{0.5, 0.0, 0.0, 0.9, 0.0, 0.8}, xyz, {}), 0) << "no white";
}

TEST_F(PseudoProcess, BytesSpanTheRangeOfEachChannel) {
  const TProcXYZDXX xyz(library_, 5000);
  const TProcLabD50 lab(library_, 5000);
  const TProcLabDXX labAndWhite(library_);
  // High and low are the bytes of the channel's top and bottom, and high may be the smaller: with
  // 0 and 200, byte 50 is (200 - 50) / 200 = 0.75 of the range, so 75. With 255 and 0, byte 51 is
  // 0.2, so 20. For a and b, byte 127 is 0 and 255 is 128.
  const struct {
    const TProc& proc;
    int high, low;
    Bytes bytes;
    XYZ device;
  } cases[] = {
      {xyz, 255, 0, {0, 51, 255}, {0, 20, 100}},
      {xyz, 0, 200, {200, 50, 0}, {0, 75, 100}},
      {lab, 255, 0, {0, 127, 255}, {0, 0, 128}},
      {labAndWhite, 255, 0, {255, 127, 255}, {1.1, 0, 1.28}},
  };
  for (const auto& [proc, high, low, bytes, device] : cases) {
    // The sevens show that the three channels behind the first ones are left alone, even where a
    // process has six.
    std::array<double, 6> values = {7, 7, 7, 7, 7, 7};
    proc.BytesToDevice(bytes, high, low, values);
    EXPECT_THAT(std::span(values).first(3), IsNear(device));
    EXPECT_THAT(std::span(values).last(3), ElementsAre(7, 7, 7));
    Bytes back;
    proc.DeviceToBytes(values, high, low, back);
    EXPECT_EQ(back, bytes);
  }
  Bytes limited;
  // Values outside a channel's range end at its nearest limit and do not wrap around as bytes.
  lab.DeviceToBytes(std::array{120.0, -128.0, 500.0}, 255, 0, limited);
  EXPECT_THAT(limited, ElementsAre(255, 0, 255));
}

TEST_F(PseudoProcess, ListedOnesHaveTheirChannelsAndTheLightOf5000Kelvin) {
  ProcHeader header;
  header.name = "kept";
  header.illum = "CIE Illuminant D65";
  header.inks = {{"L", ""}};
  // The name survives, but the single ink and the D65 of the header give way to the process's own
  // channels and to D50.
  const TProcLabD50 lab(library_, header);
  EXPECT_EQ(lab.GetName(), "kept");
  EXPECT_THAT(InkNames(lab), ElementsAre("L", "a", "b"));
  EXPECT_EQ(lab.GetHeader().illum, "CIE Illuminant D50");
  EXPECT_EQ(lab.GetHeader().colourTemperature, 5000);
  EXPECT_THAT(ToXYZ(lab, {100, 0, 0}, d65_), IsNear(White(d50_)));

  EXPECT_THAT(InkNames(TProcXYZDXX(library_, header)), ElementsAre("X", "Y", "Z"));
  EXPECT_THAT(InkNames(TProcLabDXX(library_, header)), ElementsAre("L", "a", "b", "XRef", "YRef", "ZRef"));
  TProcReflSpec spectrum(library_, header);
  EXPECT_EQ(spectrum.GetNrInks(), 36);
  EXPECT_EQ(spectrum.Load(), 0);
}

TEST_F(PseudoProcess, NeedsAnIlluminantOfItsTemperature) {
  const TProcLabD50 lab(library_, 1000);
  EXPECT_EQ(lab.GetErrorCode(), 1);
  XYZ xyz;
  EXPECT_EQ(lab.DoToXYZ(XYZ{50, 0, 0}, xyz, {}), -1);
  EXPECT_EQ(TProcXYZDXX(library_, 1000).GetErrorCode(), 1);
  // This kind is made without a temperature, so there is no illuminant to miss.
  EXPECT_EQ(TProcLabDXX(library_).GetErrorCode(), 0);
}

TEST_F(PseudoProcess, APerfectReflectorIsTheWhiteOfItsLight) {
  const TProcReflSpec spec(library_, MakeHeaderOfKind("spec"));
  // Reflects everything in each of the 36 channels, so the result must be the light's own white.
  const std::vector<double> reflector(36, 1.0);
  for (const TIlluminant* illuminant : {d50_, d65_})
    EXPECT_THAT(ToXYZ(spec, reflector, illuminant), IsNear(White(illuminant)));
  EXPECT_THAT(ToXYZ(spec, reflector, nullptr), IsNear(White(d50_))) << "the library's default";

  std::vector<double> untouched(36, 0.25);
  double quality = 0;
  // Reports success without choosing a spectrum: different spectra can have the same colour. The
  // 0.25 would reveal any value written.
  EXPECT_EQ(spec.DoFromXYZ(White(d50_), untouched, quality, {}), 0);
  EXPECT_EQ(untouched, std::vector<double>(36, 0.25));
}

}  // namespace
