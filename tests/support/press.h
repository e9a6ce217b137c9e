#pragma once

#include <array>
#include <map>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "tqor/colour.h"

// An offset press on coated paper, made of formulas: what tests measure, and what the profiles of the sample
// library describe. It has nothing in common with the models of the engine but the CIE tables.
//
// Device values are 1.0 for no ink and 0.0 for solid, as everywhere.
class Press {
 public:
  struct Settings {
    double gain = 0;     // of the dots, 0 to 0.24
    double paper = 1;    // how much light the paper reflects: 0.2 is grey, 0.02 a black backing
    double brown = 0;    // of the blue light it reflects less: 0.7 as brown board
    double density = 1;  // of the inks: rough paper swallows a third of it
    // What more ink than that loses colour again: of one ink, by its letter, and of all together.
    std::map<char, double> mostOfInk{};
    double mostInk = 9;
  };

  // The inks, a letter for each channel: c, m, y, k, and r, o, g, b, v for red, orange, green, blue, violet;
  // w is a black of another maker.
  explicit Press(std::string_view inks = "cmyk") : Press(inks, Settings()) {}
  Press(std::string_view inks, const Settings& settings);

  std::size_t InkCount() const { return inks_.size(); }
  std::vector<std::string> InkNames() const;  // "Cyan", "Magenta" and so on

  // What lies on the paper, from any thread.
  std::array<double, TSpectrum::kCount> Print(std::span<const double> device) const;
  // Under D50 for the 2 degree observer.
  std::array<double, 3> XYZ(std::span<const double> device) const;
  std::array<double, 3> Lab(std::span<const double> device) const;  // on the white of D50

  // Device values of an absolute Lab, for a press with at least cyan, magenta and yellow. Black grows with
  // darkness, an extra ink takes the place of its complement only where the others don't reach, and all
  // together are at most 300 percent. A colour beyond them becomes the nearest one.
  std::vector<double> Match(ColorIn lab) const;

 private:
  using Spectrum = std::array<double, TSpectrum::kCount>;

  double Printed(double amount) const;

  std::string inks_;
  double gain_;
  std::vector<double> mostOfInk_;  // of each
  double mostInk_;
  // Of every set of solid inks, by its bits: the reflectance as the paper mixes it.
  std::vector<Spectrum> overprints_;
  std::vector<std::vector<std::size_t>> groups_;  // that print one colour together, black last
};
