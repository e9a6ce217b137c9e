#pragma once

#include <any>
#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <stop_token>
#include <unordered_map>
#include <vector>

#include "platform/numeric/bent_cells.h"
#include "platform/numeric/sparse_points.h"
#include "platform/parallel/forks.h"

// A table from Lab and an amount of black to amounts of ink. Its entries are calculated when a colour first
// needs them: most never are.
class LabBlackTable {
 public:
  // One colour; false when it fails. Each thread makes one of its own. What it keeps of a Lab comes back to
  // it with other amounts of black.
  using Print = std::function<bool(const std::array<double, 3>& lab, double black, std::any& ofLab,
                                   std::span<float> inks)>;
  // With a correction there is one value more, behind the inks: whether the colour is beyond them.
  static constexpr float kBeyond = 255;
  using MakePrint = std::function<Print()>;

  LabBlackTable(std::size_t inks, MakePrint makePrint, BentCells::Correct correct = {});

  // From planes of L, a, b and black, of which 1 is solid, to all inks of one colour after the other. Any
  // number of threads may do so at once. False when an entry fails or the work is to end.
  //
  // Where neighbours print quite different inks, the least difference counts. Such colours are listed for who
  // knows more of them, unless that is null, and get no inks.
  bool Interpolate(std::array<const float*, 4> planes, std::size_t count, float* out,
                   const std::stop_token& end, std::vector<std::uint32_t>* steep = nullptr) const;
  // Lists colours between entries of which some ink differs by more than that.
  bool FindApart(std::array<const float*, 4> planes, std::size_t count, float most,
                 const std::stop_token& end, std::vector<std::uint32_t>& apart) const;

 private:
  class Calculation;

  // Answers as Interpolate does, with the colours interpolated for each visit(first, colours).
  template <class Visit>
  bool ForColours(std::array<const float*, 4> planes, std::size_t count, Calculation& calculation,
                  const Visit& visit) const;
  // The mixture at a place.
  BentCells::Found Correct(const BentCells::Place& place, Calculation& calculation, BentCells::Recent& recent,
                           std::span<float> mixture) const;
  BentCells::Place FindPlace(const SparsePoints::Colours& colours, std::size_t colour) const;

  const std::size_t inks_, values_;
  const MakePrint makePrint_;
  std::optional<BentCells> bent_{};
  mutable SparsePoints entries_;
  // Who calculates an entry has the lock of its Lab's part. So many that threads seldom wait for each other.
  struct Part {
    std::mutex mutex;
    std::unordered_map<std::uint32_t, std::any> ofLabs;
  };
  TQor::OfEachProcess<std::array<Part, 256>> parts_;
};
