#pragma once

#include <cstdint>
#include <functional>
#include <iosfwd>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// The stored form of most resources: blocks in brackets that hold fields, each of them a key, a value and a
// marker that names the kind of block.
//
//     [name Press~20A  @ENDPROCFIELD nrinks 4  @ENDPROCFIELD date 19 2025-12-22 18:49:03 @ENDPROCFIELD ]
//
// Streams are binary. A number ends with one blank, which its reader takes, so that any bytes may follow; a
// string is the number of its bytes and these bytes. A field has one blank behind the key and one on each
// side of the marker.
//
// A reader that does not find what it should fails the stream, answers false and leaves 0 or an empty result.

// stream << OpenBracket, stream >> OpenBracket. Reading skips blanks; it also takes the braces of older
// files.
std::ostream& OpenBracket(std::ostream& out);
std::istream& OpenBracket(std::istream& in);
std::ostream& CloseBracket(std::ostream& out);
std::istream& CloseBracket(std::istream& in);

// Whether the bracket comes next; only blanks are taken. At the end of the stream the first is false and
// changes nothing, the second fails the stream, so that loops end.
bool OpenBracketOn(std::istream& in);
bool CloseBracketOn(std::istream& in);

std::istream& BadInputOn(std::istream& in);
std::ostream& BadOutputOn(std::ostream& out);

void WriteInt(std::ostream& out, std::int64_t value);
void WriteDouble(std::ostream& out, double value);
void WriteWord(std::ostream& out, std::string_view word);  // without blanks; may be empty
void WriteString(std::ostream& out, std::string_view text);
void WriteCString(std::ostream& out, std::string_view text);  // up to the first zero byte
void WriteBinary(std::ostream& out, std::span<const char> bytes);

// Numbers may have any blanks before them.
bool ReadInt(std::istream& in, int& value);
bool ReadDouble(std::istream& in, double& value);
// A number from 0 to `most`: for everything that sizes a list.
bool ReadCount(std::istream& in, int most, int& count);
// Up to the next blank or line end, which it takes: an empty word stays empty and shifts nothing.
bool ReadWord(std::istream& in, std::string& word);
bool ReadString(std::istream& in, std::string& text);
// Takes any text whole, but gives no more than its first `most` bytes.
bool ReadCString(std::istream& in, std::string& text, std::size_t most = 1000);
bool ReadBinary(std::istream& in, std::vector<char>& bytes);
// Raw bytes. Memory grows with what arrives, so that a false count costs nothing.
bool ReadBytes(std::istream& in, std::uint64_t count, std::string& bytes);
bool ReadBytes(std::istream& in, std::uint64_t count, std::vector<std::uint8_t>& bytes);

// Goes on, over any bytes, until behind the marker. The text is what stands before it; begin the marker with
// a blank to leave out the field's own.
bool ReadUpTo(std::istream& in, std::string_view marker);
bool ReadCharUpTo(std::istream& in, std::string_view marker, std::string& text);

// What a reader did with a field.
enum class FieldAnswer {
  read,     // took the value; the rest is skipped up to behind the marker
  unknown,  // took nothing; all is skipped
  taken,    // took the marker, too
  stop      // wants no more of the block
};
enum class BlockEnd {
  closed,
  cut,           // the stream failed
  cutAtUnknown,  // the same while an unknown field was skipped
  stopped
};
// Reads a block from behind its opening to behind its closing bracket. `field` is called for each field, with
// its key, when the value comes next in the stream.
BlockEnd ReadFields(std::istream& in, std::string_view marker,
                    const std::function<FieldAnswer(const std::string& key)>& field);
