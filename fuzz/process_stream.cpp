#include <cstdint>
#include <cstdlib>
#include <sstream>

#include "library/tlibrary.h"
#include "process/tprocempty.h"

namespace {

const auto library = std::make_shared<TLibrary>("", "");

std::string StreamOf(TProc& proc) {
  std::ostringstream out;
  out << "[proc ";
  proc.TProc::ForBinaryStream(out);
  return out.str();
}

}  // namespace

// A process that was read is written as the same bytes from then on. Files and bytes that go along are read
// behind it.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  std::istringstream in(std::string(reinterpret_cast<const char*>(data), size));
  TProcEmpty read(library);
  read.FromBinaryStream(in);
  ReadProcessList(in);

  const std::string stream = StreamOf(read);
  std::istringstream written(stream);
  TProcEmpty again(library);
  if (!again.FromBinaryStream(written) || StreamOf(again) != stream) std::abort();
  return 0;
}
