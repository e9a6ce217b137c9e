/*
 * Turns the names of a library's objects into JSON that says where they are in the cloud. A name
 * is looked up among the library's shared objects first and, for ink books only, in the standard
 * account of the client's domain. What is found becomes a node id, a path and perhaps a version;
 * what is not found is left out. The list of inks asks no cloud, just the ink database.
 */
#include "cloud/object_reference.h"

#include <map>
#include <mutex>
#include <nlohmann/json.hpp>
#include <set>

#include "cloud/cloud_metadata.h"
#include "cloud/cloud_names.h"
#include "cloud/tcloudapi.h"
#include "exchange/shared_object.h"
#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "platform/cloud/values.h"
#include "platform/parallel/forks.h"

using nlohmann::json;

namespace TQor {

namespace {

using Record = CloudState::Record;
using StandardAccount = std::shared_ptr<const ::Cloud::UbaInfo>;

// The account of the standard colour data, asked once for each domain. Nobody else waits meanwhile.
StandardAccount GetStandardAccount(const TCloudAPI& client) {
  // The map is never destroyed, so no destructor runs for it at exit. The lock covers the lookup
  // and the insertion but not the request between them: two threads can ask for the same domain at
  // once, and the later answer replaces the earlier.
  static TQor::MutexOverForks mutex;
  static auto& known = *new std::map<std::string, StandardAccount>;
  {
    const std::scoped_lock lock(mutex);
    if (const auto found = known.find(client.GetDomain()); found != known.end()) return found->second;
  }
  const StandardAccount account = client.GetStandardColorDataAccount();
  const std::scoped_lock lock(mutex);
  // A null account is not kept, so the next call asks again.
  if (account) known.insert_or_assign(client.GetDomain(), account);
  return account;
}

Record FindStandardBook(const TCloudAPI& client, std::string_view name) {
  const StandardAccount account = GetStandardAccount(client);
  if (!account) return nullptr;
  const auto found =
      client.GetColorObjectInfo({std::string(name), Cloud::ColorObjectType::InkBook, *account});
  if (found.status() != 200) return nullptr;
  return std::make_shared<const TCloudColorObjectMetaData>(
      TCloudColorObjectMetaData{.nodeId = found.result()->nodeId, .accountInfo = *account});
}

// Null for what no repository has.
json MakeCloudObjectReference(const TLibrary& library, std::string_view name, Cloud::ColorObjectType type) {
  const auto object = Cloud::FindSharedObjectAsListed(library, type, name);
  Record record = object ? object->GetCopy() : nullptr;
  // Reached without a record of the library's own, so a shared book costs no request here.
  if (!record && type == Cloud::ColorObjectType::InkBook) record = FindStandardBook(TCloudAPI(library), name);
  if (!record) return nullptr;
  const ::Cloud::Path path = ::Cloud::Path{TCloudAPI(library).GetRepositoryOf(record->accountInfo)} /
                             Cloud::ColorObjectPath(name, type);
  json reference = {{"ref", record->nodeId}, {"path", path.ToString()}};
  // State 0 is left out, so readers must expect references without a version.
  if (record->objectStateNr != 0) reference["version"] = record->objectStateNr;
  return reference;
}

}  // namespace

json MakeCloudObjectReferences(const TLibrary& library, const std::set<std::string>& names,
                               Cloud::ColorObjectType type) {
  json references = json::array();
  // A null reference counts as empty and is skipped; the array can be shorter than the set.
  for (const std::string& name : names)
    if (json reference = MakeCloudObjectReference(library, name, type); !reference.empty())
      references.push_back(std::move(reference));
  return references;
}

json MakeInkBookReferences(const TLibrary& library, std::span<const InkInfo> inks) {
  std::set<std::string> books;
  // The set drops repeats: five inks of two books ask for two references.
  for (const InkInfo& ink : inks) books.insert(ink.GetBookName());
  return MakeCloudObjectReferences(library, books, Cloud::ColorObjectType::InkBook);
}

json MakeInkList(const TLibrary& library, std::span<const InkInfo> inks) {
  json list = json::array();
  const auto database = library.GetInkDatabase();
  if (!database) return list;
  // One entry for each ink, in the given order and with repeats, unlike the references to books.
  for (const InkInfo& ink : inks)
    list.push_back({{"colorBook", database->GetGUINameOfBook(ink.GetBookName())},
                    {"colorName", database->GetGUINameOfInk(ink.GetBookName(), ink.GetInkName())}});
  return list;
}

}  // namespace TQor
