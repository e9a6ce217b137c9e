#pragma once

#include <bit>
#include <cstring>
#include <istream>
#include <ostream>
#include <type_traits>

// Numbers as little-endian bytes: integers of any size, float and double.

template <class T>
concept RawNumber = std::is_arithmetic_v<T> && std::endian::native == std::endian::little;

template <RawNumber T>
void StoreRaw(char* at, T value) {
  std::memcpy(at, &value, sizeof value);
}

template <RawNumber T>
T LoadRaw(const char* at) {
  T value;
  std::memcpy(&value, at, sizeof value);
  return value;
}

template <RawNumber T>
void WriteRaw(std::ostream& out, T value) {
  char bytes[sizeof value];
  StoreRaw(bytes, value);
  out.write(bytes, sizeof bytes);
}

// False, with a failed stream and 0, when it ends before.
template <RawNumber T>
bool ReadRaw(std::istream& in, T& value) {
  char bytes[sizeof value] = {};
  const bool whole = static_cast<bool>(in.read(bytes, sizeof bytes));
  value = whole ? LoadRaw<T>(bytes) : T{};
  return whole;
}
