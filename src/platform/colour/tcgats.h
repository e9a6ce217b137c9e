#pragma once

#include <algorithm>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files/paths.h"
#include "tqor/colour.h"
#include "tqor/inkset.h"

namespace TQor {

// How the patches of a chart lie on the page. Only the extents, the ink set and the name, which is that of
// the measurement condition, mean something to the engine; the rest is carried.
struct TLayoutInfo {
  int columns = 0, rows = 0, int3 = 0, int4 = 0;
  double real5 = 0, real6 = 0, real7 = 0, real8 = 0;
  int int9 = 0, int10 = -1;
  InkSet inkSet = InkSet::Unknown;
  int int12 = 0;
  std::string name{};

  bool operator==(const TLayoutInfo&) const = default;
};

}  // namespace TQor

// A table of measured samples, as CGATS.17 files hold it.
//
// Values of a sample come as spans into the table, which are empty when the sample is missing or the table
// has no such values. Samples with XYZ always have Lab: unless it was measured, too, that of the XYZ in the
// light that the file tells, which is D50 for 2 degrees without a word. Where it tells another one and
// spectra, too, these tell the Lab in D50.
class TCgats {
 public:
  // What a table is made of. An empty list is absent; the others have one row for each sample.
  struct Lists {
    double full = 100, none = 0;  // the device values of solid and of no ink
    std::vector<std::vector<double>> device{}, lab{}, xyz{}, spectra{};
    std::vector<double> wavelengths{};
    std::vector<std::string> sampleNames{};
    std::vector<std::string> colorants{};  // one for each device value
    bool processColorants = false;         // otherwise they are spot colours, "book/ink"
    std::string inks{};                    // what GetInkLetters of a table with the same columns tells
  };
  explicit TCgats(const Lists& lists);

  // The same for many samples, whose values stand one after the other as the getters tell them.
  struct Samples {
    int inks = 0;
    std::vector<double> device{}, lab{}, xyz{};  // empty, or of all samples
    std::vector<std::string> processColors{};    // one for each ink, or none
  };
  explicit TCgats(Samples samples);

  // The first table of any CGATS file.
  explicit TCgats(const fs::path& file);
  static TCgats FromText(std::string_view text);

  // The samples of those numbers, in that order.
  TCgats(const TCgats& source, std::span<const int> samples);

  // New device value c is the source's value channels[c], or `fill` percent for -1. Measurements and layout
  // stay; the ink set, the letters of inks and the names of colorants go.
  TCgats(const TCgats& source, std::span<const int> channels, double fill);

  enum ErrorCode { kSound, kNotRead, kNoValidText, kUnfitLists };
  int GetErrorCode() const { return error_; }
  const std::string& GetErrorText() const { return errorText_; }  // at most 200 bytes
  int GetNrTables() const { return nrTables_; }                   // 0 for a readable file without one

  // 0, or -1 and an error text; the table itself stays sound.
  int SaveAs(const fs::path& file);
  std::string WriteToBuffer() const;  // empty for a table in error

  int GetNrSamples() const { return nrSamples_; }
  int GetNrProcessColors() const { return ContainsProcessColors() ? device_.width : 0; }
  int GetNrSpotColors() const { return IsSpotColorDefined() ? device_.width : 0; }
  int GetNrWaveLengths() const { return spectra_.width; }

  // Device values are of one kind: CMYK (also any four without names), others without names, named process
  // colours, or spot colours.
  bool IsCMYKDefined() const {
    return colorantKind_ == Colorants::unnamed && device_.width == 4 && (inks_.empty() || inks_ == "cmyk");
  }
  bool IsNColorDefined() const { return ContainsProcessColors() && !IsCMYKDefined() && !IsCustomDefined(); }
  bool IsCustomDefined() const { return colorantKind_ == Colorants::process; }
  bool IsSpotColorDefined() const { return colorantKind_ == Colorants::spot; }
  bool ContainsProcessColors() const { return device_.width > 0 && !IsSpotColorDefined(); }
  bool ContainsLab() const { return lab_.width > 0; }
  bool ContainsXyz() const { return xyz_.width > 0; }
  bool ContainsWaveLengths() const { return spectra_.width > 0; }
  bool ContainsSampleNames() const { return !sampleNames_.empty(); }

  // Percent for each process or spot colour. 0 and 100 are exact.
  std::span<const double> GetCoordinates(int sample) const { return Row(device_, sample); }
  std::span<const double> GetLab(int sample) const { return Row(lab_, sample); }
  std::span<const double> GetXyz(int sample) const { return Row(xyz_, sample); }
  std::span<const double> GetSpectrum(int sample) const {
    return Row(spectra_, sample);
  }                                                                     // reflectance, 0 to 1
  std::span<const int> GetWaveLengths() const { return wavelengths_; }  // nm
  std::string_view GetSampleName(int sample) const;

  // For each device value the Lab or the spectrum of its solid: the first sample with 100 there and 0
  // elsewhere. Nothing when one is missing.
  enum class ColorValues { lab, spectra };
  std::optional<std::vector<std::vector<double>>> GetColorValues(ColorValues kind) const;

  // The inks as the fields name them, a letter for each device value: "cmykog" for CMYKOG_C, CMYKOG_M and so
  // on, and "cmyk.." for two more that are only counted. Empty for fields that count all of them.
  const std::string& GetInkLetters() const { return inks_; }

  // The fields of a file that has no device values by any known name, but for those that mean something else.
  // Of others those of further inks that were printed, by names that nobody knows.
  const std::vector<std::string>& GetUnreadFields() const { return unreadFields_; }
  // The fields that a file without device values lacks of a set of inks: "CMYK_M" beside the three others.
  const std::vector<std::string>& GetMissingFields() const { return missingFields_; }

  // What both tell of the device values, of which the other table has as many.
  void CopyInksFrom(const TCgats& source);

  // The light of all Labs, like "D65, 10 degree", where a file tells another than D50 for 2 degrees. Empty
  // for tables that are computed.
  const std::string& GetOtherLight() const { return otherLight_; }

  // Empty for colorants of the other kind.
  const std::vector<std::string>& GetCustomProcessColorDescriptions() const;
  const std::vector<std::string>& GetSpotColorDescriptions() const;

  // The ink book of each sample. -1 for another number of them, and for a table without device values.
  int AddInkBookNames(std::span<const std::string> books);

  TQor::InkSet GetInkSetNumber() const { return layout_.inkSet; }
  void SetInkSet(TQor::InkSet inkSet) { layout_.inkSet = inkSet; }
  int GetNrOfCols() const { return layout_.columns; }
  int GetNrOfRows() const { return layout_.rows; }
  const TQor::TLayoutInfo& GetLayoutInfo() const { return layout_; }
  // Replace the whole layout; 0.
  int AddLayoutInfo(const TQor::TLayoutInfo& layout);
  int CopyLayoutInfoFrom(const TCgats& source) { return AddLayoutInfo(source.layout_); }

  // Three values for each sample.
  void SetLabs(std::vector<double> labs);
  // Of one sample, as many values as it has.
  void SetLab(int sample, std::span<const double> lab) { SetRow(lab_, sample, lab); }
  void SetSpectrum(int sample, std::span<const double> spectrum) { SetRow(spectra_, sample, spectrum); }

  // Each row of a patch that was printed several times gets the mean of them all, but for `slips`, rows in
  // rising order, which only count where there is no other. Answers these, rising.
  std::vector<int> AverageRepeats(std::span<const int> slips = {});

  // Equal device values, Lab, XYZ and spectra. A table read back from its text has the same.
  bool HasSameMeasurementsAs(const TCgats& other) const;

 private:
  // The values of one kind, `width` for each sample.
  struct Values {
    int width = 0;
    std::vector<double> all;
    bool operator==(const Values&) const = default;
  };
  enum class Colorants { unnamed, process, spot };

  TCgats() = default;
  void ReadText(std::string_view text);
  // From 0 to 1, also where percents were given. False for spectra that are neither.
  bool TakeReflectances();
  void FindLabOfXyz(ColorIn white);                      // for a table that has no Lab
  void FindLabOfSpectra();                               // in D50 for 2 degrees
  void SetError(ErrorCode code, std::string_view text);  // the table is then empty

  static void SetRow(Values& values, int sample, std::span<const double> row) {
    std::ranges::copy(row, values.all.begin() + static_cast<std::ptrdiff_t>(sample) * values.width);
  }
  bool HasSample(int sample) const { return sample >= 0 && sample < nrSamples_; }
  std::span<const double> Row(const Values& values, int sample) const {
    if (!HasSample(sample)) return {};
    return std::span(values.all).subspan(static_cast<std::size_t>(sample) * values.width, values.width);
  }

  ErrorCode error_ = kSound;
  std::string errorText_;
  int nrTables_ = 0, nrSamples_ = 0;
  Values device_, lab_, xyz_, spectra_;
  std::vector<int> wavelengths_;
  std::vector<std::string> sampleNames_, books_;  // empty, or one for each sample
  std::string inks_;                              // empty, or a letter for each device value
  std::vector<std::string> unreadFields_, missingFields_;
  std::string otherLight_;
  Colorants colorantKind_ = Colorants::unnamed;
  std::vector<std::string> colorants_;  // unless unnamed, one for each device value
  TQor::TLayoutInfo layout_;
};
