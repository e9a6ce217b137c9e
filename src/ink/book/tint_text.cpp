#include "ink/book/tint_text.h"

#include <algorithm>
#include <cmath>
#include <nlohmann/json.hpp>
#include <string>
#include <string_view>

#include "ink/book/round_to_step.h"
#include "platform/text/json_helpers.h"

using nlohmann::json;

namespace TQor::InkBook {

namespace {

using Tint = TRealInk::Tint;

constexpr std::size_t kCode = 2, kSpectrumCode = kCode * TSpectrum::kCount;
constexpr double kSteps = 1000, kHighest = 2;
constexpr int kZero = '(', kDigitBits = 6, kDigit = (1 << kDigitBits) - 1;

constexpr Spectrum Tint::*kGrounds[] = {&Tint::onWhite, &Tint::onGrey, &Tint::onBlack};

// The low digit comes first.
void EncodeCompactValue(double value, std::string& text) {
  const auto steps = std::lround(std::clamp(value, 0.0, kHighest) * kSteps);
  text += static_cast<char>(kZero + (steps & kDigit));
  text += static_cast<char>(kZero + (steps >> kDigitBits & kDigit));
}

// In steps. Takes it from the start of the text.
int DecodeCompactValue(std::string_view& text) {
  const auto digit = [&text](int place) { return static_cast<unsigned char>(text[place] - kZero); };
  const int steps = digit(0) | digit(1) << kDigitBits;
  text.remove_prefix(kCode);
  return steps;
}

json ToJson(std::span<const Tint> tints, std::size_t grounds) {
  std::string percentages, spectra;
  for (const Tint& tint : tints) {
    EncodeCompactValue(1 - tint.fraction, percentages);
    for (std::size_t ground = 0; ground < grounds; ++ground)
      for (const double value : tint.*kGrounds[ground]) EncodeCompactValue(RoundToStep(value), spectra);
  }
  return {{"tint", std::move(percentages)}, {"spec", std::move(spectra)}};
}

std::string_view GetText(const json& stored, const char* key) {
  const json& text = JsonHelpers::FindConstJsonRefInJson(stored, key);
  return text.is_string() ? std::string_view(text.get_ref<const std::string&>()) : std::string_view();
}

// Grounds that were not measured stay 0.
std::vector<Tint> FromJson(const json& stored, std::size_t grounds) {
  std::string_view percentages = GetText(stored, "tint"), spectra = GetText(stored, "spec");
  std::vector<Tint> tints(std::min(percentages.size() / kCode, spectra.size() / (grounds * kSpectrumCode)));
  for (Tint& tint : tints) {
    tint.fraction = (kSteps - DecodeCompactValue(percentages)) / kSteps;
    for (std::size_t ground = 0; ground < grounds; ++ground)
      for (double& value : tint.*kGrounds[ground]) value = DecodeCompactValue(spectra) / kSteps;
  }
  return tints;
}

}  // namespace

json TintsToJson(std::span<const Tint> tints) { return ToJson(tints, std::size(kGrounds)); }
json TintsOnWhiteToJson(std::span<const Tint> tints) { return ToJson(tints, 1); }

std::vector<Tint> TintsFromJson(const json& stored) { return FromJson(stored, std::size(kGrounds)); }

std::vector<TintOnWhite> TintsOnWhiteFromJson(const json& stored) {
  std::vector<TintOnWhite> tints;
  for (const Tint& tint : FromJson(stored, 1))
    tints.push_back({std::round((1 - tint.fraction) * kSteps) / 10, tint.onWhite});
  return tints;
}

}  // namespace TQor::InkBook
