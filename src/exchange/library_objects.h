#pragma once

#include <cstdint>
#include <iosfwd>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tqor/cloud_objects.h"
#include "tqor/referenced_objects.h"

class TLibrary;

namespace TQor {

struct ReferencedObject;

// The product in which strategies keep device links of their own.
inline constexpr std::string_view kCachedLinks = "coltrfrmpl";

// What is also told of an object; `otherwise` when there is no such text.
std::string GetText(const ReferencedObjectInfo& info, ReferencedObjectExtraMetaDataKey key,
                    std::string_view otherwise = {});

// What repositories call it; of those that they have none of, any that libraries don't share.
Cloud::ColorObjectType SharedTypeOf(ReferencedObjectType type);
// And back: OutputProfile for any process, None for what no other object needs.
ReferencedObjectType ReferencedTypeOf(Cloud::ColorObjectType type);

// A strategy, a curve, a process or a device link that needs another object.
struct ObjectUser {
  ReferencedObjectType type = ReferencedObjectType::None;  // of a process, OutputProfile
  std::string name{};
  std::string product{};  // of a device link
};

// One object of a library that others depend on: a process, a device link, an ink, an ink book, a curve or a
// strategy, as records of versions look at it. It is made for one pass.
class LibraryObject {
 public:
  // By type and name; links by their product, too, and inks by their book. Null when the library lacks it,
  // and for measurement files, which no library lists.
  static std::unique_ptr<LibraryObject> Find(const TLibrary& library, const ReferencedObjectInfo& info);
  virtual ~LibraryObject() = default;

  virtual std::int64_t GetDate() const { return -1; }  // of its last change, seconds since 1970
  // Nothing when it cannot be read, and for an ink book: its inks tell.
  virtual std::optional<std::string> GetContentHash() const { return std::nullopt; }
  // Whether another library has told that of the same content, in its own way.
  bool IsToldByOtherAs(std::string_view hash) const;
  std::optional<std::string> GetContentHashAs(const std::string& toldByOther) const {
    return IsToldByOtherAs(toldByOther) ? std::optional(toldByOther) : GetContentHash();
  }
  // Enters what is told of it beside its content.
  virtual void Describe(ReferencedObjectInfo&) const {}

  struct Origin {
    bool isCopy = false;           // of an object of a repository
    bool hasLocalChanges = false;  // that the repository lacks; also of what was a copy, or came along
    bool wasCopy = false;
    bool isShipped = false;  // lies in the area that is only read
    bool isProtected = false;
    bool isInEveryLibrary = false;  // of that name, whatever it holds
  };
  virtual Origin GetOrigin() const { return {}; }
  // Of the shared object when both were equal last, milliseconds since 1970. Nothing for what is no copy.
  virtual std::optional<std::int64_t> GetDateOfShared() const { return std::nullopt; }

  virtual std::vector<ObjectUser> GetUsers() const { return {}; }

  // What a download takes in again; of a book these inks alone, or all for none. False also for inks, which
  // travel with their book, and for strategies, which their own requests send.
  virtual bool Write(std::ostream&, const std::vector<std::string>& /*inks*/) const { return false; }

 protected:
  // What inks and presses of inks tell for their digest; it depends on the library. Empty for others.
  virtual std::string TellInks() const { return {}; }

  template <class Object>
  static std::optional<std::string> HashOf(Object& object) {
    bool failed = false;
    std::string hash = object.GetContentHash(failed);
    return failed ? std::nullopt : std::optional(std::move(hash));
  }
  static std::vector<ObjectUser> UsersOf(ReferencedObjectType type, const std::vector<std::string>& names) {
    std::vector<ObjectUser> users;
    for (const std::string& name : names) users.push_back({type, name});
    return users;
  }
};

// Enters what the library has of the object now, if that has changed since somebody looked, and answers
// whether it has. The inks of a book are objects of their own.
bool LookAt(const TLibrary& library, ReferencedObject& object);
// The same for the inks of a book that was looked at.
bool LookAtInks(const TLibrary& library, ReferencedObject& book);
// Whether it is as it was published or downloaded last; of a book the inks that are used.
bool HasContentOf(const TLibrary& library, const ReferencedObject& object);

}  // namespace TQor
