#pragma once

#include "measured/tprocdata.h"

// A measured press of black and a few colours, all over each other in one grid.
class TProcNAndK : public TProcData {
 public:
  explicit TProcNAndK(std::shared_ptr<TLibrary> library, ProcHeader header = {})
      : TProcData(std::move(library), std::move(header), kSection) {}
  // The header may be that of another process.
  TProcNAndK(ProcHeader header, std::shared_ptr<TProcFileData> data)
      : TProcData(std::move(header), std::move(data), kSection) {}
  TProcNAndK(const TProcNAndK& source) = default;

  bool IsNAndKProc() const override { return true; }
  std::shared_ptr<TProc> Clone() override;

  // Those of its series: black is the primary ink.
  static std::vector<int> MakeKeys(int inks, int black);

  // Cyan, magenta, yellow and black of a press with more inks. Where they were measured together it has the
  // same measurements; else it is sampled. It has a name of its own, and null stands for a press without
  // these colours.
  static std::shared_ptr<TProc> MakeOfCmyk(const std::shared_ptr<TProc>& press);

 protected:
  void ToLabOnPaper(const Light& light, std::span<const double> device, ColorOut lab) const override {
    light.patches.At(0, device, lab);
  }

 private:
  static constexpr Section kSection{"nandk", "data", "@ENDPROCNANDKFIELD"};
};
