#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// The message digest of RFC 1321.
struct MD5Context {
  std::uint32_t state[4];  // A, B, C, D
  std::uint32_t count[2];  // bits so far, low word first
  unsigned char buffer[64];
};
void MD5Init(MD5Context& context);
void MD5Update(MD5Context& context, const unsigned char* bytes, std::uint32_t length);
// Sets the whole context to zero.
void MD5Final(unsigned char (&digest)[16], MD5Context& context);

// 32 lower-case hexadecimal digits over all bytes, zero bytes included.
std::string MD5String(std::string_view bytes);
// The same over what went into the context, which ends.
std::string MD5String(MD5Context& context);
// 64 of them. Three times as fast on most processors, for whatever no other program reads.
std::string SHA256String(std::string_view bytes);

// Ends a file, with the MD5 digest of all before it, so that one that was cut or altered is known.
inline constexpr std::string_view kDigestMark = "\nMD5 ";
// Takes the digest and its mark off the end of a file. Nothing for one without.
std::optional<std::string> TakeDigest(std::string& file);

std::string encodeToBase64(std::string_view bytes);  // padded, no line breaks
// Nothing for a text that `encodeToBase64` does not give.
std::optional<std::string> decodeFromBase64(std::string_view text);
