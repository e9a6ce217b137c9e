/*
 * Changes a book in memory: its pages, its inks, and their names and places. Such a change runs
 * inside Change, which locks the files first and marks the book as changed only on success;
 * changes of inks also pass the check for write protection in ChangeInks. TakeInk and PutInk keep
 * the table and the names of colours in step, and changedInks_ collects the keys whose colours
 * Flush has to remove or store. Write protection is the exception, as it goes straight to the
 * file.
 */
#include <algorithm>

#include "ink/book/group_colours.h"
#include "ink/book/tinkbookrdb.h"
#include "library/tlibrary.h"
#include "platform/files/files.h"
#include "platform/text/topic_text.h"
#include "platform/text/words.h"

// Changes of a book. They are in memory until Flush.

using JsonHelpers::ToLower;
using namespace TQor::InkBook;

namespace {

// A missing solid on either side counts as a difference, so values given by hand are not carried
// over on a guess.
bool HaveSameSolid(const TInk& ink, const TInk& other) {
  const ColourHandle a = ink.GetInkOnWhite(), b = other.GetInkOnWhite();
  return a && b && a->GetProcess() == b->GetProcess() &&
         std::ranges::equal(a->GetStoredValues(), b->GetStoredValues());
}

}  // namespace

ChangeOutcome TInkBookRdb::Change(const std::function<ChangeOutcome()>& change) {
  // A failed first change gives the lock back. After an earlier successful change the lock must
  // stay, since it guards what is not yet stored.
  const bool wasLocked = lock_ != nullptr;
  if (ChangeOutcome locked = Lock(); !locked) return locked;
  ChangeOutcome made = change();
  if (!made) {
    if (!wasLocked) lock_.reset();
    return made;
  }
  isChanged_ = true;
  GetLibrary()->RaiseChangeNumber();
  return made;
}

ChangeOutcome TInkBookRdb::ChangeInks(const std::function<ChangeOutcome()>& change) {
  // The protection is checked inside Change, after Lock has reread files that others modified, so
  // the flags are the current ones.
  return Change([&] {
    return IsInReadArea() || IsWriteProtected() || IsSystemWriteProtected() ? Refuse("is write-protected")
                                                                            : change();
  });
}

// ---- the book ----

ChangeOutcome TInkBookRdb::SetWriteProtected(bool isProtected) {
  constexpr std::string_view kWriteProtected = "write protected";
  const bool wasLocked = lock_ != nullptr;
  if (ChangeOutcome locked = Lock(); !locked) return locked;
  const fs::path file = TIdbGroup::GetPath(*GetLibrary(), groupName_, TIdbGroup::File::inks);
  // The file is read anew and just one item is replaced, so what else it says is kept, and unsaved
  // changes of this book don't get into it.
  const auto bytes = ReadFile(file);
  TopicText text = TopicText::Parse(bytes.value_or(""));
  RdbTopic* const general = text.Find("General");
  // The item is never added: a file without it leads to the refusal below.
  const bool hasItem = general && general->Find(kWriteProtected);
  if (hasItem) general->Set(kWriteProtected, isProtected ? "TRUE" : "FALSE");
  const bool isDone = hasItem && SaveFile(file, text.Format("=\t"));
  if (isDone) {
    group_.isWriteProtected = isProtected;
    // The book's own write must not look like one by somebody else, or the next check would reread
    // the files.
    lastSeen_ = groupSeen_ = LookAgain(lastSeen_);
    lastModified_.reset();
  }
  // The lock stays if the book was already being edited, because it then belongs to changes that
  // wait for Flush.
  if (!wasLocked) lock_.reset();
  return isDone ? ChangeOutcome()
                : Refuse("could not be protected or opened in the file " + Ostrel::ToUTF8String(file));
}

ChangeOutcome TInkBookRdb::AddPage() {
  // Change is used here and not ChangeInks, since pages may be added to a protected book too. The
  // count in dimensions_ and the table must grow together.
  return Change([this] {
    ++dimensions_.pages;
    table_.AddPage();
    return ChangeOutcome();
  });
}

// ---- which inks it has ----

void TInkBookRdb::PutInk(InkHandle ink, TBookPosition position) {
  std::string key = ToLower(ink->GetName());
  // CanTakeInk looks here for another ink whose name gives the same colour name. Two such inks
  // would share their stored colours.
  keysOfColours_[GetColourName(ink->GetName())] = key;
  table_.Put(std::move(key), std::move(ink), position);
}

GivenValues TInkBookRdb::GetGivenValues(const std::string& key) const {
  // A pending entry wins even when it is empty: the values were dropped then, and the stored ones
  // must not come back.
  if (const auto changed = changedInks_.find(key); changed != changedInks_.end()) return changed->second;
  const auto stored = group_.inks.find(key);
  if (!colours_ || stored == group_.inks.end() || !stored->second.solid) return {};
  return ::GetGivenValues(*colours_, stored->second.solid->colourGroup, stored->second.solid->onWhite);
}

GivenValues TInkBookRdb::TakeInk(const std::string& key) {
  const InkHandle ink = table_.GetInk(key);
  if (!ink) return {};
  // The values are fetched before the entry is cleared, as GetGivenValues would otherwise find the
  // empty entry.
  GivenValues given = GetGivenValues(key);
  // The entry stays behind with no values. It tells StoreColours to remove the stored colours of
  // this key, even if no ink takes its place.
  changedInks_[key].clear();
  keysOfColours_.erase(GetColourName(ink->GetName()));
  table_.Remove(key);
  return given;
}

ChangeOutcome TInkBookRdb::CanTakeInk(const std::string& name, std::string_view formerKey) const {
  if (name.empty() || name.size() > TInk::kLongestName || !CanHaveColours(groupName_, name))
    return Refuse("has files in which no ink can be called \"" + name + "\"");
  const std::string_view holder = table_.FindKey(name);
  const auto neighbour = keysOfColours_.find(GetColourName(name));
  // An ink is no obstacle to itself. When "cyan" is replaced, holder and formerKey are both "cyan"
  // and the name is free; for a plain addition formerKey is empty, so the same holder makes it
  // taken.
  const bool isTaken = (!holder.empty() && holder != formerKey) ||
                       (neighbour != keysOfColours_.end() && neighbour->second != formerKey);
  return isTaken ? RefuseTakenName(name) : ChangeOutcome();
}

ChangeOutcome TInkBookRdb::AddInk(const TInk& ink, TBookPosition position, std::string_view name,
                                  AddInkOptions options) {
  return ChangeInks([&] {
    // Without a name the ink keeps its own.
    const std::string newName = normstr(name.empty() ? std::string_view(ink.GetName()) : name);
    const std::string key = ToLower(newName);
    if (ChangeOutcome fits = CheckPlace(position, key); !fits) return fits;
    if (ChangeOutcome fits =
            CanTakeInk(newName, options.replace ? std::string_view(key) : std::string_view());
        !fits)
      return fits;

    TInk::Description description = ink.GetDescription();
    description.name = newName;
    description.book = name_;
    description.printingTechnique = group_.printingTechnique;
    // The ink may be the very one that gives way.
    InkHandle added = MakeStorable(GetLibrary(), ink, std::move(description));
    if (!added) return Refuse("cannot take the ink \"" + newName + "\", whose colours cannot be told");
    // This may add a page. Nothing fails after it.
    if (!position) position = GetFreePosition({0, 0, 0}, WhenFull::addPage);
    if (!position) return Refuse("is full");
    // The handle keeps the former ink alive after TakeInk has removed it from the table, so that
    // the solids can still be compared.
    const InkHandle former = table_.GetInk(key);
    GivenValues given = TakeInk(key);
    // They print the colour, whatever else is told of the ink.
    if (!former || !HaveSameSolid(*former, *added)) given.clear();
    // This fills the entry that TakeInk has emptied, or creates one for a new key. Either way
    // StoreColours will store the ink.
    changedInks_[key] = std::move(given);
    PutInk(std::move(added), position);
    return ChangeOutcome();
  });
}

ChangeOutcome TInkBookRdb::ReplaceInk(std::string_view name, const TInk& ink) {
  const TBookPosition position = GetPositionOfInk(name);
  if (!position) return RefuseUnknownInk(name);
  // The ink keeps its place and the name as the book spells it; only replace lets AddInk accept a
  // key that is in use.
  return AddInk(ink, position, GetInk(name)->GetName(), {.replace = true});
}

ChangeOutcome TInkBookRdb::RenameInk(std::string_view name, std::string_view newName) {
  return ChangeInks([&] {
    const std::string key = ToLower(name), wanted = normstr(newName);
    const InkHandle ink = table_.GetInk(key);
    if (!ink) return RefuseUnknownInk(name);
    if (!table_.FindKey(wanted).empty()) return RefuseTakenName(wanted);
    if (ChangeOutcome fits = CanTakeInk(wanted, key); !fits) return fits;
    // Its colours are stored under the new name.
    if (ink->LoadAllData() != 0)
      return Refuse("cannot rename the ink \"" + ink->GetName() + "\", whose colours are damaged");
    // The position must be read before TakeInk removes the key from the table.
    const TBookPosition position = table_.GetPosition(key);
    TInk::Description description = ink->GetDescription();
    description.name = wanted;
    // The pair of names is noted for Flush, which records it together with the files of the book.
    NoteNewName(ink->GetName(), wanted);
    // Two entries result. Renaming "gold" to "amber" leaves "gold" empty, so that its colours are
    // removed, and gives "amber" the values that "gold" had.
    changedInks_[ToLower(wanted)] = TakeInk(key);
    PutInk(ink->WithDescription(std::move(description)), position);
    return ChangeOutcome();
  });
}

ChangeOutcome TInkBookRdb::MoveInk(TBookPosition from, TBookPosition to) {
  return Change([&] {
    const std::string key(table_.GetKeyAt(from));
    if (key.empty()) return Refuse("has no ink at the place from which one was to move");
    if (ChangeOutcome fits = CheckMove(to); !fits) return fits;
    // No entry goes into changedInks_, so a stored book with nothing but moves has just its
    // position file rewritten.
    table_.Put(key, table_.GetInk(key), to);
    return ChangeOutcome();
  });
}

ChangeOutcome TInkBookRdb::RemoveInk(std::string_view name) {
  return ChangeInks([&] {
    const std::string key = ToLower(name);
    if (!table_.GetInk(key)) return RefuseUnknownInk(name);
    // The returned values are dropped, since no ink follows this one.
    TakeInk(key);
    return ChangeOutcome();
  });
}
