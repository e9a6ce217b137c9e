#pragma once

#include <ostream>
#include <streambuf>
#include <string>

// A stream into a text that may be large. It takes the room that the pieces need, where a string stream
// doubles what it has until they fit.
class LargeText : public std::ostream {
 public:
  LargeText() : std::ostream(nullptr) { rdbuf(&buffer_); }

  std::string& Text() { return buffer_.text; }

 private:
  struct Buffer : std::streambuf {
    int_type overflow(int_type letter) override {
      if (!traits_type::eq_int_type(letter, traits_type::eof())) text += traits_type::to_char_type(letter);
      return traits_type::not_eof(letter);
    }
    std::streamsize xsputn(const char* piece, std::streamsize size) override {
      constexpr std::streamsize kLarge = 1'000'000, kBehindIt = 10'000;
      if (size > kLarge) text.reserve(text.size() + size + kBehindIt);
      text.append(piece, size);
      return size;
    }

    std::string text;
  };

  Buffer buffer_;
};
