#pragma once

#include <functional>
#include <string>
#include <utility>

#include "cloud/tcloudapi.h"

// How objects of every kind get from a library to a repository. The owner of a kind tells what is special
// about it; asking, sending, and taking back what was half done is the same for all.
//
// No lock is held while a repository is asked, so hosts may go on editing. Therefore an owner takes all that
// he sends at one moment, and what he keeps afterwards tells whether the object has changed since.
namespace TQor {
class CloudState;
}

namespace TQor::Cloud {

template <class Result>
using Outcome = std::pair<Result, std::string>;  // Success, or another one that ends the procedure

template <class Result>
struct Publication {
  TCloudAPI::Key key;
  CloudState& state;  // of the name, in the writable area
  // Fills in what to send. A progress function is told to stop by answering Cancelled.
  std::function<Outcome<Result>(TObjectContent& content, const Progress& progress)> take{};
  // Stores beside the local object what the repository has answered. A new object that cannot be kept is
  // taken back, unless the answer is LocalUpdateFailed.
  std::function<Outcome<Result>(const TPublished<Result>& published, const TObjectContent& sent)> keep{};

  // Hosts are asked when so many percent are done. Sending takes those from `taken` to `sent`.
  struct Percents {
    int begun = 10, taken = 40, sent = 95;
  } percents{};
  // Beside the results that a repository itself gives.
  struct Texts {
    std::string exists{};          // of a new object
    std::string isBehind{};        // of changes
    std::string cannotTakeBack{};  // behind the message, when a new object stays though it was not to
    std::string cancelled = "Request cancelled by user";
  } texts{};
};

// A new object. The caller has found out that the local one is no copy yet. When a program was killed, or
// could not keep what it had published, the next attempt goes on with that object.
Outcome<PublishResult> Publish(const TCloudAPI& client, const Publication<PublishResult>& publication,
                               const Progress& progress);
// The changes of a copy with that record.
Outcome<PublishChangesResult> PublishChanges(const TCloudAPI& client,
                                             const Publication<PublishChangesResult>& publication,
                                             const TCloudColorObjectMetaData& local,
                                             const Progress& progress);

}  // namespace TQor::Cloud
