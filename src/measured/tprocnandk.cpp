#include "measured/tprocnandk.h"

#include <array>

#include "library/tlibrary.h"
#include "process/tprocempty.h"
#include "process/tprocfac.h"

namespace {

constexpr std::array kFirstInks{0, 1, 2, 3};

// What the press prints on a regular grid of these inks, as Lab.
std::shared_ptr<TProcFileData> Sample(TProc& press, const TProc& ofFirstInks) {
  constexpr int kLevels = 11;  // within 0.1 of an offset press on average
  std::vector<double> levels;
  for (int i = 0; i < kLevels; ++i) levels.push_back(1 - i / (kLevels - 1.0));
  TProcDataStructure::Series series{TProcNAndK::MakeKeys(ofFirstInks), {}};
  for (const double level : levels) series.levels.push_back({level, levels});
  auto grid = TProcDataStructure::Make(kFirstInks.size(), {std::move(series)});
  if (!grid) return nullptr;

  const std::vector<double> patches = grid->GeneratePatches();
  const std::size_t inks = press.GetNrInks(), count = grid->CountPatches();
  std::vector<double> device(count * inks, 1.0), xyz(3 * count);
  for (std::size_t i = 0; i < count; ++i)
    std::copy_n(&patches[i * kFirstInks.size()], kFirstInks.size(), &device[i * inks]);
  if (press.ToXYZ(device, xyz, {}) != 0) return nullptr;

  TProcFileData::Layout layout{.grid = std::move(*grid),
                               .inks = {},
                               .kInk = ofFirstInks.GetKInk(),
                               .colours = TProcFileData::Colours::XYZ};
  for (const auto& [name, group] : ofFirstInks.GetHeader().inks) layout.inks.emplace_back(group, name);
  auto data = std::make_shared<TProcFileData>(press.GetLibrary(), std::move(layout));
  const auto& [geometry, observer, illuminant] = data->GetConditions();
  for (std::size_t i = count; i-- > 0;) {
    const std::span colour = std::span(xyz).subspan(3 * i, 3);
    const TXYZMeasurement measurement(colour[0], colour[1], colour[2], *geometry, *illuminant, *observer,
                                      std::span(patches).subspan(i * kFirstInks.size(), kFirstInks.size()));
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

std::vector<int> TProcNAndK::MakeKeys(const TProc& proc) {
  std::vector<int> keys;
  for (int ink = 0, next = 1; ink < proc.GetNrInks(); ++ink)
    keys.push_back(ink == proc.GetKInk() ? int{TProcDataStructure::kPrimary} : next++);
  return keys;
}

std::shared_ptr<TProc> TProcNAndK::MakeOfFirstInks(const std::shared_ptr<TProc>& press) {
  const auto factory = press->GetLibrary()->GetProcFac();
  if (!factory || press->GetNrInks() < std::ssize(kFirstInks)) return nullptr;
  if (press->IsInkProc()) return factory->MakeProc(press->GetName(), kFirstInks);
  TProcEmpty ofFirstInks(press->GetLibrary());
  ofFirstInks.CopyHeader(*press, kFirstInks);

  const auto measured = std::dynamic_pointer_cast<TProcData>(press);
  const auto all = measured ? measured->GetData() : nullptr;
  auto data = all ? all->Select(kFirstInks, true) : nullptr;
  const bool isOneSeries = data && data->IsComplete() && data->GetStructure().GetSeries().size() == 1 &&
                           data->GetStructure().GetPrimaryInk(0) == ofFirstInks.GetKInk();
  if (!isOneSeries) data = Sample(*press, ofFirstInks);
  if (!data) return nullptr;
  const auto made = std::make_shared<TProcNAndK>(ofFirstInks, std::move(data));
  made->SetName(factory->MakeUniqueName());
  return made;
}
