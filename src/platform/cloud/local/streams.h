#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "platform/cloud/local/storage.h"

// Streams in parts, as the database holds them: whoever has less memory, or waits for a network in between,
// takes several transactions for one. The identifier of a stream is the only key to it.
namespace Cloud::Local {

inline constexpr std::size_t kPart = 1'000'000;  // the most bytes of a part; older ones have up to 4,000,000

// Bytes on their way into the repository. Of two uploads under one identifier, the one that began last
// counts. Functions throw Refused.
class Upload {
 public:
  Upload(std::string id, std::size_t size);
  // The bytes that begin there, in their order; also when the stream has none.
  void Add(Database& database, std::size_t begin, std::string_view bytes);

 private:
  std::string id_;
  std::int64_t mark_;  // tells this upload from others
  std::int64_t size_;
};

// The node that waits for this upload. Throws Refused when none does.
std::string FindUpload(Database& database, const std::string& id);

struct Stream {
  std::string node;
  std::int64_t size;
};
// Throws Refused when there is none.
Stream FindStream(Database& database, const std::string& id);

// Appends the part that begins at the position. Throws Refused for a stream that has been replaced.
void ReadPart(Database& database, const std::string& id, std::int64_t position, std::string& content);

}  // namespace Cloud::Local
