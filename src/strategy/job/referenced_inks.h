#pragma once

#include <functional>

#include "tqor/inkinfo.h"

class TColTransf;

// Visits the inks that a strategy names, some of them more than once, until the visitor answers true; answers
// whether it did. Ink-book mappings stand for every ink of their books. Extra output inks are left out.
enum class WithProcessInks { no, yes };
bool AnyReferencedInk(TColTransf& strategy, WithProcessInks processInks,
                      const std::function<bool(const TQor::InkInfo&)>& visit);
