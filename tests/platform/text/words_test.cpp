/*
 * Checks the text helpers on input where a simple version would slip: blanks inside a text,
 * buffers that end within a character, bytes that are not UTF-8, and mixed line ends. Tables pair
 * an input with its exact result, and the tests share no state.
 */
#include "platform/text/words.h"

#include <gtest/gtest.h>

#include <sstream>

TEST(Words, LoseTheBlanksAtTheirEndsOnly) {
  EXPECT_EQ(normstr("\t Warm  Red 2 \r\n"), "Warm  Red 2");
  EXPECT_EQ(normstr(" \t "), "");
}

// The text takes 1 + 3 + 1 bytes and the closing zero a sixth. Size 4 leaves room for 3 bytes, one
// too few for the euro sign after "a", so just "a" is copied.
TEST(Words, FillABufferWithoutCuttingACharacter) {
  struct {
    std::size_t size;
    std::string_view copied;
    bool whole;
  } cases[] = {{6, "a€b", true}, {5, "a€", false}, {4, "a", false}, {2, "a", false}, {1, "", false}};
  for (const auto& [size, copied, whole] : cases) {
    char buffer[] = "#######";
    EXPECT_EQ(strncpy_w0(buffer, size, "a€b"), whole) << size;
    EXPECT_STREQ(buffer, std::string(copied).c_str());
    EXPECT_EQ(buffer[size], '#');
  }
  char untouched = '#';
  EXPECT_FALSE(strncpy_w0(&untouched, 0, ""));
  EXPECT_EQ(untouched, '#');
}

TEST(Words, OfForeignFilesBecomeUtf8) {
  struct {
    std::string_view bytes, text;
  } cases[] = {
      {"Grün € 𝄞", "Grün € 𝄞"},
      {"Gr\xfcn \x80 5\x96\x36", "Grün € 5–6"},
      {"\xc3", "Ã"},                        // half a character
      {"\xc0\xaf", "À¯"},                   // an overlong "/"
      {"\xed\xa0\x80", "í\xc2\xa0€"},       // a surrogate
      {"\xf4\x90\x80\x80", "ô\xc2\x90€€"},  // beyond Unicode
  };
  for (const auto& [bytes, text] : cases) EXPECT_EQ(ToUtf8(bytes), text);
}

TEST(Words, LinesEndAlike) {
  std::istringstream in("one\r\n\ntwo");
  std::vector<std::string> lines;
  for (std::string line; fgetstr(in, line);) lines.push_back(line);
  EXPECT_EQ(lines, (std::vector<std::string>{"one", "", "two"}));
}

TEST(Words, DatesReadAsYearFirst) {
  const std::string date = time_get_date();
  std::string form = date;
  for (char& c : form)
    if (c >= '0' && c <= '9') c = '0';
  EXPECT_EQ(form, "0000-00-00 00:00:00");
  // Texts are compared here, so a date within 2025 passes as well, being longer than the bare
  // year.
  EXPECT_GT(date, "2025");
}
