#include "separation/black_separation.h"

#include <gtest/gtest.h>

#include <random>

#include "library/tlibrary.h"
#include "process/tproc.h"
#include "process/tprocfac.h"
#include "separation/press_method.h"
#include "support/sample_library.h"
#include "tqor/library.h"

namespace {

constexpr int kGridLevels = 9;

TXYZ2DevSetup SetupOfProfile() {
  const auto library = TQor_Init(SampleLibrary().string());
  const auto proc = library->Get()->GetProcFac()->MakeProc("ISOCoated_v2_eci.icc");
  return {.channels = 4, .blackChannel = 3, .toXYZ = [library, proc](auto device, auto xyz) {
            return proc->ToXYZ(device, xyz, {});
          }};
}

const TXYZ2DevS2SMethod& PressMethod() {
  static const TXYZ2DevS2SMethod method(SetupOf(Press("cmyk"), 3), kGridLevels);
  return method;
}
const TXYZ2DevS2SMethod& ProfileMethod() {
  static const TXYZ2DevS2SMethod method(SetupOfProfile(), kGridLevels);
  return method;
}

TMap AskFor(std::optional<double> black) {
  TMap options;
  options.backProjection = 1;
  options.blackValue = black;
  return options;
}

struct Answer {
  std::array<double, 4> device;
  double distance;
  std::array<double, 3> lab;  // of what it prints
};
Answer Separate(const TXYZ2DevMethod& method, const TMap& options, std::array<double, 3> lab) {
  std::array<double, 3> xyz;
  method.GetLabSpace().LabToXYZ(lab, xyz);
  Answer answer;
  EXPECT_TRUE(method.Convert(options, xyz, answer.device, answer.distance));
  EXPECT_TRUE(method.ToLab(answer.device, answer.lab));
  return answer;
}

double Difference(ColorIn a, ColorIn b) { return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]); }

}  // namespace

TEST(BlackSeparation, PrintsEveryColourWithTheBlackAskedForOrTheNearest) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> any(0, 1);
  for (const auto* method : {&PressMethod(), &ProfileMethod()}) {
    for (const double asked : {1.0, 0.75, 0.5, 0.25, 0.0}) {
      std::vector<double> differences;
      for (int i = 0; i < 2000; ++i) {
        const std::array device{any(random), any(random), any(random), any(random)};
        std::array<double, 3> lab;
        ASSERT_TRUE(method->ToLab(device, lab));
        const Answer answer = Separate(*method, AskFor(asked), lab);
        differences.push_back(Difference(answer.lab, lab));
        // The colour can be had with the black of `device`, so none farther from the one asked for will do.
        constexpr double kSame = 0.01;
        EXPECT_LE(std::abs(answer.device[3] - asked), std::abs(device[3] - asked) + kSame);
      }
      std::ranges::sort(differences);
      EXPECT_LT(differences[differences.size() * 99 / 100], 0.2) << "black " << asked;
      EXPECT_LT(differences.back(), 1) << "black " << asked;
    }
  }
}
