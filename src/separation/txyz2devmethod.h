#pragma once

#include <array>
#include <functional>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "library/kept_tables.h"
#include "library/tmap.h"
#include "platform/colour/labspace.h"
#include "tqor/colour.h"
#include "tqor/inkset.h"

class LabSurface;

// The lightness below which a paper is dark: white and most brown board is lighter. Nearly all colours of a
// page lie beyond inks there, and a byte more of one changes the colour by less than is seen.
constexpr double kDarkPaper = 70;

// Inks whose overprints are known, by their channels.
struct KnownInks {
  std::vector<int> printed;  // in any amounts
  std::vector<int> solid{};  // with them, and never less
};

// A process as its separation sees it: only the way from inks to colours.
struct TXYZ2DevSetup {
  int channels;
  int blackChannel = -1;  // -1: none, or not known
  // The XYZ of any number of colours, under the light and for the observer that are asked for. Answers 0 when
  // done. It is called on many threads at once.
  std::function<int(std::span<const double> device, std::span<double> xyz)> toXYZ;
  // The same as Lab on the bare paper, where the process knows that sooner; false where it doesn't.
  std::function<bool(std::span<const double> device, std::span<double> labs)> toLab{};
  // The XYZ of the bare paper where no ink in any channel is not that, because another ink is always printed.
  std::optional<std::array<double, 3>> paper{};

  // ---- of more than four channels ----
  // Which standard ink each of them is, None for others; orange counts as red and violet as blue.
  std::vector<TQor::InkSetInk> inks{};
  // Measured presses have inks that never met. Empty: it is known what all of them print together.
  std::vector<KnownInks> known{};
  // Where the next program finds what was found here, told by all of it that depends on the light; else
  // empty.
  std::function<std::optional<KeptTables>(std::string_view state)> keep{};
};

// Where TMap::backProjection brings a colour beyond the inks: to the nearest one of its hue, of all, or of
// its lightness.
enum BackProjection { kKeepHue, kToNearest, kKeepLightness };

// Finds the inks that print a colour: the reverse of what a process converts. Device values are 1.0 for no
// ink and 0.0 for solid.
//
// A method is complete when it is made, or completes itself under a lock of its own. Any number of threads
// may ask it.
class TXYZ2DevMethod {
 public:
  explicit TXYZ2DevMethod(TXYZ2DevSetup setup);
  virtual ~TXYZ2DevMethod();
  TXYZ2DevMethod(const TXYZ2DevMethod&) = delete;
  TXYZ2DevMethod& operator=(const TXYZ2DevMethod&) = delete;

  // `distance` is 0 for a colour that the inks reach, else minus the Lab difference that remains. False for a
  // colour that is no number and when the process fails; all device values are then 1.0.
  virtual bool Convert(const TMap& options, ColorIn xyz, std::span<double> device,
                       double& distance) const = 0;
  virtual bool IsInGamut(const TMap& options, ColorIn xyz) const = 0;
  // What lies around all colours that the inks print, as Lab between samples; null where there are none.
  virtual const LabSurface* GetSurface() const;

  int GetNrChannels() const { return setup_.channels; }
  int GetBlackChannel() const { return setup_.blackChannel; }
  int GetInkChannel(TQor::InkSetInk ink) const;                                // -1 for none
  const std::vector<KnownInks>& GetKnownInks() const { return setup_.known; }  // at least one
  // Whether it is known what any amounts of these channels print over each other.
  bool AreKnownTogether(std::span<const int> channels) const;
  std::optional<KeptTables> FindKept(std::string_view state) const {
    return setup_.keep ? setup_.keep(state) : std::nullopt;
  }
  ColorIn GetWhite() const { return white_; }                 // the XYZ of the bare paper
  const TLabSpace& GetLabSpace() const { return labSpace_; }  // on that paper
  bool IsOnDarkPaper() const;
  // Whether the process answers, and its paper can be a white.
  bool IsUsable() const { return isUsable_; }

  bool ToXYZ(std::span<const double> device, std::span<double> xyz) const {
    return setup_.toXYZ(device, xyz) == 0;
  }
  bool ToLab(std::span<const double> device, std::span<double> lab) const;  // relative to the paper

  // The purest colours all around the neutral axis, as lightness, hue and chroma: every solid and its
  // mixtures with its neighbours. Empty for fewer than three chromatic inks, and when they don't surround the
  // axis.
  std::vector<std::array<double, 3>> GetHueBoundary(const TLabSpace& labSpace) const;
  // The Lab of the darkest overprint of solids.
  std::array<double, 3> GetBlackPoint(const TLabSpace& labSpace) const;

 protected:
  bool IsWhite(ColorIn xyz) const;

 private:
  TXYZ2DevSetup setup_;
  std::array<double, 3> white_{};
  TLabSpace labSpace_;
  bool isUsable_;
};
