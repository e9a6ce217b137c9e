#include <algorithm>
#include <cmath>

#include "devicelink/unified/ink_cloud.h"

namespace {

// What is no number, as where black starts and ends at the same place, counts as 1.
double Clamp(double value) { return value < 0 ? 0 : value < 1 ? value : 1; }

// The colours from ink q over both to ink p. Darkness comes from black, and from the third ink with them.
struct Sector {
  int p, q, third, special;
};

// The share of the solids p and q at the hue from q, 0, to p, 1: one of them falls towards the middle.
struct Hue {
  explicit Hue(double hue) : p(2 * Clamp(hue - 0.5)), q(2 * Clamp(0.5 - hue)) {}
  double p, q;
};

class GridRule {
 public:
  GridRule(const Sector& sector, int black, const B2ABlackSettings& settings, bool hasSpecialInks)
      : sector_(sector), black_(black), settings_(settings), hasSpecialInks_(hasSpecialInks) {}

  // The place is the darkness, the chroma and the hue.
  void operator()(const std::array<double, 3>& place, std::span<double> amounts) const {
    if (sector_.special < 0)
      MixTwo(place, amounts);
    else
      MixWithSpecial(place, amounts);
  }

 private:
  // How much of the darkness is made without black, when the chromatic inks add up to that.
  double GreyWithoutBlack(double chromatic, double darkness) const {
    constexpr double kWeight = 0.33;
    const double black =
        Clamp((kWeight * chromatic + darkness - settings_.start) / (settings_.end - settings_.start));
    return (1 - black) * darkness;
  }

  void MixTwo(const std::array<double, 3>& place, std::span<double> amounts) const {
    const auto [darkness, chroma, at] = place;
    const Hue hue(at);
    const double p = Clamp((1 - hue.q) * chroma + hue.p), q = Clamp((1 - hue.p) * chroma + hue.q);
    double grey = settings_.maximumBlack ? 0 : GreyWithoutBlack(p + q, darkness);
    double black = Clamp(darkness - grey);
    if (!hasSpecialInks_) {
      // Black is solid before the darkest colours, to which the other inks add.
      constexpr double kSolidBlack = 0.8;
      grey += Clamp((black - kSolidBlack) / (1 - kSolidBlack));
      black /= kSolidBlack;
    }
    amounts[sector_.p] = p + grey;
    amounts[sector_.q] = q + grey;
    amounts[sector_.third] = grey;
    amounts[black_] = black;
  }

  void MixWithSpecial(const std::array<double, 3>& place, std::span<double> amounts) const {
    constexpr double kDark = 0.33;   // from this darkness on the special ink begins at a chroma of its own
    constexpr double kSolid = 0.75;  // the chroma at which it is solid, and the others join it
    constexpr double kNoOthers = 0.66;
    const auto [darkness, chroma, at] = place;
    const Hue hue(at);
    const double begin = kDark * Clamp(darkness / kDark);
    const double pure = Clamp((chroma - begin) / (kSolid - begin));
    const double joining = Clamp((chroma - kSolid) / (1 - kSolid));
    const double transition = settings_.multiComponentTransitionStart;
    const double greyish =
        begin > chroma ? Clamp(chroma * transition)
                       : Clamp((1 - Clamp((chroma - begin) / (kNoOthers - begin))) * begin * transition);
    const double both = (1 - std::max(hue.p, hue.q)) * greyish;
    const double p = Clamp(Clamp((1 - hue.q) * joining + both) + hue.p);
    const double q = Clamp(Clamp((1 - hue.p) * joining + both) + hue.q);

    const double grey = GreyWithoutBlack(p + q + pure, darkness);
    const double ofThird = begin > 0 ? (1 - Clamp(chroma / begin)) * grey : 0;
    const double special = Clamp((chroma - begin) / (1 - begin)) * grey + pure;
    const double replaced = settings_.maximumBlack ? ofThird : 0;  // by black
    const double black = darkness - grey + replaced;
    amounts[sector_.special] = special;
    amounts[black_] = black;
    amounts[sector_.third] = ofThird - replaced;
    amounts[sector_.p] = Clamp(grey + p) - replaced;
    amounts[sector_.q] = Clamp(grey + q) - replaced;
  }

  Sector sector_;
  int black_;
  B2ABlackSettings settings_;
  bool hasSpecialInks_;
};

}  // namespace

std::vector<InkCube> MakeInkGrid(const InksOfCloud& inks, const B2ABlackSettings& black) {
  constexpr int kPoints = 25;
  const auto& [cyan, magenta, yellow, k, red, green, blue, count, mostInk] = inks;
  const Sector sectors[] = {
      {magenta, yellow, cyan, red},
      {yellow, cyan, magenta, green},
      {cyan, magenta, yellow, blue},
  };
  const bool hasSpecialInks = std::max({red, green, blue}) >= 0;
  std::vector<InkCube> cubes;
  for (const Sector& sector : sectors) {
    const GridRule rule(sector, k, black, hasSpecialInks);
    cubes.emplace_back(inks, kPoints, hasSpecialInks ? Deepen(rule, inks) : rule);
  }
  return cubes;
}
