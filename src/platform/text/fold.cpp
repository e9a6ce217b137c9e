/*
 * Compares texts byte by byte after folding A to Z, and lowers them, with strcmp_ci behind the
 * other comparisons.
 */
#include "platform/text/fold.h"

#include <algorithm>

int strcmp_ci(std::string_view a, std::string_view b) {
  const std::size_t common = std::min(a.size(), b.size());
  for (std::size_t i = 0; i < common; ++i) {
    const unsigned char x = FoldCase(a[i]), y = FoldCase(b[i]);
    if (x != y) return x < y ? -1 : 1;
  }
  return a.size() == b.size() ? 0 : a.size() < b.size() ? -1 : 1;
}

bool StartsWithCi(std::string_view text, std::string_view start) {
  return EqualsCi(text.substr(0, start.size()), start);
}

bool EndsWithCi(std::string_view text, std::string_view end) {
  // The length is checked first, as the difference would wrap below 0 for a text shorter than the
  // end.
  return text.size() >= end.size() && EqualsCi(text.substr(text.size() - end.size()), end);
}

std::string JsonHelpers::ToLower(std::string_view text) {
  std::string lower(text);
  std::ranges::transform(lower, lower.begin(), FoldCase);
  return lower;
}
