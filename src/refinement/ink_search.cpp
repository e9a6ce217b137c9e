#include "refinement/ink_search.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "colourdb/patch_grid.h"
#include "inkset/inksettable.h"
#include "platform/numeric/geometry.h"
#include "process/gamut_surface.h"
#include "process/tproc.h"
#include "refinement/correction_sections.h"
#include "separation/ink_refinement.h"

namespace {

// Smaller differences are lost in the noise of printing and measuring.
constexpr double kVisible = 0.5;
// So much is worth a leap to quite other inks, of which the measurements tell less.
constexpr double kFar = 2;

// The better one. Other inks have to gain something: colours beside this one, and jobs that lack them, do
// without.
void Choose(std::optional<InkSearch::Found>& best, std::optional<InkSearch::Found> other) {
  if (other && (!best || other->missed + other->lost < best->missed + best->lost - kVisible))
    best = std::move(other);
}

}  // namespace

InkSearch::InkSearch(TProc& process, RefinementRules rules, double cmykTolerance)
    : rules_(std::move(rules)), cmykTolerance_(cmykTolerance), black_(process.GetKInk()) {
  if (process.GetNrInks() <= 4) return;
  inkOrder_ = process.GetInkOrder();
  const TQor::InkSet set = process.GetInkSet(false);
  const std::vector<TQor::InkSetInk> inks = GetStandardInks(process);
  if (std::ssize(inks) == process.GetNrInks())
    for (const auto& places : GetExtraInkChannelSubstitutions(set))
      sections_.push_back(MakeKeys(set, inks, places));
}

bool InkSearch::Found::GainsNothing() const { return missed > kVisible && missed + lost > before - kVisible; }

InkSearch::Group InkSearch::MakeGroup(std::span<const int> codes, MayPrint which) const {
  const auto varies = [&](int ink) {
    return codes[ink] >= 0 && rules_.MayVary(ink) && (which == MayPrint::all || !rules_.IsExtraInk(ink));
  };
  Group group;
  for (int ink = 0; ink < std::ssize(codes); ++ink)
    if (ink != black_ && varies(ink)) group.inks.push_back(ink);
  group.hasBlack = black_ >= 0 && varies(black_);
  if (group.hasBlack) group.inks.push_back(black_);
  return group;
}

// Of up to four inks all vary. Of more those do that the process prints together with the given ones.
std::vector<InkSearch::Group> InkSearch::GetGroups(std::span<const double> device, MayPrint which) const {
  if (device.size() <= 4) return {MakeGroup(std::vector<int>(device.size()), which)};

  std::vector<Group> groups, others;
  for (const std::vector<int>& codes : inkOrder_) {
    Group group = MakeGroup(codes, which);
    if (group.inks.size() <= 4)
      (HasInks(codes, InkBytes(device)) ? groups : others).push_back(std::move(group));
  }
  // Profiles and hosts know builds of more inks than that: some stay as they are.
  return groups.empty() ? others : groups;
}

std::optional<InkSearch::Found> InkSearch::Find(const Colour& colour, std::span<const double> start) const {
  if (rules_.cmykPolicy == TQor::CmykPolicy::Off || colour.pair.UsesExtraInks(rules_))
    return FindOf(MayPrint::all, colour, start);
  auto ofFour = FindOf(MayPrint::cmyk, colour, start);
  const bool isEnough =
      rules_.cmykPolicy == TQor::CmykPolicy::Always || (ofFour && ofFour->missed <= cmykTolerance_);
  return isEnough ? ofFour : FindOf(MayPrint::all, colour, start);
}

// Some processes print three inks together, or all: where three don't help, four do. They may also be those
// that the colour had before it took another one.
std::optional<InkSearch::Found> InkSearch::FindOf(MayPrint which, const Colour& colour,
                                                  std::span<const double> start) const {
  std::optional<Found> best;
  for (const Group& group : GetGroups(start, which)) Choose(best, FindOf(group, colour, start));
  if (!best || !best->GainsNothing() || best->before < kFar) return best;
  const double before = best->before;
  for (const std::vector<int>& codes : sections_) {
    if (!HasInks(codes, InkBytes(start)) && !HasInks(codes, colour.pair.GetInput())) continue;
    std::vector<double> device(start.begin(), start.end());
    for (std::size_t ink = 0; ink < device.size(); ++ink)
      if (codes[ink] == TProcDataStructure::kAbsent) device[ink] = 1;
    Choose(best, FindOf(MakeGroup(codes, which), colour, device));
  }
  best->before = before;
  return best;
}

std::optional<InkSearch::Found> InkSearch::FindOf(const Group& group, const Colour& colour,
                                                  std::span<const double> start) {
  const auto now = colour.print(start);
  if (!now || group.inks.empty()) return std::nullopt;
  std::vector<double> begun, device(start.begin(), start.end());
  for (const int ink : group.inks) begun.push_back(start[ink]);
  const auto put = [&](std::span<const double> ofGroup) {
    for (std::size_t i = 0; i < group.inks.size(); ++i) device[group.inks[i]] = ofGroup[i];
  };
  const auto print = [&](std::span<const double> tried, std::span<double> labs) {
    for (std::size_t i = 0; i < labs.size() / 3; ++i) {
      put(tried.subspan(i * begun.size(), begun.size()));
      const auto lab = colour.print(device);
      if (!lab) return false;
      std::ranges::copy(*lab, &labs[3 * i]);
    }
    return true;
  };
  const auto search = [&](std::vector<double> values, std::optional<double> black) -> std::optional<Found> {
    const double missed = RefineInksFromAfar(print, colour.aim, values, black);
    if (!std::isfinite(missed)) return std::nullopt;
    put(values);
    Found found{.device = device, .missed = missed, .before = Distance(colour.aim, *now)};
    std::ranges::transform(device, start, device.begin(),
                           [](double next, double before) { return std::midpoint(next, before); });
    const auto halfway = colour.print(device);
    if (!halfway) return std::nullopt;
    found.lost = std::max(Distance(colour.aim, *halfway) - std::max(missed, found.before), 0.0);
    device.assign(start.begin(), start.end());
    return found;
  };
  auto found = search(begun, group.hasBlack ? std::optional(begun.back()) : std::nullopt);
  if (found && found->GainsNothing() && group.hasBlack) Choose(found, search(begun, {}));
  // The way from here may lead uphill.
  if (found && found->GainsNothing() && found->before > kFar)
    Choose(found, search(std::vector(begun.size(), 0.5), {}));
  return found;
}
