#include <algorithm>

#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "strategy/coltransf_ink_simulator.h"
#include "strategy/tcoltransf.h"

// What hosts ask before and while they convert a job.

int TColTransf::InitOutputSpace(std::span<const InkHandle> inks) {
  if (!LoadDstProc()) return -1;
  auto output = MakeOutputSpace(NameInksOfJob(inks), Mappings::applied);
  if (!output) return 1;
  jobs_.Begin(std::make_shared<ConversionJob>(*std::move(output)));
  return 0;
}

bool TColTransf::InkNeedsConvert(const InkHandle& ink, const std::vector<bool>& inkMask) {
  // An ink that cannot be mapped comes back as null, which is another one, too.
  if (!ink || GetSubstrateWfc() || DoInkMap(ink) != ink || !settings_.defaultDgc.empty()) return true;
  if (!settings_.tuningCurves.empty()) {
    const auto printed = GetNamesOfDstProcInks();
    const auto tuned = std::ranges::find_first_of(printed, settings_.tuningCurves, {}, {}, &InkCurve::ink);
    if (printed.empty() || tuned != printed.end()) return true;
  }
  const TQor::InkInfo info = ink->GetInkInfo();
  const auto dotGain = std::ranges::find(settings_.inkBasedDgcs, info, &InkCurve::ink);
  if (dotGain != settings_.inkBasedDgcs.end() && !dotGain->curve.empty()) return true;

  const int index = GetProcessInkIndex(info);
  if (index < 0) return !IsExtraOutputInk(info);
  const bool isFree = inkMask.empty() || (std::cmp_less(index, inkMask.size()) && inkMask[index]);
  return !isFree || NeedsDeviceLink();
}

TQor::ColTransfNeedsConvert TColTransf::NeedsConvert(std::span<const InkHandle> inks,
                                                     std::vector<bool> inkMask) {
  using enum TQor::ColTransfNeedsConvert;
  const bool canExceed =
      settings_.maxCoverage > 0 && std::cmp_greater(100 * inks.size(), settings_.maxCoverage);
  if (settings_.intent == TQor::RenderingIntent::Absolute || canExceed) return All;
  if (inkMask.empty()) inkMask = GetMcChannelMask();
  const auto converted = std::ranges::count_if(
      NameInksOfJob(inks), [&](const InkHandle& ink) { return InkNeedsConvert(ink, inkMask); });
  if (converted == 0) return None;
  return std::cmp_equal(converted, inks.size()) ? All : Some;
}

bool TColTransf::SampleNeedsConvert(const int* sample) const {
  const auto [job, isUnclear] = jobs_.Find(RunningJobs::Use::asked);
  if (job) return job->SampleNeedsConvert(sample);
  if (isUnclear) return true;  // to be told so by the conversion
  const auto lock = Lock();
  return settings_.intent == TQor::RenderingIntent::Absolute;
}

bool TColTransf::InitGetUseCurves() const {
  const auto job = jobs_.Find(RunningJobs::Use::asked).job;
  return job && job->UsesCurves();
}

// ---- single inks, as a job prints them ----

TColTransf::InkValues TColTransf::GetProofConversion(const InkHandle& ink) {
  if (!ink || !(IsProof() || (IsDigital() && settings_.process.HasBlackPreset()))) return std::nullopt;
  const auto source = LoadSrcProc(), destination = LoadDstProc();
  if (!source || !destination) return std::nullopt;
  if (!UseUnifiedDeviceLinkForProcessAndSpot(1)) return OutputProfileConversion(*ink);

  const bool hasSolid =
      settings_.match == TQor::ColTransfMatch::Solids && !settings_.process.HasBlackPreset();
  if (!hasSolid && IsOnPaperOf(*source, *ink, *this)) {
    const auto build = GenerateColorimetricConversion(ink);
    if (!build) return std::nullopt;
    const std::span values = std::span(build->values).first(destination->GetNrInks());
    return ValidateCustomValues(values) ? build->values : GetUnifiedConversion(ink);
  }
  const auto solid = ConvertSolid(ink);
  if (!solid) return std::nullopt;
  std::vector<double> values;
  for (int channel = 0; channel < destination->GetNrInks(); ++channel)
    values.push_back(1 - (*solid)[channel] / 255.0);
  return values;
}

std::optional<std::vector<std::uint8_t>> TColTransf::ConvertInkSolid(const TQor::InkInfo& ink) {
  const auto inks = GetLibrary()->GetInkDatabase();
  return ConvertSolid(inks ? inks->NewInkByInfo(ink) : nullptr);
}

std::optional<std::vector<std::uint8_t>> TColTransf::ConvertSolid(const InkHandle& ink) {
  if (!ink) return std::nullopt;
  constexpr std::uint8_t kSolid = 255;
  const auto job = PrepareJob({.inks = {ink}, .fixedCount = 1, .makesTables = false});
  if (!job) return std::nullopt;
  std::vector<std::uint8_t> channels(job->GetOutputSpace().GetNrChannels());
  if (job->ConvertAligned(&kSolid, channels.data(), 1) != 0) return std::nullopt;
  return channels;
}
