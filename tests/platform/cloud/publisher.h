#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "platform/cloud/requests.h"

// Publishes objects as clients do: puts them together in "Temp" and then moves them into their folder.
class Publisher {
 public:
  using Streams = std::map<std::string, std::string>;

  explicit Publisher(Cloud::RepoAPI repository) : repository_(std::move(repository)) {}

  // 200, or the status that ended it; then nothing that it made is left where others see it.
  int Publish(const Cloud::Path& folder, const std::string& name, const Streams& streams);
  // The same for a book of so many inks, added in several steps.
  int PublishBook(const std::string& name, int inks);
  // Sends a request, again as long as the answer is 420. The status of the first failure, those of the
  // counted children included.
  int Run(const Cloud::Request& request, const std::vector<Cloud::Request>& counted = {});

  std::function<bool()> isCancelled = [] { return false; };  // asked after every answer

 private:
  int Assemble(const Cloud::Path& folder, const std::string& name, const Cloud::Node& node,
               const std::function<int(const Cloud::Path&)>& fill);
  int Store(const Cloud::Path& path, const std::string& stream, const std::string& bytes);
  int MoveIntoPlace(const Cloud::Path& temporary, const std::string& name, const Cloud::Path& folder);

  Cloud::RepoAPI repository_;
};
