/*
 * Holds how an ink's dot gain is evaluated, written and read back. The constructor samples the
 * curve once into a table, NominalToPrinted interpolates in that table, and GetPercentage asks the
 * curve itself. A stored block is an outer bracket with an inner one under the key "pit". The
 * writer and the reader share the end markers and the keys, so a change to one side needs the same
 * change on the other.
 */
#include "ink/tpit.h"

#include <algorithm>
#include <boost/algorithm/string/replace.hpp>
#include <cmath>
#include <cstdint>
#include <sstream>

#include "platform/streams/field_stream.h"
#include "platform/streams/raw_numbers.h"
#include "platform/text/messages.h"
#include "platform/text/words.h"

namespace {

// The table runs from 0 to 100 percent with both ends in it, so it has 100 * 2 + 1 = 201 places.
// This value and the size of printed_ must change together.
constexpr double kStepsPerPercent = 2;

// What an ink stores is a block around the one of the dot gain itself.
constexpr std::string_view kOuterEnd = "@ENDREALPITFIELD", kInnerEnd = "@ENDPITFIELD";

void EndField(std::ostream& out, std::string_view marker) { out << ' ' << marker << ' '; }

// The number goes out as raw bytes, so the block is binary and not plain text. Reading doesn't
// depend on its value.
void WriteVersion(std::ostream& out, std::string_view marker) {
  WriteWord(out, "version");
  WriteRaw<std::int32_t>(out, 0);
  out << ' ';
  EndField(out, marker);
}

void WriteName(std::ostream& out, std::string_view key, std::string_view name) {
  WriteWord(out, key);
  WriteWord(out, name);
  EndField(out, kInnerEnd);
}

std::string Replaced(std::string text, char from, char to) {
  std::ranges::replace(text, from, to);
  return text;
}

// The first word alone: names are stored as they are, blanks too.
std::string NameIn(std::string_view value) {
  const std::string name = normstr(value);
  return name.substr(0, name.find_first_of(kBlanks));
}

// Null for anything but a whole block.
std::shared_ptr<const TPit> ReadInnerBlock(std::istream& in) {
  if (!OpenBracketOn(in)) return nullptr;
  in >> OpenBracket;
  ToneCurve curve;
  TPit::Names names;
  // Fields may come in any order, and a repeated key replaces the earlier value. The value of an
  // unknown key, such as "version", is read up to its marker and dropped.
  const BlockEnd end = ReadFields(in, kInnerEnd, [&](const std::string& key) {
    std::string value;
    bool isWhole = ReadCharUpTo(in, kInnerEnd, value);
    // NameIn cuts at the first blank, so blanks within an ink name are stored as underscores and
    // come back here: "Deep_Red" is read as "Deep Red".
    if (key == "inkname") names.ink = Replaced(NameIn(value), '_', ' ');
    if (key == "inkgroupname") names.group = NameIn(value);
    if (key == "dgcname") names.dotGainCurve = NameIn(value);
    if (key == "dgc") {
      curve = dgcif_new2(value);
      // A value that gives no curve counts as damage, unless it is blank: then the ink has no dot
      // gain.
      isWhole &= curve || normstr(value).empty();
    }
    if (isWhole) return FieldAnswer::taken;
    error_mess_fl("TPit::FromBinaryStream : Reading stream failed when reading " + key);
    return FieldAnswer::stop;
  });
  return end == BlockEnd::closed ? std::make_shared<const TPit>(std::move(curve), std::move(names)) : nullptr;
}

}  // namespace

// The amounts asked for are dropped, as the index in the table already tells them. Without a curve
// the table is not used, because NominalToPrinted returns before it gets there.
TPit::TPit(ToneCurve curve, Names names) : curve_(std::move(curve)), names_(std::move(names)) {
  decltype(printed_) nominal;
  GetPercentage(nominal, printed_);
}

// Turns the device value into a place in the table and interpolates between its neighbours. For
// 0.5975, which is 40.25 percent of ink, the step is 80.5; if places 80 and 81 hold 55 and 56, the
// result is 1 - 0.555 = 0.445.
double TPit::NominalToPrinted(double device) const {
  if (!HasDotGain()) return device;
  const double step = (1 - device) * 100 * kStepsPerPercent;
  // Written as a negation so that NaN ends here too, and is never cast to an index.
  if (!(step > 0)) return 1 - printed_.front() / 100;
  // From step 200 on there is no place above to interpolate with.
  if (step >= static_cast<double>(printed_.size() - 1)) return 1 - printed_.back() / 100;
  const auto below = static_cast<std::size_t>(step);
  return 1 - std::lerp(printed_[below], printed_[below + 1], step - static_cast<double>(below)) / 100;
}

int TPit::GetPercentage(std::span<double> nominal, std::span<double> printed) const {
  return dgcif_get_perc_double(curve_, nominal, printed);
}

std::ostream& TPit::ToBinaryStream(std::ostream& out) const {
  out << OpenBracket;
  WriteVersion(out, kOuterEnd);
  WriteWord(out, "pit");

  out << OpenBracket;
  WriteVersion(out, kInnerEnd);
  // The group goes out only along with an ink name; without one it is left out.
  if (!names_.ink.empty()) {
    WriteName(out, "inkname", Replaced(names_.ink, ' ', '_'));
    WriteName(out, "inkgroupname", names_.group);
  }
  if (!names_.dotGainCurve.empty()) WriteName(out, "dgcname", names_.dotGainCurve);
  WriteWord(out, "dgc");
  out << dgcif_streamout_bin(curve_);
  EndField(out, kInnerEnd);
  out << CloseBracket;

  EndField(out, kOuterEnd);
  return out << CloseBracket;
}

std::shared_ptr<const TPit> TPit::FromBinaryStream(std::istream& in) {
  std::shared_ptr<const TPit> pit;
  if (OpenBracketOn(in)) {
    in >> OpenBracket;
    // Older files have the inner block at once, without a key.
    if (OpenBracketOn(in)) pit = ReadInnerBlock(in);
    // Runs after an older inner block as well, because the end of the outer one still has to be
    // found. A pit that was read is given up if that end is missing.
    const BlockEnd end = ReadFields(in, kOuterEnd, [&](const std::string& key) {
      if (key != "pit") return FieldAnswer::unknown;
      pit = ReadInnerBlock(in);
      return pit ? FieldAnswer::read : FieldAnswer::stop;
    });
    if (end != BlockEnd::closed) pit.reset();
  }
  if (!pit) BadInputOn(in);
  return pit;
}

std::string TellForOtherDefaultDotGain(std::string_view told) {
  const auto tell = [](ToneCurve curve) {
    std::ostringstream out;
    TPit(std::move(curve), {.dotGainCurve = "cromalin.dgc", .ink = {}, .group = {}}).ToBinaryStream(out);
    return std::move(out).str();
  };
  // Both texts are made once and never destroyed, so they stay usable while the program shuts
  // down. They come from ToBinaryStream, so a change of its format also changes what is searched
  // for here.
  static const std::string& without = *new std::string(tell({}));
  static const std::string& straight = *new std::string(tell(MakeToneCurve(DotGainData{})));
  // One occurrence of the text without a curve decides the direction for all of them. If neither
  // text occurs, the answer is what was told.
  const bool lacksFile = told.find(without) != told.npos;
  return boost::algorithm::replace_all_copy(std::string(told), lacksFile ? without : straight,
                                            lacksFile ? straight : without);
}
