/*
 * Makes, edits, samples and exports dot gain curves, which hold pairs of an input and an output,
 * each column in percent or density. Changes go through Edit, which refuses calibrated curves,
 * checks the result and puts the pairs back in order. Hosts may give and ask for numbers in
 * percent or in the column's own type, so values are converted on the way in and out. Sampling
 * goes through CourseOf and so works for combiners too, while the other calls want dot gain data.
 */
#include <algorithm>
#include <cmath>

#include "platform/curves/resource.h"
#include "platform/files/files.h"
#include "platform/numeric/finite.h"
#include "platform/text/numbers.h"

namespace Mavel {

std::shared_ptr<const DotGainData> DotGainOf(const ResourcePtr& curve) {
  const auto content = curve ? curve->GetContent() : nullptr;
  // Points at the dot gain data but shares ownership of the whole content, so the data stays valid
  // when the resource gets new content. For another kind of content the pointer is null and tests
  // as false.
  return {content, content ? std::get_if<DotGainData>(content.get()) : nullptr};
}

// A change reports refusal by a negative status; any other status is passed on, which is how
// Insert's index reaches the host. The soundness test comes after the change, so it judges the new
// state, and the sort comes last, so changes may leave the pairs in any order.
int Edit(const ResourcePtr& curve, const std::function<int(DotGainData&)>& change) {
  return Edit<DotGainData>(curve, [&](DotGainData& data) -> int {
    if (!data.calibration.empty()) return BadValue;
    const int status = change(data);
    if (status < 0) return status;
    if (!IsSound(data)) return BadValue;
    std::ranges::sort(data.pairs);
    return status;
  });
}

namespace {

// Percentages worked out from densities seldom come back to the last bit, so pairs are matched
// within this margin.
constexpr double kSameValue = 0.000001;

// Side 0 is the left column, the input; any other is the right one, the output.
int& MeasuredType(DotGainData& data, int side) {
  return side ? data.rightMeasuredType : data.leftMeasuredType;
}
int MeasuredType(const DotGainData& data, int side) {
  return side ? data.rightMeasuredType : data.leftMeasuredType;
}

// A host's number as the column keeps it, and back. Unit 0 is percent, any other the column's own type.
double ForColumn(const DotGainData& data, int side, double value, int unit) {
  return unit || !MeasuredType(data, side) ? value : DensityFromPercent(value, data.maxDensity);
}
double FromColumn(const DotGainData& data, int side, double value, int unit) {
  return unit || !MeasuredType(data, side) ? value : PercentFromDensity(value, data.maxDensity);
}

int Insert(DotGainData& data, const std::array<double, 2>& pair) {
  // Anything else has no place in the order.
  if (!AllFinite(pair)) return BadValue;
  // Pairs are ordered by input, then by output, and an equal pair goes in after those already
  // there. With (10, 12) and (50, 60) present, (30, 40) goes in at index 1, which is returned.
  const auto at = data.pairs.insert(std::ranges::upper_bound(data.pairs, pair), pair);
  return static_cast<int>(at - data.pairs.begin());
}

std::array<double, 2> PairOf(const DotGainData& data, double input, double output, int unit) {
  return {ForColumn(data, 0, input, unit), ForColumn(data, 1, output, unit)};
}

bool HasIndex(const DotGainData& data, int index) {
  // The sign is tested before the cast, which would turn -1 into a huge index.
  return index >= 0 && static_cast<std::size_t>(index) < data.pairs.size();
}

int Erase(DotGainData& data, double input, double output, int unit) {
  // Compares in the host's unit, not the column's. Only the first match is taken, so a duplicate
  // pair stays.
  const auto found = std::ranges::find_if(data.pairs, [&](const auto& pair) {
    return std::abs(FromColumn(data, 0, pair[0], unit) - input) < kSameValue &&
           std::abs(FromColumn(data, 1, pair[1], unit) - output) < kSameValue;
  });
  if (found == data.pairs.end()) return NotThere;
  data.pairs.erase(found);
  return Done;
}

int SetType(const ResourcePtr& curve, int side, int type) {
  return Edit(curve, [&](DotGainData& data) {
    if (type == MeasuredType(data, side)) return Done;
    // The values go through percent: back from the old type, then on to the new one. The type must
    // change between the two loops, because both conversions read it. Without the early exit
    // above, setting the same type again would round the values for nothing.
    for (auto& pair : data.pairs) pair[side] = FromColumn(data, side, pair[side], 0);
    MeasuredType(data, side) = type;
    for (auto& pair : data.pairs) pair[side] = ForColumn(data, side, pair[side], 0);
    return Done;
  });
}

std::string Shortest(double value) { return str_itemstr_from_double({&value, 1}); }

}  // namespace
}  // namespace Mavel

using namespace Mavel;

ToneCurve MavelDGCGetCourse(const LibraryPtr& library, const std::string& name) {
  const CurveFile file{FileNameOf(name, kDotGainType)};
  Status status = Done;
  // Library::Open neither reports nor sets lastError, unlike OpenNamed, so asking for a course
  // leaves both alone.
  return library && library->IsThere(file) ? CourseOf(library->Open(file, status)) : ToneCurve();
}

ResourcePtr MavelDGCNew(const LibraryPtr& library, const std::string& name) {
  return library
             ? std::make_shared<Resource>(library, CurveFile{FileNameOf(name, kDotGainType)}, DotGainData{})
             : nullptr;
}

ResourcePtr MavelDGCNewFromASCIIFile(const LibraryPtr& library, const fs::path& file, int skippedLines,
                                     char separator, const std::string& name) {
  if (!library) return nullptr;
  const auto text = ReadFile(file);
  std::string fault;
  auto pairs = text ? ParsePairs(*text, skippedLines, separator, fault) : std::nullopt;
  if (!pairs) {
    // No text means the file couldn't be read; text without pairs means it couldn't be parsed, and
    // `fault` then says why.
    library->Report(text ? Damaged : Missing, Ostrel::ToUTF8String(file), fault);
    return nullptr;
  }
  // Without a name the curve takes that of the file: "press.txt" gives "press", to which the
  // extension for dot gain curves is added.
  auto curve = MavelDGCNew(library, name.empty() ? Ostrel::ToUTF8String(file.stem()) : name);
  Edit(curve, [&](DotGainData& data) {
    data.pairs = std::move(*pairs);
    return Done;
  });
  return curve;
}

int MavelDGCSaveAsASCII(const ResourcePtr& curve, const fs::path& file, char separator) {
  const auto data = DotGainOf(curve);
  if (!data) return NoCurve;
  std::string text;
  const auto addLine = [&](double input, double output) {
    text += Shortest(input) + (separator ? separator : '\t') + Shortest(output) + '\n';
  };
  // A curve without pairs is written as 101 samples, at 0 to 100 percent; the loop after it then
  // has nothing to add. Measured pairs are written in percent, whatever type their columns have.
  if (data->pairs.empty()) {
    const ToneCurve course = MakeToneCurve(*data);
    if (!course) return NoCurve;
    for (int i = 0; i <= 100; ++i) addLine(i, course(i));
  }
  for (const auto& [input, output] : data->pairs)
    addLine(FromColumn(*data, 0, input, 0), FromColumn(*data, 1, output, 0));
  return SaveFile(file, text) ? Done : curve->library->Report(NotWritten, Ostrel::ToUTF8String(file));
}

int MavelDGCSaveAsRef(const ResourcePtr& curve, const std::string& name) {
  const auto data = DotGainOf(curve);
  if (!data) return NoCurve;
  // Works on a copy, so the open curve keeps its desired curve while the saved reference has none.
  DotGainData reference = *data;
  reference.desiredCurve.clear();
  const CurveFile file{FileNameOf(name, kReferenceType), true};
  const PackedCurve packed{file, Format(reference)};
  return curve->library->Put({&packed, 1});
}

int MavelDGCSetReference(const ResourcePtr& curve, const std::string& name) {
  return Edit(curve, [&](DotGainData& data) -> int {
    if (!name.empty() && !IsPlainName(name)) return BadName;
    const std::string file = FileNameOf(name, kReferenceType);
    // Adding the extension first makes the cut exact: "news" and "news" with the extension both
    // become "news", and "a.b" doesn't lose its ".b". An empty name stays empty and so clears the
    // desired curve.
    data.desiredCurve = file.substr(0, file.rfind('.'));
    return Done;
  });
}

int MavelDGCGetReference(const ResourcePtr& curve, std::string& name) {
  const auto data = DotGainOf(curve);
  if (!data) return NoCurve;
  name = data->desiredCurve;
  return Done;
}

bool MavelDGCIsRef(const ResourcePtr& curve) { return DotGainOf(curve) && curve->file.reference; }

int MavelDGCAddMeasuredValue(const ResourcePtr& curve, double input, double output, int unit) {
  return Edit(curve, [&](DotGainData& data) { return Insert(data, PairOf(data, input, output, unit)); });
}

int MavelDGCAddMeasuredValues(const ResourcePtr& curve, std::span<const double> inputs,
                              std::span<const double> outputs, int unit) {
  return Edit(curve, [&](DotGainData& data) -> int {
    if (inputs.size() != outputs.size()) return BadValue;
    // Appended without regard to order, as Edit sorts once at the end.
    for (std::size_t i = 0; i < inputs.size(); ++i)
      data.pairs.push_back(PairOf(data, inputs[i], outputs[i], unit));
    return Done;
  });
}

int MavelDGCChangeMeasuredValue(const ResourcePtr& curve, double input, double output, double newInput,
                                double newOutput, int unit) {
  return Edit(curve, [&](DotGainData& data) {
    const int status = Erase(data, input, output, unit);
    // Nothing is inserted unless the old pair was found. On success the result is the new pair's
    // index, not Done.
    return status < 0 ? status : Insert(data, PairOf(data, newInput, newOutput, unit));
  });
}

int MavelDGCChangeMeasuredValueByIndex(const ResourcePtr& curve, int index, int side, double value,
                                       int unit) {
  return Edit(curve, [&](DotGainData& data) -> int {
    if (side != 0 && side != 1) return BadValue;
    if (!HasIndex(data, index)) return NotThere;
    auto pair = data.pairs[index];
    // Taken out and inserted afresh, since a new value may belong elsewhere in the order. The
    // index returned can therefore differ from the one given.
    data.pairs.erase(data.pairs.begin() + index);
    pair[side] = ForColumn(data, side, value, unit);
    return Insert(data, pair);
  });
}

int MavelDGCDeleteMeasuredValue(const ResourcePtr& curve, double input, double output, int unit) {
  return Edit(curve, [&](DotGainData& data) { return Erase(data, input, output, unit); });
}

int MavelDGCDeleteMeasuredValueByIndex(const ResourcePtr& curve, int index) {
  return Edit(curve, [&](DotGainData& data) -> int {
    if (!HasIndex(data, index)) return NotThere;
    // Later pairs move down by one, so a host that deletes several by index should start from the
    // highest.
    data.pairs.erase(data.pairs.begin() + index);
    return Done;
  });
}

int MavelDGCGetMeasuredValue(const ResourcePtr& curve, double* value, int index, int side, int unit) {
  const auto data = DotGainOf(curve);
  if (!data) return NoCurve;
  if (!value || (side != 0 && side != 1)) return BadValue;
  if (!HasIndex(*data, index)) return NotThere;
  *value = FromColumn(*data, side, data->pairs[index][side], unit);
  return Done;
}

int MavelDGCGetNrOfMeasuredValues(const ResourcePtr& curve) {
  const auto data = DotGainOf(curve);
  return data ? static_cast<int>(data->pairs.size()) : int{NoCurve};
}

int MavelDGCSwapMeasuredValues(const ResourcePtr& curve) {
  return Edit(curve, [](DotGainData& data) {
    // The types move with the values, or densities would be read as percentages. Edit then sorts
    // by the new input: (10, 12) and (20, 8) become (8, 20) and (12, 10).
    for (auto& [input, output] : data.pairs) std::swap(input, output);
    std::swap(data.leftMeasuredType, data.rightMeasuredType);
    return Done;
  });
}

int MavelDGCSetLeftMeasuredType(const ResourcePtr& curve, int type) { return SetType(curve, 0, type); }
int MavelDGCSetRightMeasuredType(const ResourcePtr& curve, int type) { return SetType(curve, 1, type); }

int MavelDGCGetDotGainTable(const ResourcePtr& curve, std::span<double> outputs) {
  const ToneCurve course = CourseOf(curve);
  if (!course) return NoCurve;
  for (std::size_t i = 0; i < outputs.size(); ++i) outputs[i] = course(InputOf(i, outputs.size()));
  return Done;
}

int MavelDGCGetDotGainTableAdvanced(const ResourcePtr& curve, std::span<const double> inputs,
                                    std::span<double> outputs) {
  const ToneCurve course = CourseOf(curve);
  if (!course) return NoCurve;
  // Equal sizes are a must, as transform writes one output for each input without looking at the
  // room there is.
  if (inputs.size() != outputs.size() || !AllFinite(inputs)) return BadValue;
  std::ranges::transform(inputs, outputs.begin(), course);
  return Done;
}

int MavelDGCGetDotGainValue(const ResourcePtr& curve, double input, double* output) {
  return output ? MavelDGCGetDotGainTableAdvanced(curve, {&input, 1}, {output, 1}) : int{NoCurve};
}

int MavelDGCGetBumpParams(const ResourcePtr& curve, double* joint) {
  const auto data = DotGainOf(curve);
  // The joint is the course's output at the end of the left bump range. Combiners have no such
  // range and are turned away, though they can be sampled.
  return data ? MavelDGCGetDotGainValue(curve, data->leftBumpRange, joint) : int{NoCurve};
}
