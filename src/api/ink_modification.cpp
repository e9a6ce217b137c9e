/*
 * Lets host programs make ink modifications and read them back. The making function checks its
 * whole input before it builds the object, which pairs each tint percentage with three differences
 * and may carry an opacity. The getters take a shared handle to a const object and answer a null
 * handle with a null pointer, 0 or -1, depending on the getter.
 */
#include "tqor/ink_modification.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "api/exported.h"
#include "ink/tinkmodification.h"
#include "platform/numeric/finite.h"
#include "platform/text/has_index.h"

using ModificationHandle = std::shared_ptr<const TInkModification>;

std::shared_ptr<TInkModification> TQor_InkModificationNew(const char* book, const char* ink, int count,
                                                          const double* percentages,
                                                          const double* const* differences, double opacity) {
  if (View(book).empty() || View(ink).empty() || count <= 0 || !percentages || !differences)
    return Told(std::shared_ptr<TInkModification>());
  const std::span tints(percentages, count);
  // NaN fails both comparisons, so it is refused here without a check of its own, while 0 and 100
  // pass.
  const auto isTint = [](double percentage) { return percentage >= 0 && percentage <= 100; };
  // The differences come as three rows of count numbers each, so differences[1][4] is the second
  // difference of the fifth tint.
  const bool areNumbers =
      std::isfinite(opacity) && std::ranges::all_of(std::span(differences, 3), [=](auto row) {
        return AllFinite({row, tints.size()});
      });
  if (!std::ranges::all_of(tints, isTint) || !areNumbers) {
    error_mess_fl("An ink is modified by numbers, at tints from 0 to 100 percent.");
    return nullptr;
  }
  return Guarded(std::shared_ptr<TInkModification>(), [&] {
    auto modification = std::make_shared<TInkModification>(TInkModification{{book, ink}});
    for (int i = 0; i < count; ++i)
      modification->labOffsets.push_back(
          {percentages[i], {differences[0][i], differences[1][i], differences[2][i]}});
    // A negative opacity means that none is given: -0.5 is not stored, and
    // TQor_InkModificationGetOpacity then answers -1.
    if (opacity >= 0) modification->opacity = opacity;
    return modification;
  });
}

const char* TQor_InkModificationGetBookName(ModificationHandle modification) {
  return Told(modification ? modification->ink.GetBookNamePtr() : nullptr);
}

const char* TQor_InkModificationGetInkName(ModificationHandle modification) {
  return Told(modification ? modification->ink.GetInkNamePtr() : nullptr);
}

int TQor_InkModificationGetNumberOfPercentages(ModificationHandle modification) {
  return Told(modification ? static_cast<int>(modification->labOffsets.size()) : -1);
}

// An index out of range gives 0, which is also a valid tint, so callers compare the index with the
// number of percentages first.
double TQor_InkModificationGetPercentage(ModificationHandle modification, int index) {
  return modification && HasIndex(modification->labOffsets, index) ? modification->labOffsets[index].first
                                                                   : 0;
}

double TQor_InkModificationGetModification(ModificationHandle modification, int index, int row) {
  if (!modification || !HasIndex(modification->labOffsets, index)) return 0;
  const auto& differences = modification->labOffsets[index].second;
  return HasIndex(differences, row) ? differences[row] : 0;
}

double TQor_InkModificationGetOpacity(ModificationHandle modification) {
  return Told(modification ? modification->opacity.value_or(-1) : -1);
}
