/*
 * Computes MD5 and SHA-256 digests as hexadecimal text, splits a digest from the end of a file and
 * converts to and from Base64. MD5 is worked out here: MD5Init, then MD5Update for as many pieces
 * as there are, then MD5Final, all on one MD5Context. MD5Update hands whole blocks of 64 bytes to
 * MD5Transform and keeps the rest in the buffer for the next call. SHA-256 and Base64 come from
 * OpenSSL.
 */
#include "platform/text/digests.h"

// Those of its functions that OpenSSL advises look for providers first and read its settings, which takes
// longer than most digests.
#define OPENSSL_SUPPRESS_DEPRECATED

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/sha.h>

#include <algorithm>
#include <bit>
#include <iterator>
#include <span>

namespace {

// OpenSSL stays as it is while the process ends: threads may still use it.
[[maybe_unused]] const int staysWhole = OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);

constexpr std::uint32_t kBlock = sizeof(MD5Context::buffer);

// The integer parts of 2^32 |sin(i + 1)|.
constexpr std::uint32_t kSines[64] = {
    0xd76aa478, 0xe8c7b756, 0x242070db, 0xc1bdceee, 0xf57c0faf, 0x4787c62a, 0xa8304613, 0xfd469501,
    0x698098d8, 0x8b44f7af, 0xffff5bb1, 0x895cd7be, 0x6b901122, 0xfd987193, 0xa679438e, 0x49b40821,
    0xf61e2562, 0xc040b340, 0x265e5a51, 0xe9b6c7aa, 0xd62f105d, 0x02441453, 0xd8a1e681, 0xe7d3fbc8,
    0x21e1cde6, 0xc33707d6, 0xf4d50d87, 0x455a14ed, 0xa9e3e905, 0xfcefa3f8, 0x676f02d9, 0x8d2a4c8a,
    0xfffa3942, 0x8771f681, 0x6d9d6122, 0xfde5380c, 0xa4beea44, 0x4bdecfa9, 0xf6bb4b60, 0xbebfbc70,
    0x289b7ec6, 0xeaa127fa, 0xd4ef3085, 0x04881d05, 0xd9d4d039, 0xe6db99e5, 0x1fa27cf8, 0xc4ac5665,
    0xf4292244, 0x432aff97, 0xab9423a7, 0xfc93a039, 0x655b59c3, 0x8f0ccc92, 0xffeff47d, 0x85845dd1,
    0x6fa87e4f, 0xfe2ce6e0, 0xa3014314, 0x4e0811a1, 0xf7537e82, 0xbd3af235, 0x2ad7d2bb, 0xeb86d391};

constexpr int kShifts[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

// Words to little-endian bytes and back.
void MD5Encode(unsigned char* bytes, const std::uint32_t* words, std::size_t count) {
  for (std::size_t i = 0; i < 4 * count; ++i) bytes[i] = words[i / 4] >> 8 * (i % 4);
}

void MD5Decode(std::uint32_t* words, const unsigned char* bytes, std::size_t count) {
  // The fourth byte is made unsigned first, since as an int it would be shifted into the sign bit
  // from 128 on.
  for (std::size_t i = 0; i < count; ++i, bytes += 4)
    words[i] = bytes[0] | bytes[1] << 8 | bytes[2] << 16 | std::uint32_t{bytes[3]} << 24;
}

void MD5Transform(std::uint32_t (&state)[4], const unsigned char* block) {
  std::uint32_t words[16];
  MD5Decode(words, block, std::size(words));
  auto [a, b, c, d] = state;

  // Rounds differ in their mix, their shifts and the order of the words: round 1 takes words 1, 6,
  // 11, 0 and so on, by (5 * i + 1) % 16.
  const auto round = [&](int number, int factor, int offset, const auto& mix) {
    for (int i = 0; i < 16; ++i) {
      const std::uint32_t sum =
          a + mix(b, c, d) + words[(factor * i + offset) % 16] + kSines[16 * number + i];
      // The four trade places; this must follow the sum, which needs their old values.
      a = d, d = c, c = b;
      b += std::rotl(sum, kShifts[number][i % 4]);
    }
  };
  using Word = std::uint32_t;
  round(0, 1, 0, [](Word x, Word y, Word z) { return (x & y) | (~x & z); });
  round(1, 5, 1, [](Word x, Word y, Word z) { return (x & z) | (y & ~z); });
  round(2, 3, 5, [](Word x, Word y, Word z) { return x ^ y ^ z; });
  round(3, 7, 0, [](Word x, Word y, Word z) { return y ^ (x | ~z); });

  state[0] += a, state[1] += b, state[2] += c, state[3] += d;
}

std::string ToDigits(std::span<const unsigned char> digest) {
  constexpr std::string_view kDigits = "0123456789abcdef";
  std::string text;
  for (const unsigned char byte : digest) text += {kDigits[byte >> 4], kDigits[byte & 15]};
  return text;
}

}  // namespace

void MD5Init(MD5Context& context) { context = {{0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476}, {}, {}}; }

void MD5Update(MD5Context& context, const unsigned char* bytes, std::uint32_t length) {
  const std::uint32_t held = context.count[0] / 8 % kBlock;
  const std::uint32_t bits = length << 3;
  context.count[0] += bits;
  // The shift to bits drops the top three bits of the length, which go to the high word, with a
  // carry if the low one wrapped: 0xfffffff8 + 8 gives 0, which is less than 8.
  context.count[1] += (length >> 29) + (context.count[0] < bits);

  const unsigned char* const end = bytes + length;
  if (held > 0) {
    const std::uint32_t fill = std::min(kBlock - held, length);
    std::copy_n(bytes, fill, context.buffer + held);
    bytes += fill;
    // A buffer that isn't full ends the call here, as the copy at the end would overwrite its
    // start. With 60 bytes held and 10 new ones, 4 fill the block and 6 stay.
    if (held + fill < kBlock) return;
    MD5Transform(context.state, context.buffer);
  }
  for (; end - bytes >= kBlock; bytes += kBlock) MD5Transform(context.state, bytes);
  std::copy(bytes, end, context.buffer);
}

void MD5Final(unsigned char (&digest)[16], MD5Context& context) {
  constexpr std::uint32_t kCountAt = kBlock - 8;
  constexpr unsigned char kPadding[kBlock] = {0x80};
  unsigned char count[8];
  // Taken before the padding, which MD5Update counts, too.
  MD5Encode(count, context.count, 2);

  const std::uint32_t held = context.count[0] / 8 % kBlock;
  // Pads to 8 bytes before the end of a block: 10 bytes held get 46, and 60 get 60, which runs
  // into another block. Even 56 get 64, as the 0x80 must be there.
  MD5Update(context, kPadding, (held < kCountAt ? kCountAt : kCountAt + kBlock) - held);
  MD5Update(context, count, sizeof count);
  MD5Encode(digest, context.state, 4);
  context = {};
}

std::string MD5String(std::string_view bytes) {
  // MD5Update takes a 32-bit length, so a text goes in pieces of at most 1 GiB.
  constexpr std::size_t kMostAtOnce = 1 << 30;
  MD5Context context;
  MD5Init(context);
  for (; !bytes.empty(); bytes.remove_prefix(std::min(bytes.size(), kMostAtOnce)))
    MD5Update(context, reinterpret_cast<const unsigned char*>(bytes.data()),
              std::min(bytes.size(), kMostAtOnce));
  return MD5String(context);
}

std::string MD5String(MD5Context& context) {
  unsigned char digest[16];
  MD5Final(digest, context);
  return ToDigits(digest);
}

std::optional<std::string> TakeDigest(std::string& file) {
  constexpr std::size_t kSize = 32;
  const std::size_t end = file.rfind(kDigestMark);
  // More than 32 bytes behind the last mark mean that it belongs to the content, and the file
  // stays as it is. A shorter rest is given back, too; comparing it is up to the caller.
  if (end == file.npos || file.size() - end > kDigestMark.size() + kSize) return std::nullopt;
  std::string digest = file.substr(end + kDigestMark.size());
  file.resize(end);
  return digest;
}

std::string SHA256String(std::string_view bytes) {
  unsigned char digest[SHA256_DIGEST_LENGTH];
  SHA256_CTX context;
  SHA256_Init(&context);
  SHA256_Update(&context, bytes.data(), bytes.size());
  SHA256_Final(digest, &context);
  return ToDigits(digest);
}

std::string encodeToBase64(std::string_view bytes) {
  std::string text((bytes.size() + 2) / 3 * 4 + 1, '\0');  // OpenSSL ends it with a zero byte
  text.resize(EVP_EncodeBlock(reinterpret_cast<unsigned char*>(text.data()),
                              reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size()));
  return text;
}

std::optional<std::string> decodeFromBase64(std::string_view text) {
  std::string bytes(text.size() / 4 * 3, '\0');
  if (text.size() % 4 != 0 || EVP_DecodeBlock(reinterpret_cast<unsigned char*>(bytes.data()),
                                              reinterpret_cast<const unsigned char*>(text.data()),
                                              text.size()) != static_cast<int>(bytes.size()))
    return std::nullopt;
  // OpenSSL counts padding as zero bytes: YQ== gives three, of which two go.
  bytes.resize(bytes.size() - (text.ends_with("==") ? 2 : text.ends_with('=')));
  // OpenSSL also takes blanks at the ends, padding inside and spare bits.
  if (encodeToBase64(bytes) != text) return std::nullopt;
  return bytes;
}
