#include "devicelink/black/classic_black.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "devicelink/black/tproc_link_gcr_par.h"
#include "devicelink/link_processes.h"
#include "separation/limited_inks.h"

namespace {

constexpr int kSteps = 100;

// The selection decides whether only greys get their full black, or nearly all colours do.
lin_interp_double ShareOfPurity(const TProcLinkGCRParClassic* set) {
  constexpr double kMostSelected = 10000;
  const double greysOnly = set && !set->IsEmpty() ? 1 - set->GetUCRSelection() / kMostSelected : 0;
  const double first = 0.25 - 0.1 * greysOnly, second = 0.85 - 0.7 * greysOnly;
  lin_interp_double curve;
  for (int i = 0; i <= kSteps; ++i) {
    const double t = static_cast<double>(i) / kSteps, rest = 1 - t;
    const double purity = 3 * rest * rest * t * first + 3 * rest * t * t * second + t * t * t;
    const double share = t * t * (3 - 2 * t);
    curve.insert(purity, share * share);
  }
  return curve;
}

// The inks with which the link prints greys.
class Greys {
 public:
  Greys(const LinkProcesses& processes, const LimitedInks* limit)
      : processes_(processes),
        limit_(limit),
        separation_(processes),
        black_(processes.GetBlackInk()),
        cmyk_(processes.GetPar().destination->GetCmykInks()),
        device_(processes.GetPar().destination->GetNrInks()) {}

  // Tries a middle grey. This comes first, and everything is false or nothing when the destination fails.
  bool Prepare() {
    constexpr double kMiddle = 50;
    if (!Print(kMiddle, 0)) return false;
    const double least = GetBlack();
    if (!Print(kMiddle, 1)) return false;
    isAsked_ = GetBlack() > least;
    missed_ = -distance_;
    return true;
  }

  bool Print(double lightness, double black) {
    separation_.map.blackValue = 1 - black;
    if (!separation_.FindInks(std::array{lightness, 0.0, 0.0}, device_, distance_)) return false;
    if (!limit_) return true;
    std::array<double, 3> lab;
    if (!limit_->Apply(device_) || !processes_.PrintedToLab(device_, lab)) return false;
    distance_ = -std::hypot(lab[0] - lightness, lab[1], lab[2]);
    return true;
  }
  // A table misses all greys a little.
  bool IsReached() const { return -distance_ < 0.1 + 2 * missed_; }
  double GetBlack() const { return 1 - device_[black_]; }
  // The amounts of the other three.
  double GetOthers() const {
    double others = 3 + device_[black_];
    for (const int ink : cmyk_) others -= device_[ink];
    return others;
  }

  // The lightness of the darkest one.
  std::optional<double> FindDarkest() {
    constexpr int kHalvings = 12;
    double low = 0, high = 100;
    for (int i = 0; i < kHalvings; ++i) {
      const double middle = (low + high) / 2;
      if (!Print(middle, 1)) return std::nullopt;
      (IsReached() ? high : low) = middle;
    }
    return high;
  }

  // That of the nearest colour to black.
  std::optional<double> PrintBlack() {
    std::array<double, 3> lab;
    if (!Print(0, 1) || !processes_.PrintedToLab(device_, lab)) return std::nullopt;
    return lab[0];
  }

  // The black nearest to `asked` that lets the others have at least that much.
  std::optional<double> FindBlack(double lightness, double asked, double others) {
    constexpr int kHalvings = 10;
    if (!isAsked_) return asked;
    if (!Print(lightness, asked)) return std::nullopt;
    if (GetOthers() >= others) return GetBlack();
    double low = 0, high = GetBlack();
    for (int i = 0; i < kHalvings; ++i) {
      const double middle = (low + high) / 2;
      if (!Print(lightness, middle)) return std::nullopt;
      (GetOthers() < others ? high : low) = middle;
    }
    if (!Print(lightness, low)) return std::nullopt;
    return GetBlack();
  }

 private:
  const LinkProcesses& processes_;
  const LimitedInks* const limit_;
  LinkSeparation separation_;
  const int black_;
  const TProc::CmykInks cmyk_;
  std::vector<double> device_;
  double distance_ = 0, missed_ = 0;
  bool isAsked_ = true;  // a profile's own table has an answer of its own
};

// Without its corners, which would show in a ramp. The ends stay, as if the curve went on around them.
std::vector<double> Rounded(const std::vector<double>& values, int reach) {
  const int last = static_cast<int>(values.size()) - 1;
  const auto at = [&](int i) {
    if (i < 0) return 2 * values.front() - values[-i];
    return i > last ? 2 * values.back() - values[2 * last - i] : values[i];
  };
  std::vector<double> rounded;
  for (int i = 0; i <= last; ++i) {
    double sum = 0;
    for (int k = i - reach; k <= i + reach; ++k) sum += at(k);
    rounded.push_back(sum / (2 * reach + 1));
  }
  return rounded;
}

using InkSet = unsigned;  // a bit for each of cyan, magenta, yellow and black
constexpr InkSet kAllInks = 0b1111;

// Ever darker colours, over their lightness.
struct Ramp {
  lin_interp_double a, b, black;
};

// From the paper, where each set of inks grows to solid before the next one. Leaves out what is no darker:
// too much ink can be lighter than less. Nothing when the destination fails.
std::optional<Ramp> PrintRamp(const LinkProcesses& processes, std::initializer_list<InkSet> sets) {
  const TProc& press = *processes.GetPar().destination;
  const auto cmyk = press.GetCmykInks();
  std::vector<double> device(press.GetNrInks(), 1.0);
  std::array<double, 3> lab;
  Ramp ramp;
  for (const InkSet inks : sets)
    for (int i = 0; i <= kSteps; ++i) {
      for (int ink = 0; ink < 4; ++ink)
        if (inks >> ink & 1) device[cmyk[ink]] = 1 - static_cast<double>(i) / kSteps;
      if (!processes.PrintedToLab(device, lab)) return std::nullopt;
      if (ramp.a.num() > 0 && lab[0] >= ramp.a.getp(0).first) continue;
      ramp.a.insert(lab[0], lab[1]);
      ramp.b.insert(lab[0], lab[2]);
      ramp.black.insert(lab[0], 1 - device[processes.GetBlackInk()]);
    }
  return ramp;
}

}  // namespace

std::unique_ptr<const ClassicBlack> ClassicBlack::Make(const LinkProcesses& processes,
                                                       const LimitedInks* limit) {
  if (processes.GetBlackInk() < 0) return nullptr;
  std::unique_ptr<ClassicBlack> made(new ClassicBlack);
  return made->FindBlackOfGreys(processes, limit) && made->FindPureColours(processes) ? std::move(made)
                                                                                      : nullptr;
}

bool ClassicBlack::FindBlackOfGreys(const LinkProcesses& processes, const LimitedInks* limit) {
  // In the darkest grey all inks come near to solid. The others have to begin in time, or they would leap,
  // and don't give way to more black than there is room for beside them.
  constexpr double kMostGrowth = 0.1;  // for a step of lightness
  constexpr int kRounded = 5;          // levels
  constexpr double kSeen = 1;          // of lightness, beside dark colours
  const TProcLinkGCRPar& asked = *processes.GetPar().gcr;
  const auto* const set = dynamic_cast<const TProcLinkGCRParClassic*>(&asked);
  const auto together = PrintRamp(processes, {kAllInks});
  Greys printed(processes, limit);
  if (!printed.Prepare()) return false;
  const auto darkest = printed.FindDarkest();
  if (!together || !darkest) return false;
  darkest_ = darkestOfAll_ = std::min(*darkest, 99.0);
  if (set && std::isfinite(set->GetMostInk())) {
    Greys unlimited(processes, nullptr);
    const auto ofAll = unlimited.Prepare() ? unlimited.FindDarkest() : std::nullopt;
    const auto black = printed.PrintBlack();
    if (!ofAll || !black) return false;
    darkestOfAll_ = std::min(*ofAll, darkest_);
    black_ = darkest_ * std::clamp(2 - (darkest_ - *black) / kSeen, 0.0, 1.0);
  }
  if (!printed.Print(*darkest, 1)) return false;
  ofPurity_ = ShareOfPurity(set);

  const double ofDarkest = printed.GetOthers();
  double ofLighter = 0;
  std::vector<double> blacks(kLevels);
  for (int i = kLevels - 1; i >= 0; --i) {
    const double L = LightnessOf(i);
    const auto black = printed.FindBlack(L, asked.BlackOfGrey(*together->black.inter(L)),
                                         std::max(ofDarkest - kMostGrowth * (L - darkest_), ofLighter));
    if (!black) return false;
    blacks[i] = *black;
    ofLighter = std::clamp(printed.GetOthers(), ofLighter, ofDarkest);
  }
  for (const double black : Rounded(blacks, kRounded)) levels_.push_back({black, {}});
  return true;
}

bool ClassicBlack::FindPureColours(const LinkProcesses& processes) {
  const auto cmyk = processes.GetPar().destination->GetCmykInks();
  const InkSet black = 1u << (std::ranges::find(cmyk, processes.GetBlackInk()) - cmyk.begin()),
               others = kAllInks & ~black;
  const InkSet first = others & -others, last = std::bit_floor(others), middle = others & ~first & ~last;
  const InkSet hues[] = {first, first | middle, middle, middle | last, last, last | first};
  for (std::size_t hue = 0; hue < std::size(hues); ++hue) {
    // To the solids, with black to the darkest of their hue, and on to the darkest of all.
    const auto ramp = PrintRamp(processes, {hues[hue], black, others & ~hues[hue]});
    if (!ramp) return false;
    for (int i = 0; i < kLevels; ++i) {
      const double L = LightnessOf(i);
      levels_[i].around[hue] = {*ramp->a.inter(L), *ramp->b.inter(L), *ramp->black.inter(L)};
    }
  }
  return true;
}

ClassicBlack::Place ClassicBlack::Find(ColorIn lab) const {
  constexpr double kFlat = 1e-9;
  const double place = std::max(0.0, std::min(1.0, (lab[0] - darkest_) / (100 - darkest_))) * (kLevels - 1);
  const int below = std::min(static_cast<int>(place), kLevels - 2);
  const double way = place - below;
  const Level &low = levels_[below], &high = levels_[below + 1];
  const double black = std::lerp(low.black, high.black, way);
  const double a = lab[1], b = lab[2];
  const auto pure = [&](std::size_t i) {
    const Pure &p = low.around[i % 6], &q = high.around[i % 6];
    return Pure{std::lerp(p.a, q.a, way), std::lerp(p.b, q.b, way), std::lerp(p.black, q.black, way)};
  };
  // Between which two of the purest colours its hue lies, and how far it is towards the line between them.
  Pure first = pure(0);
  for (std::size_t i = 1; i <= 6; ++i) {
    const Pure second = pure(i);
    const double area = first.a * second.b - first.b * second.a;
    const double ofFirst = (a * second.b - b * second.a) / area,
                 ofSecond = (first.a * b - first.b * a) / area;
    if (std::abs(area) > kFlat && ofFirst >= 0 && ofSecond >= 0 && ofFirst + ofSecond > 0) {
      const double purity = ofFirst + ofSecond;
      const double ofPure = (ofFirst * first.black + ofSecond * second.black) / purity;
      return {std::lerp(black, ofPure, *ofPurity_.inter(purity)), std::min(purity, 1.0)};
    }
    first = second;
  }
  return {black, 0};
}

double ClassicBlack::BlackOf(ColorIn lab) const { return 1 - std::clamp(Find(lab).black, 0.0, 1.0); }

void ClassicBlack::LiftShadows(ColorOut lab) const {
  constexpr double kNear = 1.5;  // above the darkest, which is lifted by a third of it
  const double beyond = darkest_ - darkestOfAll_, way = (lab[0] - darkestOfAll_) / (beyond + kNear);
  if (beyond <= 0 || way >= 1) return;
  const double lifted = way < 0 ? std::lerp(black_, darkest_, lab[0] / darkestOfAll_)
                                : darkest_ + kNear * std::pow(way, 1 + beyond / kNear);
  lab[0] = std::lerp(lifted, lab[0], Find(lab).purity);
}
