#pragma once

#include <memory>
#include <span>
#include <vector>

#include "ink/tink.h"

class TPrintingTechnique;

// Prints inks one over the other on a substrate, each over a share of the area. What takes time is done when
// it is made; then any number of threads may print.
//
// Device values are those of the inks, 1 for no ink and 0 for the solid.
class Overprint {
 public:
  // On a paper for them, inks known by one colour look as they do beside their own white; anything else they
  // hide as far as they are opaque.
  enum class Ground { paper, anything };
  // The measured inks print as the technique tells, which is made of the same inks. Null inks stand for those
  // of a press that lie together: a Printer is told what they change. They need spectra. Null, with a
  // message, for an ink without a colour.
  static std::shared_ptr<const Overprint> Make(const ColourHandle& substrate, std::vector<InkHandle> inks,
                                               std::shared_ptr<const TPrintingTechnique> technique = {},
                                               Ground ground = Ground::anything);
  ~Overprint();

  // Whether everything is spectral; only then a Printer tells spectra.
  bool IsSpectral() const;

  // One colour, in the process of the substrate or in "xyz". Null, with a message, when that fails.
  ColourHandle Print(std::span<const double> device) const;

  // Prints many colours on one thread, and remembers tints that return. The overprint outlives it.
  class Printer {
   public:
    // For eyes in a light: those of the library where they are null, or not all is spectral.
    explicit Printer(const Overprint& overprint, const TIlluminant* illuminant = nullptr,
                     const TObserver* observer = nullptr);
    ~Printer();
    // For each null ink there is the share of the light that those of its press let pass.
    void Print(std::span<const double> device, Spectrum& printed, std::span<const Spectrum> ofPress = {});
    void PrintXYZ(std::span<const double> device, ColorOut xyz);  // without null inks

   private:
    friend class Overprint;
    struct State;
    std::unique_ptr<State> state_;
  };

 private:
  struct Prepared;
  explicit Overprint(std::unique_ptr<const Prepared> prepared);

  std::unique_ptr<const Prepared> prepared_;
};
