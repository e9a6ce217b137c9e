#pragma once

#include <array>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "library/tmap.h"
#include "platform/colour/labspace.h"

class ModifiedLab;
class TLibrary;
class TXYZ2DevMethod;

// Brings colours that a method cannot reach into its gamut at constant hue: leads them towards a point on the
// neutral axis, until the inks reach them. All such lines of a hue come from a focus behind the axis, at the
// lightness of the purest colour: pure colours lose chroma rather than lightness.
class TGamutMapFocus {
 public:
  // The method outlives it.
  TGamutMapFocus(const TLibrary& library, const TXYZ2DevMethod& method);

  // `device` and `distance` come in as the method found them for the colour, and leave as those of the mapped
  // one, which can still miss the gamut. False when the mapping gives up; both are then as they were.
  bool MapColour(const TMap& options, ColorIn xyz, std::span<double> device, double& distance) const;

  // Whether the inks print vivid colours of every hue. Where one is barred, some lead to greys alone.
  bool HasAllHues() const { return hasAllHues_; }

 private:
  // Lightness, hue and chroma, in the modified Lab.
  struct LHC {
    double L, H, C;
  };
  LHC ToModLHC(ColorIn lab) const;
  void ToXYZ(const LHC& colour, ColorOut xyz) const;
  std::array<double, 3> ToLab(const LHC& colour) const;

  template <class Look, class LookAhead>
  bool GoToEdge(double length, double difference, const Look& look, const LookAhead& lookAhead) const;

  LHC CuspAtHue(double hue) const;
  LHC StartPoint(const LHC& colour) const;
  double FlatnessOver(const LHC& cusp, double chroma) const;
  template <class Reach>
  bool GiveUpLightness(LHC& colour, double& missed, const Reach& reach) const;
  double EndOnAxis(const LHC& start) const;
  template <class At>
  double MeetPlane(ColorIn touched, double way, const At& at) const;
  template <class At>
  std::optional<double> FindEdge(double longest, ColorIn printed, const At& at) const;

  const TXYZ2DevMethod& method_;
  const std::shared_ptr<const ModifiedLab> modified_;
  TLabSpace labSpace_;
  // A way ends where this Lab difference remains, give or take the tolerance. Methods call smaller ones 0,
  // and the same difference for all colours keeps neighbours together.
  const double remains_, tolerance_;
  double white_, black_;    // lightness
  std::vector<LHC> ring_;   // the purest colours by hue, from before 0 to beyond 2 pi; or none
  double lowestSlope_ = 0;  // of the lines from black to them: lightness for chroma
  bool hasAllHues_ = false;
};
