#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "devicelink/link_pipeline.h"

class TProc;

// A link as one thread asks it, for tables that mix what their points print. Amounts of ink are bytes.
class LinkPress {
 public:
  using Lab = std::array<double, 3>;

  // The pipeline outlives it.
  explicit LinkPress(const LinkPipeline& pipeline);

  // Functions that answer a truth are false when the link fails.
  std::size_t Inks() const { return device_.size(); }
  bool HasFewInks() const { return !processes_.HasManyInks(); }  // that may print
  // What the link is to print. Where black goes its own way over the other inks, only single colours tell.
  bool FindColour(std::span<const double> source, Lab& lab);
  bool FindInks(std::span<const double> source, std::uint8_t* inks);
  bool Print(const std::uint8_t* inks, Lab& lab);
  // As tables mix both. What is left of one ink goes to the next, so that all together keep their limit.
  static void Mix(const std::uint8_t* a, const std::uint8_t* b, std::span<std::uint8_t> mixture);

  // A mixture that prints another colour than the single one of the source becomes what this prints. Its inks
  // change as little as they can, and none by much more than a quarter of the solid: where one set takes the
  // place of another, plates pass steadily from point to point, though some colour is lost on the way.
  bool Correct(std::span<const double> source, std::uint8_t* point);
  // The same towards inks that are known.
  bool CorrectTo(const std::uint8_t* single, std::uint8_t* point);

  // Prints the colour as far as these inks reach it, changed as LinkProcesses tells. It may be far from it,
  // where one look at the slopes doesn't do: the most is that of each step.
  bool Reach(const Lab& lab, std::uint8_t* point, const LinkProcesses::MostChange& most);

 private:
  static constexpr double kMostOff = 0.45;  // of a mixture

  const LinkProcesses& processes_;
  const TProc& destination_;
  const LinkSample findInks_;
  const LinkPipeline::ColourSample findColour_;
  std::vector<double> device_;
};
