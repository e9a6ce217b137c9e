/*
 * Translates a page between the host's codes and those of the job by byte tables, one part at a
 * time. Read chooses a part, looks its input up into a buffer where the codes differ, and puts
 * scratch room in place of null output planes. The caller prints into the planes that it gets, and
 * Finish then translates these in place. Finish works on the part of the last Read, so it belongs
 * once after each: a second call would apply the table twice.
 */
#include "strategy/job/host_page.h"

#include <algorithm>
#include <cstdlib>
#include <span>
#include <utility>

#include "platform/numeric/bytes.h"

namespace {

// Whether all inks of a pixel lie side by side, and nothing else.
template <class Byte>
bool IsPacked(std::span<Byte* const> planes, std::ptrdiff_t step) {
  if (std::ranges::count(planes, nullptr) > 0) return false;  // nobody wants these
  std::vector<Byte*> sorted(planes.begin(), planes.end());
  std::ranges::sort(sorted);
  // Planes at 102, 100, 101 and 103 with a step of 4 are packed in whatever order they come; with
  // a step of 5 a foreign byte lies between pixels.
  for (std::size_t i = 0; i < sorted.size(); ++i)
    if (sorted[i] != sorted[0] + i) return false;
  return std::ssize(planes) == step;
}

}  // namespace

HostPage::HostPage(const LinkPixels& page, const LinkEncoding& codes, std::size_t most)
    : page_(page),
      codes_(codes == LinkEncoding() ? std::nullopt : std::optional<EncodingCurves>(codes)),
      isPackedIn_(codes_ && IsPacked(page.in, page.inStep)),
      isPackedOut_(codes_ && IsPacked(page.out, page.outStep)),
      bytes_(codes_ ? page.in.size() * most : 0),
      unwanted_(std::ranges::count(page.out, nullptr) * most *
                std::max<std::size_t>(std::abs(page.outStep), 1)) {}

const LinkPixels& HostPage::Read(std::size_t first, std::size_t end) {
  part_.emplace(page_, first, end);
  read_ = part_->Get();
  if (codes_) ReadInHostCodes(part_->Get());
  if (!unwanted_.empty()) MakeRoomForUnwanted();
  return read_;
}

void HostPage::ReadInHostCodes(const LinkPixels& part) {
  const std::uint8_t* const table = codes_->in.data();
  in_.clear();
  if (isPackedIn_) {
    const std::uint8_t* const pixels = *std::ranges::min_element(part.in);
    LookUpBytes(pixels, 1, bytes_.data(), 1, part.count * part.in.size(), table);
    // Each ink keeps its distance from the lowest plane, so the order of inks and the step stay as
    // the host has them.
    for (const std::uint8_t* const ink : part.in) in_.push_back(bytes_.data() + (ink - pixels));
  } else {
    for (std::size_t ink = 0; ink < part.in.size(); ++ink) {
      // Planes follow each other without gaps: with 100 pixels, ink 2 starts at byte 200. Hence
      // the step becomes 1 below.
      in_.push_back(&bytes_[ink * part.count]);
      LookUpBytes(part.in[ink], part.inStep, &bytes_[ink * part.count], 1, part.count, table);
    }
    read_.inStep = 1;
  }
  read_.in = in_;
}

void HostPage::MakeRoomForUnwanted() {
  const auto size = std::ssize(unwanted_) / std::ranges::count(page_.out, nullptr);
  // By negative steps a plane goes back from its first pixel.
  std::uint8_t* room = unwanted_.data() + (read_.outStep < 0 ? size - 1 : 0);
  out_.assign(read_.out.begin(), read_.out.end());
  for (std::uint8_t*& plane : out_)
    if (!plane) plane = std::exchange(room, room + size);
  read_.out = out_;
}

void HostPage::Finish() {
  if (!codes_) return;
  const std::uint8_t* const table = codes_->out.data();
  if (isPackedOut_) {
    std::uint8_t* const pixels = *std::ranges::min_element(read_.out);
    LookUpBytes(pixels, 1, pixels, 1, read_.count * read_.out.size(), table);
  } else {
    // No plane is null here, as Read has given room to those that the host left out.
    for (std::uint8_t* const ink : read_.out)
      LookUpBytes(ink, read_.outStep, ink, read_.outStep, read_.count, table);
  }
}
