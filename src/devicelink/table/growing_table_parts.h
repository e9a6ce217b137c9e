#pragma once

#include <deque>

#include "devicelink/table/growing_table.h"
#include "platform/parallel/forks.h"

// What is known of them, as far as images have come there. Whoever reads it needs no lock.
struct GrowingTable::Parts {
  using Points = std::vector<std::uint8_t>;
  static constexpr std::size_t kWedges = md_tetrab_part::kWedges;

  // Whether single colours have the same inks there.
  enum Inks : std::uint8_t { unknown, same, others };

  struct Part : md_tetrab_part {
    explicit Part(std::uint32_t number) : number(number) {}

    const std::uint32_t number;
    // By wedges: whether each pixel is told by itself.
    std::array<std::atomic<bool>, kWedges> areApart{};
    std::array<std::atomic<Inks>, kWedges> inks{};
  };

  Parts(const md_tetrab& table, std::size_t count, std::size_t bytesOfPart)
      : all(count), bytesOfPart(bytesOfPart), ofTable(table.vertices.data()) {}

  bool IsKnown(const Wedge& wedge) const { return Get(wedge) != nullptr || IsApart(wedge); }
  bool IsApart(const Wedge& wedge) const {
    const Part* const part = Find(wedge.part);
    return part && part->areApart[wedge.order].load(std::memory_order_acquire);
  }
  bool IsAsTable(const Wedge& wedge) const { return Get(wedge) == ofTable; }
  // Null for one that has no others than the table.
  const std::uint8_t* FindPoints(const Wedge& wedge) const { return IsAsTable(wedge) ? nullptr : Get(wedge); }
  // None for one that is as the table.
  void Put(const Wedge& wedge, std::span<const std::uint8_t> its) {
    const std::scoped_lock lock(mutex);
    if (IsKnown(wedge)) return;  // another thread has made the same
    Take(wedge.part).points[wedge.order].store(its.empty() ? ofTable : Keep(its), std::memory_order_release);
  }
  void PutApart(const Wedge& wedge) {
    const std::scoped_lock lock(mutex);
    Take(wedge.part).areApart[wedge.order].store(true, std::memory_order_release);
  }
  // Of a known wedge.
  std::atomic<Inks>& InksOf(const Wedge& wedge) { return Find(wedge.part)->inks[wedge.order]; }

  // In their order.
  std::vector<Wedge> FindKnown() {
    const std::scoped_lock lock(mutex);
    std::vector<Wedge> known;
    for (const Part& part : parts)
      for (std::uint32_t order = 0; order < kWedges; ++order)
        if (const Wedge wedge{part.number, order}; IsKnown(wedge)) known.push_back(wedge);
    std::ranges::sort(known);
    return known;
  }

  // As md_tetrab_parts has them.
  std::vector<std::atomic<md_tetrab_part*>, ZeroedMemory<std::atomic<md_tetrab_part*>>> all;
  const std::size_t bytesOfPart;

 private:
  Part* Find(std::uint32_t part) const {
    return static_cast<Part*>(all[part].load(std::memory_order_acquire));
  }
  const std::uint8_t* Get(const Wedge& wedge) const {
    const Part* const part = Find(wedge.part);
    return part ? part->points[wedge.order].load(std::memory_order_acquire) : nullptr;
  }
  Part& Take(std::uint32_t number) {
    if (Part* const part = Find(number)) return *part;
    Part& made = parts.emplace_back(number);
    all[number].store(&made, std::memory_order_release);
    return made;
  }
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
  std::deque<Part> parts{};
  std::size_t count = 0;
  std::vector<std::vector<std::uint8_t, ZeroedMemory<std::uint8_t>>> memory{};
};
