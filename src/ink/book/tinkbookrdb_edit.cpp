#include <algorithm>

#include "ink/book/group_colours.h"
#include "ink/book/tinkbookrdb.h"
#include "library/tlibrary.h"
#include "platform/files/files.h"
#include "platform/files/locks.h"
#include "platform/text/messages.h"
#include "platform/text/topic_text.h"
#include "platform/text/words.h"

// Changes of a book. They are in memory until Flush.

using JsonHelpers::ToLower;
using namespace TQor::InkBook;

namespace {

bool Refuse(std::string_view text, std::string_view name = {}) {
  error_mess_fl("TInkBookRdb::" + std::string(text).append(name));
  return false;
}

bool HaveSameSolid(const TInk& ink, const TInk& other) {
  const ColourHandle a = ink.GetInkOnWhite(), b = other.GetInkOnWhite();
  return a && b && a->GetProcess() == b->GetProcess() &&
         std::ranges::equal(a->GetStoredValues(), b->GetStoredValues());
}

}  // namespace

bool TInkBookRdb::Change(const std::function<bool()>& change) {
  const bool wasLocked = lock_ != nullptr;
  if (!Lock()) return false;
  if (!change()) {
    if (!wasLocked) lock_.reset();
    return false;
  }
  isChanged_ = true;
  GetLibrary()->RaiseChangeNumber();
  return true;
}

bool TInkBookRdb::ChangeInks(const std::function<bool()>& change) {
  return Change([&] {
    if (IsInReadArea() || IsWriteProtected() || IsSystemWriteProtected())
      return Refuse("ChangeInks : Can not change inks of a write protected group ", groupName_);
    return change();
  });
}

// ---- the book ----

bool TInkBookRdb::SetWriteProtected(bool isProtected) {
  constexpr std::string_view kWriteProtected = "write protected";
  const bool wasLocked = lock_ != nullptr;
  if (!Lock()) return false;
  const fs::path file = TIdbGroup::GetPath(*GetLibrary(), groupName_, TIdbGroup::File::inks);
  const auto bytes = ReadFile(file);
  TopicText text = TopicText::Parse(bytes.value_or(""));
  RdbTopic* const general = text.Find("General");
  const bool hasItem = general && general->Find(kWriteProtected);
  if (hasItem) general->Set(kWriteProtected, isProtected ? "TRUE" : "FALSE");
  const bool isDone = hasItem && SaveFile(file, text.Format("=\t"));
  if (isDone) {
    group_.isWriteProtected = isProtected;
    lastSeen_ = groupSeen_ = LookAgain(lastSeen_);
    lastModified_.reset();
  }
  if (!wasLocked) lock_.reset();
  return isDone || Refuse("SetWriteProtected : Can not set writeprotected on file for group ", groupName_);
}

bool TInkBookRdb::AddPage() {
  return Change([this] {
    ++dimensions_.pages;
    table_.AddPage();
    return true;
  });
}

// ---- which inks it has ----

void TInkBookRdb::PutInk(InkHandle ink, TBookPosition position) {
  std::string key = ToLower(ink->GetName());
  keysOfColours_[GetColourName(ink->GetName())] = key;
  table_.Put(std::move(key), std::move(ink), position);
}

GivenValues TInkBookRdb::GetGivenValues(const std::string& key) const {
  if (const auto changed = changedInks_.find(key); changed != changedInks_.end()) return changed->second;
  const auto stored = group_.inks.find(key);
  if (!colours_ || stored == group_.inks.end() || !stored->second.solid) return {};
  return ::GetGivenValues(*colours_, stored->second.solid->colourGroup, stored->second.solid->onWhite);
}

GivenValues TInkBookRdb::TakeInk(const std::string& key) {
  const InkHandle ink = table_.GetInk(key);
  if (!ink) return {};
  GivenValues given = GetGivenValues(key);
  changedInks_[key].clear();
  keysOfColours_.erase(GetColourName(ink->GetName()));
  table_.Remove(key);
  return given;
}

bool TInkBookRdb::CanTakeInk(const std::string& name, std::string_view formerKey) const {
  if (name.empty() || name.size() > TInk::kLongestName || !CanHaveColours(groupName_, name))
    return Refuse("CanTakeInk : No ink can have the name ", name);
  const std::string_view holder = table_.FindKey(name);
  const auto neighbour = keysOfColours_.find(GetColourName(name));
  const bool isTaken = (!holder.empty() && holder != formerKey) ||
                       (neighbour != keysOfColours_.end() && neighbour->second != formerKey);
  return !isTaken ||
         Refuse("CanTakeInk : An ink with this name, or colours of this name, exists already: ", name);
}

bool TInkBookRdb::AddInk(const TInk& ink, TBookPosition position, std::string_view name,
                         AddInkOptions options) {
  return ChangeInks([&] {
    const std::string newName = normstr(name.empty() ? std::string_view(ink.GetName()) : name);
    const std::string key = ToLower(newName);
    const std::string_view neighbour = table_.GetKeyAt(position);
    if (position && (!IsValidPosition(position) || (!neighbour.empty() && neighbour != key))) return false;
    if (!CanTakeInk(newName, options.replace ? std::string_view(key) : std::string_view())) return false;

    TInk::Description description = ink.GetDescription();
    description.name = newName;
    description.book = name_;
    description.printingTechnique = group_.printingTechnique;
    // The ink may be the very one that gives way.
    InkHandle added = MakeStorable(ink, std::move(description));
    if (!added) return Refuse("AddInk : Unable to take copy of ink ", newName);
    // This may add a page. Nothing fails after it.
    if (!position) position = GetFreePosition({0, 0, 0}, WhenFull::addPage);
    if (!position) return false;
    const InkHandle former = table_.GetInk(key);
    GivenValues given = TakeInk(key);
    // They print the colour, whatever else is told of the ink.
    if (!former || !HaveSameSolid(*former, *added)) given.clear();
    changedInks_[key] = std::move(given);
    PutInk(std::move(added), position);
    return true;
  });
}

bool TInkBookRdb::ReplaceInk(std::string_view name, const TInk& ink) {
  const TBookPosition position = GetPositionOfInk(name);
  if (!position) return Refuse("ReplaceInk : This ink doesn't appear in the book: ", name);
  return AddInk(ink, position, GetInk(name)->GetName(), {.replace = true});
}

bool TInkBookRdb::RenameInk(std::string_view name, std::string_view newName) {
  return ChangeInks([&] {
    const std::string key = ToLower(name), wanted = normstr(newName);
    const InkHandle ink = table_.GetInk(key);
    if (!ink) return Refuse("RenameInk : Unable to modify colourname ", name);
    if (wanted.empty()) return Refuse("RenameInk : Empty string is not a valid colourname");
    // Its colours are stored under the new name.
    if (!table_.FindKey(wanted).empty() || !CanTakeInk(wanted, key) || ink->LoadAllData() != 0)
      return Refuse("RenameInk : Unable to modify colourname ", name);
    const TBookPosition position = table_.GetPosition(key);
    TInk::Description description = ink->GetDescription();
    description.name = wanted;
    changedInks_[ToLower(wanted)] = TakeInk(key);
    PutInk(ink->WithDescription(std::move(description)), position);
    return true;
  });
}

bool TInkBookRdb::MoveInk(TBookPosition from, TBookPosition to) {
  return Change([&] {
    const std::string key(table_.GetKeyAt(from));
    if (key.empty() || !IsValidPosition(to) || !table_.GetKeyAt(to).empty()) return false;
    table_.Put(key, table_.GetInk(key), to);
    return true;
  });
}

bool TInkBookRdb::RemoveInk(std::string_view name) {
  return ChangeInks([&] {
    const std::string key = ToLower(name);
    if (!table_.GetInk(key)) return Refuse("RemoveInk : Can not delete position of ink ", name);
    TakeInk(key);
    return true;
  });
}
