/*
 * Turns a book into a shared one and back, and keeps track of what is not published yet. Changes
 * of a shared book gather in events_ through RecordEvent; those written earlier are read from the
 * events file by GetStoredEvents, and ReplaceStoredEvents takes them out again from the front.
 * GetChangesSince doesn't need that log: it compares whole documents and derives events from the
 * differences, which is how BeginSharing gets its first ones.
 */
#include <algorithm>
#include <nlohmann/json.hpp>

#include "cloud/cloud_state.h"
#include "ink/book/events.h"
#include "ink/book/ink_entry.h"
#include "ink/book/ink_nodes.h"
#include "ink/book/tinkbookjson.h"
#include "library/tlibrary.h"
#include "platform/text/json_getters.h"
#include "platform/text/json_helpers.h"

// What only books have that are, or were, shared through a repository.

using TQor::InkBookType;
using TQor::InkBook::TEvent;

TQor::CloudState& TInkBookJson::GetCloudState() const {
  return GetLibrary()->GetCloudStates().Get(GetBookName(), area_, TQor::CloudMetaDataObjectKind::InkBook);
}

// Works on the document it is given, not on this book, so it also serves for copies.
// SetWriteProtected refuses books of this origin, so the protection set here stays until
// ConvertToLocalBook.
void TInkBookJson::EndSharing(Json& bookDocument) {
  const int version = TQor::JsonGetOptionalInt(bookDocument, "versionNumber", 0);
  bookDocument["origin"] = static_cast<unsigned>(InkBookType::UsedToBeCloud);
  bookDocument["writeProtected"] = true;
  // Raises a low version only: 0 becomes 23000, while 26200 stays.
  bookDocument["versionNumber"] = std::max(version, kFirstSharedVersion);
}

ChangeOutcome TInkBookJson::ConvertToLocalBook() {
  const InkBookType type = GetInkBookType();
  if (type != InkBookType::Cloud && type != InkBookType::UsedToBeCloud) return Refuse("is not shared");
  Edit edit(*this);
  if (!edit) return edit.GetLock();
  (*book_)["origin"] = static_cast<unsigned>(InkBookType::Local);
  (*book_)["writeProtected"] = false;
  changed_.book = true;
  // A local book publishes nothing, so pending events are dropped, and the null record set next
  // has the stored one removed by Flush.
  events_.clear();
  newCloudMetaData_.emplace();
  edit.Done();
  return Flush();
}

TInkBookJson::CloudMetaData TInkBookJson::GetCloudMetaData() const {
  // Books newer than this program reads have no record here, even when they are shared.
  const bool hasRecord = GetInkBookType() == InkBookType::Cloud && GetVersionNumber() <= kNewestVersion;
  return hasRecord ? GetCloudState().GetRecord() : nullptr;
}

void TInkBookJson::RecordEvent(TEvent event) {
  // Callers needn't ask whether the book is shared; for other books the event is dropped here.
  if (GetInkBookType() == InkBookType::Cloud) events_.push_back(std::move(event));
}

const std::vector<TEvent>& TInkBookJson::GetStoredEvents() {
  const InkBookFiles files = GetFiles();
  const auto file = GetFileState(files.GetPath(InkBookFiles::Document::events));
  // Both are empty at first when there is no file, so nothing is read then. The result refers to a
  // member, and a later call may refill it when the file has changed.
  if (file == eventsFile_) return storedEvents_;
  // Noted before reading: if the file is written meanwhile, the next call sees another state and
  // reads again.
  eventsFile_ = file;
  storedEvents_.clear();
  if (const auto stored = files.Read(InkBookFiles::Document::events))
    for (const Json& entry : JsonHelpers::FindConstJsonRefInJson(*stored, "events"))
      if (auto event = TEvent::FromJson(entry)) storedEvents_.push_back(std::move(*event));
  return storedEvents_;
}

bool TInkBookJson::HasEventsForInk(std::string_view name) {
  const auto concernsInk = [name](const TEvent& event) { return event.ConcernsInk(name); };
  return std::ranges::any_of(events_, concernsInk) || std::ranges::any_of(GetStoredEvents(), concernsInk);
}

// ---- publishing ----

TInkBookJson::Json TInkBookJson::GetDocuments() {
  return LoadWhole() ? Json{{"book", *book_}, {"inks", *TellPrintedColours()}, {"tints", *tints_}} : Json();
}

// The order lets the events be applied one after another: pages come first, then removals, then
// additions, which may need a new page or the place of a removed ink. A renamed ink appears as a
// removal and an addition, and a moved one as an addition that replaces. With a null `former`,
// each ink is an addition.
std::vector<TEvent> TInkBookJson::GetChangesSince(const Json& former) {
  if (!LoadWhole()) return {};
  using JsonHelpers::FindConstJsonRefInJson;
  const auto find = [](const Json& documents, const char* name, const char* member) -> const Json& {
    return FindConstJsonRefInJson(FindConstJsonRefInJson(documents, name), member);
  };
  const auto told = TellPrintedColours();
  const Json &oldInks = find(former, "inks", kInks), &oldTints = find(former, "tints", kTints),
             &inks = FindConstJsonRefInJson(*told, kInks), &tints = FindConstJsonRefInJson(*tints_, kTints);
  std::vector<TEvent> changes;
  if (find(former, "book", "dimensions") != (*book_)["dimensions"])
    changes.push_back(TEvent::Now(TQor::InkBook::kAddPage, {{"inkBookData", *book_}}));
  for (const auto& [key, entry] : oldInks.items())
    if (!inks.contains(key))
      changes.push_back(TEvent::Now(TQor::InkBook::kRemoveInk, {{"inkName", entry["inkName"]}}));
  for (const auto& [key, entry] : inks.items()) {
    const Json &oldEntry = FindConstJsonRefInJson(oldInks, key), &tint = FindConstJsonRefInJson(tints, key);
    if (entry != oldEntry || tint != FindConstJsonRefInJson(oldTints, key))
      changes.push_back(TEvent::AddInk(*table_.GetInk(key), entry, tint, !oldEntry.is_null()));
  }
  return changes;
}

// Pairs each former ink with the one that now has its place, and calls it renamed when both look
// alike and neither is still there under its own name. The result maps names as written in the
// entries, not the keys in lower case.
NewInkNames TInkBookJson::FindNewNames(TInkBookJson& former) {
  NewInkNames names;
  if (!LoadWhole() || !former.LoadWhole()) return names;
  using JsonHelpers::FindConstJsonRefInJson;
  constexpr const char *kName = "inkName", *kPosition = "position";
  // Takes a copy, so erasing leaves the documents alone. A rename drops the GUI name too, so that
  // can't count as a look.
  const auto looksOf = [](Json entry) {
    for (const char* const member : {kName, "guiName", TQor::InkBook::kPrintedColour}) entry.erase(member);
    return entry;
  };
  const Json &inks = FindConstJsonRefInJson(*inks_, kInks), &tints = FindConstJsonRefInJson(*tints_, kTints),
             &formerTints = FindConstJsonRefInJson(*former.tints_, kTints);
  std::map<Json, std::string> byPlace;
  for (const auto& [key, entry] : inks.items())
    if (entry.contains(kPosition)) byPlace.emplace(entry[kPosition], key);
  const Json& formerInks = FindConstJsonRefInJson(*former.inks_, kInks);
  // Both keys must exist, since the const operator[] may not be used for a missing one. Places are
  // ignored, so that an ink that only moved is still recognized.
  const auto looksLike = [&](const std::string& now, const std::string& key) {
    Json looks = looksOf(formerInks[key]), others = looksOf(inks[now]);
    for (Json* const either : {&looks, &others}) either->erase(kPosition);
    return looks == others && FindConstJsonRefInJson(tints, now) == FindConstJsonRefInJson(formerTints, key);
  };
  // Inks of one colour may lie elsewhere now.
  const auto hasStayed = [&](const std::string& key) {
    return formerInks.contains(key) && inks.contains(key) && looksLike(key, key);
  };
  for (const auto& [key, entry] : formerInks.items()) {
    const auto found = byPlace.find(entry.value(kPosition, Json()));
    // If A and B have one colour and have swapped places, B now lies where A was and looks the
    // same. Both have stayed, though, so nothing was renamed.
    if (found != byPlace.end() && !hasStayed(key) && !hasStayed(found->second) &&
        looksLike(found->second, key))
      names.emplace(entry[kName], inks[found->second][kName]);
  }
  return names;
}

ChangeOutcome TInkBookJson::BeginSharing(const Json& published, CloudMetaData record) {
  Edit edit(*this);
  if (!edit) return edit.GetLock();
  if (!LoadWhole()) return RefuseDamaged();
  // Compared while the entries are still as the book had them, before they take the form of the
  // repository below. Assigning also discards events recorded earlier.
  events_ = GetChangesSince(published);
  (*book_)["origin"] = static_cast<unsigned>(InkBookType::Cloud);
  (*book_)["writeProtected"] = true;
  // Everybody has the same from now on, also of what an older program has written.
  Json shared = Json::object();
  for (const auto& [key, entry] : JsonHelpers::FindConstJsonRefInJson(*inks_, kInks).items())
    shared[key] = TQor::Cloud::AsInRepository(entry);
  // A book without inks is left as it is, so it doesn't get an empty object in place of null.
  if (!shared.empty()) InstallInks({{kInks, std::move(shared)}}, tints_);

  changed_ = {true, true, true, true};
  newCloudMetaData_ = std::move(record);
  edit.Done();
  return Flush();
}

bool TInkBookJson::ReplaceStoredEvents(std::size_t count, std::vector<TEvent> events,
                                       const CloudMetaData& record) {
  const std::vector<TEvent>& stored = GetStoredEvents();
  if (stored.size() < count) return false;
  // With three stored events, a count of 2 and one new event, the file holds the new one and then
  // the third. What was stored after the first `count` thus survives.
  events.insert(events.end(), stored.begin() + count, stored.end());
  Json entries = Json::array();
  for (const TEvent& event : events) entries.push_back(event.ToJson());
  const auto document = std::make_shared<Json>(Json{{"events", std::move(entries)}});
  // The record is set only after the events are written, so a failed write leaves the former
  // record in place.
  return GetFiles().Write({{InkBookFiles::Document::events, document}}) && GetCloudState().SetRecord(record);
}
