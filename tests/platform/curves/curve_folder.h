/*
 * Gives a curve test a temporary folder with a library opened on it, helpers to write, read and
 * open files there, and a log of what the library reports. Building a CurveFolder empties the log
 * and registers the function that fills it.
 */
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/curves/mavel.h"
#include "platform/files/files.h"

// A library in a folder of its own, and what a host's log hears of it.
struct CurveFolder {
  CurveFolder() {
    log.clear();
    MavelSetLogFunction(library, [](TQor::CurveLogMessageType type, const char* text) {
      log.push_back((type == TQor::CurveLogMessageType::Warning ? "warning: " : "error: ") +
                    std::string(text));
    });
  }

  void Write(const std::string& name, std::string_view text) const { SaveFile(folder.Path() / name, text); }
  std::string Read(const std::string& name) const {
    return ReadFile(folder.Path() / name).value_or("no file");
  }
  Mavel::ResourcePtr Open(const std::string& name, bool reference = false) const {
    return MavelResourceOpen(library, name, reference);
  }

  // Must stay above the library, which is opened on its path and so has to be destroyed first.
  TemporaryFolder folder;
  Mavel::LibraryPtr library = MavelInitByRootDir(folder.Path());
  // Static, since the log function captures nothing; folders alive at the same time share it.
  static inline std::vector<std::string> log;
};

// 15 percent gain in the middle.
inline constexpr std::string_view kGain = R"({"type":"dgc","pairs":[[50,65]]})";

inline std::vector<double> TableOf(const Mavel::ResourcePtr& curve, std::size_t size = 256) {
  std::vector<double> table(size);
  // An empty table tells the caller of a failure.
  if (MavelDGCGetDotGainTable(curve, table) != Mavel::Done) table.clear();
  return table;
}
