/*
 * Writes a chart as a bracketed block of named fields and reads it back. One table, from
 * GetFields, ties each name to a function of Reader and one of Writer, so both directions share
 * their names. Reader gathers keys and levels until the samples arrive, builds the grid from them,
 * and leaves the last checks and the derived series to Finish. Several fields rely on counts read
 * before them, so the order of the table is part of the format. Fields with unknown names are kept
 * as text and written out again.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <istream>
#include <ostream>

#include "library/tlibrary.h"
#include "measured/tprocfiledata.h"
#include "platform/streams/field_stream.h"
#include "process/proc_header.h"

namespace {

using Grid = TProcDataStructure;

// The second form has the blank that the writer puts before the marker, so that the text of an
// unknown field is kept without it.
constexpr std::string_view kEndMarker = "@ENDDATAFIELD", kEndOfField = " @ENDDATAFIELD";
// Reader::Version refuses a greater number, so raising this keeps programs with the lower one from
// reading new files.
constexpr int kVersion = 1;
// Files that tell of more are damaged.
constexpr int kMostSeries = 1000, kMostLevels = 1000, kMostWavelengths = 1000;

void Write(std::ostream& out, std::span<const double> values) {
  for (const double value : values) WriteDouble(out, value);
}
void Write(std::ostream& out, std::span<const int> values) {
  for (const int value : values) WriteInt(out, value);
}

bool ReadOne(std::istream& in, double& value) { return ReadDouble(in, value); }
bool ReadOne(std::istream& in, int& value) { return ReadInt(in, value); }
bool ReadOne(std::istream& in, std::string& value) { return ReadString(in, value); }

// In place of what was there, one after the other: a false count costs nothing.
template <class Value>
bool ReadList(std::istream& in, int count, std::vector<Value>& values) {
  values.clear();
  Value value{};
  while (count-- > 0 && ReadOne(in, value)) values.push_back(value);
  // A count of zero or less gives an empty list and is no failure by itself; only the stream
  // decides.
  return !in.fail();
}

}  // namespace

struct TProcFileData::Stream {
  struct Writer {
    std::ostream& out;
    const TProcFileData& data;
    const Notes notes;

    // The field is a template argument, so each instance is a plain member function whose address
    // fits into the table.
    template <int TProcFileData::*number>
    void Number() const {
      WriteInt(out, data.*number);
    }
    template <std::string TQor::ProcInfo::*text>
    void Text() const {
      WriteString(out, data.info_.*text);
    }
    template <std::string TQor::ProcInfo::*text>
    bool HasText() const {
      return !(data.info_.*text).empty();
    }
    void Version() const { WriteInt(out, kVersion); }
    void Date() const { WriteString(out, data.date_); }
    // A chart written without notes has neither date nor user text, so two that differ in these
    // alone give the same bytes here.
    bool HasDate() const { return notes == Notes::written && !data.date_.empty(); }
    bool HasUserInfo() const { return notes == Notes::written && !data.info_.user_info.empty(); }

    // Extended series are never stored.
    std::span<const Grid::Series> Series() const {
      const auto series = data.grid_.GetSeries();
      // Extended series stand at the end; Finish has them built again after reading.
      return series.first(series.size() - data.grid_.GetNrOfExtendedSeries());
    }
    void SeriesCount() const { WriteInt(out, std::ssize(Series())); }
    // The number of inks is written once for all series, and the number of series not at all: the
    // reader has it from nr_of_series.
    void Keys() const {
      WriteInt(out, data.GetNrOfInks());
      for (const Grid::Series& series : Series()) Write(out, series.keys);
    }
    // All primary values come first, then all counts, then the secondary lists. Two levels with
    // primary 1 and 0.5 and secondary lists of 2 and 3 values give 2, then 1 0.5, then 2 3, then
    // five values.
    void Levels() const {
      for (const auto& [keys, levels] : Series()) {
        WriteInt(out, std::ssize(levels));
        for (const auto& level : levels) WriteDouble(out, level.primary);
        for (const auto& level : levels) WriteInt(out, std::ssize(level.secondary));
        for (const auto& level : levels) Write(out, level.secondary);
      }
    }

    void InkCount() const { WriteInt(out, data.GetNrOfInks()); }
    // All ink names, then all book names, not in pairs; Reader::Inks relies on this.
    void Inks() const {
      for (const auto& ink : data.inks_) WriteString(out, ink.GetInkName());
      for (const auto& ink : data.inks_) WriteString(out, ink.GetBookName());
    }
    void Cutoffs() const { Write(out, data.cutoffs_); }
    bool HasCutoffs() const { return !data.cutoffs_.empty(); }

    void ColourForm() const { WriteInt(out, static_cast<int>(data.colours_)); }
    void Uniform() const { WriteInt(out, !HasWavelengths()); }
    bool IsSpectral() const { return data.IsSpectral(); }
    void Wavelengths() const {
      WriteInt(out, std::ssize(data.wavelengths_));
      Write(out, data.wavelengths_);
    }
    // True when two neighbouring wavelengths lie other than kStep apart. A list of none or one has
    // no neighbours and counts as uniform, so the flag is written without a list.
    bool HasWavelengths() const {
      const auto isOtherStep = [](int a, int b) { return b - a != TSpectrum::kStep; };
      return data.IsSpectral() &&
             std::ranges::adjacent_find(data.wavelengths_, isOtherStep) != data.wavelengths_.end();
    }
    void Geometry() const { WriteCString(out, data.conditions_.geometry->GetName()); }
    void Observer() const { WriteCString(out, data.conditions_.observer->GetName()); }
    void Illuminant() const { WriteCString(out, data.conditions_.illuminant->GetName()); }

    // Spectra go out as a byte count and the bytes; the other forms as three numbers, computed for
    // the conditions of the chart and not for those of the single measurement.
    void Colour(const TOneMeasurement& colour, Colours form) const {
      if (form == Colours::spectra) {
        const std::string bytes = TSpectrum(colour.GetUniformSpectrum()).ToFileData();
        WriteInt(out, std::ssize(bytes));
        out.write(bytes.data(), std::ssize(bytes));
        return;
      }
      const auto& [geometry, observer, illuminant] = data.conditions_;
      std::array<double, 3> values{};
      if (form == Colours::XYZ) {
        colour.GetXYZ(*illuminant, *observer, values);
      } else {
        std::array<double, 3> white;
        // Lab values are relative to a white, here that of the illuminant and observer and not the
        // measured paper. The reader asks the library for the same one.
        data.GetLibrary()->GetWhiteXYZ(illuminant, &*observer, white);
        colour.GetLAB(*illuminant, *observer, white, values);
        // They come back with another last digit, which doesn't make the press another one.
        constexpr double kDigits = 1e6;
        // Rounds to six decimals: 52.12345678 becomes 52.123457.
        if (notes == Notes::leftOut)
          for (double& value : values) value = std::round(value * kDigits) / kDigits;
      }
      Write(out, values);
    }
    void White() const { Colour(*data.white_, FormOfWhite(data)); }
    bool HasWhite() const { return data.white_ != nullptr; }
    void Samples() const {
      // Stops at the first gap, so each sample in this part is there and can be dereferenced.
      // Patches behind a gap are not written.
      const int count = data.GetCompletedPart(false);
      WriteInt(out, count);
      for (const auto& sample : std::span(data.samples_).first(count)) {
        std::vector<double> device(sample->GetCoord().begin(), sample->GetCoord().end());
        // The reader expects one value for each ink, so missing ones are filled with 1, no ink,
        // and surplus ones cut.
        device.resize(data.inks_.size(), 1.0);
        Write(out, device);
        Colour(*sample, data.colours_);
      }
    }
  };

  struct Reader {
    std::istream& in;
    TProcFileData& data;
    // Stays 1 for files that don't tell the number.
    int seriesCount = 1;
    std::vector<std::vector<int>> keys{};
    std::vector<std::vector<Grid::Level>> levels{};
    bool isUniform = false, hasSamples = false;

    template <int TProcFileData::*number>
    void Number() {
      ReadInt(in, data.*number);
    }
    template <std::string TQor::ProcInfo::*text>
    void Text() {
      ReadString(in, data.info_.*text);
    }
    void Version() {
      if (int version = 0; ReadInt(in, version) && version > kVersion) BadInputOn(in);
    }
    void Date() { ReadString(in, data.date_); }

    void SeriesCount() { ReadCount(in, kMostSeries, seriesCount); }
    void Keys() {
      int inks = 0;
      ReadCount(in, kMostInks, inks);
      // At least one series, even for a count of 0. Assigning anew lets a repeated field replace
      // the earlier one.
      keys.assign(std::max(seriesCount, 1), {});
      for (auto& ofSeries : keys)
        if (!ReadList(in, inks, ofSeries)) return;
    }
    void Levels() {
      levels.assign(std::max(seriesCount, 1), {});
      for (auto& ofSeries : levels) {
        int count = 0;
        std::vector<double> primary;
        std::vector<int> counts;
        if (!ReadCount(in, kMostLevels, count) || !ReadList(in, count, primary) ||
            !ReadList(in, count, counts))
          return;
        for (int i = 0; i < count; ++i) {
          ofSeries.push_back({primary[i], {}});
          // The stream is marked as bad first, so that the ReadList behind it fails and ends the
          // reading.
          if (counts[i] > kMostLevels) BadInputOn(in);
          if (!ReadList(in, counts[i], ofSeries.back().secondary)) return;
        }
      }
    }

    void InkCount() {
      int count = 0;
      if (ReadCount(in, kMostInks, count)) data.inks_.resize(count);
    }
    // Needs the count from nr_of_inks; before it there are no inks and nothing is read. With 4
    // inks, strings 0 to 3 are the names and 4 to 7 the books.
    void Inks() {
      std::vector<std::string> names;
      const std::size_t count = data.inks_.size();
      if (!ReadList(in, static_cast<int>(2 * count), names)) return;
      for (std::size_t i = 0; i < count; ++i) data.inks_[i].Set(names[count + i], names[i]);
    }
    void Cutoffs() { ReadList(in, data.GetNrOfInks(), data.cutoffs_); }

    void ColourForm() {
      int number = 0;
      // The limit is the last of the enumerators, so that no number beyond them is cast.
      if (ReadCount(in, static_cast<int>(Colours::spectra), number)) data.colours_ = Colours{number};
    }
    void Uniform() {
      int flag = 0;
      ReadInt(in, flag);
      // Only noted here, as the wavelengths may come later; Finish clears them.
      isUniform = flag != 0;
    }
    void Wavelengths() {
      int count = 0;
      if (ReadCount(in, kMostWavelengths, count)) ReadList(in, count, data.wavelengths_);
    }
    void Geometry() {
      std::string name;
      if (ReadCString(in, name)) data.conditions_.geometry.emplace(name);
    }
    void Observer() {
      std::string name;
      if (!ReadCString(in, name)) return;
      data.conditions_.observer.emplace(name);
      // Unlike in the public constructor, an unknown observer is not replaced by the default but
      // makes the file unreadable.
      if (data.conditions_.observer->GetError() != 0) BadInputOn(in);
    }
    void Illuminant() {
      std::string name;
      // When the library returns null for the name, UseDefaultConditions puts its default there.
      if (ReadCString(in, name)) data.conditions_.illuminant = data.GetLibrary()->GetIlluminant(name);
    }

    // Null, and a failed stream, for what is no colour.
    Measurement Colour(std::span<const double> device, Colours form) {
      // Colours are made with the conditions, so those the file hasn't told by now become the
      // defaults before they are dereferenced.
      data.UseDefaultConditions();
      const auto& [geometry, observer, illuminant] = data.conditions_;
      Measurement colour;
      if (form == Colours::spectra) {
        constexpr int kSize = TSpectrum::kCount * sizeof(double);
        int size = 0;
        std::string bytes;
        if (ReadCount(in, kSize, size) && ReadBytes(in, size, bytes))
          colour = std::make_shared<TReflectionSpectrum>(TSpectrum::FromFileData(bytes), *geometry, device);
      } else if (std::vector<double> v; ReadList(in, 3, v)) {
        std::array<double, 3> white;
        data.GetLibrary()->GetWhiteXYZ(illuminant, &*observer, white);
        if (form == Colours::XYZ)
          colour =
              std::make_shared<TXYZMeasurement>(v[0], v[1], v[2], *geometry, *illuminant, *observer, device);
        else
          colour = std::make_shared<TLABMeasurement>(v[0], v[1], v[2], white, *geometry, *illuminant,
                                                     *observer, device);
      }
      // A failed read leaves colour null, so it ends below together with measurements that report
      // an error.
      if (colour && colour->GetError() == 0) return colour;
      BadInputOn(in);
      return nullptr;
    }
    void White() { data.white_ = Colour(std::vector(data.inks_.size(), 1.0), FormOfWhite(data)); }

    // What stands behind the samples about their grid comes too late.
    void Samples() {
      int count = 0;
      // A second data field is refused, since MakeGrid moves the keys and levels away. The grid
      // must be there before the count, which may not exceed its patches; fewer are fine and leave
      // the chart incomplete.
      if (std::exchange(hasSamples, true) || !MakeGrid() || !ReadCount(in, data.GetNrOfSamples(), count)) {
        BadInputOn(in);
        return;
      }
      std::vector<double> device;
      while (count-- > 0 && ReadList(in, data.GetNrOfInks(), device)) {
        auto colour = Colour(device, data.colours_);
        if (!colour) return;
        data.samples_.push_back(std::move(colour));
      }
      // Samples were added without gaps, so the mark ends at their number. Complete has to wait
      // for Finish, when all the fields have been read.
      data.CountMeasured();
    }

    // Older files have no keys: black is the primary ink of their only series.
    bool MakeGrid() {
      const int inks = data.GetNrOfInks();
      if (keys.empty()) {
        auto& ofSeries = keys.emplace_back();
        // For four inks with black as number 3 the keys become 1, 2, 3, 0; with black as number 0
        // they become 0, 1, 2, 3.
        for (int ink = 0, next = 1; ink < inks; ++ink) ofSeries.push_back(ink == data.kInk_ ? 0 : next++);
      }
      // Keys and levels belong together by position. A file without keys gets one list here, so it
      // fails when it tells of more than one series.
      if (inks == 0 || levels.empty() || keys.size() != levels.size()) return false;
      std::vector<Grid::Series> series;
      for (std::size_t i = 0; i < keys.size(); ++i)
        series.push_back({std::move(keys[i]), std::move(levels[i])});
      auto grid = Grid::Make(inks, std::move(series));
      if (grid) data.grid_ = std::move(*grid);
      return grid.has_value();
    }

    // Run once the block is closed. False when the samples are missing, or when the numbers of
    // inks and cutoffs don't fit the grid, as a later field could still have changed them.
    bool Finish() {
      const std::size_t inks = data.inks_.size();
      const bool isWhole = hasSamples && inks == static_cast<std::size_t>(data.grid_.GetNrOfInks()) &&
                           (data.cutoffs_.empty() || data.cutoffs_.size() == inks);
      if (!isWhole) return false;
      // An ink number past the end would be used as an index, so it becomes none.
      if (data.kInk_ >= data.GetNrOfInks()) data.kInk_ = -1;
      if (isUniform) data.wavelengths_.clear();
      data.UseDefaultConditions();
      // The file holds measured series only, so a complete chart gets its derived ones here, with
      // inks and conditions known.
      if (data.IsComplete()) data.Complete();
      return true;
    }
  };

  // That of the paper is an XYZ in files of Labs, too.
  static Colours FormOfWhite(const TProcFileData& data) {
    return data.IsSpectral() ? Colours::spectra : Colours::XYZ;
  }

  // Reading and writing are pointers to member functions, called on the one Reader or Writer of a
  // stream.
  struct Field {
    std::string_view key;
    void (Reader::*read)();
    void (Writer::*write)() const;
    bool (Writer::*isWritten)() const = nullptr;  // null: always
  };
  template <int TProcFileData::*number>
  static constexpr Field Number(std::string_view key) {
    return {key, &Reader::Number<number>, &Writer::Number<number>};
  }
  template <std::string TQor::ProcInfo::*text>
  static constexpr Field Text(std::string_view key) {
    return {key, &Reader::Text<text>, &Writer::Text<text>, &Writer::HasText<text>};
  }

  // In the order in which they are written. The paper and the samples stand behind what they need.
  static std::span<const Field> GetFields() {
    using Info = TQor::ProcInfo;
    // nr_of_series stands before keys and resolution, nr_of_inks before ink and cutoffs, and
    // colorspace and the conditions before white and data. A changed name would send that field of
    // existing files to extraFields_. user_info is written out in full, since it also depends on
    // the notes.
    static constexpr Field kFields[] = {
        {"version", &Reader::Version, &Writer::Version},
        {"date_and_time", &Reader::Date, &Writer::Date, &Writer::HasDate},
        Number<&TProcFileData::type_>("type"),
        {"nr_of_series", &Reader::SeriesCount, &Writer::SeriesCount},
        {"keys", &Reader::Keys, &Writer::Keys},
        {"nr_of_inks", &Reader::InkCount, &Writer::InkCount},
        {"ink", &Reader::Inks, &Writer::Inks},
        {"cutoffs", &Reader::Cutoffs, &Writer::Cutoffs, &Writer::HasCutoffs},
        Number<&TProcFileData::kInk_>("kink"),
        {"resolution", &Reader::Levels, &Writer::Levels},
        {"colorspace", &Reader::ColourForm, &Writer::ColourForm},
        Number<&TProcFileData::colourDimension_>("colordimension"),
        {"uniform", &Reader::Uniform, &Writer::Uniform, &Writer::IsSpectral},
        {"spectral_info", &Reader::Wavelengths, &Writer::Wavelengths, &Writer::HasWavelengths},
        {"geometry", &Reader::Geometry, &Writer::Geometry},
        {"observer", &Reader::Observer, &Writer::Observer},
        {"illuminant", &Reader::Illuminant, &Writer::Illuminant},
        Text<&Info::spectrophotometer>("spectrophotometer"),
        Text<&Info::chartname>("chartname"),
        Text<&Info::proofer>("proofername"),
        Text<&Info::device>("device"),
        Text<&Info::substrate>("substrate"),
        Text<&Info::screen>("screen"),
        {"user_info", &Reader::Text<&Info::user_info>, &Writer::Text<&Info::user_info>, &Writer::HasUserInfo},
        {"white", &Reader::White, &Writer::White, &Writer::HasWhite},
        {"data", &Reader::Samples, &Writer::Samples},
    };
    return kFields;
  }
};

void TProcFileData::ForBinaryStream(std::ostream& out, Notes notes) const {
  const Stream::Writer writer{out, *this, notes};
  out << OpenBracket;
  for (const auto& [key, read, write, isWritten] : Stream::GetFields()) {
    // Stands before the test for isWritten, so that unknown fields are written even when the chart
    // has no paper. They keep the order in which they were read.
    if (key == "white")
      for (const auto& [name, value] : extraFields_) out << name << ' ' << value << kEndOfField << ' ';
    if (isWritten && !(writer.*isWritten)()) continue;
    WriteWord(out, key);
    (writer.*write)();
    out << kEndOfField << ' ';
  }
  out << CloseBracket;
}

std::shared_ptr<TProcFileData> TProcFileData::FromBinaryStream(std::shared_ptr<TLibrary> library,
                                                               std::istream& in) {
  if (!OpenBracketOn(in)) {
    BadInputOn(in);
    return nullptr;
  }
  in >> OpenBracket;
  // The constructor is private, which std::make_shared couldn't call.
  const std::shared_ptr<TProcFileData> data(new TProcFileData(std::move(library)));
  Stream::Reader reader{in, *data};
  const BlockEnd end = ReadFields(in, kEndMarker, [&](const std::string& key) {
    const auto field = std::ranges::find(Stream::GetFields(), key, &Stream::Field::key);
    // Both calls give a span over the same static table, so their iterators may be compared.
    if (field != Stream::GetFields().end()) {
      (reader.*field->read)();
      return FieldAnswer::read;
    }
    std::string value;
    // The value isn't interpreted, just kept up to its end marker under its own name.
    if (ReadCharUpTo(in, kEndOfField, value)) data->extraFields_.emplace_back(key, std::move(value));
    return FieldAnswer::taken;
  });
  // A block that was cut off never gets to Finish. In either case of failure the half-read chart
  // is dropped and the stream marked as bad.
  if (end == BlockEnd::closed && reader.Finish()) return data;
  BadInputOn(in);
  return nullptr;
}
