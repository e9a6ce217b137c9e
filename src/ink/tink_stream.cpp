/*
 * Writes inks as nested blocks of keyed fields and reads them back. ToBinaryStream writes the
 * outer block, and WriteSolid and WriteTints fill it. FromBinaryStream goes the other way through
 * ReadSolid or ReadMeasured, which gather what they find in a Stored; an ink is made when that is
 * whole, and otherwise the stream fails. GetContentHash digests the same output in another form
 * that leaves out name and book. A change to keys, blanks or the order of fields therefore changes
 * digests as well as files.
 */
#include <algorithm>
#include <cmath>
#include <sstream>

#include "ink/tink.h"
#include "ink/tpit.h"
#include "library/tlibrary.h"
#include "platform/streams/field_stream.h"
#include "platform/streams/raw_numbers.h"
#include "platform/text/digests.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "platform/text/names.h"
#include "platform/text/words.h"
#include "process/tprocfac.h"

// An ink is a block in a block, and a measured one has its tints in a block between them:
//
//     [version 0 @ENDINKFIELD inkrep ColorInk [version 1 @ENDINKREPFIELD inkname Warm_Red  @ENDINKREPFIELD
//     ...

namespace {

constexpr std::string_view kInkEnd = "@ENDINKFIELD", kSolidEnd = "@ENDINKREPFIELD",
                           kTintsEnd = "@ENDREALINKFIELD", kMeasured = "RealInk", kOfOneColour = "ColorInk";
// What amounts of a press look like.
constexpr std::string_view kPrinted = "printed", kPaper = "paper";

constexpr std::pair<TInk::Type, std::string_view> kTypeNames[] = {
    {TInk::Type::BlackAndWhite, "BLACKANDWHITE"},
    {TInk::Type::Raster, "RASTER"},
    {TInk::Type::Color, "COLOR"},
    {TInk::Type::LwInk, "LWINK"},
    {TInk::Type::Glentor, "GLENTOR"}};

// Empty for Unset, which has no name in the table. Such a `primdef` matches nothing on reading,
// and the type stays Unset.
std::string TypeToName(TInk::Type type) {
  for (const auto& [known, name] : kTypeNames)
    if (known == type) return std::string(name);
  return {};
}

// An unknown name leaves `type` as it was.
void NameToType(std::string_view text, TInk::Type& type) {
  for (const auto& [known, name] : kTypeNames)
    if (EqualsCi(name, text)) type = known;
}

std::string EncodeInkName(std::string_view name) {
  std::string encoded = TQor_EncodeIllegalCharacters(name, kInkNameSet);
  std::ranges::replace(encoded, ' ', '_');
  return encoded;
}

// Undoes EncodeInkName in reverse order. If the codes were resolved first, an underscore that came
// out of one would turn into a blank.
std::string DecodeInkName(std::string encoded) {
  std::ranges::replace(encoded, '_', ' ');
  return TQor_DecodeIllegalCharacters(encoded);
}

// ---- writing ----

template <RawNumber T>
std::string Raw(T value) {
  // The bytes can be anything, zeros and blanks included, so they are kept by length and not
  // treated as text.
  std::string bytes(sizeof value, '\0');
  StoreRaw(bytes.data(), value);
  return bytes;
}

// Writes a field as key, value and end marker. The stream and the text of the marker must outlive
// the writer, which holds no copy of either.
class FieldWriter {
 public:
  FieldWriter(std::ostream& out, std::string_view marker) : out_(out), marker_(marker) {}

  void Put(std::string_view key, std::string_view value) const {
    WriteWord(out_, key);
    out_ << value;
    EndField();
  }
  // Adds a blank of its own, so two stand before the marker, where Put leaves one. Digests depend
  // on it.
  void PutWord(std::string_view key, std::string_view word) const { Put(key, std::string(word) + ' '); }
  void EndField() const { out_ << ' ' << marker_ << ' '; }

 private:
  std::ostream& out_;
  std::string_view marker_;
};

// The words of an ink that was made after another one.
std::string StandardToText(const InkStandard& standard) {
  std::ostringstream text;
  const auto put = [&](std::string_view word) { WriteWord(text, TQor_EncodeIllegalCharacters(word)); };
  put(standard.master.GetBookName());
  put(standard.master.GetInkName());
  // Only blanks would spoil it.
  WriteWord(text, TQor_EncodeIllegalCharacters(standard.cloudAccount, " "));
  WriteInt(text, static_cast<std::int64_t>(standard.printingParameters.size()));
  for (const auto& [name, value] : standard.printingParameters) {
    put(name);
    put(value);
  }
  return text.str();
}

// Without a colour the stream fails.
void PutColour(std::ostream& out, const FieldWriter& field, std::string_view key, const ColourHandle& colour,
               ColourForm form) {
  if (const auto text = cdb_color_write(colour, form))
    field.Put(key, *text);
  else
    BadOutputOn(out);
}

void WriteSolid(std::ostream& out, const TInk& ink, const std::shared_ptr<const TPit>& dotGain,
                ColourForm form) {
  const TInk::Description& description = ink.GetDescription();
  const bool isStored = form == ColourForm::stored;
  const FieldWriter field(out, kSolidEnd);
  const auto putFlag = [&](std::string_view key, bool flag) { field.PutWord(key, flag ? "1" : "0"); };

  out << OpenBracket;
  field.Put("version", "1");
  // Name, book and measurement condition go into the stored form alone, so that the same colours
  // under another name give the same digest.
  if (isStored) {
    field.PutWord("inkname", EncodeInkName(description.name));
    field.PutWord("groupname", description.book);
  }
  // A dot gain writes itself as a block straight to the stream, so key and marker are put around
  // it by hand.
  if (dotGain) {
    WriteWord(out, "pit");
    dotGain->ToBinaryStream(out);
    field.EndField();
  }
  // Outside the stored form black-and-white counts as raster, so the two types don't make digests
  // differ.
  const bool isRaster = !isStored && description.type == TInk::Type::BlackAndWhite;
  field.PutWord("primdef", TypeToName(isRaster ? TInk::Type::Raster : description.type));
  if (!description.abbreviation.empty()) field.PutWord("abbr", description.abbreviation);
  PutColour(out, field, "cow", ink.GetGivenColour(), form);
  // `cow` holds the amounts; these two fields hold their look. With both of them the ink can be
  // read back even where the press is unknown.
  if (const PrintedColour* const printed = ink.GetPrintedColour()) {
    PutColour(out, field, kPrinted, printed->solid, form);
    PutColour(out, field, kPaper, printed->paper, form);
  }
  // The opacity in effect, not that of the description: a measured ink that has 0 there is written
  // with the opacity of its tints.
  field.Put("opacity", Raw(static_cast<float>(ink.GetOpacity())));
  putFlag("modified", description.isModified);
  putFlag("containsExtraMeasurements", description.hasExtraMeasurements);
  if (isStored && !description.measurementCondition.empty())
    field.PutWord("measurementCondition", description.measurementCondition);
  putFlag("masterStandard", description.standard.isMaster);
  // Account and printing parameters travel with the master, so they are written when there is one.
  if (!description.standard.master.IsEmpty())
    field.Put("dependentStandard", StandardToText(description.standard));
  out << CloseBracket;
}

// The keys of the tints begin with what they are printed on, and the number of columns less one.
constexpr std::string_view kOnWhite = "cow", kOnGrey = "cog", kOnBlack = "cok";
constexpr std::int32_t kColumns = 2;

// Fills up with zeros on the left: 7 in three digits is "007". A longer number stays whole, as
// 1234 does; without the `min` the subtraction would wrap around.
std::string Digits(std::size_t number, std::size_t count) {
  const std::string digits = std::to_string(number);
  return std::string(count - std::min(count, digits.size()), '0') + digits;
}

// The sixth tint on white, with index 5, in two columns has the key "cow01005".
std::string KeyOfTint(std::string_view ground, std::int32_t columns, std::size_t tint) {
  return std::string(ground) + Digits(columns - 1, 2) + Digits(tint, 3);
}

// A fraction is the share of free ground, a percentage that of ink: 0 becomes 100, the solid, and
// 0.25 becomes 75.
float PercentageOf(const TRealInk::Tint& tint) { return static_cast<float>((1 - tint.fraction) * 100); }

// Behind the solid.
void WriteTints(std::ostream& out, const std::shared_ptr<TLibrary>& library, const TRealInk& ink,
                ColourForm form) {
  const FieldWriter field(out, kTintsEnd);
  const auto put = [&](std::string_view key, const Spectrum& spectrum) {
    PutColour(out, field, key, cdbi_color_new(library, spectrum, "spec"), form);
  };
  // There must be at least one, and they run from the solid to the bare ground: back() is written
  // as `w`, `g` and `k`, front() as `ig` and `ik`. The solid on white gets no short key; the
  // reader takes it from the block before.
  const auto tints = ink.GetTints();
  field.Put("version", Raw<std::int32_t>(0) + ' ');
  put("w", tints.back().onWhite);
  put("g", tints.back().onGrey);
  put("k", tints.back().onBlack);
  put("ig", tints.front().onGrey);
  put("ik", tints.front().onBlack);

  // The number of tints as four raw bytes and a blank, then for each tint a key such as "rp000", a
  // blank, four raw bytes and a blank. TextToFractions counts on exactly these lengths.
  std::string percentages = Raw(static_cast<std::int32_t>(tints.size())) + ' ';
  for (std::size_t i = 0; i < tints.size(); ++i)
    percentages += "rp" + Digits(i, 3) + ' ' + Raw(PercentageOf(tints[i])) + ' ';
  field.Put("nrr", percentages);

  // This field has no marker.
  out << "nrc " << Raw(kColumns) << ' ';
  for (std::int32_t i = 0; i < kColumns; ++i)
    out << 'c' << Digits(i, 2) << ' ' << Raw(PercentageOf(tints.back())) << ' ';
  for (std::size_t i = 0; i < tints.size(); ++i) {
    put(KeyOfTint(kOnWhite, kColumns, i), tints[i].onWhite);
    put(KeyOfTint(kOnGrey, kColumns, i), tints[i].onGrey);
    put(KeyOfTint(kOnBlack, kColumns, i), tints[i].onBlack);
  }
}

// ---- reading ----

struct Stored {
  // A description by itself would begin as Color. Unset shows that the block named no known type.
  TInk::Description description{.type = TInk::Type::Unset};
  std::shared_ptr<const TPit> dotGain;
  ColourHandle solid;
  PrintedColour printed;
  std::shared_ptr<const TRealInk> measured;

  // Half a look is no use, as solid and paper are needed together.
  bool HasPrinted() const { return printed.solid && printed.paper; }
};

void TakeStandard(const std::string& text, InkStandard& standard) {
  std::istringstream words(text);
  const auto next = [&] {
    std::string word;
    ReadWord(words, word);
    return TQor_DecodeIllegalCharacters(word);
  };
  // Two declarations fix the order. As arguments of one call, the two reads could run in either
  // order, and book and ink could change places.
  std::string book = next(), ink = next();
  standard.master.Set(std::move(book), std::move(ink));
  standard.cloudAccount = next();
  int count = 0;
  // There cannot be more parameters than bytes in the text, which gives the bound for the count.
  ReadCount(words, static_cast<int>(text.size()), count);
  for (; count > 0 && words; --count) {
    std::string name = next(), value = next();
    // A pair that was cut off is dropped; those before it stay.
    if (words) standard.printingParameters.emplace(std::move(name), std::move(value));
  }
}

void TakeField(const std::string& key, const std::string& value, TInk::Description& description) {
  const std::string text = normstr(value);  // names may hold blanks
  const bool flag = text == "1";
  if (key == "inkname") description.name = DecodeInkName(text);
  if (key == "groupname") description.book = text;
  if (key == "primdef") NameToType(text, description.type);
  if (key == "abbr") description.abbreviation = text;
  // Taken from `value` and not from `text`, because these are raw bytes and not words. A value
  // that is too short leaves the opacity as it was.
  if (key == "opacity" && value.size() >= sizeof(float)) description.opacity = LoadRaw<float>(value.data());
  if (key == "modified") description.isModified = flag;
  if (key == "containsExtraMeasurements") description.hasExtraMeasurements = flag;
  if (key == "measurementCondition") description.measurementCondition = text;
  if (key == "masterStandard") description.standard.isMaster = flag;
  if (key == "dependentStandard") TakeStandard(value, description.standard);
}

// Nothing for a block that is cut or holds no colour.
std::optional<Stored> ReadSolid(std::istream& in, const std::shared_ptr<TLibrary>& library) {
  Stored ink;
  in >> OpenBracket;
  const BlockEnd end = ReadFields(in, kSolidEnd, [&](const std::string& key) {
    if (key == "pit") {
      ink.dotGain = TPit::FromBinaryStream(in);
      // The block of the dot gain is read, but its marker still stands in the stream, which `read`
      // tells ReadFields. The fields below answer `taken`, as ReadCharUpTo has gone past the
      // marker.
      return FieldAnswer::read;
    }
    std::string value;
    ReadCharUpTo(in, kSolidEnd, value);
    std::string_view colour = value;
    if (key == "cow") ink.solid = cdbi_color_new5(library, colour);
    if (key == kPrinted) ink.printed.solid = cdbi_color_new5(library, colour);
    if (key == kPaper) ink.printed.paper = cdbi_color_new5(library, colour);
    TakeField(key, value, ink.description);
    return FieldAnswer::taken;
  });
  // Raw bytes can also make a NaN, and an ink with that opacity would not even be the same as
  // itself in IsSameInk.
  if (end != BlockEnd::closed || !ink.solid || !std::isfinite(ink.description.opacity)) return std::nullopt;
  const auto processes = library->GetProcFac();
  // Amounts for a press that the library doesn't know are still good when their look was stored
  // with them.
  const bool isKnown = processes && processes->FindProc(ink.solid->GetProcess());
  return isKnown || ink.HasPrinted() ? std::optional(std::move(ink)) : std::nullopt;
}

// The amounts of ink, as fractions of free ground. Empty when they are not as many as told.
std::vector<double> TextToFractions(std::string_view text) {
  // A raw number and the blank behind it.
  constexpr std::size_t kNumber = sizeof(std::int32_t) + 1;
  if (text.size() < kNumber) return {};
  const auto count = LoadRaw<std::int32_t>(text.data());
  text.remove_prefix(kNumber);
  std::vector<double> fractions;
  // The keys must follow one another as rp000, rp001 and so on. A count that is too high ends at
  // the first missing key, so the list cannot outgrow the text; a negative one gives an empty
  // list.
  for (std::int32_t i = 0; i < count; ++i) {
    const std::string key = "rp" + Digits(i, 3) + ' ';
    if (!text.starts_with(key) || text.size() < key.size() + kNumber) return {};
    // 75 percent of ink leaves 0.25 of the ground free.
    fractions.push_back(1 - LoadRaw<float>(text.data() + key.size()) / 100.0);
    text.remove_prefix(key.size() + kNumber);
  }
  return fractions;
}

// Returns the number of columns, which the keys of the tints need. The percentages are read just
// to get past them.
std::int32_t ReadColumns(std::istream& in) {
  constexpr std::int32_t kMost = 99;
  std::int32_t columns = 0;
  std::string key;
  float percentage;
  ReadRaw(in, columns);
  in.ignore();
  // The keys have two digits for this number less one.
  if (columns < 1 || columns > kMost) BadInputOn(in);
  for (std::int32_t i = 0; i < columns && ReadWord(in, key); ++i) {
    ReadRaw(in, percentage);
    in.ignore();
  }
  return columns;
}

// By their keys.
class Colours {
 public:
  void Take(const std::string& key, const ColourHandle& colour) {
    // What cannot be made a spectrum is left out, and AddTint then drops the tint that needs it.
    if (auto spectral = cdb_color_new_spectral(colour)) colours_[key] = std::move(spectral);
  }

  // Those that are whole. Without any, the ink has its solid and the bare grounds.
  std::vector<TRealInk::Tint> GetTints(std::span<const double> fractions, std::int32_t columns,
                                       const ColourHandle& solid) {
    std::vector<TRealInk::Tint> tints;
    for (std::size_t i = 0; i < fractions.size(); ++i)
      AddTint(fractions[i], KeyOfTint(kOnWhite, columns, i), KeyOfTint(kOnGrey, columns, i),
              KeyOfTint(kOnBlack, columns, i), tints);
    if (!tints.empty()) return tints;
    // `iw` is a key that WriteTints doesn't write. It puts the solid next to `ig` and `ik`, so
    // that the three make a tint of fraction 0.
    Take("iw", solid);
    AddTint(0, "iw", "ig", "ik", tints);
    AddTint(1, "w", "g", "k", tints);
    // The two belong together: a solid without its ground, or a ground without its solid, counts
    // as nothing.
    return tints.size() == 2 ? tints : std::vector<TRealInk::Tint>();
  }

 private:
  void AddTint(double fraction, const std::string& onWhite, const std::string& onGrey,
               const std::string& onBlack, std::vector<TRealInk::Tint>& tints) const {
    TRealInk::Tint tint{fraction, {}, {}, {}};
    if (Get(onWhite, tint.onWhite) && Get(onGrey, tint.onGrey) && Get(onBlack, tint.onBlack))
      tints.push_back(tint);
  }
  bool Get(const std::string& key, Spectrum& spectrum) const {
    const auto found = colours_.find(key);
    if (found == colours_.end()) return false;
    std::ranges::copy(found->second->GetStoredValues(), spectrum.begin());
    return true;
  }

  std::map<std::string, ColourHandle> colours_;
};

std::optional<Stored> ReadMeasured(std::istream& in, const std::shared_ptr<TLibrary>& library) {
  std::optional<Stored> ink;
  Colours colours;
  std::vector<double> fractions;
  std::int32_t columns = kColumns;
  in >> OpenBracket;
  // Older files have the solid at once, without a key.
  if (OpenBracketOn(in)) ink = ReadSolid(in, library);
  const BlockEnd end = ReadFields(in, kTintsEnd, [&](const std::string& key) {
    if (key == "inkrep") {
      ink = ReadSolid(in, library);
      return ink ? FieldAnswer::read : FieldAnswer::stop;
    }
    // As this field has no marker, it must be read by its layout. ReadCharUpTo would run on into
    // the first tint behind it and lose that.
    if (key == "nrc") {
      columns = ReadColumns(in);
      return FieldAnswer::taken;
    }
    std::string value;
    ReadCharUpTo(in, kTintsEnd, value);
    std::string_view text = value;
    if (key == "nrr")
      fractions = TextToFractions(text);
    else
      colours.Take(key, cdbi_color_new5(library, text));
    return FieldAnswer::taken;
  });
  if (end != BlockEnd::closed || !ink) return std::nullopt;

  ink->solid = cdb_color_new_spectral(ink->solid);
  // Put together after the whole block is read, because the keys depend on the number of columns
  // and the fractions. The fields may therefore come in any order.
  ink->measured = TRealInk::Make(colours.GetTints(fractions, columns, ink->solid));
  if (!ink->measured) return std::nullopt;
  return ink;
}

}  // namespace

std::ostream& TInk::ToBinaryStream(std::ostream& out, ColourForm form) const {
  const FieldWriter field(out, kInkEnd);
  out << OpenBracket;
  field.Put("version", "0");
  out << "inkrep ";
  auto dotGain = GetRealPit();
  // A digest doesn't tell whether the ink is in a book.
  if (!dotGain && form == ColourForm::hash) dotGain = GetDefaultPit();
  // Amounts have no colour here when neither a stored look nor the press can tell it.
  const bool hasColour = GetInkOnWhite() != nullptr;
  if (hasColour && !IsRealInk()) {
    WriteWord(out, kOfOneColour);
    WriteSolid(out, *this, dotGain, form);
  } else if (const auto measured = hasColour ? GetRealInk() : nullptr) {
    const FieldWriter tints(out, kTintsEnd);
    WriteWord(out, kMeasured);
    out << OpenBracket << "inkrep ";
    WriteSolid(out, *this, dotGain, form);
    // Ends the `inkrep` field of the middle block. The one of the outer block ends further down,
    // with its own marker.
    tints.EndField();
    WriteTints(out, GetLibrary(), *measured, form);
    out << CloseBracket;
  } else {
    // No visible solid, or tints that cannot be read. What was written before stays in `out`, so
    // callers must check the stream and not its contents.
    BadOutputOn(out);
  }
  field.EndField();
  return out << CloseBracket;
}

InkHandle TInk::FromBinaryStream(std::istream& in, const std::shared_ptr<TLibrary>& library) {
  std::optional<Stored> stored;
  in >> OpenBracket;
  const BlockEnd end = ReadFields(in, kInkEnd, [&](const std::string& key) {
    // Leaves keys such as `version` to ReadFields.
    if (key != "inkrep") return FieldAnswer::unknown;
    std::string kind;
    ReadWord(in, kind);
    // A kind that is neither of the two leaves `stored` empty, which stops the reading.
    if (kind == kOfOneColour) stored = ReadSolid(in, library);
    if (kind == kMeasured) stored = ReadMeasured(in, library);
    return stored ? FieldAnswer::read : FieldAnswer::stop;
  });
  if (end != BlockEnd::closed || !stored) {
    error_mess_fl("TInk::FromBinaryStream : Reading stream failed when reading inkrep");
    BadInputOn(in);
    return nullptr;
  }
  const auto& [description, dotGain, solid, printed, measured] = *stored;
  // Without a whole look the ink gets none, and amounts are then looked at on the press when they
  // are first needed.
  if (!measured)
    return std::make_shared<TInk>(library, description, solid, dotGain,
                                  stored->HasPrinted() ? std::optional(printed) : std::nullopt);
  auto ink = std::make_shared<TInk>(library, description, measured, dotGain);
  ink->given_ = solid;  // books keep it more precisely than the tints
  return ink;
}

std::string TInk::GetContentHash(bool& failed) const {
  failed = false;
  {
    const std::scoped_lock lock(hashMutex_);
    if (!contentHash_.empty()) return contentHash_;
  }
  // Not under the lock: tints may have to be read.
  std::ostringstream out;
  // A failure is not kept, so the next call tries again. The text returned is no digest; `failed`
  // is what tells.
  if (!ToBinaryStream(out, ColourForm::hash)) {
    failed = true;
    return "error creating hash";
  }
  std::string hash = MD5String(out.view());
  // Two threads may both have come this far. They worked out the same digest, so it does no harm
  // that the later one replaces the first. The copy for the caller is made before the lock is
  // released.
  const std::scoped_lock lock(hashMutex_);
  return contentHash_ = std::move(hash);
}
