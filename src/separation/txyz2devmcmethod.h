#pragma once

#include <memory>
#include <vector>

#include "separation/txyz2devmethod.h"
#include "tqor/inkset.h"

class TLibrary;

// Reverses a process of many inks through methods over a few of them each, and takes the best answer.
class TXYZ2DevMcMethod : public TXYZ2DevMethod {
 public:
  // What a channel of the process is to a method over some of them.
  static constexpr int kUnused = -1, kSolid = -2;
  struct SubMethod {
    std::unique_ptr<const TXYZ2DevMethod> method;
    std::vector<int> channels;  // for each channel of the process its rank in the method, kUnused or kSolid
  };

  // Makes the methods itself: black with every two neighbours in hue.
  TXYZ2DevMcMethod(const TLibrary& library, TXYZ2DevSetup setup, int gridLevels);
  // Over measured groups of inks. The extra ones count only where the request allows them.
  TXYZ2DevMcMethod(const TLibrary& library, TXYZ2DevSetup setup, std::vector<SubMethod> main,
                   std::vector<SubMethod> extra, TQor::InkSet inkSet);
  ~TXYZ2DevMcMethod() override;

  using TXYZ2DevMethod::Convert;
  bool Convert(const TMap& options, ColorIn xyz, std::span<double> device, double& distance,
               const InkChoice& inks) const override;
  bool IsInGamut(const TMap& options, ColorIn xyz) const override;

  // ---- one group of inks at a time ----
  // Both answer -1 for none. Orange counts as red and violet as blue.
  int GetChannelOfSet(TQor::InkSetInk ink) const;
  int FindSubMethod(std::span<const TQor::InkSetInk> inks) const;  // over these inks alone, none held solid
  // For all channels, with the Lab difference that remains when they are printed. False, with no ink at all,
  // when the method finds nothing.
  bool ConvertWithSubMethod(int index, const TMap& options, ColorIn xyz, std::span<double> device,
                            double& distance) const;

 private:
  struct Parts;
  std::unique_ptr<Parts> parts_;
};
