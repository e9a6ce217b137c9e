/*
 * Converts one ink alone into values for the destination. GetProofConversion takes the output
 * profile if the device link isn't unified, tries a colorimetric build for an ink on the source's
 * paper, and otherwise uses the bytes of ConvertSolid, which sends a single full-tone sample
 * through a job of its own.
 */
#include <utility>

#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "strategy/coltransf_ink_simulator.h"
#include "strategy/tcoltransf.h"

// Single inks, as a job would print them.

TColTransf::InkValues TColTransf::GetProofConversion(const InkHandle& ink) {
  if (!ink || !(IsProof() || (IsDigital() && settings_.process.HasBlackPreset()))) return std::nullopt;
  const auto source = LoadSrcProc(), destination = LoadDstProc();
  if (!source || !destination) return std::nullopt;
  if (!UseUnifiedDeviceLinkForProcessAndSpot(1)) return OutputProfileConversion(*ink);

  if (IsOnPaperOf(*source, *ink, *this)) {
    const auto build = GenerateColorimetricConversion(ink);
    if (!build) return std::nullopt;
    const std::span values = std::span(build->values).first(destination->GetNrInks());
    return ValidateCustomValues(values) ? build->values : GetUnifiedConversion(ink);
  }
  const auto solid = ConvertSolid(ink);
  if (!solid) return std::nullopt;
  std::vector<double> values;
  // A byte of 255 becomes 0, 51 becomes 0.8 and 0 becomes 1, since the bytes run opposite to the
  // returned values.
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
  // This job isn't entered in jobs_, so the one that the host has begun remains what Convert
  // finds.
  const auto job = PrepareJob({.inks = {ink}, .fixedCount = 1, .makesTables = false});
  if (!job) return std::nullopt;
  std::vector<std::uint8_t> channels(job->GetOutputSpace().GetNrChannels());
  if (job->ConvertAligned(&kSolid, channels.data(), 1) != 0) return std::nullopt;
  return channels;
}
