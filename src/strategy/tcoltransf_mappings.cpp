/*
 * Keeps the lists that replace inks or books of a job by others, or shift the colour of an ink.
 * What is added is checked for empty names, completed from the library and stored, and then the
 * simulations are discarded because they rest on the old lists. A target that the library lacks is
 * stored all the same and told as a problem. Mappings are removed by index, modifications by their
 * ink.
 */
#include <algorithm>
#include <utility>

#include "ink/database/tinkdatabase.h"
#include "inkset/ink_matching.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "platform/text/has_index.h"
#include "platform/text/reasons.h"
#include "strategy/tcoltransf.h"

// Which inks a strategy prints in place of those of a job, and what it changes of them.

// ---- mappings ----

int TColTransf::AddInkMapping(const InkMapping& mapping) {
  // The first empty name ends the call with its own message, before anything is stored. Mappings
  // that are there already are not compared, so the same source can be in the list twice.
  const std::pair<const std::string&, const char*> names[] = {
      {mapping.from.GetBookName(), "source ink book"},
      {mapping.from.GetInkName(), "source ink"},
      {mapping.to.GetBookName(), "destination ink book"},
      {mapping.to.GetInkName(), "destination ink"}};
  for (const auto& [name, what] : names)
    if (name.empty())
      return Refuse("TColTransf::AddInkMapping : Specified " + std::string(what) + " name is empty");
  settings_.inkMappings.push_back(
      {CompleteInk(*GetLibrary(), mapping.from), CompleteInk(*GetLibrary(), mapping.to)});
  Discard(kSimulations);
  const auto inks = GetLibrary()->GetInkDatabase();
  const std::string place = " in the book \"" + mapping.to.GetBookName() + "\"";
  // Without an ink database nothing can be looked up, and the ink does not count as missing. The
  // result is 0 either way, since the mapping has been stored.
  const bool isMissing = inks && !inks->FindInkOfJobs(mapping.to);
  TellProblem("AddInkMapping", isMissing ? ThereIsNo("ink", mapping.to.GetInkName(), {}, place) : "");
  return 0;
}

int TColTransf::RemoveInkMapping(int index) {
  // An index out of range gives -1 and leaves both the list and the simulations as they are.
  if (!HasIndex(settings_.inkMappings, index)) return -1;
  settings_.inkMappings.erase(settings_.inkMappings.begin() + index);
  Discard(kSimulations);
  return 0;
}

int TColTransf::AddInkBookMapping(const InkBookMapping& mapping) {
  if (mapping.from.empty() || mapping.to.empty())
    return Refuse("TColTransf::AddInkBookMapping : Specified source ink book name is empty");
  // The entry is stored as given and its books are resolved in place through this reference.
  // Nothing may be added to the list in between, or the reference could dangle. Without a database
  // the names stay as given.
  InkBookMapping& added = settings_.inkBookMappings.emplace_back(mapping);
  Discard(kSimulations);
  const auto inks = GetLibrary()->GetInkDatabase();
  if (!inks) return 0;
  // A book that cannot be resolved keeps the name that was passed in.
  for (std::string* const book : {&added.from, &added.to})
    *book = inks->ResolveBookName(*book).value_or(*book);
  // Just the target is checked. An unknown source book is stored without a word.
  const bool isMissing = !inks->ResolveBookName(added.to);
  TellProblem("AddInkBookMapping", isMissing ? ThereIsNo("ink book", added.to, inks->GetBooks()) : "");
  return 0;
}

int TColTransf::RemoveInkBookMapping(int index) {
  if (!HasIndex(settings_.inkBookMappings, index)) return -1;
  settings_.inkBookMappings.erase(settings_.inkBookMappings.begin() + index);
  Discard(kSimulations);
  return 0;
}

void TColTransf::ClearInkMapping() { Empty(settings_.inkMappings, kSimulations); }
void TColTransf::ClearInkBookMapping() { Empty(settings_.inkBookMappings, kSimulations); }

bool TColTransf::InkBookMappingsUseBook(std::string_view book) const {
  return std::ranges::any_of(settings_.inkBookMappings, [&](const InkBookMapping& mapping) {
    return EqualsCi(mapping.from, book) || EqualsCi(mapping.to, book);
  });
}

// Finds what the book mappings mean for a single ink, which may be on either side. With a mapping
// from book A to B, the ink Red of A gives A Red to B Red if B has a Red; asked for Red of B, the
// same pair comes back if A has one.
std::vector<InkMapping> TColTransf::FindMappingsByBook(const TQor::InkInfo& ink) const {
  std::vector<InkMapping> found;
  const auto inks = GetLibrary()->GetInkDatabase();
  const std::string &book = ink.GetBookName(), &name = ink.GetInkName();
  for (const auto& mapping : settings_.inkBookMappings) {
    const bool isFrom = EqualsCi(mapping.from, book);
    if (!isFrom && !EqualsCi(mapping.to, book)) continue;
    const TQor::InkInfo from(mapping.from, name), to(mapping.to, name);
    // A mapping of the single ink outranks that of its book, so the pair is left out.
    const bool isMapped = std::ranges::any_of(settings_.inkMappings,
                                              [&](const InkMapping& single) { return single.from == from; });
    // The side that was asked for is taken as given, and the other is looked up. Without a
    // database no pair is found.
    if (!isMapped && inks && inks->NewInkByInfo(isFrom ? to : from)) found.push_back({from, to});
  }
  return found;
}

// ---- modifications ----

int TColTransf::SetInkModification(const TInkModification& modification) {
  if (modification.ink.GetBookName().empty() || modification.ink.GetInkName().empty())
    return Refuse("TColTransf::SetInkModification : Bad ink or ink book name");
  if (modification.labOffsets.empty())
    return Refuse("TColTransf::SetInkModification : Bad percentage or modifications table");
  TInkModification added = modification;
  added.ink = CompleteInk(*GetLibrary(), modification.ink);
  auto& all = settings_.inkModifications;
  // Looked up by the completed ink, the form that is stored here. An ink that has a modification
  // gets the new one in its old place, so it does not appear twice.
  const auto old = std::ranges::find(all, added.ink, &TInkModification::ink);
  if (old == all.end())
    all.push_back(std::move(added));
  else
    *old = std::move(added);
  Discard(kSimulations);
  return 0;
}

int TColTransf::RemoveInkModification(const TQor::InkInfo& ink) {
  if (ink.GetBookName().empty() || ink.GetInkName().empty())
    return Refuse("TColTransf::RemoveInkModification : Bad ink or ink book name");
  // Entries are compared with the completed ink and with the ink as given, so one stored in either
  // form is found.
  const auto isOfInk = [known = CompleteInk(*GetLibrary(), ink), &ink](const TInkModification& old) {
    return old.ink == known || old.ink == ink;
  };
  // An ink without a modification is no error: the result is 0, and the simulations stay.
  if (std::erase_if(settings_.inkModifications, isOfInk) > 0) Discard(kSimulations);
  return 0;
}

void TColTransf::ClearInkModification() { Empty(settings_.inkModifications, kSimulations); }
