/*
 * Turns the settings of a color strategy into a text of topics and items, and such a text back
 * into settings. WriteSettings and ReadSettings wrap the text in a Writer or a Reader and pass it
 * through VisitSettings, whose templates choose by File::kReads where the two directions differ.
 * Parse and Read come before that: they split bytes into topics and note whether the file looks
 * cut off or damaged. What a file lacks keeps the value that StrategySettings or the visiting
 * function gave beforehand, so defaults have to be set before an item is read.
 */
#include "strategy/file/strategy_file.h"

#include <algorithm>
#include <array>
#include <string>
#include <utility>
#include <vector>

#include "devicelink/black/tgcrblackgenerationveltrapresetfac.h"
#include "library/rendering_intents.h"
#include "library/tlibrary.h"
#include "platform/files/files.h"
#include "platform/resourcedb/marked_text.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "platform/text/pairs.h"
#include "strategy/file/strategy_text.h"

// The functions named Visit go over a file topic by topic, in its order, for writing and for reading: so both
// know the same items in the same form.

using TQor::BlackGeneration;
using TQor::ColTransfInkOption;
using TQor::ColTransfType;

namespace {

// Topic and item names are the file format itself. These are constants because more than one
// function needs the same spelling.
constexpr std::string_view kGeneral = "Color Strategy";
constexpr std::string_view kConversions = "Default Conversions", kLinkName = "CMYK Process Link";
constexpr std::string_view kProcesses = "ICC Process Link Definition for CMYK", kSource = "src Process",
                           kDestination = "dst Process";

// The names cross over: "Proof" stands for Classic, while the enumerator Proof is written as
// "ProofV2". Tidying these strings would make existing files read as another type.
constexpr std::pair<ColTransfType, std::string_view> kTypes[] = {{ColTransfType::Classic, "Proof"},
                                                                 {ColTransfType::Orlend, "Orlend"},
                                                                 {ColTransfType::Digital, "Digital"},
                                                                 {ColTransfType::Proof, "ProofV2"}};

// A missing or unknown name falls through the table and counts as Classic, so callers get a usable
// type for any text.
ColTransfType ReadType(const TopicText& text) {
  std::string name;
  str_search_rdb(text, kGeneral, "Type", name);
  for (const auto& [type, known] : kTypes)
    if (EqualsCi(known, name)) return type;
  return ColTransfType::Classic;
}

// A text without the item counts as version 76. That lies below the 1300 that ReadBlack asks for,
// so a Digital strategy without a version is treated as an old one.
int GetEngineVersion(const TopicText& text) {
  std::string version;
  if (!str_search_rdb(text, kGeneral, "ZelQor", version)) return 76;
  return static_cast<int>(ToNumber(version));
}

// Adds to the plain writer what isn't part of the settings but decides what is written. It keeps
// only a reference, so the facts must outlive it.
struct Writer : TopicWriter {
  Writer(TopicText& to, const StrategyFacts& facts) : TopicWriter(to), facts(facts) {}

  const StrategyFacts& facts;
};
// Adds to the plain reader what the text alone can't settle: the type to read for, and the library
// in which presets are looked up. The library is kept by reference and must outlive the reader.
struct Reader : TopicReader {
  Reader(const TopicText& from, ColTransfType type, const TLibrary& library)
      : TopicReader(from), type(type), library(library) {}

  // Comes from the caller of ReadSettings and can differ from the type named in the text;
  // VisitPressChoices compares the two.
  const ColTransfType type;
  const TLibrary& library;
};

// ---- where the process inks go ----

constexpr std::string_view kTableItems[kSpecialBooks] = {"Pantone", "GoeGuide"};

// The names by which old files know the products of named links.
constexpr std::pair<std::string_view, std::string_view> kProducts[] = {
    {"Digital Cromalin", "dorvdw"}, {"Verolt", "dorvr"},    {"Dorvel/U based Proofer", "dorvu"},
    {"Zel7100", "zel7100"},         {"Zel7120", "zel7120"}, {"Zel7150", "zel7150"}};

// What older engines read: 0 without a link, else the policy and one.
void WritePolicy(Writer& file, TQor::ColTransfDeviceLinkPolicy policy) {
  // The policy moves up by one so that 0 stays free for "no link": a policy of value 2 is written
  // as 3, and ReadPolicy takes the one off again.
  file.Tell("CMYK", file.facts.needsDeviceLink ? static_cast<int>(policy) + 1 : 0);
  file.Item("CMYK Device Link Policy", policy);
}

void ReadPolicy(Reader& file, TQor::ColTransfDeviceLinkPolicy& policy) {
  using Policy = TQor::ColTransfDeviceLinkPolicy;
  // The item with the policy itself wins. "CMYK" is asked for only when that is missing, and when
  // both are missing the policy stays as it was.
  int older = 0;
  if (file.Item("CMYK Device Link Policy", policy) || !file.Item("CMYK", older)) return;
  // A 3 gives the policy of value 2. A 0 says only that there was no link, not which policy was
  // set, so the type of the strategy decides.
  policy = older != 0 ? Policy{older - 1}
                      : (file.type == ColTransfType::Digital ? Policy::Cached : Policy::FromSettings);
}

// Tell is used for what other readers of the file expect but these settings don't take back: its
// arguments are constants or derived values. Item goes both ways.
template <class File, class Settings>
void VisitConversions(File& file, Settings& settings) {
  file.Topic(std::string(kConversions));
  file.Tell("GRS", 0);
  if constexpr (File::kReads)
    ReadPolicy(file, settings.linkPolicy);
  else
    WritePolicy(file, settings.linkPolicy);
  // VisitProcesses looks at this name when reading and leaves the processes without defaults if
  // there is one, so it must be read first.
  file.Item(kLinkName, settings.linkName, Text::name);
  file.Item("CMYK Product", settings.linkProduct, Text::plain);
  if constexpr (File::kReads)
    if (std::string name; file.Item("CMYK Product Name", name, Text::plain)) {
      // A product name overrules the product read just above. "Verolt" becomes "dorvr", and a name
      // that isn't in kProducts empties the product instead of keeping an unknown one.
      const auto* const known =
          std::ranges::find_if(kProducts, [&](const auto& product) { return EqualsCi(product.first, name); });
      settings.linkProduct = known == std::end(kProducts) ? "" : known->second;
    }
  file.Tell("CMYK Proofer", "");
  file.Tell("CMYK Calibration Use", 0);
  // When writing, the first book is told for every purpose and the later one only for storage.
  // Reading asks for both.
  for (std::size_t book = 0; book < kSpecialBooks; ++book) {
    const std::string item(kTableItems[book]);
    auto& table = settings.specialBooks[book].table;
    if constexpr (!File::kReads)
      if (book > 0 && !file.facts.isForStorage) continue;
    // The flag is true when there is no table of its own. The table item then is left out, and
    // reading goes by the table item alone.
    file.Tell(item, table.empty());
    if (File::kReads || !table.empty()) file.Item(item + " Convertion Table", table, Text::plain);
  }
  for (const char* const item : {"Designer", "Designer Convert CMYK", "RGB", "RGB Convert CMYK"})
    file.Tell(item, 0);
  file.Tell("RGB Process Link", "");
  file.Item("Illuminant", settings.illuminant, Text::plain);
  // Reading always asks for the digest. Writing tells it only for storage and only if there is
  // one; KeepLight and TellOtherLight later compare it with the library's light.
  bool tellsLight = true;
  if constexpr (!File::kReads) tellsLight = file.facts.isForStorage && !settings.digestOfLight.empty();
  if (tellsLight) file.Item("Illuminant Digest", settings.digestOfLight, Text::plain);
}

template <class File, class Settings>
void VisitMappings(File& file, Settings& settings) {
  file.Topic("InkMapping");
  // Begin is given whether there is something to write, and its answer decides whether the list is
  // visited at all. The book mappings below have no such switch, only their number.
  if (file.Begin("UseInkMapping", !settings.inkMappings.empty()))
    file.List({"NumberOfInkMapping", "INKMAP ", false}, settings.inkMappings, [](auto& topic, auto& mapping) {
      topic.Ink({"SrcInkBookName", "SrcInkName"}, mapping.from);
      topic.Ink({"DstInkBookName", "DstInkName"}, mapping.to);
    });

  file.Topic("InkBookMapping");
  file.List({"NumberOfInkBookMapping", "INKBOOKMAP ", false}, settings.inkBookMappings,
            [](auto& topic, auto& mapping) {
              topic.Item("SrcInkBookName", mapping.from, Text::plain);
              topic.Item("DstInkBookName", mapping.to, Text::plain);
              topic.Item("PrefixFrom", mapping.prefixFrom, Text::plain);
              topic.Item("PrefixTo", mapping.prefixTo, Text::plain);
              topic.Item("SuffixFrom", mapping.suffixFrom, Text::plain);
              topic.Item("SuffixTo", mapping.suffixTo, Text::plain);
            });
}

// The percentages, and a row for each of L*, a* and b*.
void WriteOffsets(TopicWriter& file, const TInkModification& modification) {
  // Turns the list on its side, as the file holds rows. Offsets of {1, 2, 3} at 50 and {4, 5, 6}
  // at 100 become the percentages 50 100 and the rows "1 4", "2 5" and "3 6".
  std::array<std::vector<double>, 4> rows;
  for (const auto& [percentage, lab] : modification.labOffsets) {
    rows[0].push_back(percentage);
    // Row 0 holds the percentages, so the value at i goes to row i + 1. With four rows, a color
    // can have three values at most.
    for (std::size_t i = 0; i < lab.size(); ++i) rows[i + 1].push_back(lab[i]);
  }
  file.Tell("NumberOfPercentages", rows[0].size());
  file.Item("Percentages", rows[0]);
  for (std::size_t i = 0; i < 3; ++i) file.Item("Modification " + std::to_string(i), rows[i + 1]);
}

// The reverse of WriteOffsets. The length of "Percentages" sets the number of offsets;
// "NumberOfPercentages" isn't consulted. Offsets are appended, so the modification has to come
// without any.
void ReadOffsets(TopicReader& file, TInkModification& modification) {
  std::vector<double> percentages, row;
  file.Item("Percentages", percentages);
  for (const double percentage : percentages) modification.labOffsets.push_back({percentage, {}});
  for (std::size_t i = 0; i < 3; ++i) {
    // The vector is used again for each row. Without this, a missing row would take over the
    // values of the one before.
    row.clear();
    file.Item("Modification " + std::to_string(i), row);
    // Fits the row to the percentages: a short or missing row is filled up with zeros and a long
    // one is cut, so that k stays within labOffsets.
    row.resize(percentages.size());
    for (std::size_t k = 0; k < row.size(); ++k) modification.labOffsets[k].second[i] = row[k];
  }
}

template <class File, class Settings>
void VisitModifications(File& file, Settings& settings) {
  file.Topic("InkModification");
  // Nothing follows in this topic when there are no modifications, so leaving here skips the list
  // in both directions.
  if (!file.Begin("UseInkModification", !settings.inkModifications.empty())) return;
  file.List({"NumberOfInkModification", "INKMOD "}, settings.inkModifications,
            [](auto& topic, auto& modification) {
              topic.Ink({"InkBookName", "InkName"}, modification.ink);
              if constexpr (File::kReads)
                ReadOffsets(topic, modification);
              else
                WriteOffsets(topic, modification);
              topic.Item("Opacity", modification.opacity, Decimals{3});
            });
}

template <class File, class Settings>
void VisitProcesses(File& file, Settings& settings) {
  // Only needed for the three flags below, which are derived from it. When reading, the black
  // generation itself is set later, by ReadBlack.
  const BlackGeneration black = settings.process.blackGeneration;
  file.Topic(std::string(kProcesses));
  file.Item(kSource, settings.source, Text::process);
  file.Item(kDestination, settings.destination, Text::process);
  file.Item("Rendering Intent", settings.intent);
  // One value is spread over three flags: Black sets only the first, SameAmount only the second,
  // and SamePure both the second and the third. ReadBlack comes back to this topic for "Single
  // Color Black".
  file.Tell("Black Mapping", black == BlackGeneration::Black);
  file.Tell("No Black Mapping", black == BlackGeneration::SameAmount || black == BlackGeneration::SamePure);
  file.Tell("Single Color Black", black == BlackGeneration::SamePure);
  file.Item("Gamut Mapping", settings.process.gamutMapping);
  file.Item("CMYK Policy", settings.process.cmykPolicy);
  // Written only when true, so a file without the item means that nobody chose the policy, as far
  // as the default of the settings says so.
  if (File::kReads || settings.process.isPolicyChosen)
    file.Item("CMYK Policy Is Chosen", settings.process.isPolicyChosen);
  file.Item("Tolerance", settings.process.tolerance, Decimals{2});
  file.Item("Black Point Compensation", settings.blackPointCompensation);
  file.Item("Force UDL", settings.unifiedForProcess);
  // The usual resolution isn't written. A file without the item takes the default of the settings,
  // so changing kUsualResolution also changes which files carry it.
  if (File::kReads || settings.resolution != StrategySettings::kUsualResolution)
    file.Item("Resolution", settings.resolution);
  if constexpr (File::kReads) {
    // The intent is normalized first, since None is tested on the result. What is None after that
    // becomes Absolute.
    settings.intent = NormalizeRenderingIntent(settings.intent);
    if (settings.intent == TQor::RenderingIntent::None) settings.intent = TQor::RenderingIntent::Absolute;
    // With a named link, empty processes stay empty. Defaults are only for strategies that go
    // without one.
    if (!settings.linkName.empty()) return;
    // The source has to be settled before the destination, which falls back on it: if both are
    // empty, both become kDefaultProcess; if only the destination is, it becomes the given source.
    if (settings.source.empty()) settings.source = kDefaultProcess;
    if (settings.destination.empty()) settings.destination = settings.source;
  }
}

// What somebody has set is no choice of the strategy, nor is what was for another kind.
template <class File, class Choices>
void VisitPressChoices(File& file, Choices& chosen) {
  // When reading, the type in the text must be the one that is read for. When writing, the special
  // policy decides for the whole topic: without it, none of the four items is stored.
  if constexpr (File::kReads) {
    if (ReadType(file.file) != file.type) return;
  } else if (!file.facts.isForStorage || !chosen.specialPolicy) {
    return;
  }
  file.Topic("Chosen For The Press");
  file.Item("CMYK Policy", chosen.policy);
  file.Item("process_blackgen", chosen.black);
  file.Item("CMYK Policy For Special Inks", chosen.specialPolicy);
  file.Item("special_blackgen", chosen.specialBlack);
}

// ---- black ----

constexpr int kPreset = 6;

// The prefix in use lets the process and the special inks share these items: "process_" gives
// "process_gcr_str", "special_" gives "special_gcr_str".
template <class File, class Values>
void VisitClassicSet(File& file, const std::string& use, Values& values) {
  constexpr Decimals kForm{3};
  file.Item(use + "gcr_str", values.strength, kForm);
  file.Item(use + "gcr_start", values.start, kForm);
  file.Item(use + "gcr_max_k", values.maxK, kForm);
  file.Item(use + "ucr_sel", values.ucrSelection, Decimals{1});
  file.Item(use + "gcr_keep", values.keep, kForm);
  file.Item(use + "gcr_break", values.breaks, kForm);
  file.Item(use + "gcr_end_cmy", values.endCMY, kForm);
}

// Older engines pass over what they don't know, and read a classic set.
template <class File, class Values>
void VisitInkSavingSet(File& file, const std::string& use, Values& values) {
  // Start and maximum black have the same item names as in a classic set. What tells the two apart
  // is "gcr_mode": ReadSet takes its presence as the sign of an ink saving set, so it must be
  // written even when it has its default value.
  constexpr Decimals kForm{6};
  file.Item(use + "gcr_mode", values.mode);
  file.Item(use + "gcr_tac", values.tac, kForm);
  file.Item(use + "gcr_range", values.range, kForm);
  file.Item(use + "gcr_start", values.start, kForm);
  file.Item(use + "gcr_max_k", values.maxK, kForm);
}

// The class of the set decides which values are written, its kind whether the preset mark is
// added. ReadSet looks at that mark first and then finds the set by its name, without using the
// values.
void WriteSetValues(Writer& file, const std::string& use, const TProcLinkGCRPar& set) {
  if (const auto* const classic = dynamic_cast<const TProcLinkGCRParClassic*>(&set))
    VisitClassicSet(file, use, classic->GetValues());
  if (const auto* const inkSaving = dynamic_cast<const TProcLinkGCRParInkSave*>(&set))
    VisitInkSavingSet(file, use, inkSaving->GetValues());
  if (set.GetKind() == TProcLinkGCRPar::Kind::Preset) file.Tell(use + "black_generation_type", kPreset);
}

// Tries the forms from the most specific to the least: a preset by its mark, an ink saving set by
// its mode, else a classic one. A text with none of these items thus gives a classic set with
// default values.
std::shared_ptr<const TProcLinkGCRPar> ReadSet(Reader& file, const std::string& use, GCRFlags flags) {
  std::string name;
  file.Item(use + "gcr_name", name, Text::name);
  if (int type = 0; file.Item(use + "black_generation_type", type) && type == kPreset) {
    const auto presets = file.library.GetBlackGenerationPresetFac();
    // The preset comes from the library as it is, so the flags don't reach it. A library without
    // presets gives the default set.
    return presets ? presets->FindOrEmpty(name) : TProcLinkGCRPar::NewDefault();
  }
  if (int mode = 0; file.Item(use + "gcr_mode", mode)) {
    TProcLinkGCRParInkSave::Values values;
    VisitInkSavingSet(file, use, values);
    // Only one of the two flags goes into an ink saving set; the smooth black that was read is not
    // passed on.
    return std::make_shared<TProcLinkGCRParInkSave>(std::move(name), values, flags.singleColorBlack);
  }
  TProcLinkGCRParClassic::Values values;
  VisitClassicSet(file, use, values);
  return std::make_shared<TProcLinkGCRParClassic>(std::move(name), values, flags);
}

void WriteBlack(Writer& file, const StrategySettings& settings) {
  // Both sets are dereferenced without a test, so settings must hold a process set and a special
  // set before they are written, even if these are empty.
  const TProcLinkGCRPar &process = *settings.process.gcr, &special = *settings.special.gcr;
  const BlackGeneration specialBlack = settings.special.blackGeneration;
  const ColTransfType type = file.facts.type;
  file.Topic("Black Generation");
  // An empty preset may be one that the library lacks: the strategy waits for it.
  const bool waits = file.facts.isForStorage && process.GetKind() == TProcLinkGCRPar::Kind::Preset;
  if (!process.IsEmpty() || waits) {
    file.Item("process_gcr_name", process.GetName(), Text::name);
    WriteSetValues(file, "process_", process);
  }
  // Also an empty set may smooth black.
  const bool isSmooth = process.GetUseSmoothBlack();
  // A set with black tells this only if it is classic. An empty one tells it only when it is true,
  // so an empty set that doesn't smooth adds nothing to the file.
  if (process.IsEmpty() ? isSmooth : process.GetKind() == TProcLinkGCRPar::Kind::Classic)
    file.Tell("process_usesmoothblack", isSmooth);
  file.Item("process_useB2A", settings.process.useB2A);
  file.Item("process_blackgen", settings.process.blackGeneration);
  if (!special.GetName().empty()) file.Item("special_gcr_name", special.GetName(), Text::name);
  // Sets without black are alike, whatever their kind.
  if (file.facts.isForStorage || !special.IsEmpty()) WriteSetValues(file, "special_", special);
  file.Tell("special_usesmoothblack", special.GetUseSmoothBlack());
  file.Item("special_useB2A", settings.special.useB2A);
  // The second form of the item carries the real value for a Digital strategy, as the older one
  // below is then fixed to Separation. ReadBlack accordingly never takes the older one for
  // Digital.
  if (file.facts.tellsSpecialBlack) file.Item("special_blackgen2", specialBlack);
  file.Item("special_blackgen", type == ColTransfType::Digital ? BlackGeneration::Separation : specialBlack);
}

void ReadBlack(Reader& file, StrategySettings& settings) {
  GCRFlags flags;
  // This flag lies in the topic of the processes but belongs to the black set. Both flags are
  // fetched before ReadSet, because a set takes them when it is made.
  file.Topic("ICC Process Link Definition for CMYK");
  file.Item("Single Color Black", flags.singleColorBlack);
  file.Topic("Black Generation");
  file.Item("process_usesmoothblack", flags.smoothBlack);
  settings.process.gcr = ReadSet(file, "process_", flags);
  file.Item("process_useB2A", settings.process.useB2A);
  // Clears the default that came with the settings, so that a file without the item means None.
  settings.process.blackGeneration = BlackGeneration::None;
  file.Item("process_blackgen", settings.process.blackGeneration);

  // Single color black is a matter of the process set alone. Smooth black isn't reset: where the
  // special item is missing, the value read for the process stays.
  flags.singleColorBlack = false;
  file.Item("special_usesmoothblack", flags.smoothBlack);
  settings.special.gcr = ReadSet(file, "special_", flags);
  file.Item("special_useB2A", settings.special.useB2A);
  settings.special.blackGeneration = BlackGeneration::None;
  // Before, these items meant something else to Digital strategies.
  constexpr int kFirstWithDigital = 1300;
  // An older Digital strategy keeps None for special inks, whatever its items say.
  if (file.type == ColTransfType::Digital && GetEngineVersion(file.file) < kFirstWithDigital) return;
  // The newer item wins. The older one is a substitute only for types other than Classic and
  // Digital, so these two stay at None without the newer item.
  const bool isTold = file.Item("special_blackgen2", settings.special.blackGeneration);
  if (!isTold && file.type != ColTransfType::Classic && file.type != ColTransfType::Digital)
    file.Item("special_blackgen", settings.special.blackGeneration);
}

template <class File, class Settings>
void VisitBuilds(File& file, Settings& settings) {
  // The stabilizing parameters and the clean colors read and write themselves in the topic that is
  // current, so each call must follow its own Topic line.
  file.Topic("Stabilize Color Builds Settings");
  file.Item("Use Stabilize Color Builds", settings.useStabilizedBuilds);
  if constexpr (File::kReads)
    settings.stabilizePar = TStabilizePar::ReadRdb(file.file, file.topic, file.type);
  else
    settings.stabilizePar.WriteRdb(*file.topic);
  file.Topic("Clean Colors settings");
  if constexpr (File::kReads)
    settings.cleanColors.ReadRdb(file.file, file.topic);
  else
    settings.cleanColors.WriteRdb(*file.topic);
  file.Topic("ICC Process Link Definition for RGB");
  file.Tell("src Process", "");
  file.Tell("dst Process", "");
  // This topic is only told, never read back. The item repeats the flag for stabilized builds,
  // which reading takes from the topic above.
  file.Tell("Rendering Intent", settings.useStabilizedBuilds);
}

// ---- single inks ----

template <class File, class Model>
void VisitOverprintModel(File& file, Model& model) {
  // Names instead of numbers go into the file. When reading, a missing or unknown name leaves the
  // model that the settings already had.
  constexpr std::pair<TQor::OverprintModel, std::string_view> kModels[] = {
      {TQor::OverprintModel::Classic, "Classic"},
      {TQor::OverprintModel::Generic, "Generic"},
      {TQor::OverprintModel::Gravure, "Gravure"}};
  if constexpr (File::kReads) {
    std::string name;
    file.Item("Overprint Model", name, Text::plain);
    for (const auto& known : kModels)
      if (EqualsCi(known.second, name)) model = known.first;
  } else {
    file.Tell("Overprint Model", SecondOf(kModels, model));
  }
}

template <class File, class Settings>
void VisitPrintInput(File& file, Settings& settings) {
  if constexpr (File::kReads) {  // older files lack some of these
    // Special inks start from what the process uses, so a file that has only "Tolerance" applies
    // it to both. This needs VisitProcesses to have run before.
    settings.special.cmykPolicy = settings.process.cmykPolicy;
    settings.special.tolerance = settings.process.tolerance;
    settings.useOptimizedDgc = false;
  }
  file.Topic("Advanced Options for Print Input");
  file.Item("Gamut Mapping For Special Inks", settings.special.gamutMapping);
  file.Item("CMYK Policy For Special Inks", settings.special.cmykPolicy);
  file.Item("Tolerance For Special Inks", settings.special.tolerance, Decimals{2});
  file.Item("Match Inks or Solids", settings.match);
  VisitOverprintModel(file, settings.overprintModel);
  file.Item("Use Optimized DGCs", settings.useOptimizedDgc);
  file.Item("Linearize Spot Colors", settings.linearizeSpotColors);
  file.Item("Convert Opaque Inks", settings.convertOpaqueInks);
  file.Item("Convert Unregistered Inks", settings.convertUnregisteredInks);
}

// When an item was changed, and what people say about it.
template <class File, class Item>
void VisitHistory(File& file, Item& item, bool tellsDate = true) {
  // A date of 0 means that none is known and isn't written. Callers can also hold the date back,
  // as VisitItem does when the text isn't for storage.
  if (File::kReads || (tellsDate && item.lastModified != 0))
    file.Item("Last Modified Date", item.lastModified);
  if (!File::kReads && item.description.empty()) return;
  // Counts the bytes of the description. Reading takes the text itself and makes no use of the
  // length.
  file.Tell("Exception Description Length", item.description.size());
  file.Item("Exception Description", item.description, Text::plain);
}

template <class File, class Item>
void VisitItem(File& file, Item& item) {
  file.Tell("Ink", "");  // so it comes first
  file.Ink({"Book", "Ink"}, item.ink);
  file.Item("Option", item.option);
  if (File::kReads || item.IsConversionTable()) file.Item("Convertion Table", item.table, Text::plain);
  if constexpr (File::kReads) {
    // Either name may hold the values, and the second is tried only if the first is missing.
    // Writing picks the name by the option.
    if (!file.Item("Custom Values", item.values, CountedTenths()))
      file.Item("Refined Values", item.values, CountedTenths());
  } else if (item.UsesValues()) {
    const bool isRefined = item.option == ColTransfInkOption::RefinedOutputProfileValues ||
                           item.option == ColTransfInkOption::RefinedOnThePress;
    // Asks for as many values as the press has value inks. Those for further inks are stored
    // apart, by WriteValueInks.
    file.Item(isRefined ? "Refined Values" : "Custom Values",
              item.GetPrintedValues(file.facts.valueInks.size()), CountedTenths());
  }
  // Must be decided at compile time, since a Reader has no facts.
  bool isStored = true;
  if constexpr (!File::kReads) isStored = file.facts.isForStorage;
  if constexpr (File::kReads) {
    // That the item exists is enough; its text isn't used. It marks the values as made by the
    // current option, so the option must have been read already. "Values Made By" then overrules
    // this where another option made them, which is the case that the next branch writes.
    if (std::string source; file.Item("Values Made Of", source, Text::plain)) item.madeBy = item.option;
    file.Item("Values Made By", item.madeBy);
  } else if (item.IsMade() && item.madeBy != item.option) {
    file.Item("Values Made By", item.madeBy);
  } else if (item.IsMade() && isStored) {
    // Earlier programs make the values anew where these are no digests of their own.
    for (const char* const key : {"Values Made Of", "Values Made Of Colors"}) file.Tell(key, "settings");
  }
  if (File::kReads || (isStored && item.isChosen && item.IsMade()))
    file.Item("Chosen By Strategy", item.isChosen);
  file.Item("Measured Lab Values", item.measuredLab, Tenths());
  file.Item("Target Lab Values", item.adjustedTargetLab, Tenths());
  VisitHistory(file, item, isStored);
}

// Those of the extra output inks follow from these. Inks of the press can be kept, too.
void WriteItems(Writer& file, const StrategySettings& settings) {
  // Counts only the rows that are written. If the second of three items is skipped, the others
  // become Row0 and Row1; a gap would end ReadItems too early.
  int row = 0;
  for (const AdvOptItem& item : settings.items) {
    // A kept ink that is also an extra output ink gets no row. VisitExtraInks writes its history
    // with the extra ink and makes the item again when reading.
    if (item.IsKeepInOutput() && std::ranges::count(settings.extraOutputInks, item.ink, &ExtraOutputInk::ink))
      continue;
    file.Topic("Row" + std::to_string(row++));
    VisitItem(file, item);
  }
}

void ReadItems(Reader& file, std::vector<AdvOptItem>& items) {
  // Goes on until a row is missing. The next number is the count of items so far: after Row0 there
  // is one item, so Row1 follows. This works only if the vector is empty at the start.
  for (file.Topic("Row0"); file.HasTopic(); file.Topic("Row" + std::to_string(items.size())))
    VisitItem(file, items.emplace_back());
}

// Older engines go by the places of values, and know none for inks that the press lacks.
struct WaitingValue {
  // The first ink names the item that the value belongs to, the second the ink that the value is
  // for.
  TQor::InkInfo ofItem{}, ink{};
  double percent = 0;
};

template <class File>
void VisitValueInks(File& file, std::vector<TQor::InkInfo>& inks, std::vector<WaitingValue>& waiting) {
  file.Topic("Inks of Custom Values");
  file.List({"number of inks", "ICV "}, inks, [](auto& topic, auto& ink) {
    topic.Ink({"inkbookname", "inkname"}, ink);
  });
  file.Topic("Custom Values of Missing Inks");
  file.List({"number of values", "CVMI "}, waiting, [](auto& topic, auto& value) {
    topic.Ink({"Book", "Ink"}, value.ofItem);
    topic.Ink({"inkbookname", "inkname"}, value.ink);
    topic.Item("value", value.percent, Decimals{1});
  });
}

void WriteValueInks(Writer& file, const StrategySettings& settings) {
  // A copy, because VisitValueInks serves reading too and so takes its lists as changeable.
  std::vector<TQor::InkInfo> inks = file.facts.valueInks;
  const auto hasValues = [](const AdvOptItem& item) { return item.UsesValues() && !item.values.empty(); };
  if (!file.facts.isForStorage || inks.empty() || std::ranges::none_of(settings.items, hasValues)) return;
  std::vector<WaitingValue> waiting;
  // Starts after the inks of the press. With four of them and an item with six value inks, the
  // values at 4 and 5 go to the waiting list, each with its ink. The values of an item must reach
  // as far as its value inks.
  for (const AdvOptItem& item : settings.items)
    for (std::size_t i = inks.size(); hasValues(item) && i < item.valueInks.size(); ++i)
      waiting.push_back({item.ink, item.valueInks[i], item.values[i]});
  VisitValueInks(file, inks, waiting);
}

void ReadValueInks(Reader& file, std::vector<AdvOptItem>& items) {
  std::vector<TQor::InkInfo> inks;
  std::vector<WaitingValue> waiting;
  VisitValueInks(file, inks, waiting);
  // Values go by place, so an item with fewer values than inks can't be matched. It gets no value
  // inks, and the loop below then passes over it.
  for (AdvOptItem& item : items)
    if (item.values.size() >= inks.size()) item.valueInks = inks;
  for (const auto& [ofItem, ink, percent] : waiting) {
    // The first item with this ink takes the value. Values whose item is gone are dropped.
    const auto item = std::ranges::find(items, ofItem, &AdvOptItem::ink);
    if (item == items.end() || item->valueInks.empty()) continue;
    // The value goes in right behind those that have an ink, and its ink is added after that, so
    // both lists keep the same places: after four inks the first waiting value lands at 4, the
    // next at 5. Values without an ink move further back.
    item->values.insert(item->values.begin() + std::ssize(item->valueInks), percent);
    item->valueInks.push_back(ink);
  }
}

template <class File, class Settings>
void VisitHostSettings(File& file, Settings& settings) {
  // Both items lie in this topic, though the second has nothing to do with its name.
  file.Topic("put opaque inks last");
  file.Item("value", settings.putOpaqueInksLast);
  file.Item("Give Error On Profile Ignored", settings.errorOnIgnoredProfile);
}

// ---- curves ----

template <class File, class Curves>
void VisitCurves(File& file, const ListItems& items, Curves& curves) {
  // Dot gain and tuning curves have the same shape; only the names of the list items passed in
  // differ.
  file.List(items, curves, [&](auto& topic, auto& entry) {
    topic.Ink({"inkbookname", "inkname", Text::spacedName, Text::name}, entry.ink);
    topic.Item("dgcname", entry.curve, Text::plain);
  });
}

template <class File, class Settings>
void VisitDotGain(File& file, Settings& settings) {
  file.Topic("DGS");
  // A general curve alone is enough to switch this on, and the list then is written with no
  // entries.
  if (file.Begin("use DGS", !settings.defaultDgc.empty() || !settings.inkBasedDgcs.empty())) {
    file.Item("general dgc", settings.defaultDgc, Text::plain);
    VisitCurves(file, {"number of dgcs", "DGS "}, settings.inkBasedDgcs);
  }
  file.Topic("TC");
  if (file.Begin("use TC", !settings.tuningCurves.empty()))
    VisitCurves(file, {"number of tcs", "TC "}, settings.tuningCurves);
}

// ---- output ----

template <class File, class Settings>
void VisitMcInks(File& file, Settings& settings) {
  file.Topic("Inks for MultiChannel");
  file.List({"number of inks for MultiChannel", "EOIMC "}, settings.mcInks, [](auto& topic, auto& ink) {
    topic.Ink({"inkbooknameMC", "inknameMC"}, ink);
    topic.Tell("valueMC", 0);
    if constexpr (File::kReads) {
      // An ink counts only with the value 0 and both of its names. A nonzero value empties it
      // silently, while a missing name at 0 is reported first.
      int value = 0;
      topic.Item("valueMC", value);
      const bool hasNames = !ink.GetBookName().empty() && !ink.GetInkName().empty();
      if (value == 0 && !hasNames)
        error_mess_fl("TColTransf::LoadColTransf : Unable to load the ink for MultiChannel");
      if (value != 0 || !hasNames) ink = {};
    }
  });
  // The entries are only emptied while the list goes over them, and removed once it is done.
  if constexpr (File::kReads) std::erase_if(settings.mcInks, [](const auto& ink) { return ink.IsEmpty(); });
}

// Topics that are there only when they say something.
template <class File, class Settings>
void VisitLimits(File& file, Settings& settings) {
  // The flag for spot colors belongs to the refinement file: without a file name it isn't written
  // either.
  if (File::kReads || !settings.linkRefinement.empty()) {
    file.Topic("DeviceLinkRefinementFile");
    file.Item("value for DeviceLinkRefinementFile", settings.linkRefinement, Text::name);
    file.Topic("DeviceLinkRefinementSpotColors");
    file.Item("value for DeviceLinkRefinementSpotColors", settings.refinesSpotColors);
  }
  if (File::kReads || !settings.pressRefinements.empty()) {
    file.Topic("Press Refinements");
    file.List({"number of press refinements", "PRF "}, settings.pressRefinements,
              [](auto& topic, auto& name) { topic.Item("name", name, Text::name); });
  }
  file.Topic("Maximum Coverage");
  file.Item("value for Maximum Coverage", settings.maxCoverage);
  // Thresholds up to 0.1 are left out, so after reading such a file the threshold is the default
  // of the settings.
  if (File::kReads || settings.maxBackgroundDeltaE > 0.1) {
    file.Topic("Maximum Background Threshold");
    file.Item("value for Maximum Background Threshold", settings.maxBackgroundDeltaE, Decimals{6});
  }
  if (File::kReads || settings.tintBehavior != TQor::UnprofiledInksTintBehavior::OfInk) {
    file.Topic("Unprofiled Ink Tint Behavior");
    file.Item("value for Unprofiled Ink Tint Behavior", settings.tintBehavior);
  }
}

template <class File, class Settings>
void VisitExtraInks(File& file, Settings& settings) {
  file.Topic("Extra output inks");
  if (!file.Begin("use extra output inks", !settings.extraOutputInks.empty())) return;
  file.List({"number of extra output inks", "EOI "}, settings.extraOutputInks, [&](auto& topic, auto& extra) {
    topic.Ink({"inkbookname", "inkname"}, extra.ink);
    topic.Item("CustomValuesIndex", extra.customValue);
    // Looked up anew for each extra ink, because adding an item when reading can move the others
    // in memory.
    const auto item = std::ranges::find(settings.items, extra.ink, &AdvOptItem::ink);
    if constexpr (File::kReads) {
      // Makes the item that WriteItems left out. The history is read in any case, but an item that
      // came from a row of its own wins and the new one is dropped.
      AdvOptItem kept{.ink = extra.ink, .option = ColTransfInkOption::KeepInOutput};
      VisitHistory(topic, kept);
      if (item == settings.items.end()) settings.items.push_back(std::move(kept));
    } else if (item != settings.items.end()) {
      VisitHistory(topic, *item);
    }
  });
}

template <class File, class Settings>
void VisitSubstrate(File& file, Settings& settings) {
  file.Topic("Overrule Substrate Color");
  // The flag is only told. Reading goes by the names: an ink that lacks its book or its name
  // counts as no substrate color.
  file.Tell("use overrule substrate color", !settings.substrate.IsEmpty());
  file.Ink({"inkbookname", "inkname"}, settings.substrate);
  if constexpr (File::kReads)
    if (settings.substrate.GetBookName().empty() || settings.substrate.GetInkName().empty())
      settings.substrate = {};
  if (File::kReads || settings.hasSubstrateOnOwnPress)
    file.Item("on own press", settings.hasSubstrateOnOwnPress);
  file.Topic("Convert Special Inks");
  file.Tell("use convert special inks", 1);
}

// All topics, in the order of the file.
template <class File, class Settings>
void VisitSettings(File& file, Settings& settings) {
  // The order matters for reading beyond the look of the file: the link name comes before the
  // processes, the process policy before that of special inks, and the items before their value
  // inks and the extra inks.
  VisitConversions(file, settings);
  VisitMappings(file, settings);
  VisitModifications(file, settings);
  VisitProcesses(file, settings);
  VisitPressChoices(file, settings.chosen);
  if constexpr (File::kReads)
    ReadBlack(file, settings);
  else
    WriteBlack(file, settings);
  VisitBuilds(file, settings);
  VisitPrintInput(file, settings);
  if constexpr (File::kReads) {
    ReadItems(file, settings.items);
    ReadValueInks(file, settings.items);
  } else {
    WriteItems(file, settings);
    WriteValueInks(file, settings);
  }
  VisitHostSettings(file, settings);
  VisitDotGain(file, settings);
  VisitMcInks(file, settings);
  VisitLimits(file, settings);
  VisitExtraInks(file, settings);
  VisitSubstrate(file, settings);
}

// Every version has written both, if only as empty ones, unless a stored link has them.
bool NamesProcesses(const TopicText& text) {
  const RdbTopic* const processes = text.Find(kProcesses);
  // It is enough that the items exist, even if they are empty. Without them, a link name that
  // isn't empty will do.
  if (processes && processes->Find(kSource) && processes->Find(kDestination)) return true;
  std::string link;
  return str_search_rdb(text, kConversions, kLinkName, link) && !link.empty();
}

// Older strategies may tell a light by its short name, which can have become that of another one.
void KeepLight(const TLibrary& library, StrategySettings& settings) {
  // For a light called "D50" this tries "CIE Illuminant D50". The name changes only if the digest
  // in the file differs from the library's light of the short name and equals that of the long
  // one.
  const std::string standard = "CIE Illuminant " + settings.illuminant;
  const std::string& written = settings.digestOfLight;
  if (!written.empty() && library.GetDigestOfLight(settings.illuminant) != written &&
      library.GetDigestOfLight(standard) == written)
    settings.illuminant = library.GetIlluminant(standard)->GetName();
}

}  // namespace

// Judges the bytes as well as splitting them. The flags only inform: the text is kept even if it
// is damaged, so callers have to look at them.
StrategyFile StrategyFile::Parse(std::string_view bytes) {
  using enum MarkedText::End;
  auto [text, end] = MarkedText::Parse(bytes, kGeneral);
  StrategyFile read{std::move(text)};
  // A line without its end may have lost the rest of a name.
  const std::string_view lines = bytes.substr(0, bytes.find_last_of("\r\n") + 1);
  // Only asked when the end is untold. In "a\nb" the whole lines make up 2 of 3 bytes, so it
  // counts as cut off; without any line break, lines is empty, since npos + 1 gives 0.
  read.isCutOff = end == untold && lines.size() < bytes.size();
  // For a cut off text the processes are looked for in its whole lines only, so that a half item
  // at the end doesn't pass for a complete one.
  read.isDamaged = end == missing ||
                   (end == untold && !NamesProcesses(read.isCutOff ? TopicText::Parse(lines) : read.text));
  return read;
}

// Gives nothing for a file that can't be read or is empty. A damaged one is still returned, with
// its flags set.
std::optional<StrategyFile> StrategyFile::Read(const fs::path& file) {
  // First: a change while it is read then shows later.
  const auto state = GetFileState(file);
  const auto bytes = ReadFile(file);
  if (!bytes || bytes->empty()) return std::nullopt;
  StrategyFile read = Parse(*bytes);
  read.path = file;
  read.state = state;
  return read;
}

ColTransfType StrategyFile::GetType() const { return ReadType(text); }

// The member hides the function of the same name, so without the colons this wouldn't reach it.
int StrategyFile::GetEngineVersion() const { return ::GetEngineVersion(text); }

// Begins with the topic that ReadType and GetEngineVersion look into, then leaves the rest to
// VisitSettings.
void WriteSettings(TopicText& file, const StrategySettings& settings, const StrategyFacts& facts) {
  Writer writer(file, facts);
  writer.Topic(std::string(kGeneral));
  writer.Tell("Version", "1.3");
  // A type that isn't in kTypes is written as "Proof" and so comes back as Classic.
  writer.Tell("Type", SecondOf(kTypes, facts.type, "Proof"));
  writer.Tell("ZelQor", facts.engineVersion);
  VisitSettings(writer, settings);
}

// The type decides the defaults with which the settings start and how some items are read; it
// isn't taken from the text here. KeepLight comes last, as it needs both the light and its digest.
StrategySettings ReadSettings(const TopicText& text, ColTransfType type, const TLibrary& library) {
  StrategySettings settings(type);
  Reader reader(text, type, library);
  VisitSettings(reader, settings);
  KeepLight(library, settings);
  return settings;
}

// Gives an empty string when there is nothing to tell: the library has no digest for the light,
// the file brought none, or the two agree. Settings from ReadSettings have been through KeepLight,
// so a light that was merely renamed isn't reported.
std::string TellOtherLight(const TLibrary& library, const StrategySettings& settings) {
  const std::string own = library.GetDigestOfLight(settings.illuminant);
  if (own.empty() || settings.digestOfLight.empty() || own == settings.digestOfLight) return {};
  return "The library has its own light " + settings.illuminant + ", which is not the same.";
}
