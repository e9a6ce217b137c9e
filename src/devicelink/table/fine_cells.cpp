#include "devicelink/table/fine_cells.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <cmath>
#include <functional>
#include <memory>
#include <numeric>
#include <utility>

#include "devicelink/table/link_press.h"
#include "devicelink/table/mixed_points.h"
#include "platform/parallel/parallel_for.h"

namespace {

// Lab differences, halfway between two points, from which on these need more between them; and for parts of
// cells, in which few colours lie. Four inks and fewer hardly ever need any, and tables are faster without;
// unless one may not print: then photographs are full of colours on both sides of a fold, and between four
// points mixtures miss these by more than halfway between two.
constexpr double kMostOffOfManyInks = 1, kMostOffOfFewInks = 3, kMostOffAtFold = 0.7, kMostOffOfPart = 3;
// Inks that differ by fewer bytes make no mixture that misses by as much in a part. What it misses grows with
// the square of that.
constexpr int kJumpInPart = 80;
// By how many bytes an ink may leave its way from point to point. With less, the colour between hardly does.
constexpr int kMostBend = 8;
// A colour that misses by more is beyond the inks, and changes on its way there: mixtures may miss by more.
constexpr double kMostOffBeyond = 8;

using Press = LinkPress;
using Lab = Press::Lab;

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

  int Points() const { return points_; }
  int Vertices() const { return vertices_; }
  std::size_t All() const { return ofSet_.size() - 1; }
  int Step(std::size_t set) const { return ofSet_[set]; }
  int IndexOf(int vertex, std::size_t input) const { return vertex / ofInput_[input] % points_; }
  // The inputs that lead from one point to another one.
  std::size_t FindSet(int vertex, int next) const {
    std::size_t set = 0;
    for (std::size_t input = 0; input < ofInput_.size(); ++input)
      set |= std::size_t{IndexOf(vertex, input) != IndexOf(next, input)} << input;
    return set;
  }
  // The inputs on which there are points behind this one, and before it.
  std::size_t Behind(int vertex) const { return Except(vertex, points_ - 1); }
  std::size_t Before(int vertex) const { return Except(vertex, 0); }

  // Visits the first vertices of all cells that have both ends of a step.
  template <class Visit>
  void ForCellsWith(int vertex, std::size_t set, const Visit& visit) const {
    const std::size_t before = Before(vertex) & ~set, behind = Behind(vertex);
    for (std::size_t back = 0; back <= All(); ++back)
      if ((back & ~before) == 0 && (back | behind) == All()) visit(vertex - Step(back));
  }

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

// What a cell prints at its corners, which are sets of inputs.
struct Corner {
  const std::uint8_t* inks;
  const Press::Colour* colour;
};
using CornersOfCells = std::function<Corner(std::uint32_t cell, std::size_t corner)>;

// Where a table prints other colours between its points than single colours are.
class Search {
 public:
  Search(const md_tetrab& table, const SourceOfTable& source, const LinkPipeline& pipeline)
      : table_(table),
        source_(source),
        pipeline_(pipeline),
        grid_(table.inputs, table.points),
        areUsual_(FineCells::AreUsual(pipeline.GetProcesses().GetPar())),
        changes_(grid_.Vertices()),
        isNeeded_(grid_.Vertices()),
        isOff_(grid_.Vertices()),
        colours_(grid_.Vertices()) {}

  // By their first vertices. Nothing when a colour fails.
  std::optional<std::vector<std::uint32_t>> FindCells() {
    if (!ForVertices(&Search::FindChanges) || !ForVertices(&Search::FindColour) ||
        !ForVertices(&Search::TestMixtures) || !ForVertices(&Search::FindColourOfFine))
      return std::nullopt;
    std::vector<std::uint32_t> cells;
    for (int vertex = 0; vertex < grid_.Vertices(); ++vertex)
      if (isOff_[vertex]) cells.push_back(vertex);
    return cells;
  }

  // Of the points around those cells.
  CornersOfCells GetCorners() const {
    return [this](std::uint32_t cell, std::size_t corner) -> Corner {
      const int vertex = static_cast<int>(cell) + grid_.Step(corner);
      return {At(vertex), &colours_[vertex]};
    };
  }

 private:
  const std::uint8_t* At(int vertex) const {
    return &table_.vertices[static_cast<std::size_t>(vertex) * table_.outputs];
  }

  // Whether an ink lies between two points elsewhere than between the two others that these inputs lead to,
  // as it does where it begins on the way from one to the other.
  bool Twists(int vertex, std::size_t set) const {
    const std::size_t first = set & -set;
    const std::uint8_t *const from = At(vertex), *const to = At(vertex + grid_.Step(set)),
                              *const one = At(vertex + grid_.Step(first)),
                              *const other = At(vertex + grid_.Step(set & ~first));
    for (int ink = 0; ink < table_.outputs; ++ink)
      if (std::abs(from[ink] + to[ink] - one[ink] - other[ink]) > 2 * kMostBend) return true;
    return false;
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
      if (!press.Differ(At(vertex), At(next), Press::kJump) &&
          !(std::has_single_bit(set) && Bends(vertex, set)) &&
          !(std::popcount(set) == 2 && Twists(vertex, set)))
        continue;
      changes_[vertex] |= 1U << set;
      isNeeded_[vertex] = isNeeded_[next] = true;
    }
    return true;
  }

  // Whether an ink changes otherwise before the step than behind it, as it does where it is solid from some
  // colour on, or another one begins.
  bool Bends(int vertex, std::size_t set) const {
    const int step = grid_.Step(set), next = vertex + step;
    const bool isFirst = (set & grid_.Before(vertex)) == 0, isLast = (set & grid_.Behind(next)) == 0;
    const std::uint8_t *const from = At(isFirst ? vertex : vertex - step),
                              *const to = At(isFirst ? next : vertex),
                              *const fromNext = At(isLast ? vertex : next),
                              *const toNext = At(isLast ? next : next + step);
    for (int ink = 0; ink < table_.outputs; ++ink)
      if (std::abs(to[ink] - from[ink] - toNext[ink] + fromNext[ink]) > kMostBend) return true;
    return false;
  }

  // The device values of the source halfway between two vertices.
  std::vector<double> FindSource(int vertex, int next) const {
    std::vector<double> bytes(table_.inputs), device(source_.CountInks());
    for (std::size_t input = 0; input < bytes.size(); ++input)
      bytes[input] = source_.ByteOf(input, (grid_.IndexOf(vertex, input) + grid_.IndexOf(next, input)) / 2.0);
    source_.Find(bytes, device);
    return device;
  }

  bool FindColour(Press& press, int vertex) {
    return !isNeeded_[vertex] || press.FindColour(FindSource(vertex, vertex), At(vertex), colours_[vertex]);
  }

  // What lies around fine cells and was not needed to find them.
  bool FindColourOfFine(Press& press, int vertex) {
    bool isOfFine = false;
    if (!isNeeded_[vertex]) grid_.ForCellsWith(vertex, 0, [&](int cell) { isOfFine |= isOff_[cell]; });
    return !isOfFine || press.FindColour(FindSource(vertex, vertex), At(vertex), colours_[vertex]);
  }

  bool TestMixtures(Press& press, int vertex) {
    for (std::size_t set = 1; set <= grid_.All(); ++set) {
      if ((changes_[vertex] >> set & 1) == 0) continue;
      const auto isOff = IsOff(press, vertex, vertex + grid_.Step(set));
      if (!isOff) return false;
      if (*isOff) grid_.ForCellsWith(vertex, set, [&](int cell) { isOff_[cell] = true; });
    }
    return true;
  }

  // Whether the table prints another colour halfway between two vertices. Nothing when the link fails.
  std::optional<bool> IsOff(Press& press, int vertex, int next) const {
    const Press::Colour &a = colours_[vertex], &b = colours_[next];
    const bool isBeyond = std::min(a.Off(), b.Off()) >= Press::kInGamut;
    if (isBeyond && !areUsual_) return false;
    const double most = isBeyond                         ? kMostOffBeyond
                        : !areUsual_                     ? kMostOffOfFewInks
                        : press.Inks() > Press::kFewInks ? kMostOffOfManyInks
                                                         : kMostOffAtFold;
    const std::vector<double> source = FindSource(vertex, next);
    Lab mixture, asked;
    if (!press.PrintMixture(At(vertex), At(next), mixture) || !press.FindColour(source, asked))
      return std::nullopt;
    auto single = Press::ExpectBetween(a, b, asked);
    if (!single) {
      if (Distance(mixture, asked) <= most) return false;
      std::vector<std::uint8_t> inks(press.Inks());
      if (!press.FindInks(source, inks.data()) || !press.Print(inks.data(), single.emplace()))
        return std::nullopt;
    }
    return Distance(mixture, *single) > most;
  }

  const md_tetrab& table_;
  const SourceOfTable& source_;
  const LinkPipeline& pipeline_;
  const Grid grid_;
  const bool areUsual_;
  // For each vertex the sets of inputs that lead to other inks, or on which an ink leaves its way.
  std::vector<std::uint32_t> changes_;
  std::vector<std::atomic<bool>> isNeeded_, isOff_;
  std::vector<Press::Colour> colours_;
};

// Gives fine cells their points. Cells that touch have the same ones there, so that images pass smoothly from
// one to the next.
class Refinement {
 public:
  // Of cells of a table with so many points, whose steps are parts of those of the source's table.
  Refinement(const md_tetrab& table, int points, const SourceOfTable& source, int partsOfStep,
             const LinkPipeline& pipeline, FineCells& fine, CornersOfCells corners)
      : inputs_(table.inputs),
        outputs_(table.outputs),
        source_(source),
        partsOfStep_(partsOfStep),
        pipeline_(pipeline),
        fine_(fine),
        ofTable_(inputs_, points),
        steps_(FineCells::GetPoints(inputs_, outputs_) - 1),
        grid_(inputs_, steps_ + 1),
        pairs_(FindPairs()),
        numbers_(ofTable_.Vertices()),
        corners_(std::move(corners)) {
    const std::size_t all = fine.cells.size() * grid_.Vertices();
    fine.vertices.resize(all * outputs_);
    if (HasParts()) colours_.resize(all);
    for (int number = 0; number < std::ssize(fine.cells); ++number) {
      numbers_[fine.cells[number]] = number + 1;
      for (std::size_t corner = 0; corner <= grid_.All(); ++corner) {
        const auto [inks, colour] = corners_(fine.cells[number], corner);
        const int vertex = steps_ * grid_.Step(corner);
        std::copy_n(inks, outputs_, At(number, vertex));
        if (HasParts()) colours_[PlaceOf(number, vertex)] = *colour;
      }
    }
  }

  // False when a colour fails or the callback stops the work.
  bool Run(TableProgress& progress) {
    for (int step = steps_ / 2; step > 0; step /= 2) {
      if (!ForCells(progress, [&](Press& press, int number) { return AddPoints(press, number, step); }))
        return false;
      for (int number = 0; number < std::ssize(fine_.cells); ++number) TakePointsOfOthers(number, step);
    }
    return true;
  }

  // Where no mixture of two sets of inks prints the colours between, a cell takes one of them.
  bool KeepColours(TableProgress& progress) {
    return ForCells(progress, [&](Press& press, int number) { return KeepColours(press, number); });
  }

  // Whether mixtures of the points of a cell may still miss colours.
  bool HasParts() const { return partsOfStep_ == 1 && outputs_ > static_cast<int>(Press::kFewInks); }
  // Of the parts of these cells.
  CornersOfCells GetCorners() const {
    return [this, ofParts = Grid(inputs_, CountFinerPoints())](std::uint32_t part,
                                                               std::size_t corner) -> Corner {
      int cell = 0, vertex = grid_.Step(corner);
      for (int input = 0; input < inputs_; ++input) {
        const int place = ofParts.IndexOf(static_cast<int>(part), input);
        cell += place / steps_ * ofTable_.Step(std::size_t{1} << input);
        vertex += place % steps_ * grid_.Step(std::size_t{1} << input);
      }
      const int number = numbers_[cell] - 1;
      return {At(number, vertex), &colours_[PlaceOf(number, vertex)]};
    };
  }
  // On each input of a table that has the points of these cells everywhere.
  int CountFinerPoints() const { return steps_ * (ofTable_.Points() - 1) + 1; }

  // The cells of that table whose mixtures still miss a colour. Nothing when one fails or the callback stops
  // the work.
  std::optional<std::vector<std::uint32_t>> FindFinerCells(TableProgress& progress) const {
    const Grid ofFiner(inputs_, CountFinerPoints());
    std::vector<std::atomic<bool>> isOff(ofFiner.Vertices());
    const auto find = [&](Press& press, int number) { return FindOff(press, number, ofFiner, isOff); };
    if (!ForCells(progress, find)) return std::nullopt;
    std::vector<std::uint32_t> cells;
    for (std::uint32_t cell = 0; cell < isOff.size(); ++cell)
      if (isOff[cell] && numbers_[FineCells::FindWhole(cell, inputs_, ofTable_.Points()).cell] != 0)
        cells.push_back(cell);
    return cells;
  }

 private:
  template <class Work>
  bool ForCells(TableProgress& progress, const Work& work) const {
    constexpr int kAtOnce = 256;
    const int count = static_cast<int>(fine_.cells.size());
    for (int first = 0; first < count; first += kAtOnce) {
      const auto part = [&](int from, int to) {
        Press press(pipeline_);
        for (int number = first + from; number < first + to; ++number)
          if (!work(press, number)) return -1;
        return 0;
      };
      const int size = std::min(kAtOnce, count - first);
      // The callback knows the vertices of the table alone.
      if ((pipeline_.IsParallel() ? TQor::ParallelFor(part, size, 1) : part(0, size)) != 0 ||
          !progress.Advance(0))
        return false;
    }
    return true;
  }

  std::uint8_t* At(int number, int vertex) const {
    return &fine_.vertices[PlaceOf(number, vertex) * outputs_];
  }
  std::size_t PlaceOf(int number, int vertex) const {
    return static_cast<std::size_t>(number) * grid_.Vertices() + vertex;
  }

  // The inputs on which a point lies halfway between others that are two steps apart.
  std::size_t FindBetween(int vertex, int step) const {
    std::size_t between = 0;
    for (int input = 0; input < inputs_; ++input) {
      const int index = grid_.IndexOf(vertex, input);
      if (index % step != 0) return 0;
      between |= static_cast<std::size_t>(index / step % 2) << input;
    }
    return between;
  }

  bool AddPoints(Press& press, int number, int step) {
    for (int vertex = 0; vertex < grid_.Vertices(); ++vertex) {
      const std::size_t between = FindBetween(vertex, step);
      if (between == 0) continue;
      const int from = vertex - step * grid_.Step(between), to = vertex + step * grid_.Step(between);
      Press::Mix(At(number, from), At(number, to), {At(number, vertex), press.Inks()});
      const Owner owner = FindOwner(number, vertex);
      const auto source = FindSource(number, vertex);
      if ((owner.number == number && !press.Correct(source, Press::kSame, At(number, vertex))) ||
          (HasParts() && (owner.number == number || owner.number < 0) &&
           !press.FindColour(source, At(number, vertex), colours_[PlaceOf(number, vertex)])))
        return false;
    }
    return true;
  }

  void TakePointsOfOthers(int number, int step) {
    for (int vertex = 0; vertex < grid_.Vertices(); ++vertex) {
      if (FindBetween(vertex, step) == 0) continue;
      const Owner owner = FindOwner(number, vertex);
      if (owner.number < 0 || owner.number == number) continue;
      std::copy_n(At(owner.number, owner.vertex), outputs_, At(number, vertex));
      if (HasParts()) colours_[PlaceOf(number, vertex)] = colours_[PlaceOf(owner.number, owner.vertex)];
    }
  }

  // Of the cells that have a point the first one, and the point there. None when not all of them are fine:
  // there it has to stay a mixture.
  struct Owner {
    int number, vertex;
  };
  Owner FindOwner(int number, int vertex) const {
    const int cell = static_cast<int>(fine_.cells[number]), last = cell + ofTable_.Step(ofTable_.All());
    const std::size_t before = ofTable_.Before(cell) & ~grid_.Before(vertex),
                      behind = ofTable_.Behind(last) & ~grid_.Behind(vertex);
    for (std::size_t set = 1; set <= grid_.All(); ++set)
      if ((set & ~(before | behind)) == 0 &&
          numbers_[cell - ofTable_.Step(set & before) + ofTable_.Step(set & behind)] == 0)
        return {-1, 0};
    return {numbers_[cell - ofTable_.Step(before)] - 1, vertex + steps_ * grid_.Step(before)};
  }

  std::size_t FindInFiner(const Grid& ofFiner, int number, int vertex) const {
    std::size_t place = 0;
    for (int input = 0; input < inputs_; ++input)
      place += static_cast<std::size_t>(ofFiner.Step(std::size_t{1} << input)) *
               (steps_ * ofTable_.IndexOf(static_cast<int>(fine_.cells[number]), input) +
                grid_.IndexOf(vertex, input));
    return place;
  }

  // Marks all parts in which a mixture of points of the cell misses the colours between.
  bool FindOff(Press& press, int number, const Grid& ofFiner, std::vector<std::atomic<bool>>& isOff) const {
    for (const auto& [vertex, next] : pairs_) {
      const std::uint8_t *const a = At(number, vertex), *const b = At(number, next);
      if (!press.Differ(a, b, kJumpInPart)) continue;
      const std::size_t set = grid_.FindSet(vertex, next);
      if (HasEarlierCell(number, vertex, set)) continue;
      const int place = static_cast<int>(FindInFiner(ofFiner, number, vertex));
      bool isKnown = true;
      ofFiner.ForCellsWith(place, set, [&](int part) { isKnown = isKnown && isOff[part]; });
      if (isKnown) continue;
      Lab mixture;
      if (!press.PrintMixture(a, b, mixture)) return false;
      const Press::Colour &ofA = colours_[PlaceOf(number, vertex)], &ofB = colours_[PlaceOf(number, next)];
      const double most = std::min(ofA.Off(), ofB.Off()) < Press::kInGamut ? kMostOffOfPart : kMostOffBeyond;
      if (Distance(mixture, Middle(ofA.printed, ofB.printed)) > most)
        ofFiner.ForCellsWith(place, set, [&](int part) { isOff[part] = true; });
    }
    return true;
  }
  // Whether another fine cell, which comes first, has both ends of the step.
  bool HasEarlierCell(int number, int vertex, std::size_t set) const {
    const int cell = static_cast<int>(fine_.cells[number]);
    const std::size_t before = ofTable_.Before(cell) & ~grid_.Before(vertex) & ~set;
    for (std::size_t back = before; back != 0; back = (back - 1) & before)
      if (numbers_[cell - ofTable_.Step(back)] != 0) return true;
    return false;
  }

  // The device values of the source there.
  std::vector<double> FindSource(int number, int vertex) const {
    const int cell = static_cast<int>(fine_.cells[number]);
    std::vector<double> bytes(inputs_), device(source_.CountInks());
    for (std::size_t input = 0; input < bytes.size(); ++input)
      bytes[input] = source_.ByteOf(input, (ofTable_.IndexOf(cell, input) +
                                            static_cast<double>(grid_.IndexOf(vertex, input)) / steps_) /
                                               partsOfStep_);
    source_.Find(bytes, device);
    return device;
  }

  bool KeepColours(Press& press, int number) const {
    MixedPoints points(press, {At(number, 0), static_cast<std::size_t>(grid_.Vertices()) * press.Inks()},
                       pairs_, kJumpInPart);
    if (!pipeline_.GetProcesses().GetPar().cleanColors.IsEmpty())
      for (int vertex = 0; vertex < grid_.Vertices(); ++vertex)
        if (pipeline_.IsClean(FindSource(number, vertex))) points.Settle(vertex);
    return points.KeepColours(std::array{grid_.Vertices() / 2, 0, grid_.Vertices() - 1});
  }

  // The points of a cell that are mixed, in every way in which its inputs do; first those that most parts
  // have.
  std::vector<std::pair<int, int>> FindPairs() const {
    std::vector<std::pair<int, int>> pairs;
    for (int inputs = 1; inputs <= inputs_; ++inputs)
      for (int vertex = 0; vertex < grid_.Vertices(); ++vertex)
        for (std::size_t set = 1; set <= grid_.All(); ++set)
          if (std::popcount(set) == inputs && (set & ~grid_.Behind(vertex)) == 0)
            pairs.emplace_back(vertex, vertex + grid_.Step(set));
    return pairs;
  }

  const int inputs_, outputs_;
  const SourceOfTable& source_;
  const int partsOfStep_;
  const LinkPipeline& pipeline_;
  FineCells& fine_;
  const Grid ofTable_;
  const int steps_;
  const Grid grid_;
  const std::vector<std::pair<int, int>> pairs_;
  std::vector<int> numbers_;  // of the cells that are fine, from 1 on
  const CornersOfCells corners_;
  std::vector<Press::Colour> colours_{};  // of all points, where cells may have parts
};

}  // namespace

std::size_t FineCells::CountVertices(int inputs, int printedInks) {
  return ::CountVertices({.points = GetPoints(inputs, printedInks)}, inputs);
}

bool FineCells::AreUsual(const TProcLinkPar& par) {
  const int inks = par.destination->GetNrInks();
  for (int ink = 0; ink < inks; ++ink)
    if (!par.MayPrint(ink)) return true;
  return inks > static_cast<int>(Press::kFewInks);
}

bool FineCells::Fit(int inputs, int outputs, int points) const {
  if (inputs > kMostInputs || vertices.size() != cells.size() * CountVertices(inputs, outputs) * outputs)
    return false;
  const auto lies = [&](std::uint32_t cell) {
    for (int input = 0; input < inputs; ++input, cell /= points)
      if (static_cast<int>(cell % points) >= points - 1) return false;
    return cell == 0;
  };
  if (std::ranges::adjacent_find(cells, std::greater_equal()) != cells.end() ||
      !std::ranges::all_of(cells, lies))
    return false;
  if (finer.empty()) return true;
  const auto hasPart = [&](std::uint32_t part) {
    return std::ranges::binary_search(cells, FindWhole(part, inputs, points).cell);
  };
  return finer.size() == 1 && GetPoints(inputs, outputs) == 3 && finer[0].finer.empty() &&
         finer[0].Fit(inputs, outputs, 2 * points - 1) && std::ranges::all_of(finer[0].cells, hasPart);
}

FineCells::Part FineCells::FindWhole(std::uint32_t part, int inputs, int points) {
  Part found{};
  const std::uint32_t ofFiner = 2 * points - 1;
  // From the last input on, as vertices are numbered.
  for (std::uint32_t bit = 0, step = 1; bit < static_cast<std::uint32_t>(inputs); ++bit, step *= points) {
    found.cell += part % ofFiner / 2 * step;
    found.half |= part % ofFiner % 2 << bit;
    part /= ofFiner;
  }
  return found;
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
  Search search(table, source, pipeline);
  auto cells = search.FindCells();
  if (!cells) return std::nullopt;
  fine.cells = std::move(*cells);
  Refinement ofCells(table, table.points, source, 1, pipeline, fine, search.GetCorners());
  if (!ofCells.Run(progress)) return std::nullopt;
  if (!ofCells.HasParts() || fine.cells.empty()) return fine;

  FineCells parts;
  auto numbers = ofCells.FindFinerCells(progress);
  if (!numbers) return std::nullopt;
  if (numbers->empty()) return fine;
  parts.cells = std::move(*numbers);
  Refinement ofParts(table, ofCells.CountFinerPoints(), source, 2, pipeline, parts, ofCells.GetCorners());
  if (!ofParts.Run(progress) || !ofParts.KeepColours(progress)) return std::nullopt;
  fine.finer.push_back(std::move(parts));
  return fine;
}
