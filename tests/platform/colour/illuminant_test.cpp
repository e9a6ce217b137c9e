/*
 * Checks illuminants, observers and illuminant files against published numbers and against each
 * other. The fixture writes the standard files to a temporary folder and loads them into a
 * factory; Get takes an illuminant from there, and an observer, alone or paired with it, turns
 * spectra into XYZ. Tests that compare pointers check that an illuminant is one shared object.
 * Those that count messages first call TakeMessages to drop earlier ones.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <random>

#include "platform/colour/cie.h"
#include "platform/colour/illuminantandobserver.h"
#include "platform/colour/illuminantfactory.h"
#include "platform/colour/illuminantfile.h"
#include "platform/colour/labspace.h"
#include "platform/files/files.h"
#include "platform/text/messages.h"

namespace {

using Color = std::array<double, 3>;
using Spectrum = std::array<double, TSpectrum::kCount>;
using testing::ElementsAre;

Spectrum Flat(double value) {
  Spectrum spectrum;
  spectrum.fill(value);
  return spectrum;
}

// A factory over the files of the standard illuminants.
class Illuminants : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_EQ(TIlluminantFactory::WriteStandardIlluminants(folder.Path()), 0);
    factory.AddDirectory(folder.Path());
  }
  // Throws for an unknown name, as a reference can't be null; the test then fails with that name
  // instead of crashing.
  const TIlluminant& Get(std::string_view name) const {
    const TIlluminant* illuminant = factory.GetIlluminant(name);
    if (!illuminant) throw std::out_of_range(std::string(name));
    return *illuminant;
  }

  TemporaryFolder folder;
  TIlluminantFactory factory;
  const TObserver degree2{"2 degree"}, degree10{"10 degree"};
};

TEST_F(Illuminants, HaveThePublishedWhites) {
  const struct {
    const char* name;
    double X2, Z2, X10, Z10;
  } cases[] = {
      {"D50", 96.42, 82.51, 96.72, 81.43},   {"D55", 95.68, 92.14, 95.80, 90.93},
      {"D65", 95.04, 108.88, 94.81, 107.32}, {"D75", 94.97, 122.61, 94.42, 120.64},
      {"A", 109.85, 35.58, 111.14, 35.20},   {"F2", 99.19, 67.39, 103.28, 69.03},
      {"F7", 95.04, 108.75, 95.79, 107.69},  {"F11", 100.96, 64.35, 103.86, 65.61},
  };
  for (const auto& [name, X2, Z2, X10, Z10] : cases) {
    Color white;
    degree2.GetXYZ(Get(name), white);
    EXPECT_NEAR(white[0], X2, 0.03) << name;
    EXPECT_NEAR(white[1], 100, 1e-9) << name;
    EXPECT_NEAR(white[2], Z2, 0.03) << name;
    // The pairing of illuminant and observer must give the same kind of white as the observer
    // alone does above.
    TIlluminantAndObserver(Get(name), degree10).GetXYZWhite(white);
    EXPECT_NEAR(white[0], X10, 0.03) << name;
    EXPECT_NEAR(white[2], Z10, 0.03) << name;
  }
  Color white;
  degree2.GetXYZ(Get("D50"), white);
  // Compared without tolerance: the constant white and the computed one must be the very same
  // doubles.
  EXPECT_EQ(white, WhiteOfD50());
}

TEST_F(Illuminants, D65HasItsPublishedPower) {
  const CieTable& power = Get("D65").GetData().power;
  const struct {
    int wavelength;
    double power;
  } cases[] = {{380, 49.9755}, {450, 117.008}, {550, 104.046}, {650, 80.0268}, {730, 69.8856}};
  // The division is one of integers, so a wavelength has to lie on the table's steps to reach its
  // own entry.
  for (const auto& [wavelength, published] : cases)
    EXPECT_NEAR(power[(wavelength - kCieFirst) / kCieStep], published, 0.0005) << wavelength;
}

// The colour-matching functions are made so that equal energy is white.
TEST(Observer, SeesEqualEnergyAsWhite) {
  for (const char* name : {"2 degree", "10 degree"}) {
    Color xyz;
    TObserver(name).GetXYZ(TSpectrum(Flat(1)), xyz);
    for (const double component : xyz) EXPECT_NEAR(component, 100, 0.02) << name;
  }
  EXPECT_EQ(TObserver("2 Degree"), TObserver("2 degree"));
  // Left uninitialised on purpose of the check below: for an unknown observer, GetXYZ itself has
  // to write the zeros.
  Color nothing;
  TObserver("3 degree").GetXYZ(TSpectrum(Flat(1)), nothing);
  EXPECT_NE(TObserver("3 degree").GetError(), 0);
  EXPECT_EQ(nothing, Color{});
}

// The lines of lamps stand between the samples of a reflectance, and must neither be missed nor counted
// twice.
TEST_F(Illuminants, AReflectanceHasTheColourOfTheLightItReflects) {
  // Reaches the same colour in two ways: a reflectance seen under a lamp, and the lamp's power
  // multiplied by that reflectance and taken as a light. Only ratios are compared, because the
  // reflectance is darker than white while the light counts as a white of its own.
  Spectrum slope;
  for (int i = 0; i < TSpectrum::kCount; ++i) slope[i] = 0.2 + 0.02 * i;
  for (const char* name : {"D50", "F2", "F11"}) {
    CieTable reflected = Get(name).GetData().power;
    // The same slope at the table's steps, two of which make one sample: 0.01 here against 0.02
    // above. From entry 70 on it stays at 0.9.
    for (int i = 0; i < kCieCount; ++i) reflected[i] *= 0.2 + 0.01 * std::min(i, 70);
    for (const TObserver& observer : {degree2, degree10}) {
      Color seen, light;
      TIlluminantAndObserver(Get(name), observer).GetXYZ(slope, seen);
      MakeWeights(reflected, observer).GetWhite(light);
      EXPECT_NEAR(seen[0] / seen[1], light[0] / light[1], 1e-9) << name;
      EXPECT_NEAR(seen[2] / seen[1], light[2] / light[1], 1e-9) << name;
    }
  }
}

// Reflectances of halftones in four inks that each absorb one band, or all.
Spectrum RandomPrint(std::mt19937& random) {
  std::uniform_real_distribution<double> coverage(0, 1);
  // The product of two draws keeps black mostly low, a quarter on average, so that the other inks
  // still show.
  const double cyan = coverage(random), magenta = coverage(random), yellow = coverage(random),
               black = coverage(random) * coverage(random);
  Spectrum print;
  for (int i = 0; i < TSpectrum::kCount; ++i) {
    const double wavelength = TSpectrum::kFirst + i * TSpectrum::kStep;
    const auto band = [&](double centre, double width) {
      return std::exp(-std::pow((wavelength - centre) / width, 2));
    };
    // No factor reaches zero, so the reflectance stays above 0 and at most 0.9. Full cyan alone
    // leaves 0.9 * 0.03 = 0.027 at 650 nm.
    print[i] = 0.9 * (1 - 0.97 * cyan * band(650, 70)) * (1 - 0.95 * magenta * band(540, 50)) *
               (1 - 0.95 * yellow * band(430, 50)) * (1 - 0.97 * black);
  }
  return print;
}

TEST_F(Illuminants, AMatchingSpectrumHasItsTargetColour) {
  std::mt19937 random(2);
  for (const char* name : {"D50", "F11"}) {
    const TIlluminantAndObserver seen(Get(name), degree2);
    for (int i = 0; i < 1000; ++i) {
      Color target, matched;
      seen.GetXYZ(RandomPrint(random), target);
      // Starts from a flat spectrum and from another print in turn. The call reads its start from
      // the same array that it writes the result to, which has to work.
      Spectrum spectrum = i % 2 == 0 ? Flat(1) : RandomPrint(random);
      ASSERT_EQ(seen.CalculateMatchingSpectrum(target, spectrum, spectrum), 0);
      seen.GetXYZ(spectrum, matched);
      for (int c = 0; c < 3; ++c) ASSERT_NEAR(matched[c], target[c], 1e-6);
      ASSERT_THAT(spectrum, testing::Each(testing::Gt(0)));
    }
  }
}

TEST_F(Illuminants, AGreyMatchesFlatAndAnImpossibleColourTellsItsDistance) {
  const TIlluminantAndObserver seen(Get("D50"), degree2);
  Color grey;
  seen.GetXYZ(Flat(0.4), grey);
  Spectrum spectrum;
  // From a flat start the match for a grey must be flat again at 0.4, not just some spectrum of
  // the same colour.
  EXPECT_EQ(seen.CalculateMatchingSpectrum(grey, Flat(1), spectrum), 0);
  EXPECT_THAT(spectrum, testing::Each(testing::DoubleNear(0.4, 1e-9)));

  // Light can't have a negative Z, so whatever is found is at least 5 away in Z alone. The return
  // value tells that distance, and the spectrum must still be positive.
  const Color noLight{10, 50, -5};
  EXPECT_GE(seen.CalculateMatchingSpectrum(noLight, Flat(1), spectrum), 5);
  EXPECT_THAT(spectrum, testing::Each(testing::Gt(0)));
}

TEST_F(Illuminants, AreFoundByNameAndTemperature) {
  const TIlluminant& d50 = Get("CIE Illuminant D50");
  for (const char* name : {"D50", "d50", "CIE D50", "cie illuminant d50"}) EXPECT_EQ(&Get(name), &d50);
  EXPECT_EQ(d50.GetName(), "CIE Illuminant D50");
  EXPECT_EQ(factory.GetIlluminant("D51"), nullptr);

  // A temperature finds the illuminant close to it: 5040 still means D50 and 5460 D55, but 5300,
  // tested below, is too far from both and finds none. 0 gives D50.
  const struct {
    double kelvin;
    const char* name;
  } cases[] = {{0, "D50"},    {5000, "D50"}, {5040, "D50"}, {4998, "D50"}, {4990, "D50"},
               {5460, "D55"}, {6500, "D65"}, {6490, "D65"}, {2856, "A"},   {4000, "F11"}};
  for (const auto& [kelvin, name] : cases) EXPECT_EQ(factory.GetIlluminant(kelvin), &Get(name)) << kelvin;
  EXPECT_EQ(factory.GetIlluminant(5300.0), nullptr);

  double x, y, kelvin;
  EXPECT_EQ(d50.GetChromaticityAndTemperature(x, y, kelvin), 0);
  EXPECT_NEAR(x, 0.3457, 5e-5);
  EXPECT_NEAR(y, 0.3585, 5e-5);
  EXPECT_EQ(kelvin, 5000);
  Get("F11").GetChromaticityAndTemperature(x, y, kelvin);  // 4000 K by its maker
  EXPECT_NEAR(kelvin, 4000, 10);
}

TEST_F(Illuminants, TwoLibrariesShareOneObject) {
  TIlluminantFactory other;
  other.AddDirectory(folder.Path());
  // The lists hold pointers, so equal lists mean shared objects and not just equal contents.
  EXPECT_EQ(other.GetListOfIlluminants(), factory.GetListOfIlluminants());
  EXPECT_EQ(other.GetListOfIlluminants().size(), 17u);
}

TEST_F(Illuminants, AnAddedOneIsFoundAgainFromItsFile) {
  Spectrum lamp = Flat(1);
  lamp[10] = 7.1;
  // The line break would end the name's line in the file and has to survive saving and reading, as
  // do the quotes and the tilde.
  const std::string name = "Press ~0a \"light\"\nleft";
  const TIlluminant* added = factory.AddIlluminant(TSpectrum(lamp), name);
  ASSERT_NE(added, nullptr);
  EXPECT_EQ(factory.GetIlluminant(name), added);
  EXPECT_THAT(added->GetSpectrum()->GetUniformSpectrum(), testing::ElementsAreArray(lamp));

  const TemporaryFolder own;
  ASSERT_EQ(factory.SaveIlluminant(*added, own.Path() / "light.ill"), 0);
  TIlluminantFactory other;
  other.AddDirectory(own.Path());
  // Expects the same pointer: the spectrum read from the file must be recognised as the one
  // already in memory.
  EXPECT_THAT(other.GetListOfIlluminants(), ElementsAre(added));
  EXPECT_EQ(factory.SaveIlluminant(*added, own.Path() / "missing" / "light.ill"), -1);

  // Another spectrum under a known name makes a new object that takes the old one's place, so the
  // list has 17 + 1 entries and not 19.
  const TIlluminant* changed = factory.AddIlluminant(TSpectrum(Flat(1)), name);
  EXPECT_NE(changed, added);
  EXPECT_EQ(factory.GetIlluminant(name), changed);
  EXPECT_EQ(factory.GetListOfIlluminants().size(), 18u);
  EXPECT_EQ(factory.AddIlluminant(TSpectrum(Flat(0)), "Darkness"), nullptr);
}

TEST_F(Illuminants, OfTheLibraryKeepTheirNames) {
  const TemporaryFolder hosts;
  const auto known = factory.GetListOfIlluminants();
  // Drops earlier messages, so that the refusal below accounts for exactly one. The name is taken
  // as the library's own despite its small letters.
  TakeMessages();
  EXPECT_EQ(factory.AddIlluminant(TSpectrum(Flat(1)), "cie illuminant d65"), nullptr);
  EXPECT_EQ(TakeMessages().size(), 1u);
  // A file that another program has left.
  ASSERT_TRUE(SaveFile(hosts.Path() / "x.ill",
                       FormatIlluminant({"CIE Illuminant D50", MakePower(TSpectrum(Flat(1)))})));
  factory.AddDirectory(hosts.Path());
  EXPECT_EQ(TakeMessages().size(), 1u);
  // Looking at the folders again must not let the foreign D50 in, nor report a change because of
  // it.
  factory.Synchronize();
  EXPECT_EQ(factory.GetListOfIlluminants(), known);
  EXPECT_FALSE(factory.HasChanged());
}

TEST(IlluminantFile, TakesAnyRangeOfWavelengthsAndNoDamage) {
  const std::string head = "tqor illuminant 1\r\nname Lamp\r\n";
  // Four values from 400 to 700 stand 100 apart, however they are split into lines: 1, 2, 4 and
  // 3.5. At 450 this gives 1.5, halfway between 1 and 2; outside the range the first or last value
  // goes on.
  const auto lamp = ParseIlluminant(head + "wavelengths 400 700 4\r\n1 2\r\n4 3.5\r\n");
  ASSERT_TRUE(lamp);
  EXPECT_EQ(lamp->name, "Lamp");
  const auto at = [&](int wavelength) { return lamp->power[(wavelength - kCieFirst) / kCieStep]; };
  EXPECT_DOUBLE_EQ(at(380), 1);
  EXPECT_DOUBLE_EQ(at(450), 1.5);
  EXPECT_DOUBLE_EQ(at(700), 3.5);
  EXPECT_DOUBLE_EQ(at(780), 3.5);

  // The head before these is good, as the lamp above shows, so the refusal must come from the
  // rest.
  for (const char* damaged :
       {"wavelengths 400 700 4\n1 2 4\n",            // a value is missing
        "wavelengths 400 700 1000000000000\n1 2\n",  // more than anybody has
        "wavelengths 700 400 2\n1 2\n", "wavelengths 400 700 2\n1 x\n", "wavelengths 400 700 1\n1\n",
        "wavelengths 400 700 2\n0 0\n", "temperature warm\nwavelengths 400 700 2\n1 2\n", ""})
    EXPECT_FALSE(ParseIlluminant(head + damaged)) << damaged;
}

TEST(IlluminantFile, ABadOneIsReportedAndTheOthersStay) {
  const TemporaryFolder folder;
  ASSERT_EQ(TIlluminantFactory::WriteStandardIlluminants(folder.Path()), 0);
  ASSERT_TRUE(SaveFile(folder.Path() / "bad.ill", "no illuminant"));
  TakeMessages();
  TIlluminantFactory factory;
  factory.AddDirectory(folder.Path());
  // A missing folder is passed over silently; the one message expected below is about the bad
  // file.
  factory.AddDirectory(folder.Path() / "missing");
  EXPECT_EQ(factory.GetListOfIlluminants().size(), 17u);
  const auto messages = TakeMessages();
  ASSERT_EQ(messages.size(), 1u);
  EXPECT_THAT(messages[0].text, testing::HasSubstr("bad.ill"));
}

}  // namespace
