#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "ink/tink.h"
#include "platform/files/paths.h"
#include "platform/text/fold.h"

// What the files of an older ink book tell of its inks, as plain values. The colours themselves lie in the
// colour folder of the book; here are their names there.
struct TIdbGroup {
  // Texts of topics, one for each ink. The first has all inks and tells of the book, too; the others tell
  // more of them.
  enum class File {
    inks,     // "_gen"
    solids,   // "_col"
    grounds,  // "_org"
    tints,    // "_ksras"
    recipes,  // "_rec"; nobody reads it
    marks     // "_mod"; also what amounts look like
  };
  static constexpr File kFiles[] = {File::inks,  File::solids,  File::grounds,
                                    File::tints, File::recipes, File::marks};
  // Without the extension, for a book of that name.
  static std::string GetFileName(std::string_view book, File file);
  static fs::path GetPath(const TLibrary& library, std::string_view book, File file, const char* area = "w");

  // Empty texts stand for a colour that the ink doesn't have.
  struct Solid {
    std::string colourGroup, onWhite;
    bool operator==(const Solid&) const = default;
  };
  // The papers, and the solid on those that are not white.
  struct Grounds {
    std::string colourGroup, white, grey, onGrey, black, onBlack;
    bool operator==(const Grounds&) const = default;
  };
  struct Tints {
    std::string colourGroup;
    // Of the ground that stays free: from 0 for the solid to 1. Without any it is as without tints.
    std::vector<double> fractions;
    bool operator==(const Tints&) const = default;
  };
  struct Ink {
    std::string name, abbreviation{};
    TInk::Type type = TInk::Type::Color;
    double opacity = 0;  // as it was set
    bool isModified = false, hasExtraMeasurements = false;
    // Of amounts of a press: what they look like, and behind it the paper, in "lab" or "spec" by their
    // number.
    std::vector<double> printed{};
    // Nothing when the file doesn't tell of the ink. Only measured ones have the last two, and without tints
    // the solid and the ground are all.
    std::optional<Solid> solid{};
    std::optional<Grounds> grounds{};
    std::optional<Tints> tints{};

    // An unknown word in the place of the type leaves it to the files.
    bool IsMeasured() const {
      return type == TInk::Type::Unset ? grounds.has_value() : type != TInk::Type::Color;
    }
    bool operator==(const Ink&) const = default;
  };

  // As the files will give it back.
  static double RoundFraction(double fraction);

  bool isWriteProtected = false, isSystemWriteProtected = false;
  std::string printingTechnique, measurementCondition;
  std::map<std::string, Ink, LessCi> inks;  // by name
  bool isDamaged = false;                   // a text was cut off, or had words in the place of numbers

  // Adds what a file tells: first the inks, then in any order more of them. False, with a message, for a text
  // that lacks something; the inks before that place then have what it tells.
  bool Read(File file, std::string_view text, std::string_view book);
  std::string Format(File file) const;
  // Whether the files told of every ink what has no default. What was read of damaged ones must not be
  // stored.
  bool IsWhole() const;

  bool operator==(const TIdbGroup&) const = default;
};
