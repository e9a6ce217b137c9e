#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <mutex>
#include <optional>
#include <string>

namespace Cloud::Local {

// How far searches have come that are read page by page: the next page begins there, and knows how many
// matches there are without counting them again. Only the latest pages are remembered.
class Pages {
 public:
  struct Page {
    std::int64_t matches = 0;  // up to the last hit of the page
    std::int64_t total = 0;
  };
  std::optional<Page> Find(const std::string& search, const std::string& last);
  void Keep(const std::string& search, const std::string& last, Page page);

 private:
  std::mutex mutex_;
  std::map<std::string, Page> pages_;
  std::deque<std::string> order_;
};

}  // namespace Cloud::Local
