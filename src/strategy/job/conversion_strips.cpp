/*
 * Converts the planes of a job into the inks of its output, strip by strip and on several threads.
 * ConvertInks takes a short way where one link makes the whole output and can read the input as it
 * lies; otherwise a Strip takes samples through input curves and knock-outs, links, opaque inks
 * and extra inks. Both ways end in WriteOutput, which applies output curves, the refinement for
 * the press and the ink limit, in this order. Threads share one constant Run, while buffers belong
 * to the Strip of one range.
 */
#include <algorithm>
#include <chrono>
#include <functional>
#include <memory>
#include <span>

#include "devicelink/table/ink_pairs.h"
#include "platform/numeric/bytes.h"
#include "platform/parallel/parallel_for.h"
#include "strategy/job/conversion_limit.h"
#include "strategy/job/conversion_strips.h"
#include "strategy/job/host_page.h"
#include "strategy/job/ink_layers.h"
#include "strategy/job/solid_inks.h"

namespace {

// Where samples take long, only so few come between two questions whether to go on.
constexpr std::size_t kShortStrip = 256;
constexpr std::chrono::milliseconds kLong(1);
// Fewer strips than these are not worth waking other threads.
constexpr int kThreshold = 8;

using Converter = std::shared_ptr<const LinkConverter>;
using LinkInputs = Conversion::LinkInputs;

// Steps are in bytes from one sample to the next, so planes and interleaved samples go the same
// way. A null curve leaves the bytes unchanged.
void Copy(Plane in, std::ptrdiff_t inStep, std::uint8_t* out, std::ptrdiff_t outStep, std::size_t count,
          const ByteTable* curve) {
  if (curve)
    LookUpBytes(in, inStep, out, outStep, count, curve->data());
  else if (inStep == 1 && outStep == 1)
    std::copy_n(in, count, out);
  else
    for (std::size_t i = 0; i < count; ++i, in += inStep, out += outStep) *out = *in;
}

// For each plane its curve, or null where bytes stay as they are.
std::vector<const ByteTable*> FindCurves(const std::vector<ByteTable>& tables, int planes) {
  static const ByteTable same = MakeByteTable({});
  // Planes beyond the end of tables keep null and so count as unchanged. There must not be more
  // tables than planes. The pointers lead into tables, which has to outlive them.
  std::vector<const ByteTable*> curves(planes);
  for (std::size_t i = 0; i < tables.size(); ++i)
    if (tables[i] != same) curves[i] = &tables[i];
  return curves;
}

// Prints planes over each other: what both leave free of the ground is multiplied.
class Overprint {
 public:
  Overprint() {
    for (int byte = 0; byte < 256; ++byte) free_[byte] = static_cast<std::uint8_t>(255 - byte);
  }

  // The result replaces what was in printed. Two inks of 128 leave 127 each, together about 127 *
  // 127 / 255 = 63, so about 192 is printed; an ink of 0 changes nothing.
  void Print(Plane ink, std::uint8_t* printed, std::size_t count, Plane hiding = nullptr) const {
    BlendMul(ink, 1, printed, 1, hiding, count, free_, free_);
  }

 private:
  std::uint8_t free_[256];  // what an ink leaves, and the other way round
};

// How much an ink hides, for each of its bytes.
ByteTable MakeHiding(double opacity) {
  ByteTable hiding;
  // Fractions are cut off: a full ink of 255 with opacity 0.5 hides 127. The opacity has to lie
  // between 0 and 1, or the product doesn't fit a byte.
  for (std::size_t amount = 0; amount < hiding.size(); ++amount)
    hiding[amount] = static_cast<std::uint8_t>(static_cast<double>(amount) * opacity);
  return hiding;
}

// What all strips of a call share.
struct Run {
  // Keeps references to both arguments and pointers to the curves of the job, so they must live as
  // long as the run.
  Run(const Conversion& job, const std::stop_token& end);

  const Conversion& job;
  const std::stop_token& end;
  const std::vector<const ByteTable*> inputCurves, outputCurves;
  const Overprint overprint{};
  const SolidInks solids;
  std::vector<ByteTable> extraHiding{};  // how much each extra ink hides
};

Run::Run(const Conversion& job, const std::stop_token& end)
    : job(job),
      end(end),
      inputCurves(FindCurves(job.inputCurves, job.inputs)),
      outputCurves(FindCurves(job.outputCurves, job.channels)),
      solids(job.opaqueInks) {
  for (const auto& ink : job.extraInks) extraHiding.push_back(MakeHiding(ink.opacity));
}

// Converts inks of the destination in place.
int Refine(const Converter& refinement, const LinkPixels& printed) {
  if (!refinement) return 0;
  const std::vector<Plane> in(printed.out.begin(), printed.out.end());
  return refinement->Convert({.in = in,
                              .inStep = printed.outStep,
                              .out = printed.out,
                              .outStep = printed.outStep,
                              .count = printed.count});
}

// ---- the last steps ----

int RefineForPress(const Conversion& job, const LinkPixels& output) {
  if (!job.press) return 0;
  const auto& [refinement, barred] = *job.press;
  const auto inks = output.out.first(job.destinationInks);
  const std::vector<Plane> in(inks.begin(), inks.end());
  std::vector<std::uint8_t*> out(inks.begin(), inks.end());
  // A barred ink is still read by the refinement, but gets no plane to write to and keeps its
  // amount.
  for (const int ink : barred) out[ink] = nullptr;
  const LinkPixels pixels{in, output.outStep, out, output.outStep, output.count};
  const bool isStrip = output.count <= kStrip;
  return isStrip ? refinement->Convert(pixels) : ConvertPixels(*refinement, pixels);
}

// Into the planes of the caller, where what was printed may lie already.
int WriteOutput(const Run& run, std::span<std::uint8_t* const> printed, std::ptrdiff_t step, Plane keptBlack,
                const LinkPixels& output) {
  for (int channel = 0; channel < run.job.channels; ++channel) {
    std::uint8_t* const out = output.out[channel];
    // Without a curve, bytes that were made in place need no copy. Where both planes are the same,
    // step and outStep are the same, too.
    if (const ByteTable* const curve = run.outputCurves[channel]; curve || printed[channel] != out)
      Copy(printed[channel], step, out, output.outStep, output.count, curve);
  }
  if (RefineForPress(run.job, output) != 0) return -1;
  if (run.job.limit) LimitInks(run.job, keptBlack, output);
  return 0;
}

// ---- process inks alone ----

// Whether the process link makes the whole output, so that it can write where the caller wants that.
bool IsOneLink(const Conversion& job) {
  // Anything else that prints, or a channel beyond the inks of the destination, needs the stages
  // of Strip.
  return job.process && job.directInks.empty() && !job.spots && job.opaqueInks.empty() &&
         job.extraInks.empty() && job.channels == job.destinationInks;
}

// Whether it can read there, too.
bool TakesInputs(const Run& run) {
  // Each ink of the link must come from exactly one input without a curve, as blending, curves and
  // knock-outs need planes of their own. Ask this only of a job that has a process link.
  return run.job.knockOuts.empty() && std::ranges::all_of(run.job.process->inputs, [&](const auto& ink) {
           return ink.size() == 1 && !run.inputCurves[ink.front()];
         });
}

// From the inks of the link to the whole output.
int ConvertByLink(const Run& run, const LinkPixels& pixels) {
  if (run.job.process->converter->Convert(pixels) != 0) return -1;
  std::vector<std::uint8_t> black;
  // The black is set aside before the refinements, which change the same planes in place. Without
  // such a limit the vector stays empty.
  if (LimitsBlack(run.job)) {
    black.resize(pixels.count);
    Copy(pixels.out[run.job.limit->black], pixels.outStep, black.data(), 1, pixels.count, nullptr);
  }
  if (Refine(run.job.process->refinement, pixels) != 0 || Refine(run.job.outputRefinement, pixels) != 0)
    return -1;
  return WriteOutput(run, pixels.out, pixels.outStep, black.data(), pixels);
}

// ---- all other jobs ----

// Takes samples through all stages, on one thread.
class Strip {
 public:
  // When the planes of the caller are written: last, where they may be those that are read.
  enum class Writes { last, atOnce };
  // The buffers hold mostSamples samples, so no later call of Convert may bring more.
  Strip(const Run& run, Writes writes, std::size_t mostSamples);

  int Convert(const LinkPixels& pixels);

 private:
  void ReadInputs(const LinkPixels& pixels);
  // Samples that nothing changes are read where they lie.
  void TakeOver(int input, std::ptrdiff_t step, const ByteTable* curve);
  // Whether it prints on nothing else.
  bool IsProcessFirst() const { return job_.process && job_.directInks.empty(); }
  // Into the inks of the destination.
  int PrintProcess();
  int PrintAllLinks();
  int PrintSpots();
  void PrintOpaqueInks();
  void PrintExtraInks();
  // Of what the process link printed, as much as the inks that came over it allow. Null for none.
  Plane GetKeptBlack();

  // The inks of the destination.
  LinkPixels Into(std::span<std::uint8_t* const> printed, std::span<const Plane> in = {}) const {
    return {.in = in,
            .inStep = 1,
            .out = printed.first(job_.destinationInks),
            .outStep = 1,
            .count = count_,
            .end = &run_.end};
  }
  std::vector<Plane> GetPlanes(const LinkInputs& inputs);

  const Run& run_;
  const Conversion& job_;
  // Decides whether ownPrinted_ has planes: with atOnce it has none, and printed_ points into the
  // output.
  const Writes writes_;

  std::size_t count_ = 0;
  std::vector<Plane> inputs_;
  // Set anew by each Convert that doesn't end in ConvertByLink.
  std::vector<std::uint8_t*> printed_;  // where the output is made
  Planes ownInputs_, blended_, ownPrinted_, added_;
  Planes blank_;  // without ink
  // Opaque inks, extra inks and the kept black use it one after the other; nothing in it lasts
  // beyond the method that filled it.
  Planes scratch_;
  Planes blackOfLink_;
};

// Process and spot link share the planes for blended inks, so there must be enough for the one
// with more inks.
std::size_t CountLinkInputs(const Conversion& job) {
  std::size_t most = job.process ? job.process->inputs.size() : 0;
  return job.spots ? std::max(most, job.spots->inputs.size()) : most;
}

Strip::Strip(const Run& run, Writes writes, std::size_t most)
    : run_(run),
      job_(run.job),
      writes_(writes),
      inputs_(job_.inputs),
      printed_(job_.channels),
      ownInputs_(job_.inputs, most),
      blended_(CountLinkInputs(job_), most),
      ownPrinted_(writes == Writes::last ? job_.channels : 0, most),
      added_(job_.destinationInks, most),
      blank_(1, most, 0),
      scratch_(1, most),
      blackOfLink_(job_.process && LimitsBlack(job_) ? 1 : 0, most) {}

int Strip::Convert(const LinkPixels& pixels) {
  count_ = pixels.count;
  ReadInputs(pixels);
  if (IsOneLink(job_)) {
    // Inputs were read, curved and knocked out by now, so the link can write straight into the
    // output.
    const std::vector<Plane> inks = GetPlanes(job_.process->inputs);
    return ConvertByLink(run_, {.in = inks,
                                .inStep = 1,
                                .out = pixels.out,
                                .outStep = pixels.outStep,
                                .count = count_,
                                .end = &run_.end});
  }

  for (int channel = 0; channel < job_.channels; ++channel) {
    printed_[channel] = writes_ == Writes::last ? ownPrinted_[channel] : pixels.out[channel];
    // Channels past the inks of the destination start empty here, since no link writes them. The
    // others are filled by PrintProcess.
    if (channel >= job_.destinationInks) std::copy_n(blank_[0], count_, printed_[channel]);
  }
  if (PrintAllLinks() != 0) return -1;
  PrintOpaqueInks();
  PrintExtraInks();
  const Plane keptBlack = GetKeptBlack();
  return WriteOutput(run_, printed_, 1, keptBlack, pixels);
}

void Strip::ReadInputs(const LinkPixels& pixels) {
  for (int input = 0; input < job_.inputs; ++input) {
    const ByteTable* const curve = run_.inputCurves[input];
    inputs_[input] = pixels.in[input];
    // After this, each plane in inputs_ has step 1, which the later stages count on.
    if (curve || pixels.inStep != 1) TakeOver(input, pixels.inStep, curve);
  }
  for (const auto& [by, strength, targets] : job_.knockOuts)
    for (const int target : targets) {
      // The target gets a plane of its own before it is changed, so that the input of the caller
      // stays whole. Knock-outs work in the order of the list: an input that has lost ink to an
      // earlier one knocks out with what is left of it.
      if (inputs_[target] != ownInputs_[target]) TakeOver(target, 1, nullptr);
      KnockOut(inputs_[by], strength, ownInputs_[target], count_);
    }
}

void Strip::TakeOver(int input, std::ptrdiff_t step, const ByteTable* curve) {
  Copy(inputs_[input], step, ownInputs_[input], 1, count_, curve);
  inputs_[input] = ownInputs_[input];
}

// ---- links, and what goes past them into the inks of the destination ----

int Strip::PrintAllLinks() {
  if (PrintProcess() != 0 || (job_.spots && PrintSpots() != 0)) return -1;
  return Refine(job_.outputRefinement, Into(printed_));
}

// If the link comes first, it writes straight into printed_, and no plane has to be emptied. With
// direct inks the planes start blank, take those inks, and then get the result of the link from
// added_ printed over them. Without a process link only the blank planes and the direct inks
// remain.
int Strip::PrintProcess() {
  for (int ink = 0; ink < job_.destinationInks && !IsProcessFirst(); ++ink)
    std::copy_n(blank_[0], count_, printed_[ink]);
  for (const auto& [input, channel] : job_.directInks)
    run_.overprint.Print(inputs_[input], printed_[channel], count_);
  if (job_.process) {
    const LinkPixels ofProcess = Into(IsProcessFirst() ? printed_ : added_.All());
    const std::vector<Plane> inks = GetPlanes(job_.process->inputs);
    if (job_.process->converter->Convert(Into(ofProcess.out, inks)) != 0) return -1;
    // Taken before the refinement changes it in place; GetKeptBlack lowers this copy later.
    if (LimitsBlack(job_)) std::copy_n(ofProcess.out[job_.limit->black], count_, blackOfLink_[0]);
    if (Refine(job_.process->refinement, ofProcess) != 0) return -1;
    for (int ink = 0; ink < job_.destinationInks && !IsProcessFirst(); ++ink)
      run_.overprint.Print(added_[ink], printed_[ink], count_);
  }
  return 0;
}

int Strip::PrintSpots() {
  const Conversion::SpotRoad& road = *job_.spots;
  const std::vector<Plane> inks = GetPlanes(road.inputs);
  const bool hasInk = std::ranges::any_of(inks, [&](Plane ink) { return HasInk(ink, count_); });
  // Most of the work is saved where no spot ink lies, but a link that prints something for bare
  // paper has to run there as well.
  if (!hasInk && !road.printsPaper) return 0;
  // The process result in added_ is printed already, so its planes can be used again.
  if (road.converter->Convert(Into(added_.All(), inks)) != 0) return -1;
  for (int ink = 0; ink < job_.destinationInks; ++ink)
    run_.overprint.Print(added_[ink], printed_[ink], count_);
  return 0;
}

// ---- inks over all others ----

void Strip::PrintOpaqueInks() {
  std::vector<Plane> inks;
  for (const auto& ink : job_.opaqueInks) inks.push_back(inputs_[ink.input]);
  // One scratch plane is enough, as a channel is printed before the next one is made.
  for (int channel = 0; channel < job_.channels; ++channel)
    if (run_.solids.Print(inks, count_, channel, scratch_[0]))
      run_.overprint.Print(scratch_[0], printed_[channel], count_);
}

// The list is in the order of printing. An ink above kTransparent first takes away from the
// channels of the extra inks before it, and then prints on its own. The first one has none before
// it, so it hides nothing.
void Strip::PrintExtraInks() {
  for (std::size_t i = 0; i < job_.extraInks.size(); ++i) {
    const auto& [input, opacity, channels] = job_.extraInks[i];
    if (opacity > kTransparent) {
      Copy(inputs_[input], 1, scratch_[0], 1, count_, &run_.extraHiding[i]);
      for (const auto& before : std::span(job_.extraInks).first(i))
        for (const int channel : before.channels)
          run_.overprint.Print(blank_[0], printed_[channel], count_, scratch_[0]);
    }
    for (const int channel : channels) run_.overprint.Print(inputs_[input], printed_[channel], count_);
  }
}

// Adds up the inks that lie over the link and looks up how much black may stay under that sum. If
// the table gives 100 for a sum of 200, a black of 180 becomes 100, while one of 60 stays.
Plane Strip::GetKeptBlack() {
  if (!job_.process || !LimitsBlack(job_)) return nullptr;
  std::copy_n(blank_[0], count_, scratch_[0]);
  for (const int input : job_.limit->inksOverLink) AddInk(inputs_[input], scratch_[0], count_);
  std::uint8_t* const black = blackOfLink_[0];
  for (std::size_t i = 0; i < count_; ++i)
    black[i] = std::min(black[i], job_.limit->mostBlackUnder[scratch_[0][i]]);
  return black;
}

// ---- planes ----

std::vector<Plane> Strip::GetPlanes(const LinkInputs& inputs) {
  // An ink without inputs reads the blank plane, one with a single input reads that directly, and
  // several are printed over each other. The blended planes last until the next call, so a link
  // must have run before the planes of another are asked for.
  std::vector<Plane> planes;
  for (const auto& ink : inputs) {
    if (ink.size() > 1) {
      std::uint8_t* const both = blended_[planes.size()];
      std::copy_n(inputs_[ink.front()], count_, both);
      for (const int other : std::span(ink).subspan(1)) run_.overprint.Print(inputs_[other], both, count_);
      planes.push_back(both);
    } else {
      planes.push_back(ink.empty() ? blank_[0] : inputs_[ink.front()]);
    }
  }
  return planes;
}

// ---- all strips ----

template <class Convert>
int OnAllCores(std::size_t samples, const Convert& convert) {
  // Rounded up: one sample more than two strips makes three, and the last one ends at samples.
  const auto strips = static_cast<std::int32_t>((samples + kStrip - 1) / kStrip);
  return TQor::ParallelFor(
      [&](std::int32_t first, std::int32_t end) {
        return convert(first * kStrip, std::min(end * kStrip, samples));
      },
      strips, kThreshold);
}

// Calls convert(pixels) for one strip after the other, until one fails or the job ends.
template <class Convert>
int InStrips(const Run& run, const LinkPixels& pixels, std::size_t first, std::size_t end,
             const Convert& convert) {
  using Clock = std::chrono::steady_clock;
  const auto start = Clock::now();
  HostPage page(pixels, run.job.encoding, std::min(kStrip, end - first));
  for (std::size_t most = kShortStrip, count; first < end; first += count) {
    count = std::min(most, end - first);
    // A request to stop gives the same -1 as a failure. Strips that are finished by then stay
    // written.
    if (run.end.stop_requested() || convert(page.Read(first, first + count)) != 0) return -1;
    page.Finish();
    // The time runs from the start of the range, so a fast first strip of 256 samples is followed
    // by full ones, while a slow one keeps the rest short and quick to stop.
    if (most < kStrip && Clock::now() - start < kLong) most = kStrip;
  }
  return 0;
}

// The planes are put in the order of the link's inks, which may differ from that of the job's
// inputs. pixels is a copy, so the caller's own stays as it was.
int ConvertAllByLink(const Run& run, LinkPixels pixels) {
  std::vector<Plane> inks;
  for (const auto& ink : run.job.process->inputs) inks.push_back(pixels.in[ink.front()]);
  pixels.in = inks;
  pixels.end = &run.end;
  return OnAllCores(pixels.count, [&](std::size_t first, std::size_t end) {
    return InStrips(run, pixels, first, end,
                    [&](const LinkPixels& strip) { return ConvertByLink(run, strip); });
  });
}

// Whether output planes share bytes with others that are read.
bool Overlap(const LinkPixels& pixels) {
  const auto size = static_cast<std::ptrdiff_t>(pixels.count);
  // Output that nobody wants has no plane.
  const auto liesIn = [](const std::uint8_t* byte, const std::uint8_t* plane, std::ptrdiff_t bytes) {
    // The function objects give an order even for pointers into different arrays, which the plain
    // operators don't promise.
    return plane && std::less_equal()(plane, byte) && std::less()(byte, plane + bytes);
  };
  return std::ranges::any_of(pixels.out, [&](const std::uint8_t* out) {
    return std::ranges::any_of(pixels.in, [&](Plane in) {
      // Two ranges meet if one begins within the other, so both ways are asked. Input spans its
      // step: 100 samples with a step of 4 count as 400 bytes. Output counts as one byte a sample.
      return liesIn(in, out, size) || liesIn(out, in, size * std::max<std::ptrdiff_t>(1, pixels.inStep));
    });
  });
}

int ConvertAll(const Run& run, const LinkPixels& pixels) {
  // Overlap comes last, because it relies on an output step of 1 and an input step that isn't
  // negative. If one of the three fails, the output is made in planes of the strip and copied at
  // the end.
  const auto writes = pixels.outStep == 1 && pixels.inStep >= 0 && !Overlap(pixels) ? Strip::Writes::atOnce
                                                                                    : Strip::Writes::last;
  return OnAllCores(pixels.count, [&](std::size_t first, std::size_t end) {
    // Made for each range, because its buffers can't be shared between threads.
    Strip strip(run, writes, std::min(kStrip, end - first));
    return InStrips(run, pixels, first, end, [&](const LinkPixels& part) { return strip.Convert(part); });
  });
}

}  // namespace

int ConvertInks(const Conversion& job, const LinkPixels& pixels, const std::stop_token& end) {
  const Run run(job, end);
  // The order of the questions matters: TakesInputs reads the process link, which IsOneLink has
  // found to be there.
  return IsOneLink(job) && TakesInputs(run) ? ConvertAllByLink(run, pixels) : ConvertAll(run, pixels);
}
