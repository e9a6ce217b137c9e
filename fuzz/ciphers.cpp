// Enciphered bytes from outside: with any other bytes than those that the key made, deciphering fails.
#include "platform/files/ciphers.h"

#include <cstddef>
#include <cstdlib>

extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, std::size_t size) {
  static const std::string key = GenerateObfuscatedKey("first", "second");
  const std::string_view bytes(reinterpret_cast<const char*>(data), size);
  if (AES256Decrypt(bytes, key)) std::abort();
  const auto enciphered = AES256Encrypt(bytes, key);
  if (!enciphered || AES256Decrypt(*enciphered, key) != bytes) std::abort();
  return 0;
}
