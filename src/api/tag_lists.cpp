/*
 * Gives a host lists of process tags behind a bare pointer. The New functions and
 * TQor_TagListFromBinaryStream hand over a HostList, the other functions take it back as void*,
 * and TQor_TagListKill must end it exactly once. A pointer is checked for null but not for its
 * kind, so only pointers handed out here may come in.
 */
#include "tqor/tag_lists.h"

#include "api/exported.h"
#include "process/tag_lists.h"

namespace {

// What a host knows by its pointer.
struct HostList {
  // Not null in a list that was handed over, as HandOver makes a HostList only around an existing
  // TTagList. WithList relies on this and does not check again.
  std::unique_ptr<TTagList> tags;
  std::string bytes{};  // that the host got last
};

void* HandOver(std::unique_ptr<TTagList> tags) { return tags ? new HostList{std::move(tags)} : nullptr; }

// Runs the body on the list behind the pointer.
template <class Result, class Body>
Result WithList(void* list, Result otherwise, Body&& body) {
  if (!list) return Told(otherwise);
  return Guarded(otherwise, [&]() -> Result { return body(*static_cast<HostList*>(list)->tags); });
}

}  // namespace

void* TQor_TagListNew(LibraryHandle library) {
  return Exported(library, static_cast<void*>(nullptr),
                  [](TLibrary& l) { return HandOver(TTagList::New(l.GetSharedPtr())); });
}

void* TQor_TagListNewICC(LibraryHandle library) {
  return Exported(library, static_cast<void*>(nullptr),
                  [](TLibrary& l) { return HandOver(TTagList::NewICC(l.GetSharedPtr())); });
}

// Missing bytes or a size of 0 or less are turned into a null library, so the fallback answers and
// the cast below sees positive sizes only.
void* TQor_TagListFromBinaryStream(LibraryHandle library, const char* bytes, int size) {
  return Exported(bytes && size > 0 ? library : nullptr, static_cast<void*>(nullptr), [&](TLibrary& l) {
    return HandOver(TTagList::FromBinaryStream(l.GetSharedPtr(), {bytes, static_cast<std::size_t>(size)}));
  });
}

// The null result lets the host clear its own pointer in the same statement. Killing null is
// allowed.
void* TQor_TagListKill(void* list) {
  delete static_cast<HostList*>(list);
  return nullptr;
}

int TQor_TagListAddProc(void* list, std::shared_ptr<TProc> proc) {
  return WithList(list, -1, [&](TTagList& tags) { return proc ? tags.AddProc(proc) : -1; });
}

int TQor_TagListGetNrTags(void* list) {
  return WithList(list, 0, [](TTagList& tags) { return tags.GetNrTags(); });
}

// The bytes stay with the list: the pointer holds until the next call for the same list or until
// the list is killed. The size is set to 0 beforehand, so a null answer goes with a size of 0.
const char* TQor_TagListToBinaryStream(void* list, int* size) {
  if (!size) return Told(static_cast<const char*>(nullptr));
  *size = 0;
  return WithList(list, static_cast<const char*>(nullptr), [&](TTagList& tags) {
    std::string& bytes = static_cast<HostList*>(list)->bytes;
    bytes = tags.ToBinaryStream();
    *size = static_cast<int>(bytes.size());
    return bytes.empty() ? nullptr : bytes.data();
  });
}

std::shared_ptr<TProc> TQor_TagListMakeProc(void* list, int index) {
  return WithList(list, std::shared_ptr<TProc>(), [&](TTagList& tags) { return tags.MakeProc(index); });
}

int TQor_TagListTagsAreEqual(void* list, void* other, int index, int otherIndex) {
  if (!other) return 0;
  return WithList(list, 0, [&](TTagList& tags) {
    return tags.TagsAreEqual(*static_cast<HostList*>(other)->tags, index, otherIndex) ? 1 : 0;
  });
}

void TQor_TagListSetKeepProcs(void* list) {
  WithList(list, 0, [](TTagList& tags) {
    tags.SetKeepProcs();
    return 0;
  });
}
