#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// The two key texts (64 hexadecimal digits each) and the three cipher numbers. One value for all uses below;
// null when there is no key file and none can be made.
struct CipherSetting {
  std::string first, second;
  std::array<std::uint16_t, 3> numbers;
};
const CipherSetting* GetCipherSetting();

std::string GenerateObfuscatedKey(std::string_view first,
                                  std::string_view second);  // SHA-256 of both texts, in this order: 32 bytes
std::string AES256Encrypt(std::string_view text, std::string_view key);
std::optional<std::string> AES256Decrypt(std::string_view bytes,
                                         std::string_view key);  // nothing for another key or any other bytes
// Colour values of protected colours. The key is SHA-256 of the whole setting; nothing without one.
std::optional<std::string> CipherEncrypt(std::string_view text);
std::optional<std::string> CipherDecrypt(std::string_view bytes);
