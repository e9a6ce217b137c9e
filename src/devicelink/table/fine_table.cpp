/*
 * Prints pixels through a coarse table, then prints those inside cells with points of their own
 * once more from a second table. The constructor packs the fine cells and their finer parts side
 * by side into that second table and builds the lookups that lead from input bytes to a place in
 * it. Convert works in chunks: the coarse table prints and marks pixels near fine cells in one
 * more output, and ConvertFine overwrites those that really lie in one.
 */
#include "devicelink/table/fine_table.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace {

constexpr int kWeights = 255;  // of places in a cell
constexpr std::size_t kChunk = 1024;

// The same table with one more output: 255 at all corners of the cells, else 0.
md_tetrab Mark(const md_tetrab& table, std::span<const std::uint32_t> cells) {
  md_tetrab marked(table.inputs, table.outputs + 1, table.points);
  const std::size_t vertices = md_tetrab_get_nrpoints(table);
  for (std::size_t vertex = 0; vertex < vertices; ++vertex)
    std::copy_n(&table.vertices[vertex * table.outputs], table.outputs,
                &marked.vertices[vertex * marked.outputs]);
  for (const std::uint32_t cell : cells)
    for (int corner = 0; corner < 1 << table.inputs; ++corner) {
      // With 17 points and two inputs, cell 20 marks vertices 20, 21, 37 and 38.
      std::size_t vertex = cell, step = 1;
      for (int input = 0; input < table.inputs; ++input, step *= table.points)
        vertex += (corner >> input & 1) * step;
      // Interpolation spreads the mark, so pixels of neighbouring cells with a share of this
      // corner get one, too. ConvertFine sorts them out.
      marked.vertices[(vertex + 1) * marked.outputs - 1] = 255;
    }
  return marked;
}

}  // namespace

FineTable::FineTable(md_tetrab table, const FineCells& fine, Curves in, Curves out,
                     std::span<const Gradations> levels)
    : table_(fine.cells.empty() ? std::move(table) : Mark(table, fine.cells)) {
  md_tetrab_LUT(table_, in, out);
  for (std::size_t input = 0; input < levels.size(); ++input)
    md_tetrab_place_points(table_, static_cast<int>(input), levels[input], in[input]);
  if (fine.cells.empty()) return;

  const int inputs = table_.inputs, outputs = table_.outputs - 1, points = table_.points,
            ofCell = FineCells::GetPoints(inputs, outputs);
  // A 0 left here makes ConvertFine keep what the table printed.
  numbers_.resize(md_tetrab_get_nrpoints(table_));
  const FineCells none, &finer = fine.finer.empty() ? none : fine.finer[0];
  const std::size_t all = fine.cells.size() + finer.cells.size();
  // Finds the smallest cube of blocks with room for all cells: 10 cells on three inputs need 3 on
  // each, as 2 give only 8.
  int onInput = 1;
  while (std::pow(onInput, inputs) < static_cast<double>(all)) ++onInput;
  auto cells = md_tetrab_new(inputs, outputs, onInput * ofCell);
  const std::size_t vertices = FineCells::CountVertices(inputs, outputs);
  std::vector<std::int32_t> index(inputs);
  for (std::size_t number = 0; number < fine.cells.size(); ++number)
    numbers_[fine.cells[number]] = static_cast<std::uint32_t>(number + 1);
  if (!finer.cells.empty()) parts_.resize(fine.cells.size() << inputs);
  for (std::size_t i = 0; i < finer.cells.size(); ++i) {
    const auto [cell, half] = FineCells::FindWhole(finer.cells[i], inputs, points);
    // Finer cells are numbered on behind the fine ones, so both find their start in starts_. The
    // cell around a finer one must be a fine one, as its number less one is an index. On three
    // inputs, number 2 and half 5 give 1 << 3 | 5 = 13.
    parts_[(numbers_[cell] - 1) << inputs | half] = static_cast<std::uint32_t>(fine.cells.size() + i + 1);
  }
  for (std::size_t number = 0; number < all; ++number) {
    const std::uint8_t* const ofFine =
        number < fine.cells.size() ? &fine.vertices[number * vertices * outputs]
                                   : &finer.vertices[(number - fine.cells.size()) * vertices * outputs];
    Places& start = starts_.emplace_back();
    // Blocks begin ofCell points apart while a cell spans one step less, so no place in a cell
    // reaches into the next block.
    for (std::size_t input = inputs, place = number; input-- > 0; place /= onInput)
      start[input] = static_cast<std::uint16_t>(kWeights * ofCell * (place % onInput));
    for (std::size_t vertex = 0; vertex < vertices; ++vertex) {
      std::size_t place = number, point = vertex;
      for (int input = inputs; input-- > 0; place /= onInput, point /= ofCell)
        index[input] = static_cast<std::int32_t>(place % onInput * ofCell + point % ofCell);
      std::copy_n(&ofFine[vertex * outputs], outputs, md_tetrab_vertex_get(*cells, index.data()));
    }
  }
  // No input curves here: ConvertFine hands over places, not bytes.
  md_tetrab_LUT(*cells, {}, out);
  fine_ = std::move(cells);

  places_.resize(inputs);
  std::uint32_t step = 1;
  for (int input = inputs; input-- > 0; step *= points)
    for (int byte = 0; byte < 256; ++byte) {
      // A position on the last point belongs to the cell before it: with 17 points, 4080 / 255 =
      // 16 is cut to cell 15, with 255 in it. At three points to a cell that is stored as 510.
      const int position = table_.positions[input][byte], cell = std::min(position / kWeights, points - 2);
      places_[input][byte] = {cell * step,
                              static_cast<std::uint16_t>((ofCell - 1) * (position - kWeights * cell))};
    }
}

void FineTable::Convert(const LinkPixels& pixels, const std::uint8_t* hints, double tolerance) const {
  const auto convert = [&](const LinkPixels& part, std::uint8_t* const* out, const std::uint8_t* hint) {
    md_tetrab_interp(table_, part.in.data(), part.inStep, out, part.outStep, part.count, hint, tolerance);
  };
  if (!fine_) return convert(pixels, pixels.out.data(), hints);

  // Marks lie as the pixels do.
  constexpr std::size_t kMostBytes = 1 << 14;
  const std::size_t step = std::max<std::size_t>(1, std::abs(pixels.outStep));
  // Marks need the step of the output planes, as one call writes both. A step of 64 leaves 16384 /
  // 64 = 256 pixels to a chunk; up to 16 it is 1024.
  const std::size_t chunk = std::clamp<std::size_t>(kMostBytes / step, 1, kChunk);
  std::vector<std::uint8_t> marks(chunk * step), source;
  std::vector<std::uint8_t*> out;
  // The table may write where the source lies.
  const bool isInPlace =
      std::ranges::any_of(pixels.in, [&](auto* plane) { return std::ranges::count(pixels.out, plane) > 0; });
  for (std::size_t first = 0; first < pixels.count; first += chunk) {
    const PartOfPixels chunkOfPixels(pixels, first, std::min(first + chunk, pixels.count));
    LinkPixels part = chunkOfPixels.Get();
    std::vector<const std::uint8_t*> in(part.in.begin(), part.in.end());
    // ConvertFine reads the source after the table has written, so planes that serve as both need
    // a copy first.
    if (isInPlace) {
      source.resize(in.size() * chunk);
      for (std::size_t input = 0; input < in.size(); ++input) {
        std::uint8_t* const copy = &source[input * chunk];
        for (std::size_t i = 0; i < part.count; ++i)
          copy[i] = in[input][static_cast<std::ptrdiff_t>(i) * part.inStep];
        in[input] = copy;
      }
      part.in = in;
      part.inStep = 1;
    }
    // Pixels left out by their hint get no new mark. One from the chunk before would have
    // ConvertFine print them.
    if (hints) std::ranges::fill(marks, 0);
    out.assign(part.out.begin(), part.out.begin() + table_.outputs - 1);
    // With a negative step the first pixel lies highest: 100 pixels at -2 have marks from 198 down
    // to 0.
    out.push_back(part.outStep < 0 ? &marks[(part.count - 1) * step] : marks.data());
    convert(part, out.data(), hints ? hints + first : nullptr);
    ConvertFine(part, out.back());
  }
}

void FineTable::ConvertFine(const LinkPixels& pixels, const std::uint8_t* marks) const {
  const std::size_t inputs = table_.inputs, outputs = table_.outputs - 1;
  std::array<std::ptrdiff_t, kChunk> found;
  std::size_t marked = 0, count = 0;
  for (std::ptrdiff_t i = 0; i < static_cast<std::ptrdiff_t>(pixels.count); ++i) {
    // Written for each pixel but counted only if marked; otherwise the next one takes its place.
    found[marked] = i;
    marked += marks[i * pixels.outStep] != 0;
  }
  if (marked == 0) return;

  std::array<std::array<std::uint16_t, kChunk>, FineCells::kMostInputs> places;
  // Moves the pixels that lie in fine cells to the front of found. count never passes i, so no
  // entry is lost before it is read.
  for (std::size_t i = 0; i < marked; ++i) {
    const std::ptrdiff_t pixel = found[i];
    std::uint32_t cell = 0;
    for (std::size_t input = 0; input < inputs; ++input) {
      const Place& place = places_[input][pixels.in[input][pixel * pixels.inStep]];
      cell += place.cell;
      places[input][count] = place.inCell;
    }
    std::uint32_t number = numbers_[cell];
    if (number == 0) continue;
    if (!parts_.empty()) {
      std::uint32_t part = (number - 1) << inputs;
      // Sets the bits as FindWhole does, the first input highest. A place of exactly 255 is in the
      // second half.
      for (std::size_t input = 0; input < inputs; ++input)
        part |= std::uint32_t{places[input][count] >= kWeights} << (inputs - 1 - input);
      if (parts_[part] != 0) {
        number = parts_[part];
        // Stretches the half to the full span of a finer cell: 300 becomes 2 * (300 - 255) = 90,
        // and 200 becomes 400.
        for (std::size_t input = 0; input < inputs; ++input)
          places[input][count] = static_cast<std::uint16_t>(
              2 * (places[input][count] - (places[input][count] >= kWeights ? kWeights : 0)));
      }
    }
    for (std::size_t input = 0; input < inputs; ++input) places[input][count] += starts_[number - 1][input];
    found[count++] = pixel;
  }
  if (count == 0) return;

  std::array<const std::uint16_t*, FineCells::kMostInputs> placesOf{};
  for (std::size_t input = 0; input < inputs; ++input) placesOf[input] = places[input].data();
  std::vector<std::uint8_t> printed(outputs * count);
  std::vector<std::uint8_t*> planes;
  for (std::size_t output = 0; output < outputs; ++output) planes.push_back(&printed[output * count]);
  md_tetrab_interp(*fine_, placesOf.data(), planes.data(), count);
  // Spreads the packed results over the pixels they belong to. Outputs without a plane are passed
  // over.
  for (std::size_t output = 0; output < outputs; ++output)
    for (std::size_t i = 0; pixels.out[output] && i < count; ++i)
      pixels.out[output][found[i] * pixels.outStep] = planes[output][i];
}
