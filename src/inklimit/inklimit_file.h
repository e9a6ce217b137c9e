#pragma once

#include <iosfwd>
#include <optional>
#include <string>

struct InkLimitContent;

// The file of an ink limitation: numbers, texts and measured charts by name.

// Empty when a chart cannot be written.
std::string WriteInkLimitFile(const InkLimitContent& content);
// Nothing for a file that is cut, damaged or of a later version. The log tells why.
std::optional<InkLimitContent> ReadInkLimitFile(const std::string& bytes);
// Whether it is such a file, and of a version that can be read. Reads no more than that needs.
bool HasKnownInkLimitVersion(std::istream& file);
