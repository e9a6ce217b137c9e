#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// RFC 1321 with the fields, functions and cleared context that 1.124 tells; the one MD5 of the engine.
struct MD5Context { std::uint32_t state[4]; std::uint32_t count[2]; unsigned char buffer[64]; };
void MD5Init(MD5Context& context);
void MD5Update(MD5Context& context, const unsigned char* bytes, std::uint32_t length);
void MD5Final(unsigned char (&digest)[16], MD5Context& context);
// 32 lower-case hexadecimal digits over all bytes, zero bytes included.
std::string MD5String(std::string_view bytes);
std::string encodeToBase64(std::string_view bytes);                    // padded, no line breaks
std::optional<std::string> decodeFromBase64(std::string_view text);    // nothing for any other text
