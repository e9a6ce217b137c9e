#include "ink/tprocunified.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <ranges>

#include "ink/overprint.h"
#include "ink/tbackground.h"
#include "ink/tprintingtechnique.h"
#include "library/tconfig.h"
#include "library/tlibrary.h"
#include "platform/colour/illuminantandobserver.h"
#include "platform/text/messages.h"

using TQor::OverprintModel;

namespace {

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

// Profiles know no spectrum. An ink that was measured on a paper of the same colour does. Those of the
// process are asked in its own order before spot inks: so the paper is the same whichever of these there are.
ColourHandle FindPaper(const std::vector<InkHandle>& inks, const std::vector<int>& numbers, TProc& proc) {
  std::vector<std::size_t> order(inks.size());
  std::iota(order.begin(), order.end(), 0);
  std::ranges::stable_sort(order, {}, [&](auto ink) { return static_cast<unsigned>(numbers[ink]); });
  const auto isOnIt = [&](std::size_t ink) {
    return TProcUnified::MatchInkColour(inks[ink].get(), &proc, 0, {}) == TProcUnified::Papers::Same;
  };
  const auto found = std::ranges::find_if(order, isOnIt);
  if (found != order.end()) return inks[*found]->GetWhite();
  const auto paper = TProcUnified::CalculateStartBackground(proc);
  return paper ? cdbi_color_new(proc.GetLibrary(), *paper, "spec") : nullptr;
}

}  // namespace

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

int TProcUnified::InitToXYZ(const ToXYZPar& par) {
  if (GetErrorCode() != 0 || request_.base->PrepareToXYZ(par) != 0) return -1;
  if (isReady_) return 0;
  std::vector<InkHandle> inks;
  for (std::size_t i = 0; i < inkFlags_.size(); ++i) {
    inks.push_back(MakePrintedInk(i));
    if (!inks.back()) {
      error_mess_fl("TProcUnified::InitializeAdjustedInks : Error creating adjusted spot colors!");
      return -1;
    }
  }
  const auto paper = FindPaper(inks, inkFlags_, *request_.base);
  if (!paper) return -1;
  const auto technique =
      request_.inkModel == OverprintModel::Generic ? TPrintingTechnique::Make(inks) : nullptr;
  const auto printOn = [&](const ColourHandle& ground) {
    auto overprint = Overprint::Make(cdb_color_new_spectral(ground), inks, technique);
    return overprint && overprint->IsSpectral() ? std::move(overprint) : nullptr;
  };
  onPaper_ = printOn(paper);
  onBackground_ = background_ ? printOn(background_->background->GetColour()) : onPaper_;
  if (!onPaper_ || !onBackground_) return -1;

  opacities_.clear();
  for (const InkHandle& ink : inks) opacities_.push_back(ink->GetOpacity());
  if (request_.inkModel == OverprintModel::Gravure) correction_ = FindAbsorptionCorrection(*request_.base);
  followsLight_ = IsIlluminantIndependent();
  blendsXYZ_ = GetSetting(*GetLibrary(), Settings::kXYZBlend) >= 1;
  isReady_ = true;
  return 0;
}

int TProcUnified::DoToXYZArray(std::span<const double> device, std::span<double> xyz,
                               const ToXYZPar& par) const {
  const auto values = AsPrinted(device);
  if (!PrintBase(ForBase(values), xyz, par)) return -1;
  AddSpotInks(*onBackground_, values, xyz, par);
  return 0;
}

int TProcUnified::DoToXYZVariant(std::span<const double> device, ColorOut xyz, const ToXYZPar& par) const {
  const auto values = AsPrinted(device);
  if (request_.base->DoToXYZVariant(ForBase(values), xyz, par) != 0) return -1;
  AddSpotInks(*onPaper_, values, xyz, par);
  return 0;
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
      correction_->Apply(std::span(printed).subspan(i, inks), inkFlags_);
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

// How much of the base process's inks can be seen through the spot inks over them.
double TProcUnified::GetVisibleShare(std::span<const double> device) const {
  double all = 0, visible = 0;
  for (std::size_t i = 0; i < device.size(); ++i) {
    const double amount = 1 - device[i];
    if (inkFlags_[i] < 0) {
      visible *= 1 - amount * opacities_[i];
    } else {
      all += amount;
      visible += amount;
    }
  }
  return all > 0 ? visible / all : 1;
}

// The overprint tells what the spot inks change, and the base process what is there without them. As a blend
// they change what they do on paper.
void TProcUnified::AddSpotInks(const Overprint& overprint, std::span<const double> device,
                               std::span<double> xyz, const ToXYZPar& par) const {
  const std::size_t inks = inkFlags_.size();
  const TLibrary& library = *GetLibrary();
  const TIlluminantAndObserver light(
      followsLight_ && par.illuminant ? *par.illuminant : *library.GetDefaultIlluminant(),
      followsLight_ && par.observer ? *par.observer : *library.GetDefaultObserver());
  Overprint::Printer printer(overprint);
  std::vector<double> all(inks), ofBase(inks), before;
  std::array<double, 3> printed, beneath{};
  for (; !device.empty(); device = device.subspan(inks), xyz = xyz.subspan(3)) {
    const auto values = device.first(inks);
    for (std::size_t i = 0; i < inks; ++i) {
      const bool isSpot = inkFlags_[i] < 0;
      all[i] = isSpot || !blendsXYZ_ ? values[i] : 1;
      ofBase[i] = isSpot ? 1 : all[i];
    }
    if (ofBase == all) continue;
    Spectrum spectrum;
    // The printer remembers them while the spot inks are added.
    if (ofBase != before) {
      printer.Print(ofBase, spectrum);
      light.GetXYZ(spectrum, beneath);
      before = ofBase;
    }
    printer.Print(all, spectrum);
    light.GetXYZ(spectrum, printed);
    const double share = blendsXYZ_ ? 1 : GetVisibleShare(values);
    for (std::size_t k = 0; k < printed.size(); ++k)
      xyz[k] = printed[k] * std::lerp(1.0, beneath[k] > 0 ? xyz[k] / beneath[k] : 1, share);
  }
}
