#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "platform/files/paths.h"

class TLibrary;

// What takes long to find for a press whose inks are searched, and what programs that start for each page
// would find again: so it is kept beside the computed profile of the press. Nobody lists these files, and all
// can be removed at any time.
//
// They are told by everything that they are made from, this engine included. The last ones of each press
// stay. A library that can't be written has none.
class KeptTables {
 public:
  // `state` is all that they are made from, but for the engine. Nothing where that doesn't know itself.
  static std::optional<KeptTables> Find(const TLibrary& library, std::string_view press,
                                        std::string_view state);

  // Nothing for a file that isn't there or was damaged.
  std::optional<std::string> Read() const;
  void Use() const;  // keeps it among the last ones
  // Without a word where that can't be.
  void Save(std::string_view tables) const;

  // What tells tables of this engine from those of an earlier or later one. Empty where it doesn't know
  // itself.
  static const std::string& GetEngine();

  // Of a process that leaves the library.
  static void Remove(const TLibrary& library, std::string_view press);

 private:
  KeptTables(std::string press, fs::path folder, const std::string& state);

  std::string press_;
  fs::path folder_, file_;
};
