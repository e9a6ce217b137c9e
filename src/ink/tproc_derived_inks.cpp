
/*
 * Derives measured inks from a process by printing each of its inks alone at a series of levels.
 * DoToInks lays these prints out as one flat list of device values, GetSpectralColours answers
 * with a colour for each in the same order, and DoToInks cuts the colours up again by ink. Where
 * the process depends on the illuminant, MatchSpectra finds spectra for its XYZ values with the
 * help of a reference process. An empty list means failure at each of these steps.
 */
#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "platform/colour/illuminantandobserver.h"
#include "platform/text/messages.h"
#include "process/tproc.h"
#include "process/tprocfac.h"

namespace {

// Its inks stand for those of processes that know colours, but no spectra.
constexpr std::string_view kReferenceProcess = "CMYKOGV_ClassicColors";

// A spectrum for each of these XYZ, as like as can be to what the reference prints for it.
std::vector<ColourHandle> MatchSpectra(const std::shared_ptr<TLibrary>& library,
                                       std::span<const double> xyz) {
  const auto factory = library->GetProcFac();
  const auto reference = factory ? TProcFac::AddProcReference(factory->FindProc(kReferenceProcess)) : nullptr;
  if (!reference) return {};
  const std::size_t inks = reference->GetNrInks();
  // Three XYZ values make one colour: 30 of them are 10 colours, which take 40 device values if
  // the reference has 4 inks.
  std::vector<double> device(xyz.size() / 3 * inks);
  const TMap map = reference->MakeConversionMap(TQor::RenderingIntent::Absolute,
                                                TQor::GamutMapping::OfProcess, TQor::BlackGeneration::None);
  const TProc::FromXYZPar par{.map = &map, .resolution = TQor::Resolution{2}, .prefersProfileTable = true};
  if (reference->FromXYZ(xyz, device, {}, par) != 0) return {};

  const TIlluminantAndObserver light(*library->GetDefaultIlluminant(), *library->GetDefaultObserver());
  std::vector<ColourHandle> colours;
  for (std::size_t i = 0; i < xyz.size() / 3; ++i) {
    const auto printed = reference->ToMeasurement(std::span(device).subspan(i * inks, inks), true);
    // One colour without a spectrum gives up the whole list, since callers match colours to device
    // values by position alone.
    if (!printed || printed->GetUniformSpectrum().empty()) return {};
    Spectrum spectrum;
    light.CalculateMatchingSpectrum(xyz.subspan(3 * i).first<3>(),
                                    printed->GetUniformSpectrum().first<TSpectrum::kCount>(), spectrum);
    colours.push_back(cdbi_color_new(library, spectrum, "spec"));
  }
  return colours;
}

}  // namespace

std::vector<InkHandle> TProc::ToInks() {
  const auto lock = GetLibrary()->LockLoading();
  if (IsIlluminantIndependent()) return DoToInks();
  // The lock above also covers this member. A failed attempt leaves it empty, so the next call
  // tries again.
  if (derivedInks_.empty()) derivedInks_ = DoToInks();
  return derivedInks_;
}

// Expects whole rows of device values, one value for each ink, and at least one ink.
std::vector<ColourHandle> TProc::GetSpectralColours(std::span<const double> device) {
  const std::size_t inks = GetNrInks();
  if (!IsIlluminantIndependent()) {
    std::vector<double> xyz(device.size() / inks * 3);
    return ToXYZ(device, xyz, {}) == 0 ? MatchSpectra(GetLibrary(), xyz) : std::vector<ColourHandle>();
  }
  std::vector<ColourHandle> colours;
  for (; !device.empty(); device = device.subspan(inks)) {
    const auto measured = ToMeasurement(device.first(inks), true);
    if (!measured) return {};
    colours.push_back(cdb_color_new_from_measurement(GetLibrary(), *measured));
  }
  return colours;
}

std::vector<InkHandle> TProc::DoToInks() {
  // GetSpectralColours divides by the number of inks and moves on by it, so zero must not get
  // there.
  if (GetNrInks() == 0) return {};
  const auto fail = [] {
    error_mess_fl("TProc::DoToInks : Error creating printing technique for process colors!");
    return std::vector<InkHandle>();
  };
  const auto levels = DoGetGridCombinations();
  std::vector<double> device;
  for (std::size_t ink = 0; ink < levels.size(); ++ink)
    for (const double level : levels[ink]) {
      // Adds a row without any ink, then sets the one ink in it. For the second of four inks at
      // level 0.5 the row is 1, 0.5, 1, 1.
      device.resize(device.size() + GetNrInks(), 1.0);
      device[device.size() - GetNrInks() + ink] = level;
    }
  const auto colours = GetSpectralColours(device);
  const auto database = GetLibrary()->GetInkDatabase();
  if (!database || colours.empty()) return fail();

  std::vector<InkHandle> inks;
  std::span<const ColourHandle> rest = colours;
  for (const auto& ofInk : levels) {
    std::vector<double> percentages;
    // Device values fall as ink rises: 1.0 is 0 percent, and 0.25 is 75 percent.
    for (const double level : ofInk) percentages.push_back(100 * (1 - level));
    // The colours lie ink after ink in the order of the levels, so those of this ink are always
    // the first of the rest.
    inks.push_back(database->AddMeasuredInkLW(TLooseInks::kBook, percentages, rest.first(ofInk.size())));
    // Inks made so far are dropped from the answer, which has either one for each ink of the
    // process or none.
    if (!inks.back()) return fail();
    rest = rest.subspan(ofInk.size());
  }
  return inks;
}
