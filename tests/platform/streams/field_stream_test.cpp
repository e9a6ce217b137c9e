/*
 * Checks a format of bracketed blocks whose fields consist of a key, values and an end marker,
 * with raw bytes in between. Written builds a block with a field of each kind, and Read takes it
 * apart through ReadFields, which hands the keys to a handler and acts on its answer. The tests
 * compare what comes back, cut the block at each length, and feed broken, handwritten and overlong
 * input.
 */
#include "platform/streams/field_stream.h"

#include <gtest/gtest.h>

#include <cmath>
#include <locale>
#include <sstream>

#include "platform/streams/raw_numbers.h"

namespace {

constexpr std::string_view kMarker = "@ENDFIELD";

// A block with every kind of value.
struct Record {
  int number = 0;
  std::vector<double> reals;
  std::string first, second;  // words
  std::string text, plainText, free, raw;
  std::vector<char> binary;
  float single = 0;
  int nested = 0;

  bool operator==(const Record&) const = default;
};

// The length is given because the text holds a zero byte. Brackets, blanks and the beginning of a
// marker inside it must not end a value early.
const std::string kTricky("]\0[ @END@ENDFIEL 12 \n", 21);

// Holds values that are easily lost: an empty word, a negative zero, the smallest positive double,
// a third that needs its full digits, and a text with the whole marker inside.
const Record kRecord{.number = -1234567,
                     .reals = {0.1, -0.0, 1e300, 5e-324, 1234567.125, 1.0 / 3},
                     .first = "",
                     .second = "Press~20A",
                     .text = kTricky + std::string(kMarker) + kTricky,
                     .plainText = "two words",
                     .free = "free @END@ text",
                     .raw = kTricky,
                     .binary = {kTricky.begin(), kTricky.end()},
                     .single = 0.3f,
                     .nested = 7};

void End(std::ostream& out) { out << ' ' << kMarker << ' '; }

std::string Written(const Record& record) {
  std::ostringstream out;
  out << OpenBracket << "number ";
  WriteInt(out, record.number);
  End(out);
  out << "reals ";
  WriteInt(out, static_cast<std::int64_t>(record.reals.size()));
  for (const double real : record.reals) WriteDouble(out, real);
  End(out);
  out << "words ";
  WriteWord(out, record.first);
  WriteWord(out, record.second);
  End(out);
  // A key that Read does not know. Its brackets and the half marker must not stop the skipping,
  // which may end only at the full marker.
  out << "added-later ] } 5 @END";
  End(out);
  out << "texts ";
  WriteString(out, record.text);
  // The text counts up to its zero byte, so "behind" must not come back.
  WriteCString(out, record.plainText + '\0' + "behind");
  End(out);
  out << "free " << record.free;
  End(out);
  out << "raw ";
  WriteInt(out, static_cast<std::int64_t>(record.raw.size()));
  // WriteInt ends with a blank, so the raw bytes start right after it and need no separator.
  out << record.raw;
  WriteBinary(out, record.binary);
  WriteRaw(out, record.single);
  End(out);
  // Braces must work as brackets too, whichever kind the outer block uses.
  out << "nested {x ";
  WriteInt(out, record.nested);
  End(out);
  out << '}';
  End(out);
  out << CloseBracket;
  return out.str();
}

BlockEnd Read(std::istream& in, Record& record) {
  in >> OpenBracket;
  return ReadFields(in, kMarker, [&](const std::string& key) {
    int count = 0;
    if (key == "number") {
      ReadInt(in, record.number);
    } else if (key == "reals") {
      // A count that cannot be read or exceeds 100 becomes 0, so the resize below never gets a
      // wild size.
      ReadCount(in, 100, count);
      record.reals.resize(count);
      for (double& real : record.reals) ReadDouble(in, real);
    } else if (key == "words") {
      ReadWord(in, record.first);
      ReadWord(in, record.second);
    } else if (key == "texts") {
      ReadString(in, record.text);
      ReadCString(in, record.plainText);
    } else if (key == "free") {
      ReadCharUpTo(in, " @ENDFIELD", record.free);
      // The marker was already consumed with the text, so ReadFields must not look for it again,
      // as it does after the answer read.
      return FieldAnswer::taken;
    } else if (key == "raw") {
      ReadCount(in, 100, count);
      ReadBytes(in, count, record.raw);
      ReadBinary(in, record.binary);
      ReadRaw(in, record.single);
    } else if (key == "nested") {
      // OpenBracketOn only looks ahead, so the bracket still has to be taken from the stream.
      if (OpenBracketOn(in)) in >> OpenBracket;
      ReadFields(in, kMarker, [&](const std::string&) {
        ReadInt(in, record.nested);
        return FieldAnswer::read;
      });
    } else {
      return FieldAnswer::unknown;
    }
    return FieldAnswer::read;
  });
}

// With this locale a stream would write 1234567.125 as 1.234.567,125, which the readers could not
// take back.
struct Commas : std::numpunct<char> {
  char do_decimal_point() const override { return ','; }
  char do_thousands_sep() const override { return '.'; }
  std::string do_grouping() const override { return "\3"; }
};

TEST(FieldStream, GivesBackEveryKindOfValueInAnyLocale) {
  // Streams take the global locale when they are constructed, so it must be set before Written and
  // in.
  const std::locale before = std::locale::global(std::locale(std::locale::classic(), new Commas));
  std::istringstream in(Written(kRecord) + "next");
  Record record;
  EXPECT_EQ(Read(in, record), BlockEnd::closed);
  EXPECT_TRUE(record == kRecord);
  // The comparison above treats -0.0 and 0.0 as equal, so the sign is checked on its own.
  EXPECT_TRUE(std::signbit(record.reals[1]));
  EXPECT_FALSE(OpenBracketOn(in));
  // Reading must end right behind the closing bracket and leave what follows in the stream.
  EXPECT_EQ(std::string(std::istreambuf_iterator(in), {}), "next");
  std::locale::global(before);
}

TEST(FieldStream, FailsWhereverItIsCut) {
  const std::string whole = Written(kRecord);
  const std::size_t unknown = whole.find("added-later"), unknownEnd = whole.find("texts");
  for (std::size_t size = 0; size < whole.size(); ++size) {
    std::istringstream in(whole.substr(0, size));
    Record record;
    const BlockEnd end = Read(in, record);
    // The key has 11 characters and counts as unknown once the blank behind it is there. At
    // unknownEnd - 1 the marker is complete, and a cut from there on is an ordinary one.
    const bool inUnknown = size > unknown + 11 && size < unknownEnd - 1;
    EXPECT_EQ(end, inUnknown ? BlockEnd::cutAtUnknown : BlockEnd::cut) << "at " << size;
    EXPECT_FALSE(in) << "at " << size;
  }
}

TEST(FieldStream, WritesTheFormOfStoredFiles) {
  std::ostringstream out;
  out << OpenBracket << "name ";
  WriteWord(out, "Press~20A");
  out << " @END nrinks ";
  WriteInt(out, 4);
  out << " @END gain ";
  WriteDouble(out, -0.25);
  out << " @END date ";
  // A string is its length, a blank and its bytes with nothing behind, so the 0 of the empty
  // string below follows directly.
  WriteString(out, "2025-12-22 18:49:03");
  WriteString(out, "");
  out << " @END " << CloseBracket;
  EXPECT_EQ(out.str(),
            "[name Press~20A  @END nrinks 4  @END gain -0.25  @END date 19 2025-12-22 18:49:030  @END ]");
}

TEST(FieldStream, RefusesWhatIsNoValue) {
  int number = 1;
  double real = 1;
  std::string text = "old";
  // Both must tell of the failure: the result of the call and the state of the stream.
  const auto fails = [](const char* bytes, const auto& read) {
    std::istringstream in(bytes);
    return !read(in) && !in;
  };
  // A number must be followed by a blank or bracket, so 12x is refused, and a failed read leaves 0
  // instead of the old value.
  for (const char* bytes : {"", "  ", "x", "1.5 ", "12x ", "99999999999 ", "]"})
    EXPECT_TRUE(fails(bytes, [&](auto& in) { return ReadInt(in, number); }) && number == 0) << bytes;
  for (const char* bytes : {"", "1,5 ", "1e999 ", "--1 "})
    EXPECT_TRUE(fails(bytes, [&](auto& in) { return ReadDouble(in, real); }) && real == 0) << bytes;
  for (const char* bytes : {"-1 ", "11 "})
    EXPECT_TRUE(fails(bytes, [&](auto& in) { return ReadCount(in, 10, number); }) && number == 0) << bytes;
  // The lengths are negative, longer than the three bytes left, the largest 64-bit number, and one
  // beyond 64 bits.
  for (const char* bytes : {"-1 a", "4 abc", "18446744073709551615 abc", "99999999999999999999 abc"})
    EXPECT_TRUE(fails(bytes, [&](auto& in) { return ReadString(in, text); }) && text.empty()) << bytes;
  // A word without a blank behind it may have been cut, so it is refused.
  EXPECT_TRUE(fails("cut", [&](auto& in) { return ReadWord(in, text); }));
  EXPECT_TRUE(fails("x", [](auto& in) { return static_cast<bool>(in >> OpenBracket); }));
}

TEST(FieldStream, ReadsTablesWrittenByHand) {
  // Tabs, line ends and empty lines separate numbers as blanks do, and the last number ends right
  // at the bracket.
  std::istringstream in("[\r\n  0.5\t1\r\n\n -2e1]");
  in >> OpenBracket;
  double values[3];
  for (double& value : values) EXPECT_TRUE(ReadDouble(in, value));
  EXPECT_EQ(values[0], 0.5);
  EXPECT_EQ(values[1], 1);
  EXPECT_EQ(values[2], -20);
  EXPECT_TRUE(in >> CloseBracket);
}

TEST(FieldStream, CutsLongTextsForBuffersButTakesThemWhole) {
  std::stringstream stream;
  WriteCString(stream, "Grün and more");
  WriteInt(stream, 5);
  std::string text;
  int next = 0;
  // In UTF-8 the ü takes the third and fourth byte, so a plain cut after 3 bytes would leave half
  // of it. The rest of the text is still consumed, as the 5 read next shows.
  EXPECT_TRUE(ReadCString(stream, text, 3));
  EXPECT_EQ(text, "Gr");
  EXPECT_TRUE(ReadInt(stream, next));
  EXPECT_EQ(next, 5);
}

TEST(FieldStream, LeavesBlocksWhenTheReaderWantsTo) {
  std::istringstream in("[version 9  @ENDFIELD name x  @ENDFIELD ]");
  in >> OpenBracket;
  // The stream stays right behind the key, so the caller can read the value 9 itself.
  EXPECT_EQ(ReadFields(in, kMarker, [](const std::string&) { return FieldAnswer::stop; }), BlockEnd::stopped);
  int version = 0;
  EXPECT_TRUE(ReadInt(in, version));
  EXPECT_EQ(version, 9);
}

TEST(RawNumbers, AreLittleEndian) {
  char bytes[8];
  StoreRaw<std::int32_t>(bytes, 0x01020304);
  EXPECT_EQ(std::string(bytes, 4), "\4\3\2\1");
  StoreRaw(bytes, -1.5);
  EXPECT_EQ(LoadRaw<double>(bytes), -1.5);
  // -1.5 is 0xBFF8000000000000 as an IEEE double, so its two nonzero bytes come last.
  EXPECT_EQ(std::string(bytes, 8), std::string("\0\0\0\0\0\0\xf8\xbf", 8));
}

}  // namespace
