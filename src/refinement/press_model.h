#pragma once

#include <Eigen/Dense>
#include <functional>
#include <limits>
#include <optional>
#include <span>
#include <vector>

#include "platform/numeric/scattered_values.h"
#include "refinement/refinement_pair.h"

// What a press prints, as its last prints of many colours tell: what its process says, on other paper and of
// other amounts of ink. These have other dot gain and strength, and stick otherwise on each other. They may
// change from print to print. What they leave unexplained stays.
class PressModel {
 public:
  // What the process says of amounts of ink from 0 to 1.
  using Process = std::function<std::optional<LabColour>(std::span<const double> amounts)>;
  struct Patch {
    std::vector<double> amounts;
    LabColour measured;
  };
  // For each colour its patch, if it was measured.
  using Print = std::vector<std::optional<Patch>>;

  static int CountNeeded(int inks);  // patches of a print

  // Of the same colours in one print at least, the last one last.
  PressModel(int inks, Process process, std::span<const Print> prints);

  // What is printed next. What has changed alike in the last two prints changes so once more.
  std::optional<LabColour> Predict(std::span<const double> amounts) const;

  // The numbers of colours whose last print the others contradict. They don't count.
  const std::vector<int>& GetSlips() const { return slips_; }
  // As ScatteredValues tell them of the last print.
  double GetError() const { return rest_ ? rest_->GetError() : 0; }
  const std::vector<double>& GetDistances() const { return distances_; }
  // How far the last print is from what other paper and other amounts of ink explain, for most colours. These
  // are those of a print before, except for the first one.
  double GetUsualRest() const { return usualRest_; }

  // How far amounts lie outside of those that were printed, more than the most of an ink or less than the
  // least: the squares of all inks together.
  double GetUnprinted(std::span<const double> amounts) const;

  // Of which the press prints as much as it is asked for, as far as it can.
  std::vector<double> FindAmounts(std::span<const double> asked) const;

 private:
  using Factors = Eigen::VectorXd;  // by how much more each of them counts than for the process

  // How far the Lab of a patch is off, and what each factor does to it.
  struct Miss {
    Eigen::Vector3d missing;
    Eigen::Matrix3Xd slopes;
  };
  std::optional<Miss> Compare(const Patch& patch, const Factors& factors) const;
  std::vector<Miss> Compare(const Print& print, const Factors& factors) const;
  static double GetUsualSize(std::span<const Miss> misses);
  Factors Fit(const Print& print, Factors factors) const;
  // What the factors of each print leave unexplained.
  void LearnRest(std::span<const Print> prints, std::span<const Factors> factors);

  int inks_;
  Process process_;
  Factors next_;
  std::vector<double> least_, most_;  // of each ink that was printed
  std::optional<ScatteredValues> rest_;
  std::vector<double> distances_;
  std::vector<int> slips_;
  double usualRest_ = std::numeric_limits<double>::infinity();
};
