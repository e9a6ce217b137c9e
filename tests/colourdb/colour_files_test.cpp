/*
 * Writes small colour files in two formats, reads them back and compares the colours found with
 * ones worked out by hand. Every text goes through the fixture's Write, which replaces the same
 * file, so the path stands for the latest text alone. After the exact checks, Damage feeds each
 * reader cut and bit-flipped copies of a sound text and asks just that it returns.
 */
#include "colourdb/colour_files.h"

#include <gtest/gtest.h>

#include <fstream>
#include <random>

#include "platform/files/files.h"

namespace {

class ColourFiles : public testing::Test {
 protected:
  const fs::path& Write(std::string_view text) const {
    // The stream is a temporary that closes at the end of this statement, so the text is in the
    // file before the path is handed out.
    std::ofstream(file.c_str(), std::ios::binary) << text;
    return file;
  }
  // Cut at each place, and with bits turned: any answer will do.
  template <class Read>
  void Damage(const std::string& sound, Read read) const {
    std::mt19937 random(1);
    for (std::size_t size = 0; size < sound.size(); ++size) read(Write(sound.substr(0, size)));
    for (int i = 0; i < 3'000; ++i) {
      std::string text = sound;
      // The modulo needs a text that is not empty. The fixed seed repeats the same damage in each
      // run, and two flips of the same bit cancel.
      for (int flips = 0; flips < 3; ++flips) text[random() % text.size()] ^= 1 << random() % 8;
      read(Write(text));
    }
  }

  const TemporaryFolder folder{"/dev/shm"};
  // Built from folder, which must therefore stay declared first.
  const fs::path file = folder.Path() / "colours";
};

using Values = std::vector<double>;

constexpr const char* kCio =
    "[Quarn Graphics CIO]\nnum of colours=4\nmax num of colours in x=7\n"
    "[Warm~20Red]\nentrance process=Press~20A\nnumber of values=4\nv0=0 80\nv1=90 5 1\n"
    "[Sky]\nentrance process=spec\nnumber of values=3\nstart_value=400\nend_value=700\nv0=0.1 0.2 0.3\n"
    "[Odd]\nentrance process=spec\nnumber of values=1000000000\nequally spaced wavelengths=true\nv0=0,1 "
    "2,5%\n"
    "[Typed]\nentrance process=lab\nnumber of values=3\nv0=5O.5 60 40\n"
    "[Further]\n";

}  // namespace

TEST_F(ColourFiles, GiveTheColoursOfTheirTopics) {
  const auto read = cdb_read_cio(Write(kCio));
  ASSERT_TRUE(read);
  EXPECT_EQ(read->columns, 7);
  EXPECT_EQ(read->rows, 5);
  ASSERT_EQ(read->colours.size(), 4u);
  const auto& [red, sky, odd] = std::tie(read->colours[0], read->colours[1], read->colours[2]);
  EXPECT_EQ(red.name, "Warm Red");
  EXPECT_EQ(red.process, "Press A");
  // Four values are announced, so the fifth one, 1, is dropped.
  EXPECT_EQ(red.values, (Values{0, 80, 90, 5}));
  EXPECT_EQ(sky.values, (Values{0.1, 0.2, 0.3}));
  EXPECT_EQ(std::pair(sky.start, sky.end), std::pair(400, 700));
  // A billion values are announced, but the two present decide the size. One has a decimal comma,
  // the other a percent sign as well.
  EXPECT_EQ(odd.values, (Values{0.1, 2.5}));
  EXPECT_EQ(std::pair(odd.start, odd.end), std::pair(0, 0));
  // 5O.5 holds the letter O, which empties the whole list but keeps the colour.
  EXPECT_EQ(read->colours[3].values, Values{});

  for (const char* const none : {"", "PK", "[Quarn Graphics CIO]\nversion=1\n"})
    EXPECT_FALSE(cdb_read_cio(Write(none))) << none;
  EXPECT_FALSE(cdb_read_cio(folder.Path() / "missing"));
  Damage(kCio, cdb_read_cio);
}

TEST_F(ColourFiles, GiveTheColoursOfTheirLines) {
  const std::string sound =
      "Colours\nBook,Name,C,M\nMine, Red ,49.5,-0.7\n\"A, B\",\"The \"\"Blue\"\"\",\"99,6\",0 "
      "%\n\n\n,,,\n\"\",Green\n";
  for (const std::string end : {"\n", "\r", "\r\n"}) {
    std::string text;
    for (const char c : sound) c == '\n' ? text += end : text += c;
    const auto read = cdb_read_csv(Write(text));
    ASSERT_TRUE(read);
    ASSERT_EQ(read->size(), 3u);
    const auto& [red, blue, green] = std::tie((*read)[0], (*read)[1], (*read)[2]);
    EXPECT_EQ(red.book + "/" + red.name, "Mine/Red");
    EXPECT_EQ(red.values, (Values{50, 0}));
    EXPECT_EQ(blue.book + "/" + blue.name, "A, B/The \"Blue\"");
    EXPECT_EQ(blue.values, (Values{100, 0}));
    EXPECT_EQ(green.book + "/" + green.name, "/Green");
    // A row without any value fields gets 101 in each channel, whereas an empty field in a fuller
    // row counts as 0.
    EXPECT_EQ(green.values, (Values{101, 101}));
  }
  const std::string longName(2'000, 'n');
  const auto all = cdb_read_csv(Write("\n,,,\nb," + longName + ",1,2\nb,n,3,4\nb,o,,-"));
  ASSERT_TRUE(all);
  ASSERT_EQ(all->size(), 3u);
  EXPECT_EQ(all->front().name, longName);
  EXPECT_EQ(all->back().values, (Values{0, 0}));
  EXPECT_EQ(cdb_read_csv(Write("\nBook,Name,C,M,\nb,n,,90\xC2\xA0%,"))->front().values, (Values{0, 90, 0}));
  for (const char* const title : {"", "Colours\n", "Colours,,,\n"})
    for (const char* const header : {"Book,Name,C,M", "Book,Name,1,2"})
      EXPECT_EQ(cdb_read_csv(Write(std::string(title) + header + "\nb,n,3,4\nb,o,5,6"))->size(), 2u)
          << title << header;
  EXPECT_EQ(cdb_read_csv(Write("\n,,"))->size(), 0u);

  // A row with values needs as many as the header has channels. -20 is refused, although -0.7
  // became 0 above.
  for (const char* const damaged : {"", "a\nb,c", "a\n,,,\nb,c,1", "a\n,,,\nb,c,1,2,3", "a\n,,,\nb,\"c,1,2",
                                    "a\n,,,\nb,c,9O,2", "a\n,,,\nb,c,-20,2", "Book,Name,C,M\nb,c,-20,2"})
    EXPECT_FALSE(cdb_read_csv(Write(damaged))) << damaged;
  Damage(sound, cdb_read_csv);
}
