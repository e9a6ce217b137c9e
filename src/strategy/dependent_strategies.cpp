/*
 * Finds the strategies that depend on an object of the library, and brings strategies up to date
 * after such an object has changed. The lists come from the strategy factory by way of Ask, and
 * some are then narrowed by looking at each strategy. IsInUse turns such lists into a message for
 * the user. The functions that save work on a copy of the strategy and store it under the same
 * name.
 */
#include "library/dependent_strategies.h"

#include <functional>
#include <set>

#include "cloud/cloud_state.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "platform/text/names.h"
#include "strategy/strategy_record.h"
#include "strategy/tcoltransf_fac.h"

namespace {

// Question is a pointer to a member function of the factory. A library without that factory gives
// an empty list, the same as when nothing is found. Callers that filter the names may therefore
// use the factory unchecked: if there is a name, there is a factory.
template <class Question, class... Object>
std::vector<std::string> Ask(const TLibrary& library, Question question, const Object&... object) {
  const auto strategies = library.GetColTransfFac();
  return strategies ? std::invoke(question, *strategies, object...) : std::vector<std::string>();
}

// The names are copied before the first call, which empties the substrate in the settings they
// come from. Setting them again then makes the strategy take the colour anew. If either call
// fails, the result is false.
bool TakeSubstrateAgain(TColTransf& strategy) {
  const TQor::InkInfo substrate = strategy.GetSettings().substrate;
  return strategy.SetOverruleSubstrateColor({}, {}) == 0 &&
         strategy.SetOverruleSubstrateColor(substrate.GetBookName(), substrate.GetInkName()) == 0;
}

}  // namespace

std::vector<std::string> ListStrategiesForProfile(const TLibrary& library, std::string_view process) {
  return Ask(library, &TColTransfFac::ListForProfile, process);
}

std::vector<std::string> ListStrategiesForLink(const TLibrary& library, std::string_view product,
                                               std::string_view link) {
  return Ask(library, &TColTransfFac::ListForPL, product, link);
}

std::vector<std::string> ListStrategiesWithOwnLink(const TLibrary& library, std::string_view product,
                                                   std::string_view link) {
  return Ask(library, &TColTransfFac::ListWithOwnPL, product, link);
}

std::vector<std::string> ListStrategiesForInkBook(const TLibrary& library, std::string_view book) {
  return Ask(library, &TColTransfFac::ListForInkBook, book, WithProcessInks::no);
}

// The factory names strategies that use the ink in some way. Each is loaded to keep just those
// that have it as their substrate, and one that can't be loaded is dropped.
std::vector<std::string> ListStrategiesOnSubstrate(const TLibrary& library, const TQor::InkInfo& ink) {
  auto names = Ask(library, &TColTransfFac::ListForInk, ink, WithProcessInks::no);
  std::erase_if(names, [&](const std::string& name) {
    const auto strategy = library.GetColTransfFac()->GetColTransf(name);
    return !strategy || strategy->GetSettings().substrate != ink;
  });
  return names;
}

std::vector<std::string> ListStrategiesForPreset(const TLibrary& library, std::string_view ofBlack) {
  return Ask(library, &TColTransfFac::ListForPreset, ofBlack);
}

std::vector<std::string> ListStrategiesForRefinement(const TLibrary& library,
                                                     std::string_view ofDeviceLinks) {
  return Ask(library, &TColTransfFac::ListForProcLinkRefinementFile, ofDeviceLinks);
}

std::vector<std::string> ListStrategiesForCurve(const TLibrary& library, std::string_view dotGainCurve) {
  return Ask(library, &TColTransfFac::ListForDGC, dotGainCurve);
}

// Names one user only, a strategy before a link. For the object "curve" and the strategies A and
// B, the message is: The curve is in use by the strategy "A".
bool IsInUse(std::string_view object, const std::vector<std::string>& strategies,
             const std::vector<std::string>& links) {
  if (strategies.empty() && links.empty()) return false;
  // The quote opened here is closed in the message below.
  const std::string user =
      strategies.empty() ? "device link \"" + links.front() : "strategy \"" + strategies.front();
  error_mess_fl("The " + std::string(object) + " is in use by the " + user + "\".");
  return true;
}

// Keeps the write-protected strategies, which can't be saved with a new name for the ink.
std::vector<std::string> ListStrategiesThatKeepName(const TLibrary& library, const TQor::InkInfo& ink) {
  auto names = Ask(library, &TColTransfFac::ListNamingInk, ink);
  std::erase_if(names, [&](const auto& name) { return !library.GetColTransfFac()->IsWriteProtected(name); });
  return names;
}

// Asks by the former names, so the strategies must still carry them when this is called.
StrategiesOfRenamedInks ListStrategiesOfRenamedInks(const TLibrary& library, std::string_view book,
                                                    const NewInkNames& names, FetchedUsers fetched) {
  // A set, since a strategy that names several of the inks must be listed once.
  std::set<std::string> users;
  for (const auto& [former, name] : names)
    for (std::string& user :
         Ask(library, &TColTransfFac::ListNamingInk, TQor::InkInfo(std::string(book), former)))
      users.insert(std::move(user));
  StrategiesOfRenamedInks result;
  for (const std::string& user : users) {
    // A copy from a repository stays only if the caller asks for that; write protection holds in
    // both cases.
    const bool stays = library.GetColTransfFac()->IsWriteProtected(user) ||
                       (fetched == FetchedUsers::stay && GetCloudState(library, user).IsCopy());
    (stays ? result.staying : result.following).push_back(user);
  }
  return result;
}

void SaveNewInkNamesOfStrategies(const TLibrary& library, std::span<const fs::path> files) {
  const auto strategies = library.GetColTransfFac();
  // Paths are compared as written, so a file counts only if its folder is spelled like this one.
  const fs::path folder = library.GetPath("coltrfrm", {}, {}, "w");
  for (const fs::path& file : files) {
    if (!strategies || file.parent_path() != folder) continue;
    const std::string name = TQor_DecodeIllegalCharacters(file.stem().native());
    // Must come before the copy is taken, or the copy could hold what was read before the file
    // changed.
    strategies->ReadAgain(name);
    if (const auto strategy = strategies->GetColTransf(name, TColTransfFac::Share::copy))
      strategies->SaveColTransf(strategy, name, TColTransfFac::Existing::replace);
  }
}

// An empty result means that nothing was done, as for a strategy that is write-protected or can't
// be loaded. It reports no failure.
UpdatedStrategy UpdateStrategy(const TLibrary& library, const std::string& name,
                               const StrategyUpdate& update) {
  const auto strategies = library.GetColTransfFac();
  if (!strategies || strategies->IsWriteProtected(name)) return {};
  const auto strategy = strategies->GetColTransf(name, TColTransfFac::Share::copy);
  if (!strategy) return {};

  const auto& settings = strategy->GetSettings();
  // An empty book means that no substrate has changed.
  const bool hasNewSubstrate =
      !update.substrateBook.empty() && EqualsCi(settings.substrate.GetBookName(), update.substrateBook);
  if (hasNewSubstrate && !TakeSubstrateAgain(*strategy)) return {.substrateFailed = true};

  UpdatedStrategy updated;
  if (update.recalculatesLink || hasNewSubstrate) {
    // Noted before the calculation, so the caller learns which cached link was meant even if it
    // fails.
    if (settings.linkPolicy == TQor::ColTransfDeviceLinkPolicy::Cached) {
      updated.linkProduct = settings.linkProduct;
      updated.linkName = settings.linkName;
    }
    updated.linkFailed = !strategy->RecalculateDeviceLink();
    // A substrate is saved with the link that belongs to it.
    if (updated.linkFailed && hasNewSubstrate) return updated;
  }
  // Reached also when a link without a new substrate has failed: the items are then still updated
  // if asked for, and the strategy is saved.
  if (update.updatesItems || hasNewSubstrate)
    strategy->AdvItemUpdateAll(TQor::ColTransfRecalculateAdvItem{1});
  updated.savingFailed = strategies->SaveColTransf(strategy, name, TColTransfFac::Existing::update) != 0;
  return updated;
}
