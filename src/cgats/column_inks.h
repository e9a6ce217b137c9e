#pragma once

#include <array>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "tqor/inkinfo.h"
#include "tqor/inkset.h"

class TCgats;
class TInk;
class TLibrary;

// How the fields and the colorants of a table name its columns, empty for those that they only count. A
// colorant without a book has its ink alone, unless it is a standard ink.
std::vector<TQor::InkInfo> GetInkNames(const TCgats& table);
// Which of them are standard inks: None for others.
std::vector<TQor::InkSetInk> GetNamedInks(const TCgats& table);
// The same, and the others by the colours of their solids.
std::vector<TQor::InkSetInk> RecogniseInks(TLibrary& library, const TCgats& table);
// Solid inks as Labs, and the paper below, which colours them.
struct SolidsOnPaper {
  std::array<double, 3> paper;
  std::vector<std::array<double, 3>> inks;
};
// By the Lab of each solid, and of bare paper for -1. What no patch tells has the colour of paper.
SolidsOnPaper FindSolids(std::size_t inks,
                         const std::function<std::optional<std::array<double, 3>>(int ink)>& labOf);
// What tells an ink from others on any paper, however dense it is.
struct InkLook {
  enum Kind { unknown, black, coloured } kind = unknown;
  double hue = 0;  // degrees
};
std::vector<InkLook> FindLooks(const SolidsOnPaper& solids);
std::vector<InkLook> GetUsualLooks(std::span<const TQor::InkSetInk> inks);
// Inks whose solids look as others of them should, in words; empty for none.
std::string TellExchangedInks(std::span<const TQor::InkSetInk> inks, std::span<const InkLook> looks,
                              const SolidsOnPaper& solids);
// As colorants name an ink: "Cyan" or "book/ink".
std::string NameColorant(TLibrary& library, const TQor::InkInfo& ink);
// The colorants of a table with columns for these inks of a press. Empty where the set of the press tells
// them: without names, columns are its inks in its order, and any four those of CMYK.
std::vector<std::string> NameColorants(TLibrary& library, const std::vector<TQor::InkInfo>& inks,
                                       TQor::InkSet ofPress);
// Always as "book/ink".
std::vector<std::string> GetSpotColorants(TLibrary& library, std::span<const TQor::InkInfo> inks);

// The table, or a copy with its columns in the order in which another table has the same inks.
std::shared_ptr<TCgats> AlignColumns(const std::shared_ptr<TCgats>& table, const TCgats& other);
// The table with its columns, which have `inks`, in the wanted order; as it is when that has others. Orange
// counts as red, and violet as blue.
TCgats OrderColumns(const TCgats& table, std::span<const TQor::InkSetInk> inks,
                    std::span<const TQor::InkSetInk> wanted);

// The inks of a table's columns.
struct TableInks {
  TQor::InkSet inkSet;                // CMY stands for any three colours, CMYK for any with black
  std::vector<TQor::InkSetInk> inks;  // which standard ink each is, or the one that it comes nearest
  std::vector<TQor::InkInfo>
      names{};  // empty for one that only its hue tells, and that is far too dull for it

  int Find(TQor::InkSetInk ink) const;  // -1 for one that isn't there
};

// The inks of the library that the table's columns have; without names, the inks of its ink set, else inks of
// the colours of the solids. Four columns without names are CMYK, unless the table's own ink set is asked
// for.
enum class InksOf { columns, inkSet };
std::vector<std::shared_ptr<TInk>> LoadInks(TLibrary& library, const TCgats& table, InksOf of);

// What is wrong with a table, in words for people.
constexpr const char* kNoDeviceValues = "Input file doesn't contain device coordinates.";
std::string TellNoDeviceValues(const TCgats& table);  // names the columns that can't be read
// Empty for amounts of ink in percent, and for none, when colours are on the usual scale as well.
std::string TellOtherScale(const TCgats& table);
// Of Labs that were measured in another light; a press can be made all the same. Empty for none.
std::string TellOtherLight(const TCgats& table);
constexpr const char* kNoColours = "Input file doesn't contain Lab or spectral data.";
constexpr const char* kNoInkSet =
    "The channels in the input file don't match any supported ink set. A press has three colours; or black "
    "and three colours; or cyan, magenta, yellow, black, and one each of red or orange, green, and blue or "
    "violet.";

// Whatever names the columns holds. Others are the inks of the table's set or of the requested one, in the
// order that the colours of their solids tell, or else what these colours are. Nothing, and a text, without a
// set of as many inks, and without black among them where it is needed. Three colours always do without.
enum class BlackInk { needed, optional };
std::optional<TableInks> FindTableInks(TLibrary& library, const TCgats& table, TQor::InkSet requested,
                                       std::string& error, BlackInk black = BlackInk::needed);
