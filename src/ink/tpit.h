#pragma once

#include <array>
#include <iosfwd>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "platform/curves/pondi.h"

// The dot gain of one ink: which amount prints when which one is asked for. Never changes.
//
// Device values are 1.0 for no ink and 0.0 for solid.
class TPit {
 public:
  struct Names {
    std::string dotGainCurve, ink, group;
  };

  // Without a curve every amount prints as asked for.
  explicit TPit(ToneCurve curve = {}, Names names = {});

  bool HasDotGain() const { return curve_ != nullptr; }
  const Names& GetNames() const { return names_; }

  double NominalToPrinted(double device) const;
  // In percent of ink, as dgcif_get_perc_double: 0, or -1 without a curve.
  int GetPercentage(std::span<double> nominal, std::span<double> printed) const;

  // What prints for each byte of an image.
  ByteTable GetByteTable() const { return MakeByteTable(curve_); }

  std::ostream& ToBinaryStream(std::ostream& out) const;
  // Null when there is no such block, or it is damaged; that fails the stream.
  static std::shared_ptr<const TPit> FromBinaryStream(std::istream& in);

 private:
  ToneCurve curve_;
  Names names_;
  std::array<double, 201> printed_{};  // percent, for every half of one that is asked for
};

// A library may have no file for the dot gain of inks that show none themselves, or one that changes nothing.
// They print the same, but digests of their inks tell which it is. Takes what an ink or a press of inks tells
// for its digest in one such library, and answers what it tells in the other.
std::string TellForOtherDefaultDotGain(std::string_view told);
