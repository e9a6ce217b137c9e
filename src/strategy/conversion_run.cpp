/*
 * Runs a prepared conversion over the planes of the caller, in strips that are shared out among
 * threads. RunConversion first gets a converter from each link, then takes one of two ways:
 * ConvertByLink feeds the caller's planes straight to the process link, while Strip carries all
 * other jobs through working planes of its own. A strip reads the inputs, prints direct inks,
 * process link and spot links over each other, refines, lays opaque and extra inks on top, and
 * ends with the output link and curves. Links and Tables are made before the threads start and
 * only read by the strips. A stage that fails returns nonzero, which ends the run with -1.
 */
#include <algorithm>
#include <cmath>
#include <cstring>

#include "devicelink/table_sampling.h"
#include "devicelink/tproc_link.h"
#include "library/tfngb.h"
#include "platform/numeric/bytes.h"
#include "platform/parallel/parallel_for.h"
#include "strategy/conversion.h"
#include "strategy/ink_layers.h"

namespace {

// All planes of so many samples stay in the cache from the first stage to the last.
constexpr std::size_t kStrip = 4096;
// Fewer strips than these are not worth waking other threads.
constexpr int kThreshold = 8;
// Inks that hide no more than this hide nothing.
constexpr double kTransparent = 0.02;

using Converter = std::shared_ptr<const LinkConverter>;
using Plane = const std::uint8_t*;
using LinkInputs = Conversion::LinkInputs;

// A null curve copies the codes unchanged. Each sample is read before it is written, so with a
// curve a plane may be its own output if both steps are equal, as ConvertByLink does for the
// output curves.
void Pass(const ByteTable* curve, Plane in, std::ptrdiff_t inStep, std::uint8_t* out, std::ptrdiff_t outStep,
          std::size_t count) {
  if (!curve && inStep == 1 && outStep == 1)
    std::copy_n(in, count, out);
  else if (!curve)
    for (std::size_t i = 0; i < count; ++i, in += inStep, out += outStep) *out = *in;
  else
    for (std::size_t i = 0; i < count; ++i, in += inStep, out += outStep) *out = (*curve)[*in];
}

// Prints planes over each other: what both leave free of the ground is multiplied.
class Overprint {
 public:
  // Solid and no ink change places here, so that the tables count free ground instead of ink. Two
  // inks of 50% each leave half of the ground free, together a quarter, which comes out as 75%
  // ink.
  explicit Overprint(InkCodes codes) {
    const EncodingCurves curves({codes.solid, codes.noInk, codes.solid, codes.noInk});
    std::ranges::copy(curves.in, toFree_);
    std::ranges::copy(curves.out, fromFree_);
  }

  // The result replaces `printed`, so the calls for one plane build up layer by layer. A null
  // `hiding` means that the new ink hides nothing of what is there.
  void Print(Plane ink, std::uint8_t* printed, std::size_t count, Plane hiding = nullptr) const {
    BlendMul(ink, 1, printed, 1, hiding, count, toFree_, fromFree_);
  }

 private:
  std::uint8_t toFree_[256], fromFree_[256];
};

// The links of a job, ready for so many samples.
struct Links {
  // Nothing when one of them cannot convert.
  static std::optional<Links> Get(const Conversion& job, std::size_t samples);

  Converter process{}, output{};  // null where there is none
  std::vector<Converter> spots{};
};

// Refinements are prepared here too, so that everything that can refuse does so before a single
// sample is written.
std::optional<Links> Links::Get(const Conversion& job, std::size_t samples) {
  Links links;
  const auto get = [&](const std::shared_ptr<TProcLink>& link, Converter& converter) {
    // A missing link is no failure and leaves the converter null; a link that gives no converter
    // is one.
    return !link || (converter = link->GetConverter(samples));
  };
  const auto prepare = [](const Converter& converter) { return !converter || converter->Prepare(); };
  if (job.process && !(get(job.process->link, links.process) && prepare(job.process->refinement))) return {};
  // Each road gets an entry, so that PrintSpots finds its converter under the number of the road.
  for (const auto& road : job.spots)
    if (!get(road.link, links.spots.emplace_back())) return {};
  if (!prepare(job.outputRefinement) || !get(job.outputLink, links.output)) return {};
  return links;
}

// Planes of the output, which is changed in place.
struct Printed {
  std::span<std::uint8_t* const> planes;
  std::ptrdiff_t step;
  std::size_t count;

  // Succeeds without doing anything when there is no converter, so that callers can chain optional
  // stages. The input pointers are the output planes themselves.
  int Convert(const Converter& converter) const {
    if (!converter) return 0;
    const std::vector<Plane> in(planes.begin(), planes.end());
    return converter->Convert({.in = in, .inStep = step, .out = planes, .outStep = step, .count = count});
  }
};

// ---- process inks alone ----

// Whether the process link takes the planes of the caller, and makes the whole output.
bool IsLinkAlone(const Conversion& job) {
  // Each condition rules out a stage that needs working planes: changed or blended inputs, inks
  // printed beside the link, or channels that the link does not fill. Refinements, output link and
  // output curves may remain, since they work in place on the output.
  return job.process && job.inputCurves.empty() && job.knockOuts.empty() && job.directInks.empty() &&
         job.spots.empty() && job.opaqueInks.empty() && job.extraInks.empty() &&
         job.channels == job.destinationInks &&
         std::ranges::all_of(job.process->inputs, [](const auto& ink) { return ink.size() == 1; });
}

int ConvertByLink(const Conversion& job, const Links& links, const LinkPixels& pixels, std::size_t first,
                  std::size_t end) {
  // With no later stage the whole range goes to the link in one call. Otherwise 10000 samples are
  // taken as 4096, 4096 and 1808, each piece passing through all stages before the next begins.
  const bool isAll =
      !job.process->refinement && !job.outputRefinement && !links.output && job.outputCurves.empty();
  // Later stages find their samples in the cache.
  const std::size_t length = isAll ? end - first : kStrip;
  for (; first < end; first += length) {
    const auto start = static_cast<std::ptrdiff_t>(first);
    std::vector<Plane> in;
    // IsLinkAlone has made sure that each link input is exactly one plane, so front() exists and
    // nothing is left out.
    for (const auto& ink : job.process->inputs) in.push_back(pixels.in[ink.front()] + start * pixels.inStep);
    std::vector<std::uint8_t*> out;
    for (std::uint8_t* plane : pixels.out) out.push_back(plane + start * pixels.outStep);
    const Printed printed{out, pixels.outStep, std::min(length, end - first)};
    if (links.process->Convert({.in = in,
                                .inStep = pixels.inStep,
                                .out = out,
                                .outStep = printed.step,
                                .count = printed.count}) != 0 ||
        printed.Convert(job.process->refinement) != 0 || printed.Convert(job.outputRefinement) != 0 ||
        printed.Convert(links.output) != 0)
      return -1;
    // Curves come after the output link and are applied in place, one for each channel; an empty
    // list skips the loop.
    for (std::size_t channel = 0; channel < job.outputCurves.size(); ++channel)
      Pass(&job.outputCurves[channel], out[channel], printed.step, out[channel], printed.step, printed.count);
  }
  return 0;
}

// ---- all other jobs ----

// What strips need beside the job itself.
struct Tables {
  explicit Tables(const Conversion& job);

  InkCodes in, out;
  Overprint inputs, outputs;
  ByteTable toOutput;                               // from the codes of inputs
  std::vector<std::vector<std::uint8_t>> solids{};  // of each opaque ink in each channel
  std::vector<ByteTable> extraHiding{};             // how much each extra ink hides
};

Tables::Tables(const Conversion& job)
    : in{job.encoding.inNoInk, job.encoding.inSolid},
      out{job.encoding.outNoInk, job.encoding.outSolid},
      inputs(in),
      outputs(out) {
  const EncodingCurves codes(job.encoding);
  // Joins two steps in one table: from an input code to the amount of ink, and from there to the
  // output code.
  toOutput = Join(codes.in, codes.out);
  for (const auto& ink : job.opaqueInks) {
    auto& solid = solids.emplace_back();
    // Goes from the no-ink code towards the solid one, whichever is higher, and rounds by adding
    // 0.5. With no ink at 255 and solid at 0, 50% gives 255 - 127.5 + 0.5 = 128.
    for (const double percent : ink.solid)
      solid.push_back(static_cast<std::uint8_t>(out.noInk + percent * (out.solid - out.noInk) / 100 + 0.5));
  }
  for (const auto& ink : job.extraInks) {
    // An opacity at or below the limit fills the table with zeros; PrintExtraInks tests the same
    // limit and does not use such a table. The two tests must stay alike.
    const double opacity = ink.opacity > kTransparent ? ink.opacity : 0;
    ByteTable& hiding = extraHiding.emplace_back();
    // Fractions are cut off: an amount of 255 at an opacity of 0.5 hides 127.
    std::ranges::transform(codes.in, hiding.begin(),
                           [=](int amount) { return static_cast<std::uint8_t>(amount * opacity); });
  }
}

// Planes of one strip.
class Planes {
 public:
  // All planes lie in one block and planes_ points into it, so bytes_ must not be resized
  // afterwards, and a copied object would still point into the block of the first.
  Planes(std::size_t planes, std::size_t samples, int fill = 0)
      : bytes_(planes * samples, static_cast<std::uint8_t>(fill)) {
    for (std::size_t i = 0; i < planes; ++i) planes_.push_back(&bytes_[i * samples]);
  }
  std::uint8_t* operator[](std::size_t i) const { return planes_[i]; }
  std::span<std::uint8_t* const> First(std::size_t planes) const { return std::span(planes_).first(planes); }

 private:
  std::vector<std::uint8_t> bytes_;
  std::vector<std::uint8_t*> planes_;
};

// Takes samples through all stages, on one thread. The planes of the caller are written last, since they may
// be those that are read.
class Strip {
 public:
  Strip(const Conversion& job, const Links& links, const Tables& tables, std::size_t mostSamples);

  int Convert(const LinkPixels& pixels, std::size_t first, std::size_t count);

 private:
  void ReadInputs(const LinkPixels& pixels, std::ptrdiff_t first);
  int PrintLinks();
  int PrintSpots(std::size_t number, bool isFirst);
  void PrintOpaqueInks();
  void PrintExtraInks();

  Plane InOutputCodes(int input);
  std::vector<Plane> GetPlanes(const LinkInputs& inputs);
  template <class Inks>
  std::vector<Plane> GetPlanesOf(const Inks& inks);
  bool HaveInk(const std::vector<Plane>& planes) const;

  const Conversion& job_;
  const Links& links_;
  const Tables& tables_;

  std::size_t count_ = 0;
  // Where each input of the current strip is read: in the caller's plane or in ownInputs_.
  // ReadInputs sets them anew for each strip, and all later stages go through these pointers.
  std::vector<Plane> inputs_;
  // printed_ gathers the output of the strip; added_ takes what one link makes until that is
  // printed onto it.
  Planes ownInputs_, blended_, printed_, added_;
  // Without ink in both codes; nothing hidden.
  Planes blankInput_, blankOutput_, nothing_;
  // Passing storage that several stages use in turn. What one stage leaves here does not outlast
  // the next that writes to it.
  Planes scratch_, hiding_, covered_;
};

// Allocates for the longest strip that will come, so that Convert can run again and again without
// new planes. A count above `most` would write past their ends.
Strip::Strip(const Conversion& job, const Links& links, const Tables& tables, std::size_t most)
    : job_(job),
      links_(links),
      tables_(tables),
      inputs_(job.inputs),
      ownInputs_(job.inputs, most),
      blended_(job.process ? job.process->inputs.size() : 0, most),
      printed_(job.channels, most),
      added_(job.destinationInks, most),
      blankInput_(1, most, job.encoding.inNoInk),
      blankOutput_(1, most, job.encoding.outNoInk),
      nothing_(1, most),
      scratch_(1, most),
      hiding_(1, most),
      covered_(1, most) {}

int Strip::Convert(const LinkPixels& pixels, std::size_t first, std::size_t count) {
  count_ = count;
  const auto start = static_cast<std::ptrdiff_t>(first);
  ReadInputs(pixels, start);
  // Printing only adds to what a plane holds, so all channels start without ink, also those beyond
  // the destination inks that no link fills.
  for (int channel = 0; channel < job_.channels; ++channel)
    std::fill_n(printed_[channel], count, static_cast<std::uint8_t>(job_.encoding.outNoInk));
  const Printed destination{printed_.First(job_.destinationInks), 1, count};
  // This refinement sees only what direct inks and links made. Opaque and extra inks follow it and
  // are not refined, but the output link below converts them as far as they lie in the destination
  // inks.
  if (PrintLinks() != 0 || destination.Convert(job_.outputRefinement) != 0) return -1;
  PrintOpaqueInks();
  PrintExtraInks();
  if (destination.Convert(links_.output) != 0) return -1;
  for (int channel = 0; channel < job_.channels; ++channel)
    Pass(job_.outputCurves.empty() ? nullptr : &job_.outputCurves[channel], printed_[channel], 1,
         pixels.out[channel] + start * pixels.outStep, pixels.outStep, count);
  return 0;
}

void Strip::ReadInputs(const LinkPixels& pixels, std::ptrdiff_t first) {
  // Samples that nothing changes are read where they lie.
  const bool areRead = job_.inputCurves.empty() && job_.knockOuts.empty() && pixels.inStep == 1;
  for (int input = 0; input < job_.inputs; ++input) {
    const Plane plane = pixels.in[input] + first * pixels.inStep;
    inputs_[input] = areRead ? plane : ownInputs_[input];
    if (!areRead)
      Pass(job_.inputCurves.empty() ? nullptr : &job_.inputCurves[input], plane, pixels.inStep,
           ownInputs_[input], 1, count_);
  }
  // Knock-outs follow the curves of all inputs and run in the order of the job, so a later one
  // sees what an earlier one took away. They write to ownInputs_, which is why one knock-out is
  // enough to have every input copied.
  for (const auto& [by, strength, targets] : job_.knockOuts)
    for (const int target : targets) KnockOut(inputs_[by], strength, ownInputs_[target], count_, tables_.in);
}

// ---- links, and what goes past them into the inks of the destination ----

int Strip::PrintLinks() {
  // Direct inks skip the links and are printed at once, so the single plane that InOutputCodes
  // reuses is free for the next.
  for (const auto& [input, channel] : job_.directInks)
    tables_.outputs.Print(InOutputCodes(input), printed_[channel], count_);
  // While nothing is printed, a link can write straight into printed_, which saves a blend. Once
  // something is there its output goes to added_ first, or it would overwrite the earlier inks.
  bool isFirst = job_.directInks.empty();  // what comes now is printed on nothing else
  const int inks = job_.destinationInks;
  if (job_.process) {
    const Printed process{(isFirst ? printed_ : added_).First(inks), 1, count_};
    if (links_.process->Convert({.in = GetPlanes(job_.process->inputs),
                                 .inStep = 1,
                                 .out = process.planes,
                                 .outStep = 1,
                                 .count = count_}) != 0 ||
        process.Convert(job_.process->refinement) != 0)
      return -1;
    // Does nothing when the link wrote into printed_ itself.
    for (int ink = 0; ink < inks && !isFirst; ++ink)
      tables_.outputs.Print(added_[ink], printed_[ink], count_);
    isFirst = false;
  }
  // The flag falls after the first road even if that had no ink; the next one is then printed over
  // blank planes, which gives the same inks.
  for (std::size_t road = 0; road < job_.spots.size(); ++road, isFirst = false)
    if (PrintSpots(road, isFirst) != 0) return -1;
  return 0;
}

// Converts one spot road and prints it over what is there. `white` holds what the link makes of
// bare paper, with one code for each destination ink.
int Strip::PrintSpots(std::size_t number, bool isFirst) {
  const auto& [link, inputs, white, hiding] = job_.spots[number];
  const std::vector<Plane> in = GetPlanes(inputs);
  // With a known background and something printed before, the paper is in the output already, so
  // this road must not bring it a second time.
  const bool sharePaper = !job_.background.empty() && !isFirst;
  const bool printsPaper = std::ranges::count(white, tables_.out.noInk) < std::ssize(white);
  // A strip without ink can be skipped when it would add only paper that is there already, or
  // paper that takes no ink. A first road whose paper prints a tint must still run, or blank areas
  // would lose that tint.
  if (!HaveInk(in) && (sharePaper || !printsPaper)) return 0;

  const auto out = (isFirst ? printed_ : added_).First(job_.destinationInks);
  if (links_.spots[number]->Convert({.in = in, .inStep = 1, .out = out, .outStep = 1, .count = count_}) != 0)
    return -1;
  // Nothing lies beneath the first road, so there is nothing to hide or blend, and its output is
  // already in printed_.
  if (isFirst) return 0;
  if (hiding) hiding->Convert(in.data(), 1, hiding_.First(1).data(), 1, count_);
  for (int ink = 0; ink < job_.destinationInks; ++ink)
    if (sharePaper)
      PrintWithoutPaper(added_[ink], white[ink], (hiding ? hiding_ : nothing_)[0], printed_[ink], count_,
                        tables_.out);
    else
      tables_.outputs.Print(added_[ink], printed_[ink], count_, hiding ? hiding_[0] : nullptr);
  return 0;
}

// ---- inks over all others ----

void Strip::PrintOpaqueInks() {
  // Lays all opaque inks as one layer over the output. For each channel their solids are first
  // printed on each other in scratch_, in the order of the job, and PrintLayer then puts the
  // result over printed_. Unlike the links, this reaches the channels beyond the destination inks
  // too.
  const std::vector<Plane> inks = GetPlanesOf(job_.opaqueInks);
  // Strips without opaque ink keep printed_ as it is.
  if (!HaveInk(inks)) return;
  // Hiding is worked out once from all opaque inks together, then used for every channel.
  if (job_.opaqueHiding) job_.opaqueHiding->Convert(inks.data(), 1, hiding_.First(1).data(), 1, count_);
  const bool hasPaper = !job_.background.empty();
  // Coverage matters only for a known paper. It starts without ink and takes in one opaque ink
  // after the other, in input codes.
  if (hasPaper) {
    std::copy_n(blankInput_[0], count_, covered_[0]);
    for (const Plane ink : inks) AddInk(ink, covered_[0], count_, tables_.in);
  }
  for (int channel = 0; channel < job_.channels; ++channel) {
    std::copy_n(blankOutput_[0], count_, scratch_[0]);
    for (std::size_t i = 0; i < inks.size(); ++i)
      PrintSolid({inks[i], tables_.in, job_.opaqueInks[i].opacity, tables_.solids[i][channel]}, scratch_[0],
                 count_, tables_.out);
    // Without a background, coverage is blank and the paper is the no-ink code, so both stand for
    // nothing printed.
    PrintLayer({.layer = scratch_[0],
                .hiding = (job_.opaqueHiding ? hiding_ : nothing_)[0],
                .covered = (hasPaper ? covered_ : blankInput_)[0],
                .coveredCodes = tables_.in,
                .paper = hasPaper ? job_.background[channel] : blankOutput_[0][0]},
               printed_[channel], count_, tables_.out);
  }
}

// Extra inks print in their order, each into its own channels. One that hides first weakens the
// extra inks before it, but no other channels.
void Strip::PrintExtraInks() {
  for (std::size_t i = 0; i < job_.extraInks.size(); ++i) {
    const auto& [input, opacity, channels] = job_.extraInks[i];
    if (opacity > kTransparent) {
      Pass(&tables_.extraHiding[i], inputs_[input], 1, hiding_[0], 1, count_);
      for (const auto& before : std::span(job_.extraInks).first(i))
        for (const int channel : before.channels)
          tables_.outputs.Print(blankOutput_[0], printed_[channel], count_, hiding_[0]);
    }
    for (const int channel : channels) tables_.outputs.Print(InOutputCodes(input), printed_[channel], count_);
  }
}

// ---- planes ----

Plane Strip::InOutputCodes(int input) {
  // With equal codes the input itself is returned and nothing is copied. Otherwise the result lies
  // in scratch_, where the next call overwrites it, so it must be printed before that.
  if (tables_.in == tables_.out) return inputs_[input];
  Pass(&tables_.toOutput, inputs_[input], 1, scratch_[0], 1, count_);
  return scratch_[0];
}

// Gives one plane for each input of a link. Several inks on one input are printed over each other,
// no ink gives a blank plane, and a single one is passed on without a copy. Blended planes hold
// only until the next call.
std::vector<Plane> Strip::GetPlanes(const LinkInputs& inputs) {
  std::vector<Plane> planes;
  for (const auto& ink : inputs) {
    if (ink.size() > 1) {
      // The number of planes gathered so far is the number of the input at hand, so each blend
      // gets a plane of its own.
      std::uint8_t* const both = blended_[planes.size()];
      std::copy_n(inputs_[ink.front()], count_, both);
      for (const int other : std::span(ink).subspan(1)) tables_.inputs.Print(inputs_[other], both, count_);
      planes.push_back(both);
    } else {
      planes.push_back(ink.empty() ? blankInput_[0] : inputs_[ink.front()]);
    }
  }
  return planes;
}

template <class Inks>
std::vector<Plane> Strip::GetPlanesOf(const Inks& inks) {
  std::vector<Plane> planes;
  for (const auto& ink : inks) planes.push_back(inputs_[ink.input]);
  return planes;
}

// One sample that differs from the no-ink code is enough. The planes must be in input codes, since
// they are compared with blankInput_; an empty list has no ink.
bool Strip::HaveInk(const std::vector<Plane>& planes) const {
  return std::ranges::any_of(planes,
                             [&](Plane plane) { return std::memcmp(plane, blankInput_[0], count_) != 0; });
}

}  // namespace

// Returns 0, or -1 when a link gives no converter or a strip fails. In the second case strips that
// were finished before have already written to the planes of the caller.
int RunConversion(const Conversion& job, const LinkPixels& pixels) {
  const auto links = Links::Get(job, pixels.count);
  if (!links) return -1;
  const bool isLinkAlone = IsLinkAlone(job);
  std::optional<Tables> tables;
  if (!isLinkAlone) tables.emplace(job);

  const auto convert = [&](std::int32_t firstStrip, std::int32_t endStrip) {
    // The last strip is cut at the sample count: with 10000 samples the third strip ends there and
    // not at 12288.
    const std::size_t first = firstStrip * kStrip, end = std::min(endStrip * kStrip, pixels.count);
    if (isLinkAlone) return ConvertByLink(job, *links, pixels, first, end);
    // Each call makes its own Strip, so threads never share working planes. It needs room for no
    // more samples than the range has.
    Strip strip(job, *links, *tables, std::min(kStrip, end - first));
    for (std::size_t at = first; at < end; at += kStrip)
      if (strip.Convert(pixels, at, std::min(kStrip, end - at)) != 0) return -1;
    return 0;
  };
  // Rounds up, so that a rest gets a strip: (10000 + 4095) / 4096 gives 3, and no samples give 0.
  const auto strips = static_cast<std::int32_t>((pixels.count + kStrip - 1) / kStrip);
  if (TQor::ParallelFor(convert, strips, kThreshold) != 0) return -1;

  // Runs once after all strips have succeeded, over the whole output in place, so it may rely on
  // every sample being there.
  if (job.finish) {
    const std::vector<Plane> printed(pixels.out.begin(), pixels.out.end());
    job.finish({.in = printed,
                .inStep = pixels.outStep,
                .out = pixels.out,
                .outStep = pixels.outStep,
                .count = pixels.count});
  }
  return 0;
}
