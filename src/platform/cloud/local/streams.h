#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "platform/cloud/local/storage.h"

// Streams in parts, as the database holds them: whoever has less memory, or waits for a network in between,
// takes several transactions for one.
//
// The address of a stream ends with a key and the stream's identifier. The key tells whose token asked for
// it, and holds no longer than that token does; besides, whoever has the address may use it.
namespace Cloud::Local {

// What stands before the identifier in the addresses that this token's holder is given.
std::string BeginAddress(const std::string& domain, const std::string& token);
std::string IdentifierIn(std::string_view address);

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

struct Stream {
  std::string user;  // who was given the address
  std::string node;
  std::int64_t size = 0;
};
// Both throw Refused for an address that leads nowhere, or no longer.
Stream FindUpload(Database& database, std::string_view address);  // that has not been completed
Stream FindStream(Database& database, std::string_view address);

// Appends the part that begins at the position. Throws Refused for a stream that has been replaced.
void ReadPart(Database& database, const std::string& id, std::int64_t position, std::string& content);

}  // namespace Cloud::Local
