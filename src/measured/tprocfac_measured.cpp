/*
 * Builds presses from measured colours in three ways: by starting or resuming the measuring of a
 * chart, by importing tables, and by averaging presses that exist. Each way gathers a
 * TProcFileData and a header, and MakeKind turns them into one of two kinds of TProcData. An
 * average of older presses works on their files of XYZ instead. A press to be measured is returned
 * unsaved, while imports and averages are saved under the name given. Failures come back as null
 * or -1, some of them with a message.
 */
#include <algorithm>
#include <cmath>
#include <numeric>
#include <sstream>

#include "cgats/chart.h"
#include "cgats/column_inks.h"
#include "cgats/judged_sheet.h"
#include "colourdb/measurement_chart.h"
#include "colourdb/measurement_file.h"
#include "library/tlibrary.h"
#include "measured/press_of_charts.h"
#include "measured/tprocmc.h"
#include "measured/tprocnandk.h"
#include "platform/colour/tcgats.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "platform/text/words.h"
#include "process/tproc_xyzdev.h"
#include "process/tprocfac.h"

namespace {

std::shared_ptr<TProcData> MakeKind(bool isNAndK, ProcHeader header, std::shared_ptr<TProcFileData> data) {
  if (isNAndK) return std::make_shared<TProcNAndK>(std::move(header), std::move(data));
  return std::make_shared<TProcMC>(std::move(header), std::move(data));
}

// Texts that the info lacks stay.
void Describe(TProcData& proc, const TQor::ProcInfo& info) {
  proc.SetProofer(info.proofer);
  proc.SetInklimit(info.inklimit);
  proc.SetEPLName(info.eplname);
  proc.SetMeasurementCondition(info.meascondition);
  // A version of 0 counts as lacking, like an empty text below.
  if (info.version != 0) proc.SetVersion(info.version);
  if (!info.substrate.empty()) proc.SetSubstrate(info.substrate);
  if (!info.screen.empty()) proc.SetScreen(info.screen);
  if (!info.inktype.empty()) proc.SetInkType(info.inktype);
  if (!info.orlendid.empty()) proc.SetOrlendId(info.orlendid);
}

}  // namespace

// ---- measuring ----

std::shared_ptr<TProc> TProcFac::MakeProc(Measuring measuring) {
  // Held until the return, so that it covers both the look-up of the source and the reading of its
  // data.
  const auto loading = GetLibrary()->LockLoading();
  const auto source = MakeProc(measuring.name);
  if (!source) return nullptr;
  const bool isSameKind = measuring.isNAndK ? source->IsNAndKProc() : source->IsMCProc();
  const auto refuse = [] {
    error_mess_fl(
        "TProcFac::MakeProc : This process exists but is not compatible with the chosen model(chart), so we "
        "will not overwrite it");
    return nullptr;
  };
  // The number of inks has to agree in any case. The kind matters only once the stored process is
  // complete; an incomplete one may be started anew as the other kind.
  if (measuring.grid.GetNrOfInks() != source->GetNrInks() || (source->GetHeader().isComplete && !isSameKind))
    return refuse();

  if (measuring.goesOnAt) {
    // Going on is stricter than starting anew: even an incomplete process must be of the same kind
    // here, since its measurements are taken over.
    const auto stored = isSameKind ? std::dynamic_pointer_cast<TProcData>(source) : nullptr;
    const auto data = stored ? stored->GetData() : nullptr;
    if (!data || !data->GetLayout().grid.IsSameStructure(measuring.grid)) return refuse();
    // The measurements are copied, so the stored process keeps its own while the new one is
    // measured.
    const auto proc =
        MakeKind(measuring.isNAndK, source->GetHeader(), std::make_shared<TProcFileData>(*data));
    Describe(*proc, measuring.info);
    proc->GoOnAt(*measuring.goesOnAt);
    return proc;
  }
  // The grid and the wavelengths are moved out of measuring and can't be used after this. The info
  // is copied, because Describe needs it below.
  TProcFileData::Layout layout{.grid = std::move(measuring.grid),
                               .inks = {},
                               .kInk = source->GetKInk(),
                               .wavelengths = std::move(measuring.wavelengths),
                               .date = source->GetHeader().date,
                               .info = measuring.info};
  // The header holds the name first and then the group, while the ink is built from the group
  // first.
  for (const auto& [name, group] : source->GetHeader().inks) layout.inks.emplace_back(group, name);
  // Starts without measurements: only the header and the layout come from the source, so the paper
  // is the first entry to be measured.
  const auto proc = MakeKind(measuring.isNAndK, source->GetHeader(),
                             std::make_shared<TProcFileData>(GetLibrary(), std::move(layout)));
  Describe(*proc, measuring.info);
  return proc;
}

// ---- measured tables ----

std::shared_ptr<TProc> MakePressOfCharts(const std::shared_ptr<TLibrary>& library,
                                         const TProcFac::Charts& charts, std::vector<int>* sourceRows,
                                         std::string* error) {
  // The caller may pass no error text. On failure sourceRows stays as it was, since it is filled
  // only at the very end.
  const auto fail = [&](std::string_view reason) {
    if (error) *error = reason;
    return nullptr;
  };
  if (charts.tables.empty()) return fail("A table is needed.");
  std::string reason;
  const std::string& inkLimitation = charts.info.inklimit;
  // A single table and a set of tables have separate readers. The columns in charts.columns are
  // used only for a set.
  const auto chart =
      charts.tables.size() == 1
          ? Chart::FromTable(*library, {*charts.tables[0], charts.inkSet, true, inkLimitation}, reason)
          : Chart::FromTables(*library, charts.tables, charts.inkSet, charts.columns, reason, inkLimitation);
  if (!chart) return fail(reason);

  using Colours = TProcFileData::Colours;
  const auto data = std::make_shared<TProcFileData>(
      library, TProcFileData::Layout{.grid = chart->grid,
                                     .inks = chart->inks,
                                     .kInk = chart->black,
                                     .colours = chart->isSpectral ? Colours::spectra : Colours::Lab,
                                     .date = time_get_date(),
                                     .info = charts.info});
  const TOneMeasurement& paper = *chart->GetPaper().measurement;
  std::array<double, 3> white{};
  paper.GetXYZ(*library->GetDefaultIlluminant(), *library->GetDefaultObserver(), white);
  // A negative row means that the paper was not found in the tables. Otherwise its XYZ under the
  // library's default light and observer must also pass as paper, which catches a wrong row taken
  // for it.
  if (chart->GetPaper().row < 0 || !data->SetWhite(paper) || !TProc::IsPaper(white))
    return fail("The paper has no colour, or was misread.");
  // One unusable patch refuses the whole import. Rows count from 0 here and from 1 in the message,
  // so row 11 is told as "Row 12".
  for (const auto& [measurement, row] : chart->patches)
    if (!data->SetMeasurement(-1, {}, *measurement))
      return fail("Row " + std::to_string(row + 1) + " has no usable colour.");

  ProcHeader header = MakeHeaderOfKind("print");
  header.name = header.guiName = charts.name;
  header.kInk = chart->black;
  header.isProof = charts.isProof;
  header.date = time_get_date();
  for (const TQor::InkInfo& ink : chart->inks) header.inks.push_back({ink.GetInkName(), ink.GetBookName()});
  // All three conditions are needed. Four inks spread over two series, or a single series whose
  // first primary ink is not the black one, give a TProcMC.
  const bool isNAndK = chart->inks.size() == 4 && chart->grid.GetSeries().size() == 1 &&
                       chart->grid.GetPrimaryInk(0) == chart->black;
  const auto proc = MakeKind(isNAndK, std::move(header), data);
  Describe(*proc, charts.info);
  // On success the error text carries remarks, or becomes empty. Callers must therefore judge
  // success by the returned pointer and not by this text.
  if (error) {
    *error = TellSlips(chart->slips);
    const auto tell = [error](const std::string& doubt) {
      if (!doubt.empty()) error->append(error->empty() ? "" : " ").append(doubt);
    };
    tell(chart->TellDoubts(*library));
    // Only the first table with another light is told, even if several have one.
    const auto lit = std::ranges::find_if(charts.tables, [](auto* t) { return !t->GetOtherLight().empty(); });
    if (lit != charts.tables.end()) tell(TellOtherLight(**lit));
  }
  // In the order in which the patches were stored, so the n-th number belongs to the n-th patch of
  // the chart. The paper's row is not among them.
  if (sourceRows) {
    sourceRows->clear();
    for (const auto& patch : chart->patches) sourceRows->push_back(patch.row);
  }
  return proc;
}

std::shared_ptr<TProc> TProcFac::MakeProcFromCGATS(const Charts& charts, std::vector<int>* sourceRows,
                                                   std::string* error) {
  // An empty name is refused before any table is read. A failed import leaves its own reason in
  // the error text, which the lines below keep.
  const auto proc =
      charts.name.empty() ? nullptr : MakePressOfCharts(GetLibrary(), charts, sourceRows, error);
  if (charts.name.empty() && error) *error = "A name is needed.";
  // Save refuses with anything but 0, and then the press is dropped although sourceRows is already
  // filled.
  if (!proc || proc->Save(charts.name, charts.replaces) == 0) return proc;
  if (error) *error = "The process " + charts.name + " could not be saved, or there is one already.";
  return nullptr;
}

// ---- averages ----

namespace {

// The mean of spectra, else of XYZ in the light in which they were measured.
std::unique_ptr<TOneMeasurement> Mean(const std::vector<const TOneMeasurement*>& measurements,
                                      std::span<const double> weights,
                                      const TProcFileData::Conditions& conditions) {
  // The first measurement decides for all, so they must be of one sort, and there must be at least
  // one. AreMeasuredAlike makes sure of the sort beforehand.
  const bool isSpectral = !measurements[0]->GetUniformSpectrum().empty();
  std::vector<double> mean(isSpectral ? TSpectrum::kCount : 3);
  for (std::size_t i = 0; i < measurements.size(); ++i) {
    // Declared outside the branch because values may point into it until the sum is taken.
    std::array<double, 3> xyz;
    std::span<const double> values = measurements[i]->GetUniformSpectrum();
    if (!isSpectral) {
      measurements[i]->GetXYZ(*conditions.illuminant, *conditions.observer, xyz);
      values = xyz;
    }
    // Nothing is divided afterwards, so the weights must add up to 1. Shares of 0.25 and 0.75 of
    // the values 0.4 and 0.8 give 0.1 + 0.6 = 0.7.
    for (std::size_t k = 0; k < mean.size(); ++k) mean[k] += weights[i] * values[k];
  }
  const auto device = measurements[0]->GetCoord();
  if (isSpectral) return std::make_unique<TReflectionSpectrum>(TSpectrum(mean), *conditions.geometry, device);
  return std::make_unique<TXYZMeasurement>(mean[0], mean[1], mean[2], *conditions.geometry,
                                           *conditions.illuminant, *conditions.observer, device);
}

// Patches are averaged by their number, so equal numbers must mean equal device values, and
// colours must come from the same conditions. Comparing a press with itself still tests that it is
// complete.
bool AreMeasuredAlike(const TProcFileData& a, const TProcFileData& b) {
  return a.IsComplete() && b.IsComplete() && a.GetInks() == b.GetInks() && a.GetColours() == b.GetColours() &&
         a.GetStructure().IsSameStructure(b.GetStructure()) &&
         a.GetConditions().geometry == b.GetConditions().geometry &&
         a.GetConditions().observer == b.GetConditions().observer &&
         a.GetConditions().illuminant == b.GetConditions().illuminant;
}

// ---- of older presses, which are files of XYZ

bool IsSameChart(const SFM_PROC_ID& a, const SFM_PROC_ID& b) {
  if (a.version != b.version || a.inkCount != b.inkCount || !EqualsCi(a.illuminant, b.illuminant))
    return false;
  for (int index = 0;; ++index) {
    const auto ofA = FindPatch(a, index), ofB = FindPatch(b, index);
    // Charts are the same only if both end at the same index; one that merely begins like the
    // other differs.
    if (!ofA || !ofB) return !ofA && !ofB;
    if (ofA->amounts != ofB->amounts) return false;
  }
}

// The file of the first one with the colours of all. Nothing when their charts differ.
std::optional<std::string> MakeMeanFile(std::span<const std::shared_ptr<TProc>> presses,
                                        std::span<const double> shares) {
  std::vector<std::string> files;
  std::optional<SFM_PROC_ID> chart;
  for (const auto& press : presses) {
    std::ostringstream file;
    press->WriteToStream(file);
    files.push_back(std::move(file).str());
    const auto header = sfm_read_header_from_buffer(files.back());
    // Comparing each file with the one before is enough, as equality carries through the row.
    if (!header || (chart && !IsSameChart(*chart, *header))) return std::nullopt;
    chart = header;
  }
  // The first file serves as the form: its header and amounts stay, and only the colours are
  // overwritten.
  std::string mean = files.front();
  const int colours = presses.front()->GetNextSampleToMeasure();
  for (int index = kPaper; index < colours; ++index) {
    std::array<double, 3> sum{};
    for (std::size_t i = 0; i < files.size(); ++i) {
      const auto xyz = sfm_read_from_buffer(files[i], index);
      // A single colour missing from any file gives up the whole mean, rather than one with too
      // small a sum.
      if (!xyz) return std::nullopt;
      for (int k = 0; k < 3; ++k) sum[k] += shares[i] * (*xyz)[k];
    }
    sfm_write_to_buffer(mean, index, sum);
  }
  return mean;
}

int AverageOlder(std::span<const std::shared_ptr<TProc>> presses, std::span<const double> shares,
                 std::string_view name) {
  const auto isOne = [&](const auto& press) {
    return press->IsXYZDevProc() && press->IsPrintProc() &&
           press->GetInkInfo() == presses.front()->GetInkInfo();
  };
  // The files are read only after all presses have proved to be of the older kind with the same
  // inks.
  auto file = std::ranges::all_of(presses, isOne) ? MakeMeanFile(presses, shares) : std::nullopt;
  const auto mean = std::dynamic_pointer_cast<TProcXYZDev>(file ? presses.front()->Copy(name) : nullptr);
  // The copy brings the first press's settings under the new name, and its colours are then
  // replaced. The file is there whenever mean is, because without it no copy is made.
  return mean && mean->SetMeasFile(*std::move(file)) ? mean->Save(name, false) : -1;
}

}  // namespace

int TProcFac::ProcAverage(std::span<const std::shared_ptr<TProc>> procs, std::span<const double> weights,
                          std::string_view name) {
  const double sum = std::accumulate(weights.begin(), weights.end(), 0.0);
  // Checked before the division and before procs[0] is touched. The sum must be finite and above
  // 0.
  if (procs.empty() || weights.size() != procs.size() || !std::isfinite(sum) || !(sum > 0)) return -1;
  std::vector<double> shares;
  // Weights of 1 and 3 become 0.25 and 0.75, so callers may use any scale.
  for (const double weight : weights) shares.push_back(weight / sum);
  // The first press chooses the way, and either way then insists that the others match it.
  if (procs[0]->IsXYZDevProc()) return AverageOlder(procs, shares, name);

  std::vector<TProcData::Data> all;
  for (const auto& proc : procs) {
    const auto measured = std::dynamic_pointer_cast<TProcData>(proc);
    if (!measured || !EqualsCi(measured->GetSubType(), procs[0]->GetSubType())) return -1;
    // Holding the data here keeps the measurements alive, to which the mean below has only plain
    // pointers.
    all.push_back(measured->GetData());
    if (!all.back() || !AreMeasuredAlike(*all.front(), *all.back())) {
      error_mess_fl("There is no mean of \"" + procs[0]->GetName() + "\" and \"" + proc->GetName() +
                    "\", which have other inks, other charts or patches that are missing.");
      return -1;
    }
  }
  // Takes a function that picks one measurement out of a press's data, so that paper and patches
  // share the same averaging. The conditions of the first stand for all, having been compared
  // above.
  const auto mean = [&](const auto& measurementOf) {
    std::vector<const TOneMeasurement*> measurements;
    for (const auto& data : all) measurements.push_back(measurementOf(*data));
    return Mean(measurements, shares, all.front()->GetConditions());
  };
  const auto average = std::make_shared<TProcFileData>(GetLibrary(), all.front()->GetLayout());
  // The paper is averaged only if every press has one.
  if (std::ranges::all_of(all, [](const auto& data) { return data->GetWhite() != nullptr; }))
    average->SetWhite(*mean([](const TProcFileData& data) { return data.GetWhite().get(); }));
  for (int patch = 0; patch < all.front()->GetCompletedPart(false); ++patch)
    average->SetMeasurement(patch, {},
                            *mean([&](const TProcFileData& data) { return data.GetMeasurement(patch); }));
  // The header is the first press's, and Save gives the mean its own name. It doesn't overwrite,
  // so a name already in use is not replaced.
  return MakeKind(procs[0]->IsNAndKProc(), procs[0]->GetHeader(), average)->Save(name, false);
}
