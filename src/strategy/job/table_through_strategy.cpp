#include "strategy/job/table_through_strategy.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <functional>
#include <iterator>
#include <map>
#include <numeric>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "cgats/column_inks.h"
#include "curve/tcorrectionpit.h"
#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "platform/colour/tcgats.h"
#include "platform/parallel/parallel_for.h"
#include "platform/text/fold.h"
#include "process/tprocfac.h"
#include "refinement/tprocrefinement.h"
#include "strategy/job/conversion_job.h"
#include "strategy/tcoltransf.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using Status = TableStatus;

// ---- samples: their values stand one sample after the other ----

// Calls `work` for each sample, on all cores.
template <class Work>
void ForSamples(std::size_t count, const Work& work) {
  constexpr std::int32_t kFew = 1000;
  const auto run = [&](std::int32_t first, std::int32_t end) {
    for (std::size_t sample = first; std::cmp_less(sample, end); ++sample) work(sample);
    return 0;
  };
  TQor::ParallelFor(run, static_cast<std::int32_t>(count), kFew);
}

// With a byte for each ink: 0 for none, 255 for solid.
struct Samples {
  std::vector<TQor::InkInfo> inks;
  Bytes bytes;

  std::size_t GetCount() const { return bytes.size() / inks.size(); }
  std::uint8_t At(std::size_t sample, std::size_t ink) const { return bytes[sample * inks.size() + ink]; }
};

constexpr int kSolid = 255;

// As images are made of the same percentages: halves go to the even byte.
std::uint8_t ToByte(double percent) {
  const double level = std::clamp(percent * 2.55, 0.0, double{kSolid});
  const int whole = static_cast<int>(level);
  const double rest = level - whole;
  const int isUp = int{rest >= 0.51} | (int{rest > 0.49} & whole);  // no branches: they would cost the most
  return static_cast<std::uint8_t>(whole + (isUp & 1));
}

std::vector<double> ToPercents(const Bytes& bytes) {
  std::vector<double> percents(bytes.size());
  ForSamples(bytes.size(), [&](std::size_t i) { percents[i] = bytes[i] * 100.0 / kSolid; });
  return percents;
}

// The first values of each sample, and 0 where there are no more.
std::vector<double> Fit(std::vector<double> percents, std::size_t inks, std::size_t wanted) {
  if (inks == wanted) return percents;
  std::vector<double> fitted(percents.size() / inks * wanted);
  ForSamples(percents.size() / inks, [&](std::size_t sample) {
    std::copy_n(percents.begin() + sample * inks, std::min(inks, wanted), fitted.begin() + sample * wanted);
  });
  return fitted;
}

// The same of a table.
std::vector<double> ReadPercents(const TCgats& table, std::size_t inks) {
  std::vector<double> percents(table.GetNrSamples() * inks);
  ForSamples(table.GetNrSamples(), [&](std::size_t sample) {
    const auto values = table.GetCoordinates(static_cast<int>(sample));
    std::copy_n(values.begin(), std::min(values.size(), inks), percents.begin() + sample * inks);
  });
  return percents;
}

Bytes ReadBytes(const TCgats& table, std::size_t inks) {
  Bytes bytes(table.GetNrSamples() * inks);
  ForSamples(table.GetNrSamples(), [&](std::size_t sample) {
    const auto values = table.GetCoordinates(static_cast<int>(sample));
    std::transform(values.begin(), values.begin() + std::min(values.size(), inks),
                   bytes.begin() + sample * inks, ToByte);
  });
  return bytes;
}

// ---- inks and processes ----

// As it is listed; null when there is none.
std::shared_ptr<TProc> FindPress(const TColTransf& strategy) {
  const auto lock = strategy.Lock();
  const auto processes = strategy.GetLibrary()->GetProcFac();
  return processes ? processes->FindProc(strategy.GetSrcDstProfileNames().WithDefaults().destination)
                   : nullptr;
}

int CountInksOfPress(const TColTransf& strategy) {
  const auto press = FindPress(strategy);
  return press ? press->GetNrInks() : 0;
}

std::shared_ptr<TProc> LoadPress(TColTransf& strategy) {
  const auto lock = strategy.Lock();
  return strategy.LoadDstProc();
}

// On the substrate, where that shows. Null when there is none.
std::shared_ptr<TProc> LoadSource(TColTransf& strategy) {
  const auto lock = strategy.Lock();
  auto source = strategy.LoadSrcProc();
  const bool isAbsolute = strategy.GetIntent() == TQor::RenderingIntent::Absolute;
  const auto substrate = source && isAbsolute ? strategy.GetSubstrateWfc() : nullptr;
  return substrate ? strategy.GetLibrary()->GetProcFac()->MakeProc(source, substrate) : source;
}

struct TableInk {
  TQor::InkInfo ink;  // as a job has it
  InkHandle printed;  // as the strategy maps and modifies it
  int processInk;     // its number in the source, or -1
};

// "book/ink"; nothing without a "/".
std::optional<TQor::InkInfo> ParseInk(std::string_view description) {
  const auto slash = description.find('/');
  if (slash == std::string_view::npos) return std::nullopt;
  return TQor::InkInfo(std::string(description.substr(0, slash)), std::string(description.substr(slash + 1)));
}

std::optional<std::vector<TableInk>> FindSpotInks(TColTransf& strategy, const TCgats& table) {
  const auto lock = strategy.Lock();
  const auto database = strategy.GetLibrary()->GetInkDatabase();
  std::vector<TableInk> inks;
  for (const std::string& description : table.GetSpotColorDescriptions()) {
    const auto info = ParseInk(description);
    if (!info) return std::nullopt;
    const InkHandle mapped = database->NewInkByInfo(strategy.MapInk(*info));
    const InkHandle printed = strategy.ModifyInk(mapped);
    if (!printed) return std::nullopt;
    // A mapping can be all that the library knows of an ink.
    const TQor::InkInfo known = database->NewInkByInfo(*info) ? *info : mapped->GetInkInfo();
    inks.push_back({known, printed, strategy.GetProcessInkIndex(mapped->GetInkInfo())});
  }
  return inks;
}

// ---- converting ----

// As a job of all samples at once. Nothing when that fails; the strategy tells why.
std::optional<Samples> ConvertSamplesThroughStrategy(TColTransf& strategy, const Samples& samples,
                                                     std::string_view refinement,
                                                     const ConversionRequest::Progress& progress) {
  ConversionRequest request{.inks = {}, .progress = progress, .refinement = std::string(refinement)};
  for (const TQor::InkInfo& ink : samples.inks)
    request.inks.push_back(strategy.GetLibrary()->GetInkDatabase()->NewInkByInfo(ink));
  std::shared_ptr<ConversionJob> job;
  Samples converted;
  {
    const auto lock = strategy.Lock();
    job = strategy.PrepareJob(request);
    if (!job) return std::nullopt;
    converted.inks = strategy.GetNamesOfDstProcInks();
  }
  std::ranges::copy(job->GetOutputSpace().GetFurtherInks(converted.inks), std::back_inserter(converted.inks));
  const int inks = static_cast<int>(samples.inks.size()), outputs = static_cast<int>(converted.inks.size());
  converted.bytes.resize(samples.GetCount() * outputs);
  const auto in = PlanesOf(samples.bytes.data(), inks);
  const auto out = PlanesOf(converted.bytes.data(), outputs);
  const int count = static_cast<int>(samples.GetCount());
  if (job->Convert(in.data(), out.data(), count, inks, outputs) != 0) return std::nullopt;
  return converted;
}

// By a refinement of the press. Values stay without one that can be read; false when it is for other inks.
bool Refine(const TableRequest& request, int inks, std::vector<double>& percents) {
  const std::string_view name = request.refinement;
  if (name.empty() || EqualsCi(name, "None")) return true;
  const auto refinement = TProcRefinement::Load(request.strategy.GetLibrary(), name);
  if (!refinement) {
    request.strategy.Warn("TColTransf::ConvertCgats : There is no readable refinement \"" +
                          std::string(name) + "\". The values stay as they are.");
    return true;
  }
  const auto press = LoadPress(request.strategy);
  const bool isForPress = press && refinement->SetPress(press).empty();
  const auto converter = isForPress ? refinement->GetConverter(0, kSolid) : nullptr;
  if (!converter || !converter->Prepare()) return false;
  if (const std::string other = refinement->TellOtherState(); !other.empty())
    request.strategy.Warn("TColTransf::ConvertCgats : " + other);
  Bytes bytes = ReadBytes(request.table, inks);
  const auto in = PlanesOf<const std::uint8_t>(bytes.data(), inks);
  const auto out = PlanesOf(bytes.data(), inks);
  const LinkPixels pixels{
      .in = in, .inStep = inks, .out = out, .outStep = inks, .count = bytes.size() / inks};
  if (ConvertPixels(*converter, pixels) != 0) return false;
  percents = ToPercents(bytes);
  return true;
}

// ---- colours ----

struct Colours {
  std::vector<double> lab, xyz;  // three for each sample
};

// Fills in the device values of samples from the first on.
using GetDevice = std::function<void(std::size_t first, std::span<double> device)>;

// As hosts get them from the process.
std::optional<Colours> GetColours(TProc& process, std::size_t count, const GetDevice& getDevice) {
  constexpr std::size_t kBlock = 256;
  const TLibrary& library = *process.GetLibrary();
  const std::string& own = process.GetHeader().illum;
  const TProc::ToXYZPar par{.illuminant =
                                own.empty() ? library.GetDefaultIlluminant() : library.GetIlluminant(own)};
  const auto space = par.illuminant ? process.GetLabSpace(par.intent, par.illuminant, nullptr) : std::nullopt;
  if (!space || process.PrepareToXYZ(par) != 0) return std::nullopt;
  Colours colours{std::vector<double>(3 * count), std::vector<double>(3 * count)};
  const auto convert = [&](std::int32_t first, std::int32_t end) {
    std::vector<double> values(kBlock * process.GetNrInks());
    for (std::size_t block = first; std::cmp_less(block, end); block += kBlock) {
      const std::size_t size = std::min(kBlock, end - block);
      const auto device = std::span(values).first(size * process.GetNrInks());
      const auto xyz = std::span(colours.xyz).subspan(3 * block, 3 * size),
                 lab = std::span(colours.lab).subspan(3 * block, 3 * size);
      getDevice(block, device);
      if (process.DoToXYZArray(device, xyz, par) != 0) return -1;
      space->XYZToLab(xyz, lab);
      TLabSpace::ClampLab(lab);
    }
    return 0;
  };
  if (TQor::ParallelFor(convert, static_cast<std::int32_t>(count), kBlock) != 0) return std::nullopt;
  return colours;
}

// The device value that prints for each byte of an ink, with the dot gain that the strategy simulates.
using Levels = std::array<double, kSolid + 1>;

std::vector<Levels> MakeLevels(TColTransf& strategy, const std::vector<TQor::InkInfo>& inks) {
  const auto lock = strategy.Lock();
  const StrategySettings& settings = strategy.GetSettings();
  const auto load = [&](const std::string& curve) {
    return curve.empty() ? TPit() : TCorrectionPit(*strategy.GetLibrary(), curve);
  };
  const TPit general = load(settings.defaultDgc);
  std::vector<Levels> levels;
  for (const TQor::InkInfo& ink : inks) {
    const auto own = std::ranges::find(settings.inkBasedDgcs, ink, &InkCurve::ink);
    const TPit curve = own == settings.inkBasedDgcs.end() ? general : load(own->curve);
    Levels& ofInk = levels.emplace_back();
    for (int byte = 0; byte <= kSolid; ++byte)
      ofInk[byte] = curve.NominalToPrinted(1 - double(byte) / kSolid);
  }
  return levels;
}

// Samples that one process prints, and for each of its inks the column of the table, or -1.
struct Print {
  std::shared_ptr<TProc> process;
  std::vector<int> columns;
  std::vector<std::size_t> samples{};
};

GetDevice FindDeviceValues(const Print& print, const Samples& samples, const std::vector<Levels>& levels) {
  return [&](std::size_t first, std::span<double> device) {
    auto value = device.begin();
    for (std::size_t i = first; value != device.end(); ++i)
      for (const int column : print.columns)
        *value++ = column < 0 ? 1 : levels[column][samples.At(print.samples[i], column)];
  };
}

// All samples. Inks that the process lacks are left out.
Print MakePrint(const std::shared_ptr<TProc>& process, const Samples& samples) {
  Print print{process, {}, std::vector<std::size_t>(samples.GetCount())};
  std::iota(print.samples.begin(), print.samples.end(), 0);
  for (const TQor::InkInfo& info : process->GetInkInfo()) {
    const auto ink = std::ranges::find(samples.inks, info);
    print.columns.push_back(ink == samples.inks.end() ? -1 : static_cast<int>(ink - samples.inks.begin()));
  }
  return print;
}

// ---- tables of spot inks ----

// Which inks a sample prints with: only with those of the process, with several others, or with one other
// ink, whose number it is then.
constexpr int kProcess = -1, kOverprint = -2;

int FindPrint(const Samples& samples, std::size_t sample, const std::vector<TableInk>& inks) {
  int spot = kProcess;
  bool hasProcessInks = false;
  for (int ink = 0; ink < std::ssize(inks); ++ink) {
    if (samples.At(sample, ink) == 0) continue;
    if (inks[ink].processInk >= 0)
      hasProcessInks = true;
    else
      spot = spot == kProcess ? ink : kOverprint;
  }
  return spot != kProcess && hasProcessInks ? kOverprint : spot;
}

// An ink alone looks as it was measured, whatever the paper of the source.
Print MakePrint(int kind, const std::shared_ptr<TProc>& source, const std::vector<TableInk>& inks,
                TQor::OverprintModel model) {
  const auto processes = source->GetLibrary()->GetProcFac();
  if (kind >= 0) return {processes->MakeProc(TProcFac::Inks{.inks = {inks[kind].printed}}), {kind}};
  if (kind == kProcess) {
    Print print{source, std::vector<int>(source->GetNrInks(), -1)};
    for (int ink = 0; ink < std::ssize(inks); ++ink)
      if (inks[ink].processInk >= 0) print.columns[inks[ink].processInk] = ink;
    return print;
  }
  TProcFac::Unified wanted{.inks = {}, .base = source, .background = source->GetWFC(), .inkModel = model};
  for (const TableInk& ink : inks) {
    if (ink.processInk >= 0 && ink.processInk == source->GetKInk())
      wanted.kInk = static_cast<int>(wanted.inks.size());
    wanted.inks.push_back(ink.printed);
  }
  std::vector<int> columns(inks.size());
  std::iota(columns.begin(), columns.end(), 0);
  return {processes->MakeUnifiedProc(wanted), std::move(columns)};
}

// Device values of the default press, on which spot inks are shown; a trace of each ink marks them.
bool MatchOnDefaultPress(TProc& press, const std::vector<double>& lab, std::vector<double>& device) {
  constexpr double kTrace = 0.98;
  const TProc::FromLabOptions options{.resolution = TQor::Resolution{1},
                                      .prefersProfileTable = true,
                                      .gamutMapping = TQor::GamutMapping::Default};
  if (press.FromLab(lab, device, {}, options) != 0) return false;
  for (double& value : device) value = std::min(value, kTrace);
  return true;
}

// Gives the samples their colours, and percent of the inks that show them: those of the source, or of the
// default press. False when a colour cannot be told.
bool ShowSpotInks(TColTransf& strategy, const std::shared_ptr<TProc>& source,
                  const std::vector<TableInk>& inks, const Samples& samples, TCgats::Samples& shown) {
  const auto lock = strategy.Lock();
  const auto defaultPress = strategy.GetLibrary()->GetProcFac()->MakeProc(kDefaultProcess);
  std::vector<TQor::InkInfo> printed;
  for (const TableInk& ink : inks) printed.push_back(ink.printed->GetInkInfo());
  const std::vector<Levels> levels = MakeLevels(strategy, printed);
  const TQor::OverprintModel model = strategy.GetSettings().overprintModel;
  std::map<int, Print> prints;
  for (std::size_t sample = 0; sample < samples.GetCount(); ++sample) {
    const int kind = FindPrint(samples, sample, inks);
    if (!prints.contains(kind)) prints[kind] = MakePrint(kind, source, inks, model);
    prints[kind].samples.push_back(sample);
  }

  shown.lab.resize(3 * samples.GetCount());
  shown.xyz.resize(3 * samples.GetCount());
  shown.device.resize(shown.inks * samples.GetCount());
  for (const auto& [kind, print] : prints) {
    if (!print.process || !defaultPress) return false;
    const GetDevice getDevice = FindDeviceValues(print, samples, levels);
    const auto colours = GetColours(*print.process, print.samples.size(), getDevice);
    if (!colours) return false;
    const std::size_t width = (kind == kProcess ? source : defaultPress)->GetNrInks();
    std::vector<double> device(print.samples.size() * width);
    if (kind == kProcess)
      getDevice(0, device);
    else if (!MatchOnDefaultPress(*defaultPress, colours->lab, device))
      return false;
    const std::size_t taken = std::min({width, std::size_t(shown.inks), std::size_t(source->GetNrInks())});
    for (std::size_t i = 0; i < print.samples.size(); ++i) {
      const std::size_t sample = print.samples[i];
      std::copy_n(&colours->lab[3 * i], 3, &shown.lab[3 * sample]);
      std::copy_n(&colours->xyz[3 * i], 3, &shown.xyz[3 * sample]);
      for (std::size_t ink = 0; ink < taken; ++ink)
        shown.device[sample * shown.inks + ink] = 100 * (1 - device[i * width + ink]);
    }
  }
  return true;
}

// ---- the new table ----

constexpr int kMostInks = 4, kCustomInks = 7;  // of tables that tell colours

bool PutColours(TProc& process, std::size_t count, const GetDevice& getDevice, TCgats::Samples& made) {
  auto colours = GetColours(process, count, getDevice);
  if (!colours) return false;
  made.lab = std::move(colours->lab);
  made.xyz = std::move(colours->xyz);
  return true;
}

// The table's own values, refined, or with the colours that they have on the press.
Status TakeValues(const TableRequest& request, TCgats::Samples& made) {
  const int inks = CountInksOfPress(request.strategy);
  std::vector<double> percents = ReadPercents(request.table, inks);
  if (request.valuesOnly) {
    const bool isRefined = Refine(request, inks, percents);
    made = {.inks = inks, .device = std::move(percents)};
    return isRefined ? Status::done : Status::notConverted;
  }
  const auto press = LoadPress(request.strategy);
  if (!press) return Status::noPress;
  const auto getDevice = [&](std::size_t first, std::span<double> device) {
    std::transform(percents.begin() + first * inks, percents.begin() + first * inks + device.size(),
                   device.begin(), [](double percent) { return 1 - percent / 100; });
  };
  if (!PutColours(*press, request.table.GetNrSamples(), getDevice, made)) return Status::noColour;
  made.inks = std::min(inks, kMostInks);
  made.device = Fit(std::move(percents), inks, made.inks);
  return Status::done;
}

// Process colours in a table for a press of so many inks. What no such ink can show is 66.6 % of each.
std::vector<double> ShowProcessColours(const TCgats& table, int inks) {
  constexpr double kBeyond = 66.6;
  std::vector<double> percents = ReadPercents(table, inks);
  if (table.GetNrProcessColors() <= inks) return percents;
  ForSamples(table.GetNrSamples(), [&](std::size_t sample) {
    const auto beyond = table.GetCoordinates(static_cast<int>(sample)).subspan(inks);
    if (std::ranges::any_of(beyond, [](double percent) { return percent > 0; }))
      std::fill_n(percents.begin() + sample * inks, inks, kBeyond);
  });
  return percents;
}

// The inks that the columns of the table stand for: spot inks by name, others as the first ones of the
// source. Nothing for an unknown ink, and when the source has fewer.
std::optional<std::vector<TableInk>> FindInks(TColTransf& strategy, const TProc& source,
                                              const TCgats& table) {
  if (table.IsSpotColorDefined()) return FindSpotInks(strategy, table);
  std::vector<TableInk> inks;
  for (const TQor::InkInfo& ink : source.GetInkInfo())
    inks.push_back({ink, nullptr, static_cast<int>(inks.size())});
  if (std::cmp_less(inks.size(), table.GetNrProcessColors())) return std::nullopt;
  inks.resize(table.GetNrProcessColors());
  return inks;
}

// The colours that the samples have on the source of the strategy.
Status TellColours(const TableRequest& request, const std::shared_ptr<TProc>& source,
                   const std::vector<TableInk>& inks, const Samples& samples, TCgats::Samples& made) {
  const TCgats& table = request.table;
  const int pressInks = CountInksOfPress(request.strategy);
  if (pressInks == 0) return Status::noPress;
  made.inks = std::min(pressInks, kMostInks);
  if (table.IsSpotColorDefined() && !request.before)
    return ShowSpotInks(request.strategy, source, inks, samples, made) ? Status::done : Status::noColour;

  const std::vector<Levels> levels = MakeLevels(request.strategy, samples.inks);
  const Print print = MakePrint(source, samples);
  if (!PutColours(*source, samples.GetCount(), FindDeviceValues(print, samples, levels), made))
    return Status::noColour;
  if (table.IsSpotColorDefined()) {
    made.device.resize(made.inks * samples.GetCount());
  } else if (table.IsCustomDefined() && table.GetNrProcessColors() == kCustomInks) {
    made.inks = kCustomInks;
    made.device = ReadPercents(table, kCustomInks);
    made.processColors = table.GetCustomProcessColorDescriptions();
  } else {
    made.device = Fit(ShowProcessColours(table, pressInks), pressInks, made.inks);
  }
  return Status::done;
}

// What the strategy prints, or the colours that the samples are to have.
Status ConvertValues(const TableRequest& request, TCgats::Samples& made) {
  const TCgats& table = request.table;
  auto source = LoadSource(request.GetFirst());
  if (!source) return Status::noSource;
  const auto inks = FindInks(request.GetFirst(), *source, table);
  if (!inks) return table.IsSpotColorDefined() ? Status::noSource : Status::tooManyColours;
  std::optional<Samples> samples{{.inks = {}, .bytes = ReadBytes(table, inks->size())}};
  for (const TableInk& ink : *inks) samples->inks.push_back(ink.ink);
  if (request.before) {
    samples = ConvertSamplesThroughStrategy(*request.before, *samples, {}, request.progress);
    source = LoadSource(request.strategy);
  }
  if (samples && request.valuesOnly)
    samples = ConvertSamplesThroughStrategy(request.strategy, *samples, request.refinement, request.progress);
  if (!samples) return Status::notConverted;
  if (!source) return Status::noSource;
  if (!request.valuesOnly) return TellColours(request, source, *inks, *samples, made);
  made.inks = CountInksOfPress(request.strategy);
  made.device = Fit(ToPercents(samples->bytes), samples->inks.size(), made.inks);
  return Status::done;
}

}  // namespace

TableStatus ConvertTableThroughStrategy(const TableRequest& request, std::shared_ptr<TCgats>& converted) {
  const TCgats& table = request.table;
  if (table.GetErrorCode() != TCgats::kSound) return Status::tableInError;
  if (table.GetNrSamples() == 0 || !(table.ContainsProcessColors() || table.IsSpotColorDefined()))
    return Status::nothingToConvert;
  if (!table.ContainsProcessColors() && !request.converts) return Status::onlySpotColours;
  TCgats::Samples made;
  const Status status = (request.converts ? ConvertValues : TakeValues)(request, made);
  if (status != Status::done) return status;
  const auto press = request.valuesOnly ? FindPress(request.strategy) : nullptr;
  if (press)
    made.processColors = NameColorants(*press->GetLibrary(), press->GetInkInfo(), press->GetInkSet(true));
  converted = std::make_shared<TCgats>(std::move(made));
  if (press) converted->SetInkSet(press->GetInkSet(true));
  return converted->GetErrorCode() == TCgats::kSound ? Status::done : Status::outputInError;
}
