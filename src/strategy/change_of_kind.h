#pragma once

#include <memory>
#include <set>
#include <string_view>

#include "tqor/kinds.h"
#include "tqor/strategy.h"

// What becomes of a strategy as another kind.

// What the strategy uses that the other kind lacks. The parameters tell what the change would add.
std::set<TQor::ColTransfFeature> GetUnsupportedFeatures(
    const TColTransf& strategy, TQor::ColTransfType type,
    const TQor::ColTransfConversionParameters& parameters = {});

// The strategy as its file tells it, made one of the other kind, which has no name and is not stored. Inks
// that were modified, or have an option that the kind lacks, get the values that they printed with; features
// that it lacks are reset. The strategy itself when it is of that kind; null when its file cannot be
// read or an ink cannot be converted. Messages call the new strategy by `newName`.
std::shared_ptr<TColTransf> ChangeType(const std::shared_ptr<TColTransf>& strategy, TQor::ColTransfType type,
                                       std::string_view newName,
                                       const TQor::ColTransfConversionParameters& parameters);
