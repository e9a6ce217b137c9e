#pragma once

#include <cstdint>
#include <functional>
#include <iosfwd>
#include <map>
#include <memory>
#include <nlohmann/json_fwd.hpp>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "cloud/progress.h"
#include "exchange/library_objects.h"
#include "exchange/referenced_object.h"
#include "platform/files/files.h"
#include "tqor/cloud_objects.h"
#include "tqor/curve.h"

class TLibrary;

namespace TQor {

struct TCloudColorObjectMetaData;

namespace Cloud {
struct TDownloadOptions;
struct TPresentObject;
using TPresentObjects = std::map<std::string, TPresentObject>;  // by their nodes
}  // namespace Cloud

// The area of a library in which a record lies.
enum class Branch : std::int32_t { w = 0, r = 1 };

// What a strategy or a curve, the top object, depends on: the content of each of these objects as it was
// published or downloaded last, and as it was when somebody looked last. It lies in a file beside the object.
//
// Owners load it, ask it and drop it; it holds no object of the library. It is a value: whoever publishes
// copies it, brings the copy to what the repository will have, and keeps and writes the copy only when the
// repository has taken everything.
class TReferencedObjectsVersionInfo {
 public:
  // None for what has no record.
  using TopObjectType = ReferencedObjectType;
  static TopObjectType CurveTypeToTopObjectType(CurveType type);

  // ---- the record and its file: version_record.cpp ----
  // Without a document a new one, which knows the content of the top object alone.
  TReferencedObjectsVersionInfo(std::shared_ptr<TLibrary> library, std::string_view topName,
                                TopObjectType topType, Branch branch, const nlohmann::json& document);
  // Null when there is no such file, or a damaged one.
  static std::shared_ptr<TReferencedObjectsVersionInfo> Load(std::shared_ptr<TLibrary> library,
                                                             std::string_view topName, TopObjectType topType,
                                                             Branch branch);
  bool WriteFile();
  bool DeleteFile();  // and forgets the objects; false when the file is still there
  static fs::path GetFilePath(const TLibrary& library, std::string_view topName, TopObjectType topType,
                              Branch branch);

  // For a repository, after SetCloudStateFromLocalState. What has no name there is left out of both forms.
  nlohmann::json ToJson(ReferencedObject::For reader) const;
  void SetCloudStateFromLocalState();

  // Of the top object, with which the record came. By itself the one of the library's copy; null without.
  using Version = std::shared_ptr<const TCloudColorObjectMetaData>;
  void SetVersion(Version version) { version_ = std::move(version); }
  Version GetVersion() const;

  const std::shared_ptr<TLibrary>& GetLibrary() const { return library_; }
  const std::vector<ReferencedObject>& GetReferencedObjects() const { return referencedObjects_; }

  // ---- what it depends on: version_record_objects.cpp ----
  // Names are in any letter case.
  struct Need {
    ReferencedObjectType type;
    std::string name;
    std::string product{};        // of a device link
    std::vector<InkInfo> inks{};  // that are used of a book
  };
  // Enters what the top object needs now in the place of what it needed, and its own content. Names what the
  // library lacks of that, except for a book that was recorded before.
  std::string SetNeeds(const std::vector<Need>& needs);
  void UpdateProperties();  // what is told of the others beside their content, before that is sent

  // CGATS files and ink books of the colour library have nothing to send.
  enum class Written { done, nothingToSend, failed };
  Written WriteContentStreamOf(ReferencedObjectType type, std::string_view name, std::ostream& out);
  // Enters what the repository tells of its streams; those of other names are no matter.
  void SetContentStreams(const std::vector<Cloud::TContentStreamInfo>& streams);

  // ---- what has changed: version_record_queries.cpp ----
  using Infos = std::set<ReferencedObjectInfo>;
  // Hashes what is younger than its hash; `save` writes that down.
  Infos GetReferencedObjectsWithChanges(bool save);
  // An ink counts for its book.
  Infos GetCloudReferencedObjectsWithLocalChanges() const;
  Infos GetUsedToBeCloudReferencedObjects() const;
  Infos GetChangedUsedToBeCloudReferencedObjects();
  Infos GetNonCloudReferencedObjects(bool includeUsedToBeCloud) const;
  // By what is recorded; nothing is looked at.
  bool HasIntegrityIssues() const;
  std::vector<ReferencedObjectInfo> GetReferencedObjectsInfo(ReferencedObjectType type) const;

  // ---- what the repository has of it by now: version_record_news.cpp ----
  // Of the shared objects among it, with what they are.
  std::map<std::string, Cloud::TColorObjectTypeNameAndUBA> GetNodes() const;
  // What the questions below go by. Null for none of them.
  void SetPresentObjects(std::shared_ptr<const Cloud::TPresentObjects> present) { present_ = present; }
  // Those of which the library has another one than the repository, whatever the reason, each once and in the
  // order in which they are stored. They are fetched by themselves.
  struct News {
    ReferencedObjectInfo info;
    Cloud::TColorObjectTypeNameAndUBA key;
  };
  std::vector<News> GetNews() const;
  bool IsShared(const ReferencedObjectInfo& info) const;  // there, where the user may see it
  // Those that the library has of its own, made here or got in an archive, and that are the same there.
  std::vector<News> GetOwnTwins() const;
  // Those that came from there, and that nobody shows the user any more: what has changed since is unknown.
  std::vector<News> GetAbsent() const;
  enum class Absence { removed, hidden };
  void TellAbsent(const News& object, Absence why);  // for TellNeeded
  // Enters copies that are as in the repository as what the top object depends on.
  void TakeOverCopies();

  // ---- who else needs that ----
  // Whom a change of that object would change, beside the top object. Not other copies that came with the
  // same object of the repository: they follow it together.
  std::vector<ObjectUser> FindOtherUsers(const ReferencedObjectInfo& info) const;

  // ---- streams and downloads: version_record_import.cpp ----
  // "referencedObjectInkBook_" and the name, for instance. Empty for what has no stream.
  static std::string MakeContentStreamName(ReferencedObjectType type, std::string_view name);

  using Resolutions = std::map<ReferencedObjectInfo, ReferencedObjectConflictResolution>;
  // Null for an object that is none of them. Hosts see what a download says of an object, and the library can
  // say something else of the local one.
  static const ReferencedObjectConflictResolution* FindResolution(const Resolutions& resolutions,
                                                                  const ReferencedObjectInfo& info);
  // Of a record that was just downloaded: what would become of each object.
  Resolutions GetReferencedObjectsAndConflictResolutions(bool allowReplace);
  Resolutions DecideNews();  // of one that is kept, the same of what is not as there now
  bool IsUpToDate() { return DecideNews().empty() && TellNeeded({}).empty(); }
  // An answer to the host, after that: with what others need as the library has it, and who they are.
  std::string TellNeeded(std::string_view answer) const;
  void Forget(const ReferencedObjectInfo& info);  // which the library had otherwise, and is replaced
  // In that answer, who prints with an object beside the top one. False when there are none.
  bool TellOtherUsers(const ReferencedObjectInfo& info, std::string_view what = " is used by ");
  // Presses go by the inks of their books. Books that no repository has can get others after the press came.
  void TellOwnInksOfPresses();
  // As the host wants it.
  enum class Decided { all, notAll, cancelled };
  static Decided DecideConflicts(Resolutions& resolutions, const Cloud::TDownloadOptions& options);

  // Takes in all objects that are to come from the repository, by their streams, and this record. Then the
  // top object is stored. False when one of them cannot be taken: then the library is as it was.
  bool ImportFromJsonAndContentStreams(const std::map<std::string, std::string>& streams,
                                       const Resolutions& resolutions,
                                       const std::function<bool()>& storeTopObject,
                                       const Cloud::Progress& progress = {});

 private:
  fs::path GetFile() const {
    return GetFilePath(*library_, topObject_.info.qorName, topObject_.info.type, branch_);
  }
  ReferencedObject* Find(ReferencedObjectType type, std::string_view name);  // null without one
  std::string Enter(const Need& need);
  bool UpdateTopObject();
  Infos ListChanged() const;
  bool IsUsedByTopObject(const ReferencedObjectInfo& info) const;
  // What the library has for a device link. An account has one link of a name, which all its strategies
  // share: the one that was published last tells what it is. A strategy's own link is always as it came.
  enum class LinkHere { madeHere, asItCame, cameWithLaterOne };
  LinkHere LookAtLink(const ReferencedObjectInfo& info) const;
  // What travels as one: the book of an ink, and a process once, whatever it is to the top object. The same
  // empty one for all that the record doesn't know.
  const ReferencedObjectInfo& GetWhole(const ReferencedObjectInfo& info) const;
  // The one rule for what the repository has: it follows unless it was changed or made here. Nothing for
  // others, which only come along.
  std::optional<ReferencedObjectConflictResolution> DecideShared(const ReferencedObject& object);
  void TellInks(const std::string& press, const std::string& others);

  std::shared_ptr<TLibrary> library_;
  Branch branch_ = Branch::w;
  int versionNumber_ = 1;
  ReferencedObject topObject_;
  std::vector<ReferencedObject> referencedObjects_;
  std::set<std::string> neededByOthers_;
  std::map<ReferencedObjectInfo, std::string> ownOnes_;  // what is told of them
  std::shared_ptr<const Cloud::TPresentObjects> present_;
  Version version_;
};

}  // namespace TQor
