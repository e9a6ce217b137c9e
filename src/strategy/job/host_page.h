#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "devicelink/link_pixels.h"
#include "devicelink/table/table_sampling.h"
#include "devicelink/tproc_link_par.h"

// A page of the host, part by part as a job converts it: with 0 for no ink and 255 for solid, whatever the
// host's own codes for them are.
class HostPage {
 public:
  // Parts have at most so many pixels.
  HostPage(const LinkPixels& page, const LinkEncoding& codes, std::size_t most);

  // Good until the next one. Its output has to be written where the host wants it; there is room for that of
  // which it gives no plane.
  const LinkPixels& Read(std::size_t first, std::size_t end);
  // Gives what was printed there the codes of the host.
  void Finish();

 private:
  void ReadInHostCodes(const LinkPixels& part);
  void MakeRoomForUnwanted();

  const LinkPixels& page_;
  const std::optional<EncodingCurves> codes_;  // nothing where they are the same
  const bool isPackedIn_, isPackedOut_;
  std::vector<std::uint8_t> bytes_{}, unwanted_{};
  std::vector<const std::uint8_t*> in_{};
  std::vector<std::uint8_t*> out_{};
  std::optional<PartOfPixels> part_{};
  LinkPixels read_{};
};
