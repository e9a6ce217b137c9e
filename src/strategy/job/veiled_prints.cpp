/*
 * Lays one print over another by mixing their bytes, then shifts the ink bytes so that partly
 * covered pixels get the colour that lies between both prints in light. Put gathers the colours of
 * such pixels, mixes the planes and adds the changes that FindChange works out for
 * RememberedChanges. A change travels as a byte around kNoChange, so that it can be negative.
 */
#include "strategy/job/veiled_prints.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "platform/colour/labspace.h"

namespace {

std::uint8_t ToByte(int amount) { return static_cast<std::uint8_t>(std::clamp(amount, 0, 255)); }

// The 127 rounds to the nearest byte: 200 over 0 at a share of 128 gives 25727 / 255 = 100. Shares
// of 0 and 255 return one print unchanged.
std::uint8_t Mix(int under, int over, int share) {
  return static_cast<std::uint8_t>((under * (255 - share) + over * share + 127) / 255);
}

}  // namespace

VeiledPrints::VeiledPrints(const std::shared_ptr<const LinkPipeline>& pipeline)
    : inks_(pipeline->GetProcesses().GetPar().destination->GetNrInks()),
      changes_(pipeline, 1 + 2 * inks_, inks_) {}

bool VeiledPrints::Put(std::span<const std::uint8_t* const> over, const std::uint8_t* shares,
                       std::span<std::uint8_t* const> under, std::size_t count) const {
  std::vector<std::size_t> pixels;
  std::vector<std::uint8_t> colours;
  for (std::size_t i = 0; i < count; ++i) {
    // Such a share leaves one print as it is, with no mix to correct. The other pixels must be
    // read here, before the loop below overwrites under.
    if (shares[i] == 0 || shares[i] == 255) continue;
    pixels.push_back(i);
    for (std::size_t ink = 0; ink < inks_; ++ink) colours.push_back(RememberedChanges::Round(under[ink][i]));
    for (std::size_t ink = 0; ink < inks_; ++ink) colours.push_back(RememberedChanges::Round(over[ink][i]));
    colours.push_back(shares[i]);  // of black under white, each step is seen
  }
  for (std::size_t channel = 0; channel < under.size(); ++channel)
    for (std::size_t i = 0; i < count; ++i)
      under[channel][i] = Mix(under[channel][i], over[channel][i], shares[i]);
  std::vector<std::uint8_t> changes(inks_ * pixels.size());
  const auto find = [this](LinkPress& press, const std::uint8_t* colour, std::span<std::uint8_t> change) {
    return FindChange(press, colour, change);
  };
  if (!changes_.Find(colours, changes, find)) return false;
  for (std::size_t i = 0; i < pixels.size(); ++i)
    for (std::size_t ink = 0; ink < inks_; ++ink) {
      std::uint8_t& amount = under[ink][pixels[i]];
      amount = ToByte(amount + changes[inks_ * i + ink] - RememberedChanges::kNoChange);
    }
  return true;
}

bool VeiledPrints::FindChange(LinkPress& press, const std::uint8_t* prints,
                              std::span<std::uint8_t> change) const {
  // Laid out as Put pushes them: the inks of the lower print, those of the upper one, then the
  // share.
  const std::uint8_t *const over = prints + inks_, share = prints[2 * inks_];
  LinkPress::Lab wanted, ofOver;
  if (!press.Print(prints, wanted) || !press.Print(over, ofOver)) return false;
  const TLabSpace onPaper(std::array{1.0, 1.0, 1.0});
  // Light adds up in XYZ, not in Lab, so the share is applied there.
  for (auto* const lab : {&wanted, &ofOver}) onPaper.LabToXYZ(*lab, *lab);
  for (std::size_t i = 0; i < wanted.size(); ++i) wanted[i] = std::lerp(wanted[i], ofOver[i], share / 255.0);
  onPaper.XYZToLab(wanted, wanted);
  std::vector<std::uint8_t> mixed(inks_);
  for (std::size_t ink = 0; ink < inks_; ++ink) mixed[ink] = Mix(prints[ink], over[ink], share);
  std::vector<std::uint8_t> printed = mixed;
  if (!press.Reach(wanted, printed.data(), {.ofEach = 1, .isOfAnyBlack = true, .addsProcessInks = true}))
    return false;
  // Told as a difference from the mix, since Put adds it to bytes that are already mixed.
  for (std::size_t ink = 0; ink < inks_; ++ink)
    change[ink] = ToByte(RememberedChanges::kNoChange + printed[ink] - mixed[ink]);
  return true;
}
