#pragma once

#include <cstdint>
#include <string>

#include "tqor/export.h"
#include "tqor/inkset.h"

namespace TQor {

// Names an ink: by its book and its name there. Letter case does not matter.
class TQOR_EXPORT InkInfo {
 public:
  InkInfo() { Set({}, {}); }
  // A null pointer leaves the name empty.
  InkInfo(const char* book, const char* ink);
  InkInfo(std::string book, std::string ink) { Set(std::move(book), std::move(ink)); }
  // Cyan to Black are in the book "process", Red to Violet in "ClassicColors"; else both names are empty.
  explicit InkInfo(InkSetInk ink);

  // A null pointer leaves the name as it was.
  void Set(const char* book, const char* ink);
  void Set(std::string book, std::string ink);

  const std::string& GetInkName() const { return ink_; }
  const char* GetInkNamePtr() const { return ink_.c_str(); }
  const std::string& GetBookName() const { return book_; }
  const char* GetBookNamePtr() const { return book_.c_str(); }
  bool IsEmpty() const { return ink_.empty() && book_.empty(); }

  bool operator==(const InkInfo& other) const { return hash_ == other.hash_ && NameEquals(other); }
  // By a number made from the names, so not alphabetical; the same on every machine.
  bool operator<(const InkInfo& other) const {
    return hash_ != other.hash_ ? hash_ < other.hash_ : NameLess(other);
  }

 private:
  bool NameEquals(const InkInfo& other) const;
  bool NameLess(const InkInfo& other) const;

  std::string ink_, book_;
  std::uint64_t hash_;
};

}  // namespace TQor
