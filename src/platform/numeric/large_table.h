#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <new>
#include <utility>

// Where little of a table is ever used, and that all over it, small ones take less memory.
enum class PagesOfTable { large, small };

// Zeros, for tables that are read all over: in large pages the processor finds its way sooner, and the system
// has less to prepare. Memory is taken where it is first used. Null when there is none.
void* TakeLargeMemory(std::size_t bytes, PagesOfTable pages);
void ReturnLargeMemory(void* memory, std::size_t bytes);

struct FreeLargeTable {
  std::size_t bytes;
  void operator()(void* memory) const { ReturnLargeMemory(memory, bytes); }
};
template <class T>
using LargeTable = std::unique_ptr<T[], FreeLargeTable>;

template <class T>
LargeTable<T> MakeLargeTable(std::size_t count, PagesOfTable pages = PagesOfTable::large) {
  const std::size_t bytes = count * sizeof(T);
  void* const memory = TakeLargeMemory(bytes, pages);
  return memory ? LargeTable<T>(static_cast<T*>(memory), {bytes}) : throw std::bad_alloc();
}

// For vectors that are made in their final size, which may be large: the memory is zero as it comes, and
// costs time only where it is written first, so that the threads that fill a table share that, too.
void* TakeZeroedMemory(std::size_t bytes);
void ReturnZeroedMemory(void* memory, std::size_t bytes);

template <class T>
struct ZeroedMemory {
  using value_type = T;

  ZeroedMemory() = default;
  template <class U>
  explicit ZeroedMemory(const ZeroedMemory<U>&) {}

  T* allocate(std::size_t count) {
    void* const memory = count <= PTRDIFF_MAX / sizeof(T) ? TakeZeroedMemory(count * sizeof(T)) : nullptr;
    return memory ? static_cast<T*>(memory) : throw std::bad_alloc();
  }
  void deallocate(T* memory, std::size_t count) { ReturnZeroedMemory(memory, count * sizeof(T)); }
  template <class U>
  void construct(U*) {}
  template <class U, class Value>
  void construct(U* place, Value&& value) {
    ::new (place) U(std::forward<Value>(value));
  }
  bool operator==(const ZeroedMemory&) const = default;
};
