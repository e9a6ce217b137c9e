#include <algorithm>
#include <nlohmann/json.hpp>

#include "cloud/cloud_metadata.h"
#include "cloud/json_getters.h"
#include "ink/book/conversion_tables.h"
#include "ink/book/events.h"
#include "ink/book/tinkbookjson.h"
#include "ink/book/tinkbookjsonfactory.h"
#include "platform/text/json_helpers.h"

using JsonHelpers::FindConstJsonRefInJson;
using TQor::CloudMetaDataObjectKind;
using TQor::InkBookType;
using TQor::InkBook::ConversionTables;
using enum InkBookFiles::Document;

namespace {

std::shared_ptr<nlohmann::json> GetDocument(const ConversionTables& tables) {
  return tables.IsEmpty() ? nullptr : std::make_shared<nlohmann::json>(tables.ToJson());
}

}  // namespace

bool TInkBookJson::LockToStore(TInkBookJsonFactory& factory) {
  if (isStored_) return Lock();
  Unlock();
  const auto lock = GetFiles().Lock();
  // Another program may have stored a book of that name meanwhile.
  const bool isListed = factory.FindBook(GetBookName()).get() == this;
  if (!lock || (isListed && factory.ReadBookDocument(GetBookName(), area_))) return false;
  lock_ = lock;
  return true;
}

InkBookFiles::Documents TInkBookJson::GetChangedDocuments() {
  InkBookFiles::Documents documents;
  if (changed_.inks) documents[inks] = inks_;
  if (changed_.tints) documents[tints] = tints_;
  if (changed_.conversionTables) documents[conversionTables] = GetDocument(GetConversionTables());
  if (!events_.empty()) {
    auto stored = GetFiles().Read(events);
    if (!stored || !FindConstJsonRefInJson(*stored, "events").is_array())
      stored = std::make_shared<Json>(Json{{"events", Json::array()}});
    for (const TQor::InkBook::TEvent& event : events_) (*stored)["events"].push_back(event.ToJson());
    documents[events] = stored;
  }
  return documents;
}

// Others look at the files of a book when the registry has changed, so that comes last. A program that is
// killed before it can leave inks on a new page that the registry doesn't tell of: they have no place then.
bool TInkBookJson::Flush() {
  const auto factory = factory_.lock();
  if (!factory) return false;
  if (!isStored_) changed_ = {.book = true, .inks = true, .tints = true, .conversionTables = true};
  if (!changed_.book && !changed_.inks && !changed_.conversionTables && events_.empty()) {
    Unlock();
    return true;
  }

  const InkBookFiles files = GetFiles();
  if (!LockToStore(*factory) || !files.Write(GetChangedDocuments())) return false;
  events_.clear();
  if (!changed_.inks && !TouchFile(files.GetPath(inks))) return false;
  lastSeen_ = GetFileStates();

  const InkBookType type = GetInkBookType();
  if (type == InkBookType::Cloud && cloudMetaData_ &&
      !TQor::SaveCloudMetaData(*cloudMetaData_, *GetLibrary(), GetBookName(), area_,
                               CloudMetaDataObjectKind::InkBook))
    return false;
  if (!changed_.book) {
    factory->TouchRegistry();
  } else if (!factory->WriteBookDocument(*book_, area_)) {
    return false;
  }
  // What is left of the time when it was shared.
  if (type == InkBookType::Local) {
    files.Remove(events);
    TQor::RemoveCloudMetaData(*GetLibrary(), GetBookName(), area_, CloudMetaDataObjectKind::InkBook);
  }

  isStored_ = true;
  changed_ = {};
  Unlock();
  return true;
}

bool TInkBookJson::SaveAs(std::string_view name, std::string_view guiName) {
  const auto factory = factory_.lock();
  const InkBookType type = GetInkBookType();
  const bool isShared = type == InkBookType::Cloud;
  if (!factory || type == InkBookType::UsedToBeCloud || (isShared && IsWriteProtected())) return false;
  if (!LoadInks() || !LoadTintsAndOverprints()) return false;

  const auto hasAbbreviation = [](const Json& entry) {
    return !TQor::JsonGetOptionalString(entry, "abbr", {}).empty();
  };
  Json book = *book_;
  book["bookName"] = name;
  book["guiName"] = guiName.empty() ? name : guiName;
  book["abbreviations"] = std::ranges::any_of(FindConstJsonRefInJson(*inks_, kInks), hasAbbreviation);
  book["writeProtected"] = false;
  book["origin"] = static_cast<unsigned>(isShared ? InkBookType::Local : type);

  constexpr int kWritable = 0;
  const InkBookFiles files(GetLibrary(), name, kWritable, GetEncryptionType());
  const auto lock = files.Lock();
  const InkBookFiles::Documents documents{{inks, inks_},
                                          {tints, tints_},
                                          {conversionTables, GetDocument(GetConversionTables())},
                                          {events, nullptr}};
  if (!lock || !files.Write(documents)) return false;
  if (factory->WriteBookDocument(book, kWritable)) return true;
  files.TakeBack(documents);
  return false;
}
