/*
 * Sets up the ink database with its nine standard inks and its stores of books, and sorts inks by
 * hue. The standard inks are made once, from spectra, and stay for the life of the database.
 * SortInksByLHC gets its colours from GetLab, which looks each ink up by name.
 */
#include "ink/database/tinkdatabase.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

#include "ink/book/tinkbookjsonfactory.h"
#include "ink/database/older_books.h"
#include "inkset/standardinks.h"
#include "library/tlibrary.h"

using Lab = std::array<double, 3>;

namespace {

std::array<InkHandle, 9> MakeStandardInks(const std::shared_ptr<TLibrary>& library) {
  std::array<InkHandle, 9> inks;
  for (std::size_t i = 0; i < inks.size(); ++i) {
    const auto ink = static_cast<TQor::InkSetInk>(i);
    const TQor::InkInfo name(ink);
    const auto solid = GetStandardInkSpectrum(ink);
    inks[i] = std::make_shared<TInk>(
        library, TInk::Description{.name = name.GetInkName(), .book = name.GetBookName()},
        std::make_shared<TCOLOR>(library, "", "spec", std::vector(solid.begin(), solid.end())));
  }
  return inks;
}

}  // namespace

// HasOlderStandardBook asks olderBooks_, so that member has to be declared, and thereby made,
// before the flag.
TInkDatabase::TInkDatabase(std::shared_ptr<TLibrary> library)
    : TQorObj(std::move(library)),
      standardInks_(MakeStandardInks(GetLibrary())),
      jsonBooks_(TInkBookJsonFactory::Create(GetLibrary())),
      olderBooks_(MakeOlderBooks()),
      hasOlderStandardBook_(HasOlderStandardBook()) {}
TInkDatabase::~TInkDatabase() { CloseStandardBooks(); }

std::shared_ptr<TInkDatabase> TInkDatabase::Create(std::shared_ptr<TLibrary> library) {
  return std::shared_ptr<TInkDatabase>(new TInkDatabase(std::move(library)));
}

TQor::CallLock TInkDatabase::Lock() const { return GetLibrary()->LockLoading(); }

std::optional<Lab> TInkDatabase::GetLab(const TQor::InkInfo& name) const {
  const InkHandle ink = NewInkByInfo(name);
  return ink ? ink->GetLabValue(nullptr, nullptr, TInk::RelativeTo::light) : std::nullopt;
}

TInkDatabase::TInkOrder TInkDatabase::SortInksByLHC(std::span<const TQor::InkInfo> inks) const {
  std::vector<Lab> labs;
  for (const TQor::InkInfo& ink : inks) labs.push_back(GetLab(ink).value_or(Lab{100, 0, 0}));

  // From 0 to 2 pi, beginning at the negative a axis: a = 50, b = 0 gives pi, and a = 0, b = -50
  // gives pi / 2.
  const auto hue = [&labs](int ink) { return std::atan2(labs[ink][2], labs[ink][1]) + std::numbers::pi; };
  const auto distanceFromBlack = [&labs](int ink) {
    return std::hypot(labs[ink][0], labs[ink][1], labs[ink][2]);
  };

  TInkOrder sorted;
  std::vector<int>& order = sorted.order;
  order.resize(labs.size());
  std::iota(order.begin(), order.end(), 0);
  auto coloured = order.end();
  if (order.size() >= 4) {
    const auto black = std::ranges::min_element(order, {}, distanceFromBlack);
    // With the black at place 1, [0, 1, 2, 3] becomes [0, 2, 3, 1]. The iterator that comes back
    // points at the black, so the sorting below leaves it at the end.
    coloured = std::rotate(black, black + 1, order.end());
  }
  // Stable, so inks of equal hue keep the order in which they were given.
  std::ranges::stable_sort(order.begin(), coloured, {}, hue);
  std::transform(order.begin(), coloured, std::back_inserter(sorted.hue), hue);
  return sorted;
}
