#include "strategy/job/colours_on_demand.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/numeric/large_table.h"

// Places for colours, a power of two, of which no more than half are taken. One that is taken stays as it is:
// reading needs no lock.
struct ColoursOnDemand::Known {
  using Bytes = std::span<const std::uint8_t>;

  Known(std::size_t places, std::size_t size) : taken(places), size(size), entries(places * size) {}

  // Where it would stand, and whether it does.
  std::pair<std::size_t, bool> Find(Bytes colour) const {
    const std::string_view text(reinterpret_cast<const char*>(colour.data()), colour.size());
    for (std::size_t place = std::hash<std::string_view>()(text);; ++place) {
      place &= taken.size() - 1;
      if (!taken[place].load(std::memory_order_acquire)) return {place, false};
      if (std::memcmp(colour.data(), &entries[place * size], colour.size()) == 0) return {place, true};
    }
  }
  Bytes At(std::size_t place, std::size_t count) const { return Bytes(entries).subspan(place * size, count); }
  void Put(Bytes colour, Bytes printed) {
    const auto [place, isKnown] = Find(colour);
    if (isKnown) return;
    std::ranges::copy(printed, std::ranges::copy(colour, entries.begin() + place * size).out);
    taken[place].store(true, std::memory_order_release);
    ++count;
  }

  std::vector<std::atomic<bool>, ZeroedMemory<std::atomic<bool>>> taken;
  const std::size_t size;  // of a colour with what it prints
  std::vector<std::uint8_t, ZeroedMemory<std::uint8_t>> entries;
  std::size_t count = 0;
};

namespace {

// Images of all kinds never end: beyond these, all are forgotten.
constexpr std::size_t kFewestPlaces = 1U << 10, kMostPlaces = 1U << 21;

}  // namespace

ColoursOnDemand::ColoursOnDemand(std::size_t bytes, std::size_t printedBytes)
    : bytes_(bytes),
      printedBytes_(printedBytes),
      known_(std::make_shared<Known>(kFewestPlaces, bytes + printedBytes)) {}

std::shared_ptr<ColoursOnDemand::Known> ColoursOnDemand::GetKnown() const {
  const std::scoped_lock lock(mutex_);
  return known_;
}

std::shared_ptr<ColoursOnDemand::Known> ColoursOnDemand::Add(std::span<const std::uint8_t> colour,
                                                             std::span<const std::uint8_t> printed) {
  const std::scoped_lock lock(mutex_);
  if (const std::size_t places = known_->taken.size(); 2 * known_->count >= places) {
    // Those who read the old one go on with it.
    const auto larger = std::make_shared<Known>(std::min(2 * places, kMostPlaces), known_->size);
    for (std::size_t place = 0; places < kMostPlaces && place < places; ++place)
      if (known_->taken[place].load(std::memory_order_relaxed)) {
        const auto entry = known_->At(place, known_->size);
        larger->Put(entry.first(bytes_), entry.subspan(bytes_));
      }
    known_ = larger;
  }
  known_->Put(colour, printed);
  return known_;
}

bool ColoursOnDemand::Print(std::span<const std::uint8_t> colours, std::span<std::uint8_t> printed,
                            const Make& make) {
  auto known = GetKnown();
  for (std::size_t i = 0; i < colours.size() / bytes_; ++i) {
    const auto colour = colours.subspan(i * bytes_, bytes_);
    const auto to = printed.subspan(i * printedBytes_, printedBytes_);
    if (const auto [place, isKnown] = known->Find(colour); isKnown) {
      std::ranges::copy(known->At(place, known->size).subspan(bytes_), to.begin());
      continue;
    }
    if (!make(i, to)) return false;
    known = Add(colour, to);
  }
  return true;
}
