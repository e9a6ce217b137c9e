#include "devicelink/table/many_ink_tables.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <memory>
#include <numeric>
#include <utility>

#include "devicelink/table/points_on_demand.h"

namespace {

std::size_t Power(std::size_t base, int exponent) {
  std::size_t result = 1;
  for (; exponent > 0; --exponent) result *= base;
  return result;
}

// What the table over all inks gives at the vertices of one over some of them. The others are held.
class Grid {
 public:
  // For each ink its input on the grid, or none.
  Grid(const std::vector<int>& inputs, int points)
      : inputs_(inputs), points_(points), varying_(CountInputs(inputs)), vertices_(Power(points, varying_)) {
    for (int input = 0; input < varying_; ++input) {
      auto& coordinates = coordinates_.emplace_back(vertices_);
      const std::size_t step = Power(points, varying_ - 1 - input);
      for (std::size_t vertex = 0; vertex < vertices_; ++vertex)
        coordinates[vertex] = ByteOfPoint(static_cast<int>(vertex / step % points), points);
    }
  }

  std::size_t Vertices() const { return vertices_; }

  void Interpolate(const md_tetrab& all, const std::vector<std::int32_t>& held, std::uint8_t* printed) const {
    std::vector<std::vector<std::uint8_t>> made;
    std::vector<const std::uint8_t*> in;
    for (std::size_t ink = 0; ink < inputs_.size(); ++ink)
      in.push_back(inputs_[ink] >= 0 ? coordinates_[inputs_[ink]].data()
                                     : made.emplace_back(vertices_, ByteOfPoint(held[ink], points_)).data());
    md_tetrab_interp(all, in.data(), 1, PlanesOf(printed, all.outputs).data(), all.outputs, vertices_);
  }

 private:
  const std::vector<int> inputs_;
  const int points_, varying_;
  const std::size_t vertices_;
  std::vector<std::vector<std::uint8_t>> coordinates_;
};

std::vector<bool> InksOf(const ManyInkTables::Group& group) {
  std::vector<bool> inks;
  for (const int input : group.inputs) inks.push_back(input >= 0);
  return inks;
}

bool Contains(const std::vector<bool>& set, const std::vector<bool>& part) {
  for (std::size_t ink = 0; ink < set.size(); ++ink)
    if (part[ink] && !set[ink]) return false;
  return true;
}

// By how much the colours of some inks, which a group has together, differ from those that the table over all
// inks gives.
struct Differences {
  Differences(const ManyInkTables& tables, const std::vector<bool>& inks);

  const std::int16_t* At(const std::vector<std::int32_t>& index) const {
    return values.data() + std::transform_reduce(index.begin(), index.end(), steps.begin(), std::size_t{});
  }
  // Calls visit(index, values) for each vertex.
  template <class Visit>
  void ForEach(int points, int outputs, const Visit& visit) {
    std::vector<std::int32_t> index(steps.size());
    for (std::size_t at = 0; at < values.size(); at += outputs) {
      for (std::size_t ink = 0; ink < steps.size(); ++ink)
        if (steps[ink] > 0) index[ink] = static_cast<std::int32_t>(at / steps[ink] % points);
      visit(index, std::span(values).subspan(at, outputs));
    }
  }

  std::vector<std::size_t> steps;  // to the next point on each ink; 0 for the others
  std::vector<std::int16_t> values;
};

Differences::Differences(const ManyInkTables& tables, const std::vector<bool>& inks) : steps(inks.size()) {
  const int outputs = tables.all.outputs;
  const ManyInkTables::Group& group =
      *std::ranges::find_if(tables.groups, [&](const auto& one) { return Contains(InksOf(one), inks); });
  const md_tetrab& fine = group.table;
  std::vector<int> inputs(inks.size(), kHeldAtNoInk);
  const auto count = static_cast<int>(std::ranges::count(inks, true));
  for (std::size_t ink = 0, input = 0; ink < inks.size(); ++ink) {
    if (!inks[ink]) continue;
    inputs[ink] = static_cast<int>(input++);
    steps[ink] = Power(fine.points, count - static_cast<int>(input)) * outputs;
  }
  const Grid grid(inputs, fine.points);
  std::vector<std::uint8_t> coarse(grid.Vertices() * outputs);
  grid.Interpolate(tables.all, std::vector<std::int32_t>(inks.size()), coarse.data());
  values.assign(coarse.begin(), coarse.end());
  ForEach(fine.points, outputs, [&](const auto& index, std::span<std::int16_t> differences) {
    std::size_t place = 0;
    for (std::size_t ink = 0; ink < inks.size(); ++ink)
      if (inks[ink]) place += index[ink] * Power(fine.points, fine.inputs - 1 - group.inputs[ink]);
    for (int output = 0; output < outputs; ++output)
      differences[output] =
          static_cast<std::int16_t>(fine.vertices[place * outputs + output] - differences[output]);
  });
}

// Colours of black nearly alone can be printed in another way than all others, which the table over all inks
// doesn't know. The groups tell what becomes of black alone, and over each of the inks that don't count
// beside it.
class BlackByItself {
 public:
  BlackByItself(const ManyInkTables& tables, int black, const InksBesideBlack& others)
      : others_(others), outputs_(tables.all.outputs) {
    const int inks = tables.all.inputs, points = tables.groups.front().table.points;
    for (int point = 0; point < points; ++point) amounts_.push_back(ByteOfPoint(point, points) / 255.0);
    for (int ink = -1; black >= 0 && ink < inks; ++ink) {
      if (ink == black || (ink >= 0 && others.Counts(ink))) continue;
      std::vector<bool> together(inks);
      together[black] = true;
      if (ink >= 0) together[ink] = true;
      const auto hasThem = [&](const auto& group) { return Contains(InksOf(group), together); };
      if (std::ranges::none_of(tables.groups, hasThem)) continue;
      Differences found(tables, together);
      if (ink >= 0) LeaveWhatIsKnown(found, black, points);
      parts_.push_back(std::move(found));
    }
  }

  // Whether black is nearly alone at these points of the inks.
  bool IsNear(const std::vector<std::int32_t>& index) const { return !parts_.empty() && GetShare(index) > 0; }
  // Adds what the colour at these points of the inks gets for that.
  template <class Value>
  void Add(const std::vector<std::int32_t>& index, Value* printed, int sign = 1) const {
    const double share = parts_.empty() ? 0 : GetShare(index);
    if (share == 0) return;
    for (int output = 0; output < outputs_; ++output) {
      int difference = 0;
      for (const Differences& part : parts_) difference += part.At(index)[output];
      printed[output] += static_cast<Value>(sign * std::lround(share * difference));
    }
  }

 private:
  // What an ink prints differently without black has nothing to do with that.
  void LeaveWhatIsKnown(Differences& found, int black, int points) const {
    const Differences all = found;
    found.ForEach(points, outputs_,
                  [&](std::vector<std::int32_t> index, std::span<std::int16_t> differences) {
                    const std::int16_t* const ofBlack = parts_.front().At(index);
                    index[black] = 0;
                    const std::int16_t* const ofInk = all.At(index);
                    for (int output = 0; output < outputs_; ++output)
                      differences[output] =
                          static_cast<std::int16_t>(differences[output] - ofBlack[output] - ofInk[output]);
                  });
  }

  double GetShare(const std::vector<std::int32_t>& index) const {
    return others_.GetShareOfBlack([&](int ink) { return amounts_[index[ink]]; });
  }

  const InksBesideBlack& others_;
  const int outputs_;
  std::vector<Differences> parts_{};  // the first one is of black
  std::vector<double> amounts_{};     // at the points
};

struct Correction {
  std::vector<bool> inks;
  int factor = 0;
};

// The groups and what they have in common, with factors by which every colour of a group counts once.
std::vector<Correction> ListCorrections(const ManyInkTables& tables) {
  std::vector<std::vector<bool>> sets;
  const auto add = [&](const std::vector<bool>& set) {
    if (std::ranges::count(sets, set) == 0) sets.push_back(set);
  };
  for (const auto& group : tables.groups) add(InksOf(group));
  for (std::size_t i = 0; i < sets.size(); ++i)
    for (std::size_t k = 0; k < i; ++k) {
      std::vector<bool> common = sets[i];
      for (std::size_t ink = 0; ink < common.size(); ++ink) common[ink] = common[ink] && sets[k][ink];
      add(common);
    }
  std::ranges::stable_sort(sets, std::greater(),
                           [](const auto& set) { return std::ranges::count(set, true); });
  std::vector<Correction> corrections;
  for (const auto& set : sets) {
    int factor = 1;
    for (const Correction& larger : corrections)
      if (Contains(larger.inks, set)) factor -= larger.factor;
    if (factor != 0) corrections.push_back({set, factor});
  }
  return corrections;
}

// What they add to the colours of the table over all inks and to those of black alone.
std::vector<Differences> FindCorrections(const ManyInkTables& tables, const BlackByItself& blackAlone) {
  const int points = tables.groups.front().table.points, outputs = tables.all.outputs;
  std::vector<Differences> found;
  for (const Correction& correction : ListCorrections(tables)) {
    Differences differences(tables, correction.inks);
    differences.ForEach(points, outputs, [&](const auto& index, std::span<std::int16_t> values) {
      blackAlone.Add(index, values.data(), -1);
      for (std::int16_t& value : values) value = static_cast<std::int16_t>(correction.factor * value);
    });
    found.push_back(std::move(differences));
  }
  return found;
}

// The most ink that any group prints on a spot, 255 for one solid.
int MostInkOf(const ManyInkTables& tables) {
  int most = 0;
  for (const auto& [inputs, table] : tables.groups)
    for (std::size_t vertex = 0; vertex < md_tetrab_get_nrpoints(table); ++vertex) {
      const std::uint8_t* const printed = &table.vertices[vertex * table.outputs];
      most = std::max(most, std::accumulate(printed, printed + table.outputs, 0));
    }
  return most;
}

// One table over all inks, with the points of the groups. Colours of inks that no group has together come
// from the table over all inks, corrected by what the groups know better, and have no more ink than those.
//
// Rows of its vertices, which differ in the first three inks alone, are joined when a pixel first needs them:
// few pixels have many of the others. These are its first inputs.
class JoinedTable {
 public:
  JoinedTable(const ManyInkTables& tables, int black, const InksBesideBlack& others,
              const InkReduction& reduction, const LinkEncoding& encoding)
      : tables_(tables),
        reduction_(reduction),
        blackAlone_(tables, black, others),
        corrections_(FindCorrections(tables, blackAlone_)),
        mostInk_(MostInkOf(tables)),
        inks_(tables.all.inputs),
        points_(tables.groups.front().table.points),
        fixed_(inks_ - kVarying),
        row_(InputsOfRow(inks_), points_),
        joined_(md_tetrab_new(inks_, tables.all.outputs, points_)),
        cells_(fixed_) {
    if (!joined_) return;
    rows_.emplace(*joined_, fixed_);
    PutCurves(*joined_, encoding);
    for (int input = 0; input < fixed_; ++input)
      for (int byte = 0; byte < 256; ++byte)
        cells_[input][byte] = static_cast<std::uint32_t>(md_tetrab::CellOf(joined_->positions[input][byte]) *
                                                         Power(points_, fixed_ - 1 - input));
  }

  // Not where it would be too large.
  bool IsThere() const { return joined_ != nullptr; }

  void Convert(const LinkPixels& pixels) {
    constexpr std::size_t kChunk = 2048;
    std::array<std::uint32_t, kChunk> cells;
    for (std::size_t first = 0; first < pixels.count; first += kChunk) {
      const PartOfPixels part(pixels, first, std::min(first + kChunk, pixels.count));
      const auto& [inks, inStep, out, outStep, count, end] = part.Get();
      const auto in = InOrder(inks);
      cells.fill(0);
      for (int input = 0; input < fixed_; ++input) {
        const std::uint8_t* plane = in[input];
        for (std::size_t i = 0; i < count; ++i, plane += inStep) cells[i] += cells_[input][*plane];
      }
      rows_->Complete(std::span(cells).first(count),
                      [this](std::size_t row, std::span<std::uint8_t> vertices) {
                        JoinRow(row, vertices);
                        return true;
                      });
      const auto inUse = rows_->Read();
      md_tetrab_interp(*joined_, in.data(), inStep, out.data(), outStep, count);
    }
  }

 private:
  static constexpr int kVarying = 3;

  static std::vector<int> InputsOfRow(int inks) {
    std::vector<int> inputs(inks, kHeldAtNoInk);
    std::iota(inputs.begin(), inputs.begin() + kVarying, 0);
    return inputs;
  }
  static std::vector<const std::uint8_t*> InOrder(std::span<const std::uint8_t* const> inks) {
    std::vector<const std::uint8_t*> inputs(inks.begin(), inks.end());
    std::ranges::rotate(inputs, inputs.begin() + kVarying);
    return inputs;
  }

  void JoinRow(std::size_t number, std::span<std::uint8_t> vertices) const {
    const int outputs = joined_->outputs;
    std::vector<std::int32_t> index(inks_);
    std::size_t rest = number;
    for (int ink = inks_; ink-- > kVarying; rest /= points_)
      index[ink] = static_cast<std::int32_t>(rest % points_);
    row_.Interpolate(tables_.all, index, vertices.data());
    std::vector<int> sums(vertices.begin(), vertices.end());
    const auto forVertices = [&](const auto& visit) {
      int* sum = sums.data();
      for (index[0] = 0; index[0] < points_; ++index[0])
        for (index[1] = 0; index[1] < points_; ++index[1])
          for (index[2] = 0; index[2] < points_; ++index[2], sum += outputs) visit(sum);
      std::fill_n(index.begin(), kVarying, 0);
    };
    if (blackAlone_.IsNear(index)) forVertices([&](int* sum) { blackAlone_.Add(index, sum); });
    for (const Differences& correction : corrections_)
      forVertices([&, steps = correction.steps.data(), first = correction.At(index)](int* sum) {
        const std::int16_t* const difference =
            first + index[0] * steps[0] + index[1] * steps[1] + index[2] * steps[2];
        for (int output = 0; output < outputs; ++output) sum[output] += difference[output];
      });
    for (int& sum : sums) sum = std::clamp(sum, 0, 255);
    for (std::size_t vertex = 0; vertex < sums.size(); vertex += outputs)
      reduction_.Apply(std::span(sums).subspan(vertex, outputs), mostInk_);
    std::ranges::copy(sums, vertices.begin());
  }

  const ManyInkTables& tables_;
  const InkReduction& reduction_;
  const BlackByItself blackAlone_;
  const std::vector<Differences> corrections_;
  const int mostInk_, inks_, points_, fixed_;
  const Grid row_;
  const std::unique_ptr<md_tetrab> joined_;
  std::optional<PointsOnDemand> rows_{};
  // What each byte of the first inputs adds to the number of a cell of rows.
  std::vector<std::array<std::uint32_t, 256>> cells_;
};

}  // namespace

ManyInkConverter::ManyInkConverter(MakeTablesOnce makeTables, const TProcLinkPar& par, MakeImages makeImages)
    : makeTables_(std::move(makeTables)),
      makeImages_(std::move(makeImages)),
      encoding_(par.encoding),
      scaleCurves_(MakeInputCurves(*par.source, GetInputScale(par))),
      black_(par.source->GetKInk()),
      besideBlack_(*par.source),
      reduction_(par) {}

const ManyInkTables* ManyInkConverter::GetTables() const {
  std::call_once(areTablesMade_, [this] { tables_ = makeTables_(); });
  return tables_.get();
}

ManyInkConverter::ManyInkConverter(MakeTablesOnce makeTables, const TProcLinkPar& par,
                                   std::shared_ptr<const LinkPipeline> pipeline, const TableLayout& layout)
    : ManyInkConverter(std::move(makeTables), par) {
  growing_ = std::make_shared<const GrowingTable>(par, layout, std::move(pipeline));
}

ManyInkConverter::Table ManyInkConverter::MakeTable(const ManyInkTables& tables) const {
  if (tables.groups.empty()) {
    const auto table = std::make_shared<md_tetrab>(tables.all);
    PutCurves(*table, encoding_, scaleCurves_);
    return [table](const LinkPixels& pixels) {
      md_tetrab_interp(*table, pixels.in.data(), pixels.inStep, pixels.out.data(), pixels.outStep,
                       pixels.count);
      return true;
    };
  }
  const auto table = std::make_shared<JoinedTable>(tables, black_, besideBlack_, reduction_, encoding_);
  if (!table->IsThere()) return nullptr;
  return [table](const LinkPixels& pixels) {
    table->Convert(pixels);
    return true;
  };
}

bool ManyInkConverter::Prepare() const {
  std::call_once(isPrepared_, [this] {
    if (const auto images = makeImages_ ? makeImages_() : nullptr)
      table_ = [images](const LinkPixels& pixels) { return images->Convert(pixels) == 0; };
    else if (growing_ && growing_->Begin())
      table_ = [this](const LinkPixels& pixels) { return growing_->Convert(pixels); };
    else if (!growing_ && GetTables())
      table_ = MakeTable(*GetTables());
  });
  return table_ != nullptr;
}

void ManyInkConverter::GoOnWith(const KeptTables& kept) const {
  if (growing_) growing_->GoOnWith(kept);
}

void ManyInkConverter::Keep() const {
  if (growing_) growing_->Keep();
}

int ManyInkConverter::Convert(const LinkPixels& pixels) const { return table_(pixels) ? 0 : -1; }
