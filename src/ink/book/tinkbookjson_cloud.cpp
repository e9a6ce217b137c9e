#include <algorithm>
#include <nlohmann/json.hpp>

#include "cloud/cloud_metadata.h"
#include "cloud/json_getters.h"
#include "ink/book/events.h"
#include "ink/book/tinkbookjson.h"
#include "platform/text/json_helpers.h"

// What only books have that are, or were, shared through a repository.

using TQor::InkBookType;
using TQor::InkBook::TEvent;

bool TInkBookJson::SetHasEditRights(bool rights) {
  if (GetInkBookType() != InkBookType::Cloud) return false;
  hasEditRights_ = rights;
  return true;
}

void TInkBookJson::EndSharing(Json& bookDocument) {
  const int version = TQor::JsonGetOptionalInt(bookDocument, "versionNumber", 0);
  bookDocument["origin"] = static_cast<unsigned>(InkBookType::UsedToBeCloud);
  bookDocument["writeProtected"] = true;
  bookDocument["versionNumber"] = std::max(version, kFirstSharedVersion);
}

bool TInkBookJson::SetUsedToBeCloud() {
  return Change([this] {
    EndSharing(*book_);
    hasEditRights_ = false;
    changed_.book = true;
    return true;
  });
}

bool TInkBookJson::ConvertToLocalBook() {
  const InkBookType type = GetInkBookType();
  if (type != InkBookType::Cloud && type != InkBookType::UsedToBeCloud) return false;
  Edit edit(*this);
  if (!edit) return false;
  (*book_)["origin"] = static_cast<unsigned>(InkBookType::Local);
  (*book_)["writeProtected"] = false;
  hasEditRights_ = false;
  changed_.book = true;
  events_.clear();
  edit.Done();
  return Flush();
}

std::shared_ptr<const TQor::TCloudColorObjectMetaData> TInkBookJson::GetCloudMetaData() {
  if (GetInkBookType() != InkBookType::Cloud || GetVersionNumber() > kNewestVersion) return nullptr;
  if (!cloudMetaData_)
    cloudMetaData_ =
        TQor::LoadCloudMetaData(*GetLibrary(), GetBookName(), area_, TQor::CloudMetaDataObjectKind::InkBook);
  return cloudMetaData_;
}

void TInkBookJson::RecordEvent(TEvent event) {
  if (GetInkBookType() == InkBookType::Cloud) events_.push_back(std::move(event));
}

const std::vector<TEvent>& TInkBookJson::GetStoredEvents() {
  const InkBookFiles files = GetFiles();
  const auto file = GetFileState(files.GetPath(InkBookFiles::Document::events));
  if (file == eventsFile_) return storedEvents_;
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
