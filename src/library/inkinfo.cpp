/*
 * Keeps an ink as the name of its book and its name there, with a hash over both. The constructors
 * here start from the default one and pass their texts to Set, which computes the hash anew each
 * time. Hash and NameEquals both disregard letter case, so that equal inks have equal hashes.
 */
#include "tqor/inkinfo.h"

#include <string_view>
#include <utility>

#include "platform/text/fold.h"

namespace TQor {

namespace {

// The value of an InkSetInk is the index here, so the order has to follow that enumeration.
constexpr std::pair<const char*, const char*> kBookAndInk[] = {
    {"process", "Cyan"},        {"process", "Magenta"},    {"process", "Yellow"},
    {"process", "Black"},       {"ClassicColors", "Red"},  {"ClassicColors", "Orange"},
    {"ClassicColors", "Green"}, {"ClassicColors", "Blue"}, {"ClassicColors", "Violet"}};

std::uint32_t AddToHash(std::uint32_t hash, std::string_view text) {
  for (const char c : text) hash = hash * 31 + static_cast<unsigned char>(FoldCase(c));
  return hash;
}

}  // namespace

InkInfo::InkInfo(const char* book, const char* ink) : InkInfo() { Set(book, ink); }

InkInfo::InkInfo(InkSetInk ink) : InkInfo() {
  const auto number = static_cast<std::size_t>(ink);
  // A number past the table leaves the ink as the default constructor made it.
  if (number < std::size(kBookAndInk)) Set(kBookAndInk[number].first, kBookAndInk[number].second);
}

// Null keeps the present text: Set(nullptr, "Red") changes the ink and leaves the book.
void InkInfo::Set(const char* book, const char* ink) { Set(book ? book : book_, ink ? ink : ink_); }

void InkInfo::Set(std::string book, std::string ink) {
  book_ = std::move(book);
  ink_ = std::move(ink);
  hash_ = AddToHash(AddToHash(AddToHash(5381, ink_), "\\"), book_);
}

bool InkInfo::NameEquals(const InkInfo& other) const {
  return EqualsCi(ink_, other.ink_) && EqualsCi(book_, other.book_);
}

bool InkInfo::NameLess(const InkInfo& other) const {
  return !NameEquals(other) && strcmp_ci(ink_ + book_, other.ink_ + other.book_) < 0;
}

}  // namespace TQor
