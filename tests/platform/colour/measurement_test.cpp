/*
 * Checks how spectra and colour measurements are taken in, stored and turned into XYZ or Lab for a
 * chosen illuminant and observer. Spectra given at other wavelengths are brought to a fixed grid
 * of 36 values, from 380 to 730 in steps of 10. The measurement tests share a fixture with
 * illuminants, observers and a geometry. Unusable input is reported by a nonzero GetError, and
 * GetXYZ then returns -1.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <limits>
#include <numeric>

#include "platform/colour/cie.h"
#include "platform/colour/labspace.h"

namespace {

using Color = std::array<double, 3>;
using Spectrum = std::array<double, TSpectrum::kCount>;

// Runs from 1 to 36 without repeats, so a value that lands in the wrong place is noticed.
Spectrum Rising() {
  Spectrum values;
  std::iota(values.begin(), values.end(), 1);
  return values;
}

TEST(Spectrum, TakesAnyAscendingWavelengths) {
  // Between the given points the line is straight: 410 lies 5 of 195 after 405, so it gets 0.4 +
  // 0.39 * 5 / 195 = 0.41. Outside them the nearest end value is held.
  const std::vector<double> wavelengths{400, 405, 600}, values{0.2, 0.4, 0.79};
  const TSpectrum spectrum(wavelengths, values);
  ASSERT_EQ(spectrum.GetError(), 0);
  const auto at = [&](int wavelength) { return spectrum.GetUniformSpectrum()[(wavelength - 380) / 10]; };
  EXPECT_DOUBLE_EQ(at(380), 0.2);
  EXPECT_DOUBLE_EQ(at(400), 0.2);
  EXPECT_DOUBLE_EQ(at(410), 0.41);
  EXPECT_DOUBLE_EQ(at(600), 0.79);
  EXPECT_DOUBLE_EQ(at(730), 0.79);
}

TEST(Spectrum, RefusesWhatIsNone) {
  constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();
  using List = std::vector<double>;
  // One broken rule per case: unequal lengths, descending, repeated, empty, and a value that is no
  // number.
  const struct {
    List wavelengths, values;
  } cases[] = {
      {{400, 410}, {1}}, {{410, 400}, {1, 1}}, {{400, 400}, {1, 1}}, {{}, {}}, {{400, 410}, {1, kNaN}}};
  for (const auto& [wavelengths, values] : cases) EXPECT_NE(TSpectrum(wavelengths, values).GetError(), 0);
  // Without wavelengths the values must fill the grid exactly, so 35 are refused and 36 accepted.
  EXPECT_NE(TSpectrum(List(35, 1)).GetError(), 0);
  EXPECT_EQ(TSpectrum(List(36, 1)).GetError(), 0);
}

TEST(Spectrum, IsStoredAsLittleEndianDoubles) {
  Spectrum values = Rising();
  // A whole number such as 1 consists mostly of zero bytes; 0.045 has none, so the byte order
  // shows.
  values[0] = 0.045;
  const std::string bytes = TSpectrum(values).ToFileData();
  ASSERT_EQ(bytes.size(), 288u);
  EXPECT_EQ(bytes.substr(0, 8), "\x0a\xd7\xa3\x70\x3d\x0a\xa7\x3f");
  EXPECT_THAT(TSpectrum::FromFileData(bytes).GetUniformSpectrum(), testing::ElementsAreArray(values));
  // 287 bytes are no whole spectrum, and a shortened one must not be filled up silently.
  EXPECT_NE(TSpectrum::FromFileData(bytes.substr(1)).GetError(), 0);
  EXPECT_NE(TSpectrum::FromFileData("").GetError(), 0);
}

TEST(Spectrum, DensityIsHighestBehindTheFilterOfTheAbsorbedLight) {
  const struct {
    const char* ink;
    int first, last, channel;  // absorbed wavelengths
  } cases[] = {{"cyan", 600, 730, 0}, {"magenta", 500, 590, 1}, {"yellow", 380, 490, 2}};
  for (const auto& [ink, first, last, channel] : cases) {
    Spectrum values;
    for (int i = 0; i < TSpectrum::kCount; ++i) {
      const int wavelength = 380 + 10 * i;
      values[i] = first <= wavelength && wavelength <= last ? 0.01 : 1;
    }
    // Density is the negative logarithm of what is reflected: 0.01 gives 2, and 1 gives 0.
    const auto density = TSpectrum(values).GetDensity();
    EXPECT_EQ(density.channel, channel) << ink;
    for (int c = 0; c < 3; ++c) EXPECT_NEAR(density.value[c], c == channel ? 2 : 0, 1e-12) << ink;
  }
  // Black everywhere would be infinitely dense; the result stops at 4.
  EXPECT_DOUBLE_EQ(TSpectrum(Spectrum{}).GetDensity().value[0], 4);
  EXPECT_EQ(TSpectrum::GetDensityList().size(), 9u);
}

TEST(MeasurementGeometry, KeepsUnknownNames) {
  EXPECT_EQ(TMeasGeom(0).GetName(), "Ill 45, Obs 0");
  EXPECT_EQ(TMeasGeom(0), TMeasGeom("Ill 45, Obs 0"));
  EXPECT_EQ(TMeasGeom::GetGeometryNumber("Emission"), 3);
  // An unknown name sets an error but is kept, so it can still be shown or stored. An unknown
  // number, such as 4 below, has no name to keep.
  const TMeasGeom other("Ill 30, Obs 10");
  EXPECT_NE(other.GetError(), 0);
  EXPECT_EQ(other.GetName(), "Ill 30, Obs 10");
  EXPECT_EQ(TMeasGeom::GetGeometryNumber(other.GetName()), -1);
  EXPECT_NE(TMeasGeom(4).GetError(), 0);
}

class Measurements : public testing::Test {
 protected:
  static std::unique_ptr<const IlluminantData> Standard(int number) {
    return std::make_unique<IlluminantData>(StandardIlluminants()[number]);
  }
  // The numbers are places in StandardIlluminants(), and each illuminant owns its copy of the
  // data.
  const TIlluminant d50{Standard(0)}, a{Standard(4)};
  const TObserver degree2{"2 degree"}, degree10{"10 degree"};
  const TMeasGeom geometry{0};
};

TEST_F(Measurements, XYZComesBackExactlyAndAdaptsToOtherWhites) {
  const std::vector<double> device{0.25, 1};
  const TXYZMeasurement paper(81.1, 84.3, 68.7, geometry, d50, degree2, device);
  const auto copy = paper.Copy();
  Color xyz;
  ASSERT_EQ(copy->GetXYZ(d50, degree2, xyz), 0);
  // Compared without tolerance: asked for its own illuminant and observer, a measurement must
  // return its values without any rounding from an adaptation.
  EXPECT_EQ(xyz, (Color{81.1, 84.3, 68.7}));
  EXPECT_THAT(copy->GetCoord(), testing::ElementsAreArray(device));
  EXPECT_TRUE(copy->GetUniformSpectrum().empty());

  // The white of one illuminant is that of the other.
  Color white, whiteOfA, lab;
  degree2.GetXYZ(d50, white);
  degree10.GetXYZ(a, whiteOfA);
  // The D50 white, asked for under the other illuminant and observer, must become their white,
  // which is 100, 0, 0 in Lab.
  const TXYZMeasurement perfect(white[0], white[1], white[2], geometry, d50, degree2);
  ASSERT_EQ(perfect.GetLAB(a, degree10, whiteOfA, lab), 0);
  EXPECT_NEAR(lab[0], 100, 1e-9);
  EXPECT_NEAR(lab[1], 0, 1e-9);
  EXPECT_NEAR(lab[2], 0, 1e-9);
}

TEST_F(Measurements, LabComesBackOnItsWhite) {
  Color white, lab;
  degree2.GetXYZ(d50, white);
  const TLABMeasurement measurement(48.25, 74, -3, white, geometry, d50, degree2);
  ASSERT_EQ(measurement.GetLAB(d50, degree2, white, lab), 0);
  EXPECT_THAT(lab, testing::Pointwise(testing::DoubleNear(1e-9), Color{48.25, 74, -3}));
}

TEST_F(Measurements, SpectraAreSeenUnderEachIlluminant) {
  Color xyz, white;
  // Reflecting half at each wavelength gives half the white under whatever illuminant is used.
  const Spectrum half = [] {
    Spectrum values;
    values.fill(0.5);
    return values;
  }();
  const TReflectionSpectrum grey(TSpectrum(half), geometry);
  for (const TIlluminant* illuminant : {&d50, &a}) {
    ASSERT_EQ(grey.GetXYZ(*illuminant, degree10, xyz), 0);
    degree10.GetXYZ(*illuminant, white);
    for (int c = 0; c < 3; ++c) EXPECT_NEAR(xyz[c], white[c] / 2, 1e-9);
  }
  EXPECT_EQ(grey.GetUniformSpectrum().size(), 36u);

  // A lamp is as bright as it is, whatever else shines.
  const TEmissionSpectrum lamp(*a.GetSpectrum(), TMeasGeom("Emission"));
  // d50 is passed but must have no influence: the lamp's own spectrum decides, so the white of the
  // other illuminant is expected.
  ASSERT_EQ(lamp.GetXYZ(d50, degree2, xyz), 0);
  degree2.GetXYZ(a, white);
  for (int c = 0; c < 3; ++c) EXPECT_NEAR(xyz[c], white[c], 0.05);
}

TEST_F(Measurements, TellWhenTheyAreUnusable) {
  Color xyz;
  // Two values without wavelengths do not fill the grid, so this spectrum carries an error, which
  // the measurements built on it must pass on.
  const TSpectrum none(std::vector<double>{1, 2});
  EXPECT_NE(TReflectionSpectrum(none, geometry).GetError(), 0);
  EXPECT_EQ(TReflectionSpectrum(none, geometry).GetXYZ(d50, degree2, xyz), -1);
  EXPECT_NE(TXYZMeasurement(1, std::nan(""), 1, geometry, d50, degree2).GetError(), 0);
  // A lamp that is dark at each wavelength yields no colour, and the call says so with -1.
  EXPECT_EQ(TEmissionSpectrum(TSpectrum(Spectrum{}), geometry).GetXYZ(d50, degree2, xyz), -1);
  EXPECT_EQ(TXYZMeasurement(1, 1, 1, geometry, d50, degree2).GetXYZ(d50, TObserver("3 degree"), xyz), -1);
}

}  // namespace
