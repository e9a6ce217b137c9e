#pragma once

#include <array>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "tqor/inkinfo.h"
#include "tqor/inkset.h"

class TLibrary;

// What the numbers of ink sets mean. A set outside the table gives an empty answer.

int GetNrInksInInkSet(TQor::InkSet set);  // -1 for an unknown set
// Both in channel order.
std::vector<TQor::InkSetInk> GetInkSetInksInInkSet(TQor::InkSet set);
std::vector<TQor::InkInfo> GetInksInInkSet(TQor::InkSet set);
std::string GetInkAbbreviationsInInkSet(TQor::InkSet set);  // a letter for each: "cmykogv"
std::string InkSetNumberToInkSetName(TQor::InkSet set);     // as people see it; "Unknown" for others
std::string GetInkNameFromInkSetInk(TQor::InkSetInk ink);   // "Cyan"

namespace TQor {

// The name of a set in files and repositories, "Unknown" for others. People see other names for two of them.
std::string InkSetToName(InkSet set);
InkSet InkSetFromName(std::string_view name);  // letter case counts

}  // namespace TQor

// Orange counts as red and violet as blue.
TQor::InkSetInk StandardizeInkSetInk(TQor::InkSetInk ink);
TQor::InkSet StandardizeInkSetNumber(TQor::InkSet set);

// Other sets that begin with all channels of this one, or the reverse, and share at least `limit`.
std::set<TQor::InkSet> GetRelatedInkSets(TQor::InkSet set, int limit);

// The groups of four inks that a set separates into, each with one extra ink in the place of the one
// opposite. One entry for each channel: its place among C, M, Y and K, or -1.
std::vector<std::vector<int>> GetExtraInkChannelSubstitutions(TQor::InkSet set);
// The groups of two neighbouring colours and black that make the surface of the gamut: 0 and 1 for the
// colours, 2 for black, -1 for no ink, -2 for solid. A last group of all channels can be added.
enum class LastGroup { none, allChannels };
std::vector<std::vector<int>> GetExtraInkChannelSubstitutions2(TQor::InkSet set, LastGroup last);

// Which standard ink each of them is, None for others; and the set that they are. `exact` tells orange from
// red and violet from blue. Empty, and Unknown, for a library without its ink database.
std::vector<TQor::InkSetInk> GetInkSetInks(const TLibrary& library, std::span<const TQor::InkInfo> inks,
                                           bool exact);
// Where a press has each ink of the set, told by its standard inks: some have them in another order.
std::vector<std::size_t> FindPlacesOfSet(std::span<const TQor::InkSetInk> press, TQor::InkSet set);
// The places of cyan, magenta, yellow and black; the first four where not all of them are there.
std::array<int, 4> FindCmykInks(const TLibrary& library, std::span<const TQor::InkInfo> inks);
TQor::InkSet GetInkSetNumberOfInks(const TLibrary& library, std::span<const TQor::InkInfo> inks, bool exact);

// Of a coloured ink, in degrees; nothing for black and None.
std::optional<double> GetUsualHue(TQor::InkSetInk ink);

// Names by colour alone the inks that are None in `known`, each as another one of the standard inks: black by
// darkness, the others by hue. Their Labs are under the library's defaults.
std::vector<TQor::InkSetInk> RecogniseByColour(std::vector<TQor::InkSetInk> known,
                                               std::span<const std::optional<std::array<double, 3>>> labs);
