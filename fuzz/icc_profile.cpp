/*
 * Asks a profile made from the input for its texts, header and grids, then converts one colour in
 * both directions for several intents. A refusal is fine; numbers that are not finite, or device
 * values above 1, abort.
 */
#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdlib>

#include "platform/icc/iccmethod.h"
#include "platform/icc/iccprofile.h"

namespace {

// Colours that come out are numbers, device values those of a device.
void ConvertOne(const TICCDeviceProf& profile, TICCMethodContext context) {
  const auto method = profile.GetMethod(context);
  if (!method) return;
  // XYZ needs three values and the device one for each ink, so the larger count serves both
  // directions: one ink gives 3, four give 4.
  std::vector<double> in(std::max(3, profile.GetNrInks()), 0.4), out(in.size());
  double extra = 0;
  if (method->Convert(in, out, &extra) != 0) return;
  // Joins the others for the finite test only; it is no device value, so it leaves before the
  // limit of 1.
  out.push_back(extra);
  if (!std::ranges::all_of(out, [](double value) { return std::isfinite(value); })) std::abort();
  out.pop_back();
  if (context.direction == TICCMethodContext::FromXYZ && std::ranges::max(out) > 1) std::abort();
}

}  // namespace

// Whatever is taken for a profile answers every question, and keeps the engine's own text.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  auto profile = TICCDeviceProf::FromBytes({reinterpret_cast<const char*>(data), size});
  if (profile.GetError() != 0) return 0;
  profile.GetProfileName();
  profile.GetCopyRight();
  profile.GetMediaWhite();
  profile.GetHeaderData();
  profile.GetNrOfGridPointsMultidimLut(TICCTagTable::sA2B1);
  profile.GetNrOfGridPointsMultidimLut(TICCTagTable::sB2A1);
  // ICC knows the intents 0 to 3; -1 tries one outside them.
  for (int intent = -1; intent < 4; ++intent) {
    ConvertOne(profile, {TICCMethodContext::ToXYZ, intent});
    ConvertOne(profile, {TICCMethodContext::FromXYZ, intent});
  }
  if (profile.CreateQVBDTag("text") == 0 && profile.GetVanuPrivateTag() != "text") std::abort();
  return 0;
}
