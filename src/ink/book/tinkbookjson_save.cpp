#include <nlohmann/json.hpp>

#include "cloud/cloud_state.h"
#include "ink/book/conversion_tables.h"
#include "ink/book/events.h"
#include "ink/book/tinkbookjson.h"
#include "ink/book/tinkbookjsonfactory.h"
#include "platform/text/json_helpers.h"

using JsonHelpers::FindConstJsonRefInJson;
using TQor::InkBookType;
using enum InkBookFiles::Document;

ChangeOutcome TInkBookJson::LockToStore(TInkBookJsonFactory& factory) {
  if (isStored_) return Lock();
  if (lock_) return {};  // that of the book in whose place it comes
  // Another program may have stored a book of that name meanwhile. One that the list lacks is seen unless it
  // is locked.
  const bool wasTaken = factory.ReadBookDocument(GetBookName(), area_).has_value();
  lock_ = GetFiles().Lock();
  if (!lock_) return RefuseLocked();
  const auto stored = factory.ReadBookDocument(GetBookName(), area_);
  if (!wasTaken && !stored) return {};
  // One that was killed has left its book, and nobody would look there before the list has it.
  if (stored && !factory.IsListedInFile(GetBookName(), area_)) factory.WriteBookDocument(*stored, area_);
  Unlock();
  return Refuse("has been stored by another program meanwhile");
}

InkBookFiles::Documents TInkBookJson::GetChangedDocuments() {
  InkBookFiles::Documents documents;
  if (changed_.inks) documents[inks] = inks_ = TellPrintedColours();
  if (changed_.tints) documents[tints] = tints_;
  if (changed_.conversionTables) {
    const auto& tables = GetConversionTables();
    // Those of an earlier book of that name go together with its inks.
    if (!tables.IsEmpty() || IsExistingNonDirectory(GetFiles().GetPath(conversionTables)))
      documents[conversionTables] = std::make_shared<Json>(tables.ToJson());
  }
  // Those of an earlier book of that name go, or of the time when this one was shared.
  const bool goesOn = isStored_ && GetInkBookType() != InkBookType::Local;
  if (!events_.empty() || (!goesOn && IsExistingNonDirectory(GetFiles().GetPath(events)))) {
    auto stored = goesOn ? GetFiles().Read(events) : nullptr;
    if (!stored || !FindConstJsonRefInJson(*stored, "events").is_array())
      stored = std::make_shared<Json>(Json{{"events", Json::array()}});
    for (const TQor::InkBook::TEvent& event : events_) (*stored)["events"].push_back(event.ToJson());
    documents[events] = stored;
  }
  return documents;
}

// Others look at the files of a book when the registry has changed, so that comes last. A program that is
// killed before it can leave inks on a new page that the registry doesn't tell of: they have no place then.
ChangeOutcome TInkBookJson::TellOthers(TInkBookJsonFactory& factory) const {
  const bool isDone = (changed_.inks || TouchFile(GetFiles().GetPath(inks))) &&
                      (!newCloudMetaData_ || *newCloudMetaData_ || GetCloudState().SetRecord(nullptr));
  if (!isDone) return RefuseUnwritten();
  if (changed_.book || !factory.IsListedInFile(GetBookName(), area_))
    return factory.WriteBookDocument(*book_, area_);
  factory.TouchRegistry(area_);
  return {};
}

ChangeOutcome TInkBookJson::RefuseUnwritten() const {
  return Refuse("could not be saved in the folder " +
                Ostrel::ToUTF8String(GetFiles().GetPath(inks).parent_path()));
}

ChangeOutcome TInkBookJson::KeepPrintedColours() {
  if (!LoadWhole()) return RefuseDamaged();
  if (TellPrintedColours() == inks_) return {};
  Edit edit(*this);
  if (!edit) return edit.GetLock();
  if (!LoadWhole()) return RefuseDamaged();
  const bool hasChanges = changed_.book || changed_.inks || changed_.conversionTables || !events_.empty();
  changed_.inks = true;
  edit.Done();
  return hasChanges ? ChangeOutcome() : Flush();
}

ChangeOutcome TInkBookJson::Flush() {
  const auto factory = factory_.lock();
  if (!factory) return Refuse("is closed");
  if (!changed_.book && !changed_.inks && !changed_.conversionTables && events_.empty()) {
    Unlock();
    return {};
  }

  if (ChangeOutcome locked = LockToStore(*factory); !locked) return locked;
  const InkBookFiles files = GetFiles();
  const InkBookFiles::Documents documents = GetChangedDocuments();
  const CloudMetaData record = GetCloudState().GetRecord();
  InkBookFiles::Others others;
  if (auto newNames = RecordNewNames()) others.push_back(*std::move(newNames));
  if (newCloudMetaData_ && *newCloudMetaData_)
    others.push_back(GetCloudState().ChangeTo(**newCloudMetaData_));
  if (!files.Write(documents, damaged_, others)) return RefuseUnwritten();
  if (ChangeOutcome told = TellOthers(*factory); !told) {
    files.TakeBack(documents, others);
    if (newCloudMetaData_) GetCloudState().SetRecord(record);
    return told;
  }
  damaged_.clear();
  lastSeen_ = GetFileStates();
  isStored_ = true;
  changed_ = {};
  events_.clear();
  SetNewNames({}, FetchedUsers::follow);
  newCloudMetaData_.reset();
  Unlock();
  return {};
}
