#include "devicelink/black/ready_black_sets.h"

#include <string>
#include <vector>

#include "devicelink/black/tproc_link_gcr_par.h"

namespace {

// Amounts of ink are reversed, as in all sets, and have no more digits than files.
struct Kind {
  const char* name;
  double strength, start;
  double keep;  // from which black grows faster, to be solid at the end
  double ucrSelection;
};
// In greys of coated paper black comes in at a lightness of about 50, 65, 80 and 85.
constexpr Kind kKinds[] = {{"GCR light", 0.6, 0.7, 0.55, 5000},
                           {"GCR medium", 0.9, 0.8, 0.6, 5000},
                           {"GCR strong", 1.3, 0.9, 0.6, 5000},
                           {"Ink saving", 1.8, 0.92, 0.6, 10'000}};
// Little later there is no room for more cyan, magenta and yellow.
constexpr double kSolid = 0.13;

struct Limit {
  const char* suffix;
  double endCMY;  // what solid black leaves to each of the others
};
constexpr Limit kLimits[] = {{"", 0.334}, {" 260", 0.47}};

TProcLinkGCRParClassic::Values ValuesOf(const Kind& kind, const Limit& limit) {
  TProcLinkGCRParClassic::Values values{
      .strength = kind.strength, .start = kind.start, .ucrSelection = kind.ucrSelection};
  values.keep.fill(kind.keep);
  values.breaks.fill(kSolid);
  values.endCMY.fill(limit.endCMY);
  return values;
}

std::vector<std::shared_ptr<const TProcLinkGCRPar>> MakeSets() {
  std::vector<std::shared_ptr<const TProcLinkGCRPar>> sets;
  for (const Kind& kind : kKinds)
    for (const Limit& limit : kLimits)
      sets.push_back(std::make_shared<TProcLinkGCRParClassic>(std::string(kind.name) + limit.suffix,
                                                              ValuesOf(kind, limit)));
  return sets;
}

}  // namespace

std::span<const std::shared_ptr<const TProcLinkGCRPar>> GetReadyBlackSets() {
  static const auto& sets = *new auto(MakeSets());
  return sets;
}
