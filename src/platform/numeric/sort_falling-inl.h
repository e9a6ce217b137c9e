// Sorts vectors lane by lane. For files that Highway includes once for every instruction set, after
// highway.h.

#ifndef TQOR_SORTING_NETWORK
#define TQOR_SORTING_NETWORK

#include <array>
#include <bit>
#include <utility>

// Batcher's network: the exchanges that sort n values, each as (upper, lower).
template <int n>
constexpr auto kSortingNetwork = [] {
  constexpr auto forEach = [](auto exchange) {
    const int top = std::bit_ceil(unsigned{n}) / 2;
    for (int p = top; p > 0; p /= 2)
      for (int q = top, r = 0, d = p; d > 0; d = q - p, q /= 2, r = p)
        for (int i = 0; i + d < n; ++i)
          if ((i & p) == r) exchange(i, i + d);
  };
  constexpr int count = [=] {
    int count = 0;
    forEach([&](int, int) { ++count; });
    return count;
  }();
  std::array<std::pair<int, int>, count> network;
  auto next = network.begin();
  forEach([&](int upper, int lower) { *next++ = {upper, lower}; });
  return network;
}();

#endif

// Highway's guard for what is defined again for every instruction set.
#if defined(TQOR_SORT_FALLING) == defined(HWY_TARGET_TOGGLE)
#ifdef TQOR_SORT_FALLING
#undef TQOR_SORT_FALLING
#else
#define TQOR_SORT_FALLING
#endif

HWY_BEFORE_NAMESPACE();
namespace {
namespace HWY_NAMESPACE {

template <class Vector, int n, std::size_t... i>
HWY_INLINE void Exchange(Vector (&keys)[n], std::index_sequence<i...>) {
  [[maybe_unused]] const auto exchange = [](Vector& upper, Vector& lower) HWY_ATTR {
    const Vector larger = hwy::HWY_NAMESPACE::Max(upper, lower);
    lower = hwy::HWY_NAMESPACE::Min(upper, lower);
    upper = larger;
  };
  (exchange(keys[kSortingNetwork<n>[i].first], keys[kSortingNetwork<n>[i].second]), ...);
}

// The largest value of every lane goes to the first vector.
template <class Vector, int n>
HWY_INLINE void SortFalling(Vector (&keys)[n]) {
  Exchange(keys, std::make_index_sequence<kSortingNetwork<n>.size()>());
}

}  // namespace HWY_NAMESPACE
}  // namespace
HWY_AFTER_NAMESPACE();

#endif
