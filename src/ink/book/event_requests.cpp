/*
 * Turns one event of a shared book into a request to its cloud repository, and after a failure
 * tells whether an earlier sending had already done the work. The event type picks a function from
 * a table, which gets the event, the repository and the paths bundled in one Change. Most of these
 * functions gather single requests into a bulk that is carried out whole or not at all and also
 * stamps the ink with the time of the event. Building a request sends nothing; only the check
 * after a failure sends requests by itself.
 */
#include "ink/book/event_requests.h"

#include <algorithm>

#include "cloud/queries.h"
#include "ink/book/ink_nodes.h"
#include "platform/text/fold.h"
#include "platform/text/json_getters.h"
#include "platform/text/json_helpers.h"

using ::Cloud::BulkMode;
using ::Cloud::Path;
using ::Cloud::Property;
using ::Cloud::RepoAPI;
using ::Cloud::Request;
using JsonHelpers::FindConstJsonRefInJson;
using nlohmann::json;

namespace TQor::InkBook {

namespace {

constexpr const char* kStandard = "standardization";

std::string Text(const json& data, const char* key) { return JsonGetOptionalString(data, key, {}); }

// Three members are references and the whole lives only for one call, so a request must not refer
// to it later. The path is held by value because it is made for the call.
struct Change {
  const TEvent& event;
  const RepoAPI& repository;
  const Path& book;
  Path ink;  // under the name before the change

  const json& Data(const char* key) const { return FindConstJsonRefInJson(event.data, key); }
  Request Set(const Property& property) const { return repository.SetProperty(ink, property); }
  // With the time of the change.
  Request Together(std::vector<Request> requests) const {
    // In an all-or-nothing bulk the ink cannot get a new date without the change itself, or the
    // other way round.
    requests.insert(requests.begin(), Set(Cloud::DateProperty(event.time)));
    return repository.Bulk(BulkMode::AllOrNothing, requests);
  }
};

// Concerns the book and not an ink, so it leaves change.ink alone and does without Together, which
// would date an ink.
Request AddPage(const Change& change) {
  const json dimensions = JsonGetOptionalIntArray(change.Data("inkBookData"), "dimensions", {});
  return change.repository.SetProperty(change.book, {"dimensions", dimensions});
}

// Writes what the event tells and deletes each other listed property, so these properties end up
// the same whatever the ink had before. That is why WasAppliedBefore can use it to repeat an
// AddInk.
Request ReplaceInk(const Change& change) {
  std::vector<Request> requests{change.Set(Cloud::OwnerProperty())};
  const auto properties = GetCloudProperties(change.event);
  for (const Property& property : properties) requests.push_back(change.Set(property));
  // The ink that was there may have had more.
  for (const std::string& name : Cloud::ListInkProperties())
    if (std::ranges::find(properties, name, &Property::name) == properties.end())
      requests.push_back(change.repository.DeleteProperty(change.ink, name));
  return change.Together(std::move(requests));
}

Request AddInk(const Change& change) {
  return JsonGetOptionalBool(change.event.data, "isReplace", false)
             ? ReplaceInk(change)
             : change.repository.AddNode(change.ink, GetCloudNode(change.event));
}

Request RemoveInk(const Change& change) { return change.repository.DeleteNode(change.ink); }

Request MoveInk(const Change& change) {
  const json position = JsonGetOptionalIntArray(change.event.data, "newPosition", {});
  return change.Together({change.Set({"position", position})});
}

// The node is named in lower case and a property keeps the spelling: "Warm Red" becomes node "warm
// red". RenameNode comes last, as the requests before it still address the ink by its old path.
Request RenameInk(const Change& change) {
  const std::string name = Text(change.event.data, "newInkName");
  return change.Together({change.Set({"caseSensitiveName", name}), change.Set({"descriptiveName", ""}),
                          change.repository.RenameNode(change.ink, JsonHelpers::ToLower(name))});
}

Request SetAsMasterStandard(const Change& change) {
  return change.Together({change.Set({kStandard, {{"standardsType", "master"}}})});
}

Request SetAsDependentStandard(const Change& change) {
  const json& data = change.event.data;
  const json master{{"bookName", Text(data, "masterStandardBookName")},
                    {"inkName", Text(data, "masterStandardInkName")},
                    {"cloudAccount", Text(data, "masterStandardCloudAccount")}};
  return change.Together({change.Set({kStandard,
                                      {{"standardsType", "dependent"},
                                       {"masterStandard", master},
                                       {"printingParameters", change.Data("printingParameters")}}})});
}

Request ClearStandardization(const Change& change) {
  return change.Together({change.repository.DeleteProperty(change.ink, kStandard)});
}

// Writes the same property that RenameInk empties, so the order of these two events matters.
Request SetGuiName(const Change& change) {
  return change.Together({change.Set({"descriptiveName", Text(change.event.data, "inkGuiName")})});
}

// A type without a row here changes nothing in the cloud. A new one also needs a row in kKinds of
// events.cpp, or its data go unchecked.
constexpr std::pair<std::string_view, Request (*)(const Change&)> kRequests[] = {
    {kAddPage, AddPage},
    {kAddInk, AddInk},
    {kRemoveInk, RemoveInk},
    {kMoveInk, MoveInk},
    {kRenameInk, RenameInk},
    {kSetInkAsMasterStandard, SetAsMasterStandard},
    {kSetInkAsDependentStandard, SetAsDependentStandard},
    {kClearInkStandardizationData, ClearStandardization},
    {kSetInkGuiName, SetGuiName},
};

Path InkPath(const Path& book, const json& data, const char* name) {
  return book / JsonHelpers::ToLower(Text(data, name));
}

bool Succeeds(const Request& request) { return (*request)().status() == 200; }

}  // namespace

Request ApplyToCloud(const TEvent& event, const RepoAPI& repository, const Path& book) {
  const auto request = std::ranges::find(kRequests, event.type, [](const auto& each) { return each.first; });
  // The caller gets a request in any case: for an unknown type one that merely reads the book.
  if (request == std::end(kRequests)) return repository.GetNode(book);
  return request->second({event, repository, book, InkPath(book, event.data, "inkName")});
}

// Types not handled here set or delete properties at a fixed path, so their failure is taken as a
// real one. Example: "Red" was renamed to "Blue" and the answer got lost. Sent again, the request
// finds no "red" and gives 404; "blue" is there, so the rename counts as done.
bool WasAppliedBefore(const TEvent& event, int status, const RepoAPI& repository, const Path& book) {
  constexpr int kNotFound = 404, kIsTaken = 409;
  if (event.type == kRemoveInk) return status == kNotFound;
  if (event.type == kRenameInk)
    return status == kNotFound && Succeeds(repository.GetNode(InkPath(book, event.data, "newInkName")));
  if (event.type == kAddInk)
    return status == kIsTaken &&
           Succeeds(ReplaceInk({event, repository, book, InkPath(book, event.data, "inkName")}));
  return false;
}

std::vector<Property> GetCloudProperties(const TEvent& addInk) {
  // A copy, since the name is added to it and the event must stay as it is.
  json ink = FindConstJsonRefInJson(addInk.data, "inkData");
  ink["inkName"] = Text(addInk.data, "inkName");
  // Here at() throws unless there are two entries. TEvent::AddInk writes both and FromJson refuses
  // anything else.
  const json& solid = FindConstJsonRefInJson(addInk.data, "solidLabAndRgb");
  return Cloud::InkJsonToProperties(ink, FindConstJsonRefInJson(addInk.data, "overprintData"),
                                    {solid.at(0), solid.at(1)});
}

::Cloud::Node GetCloudNode(const TEvent& addInk) {
  // The node gets the time of the event here, so adding a new ink needs no Together.
  return Cloud::MakeNode(GetCloudProperties(addInk), "Color:Ink", addInk.time);
}

}  // namespace TQor::InkBook
