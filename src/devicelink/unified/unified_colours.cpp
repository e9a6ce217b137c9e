#include "devicelink/unified/unified_colours.h"

#include <algorithm>
#include <any>
#include <cmath>
#include <mutex>
#include <utility>

#include "colourdb/tcolorrep.h"
#include "devicelink/black/inks_beside_black.h"
#include "devicelink/table/link_press.h"
#include "devicelink/unified/least_black.h"
#include "ink/tbackground.h"
#include "ink/tprocunified.h"
#include "library/tconfig.h"
#include "library/tlibrary.h"
#include "platform/colour/labspace.h"
#include "platform/numeric/lab_to_proc_table.h"
#include "platform/parallel/forks.h"
#include "platform/parallel/parallel_for.h"
#include "platform/parallel/spares.h"
#include "separation/known_ends.h"

using TQor::RenderingIntent;

// ---- points ----

namespace {

constexpr double kSolid = 255, kMostLight = 128, kMostChroma = 128;

float ToAmount(double device) { return static_cast<float>(kSolid - kSolid * std::clamp(device, 0.0, 1.0)); }

PointColours::Sample SampleInks(LinkSample sample, std::size_t sourceInks, std::size_t inks) {
  return [=, sample = std::move(sample), printed = std::vector<double>(inks)](
             std::span<const double> device, std::span<float> values) mutable {
    for (std::size_t i = 0; i < values.size() / inks; ++i) {
      if (sample(device.subspan(i * sourceInks, sourceInks), printed, nullptr) != 0) return false;
      std::ranges::transform(printed, &values[i * inks], ToAmount);
    }
    return true;
  };
}

template <class Show>
PointColours MakeLabPoints(const TProcLinkPar& par, const Show& show) {
  const auto makeSample = [=] {
    return
        [=, labs = std::vector<double>()](std::span<const double> device, std::span<float> values) mutable {
          labs.resize(values.size());
          if (!show->ShowSource(device, labs)) return false;
          for (std::size_t i = 0; i < values.size(); ++i)
            values[i] = static_cast<float>(
                std::clamp(labs[i], i % 3 == 0 ? 0 : -kMostChroma, i % 3 == 0 ? kMostLight : kMostChroma));
          return true;
        };
  };
  return {
      .valuesPerPoint = 3, .makeSample = makeSample, .isParallel = par.source->SupportsParallelConversion()};
}

}  // namespace

std::optional<PointColours> MakeLabPoints(const TProcLinkPar& par) {
  const std::shared_ptr<const LinkProcesses> processes = LinkProcesses::Make(par);
  return processes ? std::optional(MakeLabPoints(par, processes)) : std::nullopt;
}

PointColours MakeInkPoints(std::shared_ptr<const LinkPipeline> pipeline, const TProcLinkPar& par) {
  const std::size_t sourceInks = par.source->GetNrInks(), inks = par.destination->GetNrInks();
  const bool isParallel = pipeline->IsParallel();
  return {.valuesPerPoint = inks,
          .makeSample = [=] { return SampleInks(pipeline->MakeSample(), sourceInks, inks); },
          .isParallel = isParallel};
}

BentCells::Correct MakeCorrection(std::shared_ptr<const LinkPipeline> pipeline) {
  struct Worker {
    explicit Worker(const LinkPipeline& pipeline)
        : press(pipeline),
          findInks(pipeline.MakeShownSample()),
          findInksWithBlack(pipeline.MakeShownWithBlackSample()) {}
    LinkPress press;
    LinkPipeline::ShownSample findInks;
    LinkPipeline::ShownWithBlackSample findInksWithBlack;
  };
  const auto workers = std::make_shared<Spares<Worker>>();
  const auto alone = std::make_shared<const TQor::OfEachProcess<std::mutex>>();
  return [=](std::span<const float> colour, std::span<float> mixture) -> std::optional<BentCells::Corrected> {
    constexpr double kNearly = 0.4;
    std::unique_lock<std::mutex> turn;
    if (!pipeline->IsParallel()) turn = std::unique_lock(**alone);
    const auto worker = workers->Take([&] { return std::make_unique<Worker>(*pipeline); });
    LinkPress& press = worker->press;
    const std::array<double, 3> shown{colour[0], colour[1], colour[2]};
    std::vector<double> device(press.Inks());
    const bool isFound = colour.size() > shown.size()
                             ? worker->findInksWithBlack(shown, 1 - colour[3], device, nullptr)
                             : worker->findInks(shown, device, nullptr);
    if (!isFound) return std::nullopt;
    std::vector<std::uint8_t> single(press.Inks()), changed(press.Inks());
    std::ranges::transform(device, single.begin(), [](double value) {
      return static_cast<std::uint8_t>(std::lround(ToAmount(value)));
    });
    std::ranges::transform(mixture, changed.begin(),
                           [](float ink) { return static_cast<std::uint8_t>(std::lround(ink)); });
    LinkPress::Lab wanted, printed;
    if (!press.Print(single.data(), wanted) || !press.Print(changed.data(), printed)) return std::nullopt;
    const auto correctedTo = [&](bool hasChanged, const LinkPress::Lab& lab) {
      BentCells::Corrected corrected(hasChanged);
      for (std::size_t i = 0; i < lab.size(); ++i) corrected.off[i] = static_cast<float>(lab[i] - shown[i]);
      return corrected;
    };
    if (Distance(printed, wanted) < LinkPress::kSame) return correctedTo(false, wanted);
    // Inks of the neighbours, changed as little as that takes, keep plates smooth.
    const bool isNear = press.ChangeInks(wanted, changed.data(), {{.ofEach = 1}}) &&
                        press.Print(changed.data(), printed) && Distance(printed, wanted) < kNearly;
    // The nearer those of the single colour are, the more of them: other inks over both show a difference.
    constexpr double kLike = 16, kOther = 48;  // of 255
    const int most = press.FindMostChange(single.data(), changed.data());
    const double share = isNear ? std::clamp((kOther - most) / (kOther - kLike), 0.0, 1.0) : 1;
    std::ranges::transform(changed, single, mixture.begin(),
                           [&](int from, int to) { return static_cast<float>(std::lerp(from, to, share)); });
    return correctedTo(true, wanted);
  };
}

namespace {

using ToldBy = InksOfLabAndBlack::ToldBy;

// Black that is printed as any colour is often printed with itself, too. Tables would add traces of others,
// which text shows where plates don't meet.
InksOfLabAndBlack::FindTeller FindBlackAlone(const LinkPipeline& pipeline, const TProc& source) {
  const ToldBy further = pipeline.HasBlackAlone() ? ToldBy::points : ToldBy::labAndBlack;
  std::vector<int> hiding;
  if (const auto* const unified = dynamic_cast<const TProcUnified*>(&source))
    for (const auto& [ink, opacity] : unified->GetOpaqueSpotInks()) hiding.push_back(ink);
  const InksBesideBlack besideBlack(source);
  const auto mainChannels = TProcUnified::FindMainChannels(source);
  return [further, besideBlack, mainChannels, black = source.GetKInk(), hiding = std::move(hiding)](
             InksOfLabAndBlack::Planes planes, std::size_t pixel) {
    // Each dot of it changes the inks a lot, and the others' traces do.
    constexpr std::uint8_t kNearlySolid = 240;
    std::uint8_t most = 0;
    for (std::size_t ink = 0; ink < mainChannels.size(); ++ink)
      if (mainChannels[ink] == black) most = std::max(most, planes[ink][pixel]);
    if (most == 0) return ToldBy::labAndBlack;
    const double share = besideBlack.GetShareOfBlack(
        [&](int ink) { return mainChannels[ink] == black ? 0 : planes[ink][pixel] / kSolid; });
    // Of 255: beside a tint, so little of it changes nothing.
    constexpr double kTrace = 4;
    const bool isAlone = share * most > kTrace;
    // Pages have few colours of black without any other process ink.
    if ((isAlone && most >= kNearlySolid) || share == 1) return ToldBy::itself;
    // These can hide all but black.
    const bool isHidden = std::ranges::any_of(hiding, [&](int ink) { return planes[ink][pixel] != 0; });
    return isAlone || isHidden ? further : ToldBy::labAndBlack;
  };
}

InksOfLabAndBlack::FindTeller MakeFindTeller(std::shared_ptr<const LinkPipeline> pipeline,
                                             const TProc& source) {
  auto findBlackAlone = source.GetKInk() >= 0 ? FindBlackAlone(*pipeline, source) : nullptr;
  if (!pipeline->HasCleanColours()) return findBlackAlone;
  return [pipeline = std::move(pipeline), findBlackAlone = std::move(findBlackAlone)](
             InksOfLabAndBlack::Planes planes, std::size_t pixel) {
    const ToldBy ofBlack = findBlackAlone ? findBlackAlone(planes, pixel) : ToldBy::labAndBlack;
    if (ofBlack != ToldBy::labAndBlack) return ofBlack;
    std::array<float, SharedBuffer::kMostInks> amounts;
    for (std::size_t ink = 0; ink < planes.size(); ++ink) amounts[ink] = planes[ink][pixel];
    return pipeline->IsNearClean(std::span(amounts).first(planes.size())) ? ToldBy::points
                                                                          : ToldBy::labAndBlack;
  };
}

}  // namespace

std::shared_ptr<const InksOfLabAndBlack> MakeInksOfLabAndBlack(std::shared_ptr<const LinkPipeline> pipeline,
                                                               const TProcLinkPar& par) {
  if (!pipeline->IsToldByLabAndBlack() || !pipeline->IsParallel()) return nullptr;
  const auto leastBlack =
      pipeline->NeedsLeastBlack() ? std::make_shared<const LeastBlack>(pipeline) : nullptr;
  const std::size_t inks = par.destination->GetNrInks();
  const auto makePrint = [=] {
    return [sample = pipeline->MakeShownWithBlackSample(), device = std::vector<double>(inks)](
               const std::array<double, 3>& lab, double black, std::any& ofLab,
               std::span<float> amounts) mutable {
      if (!ofLab.has_value()) ofLab = KnownEnds();
      const KnownEnds::InUse known(std::any_cast<KnownEnds&>(ofLab));
      const bool isTold = amounts.size() > device.size();
      double difference = 0;
      if (!sample(lab, 1 - black, device, isTold ? &difference : nullptr)) return false;
      std::ranges::transform(device, amounts.begin(), ToAmount);
      if (isTold) amounts.back() = difference > LinkPress::kSame ? LabBlackTable::kBeyond : 0;
      return true;
    };
  };
  auto findTeller = MakeFindTeller(pipeline, *par.source);
  InksOfLabAndBlack::FindBlack findBlack;
  const auto presses = std::make_shared<Spares<LinkPress>>();
  const auto matchOverprint = [=](auto source, const auto& over, std::uint8_t* printed) {
    return presses->Take([&] { return std::make_unique<LinkPress>(*pipeline); })
        ->MatchOverprint(source, over, printed);
  };
  if (!par.IsToldByLab()) findBlack = [=](auto amounts, auto black) { pipeline->FindBlack(amounts, black); };
  return std::make_shared<InksOfLabAndBlack>(
      InksOfLabAndBlack{.labs = MakeLabPoints(par, pipeline),
                        .leastBlack = leastBlack,
                        .findBlack = std::move(findBlack),
                        .toInks = std::make_shared<LabBlackTable>(inks, makePrint, MakeCorrection(pipeline)),
                        .findTeller = std::move(findTeller),
                        .matchOverprint = matchOverprint});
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

bool FindInksOfLabs(const LinkPipeline& pipeline, std::span<const double> labs, std::span<double> device) {
  const std::size_t inks = pipeline.GetProcesses().GetPar().destination->GetNrInks();
  const auto convert = [&](std::int32_t first, std::int32_t end) {
    const auto sample = pipeline.MakeShownSample();
    for (std::size_t i = first; i < static_cast<std::size_t>(end); ++i)
      if (!sample(labs.subspan(3 * i).first<3>(), device.subspan(i * inks, inks), nullptr)) return -1;
    return 0;
  };
  constexpr int kThreshold = 100;
  const auto count = static_cast<std::int32_t>(labs.size() / 3);
  return (pipeline.IsParallel() ? TQor::ParallelFor(convert, count, kThreshold) : convert(0, count)) == 0;
}

bool MoveToGroundOfSource(const TProcLinkPar& par, const TWFC& ground, ColorOut shown) {
  if (IsAppearanceMatch(par.intent) || par.source->IsOnBackground(&ground)) return true;
  const auto from = cdb_color_get_xyz(ground.background->GetColour(), par.illuminant, &par.observer,
                                      RenderingIntent::Absolute);
  const std::vector<double> noInk(par.source->GetNrInks(), 1.0);
  std::array<double, 3> to, light;
  if (!from || par.source->ToXYZOneInit(noInk, to, par.ToXYZ(RenderingIntent::Absolute)) != 0) return false;
  par.GetLibrary()->GetWhiteXYZ(par.illuminant, &par.observer, light);
  const TLabSpace inLight(light);
  inLight.LabToXYZ(shown, shown);
  TLabSpace::XYZToLabToXYZ(*from, to, shown);
  inLight.XYZToLab(shown, shown);
  return true;
}

namespace {

using Labs = std::vector<std::array<double, 3>>;

// Device values of overprints all over what a link may print, one after the other.
std::vector<double> MakeOverprints(const TProcLinkPar& par) {
  constexpr double kMost = 20'000;
  const std::size_t inks = par.destination->GetNrInks();
  const int levels = std::max(2, static_cast<int>(std::pow(kMost, 1.0 / static_cast<double>(inks))));
  std::vector<double> overprints(inks, 1.0), known;
  for (std::size_t ink = 0; ink < inks; ++ink) {
    if (!par.MayPrint(ink)) continue;
    const std::vector<double> withoutIt = overprints;
    for (int level = 1; level < levels; ++level)
      for (std::size_t i = 0; i < withoutIt.size(); ++i)
        overprints.push_back(i % inks == ink ? 1 - level / (levels - 1.0) : withoutIt[i]);
  }
  for (std::span<const double> rest = overprints; !rest.empty(); rest = rest.subspan(inks))
    if (par.destination->AcceptsChannelValues(rest.first(inks)))
      known.insert(known.end(), rest.begin(), rest.begin() + static_cast<std::ptrdiff_t>(inks));
  return known;
}

// Colours that a table is to be exact around and between: the paper of the source, and what the destination
// prints. Nothing when a process cannot convert.
std::optional<Labs> FindPrintedLabs(const LinkProcesses& processes) {
  const TProcLinkPar& par = processes.GetPar();
  const std::vector<double> overprints = MakeOverprints(par), noInk(par.source->GetNrInks(), 1.0);
  std::vector<double> printed(3 * overprints.size() / par.destination->GetNrInks());
  const auto intent = processes.IsRelative() ? RenderingIntent::Relative : RenderingIntent::Absolute;
  Labs labs(1);
  if (par.destination->ToLab(overprints, printed, par.ToXYZ(intent)) != 0 ||
      !processes.ShowSource(noInk, labs.front()))
    return std::nullopt;
  for (std::size_t i = 0; i < printed.size(); i += 3)
    labs.push_back({printed[i], printed[i + 1], printed[i + 2]});
  return labs;
}

}  // namespace

std::shared_ptr<LabToProcTable> NewLabToProcTable(int inks) {
  return std::make_shared<LabToProcTable>(inks, kLabStep, kLabStep, kLabStep, kLabReduction);
}

namespace {

std::shared_ptr<LabToProcTable> MakeLabToProcTable(const LinkPipeline& pipeline, const Labs& printed,
                                                   const TProcLink::Progress& progress) {
  const TProcLinkPar& par = pipeline.GetProcesses().GetPar();

  const auto get = [&](const Setting& setting) { return GetSetting(*par.GetLibrary(), setting); };
  const bool isApproximate = get(Settings::kApproximateGamutMapping) != 0 &&
                             get(Settings::kTriangulatedGamutMapping) == 0 &&
                             get(Settings::kVisualizeGamut) == 0;

  const std::size_t inks = par.destination->GetNrInks();
  auto table = NewLabToProcTable(static_cast<int>(inks));
  const auto convert = [&](const double* labs, std::size_t count, double* out, double, double end) {
    const std::span values(out, count * inks);
    if (!FindInksOfLabs(pipeline, {labs, 3 * count}, values)) return -1;
    // A little less than 255, so that solids stay within a byte.
    constexpr double kFull = 254.999;
    for (double& value : values) value = (1 - value) * kFull;
    constexpr int kTotal = 101;
    return progress ? progress(nullptr, kTotal, static_cast<int>(100 * end)) : 0;
  };
  return table->FillTable(printed, convert, isApproximate, get(Settings::kIntermediateResolution)) == 0
             ? table
             : nullptr;
}

}  // namespace

LabToProcMaker PrepareLabToProcTable(std::shared_ptr<const LinkPipeline> pipeline) {
  auto printed = FindPrintedLabs(pipeline->GetProcesses());
  if (!printed) return nullptr;
  return
      [pipeline = std::move(pipeline), printed = *std::move(printed)](const TProcLink::Progress& progress) {
        return MakeLabToProcTable(*pipeline, printed, progress);
      };
}
