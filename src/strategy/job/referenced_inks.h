#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "tqor/inkinfo.h"
#include "tqor/kinds.h"

class TColTransf;
class TProc;
struct StrategySettings;

// Visits the inks that a strategy names, some of them more than once, until the visitor answers true; answers
// whether it did. Ink-book mappings stand for every ink of their books. Extra output inks are left out.
// Of process inks, some count only by their names: see PrintsByColourOf.
enum class WithProcessInks { no, yes, whoseColourCounts };
bool AnyReferencedInk(TColTransf& strategy, WithProcessInks processInks,
                      const std::function<bool(const TQor::InkInfo&)>& visit);

// Whether a strategy prints otherwise where a library has another ink of that name. Measured presses tell by
// themselves what their standard inks print, but those that are made of inks don't; and spot inks that share
// a link with these lie over those of the library.
bool PrintsByColourOf(const TQor::InkInfo& ink, TColTransf& strategy);
// Of one that has still to come. Its source is the first press; null for one that nobody has.
bool PrintsByColourOf(const TQor::InkInfo& ink, const StrategySettings& settings, TQor::ColTransfType type,
                      const std::vector<std::shared_ptr<TProc>>& presses);
