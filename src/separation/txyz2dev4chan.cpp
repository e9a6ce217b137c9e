/*
 * Turns a colour into the values of up to four inks by handing it to one of two inner methods, one
 * that uses black and one for the first three inks. Both live in a shared parts object and are
 * made on first use, then kept. A conversion picks the method by the request, searches with it,
 * refines the result where fewer than four inks are in play, and applies the ink limit last.
 */
#include "separation/txyz2dev4chan.h"

#include "platform/parallel/made_once.h"
#include "separation/black_separation.h"
#include "separation/cluster_inversion.h"
#include "separation/far_colours.h"
#include "separation/gamut_map.h"
#include "separation/ink_refinement.h"
#include "separation/limited_inks.h"

namespace {

// The samples of a grid alone may miss a colour by several units.
void Refine(const TXYZ2DevMethod& method, ColorIn lab, std::span<double> device, double& distance) {
  constexpr double kReached = 0.1, kStep = 1;  // some processes print in steps
  const auto print = [&method](auto values, auto labs) { return method.ToLab(values, labs); };
  // Taken before the distance is overwritten, as it decides both the second search and the
  // tolerance below.
  const bool isInside = distance >= -kReached;
  double missed = RefineInks(print, lab, device);
  if (isInside && missed > kStep) missed = RefineInksFromAfar(print, lab, device);
  // A colour that began inside may miss by 1, others by 0.1 only: a miss of 0.8 becomes 0 from a
  // start of -0.05, but -0.8 from a start of -3.
  distance = missed <= (isInside ? kStep : kReached) ? 0 : -missed;
}

}  // namespace

struct TXYZ2Dev4Chan::Parts {
  struct Way {
    MadeOnce<std::unique_ptr<const TXYZ2DevMethod>> method{};
    MadeOnce<std::unique_ptr<const TGamutMapFocus>> alongHue{};
  };

  Way& WayFor(const TMap& options) {
    // With fewer than four channels the mode has no effect.
    return options.separationMode != 0 && setup.channels == 4 ? withBlack : firstThree;
  }

  const TXYZ2DevMethod& GetMethod(Way& way) {
    return **way.method.Get({}, [&]() -> std::unique_ptr<const TXYZ2DevMethod> {
      if (&way == &withBlack) return std::make_unique<TXYZ2DevS2SMethod>(setup, gridLevels);
      TXYZ2DevSetup withoutBlack = setup;
      // Changes a copy, since both ways share the setup.
      if (setup.channels == 4) withoutBlack.known = {{{0, 1, 2}}};
      return std::make_unique<TXYZ2DevClgMethod>(std::move(withoutBlack), gridLevels, 3);
    });
  }

  // Held by reference, so it must outlive this object. The constructor fills the first three
  // fields by position: keep their order.
  const TLibrary& library;
  const TXYZ2DevSetup setup;
  const int gridLevels;
  bool hasAllHues = false;
  Way withBlack{}, firstThree{};
};

// The base copies the setup before the parts move it away.
TXYZ2Dev4Chan::TXYZ2Dev4Chan(const TLibrary& library, TXYZ2DevSetup setup, int gridLevels)
    : TXYZ2DevMethod(setup), parts_(new Parts{library, std::move(setup), gridLevels}) {
  if (!IsUsable()) return;
  // What nearly every request needs. Made later, inside a parallel loop, it would keep all threads waiting.
  parts_->GetMethod(parts_->WayFor({.separationMode = 1}));
  // Stays false for an unusable setup, so requests to keep the hue find nothing.
  parts_->hasAllHues = !GetHueBoundary(GetLabSpace()).empty();
}

// Defined here, where the parts are a complete type, as their unique_ptr needs.
TXYZ2Dev4Chan::~TXYZ2Dev4Chan() = default;

bool TXYZ2Dev4Chan::Convert(const TMap& options, ColorIn xyz, std::span<double> device,
                            double& distance) const {
  Parts::Way& way = parts_->WayFor(options);
  const TXYZ2DevMethod& method = parts_->GetMethod(way);
  std::array<double, 3> lab;
  GetLabSpace().XYZToLab(xyz, lab);
  const auto search = [&](const TMap& asked, std::span<double> found, double& remaining) {
    // Of a hue that no inks print there is next to nothing but paper.
    if (asked.backProjection == kKeepHue && !parts_->hasAllHues) return false;
    if (!method.Convert(asked, xyz, found, remaining)) return false;
    if (found.size() < 4 && asked.backProjection == kToNearest && !IsWhite(xyz))
      Refine(*this, lab, found, remaining);
    return true;
  };
  if (!FindInksOfAny(*this, options, lab, device, distance, search,
                     MapAlongHue(way.alongHue, parts_->library, method, xyz)))
    return false;
  if (!options.mostInk) return true;
  const auto print = [this](std::span<const double> values, ColorOut printed) {
    return ToLab(values, printed);
  };
  // A black floor of 0.2 leaves at most 0.8 of black.
  return LimitedInks({.toLab = print, .black = GetBlackChannel(), .mostBlack = 1 - options.blackFloor},
                     *options.mostInk)
      .Apply(device, distance);
}

bool TXYZ2Dev4Chan::IsInGamut(const TMap& options, ColorIn xyz) const {
  return parts_->GetMethod(parts_->WayFor(options)).IsInGamut(options, xyz);
}
