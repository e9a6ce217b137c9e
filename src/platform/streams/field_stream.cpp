/*
 * Writes and reads fields as text: words and numbers end with a blank, strings and binary data
 * follow their byte count, and brackets enclose blocks. The readers mostly work on the stream's
 * buffer through TakeFrom and keep failure in the stream itself, so once one has failed, the
 * following ones fail too and a caller may check at the end. ReadFields puts them together: it
 * reads a key, lets the caller read the value, and skips to a marker what the caller does not
 * take.
 */
#include "platform/streams/field_stream.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <istream>
#include <ostream>

#include "platform/text/numbers.h"
#include "platform/text/words.h"

namespace {

constexpr std::string_view kOpening = "[{", kClosing = "]}";
constexpr int kEnd = std::char_traits<char>::eof();

// The end is tested first, since as a char it would look like an ordinary character.
bool IsOneOf(std::string_view set, int c) { return c != kEnd && set.find(static_cast<char>(c)) != set.npos; }

// Runs `take` on the stream's buffer, which is several times faster than the stream. False, and a failed
// stream, when it answers false.
template <class Take>
bool TakeFrom(std::istream& in, const Take& take) {
  bool taken = false;
  try {
    // A stream that has failed before is not touched. Reading the buffer directly sets no eofbit,
    // so the end of input shows only as failbit.
    taken = !in.fail() && take(*in.rdbuf());
  } catch (const std::exception&) {  // of a file that cannot be read
  }
  if (!taken) in.setstate(std::ios::failbit);
  return taken;
}

// The next character that is no blank, without taking it.
int NextOf(std::streambuf& from) {
  int c = from.sgetc();
  while (IsOneOf(kBlanks, c)) c = from.snextc();
  return c;
}

std::istream& TakeBracket(std::istream& in, std::string_view brackets) {
  TakeFrom(in, [&](std::streambuf& from) {
    const bool found = IsOneOf(brackets, NextOf(from));
    if (found) from.sbumpc();
    return found;
  });
  return in;
}

template <class T>
bool ReadNumber(std::istream& in, T& value) {
  // So the value is 0 after any failure.
  value = 0;
  return TakeFrom(in, [&](std::streambuf& from) {
    std::array<char, 64> text;
    std::size_t size = 0;
    int c = NextOf(from);
    // A closing bracket ends the number but stays for CloseBracket: "12]" gives 12 and leaves "]".
    for (; c != kEnd && !IsOneOf(kBlanks, c) && !IsOneOf(kClosing, c); c = from.snextc()) {
      if (size == text.size()) return false;
      text[size++] = static_cast<char>(c);
    }
    // Exactly one blank is taken, because counted bytes start right behind it: "3  ab" means the
    // count 3 and the bytes " ab".
    if (IsOneOf(kBlanks, c)) from.sbumpc();
    T number{};
    const auto [end, error] = std::from_chars(text.data(), text.data() + size, number);
    // The whole text must be a number that fits the type: "12a", an empty text and, for a count,
    // "-1" all fail.
    if (error != std::errc{} || end != text.data() + size) return false;
    value = number;
    return true;
  });
}

template <class Bytes>
bool ReadGrowing(std::istream& in, std::uint64_t count, Bytes& bytes) {
  // Growing in parts keeps a damaged, huge count from claiming its memory before the bytes have
  // arrived. 150000 bytes come as 65536, 65536 and 18928.
  constexpr std::uint64_t kPart = 65536;
  bytes.clear();
  // Of a text all is there.
  bytes.reserve(std::min<std::uint64_t>(count, std::max<std::streamsize>(in.rdbuf()->in_avail(), 0)));
  while (in && bytes.size() < count) {
    const std::size_t before = bytes.size(), part = std::min(kPart, count - before);
    bytes.resize(before + part);
    in.read(reinterpret_cast<char*>(bytes.data()) + before, static_cast<std::streamsize>(part));
  }
  if (!in) bytes.clear();
  return static_cast<bool>(in);
}

template <class Bytes>
bool ReadCounted(std::istream& in, Bytes& bytes) {
  std::uint64_t count = 0;
  ReadNumber(in, count);
  return ReadGrowing(in, count, bytes);
}

// Appends what comes up to the end of the marker, or at least the last `kept` bytes of it.
bool AppendUpTo(std::istream& in, std::string_view marker, std::string& text, std::size_t kept) {
  // A marker can only end where its last character stands, so testing there finds the first one.
  // The marker must not be empty. A part that ends with the input instead of that character does
  // not count.
  for (std::string part; std::getline(in, part, marker.back()) && !in.eof();) {
    text.append(part) += marker.back();
    if (text.ends_with(marker)) return true;
    // Cutting only beyond twice the kept size saves moving the text at each part. With 6 kept, a
    // text of 14 is cut to its last 6, enough for a marker that spans parts.
    if (text.size() / 2 > kept) text.erase(0, text.size() - kept);
  }
  in.setstate(std::ios::failbit);
  return false;
}

}  // namespace

std::ostream& OpenBracket(std::ostream& out) { return out.put('['); }
std::istream& OpenBracket(std::istream& in) { return TakeBracket(in, kOpening); }
std::ostream& CloseBracket(std::ostream& out) { return out.put(']'); }
std::istream& CloseBracket(std::istream& in) { return TakeBracket(in, kClosing); }

bool OpenBracketOn(std::istream& in) {
  bool found = false;
  TakeFrom(in, [&](std::streambuf& from) {
    found = IsOneOf(kOpening, NextOf(from));
    // The end of input is no failure here, unlike in CloseBracketOn, where a block still has to be
    // closed.
    return true;
  });
  return found;
}

bool CloseBracketOn(std::istream& in) {
  bool found = false;
  TakeFrom(in, [&](std::streambuf& from) {
    const int next = NextOf(from);
    found = IsOneOf(kClosing, next);
    return next != kEnd;
  });
  return found;
}

std::istream& BadInputOn(std::istream& in) {
  in.setstate(std::ios::badbit);
  return in;
}

std::ostream& BadOutputOn(std::ostream& out) {
  out.setstate(std::ios::badbit);
  return out;
}

void WriteInt(std::ostream& out, std::int64_t value) { WriteWord(out, std::to_string(value)); }

void WriteDouble(std::ostream& out, double value) { WriteWord(out, FormatNumber(value)); }

void WriteWord(std::ostream& out, std::string_view word) {
  out.write(word.data(), static_cast<std::streamsize>(word.size())).put(' ');
}

void WriteString(std::ostream& out, std::string_view text) { WriteBinary(out, text); }

void WriteCString(std::ostream& out, std::string_view text) {
  WriteString(out, text.substr(0, text.find('\0')));
}

void WriteBinary(std::ostream& out, std::span<const char> bytes) {
  WriteInt(out, static_cast<std::int64_t>(bytes.size()));
  out.write(bytes.data(), static_cast<std::streamsize>(bytes.size()));
}

bool ReadInt(std::istream& in, int& value) { return ReadNumber(in, value); }

bool ReadDouble(std::istream& in, double& value) { return ReadNumber(in, value); }

bool ReadCount(std::istream& in, int most, int& count) {
  // A refused count becomes 0, so a loop over it does nothing.
  if (ReadInt(in, count) && count >= 0 && count <= most) return true;
  count = 0;
  in.setstate(std::ios::failbit);
  return false;
}

bool ReadWord(std::istream& in, std::string& word) {
  word.clear();
  const bool ended = TakeFrom(in, [&](std::streambuf& from) {
    // Leading blanks are not skipped, so a blank at once gives an empty word. A word that the
    // input ends without a blank may be cut off and fails.
    int c = from.sbumpc();
    for (; c != kEnd && !IsOneOf(kBlanks, c); c = from.sbumpc()) word += static_cast<char>(c);
    return c != kEnd;
  });
  if (!ended) word.clear();
  return ended;
}

bool ReadString(std::istream& in, std::string& text) { return ReadCounted(in, text); }

bool ReadCString(std::istream& in, std::string& text, std::size_t most) {
  const bool whole = ReadString(in, text);
  // Only the result is shortened; the stream already stands behind all counted bytes.
  text.resize(CutText(std::string_view(text).substr(0, text.find('\0')), most).size());
  return whole;
}

bool ReadBinary(std::istream& in, std::vector<char>& bytes) { return ReadCounted(in, bytes); }

bool ReadBytes(std::istream& in, std::uint64_t count, std::string& bytes) {
  return ReadGrowing(in, count, bytes);
}

bool ReadBytes(std::istream& in, std::uint64_t count, std::vector<std::uint8_t>& bytes) {
  return ReadGrowing(in, count, bytes);
}

bool ReadUpTo(std::istream& in, std::string_view marker) {
  std::string passed;
  return AppendUpTo(in, marker, passed, marker.size());
}

bool ReadCharUpTo(std::istream& in, std::string_view marker, std::string& text) {
  text.clear();
  // The largest possible size to keep means that nothing is cut from the front.
  const bool found = AppendUpTo(in, marker, text, std::string::npos);
  text.resize(found ? text.size() - marker.size() : 0);
  return found;
}

BlockEnd ReadFields(std::istream& in, std::string_view marker,
                    const std::function<FieldAnswer(const std::string& key)>& field) {
  std::string key;
  // At the end of input this fails the stream, so ReadWord fails too and the loop ends as cut. The
  // same happens when the caller's own reading has failed.
  while (!CloseBracketOn(in)) {
    if (!ReadWord(in, key)) return BlockEnd::cut;
    const FieldAnswer answer = field(key);
    if (answer == FieldAnswer::stop) return BlockEnd::stopped;
    // The value of a key that was not taken is passed over up to and including the marker.
    if (answer != FieldAnswer::taken && !ReadUpTo(in, marker))
      return answer == FieldAnswer::unknown ? BlockEnd::cutAtUnknown : BlockEnd::cut;
  }
  in >> CloseBracket;
  return BlockEnd::closed;
}
