#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "ink/book/tinkbook.h"
#include "platform/files/paths.h"

// The topic of an ink in the files of an older book. That of the book itself is "General", whatever inks are
// called.
std::string GetInkTopic(std::string_view ink);

// How the names of files of positions begin, and of which books they are, in the order of look-up. The name
// of the book and "_pos" follow.
inline constexpr std::pair<std::string_view, TQor::InkBookType> kPositionPrefixes[] = {
    {"cb_", TQor::InkBookType::PositionFile},
    {"sc_", TQor::InkBookType::ColourLibrary},
    {"ib_", TQor::InkBookType::Local}};

// Where the library has the positions of an older book, and what that tells of the book. Nothing when it has
// no such book.
struct FoundPositions {
  fs::path file;
  TQor::InkBookType type;  // PositionFile for most
};
std::optional<FoundPositions> FindPositions(const TLibrary& library, std::string_view book);
// Where they are written.
fs::path GetPositionFile(const TLibrary& library, std::string_view book, TQor::InkBookType type);

// What lays out an older ink book: a text of topics, one for the book and one for each ink.
struct PositionFile {
  std::string group{};  // in whose files the inks are
  std::string guiName{};
  int version = 0;
  TBookDimensions dimensions{};
  std::vector<std::pair<std::string, TBookPosition>> inks{};
  // False when numbers were missing or impossible, so that this is not all that the file once told.
  bool isWhole = true;
  // It tells how many inks it places. Other programs may have told a wrong number.
  bool placesAll = true;

  // Nothing, with a message that names the book, for a damaged text.
  static std::optional<PositionFile> Parse(std::string_view text, std::string_view book);
  std::string Format() const;
};
