#include <algorithm>
#include <set>

#include "cloud/cloud_metadata.h"
#include "cloud/cloud_names.h"
#include "cloud/cloud_state.h"
#include "cloud/request_runner.h"
#include "ink/book/event_requests.h"
#include "ink/book/tinkbookcloudapi.h"
#include "platform/text/fold.h"
#include "platform/text/json_getters.h"

using ::Cloud::Request;
using TQor::Cloud::PublishChangesResult;
using TQor::InkBook::TEvent;

namespace TQor {

namespace {

constexpr int kDone = 200, kStopped = 400, kForbidden = 403, kOtherState = 412;

// What an event is about: inks by their names in lower case, or the book itself by none.
std::set<std::string> SubjectsOf(const TEvent& event) {
  std::set<std::string> names;
  for (const char* const key : {"inkName", "newInkName"})
    if (event.data.contains(key))
      names.insert(JsonHelpers::ToLower(JsonGetOptionalString(event.data, key, {})));
  if (names.empty()) names.emplace();
  return names;
}

// Events are sent together that are about different things. Each comes in a later group than the one before
// it about the same.
using Group = std::vector<std::size_t>;
std::vector<Group> MakeGroups(const std::vector<TEvent>& events) {
  constexpr std::size_t kMost = 100;
  std::vector<Group> groups;
  std::map<std::string, std::size_t> firstPossible;
  for (std::size_t index = 0; index < events.size(); ++index) {
    const auto subjects = SubjectsOf(events[index]);
    std::size_t group = 0;
    for (const std::string& subject : subjects) group = std::max(group, firstPossible[subject]);
    while (group < groups.size() && groups[group].size() == kMost) ++group;
    if (group == groups.size()) groups.emplace_back();
    groups[group].push_back(index);
    for (const std::string& subject : subjects) firstPossible[subject] = group + 1;
  }
  return groups;
}

}  // namespace

// Others see the events one after another, as they are sent. So the date of the book is raised before the
// first, and again behind the last: whoever has fetched the book in between learns that there is more.
//
// The record that is kept meanwhile has the later date, so a copy whose publication was cut off is not behind
// its own changes. And the last event that was made stays among those to publish until the others know of it:
// making it again changes nothing, and ends what was begun.
class TInkBookCloudAPI::EventPublication {
 public:
  EventPublication(const TCloudAPI& client, const Key& key, const std::vector<TEvent>& events,
                   const Record& local, const KeepChanges& keep, const Cloud::Progress& progress)
      : client_(client),
        key_(key),
        repository_(client.GetConnection().GetRepoAPI(key.accountInfo.repositoryId)),
        path_(Cloud::ColorObjectPath(key.name, Cloud::ColorObjectType::InkBook)),
        events_(events),
        local_(local),
        keep_(keep),
        progress_(progress),
        statuses_(events.size()) {}

  using Outcome = std::pair<PublishChangesResult, std::string>;

  Outcome Run() {
    if (const auto failure = Begin()) return *failure;
    bool isStopped = false;
    const auto groups = MakeGroups(events_);
    for (std::size_t group = 0; group < groups.size() && !isStopped; ++group) {
      isStopped = !Send(groups[group], static_cast<int>((group + 2) * 100 / (groups.size() + 2)));
      if (!Keep()) return kNotKept;
    }
    if (!End())
      return {PublishChangesResult::CloudObjectNotFound,
              "Failed to get node information after all events were processed"};
    if (!Keep()) return kNotKept;
    Cloud::IsStopped(progress_, 100);
    return isStopped ? kStoppedByUser : Judge();
  }

 private:
  using Failure = std::pair<PublishChangesResult, const char*>;
  static constexpr Failure kNotKept{PublishChangesResult::Error,
                                    "Failed to save the cloud strategy after publishing changes"};
  static constexpr Failure kOutdated{PublishChangesResult::NotUpToDate,
                                     "Local color object is not up to date with the cloud version"};
  static constexpr Failure kStoppedByUser{PublishChangesResult::Cancelled, Cloud::kCancelled};

  // Nothing when the events may follow.
  std::optional<Outcome> Begin() {
    const auto state = GetState();
    const auto asked = client_.PublishColorObjectChanges(key_, {}, *local_, {});
    if (asked.result != PublishChangesResult::Success) return Outcome(asked.result, asked.message);
    if (events_.empty()) return Outcome();
    if (!state)
      return Outcome(PublishChangesResult::RepositoryFailed, "The state of the ink book is unknown");

    begun_ = DateAfter(local_->lastUploaded);
    ended_ = begun_ + 1;
    SetRecord(*state, ended_);
    if (!Keep()) return kNotKept;
    const auto [status, message] =
        SetDate(begun_, *state, 100 / static_cast<int>(MakeGroups(events_).size() + 2), progress_);
    if (status == kDone) return std::nullopt;
    if (status == kStopped) return kStoppedByUser;
    if (status == kForbidden) return Outcome(PublishChangesResult::Forbidden, message);
    if (status != kOtherState) return Outcome(PublishChangesResult::Error, message);
    // Somebody else was faster.
    record_ = local_;
    return Keep() ? kOutdated : kNotKept;
  }

  // False when somebody asked to stop. Events about what an earlier one failed to change wait with it.
  bool Send(const Group& group, int percent) {
    Group sent;
    std::vector<Request> requests;
    for (const std::size_t index : group) {
      const auto waits = [this](const std::string& subject) { return waiting_.contains(subject); };
      if (std::ranges::any_of(SubjectsOf(events_[index]), waits)) continue;
      sent.push_back(index);
      requests.push_back(InkBook::ApplyToCloud(events_[index], repository_, path_));
    }
    if (sent.empty()) return true;
    const Request all =
        requests.size() == 1 ? requests.front() : repository_.Bulk(::Cloud::BulkMode::Independent, requests);
    const bool isStopped = Cloud::RunRepoFunction(all, {}, {}, percent, progress_).status == kStopped;
    for (std::size_t i = 0; i < sent.size(); ++i) {
      const TEvent& event = events_[sent[i]];
      int& status = statuses_[sent[i]] = Cloud::ResponseStatusWithChildren(*requests[i]);
      if (status != kDone && InkBook::WasAppliedBefore(event, status, repository_, path_)) status = kDone;
      if (status == kDone)
        latest_ = sent[i];
      else
        waiting_.merge(SubjectsOf(event));
    }
    return !isStopped;
  }

  // Everybody learns of what was made. False when they may not.
  bool End() {
    constexpr int kAttempts = 5;
    for (int attempt = 0; attempt < kAttempts; ++attempt) {
      const auto state = GetState();
      const auto book = client_.GetColorObjectInfo(key_);
      if (!state || book.status() != kDone) continue;
      const std::int64_t date = book.result()->lastModifiedDate;
      // Somebody who has published in between lacks the later events, and we lack what he did.
      const bool isAlone = date <= ended_;
      if (SetDate(isAlone ? ended_ : DateAfter(date), *state).status != kDone) continue;
      SetRecord(*state, isAlone ? ended_ : begun_);
      latest_.reset();
      return true;
    }
    return false;
  }

  // Each publication has two dates of its own, also where somebody's wrong clock has set one that lies ahead:
  // whoever has fetched the book in between begins behind both.
  static std::int64_t DateAfter(std::int64_t date) { return GetTimeOfChange(date + 1); }

  // Of the node. Asked for before anything else: whoever publishes later changes it.
  std::optional<int> GetState() const {
    const auto node = (*repository_.GetNode(path_))();
    return node.status() == kDone ? std::optional(JsonGetOptionalInt(node.result(), "state", 0))
                                  : std::nullopt;
  }

  // Fails when the node has another state by now.
  Cloud::RequestResult SetDate(std::int64_t date, int state, int percent = 100,
                               const Cloud::Progress& progress = {}) const {
    const auto request = repository_.SetProperty(path_, Cloud::DateProperty(date), state);
    return Cloud::RunRepoFunction(request, "Error publishing changes", {}, percent, progress);
  }

  void SetRecord(int state, std::int64_t date) {
    auto record = std::make_shared<TCloudColorObjectMetaData>(*local_);
    record->objectStateNr = state + 1;
    record->lastUploaded = record->localModificationDate = date;
    record_ = std::move(record);
  }

  bool Keep() const {
    std::vector<TEvent> unpublished;
    for (std::size_t index = 0; index < events_.size(); ++index)
      if (statuses_[index] != kDone || index == latest_) unpublished.push_back(events_[index]);
    return keep_(std::move(unpublished), record_);
  }

  Outcome Judge() const {
    const auto made = std::ranges::count(statuses_, kDone);
    if (made == std::ssize(statuses_)) return {};
    if (statuses_.front() == kForbidden)
      return {PublishChangesResult::Forbidden, "The inks of the book may not be changed"};
    if (made == 0) return {PublishChangesResult::Error, "No change of the ink book was taken"};
    return {PublishChangesResult::RepositoryFailed, "Not all events finished updating successfully"};
  }

  const TCloudAPI& client_;
  const Key& key_;
  const ::Cloud::RepoAPI repository_;
  const ::Cloud::Path path_;
  const std::vector<TEvent>& events_;
  const Record& local_;
  const KeepChanges& keep_;
  const Cloud::Progress& progress_;

  std::int64_t begun_ = 0, ended_ = 0;
  Record record_;
  std::vector<int> statuses_;  // of each event; 0 before it is sent
  std::optional<std::size_t> latest_;
  std::set<std::string> waiting_;  // subjects of events that failed
};

std::pair<PublishChangesResult, std::string> TInkBookCloudAPI::PublishInkBookEvents(
    const Key& key, const std::vector<TEvent>& events, const Record& local, const KeepChanges& keep,
    const Cloud::Progress& progress) const {
  return EventPublication(client_, key, events, local, keep, progress).Run();
}

}  // namespace TQor
