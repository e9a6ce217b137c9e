#pragma once

#include <memory>
#include <optional>
#include <span>

#include "process/tproc.h"

// Processes whose device values are colours themselves, so that XYZ, Lab and spectra can stand wherever a
// process can. They have no file.

struct ColourChannel {
  const char* name;
  double low = 0, high = 0;  // what the bytes for 0 and for full stand for
};

// The common base of those for XYZ and Lab. Their white is that of the light they are asked for. The error is
// 1 when the library has no illuminant of the colour temperature; listed ones take that of 5000 K.
class TProcYYYDXX : public TProc {
 public:
  bool IsPseudoProc() const override { return true; }
  const TIlluminant* GetLight() const { return light_; }  // that it was made for
  int PaperWhiteToXYZ(const TIlluminant* illuminant, const TObserver* observer, ColorOut xyz) override;
  // Of the first three channels. Each has its own range.
  void BytesToDevice(std::span<const std::uint8_t> bytes, int high, int low,
                     std::span<double> device) const override;
  void DeviceToBytes(std::span<const double> device, int high, int low,
                     std::span<std::uint8_t> bytes) const override;

 protected:
  // Null for an illuminant that the library lacks. The channels replace whatever the header has; they live
  // on.
  TProcYYYDXX(std::shared_ptr<TLibrary> library, ProcHeader header, std::span<const ColourChannel> channels,
              const TIlluminant* illuminant);

 private:
  std::span<const ColourChannel> channels_;
  const TIlluminant* light_;
};

// X, Y and Z.
class TProcXYZDXX : public TProcYYYDXX {
 public:
  TProcXYZDXX(std::shared_ptr<TLibrary> library, double kelvin);
  TProcXYZDXX(std::shared_ptr<TLibrary> library, ProcHeader header);

  int DoToXYZ(std::span<const double> device, ColorOut xyz, const ToXYZPar& par) const override;
  int DoFromXYZ(ColorIn xyz, std::span<double> device, double& quality, const FromXYZPar& par) const override;
};

// Lab and the XYZ of the white that it refers to, all divided by 100. Without a white (0, 0, 0) it is that of
// the light asked for. Colours become Lab on that light, and the white in the caller's values stays as it
// was.
class TProcLabDXX : public TProcYYYDXX {
 public:
  explicit TProcLabDXX(std::shared_ptr<TLibrary> library);
  TProcLabDXX(std::shared_ptr<TLibrary> library, ProcHeader header);

  bool IsIlluminantIndependent() override { return true; }
  int DoToXYZ(std::span<const double> device, ColorOut xyz, const ToXYZPar& par) const override;
  int DoFromXYZ(ColorIn xyz, std::span<double> device, double& quality, const FromXYZPar& par) const override;
};

// Lab on the white of the process's own illuminant, whatever light is asked for.
class TProcLabD50 : public TProcYYYDXX {
 public:
  TProcLabD50(std::shared_ptr<TLibrary> library, double kelvin);
  TProcLabD50(std::shared_ptr<TLibrary> library, ProcHeader header);

  void Clear() override;
  int DoToXYZ(std::span<const double> device, ColorOut xyz, const ToXYZPar& par) const override;
  int DoFromXYZ(ColorIn xyz, std::span<double> device, double& quality, const FromXYZPar& par) const override;

 private:
  TProcLabD50(std::shared_ptr<TLibrary> library, ProcHeader header, const TIlluminant* illuminant);

  std::optional<TLabSpace> space_;  // empty in error
};

// The 36 values of a reflectance spectrum. No colour converts to it: its values stay as they were.
class TProcReflSpec : public TProc {
 public:
  TProcReflSpec(std::shared_ptr<TLibrary> library, ProcHeader header);

  bool IsIlluminantIndependent() override { return true; }
  int DoToXYZ(std::span<const double> device, ColorOut xyz, const ToXYZPar& par) const override;
  int DoFromXYZ(ColorIn, std::span<double>, double&, const FromXYZPar&) const override { return 0; }

 protected:
  int DoLoad() override { return 0; }  // it has no file
};
