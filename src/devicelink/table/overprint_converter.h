#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <stop_token>
#include <vector>

#include "devicelink/limits/ink_reduction.h"
#include "devicelink/table/ink_overprints.h"
#include "devicelink/table/many_ink_tables.h"
#include "platform/parallel/made_once.h"

// Converts any number of inks so that each pixel depends on its own inks alone, whichever others the source
// has and wherever they stand among them.
//
// Process inks have a table for all that they print together. Of the others, one has a table as in a job
// without further inks, and so do two. What more of them print together, or any of them with process inks,
// comes from their colour.
class OverprintConverter : public LinkConverter {
 public:
  using Pipeline = std::shared_ptr<const LinkPipeline>;
  struct Pipelines {
    Pipeline all;
    Pipeline firstFour;  // of a link that prefers these within a tolerance; else null
    Pipeline colours;    // of inks over each other, maybe with further ones below them
  };
  OverprintConverter(const TProcLinkPar& par, std::vector<int> processInks, Pipelines pipelines);

  // The table of the process inks. Others are made when a pixel first needs them: most pages have few
  // overprints. False when a colour fails or the callback stops the work.
  bool MakeProcessTable(TableProgress& progress);
  std::size_t CountProcessColours() const;

  int Convert(const LinkPixels& pixels) const override;

 private:
  static constexpr std::size_t kChunk = 2048;
  // From so much of one more ink on, the colour alone tells what is printed.
  static constexpr int kWhole = 32;

  using Converter = std::unique_ptr<const ManyInkConverter>;
  struct Planes;
  struct Together {
    std::optional<InkOverprints> colours{};
    std::unique_ptr<const md_tetrab> all{}, firstFour{};  // the second one tells by how much these miss, too
  };
  struct Mix;

  // Of these inks alone, in their order.
  Converter MakeTable(std::span<const int> inks, TableProgress& progress) const;
  // Null when a colour fails or the job ends. The second ink comes later than the first one, or is the same,
  // which then prints alone.
  const ManyInkConverter* GetTable(int first, int second, const std::stop_token& end) const;
  const Together* GetTogether(const std::stop_token& end) const;
  Together MakeTogether(const std::stop_token& end) const;

  // These are false when a table is missing.
  bool ConvertChunk(const Planes& inks, const Planes& printed, std::size_t count, Mix& mix) const;
  bool PrintApart(std::span<const int> spots, bool hasProcess, const Planes& inks, const Planes& printed,
                  Mix& mix) const;
  bool PrintSpots(std::span<const int> printing, const Planes& inks, const Planes& printed, std::size_t count,
                  Mix& mix) const;
  bool PrintByTable(int first, int second, const Planes& inks, const Planes& printed, std::size_t count,
                    const std::stop_token& end) const;
  bool PrintTwo(int first, int second, const Planes& inks, const Planes& printed, std::size_t count,
                const std::stop_token& end) const;
  void Add(Mix& mix, std::size_t pixel, std::span<const int> inks) const;
  bool PrintPairs(Mix& mix, const Planes& inks, std::size_t count) const;
  bool PrintProcess(const Planes& inks, const Planes& printed, std::size_t count) const;
  bool AddProcess(const Planes& inks, const Planes& printed, std::size_t count) const;
  bool PrintTogether(const Mix& mix, const Planes& inks, const Planes& printed) const;
  // From places on the tables.
  void PrintColours(const Together& together, std::span<const std::uint16_t* const> colours,
                    const Planes& printed, std::size_t count) const;
  void KeepLimit(const Mix& mix, const Planes& printed) const;

  TProcLinkPar par_;
  const std::vector<int> processInks_;
  std::vector<int> spotInks_{};
  const Pipelines pipelines_;
  const int inks_, printedInks_;
  const EncodingCurves curves_;
  const InkReduction reduction_;
  const int mostInk_;  // on a spot, 255 for one solid
  const bool isLimited_;
  Converter process_{};                // null without process inks
  std::vector<std::uint8_t> paper_{};  // what it prints without ink
  mutable std::vector<MadeOnce<Converter>> tables_;
  mutable MadeOnce<Together> together_;
};
