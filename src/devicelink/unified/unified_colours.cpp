#include "devicelink/unified/unified_colours.h"

#include <algorithm>
#include <atomic>
#include <utility>

#include "colourdb/tcolorrep.h"
#include "devicelink/black/tblackpointcompensation.h"
#include "devicelink/unified/unified_separator.h"
#include "ink/tbackground.h"
#include "library/tconfig.h"
#include "library/tlibrary.h"
#include "platform/colour/labspace.h"
#include "platform/numeric/lab_to_proc_table.h"
#include "platform/parallel/parallel_for.h"
#include "platform/text/messages.h"
#include "process/tproc_pseudo.h"

using TQor::RenderingIntent;

// ---- whites ----

std::optional<UnifiedLab> UnifiedLab::Make(const TProcLinkPar& par, const TWFC* background) {
  if (!background) background = par.source->GetWFC().get();
  White paper, light;
  par.GetLibrary()->GetWhiteXYZ(par.illuminant, &par.observer, light);
  if (background) {
    const auto xyz = cdb_color_get_xyz(background->background->GetColour(), par.illuminant, &par.observer,
                                       RenderingIntent::Absolute);
    if (!xyz) return std::nullopt;
    paper = *xyz;
  } else if (par.source->GetWhiteXYZ(par.illuminant, &par.observer, paper) != 0) {
    return std::nullopt;
  }
  if (TLabSpace(paper).GetError() != 0) return std::nullopt;
  return UnifiedLab(paper, light, !IsAppearanceMatch(par.intent));
}

std::array<double, 3> UnifiedLab::GetPaper() const {
  std::array<double, 3> lab = paper_;
  FromXYZ(lab);
  return lab;
}

void UnifiedLab::FromXYZ(std::span<double> colours) const {
  TLabSpace(isAbsolute_ ? light_ : paper_).XYZToLab(colours, colours);
}

void UnifiedLab::FromPaperOf(const UnifiedLab& other, std::span<double> lab) const {
  if (!isAbsolute_ || other.paper_ == paper_) return;
  TLabSpace::LabToLab(light_, other.paper_, lab, lab);
  TLabSpace::LabToLab(paper_, light_, lab, lab);
}

// ---- points ----

namespace {

constexpr double kSolid = 255, kMostLight = 128, kMostChroma = 128;

PointColours::Sample SampleInks(LinkSample sample, std::size_t sourceInks, std::size_t inks) {
  return [=, sample = std::move(sample), printed = std::vector<double>(inks)](
             std::span<const double> device, std::span<float> values) mutable {
    for (std::size_t i = 0; i < values.size() / inks; ++i) {
      if (sample(device.subspan(i * sourceInks, sourceInks), printed, nullptr) != 0) return false;
      std::ranges::transform(printed, &values[i * inks], [](double value) {
        return static_cast<float>(kSolid - kSolid * std::clamp(value, 0.0, 1.0));
      });
    }
    return true;
  };
}

}  // namespace

namespace {

// Whether other inks of the press print the black of the source.
bool ReplacesBlack(const TProcLinkPar& par) {
  const int black = par.destination->GetKInk();
  return par.source->GetKInk() >= 0 && black >= 0 && !par.MayPrint(black);
}

}  // namespace

bool IsToldByLab(const TProcLinkPar& par) {
  using TQor::BlackGeneration;
  const bool isBlackOnBoth = par.source->GetKInk() >= 0 && par.destination->GetKInk() >= 0;
  const bool isKept = par.blackMap == BlackGeneration::Black || par.blackMap == BlackGeneration::SamePure;
  return !(isBlackOnBoth && isKept) && !ReplacesBlack(par);
}

std::optional<PointColours> MakeLabPoints(const TProcLinkPar& par) {
  const auto lab = UnifiedLab::Make(par);
  // They outlive the options that point into them.
  const auto settings = std::make_shared<TProcLinkPar>(par);
  settings->intent = par.GetIntentInUse();
  if (!lab || par.source->PrepareToXYZ(par.ToXYZ(settings->intent)) != 0) return std::nullopt;
  const auto makeSample = [=] {
    return [=, colours = std::vector<double>()](std::span<const double> device,
                                                std::span<float> values) mutable {
      colours.resize(values.size());
      if (settings->source->DoToXYZArray(device, colours, settings->ToXYZ(settings->intent)) != 0)
        return false;
      lab->FromXYZ(colours);
      for (std::size_t i = 0; i < values.size(); ++i)
        values[i] = static_cast<float>(
            std::clamp(colours[i], i % 3 == 0 ? 0 : -kMostChroma, i % 3 == 0 ? kMostLight : kMostChroma));
      return true;
    };
  };
  return PointColours{
      .valuesPerPoint = 3, .makeSample = makeSample, .isParallel = par.source->SupportsParallelConversion()};
}

PointColours MakeInkPoints(std::shared_ptr<const LinkPipeline> pipeline, const TProcLinkPar& par) {
  const std::size_t sourceInks = par.source->GetNrInks(), inks = par.destination->GetNrInks();
  const bool isParallel = pipeline->IsParallel();
  return {.valuesPerPoint = inks,
          .makeSample = [=] { return SampleInks(pipeline->MakeSample(), sourceInks, inks); },
          .isParallel = isParallel};
}

PointColours MakeInkPoints(LinkSample function, const TProcLinkPar& par) {
  const std::size_t sourceInks = par.source->GetNrInks(), inks = par.destination->GetNrInks();
  return {.valuesPerPoint = inks,
          .makeSample =
              [=, function = std::move(function)] {
                const auto sample = [=](auto source, auto printed, double*) {
                  double quality = 0;  // hosts may write there
                  return function(source, printed, &quality);
                };
                return SampleInks(sample, sourceInks, inks);
              },
          .isParallel = false};
}

// ---- Lab to inks ----

namespace {

// Finds the inks of single Labs of the intent. Each thread has a sample of its own.
struct LabPipeline {
  using Sample = std::function<bool(const std::array<double, 3>& lab, std::span<double> device)>;

  std::shared_ptr<const LinkPipeline> pipeline{};  // null when a process cannot convert
  std::function<Sample()> makeSample{};
};

// On a press that replaces black, black points are brought together as far as a colour has black.
LabPipeline AskAsWithoutBlack(const TProcLinkPar& par) {
  const auto pipeline = LinkPipeline::Make(par);
  return {pipeline, [pipeline] {
            return [sample = pipeline->MakePrintSample()](const auto& lab, auto device) {
              return sample(lab, 1, device, nullptr);
            };
          }};
}

LabPipeline AskAsOfLab(const TProcLinkPar& par) {
  TProcLinkPar fromLab = par;
  fromLab.source = std::make_shared<TProcLabDXX>(par.GetLibrary());
  const auto pipeline = LinkPipeline::Make(fromLab);
  // The black point of Lab is 0, and brought to that of the destination in there.
  std::optional<TBlackPointCompensation> compensation;
  if (IsAppearanceMatch(par.intent) && par.UsesBlackPointCompensation()) {
    const auto darkest = FindDarkestOfSource(par, par.GetIntentInUse());
    if (!darkest) return {};
    compensation.emplace(*darkest, 0);
  }
  return {pipeline, [pipeline, compensation] {
            return [compensation, sample = pipeline->MakeSample()](std::array<double, 3> lab, auto device) {
              if (compensation) compensation->Apply(lab);
              // The white that follows the Lab is that of the light.
              const std::array<double, 6> values{lab[0] / 100, lab[1] / 100, lab[2] / 100};
              return sample(values, device, nullptr) == 0;
            };
          }};
}

}  // namespace

LabToInks MakeLabToInks(const TProcLinkPar& par) {
  const bool replacesBlack = IsAppearanceMatch(par.intent) && ReplacesBlack(par);
  const auto asked = std::make_shared<LabPipeline>(replacesBlack ? AskAsWithoutBlack(par) : AskAsOfLab(par));
  if (!asked->pipeline) return {};
  const std::size_t inks = par.destination->GetNrInks();
  return [asked, inks](std::span<const double> labs, std::span<double> device) {
    const auto convert = [&](std::int32_t first, std::int32_t end) {
      const auto sample = asked->makeSample();
      for (std::size_t i = first; i < static_cast<std::size_t>(end); ++i)
        if (!sample({labs[3 * i], labs[3 * i + 1], labs[3 * i + 2]}, device.subspan(i * inks, inks)))
          return -1;
      return 0;
    };
    constexpr int kThreshold = 100;
    const auto count = static_cast<std::int32_t>(labs.size() / 3);
    return asked->pipeline->IsParallel() ? TQor::ParallelFor(convert, count, kThreshold) : convert(0, count);
  };
}

namespace {

// Whether cyan, magenta, yellow or black may not be used, other than black on a press of three.
bool LacksProcessInk(const TProcLinkPar& par) {
  const auto isLeftOut = [&](int ink) { return !par.MayPrint(ink); };
  return std::ranges::any_of(par.destination->GetCmykInks(), isLeftOut) &&
         !par.destination->IsCMYMask(par.inkMask);
}

// What fills the table. Labs are those of the intent.
struct Destination {
  LabToInks findInks;
  std::vector<std::array<double, 3>> labs;  // where it can print
};

std::optional<Destination> AskSeparator(const TProcLinkPar& par) {
  using Separator = TProcLinkUnifiedSeparator;
  const int mode = GetSetting(*par.GetLibrary(), Settings::kConversionMode);
  const std::shared_ptr<const Separator> separator =
      Separator::Make(par, mode == 0 ? Separator::Mode::Grid : Separator::Mode::Shells);
  if (!separator) return std::nullopt;
  return Destination{[=](std::span<const double> labs, std::span<double> device) {
                       return separator->FromLab(labs, device);
                     },
                     separator->GetLabs()};
}

// The same way that colours of any other process take, from Lab on.
std::optional<Destination> AskProfile(const TProcLinkPar& par) {
  const auto& library = par.GetLibrary();
  Destination destination;
  destination.findInks = MakeLabToInks(par);
  if (!destination.findInks) return std::nullopt;

  std::vector<double> surface;
  if (!par.destination->GetGamutData(&surface, par.illuminant, false, par.inkMask)) return destination;
  std::array<double, 3> paper, light;
  library->GetWhiteXYZ(par.illuminant, &par.observer, light);
  if (par.destination->GetWhiteXYZ(par.illuminant, &par.observer, paper) != 0) return std::nullopt;
  if (IsAppearanceMatch(par.intent)) TLabSpace::LabToLab(light, paper, surface, surface);
  for (std::size_t i = 0; i < surface.size(); i += 3)
    destination.labs.push_back({surface[i], surface[i + 1], surface[i + 2]});
  return destination;
}

}  // namespace

std::shared_ptr<LabToProcTable> NewLabToProcTable(int inks) {
  return std::make_shared<LabToProcTable>(inks, kLabStep, kLabStep, kLabStep, kLabReduction);
}

std::shared_ptr<const LabToProcTable> MakeLabToProcTable(const TProcLinkPar& par,
                                                         const TProcLink::Progress& progress) {
  const auto lab = UnifiedLab::Make(par);
  const TProc& printing = *par.destination;
  // The separator prints with all inks, or leaves out extra ones and black.
  const bool asksProfile = printing.IsICCProc() || par.firstFourOnly || LacksProcessInk(par);
  auto destination = asksProfile ? AskProfile(par) : AskSeparator(par);
  if (!lab || !destination) return nullptr;
  destination->labs.push_back(lab->GetPaper());

  const auto get = [&](const Setting& setting) { return GetSetting(*par.GetLibrary(), setting); };
  const bool isApproximate = get(Settings::kApproximateGamutMapping) != 0 &&
                             get(Settings::kTriangulatedGamutMapping) == 0 &&
                             get(Settings::kVisualizeGamut) == 0;

  const std::size_t inks = par.destination->GetNrInks();
  auto table = NewLabToProcTable(static_cast<int>(inks));
  const auto convert = [&](const double* labs, std::size_t count, double* out, double, double end) {
    const std::span values(out, count * inks);
    if (destination->findInks({labs, 3 * count}, values) != 0) return -1;
    // A little less than 255, so that solids stay within a byte.
    constexpr double kFull = 254.999;
    for (double& value : values) value = (1 - value) * kFull;
    constexpr int kTotal = 101;
    return progress ? progress(nullptr, kTotal, static_cast<int>(100 * end)) : 0;
  };
  return table->FillTable(destination->labs, convert, isApproximate,
                          get(Settings::kIntermediateResolution)) == 0
             ? table
             : nullptr;
}
