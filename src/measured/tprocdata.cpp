/*
 * Prints and separates colours by measured patches. GetData loads the measurements on demand;
 * copies of a press share them until Edit makes a separate set. Conversions go in two stages:
 * InitToXYZ prepares a Light for an illuminant and observer, and InitFromXYZ adds ink finders and,
 * where needed, amounts of black. The const conversions then look these up, and fail when the
 * light is missing. ForgetColours drops what was derived, so it has to follow a change of the
 * measurements.
 */
#include "measured/tprocdata.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <sstream>

#include "colourdb/tcolorrep.h"
#include "ink/backgrcorr.h"
#include "library/tlibrary.h"
#include "platform/colour/illuminantandobserver.h"
#include "platform/files/files.h"
#include "platform/parallel/parallel_for.h"
#include "platform/streams/field_stream.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "process/gamut_surface.h"

namespace {

constexpr std::string_view kSource = "tproc_data";

// The data, not the header passed in, tells whether the chart is complete and spectral. What ties
// the header to a database entry, a file or a profile is cleared, so the new press starts without
// them.
ProcHeader MakeHeader(ProcHeader header, const TProcFileData& data) {
  header.isComplete = data.IsComplete();
  header.isSpectral = data.IsSpectral();
  if (header.isSpectral) header.illum.clear();
  header.registration = nullptr;
  header.isInDatabase = false;
  header.sourcePath.clear();
  header.profile.clear();
  return header;
}

}  // namespace

TProcData::TProcData(std::shared_ptr<TLibrary> library, ProcHeader header, const Section& section)
    : TProc(std::move(library), std::move(header)), section_(section) {
  header_.subtype = section.subtype;
}

TProcData::TProcData(ProcHeader header, std::shared_ptr<TProcFileData> data, const Section& section)
    : TProcData(data->GetLibrary(), MakeHeader(std::move(header), *data), section) {
  data_ = std::move(data);
  SetLoaded();
}

// Shares the measurements, which Edit copies when either press changes them. Lights, ink finders
// and amounts of black are not taken over, so the copy has to prepare its own.
TProcData::TProcData(const TProcData& source)
    : TProc(source), section_(source.section_), data_(source.data_) {
  if (source.IsLoaded()) SetLoaded();
}

// ---- measurements ----

TProcData::Data TProcData::GetData() {
  // Callers keep the returned pointer while they work: it holds the measurements even if the press
  // drops or replaces its own.
  if (Load() == 0) return data_;
  error_mess_fl("TProcData::LoadError : Can not recover TProcData " + GetName() + " from measured data.",
                kSource);
  return nullptr;
}

TProcFileData* TProcData::Edit() {
  if (!GetData()) return nullptr;
  // Whoever else holds the data, such as a copied press, goes on seeing the old state. The pointer
  // that GetData returned above is gone by now and doesn't count. Callers report their edit
  // afterwards with Changed or NotesChanged.
  if (data_.use_count() > 1) data_ = std::make_shared<TProcFileData>(*data_);
  return data_.get();
}

void TProcData::Changed() {
  // Comes first: it also calls TProc::FreeLoadedData, while the measurements themselves stay in
  // memory and the press must go on counting as loaded.
  ForgetColours();
  SetLoaded();
  NotesChanged();
}

// Notes don't alter the colours, so what was prepared for conversions stays.
void TProcData::NotesChanged() {
  hasUnsavedData_ = true;
  Touch();
}

void TProcData::ForgetColours() {
  gridSize_ = 0;
  lights_.Clear();
  blackAmounts_.Clear();
  inkFinders_.Clear();
  TProc::FreeLoadedData();
}

void TProcData::FreeLoadedData() {
  ForgetColours();
  isDone_.clear();
  data_.reset();
  hasUnsavedData_ = false;
}

void TProcData::GetHeaderRecord(TQor::ProcInfo& info) const {
  TProc::GetHeaderRecord(info);
  if (!data_) return;
  info.device = data_->GetInfo().device;
  info.user_info = data_->GetInfo().user_info;
  info.observer = data_->GetConditions().observer->GetName();
}

const char* TProcData::GetSpectrophotometerName() const {
  return data_ ? data_->GetInfo().spectrophotometer.c_str() : nullptr;
}

const char* TProcData::GetGeometryName() const {
  return data_ ? data_->GetConditions().geometry->GetName().c_str() : nullptr;
}

const char* TProcData::GetChartName() const { return data_ ? data_->GetInfo().chartname.c_str() : nullptr; }

int TProcData::SetSpectrophotometerName(std::string_view name) {
  return SetOnce(&TQor::ProcInfo::spectrophotometer, &TProcFileData::SetSpectrophotometerName, name);
}

int TProcData::SetChartName(std::string_view name) {
  return SetOnce(&TQor::ProcInfo::chartname, &TProcFileData::SetChartName, name);
}

int TProcData::SetOnce(std::string TQor::ProcInfo::*text, void (TProcFileData::*set)(std::string_view),
                       std::string_view name) {
  if (!GetData()) return 0;
  // Tested before Edit, so that a refused name causes no copy. Answers: 0 without data, -1 when
  // there is a text already, 1 when it was set.
  if (!(data_->GetInfo().*text).empty()) return -1;
  (Edit()->*set)(name);
  NotesChanged();
  return 1;
}

void TProcData::SetProofer(std::string_view name) {
  TProc::SetProofer(name);
  if (name.empty() || !data_) return;
  Edit()->SetProoferName(name);
  NotesChanged();
}

// Inks may have other names in the press than in its measurements; the position links the two. An
// ink the press doesn't have goes through unchanged. The data must be loaded, as both callers see
// to.
TQor::InkInfo TProcData::NameWhenMeasured(const TQor::InkInfo& ink) const {
  const auto inks = GetInkInfo();
  const auto found = std::ranges::find(inks, ink);
  return found == inks.end() ? ink : data_->GetInks()[found - inks.begin()];
}

std::pair<double, double> TProcData::GetBump(const TQor::InkInfo& ink) {
  const Data data = GetData();
  return data ? data->GetBump(NameWhenMeasured(ink)) : std::pair(1.0, 1.0);
}

bool TProcData::SetBump(const TQor::InkInfo& ink, double cutoff) {
  TProcFileData* const data = Edit();
  if (!data || !data->SetBump(NameWhenMeasured(ink), cutoff)) return false;
  NotesChanged();
  return true;
}

std::vector<std::vector<double>> TProcData::DoGetGridCombinations() {
  const Data data = GetData();
  return data ? data->GetInkLevels() : std::vector<std::vector<double>>();
}

std::shared_ptr<TCOLOR> TProcData::GetBackgroundColour() {
  if (background_ || !IsSpectral()) return TProc::GetBackgroundColour();
  const Data data = GetData();
  return data && data->GetWhite() ? cdb_color_new_from_measurement(GetLibrary(), *data->GetWhite()) : nullptr;
}

// ---- files and streams ----

int TProcData::DoLoad() {
  const FoundFile file = GetLibrary()->SearchFile(GetDefaultSubFolder(), GetName(), *GetFileExtension(),
                                                  FileName::encoded, ReportMissing::no);
  auto content = file.status == 0 ? ReadFile(file.path) : std::nullopt;
  if (!content) {
    error_mess_fl("TProcData::Load : Unable to open file " + Ostrel::ToUTF8String(file.path), kSource);
    return -1;
  }
  std::istringstream in(*std::move(content));
  return ReadSection(in, {}, section_, [this](std::istream& data) { ReadData(data); }) ? 0 : -1;
}

bool TProcData::ReadData(std::istream& in) {
  auto data = TProcFileData::FromBinaryStream(GetLibrary(), in);
  // Keeps just the inks of the file that this press uses. If their number still differs, the
  // failure is reported through the stream, and data_ stays as it was.
  if (data && !GetInksInFile().empty()) data = data->Select(GetInksInFile(), false);
  if (data && data->GetNrOfInks() == GetNrInks())
    data_ = std::move(data);
  else
    BadInputOn(in);
  return in.good();
}

std::istream& TProcData::FromBinaryStream(std::istream& in, const Progress& progress) {
  if (ReadSection(in, progress, section_, [this](std::istream& data) { ReadData(data); })) {
    header_.isComplete = data_->IsComplete();
    header_.isSpectral = data_->IsSpectral();
  }
  return in;
}

std::ostream& TProcData::ForBinaryStream(std::ostream& out, StreamFor purpose) {
  if (!GetData()) return BadOutputOn(out);
  using Notes = TProcFileData::Notes;
  return WriteSection(out, purpose, section_, [&](std::ostream& data) {
    // Notes have no part in a hash, so presses that differ in these alone agree in this section.
    data_->ForBinaryStream(data, purpose == StreamFor::Hash ? Notes::leftOut : Notes::written);
  });
}

// The library is told that the chart is complete when the file has it, and no earlier.
int TProcData::Save(std::string_view name, bool overwrite, const Progress& progress) {
  if (!GetData()) return -1;
  if (progress) return TProc::Save(name, overwrite, progress);  // which comes back without it
  const auto loading = GetLibrary()->LockLoading();
  const bool wasComplete = std::exchange(header_.isComplete, data_->IsComplete());
  const int result = TProc::Save(name, overwrite);
  // A press saved under another name, or with a background, still counts as unsaved, and its
  // header gets the old flag back.
  const bool isSaved = result == 0 && !background_ && EqualsCi(name, GetName());
  if (isSaved)
    hasUnsavedData_ = false;
  else
    header_.isComplete = wasComplete;
  return result;
}

// ---- device values to XYZ ----

const TProcData::Light* TProcData::FindLight(const TIlluminant* illuminant, const TObserver* observer) const {
  if (!illuminant) illuminant = GetLibrary()->GetDefaultIlluminant();
  if (!observer) observer = GetLibrary()->GetDefaultObserver();
  return lights_.Find([&](const Light& light) {
    return light.paper->illuminant == illuminant && light.paper->observer == *observer;
  });
}

bool TProcData::IsToXYZInitialised(const ToXYZPar& par) const {
  return IsLoaded() && FindLight(par.illuminant, par.observer);
}

int TProcData::InitToXYZ(const ToXYZPar& par) {
  const Data data = GetData();
  if (!data || !data->IsComplete()) return -1;
  if (FindLight(par.illuminant, par.observer)) return 0;
  const WhiteInfo* const paper = GetWhiteInfo(par.illuminant, par.observer);
  if (!paper || paper->lab.GetError() != 0) return -1;
  // There are two whites: paper->white is that of the measurements, and ground is what shows with
  // a background. Patches are kept relative to the paper and set on the ground in the end.
  std::array<double, 3> ground = paper->white;
  if (background_) {
    const auto correction = MakeBackgrCorr(*this, *background_, paper->illuminant, &paper->observer);
    if (!correction) return -1;
    correction->Correct(ground);
  }
  constexpr int kTogether = 500;
  std::vector<double> labs(3 * data->GetNrOfSamples());
  const int result = TQor::ParallelFor(
      [&](int first, int end) {
        for (int patch = first; patch < end; ++patch) {
          // Each patch writes its own three numbers, so the ranges that run side by side don't
          // touch. The XYZ is turned to Lab in place.
          const auto lab = std::span(labs).subspan(3 * patch).first<3>();
          if (data->GetMeasurement(patch)->GetXYZ(*paper->illuminant, paper->observer, lab) != 0) return -1;
          paper->lab.XYZToLab(lab, lab);
        }
        return 0;
      },
      data->GetNrOfSamples(), kTogether);
  if (result != 0) return -1;
  if (gridSize_ == 0) {
    gridSize_ = GetMeasuredGridSize();
    PrepareColours();
  }
  // The lowest X, Y and Z among the patches, each for itself, starting from a bound taken from the
  // white. This has to come before the labs are moved away below.
  std::array<double, 3> surface;
  std::ranges::transform(paper->white, surface.begin(), GetMostOfSurface);
  for (auto lab = labs.begin(); lab != labs.end(); lab += 3) {
    std::array<double, 3> xyz;
    paper->lab.LabToXYZ({lab, 3}, xyz);
    for (int i = 0; i < 3; ++i) surface[i] = std::min(surface[i], xyz[i]);
  }
  lights_.Add({paper, TLabSpace(ground), PatchColours(data->GetStructure(), std::move(labs)), surface},
              [](const Light&) { return false; });
  return 0;
}

const TProcData::Light* TProcData::PrintOnPaper(std::span<const double> device, std::span<double> labs,
                                                const ToXYZPar& par) const {
  // Null means that no light was prepared for these conditions; labs is left untouched then. The
  // results are Lab relative to the paper.
  const Light* const light = FindLight(par.illuminant, par.observer);
  const std::size_t inks = GetNrInks();
  for (std::size_t i = 0; light && i < labs.size() / 3; ++i)
    ToLabOnPaper(*light, device.subspan(i * inks, inks), labs.subspan(3 * i).first<3>());
  return light;
}

bool TProcData::DoToLabArray(std::span<const double> device, std::span<double> labs,
                             const ToXYZPar& par) const {
  // These Labs are relative to the paper, which is not the ground when there is a background.
  return !background_ && PrintOnPaper(device, labs, par);
}

int TProcData::DoToXYZArray(std::span<const double> device, std::span<double> xyz,
                            const ToXYZPar& par) const {
  const Light* const light = PrintOnPaper(device, xyz, par);
  if (light) light->ground.LabToXYZ(xyz, xyz);
  return light ? 0 : -1;
}

int TProcData::DoToXYZ(std::span<const double> device, ColorOut xyz, const ToXYZPar& par) const {
  return DoToXYZArray(device, xyz, par);
}

int TProcData::DoToXYZVariant(std::span<const double> device, ColorOut xyz, const ToXYZPar& par) const {
  const Light* const light = PrintOnPaper(device, xyz, par);
  // Uses the white of the paper, where DoToXYZArray uses the ground, so the correction for a
  // background has no effect here.
  if (light) light->paper->lab.LabToXYZ(xyz, xyz);
  return light ? 0 : -1;
}

// The lightest patch of the first series, unless that has ink on it.
int TProcData::PaperWhiteToXYZ(const TIlluminant* illuminant, const TObserver* observer, ColorOut xyz) {
  const Data data = GetData();
  if (!data) return -1;
  const TProcDataStructure& chart = data->GetStructure();
  const auto& [primary, secondary] = chart.GetSeries()[0].levels.front();
  // A patch with 1 for all its inks is paper. If the lightest has ink, the separately measured
  // white is taken, or that patch all the same when there is no such white.
  const bool hasPaper = primary == 1 && (secondary.empty() || secondary.front() == 1);
  const TOneMeasurement* const paper = hasPaper || !data->GetWhite()
                                           ? data->GetMeasurement(chart.GetSeriesEnd(0) - 1)
                                           : data->GetWhite().get();
  if (!illuminant) illuminant = GetLibrary()->GetDefaultIlluminant();
  if (!observer) observer = GetLibrary()->GetDefaultObserver();
  return paper ? paper->GetXYZ(*illuminant, *observer, xyz) : -1;
}

std::optional<int> TProcData::GetGamutData(std::vector<double>* vertices, const TIlluminant* illuminant,
                                           bool firstFourOnly, const std::vector<bool>& inkMask) {
  constexpr int kMostInks = 7;
  const int inks = GetNrInks();
  const bool hasSurface = inks == 3 || (inks <= kMostInks && HasCmykBlack());
  if (!hasSurface || PrepareToXYZ({.illuminant = illuminant}) != 0) return std::nullopt;
  const auto holdsFirstFour = [cmyk = GetCmykInks()](const TProcDataStructure::Series& series) {
    return std::ranges::all_of(cmyk,
                               [&](int ink) { return series.keys[ink] >= TProcDataStructure::kPrimary; });
  };
  if (firstFourOnly &&
      (!IsMCProc() || inks == 3 || std::ranges::none_of(data_->GetStructure().GetSeries(), holdsFirstFour)))
    return std::nullopt;
  // Where all inks never printed together, nobody knows what they print.
  const bool knowsAll = data_->GetStructure().FindAllInkSeries() >= 0;
  // gridSize_ counts steps: levels a tenth apart make 10 steps and 11 points.
  auto surface = MakeGamutSurface(*this, gridSize_ + 1, knowsAll ? DarkEnd::fans : DarkEnd::fansOfFirstFour,
                                  firstFourOnly ? KeepToCmyk({}).mask : inkMask);
  surface.RemoveUnknown(*this);
  return surface.ToLab(*this, {.illuminant = illuminant}, vertices);
}

std::unique_ptr<TOneMeasurement> TProcData::ToMeasurement(std::span<const double> device, bool spectral) {
  if (!IsSpectral()) return TProc::ToMeasurement(device, spectral);
  std::array<double, 3> xyz;
  if (ToXYZOneInit(device, xyz, {}) != 0) return nullptr;
  const TProcDataStructure& grid = data_->GetStructure();
  const auto corners = grid.GetInterpolationCorners(device);
  // Beyond the lightest patch there is none of the colour.
  if (corners.size() == 1 && !background_ && grid.FindPatch(grid.FindSeries(device), device) >= 0)
    return data_->GetMeasurement(corners[0].patch)->Copy();

  std::vector<double> mixed = corners.empty() ? MixSpectrum(device) : std::vector<double>(TSpectrum::kCount);
  if (mixed.empty()) return nullptr;
  for (const auto& [patch, weight] : corners)
    for (int i = 0; i < TSpectrum::kCount; ++i)
      mixed[i] += weight * data_->GetMeasurement(patch)->GetUniformSpectrum()[i];
  constexpr double kDarkest = 1e-5;
  for (double& value : mixed) value = std::max(value, kDarkest);
  const TIlluminantAndObserver light(*GetLibrary()->GetDefaultIlluminant(),
                                     *GetLibrary()->GetDefaultObserver());
  const std::span<double, TSpectrum::kCount> spectrum(mixed);
  light.CalculateMatchingSpectrum(xyz, spectrum, spectrum);
  return std::make_unique<TReflectionSpectrum>(TSpectrum(spectrum), *GetLibrary()->GetDefaultGeometry(),
                                               device);
}

// ---- XYZ to device values ----

// The levels of the first series, at the least distance between two of them.
int TProcData::GetMeasuredGridSize() const {
  constexpr double kMostLevels = 18;  // the inks found are refined anyway
  double step = 1;
  const auto compare = [&](const auto& levels, const auto& valueOf) {
    for (std::size_t i = 1; i < levels.size(); ++i)
      step = std::min(step, valueOf(levels[i - 1]) - valueOf(levels[i]));
  };
  const auto& series = data_->GetStructure().GetSeries()[0];
  compare(series.levels, [](const auto& level) { return level.primary; });
  for (const auto& level : series.levels) compare(level.secondary, [](double value) { return value; });
  // Levels of 1, 0.9, 0.7, 0.4 and 0 have a least step of 0.1 and make 10; a step of 0.05 would
  // make 20 and is held to 18. The step starts at 1, so the result is at least 1.
  return static_cast<int>(std::lround(std::min(1 / step, kMostLevels)));
}

InkFinders::Condition TProcData::GetGrid(const FromXYZPar& par) const {
  // Find, Make and Convert all get their condition from here, so that they agree on the same grid.
  // It is never coarser than the measured one.
  const int levels = std::max(GetGridSizeForResolution(par.resolution), gridSize_);
  return {*this, par.illuminant, par.observer, levels, par};
}

bool TProcData::IsFromXYZInitialised(const FromXYZPar& par) const {
  return IsToXYZInitialised({.illuminant = par.illuminant, .observer = par.observer}) &&
         inkFinders_.Find(GetGrid(par)) && (!NeedsBlackAmount(par) || FindBlackAmounts(par));
}

int TProcData::InitFromXYZ(const FromXYZPar& par) {
  // Has to be first: InitBlackTable uses the light it looks up without asking whether there is
  // one.
  if (InitToXYZ({.illuminant = par.illuminant, .observer = par.observer}) != 0) return -1;
  if (!inkFinders_.Make(*this, GetGrid(par))) return -1;
  return !NeedsBlackAmount(par) || FindBlackAmounts(par) || InitBlackTable(par) ? 0 : -1;
}

int TProcData::DoFromXYZ(ColorIn xyz, std::span<double> device, double& quality,
                         const FromXYZPar& par) const {
  if (!NeedsBlackAmount(par)) return inkFinders_.Convert(*this, GetGrid(par), xyz, device, quality, par);
  const BlackAmounts* const amounts = FindBlackAmounts(par);
  if (!amounts) return -1;
  // The amount belongs to this one colour, so it goes into a local map and the caller's stays as
  // it is. withBlack points to that map and must not outlive this call.
  TMap map = par.map ? *par.map : amounts->map;
  map.blackValue = GetBlackAmount(*amounts, xyz);
  FromXYZPar withBlack = par;
  withBlack.map = &map;
  return inkFinders_.Convert(*this, GetGrid(withBlack), xyz, device, quality, withBlack);
}

// ---- how much black ----

bool TProcData::NeedsBlackAmount(const FromXYZPar& par) const {
  // The amounts are for four inks with a black. A caller who sets a black value, or rules black
  // out with a floor of 1, has decided already.
  return GetNrInks() == 4 && GetKInk() >= 0 &&
         !(par.map && (par.map->blackValue || par.map->blackFloor >= 1));
}

const TProcData::BlackAmounts* TProcData::FindBlackAmounts(const FromXYZPar& par) const {
  const Light* const light = FindLight(par.illuminant, par.observer);
  return light
             ? blackAmounts_.Find([&](const BlackAmounts& amounts) { return amounts.paper == light->paper; })
             : nullptr;
}

bool TProcData::InitBlackTable(const FromXYZPar& par) {
  // Finds two things by printing: how much black a grey of some lightness gets, from a ramp of
  // black, and how much chroma the other inks reach at three hues. GetBlackAmount combines them.
  constexpr int kSteps = 25, kInks = 4;
  const WhiteInfo* const paper = FindLight(par.illuminant, par.observer)->paper;
  const ToXYZPar toXYZ{.illuminant = par.illuminant, .observer = par.observer};
  const auto print = [&](const std::array<double, kInks>& device) {
    std::array<double, 3> lhc;
    DoToXYZ(device, lhc, toXYZ);
    paper->lab.XYZToLHC(lhc, lhc);
    return lhc;
  };

  BlackAmounts amounts{paper, {}, {}, {}, {}};
  amounts.map = MakeConversionMap(TQor::RenderingIntent::Absolute, TQor::GamutMapping::OfProcess,
                                  TQor::BlackGeneration::None);
  // Light greys are printed without black, which begins slowly.
  const auto amountAt = [](int step) {
    if (step < 3) return 1.0;
    // Steps 0 to 3 give 1. Step 5 gives 0.84 and step 6 gives 0.76, then step 7 joins the straight
    // line at 0.72, which ends with 0 at step 25.
    return step < 7 ? 1 - (step - 3) / 3.0 * 0.24 : 1 - step / static_cast<double>(kSteps);
  };
  std::array<double, kInks> device;
  device.fill(0.99);
  double darkest = 1e9;
  for (int step = 0; step <= kSteps; ++step) {
    device[GetKInk()] = 1 - step / static_cast<double>(kSteps);
    // A noisy ramp may get lighter on its way.
    const double lightness = print(device)[0];
    if (lightness < darkest) amounts.ofLightness.insert(darkest = lightness, amountAt(step));
  }
  // Colours darker than the ramp thus still find an amount, up to full black at lightness 0.
  amounts.ofLightness.insert(0, 0);

  std::vector<std::array<double, 2>> secondaries;  // hue and chroma
  for (int ink = 0; ink < kInks; ++ink) {
    if (ink == GetKInk()) continue;
    device.fill(0);
    device[GetKInk()] = 1;
    // Two inks are solid and the third is nearly absent, which gives a strong colour of the two.
    // Its chroma is stored for each unit of darkness: 60 at lightness 40 makes 1.
    device[ink] = 0.8;
    const auto [lightness, hue, chroma] = print(device);
    secondaries.push_back({hue, lightness < 100 ? chroma / (100 - lightness) : 0});
  }
  std::ranges::sort(secondaries, std::greater());
  for (int i = 0; i < 4; ++i) {
    // The fourth entry repeats the first a full turn lower and closes the circle: 5, 3, 1 is
    // followed by about -1.28.
    amounts.hues[i] = secondaries[i % 3][0] - (i == 3 ? 2 * std::numbers::pi : 0);
    amounts.chromas[i] = secondaries[i % 3][1];
  }
  blackAmounts_.Add(std::move(amounts), [](const BlackAmounts&) { return false; });
  return true;
}

// Greys get what the lightness tells, and pure colours none.
double TProcData::GetBlackAmount(const BlackAmounts& amounts, ColorIn xyz) {
  const auto& [paper, ofLightness, hues, chromas, map] = amounts;
  std::array<double, 3> lhc;
  paper->lab.XYZToLHC(xyz, lhc);
  // A hue beyond the first goes down a turn into the last sector: with hues 5, 3, 1 and -1.28, hue
  // 6 becomes about -0.28.
  const double lightness = lhc[0], hue = lhc[1] > hues[0] ? lhc[1] - 2 * std::numbers::pi : lhc[1];
  // With the same hues, hue 2 passes 3 and stops before 1, so it is in sector 1 with a share of
  // 0.5.
  int sector = 0;
  while (sector < 2 && hues[sector + 1] >= hue) ++sector;
  const double width = hues[sector] - hues[sector + 1];
  const double share = width > 0 ? (hue - hues[sector + 1]) / width : 0;
  const double most = std::lerp(chromas[sector + 1], chromas[sector], share) * (100 - lightness);
  // Also true for NaN. No chroma is to be had at this lightness, for example at 100, so there is
  // no black.
  if (!(most > 0)) return 1;
  const double wanted = ofLightness.inter(lightness).value_or(1);
  // At half of the most chroma a wanted 0.4 becomes 0.7; at the most or beyond it becomes 1, which
  // is no black.
  return std::clamp(std::lerp(wanted, 1.0, std::min(lhc[2] / most, 1.0)), 0.0, 1.0);
}
