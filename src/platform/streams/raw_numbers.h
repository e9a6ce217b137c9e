#pragma once

#include <iosfwd>

// Little-endian bytes as in memory, T any integer, float or double. A file-float (fltoffl, ffltofl) is a float in this form.
template <class T> void WriteRaw(std::ostream& out, T value);
template <class T> bool ReadRaw(std::istream& in, T& value);
template <class T> void StoreRaw(char* at, T value);
template <class T> T LoadRaw(const char* at);
