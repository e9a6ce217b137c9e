#pragma once

#include "devicelink/table/growing_table.h"
#include "platform/parallel/forks.h"

// What is known of them. Whoever reads one needs no lock.
struct GrowingTable::Parts {
  using Points = std::vector<std::uint8_t>;

  Parts(const md_tetrab& table, std::size_t count, std::size_t bytesOfPart)
      : points(count),
        areApart(count),
        inks(count),
        bytesOfPart(bytesOfPart),
        ofTable(table.vertices.data()) {}

  bool IsKnown(std::uint32_t part) const { return Get(part) != nullptr || IsApart(part); }
  // Whether each pixel is told by itself.
  bool IsApart(std::uint32_t part) const { return areApart[part].load(std::memory_order_acquire); }
  bool IsAsTable(std::uint32_t part) const { return Get(part) == ofTable; }
  // Null for one that has no others than the table.
  const std::uint8_t* Find(std::uint32_t part) const { return IsAsTable(part) ? nullptr : Get(part); }
  const std::uint8_t* Get(std::uint32_t part) const { return points[part].load(std::memory_order_acquire); }
  // None for one that is as the table.
  void Put(std::uint32_t part, std::span<const std::uint8_t> its) {
    const std::scoped_lock lock(mutex);
    if (IsKnown(part)) return;  // another thread has made the same
    points[part].store(its.empty() ? ofTable : Keep(its), std::memory_order_release);
  }

  void PutApart(std::uint32_t part) { areApart[part].store(true, std::memory_order_release); }

  // Whether single colours have the same inks there.
  enum Inks : std::uint8_t { unknown, same, others };

  // As md_tetrab_parts has them.
  std::vector<std::atomic<const std::uint8_t*>, ZeroedMemory<std::atomic<const std::uint8_t*>>> points;
  std::vector<std::atomic<bool>, ZeroedMemory<std::atomic<bool>>> areApart;
  std::vector<std::atomic<Inks>, ZeroedMemory<std::atomic<Inks>>> inks;
  const std::size_t bytesOfPart;

 private:
  const std::uint8_t* Keep(std::span<const std::uint8_t> its) {
    const std::size_t step = bytesOfPart + md_tetrab::kSpareBytes;
    if (count % kInMemory == 0) memory.emplace_back(kInMemory * step);
    std::uint8_t* const place = &memory.back()[count++ % kInMemory * step];
    std::ranges::copy(its, place);
    return place;
  }

  const std::uint8_t* const ofTable;
  static constexpr std::size_t kInMemory = 1U << 14;
  TQor::MutexOverForks mutex{};
  std::size_t count = 0;
  std::vector<std::vector<std::uint8_t, ZeroedMemory<std::uint8_t>>> memory{};
};
