#pragma once

#include <iosfwd>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "colourdb/patch_grid.h"
#include "library/tqorobj.h"
#include "tqor/colour.h"
#include "tqor/inkinfo.h"
#include "tqor/procinfo.h"

// What was measured for a press: the inks of a chart and its grid, the paper, and one measurement for each
// patch. Patches may still be missing.
//
// Once the last one is there, the rest follows by itself: patches that lie in two series are measured alike
// in both, and planes of two inks that no series measures come from those that hold them. These extended
// series stand behind the others and are never stored.
//
// Copies share their measurements. Nothing here changes while it is asked.
class TProcFileData : public TQorObj {
 public:
  using Measurement = std::shared_ptr<const TOneMeasurement>;
  // As what the colours are stored. The numbers stand in files.
  enum class Colours : int { XYZ = 0, Lab = 1, spectra = 2 };

  // A chart that is still to be measured. What the info leaves open of geometry, observer and illuminant, is
  // the library's default.
  struct Layout {
    TProcDataStructure grid;
    std::vector<TQor::InkInfo> inks;
    int kInk = -1;
    Colours colours = Colours::spectra;
    std::vector<int> wavelengths{};  // in nm, that the instrument tells; empty for 380 to 730 in steps of 10
    std::string date{};
    TQor::ProcInfo info{};
  };
  TProcFileData(std::shared_ptr<TLibrary> library, Layout layout);

  // ---- the chart ----
  Layout GetLayout() const;  // to be measured once more
  const TProcDataStructure& GetStructure() const { return grid_; }
  int GetNrOfInks() const { return static_cast<int>(inks_.size()); }
  const std::vector<TQor::InkInfo>& GetInks() const { return inks_; }
  int GetKInk() const { return kInk_; }  // the number of the black ink, -1 for none
  Colours GetColours() const { return colours_; }
  bool IsSpectral() const { return colours_ == Colours::spectra; }
  // For each ink the levels of the first series at its lightest.
  std::vector<std::vector<double>> GetInkLevels() const;

  // ---- measurements ----
  int GetNrOfSamples() const { return grid_.CountPatches(); }
  // Null for one that is missing, and for a wrong index.
  const TOneMeasurement* GetMeasurement(int patch) const;
  const Measurement& GetWhite() const { return white_; }  // may be null
  // How many patches there are up to the first gap.
  int GetNrOfMeasured() const { return measured_; }
  int GetCompletedPart(bool withExtended) const;
  bool IsComplete() const { return measured_ > 0 && measured_ == GetNrOfSamples(); }

  // Those of a spectral chart need a spectrum; another one is refused, which changes nothing. Device values
  // stay those of the measurement when none are given. A negative patch is the first one missing.
  bool SetMeasurement(int patch, std::span<const double> device, const TOneMeasurement& measurement);
  bool SetWhite(const TOneMeasurement& measurement);

  // Some inks of the press, by number: the series that print no other ink, and when `needsAll` is set, print
  // each of these. Null when no series is left.
  std::shared_ptr<TProcFileData> Select(std::span<const int> inks, bool needsAll) const;

  // ---- how it was measured ----
  struct Conditions {
    std::optional<TMeasGeom> geometry{};
    std::optional<TObserver> observer{};
    const TIlluminant* illuminant = nullptr;
  };
  const Conditions& GetConditions() const { return conditions_; }
  // The names that the info has for them; it also tells the other texts.
  const TQor::ProcInfo& GetInfo() const { return info_; }
  void SetChartName(std::string_view name) { info_.chartname = name; }
  void SetProoferName(std::string_view name) { info_.proofer = name; }
  void SetSpectrophotometerName(std::string_view name) { info_.spectrophotometer = name; }

  // Up to which value an ink prints in highlights, and its lightest measured level. Both 1 for an unknown ink
  // and for one that prints no lighter than it was measured.
  std::pair<double, double> GetBump(const TQor::InkInfo& ink) const;
  bool SetBump(const TQor::InkInfo& ink, double cutoff);

  // ---- streams: tprocfiledata_stream.cpp ----
  enum class Notes { written, leftOut };  // dates and what the user noted
  void ForBinaryStream(std::ostream& out, Notes notes) const;
  // Null, and a failed stream, for what is cut or damaged, or of a later version.
  static std::shared_ptr<TProcFileData> FromBinaryStream(std::shared_ptr<TLibrary> library, std::istream& in);

 private:
  struct Stream;

  explicit TProcFileData(std::shared_ptr<TLibrary> library) : TQorObj(std::move(library)) {}

  void UseDefaultConditions();
  void Put(int patch, Measurement measurement);
  void CountMeasured();

  // When the last patch is there: tprocfiledata_derived.cpp
  void Complete();
  void ShareSeriesPatches();
  void BuildExtraInkPlanes();
  void BuildCmyPlanes();
  // The plane of two inks in a series, with a third one solid or none (-1).
  void AddPlane(int source, int first, int second, int solid);

  TProcDataStructure grid_;
  std::vector<TQor::InkInfo> inks_;
  std::vector<double> cutoffs_;  // one for each ink, or none
  int kInk_ = -1;
  Colours colours_ = Colours::spectra;
  int colourDimension_ = 0;
  std::vector<int> wavelengths_;

  Measurement white_;
  std::vector<Measurement> samples_;  // as far as they were given
  int measured_ = 0;

  Conditions conditions_;
  TQor::ProcInfo info_;
  std::string date_;
  int type_ = 0;  // without a meaning here, as are the fields of other programs
  std::vector<std::pair<std::string, std::string>> extraFields_;
};
