/*
 * Gives tests a sample library, a synthetic seven-ink press and two ready separation methods for
 * it, one of them with known ink groups. Further setups come from a profile, from process inks
 * plus one ink of a given colour, or from a press with a mixed brown. Print takes device values to
 * Lab through a method and Find takes Lab back to device values, so a test can go round and
 * compare with Difference.
 */
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <memory>
#include <vector>

#include "ink/database/tinkdatabase.h"
#include "ink/tprocink.h"
#include "library/tlibrary.h"
#include "process/tproc.h"
#include "process/tprocfac.h"
#include "separation/press_method.h"
#include "separation/txyz2devmcmethod.h"
#include "support/sample_library.h"
#include "tqor/library.h"

// Separations of presses with more than four inks.
class ManyInks : public testing::Test {
 protected:
  using Colour = std::array<double, 3>;
  using Inks = std::vector<double>;  // device values

  static constexpr const char* kInks = "cmykogv";
  static constexpr int kBlack = 3;

  static double Difference(const Colour& a, const Colour& b) {
    return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
  }

  // Members are initialised in this order and destroyed in reverse: library_ comes from opened_,
  // and both methods are built from library_ and press_, so they must stay below them.
  const std::shared_ptr<TQorLibrary> opened_ = TQor_Init(SampleLibrary().string());
  const std::shared_ptr<TLibrary> library_ = opened_->Get();
  const Press press_{kInks};
  const TXYZ2DevMcMethod method_{*library_, SetupOf(press_, kBlack)};
  // Groups of channel numbers in kInks: cmyk, myko, cykg and cmkv, each with black, channel 3.
  const TXYZ2DevMcMethod measured_{
      *library_, SetupOfMeasured({{{0, 1, 2, 3}}, {{1, 2, 3, 4}}, {{0, 2, 3, 5}}, {{0, 1, 3, 6}}})};

  TXYZ2DevSetup SetupOfMeasured(std::vector<KnownInks> known) const {
    TXYZ2DevSetup setup = SetupOf(press_, kBlack);
    setup.known = std::move(known);
    return setup;
  }

  TXYZ2DevSetup SetupOfProfile() const {
    const auto process = library_->GetProcFac()->MakeProc("Seven inks.icc");
    // The callback keeps its own copy of process, because it runs after the local one is gone.
    return {.channels = process->GetNrInks(),
            .blackChannel = kBlack,
            .toXYZ = [process](std::span<const double> device, std::span<double> xyz) {
              return process->ToXYZ(device, xyz, {});
            }};
  }

  // Of cyan, magenta, yellow and black with one more ink, which has this colour.
  std::unique_ptr<const TXYZ2DevMcMethod> MakeWithInk(const Colour& lab) const {
    const auto database = library_->GetInkDatabase();
    // kInk is a position in inks, so "Black" has to be the fourth name pushed below.
    TProcInk::Inks inks{.inks = {}, .kInk = kBlack};
    for (const char* const name : {"Cyan", "Magenta", "Yellow", "Black"})
      inks.inks.push_back(database->NewInkByName("process", name));
    inks.inks.push_back(database->NewColorInk("lab", lab, 0));
    // Gives five channels and their ink list; only toXYZ is replaced, so the fifth ink keeps its
    // label whatever lab is.
    TXYZ2DevSetup setup = SetupOf(Press("cmykr"), kBlack);
    setup.toXYZ = [press = std::make_shared<TProcInk>(library_, inks)](std::span<const double> device,
                                                                       std::span<double> xyz) {
      return press->ToXYZ(device, xyz, {});
    };
    return std::make_unique<const TXYZ2DevMcMethod>(*library_, setup);
  }

  // The first inks of a press with orange, and brown, which orange and black print together.
  static TXYZ2DevSetup SetupWithBrown(int inks, double strength = 1) {
    // Converts xyz.size() / 3 colours, each of inks + 1 device values with brown last. Press inks
    // beyond the first ones are filled up with 1, unprinted. Solid brown at strength 1 multiplies
    // black by 0.5 and orange by 0.3, so on blank paper it prints half black and 70% orange.
    const auto print = [=, press = Press("cmyko")](std::span<const double> device, std::span<double> xyz) {
      for (std::size_t i = 0; i < xyz.size() / 3; ++i, device = device.subspan(inks + 1)) {
        Inks printed(device.begin(), device.begin() + inks);
        printed.resize(press.InkCount(), 1.0);
        const double brown = strength * (1 - device[inks]);
        printed[3] *= 1 - 0.5 * brown;
        printed[4] *= 1 - 0.7 * brown;
        std::ranges::copy(press.XYZ(printed), &xyz[3 * i]);
      }
      return 0;
    };
    // Black stays channel 3, so it is a real black for inks of 4 or 5; with 3, that channel would
    // be brown.
    TXYZ2DevSetup setup = SetupOf(Press("cmyko"), kBlack);
    setup.channels = inks + 1;
    setup.toXYZ = print;
    setup.inks.resize(inks);
    setup.inks.push_back(TQor::InkSetInk::None);
    return setup;
  }

  static Colour Print(const TXYZ2DevMethod& method, const Inks& inks) {
    Colour lab{};
    EXPECT_TRUE(method.ToLab(inks, lab));
    return lab;
  }

  // Returns device values and drops the distance. A failed Convert is reported without ending the
  // test, since ASSERT macros need a function that returns void.
  static Inks Find(const TXYZ2DevMethod& method, const Colour& lab, const TMap& options = {}) {
    Colour xyz;
    method.GetLabSpace().LabToXYZ(lab, xyz);
    Inks inks(method.GetNrChannels());
    double distance;
    EXPECT_TRUE(method.Convert(options, xyz, inks, distance));
    return inks;
  }
};
