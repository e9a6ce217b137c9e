/*
 * Packs tints into printable texts for JSON and takes them out again. Writer splits a number into
 * thousandths, which go to the text at hand, and a rest, which gathers in a text of its own.
 * FromJson must take the numbers in the order in which ToJson put them, all percentages before all
 * spectra, as nothing in the texts marks where one begins. The count of grounds has to be the same
 * both ways, too.
 */
#include "ink/book/tint_text.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <nlohmann/json.hpp>
#include <string>
#include <string_view>

#include "ink/book/round_to_step.h"
#include "platform/text/json_helpers.h"

using nlohmann::json;

namespace TQor::InkBook {

namespace {

using Tint = TRealInk::Tint;

constexpr const char* kFine = "fine";

constexpr std::size_t kCode = 2, kFineCode = 4, kSpectrumCode = kCode * TSpectrum::kCount;
constexpr std::int64_t kSteps = 1000, kFineSteps = 10'000'000;  // in 1, and in one of those
constexpr double kAllSteps = kSteps * kFineSteps, kHighest = 2;
// A digit holds 6 bits as a character from '(' to 'g'. Two of them reach 4095, enough for the 2000
// steps of kHighest.
constexpr int kZero = '(', kDigitBits = 6, kDigit = (1 << kDigitBits) - 1;
// Half of what 24 bits hold, 8388608, is added to a rest, so that even half a step down, -5000000,
// is stored as a positive number.
constexpr std::int64_t kNoFineSteps = 1 << (kFineCode * kDigitBits - 1);  // they go both ways

// White comes first, so that a count of 1 takes it alone.
constexpr Spectrum Tint::*kGrounds[] = {&Tint::onWhite, &Tint::onGrey, &Tint::onBlack};

// The low digit comes first.
void AppendCode(std::int64_t number, std::size_t digits, std::string& text) {
  // 250 in two digits is 58 and 3, thus "b+".
  for (; digits > 0; --digits, number >>= kDigitBits) text += static_cast<char>(kZero + (number & kDigit));
}

// Takes it from the start of the text.
std::int64_t TakeCode(std::size_t digits, std::string_view& text) {
  std::int64_t number = 0;
  for (std::size_t place = 0; place < digits; ++place)
    number |= std::int64_t{static_cast<unsigned char>(text[place] - kZero)} << (place * kDigitBits);
  text.remove_prefix(digits);
  return number;
}

class Writer {
 public:
  void Put(double value, std::string& text) {
    // Both parts follow from what will be read, so that storing that again changes nothing.
    const auto all = std::llround(std::clamp(value, 0.0, kHighest) * kAllSteps);
    const auto steps = std::llround(RoundToStep(all / kAllSteps) * kSteps), rest = all - steps * kFineSteps;
    AppendCode(steps, kCode, text);
    // Put in even when the rest is 0, since rests are found by their place alone.
    AppendCode(rest + kNoFineSteps, kFineCode, fine_);
    isFine_ |= rest != 0;
  }
  // Empty when the steps tell everything.
  std::string TakeFine() { return isFine_ ? std::move(fine_) : std::string(); }

 private:
  std::string fine_;
  bool isFine_ = false;
};

json ToJson(std::span<const Tint> tints, std::size_t grounds) {
  Writer numbers;
  std::string percentages, spectra;
  for (const Tint& tint : tints) numbers.Put(1 - tint.fraction, percentages);
  for (const Tint& tint : tints)
    for (std::size_t ground = 0; ground < grounds; ++ground)
      for (const double value : tint.*kGrounds[ground]) numbers.Put(value, spectra);
  json stored{{"tint", std::move(percentages)}, {"spec", std::move(spectra)}};
  if (std::string fine = numbers.TakeFine(); !fine.empty()) stored[kFine] = std::move(fine);
  return stored;
}

std::string_view GetText(const json& stored, const char* key) {
  const json& text = JsonHelpers::FindConstJsonRefInJson(stored, key);
  return text.is_string() ? std::string_view(text.get_ref<const std::string&>()) : std::string_view();
}

// Grounds that were not measured stay 0.
std::vector<Tint> FromJson(const json& stored, std::size_t grounds) {
  std::string_view percentages = GetText(stored, "tint"), spectra = GetText(stored, "spec"),
                   fine = GetText(stored, kFine);
  std::vector<Tint> tints(std::min(percentages.size() / kCode, spectra.size() / (grounds * kSpectrumCode)));
  // A fine text of another length cannot be matched to the numbers, so that then the steps alone
  // count.
  const bool isFine = fine.size() == tints.size() * (1 + grounds * TSpectrum::kCount) * kFineCode;
  const auto take = [&](std::string_view& text) {
    const std::int64_t steps = TakeCode(kCode, text) * kFineSteps;
    return isFine ? steps + TakeCode(kFineCode, fine) - kNoFineSteps : steps;
  };
  // Subtracting whole steps before the division gives exactly 0.3 for a stored 0.7, without the
  // error of 1 - 0.7.
  for (Tint& tint : tints) tint.fraction = (kAllSteps - take(percentages)) / kAllSteps;
  for (Tint& tint : tints)
    for (std::size_t ground = 0; ground < grounds; ++ground)
      for (double& value : tint.*kGrounds[ground]) value = take(spectra) / kAllSteps;
  return tints;
}

}  // namespace

double RoundReflectance(double value) { return std::round(value * kAllSteps) / kAllSteps; }
double GetPercentage(const Tint& tint) {
  // A fraction of 0.3 makes 7000000000 steps, and these divided by 100000000 are 70 percent.
  return std::round((1 - tint.fraction) * kAllSteps) / (kAllSteps / 100);
}

json TintsToJson(std::span<const Tint> tints) { return ToJson(tints, std::size(kGrounds)); }
json TintsOnWhiteToJson(std::span<const Tint> tints) { return ToJson(tints, 1); }

std::vector<Tint> TintsFromJson(const json& stored) { return FromJson(stored, std::size(kGrounds)); }

std::vector<TintOnWhite> TintsOnWhiteFromJson(const json& stored) {
  std::vector<TintOnWhite> tints;
  for (const Tint& tint : FromJson(stored, 1)) tints.push_back({GetPercentage(tint), tint.onWhite});
  return tints;
}

}  // namespace TQor::InkBook
