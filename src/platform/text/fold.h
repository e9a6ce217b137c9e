#pragma once

#include <string>
#include <string_view>

char FoldCase(char c);                                           // A to Z become a to z, every other byte stays, in any locale
int strcmp_ci(std::string_view a, std::string_view b);           // below 0, 0 or above 0 over the folded bytes, as unsigned: the only comparison that ignores case, everywhere
bool StartsWithCi(std::string_view text, std::string_view start);
struct LessCi {                                                  // std::map<std::string, T, LessCi>: a table by name
  using is_transparent = void;
  bool operator()(std::string_view a, std::string_view b) const { return strcmp_ci(a, b) < 0; }
};
namespace JsonHelpers {
std::string ToLower(std::string_view text);                      // FoldCase over every byte
}
