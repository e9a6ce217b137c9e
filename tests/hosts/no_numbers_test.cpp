/*
 * Checks that functions which take numbers from a host refuse NaN and both infinities. Each case
 * wraps one call in isTaken, which puts a given value among otherwise sound arguments and tells
 * whether the call accepted it. The loop at the end tries a sound value first and then the three
 * bad ones.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <memory>

#include "support/sample_library.h"
#include "tqor/black_generation.h"
#include "tqor/devicelink.h"
#include "tqor/ink_modification.h"
#include "tqor/measured.h"
#include "tqor/process.h"
#include "tqor/refinement.h"

// What is no number, or none that there is of its kind, is refused before anything prints by it.

TEST(HostsThatMiscalculate, AreRefused) {
  const SampleCopy sample;
  const auto library = TQor_Init(sample.root.string());
  const auto press = TQor_ProcDBNew(library, "Sample press");
  const auto refinement = TQor_ProcRefinementNew(library, 4, "", "", "", "Sample press");
  const auto link = TQor_ProcLinkNew(library, "dorvu", press, press);
  ASSERT_TRUE(press && refinement && link);
  const double lab[] = {50, 10, 10}, colour[] = {0.5, 1, 1, 1};
  ASSERT_EQ(TQor_ProcRefinementGenerate(refinement, colour, lab), 3);

  const double four[] = {0.5, 0.5, 0.5, 0.5};
  const struct {
    const char* name;
    std::function<bool(double)> isTaken;
    double sound;
  } cases[] = {
      {"strength of black",
       [&](double value) {
         return TQor_ProcLinkGCRParNew("", value, 0.8, 0, 5000, four, four, four, 0, 0) != nullptr;
       },
       0.9},
      {"end of black",
       [&](double value) {
         // The value sits in the middle, so a look at the first number alone isn't enough.
         const double end[] = {0.3, value, 0.3};
         return TQor_ProcLinkGCRParNew("", 0.9, 0.8, 0, 5000, four, four, end, 0, 0) != nullptr;
       },
       0.3},
      {"coverage when ink is saved",
       [](double value) { return TQor_ProcLinkGCRParNewInkSaving("", {}, value, 0.5, 0.05, 0.5) != nullptr; },
       0.25},
      {"modified tint",
       [](double value) {
         const double by = 5;
         const double* const rows[] = {&by, &by, &by};
         return TQor_InkModificationNew("process", "Cyan", 1, &value, rows, 0) != nullptr;
       },
       100},
      {"difference of a tint",
       [](double value) {
         const double solid = 100;
         const double* const rows[] = {&value, &value, &value};
         return TQor_InkModificationNew("process", "Cyan", 1, &solid, rows, 0) != nullptr;
       },
       -5},
      {"end of the highlights",
       [&](double value) {
         return TQor_ProcSetBump(press.get(), {"process", "Cyan"}, value);
       },
       0.95},
      {"colour of a host's device link",
       [&](double value) {
         // The number reaches the library through the host's own function, which ignores its input
         // and writes the value to all four inks. To refuse it, the library has to look at what
         // the function writes while it makes the link. Having no captures, the lambda converts to
         // a plain function pointer and gets the value through data.
         const auto print = [](void* data, void*, const double*, double* destination, double*) {
           std::fill_n(destination, 4, *static_cast<double*>(data));
           return 0;
         };
         return TQor_ProcLinkNewUserDefined(link, &value, print, {}, nullptr, nullptr) != nullptr;
       },
       0.5},
      {"device value of a refined colour",
       [&](double value) {
         const double device[] = {value, 1, 1, 1};
         // Generate answers a bad number with -4; other results count as taken, like the 3 above.
         return TQor_ProcRefinementGenerate(refinement, device, lab) != -4;
       },
       0.25},
  };
  for (const auto& [name, isTaken, sound] : cases) {
    // If this fails, something other than the number is refused, and the refusals below prove
    // nothing.
    EXPECT_TRUE(isTaken(sound)) << name;
    for (const double bad : std::array{std::nan(""), HUGE_VAL, -HUGE_VAL})
      EXPECT_FALSE(isTaken(bad)) << name << bad;
  }
}
