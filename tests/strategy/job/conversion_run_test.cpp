/*
 * Runs random conversion jobs through RunConversion and checks the output byte by byte against a
 * slow model that takes one pixel at a time. MakeJob picks the stages by throws of Dice, MakeImage
 * fills the input planes, and Convert runs a job whole or in parts and gives the output plane
 * after plane. Other tests compare many small parts with a single run and look at the final step
 * of the host. The links are plain formulas, made by LinksOfJobs.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <random>

#include "devicelink/table/tproc_link_pl.h"
#include "strategy/job/conversion.h"
#include "strategy/strategies.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

constexpr int kInputs = 9, kInks = 4, kChannels = 7;

// Whole levels may lack their last digits.
std::uint8_t Floor(double level) { return static_cast<std::uint8_t>(std::floor(level + 1e-9)); }

// The same job pixel by pixel, as the formulas stand in the books.
class Reference {
 public:
  // Keeps only a reference, so the job has to outlive this object.
  explicit Reference(const Conversion& job) : job_(job) {}

  // The stages count 0 as no ink and 255 as solid, so the codes of the host are translated before
  // and after them. With no ink at 200 and solid at 10, a byte of 105 is 255 * -95 / -190 = 127.5,
  // which rounds to 128. On the way out, with 20 and 240, 128 becomes 20 + 110.4, so 130. The
  // clamp catches bytes beyond the two codes.
  Bytes Convert(Bytes in) const {
    const auto& [inNoInk, inSolid, outNoInk, outSolid] = job_.encoding;
    for (std::uint8_t& byte : in)
      byte = static_cast<std::uint8_t>(
          std::clamp(std::lround(255.0 * (byte - inNoInk) / (inSolid - inNoInk)), 0L, 255L));
    Bytes out = Print(std::move(in));
    for (std::uint8_t& byte : out)
      byte = static_cast<std::uint8_t>(std::lround(outNoInk + byte / 255.0 * (outSolid - outNoInk)));
    return out;
  }

 private:
  Bytes Print(Bytes in) const {
    for (std::size_t i = 0; i < job_.inputCurves.size(); ++i) in[i] = job_.inputCurves[i][in[i]];
    // Each knock-out sees what the ones before it left. With input 8 solid and a strength of 0.7,
    // a target of 200 falls to 60; if that target is input 4, a later knock-out by input 4 works
    // with the 60.
    for (const auto& [by, strength, targets] : job_.knockOuts)
      for (const int t : targets) in[t] = Floor(in[t] * (1 - strength * Amount(in[by])) + 0.5);

    Bytes out(kChannels);
    for (const auto& [input, channel] : job_.directInks) Print(in[input], out[channel]);
    bool isFirst = job_.directInks.empty();
    if (job_.process) {
      Bytes printed = Through(job_.process->link, Collect(job_.process->inputs, in));
      if (job_.process->refinement) Refine(*job_.process->refinement, printed);
      for (int d = 0; d < kInks; ++d) Print(printed[d], out[d]);
      isFirst = false;
    }
    if (job_.spots) {
      const Bytes inks = Collect(job_.spots->inputs, in), r = Through(job_.spots->link, inks);
      for (int d = 0; d < kInks; ++d) {
        if (isFirst)
          out[d] = r[d];
        else
          Print(r[d], out[d]);
      }
    }
    if (job_.outputRefinement) Refine(*job_.outputRefinement, out);
    if (!job_.opaqueInks.empty()) PrintOpaqueInks(in, out);
    PrintExtraInks(in, out);
    for (std::size_t c = 0; c < job_.outputCurves.size(); ++c) out[c] = job_.outputCurves[c][out[c]];
    if (job_.press) {
      // Barred channels get back what they had, though the refinement of the others still saw
      // their amounts.
      const Bytes before = out;
      Refine(*job_.press->refinement, out);
      for (const int ink : job_.press->barred) out[ink] = before[ink];
    }
    return out;
  }

  static double Amount(int in) { return in / 255.0; }
  // Multiplies what the two inks leave free: 100 on 100 leaves 155 * 155 / 255 = 94 and so gives
  // 161. The hidden share, m of 255, acts as bare paper under the added ink, so with added 0 and
  // hidden 255 whatever was there becomes 0. Each product is rounded by itself, which decides the
  // last digit of the byte.
  static void Print(int added, std::uint8_t& out, double hidden = 0) {
    const auto m = static_cast<long>(hidden);
    const auto mul = [](long a, long b) { return static_cast<long>((a * b + 127.5) / 255); };
    const long free = mul(mul(255 - out, 255 - added), 255 - m) + mul(m, 255 - added);
    out = static_cast<std::uint8_t>(255 - free);
  }

  // Job inputs that share an input of the link are printed over each other first. An empty list
  // leaves that input at 0, no ink.
  static Bytes Collect(const Conversion::LinkInputs& inputs, const Bytes& in) {
    Bytes inks;
    for (const auto& ink : inputs) {
      inks.push_back(0);
      for (const int input : ink) Print(in[input], inks.back());
    }
    return inks;
  }
  static Bytes Through(const std::shared_ptr<TProcLink>& link, const Bytes& inks) {
    Bytes printed(kInks);
    EXPECT_EQ(link->ConvertAligned(inks.data(), 1, printed.data(), 1, 1), 0);
    return printed;
  }
  static void Refine(const LinkConverter& refinement, Bytes& out) {
    const Bytes in = out;
    EXPECT_EQ(refinement.Convert({.in = PlanesOf(in.data(), kInks),
                                  .inStep = 1,
                                  .out = PlanesOf(out.data(), kInks),
                                  .outStep = 1,
                                  .count = 1}),
              0);
  }

  // Stacks the opaque inks in their order into one layer for each channel, which then prints on
  // the rest. At u = 0 an ink multiplies with the layer below, at u = 1 it leaves that layer
  // alone, and tints lie between: 100 percent at a tint of 128 over nothing gives 128. Each result
  // is rounded down, so the allowance in Floor keeps such a whole level from ending as 127.
  void PrintOpaqueInks(const Bytes& in, Bytes& out) const {
    for (int c = 0; c < kChannels; ++c) {
      double L = 0;
      for (const auto& ink : job_.opaqueInks) {
        const double v = Floor(ink.solid[c] * F / 100 + 0.5), u = 1 - Amount(in[ink.input]);
        L = Floor((1 - u) * ((L - F) * (v - F) / -F + F) + u * L);
      }
      Print(static_cast<int>(L), out[c]);
    }
  }

  // After printing its own channels, an ink hides those of the extra inks before it in the list.
  // Solid and with opacity 0.6 it hides 153 of 255, which takes a 100 below it to 40. An opacity
  // up to 0.02 counts as none.
  void PrintExtraInks(const Bytes& in, Bytes& out) const {
    for (std::size_t k = 0; k < job_.extraInks.size(); ++k) {
      const auto& [input, opacity, channels] = job_.extraInks[k];
      for (const int channel : channels) Print(in[input], out[channel]);
      if (opacity <= 0.02) continue;
      for (std::size_t before = 0; before < k; ++before)
        for (const int channel : job_.extraInks[before].channels)
          Print(0, out[channel], Floor(Amount(in[input]) * 255 * opacity));
    }
  }

  static constexpr double F = 255;
  const Conversion& job_;
};

// Planes, or pixels with all inks side by side.
struct Image {
  // The starts point into bytes. A move keeps the buffer and so the pointers, while a copy would
  // still point at the planes of its source. Without planes it owns no bytes, and its starts can
  // be set to those of another image.
  Image(int planes, std::size_t count, bool isPacked)
      : bytes(planes * count), step(isPacked ? planes : 1), count(count) {
    for (int i = 0; i < planes; ++i) starts.push_back(&bytes[isPacked ? i : i * count]);
  }
  std::uint8_t& At(std::size_t plane, std::size_t i) const { return starts[plane][i * step]; }

  Bytes bytes;
  std::vector<std::uint8_t*> starts{};
  std::ptrdiff_t step;
  std::size_t count;
};

struct LinksOfJobs {
  explicit LinksOfJobs(const StrategyLibrary& library) {
    const auto processes = library.Get()->GetProcFac();
    const auto coated = processes->MakeProc(kCoated), uncoated = processes->MakeProc(kUncoated);
    const auto twoInks = processes->MakeProc(kCoated, std::array{0, 1});
    process = Make(coated, uncoated, 0.95);
    spots = {Make(twoInks, uncoated, 1), Make(twoInks, uncoated, 0.9)};
    output = Make(uncoated, uncoated, 1);
  }

  // With less than 1 it prints something for the paper, too.
  static std::shared_ptr<TProcLink> Make(const std::shared_ptr<TProc>& source,
                                         const std::shared_ptr<TProc>& destination, double paper) {
    // Device values run from 1 for no ink to 0 for solid. With no ink at all the result is the
    // paper value itself, so 0.95 prints about 13 of 255 in each ink. The last input darkens all
    // outputs by up to a tenth.
    const auto par = TProcLinkPar::Make("dorvu", source, destination, {});
    return TProcLinkPl::MakeUserDefined(*par, [=](auto in, auto out, double*) {
      for (std::size_t ink = 0; ink < out.size(); ++ink)
        out[ink] = paper * (0.2 + 0.8 * in[ink % in.size()]) * (0.9 + 0.1 * in.back());
      return 0;
    });
  }

  std::shared_ptr<TProcLink> process, output;
  std::vector<std::shared_ptr<TProcLink>> spots;
};

// Starts from the default seed, so the tests draw the same jobs and images again on a further run,
// and the number of a failed job leads back to it. One more throw anywhere changes all that
// follow.
class Dice {
 public:
  int operator()(int count) { return static_cast<int>(random_() % count); }

 private:
  std::mt19937 random_;
};

// Any of the stages that a job can have.
Conversion MakeJob(const LinksOfJobs& links, Dice& any, const LinkEncoding& codes = {}) {
  const auto curve = [&](int) {
    ByteTable table;
    const int shift = any(20);
    for (int i = 0; i < 256; ++i) table[i] = static_cast<std::uint8_t>(std::clamp(i + shift - 10, 0, 255));
    return table;
  };
  const auto solid = [&] {
    std::vector<double> percent(kChannels);
    for (double& channel : percent) channel = any(2) * any(101);
    return percent;
  };

  Conversion job{.encoding = codes,
                 .inStep = 1,
                 .outStep = 1,
                 .inputs = kInputs,
                 .destinationInks = kInks,
                 .channels = kChannels,
                 .fixedCount = 0};
  if (any(2))
    for (int input = 0; input < kInputs; ++input) job.inputCurves.push_back(curve(input));
  if (any(2)) job.knockOuts = {{.input = 8, .strength = 0.7, .targets = {0, 4, 5}}, {4, 1, {1}}};
  if (any(2)) job.directInks = {{.input = 2, .channel = 1}, {7, 1}};
  if (any(4)) {
    job.process = {
        .link = links.process, .inputs = {{0}, {1}, {2}, {3}}, .converter = links.process->GetConverter()};
    if (any(2)) job.process->inputs = {{0, 4}, {1}, {}, {3}};
    if (any(2)) job.process->refinement = links.output->GetConverter();
  }
  if (any(3)) {
    const auto& link = links.spots[any(2)];
    job.spots = {.link = link,
                 .inputs = {{4}, {}},
                 .printsPaper = link == links.spots[1],
                 .converter = link->GetConverter()};
    if (any(2)) job.spots->inputs[1] = {6};
  }
  if (any(2)) job.outputRefinement = links.output->GetConverter();
  // Counts down, so two opaque inks come from input 6 and then from 5.
  for (int ink = any(3); ink > 0; --ink) job.opaqueInks.push_back({.input = 4 + ink, .solid = solid()});
  // The 0.02 of the third lies on the limit itself and so hides nothing.
  if (any(2)) job.extraInks = {{.input = 7, .opacity = 0.6, .channels = {4}}, {8, 0.3, {5}}, {1, 0.02, {6}}};
  if (any(2))
    for (int channel = 0; channel < kChannels; ++channel) job.outputCurves.push_back(curve(channel));
  if (any(2)) job.press = {.refinement = links.output->GetConverter()};
  if (job.press && any(2)) job.press->barred = {0, 2};
  return job;
}

// Each ink is missing, solid or anything over some length.
Image MakeImage(std::size_t count, const LinkEncoding& codes, Dice& any) {
  Image image(kInputs, count, false);
  const int least = std::min(codes.inNoInk, codes.inSolid), most = std::max(codes.inNoInk, codes.inSolid);
  // The inner loop moves i to the end of a run of at most 6000 pixels, so the outer one has no
  // step of its own. Planes draw their runs apart from each other, so the runs of different inks
  // overlap in many ways.
  for (int plane = 0; plane < kInputs; ++plane)
    for (std::size_t i = 0; i < count;) {
      const int kind = any(3);
      for (std::size_t end = std::min(count, i + 1 + any(6000)); i < end; ++i)
        image.At(plane, i) = static_cast<std::uint8_t>(kind == 0   ? codes.inNoInk
                                                       : kind == 1 ? codes.inSolid
                                                                   : least + any(most - least + 1));
    }
  return image;
}

Image Pack(const Image& planes) {
  Image packed(static_cast<int>(planes.starts.size()), planes.count, true);
  for (std::size_t plane = 0; plane < planes.starts.size(); ++plane)
    for (std::size_t i = 0; i < planes.count; ++i) packed.At(plane, i) = planes.At(plane, i);
  return packed;
}

// The planes of the output one after the other.
Bytes Convert(const Conversion& job, const Image& in, const Image& out, std::vector<std::size_t> cuts = {}) {
  // The cuts must rise and lie within the image; what follows the last one is a part, too. On 9001
  // pixels {1, 4500} runs 0 to 1, 1 to 4500 and 4500 to 9001.
  cuts.push_back(in.count);
  std::size_t first = 0;
  for (const std::size_t end : cuts) {
    const std::vector<const std::uint8_t*> planes(in.starts.begin(), in.starts.end());
    const PartOfPixels part({planes, in.step, out.starts, out.step, in.count}, first, end);
    EXPECT_EQ(RunConversion(job, part.Get()), 0);
    first = end;
  }
  Bytes printed;
  for (int channel = 0; channel < job.channels; ++channel)
    for (std::size_t i = 0; i < in.count; ++i) printed.push_back(out.At(channel, i));
  return printed;
}

TEST(ConversionRun, TakesEachPixelThroughAllStages) {
  const StrategyLibrary library;
  Dice any;
  constexpr std::size_t kPixels = 9001;
  const LinksOfJobs links(library);
  for (const LinkEncoding& codes :
       {LinkEncoding{0, 255, 0, 255}, {255, 0, 255, 0}, {0, 255, 255, 0}, {200, 10, 20, 240}}) {
    for (int number = 0; number < 30; ++number) {
      SCOPED_TRACE(testing::Message()
                   << "no ink " << codes.inNoInk << ", " << codes.outNoInk << ", job " << number);
      const Conversion job = MakeJob(links, any, codes);
      Image image = MakeImage(kPixels, codes, any);
      const Reference reference(job);
      Image expected(kChannels, kPixels, false);
      for (std::size_t i = 0; i < kPixels; ++i) {
        Bytes inks;
        for (int input = 0; input < kInputs; ++input) inks.push_back(image.At(input, i));
        const Bytes printed = reference.Convert(inks);
        for (int channel = 0; channel < kChannels; ++channel) expected.At(channel, i) = printed[channel];
      }

      const Bytes printed = Convert(job, image, Image(kChannels, kPixels, false));
      // Equal ranges give the size itself. Otherwise the position tells the place, as the planes
      // follow each other: 20000 is channel 2, pixel 1998.
      const auto wrong = std::ranges::mismatch(printed, expected.bytes).in1 - printed.begin();
      ASSERT_EQ(wrong, std::ssize(printed)) << "channel " << wrong / kPixels << ", pixel " << wrong % kPixels;
      EXPECT_EQ(Convert(job, Pack(image), Image(kChannels, kPixels, true)), printed);
      EXPECT_EQ(Convert(job, image, Image(kChannels, kPixels, false), {1, 4500}), printed);
      // Writes the output over the input planes from the last one back, channel 0 over input 8 and
      // channel 6 over input 2. This destroys the image, so it has to be the last check.
      Image inPlace(0, kPixels, false);
      inPlace.starts.assign(image.starts.rbegin(), image.starts.rbegin() + kChannels);
      EXPECT_EQ(Convert(job, image, inPlace), printed);
    }
  }
}

TEST(ConversionRun, GivesTheSameOnAllCoresAsOnOne) {
  const StrategyLibrary library;
  const LinksOfJobs links(library);
  Dice any;
  constexpr std::size_t kPixels = 300'000;
  std::vector<std::size_t> cuts;  // parts that are not worth more than one thread
  for (std::size_t cut = 9999; cut < kPixels; cut += 9999) cuts.push_back(cut);
  const Image image = MakeImage(kPixels, {}, any), out(kChannels, kPixels, false);
  for (int number = 0; number < 10; ++number) {
    const Conversion job = MakeJob(links, any);
    const Bytes printed = Convert(job, image, out);
    EXPECT_EQ(Convert(job, image, out, cuts), printed) << number;
  }
}

TEST(ConversionRun, EndsWithTheStepOfTheHost) {
  const StrategyLibrary library;
  const LinksOfJobs links(library);
  Dice any;
  Conversion job = MakeJob(links, any);
  int calls = 0;
  // The host gets the whole output in a single call, even if the work was split, and what it
  // writes must be what stays. Here the last channel lies 7 bytes apart from pixel to pixel.
  job.finish = [&](const LinkPixels& output) {
    ++calls;
    for (std::size_t i = 0; i < output.count; ++i) output.out[kChannels - 1][i * output.outStep] = 77;
  };
  const Image image = MakeImage(50'000, {}, any);
  const Bytes printed = Convert(job, image, Image(kChannels, image.count, true));
  EXPECT_EQ(calls, 1);
  EXPECT_EQ(Bytes(printed.end() - 50'000, printed.end()), Bytes(50'000, 77));
}

}  // namespace
