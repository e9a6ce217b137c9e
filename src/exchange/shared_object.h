#pragma once

#include <limits>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "cloud/cloud_state.h"
#include "cloud/tcloudapi.h"
#include "exchange/library_objects.h"
#include "exchange/version_record.h"
#include "library/dependent_strategies.h"
#include "tqor/cloud_objects.h"
#include "tqor/cloud_operations.h"

class TInkBookJsonFactory;
class TLibrary;

namespace TQor::Cloud {

// What a library shares through a repository under one type and name, for one operation. The library may have
// no such object, or get it first. All types go the same road, which the public functions are; the protected
// ones tell what is special about a type.
//
// No lock is held while the repository or the host is asked, so others go on editing. What has changed while
// it was sent is a local change afterwards, and what was edited while another version came stays.
//
// A copy whose shared object has left the repository goes on as a local object, which can be published anew.
// Whoever asks for something that needs the shared one finds that out. When another object has the name by
// now, copies without local changes follow that one.
class SharedObject : public LibraryObject {
 public:
  using Library = std::shared_ptr<TLibrary>;
  using Account = TCloudAPI::Account;
  using Record = CloudState::Record;

  bool Exists() const { return exists_; }
  void Describe(ReferencedObjectInfo& info) const override;  // of which shared object it is a copy
  Origin GetOrigin() const override { return {.isCopy = GetCopy() != nullptr}; }
  std::optional<std::int64_t> GetDateOfShared() const override;

  // What it depends on; null without a record.
  std::shared_ptr<TReferencedObjectsVersionInfo> LoadRecord() const;

  // ---- a copy in the library; null or false for an object that is none ----
  Record GetCopy() const { return exists_ ? GetRecordOfCopy() : nullptr; }
  virtual bool HasLocalChanges() const;
  bool SetHasEditRights(bool rights) const;
  bool IsUpToDate() const;  // with all that it needs

  // ---- between the library and the repository ----
  Outcome<DownloadResult> Download(const Account& account, const TDownloadOptions& options,
                                   const Progress& progress) const;
  Outcome<DownloadResult> DownloadChanges(const TDownloadOptions& options, const Progress& progress) const;
  Outcome<PublishResult> Publish(const Account& account, const Progress& progress) const;
  Outcome<PublishChangesResult> PublishChanges(const Progress& progress) const;
  // With what the library has of it.
  static DeleteResult Remove(TLibrary& library, const TCloudAPI::Key& key, const std::string& nodeId,
                             RemoveMode mode);

 protected:
  using VersionRecord = TReferencedObjectsVersionInfo;

  // `stored` is the name of the object as the library writes it; nothing without one.
  SharedObject(std::shared_ptr<TLibrary> library, ColorObjectType type, std::string_view name,
               const std::optional<std::string>& stored)
      : library_(std::move(library)),
        type_(type),
        name_(stored.value_or(std::string(name))),
        exists_(stored.has_value()) {}

  // The object of that name as it is now, also as other programs have left it.
  virtual std::unique_ptr<SharedObject> FindNamed(std::string_view name) const;
  std::unique_ptr<SharedObject> FindAgain() const { return FindNamed(name_); }

  // ---- of an object that is there ----
  virtual CloudState& GetState() const = 0;
  virtual Record GetRecordOfCopy() const {
    return GetState().GetRecordOfCopy();
  }                                                     // null for one that is none
  virtual bool IsShipped() const { return false; }      // it can be no copy
  virtual bool IsOfOldFormat() const { return false; }  // which no repository takes

  // Saves what is only in memory: what is sent is what the library holds.
  virtual bool Flush() const { return true; }
  // What an edit changes. Nothing when it cannot be read.
  virtual std::optional<std::string> Read() const = 0;
  // What searches find it by. It may ask the repository.
  virtual std::vector<::Cloud::Property> GetProperties(const VersionRecord* record) const = 0;
  // Nodes of its own for its parts, by their names.
  virtual std::vector<std::pair<std::string, ::Cloud::Node>> GetChildren() const { return {}; }
  // Makes it a copy with that record, or a local object without. False when it stays as it was.
  virtual bool SetCopy(const Record& record) const { return GetState().SetRecord(record); }
  virtual bool SetChangedCopy(const TColorObjectDownloadData& shared) const;
  virtual bool RemoveLocal() = 0;
  // Held while it is compared and its record is written: other programs don't save it meanwhile.
  virtual std::shared_ptr<void> LockFiles() const { return nullptr; }
  // An object as it is sent, or what keeps it from that.
  struct Sending {
    PublishResult result{};
    std::string message{};
    TObjectContent content{};
    std::string digest{};    // of the object itself
    bool isChanged = false;  // or what it needs, since the repository had it last
    std::shared_ptr<VersionRecord> record{};
  };
  // Makes the object a copy of what was sent, or tells that it has changed meanwhile.
  virtual bool Keep(const Sending& sent, const Record& published) const;
  // Sends a local object, which is a copy afterwards, and what was changed of a copy.
  virtual Outcome<PublishResult> Send(const Account& account, const Progress& progress) const;
  virtual Outcome<PublishChangesResult> SendChanges(const Progress& progress) const;

  // ---- what it needs, and what needs it ----
  // None for a type whose objects depend on no others that would be sent along.
  virtual VersionRecord::TopObjectType GetTopObjectType() const { return VersionRecord::TopObjectType::None; }
  // Enters what it depends on now. Names what is missing.
  virtual std::string FillVersionRecord(VersionRecord& /*record*/) const { return {}; }
  // Names the files that no repository takes. Without them it would print other colours.
  virtual std::string TellUnsupportedObjects() const { return {}; }
  // Names what the library lacks of what an arrived object prints with.
  virtual std::string TellLacks() const { return {}; }
  // What strategies take over from a change.
  virtual StrategyUpdate GetUpdate(const TDownloadOptions&) const { return {}; }

  // ---- what comes from the repository ----
  // The stream that holds the object itself, if one does, and the newest version that this engine reads.
  virtual std::string GetContentName() const { return "content"; }
  virtual int GetNewestVersion() const { return std::numeric_limits<int>::max(); }
  // What the repository has, unless the copy with that record is as new.
  virtual TDownloaded Fetch(const Account& account, const Record& copy, const Progress& progress) const;
  // Takes over what came, as a copy with its record: both or nothing. The caller has locked the loading of
  // the library.
  virtual Outcome<DownloadResult> Store(TColorObjectDownloadData& data) const;
  // Whether that is what the library has.
  virtual bool IsSameAs(const TColorObjectDownloadData& shared) const;
  // Why that can't take the place of the local one whatever the host wants, and what helps. Empty when it
  // can.
  virtual std::string WhyKept(const TColorObjectDownloadData& /*shared*/) const { return {}; }
  // The file alone, for types that keep the record apart.
  virtual bool StoreFile(const TColorObjectDownloadData&) const { return false; }

  const std::shared_ptr<TLibrary>& GetLibrary() const { return library_; }
  const std::string& GetName() const { return name_; }
  TCloudAPI::Key GetKey(const Account& account) const { return {name_, type_, account}; }

 private:
  Outcome<PublishResult> PublishNew(const Account& account, const Progress& progress) const;
  // What to do before something can be published that came along; empty for others.
  std::string TellArrival() const;
  // Whether there is something that a repository takes.
  Outcome<PublishResult> CheckForSending() const;
  enum class Objects { all, changed };
  Sending Take(Objects objects) const;
  Sending TakeObjects(Sending sending, Objects objects) const;
  std::optional<std::string> ReadNow() const;
  // Of that; empty without an object. Profiles are large: nobody holds two of them.
  std::string GetDigest() const;

  bool IsOwn() const;  // made here, or got in an archive
  bool HasLeftRepository() const;
  bool MakeLocal() const;
  // When the shared object has left the repository; else false.
  bool GoOnLocally() const;

  // What becomes of changes that nobody has published, when the repository has another version: the host is
  // asked, or has been. Those of what came along may stay when nobody else has published any since.
  // A repository that was put back to a backup lacks changes that were published: these stay where they may
  // be published again, and elsewhere until the host gives them up.
  enum class OwnChanges { askedFor, lost, mayStay, givenUp };
  Outcome<DownloadResult> Download(const Account& account, const TDownloadOptions& options,
                                   const Progress& progress, OwnChanges own) const;
  Outcome<DownloadResult> DownloadChanges(const TDownloadOptions& options, const Progress& progress,
                                          OwnChanges own) const;
  // What prints with the object goes along.
  Outcome<DownloadResult> Follow(const Account& account, const TDownloadOptions& options,
                                 const Progress& progress, OwnChanges own) const;
  Outcome<DownloadResult> TakeOver(const Account& account, const TDownloadOptions& options,
                                   const Progress& progress, OwnChanges own) const;
  // What was fetched, since the object had that digest.
  Outcome<DownloadResult> TakeOver(const TDownloaded& fetched, const std::string& before,
                                   const TDownloadOptions& options, const Progress& progress,
                                   OwnChanges own) const;
  Outcome<DownloadResult> TakeOverWithObjects(const TColorObjectDownloadData& data, bool isUpdate,
                                              const TDownloadOptions& options, OwnChanges& own,
                                              const std::function<Outcome<DownloadResult>()>& store,
                                              const Progress& progress) const;
  // Makes it a copy of the shared object, with the changes that it has here.
  Outcome<DownloadResult> KeepChanges(const TColorObjectDownloadData& shared) const;
  // Of an object that is up to date itself.
  Outcome<DownloadResult> TakeOverNews(const TDownloadOptions& options, const Progress& progress) const;
  // The same version once more, with what came along and is lost or another one here by now.
  Outcome<DownloadResult> TakeOverAgain(const VersionRecord::Resolutions& decided,
                                        const TDownloadOptions& options, const Progress& progress) const;
  // What it prints with or without, other than at home.
  std::string TellOthers(const VersionRecord& record) const;
  // Fetches what others have changed of the objects that it needs, as far as that is decided.
  Outcome<DownloadResult> BringNews(VersionRecord& record, const VersionRecord::Resolutions& resolutions,
                                    const TDownloadOptions& options, const Progress& progress) const;
  // Why the host doesn't want what comes along, or Success. Without a record nothing does. Own changes that
  // may stay are given up when the host wants that.
  Outcome<DownloadResult> Decide(const VersionRecord* record, VersionRecord::Resolutions& resolutions,
                                 const TDownloadOptions& options, OwnChanges& own) const;
  bool LookForNews(VersionRecord& record) const;  // false when the repository does not tell
  // Names what came from there once and has left it, or may not be seen: the library may have it as it was
  // before its last change.
  void TellAbsentObjects(VersionRecord& record) const;

  const std::shared_ptr<TLibrary> library_;
  const ColorObjectType type_;
  const std::string name_;
  const bool exists_;
};

// Whether the library has it or not. Null for a type that no library holds, and for a closed library. As
// listed, it is what this program knows; as stored, what other programs have left.
std::unique_ptr<SharedObject> FindSharedObjectAsListed(const TLibrary& library, ColorObjectType type,
                                                       std::string_view name);
std::unique_ptr<SharedObject> FindSharedObjectAsStored(TLibrary& library, ColorObjectType type,
                                                       std::string_view name);

// Each type stands in a source file of its own, named after it.
std::unique_ptr<SharedObject> MakeSharedCurve(const SharedObject::Library& library, std::string_view name,
                                              CurveType type);
std::unique_ptr<SharedObject> MakeSharedInkBook(std::shared_ptr<TInkBookJsonFactory> books,
                                                std::string_view name);
std::unique_ptr<SharedObject> MakeSharedInkLimitation(const SharedObject::Library& library,
                                                      std::string_view name);
std::unique_ptr<SharedObject> MakeSharedProfile(const SharedObject::Library& library, std::string_view name);
std::unique_ptr<SharedObject> MakeSharedStrategy(const SharedObject::Library& library, std::string_view name);

}  // namespace TQor::Cloud
