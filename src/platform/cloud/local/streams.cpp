/*
 * Takes in and hands out the bytes of streams in parts, each call small enough for a transaction
 * of its own. A row of the table content stands for an upload while its version is NULL and for a
 * stream afterwards; its size is a negative mark while bytes still arrive. Addresses have the form
 * domain, "?", key, ".", identifier, and the key leads to the user.
 */
#include "platform/cloud/local/streams.h"

#include <boost/algorithm/hex.hpp>
#include <limits>
#include <random>
#include <utility>

#include "platform/cloud/local/rights.h"

namespace Cloud::Local {
namespace {

constexpr std::size_t kLargestStream = 900'000'000;

constexpr std::string_view kMarks = "?.";  // before the key, and behind it

// By the key in the address.
std::string FindUser(Database& database, std::string_view address) {
  // From "host?ab12.id" this leaves "ab12.id", of which the part before the dot is decoded to the
  // bytes of the hash.
  address.remove_prefix(address.rfind(kMarks[0]) + 1);
  std::string hash;
  try {
    boost::algorithm::unhex(address.substr(0, address.find(kMarks[1])), std::back_inserter(hash));
  } catch (const boost::algorithm::hex_decode_error&) {
    throw Refused{404, "Not the address of a stream"};
  }
  return SignInByHash(database, hash);
}

// Marks are negative so that none can equal a real size, which is zero or more.
std::int64_t RandomMark() {
  std::random_device random;
  return std::uniform_int_distribution(std::numeric_limits<std::int64_t>::min(), std::int64_t{-1})(random);
}

}  // namespace

std::string BeginAddress(const std::string& domain, const std::string& token) {
  return domain + kMarks[0] + boost::algorithm::hex_lower(Sha256(token)) + kMarks[1];
}

// Text without either mark is taken as the identifier whole, since npos + 1 is 0.
std::string IdentifierIn(std::string_view address) {
  return std::string(address.substr(address.find_last_of(kMarks) + 1));
}

Upload::Upload(std::string id, std::size_t size)
    : id_(std::move(id)), mark_(RandomMark()), size_(static_cast<std::int64_t>(size)) {
  if (size > kLargestStream) throw Refused{413, "Content above 900,000,000 bytes"};
}

void Upload::Add(Database& database, std::size_t begin, std::string_view bytes) {
  // With 2,500,000 bytes in calls of 1,000,000, the first two leave the mark in the row and the
  // third, from 2,000,000, writes the real size. An empty stream is first and last at once and
  // gets no parts.
  const bool isFirst = begin == 0, isLast = std::cmp_greater_equal(begin + bytes.size(), size_);
  const std::int64_t size = isLast ? size_ : mark_;
  // The first bytes claim the row whatever mark it has; later ones need their own mark there. So
  // an upload that another has overtaken ends with 404 at its next call.
  const bool isWaitedFor =
      isFirst
          ? CountChanged(database, "UPDATE content SET size = ? WHERE id = ? AND version IS NULL", size, id_)
          : CountChanged(database,
                         "UPDATE content SET size = ? WHERE id = ? AND version IS NULL AND size = ?", size,
                         id_, mark_);
  if (!isWaitedFor) throw Refused{404, "No such upload"};
  if (isFirst) Change(database, "DELETE FROM part WHERE content = ?", id_);  // of an earlier upload
  for (std::size_t at = 0; at < bytes.size(); at += kPart)
    Change(database, "INSERT INTO part VALUES (?, ?, ?)", id_, static_cast<std::int64_t>(begin + at),
           Blob{bytes.substr(at, kPart)});
}

Stream FindUpload(Database& database, std::string_view address) {
  Rows upload(database, "SELECT node FROM content WHERE id = ? AND version IS NULL", IdentifierIn(address));
  if (!upload.Next()) throw Refused{404, "No such upload"};
  return {.user = FindUser(database, address), .node = upload.Text(0)};
}

Stream FindStream(Database& database, std::string_view address) {
  Rows stream(database, "SELECT node, size FROM content WHERE id = ? AND version IS NOT NULL",
              IdentifierIn(address));
  if (!stream.Next()) throw Refused{404, "No such stream"};
  return {.user = FindUser(database, address), .node = stream.Text(0), .size = stream.Number(1)};
}

void ReadPart(Database& database, const std::string& id, std::int64_t position, std::string& content) {
  // The position must be exactly where a part begins. Parts differ in length, so a reader goes on
  // at the position plus the bytes just appended.
  Rows part(database, "SELECT data FROM part WHERE content = ? AND position = ?", id, position);
  if (!part.Next()) throw Refused{404, "No such stream"};
  content += part.Bytes(0);
}

}  // namespace Cloud::Local
