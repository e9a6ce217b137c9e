/*
 * Asks a link what it prints for a source colour, and moves mixed inks towards that. Correct
 * compares a mixture with the colour asked for. Only if they differ does it fetch the single inks
 * for CorrectTo, which keeps the mixture, takes the single inks or lets Reach change it in steps.
 * The methods share device_ as their working buffer, so the order of calls matters.
 */
#include "devicelink/table/link_press.h"

#include <algorithm>
#include <cmath>

#include "platform/numeric/geometry.h"

LinkPress::LinkPress(const LinkPipeline& pipeline)
    : processes_(pipeline.GetProcesses()),
      destination_(*processes_.GetPar().destination),
      findInks_(pipeline.MakeSample()),
      findColour_(pipeline.MakeColourSample()),
      device_(destination_.GetNrInks()) {}

bool LinkPress::FindColour(std::span<const double> source, Lab& lab) {
  if (!processes_.GetPar().KeepsBlackApart()) return findColour_(source, lab);
  return findInks_(source, device_, nullptr) != -1 && processes_.PrintedToLab(device_, lab);
}

bool LinkPress::FindInks(std::span<const double> source, std::uint8_t* inks) {
  if (findInks_(source, device_, nullptr) == -1) return false;
  destination_.DeviceToBytes(device_, 0, 255, std::span(inks, Inks()));
  return true;
}

bool LinkPress::Print(const std::uint8_t* inks, Lab& lab) {
  // The device counts the other way round, 1 for no ink and 0 for solid: a byte of 51 becomes 0.8.
  for (std::size_t ink = 0; ink < Inks(); ++ink) device_[ink] = 1 - inks[ink] / 255.0;
  return processes_.PrintedToLab(device_, lab);
}

void LinkPress::Mix(const std::uint8_t* a, const std::uint8_t* b, std::span<std::uint8_t> mixture) {
  for (std::size_t ink = 0, halves = 0; ink < mixture.size(); ++ink, halves %= 2) {
    // 3 and 4 make 7, which stores 3 and carries 1; 5 and 6 then make 12, which stores 6. At most
    // 1 + 510 comes together, so the half fits a byte.
    halves += a[ink] + b[ink];
    mixture[ink] = static_cast<std::uint8_t>(halves / 2);
  }
}

bool LinkPress::Correct(std::span<const double> source, std::uint8_t* point) {
  Lab asked, printed;
  if (!FindColour(source, asked) || !Print(point, printed)) return false;
  if (Distance(asked, printed) <= kMostOff) return true;
  // Beyond the inks, and where black or a limit counts for more, only the single colour tells.
  std::vector<std::uint8_t> single(Inks());
  return FindInks(source, single.data()) && CorrectTo(single.data(), point);
}

bool LinkPress::CorrectTo(const std::uint8_t* single, std::uint8_t* point) {
  constexpr double kMostChange = 0.25;
  // Of 255: an ink that is more by so little doesn't make plates jump.
  constexpr int kLittleMore = 16;
  Lab printed, expected;
  if (!Print(point, printed) || !Print(single, expected)) return false;
  if (Distance(expected, printed) <= kMostOff) return true;
  int more = 0;
  // Only inks that the single set has more of count; one that falls, however far, doesn't stop the
  // copy.
  for (std::size_t ink = 0; ink < Inks(); ++ink) more = std::max(more, single[ink] - point[ink]);
  if (more <= kLittleMore) {
    std::copy_n(single, Inks(), point);
    return true;
  }
  // Black that follows the source follows the single colour, where that has another one.
  const int black = destination_.GetKInk();
  return Reach(expected, point,
               {.ofEach = kMostChange, .isOfAnyBlack = black >= 0 && single[black] != point[black]});
}

bool LinkPress::Reach(const Lab& lab, std::uint8_t* point, const LinkProcesses::MostChange& most) {
  constexpr int kMostSteps = 3;
  constexpr double kSame = 0.3;  // the Lab difference that bytes make
  Lab printed;
  // Each step starts from the rounded bytes. The last change isn't printed again: true means that
  // the link answered, not that the colour was reached.
  for (int i = 0; i < kMostSteps; ++i) {
    if (!Print(point, printed)) return false;
    if (Distance(printed, lab) <= kSame) break;
    // Print has left the inks there.
    if (!processes_.ChangeInks(lab, device_, most)) return false;
    for (std::size_t ink = 0; ink < Inks(); ++ink)
      point[ink] = static_cast<std::uint8_t>(std::lround(255 * (1 - device_[ink])));
  }
  return true;
}
