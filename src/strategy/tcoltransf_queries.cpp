/*
 * Tells hosts which inks and samples a conversion would change, and what single inks become.
 * InitOutputSpace begins a job in jobs_, and SampleNeedsConvert and InitGetUseCurves answer from
 * the job found there. The questions about inks build an output space of their own, so they can be
 * asked before any job has begun.
 */
#include <algorithm>

#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "strategy/coltransf_ink_simulator.h"
#include "strategy/tcoltransf.h"

// What hosts ask before and while they convert a job.

int TColTransf::InitOutputSpace(std::span<const InkHandle> inks) {
  // Answers -1 if the destination can't be loaded, 1 if no output space can be made for the inks,
  // and 0 once the job has begun.
  if (!LoadDstProc()) return -1;
  auto output = MakeOutputSpace(NameInksOfJob(inks));
  if (!output) return 1;
  jobs_.Begin(std::make_shared<ConversionJob>(*std::move(output)));
  return 0;
}

// A null ink, or one without an output space, counts as needing conversion. NeedsConvert relies on
// this for inks that are missing.
bool TColTransf::InkNeedsConvert(const InkHandle& ink, const std::vector<bool>& inkMask) {
  const auto output = ink ? MakeOutputSpace({&ink, 1}, inkMask) : std::nullopt;
  return !output || FindChangedInks({&ink, 1}, {}, *output).front();
}

TQor::ColTransfNeedsConvert TColTransf::NeedsConvert(std::span<const InkHandle> inks,
                                                     const std::vector<bool>& inkMask) {
  using enum TQor::ColTransfNeedsConvert;
  // Comes before the test for an empty list, so the absolute intent gives All even without inks.
  if (GetIntent() == TQor::RenderingIntent::Absolute) return All;
  if (inks.empty()) return None;
  const bool areOwnInks = std::ranges::all_of(
      inks, [this](const InkHandle& ink) { return ink && InkIsProcessInk(ink->GetInkInfo()); });
  if (MayReduceInks(std::ssize(inks), areOwnInks, inkMask)) return All;
  const std::vector<InkHandle> named = NameInksOfJob(inks);
  const bool hasAll = std::ranges::count(named, nullptr) == 0;
  // A single missing ink rules out a common output space. The inks are then asked one by one, and
  // the missing one counts as changed.
  const auto output = hasAll ? MakeOutputSpace(named, inkMask) : std::nullopt;
  // No job can begin with an ink that is missing. The others still tell what would become of them.
  const auto converted =
      output
          ? std::ranges::count(FindChangedInks(named, {}, *output), true)
          : std::ranges::count_if(named, [&](const InkHandle& ink) { return InkNeedsConvert(ink, inkMask); });
  if (converted == 0) return None;
  // With three inks, one changed gives Some and three give All.
  return std::cmp_equal(converted, inks.size()) ? All : Some;
}

bool TColTransf::SampleNeedsConvert(const int* sample) const {
  // Without a job only the intent is left to decide, and it is read under the lock.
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

TColTransf::InkValues TColTransf::GetProfileConversion(const InkHandle& ink,
                                                       const std::vector<bool>& inkMask) {
  const InkHandle printed = DoInkMap(ink);
  return printed ? OutputProfileConversion(*printed, inkMask) : std::nullopt;
}

TColTransf::InkValues TColTransf::GetProofConversion(const InkHandle& ink) {
  if (!ink || !(IsProof() || (IsDigital() && settings_.process.HasBlackPreset()))) return std::nullopt;
  const auto source = LoadSrcProc(), destination = LoadDstProc();
  if (!source || !destination) return std::nullopt;
  if (!UseUnifiedDeviceLinkForProcessAndSpot()) return GetProfileConversion(ink);

  const bool hasSolid =
      settings_.match == TQor::ColTransfMatch::Solids && !settings_.process.HasBlackPreset();
  // Only the values for the destination's own inks are validated, but the build is returned whole.
  // If they don't pass, the unified conversion answers instead.
  if (!hasSolid && IsOnPaperOf(*source, *ink, *this)) {
    const auto build = GenerateColorimetricConversion(ink);
    if (!build) return std::nullopt;
    const std::span values = std::span(build->values).first(destination->GetNrInks());
    return ValidateCustomValues(values) ? build->values : GetUnifiedConversion(ink);
  }
  const auto solid = ConvertInkSolid(ink);
  if (!solid) return std::nullopt;
  // Channels are turned round into ink amounts from 0 to 1: a byte of 255 gives 0, 51 gives 0.8
  // and 0 gives 1.
  std::vector<double> values;
  for (int channel = 0; channel < destination->GetNrInks(); ++channel)
    values.push_back(1 - (*solid)[channel] / 255.0);
  return values;
}

// Without an ink database the null handle passes on and the answer is empty.
std::optional<std::vector<std::uint8_t>> TColTransf::ConvertInkSolid(const TQor::InkInfo& ink) {
  const auto inks = GetLibrary()->GetInkDatabase();
  return ConvertInkSolid(inks ? inks->FindInkOfJobs(ink) : nullptr);
}

// Converts one sample of 255 through a job prepared for this ink alone, without tables. The answer
// has one byte for each output channel.
std::optional<std::vector<std::uint8_t>> TColTransf::ConvertInkSolid(const InkHandle& ink) {
  if (!ink) return std::nullopt;
  constexpr std::uint8_t kSolid = 255;
  const auto job = PrepareJob({.inks = {ink}, .fixedCount = 1, .makesTables = false});
  if (!job) return std::nullopt;
  std::vector<std::uint8_t> channels(job->GetOutputSpace().GetNrChannels());
  if (job->ConvertAligned(&kSolid, channels.data(), 1) != 0) return std::nullopt;
  return channels;
}
