/*
 * Computes the colours of prints that combine a base process with spot inks; the way back from a
 * colour to inks is refused. A device value is 1 without ink and 0 for full ink. The constructor
 * links each channel to an ink of the base through inkFlags_, where -1 marks a spot ink. InitToXYZ
 * groups the channels into layers and makes the overprints on paper and background, so it has to
 * come before any conversion. For each colour, Print asks the base process for the process inks,
 * and where spot inks are printed lets Light carry a spectrum through the layers.
 */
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

XYZ GetRatio(const XYZ& with, const XYZ& without) {
  XYZ ratio;
  // Where there was nothing to compare with, the ratio is 1 and changes nothing: {40, 50, 0}
  // against {80, 100, 0} gives {0.5, 0.5, 1}.
  for (std::size_t k = 0; k < ratio.size(); ++k) ratio[k] = without[k] > 0 ? with[k] / without[k] : 1;
  return ratio;
}

}  // namespace

// Each opaque ink covers those printed before it. With opacity 0.8 and a device value of 0.5 it
// hides 0.4, so a value of 0.2 below it becomes 1 - 0.8 * 0.6 = 0.52. The map runs from the first
// channel to the last, so an ink hides by its own amount before later ones cover it.
void HideInks(const std::map<int, double>& opacities, std::span<double> device) {
  for (const auto& [hiding, opacity] : opacities)
    for (double& value : device.first(device[hiding] < 1 ? hiding : 0))
      value = 1 - (1 - value) * (1 - (1 - device[hiding]) * opacity);
}

TProcUnified::TProcUnified(std::shared_ptr<TLibrary> library, TProcFac::Unified request)
    : TProc(std::move(library), MakeHeader(request)), request_(std::move(request)) {
  background_ = request_.background;
  request_.base = TProcFac::AddProcReference(OnBackground(request_.base, background_));
  // Without a base, inkFlags_ stays empty and the error makes InitToXYZ fail. Other methods rely
  // on the base being dropped here: where it is not null, no ink is null.
  if (!request_.base || request_.inks.empty() || std::ranges::count(request_.inks, nullptr)) {
    request_.base = nullptr;
    SetError(2);
    return;
  }
  const auto ofBase = request_.base->GetInkInfo();
  // With base inks C, M, Y, K and here C, a spot ink and K, the flags become 0, -1, 3. An ink
  // without a name counts as a spot ink.
  for (const TQor::InkInfo& ink : GetInkInfo()) {
    const auto found = std::ranges::find(ofBase, ink);
    inkFlags_.push_back(ink.IsEmpty() || found == ofBase.end() ? -1
                                                               : static_cast<int>(found - ofBase.begin()));
  }
  // Needs inkFlags_ complete, since black may move to another channel that prints with the same
  // base ink.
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
  // Of several channels with one base ink, the main one lies in the longest run of process inks;
  // the first wins a tie. A spot ink ends a run and forms one of its own. For flags {0, -1, 0, 1,
  // 2, 3}, channel 0 stands alone and channel 2 is in a run of four, so the result is {2, 1, 2, 3,
  // 4, 5}.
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
  // Process inks are left out however opaque they are, and an opacity of up to 0.02 counts as
  // none.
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
  // The base is prepared on every call, even when the rest is ready, because Print passes it the
  // par of each conversion.
  if (GetErrorCode() != 0 || request_.base->PrepareToXYZ(par) != 0) return -1;
  if (isReady_) return 0;
  // The two modes exclude each other. MakeLayers reads both flags, and MakeInksOfLayers reads the
  // layers, so this order must be kept.
  blendsXYZ_ = GetSetting(*GetLibrary(), Settings::kXYZBlend) >= 1;
  overprintsProcess_ = !blendsXYZ_ && request_.inkModel == OverprintModel::Classic &&
                       GetSetting(*GetLibrary(), Settings::kClassicProcess) >= 1;
  opaqueInks_ = GetOpaqueSpotInks();
  MakeLayers();
  const auto onOwnPaper = OnBackground(request_.base, nullptr);
  const auto paper = onOwnPaper ? TInkDatabase::FindPaper(*onOwnPaper) : std::nullopt;
  const auto inks = paper ? MakeInksOfLayers(*onOwnPaper) : std::nullopt;
  if (!inks) return -1;
  const auto technique =
      request_.inkModel == OverprintModel::Generic ? TPrintingTechnique::Make(*inks) : nullptr;
  const auto printOn = [&](const ColourHandle& ground) {
    auto overprint =
        Overprint::Make(cdb_color_new_spectral(ground), *inks, technique, Overprint::Ground::paper);
    // Light works with spectra throughout, so an overprint without them is refused and the
    // preparation fails.
    return overprint && overprint->IsSpectral() ? std::move(overprint) : nullptr;
  };
  onPaper_ = printOn(cdbi_color_new(GetLibrary(), *paper, "spec"));
  onBackground_ = background_ ? printOn(background_->background->GetColour()) : onPaper_;
  if (!onPaper_ || !onBackground_) return -1;

  if (request_.inkModel == OverprintModel::Gravure) correction_ = FindAbsorptionCorrection(*request_.base);
  followsLight_ = IsIlluminantIndependent();
  isReady_ = true;
  return 0;
}

// Process inks that lie together print together.
void TProcUnified::MakeLayers() {
  // Flags {0, 1, -1, 2} give the layers 0 to 2, 2 to 3 and 3 to 4, `last` being exclusive. When
  // XYZ are blended only the spot ink's layer remains; when process inks are overprinted each
  // channel is a layer of its own and none counts as of the base.
  layers_.clear();
  for (std::size_t i = 0; i < inkFlags_.size(); ++i) {
    const bool isOfBase = inkFlags_[i] >= 0 && !overprintsProcess_;
    if (isOfBase && blendsXYZ_) continue;
    if (isOfBase && !layers_.empty() && layers_.back().isOfBase)
      ++layers_.back().last;
    else
      layers_.push_back({.first = i, .last = i + 1, .isOfBase = isOfBase});
  }
}

std::optional<std::vector<InkHandle>> TProcUnified::MakeInksOfLayers(TProc& onOwnPaper) const {
  std::vector<InkHandle> inks, ofProcess;
  if (overprintsProcess_) {
    ofProcess = onOwnPaper.ToInks();
    if (ofProcess.empty()) return std::nullopt;
  }
  for (const auto& [channel, last, isOfBase] : layers_) {
    InkHandle& ink = inks.emplace_back();
    // The null handle stays for a layer of the base, which prints by the filter that Light finds
    // for each colour. The list needs one entry for each layer, in the same order.
    if (isOfBase) continue;
    ink = inkFlags_[channel] < 0 ? MakePrintedInk(channel) : ofProcess.at(inkFlags_[channel]);
    if (ink) continue;
    error_mess_fl("TProcUnified::InitializeAdjustedInks : Error creating adjusted spot colors!");
    return std::nullopt;
  }
  return inks;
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
std::vector<double> TProcUnified::ForBase(std::span<const double> device, std::size_t channels) const {
  // Channels from `channels` on count as unprinted, so opaque inks among them hide nothing. Values
  // for one base ink multiply: 0.5 and 0.8 leave 0.4 free. Base inks that no channel prints stay
  // at 1.
  std::vector<double> seen(device.begin(), device.end()), result(request_.base->GetNrInks(), 1.0);
  std::fill(seen.begin() + channels, seen.end(), 1.0);
  HideInks(opaqueInks_, seen);
  for (std::size_t i = 0; i < channels; ++i)
    if (const int ink = inkFlags_[i]; ink >= 0) result[ink] *= seen[i];
  return result;
}

// Light passes the layers in the order of printing. Process inks change it as the base process tells.
class TProcUnified::Light {
 public:
  Light(const TProcUnified& proc, const Overprint& overprint, PrintBase printBase, const ToXYZPar& par)
      : proc_(proc),
        printBase_(printBase),
        par_{par},
        eyes_(proc.followsLight_ && par.illuminant ? *par.illuminant
                                                   : *proc.GetLibrary()->GetDefaultIlluminant(),
              proc.followsLight_ && par.observer ? *par.observer : *proc.GetLibrary()->GetDefaultObserver()),
        printer_(overprint),
        free_(proc.layers_.size(), 1.0),
        filters_(std::ranges::count(proc.layers_, true, &Layer::isOfBase)) {
    // With no ink and neutral filters the printer gives the bare ground, which toBase_ and
    // FindFilter need. If the base tells 1 for no ink and the ground has 0.8, PrintXYZ multiplies
    // by 1.25.
    for (Spectrum& filter : filters_) filter.fill(1);
    printer_.Print(free_, ground_, filters_);
    XYZ ground;
    eyes_.GetXYZ(ground_, ground);
    bare_ = PrintBase(std::vector(proc.inkFlags_.size(), 1.0), 0);
    toBase_ = GetRatio(bare_, ground);
  }

  bool HasFailed() const { return hasFailed_; }
  // The inks of the base process alone, as much as shows of the first channels.
  const XYZ& PrintBase(std::span<const double> colour, std::size_t channels) {
    // The key is what the base has to print after hiding, so it is asked once for equal process
    // inks. References into the map stay valid when more is inserted. A failure is not returned
    // but kept for HasFailed.
    const auto [printed, isNew] = ofBase_.try_emplace(proc_.ForBase(colour, channels));
    if (isNew) hasFailed_ |= (*proc_.request_.base.*printBase_)(printed->first, printed->second, par_) != 0;
    return printed->second;
  }
  XYZ PrintXYZ(std::span<const double> colour) {
    XYZ xyz;
    eyes_.GetXYZ(Print(colour), xyz);
    std::ranges::transform(xyz, toBase_, xyz.begin(), std::multiplies());
    return xyz;
  }
  Spectrum Print(std::span<const double> colour) {
    auto filter = filters_.begin();
    for (std::size_t i = 0; i < free_.size(); ++i) {
      const Layer& layer = proc_.layers_[i];
      // The free part of a layer is the product over its channels. The filter iterator below moves
      // on for every layer of the base, with or without ink, as filters_ has one entry for each of
      // them.
      free_[i] =
          std::accumulate(colour.begin() + layer.first, colour.begin() + layer.last, 1.0, std::multiplies());
      if (!layer.isOfBase) continue;
      if (free_[i] < 1) *filter = FindFilter(colour, layer);
      ++filter;
    }
    Spectrum printed;
    printer_.Print(free_, printed, filters_);
    return printed;
  }

 private:
  // As on what is seen below them: the ground, or white where opaque inks hide that.
  Spectrum FindFilter(std::span<const double> colour, const Layer& layer) {
    // The share of the ground that shows through opaque inks in earlier channels: one of opacity
    // 0.8 at a value of 0.5 leaves 0.6. The lerp below takes the rest as white.
    double seen = 1;
    for (const auto& [ink, opacity] : proc_.opaqueInks_)
      if (static_cast<std::size_t>(ink) < layer.first) seen *= 1 - (1 - colour[ink]) * opacity;
    Spectrum ground;
    for (std::size_t i = 0; i < ground.size(); ++i) ground[i] = std::lerp(1.0, ground_[i], seen);
    XYZ onGround;
    eyes_.GetXYZ(ground, onGround);
    // Gives a spectrum for the ground with the process inks of the first channels on it. The base
    // tells only the change in XYZ, so a spectrum that matches is derived from the ground.
    const auto print = [&](std::size_t channels) {
      XYZ xyz = GetRatio(PrintBase(colour, channels), bare_);
      std::ranges::transform(xyz, onGround, xyz.begin(), std::multiplies());
      Spectrum printed;
      eyes_.CalculateMatchingSpectrum(xyz, ground, printed);
      return printed;
    };
    // The filter is the spectrum after the layer divided by that before it. It must be found
    // before ground is overwritten, as print refers to ground. Below the first layer there is only
    // the ground itself.
    Spectrum filter = print(layer.last);
    if (layer.first > 0) ground = print(layer.first);
    std::ranges::transform(filter, ground, filter.begin(), std::divides());
    return filter;
  }

  const TProcUnified& proc_;
  const TProcUnified::PrintBase printBase_;
  const ToXYZPar par_;
  const TIlluminantAndObserver eyes_;
  Overprint::Printer printer_;
  std::vector<double> free_;       // of each layer
  std::vector<Spectrum> filters_;  // of those of the base process
  Spectrum ground_{};
  // What the base process tells of the ground, and by how much its XYZ are larger than those of the light:
  // they may be relative to the paper.
  XYZ bare_{}, toBase_{};
  std::map<std::vector<double>, XYZ> ofBase_{};  // many colours differ in their spot inks alone
  bool hasFailed_ = false;
};

int TProcUnified::Print(const Overprint& overprint, PrintBase printBase, std::span<const double> device,
                        std::span<double> xyz, const ToXYZPar& par) const {
  constexpr double kLightSpotInks = 0.3;  // less of all together
  const std::size_t inks = inkFlags_.size();
  Light light(*this, overprint, printBase, par);
  const std::vector<double> noInk(inks, 1.0);
  for (; !device.empty(); device = device.subspan(inks), xyz = xyz.subspan(3)) {
    const auto colour = device.first(inks);
    std::vector process(colour.begin(), colour.end());
    double spotInks = 0;
    // Takes the spot inks out of `process` and adds up their amounts: values of 0.9 and 0.95 give
    // 0.1 + 0.05 = 0.15.
    for (std::size_t i = 0; i < inks; ++i)
      if (inkFlags_[i] < 0) spotInks += 1 - std::exchange(process[i], 1.0);
    XYZ printed = light.PrintBase(colour, inks);
    if (spotInks > 0) {
      XYZ change{1, 1, 1};
      // The layers hold spot inks alone in this mode, so the process comes in as a factor: its
      // colour against that of no ink.
      if (blendsXYZ_) change = GetRatio(printed, light.PrintBase(noInk, inks));
      // Where process inks are overprinted, light spot inks lead there from what the process prints.
      if (overprintsProcess_ && spotInks < kLightSpotInks) {
        // The correction towards the base process fades out as spot inks reach 0.3, so colours do
        // not jump where a spot ink sets in. With a sum of 0.15 and a ratio of 1.06 the factor is
        // 1.03.
        const XYZ ofProcess = GetRatio(light.PrintBase(process, inks), light.PrintXYZ(process));
        for (std::size_t k = 0; k < change.size(); ++k)
          change[k] = std::lerp(ofProcess[k], 1.0, spotInks / kLightSpotInks);
      }
      std::ranges::transform(light.PrintXYZ(colour), change, printed.begin(), std::multiplies());
    }
    std::ranges::copy(printed, xyz.begin());
  }
  return light.HasFailed() ? -1 : 0;
}

int TProcUnified::DoToXYZArray(std::span<const double> device, std::span<double> xyz,
                               const ToXYZPar& par) const {
  // The overprint and the base's method must belong to the same ground, since Light scales one to
  // the other: the background here, the paper in DoToXYZVariant.
  return Print(*onBackground_, &TProc::DoToXYZ, AsPrinted(device), xyz, par);
}

int TProcUnified::DoToXYZVariant(std::span<const double> device, ColorOut xyz, const ToXYZPar& par) const {
  return Print(*onPaper_, &TProc::DoToXYZVariant, AsPrinted(device), xyz, par);
}

std::unique_ptr<TOneMeasurement> TProcUnified::ToMeasurement(std::span<const double> device, bool spectral) {
  if (!spectral || !IsIlluminantIndependent()) return TProc::ToMeasurement(device, spectral);
  // Light reads the layers and onPaper_, which exist only after this. The spectrum comes without
  // the scaling to the base that PrintXYZ applies.
  if (PrepareToXYZ({}) != 0) return nullptr;
  Light light(*this, *onPaper_, &TProc::DoToXYZVariant, {});
  const Spectrum printed = light.Print(AsPrinted(device));
  if (light.HasFailed()) return nullptr;
  return cdb_color_to_measurement(cdbi_color_new(GetLibrary(), printed, "spec"), device);
}
