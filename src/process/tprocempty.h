#pragma once

#include "process/tproc.h"

// A process that is its header alone: one yet to be measured, one of a kind that this engine does not read,
// or a first look at a stream. Files of the second stay as they are until it is removed.
class TProcEmpty : public TProc {
 public:
  using TProc::TProc;

  // Tells the kind of a process stream or ICC profile by its subtype, and of a process stream the header. The
  // stream is left anywhere; for a profile, and for what is neither, where it was.
  std::istream& FromBinaryStream(std::istream& in, const Progress& progress = {}) override;

  std::optional<std::string_view> GetFileExtension() const override { return "empty"; }
  bool IsEmptyProc() const override { return true; }
  bool IsScanProc() const override;
  // Null for a kind that this engine does not read: a copy of the header alone would be none of the process.
  std::shared_ptr<TProc> Clone() override;

  int DoToXYZ(std::span<const double>, ColorOut, const ToXYZPar&) const override { return -1; }
  int DoFromXYZ(ColorIn, std::span<double>, double&, const FromXYZPar&) const override { return -1; }

 protected:
  int DoLoad() override { return 0; }
};
