/*
 * Predicts how inks change for any colour, from a number of refined ones. Fitted lays a quadratic
 * surface through the known changes by least squares and keeps what the surface misses, which then
 * becomes scattered values. GetChanges evaluates both parts and adds them. Apply takes such
 * changes one colour at a time and overwrites them with ink amounts.
 */
#include "refinement/ink_changes.h"

#include <algorithm>
#include <utility>

namespace {

using Eigen::MatrixXd;

constexpr ScatteredValues::Reach kOfSolids{1, 0.01};
constexpr int kMostPoints = 600;  // neighbouring colours are corrected alike

// For each colour a column of 1, the amounts, and the products of each two.
MatrixXd MakeTerms(std::span<const double> amounts, int inks) {
  const Eigen::Map<const MatrixXd> colours(amounts.data(), inks, std::ssize(amounts) / inks);
  // Four inks make 1 + 4 + 10 = 15 terms, squares included. The columns of the surface follow this
  // order of rows, in the fit as in GetChanges.
  MatrixXd terms(1 + inks + inks * (inks + 1) / 2, colours.cols());
  terms.row(0).setOnes();
  terms.middleRows(1, inks) = colours;
  for (int ink = 0, row = 1 + inks; ink < inks; ++ink)
    for (int other = ink; other < inks; ++other, ++row)
      terms.row(row) = colours.row(ink).cwiseProduct(colours.row(other));
  return terms;
}

}  // namespace

// Both members of InkChanges come from one fit, so it is made first and handed to the private
// constructor.
struct InkChanges::Fitted {
  explicit Fitted(std::span<const RefinedColour> colours) : inks(static_cast<int>(colours[0].inks.size())) {
    for (const RefinedColour& colour : colours)
      for (int ink = 0; ink < inks && !colour.follows; ++ink) {
        amounts.push_back(colour.inks[ink] / 255.0);
        changes.push_back((colour.printed[ink] - colour.inks[ink]) / 255.0);
      }
    // So little that it only matters where few colours leave the surface open.
    constexpr double kFlat = 1e-3;
    const MatrixXd terms = MakeTerms(amounts, inks);
    MatrixXd squares = terms * terms.transpose();
    // This also makes the matrix positive definite, so it can be solved for fewer colours than
    // terms.
    squares.diagonal().array() += kFlat;
    // A view of `changes`, so the subtraction at the end leaves the remainder there.
    Eigen::Map<MatrixXd> rest(changes.data(), inks, terms.cols());
    surface = squares.ldlt().solve(terms * rest.transpose()).transpose();
    rest -= surface * terms;
  }

  int inks;
  std::vector<double> amounts, changes;  // less those of the surface
  MatrixXd surface;
};

InkChanges::InkChanges(std::span<const RefinedColour> colours) : InkChanges(Fitted(colours)) {}

InkChanges::InkChanges(Fitted fitted)
    : surface_(std::move(fitted.surface)),
      rest_(fitted.inks, fitted.amounts, fitted.inks, fitted.changes, kOfSolids, kMostPoints) {}

std::vector<double> InkChanges::GetChanges(std::span<const double> amounts) const {
  constexpr std::size_t kTogether = 256;  // whose terms stay in the cache
  const int inks = rest_.GetDimensions();
  std::vector<double> changes(amounts.size());
  rest_.At(amounts, changes);
  // Steps by whole colours: 600 of them go as 256, 256 and 88. The surface is added to what
  // `rest_` has written, so that comes first.
  for (std::size_t first = 0; first < amounts.size(); first += kTogether * inks) {
    const auto some = amounts.subspan(first, std::min(kTogether * inks, amounts.size() - first));
    Eigen::Map<MatrixXd>(&changes[first], inks, std::ssize(some) / inks) += surface_ * MakeTerms(some, inks);
  }
  return changes;
}

void InkChanges::Apply(std::span<const double> amounts, std::span<double> changes) {
  constexpr double kTrace = 0.02;
  // Summed up before the next loop, which overwrites the changes. Changes of -0.1 and -0.05 in
  // printed inks give 0.15.
  double given = 0;
  for (std::size_t ink = 0; ink < amounts.size(); ++ink)
    if (amounts[ink] > 0) given -= std::min(changes[ink], 0.0);
  for (std::size_t ink = 0; ink < amounts.size(); ++ink) {
    const bool isPrinted = amounts[ink] > 0 || changes[ink] > kTrace || changes[ink] <= given;
    changes[ink] = isPrinted ? std::clamp(amounts[ink] + changes[ink], 0.0, 1.0) : 0;
  }
}
