#include "platform/numeric/large_table.h"

#include <sys/mman.h>

#include <cstdlib>

namespace {

constexpr std::size_t kLargePage = std::size_t{1} << 21;

std::size_t ToLargePages(std::size_t bytes) { return (bytes + kLargePage - 1) / kLargePage * kLargePage; }

// From here on vectors have memory of their own. What others have freed would have to be cleared as a whole.
constexpr std::size_t kOwnMemory = std::size_t{1} << 19;
// Small pages that are written here and there take longer than to clear all of these in large ones.
constexpr std::size_t kMostInLargePages = std::size_t{32} << 20;

}  // namespace

void* TakeLargeMemory(std::size_t bytes, PagesOfTable pages) {
  const std::size_t size = ToLargePages(bytes);
  void* const memory = mmap(nullptr, size + kLargePage, PROT_READ | PROT_WRITE,
                            MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (memory == MAP_FAILED) return nullptr;
  const std::size_t before = -reinterpret_cast<std::uintptr_t>(memory) % kLargePage;
  char* const start = static_cast<char*>(memory) + before;
  if (before > 0) munmap(memory, before);
  munmap(start + size, kLargePage - before);
  // Where the system has no large ones, small ones do as well.
  madvise(start, size, pages == PagesOfTable::large ? MADV_HUGEPAGE : MADV_NOHUGEPAGE);
  return start;
}

void ReturnLargeMemory(void* memory, std::size_t bytes) { munmap(memory, ToLargePages(bytes)); }

void* TakeZeroedMemory(std::size_t bytes) {
  if (bytes < kOwnMemory) return std::calloc(bytes, 1);
  return TakeLargeMemory(bytes, bytes <= kMostInLargePages ? PagesOfTable::large : PagesOfTable::small);
}

void ReturnZeroedMemory(void* memory, std::size_t bytes) {
  bytes < kOwnMemory ? std::free(memory) : ReturnLargeMemory(memory, bytes);
}
