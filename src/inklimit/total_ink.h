#pragma once

#include <optional>
#include <span>

#include "inklimit/limit_surface.h"

class SingleInks;

// Keeps all inks together within a total: black takes the place of grey, then what is still too much is cut.
// Inks are 0 to 1.
class TotalInk {
 public:
  // The single inks tell what is left of an extra ink in the end. They must outlive this.
  TotalInk(const InkLimitValues& values, const SingleInks& singleInks);

  void ApplyTotalInkLimit(std::span<double> inks) const;

 private:
  // Amounts from here on are 0 to 255.
  using Inks = std::span<double, 4>;
  struct Rule {
    double total, blackStart, extraBlack;
  };
  double ExtraBlackFor(Inks inks) const;
  double BlackStartBesideExtraInks(double total, double black) const;
  double LeaveRoom(std::span<double> extraInks) const;
  double Printed(std::size_t ink, double amount) const;
  void ReduceToTable(Inks inks, const Rule& rule) const;
  void ShapeSecondaries(Inks inks) const;

  const SingleInks& singleInks_;
  int version_;
  double total_, secondaries_, mostBlack_;
  std::optional<LimitSurface> surface_;
};
