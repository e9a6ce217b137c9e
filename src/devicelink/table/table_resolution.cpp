#include "devicelink/table/table_resolution.h"

#include <algorithm>
#include <array>
#include <string_view>

#include "devicelink/tproc_link_par.h"
#include "library/tconfig.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"

namespace {

constexpr TQor::Resolution kStored{2};
constexpr std::array kAccurate{TQor::Resolution{1}, TQor::Resolution{5}};

// With these, a photograph differs by some tenths of delta E from what single colours give, and a table is
// made in some milliseconds.
constexpr int kPoints[]{0, 256, 86, 33, 16};
// More of them would need gigabytes.
constexpr int kMostPoints = 65;

// For print and for screens, with three inputs and with four, fast and accurate.
constexpr std::string_view kKeys[2][2][2]{{{"fastpri3", "accupri3"}, {"fastpri4", "accupri4"}},
                                          {{"fastmon3", "accumon3"}, {"fastmon4", "accumon4"}}};

}  // namespace

int GetTablePoints(const TProcLinkPar& par, int inputs) {
  const int points = kPoints[inputs];
  const auto config = par.GetLibrary()->GetConfig();  // empty after the unloading
  if (!config || inputs < 3 || par.resolution == kStored) return points;
  const bool isScreen = EqualsCi(par.destination->GetType(), "mon");
  const bool isAccurate = std::ranges::count(kAccurate, par.resolution) > 0;
  const std::string_view key = kKeys[isScreen][inputs == 4][isAccurate];
  return std::clamp(config->GetInt("resolutions", key, points), 2, kMostPoints);
}
