#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <stop_token>
#include <vector>

#include "devicelink/limits/ink_reduction.h"
#include "devicelink/table/ink_overprints.h"
#include "devicelink/table/ink_pairs.h"
#include "devicelink/table/many_ink_tables.h"
#include "devicelink/table/printed_colours.h"
#include "platform/parallel/made_once.h"

// Converts any number of inks so that each pixel depends on its own inks alone, whichever others the source
// has and wherever they stand among them.
//
// Process inks have a table for all that they print together. Of the others, one has a table as in a job
// without further inks, and so do two. What more of them print together, or any of them with process inks,
// comes from their colour.
class OverprintConverter : public PairConverter {
 public:
  using Pipeline = std::shared_ptr<const LinkPipeline>;
  struct Pipelines {
    Pipeline all;
    Pipeline firstFour;  // of a link that prefers these within a tolerance; else null
    Pipeline colours;    // of inks over each other, maybe with further ones below them
    // Takes and gives amounts. Where it is there, it prints what more inks do together than tables know.
    std::shared_ptr<const LinkConverter> overprints{};
  };
  OverprintConverter(const TProcLinkPar& par, std::vector<int> processInks, Pipelines pipelines);

  // The table of the process inks. Others are made when a pixel first needs them: most pages have few
  // overprints. False when a colour fails or the callback stops the work.
  bool MakeProcessTable(TableProgress& progress);
  std::size_t CountProcessColours() const;

  int Convert(const LinkPixels& pixels) const override;
  // Of spot inks, in amounts from 0 to 255.
  const md_tetrab* GetPair(int first, int second, const DoMeet& doMeet,
                           const std::stop_token& end) const override;

 private:
  static constexpr std::size_t kChunk = 2048;
  // From so much of one more ink on, the colour alone tells what is printed.
  static constexpr int kWhole = 32;

  using Converter = std::unique_ptr<const ManyInkConverter>;
  using Inks = std::span<const std::uint8_t* const>;
  using Printed = std::span<std::uint8_t* const>;
  struct Planes;
  // What two inks print, whether they meet or not. All but the pixels with both is there from the beginning.
  struct Pair {
    MadeOnce<std::unique_ptr<md_tetrab>> table{};
    MadeOnce<bool> hasBoth{};
  };
  struct Together {
    std::shared_ptr<const InkOverprints> colours{};
    // The second one tells by how much these miss, too.
    std::unique_ptr<const PrintedColours> all{}, firstFour{};
  };
  struct Mix;

  // Of these inks alone, in their order.
  Converter MakeTable(std::span<const int> inks, TableProgress& progress) const;
  // These fail when a colour does or the job ends.
  std::unique_ptr<md_tetrab> MakePair(int first, int second, const std::stop_token& end) const;
  bool AddBoth(int first, int second, md_tetrab& pair, const std::stop_token& end) const;
  const Together* GetTogether(const std::stop_token& end) const;
  Together MakeTogether(const std::stop_token& end) const;

  // These are false when a table is missing.
  bool ConvertChunk(Inks inks, Printed printed, std::size_t count, Mix& mix) const;
  bool PrintProcess(Inks inks, Printed printed, std::size_t count) const;
  bool PrintMixed(Inks inks, std::uint64_t printing, Printed printed, std::size_t count, Mix& mix) const;
  // Where no pixel has more inks than tables know.
  bool PrintByPairs(Inks inks, Printed printed, std::size_t count, Mix& mix) const;
  // Where some have a trace more.
  bool PrintSums(Inks inks, std::span<const int> spots, Printed printed, Mix& mix) const;
  bool PrintTogether(const Mix& mix, Inks inks, Printed printed) const;
  // By their shares to what is printed already.
  void AddTogether(const Mix& mix, const Planes& together, Printed printed) const;
  // From places on the tables.
  bool PrintColours(const Together& together, std::span<const std::uint16_t* const> colours,
                    const Planes& printed, std::size_t count, const std::stop_token& end) const;
  void KeepLimit(const Mix& mix, Printed printed) const;

  TProcLinkPar par_;
  const std::vector<int> processInks_;
  std::vector<int> spotInks_{};
  std::uint64_t processSet_ = 0;
  const Pipelines pipelines_;
  const int inks_, printedInks_;
  const bool takesAmounts_;  // and gives them
  const EncodingCurves curves_;
  const InkReduction reduction_;
  const int mostInk_;  // on a spot, 255 for one solid
  const bool isLimited_;
  Converter process_{};                // null without process inks
  std::vector<std::uint8_t> paper_{};  // what it prints without ink
  mutable std::vector<Pair> pairs_;
  mutable MadeOnce<Together> together_;
};
