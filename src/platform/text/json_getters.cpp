/*
 * Takes values of a fixed set of types out of a JSON object and gives a default where the value
 * doesn't fit. JsonGetOptional looks the key up and passes what it finds to the Read for the
 * wanted type; lists and arrays pass their elements to Read again. The instantiations at the end
 * are what other sources can link to.
 */
#include "platform/text/json_getters.h"

#include <cmath>
#include <concepts>
#include <nlohmann/json.hpp>
#include <utility>

#include "platform/text/json_helpers.h"

using nlohmann::json;

namespace TQor {

namespace {

// Each answers whether the value is of that kind; only then the result counts.

bool Read(const json& value, double& result) {
  if (value.is_number()) result = value.get<double>();
  return value.is_number();
}

bool Read(const json& value, bool& result) {
  if (value.is_boolean()) result = value.get<bool>();
  return value.is_boolean();
}

bool Read(const json& value, std::string& result) {
  if (value.is_string()) result = value.get_ref<const std::string&>();
  return value.is_string();
}

template <std::integral T>
bool Read(const json& value, T& result) {
  const auto fits = [&result](auto number) {
    // in_range compares by value, so -1 is refused for an unsigned type instead of wrapping.
    if (std::in_range<T>(number)) result = static_cast<T>(number);
    return std::in_range<T>(number);
  };
  // This must come first, since is_number_integer is also true for unsigned numbers, and those
  // from 2^63 on don't fit std::int64_t.
  if (value.is_number_unsigned()) return fits(value.get<std::uint64_t>());
  if (value.is_number_integer()) return fits(value.get<std::int64_t>());
  if (value.is_boolean() && !std::same_as<T, std::int64_t>) return fits(value.get<bool>() ? 1 : 0);
  if (!value.is_number_float()) return false;
  constexpr double kInt64End = 0x1p63;
  const double number = value.get<double>();
  // The bound comes before the cast, which is undefined outside std::int64_t; NaN fails it, too. A
  // fraction is cut off: 2.9 gives 2.
  return std::abs(number) < kInt64End && fits(static_cast<std::int64_t>(number));
}

template <class T>
bool Read(const json& value, std::vector<T>& result) {
  // One element of another kind refuses the whole list, but an empty array is a list and doesn't
  // give the default.
  result.resize(value.is_array() ? value.size() : 0);
  for (std::size_t i = 0; i < result.size(); ++i)
    if (!Read(value[i], result[i])) return false;
  return value.is_array();
}

template <class T, std::size_t N>
bool Read(const json& value, std::array<T, N>& result) {
  // More than N elements are accepted, and the first N count.
  if (!value.is_array() || value.size() < N) return false;
  for (std::size_t i = 0; i < N; ++i)
    if (!Read(value[i], result[i])) return false;
  return true;
}

}  // namespace

template <class T>
T JsonGetOptional(const json& object, const std::string& key, const T& otherwise) {
  T result{};
  return Read(JsonHelpers::FindConstJsonRefInJson(object, key), result) ? result : otherwise;
}

template double JsonGetOptional(const json&, const std::string&, const double&);
template int JsonGetOptional(const json&, const std::string&, const int&);
template std::uint32_t JsonGetOptional(const json&, const std::string&, const std::uint32_t&);
template std::int64_t JsonGetOptional(const json&, const std::string&, const std::int64_t&);
template std::string JsonGetOptional(const json&, const std::string&, const std::string&);
template bool JsonGetOptional(const json&, const std::string&, const bool&);
template std::vector<int> JsonGetOptional(const json&, const std::string&, const std::vector<int>&);
template std::vector<std::string> JsonGetOptional(const json&, const std::string&,
                                                  const std::vector<std::string>&);
template std::vector<double> JsonGetOptional(const json&, const std::string&, const std::vector<double>&);
template std::array<double, 3> JsonGetOptional(const json&, const std::string&, const std::array<double, 3>&);
template std::array<double, 36> JsonGetOptional(const json&, const std::string&,
                                                const std::array<double, 36>&);

}  // namespace TQor
