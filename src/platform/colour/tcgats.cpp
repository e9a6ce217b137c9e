/*
 * Builds tables of samples from lists, from text or from other tables, and changes and compares
 * them. Each kind of value is one flat vector with a fixed width for each sample, so device
 * values, Lab, XYZ and spectra of a sample are found by its number alone. The constructors fill
 * the members first and check as they go; whatever doesn't fit ends in SetError, which empties the
 * table. Lab is derived last, from XYZ, and only where none was given.
 */
#include "platform/colour/tcgats.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>

#include "platform/colour/cie.h"
#include "platform/colour/labspace.h"
#include "platform/colour/reflectance.h"
#include "platform/files/files.h"
#include "platform/numeric/finite.h"
#include "platform/text/words.h"

namespace {

constexpr std::size_t kLongestError = 200;

constexpr std::string_view kUnfit = "The values and names of the samples don't fit together";

// Never destroyed, so that the references which the getters return stay valid even while the
// program ends.
const auto& kNoNames = *new std::vector<std::string>;

// As it can stand in a text: UTF-8 without line ends, tabs and the like.
std::string PlainText(std::string_view text) {
  std::string plain = ToUtf8(text);
  // Without the cast, the bytes of letters beyond ASCII would be negative where char is signed,
  // and would turn into blanks.
  const auto isControl = [](char c) { return static_cast<unsigned char>(c) < ' ' || c == '\x7f'; };
  std::ranges::replace_if(plain, isControl, ' ');
  return plain;
}

std::vector<std::string> PlainTexts(std::span<const std::string> texts) {
  std::vector<std::string> plain(texts.size());
  std::ranges::transform(texts, plain.begin(), PlainText);
  return plain;
}

// Rounded far below what any device can print, so that 0.3 of (1, 0) is 70 % and not a little less.
double Percent(double value, const TCgats::Lists& lists) {
  constexpr double kSteps = 1e9;
  // Works for either direction: with none = 255 and full = 0, the value 51 gives 80 %. If both are
  // equal the result isn't finite, which the constructor checks afterwards.
  const double percent = (value - lists.none) / (lists.full - lists.none) * 100;
  return std::round(percent * kSteps) / kSteps + 0.0;  // + 0.0 turns -0 into 0
}

// In whole nm; empty unless they rise.
std::vector<int> WholeWavelengths(std::span<const double> wavelengths) {
  constexpr double kShortest = 1, kLongest = 1e6;
  std::vector<int> whole;
  for (const double wavelength : wavelengths) {
    // Written as a negation so that NaN fails, too. The limits also keep the rounded number within
    // an int.
    if (!(wavelength >= kShortest && wavelength <= kLongest)) return {};
    whole.push_back(static_cast<int>(std::lround(wavelength)));
  }
  // Tested after rounding, since 400.2 and 400.4 both become 400 and could no longer be told
  // apart.
  const bool rises = std::ranges::adjacent_find(whole, std::greater_equal()) == whole.end();
  return rises ? whole : std::vector<int>();
}

}  // namespace

TCgats::TCgats(const Lists& lists) {
  nrTables_ = 1;
  // The longest list sets the number of samples; a shorter one that isn't empty then fails below.
  const auto samples = std::max({lists.device.size(), lists.lab.size(), lists.xyz.size(),
                                 lists.spectra.size(), lists.sampleNames.size()});
  nrSamples_ = static_cast<int>(samples);
  // Appends the rows to one flat vector. An absent list passes and leaves the width 0, which is
  // how the table tells that it lacks these values. A failure may leave half a list behind, which
  // SetError clears.
  const auto take = [samples](const std::vector<std::vector<double>>& rows, std::size_t width,
                              Values& values) {
    if (rows.empty()) return true;
    if (rows.size() != samples) return false;
    values.width = static_cast<int>(width);
    values.all.reserve(samples * width);
    for (const auto& row : rows) {
      if (row.size() != width || !AllFinite(row)) return false;
      values.all.insert(values.all.end(), row.begin(), row.end());
    }
    return true;
  };

  bool fit = take(lists.device, lists.device.empty() ? 0 : lists.device[0].size(), device_) &&
             take(lists.lab, 3, lab_) && take(lists.xyz, 3, xyz_) &&
             take(lists.spectra, lists.wavelengths.size(), spectra_);

  for (double& value : device_.all) value = Percent(value, lists);
  fit = fit && AllFinite(device_.all);

  if (spectra_.width > 0) wavelengths_ = WholeWavelengths(lists.wavelengths);
  // An empty answer of WholeWavelengths fails here, because the spectra have a width.
  fit = fit && std::ssize(wavelengths_) == spectra_.width;

  sampleNames_ = PlainTexts(lists.sampleNames);
  fit = fit && (sampleNames_.empty() || sampleNames_.size() == samples);

  if (!lists.colorants.empty()) {
    colorants_ = PlainTexts(lists.colorants);
    colorantKind_ = lists.processColorants ? Colorants::process : Colorants::spot;
    fit = fit && std::ssize(colorants_) == device_.width;
  }
  inks_ = lists.inks;
  fit = fit && (inks_.empty() || std::ssize(inks_) == device_.width);
  if (!fit) SetError(kUnfitLists, kUnfit);
  // Does nothing after an error, as the table then has no XYZ.
  FindLabOfXyz(WhiteOfD50());
}

// Scales all spectra by the white that was found: with a white of 100, 85 becomes 0.85. Without
// one they are divided by 1 and stay as they are, and ReadText rejects the table.
bool TCgats::TakeReflectances() {
  const auto white = FindReflectanceOfWhite(spectra_.all, nrSamples_);
  for (double& value : spectra_.all) value /= white.value_or(1);
  return white.has_value();
}

TCgats::TCgats(Samples samples) {
  nrTables_ = 1;
  // The device values alone tell the number of samples, so they can't be absent here. A remainder
  // is caught by the size check in take: 10 values for 4 inks make 2 samples, but 2 * 4 is not 10.
  nrSamples_ = samples.inks > 0 ? static_cast<int>(samples.device.size() / samples.inks) : 0;
  const auto take = [this](std::vector<double>& all, int width, Values& values) {
    if (all.empty()) return true;
    values = {width, std::move(all)};
    return values.all.size() == static_cast<std::size_t>(nrSamples_) * width && AllFinite(values.all);
  };
  colorants_ = PlainTexts(samples.processColors);
  if (!colorants_.empty()) colorantKind_ = Colorants::process;
  const bool fit = nrSamples_ > 0 && take(samples.device, samples.inks, device_) &&
                   take(samples.lab, 3, lab_) && take(samples.xyz, 3, xyz_) &&
                   (colorants_.empty() || std::ssize(colorants_) == device_.width);
  if (!fit) SetError(kUnfitLists, kUnfit);
  FindLabOfXyz(WhiteOfD50());
}

TCgats::TCgats(const fs::path& file) {
  const auto text = ReadFile(file);
  if (text)
    ReadText(*text);
  else
    SetError(kNotRead, "Cannot read " + Ostrel::ToUTF8String(file));
}

TCgats TCgats::FromText(std::string_view text) {
  TCgats table;
  table.ReadText(text);
  return table;
}

// Starts as a full copy, which also carries over an error, and then replaces all that has one
// entry for each sample. Numbers may repeat: {2, 0, 2} gives three rows, the first and last alike.
TCgats::TCgats(const TCgats& source, std::span<const int> samples) : TCgats(source) {
  if (error_) return;
  if (!std::ranges::all_of(samples, [&](int sample) { return source.HasSample(sample); })) {
    SetError(kUnfitLists, "A sample that is to be copied is missing");
    return;
  }
  nrSamples_ = static_cast<int>(samples.size());
  for (Values TCgats::*kind : {&TCgats::device_, &TCgats::lab_, &TCgats::xyz_, &TCgats::spectra_}) {
    auto& values = (this->*kind).all;
    values.clear();
    for (const int sample : samples) {
      // Read from the source, because the rows of this table are already cleared. For a kind that
      // the source lacks the row is empty and nothing is added.
      const auto row = source.Row(source.*kind, sample);
      values.insert(values.end(), row.begin(), row.end());
    }
  }
  for (std::vector<std::string> TCgats::*kind : {&TCgats::sampleNames_, &TCgats::books_}) {
    const auto& names = source.*kind;
    if (names.empty()) continue;
    (this->*kind).clear();
    for (const int sample : samples) (this->*kind).push_back(names[sample]);
  }
}

// With channels {3, -1} and fill 0, a sample of 10, 20, 30, 40 becomes 40, 0.
TCgats::TCgats(const TCgats& source, std::span<const int> channels, double fill) : TCgats(source) {
  if (error_) return;
  const auto exists = [&](int channel) { return channel >= -1 && channel < source.device_.width; };
  if (!std::ranges::all_of(channels, exists) || !std::isfinite(fill)) {
    SetError(kUnfitLists, "A colorant that is to be copied is missing");
    return;
  }
  device_ = {static_cast<int>(channels.size()), {}};
  device_.all.reserve(channels.size() * nrSamples_);
  for (int sample = 0; sample < nrSamples_; ++sample)
    for (const int channel : channels)
      device_.all.push_back(channel < 0 ? fill : source.GetCoordinates(sample)[channel]);
  // Letters and names belong to the old columns by position. Without them, any four channels count
  // as CMYK.
  inks_.clear();
  colorantKind_ = Colorants::unnamed;
  colorants_.clear();
  layout_.inkSet = TQor::InkSet::Unknown;
}

int TCgats::SaveAs(const fs::path& file) {
  if (error_) return -1;
  if (SaveFile(file, WriteToBuffer())) return 0;
  // Only the text is set, as SetError would empty a table that is still good.
  errorText_ = CutText("Cannot write " + Ostrel::ToUTF8String(file), kLongestError);
  return -1;
}

std::string_view TCgats::GetSampleName(int sample) const {
  if (sampleNames_.empty() || !HasSample(sample)) return {};
  return sampleNames_[sample];
}

std::optional<std::vector<std::vector<double>>> TCgats::GetColorValues(ColorValues kind) const {
  const Values& values = kind == ColorValues::lab ? lab_ : spectra_;
  std::vector<std::vector<double>> colors;
  for (int channel = 0; channel < device_.width; ++channel) {
    std::vector<double> solid(device_.width, 0);
    solid[channel] = 100;
    // Comparing exactly is enough because Percent rounds. If no sample matches, the number ends at
    // nrSamples_, for which Row is empty, and the answer is nothing.
    int sample = 0;
    while (sample < nrSamples_ && !std::ranges::equal(GetCoordinates(sample), solid)) ++sample;
    const auto color = Row(values, sample);
    if (color.empty()) return std::nullopt;
    colors.emplace_back(color.begin(), color.end());
  }
  return colors;
}

void TCgats::CopyInksFrom(const TCgats& source) {
  // Letters and names stand one for each device value, so they can't go to a table of another
  // width.
  if (source.device_.width != device_.width) return;
  inks_ = source.inks_;
  colorantKind_ = source.colorantKind_;
  colorants_ = source.colorants_;
}

const std::vector<std::string>& TCgats::GetCustomProcessColorDescriptions() const {
  return IsCustomDefined() ? colorants_ : kNoNames;
}

const std::vector<std::string>& TCgats::GetSpotColorDescriptions() const {
  return IsSpotColorDefined() ? colorants_ : kNoNames;
}

int TCgats::AddInkBookNames(std::span<const std::string> books) {
  if (std::ssize(books) != nrSamples_ || device_.width == 0) return -1;
  books_ = PlainTexts(books);
  return 0;
}

int TCgats::AddLayoutInfo(const TQor::TLayoutInfo& layout) {
  layout_ = layout;
  // The name is written into a quoted value on one line, which a line end would break.
  layout_.name = PlainText(layout.name);
  return 0;
}

void TCgats::SetLabs(std::vector<double> labs) {
  // Cut or filled up with zeros, so that Row stays within the vector for each sample.
  labs.resize(3 * static_cast<std::size_t>(nrSamples_));
  lab_ = {3, std::move(labs)};
}

// Sorts row numbers by device values, so that repeats of a patch stand together, and then treats
// one group after the other. The rows themselves keep their places.
std::vector<int> TCgats::AverageRepeats(std::span<const int> slips) {
  std::vector<int> samples(nrSamples_);
  std::iota(samples.begin(), samples.end(), 0);
  const auto isBefore = [this](int a, int b) {
    return std::ranges::lexicographical_compare(GetCoordinates(a), GetCoordinates(b));
  };
  std::ranges::stable_sort(samples, isBefore);
  std::vector<int> unknown;
  for (auto first = samples.begin(); first != samples.end();) {
    const auto end = std::upper_bound(first, samples.end(), *first, isBefore);
    const auto isSlip = [&](int sample) { return std::ranges::binary_search(slips, sample); };
    auto sound = std::stable_partition(first, end, [&](int sample) { return !isSlip(sample); });
    // A patch with nothing but slips gets the mean of these, and its rows are reported.
    if (sound == first) {
      unknown.insert(unknown.end(), first, end);
      sound = end;
    }
    for (Values* const values : {&lab_, &xyz_, &spectra_})
      for (int i = 0; i < values->width; ++i) {
        const auto value = [&](int sample) -> double& {
          return values->all[static_cast<std::size_t>(sample) * values->width + i];
        };
        double mean = 0;
        // A running mean: 10, 20 and 60 give 10, 15 and 30. It leaves a single row, or several
        // equal ones, exactly as they were, which a sum and a division need not do.
        for (auto next = first; next != sound; ++next) mean += (value(*next) - mean) / (next - first + 1);
        // Runs to the end of the group, so the slips take the mean of the others, too.
        for (auto next = first; next != end; ++next) value(*next) = mean;
      }
    first = end;
  }
  // The groups came in the order of device values, not of rows.
  std::ranges::sort(unknown);
  return unknown;
}

bool TCgats::HasSameMeasurementsAs(const TCgats& other) const {
  return nrSamples_ == other.nrSamples_ && device_ == other.device_ && lab_ == other.lab_ &&
         xyz_ == other.xyz_ && spectra_ == other.spectra_ && wavelengths_ == other.wavelengths_;
}

void TCgats::FindLabOfXyz(ColorIn white) {
  if (ContainsLab() || !ContainsXyz()) return;
  lab_ = {3, std::vector<double>(xyz_.all.size())};
  TLabSpace(white).XYZToLab(xyz_.all, lab_.all);
}

void TCgats::FindLabOfSpectra() {
  static const ObserverWeights weights = StandardIlluminants().front().weights2Degree;
  const std::vector<double> wavelengths(wavelengths_.begin(), wavelengths_.end());
  // Replaces any Lab there was. The vector holds XYZ until the last line converts it in place.
  lab_ = {3, std::vector<double>(3 * static_cast<std::size_t>(nrSamples_))};
  for (int sample = 0; sample < nrSamples_; ++sample)
    weights.GetXYZ(TSpectrum(wavelengths, GetSpectrum(sample)).GetUniformSpectrum(),
                   std::span(lab_.all).subspan(3 * static_cast<std::size_t>(sample)).first<3>());
  TLabSpace(WhiteOfD50()).XYZToLab(lab_.all, lab_.all);
}

void TCgats::SetError(ErrorCode code, std::string_view text) {
  *this = TCgats();
  // Set after the reset, which would clear them again. The text must not be one of this table's
  // own strings, as these are gone by now.
  error_ = code;
  errorText_ = CutText(text, kLongestError);
}
