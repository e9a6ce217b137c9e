#include "strategy/job/joined_links.h"

#include <algorithm>

#include "devicelink/table/link_table.h"

namespace {

using Table = std::shared_ptr<const LinkTable>;

class JoinedLinks : public LinkConverter {
 public:
  JoinedLinks(Table process, Table spots, std::uint8_t solid)
      : process_(std::move(process)), spots_(std::move(spots)), solid_(solid) {}

  int Convert(const LinkPixels& pixels) const override {
    const md_tetrab& process = process_->GetContent().table;
    md_tetrab_interp(process, pixels.in.data(), pixels.inStep, pixels.out.data(), pixels.outStep,
                     pixels.count, {spots_->GetContent().table, pixels.in.data() + process.inputs, solid_});
    return 0;
  }

 private:
  const Table process_, spots_;
  const std::uint8_t solid_;
};

// Null when there is more to the link than its table.
Table GetTable(const std::shared_ptr<const LinkConverter>& link) {
  auto table = std::dynamic_pointer_cast<const LinkTable>(link);
  return table && table->GetContent().IsTableAlone() ? table : nullptr;
}

}  // namespace

std::shared_ptr<const LinkConverter> JoinLinks(const std::shared_ptr<const LinkConverter>& process,
                                               const std::shared_ptr<const LinkConverter>& spots,
                                               InkCodes codes) {
  Table first = GetTable(process), second = GetTable(spots);
  const bool areWholeBytes =
      std::min(codes.noInk, codes.solid) == 0 && std::max(codes.noInk, codes.solid) == 255;
  if (!first || !second || second->GetContent().table.pairs.empty() || !areWholeBytes) return nullptr;
  return std::make_shared<JoinedLinks>(std::move(first), std::move(second),
                                       static_cast<std::uint8_t>(codes.solid));
}
