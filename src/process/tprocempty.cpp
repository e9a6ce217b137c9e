/*
 * Takes a first look at a stream to learn which kind of process it holds, and copies or judges a
 * process by its header alone.
 */
#include "process/tprocempty.h"

#include <istream>

#include "platform/icc/iccprofile.h"
#include "platform/streams/field_stream.h"
#include "platform/text/fold.h"

std::istream& TProcEmpty::FromBinaryStream(std::istream& in, const Progress& progress) {
  // This test only peeks, so a stream that is no profile is still whole for the bracket test.
  if (in && PeekICCHead(in).ErrNo() == 0) {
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

std::shared_ptr<TProc> TProcEmpty::Clone() {
  const bool isOfUnknownKind = GetHeader().isComplete && !GetSubType().empty();
  return isOfUnknownKind ? nullptr : std::make_shared<TProcEmpty>(*this);
}

bool TProcEmpty::IsScanProc() const {
  constexpr std::string_view kScan = "scan";
  return StartsWithCi(kScan, std::string_view(GetType()).substr(0, kScan.size()));
}
