#pragma once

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

// Which ink each column of a table is: as its field or its colorant names it; None for others.
std::vector<TQor::InkSetInk> GetNamedInks(const TCgats& table);
// The table, or a copy with its columns in the order in which another table has the same inks.
std::shared_ptr<TCgats> AlignColumns(const std::shared_ptr<TCgats>& table, const TCgats& other);
// The table with its columns, which have `inks`, in the wanted order; as it is when that has others. Orange
// counts as red, and violet as blue.
TCgats OrderColumns(const TCgats& table, std::span<const TQor::InkSetInk> inks,
                    std::span<const TQor::InkSetInk> wanted);
// Without names, by the colour of its solid.
std::vector<TQor::InkSetInk> RecogniseInks(TLibrary& library, const TCgats& table);

// The inks of the library that the table's ink set or its columns name, an empty one for each that the
// library lacks; without names, inks of the colours of the solids. Four columns without names are CMYK,
// unless the table's own ink set is asked for.
enum class InksOf { columns, inkSet };
std::vector<std::shared_ptr<TInk>> LoadInks(TLibrary& library, const TCgats& table, InksOf of);
// As tables name them: "book/ink".
std::vector<std::string> GetSpotColorants(TLibrary& library, std::span<const TQor::InkInfo> inks);

// The inks of a table's columns, which are those of the set in some order.
struct TableInks {
  TQor::InkSet inkSet;
  std::vector<TQor::InkSetInk> inks;

  int Find(TQor::InkSetInk ink) const;  // -1 for one that isn't there
};

// As a press has them that is made of the table. An ink that is known by its hue alone, and far too dull for
// the one that it stands for, has no name.
std::vector<TQor::InkInfo> NameInks(TLibrary& library, const TCgats& table, const TableInks& columns);

// What is wrong with a table, in words for people.
constexpr const char* kNoDeviceValues = "Input file doesn't contain device coordinates.";
std::string TellNoDeviceValues(const TCgats& table);  // names the columns that can't be read
constexpr const char* kNoColours = "Input file doesn't contain Lab or spectral data.";
constexpr const char* kNoInkSet = "The channels in the input file don't match any supported ink set.";

// The set that the table or its columns tell, else the requested one. Nothing, and a text, without a set of
// as many inks, and without black among them where it is needed. Cyan, magenta and yellow always do without.
enum class BlackInk { needed, optional };
std::optional<TableInks> FindTableInks(TLibrary& library, const TCgats& table, TQor::InkSet requested,
                                       std::string& error, BlackInk black = BlackInk::needed);
