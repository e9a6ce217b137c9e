#include "ink/tprocunified.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <ranges>

#include "ink/database/tinkdatabase.h"
#include "ink/overprint.h"
#include "ink/tbackground.h"
#include "ink/tprintingtechnique.h"
#include "library/tconfig.h"
#include "library/tlibrary.h"
#include "platform/colour/illuminantandobserver.h"
#include "platform/text/messages.h"

using TQor::OverprintModel;

namespace {

using XYZ = std::array<double, 3>;

ProcHeader MakeHeader(const TProcFac::Unified& request) {
  ProcHeader header = MakeHeaderOfKind("print");
  header.ucpr = 1;
  header.kInk = request.kInk;
  for (const InkHandle& ink : request.inks)
    header.inks.push_back(ink ? ProcHeader::Ink{ink->GetName(), ink->GetBookName()} : ProcHeader::Ink());
  return header;
}

std::shared_ptr<TProc> OnBackground(const std::shared_ptr<TProc>& proc,
                                    const std::shared_ptr<const TWFC>& background) {
  if (!proc || proc->IsOnBackground(background.get())) return proc;
  const auto processes = proc->GetLibrary()->GetProcFac();
  return processes ? processes->MakeProc(proc, background) : nullptr;
}

// What inks over each other look like in one light.
class ShownOverprint {
 public:
  ShownOverprint(const Overprint& overprint, const TIlluminantAndObserver& light)
      : printer_(overprint), light_(light) {}

  XYZ Print(const std::vector<double>& device) {
    Spectrum spectrum;
    XYZ xyz;
    printer_.Print(device, spectrum);
    light_.GetXYZ(spectrum, xyz);
    return xyz;
  }

 private:
  Overprint::Printer printer_;
  const TIlluminantAndObserver& light_;
};

// From what an overprint makes of process inks to what their process prints.
XYZ GetCorrection(ColorIn printed, const XYZ& overprinted) {
  XYZ correction;
  for (std::size_t k = 0; k < correction.size(); ++k)
    correction[k] = overprinted[k] > 0 ? printed[k] / overprinted[k] : 1;
  return correction;
}

}  // namespace

void HideInks(const std::map<int, double>& opacities, std::span<double> device) {
  for (const auto& [hiding, opacity] : opacities)
    for (double& value : device.first(device[hiding] < 1 ? hiding : 0))
      value = 1 - (1 - value) * (1 - (1 - device[hiding]) * opacity);
}

TProcUnified::TProcUnified(std::shared_ptr<TLibrary> library, TProcFac::Unified request)
    : TProc(std::move(library), MakeHeader(request)), request_(std::move(request)) {
  background_ = request_.background;
  request_.base = TProcFac::AddProcReference(OnBackground(request_.base, background_));
  if (!request_.base || request_.inks.empty() || std::ranges::count(request_.inks, nullptr)) {
    request_.base = nullptr;
    SetError(2);
    return;
  }
  const auto ofBase = request_.base->GetInkInfo();
  for (const TQor::InkInfo& ink : GetInkInfo()) {
    const auto found = std::ranges::find(ofBase, ink);
    inkFlags_.push_back(ink.IsEmpty() || found == ofBase.end() ? -1
                                                               : static_cast<int>(found - ofBase.begin()));
  }
  if (header_.kInk >= 0 && header_.kInk < GetNrInks()) header_.kInk = FindMainChannels(*this)[header_.kInk];
  if (!IsIlluminantIndependent() && request_.illuminant) SetIlluminant(request_.illuminant->GetName());
  SetLoaded();
}

// ---- inks ----

bool TProcUnified::IsIlluminantIndependent() {
  return request_.base && request_.base->IsIlluminantIndependent() &&
         std::ranges::all_of(request_.inks, &TInk::IsSpectralInk, &InkHandle::operator*) &&
         (!background_ || background_->background->GetInk()->IsSpectralInk());
}

std::shared_ptr<TCOLOR> TProcUnified::GetBackgroundColour() {
  return request_.base ? request_.base->GetBackgroundColour() : nullptr;
}

std::vector<std::vector<double>> TProcUnified::DoGetGridCombinations() {
  std::vector<std::vector<double>> levels(inkFlags_.size());
  const auto ofBase = request_.base ? request_.base->DoGetGridCombinations() : levels;
  for (std::size_t i = 0; i < levels.size(); ++i) {
    if (inkFlags_[i] >= 0)
      levels[i] = ofBase.at(inkFlags_[i]);
    else if (const auto measured = request_.inks[i]->GetRealInk())
      for (const auto& tint : std::views::reverse(measured->GetTints())) levels[i].push_back(tint.fraction);
  }
  return levels;
}

std::vector<int> TProcUnified::FindMainChannels(const TProc& proc) {
  std::vector<int> channels(proc.GetNrInks());
  std::iota(channels.begin(), channels.end(), 0);
  const auto* const unified = dynamic_cast<const TProcUnified*>(&proc);
  if (!unified) return channels;
  struct Main {
    int channel = -1, together = 0;
  };
  std::map<int, Main> mains;  // by the ink of the base process
  const auto& inks = unified->inkFlags_;
  for (auto first = inks.begin(), end = first; first != inks.end(); first = end) {
    end = std::find_if(first + 1, inks.end(), [&](int ink) { return ink < 0 || *first < 0; });
    const int together = static_cast<int>(end - first);
    for (auto ink = first; ink != end; ++ink)
      if (Main& main = mains[*ink]; together > main.together)
        main = {static_cast<int>(ink - inks.begin()), together};
  }
  for (int& channel : channels)
    if (inks[channel] >= 0) channel = mains[inks[channel]].channel;
  return channels;
}

std::map<int, double> TProcUnified::GetOpaqueSpotInks() const {
  constexpr double kTransparent = 0.02;
  std::map<int, double> opacities;
  for (std::size_t i = 0; i < inkFlags_.size(); ++i)
    if (const double opacity = request_.inks[i]->GetOpacity(); inkFlags_[i] < 0 && opacity > kTransparent)
      opacities[static_cast<int>(i)] = opacity;
  return opacities;
}

// ---- colours ----

int TProcUnified::InitFromXYZ(const FromXYZPar&) {
  error_mess_fl("\"" + GetName() +
                "\" prints spot inks together with a process. It tells their colours, but "
                "finds no inks for a colour.");
  return -1;
}

int TProcUnified::InitToXYZ(const ToXYZPar& par) {
  constexpr double kBlack = 0.0001;  // logarithms need some light
  if (GetErrorCode() != 0 || request_.base->PrepareToXYZ(par) != 0) return -1;
  if (isReady_) return 0;
  blendsXYZ_ = GetSetting(*GetLibrary(), Settings::kXYZBlend) >= 1;
  overprintsProcess_ = !blendsXYZ_ && request_.inkModel == OverprintModel::Classic &&
                       GetSetting(*GetLibrary(), Settings::kClassicProcess) >= 1;
  const auto printed = MakePrintedInks();
  if (!printed) return -1;
  const std::vector<InkHandle>& inks = *printed;
  const auto onOwnPaper = OnBackground(request_.base, nullptr);
  const auto paper = onOwnPaper ? TInkDatabase::FindPaper(*onOwnPaper) : std::nullopt;
  if (!paper) return -1;
  const auto technique =
      request_.inkModel == OverprintModel::Generic ? TPrintingTechnique::Make(inks) : nullptr;
  const auto printOn = [&](const ColourHandle& ground) {
    auto overprint =
        Overprint::Make(cdb_color_new_spectral(ground), inks, technique, Overprint::Ground::paper);
    return overprint && overprint->IsSpectral() ? std::move(overprint) : nullptr;
  };
  onPaper_ = printOn(cdbi_color_new(GetLibrary(), *paper, "spec"));
  onBackground_ = background_ ? printOn(background_->background->GetColour()) : onPaper_;
  opaqueInks_ = GetOpaqueSpotInks();
  Spectrum black;
  black.fill(kBlack);
  onBlack_ = opaqueInks_.empty() ? onPaper_ : printOn(cdbi_color_new(GetLibrary(), black, "spec"));
  if (!onPaper_ || !onBackground_ || !onBlack_) return -1;

  if (request_.inkModel == OverprintModel::Gravure) correction_ = FindAbsorptionCorrection(*request_.base);
  followsLight_ = IsIlluminantIndependent();
  isReady_ = true;
  return 0;
}

std::optional<std::vector<InkHandle>> TProcUnified::MakePrintedInks() const {
  std::vector<InkHandle> inks, ofProcess;
  if (overprintsProcess_) {
    const auto onOwnPaper = OnBackground(request_.base, nullptr);
    if (onOwnPaper) ofProcess = onOwnPaper->ToInks();
    if (ofProcess.empty()) return std::nullopt;
  }
  for (std::size_t i = 0; i < inkFlags_.size(); ++i) {
    const bool isOfProcess = overprintsProcess_ && inkFlags_[i] >= 0;
    inks.push_back(isOfProcess ? ofProcess.at(inkFlags_[i]) : MakePrintedInk(i));
    if (inks.back()) continue;
    error_mess_fl("TProcUnified::InitializeAdjustedInks : Error creating adjusted spot colors!");
    return std::nullopt;
  }
  return inks;
}

int TProcUnified::DoToXYZArray(std::span<const double> device, std::span<double> xyz,
                               const ToXYZPar& par) const {
  const auto values = AsPrinted(device);
  if (GetSumOfSpotInks(values) == 0) return request_.base->DoToXYZArray(ForBase(values), xyz, par);
  const bool isDone =
      PrintBase(ForBase(values), xyz, par) && AddSpotInks(*onBackground_, &TProc::DoToXYZ, values, xyz, par);
  return isDone ? 0 : -1;
}

int TProcUnified::DoToXYZVariant(std::span<const double> device, ColorOut xyz, const ToXYZPar& par) const {
  const auto values = AsPrinted(device);
  const bool isDone = request_.base->DoToXYZVariant(ForBase(values), xyz, par) == 0 &&
                      AddSpotInks(*onPaper_, &TProc::DoToXYZVariant, values, xyz, par);
  return isDone ? 0 : -1;
}

std::unique_ptr<TOneMeasurement> TProcUnified::ToMeasurement(std::span<const double> device, bool spectral) {
  if (!spectral || !IsIlluminantIndependent()) return TProc::ToMeasurement(device, spectral);
  std::array<double, 3> xyz;
  if (ToXYZVariantOneInit(device, xyz, {}) != 0) return nullptr;
  const TLibrary& library = *GetLibrary();
  const TIlluminantAndObserver light(*library.GetDefaultIlluminant(), *library.GetDefaultObserver());
  Spectrum spectrum;
  Overprint::Printer(*onPaper_).Print(AsPrinted(device), spectrum);
  light.CalculateMatchingSpectrum(xyz, spectrum, spectrum);
  return cdb_color_to_measurement(cdbi_color_new(GetLibrary(), spectrum, "spec"), device);
}

std::vector<double> TProcUnified::AsPrinted(std::span<const double> device) const {
  std::vector<double> printed(device.begin(), device.end());
  const std::size_t inks = inkFlags_.size();
  if (correction_)
    for (std::size_t i = 0; i < printed.size(); i += inks)
      correction_->Apply(std::span(printed).subspan(i, inks), inkFlags_, opaqueInks_);
  return printed;
}

// Two channels may print with one ink of the base process.
std::vector<double> TProcUnified::ForBase(std::span<const double> device) const {
  const std::size_t inks = inkFlags_.size(), ofBase = request_.base->GetNrInks();
  std::vector<double> result(device.size() / inks * ofBase, 1.0);
  for (std::size_t i = 0; i < device.size(); ++i)
    if (const int ink = inkFlags_[i % inks]; ink >= 0) result[i / inks * ofBase + ink] *= device[i];
  return result;
}

// Neighbours often differ in their spot inks alone. The base process is asked once for them.
bool TProcUnified::PrintBase(std::span<const double> device, std::span<double> xyz,
                             const ToXYZPar& par) const {
  const std::size_t inks = request_.base->GetNrInks();
  std::vector<double> different;     // from the colour before
  std::vector<std::size_t> numbers;  // of each colour among those
  for (std::size_t at = 0; at < device.size(); at += inks) {
    const auto colour = device.subspan(at, inks);
    if (at == 0 || !std::ranges::equal(colour, device.subspan(at - inks, inks)))
      different.insert(different.end(), colour.begin(), colour.end());
    numbers.push_back(different.size() / inks - 1);
  }
  std::vector<double> printed(3 * different.size() / inks);
  if (request_.base->DoToXYZArray(different, printed, par) != 0) return false;
  for (std::size_t i = 0; i < numbers.size(); ++i) std::copy_n(&printed[3 * numbers[i]], 3, &xyz[3 * i]);
  return true;
}

// Opaque inks send back light of their own. Of the process inks only those above them change it, as they do
// on their paper: what lies under opaque inks doesn't count.
class TProcUnified::OwnLight {
 public:
  OwnLight(const TProcUnified& proc, const TIlluminantAndObserver& light, const ToXYZPar& par)
      : proc_(proc), light_(light), par_(par) {}

  // Takes a colour that was corrected as if all its light came through all process inks. The inks are those
  // that the overprint printed. False when the base process fails.
  bool Correct(std::span<const double> device, std::vector<double> inks, XYZ correction, ColorOut xyz) {
    std::vector<double> process(device.begin(), device.end());
    for (std::size_t i = 0; i < process.size(); ++i)
      if (proc_.inkFlags_[i] < 0) process[i] = 1;
    for (const auto& [opaque, opacity] : proc_.opaqueInks_) {
      const auto beneath = std::span(process).first(opaque);
      // On the paper, inks above it alone are corrected already.
      const auto others = proc_.background_ ? std::span(process) : beneath;
      if (device[opaque] < 1 && std::ranges::count(others, 1.0) < std::ssize(others)) {
        std::ranges::fill(beneath, 1.0);
        if (process != above_ && !Compare(process)) return false;
        if (!onBlack_) onBlack_.emplace(*proc_.onBlack_, light_);
        const XYZ own = onBlack_->Print(inks);
        for (std::size_t k = 0; k < own.size(); ++k)
          xyz[k] = std::max(0.0, xyz[k] + own[k] * (ofAbove_[k] - correction[k]));
        correction = ofAbove_;
      }
      inks[opaque] = 1;
    }
    return true;
  }

 private:
  bool Compare(const std::vector<double>& process) {
    XYZ printed;
    if (proc_.request_.base->DoToXYZVariant(proc_.ForBase(process), printed, par_) != 0) return false;
    if (!onPaper_) onPaper_.emplace(*proc_.onPaper_, light_);
    const std::vector<double> noInk(process.size(), 1.0);
    ofAbove_ = GetCorrection(printed, onPaper_->Print(proc_.blendsXYZ_ ? noInk : process));
    above_ = process;
    return true;
  }

  const TProcUnified& proc_;
  const TIlluminantAndObserver& light_;
  const ToXYZPar& par_;
  std::optional<ShownOverprint> onBlack_{}, onPaper_{};
  std::vector<double> above_{};  // the process inks that were compared last
  XYZ ofAbove_{};
};

double TProcUnified::GetSumOfSpotInks(std::span<const double> devices) const {
  double sum = 0;
  for (std::size_t i = 0; i < devices.size(); ++i)
    if (inkFlags_[i % inkFlags_.size()] < 0) sum += 1 - devices[i];
  return sum;
}

// The overprint tells what the spot inks change, and the base process what is there without them. As a blend
// they change what they do on paper. Where process inks are overprinted, too, the overprint tells all, but
// for light spot inks, which lead from one to the other.
bool TProcUnified::AddSpotInks(const Overprint& overprint, PrintBaseOne printBase,
                               std::span<const double> device, std::span<double> xyz,
                               const ToXYZPar& par) const {
  constexpr double kLightSpotInks = 0.3;  // less of all together
  const std::size_t inks = inkFlags_.size();
  const TLibrary& library = *GetLibrary();
  const TIlluminantAndObserver light(
      followsLight_ && par.illuminant ? *par.illuminant : *library.GetDefaultIlluminant(),
      followsLight_ && par.observer ? *par.observer : *library.GetDefaultObserver());
  ShownOverprint shown(overprint, light);
  OwnLight ownLight(*this, light, par);
  XYZ ofPaper{};
  if (overprintsProcess_) {
    const std::vector<double> noInk(inks, 1.0);
    if ((*request_.base.*printBase)(ForBase(noInk), ofPaper, par) != 0) return false;
    ofPaper = GetCorrection(ofPaper, shown.Print(noInk));
  }
  std::vector<double> all(inks), ofBase(inks), before;
  XYZ beneath{};
  for (; !device.empty(); device = device.subspan(inks), xyz = xyz.subspan(3)) {
    const auto values = device.first(inks);
    for (std::size_t i = 0; i < inks; ++i) {
      const bool isSpot = inkFlags_[i] < 0;
      all[i] = isSpot || !blendsXYZ_ ? values[i] : 1;
      ofBase[i] = isSpot ? 1 : all[i];
    }
    if (ofBase == all) continue;
    // The overprint remembers them while the spot inks are added.
    if (ofBase != before) {
      beneath = shown.Print(ofBase);
      before = ofBase;
    }
    const XYZ printed = shown.Print(all), correction = GetCorrection(xyz.first<3>(), beneath);
    for (std::size_t k = 0; k < printed.size(); ++k) xyz[k] = printed[k] * correction[k];
    if (!opaqueInks_.empty() && !ownLight.Correct(values, all, correction, xyz.first<3>())) return false;
    if (!overprintsProcess_) continue;
    const double share = std::min(1.0, GetSumOfSpotInks(values) / kLightSpotInks);
    for (std::size_t k = 0; k < printed.size(); ++k)
      xyz[k] = std::lerp(xyz[k], printed[k] * ofPaper[k], share);
  }
  return true;
}
