/*
 * Stores the colours of inks in the colour folder of a book and reads them back. An ink first goes
 * through MakeStorable, which gives it the values that the files can hold; AddInkColours then
 * writes them and returns the names and fractions under which they can be found. Reading starts
 * from that same record. Solids share groups of the whole book, while the tints and grounds of a
 * measured ink lie in a group of its own. Names of tints depend on their position and number, so
 * writing and reading must go through NamesOf with equal counts.
 */
#include "ink/book/group_colours.h"

#include <algorithm>

#include "ink/inkcolours.h"
#include "library/tlibrary.h"
#include "platform/text/names.h"
#include "platform/text/topic_text.h"
#include "platform/text/words.h"
#include "process/tprocfac.h"

using JsonHelpers::ToLower;

namespace TQor::InkBook {

namespace {

// New groups of an ink end in kTints. The ending kFormerTints is no longer written, only avoided
// in names and cleared away on removal.
constexpr std::string_view kSpectral = "spec", kTints = "_ras", kFormerTints = "_cut";

std::string WithoutBlanks(std::string_view ink) {
  std::string name(ink);
  std::ranges::replace(name, ' ', '_');
  return name;
}

// What the colour folder calls the three colours of a tint.
struct TintNames {
  std::string onWhite, onGrey, onBlack;
};

// The first tint is the solid, the last the bare ground, and those between are numbered with at
// least three digits: of 12 tints, number 7 is "cow01007" on white. The ink must have both its
// solid and its grounds. min keeps the unsigned subtraction from going below zero for longer
// numbers.
TintNames NamesOf(const TIdbGroup::Ink& ink, std::size_t tint, std::size_t count) {
  const TIdbGroup::Grounds& grounds = *ink.grounds;
  if (tint == 0) return {ink.solid->onWhite, grounds.onGrey, grounds.onBlack};
  if (tint + 1 == count) return {grounds.white, grounds.grey, grounds.black};
  constexpr std::size_t kDigits = 3;
  std::string number = std::to_string(tint);
  number.insert(0, kDigits - std::min(kDigits, number.size()), '0');
  return {"cow01" + number, "cog01" + number, "cok01" + number};
}

// ---- what the files give back ----

ColourValues FormFor(TInk::Type type) {
  return type == TInk::Type::Glentor ? ColourValues::enciphered : ColourValues::plain;
}

// Enciphered numbers lose digits.
std::optional<Spectrum> Round(const Spectrum& spectrum, TInk::Type type) {
  // Plain values are kept as they are. Others are written to a topic in memory and read again,
  // which gives exactly the numbers that a later reading will find.
  if (FormFor(type) == ColourValues::plain) return spectrum;
  RdbTopic topic;
  if (!WriteColourValues(spectrum, ColourValues::enciphered, topic)) return std::nullopt;
  const auto values = ReadColourValues(topic);
  Spectrum rounded;
  if (!values || values->size() != rounded.size()) return std::nullopt;
  std::ranges::copy(*values, rounded.begin());
  return rounded;
}

std::optional<TRealInk::Tint> Round(const TRealInk::Tint& tint, TInk::Type type) {
  const auto onWhite = Round(tint.onWhite, type), onGrey = Round(tint.onGrey, type),
             onBlack = Round(tint.onBlack, type);
  if (!onWhite || !onGrey || !onBlack) return std::nullopt;
  return TRealInk::Tint{TIdbGroup::RoundFraction(tint.fraction), *onWhite, *onGrey, *onBlack};
}

// The solid and the ground stay, whatever lies between them.
std::shared_ptr<const TRealInk> Round(const TRealInk& ink, TInk::Type type) {
  // Tints in between whose fractions become equal by rounding are reduced to the first of them. If
  // 0.501 and 0.502 both round to 0.5, the second goes; one that rounds to the fraction of the
  // ground goes as well. Needs at least one tint, because back() is called at once. Gives null as
  // soon as one spectrum cannot be stored.
  const auto all = ink.GetTints();
  std::vector<TRealInk::Tint> tints;
  const double last = TIdbGroup::RoundFraction(all.back().fraction);
  for (std::size_t i = 0; i < all.size(); ++i) {
    const auto tint = Round(all[i], type);
    if (!tint) return nullptr;
    const bool isBetween = i > 0 && i + 1 < all.size();
    if (isBetween && (tint->fraction == tints.back().fraction || tint->fraction == last)) continue;
    tints.push_back(*tint);
  }
  // Storing takes the first tint as the solid and the last as the ground. A lone tint would count
  // as the solid only and leave the grounds without colours, so it serves as both.
  if (tints.size() == 1) tints.push_back(tints.front());
  return TRealInk::Make(std::move(tints));
}

ColourHandle CopyTo(const std::shared_ptr<TLibrary>& library, const ColourHandle& colour) {
  return colour ? cdbi_color_new(library, colour->GetStoredValues(), colour->GetProcess()) : nullptr;
}

// As it was given, where the library has the press and files can have its name. Otherwise as it looks.
ColourHandle GetStorableSolid(const std::shared_ptr<TLibrary>& library, const TInk& ink) {
  const ColourHandle own = CopyTo(library, ink.GetGivenColour());
  return own && CanKeepColoursIn(own->GetProcess()) ? own : CopyTo(library, ink.GetInkOnWhite());
}

// ---- storing ----

bool AddGroup(CDB_DATA& folder, std::string_view group) {
  return cdb_gr_add_group(folder, group) && cdb_gr_set_group_caching(folder, group, kSpectral);
}

// What a former ink of that name has left gives way.
bool AddTints(CDB_DATA& folder, const TRealInk& measured, const TIdbGroup::Ink& ink) {
  const std::string& group = ink.grounds->colourGroup;
  if (cdb_gr_group_exists(folder, group) && !cdb_gr_rem_group(folder, group)) return false;
  if (!AddGroup(folder, group)) return false;
  const auto add = [&](const std::string& name, const Spectrum& spectrum) {
    const auto colour = std::make_shared<TCOLOR>(folder.GetLibrary(), name, std::string(kSpectral),
                                                 std::vector(spectrum.begin(), spectrum.end()));
    return cdbi_add_color(folder, group, colour, {.name = name, .values = FormFor(ink.type)});
  };
  const auto tints = measured.GetTints();
  for (std::size_t i = 0; i < tints.size(); ++i) {
    const TintNames names = NamesOf(ink, i, tints.size());
    // The solid lies among those of the whole book.
    if (i > 0 && !add(names.onWhite, tints[i].onWhite)) return false;
    if (!add(names.onGrey, tints[i].onGrey) || !add(names.onBlack, tints[i].onBlack)) return false;
  }
  return true;
}

// ---- reading ----

std::optional<Spectrum> FindSpectrum(const ColourGroup* group, std::string_view name) {
  // Nothing also when the colour is not spectral or has another number of values, so the copy
  // below always fills the spectrum exactly.
  const ColourGroup::Colour* const found = group ? group->Find(name) : nullptr;
  Spectrum spectrum;
  if (!found || !cdb_color_is_spec(found->colour) ||
      found->colour->GetStoredValues().size() != spectrum.size())
    return std::nullopt;
  std::ranges::copy(found->colour->GetStoredValues(), spectrum.begin());
  return spectrum;
}

// Of an ink that was measured on white alone: it lets as much of the light through on any ground.
Spectrum PrintOn(const Spectrum& ground, const Spectrum& onWhite, const Spectrum& white) {
  // Takes the share of light that passes on white and applies it to the ground, wavelength by
  // wavelength. With white 0.8, ink on white 0.4 and ground 0.1 the result is 0.4 / 0.8 * 0.1 =
  // 0.05. Where white is zero there is no share to take, and the result is 0.
  Spectrum printed;
  for (std::size_t i = 0; i < printed.size(); ++i)
    printed[i] = white[i] == 0 ? 0 : onWhite[i] / white[i] * ground[i];
  return printed;
}

}  // namespace

// ---- names ----

std::string GetColourFolder(std::string_view book) {
  return "idb." + TQor_EncodeIllegalCharacters(book) + "_cdb";
}

std::string GetColourName(std::string_view ink) { return ToLower(WithoutBlanks(ink)); }

// The solids of measured inks lie in a group with the name of the book, and AddTints removes a
// group with the name of the ink before it writes. For an ink "Warm Red" in a book "warm_red_ras"
// these would be the same group, and the solids of all inks would go.
bool CanHaveColours(std::string_view book, std::string_view ink) {
  const std::string name = GetColourName(ink);
  return CanNameColourGroup(name + std::string(kTints)) && !EqualsCi(Joined({name, kTints}), book) &&
         !EqualsCi(Joined({name, kFormerTints}), book);
}

// ---- storing ----

InkHandle MakeStorable(const std::shared_ptr<TLibrary>& library, const TInk& ink,
                       TInk::Description description) {
  description.measurementCondition.clear();
  description.standard = {};
  if (!ink.IsRealInk()) {
    description.type = TInk::Type::Color;
    const ColourHandle solid = GetStorableSolid(library, ink);
    // Without a given colour the ink may go on with no solid; one that was given must not get lost
    // unnoticed.
    if (ink.GetGivenColour() && !solid) return nullptr;
    std::optional<PrintedColour> printed;
    if (const PrintedColour* const own = ink.GetPrintedColour())
      printed = {CopyTo(library, own->solid), CopyTo(library, own->paper)};
    return std::make_shared<TInk>(library, std::move(description), solid, nullptr, std::move(printed));
  }
  // The type must be settled before Round, which picks the form of the values by it. LwInk becomes
  // Raster because all grounds are stored now, while ReadInkTints would calculate grey and black
  // for an LwInk.
  if (description.type != TInk::Type::BlackAndWhite && description.type != TInk::Type::Glentor)
    description.type = TInk::Type::Raster;
  const auto measured = ink.GetRealInk();
  auto rounded = measured ? Round(*measured, description.type) : nullptr;
  if (!rounded) return nullptr;
  return std::make_shared<TInk>(library, std::move(description), std::move(rounded));
}

// Makes the three groups that AddInkColours chooses from: the first for solids of measured inks,
// "col" and "speccol" for other solids. The "col" group gets its processes later, with the colours
// that need them.
bool AddBookGroups(CDB_DATA& folder, std::string_view book) {
  const auto addSpectral = [&](std::string_view group) {
    return AddGroup(folder, group) && cdb_gr_set_proc_support(folder, group, "calibrator", true);
  };
  return addSpectral(book) && cdb_gr_add_group(folder, Joined({book, "col"})) &&
         addSpectral(Joined({book, "speccol"}));
}

// The ink must come from MakeStorable, as nothing is rounded here. The record is filled step by
// step and returned only when each colour that it names was added.
std::optional<TIdbGroup::Ink> AddInkColours(CDB_DATA& folder, std::string_view book, const TInk& ink,
                                            const GivenValues& given) {
  const TInk::Description& description = ink.GetDescription();
  // The solid starts as present but without names, which stands for an ink that has no colour.
  // HasColours accepts that, but not a missing solid.
  TIdbGroup::Ink stored{.name = description.name,
                        .abbreviation = description.abbreviation,
                        .type = description.type,
                        .opacity = description.opacity,
                        .isModified = description.isModified,
                        .hasExtraMeasurements = description.hasExtraMeasurements,
                        .solid = TIdbGroup::Solid()};
  const std::string name = WithoutBlanks(stored.name);
  // Both colours go into one list, the solid first, without their process. GetPrinted splits it in
  // the middle and tells the process from the length.
  if (const PrintedColour* const printed = ink.GetPrintedColour())
    for (const ColourHandle& colour : {printed->solid, printed->paper})
      std::ranges::copy(colour->GetStoredValues(), std::back_inserter(stored.printed));
  if (const ColourHandle& solid = ink.GetGivenColour()) {
    const std::string_view kind = ink.IsRealInk() ? "" : cdb_color_is_spec(solid) ? "speccol" : "col";
    // Names of colours keep the letter case, names of groups do not: "Warm Red" gives the solid
    // "Warm_Red_100_w", but the group "warm_red_ras".
    stored.solid = {Joined({book, kind}), name + "_100_w"};
    const std::string &group = stored.solid->colourGroup, &process = solid->GetProcess();
    // The group must know the process of the solid before the colour is added.
    if (!cdb_group_supports_proc(folder, process, group) && !cdb_gr_set_group_caching(folder, group, process))
      return std::nullopt;
    // The solids share a group, so a former ink of this name is replaced colour by colour and not
    // by removing the group.
    const AddColour how{
        .name = stored.solid->onWhite, .replaces = true, .values = FormFor(stored.type), .given = &given};
    for (const auto& [press, amounts] : given)
      if (!cdb_group_supports_proc(folder, press, book)) cdb_gr_set_proc_support(folder, book, press, true);
    if (!cdbi_add_color(folder, stored.solid->colourGroup, solid, how)) return std::nullopt;
  }
  if (!ink.IsRealInk()) return stored;

  const auto measured = ink.GetRealInk();
  if (!measured) return std::nullopt;
  const std::string group = GetColourName(stored.name).append(kTints);
  // Must be set before AddTints, which takes the group and the names of the grounds from here.
  stored.grounds = {group, "substr_w", "substr_g", name + "_100_g", "substr_k", name + "_100_k"};
  stored.tints = {group, {}};
  // One fraction for each stored tint. ReadInkTints counts them to find the names, so leaving one
  // out would shift the names of those after it.
  for (const TRealInk::Tint& tint : measured->GetTints()) stored.tints->fractions.push_back(tint.fraction);
  return AddTints(folder, *measured, stored) ? std::optional(std::move(stored)) : std::nullopt;
}

// An ink without a stored solid has nothing to remove and counts as done. The tint groups follow
// only after the solid is gone, and only for a measured ink.
bool RemoveInkColours(CDB_DATA& folder, const TIdbGroup::Ink& ink) {
  if (!ink.solid || ink.solid->onWhite.empty()) return true;
  const auto& [solids, solid] = *ink.solid;
  if (!cdbi_rem_col(folder, solids, solid)) return false;
  if (!ink.IsMeasured()) return true;
  for (const std::string_view kind : {kTints, kFormerTints}) {
    // The name is worked out from the ink and not taken from its grounds, which may point to a
    // shared group.
    const std::string own = GetColourName(ink.name).append(kind);
    // Older programs let an ink share the group of the whole book.
    const bool isOwn = !EqualsCi(own, solids) && cdb_gr_group_exists(folder, own);
    if (isOwn && !cdb_gr_rem_group(folder, own)) return false;
  }
  return true;
}

// ---- reading ----

bool HasColours(CDB_DATA& folder, const TIdbGroup::Ink& ink) {
  if (!ink.solid || (ink.IsMeasured() && !ink.grounds)) return false;
  const auto& [solids, solid] = *ink.solid;
  if (!solid.empty()) {
    const auto group = FindColourGroup(folder, solids);
    const ColourGroup::Colour* const found = group ? group->Find(solid) : nullptr;
    if (!found || !found->colour) return false;
    // One that was cut off has fewer values.
    const int channels = folder.GetLibrary()->GetProcFac()->GetNrs(found->entry.process);
    // The length is checked only when the number of channels is known. A process that the library
    // lacks must not make the colour count as missing.
    if (channels > 0 && found->colour->GetStoredValues().size() != static_cast<std::size_t>(channels))
      return false;
  }
  return !ink.IsMeasured() || cdb_gr_group_exists(folder, ink.grounds->colourGroup);
}

ColourHandle GetSolid(CDB_DATA& folder, const TIdbGroup::Ink& ink) {
  if (!ink.solid || ink.solid->onWhite.empty()) return nullptr;
  return cdb_get_color(folder, ink.solid->colourGroup, ink.solid->onWhite);
}

std::optional<PrintedColour> GetPrinted(const std::shared_ptr<TLibrary>& library, const TIdbGroup::Ink& ink) {
  // Six numbers are two Lab colours of three each. Halves as long as a spectrum are spectral; any
  // other length is tried as Lab and gives nothing if no colour comes of it.
  const std::size_t count = ink.printed.size() / 2;
  const std::string_view process = count == TSpectrum::kCount ? kSpectral : "lab";
  const std::span<const double> values = ink.printed;
  PrintedColour printed{cdbi_color_new(library, values.first(count), process),
                        cdbi_color_new(library, values.subspan(count), process)};
  return printed.solid && printed.paper ? std::optional(std::move(printed)) : std::nullopt;
}

std::shared_ptr<const TRealInk> ReadInkTints(CDB_DATA& folder, const TIdbGroup::Ink& ink) {
  if (!ink.solid || !ink.grounds) return nullptr;
  const auto solids = FindColourGroup(folder, ink.solid->colourGroup),
             colours = FindColourGroup(folder, ink.grounds->colourGroup);
  std::vector<double> fractions = ink.tints ? ink.tints->fractions : std::vector<double>();
  // Without stored fractions there are just the solid, which is 0, and the ground, which is 1.
  if (fractions.empty()) fractions = {0, 1};
  const bool isOnWhiteOnly = ink.type == TInk::Type::LwInk;
  const auto paper = FindSpectrum(colours.get(), ink.grounds->white);
  // For an ink measured on white alone, grey and black are calculated over standard grounds
  // instead of being looked up. Its last tint is the paper itself, so there the share is 1 and the
  // result is the ground.
  const auto find = [&](const std::string& name, const Spectrum& ground, const Spectrum& onWhite) {
    return isOnWhiteOnly ? std::optional(PrintOn(ground, onWhite, *paper))
                         : FindSpectrum(colours.get(), name);
  };
  std::vector<TRealInk::Tint> tints;
  for (std::size_t i = 0; i < fractions.size(); ++i) {
    const TintNames names = NamesOf(ink, i, fractions.size());
    // The solid on white lies in the group of the book, everything else in the group of the ink.
    const auto onWhite = FindSpectrum((i == 0 ? solids : colours).get(), names.onWhite);
    // Must come before find is called, which uses the paper without asking whether it is there.
    if (!paper || !onWhite) return nullptr;
    const auto onGrey = find(names.onGrey, GetStandardGreySpectrum(), *onWhite),
               onBlack = find(names.onBlack, GetStandardBlackSpectrum(), *onWhite);
    if (!onGrey || !onBlack) return nullptr;
    tints.push_back({fractions[i], *onWhite, *onGrey, *onBlack});
  }
  return TRealInk::Make(std::move(tints));
}

}  // namespace TQor::InkBook
