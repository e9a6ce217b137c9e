/*
 * Enciphers texts with AES-256-GCM and deciphers them again, under keys hashed from the contents
 * of a key file. GetCipherSetting finds that file through the environment, makes it when it is
 * missing and remembers it by path. GetFileKey and ColourKey derive two different keys from it;
 * CipherEncrypt and CipherDecrypt use the latter, while the AES256 functions take any key of 32
 * bytes. These frame and unframe the bytes around Through, which runs the cipher both ways. A
 * failure gives an empty optional or a null pointer.
 */
#include "platform/files/ciphers.h"

#include <openssl/evp.h>
#include <openssl/rand.h>

#include <algorithm>
#include <boost/algorithm/hex.hpp>
#include <boost/filesystem/operations.hpp>
#include <cstring>
#include <limits>
#include <map>
#include <memory>
#include <mutex>

#include "platform/files/files.h"
#include "platform/parallel/forks.h"
#include "platform/text/numbers.h"
#include "platform/text/topic_text.h"

namespace {

// OpenSSL locks what all threads use. Whoever asks it has a TQor::NoFork: nobody would unlock that in a
// child.

// An enciphered text is the mark, the nonce, as many bytes as the text has, and the tag.
constexpr std::string_view kMark = "TQE1";
// OpenSSL expects 12 bytes of nonce for GCM unless told otherwise, so Through sets no length. With
// the mark, 100 bytes of text become 4 + 12 + 100 + 16 = 132.
constexpr std::size_t kNonceSize = 12, kTagSize = 16, kKeySize = 32;

enum class Direction { decipher, encipher };

unsigned char* Bytes(std::string& text) { return reinterpret_cast<unsigned char*>(text.data()); }
const unsigned char* Bytes(std::string_view text) {
  return reinterpret_cast<const unsigned char*>(text.data());
}

// AES-256-GCM. Enciphering makes the tag, deciphering fails when it does not fit.
std::optional<std::string> Through(Direction direction, std::string_view text, std::string_view key,
                                   std::string_view nonce, std::string& tag) {
  // OpenSSL gets bare pointers and int lengths: a short key would be read past its end, and a
  // longer text would not fit the cast. Nonce and tag must have their sizes already.
  if (key.size() != kKeySize || text.size() > std::numeric_limits<int>::max()) return std::nullopt;
  const TQor::NoFork whole;
  const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(EVP_CIPHER_CTX_new(),
                                                                                &EVP_CIPHER_CTX_free);
  const bool enciphers = direction == Direction::encipher;
  std::string result(text.size(), '\0');
  int size = 0, rest = 0;
  const auto passTag = [&](int command) {
    return EVP_CIPHER_CTX_ctrl(context.get(), command, kTagSize, tag.data()) == 1;
  };
  // The order is OpenSSL's: a tag to be checked is set before the final step, a new one can be
  // fetched only after it. The chain stops at the first failure.
  const bool done = context &&
                    EVP_CipherInit_ex(context.get(), EVP_aes_256_gcm(), nullptr, Bytes(key), Bytes(nonce),
                                      enciphers) == 1 &&
                    (enciphers || passTag(EVP_CTRL_AEAD_SET_TAG)) &&
                    EVP_CipherUpdate(context.get(), Bytes(result), &size, Bytes(text),
                                     static_cast<int>(text.size())) == 1 &&
                    EVP_CipherFinal_ex(context.get(), Bytes(result) + size, &rest) == 1 &&
                    (!enciphers || passTag(EVP_CTRL_AEAD_GET_TAG));
  // When deciphering, the final step fails if the tag does not fit; the text produced until then
  // is dropped, not returned.
  return done ? std::optional(std::move(result)) : std::nullopt;
}

// Empty when the system gives none.
std::string RandomBytes(std::size_t count) {
  const TQor::NoFork whole;
  std::string bytes(count, '\0');
  return RAND_bytes(Bytes(bytes), static_cast<int>(count)) == 1 ? bytes : "";
}

// This text goes into the key file and also into the hash of ColourKey. Another separator or
// number format would give another key, and what was enciphered before could not be read.
std::string NumbersOf(const CipherSetting& setting) {
  const auto [a, b, c] = setting.numbers;
  return std::to_string(a) + " " + std::to_string(b) + " " + std::to_string(c);
}

std::string FormatSetting(const CipherSetting& setting) {
  TopicText text;
  text.Add("keys").items = {
      {"first", setting.first}, {"second", setting.second}, {"numbers", NumbersOf(setting)}};
  return text.Format("=");
}

std::optional<CipherSetting> ParseSetting(std::string_view content) {
  const TopicText text = TopicText::Parse(content);
  // 64 hexadecimal digits stand for 32 bytes. Either letter case passes, but the digits are hashed
  // as written, so changing their case in the file changes the keys.
  const auto isKey = [](const std::string& key) {
    return key.size() == 2 * kKeySize && key.find_first_not_of("0123456789abcdefABCDEF") == key.npos;
  };
  // Checked while the numbers are still 32 bits wide: 70000 is refused before the copy into the
  // setting.
  const auto isNumber = [](int number) { return number >= 0 && number <= 0xffff; };

  CipherSetting setting;
  std::string list;
  std::array<std::int32_t, 3> numbers;
  if (!str_search_rdb(text, "keys", "first", setting.first) || !isKey(setting.first) ||
      !str_search_rdb(text, "keys", "second", setting.second) || !isKey(setting.second) ||
      !str_search_rdb(text, "keys", "numbers", list) || !str_int_from_itemstr(list, numbers) ||
      !std::ranges::all_of(numbers, isNumber))
    return std::nullopt;
  std::ranges::copy(numbers, setting.numbers.begin());
  return setting;
}

fs::path KeyFile() {
  boost::system::error_code error;
  // The first name that is set wins. A relative path is made absolute because GetCipherSetting
  // remembers settings by path, and the working folder may change.
  if (const std::string file = lognam("TQOR_KEYS"); !file.empty()) return fs::absolute(file, error);
  if (const std::string folder = lognam("XDG_CONFIG_HOME"); !folder.empty())
    return fs::path(folder) / "tqor" / "keys";
  const std::string home = lognam("HOME");
  return home.empty() ? fs::path() : fs::path(home) / ".config" / "tqor" / "keys";
}

// Never replaces a key file: all who find none at the same time go on with the same new one.
void MakeKeyFile(const fs::path& file) {
  const std::string first = RandomBytes(kKeySize), second = RandomBytes(kKeySize);
  CipherSetting setting{boost::algorithm::hex_lower(first), boost::algorithm::hex_lower(second), {}};
  const std::string numbers = RandomBytes(sizeof setting.numbers);
  // Without random bytes no file is made, and the copy below never reads from an empty string.
  if (first.empty() || second.empty() || numbers.empty()) return;
  std::memcpy(setting.numbers.data(), numbers.data(), numbers.size());

  // A hard link cannot cross file systems, so the draft is made near its destination.
  const TemporaryFolder folder(file.parent_path());
  if (folder.Path().empty()) return;
  const fs::path draft = folder.Path() / "keys";
  if (!SaveFile(draft, FormatSetting(setting), AtomicFile::Access::ownerOnly)) return;
  boost::system::error_code error;
  // Linking fails when the name exists, where a rename would replace it, and the name appears with
  // the content complete. The error is ignored since the caller reads whatever file is there then.
  fs::create_hard_link(draft, file, error);
  SyncFolder(file.parent_path());
}

std::optional<std::string> ColourKey() {
  const CipherSetting* setting = GetCipherSetting();
  if (!setting) return std::nullopt;
  // The numbers take part here but not in GetFileKey, so texts under one key cannot be deciphered
  // with the other.
  return GenerateObfuscatedKey(setting->first + setting->second, NumbersOf(*setting));
}

}  // namespace

const CipherSetting* GetCipherSetting() {
  const TQor::NoFork whole;
  static std::mutex mutex;
  // Never destroyed, so the pointers handed out stay valid even while the program ends; map
  // entries do not move when others are added.
  static auto& settings = *new std::map<std::string, CipherSetting>;
  const fs::path file = KeyFile();
  if (file.empty()) return nullptr;
  const std::lock_guard lock(mutex);
  if (const auto known = settings.find(file.native()); known != settings.end()) return &known->second;
  auto content = ReadFile(file);
  if (!content) {
    MakeKeyFile(file);
    // Read again rather than taken from MakeKeyFile, as another process may have put its file
    // there first.
    content = ReadFile(file);
  }
  const auto setting = ParseSetting(content.value_or(""));
  // Only a sound setting is remembered, so after a failure the next call tries again. A file that
  // exists but is damaged gives null and is not replaced.
  return setting ? &settings.emplace(file.native(), *setting).first->second : nullptr;
}

std::string GenerateObfuscatedKey(std::string_view first, std::string_view second) {
  const TQor::NoFork whole;
  const std::string texts = std::string(first).append(second);
  std::string key(kKeySize, '\0');
  // A SHA-256 digest has 32 bytes, exactly the key size that Through demands.
  EVP_Digest(texts.data(), texts.size(), Bytes(key), nullptr, EVP_sha256(), nullptr);
  return key;
}

std::optional<std::string> GetFileKey() {
  const CipherSetting* setting = GetCipherSetting();
  if (!setting) return std::nullopt;
  return GenerateObfuscatedKey(setting->first, setting->second);
}

std::optional<std::string> AES256Encrypt(std::string_view text, std::string_view key) {
  // Fresh for each text: GCM must not use a nonce twice under one key. The same text therefore
  // gives different bytes each time.
  const std::string nonce = RandomBytes(kNonceSize);
  if (nonce.empty()) return std::nullopt;
  std::string tag(kTagSize, '\0');
  const auto enciphered = Through(Direction::encipher, text, key, nonce, tag);
  if (!enciphered) return std::nullopt;
  return std::string(kMark).append(nonce).append(*enciphered).append(tag);
}

std::optional<std::string> AES256Decrypt(std::string_view bytes, std::string_view key) {
  // The length test keeps the cuts below in range. 32 bytes are the least, and hold an empty text.
  if (!bytes.starts_with(kMark) || bytes.size() < kMark.size() + kNonceSize + kTagSize) return std::nullopt;
  bytes.remove_prefix(kMark.size());
  const std::string_view nonce = bytes.substr(0, kNonceSize);
  // A copy, since Through takes a tag it could write to.
  std::string tag(bytes.substr(bytes.size() - kTagSize));
  const std::string_view text = bytes.substr(kNonceSize, bytes.size() - kNonceSize - kTagSize);
  return Through(Direction::decipher, text, key, nonce, tag);
}

std::optional<std::string> CipherEncrypt(std::string_view text) {
  const auto key = ColourKey();
  return key ? AES256Encrypt(text, *key) : std::nullopt;
}

std::optional<std::string> CipherDecrypt(std::string_view bytes) {
  const auto key = ColourKey();
  return key ? AES256Decrypt(bytes, *key) : std::nullopt;
}
