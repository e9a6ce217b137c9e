/*
 * Makes byte tables by converting the colour at each vertex. SourceOfTable turns a place on the
 * table into device values, Filler converts these in batches and stores the bytes, and SampleTable
 * runs it block by block, in parallel where the colours allow, with the callback asked in between.
 * Around a finished table go curves: those of MakeInputCurves undo the uneven steps of an
 * InputScale, and PutCurves joins them with the encoding of the caller.
 */
#include "devicelink/table/table_sampling.h"

#include <algorithm>
#include <cmath>

#include "platform/parallel/parallel_for.h"
#include "platform/text/fold.h"

namespace {

// Vertices between two calls of the callback: enough of them to keep all cores busy.
constexpr int kParallelBlock = 2048, kBlock = 50;
// Fewer vertices than these are not worth waking other threads.
constexpr int kThreshold = 64;

std::uint8_t ToByte(double value) {
  // Clamped before the cast, which is undefined for doubles outside the range of a byte.
  return static_cast<std::uint8_t>(std::clamp(std::round(value), 0.0, 255.0));
}

// All inks of a process at the same byte of ink.
std::vector<double> DeviceOf(const TProc& proc, int byte) {
  std::vector<double> device(proc.GetNrInks());
  proc.BytesToDevice(std::vector(device.size(), static_cast<std::uint8_t>(byte)), 0, 255, device);
  return device;
}

// Splits a vertex number into its digits, the last input running fastest: with 33 points on 3
// inputs, 1124 = 1 * 1089 + 1 * 33 + 2 gives 1, 1, 2.
std::vector<std::int32_t> IndexOfVertex(const md_tetrab& table, int vertex) {
  std::vector<std::int32_t> index(table.inputs);
  for (int input = table.inputs; input-- > 0; vertex /= table.points) index[input] = vertex % table.points;
  return index;
}

// Fills any part of a table. The parts may be filled at the same time.
class Filler {
 public:
  Filler(md_tetrab& table, const TProc& source, const TProc& destination, const TableLayout& layout,
         const TableColours& colours)
      : table_(table), source_(source, layout), destination_(destination), colours_(colours) {}

  // Takes a sample of its own, so that parts filled at the same time share none. Returns -1 on
  // failure and 0 otherwise, as the callers in SampleTable and AreSampled expect.
  int Fill(int first, int end) const {
    constexpr int kAtOnce = 256;
    const auto sample = colours_.MakeSampleInOrder();
    for (; first < end; first += kAtOnce)
      if (!FillSome(first, std::min(end, first + kAtOnce), sample)) return -1;
    return 0;
  }

 private:
  // Works in two passes, since the sample is told the whole batch before the first conversion. The
  // first pass collects device values and vertex addresses, the second converts in the same order.
  bool FillSome(int first, int end, const LinkPipeline::SampleInOrder& sample) const {
    std::vector<std::uint8_t> coordinates(table_.inputs);
    std::vector<double> place(table_.inputs), colours((end - first) * source_.CountInks()),
        printed(table_.outputs);
    std::vector<std::int32_t> index = IndexOfVertex(table_, first);
    std::vector<std::uint8_t*> vertices;
    for (std::span<double> rest = colours; !rest.empty(); rest = rest.subspan(source_.CountInks())) {
      vertices.push_back(md_tetrab_vertex_get(table_, index.data(), coordinates.data()));
      std::ranges::copy(coordinates, place.begin());
      source_.Find(place, rest.first(source_.CountInks()));
      md_tetrab_scan_vertex(table_, index.data());
    }
    sample.expect(colours);
    std::span<const double> rest = colours;
    for (std::uint8_t* const bytes : vertices) {
      // Reset each time, as the buffer still holds the inks of the vertex before.
      std::ranges::fill(printed, 1.0);
      if (sample.convert(rest.first(source_.CountInks()), printed, nullptr) == -1) return false;
      rest = rest.subspan(source_.CountInks());
      destination_.DeviceToBytes(printed, 0, 255, {bytes, printed.size()});
    }
    return true;
  }

  md_tetrab& table_;
  const SourceOfTable source_;
  const TProc& destination_;
  const TableColours& colours_;
};

}  // namespace

int CountInputs(const std::vector<int>& inputs) {
  // Negative entries are inks held at no ink, which add no dimension to the table.
  return static_cast<int>(std::ranges::count_if(inputs, [](int input) { return input >= 0; }));
}

int CountInputs(const TableLayout& layout, int inks) {
  return layout.inputs.empty() ? inks : CountInputs(layout.inputs);
}

SourceOfTable::SourceOfTable(const TProc& source, const TableLayout& layout)
    : inputs_(layout.inputs),
      power_(layout.scale.power),
      noInk_(layout.scale.white.empty() ? DeviceOf(source, 0) : layout.scale.white),
      solid_(DeviceOf(source, 255)) {}

// Goes from no ink at byte 0 to solid at 255. Byte 51 leaves a share of 0.8 of the no-ink value;
// with a power of 2.4 that falls to about 0.585. An ink without an input counts as byte 0.
void SourceOfTable::Find(std::span<const double> bytes, std::span<double> device) const {
  for (std::size_t ink = 0; ink < device.size(); ++ink) {
    const int input = inputs_.empty() ? static_cast<int>(ink) : inputs_[ink];
    const double byte = input >= 0 ? bytes[input] : 0;
    const double share = 1 - byte / 255;
    device[ink] = std::lerp(solid_[ink], noInk_[ink], power_ == 1 ? share : std::pow(share, power_));
  }
}

// The lambda shares ownership of the pipeline, which thus lives as long as the samples can be
// asked for.
TableColours::TableColours(std::shared_ptr<const LinkPipeline> pipeline)
    : makeSample_([pipeline] { return pipeline->MakeSampleInOrder(); }), isParallel_(true) {
  pipeline->Begin();  // where it fails, colours do
}

TableColours::TableColours(LinkSample sample)
    : makeSample_([sample = std::move(sample)] {
        // A host function has no use for colours in advance, so expect does nothing.
        return LinkPipeline::SampleInOrder{sample, [](auto) {}};
      }),
      isParallel_(false) {}

// Counts first, so the callback sees the finished vertices included. Any answer but 0 stops the
// work; without a callback it goes on.
bool TableProgress::Advance(std::size_t vertices) {
  done_ += vertices;
  return !ask_ || ask_(link_, static_cast<int>(vertices_), static_cast<int>(done_)) == 0;
}

InputScale GetInputScale(const TProcLinkPar& par) {
  constexpr double kPowerOfXYZ = 2.4;
  if (EqualsCi(par.source->GetType(), "lab")) {
    std::vector<double> white = DeviceOf(*par.source, 0);
    white[0] = 100;
    return {white};
  }
  std::array<double, 3> white;
  // A white that cannot be found leaves the plain scale, like a source that is neither of the two.
  if (!EqualsCi(par.source->GetType(), "xyz") ||
      par.source->GetWhiteXYZ(par.illuminant, &par.observer, white) != 0)
    return {};
  return {{white.begin(), white.end()}, kPowerOfXYZ};
}

// The inverse of SourceOfTable::Find: a part of about 0.585 with power 2.4 returns to 0.8 and so
// to byte 51. Values beyond white or black are clamped to 0 or 255. An empty white gives no
// curves.
std::vector<ByteCurve> MakeInputCurves(const TProc& source, const InputScale& scale) {
  std::vector<ByteCurve> curves(scale.white.size());
  const std::vector<double> black = DeviceOf(source, 255);
  for (int byte = 0; byte < 256; ++byte) {
    const std::vector<double> device = DeviceOf(source, byte);
    for (std::size_t i = 0; i < curves.size(); ++i) {
      const double part = std::clamp((device[i] - black[i]) / (scale.white[i] - black[i]), 0.0, 1.0);
      curves[i][byte] = ToByte(255 * (1 - std::pow(part, 1 / scale.power)));
    }
  }
  return curves;
}

std::size_t CountVertices(const TableLayout& layout, int inks) {
  std::size_t vertices = 1;
  // Three inputs of 33 points make 35937; no input at all leaves a single vertex.
  for (int input = CountInputs(layout, inks); input > 0; --input) vertices *= layout.points;
  return vertices;
}

std::unique_ptr<md_tetrab> SampleTable(const TProc& source, const TProc& destination,
                                       const TableLayout& layout, const TableColours& colours,
                                       TableProgress& progress) {
  auto table = md_tetrab_new(CountInputs(layout, source.GetNrInks()), destination.GetNrInks(), layout.points);
  if (!table) return nullptr;
  const Filler filler(*table, source, destination, layout, colours);
  const int all = static_cast<int>(md_tetrab_get_nrpoints(*table));
  // Without a callback one block takes the whole table. A host function gets small blocks, so that
  // its callback is asked often.
  const int block = !progress.IsWanted() ? all : colours.IsParallel() ? kParallelBlock : kBlock;
  for (int first = 0; first < all; first += block) {
    const int count = std::min(block, all - first);
    // ParallelFor counts from 0 within the block, so the block's start is added.
    const auto fill = [&](int from, int end) { return filler.Fill(first + from, first + end); };
    if ((colours.IsParallel() ? TQor::ParallelFor(fill, count, kThreshold) : fill(0, count)) != 0 ||
        !progress.Advance(count))
      return nullptr;
  }
  return table;
}

bool AreSampled(const md_tetrab& table, const TableLayout& layout,
                const std::shared_ptr<const LinkPipeline>& pipeline) {
  constexpr int kAsked = 50;
  const TProcLinkPar& par = pipeline->GetProcesses().GetPar();
  const TableColours colours(pipeline);
  // Vertices are refilled in a copy, and a difference in any byte then shows when both are
  // compared.
  md_tetrab now = table;
  const Filler filler(now, *par.source, *par.destination, layout, colours);
  const int vertices = static_cast<int>(md_tetrab_get_nrpoints(table));
  // A table of 35937 vertices is tried at every 718th. The lower bound of 1 keeps the loop moving
  // when there are fewer than 50.
  for (int vertex = 0; vertex < vertices; vertex += std::max(vertices / kAsked, 1))
    if (filler.Fill(vertex, vertex + 1) != 0) return false;
  return now.vertices == table.vertices;
}

// Applies first, then second, so the order of the arguments matters.
ByteCurve Join(const ByteCurve& first, const ByteCurve& second) {
  ByteCurve joined;
  std::ranges::transform(first, joined.begin(), [&](std::uint8_t byte) { return second[byte]; });
  return joined;
}

EncodingCurves::EncodingCurves(const LinkEncoding& encoding) {
  const int inRange = encoding.inSolid - encoding.inNoInk, outRange = encoding.outSolid - encoding.outNoInk;
  for (int byte = 0; byte < 256; ++byte) {
    // For a caller with no ink at 255 and solid at 0, byte 255 becomes 0 and byte 0 becomes 255.
    // An empty range would divide by zero, so the curve stays at 0, no ink.
    if (inRange != 0) in[byte] = ToByte(255.0 * (byte - encoding.inNoInk) / inRange);
    // The opposite way, from table to caller: with the same ends, byte 51 becomes 204.
    out[byte] = ToByte(byte / 255.0 * outRange + encoding.outNoInk);
  }
}

// The caller's curve comes first, then the input's own. Inputs past the end of ofInputs keep the
// caller's curve alone; ofInputs must not be longer than the table has inputs, as the results
// overwrite curves in place.
void PutCurves(md_tetrab& table, const LinkEncoding& encoding, std::span<const ByteCurve> ofInputs) {
  const EncodingCurves caller(encoding);
  std::vector<ByteCurve> curves(table.inputs, caller.in);
  std::ranges::transform(ofInputs, curves.begin(), [&](const auto& own) { return Join(caller.in, own); });
  std::vector<const std::uint8_t*> in;
  for (const ByteCurve& curve : curves) in.push_back(curve.data());
  md_tetrab_LUT(table, in, std::vector(table.outputs, caller.out.data()));
}
