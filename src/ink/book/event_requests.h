#pragma once

#include "ink/book/events.h"
#include "platform/cloud/repo_api.h"

// Changes of a shared book as requests that make them in its repository. Only source files include this.

namespace TQor::InkBook {

// Prepares what the event asks for, all or nothing of it. It may be sent again after it was carried out, as
// long as no later event has been: see WasAppliedBefore. An event of a later kind changes nothing.
::Cloud::Request ApplyToCloud(const TEvent& event, const ::Cloud::RepoAPI& repository,
                              const ::Cloud::Path& book);
// Sends what is needed to tell whether that request failed only because it had been carried out before, and
// its answer was lost. An ink that was added gets all that the event tells again.
bool WasAppliedBefore(const TEvent& event, int status, const ::Cloud::RepoAPI& repository,
                      const ::Cloud::Path& book);

// An ink that came into the book.
std::vector<::Cloud::Property> GetCloudProperties(const TEvent& addInk);
::Cloud::Node GetCloudNode(const TEvent& addInk);

}  // namespace TQor::InkBook
