#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "library/new_ink_names.h"

class TLibrary;
namespace TQor {
class InkInfo;
}

// The colour strategies that use an object of the library, for the folders in which these objects stand. They
// stand below the strategies, which define the functions in strategy/dependent_strategies.cpp.

// Names in alphabetical order; none where the library has no strategies. The inks of their processes are not
// counted, and a curve is named with its ".dgc".
std::vector<std::string> ListStrategiesForProfile(const TLibrary& library, std::string_view process);
std::vector<std::string> ListStrategiesForLink(const TLibrary& library, std::string_view product,
                                               std::string_view link);
// Those that keep it for themselves: it follows their settings, and goes with them.
std::vector<std::string> ListStrategiesWithOwnLink(const TLibrary& library, std::string_view product,
                                                   std::string_view link);
std::vector<std::string> ListStrategiesForInkBook(const TLibrary& library, std::string_view book);
std::vector<std::string> ListStrategiesOnSubstrate(const TLibrary& library, const TQor::InkInfo& ink);
std::vector<std::string> ListStrategiesForPreset(const TLibrary& library, std::string_view ofBlack);
std::vector<std::string> ListStrategiesForRefinement(const TLibrary& library, std::string_view ofDeviceLinks);
std::vector<std::string> ListStrategiesForCurve(const TLibrary& library, std::string_view dotGainCurve);

// Before an object like 'device link "Name"' is removed: whether strategies or device links use it, by their
// names. A message tells one of them.
bool IsInUse(std::string_view object, const std::vector<std::string>& strategies,
             const std::vector<std::string>& links = {});

// What strategies say of an ink goes by its name in its book. Those that can only be read would lose it with
// another name.
std::vector<std::string> ListStrategiesThatKeepName(const TLibrary& library, const TQor::InkInfo& ink);
// Before a book is stored in which inks got new names: those that follow, and those that go on with the
// former ones.
struct StrategiesOfRenamedInks {
  std::vector<std::string> following, staying;
};
StrategiesOfRenamedInks ListStrategiesOfRenamedInks(const TLibrary& library, std::string_view book,
                                                    const NewInkNames& names, FetchedUsers fetched);
// After that: stores the new names in those of these files that are strategies, as far as they can be saved.
void SaveNewInkNamesOfStrategies(const TLibrary& library, std::span<const fs::path> files);

// What a strategy takes over from a change, before it is saved again.
struct StrategyUpdate {
  bool recalculatesLink = false;
  // The substrate, when it is an ink of this book. The device link and the advanced items follow it.
  std::string_view substrateBook{};
  bool updatesItems = false;
};
struct UpdatedStrategy {
  bool substrateFailed = false, linkFailed = false, savingFailed = false;
  std::string linkProduct{}, linkName{};  // of the cached device link that was recalculated
};
// Whoever holds the strategy goes on with it as it is. Shipped ones stay: nothing has failed then.
UpdatedStrategy UpdateStrategy(const TLibrary& library, const std::string& name,
                               const StrategyUpdate& update);
