/*
 * Keeps the points of a table as 64-bit words of four values each, where a value is stored one
 * above its count of 128ths, so that a word of 0 means missing. Set packs and stores these words
 * and Find unpacks them, both without locks while the table has pages to spare. Beyond that limit,
 * words for unused pages go to hash maps behind mutexes, where FindFour looks when the table
 * itself has 0. Forget brings everything back to 0.
 */
#include "platform/numeric/sparse_points.h"

#include <algorithm>
#include <cmath>
#include <mutex>

#include <sys/mman.h>
#include <boost/unordered/unordered_flat_map.hpp>

namespace {

constexpr int kStepBits = 32 - SparsePoints::kPartBits;
constexpr std::uint64_t kMostFours = std::uint64_t{1} << 29;  // four gigabytes, of which little is ever used

}  // namespace

// Points outside the pages.
struct SparsePoints::Strays {
  static constexpr std::size_t kBytes = 32;  // of each, with the room between them
  struct Part {
    std::mutex mutex;
    boost::unordered_flat_map<std::uint64_t, std::uint64_t> fours;
  };
  Part& PartOf(std::uint64_t number) { return parts[(number * 0x9E3779B97F4A7C15) >> 56]; }

  std::array<Part, 256> parts;
  std::atomic<std::size_t> count = 0;
};

SparsePoints::~SparsePoints() = default;

std::size_t SparsePoints::GetMemory() const { return pages_ * kPage + strays_->count * Strays::kBytes; }

// The largest step is that of the first input, counted in fours: with points {3, 4, 5} and six
// values, which take 2 fours, it is 40 and the table has 120. It has to stay below 2^25, since the
// kernel packs it into 32 bits together with 7 bits of a place.
bool SparsePoints::CanHold(std::span<const int> points, std::size_t values) {
  if (points.empty() || points.size() > kMostInputs || values > kMostValues) return false;
  std::uint64_t fours = (values + 3) / 4, largestStep = fours;
  for (std::size_t i = points.size(); i-- > 0;) {
    largestStep = fours;
    fours *= points[i];
  }
  return largestStep >> kStepBits == 0 && fours <= kMostFours;
}

SparsePoints::SparsePoints(std::span<const int> points, std::size_t values, PagesOfTable pages,
                           std::size_t mostMemory)
    : points_(points.begin(), points.end()),
      steps_(points.size()),
      values_(values),
      foursPerPoint_((values + 3) / 4),
      size_(1),
      mostPages_(mostMemory / kPage) {
  for (std::size_t i = points.size(); i-- > 0; size_ *= points[i])
    steps_[i] = static_cast<std::uint32_t>(size_);
  size_ *= foursPerPoint_;
  fours_ = MakeLargeTable<std::uint64_t>(size_, pages);
  usedPages_ = MakeLargeTable<std::uint8_t>(size_ * sizeof(std::uint64_t) / kPage + 1, PagesOfTable::small);
}

void SparsePoints::Set(std::uint32_t point, std::span<const float> values) {
  // One more is added below, so the largest stored value is 0x7FFF, which the kernel can still
  // multiply as a signed 16-bit number. 1.5 becomes 192 and is stored as 193.
  constexpr float kLargest = 0x7FFE;
  for (std::size_t four = 0; four < foursPerPoint_; ++four) {
    std::uint64_t all = 0;
    for (std::size_t i = 4; i-- > 0;) {
      const float value = 4 * four + i < values.size() ? values[4 * four + i] : 0;
      const long whole = std::lrint(std::clamp(value * kScale, 0.0F, kLargest));
      all = all << 16 | static_cast<std::uint16_t>(whole + 1);
    }
    const std::size_t number = std::size_t{point} * foursPerPoint_ + four;
    const std::atomic_ref isUsed(usedPages_[number * sizeof all / kPage]);
    if (isUsed.load(std::memory_order_relaxed) == 0) {
      if (pages_ >= mostPages_) {
        auto& part = strays_->PartOf(number);
        const std::scoped_lock lock(part.mutex);
        strays_->count += part.fours.insert_or_assign(number, all).second;
        continue;
      }
      // Several threads may find the page unused, but only the one whose exchange returns 0 counts
      // it.
      if (isUsed.exchange(1, std::memory_order_relaxed) == 0) ++pages_;
    }
    std::atomic_ref(fours_[number]).store(all, std::memory_order_relaxed);
  }
}

std::uint64_t SparsePoints::FindFour(std::size_t number) const {
  const std::uint64_t four = std::atomic_ref(fours_[number]).load(std::memory_order_relaxed);
  // The lock is spared while there are no strays; once there are, 0 in the table doesn't yet mean
  // missing.
  if (four != 0 || strays_->count == 0) return four;
  auto& part = strays_->PartOf(number);
  const std::scoped_lock lock(part.mutex);
  const auto found = part.fours.find(number);
  return found == part.fours.end() ? 0 : found->second;
}

bool SparsePoints::Find(std::uint32_t point, std::span<float> values) const {
  std::uint64_t four = 0;
  for (std::size_t i = values.size(); i-- > 0;) {
    // Any of them may be missing while another thread writes them.
    if (i % 4 == 3 || i + 1 == values.size()) four = FindFour(std::size_t{point} * foursPerPoint_ + i / 4);
    if (four == 0) return false;
    values[i] = static_cast<float>((four >> 16 * (i % 4) & 0xFFFF) - 1) / kScale;
  }
  return true;
}

void SparsePoints::Forget() {
  // Threads that read meanwhile find points missing, and make them anew.
  madvise(fours_.get(), size_ * sizeof(std::uint64_t), MADV_DONTNEED);
  // Without this, pages written again later would seem already counted, and pages_ would stay too
  // low.
  madvise(usedPages_.get(), size_ * sizeof(std::uint64_t) / kPage + 1, MADV_DONTNEED);
  pages_ = 0;
  for (auto& part : strays_->parts) {
    const std::scoped_lock lock(part.mutex);
    strays_->count -= part.fours.size();
    part.fours = {};
  }
}
