/*
 * Prepares the functions that fill the tables of a link with colours. Points hold either inks,
 * from the link's pipeline or a function of the host, or Lab, which a table from Lab, or one of
 * Lab and black where these two tell a colour, turns into inks. Samples come from makeSample, so
 * that threads needn't share buffers. Device values run from 1 for no ink to 0 for solid while
 * tables hold amounts from 0 to 255, so results are turned over on their way. Failures come back
 * as false, null or empty.
 */
#include "devicelink/unified/unified_colours.h"

#include <algorithm>
#include <any>
#include <cmath>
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
#include "platform/parallel/parallel_for.h"
#include "separation/known_ends.h"

using TQor::RenderingIntent;

// ---- points ----

namespace {

constexpr double kSolid = 255, kMostLight = 128, kMostChroma = 128;

// 0.25 becomes 191.25. Clamping first keeps device values outside 0 to 1 from giving amounts
// outside 0 to 255.
float ToAmount(double device) { return static_cast<float>(kSolid - kSolid * std::clamp(device, 0.0, 1.0)); }

// The buffer for one colour belongs to the returned function, so threads must not share a sample.
// The size of values tells how many points there are; the first that fails ends the call, with the
// points before it already written.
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
PointColours MakeLabPoints(const Show& show) {
  const auto makeSample = [=] {
    return
        [=, labs = std::vector<double>()](std::span<const double> device, std::span<float> values) mutable {
          // ShowSource writes doubles, hence a buffer that the sample keeps from call to call.
          // Every third value from the first is L, held within 0 and 128; a and b are held within
          // -128 and 128.
          labs.resize(values.size());
          if (!show->ShowSource(device, labs)) return false;
          for (std::size_t i = 0; i < values.size(); ++i)
            values[i] = static_cast<float>(
                std::clamp(labs[i], i % 3 == 0 ? 0 : -kMostChroma, i % 3 == 0 ? kMostLight : kMostChroma));
          return true;
        };
  };
  return {.valuesPerPoint = 3, .makeSample = makeSample};
}

}  // namespace

std::optional<PointColours> MakeLabPoints(const TProcLinkPar& par) {
  const std::shared_ptr<const LinkProcesses> processes = LinkProcesses::Make(par);
  return processes ? std::optional(MakeLabPoints(processes)) : std::nullopt;
}

PointColours MakeInkPoints(std::shared_ptr<const LinkPipeline> pipeline, const TProcLinkPar& par) {
  const std::size_t sourceInks = par.source->GetNrInks(), inks = par.destination->GetNrInks();
  return {.valuesPerPoint = inks,
          .makeSample = [=] { return SampleInks(pipeline->MakeSample(), sourceInks, inks); }};
}

namespace {

// What black alone prints gives way to quite different inks with traces of others.
InksOfLabAndBlack::FindByPoints FindBlackAlone(const LinkPipeline& pipeline, const TProc& source) {
  // Of 255: beside a tint, so little of it changes nothing.
  constexpr double kTrace = 4;
  // Tables of Lab would add traces of others to text.
  const double most = pipeline.HasBlackAlone() ? InksBesideBlack::kTint * kSolid : kTrace;
  // Marks pixels that print black with hardly any other ink. More than one channel of the source
  // may have black as its main one, so black and the other inks that count are first gathered as
  // the greatest amount over their channels.
  return [=, besideBlack = InksBesideBlack(source), mainChannels = TProcUnified::FindMainChannels(source),
          black = source.GetKInk()](InksOfLabAndBlack::Planes planes, std::span<std::uint8_t> marks) {
    std::vector<std::uint8_t> blacks(marks.size()), others(marks.size());
    const auto add = [&](int ink, std::vector<std::uint8_t>& most) {
      std::ranges::transform(most, std::span(planes[ink], most.size()), most.begin(),
                             [](std::uint8_t a, std::uint8_t b) { return std::max(a, b); });
    };
    for (int ink = 0; ink < std::ssize(mainChannels); ++ink) {
      if (mainChannels[ink] == black)
        add(ink, blacks);
      else if (besideBlack.Counts(ink))
        add(ink, others);
    }
    for (std::size_t i = 0; i < marks.size(); ++i) {
      if (blacks[i] == 0 || others[i] >= most) continue;
      // The function answers 0 for black, so the share follows from the other inks alone. A share
      // of 0.5 turns a black of 10 into 5, which is marked, and one of 8 into 4, which isn't.
      const double share = besideBlack.GetShareOfBlack(
          [&](int ink) { return mainChannels[ink] == black ? 0 : planes[ink][i] / kSolid; });
      if (share * blacks[i] > kTrace) marks[i] = 1;
    }
  };
}

InksOfLabAndBlack::FindByPoints MakeFindByPoints(std::shared_ptr<const LinkPipeline> pipeline,
                                                 const TProc& source) {
  auto findBlackAlone = source.GetKInk() >= 0 ? FindBlackAlone(*pipeline, source) : nullptr;
  // The result may be empty: without a black ink in the source and without clean colours, no pixel
  // is marked.
  if (!pipeline->HasCleanColours()) return findBlackAlone;
  return
      [=, pipeline = std::move(pipeline)](InksOfLabAndBlack::Planes planes, std::span<std::uint8_t> marks) {
        // Marks of black are set first and kept. The test for clean colours is made just for
        // pixels that are still without a mark, so neither step undoes the other.
        if (findBlackAlone) findBlackAlone(planes, marks);
        std::vector<float> amounts(planes.size());
        for (std::size_t i = 0; i < marks.size(); ++i) {
          for (std::size_t ink = 0; ink < planes.size(); ++ink) amounts[ink] = planes[ink][i];
          if (marks[i] == 0) marks[i] = pipeline->IsNearClean(amounts) ? 1 : 0;
        }
      };
}

// Prints one colour after the other, on one thread.
class PressOfColours {
 public:
  explicit PressOfColours(const LinkPipeline& pipeline)
      : press_(pipeline), findInks_(pipeline.MakeShownSample()), device_(press_.Inks()) {}

  // With nothing known, inks is pure output and gets the amounts for the Lab at that black.
  // Otherwise it comes in with a mixture, which is rounded to bytes and corrected with the help of
  // the inks found for this one colour, so the result is in whole amounts. On failure inks stays
  // as it was. The buffer device_ is used again by each call, which ties an object to one thread.
  bool Print(const std::array<double, 3>& lab, double black, LabBlackTable::Known known,
             std::span<float> inks) {
    // Black comes as an amount from 0 to 1, and the sample wants a device value: 0.3 is passed as
    // 0.7.
    if (!findInks_(lab, 1 - black, device_)) return false;
    if (known == LabBlackTable::Known::nothing) {
      std::ranges::transform(device_, inks.begin(), ToAmount);
      return true;
    }
    std::vector<std::uint8_t> single, mixture;
    for (const double value : device_) single.push_back(Round(ToAmount(value)));
    for (const float amount : inks) mixture.push_back(Round(amount));
    if (!press_.CorrectTo(single.data(), mixture.data())) return false;
    std::ranges::copy(mixture, inks.begin());
    return true;
  }

 private:
  static std::uint8_t Round(float amount) { return static_cast<std::uint8_t>(std::lround(amount)); }

  LinkPress press_;
  const LinkPipeline::ShownSample findInks_;
  std::vector<double> device_;
};

}  // namespace

std::shared_ptr<const InksOfLabAndBlack> MakeInksOfLabAndBlack(std::shared_ptr<const LinkPipeline> pipeline,
                                                               const TProcLinkPar& par) {
  // Null here says that Lab and black don't tell the colours of this link; it isn't a failed
  // conversion.
  if (!pipeline->IsToldByLabAndBlack()) return nullptr;
  const auto leastBlack =
      pipeline->NeedsLeastBlack() ? std::make_shared<const LeastBlack>(pipeline) : nullptr;
  const std::size_t inks = par.destination->GetNrInks();
  // Of Lab, as far from each other as points of inks. Up to four inks change steadily.
  constexpr int kOwn = 4;
  // Each call builds a press of its own. The shared pointer lets copies of the inner function go
  // on with the same press, so such copies belong on one thread.
  const auto makePrint = [=] {
    return [press = std::make_shared<PressOfColours>(*pipeline)](
               const std::array<double, 3>& lab, double black, std::any& ofLab, LabBlackTable::Known known,
               std::span<float> inks) {
      // The caller's ofLab is empty at first and then keeps the KnownEnds for further calls that
      // pass the same one. inUse has to live until Print is done.
      if (!ofLab.has_value()) ofLab = KnownEnds();
      const KnownEnds::InUse inUse(std::any_cast<KnownEnds&>(ofLab));
      return press->Print(lab, black, known, inks);
    };
  };
  InksOfLabAndBlack::FindBlack findBlack;
  // Stays empty where Lab alone tells the colours, as there is no black to find then.
  if (!par.IsToldByLab()) findBlack = [=](auto amounts, auto black) { pipeline->FindBlack(amounts, black); };
  return std::make_shared<InksOfLabAndBlack>(InksOfLabAndBlack{
      .labs = MakeLabPoints(pipeline),
      .leastBlack = leastBlack,
      .findBlack = std::move(findBlack),
      .toInks = std::make_shared<LabBlackTable>(inks, par.MayExchangeInks() ? kOwn : 1, makePrint),
      .findByPoints = MakeFindByPoints(pipeline, *par.source)});
}

PointColours MakeInkPoints(LinkSample function, const TProcLinkPar& par) {
  const std::size_t sourceInks = par.source->GetNrInks(), inks = par.destination->GetNrInks();
  // SampleInks passes no place for a quality, so the wrapper gives the host one and drops what is
  // written there. isParallel is false because the host is promised calls by one thread at a time.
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
  // Each stretch of Labs makes its own sample, so that threads share none. One failure fails the
  // whole call, and device may be partly filled by then.
  const auto convert = [&](std::int32_t first, std::int32_t end) {
    const auto sample = pipeline.MakeShownSample();
    for (std::size_t i = first; i < static_cast<std::size_t>(end); ++i)
      if (!sample(labs.subspan(3 * i).first<3>(), {}, device.subspan(i * inks, inks))) return -1;
    return 0;
  };
  constexpr int kThreshold = 100;
  const auto count = static_cast<std::int32_t>(labs.size() / 3);
  // Begin has to succeed before any sample is made.
  return pipeline.Begin() && TQor::ParallelFor(convert, count, kThreshold) == 0;
}

// Turns a Lab seen on the given ground into one on the bare source, so that the ground itself ends
// as the source without ink. It is true without a change for intents that match appearance and for
// a source that already is on this ground. When it fails, shown is still untouched.
bool MoveToGroundOfSource(const TProcLinkPar& par, const TWFC& ground, ColorOut shown) {
  if (IsAppearanceMatch(par.intent) || par.source->IsOnBackground(&ground)) return true;
  const auto from = cdb_color_get_xyz(ground.background->GetColour(), par.illuminant, &par.observer,
                                      RenderingIntent::Absolute);
  const std::vector<double> noInk(par.source->GetNrInks(), 1.0);
  std::array<double, 3> to, light;
  if (!from || par.source->ToXYZOneInit(noInk, to, par.ToXYZ(RenderingIntent::Absolute)) != 0) return false;
  par.GetLibrary()->GetWhiteXYZ(par.illuminant, &par.observer, light);
  // Three steps in place: Lab under the light becomes XYZ, is carried from the white of the ground
  // to that of the source, and becomes Lab under the same light again.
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
  // Levels for each ink, chosen to keep all combinations within 20,000: 4 inks get 11 levels
  // (14,641 overprints) and 8 get 3 (6,561). The least of 2 takes over from 15 inks on, where it
  // makes 32,768.
  const int levels = std::max(2, static_cast<int>(std::pow(kMost, 1.0 / static_cast<double>(inks))));
  std::vector<double> overprints(inks, 1.0), known;
  for (std::size_t ink = 0; ink < inks; ++ink) {
    if (!par.MayPrint(ink)) continue;
    // The list so far has this ink at 1.0. A copy with the ink changed is added for each further
    // level, so the list grows by the factor levels; with 11 levels the ink runs 0.9, 0.8 and on
    // to 0. The copy is needed because the list grows while it is read.
    const std::vector<double> withoutIt = overprints;
    for (int level = 1; level < levels; ++level)
      for (std::size_t i = 0; i < withoutIt.size(); ++i)
        overprints.push_back(i % inks == ink ? 1 - level / (levels - 1.0) : withoutIt[i]);
  }
  // Combinations that the destination doesn't accept are dropped, so callers take the count from
  // the size of the result.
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
  // The first place is kept for the paper of the source; the printed colours follow it.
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
  // Triangulated mapping and pages that show what can be printed both overrule the setting for an
  // approximate table.
  const bool isApproximate = get(Settings::kApproximateGamutMapping) != 0 &&
                             get(Settings::kTriangulatedGamutMapping) == 0 &&
                             get(Settings::kVisualizeGamut) == 0;

  const std::size_t inks = par.destination->GetNrInks();
  auto table = NewLabToProcTable(static_cast<int>(inks));
  // FillTable calls this for runs of count Labs. A failed conversion gives -1, and what progress
  // returns is passed on, so that a callback can stop the work; either way no table comes out.
  const auto convert = [&](const double* labs, std::size_t count, double* out, double, double end) {
    const std::span values(out, count * inks);
    if (!FindInksOfLabs(pipeline, {labs, 3 * count}, values)) return -1;
    // A little less than 255, so that solids stay within a byte.
    constexpr double kFull = 254.999;
    for (double& value : values) value = (1 - value) * kFull;
    // One more than the 100 reached at the end of the table, so that progress doesn't count as
    // complete here.
    constexpr int kTotal = 101;
    return progress ? progress(nullptr, kTotal, static_cast<int>(100 * end)) : 0;
  };
  return table->FillTable(printed, convert, isApproximate, get(Settings::kIntermediateResolution)) == 0
             ? table
             : nullptr;
}

}  // namespace

// Finds the printed colours at once and leaves the long work to the returned function, which holds
// the pipeline and those colours and can be called later with a callback for progress. A null
// function means that a process cannot convert, so callers check it before the call.
LabToProcMaker PrepareLabToProcTable(std::shared_ptr<const LinkPipeline> pipeline) {
  auto printed = FindPrintedLabs(pipeline->GetProcesses());
  if (!printed) return nullptr;
  return
      [pipeline = std::move(pipeline), printed = *std::move(printed)](const TProcLink::Progress& progress) {
        return MakeLabToProcTable(*pipeline, printed, progress);
      };
}
