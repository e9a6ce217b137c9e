#pragma once

#include <functional>
#include <limits>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "cloud/cloud_state.h"
#include "cloud/tcloudapi.h"
#include "exchange/version_record.h"
#include "library/dependent_strategies.h"
#include "tqor/cloud_objects.h"
#include "tqor/cloud_operations.h"
#include "tqor/tqor_db.h"

class TLibrary;

namespace TQor::Cloud {

// One kind of objects that a library shares through a repository. They all go the same road, which the public
// functions are; the protected ones tell what is special about a kind.
//
// No lock is held while the repository or the host is asked, so others go on editing. What has changed while
// it was sent is a local change afterwards, and what was edited while another version came stays.
//
// A copy whose shared object has left the repository goes on as a local object, which can be published anew.
// Whoever asks for something that needs the shared one finds that out. When another object has the name by
// now, copies without local changes follow that one.
class SharedKind {
 public:
  using Key = TColorObjectTypeNameAndUBA;

  SharedKind(TLibrary& library, ColorObjectType type) : library_(library), type_(type) {}
  virtual ~SharedKind() = default;

  // ---- copies in the library; false for an object that is none ----
  bool HasLocalChanges(const std::string& name) const;
  bool SetHasEditRights(const std::string& name, bool rights) const;
  bool IsUpToDate(const std::string& name) const;

  // ---- between the library and the repository ----
  Outcome<DownloadResult> Download(const Key& key, const TDownloadOptions& options,
                                   const Progress& progress) const;
  Outcome<DownloadResult> DownloadChanges(const std::string& name, const TDownloadOptions& options,
                                          const Progress& progress) const;
  Outcome<PublishResult> Publish(const Key& key, const Progress& progress) const;
  Outcome<PublishChangesResult> PublishChanges(const std::string& name, const Progress& progress) const;
  DeleteResult Remove(const Key& key, const std::string& nodeId, RemoveMode mode) const;

 protected:
  using VersionRecord = TReferencedObjectsVersionInfo;

  struct Local {
    std::string name;  // as the library writes it
    CloudState& state;
    CloudState::Record copy{};   // of what it is a copy; null for none
    bool isShipped = false;      // it can be no copy
    bool wasCopy = false;        // or came with another object: a shared one of that name takes its place
    bool isOfOldFormat = false;  // which no repository takes
  };
  // Also as other programs have left it. Nothing for an unknown one.
  virtual std::optional<Local> Find(std::string_view name) const = 0;
  virtual bool HasChanges(const Local& local) const;

  // ---- what is sent and stored ----
  // Of a local object, which is a copy afterwards, and of a copy.
  virtual Outcome<PublishResult> Send(const Key& key, const Local& local, const Progress& progress) const;
  virtual Outcome<PublishChangesResult> SendChanges(const Local& local, const Progress& progress) const;
  // The stream that holds the object itself, and the newest version that this engine reads.
  virtual std::string GetContentName() const { return "content"; }
  virtual int GetNewestVersion() const { return std::numeric_limits<int>::max(); }
  // Saves what is only in memory: what is sent is what the library holds.
  virtual bool Flush(const std::string& /*name*/) const { return true; }
  // What an edit changes. Nothing when it cannot be read.
  virtual std::optional<std::string> Read(const std::string& name) const = 0;
  // What searches find it by. It may ask the repository.
  virtual std::vector<::Cloud::Property> Describe(const std::string& name,
                                                  const VersionRecord* record) const = 0;
  // Takes over what came, as a copy with that record: both or nothing. The caller has locked the loading of
  // the library.
  virtual Outcome<DownloadResult> Store(const std::string& name, TColorObjectDownloadData& data,
                                        bool isNew) const = 0;
  // Makes the local object a copy with that record, or a local one without. False when it stays as it was.
  virtual bool SetCopy(const Local& local, const CloudState::Record& record) const;
  // False, with nothing changed, while something needs it.
  virtual bool RemoveLocal(const std::string& name) const = 0;
  // Held while an object is compared and its record is written: other programs don't save it meanwhile.
  virtual std::shared_ptr<void> LockFiles(const std::string& /*name*/) const { return nullptr; }
  // What the repository has, unless the copy with that record is as new.
  virtual TDownloaded Fetch(const Key& key, const CloudState::Record& local, const Progress& progress) const;

  // ---- what it needs, and what needs it ----
  // None for a kind whose objects depend on no others that would be sent along.
  virtual VersionRecord::TopObjectType GetTopObjectType() const { return VersionRecord::TopObjectType::None; }
  // Enters what it depends on now. False when something is missing.
  virtual bool FillVersionRecord(const std::string& /*name*/, VersionRecord& /*record*/) const {
    return true;
  }
  // Files that no repository takes. Without them it would print other colours.
  virtual bool HasUnsupportedObjects(const std::string& /*name*/) const { return false; }
  // The strategies and device links that print with it, and what strategies take over from a change.
  virtual ProcReferences FindUsers(const std::string& /*name*/) const { return {}; }
  virtual StrategyUpdate GetUpdate(const std::string& /*name*/, const TDownloadOptions&) const { return {}; }

  // The file of a new copy comes after its record, and that of an old one before: whoever is cut off in
  // between is behind the repository, and never changed.
  static Outcome<DownloadResult> StoreCopy(CloudState& state, const TColorObjectDownloadData& data,
                                           bool isNew, const std::function<bool()>& storeFile);
  TLibrary& GetLibrary() const { return library_; }
  ColorObjectType GetType() const { return type_; }

 private:
  // An object as it is sent, or what keeps it from that, in the words of both procedures.
  struct Sending {
    PublishResult result{};
    PublishChangesResult changesResult{};
    std::string message{};
    TObjectContent content{};
    std::string digest{};    // of the object itself
    bool isChanged = false;  // or what it needs, since the repository had it last
    std::shared_ptr<VersionRecord> record{};
  };
  enum class Objects { all, changed };
  Sending Take(const Local& taken, Objects objects) const;
  Sending TakeObjects(Sending sending, Objects objects) const;
  bool Keep(const std::string& name, const Sending& sent, const CloudState::Record& published) const;
  // Of what Read gives. Profiles are large: nobody holds two of them.
  std::string GetDigest(const std::string& name) const;

  bool HasLeftRepository(const Local& copy) const;
  bool MakeLocal(const Local& copy) const;
  // When the shared object has left the repository; else false.
  bool GoOnLocally(const Local& copy) const;

  Outcome<DownloadResult> Follow(const Key& key, const std::optional<Local>& local,
                                 const TDownloadOptions& options, const Progress& progress) const;
  Outcome<DownloadResult> TakeOver(const Key& key, const std::optional<Local>& local,
                                   const TDownloadOptions& options, const Progress& progress) const;
  Outcome<DownloadResult> TakeOverWithObjects(const std::string& name, const TColorObjectDownloadData& data,
                                              bool isUpdate, const TDownloadOptions& options,
                                              const std::function<Outcome<DownloadResult>()>& store,
                                              const Progress& progress) const;

  TLibrary& library_;
  const ColorObjectType type_;
};

// Null for a type that no library holds.
std::unique_ptr<const SharedKind> GetSharedKind(TLibrary& library, ColorObjectType type);

}  // namespace TQor::Cloud
