#pragma once

#include <string>
#include <string_view>

// Letter case, everywhere in the engine: A to Z equal a to z, every other byte equals only itself, in any
// locale.

constexpr char FoldCase(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + ('a' - 'A')) : c; }

// Below 0, 0 or above 0, in the order of the folded bytes taken as unsigned.
int strcmp_ci(std::string_view a, std::string_view b);
inline bool EqualsCi(std::string_view a, std::string_view b) { return strcmp_ci(a, b) == 0; }

bool StartsWithCi(std::string_view text, std::string_view start);
bool EndsWithCi(std::string_view text, std::string_view end);

// std::map<std::string, T, LessCi> is a table by name.
struct LessCi {
  using is_transparent = void;
  bool operator()(std::string_view a, std::string_view b) const { return strcmp_ci(a, b) < 0; }
};

namespace JsonHelpers {
std::string ToLower(std::string_view text);
}
