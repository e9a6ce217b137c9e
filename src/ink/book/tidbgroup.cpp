/*
 * Converts between the six texts of an older ink book and the plain values of a TIdbGroup. The
 * text with the inks has to be read first, as it fills the map; the others only add to inks
 * already there, and ReadGrounds depends on the type read before. Read and Format pick the
 * functions for a text from kKinds by the number of its File. Damage gathers in isDamaged, which
 * stays set once it is, and IsWhole judges it together with what the inks lack.
 */
#include "ink/book/tidbgroup.h"

#include <algorithm>
#include <array>

#include "ink/book/position_file.h"
#include "library/tlibrary.h"
#include "platform/text/messages.h"
#include "platform/text/names.h"
#include "platform/text/numbers.h"
#include "platform/text/topic_text.h"
#include "platform/text/words.h"

namespace {

using Ink = TIdbGroup::Ink;
using Grounds = TIdbGroup::Grounds;

constexpr std::string_view kGeneral = "General", kTechnique = "pit", kCondition = "Measurement Condition",
                           kNoValue = "NOVALUE";
constexpr std::pair<std::string_view, bool TIdbGroup::*> kProtections[] = {
    {"write protected", &TIdbGroup::isWriteProtected},
    {"Zel write protected", &TIdbGroup::isSystemWriteProtected}};

constexpr std::string_view kType = "primary definition", kAbbreviation = "abbr", kOpacity = "opacity";
constexpr std::pair<std::string_view, TInk::Type> kTypes[] = {{"BLACKANDWHITE", TInk::Type::BlackAndWhite},
                                                              {"RASTER", TInk::Type::Raster},
                                                              {"COLOR", TInk::Type::Color},
                                                              {"LWINK", TInk::Type::LwInk},
                                                              {"GLENTOR", TInk::Type::Glentor}};

constexpr std::string_view kSolid = "iw", kGroundGroup = "gpn";
struct GroundItem {
  std::string_view item;
  std::string Grounds::*colour;
  bool isEncoded;
};
// White comes first because ReadGrounds stops after it for an LwInk. Only the names of the solids
// on grey and black are stored encoded.
constexpr GroundItem kGrounds[] = {{"w", &Grounds::white, false},
                                   {"g", &Grounds::grey, false},
                                   {"ig", &Grounds::onGrey, true},
                                   {"k", &Grounds::black, false},
                                   {"ik", &Grounds::onBlack, true}};

constexpr std::string_view kTintCount = "nrr", kCutCount = "nrc", kTintGroup = "cdbgr_ras";
constexpr std::pair<std::string_view, bool Ink::*> kMarks[] = {
    {"modified", &Ink::isModified}, {"extra measurements", &Ink::hasExtraMeasurements}};
constexpr std::string_view kPrinted = "printed colour", kEndOfPrinted = " end";  // or its last number was cut
// The look and the paper behind it: three Lab numbers each, or a whole spectrum each.
constexpr std::size_t kLabs = 2 * 3, kSpectra = 2 * TSpectrum::kCount;

// Gives false in every case, so that a reader can report and fail in one statement; Read turns it
// round to set isDamaged.
bool Refuse(std::initializer_list<std::string_view> parts) {
  error_mess_fl("TIdbGroup::" + Joined(parts));
  return false;
}

// Fills up with zeros but never cuts: "rp", 3 and 7 give "rp007", while 1000 gives "rp1000".
std::string Numbered(std::string_view name, int digits, std::size_t number) {
  const std::string text = std::to_string(number);
  return std::string(name).append(std::max<std::size_t>(digits, text.size()) - text.size(), '0') + text;
}

// Nothing for a missing item, and for a word that is no number.
template <class T>
std::optional<T> FindNumber(const RdbTopic& topic, std::string_view item) {
  const std::string* const value = topic.Find(item);
  std::string_view text = value ? std::string_view(*value) : std::string_view();
  const auto number = ScanNumber<T>(text);
  // The scan moves `text` past what it took, so a rest means that the word was more than a number:
  // "12x" gives nothing.
  return text.empty() ? number : std::nullopt;
}

// ---- the inks ----

TInk::Type TypeNamed(std::string_view word) {
  const auto found =
      std::ranges::find_if(kTypes, [&](const auto& type) { return EqualsCi(type.first, word); });
  // An ink with an unknown word is kept as Unset, and IsMeasured then goes by whether it has
  // grounds.
  return found == std::end(kTypes) ? TInk::Type::Unset : found->second;
}

std::string_view NameOf(const Ink& ink) {
  const auto found = std::ranges::find(kTypes, ink.type, &std::pair<std::string_view, TInk::Type>::second);
  // Unset has no row, so writing such an ink turns it into a COLOR one. IsWhole is false for it if
  // it has grounds.
  if (found != std::end(kTypes)) return found->first;
  Refuse({"FlushGenFile : Primary definition of ink ", ink.name, " is undefined. We will default to COLOR"});
  return "COLOR";
}

bool ReadGeneral(const RdbTopic* general, std::string_view book, TIdbGroup& group) {
  // A missing topic counts as a missing field. The first look-up then fails already, so `general`
  // can be used directly further down.
  const auto find = [&](std::string_view item) {
    const std::string* const value = general ? general->Find(item) : nullptr;
    if (!value) Refuse({"LoadGenFile : Unable to get field ", item, " in group ", book});
    return value;
  };
  for (const auto& [item, isProtected] : kProtections) {
    const std::string* const value = find(item);
    if (!value) return false;
    // Compared exactly: "true" or "1" count as not protected.
    group.*isProtected = *value == "TRUE";
  }
  const std::string* const technique = find(kTechnique);
  if (!technique) return false;
  group.printingTechnique = *technique;
  if (const std::string* const condition = general->Find(kCondition)) group.measurementCondition = *condition;
  return true;
}

void WriteGeneral(const TIdbGroup& group, RdbTopic& general) {
  for (const auto& [item, isProtected] : kProtections)
    general.Set(item, group.*isProtected ? "TRUE" : "FALSE");
  general.Set(kTechnique, group.printingTechnique);
  if (!group.measurementCondition.empty()) general.Set(kCondition, group.measurementCondition);
}

// Other programs wrote items that end the topic: what follows them doesn't count.
std::optional<Ink> ReadInk(const RdbTopic& topic, bool& isDamaged) {
  Ink ink{.name = TQor_DecodeIllegalCharacters(topic.name)};
  bool hasType = false;
  // The order of items matters: a type behind an unknown item isn't seen, and the topic then gives
  // no ink.
  for (const auto& [item, value] : topic.items) {
    if (item == kType) {
      ink.type = TypeNamed(value);
      hasType = true;
    } else if (item == kAbbreviation) {
      ink.abbreviation = value;
    } else if (item == kOpacity) {
      const auto opacity = FindNumber<double>(topic, kOpacity);
      isDamaged |= !opacity;
      // A bad opacity marks the group as damaged but keeps the ink, with 0.
      ink.opacity = opacity.value_or(0);
    } else {
      break;
    }
  }
  return hasType ? std::optional(std::move(ink)) : std::nullopt;
}

void WriteInk(const Ink& ink, RdbTopic& topic) {
  topic.Set(kType, NameOf(ink));
  if (!ink.abbreviation.empty()) topic.Set(kAbbreviation, ink.abbreviation);
  // Last, as other programs don't know it.
  if (ink.opacity != 0) topic.Set(kOpacity, FormatNumber(ink.opacity));
}

bool ReadInks(const TopicText& text, std::string_view book, TIdbGroup& group) {
  const RdbTopic* const general = text.Find(kGeneral);
  if (!ReadGeneral(general, book, group)) return false;
  for (const RdbTopic& topic : text.Topics()) {
    if (&topic == general) continue;
    auto ink = ReadInk(topic, group.isDamaged);
    if (!ink) continue;
    // The key is a copy of its own, as the ink moves into the map together with its name. If the
    // name is there already, the first ink stays and the later one is only reported.
    std::string name = ink->name;
    const auto [known, isNew] = group.inks.try_emplace(std::move(name), std::move(*ink));
    if (!isNew)
      Refuse({"LoadGenFile : ink ", known->first, " found multiple times in gen file for book ", book});
  }
  return true;
}

// ---- their colours ----

bool ReadSolid(const RdbTopic& topic, std::string_view book, Ink& ink) {
  const std::string* const value = topic.Find(kSolid);
  const std::size_t slash = value ? value->find('/') : std::string::npos;
  if (value && *value == kNoValue) {
    // An empty Solid, unlike none at all, says that the file knew the ink and had no colour for
    // it; IsWhole accepts that.
    ink.solid.emplace();
  } else if (slash == std::string::npos) {
    return Refuse(
        {"LoadInkOnWhiteFile : Unable to get colour values for colour ", ink.name, " in group ", book});
  } else {
    const std::string_view text = *value;
    // Split at the first slash, before decoding: "mine/red" is the colour "red" in the group
    // "mine".
    ink.solid = {TQor_DecodeIllegalCharacters(text.substr(0, slash)),
                 TQor_DecodeIllegalCharacters(text.substr(slash + 1))};
  }
  return true;
}

void WriteSolid(const Ink& ink, RdbTopic& topic) {
  // An ink without a Solid is written like one with an empty name. The text can't tell them apart
  // afterwards, so IsWhole has to be asked before.
  const bool hasColour = ink.solid && !ink.solid->onWhite.empty();
  topic.Set(kSolid, hasColour ? Joined({TQor_EncodeIllegalCharacters(ink.solid->colourGroup), "/",
                                        TQor_EncodeIllegalCharacters(ink.solid->onWhite)})
                              : kNoValue);
}

bool ReadGrounds(const RdbTopic& topic, std::string_view book, Ink& ink) {
  const auto refuse = [&](std::string_view problem) {
    return Refuse({"LoadBlackAndWhiteFile : Unable to get colour ", problem, ink.name, " in group ", book});
  };
  const std::string* const group = topic.Find(kGroundGroup);
  if (!group) return refuse("group name for colour ");
  // Filled apart from the ink, so that a refusal halfway leaves its grounds as they were.
  Grounds grounds;
  grounds.colourGroup = TQor_DecodeIllegalCharacters(*group);
  for (const auto& [item, colour, isEncoded] : kGrounds) {
    const std::string* const value = topic.Find(item);
    if (!value) return refuse("values for colour ");
    if (*value == kNoValue) return refuse(Joined({"reference for item '", item, "' in ink "}));
    grounds.*colour = isEncoded ? TQor_DecodeIllegalCharacters(*value) : *value;
    if (ink.type == TInk::Type::LwInk) break;  // it was measured on white alone
  }
  ink.grounds = std::move(grounds);
  return true;
}

void WriteGrounds(const Ink& ink, RdbTopic& topic) {
  if (!ink.IsMeasured()) return;
  const Grounds grounds = ink.grounds.value_or(Grounds());
  topic.Set(kGroundGroup, TQor_EncodeIllegalCharacters(grounds.colourGroup));
  // Empty names become NOVALUE. For an LwInk this does no harm, as ReadGrounds stops after the
  // white and never reaches the others.
  for (const auto& [item, colour, isEncoded] : kGrounds) {
    const std::string& name = grounds.*colour;
    topic.Set(item, name.empty() ? kNoValue : isEncoded ? TQor_EncodeIllegalCharacters(name) : name);
  }
}

// ---- their tints, as percentages ----

std::string PercentageOf(double fraction) { return FormatFixed(100 * (1 - fraction), 2, 7); }
// Percentages count the printed part, fractions the free one: 25 percent gives 0.75, and the 100
// of the solid gives 0.
double FractionOf(double percentage) { return (100 - percentage) / 100; }

bool ReadTints(const RdbTopic& topic, std::string_view book, Ink& ink) {
  const auto refuse = [](std::string_view item) {
    return Refuse({"LoadKSRasFile : Unable to get field ", item});
  };
  TIdbGroup::Tints tints;
  const auto count = FindNumber<int>(topic, kTintCount);
  if (!count || *count < 0) return refuse(kTintCount);
  // With a count of 3, the items rp000 to rp002 must all be there; further ones are ignored. A
  // count that is too high fails at the first gap.
  for (int i = 0; i < *count; ++i) {
    const std::string item = Numbered("rp", 3, i);
    const auto percentage = FindNumber<double>(topic, item);
    if (!percentage) return refuse(item);
    // Brought to the precision that WriteTints stores, so that rounding alone doesn't make a
    // stored book differ from the one in memory.
    tints.fractions.push_back(TIdbGroup::RoundFraction(FractionOf(*percentage)));
  }
  const auto cuts = FindNumber<int>(topic, kCutCount);
  if (!cuts) return refuse(kCutCount);
  // The cuts only have to be there; their values aren't used.
  for (int i = 0; i < *cuts; ++i)
    if (const std::string item = Numbered("c", 2, i); !topic.Find(item)) return refuse(item);
  const std::string* const group = topic.Find(kTintGroup);
  if (!group)
    return Refuse(
        {"LoadKSRasFile : Unable to get colour group name for colour ", ink.name, " in group ", book});
  tints.colourGroup = TQor_DecodeIllegalCharacters(*group);
  ink.tints = std::move(tints);
  return true;
}

void WriteTints(const Ink& ink, RdbTopic& topic) {
  if (!ink.IsMeasured() || !ink.tints) return;
  const TIdbGroup::Tints& tints = *ink.tints;
  topic.Set(kTintCount, std::to_string(tints.fractions.size()));
  for (std::size_t i = 0; i < tints.fractions.size(); ++i)
    topic.Set(Numbered("rp", 3, i), PercentageOf(tints.fractions[i]));
  // The ends of the scale, which other programs ask for.
  constexpr std::array kCuts = {0.0, 100.0};
  topic.Set(kCutCount, std::to_string(kCuts.size()));
  for (std::size_t i = 0; i < kCuts.size(); ++i) topic.Set(Numbered("c", 2, i), FormatFixed(kCuts[i], 2, 7));
  topic.Set(kTintGroup, TQor_EncodeIllegalCharacters(tints.colourGroup));
}

// ---- the rest ----

bool ReadNothing(const RdbTopic&, std::string_view, Ink&) { return true; }

// Leaves a topic with a lone NOVALUE for a measured ink; ReadNothing accepts it unread.
void WriteRecipe(const Ink& ink, RdbTopic& topic) {
  if (ink.IsMeasured()) topic.Set("nr_of_inks", kNoValue);
}

bool ReadMarks(const RdbTopic& topic, std::string_view book, Ink& ink) {
  for (const auto& [item, isMarked] : kMarks) {
    // WriteMarks omits marks that aren't set, so a missing item is no error and leaves the
    // default, false.
    if (!topic.Find(item)) continue;
    const auto number = FindNumber<int>(topic, item);
    if (!number) return Refuse({"LoadModFile : Unable to get field ", item, " in group ", book});
    ink.*isMarked = *number != 0;
  }
  if (const std::string* const printed = topic.Find(kPrinted)) {
    // With the end mark behind them, numbers are followed by one space each: six numbers and "
    // end" have six spaces. Any count but that of the spectra is tried as Lab numbers.
    const bool isSpectral = static_cast<std::size_t>(std::ranges::count(*printed, ' ')) == kSpectra;
    ink.printed.resize(isSpectral ? kSpectra : kLabs);
    if (!printed->ends_with(kEndOfPrinted) || !str_double_from_itemstr(*printed, ink.printed)) {
      // Emptied again, so that a half-read list can't pass for a look.
      ink.printed.clear();
      return Refuse({"LoadModFile : Unable to get field ", kPrinted, " in group ", book});
    }
  }
  return true;
}

void WriteMarks(const Ink& ink, RdbTopic& topic) {
  for (const auto& [item, isMarked] : kMarks)
    if (ink.*isMarked) topic.Set(item, "1");
  if (!ink.printed.empty()) topic.Set(kPrinted, str_itemstr_from_double(ink.printed).append(kEndOfPrinted));
}

// In the order of the enumeration. An ink has no topic where there is nothing to tell of it.
struct Kind {
  std::string_view suffix;
  bool (*read)(const RdbTopic&, std::string_view book, Ink&);
  void (*write)(const Ink&, RdbTopic&);
};
// The first has no reader, as Read hands that text to ReadInks before it would ask for one. A new
// File needs its row at the same place here.
constexpr Kind kKinds[] = {{"_gen", nullptr, WriteInk},         {"_col", ReadSolid, WriteSolid},
                           {"_org", ReadGrounds, WriteGrounds}, {"_ksras", ReadTints, WriteTints},
                           {"_rec", ReadNothing, WriteRecipe},  {"_mod", ReadMarks, WriteMarks}};

const Kind& KindOf(TIdbGroup::File file) { return kKinds[static_cast<int>(file)]; }

}  // namespace

std::string TIdbGroup::GetFileName(std::string_view book, File file) {
  return Joined({"idb_", TQor_EncodeIllegalCharacters(book), KindOf(file).suffix});
}

fs::path TIdbGroup::GetPath(const TLibrary& library, std::string_view book, File file, const char* area) {
  return library.GetPath("idb", GetFileName(book, file), "res", area);
}

double TIdbGroup::RoundFraction(double fraction) {
  // Goes through the written text instead of rounding by arithmetic, so that the result is what a
  // file gives back: 0.25 becomes 75 percent and then 0.25 again.
  const std::string percentage = PercentageOf(fraction);
  std::string_view text = percentage;
  return FractionOf(ScanNumber<double>(text).value_or(0));
}

bool TIdbGroup::Read(File file, std::string_view text, std::string_view book) {
  // Reading goes on after the message: what is there is still taken in, and isDamaged remembers
  // the cut.
  if (!text.ends_with('\n'))
    isDamaged = !Refuse({"LoadFileIntoBuffer : File ", GetFileName(book, file), " is cut off"});
  const TopicText topics = TopicText::Parse(text);
  if (file == File::inks) return ReadInks(topics, book, *this);
  for (const RdbTopic& topic : topics.Topics()) {
    const auto ink = inks.find(TQor_DecodeIllegalCharacters(topic.name));
    // Topics of unknown inks are passed over. The first that can't be read ends the file, and the
    // inks behind it learn nothing from it.
    if (ink == inks.end() || KindOf(file).read(topic, book, ink->second)) continue;
    isDamaged = true;
    return false;
  }
  return true;
}

std::string TIdbGroup::Format(File file) const {
  TopicText text;
  if (file == File::inks) WriteGeneral(*this, text.Add(kGeneral));
  for (const auto& [name, ink] : inks) {
    // Filled on the side, so that an ink with nothing to tell leaves no empty topic in the text.
    RdbTopic topic;
    KindOf(file).write(ink, topic);
    if (!topic.items.empty()) text.Add(GetInkTopic(name)).items = std::move(topic.items);
  }
  // An empty text is one that was cut off.
  return text.Topics().empty() ? "\n" : text.Format("=\t");
}

bool TIdbGroup::IsWhole() const {
  // Tints and marks may be absent, as an ink can do without them; a solid, even an empty one, must
  // have been read.
  return !isDamaged && std::ranges::all_of(inks, [](const auto& named) {
    const Ink& ink = named.second;
    // A measured ink of an unknown type would be stored as a colour.
    return ink.solid && (!ink.IsMeasured() || (ink.type != TInk::Type::Unset && ink.grounds));
  });
}
