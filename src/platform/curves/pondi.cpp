/*
 * Reads, builds, stores and evaluates dot-gain curves by turning each source into a DotGainData
 * and handing it to MakeToneCurve. Stored blocks and fresh measurements both end in dgcif_new, so
 * both get the same rounding to 1/40 percent. Failures come back as an empty curve or -1.
 */
#include "platform/curves/pondi.h"

#include <cmath>

#include "platform/curves/curvecontent.h"
#include "platform/files/files.h"
#include "platform/text/words.h"

namespace {

// A stored block has two digits of base 64 for each half percent, the high one first.
constexpr std::string_view kDigits = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";
constexpr std::size_t kBlockValues = 201;
// 100 percent is code 4000, below the 4096 that two digits can hold: 4000 = 62 * 64 + 32, written
// "-g".
constexpr double kCodesPerPercent = 40;

}  // namespace

ToneCurve dgcif_load(const fs::path& file) {
  const auto bytes = ReadFile(file);
  Mavel::Content content;
  if (!bytes || Mavel::Parse(*bytes, content) != Mavel::Done) return {};
  const auto* data = std::get_if<DotGainData>(&content);
  return data ? MakeToneCurve(*data) : ToneCurve();
}

ToneCurve dgcif_new(std::span<const double, kBlockValues> printed) {
  std::vector<std::array<double, 2>> pairs;
  for (std::size_t i = 0; i < kBlockValues; ++i)
    pairs.push_back({InputOf(i, kBlockValues), std::round(kCodesPerPercent * printed[i]) / kCodesPerPercent});
  // The ends are as measured.
  return MakeToneCurve({.pairs = std::move(pairs), .keep0 = 0, .keep100 = 0});
}

std::string dgcif_streamout_bin(const ToneCurve& curve) {
  std::string block;
  if (!curve) return block;
  for (std::size_t i = 0; i < kBlockValues; ++i) {
    // A curve stays within 0 to 100, which keeps both digit indexes inside kDigits.
    const auto code = std::lround(kCodesPerPercent * curve(InputOf(i, kBlockValues)));
    block += {kDigits[code / 64], kDigits[code % 64]};
  }
  return block;
}

ToneCurve dgcif_new2(std::string_view block) {
  const std::string digits = normstr(block);
  if (digits.size() != 2 * kBlockValues) return {};
  std::array<double, kBlockValues> printed;
  for (std::size_t i = 0; i < kBlockValues; ++i) {
    const auto high = kDigits.find(digits[2 * i]), low = kDigits.find(digits[2 * i + 1]);
    // This comes before the arithmetic, where npos would wrap round to a plausible number.
    if (high == kDigits.npos || low == kDigits.npos) return {};
    printed[i] = static_cast<double>(64 * high + low) / kCodesPerPercent;
  }
  return dgcif_new(printed);
}

int dgcif_get_perc_double(const ToneCurve& curve, std::span<double> nominal, std::span<double> printed) {
  if (!curve) return -1;
  for (std::size_t i = 0; i < nominal.size(); ++i) {
    nominal[i] = InputOf(i, nominal.size());
    printed[i] = curve(nominal[i]);
  }
  return 0;
}

int dgcif_correct(const ToneCurve& curve, double value, double* printed) {
  // A curve takes a value that is no number for 0, so it has to be caught here.
  if (!curve || std::isnan(value)) return -1;
  *printed = curve(value);
  return 0;
}
