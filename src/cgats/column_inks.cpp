/*
 * Tells which inks the columns of a chart's table hold, from the names in the table, the colours
 * of its solids and the ink set that was asked for. FindTableInks is the full path: it refuses
 * tables that can't be read or have another scale, looks names up, recognises columns by colour,
 * chooses a set and spreads its inks over the columns. Names, colours and inks stay in column
 * order on the way, so one index means the same column in them. LoadInks makes ink objects of the
 * outcome and falls back on measured solids. Other functions reorder columns, tell whether solids
 * look exchanged, and write colorants as text.
 */
#include "cgats/column_inks.h"

#include <algorithm>
#include <cmath>

#include "cgats/table_patch.h"
#include "ink/database/tinkdatabase.h"
#include "inkset/inksettable.h"
#include "inkset/standardinks.h"
#include "library/tlibrary.h"
#include "platform/colour/hue.h"
#include "platform/colour/labspace.h"
#include "platform/colour/tcgats.h"
#include "platform/text/fold.h"
#include "platform/text/numbers.h"
#include "process/tprocfac.h"
#include "tqor/colour.h"

using TQor::InkInfo;
using TQor::InkSet;
using TQor::InkSetInk;

namespace {

// The place of a letter is the number of its InkSetInk: 'k' stands at 3 and is cast to that value,
// and ReadColorant walks through the same numbers. The order must follow the enumeration, or
// columns would silently get other inks.
constexpr std::string_view kLetters = "cmykrogbv";

// "book/ink", or a standard ink, or an ink of some book.
InkInfo ReadColorant(const std::string& colorant) {
  if (const auto slash = colorant.find('/'); slash != std::string::npos)
    return {colorant.substr(0, slash), colorant.substr(slash + 1)};
  for (std::size_t ink = 0; ink < kLetters.size(); ++ink)
    if (const InkInfo standard(static_cast<InkSetInk>(ink)); EqualsCi(colorant, standard.GetInkName()))
      return standard;
  return {"", colorant};
}

// As the table or the library names it, by its solid, which tables may lack, and by what the library knows.
using Lab = std::array<double, 3>;
std::vector<std::optional<Lab>> GetLabsOfSolids(TLibrary& library, const TCgats& table,
                                                std::span<const InkInfo> names) {
  const bool isSpectral = table.ContainsWaveLengths();
  const auto solids =
      table.GetColorValues(isSpectral ? TCgats::ColorValues::spectra : TCgats::ColorValues::lab);
  std::vector<std::optional<Lab>> labs(names.size());
  for (std::size_t i = 0; i < names.size(); ++i) {
    if (!solids)
      labs[i] = names[i].IsEmpty() ? std::nullopt : library.GetInkDatabase()->GetLab(names[i]);
    else if (isSpectral)
      labs[i] = GetLabOfMeasurement(library, MakeSpectrum(library, table, (*solids)[i]));
    else
      labs[i] = {(*solids)[i][0], (*solids)[i][1], (*solids)[i][2]};
  }
  return labs;
}

std::vector<std::shared_ptr<TInk>> MakeInksOfSolids(TLibrary& library, const TCgats& table) {
  const bool isSpectral = table.ContainsWaveLengths();
  const auto solids =
      table.GetColorValues(isSpectral ? TCgats::ColorValues::spectra : TCgats::ColorValues::lab);
  std::vector<std::shared_ptr<TInk>> inks;
  if (!solids) return inks;
  for (const auto& solid : *solids) {
    Lab xyz;
    if (isSpectral)
      MakeSpectrum(library, table, solid)
          .GetXYZ(*library.GetDefaultIlluminant(), *library.GetDefaultObserver(), xyz);
    inks.push_back(isSpectral ? library.GetProcFac()->MakeInkFromProcessValues("xyz", xyz, 0)
                              : library.GetProcFac()->MakeInkFromProcessValues("lab", solid, 0));
  }
  return inks;
}

// The same with the books of inks that only the library knows, or the first name that it doesn't know.
struct FoundNames {
  std::vector<InkInfo> inks;
  std::string unknown{};
};
FoundNames FindNames(TLibrary& library, const TCgats& table) {
  FoundNames found{GetInkNames(table)};
  for (InkInfo& ink : found.inks) {
    if (ink.IsEmpty() || !ink.GetBookName().empty()) continue;
    const std::string name = ink.GetInkName();
    // A failed lookup leaves an empty entry, which looks like a column without a name. `unknown`
    // keeps the difference: FindTableInks refuses the table for it, while RecogniseInks goes on by
    // colour.
    ink = library.GetInkDatabase()->PSNameToInk(name);
    if (ink.IsEmpty() && found.unknown.empty()) found.unknown = name;
  }
  return found;
}

std::vector<InkSetInk> FindStandardInks(std::span<const InkInfo> names) {
  std::vector<InkSetInk> inks;
  std::ranges::transform(names, std::back_inserter(inks), FindStandardInk);
  return inks;
}

// ---- which set they are ----

struct FoundSet {
  enum By { table, request, colour };

  InkSet set;  // any three or four colours that nobody tells are CMY and CMYK
  By by;

  bool IsOfAny() const { return by == colour && (set == InkSet::CMY || set == InkSet::CMYK); }
};

// Whether the set has as many inks, and all that are named. Device values of RGB are no amounts of ink.
bool Fits(InkSet set, std::span<const InkSetInk> named) {
  const std::vector<InkSetInk> inks = GetInkSetInksInInkSet(set);
  // None is a column without a name or with an ink that isn't standard. It passes, so names can
  // contradict a set but needn't prove it: three unnamed columns fit CMY, though not RGB.
  return set != InkSet::RGB && inks.size() == named.size() && std::ranges::all_of(named, [&](InkSetInk ink) {
           return ink == InkSetInk::None || std::ranges::find(inks, ink) != inks.end();
         });
}

// Takes an ink out, or its neighbour: colours hardly tell blue from violet. None for one that isn't there.
InkSetInk TakeOut(std::vector<InkSetInk>& inks, InkSetInk ink) {
  const auto found = std::ranges::find(inks, StandardizeInkSetInk(ink), StandardizeInkSetInk);
  if (found == inks.end()) return InkSetInk::None;
  // The answer is the set's own ink, not the one asked for: blue comes back as violet from a set
  // that has violet. Erasing it keeps a second column from getting it as well.
  const InkSetInk taken = *found;
  inks.erase(found);
  return taken;
}

bool Suits(InkSet set, std::span<const InkSetInk> recognised) {
  std::vector<InkSetInk> left = GetInkSetInksInInkSet(set);
  return std::ranges::all_of(recognised, [&](InkSetInk ink) {
    return ink == InkSetInk::None || TakeOut(left, ink) != InkSetInk::None;
  });
}

// The first that holds wins: the table's own set, then the requested one if the recognised colours
// don't contradict it. Three or four columns end there as CMY or CMYK, whatever their colours.
// Other numbers of columns go by the colours, and at last by the request in spite of them.
std::optional<FoundSet> FindSet(TLibrary& library, const TCgats& table, InkSet requested,
                                std::span<const InkSetInk> named, std::span<const InkSetInk> recognised) {
  if (Fits(table.GetInkSetNumber(), named)) return FoundSet{table.GetInkSetNumber(), FoundSet::table};
  const bool isRequested = Fits(requested, named);
  if (isRequested && Suits(requested, recognised)) return FoundSet{requested, FoundSet::request};
  if (named.size() == 3) return FoundSet{InkSet::CMY, FoundSet::colour};
  if (named.size() == 4) return FoundSet{InkSet::CMYK, FoundSet::colour};
  const std::vector<InkInfo> colours(recognised.begin(), recognised.end());
  if (const InkSet seen = GetInkSetNumberOfInks(library, colours, true); Fits(seen, named))
    return FoundSet{seen, FoundSet::colour};
  return isRequested ? std::optional(FoundSet{requested, FoundSet::request}) : std::nullopt;
}

// One of the set for each column, the unrecognised ones in its order.
std::vector<InkSetInk> Distribute(const FoundSet& found, std::span<const InkSetInk> recognised) {
  // Recognised inks are taken out before the gaps are filled, so no gap gets one of them. Take
  // Orange, Green, Black and an unrecognised column as CMYK by colour: Black leaves C, M and Y,
  // Orange and Green stay as they are, and the last column gets Cyan. `left` can't run out, as the
  // set has as many inks as there are columns.
  std::vector<InkSetInk> left = GetInkSetInksInInkSet(found.set), inks;
  for (const InkSetInk ink : recognised) {
    const InkSetInk ofSet = TakeOut(left, ink);
    inks.push_back(ofSet == InkSetInk::None && found.IsOfAny() ? ink : ofSet);
  }
  for (InkSetInk& ink : inks) {
    if (ink != InkSetInk::None) continue;
    ink = left.front();
    left.erase(left.begin());
  }
  return inks;
}

// A press that is told to have orange would print it with an ink of that hue, however dull.
bool IsFarTooDull(TLibrary& library, const std::optional<Lab>& solid, InkSetInk ink) {
  constexpr double kLeastChroma = 0.5;  // of that of the ink; newsprint keeps more
  const auto chroma = [](const Lab& lab) { return std::hypot(lab[1], lab[2]); };
  const auto standard = library.GetInkDatabase()->GetLab(InkInfo(ink));
  return solid && standard && ink != InkSetInk::Black && chroma(*solid) < kLeastChroma * chroma(*standard);
}

// A blue board makes yellow green, and cyan and magenta blue: so they are compared as on white paper.
Lab LookOnWhite(const Lab& solid, const Lab& paper) {
  constexpr std::array<double, 3> kAllLight{1, 1, 1};
  Lab light, onWhite;
  // The light from the paper becomes the white, by which the paper itself would have L 100 and no
  // chroma, and the solid is seen relative to it. If that light can't serve as a white, the solid
  // stays as measured.
  TLabSpace(kAllLight).LabToXYZ(paper, light);
  if (TLabSpace(light).GetError() != 0) return solid;
  TLabSpace::LabToLab(kAllLight, light, solid, onWhite);
  return onWhite;
}

// From 0 to 180, which is as far as black is from colours.
double GetDistance(const InkLook& a, const InkLook& b) {
  constexpr double kFarthest = 180;
  if (a.kind != b.kind) return kFarthest;
  // The remainder goes the short way round the circle: 350 and 10 differ by 340, which becomes -20
  // and then 20. Hues of unknown looks mean nothing, so TellExchangedInks leaves those out
  // beforehand.
  return a.kind == InkLook::black ? 0 : std::abs(std::remainder(a.hue - b.hue, 2 * kFarthest));
}

// How much more two inks look like each other than like themselves.
double GetExchange(std::span<const InkLook> looks, std::span<const InkLook> seen, std::size_t a,
                   std::size_t b) {
  // Usual hues of 230 and 350 that were measured as 350 and 230 give 120 + 120 - 0 - 0 = 240;
  // measured the right way round they give -240. An ink paired with itself gives 0 and so stays
  // under the limit in TellExchangedInks.
  return GetDistance(seen[a], looks[a]) + GetDistance(seen[b], looks[b]) - GetDistance(seen[a], looks[b]) -
         GetDistance(seen[b], looks[a]);
}

// As a strip has that was read twice.
bool AreSame(const Lab& a, const Lab& b) {
  constexpr double kNoise = 2.5;
  return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]) < kNoise;
}

}  // namespace

std::vector<InkInfo> GetInkNames(const TCgats& table) {
  std::vector<InkInfo> names(table.GetNrProcessColors() + table.GetNrSpotColors());
  std::ranges::transform(table.GetInkLetters(), names.begin(),
                         [](char letter) { return InkInfo(static_cast<InkSetInk>(kLetters.find(letter))); });
  std::ranges::transform(table.GetCustomProcessColorDescriptions(), names.begin(), ReadColorant);
  std::ranges::transform(table.GetSpotColorDescriptions(), names.begin(), ReadColorant);
  return names;
}

std::vector<InkSetInk> GetNamedInks(const TCgats& table) { return FindStandardInks(GetInkNames(table)); }

std::shared_ptr<TCgats> AlignColumns(const std::shared_ptr<TCgats>& table, const TCgats& other) {
  const auto inksOf = [](const TCgats& of) {
    return of.IsCMYKDefined() ? GetInksInInkSet(InkSet::CMYK) : GetInkNames(of);
  };
  const std::vector<InkInfo> inks = inksOf(*table), wanted = inksOf(other);
  const bool areNamed = std::ranges::none_of(wanted, &InkInfo::IsEmpty);
  // The same pointer comes back when the order is right already, a wanted ink has no name, or the
  // inks differ. Otherwise K, C, M, Y against C, M, Y, K gives the columns 1, 2, 3, 0, the places
  // of the other table's inks in this one.
  if (inks == wanted || !areNamed || !std::ranges::is_permutation(inks, wanted)) return table;
  std::vector<int> columns;
  for (const InkInfo& ink : wanted)
    columns.push_back(static_cast<int>(std::ranges::find(inks, ink) - inks.begin()));
  auto aligned = std::make_shared<TCgats>(*table, columns, 0);
  aligned->CopyInksFrom(other);
  return aligned;
}

TCgats OrderColumns(const TCgats& table, std::span<const InkSetInk> inks, std::span<const InkSetInk> wanted) {
  std::vector<int> columns;
  for (const InkSetInk ink : wanted) {
    const auto column = std::ranges::find(inks, StandardizeInkSetInk(ink), StandardizeInkSetInk);
    if (column != inks.end()) columns.push_back(static_cast<int>(column - inks.begin()));
  }
  const bool isInOrder = std::ranges::is_sorted(columns);
  // A list that lacks an ink would drop its column, so the table then stays as it is.
  if (isInOrder || columns.size() != wanted.size() || inks.size() != wanted.size()) return table;
  return {table, columns, 0.0};
}

std::vector<InkSetInk> RecogniseInks(TLibrary& library, const TCgats& table) {
  const std::vector<InkInfo> names = FindNames(library, table).inks;
  std::vector<InkSetInk> named = FindStandardInks(names);
  if (std::ranges::find(named, InkSetInk::None) == named.end()) return named;
  return RecogniseByColour(std::move(named), GetLabsOfSolids(library, table, names));
}

SolidsOnPaper FindSolids(std::size_t inks, const std::function<std::optional<Lab>(int ink)>& labOf) {
  // The index -1 asks for the paper, taken as plain white when it is unknown. An ink without a
  // solid gets the paper's colour, which as a rule has an unknown look on white, so that
  // TellExchangedInks passes over it.
  SolidsOnPaper solids{.paper = labOf(-1).value_or(Lab{100, 0, 0}), .inks = {}};
  for (std::size_t ink = 0; ink < inks; ++ink)
    solids.inks.push_back(labOf(static_cast<int>(ink)).value_or(solids.paper));
  return solids;
}

std::vector<InkLook> FindLooks(const SolidsOnPaper& solids) {
  constexpr double kDarkest = 50, kLeastChroma = 20;
  std::vector<InkLook> looks;
  for (const Lab& solid : solids.inks) {
    const auto [L, a, b] = LookOnWhite(solid, solids.paper);
    if (std::hypot(a, b) >= kLeastChroma)
      looks.push_back({InkLook::coloured, HueOf(a, b)});
    else
      looks.push_back({L < kDarkest ? InkLook::black : InkLook::unknown});
  }
  return looks;
}

std::vector<InkLook> GetUsualLooks(std::span<const InkSetInk> inks) {
  std::vector<InkLook> looks;
  for (const InkSetInk ink : inks) {
    const auto hue = GetUsualHue(ink);
    looks.push_back(hue                       ? InkLook{InkLook::coloured, *hue}
                    : ink == InkSetInk::Black ? InkLook{InkLook::black}
                                              : InkLook{});
  }
  return looks;
}

std::string TellExchangedInks(std::span<const InkSetInk> inks, std::span<const InkLook> looks,
                              const SolidsOnPaper& solids) {
  const auto name = [&](std::size_t i) {
    return i >= inks.size() || inks[i] == InkSetInk::None ? "Ink " + std::to_string(i + 1)
                                                          : GetInkNameFromInkSetInk(inks[i]);
  };
  constexpr double kClearly = 20;  // degrees: inks of right sheets differ less from their usual looks
  const std::vector<InkLook> seen = FindLooks(solids);
  std::vector<std::size_t> known;
  for (std::size_t i = 0; i < std::min(looks.size(), seen.size()); ++i)
    if (looks[i].kind != InkLook::unknown && seen[i].kind != InkLook::unknown) known.push_back(i);
  const auto findPartner = [&](std::size_t i) {
    return *std::ranges::max_element(known, {},
                                     [&](std::size_t j) { return GetExchange(looks, seen, i, j); });
  };
  const auto isReadTwice = [&](std::size_t i, std::size_t of) {
    // The ink that fits its usual look no better than the other one is blamed as the copy. Inks
    // that look alike anyway, within 20 degrees, aren't told, which also keeps an ink from being
    // compared with itself.
    return AreSame(solids.inks[i], solids.inks[of]) && GetDistance(looks[i], looks[of]) > kClearly &&
           GetDistance(seen[i], looks[i]) >= GetDistance(seen[of], looks[of]);
  };
  std::string text;
  const auto tell = [&](std::size_t i, std::size_t of) {
    text += (text.empty() ? "" : ", ") + name(i) + " measures as " + name(of);
  };
  for (const std::size_t i : known) {
    const std::size_t partner = findPartner(i);
    const auto again = std::ranges::find_if(known, [&](std::size_t of) { return isReadTwice(i, of); });
    // Each must be the other's best partner, so that one ink of a wrong hue doesn't accuse another
    // that has a better match. An exchange goes before a double reading and is told from both
    // sides.
    if (GetExchange(looks, seen, i, partner) > kClearly && findPartner(partner) == i)
      tell(i, partner);
    else if (again != known.end())
      tell(i, *again);
  }
  return text.empty() ? text : text + ": columns or strips were exchanged. Compare them with the chart.";
}

std::vector<std::shared_ptr<TInk>> LoadInks(TLibrary& library, const TCgats& table, InksOf of) {
  const auto database = library.GetInkDatabase();
  const auto load = [&](std::span<const InkInfo> names) {
    std::vector<std::shared_ptr<TInk>> inks;
    for (const InkInfo& name : names) inks.push_back(name.IsEmpty() ? nullptr : database->NewInkByInfo(name));
    return inks;
  };
  std::vector<InkInfo> names = FindNames(library, table).inks;
  // The surest source comes first: names of all columns, then CMYK, the table's set, and measured
  // solids. When columns are asked for, a table without them gives an empty list; otherwise its
  // set or solids may still answer.
  if (names.empty() && of == InksOf::columns) return {};
  const bool areNamed = std::ranges::none_of(names, &InkInfo::IsEmpty);
  if (areNamed && !names.empty()) return load(names);
  if (table.IsCMYKDefined() && of == InksOf::columns) return load(GetInksInInkSet(InkSet::CMYK));

  const std::vector<InkInfo> ofSet = GetInksInInkSet(table.GetInkSetNumber());
  std::string reason;
  if (ofSet.size() == names.size())
    if (const auto found = FindTableInks(library, table, InkSet::Unknown, reason, BlackInk::optional))
      return load(found->names);
  if (!ofSet.empty()) return load(ofSet);
  std::vector<std::shared_ptr<TInk>> inks = MakeInksOfSolids(library, table);
  for (std::size_t i = 0; i < inks.size(); ++i)
    if (!names[i].IsEmpty())
      if (auto named = database->NewInkByInfo(names[i])) inks[i] = std::move(named);
  return inks;
}

std::string NameColorant(TLibrary& library, const InkInfo& ink) {
  // Gives a form that ReadColorant understands: a bare name for a standard ink, "book/ink" for
  // another one. No ink gives an empty string.
  if (FindStandardInk(ink) != InkSetInk::None) return ink.GetInkName();
  return ink.IsEmpty() ? std::string() : GetSpotColorants(library, std::span(&ink, 1))[0];
}

std::vector<std::string> NameColorants(TLibrary& library, const std::vector<InkInfo>& inks, InkSet ofPress) {
  // Four inks are compared with CMYK whatever `ofPress` is. An empty list means that the set tells
  // the inks already or that none has a name; a single unnamed one among others gets an empty
  // string in its place.
  const bool areTold = inks == GetInksInInkSet(inks.size() == 4 ? InkSet::CMYK : ofPress) ||
                       std::ranges::all_of(inks, &InkInfo::IsEmpty);
  std::vector<std::string> colorants;
  for (const InkInfo& ink : areTold ? std::vector<InkInfo>() : inks)
    colorants.push_back(NameColorant(library, ink));
  return colorants;
}

std::vector<std::string> GetSpotColorants(TLibrary& library, std::span<const InkInfo> inks) {
  const auto database = library.GetInkDatabase();
  std::vector<std::string> colorants;
  for (const InkInfo& ink : inks) {
    const std::string book = database->GUINameToInternalNameOfBook(ink.GetBookName());
    const std::string name = database->GetCompleteInkName(ink.GetBookName(), ink.GetInkName());
    colorants.push_back(book + '/' + database->GUINameToInternalNameOfInk(book, name));
  }
  return colorants;
}

std::string TellNoDeviceValues(const TCgats& table) {
  // Goes from the most basic reason on: an error of the table, missing columns, inks that are
  // named but can't be read, and last no inks at all.
  if (table.GetErrorCode() != 0) return table.GetErrorText();
  const auto list = [](std::span<const std::string> fields) {
    std::string columns;
    for (const std::string& field : fields) columns += (columns.empty() ? "" : ", ") + field;
    return columns;
  };
  if (const std::string missing = list(table.GetMissingFields()); !missing.empty())
    return "The chart lacks columns of ink: " + missing + ".";
  const std::string columns = list(table.GetUnreadFields());
  if (!GetInkNames(table).empty())
    return "Columns of ink that can't be read: " + columns +
           ". Fields name all inks, as CMYKOG_O does, or count them, as SPOT_1.";
  return kNoDeviceValues + (columns.empty() ? "" : " Columns that can't be read: " + columns + ".");
}

std::string TellOtherScale(const TCgats& table) {
  constexpr double kFraction = 1.001, kMostPercent = 101;  // of amounts that weren't given
  double most = 0;
  for (int row = 0; row < table.GetNrSamples(); ++row)
    for (const double amount : table.GetCoordinates(row)) most = std::max(most, amount);
  // A greatest amount of 1 or of 255 is told, 40 or 100 passes. A table without ink in any patch
  // has 0 and proves nothing. The margin above 1 and 100 lets small rounding errors through.
  if (most != 0 && (most <= kFraction || most > kMostPercent))
    return "The amounts of ink go up to " + FormatNumber(most) + ": charts have percents, 100 for solid.";

  // White reaches it in blue light. Nothing is that dark in all its patches, not even on black paper.
  constexpr double kMostOfFractions = 1.1, kDarkestLightness = 10;
  double mostXyz = 0, lightest = 0;
  for (int row = 0; row < table.GetNrSamples() && table.ContainsXyz() && !table.ContainsWaveLengths();
       ++row) {
    mostXyz = std::max(mostXyz, std::ranges::max(table.GetXyz(row)));
    lightest = std::max(lightest, table.GetLab(row)[0]);
  }
  // Both signs are needed. A white of Y = 1 on a scale of 100 has an L of about 9, under the limit
  // of 10; with a lighter patch the small XYZ values aren't told. Tables with spectra or without
  // XYZ skip the loop and leave here with 0.
  if (mostXyz == 0 || mostXyz > kMostOfFractions || lightest > kDarkestLightness) return {};
  return "The XYZ values go up to " + FormatNumber(mostXyz) + ": charts have 100 for white.";
}

std::string TellOtherLight(const TCgats& table) {
  if (table.GetOtherLight().empty()) return {};
  return "The colours were measured in " + table.GetOtherLight() +
         ". Their Lab counts as if that were D50, 2 degree, where the same inks have other colours: export " +
         "them in that light, or with spectra.";
}

int TableInks::Find(InkSetInk ink) const {
  // Compares exactly: blue isn't found as violet here, unlike in TakeOut.
  const auto found = std::ranges::find(inks, ink);
  return found == inks.end() ? -1 : static_cast<int>(found - inks.begin());
}

std::optional<TableInks> FindTableInks(TLibrary& library, const TCgats& table, InkSet requested,
                                       std::string& error, BlackInk black) {
  const auto fail = [&error](std::string reason) {
    error = std::move(reason);
    return std::nullopt;
  };
  if (table.GetErrorCode() != 0 || GetInkNames(table).empty() || !table.GetUnreadFields().empty())
    return fail(TellNoDeviceValues(table));
  if (const std::string others = TellOtherScale(table); !others.empty()) return fail(others);
  // CMYK columns tell their inks by themselves, so neither colours nor the requested set are
  // looked at.
  if (table.IsCMYKDefined())
    return TableInks{InkSet::CMYK, GetInkSetInksInInkSet(InkSet::CMYK), GetInksInInkSet(InkSet::CMYK)};
  auto [names, unknown] = FindNames(library, table);
  // This must come before the set is spread over the columns, or the unknown name would be
  // replaced by an ink of the set.
  if (!unknown.empty())
    return fail("No ink book has an ink \"" + unknown + "\". Colorants are \"book/ink\", or Cyan, Magenta, " +
                "Yellow, Black, Red, Orange, Green, Blue and Violet.");

  const std::vector<InkSetInk> named = FindStandardInks(names);
  const auto labs = GetLabsOfSolids(library, table, names);
  const std::vector<InkSetInk> recognised = RecogniseByColour(named, labs);
  const auto found = FindSet(library, table, requested, named, recognised);
  const std::vector<InkSetInk> inks = found ? Distribute(*found, recognised) : std::vector<InkSetInk>();
  const bool hasBlack = std::ranges::find(inks, InkSetInk::Black) != inks.end();
  // CMY may not include a black, and other sets are refused without one when the caller needs it.
  // Cyan, Magenta, Orange and Green count as CMYK in FindSet but bring no black, so
  // BlackInk::needed refuses them. The error depends on whether the table has colours to judge by.
  if (!found || (found->set == InkSet::CMY ? hasBlack : !hasBlack && black == BlackInk::needed))
    return fail(table.ContainsLab() || table.ContainsWaveLengths() ? kNoInkSet : kNoColours);
  // Names from the table stay. An unnamed column takes the name of its ink, unless the set was
  // found by colour and the solid is far too dull for that ink: then the name stays empty, while
  // `inks` keeps the ink.
  for (std::size_t i = 0; i < names.size(); ++i)
    if (names[i].IsEmpty() && !(found->by == FoundSet::colour && IsFarTooDull(library, labs[i], inks[i])))
      names[i] = InkInfo(inks[i]);
  return TableInks{found->set, inks, std::move(names)};
}
