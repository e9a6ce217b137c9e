/*
 * Changes a book in memory, under the lock of its files. Most changes are a lambda given to
 * Change, which checks the protection, takes over what is on disk, loads the documents and marks
 * the edit as done only if the lambda succeeds. Nothing is rolled back, so a lambda must finish
 * its checks before it alters anything. TakeInk and PutInk move an ink with its entry, tints and
 * conversion values as one, which keeps the documents and table_ in agreement, and RecordEvent
 * logs the change for shared books.
 */
#include <algorithm>
#include <nlohmann/json.hpp>

#include "cloud/cloud_state.h"
#include "ink/book/conversion_tables.h"
#include "ink/book/events.h"
#include "ink/book/ink_entry.h"
#include "ink/book/ink_nodes.h"
#include "ink/book/round_to_step.h"
#include "ink/book/tinkbookjson.h"
#include "library/json_files.h"
#include "platform/text/fold.h"
#include "platform/text/json_getters.h"
#include "platform/text/json_helpers.h"

// Changes of a book. They are in memory until Flush.

using namespace TQor::InkBook;
using JsonHelpers::FindConstJsonRefInJson;
using TQor::InkBookType;

namespace {

constexpr const char* kStandard = "standardization";

// Other programs keep three decimals, and tell amounts alone.
bool HaveSameSolid(const nlohmann::json& entry, const nlohmann::json& other) {
  // Decides in PutInk whether conversion values outlive a replacement. A printed colour counts as
  // different only when both entries tell one; the amounts are compared after rounding, and a
  // different number of them is a difference.
  const auto &printed = FindConstJsonRefInJson(entry, kPrintedColour),
             &otherPrinted = FindConstJsonRefInJson(other, kPrintedColour);
  return (printed == otherPrinted || printed.is_null() || otherPrinted.is_null()) &&
         FindConstJsonRefInJson(entry, "entranceProfile") ==
             FindConstJsonRefInJson(other, "entranceProfile") &&
         std::ranges::equal(TQor::JsonGetOptionalArray(entry, "solidValues", {}),
                            TQor::JsonGetOptionalArray(other, "solidValues", {}), {}, RoundToStep,
                            RoundToStep);
}

}  // namespace

ChangeOutcome TInkBookJson::RefuseProtected() const {
  // An empty outcome means success, so callers go on when this converts to true.
  if (!IsWriteProtected()) return {};
  return Refuse(GetInkBookType() == InkBookType::Cloud ? TQor::kMayNotEdit : "is write-protected");
}

// May be nested: ReplaceInk calls AddInk, and MoveInk calls ChangeInk, within a change of their
// own. The inner Edit then finds the book locked already and leaves the lock to the outer one.
ChangeOutcome TInkBookJson::Change(const std::function<ChangeOutcome()>& change) {
  // Asked before locking too, so that a protected book is refused without touching its lock.
  if (ChangeOutcome isOpen = RefuseProtected(); !isOpen) return isOpen;
  Edit edit(*this);
  if (!edit) return edit.GetLock();
  // Somebody else may have protected it meanwhile.
  if (ChangeOutcome isOpen = RefuseProtected(); !isOpen) return isOpen;
  if (!LoadWhole()) return RefuseDamaged();
  ChangeOutcome made = change();
  // Without Done, the lock taken for a refused change ends with the Edit; after a real change it
  // is held until Flush.
  if (made) edit.Done();
  return made;
}

// ---- the book ----

ChangeOutcome TInkBookJson::SetWriteProtected(bool isProtected) {
  // Goes around Change, which would refuse to lift the protection of a protected book.
  const InkBookType type = GetInkBookType();
  if (type == InkBookType::Cloud || type == InkBookType::UsedToBeCloud)
    return Refuse("is or was shared through a repository, which tells who may change it");
  Edit edit(*this);
  if (!edit) return edit.GetLock();
  (*book_)["writeProtected"] = isProtected;
  changed_.book = true;
  edit.Done();
  return {};
}

void TInkBookJson::PutPage() {
  // Read through the getter, so a short or missing array is completed: [2] becomes [3, 0, 0]. No
  // event is recorded here; that is left to AddPage, since TakeInksOf adds pages as well.
  const TBookDimensions dimensions = GetDimensions();
  (*book_)["dimensions"] = {dimensions.pages + 1, dimensions.columns, dimensions.rows};
  table_.AddPage();
  changed_.book = true;
}

ChangeOutcome TInkBookJson::AddPage() {
  return Change([this] {
    PutPage();
    // Comes after PutPage, because the event carries the book with its new dimensions.
    RecordEvent(TEvent::Now(kAddPage, {{"inkBookData", *book_}}));
    return ChangeOutcome();
  });
}

const ConversionTables& TInkBookJson::GetConversionTables() {
  if (!conversionTables_) {
    // A book that was never stored has no file to read. A missing file gives empty tables, so
    // conversionTables_ is never null after this call.
    const auto stored = isStored_ ? GetFiles().Read(InkBookFiles::Document::conversionTables) : nullptr;
    conversionTables_ =
        std::make_unique<ConversionTables>(stored ? ConversionTables::FromJson(*stored) : ConversionTables());
  }
  return *conversionTables_;
}

ChangeOutcome TInkBookJson::SetConversionTableValues(TQor::InkSet inkSet, std::string_view table,
                                                     std::string_view tableGuiName, std::string_view ink,
                                                     std::vector<double> values) {
  // An Edit of its own instead of Change, which would refuse a protected book.
  Edit edit(*this);
  if (!edit) return edit.GetLock();
  // Called for its effect: conversionTables_ is used directly below and must exist. It comes after
  // the Edit, so that the tables are read under the lock.
  GetConversionTables();
  // The texts are checked first, so Set never sees any that the file couldn't hold.
  if (!CanBeStored({table, tableGuiName, ink}) ||
      !conversionTables_->Set(inkSet, table, tableGuiName, ink, std::move(values)))
    return Refuse("cannot keep these values of the conversion table \"" + std::string(table) + "\"");
  changed_.conversionTables = true;
  edit.Done();
  return {};
}

// ---- which inks it has ----

struct TInkBookJson::InkDocuments {
  Json entry, tints;
  std::vector<ConversionTables::Values> values{};
};

// Needs loaded documents and a key that has an entry: the name is read from that entry, and a
// missing one would throw. The documents go by the key in lower case, but the conversion tables
// are asked for the name as it is written.
TInkBookJson::InkDocuments TInkBookJson::TakeInk(const std::string& key) {
  table_.Remove(key);
  const auto take = [&key](Json& entries) {
    Json entry;
    if (const auto found = entries.find(key); found != entries.end()) {
      entry = std::move(*found);
      entries.erase(found);
      if (entries.empty()) entries = nullptr;  // as in a new book: both have one hash
    }
    return entry;
  };
  InkDocuments taken{take((*inks_)[kInks]), take((*tints_)[kTints])};
  GetConversionTables();
  taken.values = conversionTables_->Take(taken.entry["inkName"].get<std::string>());
  changed_.inks = true;
  // Only documents that really lost something are marked, so that Flush needn't write the others.
  changed_.tints |= !taken.tints.is_null();
  changed_.conversionTables |= !taken.values.empty();
  return taken;
}

// Expects an entry with its name and final position, and derives the key from the name. After a
// rename, everything thus lands under the new key.
void TInkBookJson::PutInk(InkDocuments ink) {
  const std::string name = ink.entry["inkName"], key = JsonHelpers::ToLower(name);
  if (table_.GetInk(key)) {
    // Taking the former ink out first also removes its tints, which would otherwise stay behind
    // when the new one has none. Its conversion values are lost unless the solid is the same, as
    // they belong to the former colour.
    InkDocuments former = TakeInk(key);
    // They print the colour, whatever else is told of the ink.
    if (HaveSameSolid(former.entry, ink.entry)) ink.values = std::move(former.values);
  }
  // Values can only come from TakeInk, which has loaded the tables; an ink without them doesn't
  // need conversionTables_.
  for (auto& [inkSet, table, values] : ink.values)
    conversionTables_->Set(inkSet, table.first, table.second, name, std::move(values));
  changed_.inks = true;
  changed_.tints |= !ink.tints.is_null();
  if (!ink.tints.is_null()) (*tints_)[kTints][key] = std::move(ink.tints);
  const Json& entry = (*inks_)[kInks][key] = std::move(ink.entry);
  // Comes last, as MakeInk combines the entry with the tints, which must be in their document by
  // then.
  table_.Put(key, MakeInk(entry), PositionFromJson(entry));
}

ChangeOutcome TInkBookJson::CheckInkName(std::string_view name) const {
  // Bytes count, not characters: an "ä" in UTF-8 takes two of them.
  if (name.empty() || name.size() > TInk::kLongestName)
    return Refuse("takes names of 1 to " + std::to_string(TInk::kLongestName) + " bytes for inks");
  // The name is quoted with its invalid bytes replaced, because a plain dump would throw on them.
  if (!CanBeStored(name))
    return Refuse("takes names in UTF-8 alone, and " +
                  Json(name).dump(-1, ' ', false, Json::error_handler_t::replace) + " is none");
  return {};
}

ChangeOutcome TInkBookJson::AddInk(const TInk& ink, TBookPosition position, std::string_view name,
                                   AddInkOptions options) {
  return Change([&] {
    // The key is what the name would be stored under, the holder is the ink that answers to it
    // now. They differ when the name is only an abbreviation of that ink's name.
    const std::string key = JsonHelpers::ToLower(name), holder(table_.FindKey(name));
    const bool isReplace = !holder.empty();
    if (ChangeOutcome fits = CheckInkName(name); !fits) return fits;
    // The abbreviation of another ink is no free name, nor one to replace.
    if (isReplace && (holder != key || !options.replace)) return RefuseTakenName(name);
    if (ChangeOutcome fits = CheckPlace(position, key); !fits) return fits;

    InkDocuments added{MakeInkEntry(ink, name, position, GetInkBookType()), MakeTintEntry(ink)};
    if (!CanBeStored(added.entry)) return Refuse("takes texts in UTF-8 alone, and the ink has another one");
    if (ink.IsRealInk() && added.tints.is_null())
      return Refuse("cannot take the ink \"" + std::string(name) + "\", whose tints are damaged");
    // The standardization of the present ink wins, also when it has none: then the new entry loses
    // its own. It must be read before PutInk, which takes the present entry out.
    if (isReplace && options.keepsStandardization) {
      const Json& present = (*inks_)[kInks][key];
      added.entry.erase(kStandard);
      if (present.contains(kStandard)) added.entry[kStandard] = present[kStandard];
    }
    // This may add a page. Nothing fails after it.
    if (!position) position = GetFreePosition({0, 0, 0}, WhenFull::addPage);
    if (!position) return Refuse("is full");
    added.entry["position"] = PositionToJson(position);

    // Passes a copy, since the event below still needs the entry and the tints. The event also
    // needs the new ink in table_, so it can't be made earlier.
    PutInk(added);
    if (GetInkBookType() == InkBookType::Cloud)
      RecordEvent(TEvent::AddInk(*table_.GetInk(key), added.entry, added.tints, isReplace));
    return ChangeOutcome();
  });
}

// Works without Change, so it takes no lock, asks for no protection and records no events. Each
// ink gets the place of its namesake here, else its place in the other book, else the first free
// one, else one on a new page. If "b" comes from a place that "a" holds here, it moves to the
// first free place.
bool TInkBookJson::TakeInksOf(TInkBookJson& other) {
  if (!LoadWhole() || !other.LoadWhole()) return false;
  const Json& tints = (*other.tints_)[kTints];
  for (const auto& [key, entry] : (*other.inks_)[kInks].items()) {
    TBookPosition position = table_.GetPosition(key);
    if (!position) position = PositionFromJson(entry);
    const std::string_view neighbour = table_.GetKeyAt(position);
    if (!IsValidPosition(position) || (!neighbour.empty() && neighbour != key))
      position = table_.FindFree({0, 0, 0});
    if (!position) {
      PutPage();
      position = table_.FindFree({0, 0, 0});
    }
    InkDocuments ink{entry, tints.value(key, Json())};
    ink.entry["position"] = PositionToJson(position);
    PutInk(std::move(ink));
  }
  // Comes after the inks, because PutInk takes away the values of an ink that gives way and would
  // take those of the other book with them.
  GetConversionTables();
  conversionTables_->Add(other.GetConversionTables());
  return true;
}

ChangeOutcome TInkBookJson::ReplaceInk(std::string_view name, const TInk& ink) {
  return Change([&] {
    const std::string key(table_.FindKey(name));
    // An unknown name gives an empty key, which has no position, so this one check covers both.
    const TBookPosition position = table_.GetPosition(key);
    if (!position) return RefuseUnknownInk(name);
    // Passes the full name from the entry, as `name` may be an abbreviation, which AddInk refuses.
    // Place and standardization stay with the name.
    return AddInk(ink, position, (*inks_)[kInks][key]["inkName"].get<std::string>(),
                  {.replace = true, .keepsStandardization = true});
  });
}

ChangeOutcome TInkBookJson::RenameInk(std::string_view name, std::string_view newName) {
  return Change([&] {
    const std::string key(table_.FindKey(name));
    if (key.empty()) return RefuseUnknownInk(name);
    if (ChangeOutcome fits = CheckInkName(newName); !fits) return fits;
    if (!table_.FindKey(newName).empty()) return RefuseTakenName(newName);
    // The conversion values travel in `ink` along with the tints, and PutInk enters them again
    // under the new name.
    InkDocuments ink = TakeInk(key);
    // Must precede the assignment below, since the entry still has the former name here.
    RecordEvent(TEvent::Now(kRenameInk, {{"inkName", ink.entry["inkName"]}, {"newInkName", newName}}));
    NoteNewName(ink.entry["inkName"], std::string(newName));
    ink.entry["inkName"] = newName;
    // The GUI name belonged to the former name, so the renamed ink starts without one.
    ink.entry.erase("guiName");
    PutInk(std::move(ink));
    return ChangeOutcome();
  });
}

ChangeOutcome TInkBookJson::RemoveInk(std::string_view name) {
  return Change([&] {
    const std::string key(table_.FindKey(name));
    if (key.empty()) return RefuseUnknownInk(name);
    // TakeInk does the removal while the event is built, so this runs for local books too,
    // although RecordEvent then drops the event.
    RecordEvent(TEvent::Now(kRemoveInk, {{"inkName", TakeInk(key).entry["inkName"]}}));
    return ChangeOutcome();
  });
}

// ---- what is told of an ink ----

ChangeOutcome TInkBookJson::ChangeInk(std::string_view name, std::string_view event, Json data,
                                      const std::function<void(Json& entry)>& change) {
  return Change([&] {
    const std::string key(table_.FindKey(name));
    if (key.empty()) return RefuseUnknownInk(name);
    // `data` holds the texts that `change` is about to write, so checking it first keeps the entry
    // untouched on a refusal.
    if (!CanBeStored(data)) return Refuse("takes texts in UTF-8 alone");
    Json& entry = (*inks_)[kInks][key];
    change(entry);
    // Whoever fetches a shared book gets the same.
    if (GetInkBookType() == InkBookType::Cloud) entry = TQor::Cloud::AsInRepository(entry);
    // The ink in the table was made from the former entry, so it is made anew, and its place is
    // read again in case `change` moved it.
    table_.Put(key, MakeInk(entry), PositionFromJson(entry));
    changed_.inks = true;
    // The name as the entry has it, not as the caller gave it, which may be an abbreviation.
    data["inkName"] = entry["inkName"];
    RecordEvent(TEvent::Now(event, std::move(data)));
    return ChangeOutcome();
  });
}

ChangeOutcome TInkBookJson::MoveInk(TBookPosition from, TBookPosition to) {
  // The outer Change loads the table and locks the files before places are looked up, so both
  // checks see the current state.
  return Change([&] {
    const std::string key(table_.GetKeyAt(from));
    if (key.empty()) return Refuse("has no ink at the place from which one was to move");
    if (ChangeOutcome fits = CheckMove(to); !fits) return fits;
    const Json position = PositionToJson(to);
    return ChangeInk(key, kMoveInk, {{"newPosition", position}},
                     [&](Json& entry) { entry["position"] = position; });
  });
}

ChangeOutcome TInkBookJson::SetInkGuiName(std::string_view name, std::string_view guiName) {
  return ChangeInk(name, kSetInkGuiName, {{"inkGuiName", guiName}},
                   [&](Json& entry) { entry["guiName"] = guiName; });
}

ChangeOutcome TInkBookJson::SetInkMeasurementCondition(std::string_view name, std::string_view condition) {
  if (GetInkBookType() == InkBookType::Cloud)
    return Refuse("is shared, and repositories keep no change of the measurement condition of an ink");
  // Shared books were refused above, and RecordEvent keeps nothing for others, so the type of the
  // event doesn't matter.
  return ChangeInk(name, {}, {{"mc", condition}}, [&](Json& entry) { entry["mc"] = condition; });
}

ChangeOutcome TInkBookJson::SetInkAsMasterStandard(std::string_view name) {
  return ChangeInk(name, kSetInkAsMasterStandard, Json::object(), [this](Json& entry) {
    // A local book keeps the former master. A repository doesn't.
    if (GetInkBookType() == InkBookType::Cloud) entry.erase(kStandard);
    // In a local book a dependent ink becomes "master" while its "masterStandard" and
    // "printingParameters" stay beside that.
    entry[kStandard]["standardsType"] = "master";
  });
}

ChangeOutcome TInkBookJson::SetInkAsDependentStandard(std::string_view name, const InkStandard& standard) {
  const std::string book = standard.master.GetBookName(), ink = standard.master.GetInkName();
  const Json parameters = standard.printingParameters;
  // The event has these values side by side, while the entry nests the master's under
  // "masterStandard"; a new value must be added in both forms.
  const Json data{{"masterStandardBookName", book},
                  {"masterStandardInkName", ink},
                  {"masterStandardCloudAccount", standard.cloudAccount},
                  {"printingParameters", parameters}};
  return ChangeInk(name, kSetInkAsDependentStandard, data, [&](Json& entry) {
    // Replaces the whole member, so nothing of an earlier standard remains. Whether the master
    // exists is not looked up here.
    entry[kStandard] = {
        {"standardsType", "dependent"},
        {"masterStandard", {{"bookName", book}, {"inkName", ink}, {"cloudAccount", standard.cloudAccount}}},
        {"printingParameters", parameters}};
  });
}

ChangeOutcome TInkBookJson::ClearInkStandardizationData(std::string_view name) {
  // Erasing a missing member does nothing, but the call still counts as a change and is recorded
  // in a shared book.
  return ChangeInk(name, kClearInkStandardizationData, Json::object(),
                   [](Json& entry) { entry.erase(kStandard); });
}
