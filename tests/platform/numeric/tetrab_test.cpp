/*
 * Checks a byte table that converts pixels by interpolation between grid points against a slow
 * model of one pixel. Expected finds the cell and weights and mixes the corners; conversions in
 * bulk must give the same bytes for packed, planar and in-place images and with curves. Other
 * tests compare conversions with each other: single pixels with many, expanded pairs with the
 * plain table, some planes with all. Pixels whose vertices are not yet made are reported and
 * converted later by their places. Tables and pixels are random, from fixed seeds.
 */
#include "platform/numeric/tetrab.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <numeric>
#include <random>
#include <span>

#include "platform/numeric/every_target.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

// Rounds 255 * point / (points - 1) to the nearest byte, halves upwards. With 3 points the middle
// one is (510 + 2) / 4 = 128.
int Coordinate(int point, int points) { return (510 * point + points - 1) / (2 * (points - 1)); }

// One pixel by the definition: cells, weights, and the corners met by falling weight.
Bytes Expected(md_tetrab& table, const Bytes& pixel) {
  const int n = table.inputs, points = table.points;
  std::vector<std::int32_t> index(n);
  std::vector<int> weight(n), order(n);
  // The cell stops at points - 2, so that it has an upper point as well. Byte 255 therefore lies
  // at the end of the last cell, with weight 255, not in a cell of its own.
  for (int i = 0; i < n; ++i) {
    while (index[i] < points - 2 && Coordinate(index[i] + 1, points) <= pixel[i]) ++index[i];
    const int start = Coordinate(index[i], points), width = Coordinate(index[i] + 1, points) - start;
    // The share of the upper point in 255ths, rounded. With 3 points, byte 64 is halfway from 0 to
    // 128: (510 * 64 + 128) / 256 = 128.
    weight[i] = (510 * (pixel[i] - start) + width) / (2 * width);
  }
  std::iota(order.begin(), order.end(), 0);
  // The order among equal weights doesn't matter: the vertex between them gets before - next = 0.
  std::ranges::sort(order, std::greater(), [&](int i) { return weight[i]; });

  // Starts at 128 to round the division by 255 at the end.
  std::vector<int> sums(table.outputs, 128);
  // The shares are differences of falling weights from 255 down to 0, so they add up to 255.
  // Weights 200 and 50 give shares of 55, 150 and 50.
  int before = 255;
  for (int k = 0; k <= n; ++k) {
    const int next = k < n ? weight[order[k]] : 0;
    const std::uint8_t* vertex = md_tetrab_vertex_get(table, index.data());
    for (int j = 0; j < table.outputs; ++j) sums[j] += (before - next) * vertex[j];
    before = next;
    // Walks from the lowest corner of the cell to the highest, one input at a time, and meets n +
    // 1 vertices.
    if (k < n) ++index[order[k]];
  }
  Bytes result;
  // Divides by 255 without a division. If all vertices hold 255, the sum is 65153, and (65153 +
  // 254) >> 8 is 255 again.
  for (const int sum : sums) result.push_back((sum + (sum >> 8)) >> 8);
  return result;
}

struct Shape {
  int inputs, outputs, points;
};
std::ostream& operator<<(std::ostream& out, const Shape& shape) {
  return out << shape.inputs << " inputs, " << shape.outputs << " outputs, " << shape.points << " points";
}

// Four at a time: tables have many, and builds for sanitizers take their time over each.
void Fill(std::span<std::uint8_t> bytes, std::mt19937& random) {
  for (std::size_t size; !bytes.empty(); bytes = bytes.subspan(size)) {
    const auto four = static_cast<std::uint32_t>(random());
    // The last piece may be shorter than four bytes.
    size = std::min(bytes.size(), sizeof four);
    std::memcpy(bytes.data(), &four, size);
  }
}

Bytes RandomBytes(std::size_t count, std::mt19937& random) {
  Bytes bytes(count);
  Fill(bytes, random);
  return bytes;
}

std::unique_ptr<md_tetrab> RandomTable(const Shape& shape, std::mt19937& random) {
  auto table = md_tetrab_new(shape.inputs, shape.outputs, shape.points);
  Fill(md_tetrab_dataptr(*table), random);
  return table;
}

// Pixels in rows of `inputs` bytes with a run of equal ones, long enough to be converted at one stroke.
Bytes RandomPixels(int inputs, std::size_t count, std::mt19937& random) {
  Bytes pixels = RandomBytes(inputs * count, random);
  // Pixels 250 to 799 repeat pixel 249, so 551 in a row are equal. Images of up to 250 pixels stay
  // random throughout.
  for (std::size_t p = 250; p < 800 && p < count; ++p)
    std::copy_n(pixels.begin() + 249 * inputs, inputs, pixels.begin() + p * inputs);
  return pixels;
}

// Planes of packed pixels, or one after the other.
template <class Byte>
std::vector<Byte*> PlanesOf(Byte* first, int planes, std::ptrdiff_t distance) {
  // A distance of 1 gives the planes of packed pixels; the number of pixels gives planes one after
  // the other.
  std::vector<Byte*> all;
  for (int i = 0; i < planes; ++i) all.push_back(first + i * distance);
  return all;
}

}  // namespace

TEST(ByteTable, ConvertsTheSameBytesInEveryLayoutOnEveryTarget) {
  const Shape shapes[] = {{1, 1, 2},  {1, 4, 256}, {2, 3, 33}, {3, 3, 33}, {3, 4, 17}, {4, 4, 16},
                          {4, 4, 17}, {4, 1, 9},   {5, 4, 13}, {5, 7, 6},  {6, 4, 9},  {6, 4, 13},
                          {7, 4, 7},  {7, 8, 5},   {8, 13, 4}, {8, 4, 8},  {9, 4, 3},  {12, 2, 2},
                          {3, 64, 5}, {4, 4, 65},  {8, 60, 6}};
  const std::size_t count = 1000;
  std::mt19937 random(1);
  for (const auto& shape : shapes) {
    SCOPED_TRACE(testing::PrintToString(shape));
    const auto [inputs, outputs, points] = shape;
    const auto table = RandomTable(shape, random);
    const Bytes packed = RandomPixels(inputs, count, random);
    Bytes planar(packed.size()), expected(outputs * count);
    std::vector<std::uint16_t> places(packed.size());
    for (std::size_t p = 0; p < count; ++p) {
      for (int i = 0; i < inputs; ++i) {
        planar[i * count + p] = packed[p * inputs + i];
        // The position on the grid that the table keeps for this byte of input i. One form of the
        // conversion takes these in place of bytes.
        places[i * count + p] = table->positions[i][packed[p * inputs + i]];
      }
      std::ranges::copy(Expected(*table, {&packed[p * inputs], &packed[p * inputs] + inputs}),
                        &expected[p * outputs]);
    }
    OnEveryTarget([&] {
      Bytes result(outputs * count);
      md_tetrab_interp(*table, PlanesOf(packed.data(), inputs, 1).data(), inputs,
                       PlanesOf(result.data(), outputs, 1).data(), outputs, count);
      EXPECT_TRUE(result == expected) << "packed";

      Bytes planes(outputs * count);
      md_tetrab_interp(*table, PlanesOf(planar.data(), inputs, count).data(), 1,
                       PlanesOf(planes.data(), outputs, count).data(), 1, count);
      // Packs the planes again, so that both layouts are compared with the same expected bytes.
      for (std::size_t p = 0; p < count; ++p)
        for (int j = 0; j < outputs; ++j) result[p * outputs + j] = planes[j * count + p];
      EXPECT_TRUE(result == expected) << "planar";

      Bytes ofPlaces(outputs * count);
      md_tetrab_interp(*table, PlanesOf<const std::uint16_t>(places.data(), inputs, count).data(),
                       PlanesOf(ofPlaces.data(), outputs, count).data(), count);
      EXPECT_TRUE(ofPlaces == planes) << "by places on the grid";
    });
  }
}

TEST(ByteTable, ConvertsOnePixelAsItDoesMany) {
  std::mt19937 random(5);
  Bytes all(256);
  std::iota(all.begin(), all.end(), 0);
  // Covers each grid size a table may have. All bytes at once must come out as they do in 256
  // calls of one pixel.
  for (int points = 2; points <= 256; ++points) {
    const auto table = RandomTable({1, 1, points}, random);
    OnEveryTarget([&] {
      Bytes together(256), alone(256);
      const std::uint8_t* in = all.data();
      std::uint8_t* out = together.data();
      md_tetrab_interp(*table, &in, 1, &out, 1, 256);
      for (out = alone.data(); out != alone.data() + 256; ++in, ++out)
        md_tetrab_interp(*table, &in, 1, &out, 1, 1);
      EXPECT_TRUE(together == alone) << points << " points";
    });
  }
}

TEST(ByteTable, ConvertsTheSameBytesByPairs) {
  std::mt19937 random(7);
  for (const auto& [inputs, outputs, step] :
       std::vector<std::array<int, 3>>{{1, 3, 1}, {2, 3, 1}, {2, 3, 2}, {2, 7, 1}}) {
    for (const std::size_t count : {1, 100, 1000}) {
      const auto table = RandomTable({inputs, outputs, 86}, random);
      const Bytes pixels = RandomPixels(inputs, count, random), curve = RandomBytes(256, random);
      // Step 1 reads planes one after the other, step 2 the packed bytes of two inputs.
      const auto in = PlanesOf(pixels.data(), inputs, step == 1 ? static_cast<std::ptrdiff_t>(count) : 1);
      // The table takes the first one or two as input curves and all three as output curves. The
      // null one leaves its plane as it is, as do the missing ones when there are seven outputs.
      const std::vector<const std::uint8_t*> curves{curve.data(), nullptr, curve.data()};
      md_tetrab_LUT(*table, std::span(curves).first(inputs), curves);
      const auto convert = [&, outputs = outputs, step = step] {
        Bytes printed(outputs * count);
        md_tetrab_interp(*table, in.data(), step, PlanesOf(printed.data(), outputs, count).data(), 1, count);
        return printed;
      };
      // Taken before the pairs are expanded, so the plain table is the measure for the faster
      // form.
      const Bytes expected = convert();
      md_tetrab_expand_pairs(*table);
      ASSERT_FALSE(table->pairs.empty());
      OnEveryTarget([&] {
        EXPECT_TRUE(convert() == expected) << count << " pixels, " << outputs << " outputs, step " << step;
      });
    }
  }
}

// What a vertex holds matters to the pixels that have a share in it alone. These are told where it is
// missing, and come out by their places once it is there; the others are right at once.
TEST(ByteTable, TellsPixelsWhoseVerticesAreMissing) {
  constexpr std::size_t kCount = 1000;
  const struct {
    Shape shape;
    bool isPacked;
  } cases[] = {{{3, 1, 5}, false}, {{3, 3, 65}, false}, {{3, 3, 9}, true},   {{4, 4, 31}, false},
               {{4, 4, 7}, true},  {{4, 7, 31}, false}, {{4, 12, 4}, false}, {{4, 2, 16}, true}};
  std::mt19937 random(10);
  for (const auto& [shape, isPacked] : cases) {
    SCOPED_TRACE(testing::PrintToString(shape));
    const auto [inputs, outputs, points] = shape;
    // Input and output share one image, so it needs room for whichever has more planes.
    const int planes = std::max(inputs, outputs);
    const std::ptrdiff_t step = isPacked ? planes : 1, distance = isPacked ? 1 : kCount;
    Bytes pixels = RandomBytes(planes * kCount, random);
    for (int plane = 0; plane < planes; ++plane)
      for (std::size_t p = 0; p < kCount; ++p) {
        std::uint8_t& byte = pixels[p * step + plane * distance];
        if (p < 200) byte = byte < 128 ? 0 : 255;                              // on vertices
        // Pixels 251 to 799 copy pixel 250, which is final by then because p rises within each
        // plane.
        if (p > 250 && p < 800) byte = pixels[250 * step + plane * distance];  // flat
      }
    const auto convert = [&](const md_tetrab& table, auto&... missing) {
      Bytes image = pixels;  // in place
      const auto out = PlanesOf(image.data(), planes, distance);
      const std::vector<const std::uint8_t*> in(out.begin(), out.end());
      md_tetrab_interp(table, in.data(), step, out.data(), step, kCount, missing...);
      return image;
    };

    // The second table is copied while the first is still empty; unmake then fills it with what
    // marks a vertex as missing.
    md_tetrab whole(inputs, outputs, points, PointsOfTable::even), unmade = whole;
    Fill(md_tetrab_dataptr(whole), random);
    md_tetrab_unmake(unmade);
    // The first vertex of the full table gets the very bytes that mark a missing one. Its pixels
    // will be reported although it is there, and must still come out right when converted by their
    // places.
    std::copy_n(unmade.vertices.begin(), outputs,
                whole.vertices.begin());  // there, but looks as if it weren't
    md_tetrab growing = whole, without = whole, with = whole;
    for (std::size_t at = 0; at < md_tetrab_dataptr(whole).size(); at += outputs) {
      // The first vertex is always taken out, each other one with a chance of one in eight.
      if (at > 0 && random() % 8 > 0) continue;
      std::copy_n(&unmade.vertices[at], outputs, &growing.vertices[at]);
      // Two tables that differ only in the missing vertices, with 0 in one and 255 in the other. A
      // share of w / 255 moves the result by w, so even the smallest share shows as a different
      // byte.
      std::fill_n(&without.vertices[at], outputs, 0);
      std::fill_n(&with.vertices[at], outputs, 255);
    }
    const Bytes expected = convert(whole), least = convert(without), most = convert(with);
    // The pixels that must be reported, in rising order. One output is enough to find them, since
    // the missing vertices differ in all outputs.
    std::vector<std::uint32_t> missing;
    for (std::uint32_t p = 0; p < kCount; ++p)
      if (least[p * step] != most[p * step]) missing.push_back(p);

    OnEveryTarget([&, outputs = outputs] {
      // Room for the case that all pixels are reported.
      std::vector<std::uint32_t> numbers(kCount);
      std::vector<std::uint16_t> places(4 * kCount);
      md_tetrab_missing told{.pixels = numbers.data(), .places = {}};
      std::ranges::copy(PlanesOf(places.data(), 4, kCount), told.places.begin());
      Bytes image = convert(growing, told);
      ASSERT_TRUE(std::ranges::equal(std::span(numbers).first(told.count), missing));

      Bytes printed(outputs * told.count);
      // Converts only the reported pixels with the full table. Their places stay in planes kCount
      // apart, while the results lie told.count apart.
      md_tetrab_interp(whole, told.places.data(), PlanesOf(printed.data(), outputs, told.count).data(),
                       told.count);
      // Entry i belongs to output i / told.count of reported pixel i % told.count. With none
      // reported there are no entries, so nothing is divided by zero.
      for (std::size_t i = 0; i < printed.size(); ++i)
        image[numbers[i % told.count] * step + i / told.count * distance] = printed[i];
      EXPECT_TRUE(image == expected);
    });
  }
}

TEST(ByteTable, PassesCurvesInPlaceAndSkipsNullPlanes) {
  const std::size_t count = 1000;
  std::mt19937 random(2);
  const auto table = RandomTable({4, 4, 9}, random);
  const Bytes pixels = RandomPixels(4, count, random);
  const Bytes any = RandomBytes(256, random), other = RandomBytes(256, random);
  Bytes reversed(256);
  std::iota(reversed.rbegin(), reversed.rend(), 0);

  using Planes = std::vector<const std::uint8_t*>;
  // A curve that is null or beyond the end of the list passes the byte unchanged.
  const auto through = [](const Planes& curves, std::size_t i, std::uint8_t byte) {
    return i < curves.size() && curves[i] ? curves[i][byte] : byte;
  };
  const Planes in = {nullptr, any.data(), nullptr, any.data()}, allReversed(4, reversed.data());
  const Planes out = {other.data(), nullptr, nullptr, reversed.data()}, onlyFirst = {other.data()};
  const struct {
    const char* name;
    const Planes &inputs, &outputs;
  } cases[] = {{"any curves", in, out},
               {"reversed bytes", allReversed, allReversed},
               {"missing curves", onlyFirst, onlyFirst}};
  for (const auto& [name, inputs, outputs] : cases) {
    SCOPED_TRACE(name);
    md_tetrab_LUT(*table, inputs, outputs);
    Bytes expected = pixels;
    for (std::size_t p = 0; p < count; ++p) {
      Bytes pixel;
      for (int i = 0; i < 4; ++i) pixel.push_back(through(inputs, i, pixels[4 * p + i]));
      const Bytes result = Expected(*table, pixel);
      // Output 2 is left out because its plane is null below; in place, the byte of the input
      // stays there.
      for (int j : {0, 1, 3}) expected[4 * p + j] = through(outputs, j, result[j]);
    }
    OnEveryTarget([&] {
      Bytes image = pixels;
      auto planes = PlanesOf(image.data(), 4, 1);
      // Copied before plane 2 is set to null, as the conversion still reads that plane.
      const Planes source(planes.begin(), planes.end());
      planes[2] = nullptr;
      md_tetrab_interp(*table, source.data(), 4, planes.data(), 4, count);
      EXPECT_TRUE(image == expected);
    });
  }
}

TEST(ByteTable, WritesOnlyThePlanesAskedFor) {
  const int outputs = 11;
  const std::size_t count = 300;
  std::mt19937 random(6);
  const auto table = RandomTable({3, outputs, 5}, random);
  const Bytes pixels = RandomBytes(3 * count, random);
  const auto in = PlanesOf(pixels.data(), 3, 1);
  Bytes all(outputs * count);
  md_tetrab_interp(*table, in.data(), 3, PlanesOf(all.data(), outputs, 1).data(), outputs, count);

  // Bit j asks for output j. The choices range from a single plane through gaps to none at all.
  for (const unsigned wanted :
       {0b00000000001u, 0b11111110000u, 0b00001110111u, 0b11000001000u, 0b00000000000u}) {
    // Both start as zeros, so a write to a plane that wasn't asked for shows.
    Bytes some(outputs * count), expected(outputs * count);
    auto out = PlanesOf(some.data(), outputs, 1);
    for (int j = 0; j < outputs; ++j) {
      if (wanted >> j & 1)
        for (std::size_t p = 0; p < count; ++p) expected[p * outputs + j] = all[p * outputs + j];
      else
        out[j] = nullptr;
    }
    md_tetrab_interp(*table, in.data(), 3, out.data(), outputs, count);
    EXPECT_TRUE(some == expected) << "planes " << wanted;
  }
}

TEST(ByteTable, ReadsAPlaneOfStepZeroAndWritesBackwards) {
  std::mt19937 random(3);
  const auto table = RandomTable({2, 1, 17}, random);
  const Bytes pixels = RandomBytes(2, random);
  Bytes row = {1, 2, 3, 4};
  const std::uint8_t* const in[] = {&pixels[0], &pixels[1]};
  std::uint8_t* const out[] = {&row[3]};
  // Step 0 reads the same pixel three times, and step -1 writes row[3], row[2] and row[1]. row[0]
  // must keep its 1.
  md_tetrab_interp(*table, in, 0, out, -1, 3);
  const std::uint8_t value = Expected(*table, pixels)[0];
  EXPECT_EQ(row, (Bytes{1, value, value, value}));
}

TEST(ByteTable, OfItsOwnCoordinatesReturnsEveryByte) {
  Bytes all(256);
  std::iota(all.begin(), all.end(), 0);
  for (int points = 2; points <= 256; ++points) {
    const auto table = md_tetrab_new(2, 2, points);
    std::int32_t index[2] = {};
    // Starts with the vertex at index 0, so the body comes before the first step of the scan.
    do {
      std::uint8_t coordinates[2];
      std::uint8_t* const vertex = md_tetrab_vertex_get(*table, index, coordinates);
      // Each vertex holds its own coordinates, so interpolation must give back the input. The
      // second input runs backwards, so swapped inputs would show.
      std::ranges::copy(coordinates, vertex);
    } while (md_tetrab_scan_vertex(*table, index));
    Bytes first(256), second(256);
    const Bytes reversed(all.rbegin(), all.rend());
    const std::uint8_t* const in[] = {all.data(), reversed.data()};
    std::uint8_t* const out[] = {first.data(), second.data()};
    md_tetrab_interp(*table, in, 1, out, 1, 256);
    ASSERT_EQ(first, all) << points << " points";
    ASSERT_EQ(second, reversed) << points << " points";
  }
}

TEST(ByteTable, HasItsPointsWhereTheyArePlaced) {
  Bytes all(256), inverse(256);
  std::iota(all.begin(), all.end(), 0);
  std::ranges::reverse_copy(all, inverse.begin());
  // Fewer than the table has, and more than the kernels compute by themselves.
  const Bytes few{0, 128, 255}, uneven{0, 1, 10, 83, 255}, many(all.begin() + 230, all.end());
  for (const Bytes& other : {uneven, many}) {
    Bytes points = other;
    // The 26 values from 230 to 255 become 0, 231, ..., 255: one very wide cell, followed by cells
    // of width 1.
    points[0] = 0;
    md_tetrab table(2, 2, static_cast<int>(points.size()));
    std::vector<std::int32_t> index(2);
    do {
      std::uint8_t* const vertex = md_tetrab_vertex_get(table, index.data());
      vertex[0] = points[index[0]];
      // The second input has only three placed points; vertices beyond them hold 0 and should have
      // no share in any result.
      vertex[1] = index[1] < std::ssize(few) ? few[index[1]] : 0;
    } while (md_tetrab_scan_vertex(table, index.data()));
    md_tetrab_place_points(table, 0, points);
    // Bytes of the second input pass the reversing curve before they are placed, so byte 0 comes
    // out as 255.
    md_tetrab_place_points(table, 1, few, inverse.data());

    OnEveryTarget([&] {
      Bytes first(256), second(256);
      const std::array in{all.data(), all.data()};
      const std::array out{first.data(), second.data()};
      md_tetrab_interp(table, in.data(), 1, out.data(), 1, all.size());
      EXPECT_EQ(first, all);
      EXPECT_EQ(second, inverse);
    });
  }
}

TEST(ByteTable, HoldsVerticesWithTheLastInputFastest) {
  const auto table = md_tetrab_new(2, 1, 3);
  const auto stored = md_tetrab_dataptr(*table);
  ASSERT_EQ(stored.size(), 9u);
  // Numbers the vertices as they lie in memory: index {i, j} holds 3 * i + j, which is 5 for {1,
  // 2}.
  std::iota(stored.begin(), stored.end(), 0);

  std::int32_t index[2] = {};
  Bytes scanned, coordinates(2);
  do {
    scanned.push_back(*md_tetrab_vertex_get(*table, index, coordinates.data()));
    const std::uint8_t places[] = {0, 128, 255};
    EXPECT_EQ(coordinates, (Bytes{places[index[0]], places[index[1]]}));
  } while (md_tetrab_scan_vertex(*table, index));
  EXPECT_TRUE(std::ranges::equal(scanned, stored));
  // The scan leaves the index at zero after the last vertex, ready for another round.
  EXPECT_EQ(index[0] + index[1], 0);
}

TEST(ByteTable, RefusesShapesBeyondItsLimits) {
  // Some lie just past a limit: 65 outputs and 257 points, where other tests use 64 and 256.
  // Others are too large as a whole: {31, 1, 2} would need 2^31 bytes.
  const Shape refused[] = {{0, 3, 9}, {33, 3, 2},  {36, 3, 33}, {3, 0, 9},  {3, 65, 9},
                           {3, 3, 1}, {3, 3, 257}, {4, 1, 256}, {31, 1, 2}, {32, 64, 256}};
  for (const auto& [inputs, outputs, points] : refused)
    EXPECT_FALSE(md_tetrab_new(inputs, outputs, points)) << inputs << ' ' << outputs << ' ' << points;
}
