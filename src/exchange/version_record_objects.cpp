/*
 * Keeps the list of referenced objects in step with what a strategy or a curve needs, and
 * exchanges their content with the repository. SetNeeds drops what is no longer needed, refreshes
 * the top object and calls Enter for each need, which passes books on to EnterInks. Each step
 * returns the names it misses as text with a leading comma, and SetNeeds joins them.
 * WriteContentStreamOf and SetContentStreams then work on the entries that are in the list.
 */
#include <algorithm>
#include <map>
#include <ostream>
#include <utility>

#include "exchange/library_objects.h"
#include "exchange/version_record.h"
#include "platform/text/fold.h"

// What a strategy or a curve depends on.

namespace TQor {

namespace {

using Record = TReferencedObjectsVersionInfo;
using Key = ReferencedObjectExtraMetaDataKey;
using enum ReferencedObjectType;

// Names those that the library lacks.
std::string EnterInks(const TLibrary& library, ReferencedObject& book, const std::vector<InkInfo>& inks) {
  const std::string& bookName = book.info.qorName;
  std::map<std::string, ReferencedObject, LessCi> known;
  // Empties the list but keeps the old entries at hand, so that an ink still in use retains what
  // was recorded of it.
  for (ReferencedObject& ink : std::exchange(book.referencedObjects, {})) {
    // A copy, because the ink that holds the name is moved from in the next step.
    const std::string name = ink.info.qorName;
    known.emplace(name, std::move(ink));
  }
  for (const InkInfo& ink : inks) {
    const std::string& name = ink.GetInkName();
    const auto found = known.find(name);
    book.referencedObjects.push_back(found != known.end() ? found->second
                                                          : ReferencedObject::OfType(Ink, name));
    // GetWhole finds the book of an ink by this entry.
    book.referencedObjects.back().info.extraMetaData[Key::InkBookName] = bookName;
  }
  // Has to come before the loop below, which takes an ink with an empty local hash for missing.
  LookAtInks(library, book);
  std::string missing;
  for (const ReferencedObject& ink : book.referencedObjects)
    if (ink.info.localHash.empty()) missing += ", ink " + ink.info.qorName + " of book " + bookName;
  return missing;
}

}  // namespace

ReferencedObject* Record::Find(ReferencedObjectType type, std::string_view name) {
  const auto found = std::ranges::find_if(referencedObjects_, [&](const ReferencedObject& object) {
    return object.info.type == type && EqualsCi(object.info.qorName, name);
  });
  return found == referencedObjects_.end() ? nullptr : &*found;
}

// What is missing stays as it was recorded.
std::string Record::Enter(const Need& need) {
  ReferencedObject* known = Find(need.type, need.name);
  // Works on a copy, so that a failed lookup leaves the recorded entry as it was.
  ReferencedObject object = known ? *known : ReferencedObject::OfType(need.type, need.name);
  if (need.type == DeviceLink) object.info.extraMetaData[Key::Product] = need.product;
  const bool isBook = need.type == ReferencedObjectType::InkBook, isFile = need.type == CGATSFile;
  // Files are not looked up in the library. A book that is recorded but gone from the library is
  // not named as missing.
  if (!isFile && !LibraryObject::Find(*library_, object.info))
    return isBook && known ? std::string() : ", " + need.name;
  // Growing the list may move its entries, which does no harm here, as no pointer to one is held
  // at this point.
  if (!known) known = &referencedObjects_.emplace_back();
  *known = std::move(object);
  if (!isFile) LookAt(*library_, *known);
  return isBook ? EnterInks(*library_, *known, need.inks) : std::string();
}

std::string Record::SetNeeds(const std::vector<Need>& needs) {
  std::erase_if(referencedObjects_, [&](const ReferencedObject& object) {
    return std::ranges::none_of(needs, [&](const Need& need) {
      return need.type == object.info.type && EqualsCi(need.name, object.info.qorName);
    });
  });
  std::string missing = UpdateTopObject() ? "" : ", " + topObject_.info.qorName;
  for (const Need& need : needs) missing += Enter(need);
  // Cuts off the first comma and blank: ", A, ink B of book C" becomes "A, ink B of book C".
  return missing.empty() ? missing : missing.substr(2);
}

bool Record::UpdateTopObject() {
  // Takes away the date that goes with the old hash before LookAt runs, so that the old hash does
  // not pass for current.
  topObject_.info.localLastModificationDateWhenHashWasCalculated = -1;
  LookAt(*library_, topObject_);
  return !topObject_.info.localHash.empty();
}

void Record::UpdateProperties() {
  for (ReferencedObject& object : referencedObjects_) {
    ReferencedObjectInfo& info = object.info;
    if (const auto found = LibraryObject::Find(*library_, info)) {
      found->Describe(info);
      // Without a date of its own as a shared object, the recorded one stays.
      object.cloudObjectDate = found->GetDateOfShared().value_or(object.cloudObjectDate);
    }
    if (info.type != ReferencedObjectType::InkBook) continue;
    const bool isSent = info.subType != ReferencedObjectSubType::ColourLibraryInkBook;
    // HasOtherInks compares this with the inks in use. If 12 are stored and 11 are used later, the
    // book counts as changed; -1 switches the comparison off, as such books are not sent.
    info.extraMetaData[Key::NumberOfInksInContentStream] =
        isSent ? static_cast<std::int32_t>(object.referencedObjects.size()) : -1;
  }
}

// ---- telling ----

Record::Written Record::WriteContentStreamOf(ReferencedObjectType type, std::string_view name,
                                             std::ostream& out) {
  const ReferencedObject* const object = Find(type, name);
  if (!object) return Written::failed;
  if (type == CGATSFile || object->info.subType == ReferencedObjectSubType::ColourLibraryInkBook)
    return Written::nothingToSend;
  const auto found = LibraryObject::Find(*library_, object->info);
  std::vector<std::string> inks;
  for (const ReferencedObject& ink : object->referencedObjects) inks.push_back(ink.info.qorName);
  // The stream is tested after writing too, so a write error gives failed even if Write reports
  // success.
  return found && found->Write(out, inks) && out ? Written::done : Written::failed;
}

// Matches by the name that MakeContentStreamName gives, ignoring case. Objects without a matching
// stream keep their values, and of several matches the last one counts. The file is not written
// here.
void Record::SetContentStreams(const std::vector<Cloud::TContentStreamInfo>& streams) {
  for (ReferencedObject& object : referencedObjects_)
    for (const Cloud::TContentStreamInfo& stream : streams) {
      ReferencedObjectInfo& info = object.info;
      if (!EqualsCi(stream.name, MakeContentStreamName(info.type, info.qorName))) continue;
      info.contentStreamId = stream.name;
      info.contentStreamStateNr = stream.version;
      info.contentStreamLastModificationDate = stream.creationDate;
    }
}

}  // namespace TQor
