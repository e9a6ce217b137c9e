#pragma once

#include <utility>

// Whether an index from outside is one of the list.
template <class List>
bool HasIndex(const List& list, int index) {
  return index >= 0 && std::cmp_less(index, list.size());
}
