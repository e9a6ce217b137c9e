#include "devicelink/table/fine_cells.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <cmath>
#include <functional>
#include <numeric>
#include <utility>

#include "platform/parallel/parallel_for.h"
#include "separation/ink_refinement.h"

namespace {

constexpr std::size_t kFewInks = 4;

// Neighbours that differ by more of an ink, of 255, may print something else together. Their colours tell.
constexpr int kJump = 48;
// Lab differences: of a mixture that needs more points, and of one with more points that still needs other
// inks. Four inks and fewer hardly ever need any, and their tables are faster without.
constexpr double kMostOff = 1.5, kMostOffOfFewInks = 3, kMostOffWithPoints = 1.2, kMostOffOfHalf = 2;
// A colour that misses by more is beyond the inks, and changes on its way there.
constexpr double kInGamut = 2;

using Lab = std::array<double, 3>;

double Distance(const Lab& a, const Lab& b) { return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]); }
Lab Middle(const Lab& a, const Lab& b) {
  return {std::midpoint(a[0], b[0]), std::midpoint(a[1], b[1]), std::midpoint(a[2], b[2])};
}

// Points on a grid, of which a table mixes those that differ by one step on some inputs. Sets of inputs are
// bits.
class Grid {
 public:
  Grid(int inputs, int points) : points_(points), ofInput_(inputs), ofSet_(std::size_t{1} << inputs) {
    for (int input = inputs; input-- > 0; vertices_ *= points) {
      ofInput_[input] = vertices_;
      for (std::size_t set = 0; set < ofSet_.size(); ++set)
        if (set >> input & 1) ofSet_[set] += vertices_;
    }
  }

  int Vertices() const { return vertices_; }
  std::size_t All() const { return ofSet_.size() - 1; }
  int Step(std::size_t set) const { return ofSet_[set]; }
  int IndexOf(int vertex, std::size_t input) const { return vertex / ofInput_[input] % points_; }
  // The inputs on which there are points behind this one, and before it.
  std::size_t Behind(int vertex) const { return Except(vertex, points_ - 1); }
  std::size_t Before(int vertex) const { return Except(vertex, 0); }

 private:
  std::size_t Except(int vertex, int index) const {
    std::size_t set = 0;
    for (std::size_t input = 0; input < ofInput_.size(); ++input)
      set |= std::size_t{IndexOf(vertex, input) != index} << input;
    return set;
  }

  const int points_;
  int vertices_ = 1;
  std::vector<int> ofInput_, ofSet_;
};

// A link as one thread asks it. Amounts of ink are bytes.
class Press {
 public:
  explicit Press(const LinkPipeline& pipeline)
      : processes_(pipeline.GetProcesses()),
        destination_(*processes_.GetPar().destination),
        findInks_(pipeline.MakeSample()),
        findColour_(pipeline.MakeColourSample()),
        device_(destination_.GetNrInks()) {}

  std::size_t Inks() const { return device_.size(); }
  bool FindColour(std::span<const double> source, Lab& lab) const { return findColour_(source, lab); }
  bool FindInks(std::span<const double> source, std::uint8_t* inks) {
    if (findInks_(source, device_, nullptr) == -1) return false;
    destination_.DeviceToBytes(device_, 0, 255, std::span(inks, Inks()));
    return true;
  }
  bool Print(const std::uint8_t* inks, Lab& lab) { return PrintMixture(inks, inks, lab); }
  // Of both in equal parts.
  bool PrintMixture(const std::uint8_t* a, const std::uint8_t* b, Lab& lab) {
    for (std::size_t ink = 0; ink < Inks(); ++ink) device_[ink] = 1 - (a[ink] + b[ink]) / 510.0;
    return processes_.PrintedToLab(device_, lab);
  }
  bool Print(std::span<const double> device, ColorOut lab) const {
    return processes_.PrintedToLab(device, lab);
  }
  bool Differ(const std::uint8_t* a, const std::uint8_t* b, int most) const {
    for (std::size_t ink = 0; ink < Inks(); ++ink)
      if (std::abs(a[ink] - b[ink]) > most) return true;
    return false;
  }

 private:
  const LinkProcesses& processes_;
  const TProc& destination_;
  const LinkSample findInks_;
  const LinkPipeline::ColourSample findColour_;
  std::vector<double> device_;
};

// Where a table prints other colours than its points around.
class Search {
 public:
  Search(const md_tetrab& table, const SourceOfTable& source, const LinkPipeline& pipeline)
      : table_(table),
        source_(source),
        pipeline_(pipeline),
        grid_(table.inputs, table.points),
        changes_(grid_.Vertices()),
        isNeeded_(grid_.Vertices()),
        isOff_(grid_.Vertices()),
        colours_(grid_.Vertices()) {}

  // By their first vertices. Nothing when a colour fails.
  std::optional<std::vector<std::uint32_t>> FindCells() {
    if (!ForVertices(&Search::FindChanges) || !ForVertices(&Search::FindColour) ||
        !ForVertices(&Search::TestMixtures))
      return std::nullopt;
    std::vector<std::uint32_t> cells;
    for (int vertex = 0; vertex < grid_.Vertices(); ++vertex)
      if (isOff_[vertex]) cells.push_back(vertex);
    return cells;
  }

 private:
  struct Colour {
    Lab lab;
    bool isInGamut;
  };

  const std::uint8_t* At(int vertex) const {
    return &table_.vertices[static_cast<std::size_t>(vertex) * table_.outputs];
  }

  bool ForVertices(bool (Search::*visit)(Press& press, int vertex)) {
    constexpr int kThreshold = 1024;
    const auto part = [&](int first, int end) {
      Press press(pipeline_);
      for (int vertex = first; vertex < end; ++vertex)
        if (!(this->*visit)(press, vertex)) return -1;
      return 0;
    };
    return (pipeline_.IsParallel() ? TQor::ParallelFor(part, grid_.Vertices(), kThreshold)
                                   : part(0, grid_.Vertices())) == 0;
  }

  bool FindChanges(Press& press, int vertex) {
    for (std::size_t set = 1; set <= grid_.All(); ++set) {
      if ((set & ~grid_.Behind(vertex)) != 0) continue;
      const int next = vertex + grid_.Step(set);
      if (!press.Differ(At(vertex), At(next), kJump)) continue;
      changes_[vertex] |= 1U << set;
      isNeeded_[vertex] = isNeeded_[next] = true;
    }
    return true;
  }

  bool FindColour(Press& press, int vertex) {
    if (!isNeeded_[vertex]) return true;
    std::vector<double> bytes(table_.inputs), device(source_.CountInks());
    for (std::size_t input = 0; input < bytes.size(); ++input)
      bytes[input] = ByteOfPoint(grid_.IndexOf(vertex, input), table_.points);
    source_.Find(bytes, device);
    Lab asked;
    auto& [lab, isInGamut] = colours_[vertex];
    if (!press.FindColour(device, asked) || !press.Print(At(vertex), lab)) return false;
    isInGamut = Distance(asked, lab) < kInGamut;
    return true;
  }

  bool TestMixtures(Press& press, int vertex) {
    const double most = press.Inks() > kFewInks ? kMostOff : kMostOffOfFewInks;
    for (std::size_t set = 1; set <= grid_.All(); ++set) {
      if ((changes_[vertex] >> set & 1) == 0) continue;
      const int next = vertex + grid_.Step(set);
      const Colour &a = colours_[vertex], &b = colours_[next];
      Lab mixture;
      if (!a.isInGamut && !b.isInGamut) continue;
      if (!press.PrintMixture(At(vertex), At(next), mixture)) return false;
      if (Distance(mixture, Middle(a.lab, b.lab)) > most) TakeCells(vertex, set);
    }
    return true;
  }

  // All that have both ends of the step.
  void TakeCells(int vertex, std::size_t set) {
    const std::size_t before = grid_.Before(vertex) & ~set, behind = grid_.Behind(vertex);
    for (std::size_t back = 0; back <= grid_.All(); ++back)
      if ((back & ~before) == 0 && (back | behind) == grid_.All()) isOff_[vertex - grid_.Step(back)] = true;
  }

  const md_tetrab& table_;
  const SourceOfTable& source_;
  const LinkPipeline& pipeline_;
  const Grid grid_;
  std::vector<std::uint32_t> changes_;  // for each vertex the sets of inputs that lead to other inks
  std::vector<std::atomic<bool>> isNeeded_, isOff_;
  std::vector<Colour> colours_;
};

// Gives cells their points. Each thread has its own.
class Filler {
 public:
  Filler(const md_tetrab& table, const SourceOfTable& source, const LinkPipeline& pipeline)
      : table_(table),
        source_(source),
        par_(pipeline.GetProcesses().GetPar()),
        press_(pipeline),
        ofTable_(table.inputs, table.points),
        steps_(FineCells::GetPoints(table.inputs, table.outputs) - 1),
        grid_(table.inputs, steps_ + 1),
        labs_(grid_.Vertices()),
        device_(press_.Inks()) {}

  bool Fill(int cell, std::uint8_t* points) {
    if (steps_ > 2) return FillByHalves(cell, points);
    // Up to four inks change steadily, and are to do so at the edges of a cell, too.
    if (press_.Inks() <= kFewInks || !par_.cleanColors.IsEmpty())
      return FindPoints(cell, points, [](int) { return true; });
    const auto isFirst = [this](int vertex) { return IsCorner(vertex) || vertex == middle_; };
    if (!FindPoints(cell, points, isFirst)) return false;
    FillBetween(points);
    // However near they are, neighbours may have other inks. Those in the middle often print the whole cell.
    std::vector<std::uint8_t> same(points, points + grid_.Vertices() * press_.Inks());
    if (!UseInksOfMiddle(same)) return false;
    const auto ofSame = FindMostOff(same.data());
    if (!ofSame) return false;
    if (*ofSame > kMostOffWithPoints) {
      if (!FindPoints(cell, points, std::not_fn(isFirst))) return false;
      const auto off = FindMostOff(points), again = FindMostOff(same.data());
      if (!off || !again) return false;
      if (*off <= *again) return true;
    }
    std::ranges::copy(same, points);
    return true;
  }

 private:
  std::uint8_t* At(std::uint8_t* points, int vertex) const { return points + vertex * press_.Inks(); }
  bool IsCorner(int vertex) const {
    // It has points on one side alone of each input.
    return (grid_.Before(vertex) ^ grid_.Behind(vertex)) == grid_.All();
  }

  // Every other point is exact. Those between are, too, where mixtures would show another colour.
  bool FillByHalves(int cell, std::uint8_t* points) {
    const auto isBetween = [this](int vertex, std::size_t input) { return grid_.IndexOf(vertex, input) % 2; };
    const std::size_t inputs = table_.inputs;
    std::vector<bool> isExact(grid_.Vertices());
    const auto find = [&](int vertex) {
      if (isExact[vertex]) return true;
      isExact[vertex] = true;
      return FindPoint(cell, vertex, points);
    };
    for (int vertex = 0; vertex < grid_.Vertices(); ++vertex) {
      std::size_t between = 0;
      for (std::size_t input = 0; input < inputs; ++input) between += isBetween(vertex, input);
      if (between == 0 && !find(vertex)) return false;
    }
    for (std::size_t input = 0; input < inputs; ++input)
      for (int vertex = 0; vertex < grid_.Vertices(); ++vertex) {
        bool isNext = isBetween(vertex, input);
        for (std::size_t later = input + 1; later < inputs; ++later) isNext &= !isBetween(vertex, later);
        const int step = grid_.Step(std::size_t{1} << input);
        for (std::size_t ink = 0; isNext && ink < press_.Inks(); ++ink)
          At(points, vertex)[ink] =
              std::midpoint(At(points, vertex - step)[ink], At(points, vertex + step)[ink]);
      }
    const std::vector<std::uint8_t> mixed(points, points + grid_.Vertices() * press_.Inks());
    for (int vertex = 0; vertex < grid_.Vertices(); ++vertex) {
      bool isMiddle = true;
      for (std::size_t input = 0; input < inputs; ++input) isMiddle &= isBetween(vertex, input);
      if (!isMiddle) continue;
      Lab mixture;
      if (!find(vertex) || !press_.Print(&mixed[vertex * press_.Inks()], mixture)) return false;
      if (Distance(mixture, labs_[vertex]) <= kMostOffOfHalf) continue;
      // Around it lie points at all combinations of one step back, none and one on.
      for (std::size_t back = 0; back <= grid_.All(); ++back)
        for (std::size_t on = 0; on <= grid_.All(); ++on)
          if ((back & on) == 0 && !find(vertex - grid_.Step(back) + grid_.Step(on))) return false;
    }
    return true;
  }

  template <class Which>
  bool FindPoints(int cell, std::uint8_t* points, const Which& which) {
    for (int vertex = 0; vertex < grid_.Vertices(); ++vertex)
      if (which(vertex) && !FindPoint(cell, vertex, points)) return false;
    return true;
  }

  bool FindPoint(int cell, int vertex, std::uint8_t* points) {
    std::uint8_t* const inks = At(points, vertex);
    if (IsCorner(vertex)) {
      const std::size_t corner = cell + ofTable_.Step(grid_.Before(vertex));
      std::copy_n(&table_.vertices[corner * table_.outputs], press_.Inks(), inks);
    } else {
      std::vector<double> bytes(table_.inputs), device(source_.CountInks());
      for (std::size_t input = 0; input < bytes.size(); ++input) {
        const int index = ofTable_.IndexOf(cell, input);
        bytes[input] = std::lerp(ByteOfPoint(index, table_.points), ByteOfPoint(index + 1, table_.points),
                                 static_cast<double>(grid_.IndexOf(vertex, input)) / steps_);
      }
      source_.Find(bytes, device);
      if (!press_.FindInks(device, inks)) return false;
    }
    return press_.Print(inks, labs_[vertex]);
  }

  // What is expected between the corners and the middle.
  void FillBetween(std::uint8_t* points) {
    const Lab middle = labs_[middle_];
    const std::vector<std::uint8_t> inks(At(points, middle_), At(points, middle_ + 1));
    std::size_t done = 0;
    for (int input = 0; input < table_.inputs; ++input, done = 2 * done + 1)
      for (int vertex = 0; vertex < grid_.Vertices(); ++vertex) {
        const std::size_t between = grid_.Before(vertex) & grid_.Behind(vertex),
                          here = std::size_t{1} << input;
        if ((between & here) == 0 || (between & ~(done | here)) != 0) continue;
        const int before = vertex - grid_.Step(here), behind = vertex + grid_.Step(here);
        labs_[vertex] = Middle(labs_[before], labs_[behind]);
        for (std::size_t ink = 0; ink < press_.Inks(); ++ink)
          At(points, vertex)[ink] = std::midpoint(At(points, before)[ink], At(points, behind)[ink]);
      }
    const Lab expected = std::exchange(labs_[middle_], middle);
    std::ranges::copy(inks, At(points, middle_));
    for (int vertex = 0; vertex < grid_.Vertices(); ++vertex)
      for (int i = 0; vertex != middle_ && i < 3; ++i)
        labs_[vertex][i] += (middle[i] - expected[i]) *
                            std::popcount(grid_.Before(vertex) & grid_.Behind(vertex)) / table_.inputs;
  }

  // By how much mixtures and the points themselves miss the colours of the points as they were found.
  std::optional<double> FindMostOff(std::uint8_t* points) {
    double most = 0;
    Lab lab;
    for (int vertex = 0; vertex < grid_.Vertices(); ++vertex) {
      if (!press_.Print(At(points, vertex), lab)) return std::nullopt;
      most = std::max(most, Distance(lab, labs_[vertex]));
      for (std::size_t set = 1; set <= grid_.All(); ++set) {
        // The longest ways are enough.
        if (std::popcount(grid_.All() - set) > 1 || (set & ~grid_.Behind(vertex)) != 0) continue;
        const int next = vertex + grid_.Step(set);
        if (!press_.Differ(At(points, vertex), At(points, next), kJump / steps_)) continue;
        if (!press_.PrintMixture(At(points, vertex), At(points, next), lab)) return std::nullopt;
        most = std::max(most, Distance(lab, Middle(labs_[vertex], labs_[next])));
      }
    }
    return most;
  }

  // The colours stay, as far as these inks reach them. So does black that follows the source, and black
  // alone.
  bool UseInksOfMiddle(std::vector<std::uint8_t>& points) {
    const int black = par_.destination->GetKInk();
    const std::uint8_t* const middle = At(points.data(), middle_);
    std::vector<std::uint8_t> start(middle, middle + press_.Inks());
    const bool keepsBlack = black >= 0 && par_.FollowsBlack();
    const std::vector<int> inks = FindInksToChange(start, black, keepsBlack);
    for (int vertex = 0; !inks.empty() && vertex < grid_.Vertices(); ++vertex) {
      std::uint8_t* const point = At(points.data(), vertex);
      const int ofBlack = black >= 0 ? point[black] : 0;
      if (std::accumulate(point, point + press_.Inks(), 0) == ofBlack) continue;
      if (keepsBlack) start[black] = point[black];
      std::ranges::copy(start, point);
      if (!ChangeInks(inks, labs_[vertex], point)) return false;
    }
    return true;
  }

  // As many as can be changed at once, black last.
  static std::vector<int> FindInksToChange(const std::vector<std::uint8_t>& start, int black,
                                           bool keepsBlack) {
    std::vector<int> inks;
    for (int ink = 0; ink < std::ssize(start); ++ink)
      if (start[ink] > 0 && !(keepsBlack && ink == black)) inks.push_back(ink);
    std::ranges::stable_sort(inks, std::greater(), [&](int ink) { return start[ink]; });
    inks.resize(std::min(inks.size(), kFewInks));
    std::ranges::stable_partition(inks, [&](int ink) { return ink != black; });
    return inks;
  }

  bool ChangeInks(const std::vector<int>& inks, const Lab& lab, std::uint8_t* point) {
    for (std::size_t ink = 0; ink < press_.Inks(); ++ink) device_[ink] = 1 - point[ink] / 255.0;
    std::vector<double> amounts;
    for (const int ink : inks) amounts.push_back(point[ink] / 255.0);
    const double all = std::accumulate(point, point + press_.Inks(), 0) / 255.0,
                 others = all - std::accumulate(amounts.begin(), amounts.end(), 0.0);
    const MostInk most = par_.GetMostInk();
    const bool hasBlack = inks.back() == par_.destination->GetKInk();
    const auto print = [&](std::span<const double> values, std::span<double> labs) {
      for (; !labs.empty(); labs = labs.subspan(3), values = values.subspan(inks.size())) {
        for (std::size_t i = 0; i < inks.size(); ++i) device_[inks[i]] = 1 - values[i];
        if (!press_.Print(device_, labs.first<3>())) return false;
      }
      return true;
    };
    const double rounding = 0.5 / 255 * static_cast<double>(inks.size());
    const ValueLimits limits{.last = hasBlack ? most.black : 1, .sum = most.all - others - rounding};
    if (!std::isfinite(RefineInks(print, lab, amounts, {}, limits))) return false;
    for (std::size_t i = 0; i < inks.size(); ++i)
      point[inks[i]] = static_cast<std::uint8_t>(std::lround(255 * std::clamp(amounts[i], 0.0, 1.0)));
    return true;
  }

  const md_tetrab& table_;
  const SourceOfTable& source_;
  const TProcLinkPar& par_;
  Press press_;
  const Grid ofTable_;
  const int steps_;
  const Grid grid_;
  const int middle_ = grid_.Vertices() / 2;
  std::vector<Lab> labs_;  // of the points
  std::vector<double> device_;
};

}  // namespace

std::size_t FineCells::CountVertices(int inputs, int printedInks) {
  return ::CountVertices({.points = GetPoints(inputs, printedInks)}, inputs);
}

bool FineCells::Fit(const md_tetrab& table) const {
  if (table.inputs > kMostInputs ||
      vertices.size() != cells.size() * CountVertices(table.inputs, table.outputs) * table.outputs)
    return false;
  const auto lies = [&](std::uint32_t cell) {
    if (cell >= md_tetrab_get_nrpoints(table)) return false;
    return std::ranges::max(IndexOfVertex(table, static_cast<int>(cell))) < table.points - 1;
  };
  return std::ranges::adjacent_find(cells, std::greater_equal()) == cells.end() &&
         std::ranges::all_of(cells, lies);
}

std::optional<FineCells> FineCells::Find(const md_tetrab& table, const TableLayout& layout,
                                         const LinkPipeline& pipeline, TableProgress& progress) {
  const TProcLinkPar& par = pipeline.GetProcesses().GetPar();
  FineCells fine;
  const int inks = par.destination->GetNrInks();
  constexpr int kMostPoints = 128;  // with more of them no byte lies between
  if (table.inputs > kMostInputs || table.points > kMostPoints || table.outputs != inks ||
      par.destination->IsPseudoProc())
    return fine;
  const SourceOfTable source(*par.source, layout);
  auto cells = Search(table, source, pipeline).FindCells();
  if (!cells) return std::nullopt;
  fine.cells = std::move(*cells);
  const std::size_t bytes = CountVertices(table.inputs, inks) * inks;
  fine.vertices.resize(fine.cells.size() * bytes);
  const auto fill = [&](int first, int end) {
    Filler filler(table, source, pipeline);
    for (int i = first; i < end; ++i)
      if (!filler.Fill(static_cast<int>(fine.cells[i]), &fine.vertices[i * bytes])) return -1;
    return 0;
  };
  // The callback knows the vertices of the table alone.
  constexpr int kAtOnce = 64;
  const int count = static_cast<int>(fine.cells.size());
  for (int first = 0; first < count; first += kAtOnce) {
    const int part = std::min(kAtOnce, count - first);
    const auto fillPart = [&](int from, int to) { return fill(first + from, first + to); };
    if ((pipeline.IsParallel() ? TQor::ParallelFor(fillPart, part, 1) : fillPart(0, part)) != 0 ||
        !progress.Advance(0))
      return std::nullopt;
  }
  return fine;
}
