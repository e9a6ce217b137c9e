/*
 * Computes what a press prints and, the other way round, which inks give a colour. The constructor
 * tabulates the spectrum of every overprint of solids. Print mixes these by the share of paper
 * that each covers, and XYZ and Lab follow from its spectrum. Match runs a Search over groups of
 * three or four inks, which calls Lab again and again. Nothing in a Press changes after its
 * construction, so threads can share one.
 */
#include "support/press.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>

#include "platform/colour/cie.h"
#include "platform/colour/labspace.h"

namespace {

constexpr double kSpread = 1.8;   // of light in the paper, after Yule and Nielsen
constexpr double kShine = 0.006;  // what the surface of the ink reflects

// How much ink it looks like: beyond the most each part takes away half of what it brought before.
double ColourFrom(double amount, double most) {
  // With a most of 0.8, a full solid of 1 looks like 0.7: the 0.2 too many take away 0.1. From
  // three times the most on, nothing is left.
  return amount > most ? std::max(0.0, most - (amount - most) / 2) : amount;
}

// A bell curve that falls to 1/e of its height, about 37 percent, at one width from the centre.
struct Band {
  double height, centre, width;  // nm

  double At(double wavelength) const {
    const double distance = (wavelength - centre) / width;
    return height * std::exp(-distance * distance);
  }
};

// Added to kPaperLevel: at 380 nm the paper reflects only about 0.43.
constexpr Band kPaper[] = {{-0.45, 380, 35}, {0.068, 450, 40}};
constexpr double kPaperLevel = 0.873;

struct Ink {
  char letter;
  const char* name;
  Band bands[3];  // of the density of the solid, which is their sum
};
// Bands that an ink doesn't need have no height but a width of 1, because At divides by the width.
constexpr Ink kInks[] = {
    {'c', "Cyan", {{1.54, 633, 83}, {0.257, 699, 121}, {0.274, 411, 47}}},
    {'m', "Magenta", {{1.46, 538, 54}, {0.747, 493, 49}, {0.277, 425, 42}}},
    {'y', "Yellow", {{1.65, 437, 52}, {0.501, 400, 40}, {0.022, 600, 100}}},
    {'k', "Black", {{1.741, 550, 600}, {0.111, 400, 100}, {0.088, 700, 100}}},
    {'w', "Warm black", {{1.64, 550, 600}, {0.25, 400, 100}, {0, 0, 1}}},
    {'r', "Red", {{1.913, 527, 53}, {1.479, 441, 61}, {0, 0, 1}}},
    {'o', "Orange", {{3.054, 494, 49}, {0.707, 425, 52}, {0, 0, 1}}},
    {'g', "Green", {{1.959, 656, 70}, {1.295, 431, 47}, {0.158, 531, 42}}},
    {'b', "Blue", {{1.68, 577, 85}, {0.619, 682, 70}, {0.387, 422, 40}}},
    {'v', "Violet", {{1.75, 574, 61}, {0.621, 493, 71}, {0.147, 650, 50}}},
};

// Which ink an extra one replaces, since it does the opposite.
constexpr struct {
  char extra, complement;
} kComplements[] = {{'r', 'c'}, {'o', 'c'}, {'g', 'm'}, {'b', 'y'}, {'v', 'y'}};

double SumAt(std::span<const Band> bands, double wavelength) {
  double sum = 0;
  for (const Band& band : bands) sum += band.At(wavelength);
  return sum;
}

// The letter has to be in kInks: the result is dereferenced without a check.
const Ink& FindInk(char letter) { return *std::ranges::find(kInks, letter, &Ink::letter); }

// Made at the first call, which is fine from several threads, and kept from then on.
const ObserverWeights& WeightsOfD50() {
  static const ObserverWeights weights = StandardIlluminants().front().GetWeights(TObserver("2 degree"));
  return weights;
}

const TLabSpace& LabOfD50() {
  static const TLabSpace lab(WhiteOfD50());
  return lab;
}

// More and more black from the lightness of a mid-tone down to that of black ink.
double UsualBlack(double lightness) {
  // None at a lightness of 60 and above, 0.24 at 38, and 0.95 from 16 down.
  const double depth = std::clamp((60 - lightness) / 44, 0.0, 1.0);
  return 0.95 * depth * depth;
}

// Looks for the amounts of some inks that give a colour, by damped least squares.
class Search {
 public:
  // The whole search happens here; afterwards there is only the result to read. It ends when
  // nearly nothing is left to improve, when Improve finds no better step, or after 60 rounds.
  // Press and inks are only referred to and have to outlive the object.
  Search(const Press& press, std::span<const std::size_t> inks, ColorIn lab)
      : press_(&press),
        inks_(inks),
        lab_{lab[0], lab[1], lab[2]},
        amounts_(Amounts::Constant(static_cast<Eigen::Index>(inks.size()), 0.4)) {
    if (HasBlack()) amounts_[3] = UsualBlack(lab[0]);
    rests_ = RestsOf(amounts_);
    constexpr double kExact = 1e-4;
    constexpr int kMostRounds = 60;
    for (int round = 0; round < kMostRounds && rests_.norm() > kExact && Improve(); ++round) {
    }
  }

  // Only the colour counts here, not the black or the excess of ink, so that Match can compare
  // groups by what they reach.
  double Difference() const { return rests_.head<3>().norm(); }
  std::vector<double> Device() const { return DeviceOf(amounts_); }

 private:
  // L, a and b; then black, which is to be as usual where the colour can be had so, and weighs next to
  // nothing elsewhere; then ink above the limit.
  static constexpr int kRests = 5;
  using Rests = Eigen::Vector<double, kRests>;
  using Amounts = Eigen::VectorXd;

  // Groups have three inks without black and four with it, black at index 3.
  bool HasBlack() const { return inks_.size() == 4; }

  std::vector<double> DeviceOf(const Amounts& amounts) const {
    // Inks outside of the group stay at 1, which is bare.
    std::vector<double> device(press_->InkCount(), 1.0);
    for (std::size_t i = 0; i < inks_.size(); ++i)
      device[inks_[i]] = 1 - amounts[static_cast<Eigen::Index>(i)];
    return device;
  }

  // The squares of these are what Improve makes smaller. An excess of ink weighs like a colour
  // difference: a sum of 3.2 is 0.2 above the limit and counts as much as being 4 off in Lab.
  Rests RestsOf(const Amounts& amounts) const {
    constexpr double kMostInk = 3, kWeightOfExcess = 20;
    const auto printed = press_->Lab(DeviceOf(amounts));
    Rests rests;
    rests << printed[0] - lab_[0], printed[1] - lab_[1], printed[2] - lab_[2],
        HasBlack() ? amounts[3] - UsualBlack(lab_[0]) : 0.0,
        kWeightOfExcess * std::max(0.0, amounts.sum() - kMostInk);
    return rests;
  }

  // False at the end of the way.
  bool Improve() {
    constexpr double kStep = 1e-4, kLeastGain = 1e-3, kMostDamping = 1e8;
    Eigen::Matrix<double, kRests, Eigen::Dynamic> slopes(kRests, amounts_.size());
    for (Eigen::Index i = 0; i < amounts_.size(); ++i) {
      // Towards the middle, so that the trial amount stays between 0 and 1.
      const double step = amounts_[i] < 0.5 ? kStep : -kStep;
      Amounts beside = amounts_;
      beside[i] += step;
      slopes.col(i) = (RestsOf(beside) - rests_) / step;
      // An ink at its end that would go on stays there.
      const double uphill = slopes.col(i).dot(rests_);
      if ((amounts_[i] <= 0 && uphill > 0) || (amounts_[i] >= 1 && uphill < 0)) slopes.col(i).setZero();
    }
    const Eigen::MatrixXd squares = slopes.transpose() * slopes;
    const Amounts uphill = slopes.transpose() * rests_;
    // More damping means a shorter step. It grows eightfold until a step takes at least a
    // thousandth off the sum of squares, and shrinks again after a success, so the next round
    // starts from what worked last.
    for (; damping_ < kMostDamping; damping_ *= 8) {
      Eigen::MatrixXd damped = squares;
      // The 1 keeps the equations solvable for an ink whose slopes were set to zero above; its own
      // step is then zero.
      damped.diagonal().array() += damping_ * (squares.diagonal().array() + 1);
      const Amounts next = (amounts_ - damped.ldlt().solve(uphill)).cwiseMax(0).cwiseMin(1);
      const Rests rests = RestsOf(next);
      if (rests.squaredNorm() > rests_.squaredNorm() * (1 - kLeastGain)) continue;
      // Both change together: rests_ has to belong to amounts_ whenever a round begins.
      amounts_ = next;
      rests_ = rests;
      damping_ /= 8;
      return true;
    }
    return false;
  }

  const Press* press_;
  std::span<const std::size_t> inks_;
  std::array<double, 3> lab_;
  Amounts amounts_;
  Rests rests_;
  double damping_ = 1e-3;
};

}  // namespace

Press::Press(std::string_view inks, const Settings& settings)
    : inks_(inks),
      gain_(settings.gain),
      mostOfInk_(inks.size(), 1),
      mostInk_(settings.mostInk),
      overprints_(std::size_t{1} << inks.size()) {
  // A letter that the press doesn't have throws std::out_of_range.
  for (const auto& [letter, most] : settings.mostOfInk) mostOfInk_.at(inks_.find(letter)) = most;
  for (int i = 0; i < TSpectrum::kCount; ++i) {
    const double wavelength = TSpectrum::kFirst + i * TSpectrum::kStep;
    const double brown = Band{settings.brown, 380, 150}.At(wavelength);
    const double paper = settings.paper * (1 - brown) * (kPaperLevel + SumAt(kPaper, wavelength));
    // Bit i stands for channel i: on a "cmyk" press, overprint 5 is cyan with yellow, and 0 is the
    // bare paper.
    for (std::size_t overprint = 0; overprint < overprints_.size(); ++overprint) {
      // Densities add up as the root of their squares, so overprints are lighter than a plain sum
      // would make them: 1.5 and 0.8 give 1.7, not 2.3.
      double squares = 0;
      for (std::size_t ink = 0; ink < inks_.size(); ++ink)
        if (overprint >> ink & 1) squares += std::pow(SumAt(FindInk(inks_[ink]).bands, wavelength), 2);
      const double reflectance =
          kShine + (paper - kShine) * std::pow(10, -settings.density * std::sqrt(squares));
      // Stored with the exponent already applied, because Print adds them up in this form and
      // undoes it at the end.
      overprints_[overprint][i] = std::pow(reflectance, 1 / kSpread);
    }
  }

  std::vector<std::size_t> process;
  // The order of these letters, not that of the channels, puts black last, as Search needs it. A
  // warm black gets into no group, so Match leaves it bare.
  for (const char letter : std::string_view("cmyk"))
    if (const auto at = inks_.find(letter); at != inks_.npos) process.push_back(at);
  groups_.push_back(process);
  for (const auto& [extra, complement] : kComplements) {
    const auto ink = inks_.find(extra);
    if (ink == inks_.npos) continue;
    // Each extra ink joins by copies of the groups that hold its complement, those of earlier
    // extras included: "cmykogv" comes to 1, 2, 4 and then 8 groups. Red and orange both replace
    // cyan and so never share one.
    for (std::size_t i = 0, count = groups_.size(); i < count; ++i) {
      auto group = groups_[i];
      const auto place = std::ranges::find(group, inks_.find(complement));
      if (place == group.end()) continue;
      *place = ink;
      groups_.push_back(std::move(group));
    }
  }
}

std::vector<std::string> Press::InkNames() const {
  std::vector<std::string> names;
  for (const char letter : inks_) names.emplace_back(FindInk(letter).name);
  return names;
}

// Most in the middle and nothing at the ends: with a gain of 0.2, a tone of 0.5 prints as 0.7. Up
// to 0.24, more ink still prints more.
double Press::Printed(double amount) const { return amount + 4 * gain_ * amount * (1 - amount); }

std::array<double, TSpectrum::kCount> Press::Print(std::span<const double> device) const {
  // The share of the paper that each set of inks covers, if dots fall at random. Inks that don't print would
  // only double the sets.
  struct Area {
    std::size_t overprint;
    double share;
  };
  double total = 0;
  for (const double value : device) total += 1 - value;
  // All inks shrink by the same factor: with a limit of 3, a total of 3.5 counts as 2.75, so each
  // keeps about 79 percent.
  const double share = total > mostInk_ ? ColourFrom(total, mostInk_) / total : 1;

  // Room for nine inks that print, as each doubles the areas.
  std::array<Area, 512> areas;
  areas[0] = {0, 1};
  std::size_t count = 1;
  for (std::size_t ink = 0; ink < inks_.size(); ++ink) {
    const double printed = Printed(share * ColourFrom(1 - device[ink], mostOfInk_[ink]));
    if (printed == 0) continue;
    // Each area splits into the part that the ink covers and the part that it leaves, so the
    // shares still add up to 1. The covered part has to be taken before the share is reduced.
    for (std::size_t i = 0; i < count; ++i) {
      areas[count + i] = {areas[i].overprint | std::size_t{1} << ink, areas[i].share * printed};
      areas[i].share *= 1 - printed;
    }
    count *= 2;
  }

  Spectrum reflectance{};
  for (const Area& area : std::span(areas).first(count))
    for (std::size_t i = 0; i < reflectance.size(); ++i)
      reflectance[i] += area.share * overprints_[area.overprint][i];
  for (double& value : reflectance) value = std::pow(value, kSpread);
  return reflectance;
}

std::array<double, 3> Press::XYZ(std::span<const double> device) const {
  std::array<double, 3> xyz;
  WeightsOfD50().GetXYZ(Print(device), xyz);
  return xyz;
}

std::array<double, 3> Press::Lab(std::span<const double> device) const {
  std::array<double, 3> lab = XYZ(device);
  LabOfD50().XYZToLab(lab, lab);
  return lab;
}

std::vector<double> Press::Match(ColorIn lab) const {
  constexpr double kReached = 0.3;
  // The first group is that of the process inks. Others get their turn only while the best is 0.3
  // or more off, and replace it only if they come closer.
  Search best(*this, groups_.front(), lab);
  for (const auto& group : std::span(groups_).subspan(1)) {
    if (best.Difference() < kReached) break;
    if (Search search(*this, group, lab); search.Difference() < best.Difference()) best = std::move(search);
  }
  return best.Device();
}
