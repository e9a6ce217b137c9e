/*
 * Turns an ICCPrivateTag into a bracketed run of fields, each a key, a value and an end marker,
 * and parses such a run back. Tables tie the keys to their values, and writer and reader share
 * them for the ink lists and the classic black values. While reading, what concerns black
 * generation gathers in BlackFields, because the set can't be made before its fields are in; other
 * values go straight into the tag. A stream cut short is marked bad but keeps the fields taken so
 * far.
 */
#include "process/tproc_iccdev_tag.h"

#include <algorithm>
#include <sstream>

#include "devicelink/black/tproc_link_gcr_par.h"
#include "platform/icc/iccprofile.h"
#include "platform/streams/field_stream.h"
#include "platform/streams/raw_numbers.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "platform/text/names.h"
#include "platform/text/numbers.h"
#include "platform/text/words.h"

namespace {

constexpr std::string_view kEndMarker = "@ENDQVBDFIELD", kNone = "<None>";

// An empty value is written as a visible word, which the reader turns back into an empty one.
std::string OrNone(const std::string& text) { return text.empty() ? std::string(kNone) : text; }

// ---- lists with one field for each ink ----

struct ListField {
  std::string_view key;
  std::vector<std::string> ICCPrivateTag::*list;
  std::string_view what;  // as messages call an entry
};
constexpr ListField kCurveFields[] = {
    {"DGS", &ICCPrivateTag::dotGainSimulationCurves, "dotgainsimulation curve "},
    {"RC", &ICCPrivateTag::refinementCurves, "refinement curve "},
};
constexpr ListField kInkFields[] = {
    {"IBN", &ICCPrivateTag::inkBooks, "ink book name "},
    {"IN", &ICCPrivateTag::inkNames, "ink name "},
};

// The result points into one of the constant tables, not into the temporary spans, so it stays
// valid. Null means that the key belongs to no list.
const ListField* FindList(std::string_view key) {
  for (const auto fields : {std::span(kCurveFields), std::span(kInkFields)})
    if (const auto field = std::ranges::find(fields, key, &ListField::key); field != fields.end())
      return &*field;
  return nullptr;
}

// ---- the values of classic black generation ----

using Classic = TProcLinkGCRParClassic;

// Where a set has a value for each ink, the tag has one for all.
struct ClassicField {
  std::string_view key;
  int decimals;
  // For a value kept per ink, the getter takes that of the first ink and the setter gives the one
  // number to all inks. A set that keeps 0.2 for the first ink and 0.5 for the second is thus read
  // back with 0.2 for both.
  double (*get)(const Classic& set);
  void (*put)(Classic::Values& values, double value);
};
// Has a name of its own because this field decides, when reading, that the set is a classic one.
constexpr std::string_view kStartKey = "GCRSTRT";
constexpr ClassicField kClassicFields[] = {
    {"GCRSTR", 3, [](const Classic& set) { return set.GetStrength(); },
     [](Classic::Values& values, double value) { values.strength = value; }},
    {kStartKey, 3, [](const Classic& set) { return set.GetStart(); },
     [](Classic::Values& values, double value) { values.start = value; }},
    {"GCRMAXK", 3, [](const Classic& set) { return set.GetMaxK(); },
     [](Classic::Values& values, double value) { values.maxK = value; }},
    {"UCRSEL", 1, [](const Classic& set) { return set.GetUCRSelection(); },
     [](Classic::Values& values, double value) { values.ucrSelection = value; }},
    {"GCRKP", 3, [](const Classic& set) { return set.GetKeep()[0]; },
     [](Classic::Values& values, double value) { values.keep.fill(value); }},
    {"GCRBR", 3, [](const Classic& set) { return set.GetBreak()[0]; },
     [](Classic::Values& values, double value) { values.breaks.fill(value); }},
    {"GCRCMY", 3, [](const Classic& set) { return set.GetEndCMY()[0]; },
     [](Classic::Values& values, double value) { values.endCMY.fill(value); }},
};

// What the fields tell of black generation, until the set can be made.
struct BlackFields {
  // Becomes true with the start field alone; the other classic values are stored without changing
  // it.
  bool isClassic = false;
  std::string name;
  Classic::Values values;
  bool smoothBlack = false;
  // Of other sets.
  TProcLinkGCRPar::Kind kind{};
  std::string valuesText;

  // Null for one whose values are not told.
  std::shared_ptr<const TProcLinkGCRPar> MakeSet() const {
    // The start field wins over any values text. Without it, a tag with neither name nor values
    // gets the default set, and anything else is made from its kind and values text.
    if (isClassic) return std::make_shared<Classic>(name, values, GCRFlags{.smoothBlack = smoothBlack});
    if (name.empty() && valuesText.empty()) return TProcLinkGCRPar::NewDefault();
    return TProcLinkGCRPar::FromValuesText(kind, valuesText, name, {.smoothBlack = true});
  }

  void Take(std::string_view key, std::string_view text) {
    const auto field = std::ranges::find(kClassicFields, key, &ClassicField::key);
    if (field != std::end(kClassicFields)) {
      // Text that is no number counts as 0.
      field->put(values, ScanNumber<double>(text).value_or(0));
      isClassic |= key == kStartKey;
    } else if (key == "SMOOTHK") {
      smoothBlack = ScanNumber<int>(text).value_or(0) != 0;
    } else if (key == "GCRNAME") {
      name = text == kNone ? "" : text;
    } else if (key == "GCRKIND") {
      kind = TProcLinkGCRPar::Kind{ScanNumber<int>(text).value_or(0)};
    } else if (key == "GCRVALUES") {
      valuesText = text;
    }
  }
};

// The entry is counted from 0: when two ink names were read and the third is cut, the message ends
// in 2. Keys other than the lists and the version are passed over without a message.
void ReportCut(std::string_view key, std::size_t entry) {
  const std::string start = "TProcICCDev::PrivateTagFromBinaryStream : ";
  if (const ListField* list = FindList(key))
    error_mess_fl(
        start + "Read stream failed when reading " + std::string(list->what) + std::to_string(entry),
        "tproc_iccdev");
  else if (key == "VER")
    error_mess_fl(start + "Reading stream failed when reading version", "tproc_iccdev");
}

}  // namespace

ICCPrivateTag::ICCPrivateTag() : blackGeneration(TProcLinkGCRPar::NewDefault()) {}

std::ostream& ICCPrivateTag::PrivateTagForBinaryStream(std::ostream& out) const {
  const auto write = [&](std::string_view key, std::string_view text) {
    out << key << ' ' << text << ' ' << kEndMarker << ' ';
  };
  const auto writeRaw = [&](std::string_view key, std::int32_t number) {
    char bytes[sizeof number];
    StoreRaw(bytes, number);
    // The view has an explicit length, as the bytes of a number may contain zeros that would end a
    // C string.
    write(key, {bytes, sizeof bytes});
  };
  // Both curve lists are written to the length of the longer one, so that their entries stay
  // aligned by ink. With four dot gain curves and no refinement curves, four RC fields follow,
  // each saying that there is none.
  const std::size_t curves = std::max(dotGainSimulationCurves.size(), refinementCurves.size());

  out << OpenBracket;
  write("VER", "0");
  if (!measuredProfileName.empty()) write("MP", measuredProfileName);
  writeRaw("NRGPB", b2aGridPoints);
  writeRaw("NRI", static_cast<std::int32_t>(curves));
  for (const auto& [key, list, what] : kCurveFields)
    for (std::size_t i = 0; i < curves; ++i)
      write(key, i < (this->*list).size() ? OrNone((this->*list)[i]) : kNone);
  for (const auto& [key, list, what] : kInkFields)
    for (const std::string& name : this->*list) write(key, name);
  if (blackInk) write("KINK", std::to_string(*blackInk));
  // Only a classic set has these numbers. What another set consists of goes into the GCRVALUES
  // field below, if it has a values text.
  if (const auto* classic = dynamic_cast<const Classic*>(blackGeneration.get())) {
    for (const auto& [key, decimals, get, put] : kClassicFields)
      write(key, FormatFixed(get(*classic), decimals, 5));
    write("SMOOTHK", FormatFixed(classic->GetUseSmoothBlack(), 0, 3));
  }
  write("GCRNAME", OrNone(blackGeneration->GetName()));
  write("GAMUTMAP", FormatFixed(static_cast<int>(gamutMapping), 0, 3));
  // The name is encoded here and decoded on reading; both sides must change together.
  write("GUINAME", OrNone(TQor_EncodeIllegalCharacters(guiName)));
  if (!measuredProfileHash.empty()) write("MPHASH", measuredProfileHash);
  if (const std::string values = blackGeneration->GetValuesText(); !values.empty()) {
    write("GCRKIND", std::to_string(static_cast<int>(blackGeneration->GetKind())));
    write("GCRVALUES", values);
  }
  return out << CloseBracket;
}

std::istream& ICCPrivateTag::PrivateTagFromBinaryStream(std::istream& in) {
  *this = {};
  // The tag has been reset by now, so a stream without the opening bracket leaves one that tells
  // nothing.
  if (!OpenBracketOn(in)) return BadInputOn(in);
  in >> OpenBracket;
  // Fields may come in any order, so nothing is decided about the black set until the loop is
  // over.
  BlackFields black;
  const BlockEnd end = ReadFields(in, kEndMarker, [&](const std::string& key) {
    if (std::int32_t number = 0; key == "NRGPB" || key == "NRI") {
      // The number of curves shows by their fields.
      if (ReadRaw(in, number) && key == "NRGPB") b2aGridPoints = number;
      // Raw numbers are taken by their size, not as text up to the marker. The marker is still in
      // the stream here, hence a different answer from the one at the end.
      return FieldAnswer::read;
    }
    const ListField* const list = FindList(key);
    std::string text;
    if (!ReadCharUpTo(in, ' ' + std::string(kEndMarker), text)) {
      // The list's present size is the index of the entry that was being read.
      ReportCut(key, list ? (this->*(list->list)).size() : 0);
      return FieldAnswer::stop;
    }
    text = normstr(text);
    std::string_view number = text;
    // An entry for no curve is kept as an empty string. Dropping it would shift the later ones to
    // the wrong inks.
    if (list)
      (this->*(list->list)).push_back(EqualsCi(text, kNone) ? "" : text);
    else if (key == "MP")
      measuredProfileName = text;
    else if (key == "MPHASH")
      measuredProfileHash = text;
    else if (key == "GAMUTMAP")
      gamutMapping = TQor::GamutMapping{ScanNumber<int>(number).value_or(0)};
    else if (key == "KINK")
      blackInk = ScanNumber<int>(number);
    else if (key == "GUINAME")
      guiName = text == kNone ? "" : TQor_DecodeIllegalCharacters(text);
    else
      black.Take(key, text);
    return FieldAnswer::taken;
  });
  // Also done after a cut stream, with the fields that arrived before the cut.
  const auto set = black.MakeSet();
  isLimitUntold = !set;
  // Without a set the default one from the reset stays, which keeps the pointer from ever being
  // null; isLimitUntold then tells the two cases apart.
  if (set) blackGeneration = set;
  return end == BlockEnd::closed ? in : BadInputOn(in);
}

ICCPrivateTag ReadPrivateTag(const TICCDeviceProf& profile) {
  ICCPrivateTag tag;
  if (const auto text = profile.GetVanuPrivateTag()) {
    // The stream's final state is not looked at: a damaged text still yields the fields before the
    // damage.
    std::istringstream in{std::string(*text)};
    tag.PrivateTagFromBinaryStream(in);
  }
  return tag;
}
