#pragma once

#include <cstddef>
#include <memory>
#include <new>

#include <sys/mman.h>

// Zeros, for tables that are read all over: in large pages the processor finds its way sooner, and the system
// has less to prepare. Memory is taken where it is first used.
struct FreeLargeTable {
  void* memory;
  std::size_t bytes;
  void operator()(void*) const { munmap(memory, bytes); }
};
template <class T>
using LargeTable = std::unique_ptr<T[], FreeLargeTable>;

// Where little of a table is ever used, and that all over it, small ones take less memory.
enum class PagesOfTable { large, small };

template <class T>
LargeTable<T> MakeLargeTable(std::size_t count, PagesOfTable pages = PagesOfTable::large) {
  constexpr std::size_t kPage = std::size_t{1} << 21;
  const std::size_t size = count * sizeof(T), bytes = size + kPage;
  void* const memory =
      mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (memory == MAP_FAILED) throw std::bad_alloc();
  void* start = memory;
  std::size_t space = bytes;
  std::align(kPage, size, start, space);
  // Where the system has no large ones, small ones do as well.
  madvise(start, size / kPage * kPage, pages == PagesOfTable::large ? MADV_HUGEPAGE : MADV_NOHUGEPAGE);
  return {static_cast<T*>(start), {memory, bytes}};
}
