#include "process/tprocempty.h"

#include <array>
#include <istream>

#include "platform/icc/iccprofile.h"
#include "platform/streams/field_stream.h"
#include "platform/text/fold.h"

namespace {

// The next bytes, which stay in the stream.
std::string Peek(std::istream& in) {
  std::array<char, 128> bytes;
  const auto start = in.tellg();
  in.read(bytes.data(), bytes.size());
  const auto size = static_cast<std::size_t>(in.gcount());
  in.clear();
  in.seekg(start);
  return {bytes.data(), size};
}

}  // namespace

std::istream& TProcEmpty::FromBinaryStream(std::istream& in, const Progress& progress) {
  if (!in) {
    SetError(2);
    return in;
  }
  if (TICCHead(Peek(in)).ErrNo() == 0) {
    SetSubType("iccdevproc");
    return in;
  }
  if (!OpenBracketOn(in)) {
    SetError(2);
    return in;
  }
  std::string word;
  if (ReadWord(in >> OpenBracket, word) && word == "proc") TProc::FromBinaryStream(in, progress);
  return in;
}

bool TProcEmpty::IsScanProc() const {
  constexpr std::string_view kScan = "scan";
  return StartsWithCi(kScan, std::string_view(GetType()).substr(0, kScan.size()));
}
