#pragma once

#include <array>
#include <cstdint>
#include <nlohmann/json_fwd.hpp>
#include <string>
#include <vector>

namespace TQor {

// The member of a JSON object; `otherwise` when there is none of that kind, or it does not fit the type.
// Nothing is thrown. Numbers lose their fraction where the type has none, and all elements of an array count,
// but only the first of a longer one for a std::array.
template <class T>
T JsonGetOptional(const nlohmann::json& object, const std::string& key, const T& otherwise);

inline constexpr auto& JsonGetOptionalNumber = JsonGetOptional<double>;
inline constexpr auto& JsonGetOptionalInt = JsonGetOptional<int>;                 // false is 0, true 1
inline constexpr auto& JsonGetOptionalUnsigned = JsonGetOptional<std::uint32_t>;  // the same
inline constexpr auto& JsonGetOptionalInt64 = JsonGetOptional<std::int64_t>;
inline constexpr auto& JsonGetOptionalString = JsonGetOptional<std::string>;
inline constexpr auto& JsonGetOptionalBool = JsonGetOptional<bool>;
inline constexpr auto& JsonGetOptionalIntArray = JsonGetOptional<std::vector<int>>;
inline constexpr auto& JsonGetOptionalStringArray = JsonGetOptional<std::vector<std::string>>;
inline constexpr auto& JsonGetOptionalArray = JsonGetOptional<std::vector<double>>;
inline constexpr auto& JsonGetOptionalTriple = JsonGetOptional<std::array<double, 3>>;
inline constexpr auto& JsonGetOptionalSpectrum = JsonGetOptional<std::array<double, 36>>;

}  // namespace TQor
