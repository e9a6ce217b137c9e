#include "devicelink/table/many_ink_tables.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>
#include <utility>

#include "platform/parallel/parallel_for.h"

namespace {

std::size_t Power(std::size_t base, int exponent) {
  std::size_t result = 1;
  for (; exponent > 0; --exponent) result *= base;
  return result;
}

// What the tables over all inks give at the vertices of one over some of them. The others are held.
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

  void Interpolate(const ManyInkTables& tables, const std::vector<std::int32_t>& held,
                   std::uint8_t* printed) const {
    std::vector<std::vector<std::uint8_t>> made;
    std::vector<const std::uint8_t*> in;
    for (std::size_t ink = 0; ink < inputs_.size(); ++ink)
      in.push_back(inputs_[ink] >= 0 ? coordinates_[inputs_[ink]].data()
                                     : made.emplace_back(vertices_, ByteOfPoint(held[ink], points_)).data());
    for (const md_tetrab& table : tables.all) {
      const bool isLast = &table == &tables.all.back();
      std::vector<std::uint8_t*> out;
      for (int output = 0; output < table.outputs; ++output)
        out.push_back(isLast ? printed + output : made.emplace_back(vertices_).data());
      md_tetrab_interp(table, in.data(), 1, out.data(), isLast ? table.outputs : 1, vertices_);
      in.assign(out.begin(), out.end());
    }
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

// By how much the colours of some inks, which a group has together, differ from those that the tables over
// all inks give.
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
  const int outputs = tables.all.back().outputs;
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
  grid.Interpolate(tables, std::vector<std::int32_t>(inks.size()), coarse.data());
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

// Colours of black nearly alone can be printed in another way than all others, which the tables over all inks
// don't know. The groups tell what becomes of black alone, and over each of the inks that don't count beside
// it.
class BlackByItself {
 public:
  BlackByItself(const ManyInkTables& tables, int black, const InksBesideBlack& others)
      : others_(others), outputs_(tables.all.back().outputs) {
    const int inks = tables.all.front().inputs, points = tables.groups.front().table.points;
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

  // Whether black is nearly alone at these points of the inks, or of the first so many.
  bool IsNear(const std::vector<std::int32_t>& index, int inks) const {
    return !parts_.empty() && GetShare(index, inks) > 0;
  }
  // Adds what the colour at these points of the inks gets for that.
  template <class Value>
  void Add(const std::vector<std::int32_t>& index, Value* printed, int sign = 1) const {
    const double share = parts_.empty() ? 0 : GetShare(index, static_cast<int>(index.size()));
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

  double GetShare(const std::vector<std::int32_t>& index, int inks) const {
    return others_.GetShareOfBlack([&](int ink) { return ink < inks ? amounts_[index[ink]] : 0; });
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

// What they add to the colours of the tables over all inks and to those of black alone.
std::vector<Differences> FindCorrections(const ManyInkTables& tables, const BlackByItself& blackAlone) {
  const int points = tables.groups.front().table.points, outputs = tables.all.back().outputs;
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

// The most ink that any group prints on a spot, 255 for one solid. The tables may have more outputs.
int MostInkOf(const ManyInkTables& tables, int inks) {
  int most = 0;
  for (const auto& [inputs, table] : tables.groups)
    for (std::size_t vertex = 0; vertex < md_tetrab_get_nrpoints(table); ++vertex) {
      const std::uint8_t* const printed = &table.vertices[vertex * table.outputs];
      most = std::max(most, std::accumulate(printed, printed + inks, 0));
    }
  return most;
}

// One table over all inks, with the points of the groups. Colours of inks that no group has together come
// from the tables over all inks, corrected by what the groups know better, and have no more ink than those.
// Null when it would be too large.
std::unique_ptr<md_tetrab> JoinTables(const ManyInkTables& tables, int black, const InksBesideBlack& others,
                                      int printedInks, const InkReduction& reduction) {
  if (tables.groups.empty()) return std::make_unique<md_tetrab>(tables.all.front());
  const int inks = tables.all.front().inputs, outputs = tables.all.back().outputs;
  const int points = tables.groups.front().table.points;
  auto joined = md_tetrab_new(inks, outputs, points);
  if (!joined) return nullptr;
  const BlackByItself blackAlone(tables, black, others);
  const auto corrections = FindCorrections(tables, blackAlone);
  const int mostInk = MostInkOf(tables, printedInks);

  // A row of vertices differs in the last inks alone.
  constexpr int kVarying = 3;
  const int fixed = inks - kVarying;
  std::vector<int> inputs(inks, kHeldAtNoInk);
  for (int input = 0; input < kVarying; ++input) inputs[fixed + input] = input;
  const Grid row(inputs, points);
  const std::size_t bytes = row.Vertices() * outputs;
  const auto fill = [&](int first, int end) {
    std::vector<std::int32_t> index(inks);
    std::vector<int> sums(bytes);
    for (int number = first; number < end; ++number) {
      for (int rest = number, ink = fixed; ink-- > 0; rest /= points) index[ink] = rest % points;
      std::uint8_t* const vertices = joined->vertices.data() + number * bytes;
      row.Interpolate(tables, index, vertices);
      std::copy_n(vertices, bytes, sums.begin());
      for (std::size_t vertex = 0; blackAlone.IsNear(index, fixed) && vertex < row.Vertices(); ++vertex) {
        std::size_t rest = vertex;
        for (int ink = inks; ink-- > fixed; rest /= points)
          index[ink] = static_cast<std::int32_t>(rest % points);
        blackAlone.Add(index, &sums[vertex * outputs]);
      }
      for (const Differences& correction : corrections) {
        std::size_t start = 0;
        for (int ink = 0; ink < fixed; ++ink) start += index[ink] * correction.steps[ink];
        const std::size_t* const steps = &correction.steps[fixed];
        int* sum = sums.data();
        for (int i = 0; i < points; ++i)
          for (int j = 0; j < points; ++j)
            for (int k = 0; k < points; ++k, sum += outputs) {
              const std::int16_t* const difference =
                  &correction.values[start + i * steps[0] + j * steps[1] + k * steps[2]];
              for (int output = 0; output < outputs; ++output) sum[output] += difference[output];
            }
      }
      for (int& sum : sums) sum = std::clamp(sum, 0, 255);
      for (std::size_t vertex = 0; vertex < bytes; vertex += outputs)
        reduction.Apply(std::span(sums).subspan(vertex, printedInks), mostInk);
      std::ranges::copy(sums, vertices);
    }
    return 0;
  };
  TQor::ParallelFor(fill, static_cast<int>(Power(points, fixed)), 1);
  return joined;
}

}  // namespace

ManyInkConverter::ManyInkConverter(ManyInkTables tables, const TProcLinkPar& par,
                                   std::optional<FirstFour> firstFour)
    : tables_(std::move(tables)),
      firstFour_(std::move(firstFour)),
      encoding_(par.encoding),
      scaleCurves_(MakeInputCurves(*par.source, GetInputScale(par))),
      black_(par.source->GetKInk()),
      besideBlack_(*par.source),
      inks_(par.destination->GetNrInks()),
      reduction_(par) {}

std::unique_ptr<const FineTable> ManyInkConverter::MakeTable(const ManyInkTables& tables) const {
  auto table = JoinTables(tables, black_, besideBlack_, inks_, reduction_);
  if (!table) return nullptr;
  const EncodingCurves encoding(encoding_);
  std::vector<ByteCurve> curves(table->inputs, encoding.in);
  for (std::size_t input = 0; input < scaleCurves_.size(); ++input)
    curves[input] = Join(encoding.in, scaleCurves_[input]);
  std::vector<const std::uint8_t*> in;
  for (const ByteCurve& curve : curves) in.push_back(curve.data());
  const std::vector<const std::uint8_t*> out(inks_, encoding.out.data());
  return std::make_unique<const FineTable>(std::move(*table), tables.fine, in, out);
}

bool ManyInkConverter::Prepare() const {
  std::call_once(isPrepared_, [this] {
    table_ = MakeTable(tables_);
    if (firstFour_) tableOfFirstFour_ = MakeTable(firstFour_->tables);
  });
  return table_ && (!firstFour_ || tableOfFirstFour_);
}

int ManyInkConverter::Convert(const LinkPixels& pixels) const {
  if (!firstFour_) {
    table_->Convert(pixels);
    return 0;
  }
  // The second table needs the source once more, which may lie where the first one writes. It tells by how
  // much it misses, too.
  constexpr std::size_t kChunk = 1024;
  ChunkOfPixels chunks(pixels.in.size(), inks_ + 1, kChunk);
  return chunks.ConvertAll(pixels, [&](const LinkPixels& chunk) {
    tableOfFirstFour_->Convert(chunk);
    table_->Convert(chunk, chunk.out.back(), kBytesOfDifference * firstFour_->tolerance);
    return 0;
  });
}
