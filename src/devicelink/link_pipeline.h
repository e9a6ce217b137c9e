#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <span>

#include "devicelink/link_processes.h"

// One colour: device values of the source in, those of the destination out; 0 or -1. Unless null, the last
// one gets minus the difference between the colour asked for and the one that is printed.
using LinkSample =
    std::function<int(std::span<const double> source, std::span<double> destination, double* quality)>;

// How a link converts single colours, in full precision. Tables are sampled from it.
//
// It is complete when it is made, and then only read.
class LinkPipeline {
 public:
  // Null when a process cannot convert. Not for the body of a parallel loop.
  static std::shared_ptr<const LinkPipeline> Make(const TProcLinkPar& par);
  // For tables that may know all colours: what the first one needs is found when it comes. What the base
  // knows of the same press is taken over.
  static std::shared_ptr<const LinkPipeline> MakeForKnown(
      const TProcLinkPar& par, const std::shared_ptr<const LinkPipeline>& base = {});
  // Finds that now, on all cores. False when a process cannot convert.
  bool Begin() const;
  ~LinkPipeline();

  const LinkProcesses& GetProcesses() const;
  // Those of tables show what can be printed, as the library asks for it. Single ones are what they are, and
  // solids what the link makes of them: tables add that when they have all points.
  enum class For { tables, singleColours };
  // A way to convert with working memory of its own: each thread has one. The pipeline outlives it.
  LinkSample MakeSample(For use = For::tables) const;
  // The same for who knows the next colours: those that are expected, and come in that order, take less time.
  struct SampleInOrder {
    LinkSample convert;
    std::function<void(std::span<const double> colours)> expect;
  };
  SampleInOrder MakeSampleInOrder(For use = For::tables) const;
  // The same with at least that much black, as a device value, as far as the colour allows it. False when a
  // process fails.
  using SampleWithBlack =
      std::function<bool(std::span<const double> source, double black, std::span<double> destination)>;
  SampleWithBlack MakeSampleWithBlack() const;

  // Whether own inks have a part in a colour, by its amounts from 0 to 255, which may change.
  bool HasCleanColours() const;
  bool IsNearClean(std::span<float> amounts) const;

  // ---- for tables from colours ----
  // The Lab on the paper that a colour is to have.
  using ColourSample = std::function<bool(std::span<const double> source, ColorOut lab)>;
  ColourSample MakeColourSample() const;
  // What is printed for a Lab that the source shows, and the black that FindBlack tells. Without one, nothing
  // else is known of the colour. What only clean colours and black nearly alone get, is left out.
  using ShownSample =
      std::function<bool(ColorIn shown, std::optional<double> black, std::span<double> destination)>;
  ShownSample MakeShownSample() const;
  // Whether the Lab that the source shows and one amount of black tell all that is printed, but for what is
  // printed otherwise for black nearly alone, and for colours near clean ones. Amounts are device values.
  bool IsToldByLabAndBlack() const;
  bool HasBlackAlone() const;
  // That Lab of any number of colours. Black that is printed apart doesn't show.
  bool ShowSource(std::span<const double> device, std::span<double> labs) const;
  // The black that a colour cannot do without, where FindBlack has to know it. Nothing when the destination
  // fails.
  bool NeedsLeastBlack() const;
  using LeastBlackSample = std::function<std::optional<double>(ColorIn shown)>;
  LeastBlackSample MakeLeastBlackSample() const;
  // What the inks of the source tell, beside that: their black, and what spot inks add to it. Of neighbouring
  // pixels, by planes with the amount of each ink, or null for none.
  void FindBlack(std::span<const float* const> amounts, std::span<float> black) const;

  // The device value of black that a classic set asks for, for a Lab on the paper of the destination; nothing
  // when that has no black.
  std::optional<double> GetK(ColorIn lab) const;

 private:
  struct Stages;
  class Conversion;
  static bool MakeStages(Stages& stages);
  static bool BeginStages(const Stages& stages);
  static bool MakeCleaner(Stages& stages);
  explicit LinkPipeline(std::unique_ptr<const Stages> stages);

  std::unique_ptr<const Stages> stages_;
};
