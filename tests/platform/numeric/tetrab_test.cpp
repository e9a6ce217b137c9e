#include "platform/numeric/tetrab.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <cstring>
#include <map>
#include <numeric>
#include <random>
#include <span>

#include "platform/numeric/bytes.h"
#include "platform/numeric/every_target.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

int Coordinate(int point, int points) { return (510 * point + points - 1) / (2 * (points - 1)); }

// One pixel by the definition: cells, weights, and the corners met by falling weight.
Bytes Expected(md_tetrab& table, const Bytes& pixel) {
  const int n = table.inputs, points = table.points;
  std::vector<std::int32_t> index(n);
  std::vector<int> weight(n), order(n);
  for (int i = 0; i < n; ++i) {
    while (index[i] < points - 2 && Coordinate(index[i] + 1, points) <= pixel[i]) ++index[i];
    const int start = Coordinate(index[i], points), width = Coordinate(index[i] + 1, points) - start;
    weight[i] = ((pixel[i] - start) * ((65280 + width / 2) / width) + 128) / 256;
  }
  std::iota(order.begin(), order.end(), 0);
  std::ranges::sort(order, std::greater(), [&](int i) { return weight[i]; });

  std::vector<int> sums(table.outputs, 128);
  int before = 255;
  for (int k = 0; k <= n; ++k) {
    const int next = k < n ? weight[order[k]] : 0;
    const std::uint8_t* vertex = md_tetrab_vertex_get(table, index.data());
    for (int j = 0; j < table.outputs; ++j) sums[j] += (before - next) * vertex[j];
    before = next;
    if (k < n) ++index[order[k]];
  }
  Bytes result;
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
  for (std::size_t p = 250; p < 800 && p < count; ++p)
    std::copy_n(pixels.begin() + 249 * inputs, inputs, pixels.begin() + p * inputs);
  return pixels;
}

// Planes of packed pixels, or one after the other.
template <class Byte>
std::vector<Byte*> PlanesOf(Byte* first, int planes, std::ptrdiff_t distance) {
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
      const auto in = PlanesOf(pixels.data(), inputs, step == 1 ? static_cast<std::ptrdiff_t>(count) : 1);
      const std::vector<const std::uint8_t*> curves{curve.data(), nullptr, curve.data()};
      md_tetrab_LUT(*table, std::span(curves).first(inputs), curves);
      const auto convert = [&, outputs = outputs, step = step] {
        Bytes printed(outputs * count);
        md_tetrab_interp(*table, in.data(), step, PlanesOf(printed.data(), outputs, count).data(), 1, count);
        return printed;
      };
      const Bytes expected = convert();
      md_tetrab_expand_pairs(*table);
      ASSERT_FALSE(table->pairs.empty());
      OnEveryTarget([&] {
        EXPECT_TRUE(convert() == expected) << count << " pixels, " << outputs << " outputs, step " << step;
      });
    }
  }
}

TEST(ByteTable, TakesEachPixelFromATableOfItsOwn) {
  constexpr std::size_t kCount = 1000;
  std::mt19937 random(9);
  for (const int outputs : {2, 7}) {
    std::vector<std::unique_ptr<md_tetrab>> tables;
    for (const int inputs : {1, 2, 2}) {
      tables.push_back(RandomTable({inputs, outputs, 9}, random));
      md_tetrab_expand_pairs(*tables.back());
    }
    Bytes pixels = RandomBytes(2 * kCount, random), expected(outputs * kCount), printed(expected.size());
    std::vector<const md_tetrab*> ofPixels;
    for (std::size_t i = 0; i < kCount; ++i) {
      const md_tetrab& table = *ofPixels.emplace_back(tables[random() % 3].get());
      if (table.inputs == 1) pixels[kCount + i] = 0;
      const std::uint8_t* const in[] = {&pixels[i], &pixels[kCount + i]};
      md_tetrab_interp(table, in, 1, PlanesOf(&expected[i], outputs, kCount).data(), 1, 1);
    }
    OnEveryTarget([&] {
      md_tetrab_interp(ofPixels.data(), pixels.data(), &pixels[kCount],
                       PlanesOf(printed.data(), outputs, kCount).data(), kCount);
      EXPECT_TRUE(printed == expected) << outputs << " outputs";
    });
  }
}

// Each pixel as a table of its wedge alone prints it. Those of wedges that aren't known are told, to come
// again.
TEST(ByteTable, TakesThePointsOfWedgesWhereTheseHaveTheirOwn) {
  constexpr std::size_t kCount = 1000;
  std::mt19937 random(10);
  for (const auto& shape : {Shape{3, 4, 33}, {4, 3, 9}, {4, 7, 16}}) {
    const auto [inputs, outputs, points] = shape;
    const auto table = RandomTable(shape, random);
    const Bytes curve = RandomBytes(256, random);
    md_tetrab_LUT(*table, {}, std::array{curve.data()});
    std::vector<std::unique_ptr<md_tetrab>> partTables;
    for (int i = 0; i < 5; ++i) {
      partTables.push_back(RandomTable({inputs, outputs, 3}, random));
      md_tetrab_LUT(*partTables.back(), {}, std::array{curve.data()});
    }

    const Bytes pixels = RandomBytes(inputs * kCount, random);
    std::vector<std::atomic<md_tetrab_part*>> all(std::pow(2 * points - 1, inputs));
    std::map<std::uint32_t, md_tetrab_part> parts;
    std::vector<std::uint32_t> unknown;
    std::vector<const std::uint8_t*> pointsOfUnknown;
    Bytes expected(outputs * kCount);
    for (std::size_t p = 0; p < kCount; ++p) {
      std::uint32_t part = 0;
      std::array<std::uint16_t, 4> places{}, inPart{};
      std::array<const std::uint16_t*, 4> ofTable{}, ofPart{};
      for (int i = 0; i < inputs; ++i) {
        places[i] = table->positions[i][pixels[i * kCount + p]];
        const int half = std::max(0, 2 * places[i] - 1) / 255;  // a point ends the part before it
        part = part * (2 * points - 1) + half;
        inPart[i] = static_cast<std::uint16_t>(2 * (2 * places[i] - 255 * half));
        ofTable[i] = &places[i], ofPart[i] = &inPart[i];
      }
      const auto wedge = md_tetrab_wedge::At(*table, std::span(places).first(inputs));
      EXPECT_EQ(wedge.part, part);
      const std::uint32_t number = part + wedge.order;
      const bool isOwn = number % 6 > 0;
      const md_tetrab& its = isOwn ? *partTables[number % 6 - 1] : *table;
      if (number % 7 > 0) {
        parts[part].points.at(wedge.order) = its.vertices.data();
        all[part] = &parts[part];
      } else {
        unknown.push_back(static_cast<std::uint32_t>(p));
        pointsOfUnknown.push_back(isOwn ? its.vertices.data() : nullptr);
      }
      md_tetrab_interp(its, (isOwn ? ofPart : ofTable).data(), PlanesOf(&expected[p], outputs, kCount).data(),
                       1);
    }
    OnEveryTarget([&, inputs = inputs, outputs = outputs] {
      std::vector<std::uint32_t> numbers(kCount);
      std::vector<std::uint16_t> places(4 * kCount);
      md_tetrab_parts told{.all = all.data(), .pixels = numbers.data(), .places = {}};
      for (int i = 0; i < 4; ++i) told.places[i] = &places[i * kCount];
      Bytes printed(outputs * kCount), again(outputs * unknown.size());
      md_tetrab_interp(*table, PlanesOf(pixels.data(), inputs, kCount).data(), 1,
                       PlanesOf(printed.data(), outputs, kCount).data(), 1, kCount, nullptr, 0, told);
      ASSERT_EQ(told.count, unknown.size());
      EXPECT_TRUE(std::ranges::equal(std::span(numbers).first(told.count), unknown));

      md_tetrab_interp(*table, told.places.data(), PlanesOf(again.data(), outputs, told.count).data(),
                       told.count, pointsOfUnknown.data());
      for (std::size_t i = 0; i < again.size(); ++i)
        printed[i / told.count * kCount + unknown[i % told.count]] = again[i];
      EXPECT_TRUE(printed == expected) << shape;
    });
  }
}

TEST(ByteTable, PrintsOverAnotherAsTheirPlanesDo) {
  std::mt19937 random(8);
  for (const int inks : {1, 2}) {
    const auto under = RandomTable({4, 3, 9}, random), over = RandomTable({inks, 3, 9}, random);
    md_tetrab_expand_pairs(*over);
    for (const std::uint8_t solid : {0, 255}) {
      for (const auto& [count, step] : {std::pair(1, 1), {100, 1}, {3000, 1}, {3000, 3}}) {
        const std::size_t size = count * step;
        Bytes planes = RandomBytes((4 + inks) * size, random);
        for (int ink = 4; ink < 4 + inks; ++ink)  // blank parts, and whole tints
          for (const int part : {1, 2})
            std::fill_n(&planes[ink * size + part * size / 4], size / 4, part - 1);
        const auto in = PlanesOf<const std::uint8_t>(planes.data(), 4 + inks, size);
        Bytes printed(3 * count), added(3 * count);
        const auto out = PlanesOf(printed.data(), 3, count);
        md_tetrab_interp(*under, in.data(), step, out.data(), 1, count);
        md_tetrab_interp(*over, in.data() + 4, step, PlanesOf(added.data(), 3, count).data(), 1, count);
        Bytes expected;
        std::ranges::transform(printed, added, std::back_inserter(expected), [=](int a, int b) {
          return mul(static_cast<std::uint8_t>(a ^ solid), static_cast<std::uint8_t>(b ^ solid)) ^ solid;
        });
        OnEveryTarget([&] {
          md_tetrab_interp(*under, in.data(), step, out.data(), 1, count, {*over, in.data() + 4, solid});
          EXPECT_TRUE(printed == expected) << inks << " inks, " << count << " pixels, step " << step;
        });
      }
    }
  }
}

TEST(ByteTable, PassesCurvesInPlaceAndSkipsNullPlanesAndPixelsBelowTheTolerance) {
  const std::size_t count = 1000;
  std::mt19937 random(2);
  const auto table = RandomTable({4, 4, 9}, random);
  const Bytes pixels = RandomPixels(4, count, random), someHints = RandomBytes(count, random);
  const Bytes any = RandomBytes(256, random), other = RandomBytes(256, random);
  Bytes reversed(256);
  std::iota(reversed.rbegin(), reversed.rend(), 0);

  using Planes = std::vector<const std::uint8_t*>;
  const auto through = [](const Planes& curves, std::size_t i, std::uint8_t byte) {
    return i < curves.size() && curves[i] ? curves[i][byte] : byte;
  };
  const Planes in = {nullptr, any.data(), nullptr, any.data()}, allReversed(4, reversed.data());
  const Planes out = {other.data(), nullptr, nullptr, reversed.data()}, onlyFirst = {other.data()};
  const struct {
    const char* name;
    const Planes &inputs, &outputs;
    const std::uint8_t* hints;
  } cases[] = {{"any curves", in, out, nullptr},
               {"any curves, with hints", in, out, someHints.data()},
               {"reversed bytes", allReversed, allReversed, nullptr},
               {"missing curves", onlyFirst, onlyFirst, nullptr}};
  for (const auto& [name, inputs, outputs, hints] : cases) {
    SCOPED_TRACE(name);
    md_tetrab_LUT(*table, inputs, outputs);
    Bytes expected = pixels;
    for (std::size_t p = 0; p < count; ++p) {
      Bytes pixel;
      for (int i = 0; i < 4; ++i) pixel.push_back(through(inputs, i, pixels[4 * p + i]));
      const Bytes result = Expected(*table, pixel);
      for (int j : {0, 1, 3})
        if (!hints || hints[p] > 99.5) expected[4 * p + j] = through(outputs, j, result[j]);
    }
    OnEveryTarget([&, hints = hints] {
      Bytes image = pixels;
      auto planes = PlanesOf(image.data(), 4, 1);
      const Planes source(planes.begin(), planes.end());
      planes[2] = nullptr;
      md_tetrab_interp(*table, source.data(), 4, planes.data(), 4, count, hints, 99.5);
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

  for (const unsigned wanted :
       {0b00000000001u, 0b11111110000u, 0b00001110111u, 0b11000001000u, 0b00000000000u}) {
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
    do {
      std::uint8_t coordinates[2];
      std::uint8_t* const vertex = md_tetrab_vertex_get(*table, index, coordinates);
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
    points[0] = 0;
    md_tetrab table(2, 2, static_cast<int>(points.size()));
    std::vector<std::int32_t> index(2);
    do {
      std::uint8_t* const vertex = md_tetrab_vertex_get(table, index.data());
      vertex[0] = points[index[0]];
      vertex[1] = index[1] < std::ssize(few) ? few[index[1]] : 0;
    } while (md_tetrab_scan_vertex(table, index.data()));
    md_tetrab_place_points(table, 0, points);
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
  std::iota(stored.begin(), stored.end(), 0);

  std::int32_t index[2] = {};
  Bytes scanned, coordinates(2);
  do {
    scanned.push_back(*md_tetrab_vertex_get(*table, index, coordinates.data()));
    const std::uint8_t places[] = {0, 128, 255};
    EXPECT_EQ(coordinates, (Bytes{places[index[0]], places[index[1]]}));
  } while (md_tetrab_scan_vertex(*table, index));
  EXPECT_TRUE(std::ranges::equal(scanned, stored));
  EXPECT_EQ(index[0] + index[1], 0);
}

TEST(ByteTable, RefusesShapesBeyondItsLimits) {
  const Shape refused[] = {{0, 3, 9}, {33, 3, 2},  {36, 3, 33}, {3, 0, 9},  {3, 65, 9},
                           {3, 3, 1}, {3, 3, 257}, {4, 1, 256}, {31, 1, 2}, {32, 64, 256}};
  for (const auto& [inputs, outputs, points] : refused)
    EXPECT_FALSE(md_tetrab_new(inputs, outputs, points)) << inputs << ' ' << outputs << ' ' << points;
}
