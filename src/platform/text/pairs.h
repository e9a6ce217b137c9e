#pragma once

#include <cstddef>
#include <type_traits>
#include <utility>

// A table of pairs, read both ways: names of enumerations, numbers of one kind for those of another. Of
// several rows the first counts.

template <class A, class B, std::size_t N>
constexpr B SecondOf(const std::pair<A, B> (&table)[N], const std::type_identity_t<A>& first,
                     const std::type_identity_t<B>& otherwise = {}) {
  for (const auto& [a, b] : table)
    if (a == first) return b;
  return otherwise;
}

template <class A, class B, std::size_t N>
constexpr A FirstOf(const std::pair<A, B> (&table)[N], const std::type_identity_t<B>& second,
                    const std::type_identity_t<A>& otherwise = {}) {
  for (const auto& [a, b] : table)
    if (b == second) return a;
  return otherwise;
}
