#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "devicelink/link_pixels.h"
#include "tqor/inkset.h"

// How far 13 combinations of cyan, magenta and yellow go before more ink gains no colour, at black 0, 60 and
// 100 %: 1 for the whole combination.
using MeasuredReach = std::array<std::array<double, 3>, 13>;

// What the steps of an ink limitation found. The first four inks are cyan, magenta, yellow and black.
struct InkLimitValues {
  TQor::InkSet inkSet{};
  int version = 1;                          // of the rules that convert
  int step = 0;                             // the last one done: 1 single inks, 2 tones, 3 all inks together
  std::vector<double> singleLimits;         // of each ink, 0 to 1
  std::vector<std::vector<double>> curves;  // of each ink, percent for 0, 1, 2 ... percent; empty without
  int referenceInk = 0;                     // greys follow the curve of this one
  double total = 400, secondaries = 200;    // percent
  std::optional<MeasuredReach> reach;       // only when some combination has a limit
  double white = 1;                         // how much of a white ink prints

  bool operator==(const InkLimitValues&) const = default;
  // Whether everything is finite and within its range: for values from hosts and files.
  bool AreSound() const;
};

// Converts by an ink limitation. It only reads: any number of threads convert with it at once, and the same
// bytes come out however an image is cut.
class InkLimiter {
 public:
  // Null for values out of range, and before the first step.
  static std::shared_ptr<const InkLimiter> Make(const InkLimitValues& values);
  virtual ~InkLimiter() = default;

  // One colour: 1.0 for no ink and 0.0 for solid.
  virtual void Convert(std::span<const double> in, std::span<double> out) const = 0;

  // What the bytes of an image mean, and where its inks lie.
  struct Encoding {
    std::uint8_t noInkIn = 255, fullInkIn = 0, noInkOut = 255, fullInkOut = 0;
    std::vector<int> channelOrder;  // for each ink its plane, negative for none; empty: in order
    int whitePlane = 0;             // below 1 for none
  };
  // On all cores, also in place. Planes behind those of the inks are copied. 0 or -1.
  virtual int Convert(const LinkPixels& pixels, const Encoding& encoding) const = 0;

  const InkLimitValues& GetValues() const { return values_; }

 protected:
  explicit InkLimiter(const InkLimitValues& values) : values_(values) {}

 private:
  const InkLimitValues values_;
};
