/*
 * Keeps the measuring of a chart in order, telling which entry comes next, taking in its colour
 * and handing the finished list back. Patches normally follow the data's own count, but while a
 * stored chart is measured again isDone_ decides instead. Both setters fetch the data through
 * Edit() before storing and call Changed() only once a measurement is accepted.
 */
#include <algorithm>

#include "measured/tprocdata.h"
#include "platform/colour/reflectance.h"

// Entry 0 is the paper, entry 1 the first patch.

int TProcData::GetNextSampleToMeasure() {
  const Data data = GetData();
  if (!data) return -1;
  // With every entry done this gives the size of isDone_, one past the last entry.
  if (!isDone_.empty()) return static_cast<int>(std::ranges::find(isDone_, false) - isDone_.begin());
  return data->GetWhite() ? data->GetCompletedPart(true) + 1 : 0;
}

void TProcData::GoOnAt(int entry) {
  // Cleared first, so that the next call counts what the data holds and not older marks.
  isDone_.clear();
  const int next = GetNextSampleToMeasure();
  if (next < 0) return;
  const int extended = data_->GetCompletedPart(true) - data_->GetCompletedPart(false);
  isDone_.resize(data_->GetNrOfSamples() - extended + 1);
  // A negative entry goes on where the data ends. With next 7 and entry 3, entries 0 to 2 count as
  // done and 3 comes next.
  const int done = std::min<int>(entry < 0 ? next : std::min(entry, next), std::ssize(isDone_));
  std::fill_n(isDone_.begin(), done, true);
}

namespace {

// Others give percents, which the paper shows at once. Vivid inks may shine in a part of the spectrum.
bool IsReflectance(const TOneMeasurement& measurement) {
  const auto spectrum = measurement.GetUniformSpectrum();
  constexpr std::size_t kHalf = 5;  // a tenth of that many
  return FindReflectanceOfWhite(spectrum, kHalf * spectrum.size()) == 1.0;
}

}  // namespace

int TProcData::DoMeasSetRef(const TOneMeasurement& measurement) {
  TProcFileData* const data = Edit();
  if (!data) return -1;
  if (!IsReflectance(measurement) || !data->SetWhite(measurement)) return 1;
  if (!isDone_.empty()) isDone_[0] = true;
  Changed();
  return 0;
}

int TProcData::DoMeasSetSamp(int entry, std::span<const double> device, const TOneMeasurement& measurement) {
  if (entry == 0) return DoMeasSetRef(measurement);
  TProcFileData* const data = entry > 0 ? Edit() : nullptr;
  if (!data) return -1;
  if (!IsReflectance(measurement) || !data->SetMeasurement(entry - 1, device, measurement)) return 1;
  // The bound also covers an empty isDone_, when no chart is being repeated.
  if (entry < std::ssize(isDone_)) isDone_[entry] = true;
  Changed();
  return 0;
}

bool TProcData::AllSamplesSet() {
  const Data data = GetData();
  return data && data->IsComplete() && std::ranges::count(isDone_, false) == 0;
}

std::optional<std::vector<double>> TProcData::GetSampleList() {
  if (!AllSamplesSet()) return std::nullopt;
  std::vector<double> list;
  const int entries = GetNextSampleToMeasure();
  for (int entry = 0; entry < entries; ++entry) {
    const auto device = GetMeasurementPart(entry)->GetCoord();
    list.insert(list.end(), device.begin(), device.end());
    // Pads short device values with 1.0, so with four inks entry n starts at 4n.
    list.resize((entry + 1) * GetNrInks(), 1.0);
  }
  return list;
}

const TOneMeasurement* TProcData::GetMeasurementPart(int entry) {
  const Data data = GetData();
  if (!data) return nullptr;
  return entry == 0 ? data->GetWhite().get() : data->GetMeasurement(entry - 1);
}
