#include "platform/cloud/local/streams.h"

#include <limits>
#include <random>
#include <utility>

namespace Cloud::Local {
namespace {

constexpr std::size_t kLargestStream = 900'000'000;

std::int64_t RandomMark() {
  std::random_device random;
  return std::uniform_int_distribution(std::numeric_limits<std::int64_t>::min(), std::int64_t{-1})(random);
}

}  // namespace

Upload::Upload(std::string id, std::size_t size)
    : id_(std::move(id)), mark_(RandomMark()), size_(static_cast<std::int64_t>(size)) {
  if (size > kLargestStream) throw Refused{413, "Content above 900,000,000 bytes"};
}

void Upload::Add(Database& database, std::size_t begin, std::string_view bytes) {
  const bool isFirst = begin == 0, isLast = std::cmp_greater_equal(begin + bytes.size(), size_);
  const std::int64_t size = isLast ? size_ : mark_;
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

std::string FindUpload(Database& database, const std::string& id) {
  Rows upload(database, "SELECT node FROM content WHERE id = ? AND version IS NULL", id);
  if (!upload.Next()) throw Refused{404, "No such upload"};
  return upload.Text(0);
}

Stream FindStream(Database& database, const std::string& id) {
  Rows stream(database, "SELECT node, size FROM content WHERE id = ? AND version IS NOT NULL", id);
  if (!stream.Next()) throw Refused{404, "No such stream"};
  return {stream.Text(0), stream.Number(1)};
}

void ReadPart(Database& database, const std::string& id, std::int64_t position, std::string& content) {
  Rows part(database, "SELECT data FROM part WHERE content = ? AND position = ?", id, position);
  if (!part.Next()) throw Refused{404, "No such stream"};
  content += part.Bytes(0);
}

}  // namespace Cloud::Local
