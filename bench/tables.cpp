// Interpolation tables of device links and refinements, on all cores against one.
//
// Prints a line for each case: its name, millions of colours a second on all cores and on one, their ratio.

#include <algorithm>
#include <numeric>
#include <random>
#include <string>

#include "measure.h"
#include "platform/numeric/lab_to_proc_table.h"
#include "platform/numeric/link_tables.h"
#include "platform/numeric/tetrad.h"
#include "platform/parallel/parallel_for.h"

namespace {

// Any smooth function of the inks, with four values.
struct Press : VariableResTable::SinglePointCalculationCallBack {
  explicit Press(int inks) : inks(inks) {}
  // Each ink takes 5% a step from the value i % 4 and 1% from the three others, so a fifth ink
  // acts like the first. If only the first is at index 17, the values are 255 * 0.15 = 38.25 and
  // three times 255 * 0.83 = 211.65.
  bool Calculate(const std::uint8_t* gridIndices, float* out) override {
    for (int j = 0; j < 4; ++j) {
      out[j] = 255;
      for (int i = 0; i < inks; ++i) out[j] *= 1 - gridIndices[i] * (i % 4 == j ? 0.05f : 0.01f);
    }
    return true;
  }
  int inks;
};

enum class Pixels { OfImages, Random };

// Neighbouring pixels of images differ by some levels at most.
std::vector<std::uint8_t> MakePlane(std::size_t count, Pixels pixels, int seed) {
  std::mt19937 random(seed);
  std::vector<std::uint8_t> plane(count);
  int value = 128;
  for (auto& byte : plane) {
    // In an image each value is the last one moved by -8 to 8 and kept within 0 to 255. Random
    // ones do not depend on their neighbours.
    value = pixels == Pixels::Random ? random() % 256 : std::clamp(value + int(random() % 17) - 8, 0, 255);
    byte = value;
  }
  return plane;
}

// Runs convert(first, end) over all colours, on all cores and on one.
template <class Convert>
void CompareThreads(const Comparison& comparison, const std::string& name, std::size_t count,
                    Convert convert) {
  // Gives ParallelFor the result it expects, always 0. Parts run at the same time, so convert may
  // write only to the results of its own range.
  const auto part = [&](std::int32_t first, std::int32_t end) {
    convert(first, end);
    return 0;
  };
  comparison.Run(
      name.c_str(), count, [&] { TQor::ParallelFor(part, count, 1000); }, [&] { convert(0, count); });
}

void MeasureSubTable(const Comparison& comparison, int inks, Pixels kind) {
  const std::size_t count = 500'000;
  std::vector<std::uint8_t> gradations(18);
  // 18 levels from 0 to 17 * 15 = 255, so both ends of a byte are levels themselves. A full grid
  // of them has 104,976 points for 4 inks and 612,220,032 for 7.
  for (int i = 0; i < 18; ++i) gradations[i] = 15 * i;
  SharedBuffer buffer(gradations.size(), 4);
  VariableResolutionTable table(std::vector(inks, gradations), buffer, std::vector<bool>(inks, true));
  table.SetSinglePointCalculationCallBack(std::make_unique<Press>(inks));

  std::vector<std::vector<std::uint8_t>> image(inks);
  std::vector<const std::uint8_t*> planes(inks);
  // The ink number is the seed, so the planes differ from each other yet are the same in each run.
  for (int i = 0; i < inks; ++i) {
    image[i] = MakePlane(count, kind, i);
    planes[i] = image[i].data();
  }
  // Pixel i simply has number i. A part picks its pixels by starting further on in this list,
  // while the pointers to the planes stay at their beginning.
  std::vector<std::uint32_t> pixels(count);
  std::iota(pixels.begin(), pixels.end(), 0);
  std::vector<float> out(count * 4);
  CompareThreads(comparison,
                 "unified link, " + std::to_string(inks) +
                     (kind == Pixels::Random ? " inks, random pixels" : " inks, image"),
                 count, [&](std::size_t first, std::size_t end) {
                   table.RegularInterpolate(planes.data(), 1, &out[first * 4], end - first, &pixels[first]);
                 });
}

void MeasureLabTable(const Comparison& comparison) {
  const std::size_t count = 500'000;
  LabToProcTable table(4, 2, 2, 2, 4);
  // All entries are equal, since only the time counts and nobody looks at the results.
  table.SetValues(std::vector<float>(table.GetNrEntries() * 4, 100));
  std::mt19937 random(1);
  // The input lies in three planes of count values, one after the other, but the output has four
  // values together for each colour. That is why the offsets below are count + first on one side
  // and first * 4 on the other.
  std::vector<float> lab(count * 3), out(count * 4);
  for (auto& value : lab) value = random() % 100'000 / 1000.0f;
  CompareThreads(comparison, "unified link, Lab to 4 inks, random colours", count,
                 [&](std::size_t first, std::size_t end) {
                   table.Interpolate({&lab[first], &lab[count + first], &lab[2 * count + first]},
                                     &out[first * 4], end - first);
                 });
}

void MeasureDoubles(const Comparison& comparison, const std::string& name, const md_tetrad& table) {
  const std::size_t count = 500'000;
  // One long walk cut into planes, so input i begins at i * count.
  const auto image = MakePlane(count * table.inputs, Pixels::OfImages, 1);
  const std::vector<double> values(image.begin(), image.end());
  std::vector<double> results(count * table.outputs);
  CompareThreads(comparison, name, count, [&](std::size_t first, std::size_t end) {
    // Each part needs its own pointers, as they start at its first colour.
    std::vector<const double*> in(table.inputs);
    std::vector<double*> out(table.outputs);
    for (int i = 0; i < table.inputs; ++i) in[i] = &values[i * count + first];
    for (int j = 0; j < table.outputs; ++j) out[j] = &results[j * count + first];
    md_tetrad_interp(table, in.data(), 1, out.data(), 1, end - first);
  });
}

}  // namespace

int main(int argc, char** argv) {
  const Comparison comparison(argc, argv);
  for (const int inks : {4, 5, 6, 7}) MeasureSubTable(comparison, inks, Pixels::OfImages);
  for (const int inks : {4, 5}) MeasureSubTable(comparison, inks, Pixels::Random);
  MeasureLabTable(comparison);
  MeasureDoubles(comparison, "doubles, 3 inks", *md_tetrad_new(3, 4, 17, 0, 255));
}
