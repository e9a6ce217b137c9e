/*
 * Converts pixels either by a finished table or by one that grows with use; the constructor
 * decides which, and Convert goes by growing_. A finished table gets the curves of its content and
 * of the caller built in at the start. Where black goes apart, it passes through one joined curve
 * and the table sees only the other source inks.
 */
#include "devicelink/table/link_table.h"

#include <algorithm>

namespace {

constexpr std::size_t kFewInks = 4;

std::vector<const std::uint8_t*> ToPointers(const std::vector<ByteCurve>& curves) {
  std::vector<const std::uint8_t*> pointers;
  for (const ByteCurve& curve : curves) pointers.push_back(curve.data());
  return pointers;
}

}  // namespace

LinkTable::LinkTable(Content content, const LinkEncoding& encoding) {
  const EncodingCurves caller(encoding);
  // The table doesn't count a black that goes apart among its inputs, so there is one more curve
  // until the erase below.
  std::vector<ByteCurve> in(content.table.inputs + (content.black >= 0), caller.in),
      out(content.table.outputs, caller.out);
  for (std::size_t ink = 0; ink < content.sourceCurves.size(); ++ink)
    in[ink] = Join(caller.in, content.sourceCurves[ink]);
  for (std::size_t ink = 0; ink < content.destinationCurves.size(); ++ink)
    out[ink] = Join(content.destinationCurves[ink], caller.out);
  if (content.black >= 0) {
    // One look-up for all the curves on the way of black. It has to be joined before the erase
    // moves the curves behind it.
    blackCurve_ = Join(in[content.sourceBlack], out[content.black]);
    in.erase(in.begin() + content.sourceBlack);
  }
  md_tetrab_LUT(content.table, ToPointers(in), ToPointers(out));
  md_tetrab_expand_pairs(content.table);
  content_ = std::make_shared<const Content>(std::move(content));
}

LinkTable::LinkTable(const TProcLinkPar& par, std::shared_ptr<const LinkPipeline> pipeline,
                     const TableLayout& layout, MakeContent make)
    : makeContent_(std::move(make)),
      growing_(std::make_unique<const GrowingTable>(par, layout, std::move(pipeline))) {}

const LinkTable::Content* LinkTable::GetContent() const {
  std::call_once(isContentMade_, [this] {
    // Content from the first constructor is there already, and makeContent_ is empty then. A null
    // result counts as made: later calls return null without another try.
    if (!content_) content_ = makeContent_();
  });
  return content_.get();
}

void LinkTable::GoOnWith(const KeptTables& kept) const {
  if (growing_) growing_->GoOnWith(kept);
}

void LinkTable::Keep() const {
  if (growing_) growing_->Keep();
}

int LinkTable::Convert(const LinkPixels& pixels) const {
  if (growing_) return growing_->Convert(pixels) ? 0 : -1;
  if (content_->black >= 0)
    ConvertWithBlackApart(pixels);
  else
    md_tetrab_interp(content_->table, pixels.in.data(), pixels.inStep, pixels.out.data(), pixels.outStep,
                     pixels.count);
  return 0;
}

void LinkTable::ConvertWithBlackApart(const LinkPixels& pixels) const {
  // Black waits here: its plane may be one that the other inks are written to.
  std::array<std::uint8_t, 1024> black;
  for (std::size_t first = 0; first < pixels.count; first += black.size()) {
    const PartOfPixels part(pixels, first, std::min(first + black.size(), pixels.count));
    const auto& [in, inStep, out, outStep, count, end] = part.Get();
    const std::uint8_t* from = in[content_->sourceBlack];
    for (std::size_t i = 0; i < count; ++i, from += inStep) black[i] = blackCurve_[*from];

    // The same order as the input curves after the erase: if black is 1 of 4 source inks, these
    // are 0, 2 and 3.
    std::array<const std::uint8_t*, kFewInks> others;
    std::ranges::copy(in.first(content_->sourceBlack), others.begin());
    std::ranges::copy(in.subspan(content_->sourceBlack + 1), others.begin() + content_->sourceBlack);
    std::array<std::uint8_t*, kFewInks> printed;
    std::ranges::copy(out, printed.begin());
    std::uint8_t* to = std::exchange(printed[content_->black], nullptr);
    md_tetrab_interp(content_->table, others.data(), inStep, printed.data(), outStep, count);
    if (!to) continue;
    // Written only after the table has read this part, in case the plane is also one of its
    // inputs.
    for (std::size_t i = 0; i < count; ++i, to += outStep) *to = black[i];
  }
}
