/*
 * Compares digests and Base64 with known results, and checks that MD5 fed in pieces equals
 * MD5String on the whole text. Base64 is tested both ways, including text that the decoder has to
 * refuse.
 */
#include "platform/text/digests.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <iterator>

TEST(Digests, FollowThePublishedExamples) {
  struct {
    std::string_view text, digest;
  } cases[] = {
      {"", "d41d8cd98f00b204e9800998ecf8427e"},
      {"a", "0cc175b9c0f1b6a831c399e269772661"},
      {"abc", "900150983cd24fb0d6963f7d28e17f72"},
      {"message digest", "f96b697d7cb7938d525a2f31aaf161d0"},
      {"abcdefghijklmnopqrstuvwxyz", "c3fcd3d76192e4007dfb496cca67e13b"},
      {"ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789", "d174ab98d277d9f5a5611c2c9f419d9f"},
      {"12345678901234567890123456789012345678901234567890123456789012345678901234567890",
       "57edf4a22be3c955ac49da2e2107b67a"},
  };
  for (const auto& [text, digest] : cases) EXPECT_EQ(MD5String(text), digest);
  EXPECT_EQ(SHA256String("abc"), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
}

TEST(Digests, DoNotDependOnThePieces) {
  std::string text(1000, 'x');
  // A null byte in the middle, which must not end the text.
  text[500] = '\0';
  // MD5 works on blocks of 64 bytes. These pieces fill a block byte by byte, miss it by one, meet
  // it and exceed it by one.
  for (const std::size_t piece : {1, 63, 64, 65}) {
    MD5Context context;
    MD5Init(context);
    for (std::size_t at = 0; at < text.size(); at += piece)
      MD5Update(context, reinterpret_cast<const unsigned char*>(text.data()) + at,
                std::min(piece, text.size() - at));
    unsigned char digest[16];
    MD5Final(digest, context);

    std::string expected;
    for (const unsigned char byte : digest) {
      char digits[3];
      std::snprintf(digits, sizeof digits, "%02x", byte);
      expected += digits;
    }
    EXPECT_EQ(MD5String(text), expected) << piece;
    // MD5Final has to wipe the whole context, so that nothing of the text stays in memory.
    const auto* bytes = reinterpret_cast<const char*>(&context);
    EXPECT_TRUE(std::all_of(bytes, bytes + sizeof context, [](char c) { return c == 0; }));
  }
}

TEST(Base64, GivesBytesBackAndRefusesOtherText) {
  struct {
    std::string_view bytes, text;
  } cases[] = {{"", ""}, {"f", "Zg=="}, {"fo", "Zm8="}, {"foo", "Zm9v"}, {"\xff\xfe\xfd", "//79"}};
  for (const auto& [bytes, text] : cases) {
    EXPECT_EQ(encodeToBase64(bytes), text);
    EXPECT_EQ(decodeFromBase64(text), bytes);
  }
  // Refused are missing padding, text behind the padding, blanks and line ends. "Zh==" would give
  // "f" like "Zg==", but has a bit set that belongs to no byte.
  for (const auto text :
       {"Zg", "Zg=", "Zh==", "Zg==Zg==", "Zm9v\n\n\n\n", " Zm9v   ", "12.5 0.1", "====", "Z==="})
    EXPECT_EQ(decodeFromBase64(text), std::nullopt) << text;
}
