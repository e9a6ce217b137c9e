/*
 * Answers questions about processes by name, and lists those that match a type, a book or inks.
 * Questions about one process mostly go through Ask, which supplies a fallback when the name is
 * not found. The lists work on a copy of the handles, so mutex_ is not held while names and inks
 * are compared.
 */
#include <algorithm>
#include <cmath>

#include "ink/database/tinkdatabase.h"
#include "inkset/ink_matching.h"
#include "library/dependent_strategies.h"
#include "library/tlibrary.h"
#include "process/dependent_links.h"
#include "process/tprocfac.h"
#include "tqor/tqor_db.h"

namespace {

// What the question finds for the process; without one, `unknown`.
template <class Answer, class Question>
Answer Ask(const std::shared_ptr<TProc>& proc, Answer unknown, Question question) {
  // std::invoke lets the question be a member function or a lambda. The type of `unknown` sets the
  // type of the answer.
  return proc ? std::invoke(question, *proc) : unknown;
}

}  // namespace

std::string TProcFac::GetType(std::string_view name) const {
  return Ask(FindProc(name), std::string(), &TProc::GetType);
}

int TProcFac::GetNrs(std::string_view name) const { return Ask(FindProc(name), 0, &TProc::GetNrInks); }

int TProcFac::GetKInk(std::string_view name) const { return Ask(FindProc(name), -1, &TProc::GetKInk); }

// A missing process gives -1 from GetKInk, and so false here.
bool TProcFac::GetBPres(std::string_view name) const { return GetKInk(name) == 3; }

bool TProcFac::GetCDBSupp(std::string_view name) const {
  return Ask(FindProc(name), false,
             [](const TProc& proc) { return proc.GetHeader().supportsColourDatabase; });
}

bool TProcFac::IsICCProc(std::string_view name) const {
  return Ask(FindProc(name), false, &TProc::IsICCProc);
}

// Gives 0 if the range can be used. Both ends lose their fractions first, so 0.2 and 0.9 become 0
// and 0 and the result is -1. The outputs are set even then; only a missing process leaves them
// untouched.
int TProcFac::GetValueRange(std::string_view name, double& white, double& full) const {
  const auto proc = FindProc(name);
  if (!proc) return -1;
  white = std::trunc(proc->GetHeader().white);
  full = std::trunc(proc->GetHeader().full);
  return white == full ? -1 : 0;
}

TQor::InkSet TProcFac::GetInkSetNumber(std::string_view name) const {
  return Ask(FindProc(name), TQor::InkSet::Unknown, [](const TProc& proc) { return proc.GetInkSet(false); });
}

std::vector<TQor::InkInfo> TProcFac::GetProcInfo(std::string_view name) const {
  return Ask(FindProc(name), std::vector<TQor::InkInfo>(), &TProc::GetInkInfo);
}

// `names` may be null. Otherwise the users are appended to what it already holds.
bool TProcFac::IsProcReferenced(std::string_view name, TQor::ProcReferences* names) const {
  const auto strategies = ListStrategiesForProfile(*GetLibrary(), name);
  const auto inks = GetLibrary()->GetInkDatabase();
  const auto books = inks ? inks->GetBooksOfPress(name) : std::vector<std::string>();
  if (names) {
    names->strategies.insert(names->strategies.end(), strategies.begin(), strategies.end());
    names->inkBooks.insert(names->inkBooks.end(), books.begin(), books.end());
  }
  // IsUsedByLinks must stand first: it also adds the links to `names`, and behind a true operand
  // it would be skipped.
  return IsUsedByLinks(*GetLibrary(), name, names) || !strategies.empty() || !books.empty();
}

// ---- lists ----

std::vector<std::shared_ptr<TProc>> TProcFac::ScanProcObjects() const {
  // The handles keep the processes alive after the lock is gone. While a caller has them,
  // RemoveProc sees these processes as held.
  const std::scoped_lock lock(mutex_);
  return procs_.Objects();
}

// An empty field of the filter lets everything pass, and the others must all match. Processes
// outside the database are left out.
std::vector<std::string> TProcFac::ScanProcesses(const Filter& filter) const {
  const auto isInBook = [&](const ProcHeader::Ink& ink) { return EqualsCi(ink.group, filter.book); };
  std::vector<std::string> names;
  for (const auto& proc : ScanProcObjects())
    if (proc->IsDatabaseProc() && (filter.type.empty() || EqualsCi(proc->GetType(), filter.type)) &&
        (filter.book.empty() || std::ranges::any_of(proc->GetHeader().inks, isInBook)) &&
        (filter.inks.empty() || MatchInkLists(*GetLibrary(), filter.inks, -1, proc->GetInkInfo(), -1)))
      names.push_back(proc->GetName());
  return names;
}

// Book and name must match in the same ink; the book of one and the name of another don't count.
// Unlike ScanProcesses, this includes processes outside the database, except those whose names
// start with "_tmp_".
std::vector<std::string> TProcFac::GetProcFromInk(std::string_view book,
                                                  std::string_view completeInkName) const {
  const auto isAsked = [&](const TQor::InkInfo& ink) {
    return EqualsCi(ink.GetBookName(), book) && EqualsCi(ink.GetInkName(), completeInkName);
  };
  std::vector<std::string> names;
  for (const auto& proc : ScanProcObjects())
    if (!proc->GetName().starts_with("_tmp_") && std::ranges::any_of(proc->GetInkInfo(), isAsked))
      names.push_back(proc->GetName());
  return names;
}
