#include "platform/streams/field_stream.h"

#include <cstdint>
#include <cstdlib>
#include <sstream>

#include "platform/streams/raw_numbers.h"

namespace {

// Writes what was read, and reads that again.
template <class Value, class Write, class Read>
void Check(const Value& value, const Write& write, const Read& read) {
  std::stringstream stream;
  write(stream, value);
  Value again{};
  const bool isNumber = value == value;  // NOLINT(misc-redundant-expression): NaN is not equal to itself
  if (!read(stream, again) || (isNumber && again != value) || stream.peek() != EOF) std::abort();
}

}  // namespace

// A block whose keys name the kind of value. Whatever a reader takes it also takes as its writer writes it,
// and after a failure nothing more comes.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  std::istringstream in(std::string(reinterpret_cast<const char*>(data), size));
  in >> OpenBracket;
  const BlockEnd end = ReadFields(in, "@E", [&](const std::string& key) {
    int number = 0;
    double real = 0;
    std::string text;
    std::vector<char> bytes;
    switch (key.front()) {
      case 'i':
        if (ReadInt(in, number)) Check(number, WriteInt, ReadInt);
        break;
      case 'd':
        if (ReadDouble(in, real)) Check(real, WriteDouble, ReadDouble);
        break;
      case 'w':
        if (ReadWord(in, text)) Check(text, WriteWord, ReadWord);
        break;
      case 's':
        if (ReadString(in, text)) Check(text, WriteString, ReadString);
        break;
      case 'c':
        if (ReadCString(in, text))
          Check(text, WriteCString, [](auto& from, auto& to) { return ReadCString(from, to); });
        break;
      case 'b':
        if (ReadBinary(in, bytes)) Check(bytes, WriteBinary, ReadBinary);
        break;
      case 'r':
        if (ReadCount(in, 9, number)) ReadBytes(in, number, text);
        ReadRaw(in, real);
        break;
      case 't':
        ReadCharUpTo(in, " @E", text);
        return FieldAnswer::taken;
      case 'x':
        return FieldAnswer::stop;
      default:
        return FieldAnswer::unknown;
    }
    return FieldAnswer::read;
  });
  if (!in != (end == BlockEnd::cut || end == BlockEnd::cutAtUnknown)) std::abort();
  return 0;
}
