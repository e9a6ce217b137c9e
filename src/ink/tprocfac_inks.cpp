/*
 * Makes processes from inks, from another process or from an ink set, and single inks from the
 * values of a process. MakeProc first builds the wanted process and uses it as a pattern to look
 * for an existing one; only when none fits does the new one get a name and enter the tables.
 * MakeProcForInkSet collects its inks and leaves the rest to MakeProc. The mutex guards the
 * tables, while the loading lock of the library spans the whole making of a process.
 */
#include <algorithm>

#include "ink/database/tinkdatabase.h"
#include "ink/tprocink.h"
#include "ink/tprocunified.h"
#include "inkset/ink_matching.h"
#include "inkset/inksettable.h"
#include "library/tlibrary.h"
#include "platform/colour/reflectance.h"
#include "platform/text/messages.h"
#include "process/tprocfac.h"

std::shared_ptr<TProc> TProcFac::MakeProc(const Inks& wanted) {
  const auto loading = GetLibrary()->LockLoading();
  const auto fail = [] {
    error_mess_fl("TProcFac::MakeProc : Cannot make process!");
    return std::shared_ptr<TProc>();
  };
  // Later steps can rely on at least one ink and on none being null. This also catches an ink that
  // MakeProcForInkSet could not get.
  if (wanted.inks.empty() || std::ranges::count(wanted.inks, nullptr) > 0) return fail();
  const auto proc =
      std::make_shared<TProcInk>(GetLibrary(), TProcInk::Inks{.inks = wanted.inks,
                                                              .kInk = wanted.kInk,
                                                              .illuminant = wanted.illuminant,
                                                              .background = wanted.background,
                                                              .overprintModel = wanted.overprintModel});
  if (proc->GetErrorCode() != 0) return fail();
  // If the search finds a process, the one just built is dropped without ever having been named or
  // listed. Processes made from inks are tried before the one with the wanted name.
  if (!wanted.alwaysNew && !IsDBSearchDisabled()) {
    if (auto same = FindProcOfInks(*proc)) return same;
    if (auto same = FindProcWithInks(*proc, wanted.name)) return same;
  }
  // A name that is empty or already in use is replaced by a unique one. The wanted name is then
  // kept as the proposed one.
  const bool isFree = !wanted.name.empty() && !FindProc(wanted.name);
  proc->SetName(isFree ? wanted.name : MakeUniqueName());
  if (!isFree) proc->SetProposedName(wanted.name);
  proc->SetFileName(proc->GetName());
  // Taken only now, as FindProcOfInks locks the same mutex during the search.
  const std::scoped_lock lock(mutex_);
  procs_.Add(proc, TProcTable::Keep::whileHeld);
  // This list holds processes weakly, so it doesn't keep them alive; FindProcOfInks clears out
  // those that are gone.
  inkProcs_.push_back(proc);
  return proc;
}

std::shared_ptr<TProc> TProcFac::FindProcOfInks(TProc& wanted) {
  std::vector<std::shared_ptr<TProc>> known;
  {
    // Only the copying is done under the mutex. The comparisons work on the copies, which keep
    // their processes alive meanwhile.
    const std::scoped_lock lock(mutex_);
    std::erase_if(inkProcs_, [](const auto& proc) { return proc.expired(); });
    for (const auto& proc : inkProcs_) known.push_back(proc.lock());
  }
  const auto isSame = [&](const std::shared_ptr<TProc>& proc) {
    // A process may have gone between the clearing and the copying, which leaves a null here.
    return proc && proc->GetErrorCode() == 0 && proc->GetKInk() == wanted.GetKInk() &&
           proc->GetHeader().illum == wanted.GetHeader().illum &&
           proc->GetOverprintModel() == wanted.GetOverprintModel() && proc->IsSameProcess(wanted);
  };
  const auto same = std::ranges::find_if(known, isSame);
  return same == known.end() ? nullptr : *same;
}

std::shared_ptr<TProc> TProcFac::FindProcWithInks(TProc& wanted, std::string_view name) {
  const auto proc = AddProcReference(FindProc(name));
  if (!proc || !proc->IsOnBackground(wanted.GetWFC().get())) return nullptr;
  // An ink process loads its inks before they are compared: what a file calls inks without a book means
  // others now.
  if (proc->IsInkDefined() && (proc->Load() != 0 || proc->GetOverprintModel() != wanted.GetOverprintModel()))
    return nullptr;
  // Whether the same inks in another order still match depends on the factory's setting.
  const auto match = respectsInkOrder_ ? MatchInkInfoLists : MatchInkLists;
  if (!match(*GetLibrary(), wanted.GetInkInfo(), wanted.GetKInk(), proc->GetInkInfo(), proc->GetKInk()))
    return nullptr;
  // Matching lists are not enough: each place must be found too, and a single -1 refuses the
  // process. The answer is the part of the process that these places pick.
  const auto places = wanted.MapInksTo(*proc);
  return std::ranges::count(places, -1) == 0 ? MakePart(proc, places) : nullptr;
}

// Unlike MakeProc, this doesn't look for an equal process, so each successful call makes a new
// one. The base must not be null when the wanted name is empty or taken, since the unique name is
// built from its name.
std::shared_ptr<TProc> TProcFac::MakeUnifiedProc(const Unified& wanted) {
  const auto loading = GetLibrary()->LockLoading();
  const auto proc = std::make_shared<TProcUnified>(GetLibrary(), wanted);
  if (proc->GetErrorCode() != 0) {
    error_mess_fl("TProcFac::MakeUnifiedProc : Cannot make process!");
    return nullptr;
  }
  const bool isFree = !wanted.name.empty() && !FindProc(wanted.name);
  proc->SetName(isFree ? wanted.name : MakeUniqueName(wanted.base->GetName()));
  proc->SetFileName(proc->GetName());
  const std::scoped_lock lock(mutex_);
  // Not entered among the ink processes, so FindProcOfInks doesn't find it.
  procs_.Add(proc, TProcTable::Keep::whileHeld);
  return proc;
}

std::shared_ptr<TProc> TProcFac::MakeProcForInkSet(TQor::InkSet set) {
  const auto database = GetLibrary()->GetInkDatabase();
  const auto codes = GetInkSetInksInInkSet(set);
  if (!database || codes.empty()) return nullptr;
  Inks wanted;
  for (const TQor::InkInfo& ink : GetInksInInkSet(set)) wanted.inks.push_back(database->NewInkByInfo(ink));
  const auto black = std::ranges::find(codes, TQor::InkSetInk::Black);
  // The place among the codes is used as the place among the inks, so both lists must have the
  // same order. With black as the fourth code, this is 3.
  if (black != codes.end()) wanted.kInk = static_cast<int>(black - codes.begin());
  return MakeProc(wanted);
}

std::shared_ptr<TInk> TProcFac::MakeInkFromProcessValues(std::string_view process,
                                                         std::span<const double> values, double opacity) {
  const auto database = GetLibrary()->GetInkDatabase();
  const auto proc = MakeProc(process);
  if (!database || !proc || proc->GetNrInks() == 0 || std::ssize(values) < proc->GetNrInks()) return nullptr;
  // Values beyond the number of inks are ignored; too few were refused above.
  std::vector<double> stored(values.begin(), values.begin() + proc->GetNrInks());
  // A single dark colour doesn't tell percents from others, so none are taken for them.
  if (EqualsCi(proc->GetType(), "spec") && FindReflectanceOfWhite(stored) != 1.0) return nullptr;
  // Only the first value, the lightness, is checked.
  if (EqualsCi(proc->GetType(), "lab") && !IsLightnessOfPrint(stored[0])) return nullptr;
  if (!proc->IsPseudoProc() && !EqualsCi(proc->GetType(), "spec")) {
    double white, full;
    if (GetValueRange(process, white, full) != 0) return nullptr;
    // Values come in with 1 for white and 0 for full, and are stretched to the range of the
    // process. With white at 0 and full at 100, 0.25 becomes 100 + 0.25 * (0 - 100) = 75.
    for (double& value : stored) value = full + std::clamp(value, 0.0, 1.0) * (white - full);
  }
  return database->NewColorInk(proc->GetName(), stored, std::clamp(opacity, 0.0, 1.0));
}
