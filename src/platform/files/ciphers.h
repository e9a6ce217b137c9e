#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// What all enciphered files and colours of an installation share: two texts of 64 hexadecimal digits, and
// three numbers. It stands in the key file that the logical name TQOR_KEYS gives, else in tqor/keys of the
// user's configuration folder. A missing key file is made with random values; installations that share
// enciphered files share it.
struct CipherSetting {
  std::string first, second;
  std::array<std::uint16_t, 3> numbers;
};

// Null when the key file is damaged, or missing and cannot be made. The setting stays valid; each key file is
// read once.
const CipherSetting* GetCipherSetting();

// The key of 32 bytes made of both texts, in this order.
std::string GenerateObfuscatedKey(std::string_view first, std::string_view second);
// That of the setting, for the enciphered files of a library; nothing without one.
std::optional<std::string> GetFileKey();

// The enciphered form is 32 bytes longer than the text, differs every time, and can be taken neither for JSON
// nor for numbers, in Base64 too. Nothing when the key has not 32 bytes or the system gives no random bytes.
std::optional<std::string> AES256Encrypt(std::string_view text, std::string_view key);
// Nothing for bytes that were not enciphered with this key, or were changed since.
std::optional<std::string> AES256Decrypt(std::string_view bytes, std::string_view key);

// The same for the values of protected colours, with a key of their own from the setting; nothing without
// one.
std::optional<std::string> CipherEncrypt(std::string_view text);
std::optional<std::string> CipherDecrypt(std::string_view bytes);
