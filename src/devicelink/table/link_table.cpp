#include "devicelink/table/link_table.h"

#include <algorithm>

namespace {

constexpr std::size_t kFewInks = 4;

}  // namespace

LinkTable::LinkTable(Content content, const LinkEncoding& encoding) : content_(std::move(content)) {
  const EncodingCurves caller(encoding);
  std::vector<ByteCurve> in(content_.table.inputs + (content_.black >= 0), caller.in);
  std::vector<ByteCurve> out(content_.table.outputs, caller.out);
  for (std::size_t ink = 0; ink < content_.sourceCurves.size(); ++ink)
    in[ink] = Join(caller.in, content_.sourceCurves[ink]);
  for (std::size_t ink = 0; ink < content_.destinationCurves.size(); ++ink)
    out[ink] = Join(content_.destinationCurves[ink], caller.out);
  if (content_.black >= 0) {
    blackCurve_ = Join(in[content_.sourceBlack], out[content_.black]);
    in.erase(in.begin() + content_.sourceBlack);
  }

  const auto toPointers = [](const std::vector<ByteCurve>& curves) {
    std::vector<const std::uint8_t*> pointers;
    for (const ByteCurve& curve : curves) pointers.push_back(curve.data());
    return pointers;
  };
  if (!content_.fine.cells.empty()) {
    fine_.emplace(content_.table, content_.fine, toPointers(in), toPointers(out));
    return;
  }
  md_tetrab_LUT(content_.table, toPointers(in), toPointers(out));
  md_tetrab_expand_pairs(content_.table);
}

int LinkTable::Convert(const LinkPixels& pixels) const {
  if (fine_)
    fine_->Convert(pixels);
  else if (content_.black >= 0)
    ConvertWithBlackApart(pixels);
  else
    md_tetrab_interp(content_.table, pixels.in.data(), pixels.inStep, pixels.out.data(), pixels.outStep,
                     pixels.count);
  return 0;
}

void LinkTable::ConvertWithBlackApart(const LinkPixels& pixels) const {
  // Black waits here: its plane may be one that the other inks are written to.
  std::array<std::uint8_t, 1024> black;
  for (std::size_t first = 0; first < pixels.count; first += black.size()) {
    const PartOfPixels part(pixels, first, std::min(first + black.size(), pixels.count));
    const auto& [in, inStep, out, outStep, count, end] = part.Get();
    const std::uint8_t* from = in[content_.sourceBlack];
    for (std::size_t i = 0; i < count; ++i, from += inStep) black[i] = blackCurve_[*from];

    std::array<const std::uint8_t*, kFewInks> others;
    std::ranges::copy(in.first(content_.sourceBlack), others.begin());
    std::ranges::copy(in.subspan(content_.sourceBlack + 1), others.begin() + content_.sourceBlack);
    std::array<std::uint8_t*, kFewInks> printed;
    std::ranges::copy(out, printed.begin());
    std::uint8_t* to = std::exchange(printed[content_.black], nullptr);
    md_tetrab_interp(content_.table, others.data(), inStep, printed.data(), outStep, count);
    if (!to) continue;
    for (std::size_t i = 0; i < count; ++i, to += outStep) *to = black[i];
  }
}
