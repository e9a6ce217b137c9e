#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "devicelink/link_pipeline.h"
#include "devicelink/tproc_link.h"
#include "platform/numeric/tetrab.h"

// How the byte tables of device links come by their colours. In a table byte 0 is no ink and 255 solid.

// Links from more inks convert colour by colour.
inline constexpr int kMostInksOfTable = 7;

// What each byte is turned into.
using ByteCurve = std::array<std::uint8_t, 256>;
ByteCurve Join(const ByteCurve& first, const ByteCurve& second);

// What colours a table gets.
class TableColours {
 public:
  // On all cores.
  explicit TableColours(std::shared_ptr<const LinkPipeline> pipeline);
  // By a function of the host, which is asked on the calling thread alone, vertex by vertex. Only -1 is a
  // failure.
  explicit TableColours(LinkSample sample);

  bool IsParallel() const { return isParallel_; }
  LinkPipeline::SampleInOrder MakeSampleInOrder() const { return makeSample_(); }

 private:
  std::function<LinkPipeline::SampleInOrder()> makeSample_;
  bool isParallel_;
};

// Asks the callback of a link while its tables are made.
class TableProgress {
 public:
  // Of tables that nobody asks about.
  TableProgress() = default;
  // `vertices` are those of all tables that the link is to get.
  TableProgress(TProcLink& link, TProcLink::Progress ask, std::size_t vertices)
      : link_(&link), ask_(std::move(ask)), vertices_(vertices) {}

  bool IsWanted() const { return ask_ != nullptr; }
  // False when the work is to stop.
  bool Advance(std::size_t vertices);

 private:
  TProcLink* const link_ = nullptr;
  const TProcLink::Progress ask_{};
  const std::size_t vertices_ = 0;
  std::size_t done_ = 0;
};

// An ink of the source that is no input of the table, and absent in all of it.
inline constexpr int kHeldAtNoInk = -1;

// Tables whose source is no ink, but colour, begin at white, which stays paper in this way, and take XYZ in
// steps that look even.
struct InputScale {
  std::vector<double> white{};  // empty: the inputs run evenly over all device values
  double power = 1;             // with which these rise from black
};
// Plain for inks.
InputScale GetInputScale(const TProcLinkPar& par);
// What goes before a table of that scale, for each input. None for a plain one.
std::vector<ByteCurve> MakeInputCurves(const TProc& source, const InputScale& scale);

struct TableLayout {
  int points;  // on each input
  // For each ink of the source the number of its input, or none. Empty: all inks in their order.
  std::vector<int> inputs{};
  InputScale scale{};
};

int CountInputs(const std::vector<int>& inputs);
// For so many inks of the source.
int CountInputs(const TableLayout& layout, int inks);

// What the places on a table stand for.
class SourceOfTable {
 public:
  SourceOfTable(const TProc& source, const TableLayout& layout);
  // The device values of all inks where the inputs have these bytes, or anything between.
  void Find(std::span<const double> bytes, std::span<double> device) const;
  std::size_t CountInks() const { return solid_.size(); }

 private:
  const std::vector<int> inputs_;  // as the layout has them, for each ink
  const double power_;
  const std::vector<double> noInk_, solid_;
};

// How many vertices such a table has for so many inks of the source.
std::size_t CountVertices(const TableLayout& layout, int inks);

// Null when a colour cannot be converted, the callback stops the work or the table would be too large.
std::unique_ptr<md_tetrab> SampleTable(const TProc& source, const TProc& destination,
                                       const TableLayout& layout, const TableColours& colours,
                                       TableProgress& progress);

// Whether the points of a table are what the link gives now, as far as some all over it tell.
bool AreSampled(const md_tetrab& table, const TableLayout& layout,
                const std::shared_ptr<const LinkPipeline>& pipeline);

// Between the bytes of the caller and those of tables.
struct EncodingCurves {
  explicit EncodingCurves(const LinkEncoding& encoding);

  ByteCurve in{}, out{};
};
// Puts these before and behind a table, whose inputs may have curves of their own.
void PutCurves(md_tetrab& table, const LinkEncoding& encoding, std::span<const ByteCurve> ofInputs = {});
