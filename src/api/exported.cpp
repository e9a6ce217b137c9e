/*
 * Words the messages for calls that end without an answer. The exported function's name is dug out
 * of the type name of the closure that ran in the frame, or out of a source location.
 */
#include "api/exported.h"

#include <cctype>
#include <cstdlib>
#include <string>

namespace {

constexpr std::string_view kSilence = " has no answer to that. Its header tells when.";

bool IsPartOfName(char c) { return std::isalnum(static_cast<unsigned char>(c)) || c == '_'; }

// The first name before a bracket that begins as those of exported functions do: "TQor_", "TIDB_" and so on.
std::string ExportedNameIn(std::string_view signature) {
  // Goes from bracket to bracket, since template frames can surround the name: in
  // "Exported<TLibrary, int, TQor_PLSnoop(" the first bracket already follows the wanted one.
  for (std::size_t bracket = signature.find('('); bracket != signature.npos;
       bracket = signature.find('(', bracket + 1)) {
    std::size_t start = bracket;
    while (start > 0 && IsPartOfName(signature[start - 1])) --start;
    const std::string_view name = signature.substr(start, bracket - start);
    if (name.starts_with('T') && name.find('_') != name.npos) return std::string(name);
  }
  return "The call";
}

// A closure is named after the function that makes it.
std::string FunctionAround(const std::type_info& body) {
  // The demangled text is allocated with malloc, hence std::free. On failure it is null, View
  // makes it empty, and the name becomes "The call".
  const std::unique_ptr<char, void (*)(void*)> readable(
      abi::__cxa_demangle(body.name(), nullptr, nullptr, nullptr), std::free);
  return ExportedNameIn(View(readable.get()));
}

}  // namespace

void ReportLack(std::string_view kind, const std::type_info& body) {
  error_mess_fl(FunctionAround(body) + " lacks " + std::string(kind) + ", or another thing that it needs.");
}

void ReportSilence(const std::type_info& body) {
  error_mess_fl(FunctionAround(body) + std::string(kSilence));
}

void ReportSilence(std::source_location function) {
  error_mess_fl(ExportedNameIn(function.function_name()) + std::string(kSilence));
}

void Explain(std::string* place, const std::string& reason) {
  // An empty reason is written too, which clears an old text in the host's place.
  Write(place, reason);
  if (!reason.empty()) error_mess_fl(reason);
}

void Explain(char* buffer, const std::string& reason) {
  WriteText(buffer, reason);
  if (!reason.empty()) error_mess_fl(reason);
}
