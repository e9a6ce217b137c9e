/*
 * Computes an MD5 digest of written data piece by piece: characters gather in a fixed room, and
 * each time it is full or flushed, sync feeds them to the context and empties it.
 */
#pragma once

#include <array>
#include <ostream>
#include <streambuf>
#include <string>

#include "platform/text/digests.h"

// Tells the digest of what is written to it, as MD5String does, without holding it.
class DigestStream : public std::ostream {
 public:
  // The base is constructed before buffer_ exists. Setting the buffer afterwards also clears the
  // error state that the null one caused.
  DigestStream() : std::ostream(nullptr) { rdbuf(&buffer_); }

  // Ends it.
  std::string TakeDigest() { return buffer_.TakeDigest(); }

 private:
  class Buffer : public std::streambuf {
   public:
    Buffer() {
      MD5Init(context_);
      setp(room_.begin(), room_.end());
    }
    std::string TakeDigest() {
      // Counts the characters still waiting in the room.
      sync();
      return MD5String(context_);
    }

   protected:
    int_type overflow(int_type letter) override {
      // Makes room first, so that sputc below stores the letter without coming back here.
      sync();
      return traits_type::eq_int_type(letter, traits_type::eof()) ? traits_type::not_eof(letter)
                                                                  : sputc(traits_type::to_char_type(letter));
    }
    int sync() override {
      MD5Update(context_, reinterpret_cast<const unsigned char*>(pbase()),
                static_cast<std::uint32_t>(pptr() - pbase()));
      setp(room_.begin(), room_.end());
      return 0;
    }

   private:
    MD5Context context_;
    std::array<char, 4096> room_;
  };

  Buffer buffer_;
};
