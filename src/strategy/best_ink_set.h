#pragma once

#include <span>

#include "ink/tink.h"
#include "tqor/best_ink_set.h"

class TColTransf;

// The inks of a job, and how near to its colour each is to be printed.
struct InksToCompare {
  std::span<const InkHandle> inks;    // none is null
  std::span<const double> opacities;  // of the first inks; the others have none
  double maxDeltaE;
  TQor::DifferenceFunction difference;
  bool useFirstTable;  // of each book whose inks go by a conversion table, from now on
};

// Tells how well the strategy prints them. 0 when done; -1 when one cannot be converted, and then the result
// tells what becomes of all, and how those before it print.
int FindBestInkSet(TColTransf& strategy, const InksToCompare& job, TQor::FindBestInkSetStruct& result);
