/*
 * Makes a process of just the CMYK inks out of a press that may have more. MakeOfCmyk leaves ink
 * processes to the factory. For others it takes over measured data that already form one complete
 * series with black as primary, and otherwise has Sample compute a regular grid through the
 * press's own ToXYZ.
 */
#include "measured/tprocnandk.h"

#include "library/tlibrary.h"
#include "process/tprocfac.h"

namespace {

// What the press prints on a regular grid of these inks, as Lab.
std::shared_ptr<TProcFileData> Sample(TProc& press, const TProc::CmykInks& cmyk, const ProcHeader& ofCmyk) {
  // Gives steps of 0.1 from 1 down to 0. A full grid over four inks has 11^4 = 14,641 patches, and
  // a twelfth level would add 6,095.
  constexpr int kLevels = 11;  // within 0.1 of an offset press on average
  std::vector<double> levels;
  for (int i = 0; i < kLevels; ++i) levels.push_back(1 - i / (kLevels - 1.0));
  TProcDataStructure::Series series{TProcNAndK::MakeKeys(cmyk.size(), ofCmyk.kInk), {}};
  for (const double level : levels) series.levels.push_back({level, levels});
  auto grid = TProcDataStructure::Make(cmyk.size(), {std::move(series)});
  if (!grid) return nullptr;

  // Patches and count are taken here because the grid is moved into the layout below.
  const std::vector<double> patches = grid->GeneratePatches();
  const std::size_t inks = press.GetNrInks(), count = grid->CountPatches();
  // Inks outside cmyk keep the 1 and stay unprinted. On a press of six inks, place 2 * 4 + 3 = 11
  // of the patches goes to 2 * 6 + cmyk[3] of the device values.
  std::vector<double> device(count * inks, 1.0), xyz(3 * count);
  for (std::size_t i = 0; i < count; ++i)
    for (std::size_t ink = 0; ink < cmyk.size(); ++ink)
      device[i * inks + cmyk[ink]] = patches[i * cmyk.size() + ink];
  if (press.ToXYZ(device, xyz, {}) != 0) return nullptr;

  TProcFileData::Layout layout{
      .grid = std::move(*grid), .inks = {}, .kInk = ofCmyk.kInk, .colours = TProcFileData::Colours::XYZ};
  for (const auto& [name, group] : ofCmyk.inks) layout.inks.emplace_back(group, name);
  auto data = std::make_shared<TProcFileData>(press.GetLibrary(), std::move(layout));
  const auto& [geometry, observer, illuminant] = data->GetConditions();
  // Runs backwards because the last patch serves as the white, which is thus set before the other
  // patches are stored.
  for (std::size_t i = count; i-- > 0;) {
    const std::span colour = std::span(xyz).subspan(3 * i, 3);
    const TXYZMeasurement measurement(colour[0], colour[1], colour[2], *geometry, *illuminant, *observer,
                                      std::span(patches).subspan(i * cmyk.size(), cmyk.size()));
    data->SetMeasurement(static_cast<int>(i), {}, measurement);
    if (i + 1 == count) data->SetWhite(measurement);
  }
  return data;
}

}  // namespace

std::shared_ptr<TProc> TProcNAndK::Clone() {
  Load();
  return std::make_shared<TProcNAndK>(*this);
}

// Four inks with black at 3 get 1, 2, 3 and kPrimary; with black at 0 they get kPrimary, 1, 2 and
// 3.
std::vector<int> TProcNAndK::MakeKeys(int inks, int black) {
  std::vector<int> keys;
  for (int ink = 0, next = 1; ink < inks; ++ink)
    keys.push_back(ink == black ? int{TProcDataStructure::kPrimary} : next++);
  return keys;
}

std::shared_ptr<TProc> TProcNAndK::MakeOfCmyk(const std::shared_ptr<TProc>& press) {
  const auto factory = press->GetLibrary()->GetProcFac();
  const auto cmyk = press->GetCmykInks();
  if (!factory || press->GetNrInks() < std::ssize(cmyk)) return nullptr;
  if (press->IsInkProc()) return factory->MakeProc(press->GetName(), cmyk);
  ProcHeader ofCmyk = SelectInks(press->GetHeader(), cmyk);
  ofCmyk.inkIds.clear();

  // A press that is no TProcData, or has no data, leaves data null and is sampled below.
  const auto measured = std::dynamic_pointer_cast<TProcData>(press);
  const auto all = measured ? measured->GetData() : nullptr;
  auto data = all ? all->Select(cmyk, true) : nullptr;
  const bool isOneSeries = data && data->IsComplete() && data->GetStructure().GetSeries().size() == 1 &&
                           data->GetStructure().GetPrimaryInk(0) == ofCmyk.kInk;
  if (!isOneSeries) data = Sample(*press, cmyk, ofCmyk);
  if (!data) return nullptr;
  const auto made = std::make_shared<TProcNAndK>(std::move(ofCmyk), std::move(data));
  made->SetName(factory->MakeUniqueName());
  return made;
}
