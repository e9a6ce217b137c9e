/*
 * Finds inks for Labs by searching samples that the destination process itself has converted. Make
 * lays out cubes of ink amounts, converts them all, gives each cube its Labs and, for some
 * intents, works out a black point compensation. FromLab then takes the colours in small batches,
 * on several threads where the process allows it: it compensates them, searches the cubes, prints
 * what was found and searches again to make up for the miss. The parts are only read once Make is
 * done, so threads share them without a lock.
 */
#include "devicelink/unified/unified_separator.h"

#include <algorithm>
#include <atomic>
#include <limits>
#include <optional>

#include "devicelink/black/tblackpointcompensation.h"
#include "devicelink/unified/ink_cloud.h"
#include "inkset/inksettable.h"
#include "library/tconfig.h"
#include "library/tlibrary.h"
#include "platform/parallel/parallel_for.h"
#include "platform/text/messages.h"

using TQor::InkSetInk;

namespace {

// For a look at what can be printed: such colours become solids of all inks.
enum class Marked { None = 0, Unprintable = 1, Printable = 2 };

std::optional<InksOfCloud> FindInksOfCloud(const TProcLinkPar& par) {
  constexpr int kMostInks = 7;
  TProc& proc = *par.destination;
  if (proc.GetNrInks() > kMostInks) return std::nullopt;
  const auto inks = GetInkSetInks(*proc.GetLibrary(), proc.GetInkInfo(), false);
  const auto find = [&](InkSetInk ink) {
    const auto found = std::ranges::find(inks, ink);
    return found == inks.end() ? -1 : static_cast<int>(found - inks.begin());
  };
  // Red, green and blue count as absent when the mask leaves them out, while cyan, magenta, yellow
  // and black are found whatever the mask says. A channel past the end of the mask counts as used.
  const auto findExtra = [&](InkSetInk ink) {
    const int channel = find(ink);
    const bool isLeftOut = channel >= 0 && channel < std::ssize(par.inkMask) && !par.inkMask[channel];
    return isLeftOut ? -1 : channel;
  };
  // The limit is a sum in which a solid counts as 1: a coverage of 320 percent becomes 3.2.
  // Without a positive coverage the sum may reach the number of inks.
  const InksOfCloud found{.cyan = find(InkSetInk::Cyan),
                          .magenta = find(InkSetInk::Magenta),
                          .yellow = find(InkSetInk::Yellow),
                          .black = find(InkSetInk::Black),
                          .red = findExtra(InkSetInk::Red),
                          .green = findExtra(InkSetInk::Green),
                          .blue = findExtra(InkSetInk::Blue),
                          .count = proc.GetNrInks(),
                          .mostInk = par.maxCoverage > 0 ? par.maxCoverage / 100.0 : proc.GetNrInks()};
  const bool hasAll = std::min({found.cyan, found.magenta, found.yellow, found.black}) >= 0;
  // A process that names a black channel must mean the ink found here. A negative number names
  // none and is accepted.
  const bool isBlackThere = proc.GetKInk() < 0 || proc.GetKInk() == found.black;
  return hasAll && isBlackThere ? std::optional(found) : std::nullopt;
}

std::vector<InkCube> MakeCubes(const TProcLinkPar& par, const InksOfCloud& inks,
                               TProcLinkUnifiedSeparator::Mode mode) {
  constexpr B2ABlackSettings kNoBlack{
      .start = 1e3, .end = 2e3, .maximumBlack = false, .multiComponentTransitionStart = 0};
  // The mask decides before the mode: with CMY alone, Shells gets a grid as well.
  if (par.destination->IsCMYMask(par.inkMask)) return MakeInkGrid(inks, kNoBlack);
  if (mode == TProcLinkUnifiedSeparator::Mode::Shells) return MakeInkShells(inks);
  return MakeInkGrid(inks, par.blackSettings);
}

// The inks at the nearest place of all cubes, and how far its colour is. Nothing for what is no colour.
std::optional<double> FindInks(std::span<const InkCube> cubes, ColorIn lab, std::span<double> device) {
  constexpr double kInside = 0.001, kAnywhere = std::numeric_limits<double>::infinity();
  std::array<double, 3> place, best;
  const InkCube* nearest = nullptr;
  double distance = kAnywhere;
  // Whether a cube holds a colour is told at once, and only then how far it is.
  for (const double limit : {kInside, kAnywhere})
    for (const InkCube& cube : cubes) {
      // This leaves only the inner loop, but the second round then ends at its first cube, too.
      if (distance == 0) break;
      // A later cube is searched within the best distance so far: after one at 4.2 the limit is
      // 4.2, no longer infinity.
      const auto found = cube.Find(lab, std::min(limit, distance), place);
      if (!found) continue;
      distance = *found;
      nearest = &cube;
      best = place;
    }
  if (!nearest) return std::nullopt;
  nearest->GetDevice(best, device);
  return distance;
}

}  // namespace

// Make fills this in steps, since cubes can be searched only after they have taken their Labs.
// Without a compensation, Labs are searched as they are asked.
struct TProcLinkUnifiedSeparator::Parts {
  TProcLinkPar par;
  std::vector<InkCube> cubes;
  Marked marked;
  std::vector<std::array<double, 3>> labs{};
  std::optional<TBlackPointCompensation> compensation{};

  int Print(std::span<const double> devices, std::span<double> printed) const {
    return par.destination->ToLab(devices, printed, par.ToXYZ(par.intent));
  }
  int FindInksOf(std::span<const double> lab, std::span<double> device) const;
  int CompensateBlackPoint();
};

// Between its samples the process prints other colours than the cubes know. What a first try misses by is
// added to the aim of the second.
int TProcLinkUnifiedSeparator::Parts::FindInksOf(std::span<const double> lab,
                                                 std::span<double> device) const {
  const std::size_t inks = par.destination->GetNrInks(), count = lab.size() / 3;
  const auto deviceOf = [&](std::size_t colour) { return device.subspan(colour * inks, inks); };
  std::vector<double> distances(count), printed(lab.size());
  for (std::size_t i = 0; i < count; ++i) {
    const auto distance = FindInks(cubes, lab.subspan(3 * i).first<3>(), deviceOf(i));
    if (!distance) return -1;
    distances[i] = *distance;
  }
  if (Print(device, printed) != 0) return -1;
  for (std::size_t i = 0; i < count; ++i) {
    // Only colours that a cube holds get a second try. The others miss because the inks do not
    // reach them, and an aim moved further out would not help.
    if (distances[i] > 0) continue;
    std::array<double, 3> aim;
    // The aim moves by the miss, the other way: asked for L 50 and printed as 51.5, a colour is
    // searched at 48.5.
    for (std::size_t k = 0; k < aim.size(); ++k) aim[k] = 2 * lab[3 * i + k] - printed[3 * i + k];
    // FindInks writes the device values only when it has found a place, so a search without a
    // result leaves those of the first try.
    FindInks(cubes, aim, deviceOf(i));
  }

  constexpr double kBeyond = 0.5;
  // The distance is that of the first try. At 0.7 a colour is filled when unprintable ones are
  // marked, at 0.3 when printable ones are. Zero is a solid in device values.
  for (std::size_t i = 0; i < count && marked != Marked::None; ++i)
    if (marked == (distances[i] > kBeyond ? Marked::Unprintable : Marked::Printable))
      std::ranges::fill(deviceOf(i), 0.0);
  return 0;
}

// The array starts as Lab 0, 0, 0, which is the colour searched for, and Print then overwrites it
// with the darkest colour the inks give. The cubes need their Labs before this.
int TProcLinkUnifiedSeparator::Parts::CompensateBlackPoint() {
  std::vector<double> device(par.destination->GetNrInks());
  std::array<double, 3> printed{};
  const auto ofSource = FindDarkestOfSource(par, par.GetIntentInUse());
  if (!ofSource || FindInksOf(printed, device) != 0 || Print(device, printed) != 0) return -1;
  compensation.emplace(*ofSource, printed[0]);
  // What is printed there belongs to other colours now.
  const TBlackPointCompensation reverse(printed[0], *ofSource);
  // If the darkest L is 4 in the source and 10 in print, an asked 4 is searched at 10, and a
  // sample printed at 10 is listed as 4. The cubes keep the printed Labs.
  for (auto& lab : labs) reverse.Apply(lab);
  return 0;
}

TProcLinkUnifiedSeparator::TProcLinkUnifiedSeparator(std::unique_ptr<const Parts> parts)
    : parts_(std::move(parts)) {}
// Defined here because the unique_ptr needs the complete Parts to delete it.
TProcLinkUnifiedSeparator::~TProcLinkUnifiedSeparator() = default;

std::unique_ptr<const TProcLinkUnifiedSeparator> TProcLinkUnifiedSeparator::Make(const TProcLinkPar& par,
                                                                                 Mode mode) {
  const auto inks = FindInksOfCloud(par);
  if (!inks) {
    error_mess_fl("TProcLinkUnifiedSeparator::Make : Cannot separate for the inks of " +
                  par.destination->GetName());
    return nullptr;
  }
  auto parts = std::make_unique<Parts>(Parts{
      par, MakeCubes(par, *inks, mode), Marked{GetSetting(*par.GetLibrary(), Settings::kVisualizeGamut)}});
  std::vector<double> devices;
  // The samples of all cubes go into one conversion. TakeLabs below walks the cubes in the same
  // order, each taking its share from the front, so neither loop may change alone.
  for (const InkCube& cube : parts->cubes)
    devices.insert(devices.end(), cube.GetDevices().begin(), cube.GetDevices().end());
  parts->labs.resize(devices.size() / inks->count);
  std::vector<double> labs(3 * parts->labs.size());
  if (parts->Print(devices, labs) != 0) {
    error_mess_fl("TProcLinkUnifiedSeparator::Make : Cannot convert colours of " +
                  par.destination->GetName());
    return nullptr;
  }
  std::span<const double> rest(labs);
  for (InkCube& cube : parts->cubes) rest = cube.TakeLabs(rest);
  for (std::size_t i = 0; i < labs.size(); ++i) parts->labs[i / 3][i % 3] = labs[i];
  if (IsAppearanceMatch(par.intent) && par.UsesBlackPointCompensation() && parts->CompensateBlackPoint() != 0)
    return nullptr;
  return std::unique_ptr<const TProcLinkUnifiedSeparator>(new TProcLinkUnifiedSeparator(std::move(parts)));
}

const std::vector<std::array<double, 3>>& TProcLinkUnifiedSeparator::GetLabs() const { return parts_->labs; }

int TProcLinkUnifiedSeparator::FromLab(std::span<const double> lab, std::span<double> device,
                                       const TProc::Cancel& cancel) const {
  constexpr int kTogether = 64, kThreshold = 100;
  const std::size_t inks = parts_->par.destination->GetNrInks();
  std::atomic<bool> stop = false;
  std::atomic<int> done = 0;
  // Converts one range of colours, in batches: 150 colours go as 64, 64 and 22. A stop is noticed
  // between batches only, so a batch that has begun is finished, and the result is still 0.
  const auto convert = [&](int first, int end) {
    std::array<double, 3 * kTogether> asked;
    for (; first < end && !stop; first += kTogether) {
      const int count = std::min(end - first, kTogether);
      const auto colours = std::span(asked).first(3 * count);
      // The colours are copied because compensation changes them in place and the caller's Labs
      // are constant.
      std::ranges::copy(lab.subspan(3 * first, 3 * count), colours.begin());
      if (parts_->compensation)
        for (int i = 0; i < count; ++i) parts_->compensation->Apply(colours.subspan(3 * i).first<3>());
      if (parts_->FindInksOf(colours, device.subspan(inks * first, inks * count)) != 0) return -1;
      done += count;
    }
    return 0;
  };
  const auto ask = [&] {
    if (!stop) stop = cancel(done);
  };
  const int count = static_cast<int>(lab.size() / 3);
  // A process that does not support parallel conversion gets all colours as one range on the
  // calling thread.
  return parts_->par.destination->SupportsParallelConversion()
             ? TQor::ParallelFor(convert, count, kThreshold, cancel ? std::function<void()>(ask) : nullptr)
             : convert(0, count);
}
