/*
 * Separates colours with a profile built from the press model and checks that it agrees with the
 * model. For four rendering intents, random inks go through Little CMS to Lab, back to inks and to
 * Lab again. The first Lab is compared with what the press itself gives, the second with the
 * first, and the averages have to stay small.
 */
#include "support/press_profile.h"

#include <random>

#include "platform/colour/labspace.h"
#include "support/profiles.h"

namespace {

using Lab = std::array<double, 3>;

double Difference(const Lab& a, const Lab& b) {
  return std::sqrt(TLabSpace::CalcSquareDeltaEConvertedStatic(a, b, TQor::DifferenceFunction::CIE1976));
}

struct CloseTransform {
  void operator()(void* transform) const { cmsDeleteTransform(transform); }
};
using Transform = std::unique_ptr<void, CloseTransform>;

// Little CMS asks for percentages of four inks.
TEST(PressProfile, HoldsTheColoursOfThePress) {
  const Press press;
  const Profile profile = Open(ProfileOf(press, "A press")), lab(cmsCreateLab4Profile(nullptr));
  const auto transform = [](const Profile& from, int fromType, const Profile& to, int toType, int intent) {
    return Transform(cmsCreateTransform(from.get(), fromType, to.get(), toType, intent, cmsFLAGS_NOCACHE));
  };
  for (const int intent :
       {INTENT_ABSOLUTE_COLORIMETRIC, INTENT_RELATIVE_COLORIMETRIC, INTENT_PERCEPTUAL, INTENT_SATURATION}) {
    const auto print = transform(profile, TYPE_CMYK_DBL, lab, TYPE_Lab_DBL, intent);
    const auto match = transform(lab, TYPE_Lab_DBL, profile, TYPE_CMYK_DBL, intent);
    std::mt19937 random(1);
    std::uniform_real_distribution amount(0.0, 0.75);
    constexpr int kColours = 300;
    double fromPress = 0, thereAndBack = 0;
    for (int i = 0; i < kColours; ++i) {
      std::array<double, 4> device, percent;
      // The press counts 1 as bare paper and 0 as solid, the reverse of the percentages: an amount
      // of 0.3 gives device 0.7 and 30 percent.
      for (int ink = 0; ink < 4; ++ink) percent[ink] = 100 - 100 * (device[ink] = 1 - amount(random));
      Lab printed, again;
      cmsDoTransform(print.get(), percent.data(), printed.data(), 1);
      // This overwrites the percentages. Other inks may print the same colour, so only colours are
      // compared.
      cmsDoTransform(match.get(), printed.data(), percent.data(), 1);
      cmsDoTransform(print.get(), percent.data(), again.data(), 1);
      fromPress += Difference(printed, press.Lab(device)) / kColours;
      thereAndBack += Difference(printed, again) / kColours;
    }
    // The other intents move colours relative to the paper's white, so only this one can match the
    // press's own Lab.
    if (intent == INTENT_ABSOLUTE_COLORIMETRIC) {
      EXPECT_LT(fromPress, 0.3);
    }
    EXPECT_LT(thereAndBack, 0.5) << intent;
  }
}

}  // namespace
