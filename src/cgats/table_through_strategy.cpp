/*
 * Converts the samples of a CGATS table through a strategy and builds a new table, either of the
 * percents that come out or of Lab and XYZ colours with percents to show them. The exported
 * function at the end packs its arguments into a Request, and ConvertCgatsThroughStrategy sends it
 * to ConvertValues or TakeValues, which fill the lists of the new table. Values change scale on
 * the way: percent in rows, bytes up to 255 for solid in Samples, and 1 for no ink down to 0 for
 * solid in processes. Column order ties these together, since inks, bytes, levels and prints refer
 * to each other by index. Steps that load processes or prepare a job hold the strategy's lock,
 * while the conversion itself runs after it is released.
 */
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

#include "curve/tcorrectionpit.h"
#include "ink/database/tinkdatabase.h"
#include "library/exported.h"
#include "platform/colour/tcgats.h"
#include "platform/parallel/parallel_for.h"
#include "platform/text/fold.h"
#include "process/tprocfac.h"
#include "refinement/tprocrefinement.h"
#include "strategy/job/conversion_job.h"
#include "strategy/tcoltransf.h"
#include "tqor/strategy_jobs.h"

// Tables of samples as a strategy converts them, and how these look.

namespace {

using Bytes = std::vector<std::uint8_t>;
using Rows = std::vector<std::vector<double>>;
using Strategy = std::shared_ptr<TColTransf>;

// As hosts are told.
enum Status : int {
  kDone = 0,
  kTableInError = -1,
  kNothingToConvert = -2,
  kNoSource = -3,
  kTooManyColours = -4,
  kNotConverted = -5,
  // The number -6 is not in use. Hosts get these values as plain ints, so closing the gap would
  // change what they are told.
  kNoPress = -7,
  kNoColour = -8,
  kOutputInError = -9,
  kOnlySpotColours = -10,
  kNoStrategy = -11
};

// Holds references, a view and plain pointers, so all that it refers to has to outlive the call.
// The exported function keeps the handles alive while it runs.
struct Request {
  const TCgats& table;
  TColTransf& strategy;
  TColTransf* before;  // which converts first; null for none
  std::string_view refinement;
  const ConversionRequest::Progress& progress;

  // The strategy that the table's own columns enter, whose source and mappings therefore decide
  // which inks they are.
  TColTransf& GetFirst() const { return before ? *before : strategy; }
};

// ---- samples ----

// One sample after the other, with a byte for each ink: 0 for none, 255 for solid.
struct Samples {
  // In the order of the bytes within a sample; the size is also the step from one sample to the
  // next.
  std::vector<TQor::InkInfo> inks;
  Bytes bytes;

  // Needs at least one ink, as it divides by their number: 12 bytes of 4 inks are 3 samples.
  int GetCount() const { return static_cast<int>(bytes.size() / inks.size()); }
  std::uint8_t At(int sample, std::size_t ink) const { return bytes[sample * inks.size() + ink]; }
};

constexpr int kSolid = 255;
constexpr double kLevelsOfPercent = 2.55;

// As images are made of the same percentages: halves go to the even byte.
std::uint8_t ToByte(double percent) {
  // Clamped before the casts, so that 120 percent gives 255 and a negative value 0 instead of a
  // number outside the byte.
  const double level = std::clamp(percent * kLevelsOfPercent, 0.0, double{kSolid});
  const int whole = static_cast<int>(level);
  const double rest = level - whole;
  // A window and not a test for 0.5, because the product may miss the half by a rounding error. 50
  // percent is level 127.5 and goes up to 128, while 30 percent is 76.5 and stays at 76.
  if (rest > 0.49 && rest < 0.51) return static_cast<std::uint8_t>(whole + whole % 2);
  return static_cast<std::uint8_t>(level + 0.5);
}

// Joins the rows without marking where one ends, so each must be as wide as the list of inks that
// the bytes are later read with.
Bytes ToBytes(const Rows& rows) {
  Bytes bytes;
  for (const auto& row : rows) std::ranges::transform(row, std::back_inserter(bytes), ToByte);
  return bytes;
}

// The first values of each sample, in percent.
Rows ToRows(const Bytes& bytes, std::size_t inks, std::size_t width) {
  Rows rows;
  for (std::size_t first = 0; first < bytes.size(); first += inks) {
    auto& row = rows.emplace_back(width);
    // Stops at the smaller of both numbers. With 6 inks and a width of 4 the last two bytes of a
    // sample are dropped; with 3 inks the fourth value stays 0, which is no ink.
    for (std::size_t ink = 0; ink < std::min(inks, width); ++ink)
      row[ink] = bytes[first + ink] / kLevelsOfPercent;
  }
  return rows;
}

// Cuts a flat list into rows without changing the values. Their number has to be a multiple of
// width, or the last step would read past the end, and width must not be 0.
Rows ToRows(std::span<const double> values, std::size_t width) {
  Rows rows;
  rows.reserve(values.size() / width);
  for (; !values.empty(); values = values.subspan(width))
    rows.emplace_back(values.begin(), values.begin() + width);
  return rows;
}

Rows ReadRows(const TCgats& table, std::size_t width) {
  Rows rows;
  rows.reserve(table.GetNrSamples());
  for (int sample = 0; sample < table.GetNrSamples(); ++sample) {
    const auto values = table.GetCoordinates(sample);
    // Brings each row to the width asked for: missing inks are added as 0 percent, surplus ones
    // are cut off at the end.
    rows.emplace_back(values.begin(), values.end()).resize(width);
  }
  return rows;
}

// ---- inks and processes ----

int CountInksOfPress(const TColTransf& strategy) {
  // Asks by the name of the destination, without loading its process. The result is 0 when the
  // library has no process factory, and ListColours reports a count of 0 as a missing press.
  const auto processes = strategy.GetLibrary()->GetProcFac();
  return processes ? processes->GetNrs(strategy.GetSrcDstProfileNames().WithDefaults().destination) : 0;
}

// The lock covers the loading alone; the shared pointer keeps the process alive for the caller
// afterwards.
std::shared_ptr<TProc> LoadPress(TColTransf& strategy) {
  const auto lock = strategy.Lock();
  return strategy.LoadDstProc();
}

// On the substrate, where that shows. Null when there is none.
std::shared_ptr<TProc> LoadSource(TColTransf& strategy) {
  const auto lock = strategy.Lock();
  auto source = strategy.LoadSrcProc();
  const bool isAbsolute = strategy.GetSrcDstProfileNames().intent == TQor::RenderingIntent::Absolute;
  // Also null when there is no source, so the return below then hands on the null source without
  // asking the factory.
  const auto substrate = source && isAbsolute ? strategy.GetSubstrateWfc() : nullptr;
  return substrate ? strategy.GetLibrary()->GetProcFac()->MakeProc(source, substrate) : source;
}

// One for each column of the table, in column order, so that its index can be used with
// Samples::At.
struct TableInk {
  TQor::InkInfo ink;  // as a job has it
  // FindInks leaves this null for tables without spot inks. LookAtSpotInks and the prints made for
  // it use it without a check, and ListColours calls them for spot tables alone.
  InkHandle printed;  // as the strategy maps and modifies it
  int processInk;     // its number in the source, or -1
};

// "book/ink"; nothing without a "/".
std::optional<TQor::InkInfo> ParseInk(std::string_view description) {
  // Splits at the first slash, so later ones belong to the ink: "a/b/c" is the ink "b/c" of the
  // book "a".
  const auto slash = description.find('/');
  if (slash == std::string_view::npos) return std::nullopt;
  return TQor::InkInfo(std::string(description.substr(0, slash)), std::string(description.substr(slash + 1)));
}

// Fails as a whole when one description can't be read or its ink can't be had. Leaving out just
// that ink would shift the columns after it against the samples.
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
    // The index is that of the mapped ink. A spot ink that is mapped to an ink of the source thus
    // counts as a process ink in FindPrint, though the table names it as a spot.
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
  // In the order of the samples' bytes, as the planes handed to the job below follow the same
  // order.
  for (const TQor::InkInfo& ink : samples.inks)
    request.inks.push_back(strategy.GetLibrary()->GetInkDatabase()->NewInkByInfo(ink));
  std::shared_ptr<ConversionJob> job;
  Samples converted;
  {
    // Held for preparing the job and reading the names of its inks together, so both come from the
    // same state of the strategy. The block ends before Convert, which may take long.
    const auto lock = strategy.Lock();
    job = strategy.PrepareJob(request);
    if (!job) return std::nullopt;
    converted.inks = strategy.GetNamesOfDstProcInks();
  }
  // Further inks of the output go behind those of the press. ConvertValues relies on that when it
  // keeps only the first values of each sample.
  std::ranges::copy(job->GetOutputSpace().GetFurtherInks(converted.inks), std::back_inserter(converted.inks));
  const int inks = static_cast<int>(samples.inks.size()), outputs = static_cast<int>(converted.inks.size());
  // Has to be done before the planes are taken, since they point into this buffer and resizing
  // could move it. The factors are multiplied as size_t because the product may exceed an int.
  converted.bytes.resize(static_cast<std::size_t>(samples.GetCount()) * outputs);
  const auto in = PlanesOf(samples.bytes.data(), inks);
  const auto out = PlanesOf(converted.bytes.data(), outputs);
  if (job->Convert(in.data(), out.data(), samples.GetCount(), inks, outputs) != 0) return std::nullopt;
  return converted;
}

// By a refinement of the press. Values stay without one that can be read; false when it is for other inks.
bool Refine(const Request& request, Rows& rows) {
  const std::string_view name = request.refinement;
  const auto refinement = name.empty() || EqualsCi(name, "None")
                              ? nullptr
                              : TProcRefinement::Load(request.strategy.GetLibrary(), name);
  if (!refinement) return true;
  // Needs at least one row. ConvertCgatsThroughStrategy turns away tables without samples before
  // it gets here.
  const std::size_t inks = rows[0].size();
  const auto converter =
      std::cmp_equal(refinement->GetNrInks(), inks) ? refinement->GetConverter(0, kSolid) : nullptr;
  if (!converter || !converter->Prepare()) return false;
  // The refinement works on bytes, so even a value that it doesn't alter comes back in steps of
  // 1/255: 33 percent becomes byte 84 and returns as about 32.94.
  Bytes bytes = ToBytes(rows);
  const auto in = PlanesOf<const std::uint8_t>(bytes.data(), refinement->GetNrInks());
  // Both sets of planes point into the same buffer, so the pixels are converted in place.
  const auto out = PlanesOf(bytes.data(), refinement->GetNrInks());
  const auto step = static_cast<std::ptrdiff_t>(inks);
  if (ConvertPixels(*converter,
                    {.in = in, .inStep = step, .out = out, .outStep = step, .count = rows.size()}) != 0)
    return false;
  rows = ToRows(bytes, inks, inks);
  return true;
}

// ---- colours ----

struct Colours {
  std::vector<double> lab, xyz;  // three for each sample
};

// As hosts get them from the process.
std::optional<Colours> GetColours(TProc& process, const std::vector<double>& device) {
  const TLibrary& library = *process.GetLibrary();
  const std::string& own = process.GetHeader().illum;
  // An illuminant named by the process goes before the library's default. A null light ends in an
  // empty result, as no Lab space is made for it.
  const TIlluminant* const light = own.empty() ? library.GetDefaultIlluminant() : library.GetIlluminant(own);
  // Device values lie sample after sample, one for each ink of the process. Callers must supply
  // them in just that width, or the samples shift.
  const auto count = device.size() / process.GetNrInks();
  Colours colours{std::vector<double>(3 * count), std::vector<double>(3 * count)};
  const auto space =
      light ? process.GetLabSpace(TQor::RenderingIntent::Absolute, light, nullptr) : std::nullopt;
  if (!space || process.ToXYZ(device, colours.xyz, {.illuminant = light}) != 0) return std::nullopt;
  const auto toLab = [&](std::int32_t first, std::int32_t end) {
    // The range counts samples and the lists hold three values for each: samples 1000 to 1999 are
    // values 3000 to 5999. Ranges that don't overlap write to separate parts, so the threads need
    // no lock.
    const std::size_t begin = 3 * first, size = 3 * (end - first);
    const auto lab = std::span(colours.lab).subspan(begin, size);
    space->XYZToLab(std::span(colours.xyz).subspan(begin, size), lab);
    TLabSpace::ClampLab(lab);
    return 0;
  };
  constexpr std::int32_t kFew = 1000;
  TQor::ParallelFor(toLab, static_cast<std::int32_t>(count), kFew);
  return colours;
}

// The device value that prints for each byte of an ink, with the dot gain that the strategy simulates.
using Levels = std::array<double, kSolid + 1>;

// Gives one list for each ink, in the order of inks, so that the column number of a sample finds
// its levels. With the 256 results worked out beforehand, a sample costs a lookup instead of a
// curve evaluation.
std::vector<Levels> MakeLevels(TColTransf& strategy, const std::vector<TQor::InkInfo>& inks) {
  const auto lock = strategy.Lock();
  const StrategySettings& settings = strategy.GetSettings();
  const TPit none;
  const TPit general =
      settings.defaultDgc.empty() ? none : TCorrectionPit(*strategy.GetLibrary(), settings.defaultDgc);
  std::vector<Levels> levels;
  for (const TQor::InkInfo& ink : inks) {
    const auto own = std::ranges::find(settings.inkBasedDgcs, ink, &InkCurve::ink);
    // An ink that is listed but has no curve gets none, not the general one; the general curve is
    // for inks that aren't listed.
    const TPit& curve = own == settings.inkBasedDgcs.end() ? general : own->curve ? *own->curve : none;
    Levels& ofInk = levels.emplace_back();
    for (int byte = 0; byte <= kSolid; ++byte)
      ofInk[byte] = curve.NominalToPrinted(1 - double(byte) / kSolid);
  }
  return levels;
}

// Samples that one process prints, and for each of its inks the column of the table, or -1.
struct Print {
  // MakePrint can leave this null when the factory makes no process, so LookAtSpotInks checks it
  // before use.
  std::shared_ptr<TProc> process;
  std::vector<int> columns;
  std::vector<int> samples{};
};

// Gives the values of the print's samples in the order of print.samples, so the first row belongs
// to print.samples[0] and not to sample 0. An ink without a column gets 1, which is no ink.
std::vector<double> GetDeviceValues(const Print& print, const Samples& samples,
                                    const std::vector<Levels>& levels) {
  std::vector<double> device;
  device.reserve(print.samples.size() * print.columns.size());
  for (const int sample : print.samples)
    for (const int column : print.columns)
      device.push_back(column < 0 ? 1 : levels[column][samples.At(sample, column)]);
  return device;
}

std::vector<int> CountUp(int count) {
  std::vector<int> numbers(count);
  std::iota(numbers.begin(), numbers.end(), 0);
  return numbers;
}

// All samples. Inks that the process lacks are left out.
Print MakePrint(const std::shared_ptr<TProc>& process, const Samples& samples) {
  Print print{process, {}, CountUp(samples.GetCount())};
  for (const TQor::InkInfo& info : process->GetInkInfo()) {
    // Matched by ink and not by position. A process of C, M, Y, K and samples of K, C give the
    // columns 1, -1, -1, 0.
    const auto ink = std::ranges::find(samples.inks, info);
    print.columns.push_back(ink == samples.inks.end() ? -1 : static_cast<int>(ink - samples.inks.begin()));
  }
  return print;
}

// ---- tables of spot inks ----

// Which inks a sample prints with: only with those of the process, with several others, or with one other
// ink, whose number it is then.
constexpr int kProcess = -1, kOverprint = -2;

// Takes each ink above 0 in turn. If inks 0 and 1 are of the process and 2 and 3 are not, then ink
// 2 alone gives 2, inks 2 and 3 give kOverprint, and so do 0 and 2. A blank sample gives kProcess.
int FindPrint(const Samples& samples, int sample, const std::vector<TableInk>& inks) {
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
    // Starts with no column for any ink of the source, then enters those that the table has at
    // their number in the source. The rest print as no ink.
    Print print{source, std::vector<int>(source->GetNrInks(), -1)};
    for (int ink = 0; ink < std::ssize(inks); ++ink)
      if (inks[ink].processInk >= 0) print.columns[inks[ink].processInk] = ink;
    return print;
  }
  TProcFac::Unified wanted{.inks = {}, .base = source, .background = source->GetWFC(), .inkModel = model};
  for (const TableInk& ink : inks) {
    // The size before the ink is added is the position that it is about to get. The test for 0 or
    // more keeps spot inks, which have -1, from being taken for the black one.
    if (ink.processInk >= 0 && ink.processInk == source->GetKInk())
      wanted.kInk = static_cast<int>(wanted.inks.size());
    wanted.inks.push_back(ink.printed);
  }
  // All inks of the table were added in column order, so ink i of this process is column i.
  return {processes->MakeUnifiedProc(wanted), CountUp(static_cast<int>(inks.size()))};
}

// Turns device values back into percent: 0.25 becomes 75. The list is taken by value because it is
// changed on the way.
Rows ToPercentRows(std::vector<double> device, std::size_t inks) {
  for (double& value : device) value = 100 * (1 - value);
  return ToRows(device, inks);
}

// Percent of each ink of the default press, on which spot inks are shown; a trace of each marks them.
std::optional<Rows> MatchOnDefaultPress(const TLibrary& library, const std::vector<double>& lab) {
  constexpr double kTrace = 0.98;
  const auto press = library.GetProcFac()->MakeProc(kDefaultProcess);
  if (!press) return std::nullopt;
  std::vector<double> device(lab.size() / 3 * press->GetNrInks());
  const TProc::FromLabOptions options{.resolution = TQor::Resolution{1},
                                      .prefersProfileTable = true,
                                      .gamutMapping = TQor::GamutMapping::Default};
  if (press->FromLab(lab, device, {}, options) != 0) return std::nullopt;
  // Device values count down towards solid, so this cap leaves at least 2 percent of each ink: 1
  // becomes 0.98, while 0.5 stays.
  for (double& value : device) value = std::min(value, kTrace);
  return ToPercentRows(device, press->GetNrInks());
}

// What samples look like, and for each of them percent of the inks that show it.
struct Looks {
  Colours colours;
  // Rows can differ in width, as some have the inks of the source and others those of the default
  // press. ListColours evens them out.
  Rows device;
};

// Sorts the samples by what they print with, so that each process is made once and gets all its
// samples in one call. The results are then put back in the order of the table. One group that
// fails makes the whole result empty.
std::optional<Looks> LookAtSpotInks(TColTransf& strategy, const std::shared_ptr<TProc>& source,
                                    const std::vector<TableInk>& inks, const Samples& samples) {
  std::vector<TQor::InkInfo> printed;
  for (const TableInk& ink : inks) printed.push_back(ink.printed->GetInkInfo());
  // Looked up with the inks as printed, after mapping and modification, so dot gain set for the
  // table's original ink isn't found here.
  const std::vector<Levels> levels = MakeLevels(strategy, printed);
  const TQor::OverprintModel model = strategy.GetSettings().overprintModel;
  std::map<int, Print> prints;
  for (const int sample : CountUp(samples.GetCount())) {
    const int kind = FindPrint(samples, sample, inks);
    if (!prints.contains(kind)) prints[kind] = MakePrint(kind, source, inks, model);
    prints[kind].samples.push_back(sample);
  }
  const std::size_t count = samples.GetCount();
  Looks looks{{std::vector<double>(3 * count), std::vector<double>(3 * count)}, Rows(count)};
  for (const auto& [kind, print] : prints) {
    if (!print.process) return std::nullopt;
    const std::vector<double> device = GetDeviceValues(print, samples, levels);
    const auto colours = GetColours(*print.process, device);
    if (!colours) return std::nullopt;
    const auto rows = kind == kProcess ? ToPercentRows(device, print.columns.size())
                                       : MatchOnDefaultPress(*strategy.GetLibrary(), colours->lab);
    if (!rows) return std::nullopt;
    for (std::size_t i = 0; i < print.samples.size(); ++i) {
      // Results are numbered within the group. If it has samples 2 and 5, the second Lab, at 3 to
      // 5, goes to 15 to 17.
      const int sample = print.samples[i];
      std::copy_n(&colours->lab[3 * i], 3, &looks.colours.lab[3 * sample]);
      std::copy_n(&colours->xyz[3 * i], 3, &looks.colours.xyz[3 * sample]);
      looks.device[sample] = (*rows)[i];
    }
  }
  return looks;
}

// ---- the new table ----

constexpr std::size_t kMostInks = 4, kCustomInks = 7;  // that tables of colours have

void PutColours(TCgats::Lists& lists, const Colours& colours) {
  lists.lab = ToRows(colours.lab, 3);
  lists.xyz = ToRows(colours.xyz, 3);
}

// The table's own values, refined, or with the colours that they have on the press.
Status TakeValues(const Request& request, bool valuesOnly, TCgats::Lists& lists) {
  // Reads the columns as inks of the press by position, without any conversion by the strategy.
  const std::size_t inks = CountInksOfPress(request.strategy);
  lists.device = ReadRows(request.table, inks);
  if (valuesOnly) return Refine(request, lists.device) ? kDone : kNotConverted;

  const auto press = LoadPress(request.strategy);
  if (!press) return kNoPress;
  std::vector<double> device;
  for (const auto& row : lists.device)
    for (const double percent : row) device.push_back(1 - percent / 100);
  const auto colours = GetColours(*press, device);
  if (!colours) return kNoColour;
  PutColours(lists, *colours);
  // Cut only now, since the colours above had to be worked out with all inks of the press.
  for (auto& row : lists.device) row.resize(std::min(inks, kMostInks));
  return kDone;
}

// What stands for process colours in a table of fewer inks.
Rows ShowProcessColours(const TCgats& table, std::size_t inks) {
  constexpr double kBeyond = 66.6;
  Rows rows = ReadRows(table, table.GetNrProcessColors());
  for (auto& row : rows) {
    // Looked at before the resize removes the surplus inks. For 4 inks, a row of 10 0 0 0 20 0
    // becomes 66.6 throughout, while 10 0 0 0 0 0 becomes 10 0 0 0.
    const bool isBeyond =
        row.size() > inks && std::any_of(row.begin() + inks, row.end(), [](double v) { return v > 0; });
    row.resize(inks);
    if (isBeyond) std::ranges::fill(row, kBeyond);
  }
  return rows;
}

// The inks that the columns of the table stand for: spot inks by name, others as the first ones of the
// source. Nothing for an unknown ink, and when the source has fewer.
std::optional<std::vector<TableInk>> FindInks(TColTransf& strategy, const TProc& source,
                                              const TCgats& table) {
  if (table.IsSpotColorDefined()) return FindSpotInks(strategy, table);
  std::vector<TableInk> inks;
  for (const TQor::InkInfo& ink : source.GetInkInfo())
    inks.push_back({ink, nullptr, static_cast<int>(inks.size())});
  // Compared before the resize below, which would otherwise add empty entries for columns that the
  // source has no ink for.
  if (std::cmp_less(inks.size(), table.GetNrProcessColors())) return std::nullopt;
  inks.resize(table.GetNrProcessColors());
  return inks;
}

// The colours that the samples have on the source of the strategy.
Status ListColours(const Request& request, const std::shared_ptr<TProc>& source,
                   const std::vector<TableInk>& inks, const Samples& samples, TCgats::Lists& lists) {
  const TCgats& table = request.table;
  const bool isOfSpots = table.IsSpotColorDefined();
  const std::size_t pressInks = CountInksOfPress(request.strategy);
  std::size_t width = std::min(pressInks, kMostInks);
  // Once another strategy has converted first, the samples no longer have the table's columns and
  // inks doesn't describe them. They are then matched to the source by their own inks.
  if (isOfSpots && !request.before) {
    auto looks = LookAtSpotInks(request.strategy, source, inks, samples);
    if (!looks) return kNoColour;
    PutColours(lists, looks->colours);
    lists.device = std::move(looks->device);
    for (auto& row : lists.device) row.resize(std::min<std::size_t>(pressInks, source->GetNrInks()));
  } else {
    const Print print = MakePrint(source, samples);
    const auto colours =
        GetColours(*source, GetDeviceValues(print, samples, MakeLevels(request.strategy, samples.inks)));
    if (!colours) return kNoColour;
    PutColours(lists, *colours);
    // Tables of seven custom inks keep their own percents and ink descriptions, where others are
    // cut to the four columns at most.
    if (table.IsCustomDefined() && table.GetNrProcessColors() == kCustomInks) {
      width = kCustomInks;
      lists.colorants = table.GetCustomProcessColorDescriptions();
      lists.processColorants = true;
      lists.device = ReadRows(table, width);
    } else {
      // Spot tables that were converted first get empty rows here, which the loop below fills with
      // zeros.
      lists.device = isOfSpots ? Rows(samples.GetCount()) : ShowProcessColours(table, pressInks);
    }
  }
  for (auto& row : lists.device) row.resize(width);
  return pressInks > 0 ? kDone : kNoPress;
}

// What the strategy prints, or the colours that the samples are to have.
Status ConvertValues(const Request& request, bool valuesOnly, TCgats::Lists& lists) {
  const TCgats& table = request.table;
  auto source = LoadSource(request.GetFirst());
  if (!source) return kNoSource;
  const auto inks = FindInks(request.GetFirst(), *source, table);
  // A spot table fails on an ink that can't be found, other tables on having more columns than the
  // source has inks.
  if (!inks) return table.IsSpotColorDefined() ? kNoSource : kTooManyColours;
  std::optional<Samples> samples{{.inks = {}, .bytes = ToBytes(ReadRows(table, inks->size()))}};
  for (const TableInk& ink : *inks) samples->inks.push_back(ink.ink);
  if (request.before) {
    // Without the refinement, which belongs to the last conversion. Afterwards the samples are
    // values for the second strategy, so its source replaces the first one.
    samples = ConvertSamplesThroughStrategy(*request.before, *samples, {}, request.progress);
    source = LoadSource(request.strategy);
  }
  if (samples && valuesOnly)
    samples = ConvertSamplesThroughStrategy(request.strategy, *samples, request.refinement, request.progress);
  // Catches a failure of either conversion; the second is skipped when the first gave nothing.
  if (!samples) return kNotConverted;
  if (!source) return kNoSource;
  if (!valuesOnly) return ListColours(request, source, *inks, *samples, lists);
  // Keeps as many inks as the press has, so further inks of the output are dropped.
  lists.device = ToRows(samples->bytes, samples->inks.size(), CountInksOfPress(request.strategy));
  return kDone;
}

Status ConvertCgatsThroughStrategy(const Request& request, bool converts, bool valuesOnly,
                                   std::shared_ptr<TCgats>& converted) {
  const TCgats& table = request.table;
  if (table.GetErrorCode() != TCgats::kSound) return kTableInError;
  if (table.GetNrSamples() == 0 || !(table.ContainsProcessColors() || table.IsSpotColorDefined()))
    return kNothingToConvert;
  // TakeValues reads the columns as percents of the press, which a table of spot inks alone can't
  // provide.
  if (!table.ContainsProcessColors() && !converts) return kOnlySpotColours;
  TCgats::Lists lists;
  const Status status = (converts ? ConvertValues : TakeValues)(request, valuesOnly, lists);
  if (status != kDone) return status;
  // Set before the check, so a host that is told kOutputInError also receives the table with its
  // error code.
  converted = std::make_shared<TCgats>(lists);
  return converted->GetErrorCode() == TCgats::kSound ? kDone : kOutputInError;
}

}  // namespace

int TQor_ColTransfConvertCgats(Strategy strategy, const std::shared_ptr<TCgats>& table,
                               std::shared_ptr<TCgats>& converted, int converts, int valuesOnly,
                               const char* refinement,
                               const std::function<int(void* link, int total, int done)>& progress,
                               Strategy before) {
  // Returns before converted is touched; the later failures leave it null or set to the new table.
  if (!strategy) return kNoStrategy;
  // The host may give the same handle for both.
  const std::shared_ptr<TCgats> given = table;
  converted = nullptr;
  if (!given) return kTableInError;
  // A named object, because the Request keeps just a reference to it and the conversion calls it
  // later.
  const ConversionRequest::Progress listener = progress;
  return Guarded<int>(kNotConverted, [&] {
    return ConvertCgatsThroughStrategy({*given, *strategy, before.get(), View(refinement), listener},
                                       converts != 0, valuesOnly != 0, converted);
  });
}
