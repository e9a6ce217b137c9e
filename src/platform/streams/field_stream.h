#pragma once

#include <cstdint>
#include <functional>
#include <iosfwd>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// stream << OpenBracket, stream >> OpenBracket; reading skips blanks and fails without one.
std::ostream& OpenBracket(std::ostream& out);  std::istream& OpenBracket(std::istream& in);
std::ostream& CloseBracket(std::ostream& out); std::istream& CloseBracket(std::istream& in);
bool OpenBracketOn(std::istream& in);          // is it next? Takes blanks only; false, with the stream's state unchanged, at the end
bool CloseBracketOn(std::istream& in);         // the same, but the end of the stream fails it, so loops end
std::istream& BadInputOn(std::istream& in);    // marks it failed; BadOutputOn too
std::ostream& BadOutputOn(std::ostream& out);

void WriteInt(std::ostream& out, std::int64_t value);
void WriteDouble(std::ostream& out, double value);         // reads back equal
void WriteWord(std::ostream& out, std::string_view word);  // the word and one blank; may be empty
void WriteString(std::ostream& out, std::string_view text);   // any bytes, megabytes too
void WriteCString(std::ostream& out, std::string_view text);  // the same up to the first zero byte
void WriteBinary(std::ostream& out, std::span<const char> bytes);

// Readers answer false and fail the stream when the value is not there; the result is then 0 or empty.
bool ReadInt(std::istream& in, int& value);
bool ReadCount(std::istream& in, int most, int& count);    // ReadInt that also refuses what is below 0 or above `most`: for everything that sizes a list
bool ReadDouble(std::istream& in, double& value);          // any blanks before it, so hand-written tables read too
bool ReadWord(std::istream& in, std::string& word);        // up to the next blank or line end, which it takes: an empty word stays empty and shifts nothing
bool ReadString(std::istream& in, std::string& text);
bool ReadCString(std::istream& in, std::string& text, std::size_t most = 1000);  // a longer text is taken whole and cut
bool ReadBinary(std::istream& in, std::vector<char>& bytes);
bool ReadBytes(std::istream& in, std::uint64_t count, std::string& bytes);  // raw bytes; grows with what arrives, so a false count costs nothing

bool ReadUpTo(std::istream& in, std::string_view marker);  // to behind the marker, over any bytes; false and a failed stream without one
bool ReadCharUpTo(std::istream& in, std::string_view marker, std::string& text);  // the same, giving the bytes before the marker; pass " @END..." to leave out the field's own blank

// The loop all blocks share, from behind the opening bracket to behind the closing one. For every field it reads the key, takes one blank and calls `field`.
enum class FieldAnswer { read, unknown, taken, stop };     // read and unknown: skip past the end marker; taken: it was read with the value; stop: leave the loop at once
enum class BlockEnd { closed, cut, cutAtUnknown, stopped };  // cut: the stream failed first, which many Parts judge otherwise when it happens behind an unknown key
BlockEnd ReadFields(std::istream& in, std::string_view marker, const std::function<FieldAnswer(const std::string& key)>& field);
