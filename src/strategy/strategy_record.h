#pragma once

#include <memory>
#include <string>
#include <string_view>

class TColTransf;
class TLibrary;
namespace TQor {
class CloudState;
class InkInfo;
class TReferencedObjectsVersionInfo;
}  // namespace TQor

// What a repository of shared colours has to know of a stored strategy: whether that is a copy, and what it
// depends on. Both belong to its name, and follow what others write of it.

TQor::CloudState& GetCloudState(const TLibrary& library, std::string_view strategy);
bool IsCloudCache(const TColTransf& strategy);

using StrategyRecord = TQor::TReferencedObjectsVersionInfo;
std::shared_ptr<StrategyRecord> FindRecord(const std::shared_ptr<TLibrary>& library,
                                           std::string_view strategy);  // null without one
// False when there is one, and when something that the strategy needs is missing.
bool CreateRecord(TColTransf& strategy);
// Enters what the strategy depends on now, in place of what it depended on. Names what the library lacks.
std::string FillRecord(TColTransf& strategy, StrategyRecord& record);

// What is printed in place of others, or has to be converted. Jobs bring the other inks that no book has, and
// processes the colours of screens.
bool NeedsColourOf(const TColTransf& strategy, const TQor::InkInfo& ink);
