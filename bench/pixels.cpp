// Images of 8-bit pixels through byte tables, against Little CMS with the same profiles and pixels.
//
// Prints a line for each case: its name, millions of pixels a second of the engine and of the peer, their
// ratio. The last ones are tables that grow, against the same ones whole.

#include <lcms2.h>

#include <cmath>
#include <cstring>
#include <iostream>
#include <numeric>
#include <random>
#include <string>

#include "measure.h"
#include "platform/numeric/tetrab.h"
#include "platform/parallel/parallel_for.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using Profile = std::unique_ptr<void, decltype(&cmsCloseProfile)>;
using Transform = std::unique_ptr<void, decltype(&cmsDeleteTransform)>;

// Planar images hold all bytes of one channel and then those of the next, packed ones all channels
// of one pixel side by side.
enum class Layout { Planar, Packed };
enum class Threads { One, All };

Profile OpenProfile(const std::string& name) {
  const std::string path = "/usr/share/color/icc/ghostscript/" + name;
  Profile profile(cmsOpenProfileFromFile(path.c_str(), "r"), cmsCloseProfile);
  if (!profile) {
    std::cerr << "The profile " << path << " is missing. It comes with the Debian package libgs-common.\n";
    std::exit(1);
  }
  return profile;
}

// A link from any number of inks to CMYK: each further ink adds to two of the four.
Profile MakeInkLink(cmsUInt32Number inks) {
  // Captures nothing, because Little CMS takes a plain function pointer; the number of inks comes
  // in through cargo.
  const auto sample = [](const cmsUInt16Number* in, cmsUInt16Number* out, void* cargo) -> cmsInt32Number {
    const auto inks = *static_cast<cmsUInt32Number*>(cargo);
    for (cmsUInt32Number j = 0; j < 4; ++j) {
      double white = 1 - in[j] / 65535.0;
      // The white that each ink leaves multiplies. The fifth ink, i = 4, adds to outputs 0 and 1:
      // alone and solid it leaves 0.4 of their white, so each gets 0.6 of 65535, or 39321.
      for (cmsUInt32Number i = 4; i < inks; ++i)
        if (i % 4 == j || (i + 1) % 4 == j) white *= 1 - 0.6 * in[i] / 65535.0;
      out[j] = std::lround(65535 * (1 - white));
    }
    return 1;
  };
  Profile link(cmsCreateProfilePlaceholder(nullptr), cmsCloseProfile);
  // A device link leads from the inks straight to CMYK, so that Peer needs no second profile.
  cmsSetDeviceClass(link.get(), cmsSigLinkClass);
  cmsSetColorSpace(link.get(), _cmsICCcolorSpace(PT_MCH1 + inks - 1));
  cmsSetPCS(link.get(), cmsSigCmykData);
  cmsPipeline* const pipeline = cmsPipelineAlloc(nullptr, inks, 4);
  // Seven points on each axis: 16807 nodes for five inks, 823543 for seven.
  cmsStage* const table = cmsStageAllocCLut16bit(nullptr, 7, inks, 4, nullptr);
  cmsStageSampleCLut16bit(table, sample, &inks, 0);
  cmsPipelineInsertStage(pipeline, cmsAT_BEGIN, table);
  // The profile keeps a copy of the pipeline, so this one is freed here, and with it the table,
  // which belongs to the pipeline once inserted.
  cmsWriteTag(link.get(), cmsSigAToB0Tag, pipeline);
  cmsPipelineFree(pipeline);
  return link;
}

// Converts packed or planar pixels to CMYK with Little CMS.
class Peer {
 public:
  Peer(int inputs, Layout layout) : inputs_(inputs), planar_(layout == Layout::Planar) {
    // Little CMS optimises only transforms whose formats name the colour space.
    const int space = inputs == 3 ? PT_RGB : inputs == 4 ? PT_CMYK : PT_MCH1 + inputs - 1;
    const cmsUInt32Number bytes = BYTES_SH(1) | PLANAR_SH(planar_);
    const cmsUInt32Number from = COLORSPACE_SH(space) | CHANNELS_SH(inputs) | bytes;
    const cmsUInt32Number to = COLORSPACE_SH(PT_CMYK) | CHANNELS_SH(4) | bytes;
    // Link and profiles close as soon as the transform is made; it no longer needs them.
    if (inputs > 4) {
      transform_.reset(
          cmsCreateTransform(MakeInkLink(inputs).get(), from, nullptr, to, INTENT_PERCEPTUAL, 0));
    } else {
      const Profile source = OpenProfile(inputs == 3 ? "srgb.icc" : "ps_cmyk.icc");
      const Profile press = OpenProfile("default_cmyk.icc");
      transform_.reset(cmsCreateTransform(source.get(), from, press.get(), to, INTENT_PERCEPTUAL, 0));
    }
  }

  // Pixels first to end of an image of `size` pixels.
  void Convert(const Bytes& in, Bytes& out, std::size_t first, std::size_t end, std::size_t size) const {
    // A single line of pixels, so the distances between lines are 0. Planes are as far apart as
    // the whole image is long, even when only a part is converted, hence `size`; packed pixels do
    // not use it. Pixel 100 of four packed channels begins at byte 400.
    cmsDoTransformLineStride(transform_.get(), in.data() + first * (planar_ ? 1 : inputs_),
                             out.data() + first * (planar_ ? 1 : 4), end - first, 1, 0, 0, size, size);
  }

 private:
  int inputs_;
  bool planar_;
  Transform transform_{nullptr, cmsDeleteTransform};
};

// A byte table with the conversion of Little CMS at every vertex.
std::unique_ptr<md_tetrab> SampleTable(int inputs, int points) {
  auto table = md_tetrab_new(inputs, 4, points);
  Bytes coordinates(md_tetrab_get_nrpoints(*table) * inputs), vertices(md_tetrab_dataptr(*table).size());
  std::vector<std::int32_t> index(inputs);
  std::uint8_t* vertex = coordinates.data();
  // Visits the vertices in the order in which the table stores them, from index 0 on each axis, so
  // that the converted bytes can be copied in below as they are. With 4 inputs and 16 points there
  // are 65536.
  do {
    md_tetrab_vertex_get(*table, index.data(), vertex);
    vertex += inputs;
  } while (md_tetrab_scan_vertex(*table, index.data()));
  Peer(inputs, Layout::Packed).Convert(coordinates, vertices, 0, vertices.size() / 4, 0);
  std::ranges::copy(vertices, md_tetrab_dataptr(*table).begin());
  return table;
}

// Waves on every channel, some levels from one pixel to the next at most, under grain of up to `noise`
// levels.
Bytes MakeImage(int channels, std::size_t size, int noise, Layout layout) {
  const std::size_t width = 2480;
  // The fixed seed gives the same grain in each run, so that runs can be compared.
  std::mt19937 random(1);
  Bytes image(channels * size);
  for (std::size_t p = 0; p < size; ++p) {
    for (int i = 0; i < channels; ++i) {
      const double wave =
          std::sin(p % width * (0.01 + 0.004 * i)) * std::cos(p / width * (0.02 - 0.002 * i) + i);
      // A noise of 8 gives -8 to 8. The wave alone stays within 8 to 248, so with grain 256 is
      // possible, and the sum has to be clamped to fit a byte.
      const int grain = noise ? int(random() % (2 * noise + 1)) - noise : 0;
      image[layout == Layout::Planar ? i * size + p : p * channels + i] =
          std::clamp(int(128 + 120 * wave) + grain, 0, 255);
    }
  }
  return image;
}

void ConvertPixels(const md_tetrab& table, const Bytes& in, Bytes& out, std::size_t first, std::size_t end,
                   std::size_t size, Layout layout) {
  const int inputs = table.inputs;
  const bool planar = layout == Layout::Planar;
  const std::uint8_t* source[7];
  std::uint8_t* target[4];
  // One pointer for each channel, to the first pixel of the part. With four packed channels, a
  // part from pixel 10 on has channel 2 at byte 42, and that of the next pixel 4 bytes further.
  for (int i = 0; i < inputs; ++i) source[i] = in.data() + (planar ? i * size + first : first * inputs + i);
  for (int j = 0; j < 4; ++j) target[j] = out.data() + (planar ? j * size + first : first * 4 + j);
  md_tetrab_interp(table, source, planar ? 1 : inputs, target, planar ? 1 : 4, end - first);
}

// Runs convert(first, end) over all pixels.
template <class Convert>
void ForAll(std::size_t size, Threads threads, Convert convert) {
  if (threads == Threads::One) return convert(0, size);
  // ParallelFor wants a status from each part, here 0. The parts are separate ranges of pixels, so
  // they write to separate bytes.
  const auto part = [&](std::int32_t first, std::int32_t end) {
    convert(first, end);
    return 0;
  };
  TQor::ParallelFor(part, size, 16384);
}

void CompareWithPeer(const Comparison& comparison, const md_tetrab& table, std::size_t size, int noise,
                     Layout layout, Threads threads) {
  const int inputs = table.inputs;
  const Peer peer(inputs, layout);
  const Bytes image = MakeImage(inputs, size, noise, layout);
  Bytes ours(4 * size), theirs(4 * size);
  const std::string name = std::to_string(inputs) + " inputs, " + (noise ? "noisy" : "smooth") +
                           (layout == Layout::Planar ? ", planar" : ", packed") +
                           (threads == Threads::One ? ", one thread" : ", all threads");
  comparison.Run(
      name.c_str(), size,
      [&] {
        ForAll(size, threads, [&](std::size_t first, std::size_t end) {
          ConvertPixels(table, image, ours, first, end, size, layout);
        });
      },
      [&] {
        ForAll(size, threads,
               [&](std::size_t first, std::size_t end) { peer.Convert(image, theirs, first, end, size); });
      });
  // Speed counts only if both did the same job: a mean difference of more than 3 levels a byte
  // ends the program. Bytes become int before the subtraction, so it may go below 0.
  double difference = 0;
  for (std::size_t i = 0; i < ours.size(); ++i) difference += std::abs(ours[i] - theirs[i]);
  if (difference > 3 * ours.size()) {
    std::cerr << "The results differ by " << difference / ours.size() << " levels on average.\n";
    std::exit(1);
  }
}

// The bound that memory sets: the peer only copies the image, on one thread.
void CompareWithCopy(const Comparison& comparison, const md_tetrab& table, std::size_t size) {
  const Bytes image = MakeImage(4, size, 0, Layout::Planar);
  Bytes ours(4 * size), copy(4 * size);
  comparison.Run(
      "4 inputs, smooth, planar, all threads, against memcpy on one", size,
      [&] {
        ForAll(size, Threads::All, [&](std::size_t first, std::size_t end) {
          ConvertPixels(table, image, ours, first, end, size, Layout::Planar);
        });
      },
      [&] { std::memcpy(copy.data(), image.data(), copy.size()); });
}

// What it costs to look for missing vertices where there are none.
void CompareWithWhole(const Comparison& comparison, int inputs, int outputs, int points) {
  md_tetrab table(inputs, outputs, points, PointsOfTable::even);
  const auto vertices = md_tetrab_dataptr(table);
  // Fills the whole table, counting up and starting again at 0 after 255.
  std::iota(vertices.begin(), vertices.end(), 0);

  constexpr std::size_t kSize = 250'000;
  const Bytes image = MakeImage(inputs, kSize, 8, Layout::Planar);
  Bytes printed(outputs * kSize);
  std::vector<const std::uint8_t*> in;
  std::vector<std::uint8_t*> out;
  for (int i = 0; i < inputs; ++i) in.push_back(&image[i * kSize]);
  for (int j = 0; j < outputs; ++j) out.push_back(&printed[j * kSize]);
  // Room for the worst case, in which each pixel is listed with four places. The four lists of
  // places lie one after another in `places`.
  std::vector<std::uint32_t> pixels(kSize);
  std::vector<std::uint16_t> places(4 * kSize);
  md_tetrab_missing missing{.pixels = pixels.data(), .places = {}};
  for (int i = 0; i < 4; ++i) missing.places[i] = &places[i * kSize];
  const std::string name =
      std::to_string(inputs) + " inputs, " + std::to_string(outputs) + " outputs, a table that grows";
  // Only the last argument differs between the two, so their ratio is the cost of the search.
  comparison.Run(
      name.c_str(), kSize, [&] { md_tetrab_interp(table, in.data(), 1, out.data(), 1, kSize, missing); },
      [&] { md_tetrab_interp(table, in.data(), 1, out.data(), 1, kSize); });
}

}  // namespace

int main(int argc, char** argv) {
  const Comparison comparison(argc, argv);
  const auto cmyk = SampleTable(4, 16);
  for (const Threads threads : {Threads::One, Threads::All})
    for (const Layout layout : {Layout::Planar, Layout::Packed})
      for (const int noise : {0, 8})
        CompareWithPeer(comparison, *cmyk, threads == Threads::One ? 1'000'000 : 2'000'000, noise, layout,
                        threads);
  // At 4 bytes a pixel each image takes 64 MB, so that memory rather than a cache sets the pace.
  CompareWithCopy(comparison, *cmyk, 16'000'000);

  // Fewer points as the inputs grow, since the vertices are the points to the power of the inputs:
  // 33 with three make 35937, 7 with seven 823543.
  constexpr struct { int inputs, points; } others[] = {{3, 33}, {5, 13}, {6, 9}, {7, 7}};
  for (const auto& [inputs, points] : others) {
    const auto table = SampleTable(inputs, points);
    for (const Layout layout : {Layout::Planar, Layout::Packed})
      CompareWithPeer(comparison, *table, 250'000, 0, layout, Threads::One);
  }
  for (const int outputs : {3, 4, 7}) {
    CompareWithWhole(comparison, 3, outputs, 65);
    CompareWithWhole(comparison, 4, outputs, 31);
  }
}
