/*
 * Turns the settings of a device link into named text items for its library entry, and makes a
 * link from such items again. The ForEach functions hold item names for both directions:
 * GetLinkItems passes them a lambda that writes, MakeLinkOfItems a Reader, and the overloads of
 * AsText and TakeText convert by the type of the value. Empty texts are not written, so a missing
 * item has to mean the same as an empty one. Items whose meaning depends on others, such as the
 * black map, are read after the processes, the CMYK policy and the ink mask are known.
 */
#include "devicelink/tproc_link_entry.h"

#include <algorithm>
#include <array>
#include <type_traits>

#include "devicelink/black/tgcrblackgenerationveltrapresetfac.h"
#include "devicelink/black/tproc_link_gcr_par.h"
#include "devicelink/link_sources.h"
#include "devicelink/setting_list.h"
#include "devicelink/tproc_link_fac.h"
#include "devicelink/tproc_link_refinement.h"
#include "devicelink/unified/tproc_link_unified.h"
#include "library/rendering_intents.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "platform/text/names.h"
#include "platform/text/numbers.h"
#include "process/tprocfac.h"

using TQor::BlackGeneration;
using TQor::CmykPolicy;
using TQor::RenderingIntent;

namespace {

constexpr const char *kNameOfSetItem = "gcr_name", *kPresetItem = "gcr_preset";

using Items = std::vector<std::pair<std::string, std::string>>;
using Classic = TProcLinkGCRParClassic;
using InkSave = TProcLinkGCRParInkSave;
using Presets = TGcrBlackGenerationVeltraPresetFac;

// ---- values as text ----

template <class T>
concept Whole = std::is_integral_v<T> || std::is_enum_v<T>;
// What has a name that makes an equal one.
template <class T>
concept Named = requires(const T& value) {
  // The name has to lead back to a value, and GetError tells TakeText when a text names none.
  T(value.GetName()).GetError();
};

std::string AsText(const std::string& value) { return value; }
// Flags become "0" or "1" and enumerators their number, so renumbering an enumeration changes what
// existing entries mean.
std::string AsText(Whole auto value) { return std::to_string(static_cast<int>(value)); }
std::string AsText(const Named auto& value) { return value.GetName(); }

std::string AsText(double value) { return FormatAtLeast(value, 3, 5); }

template <std::size_t N>
std::string AsText(const std::array<double, N>& values) {
  std::string text;
  for (const double value : values) text += (text.empty() ? "" : " ") + AsText(value);
  return text;
}

std::string AsText(const std::vector<bool>& mask) {
  std::string text;
  for (const bool isSelected : mask) text += isSelected ? '+' : '-';
  return text;
}

// "0.2 0.5;;1 0 0": a list for each ink.
std::string AsText(const std::vector<std::vector<double>>& lists) {
  // A semicolon ends each list, also the last and the empty ones, so the number of inks survives:
  // three lists with an empty one in the middle give three semicolons.
  std::string text;
  for (const auto& list : lists) text += str_itemstr_from_double(list) + ";";
  return text;
}

void TakeText(std::string_view text, std::string& value) { value = text; }

// Text without a number leaves the value alone. The number is cast without a check of its range,
// so an enumeration can receive one that has no enumerator.
template <Whole T>
void TakeText(std::string_view text, T& value) {
  if (const auto number = ScanNumber<int>(text)) value = static_cast<T>(*number);
}

// The value is replaced only when the name is known; otherwise it keeps what it had.
template <Named T>
void TakeText(std::string_view text, T& value) {
  if (T named(text); !named.GetError()) value = named;
}

void TakeText(std::string_view text, double& value) { value = ScanNumber<double>(text).value_or(value); }

// ScanNumber moves the view past what it has read, so each turn takes the next number. Unlike a
// single number, a missing one becomes 0 here: "0.5 1" read into three values gives 0.5, 1 and 0.
template <std::size_t N>
void TakeText(std::string_view text, std::array<double, N>& values) {
  for (double& value : values) value = ScanNumber<double>(text).value_or(0);
}

// Replaces the whole mask, whose length becomes that of the text: "+-+" selects the first and
// third of three inks. Any character but a plus counts as not selected.
void TakeText(std::string_view text, std::vector<bool>& mask) {
  mask.clear();
  for (const char c : text) mask.push_back(c == '+');
}

// Only what a semicolon ends becomes a list, and text after the last one is ignored. "0.2 0.5;;1;"
// gives three lists with two, no and one value. A list ends early at the first thing that is no
// number.
void TakeText(std::string_view text, std::vector<std::vector<double>>& lists) {
  lists.clear();
  for (std::size_t end; (end = text.find(';')) != text.npos; text.remove_prefix(end + 1)) {
    std::string_view list = text.substr(0, end);
    auto& values = lists.emplace_back();
    while (const auto value = ScanNumber<double>(list)) values.push_back(*value);
  }
}

// ---- items that hold a value as it is, beside the settings ----

template <class Par, class Visit>
void ForEachPlainItem(Par& par, Visit&& visit) {
  // An item added to this list is both written and read, provided that its type has an AsText and
  // a TakeText.
  visit("date", par.date);
  visit("ucpl", par.ucpl);

  // Older programs neither write nor read these.
  visit("user defined", par.isUserDefined);
  visit("observer", par.observer);
  visit("geometry", par.geometry);
  visit("source no ink", par.encoding.inNoInk);
  visit("source solid", par.encoding.inSolid);
  visit("destination no ink", par.encoding.outNoInk);
  visit("destination solid", par.encoding.outSolid);
}

template <class Values, class Visit>
void ForEachClassicValue(Values& values, Visit&& visit) {
  visit("gcr_str", values.strength);
  visit("gcr_start", values.start);
  visit("gcr_max_k", values.maxK);
  visit("ucr_sel", values.ucrSelection);
  visit("gcr_keep", values.keep);
  visit("gcr_break", values.breaks);
  visit("gcr_end_cmy", values.endCMY);
}

// The start and the maximum of black share their item names with the classic values. What tells
// the two kinds apart in an entry is gcr_mode, which only this list has.
template <class Values, class Visit>
void ForEachInkSavingValue(Values& values, Visit&& visit) {
  visit("gcr_start", values.start);
  visit("gcr_max_k", values.maxK);
  visit("gcr_mode", values.mode);
  visit("gcr_tac", values.tac);
  visit("gcr_range", values.range);
}

// ---- the others ----

// Neither listed in a file, now or before, nor one that every library has.
bool IsPassing(const TProc& proc) { return !proc.GetHeader().isInDatabase && !proc.IsPseudoProc(); }

// Whether the destination has further inks, which are used where cyan, magenta, yellow and black don't
// suffice.
bool UsesFurtherInks(const TProcLinkPar& par) {
  return par.destination->IsMCProc() && par.cmykPolicy != CmykPolicy::Always &&
         !par.destination->InkMaskSelectsFirstFourOnly(par.inkMask);
}

// What the policy tells about it where it has a meaning, also in older entries.
bool TellsFirstFour(const TProcLinkPar& par) {
  return par.destination->IsMCProc() && par.cmykPolicy == CmykPolicy::Always;
}

// Reads the items of one topic. A missing item leaves the value.
struct Reader {
  // Held by reference, so the topic must outlive the reader.
  const RdbTopic& topic;

  template <class T>
  void operator()(std::string_view item, T& value) const {
    if (const std::string* const text = topic.Find(item)) TakeText(*text, value);
  }
  // The type of `otherwise` decides how the text is read: with 0 it is taken as an int, with false
  // as a flag. A text without a number also gives `otherwise` for these.
  template <class T>
  T Get(std::string_view item, T otherwise) const {
    operator()(item, otherwise);
    return otherwise;
  }
  std::string GetDecoded(std::string_view item) const {
    return TQor_DecodeIllegalCharacters(Get(item, std::string()));
  }
};

// Understands the items that GetLinkItems writes from the black map. With further inks, bgmc 0 or
// missing means Maximum. Else a kmap other than 0, or a nobm other than 1, makes kmap the number
// of the enumerator. What remains is told apart by singlecolorblack: kmap 0, nobm 1 and
// singlecolorblack 1 give SamePure. UsesFurtherInks needs the destination, the policy and the ink
// mask, so these must be in `par` before.
BlackGeneration ReadBlackMap(const Reader& read, const TProcLinkPar& par) {
  if (read.Get("bgmc", 0) == 0 && UsesFurtherInks(par)) return BlackGeneration::Maximum;
  if (const int map = read.Get("kmap", 0); map != 0 || read.Get("nobm", 1) != 1)
    return static_cast<BlackGeneration>(map);
  return read.Get("singlecolorblack", 0) == 1 ? BlackGeneration::SamePure : BlackGeneration::SameAmount;
}

RenderingIntent ReadIntent(const Reader& read) {
  const auto intent = read.Get("cmatch", RenderingIntent{0});
  return intent == RenderingIntent::None ? RenderingIntent::Absolute : NormalizeRenderingIntent(intent);
}

// Null, with a message, when the library lacks a preset of which the entry tells the name alone.
std::shared_ptr<const TProcLinkGCRPar> ReadGCRPar(const Reader& read, const TLibrary& library) {
  // gcr_start stands for the whole set of values, as both kinds with values write it.
  const bool hasValues = read.topic.Find("gcr_start");
  // singlecolorblack also describes the black map, so it stands in for the missing
  // gcr_single_color_black only where the entry has values of its own.
  const GCRFlags flags{.smoothBlack = read.Get("usesmoothblack", false),
                       .singleColorBlack = read.Get("gcr_single_color_black",
                                                    hasValues && read.Get("singlecolorblack", false))};
  const std::string name = read.GetDecoded(kNameOfSetItem);
  // Without values, a name or the text of a preset sends the search to the library's presets, and
  // the result may be null. With neither, or without a factory of presets, the default with these
  // flags is used.
  if (!hasValues) {
    const std::string ofPreset = read.Get(kPresetItem, std::string());
    const auto presets = name.empty() && ofPreset.empty() ? nullptr : library.GetBlackGenerationPresetFac();
    return presets ? presets->FindForLink(name, ofPreset, Presets::Link::fromHere)
                   : TProcLinkGCRPar::NewDefault(flags);
  }
  // A missing mode reads as -1 and leads to the classic kind, while 0 is already a mode of ink
  // saving.
  if (read.Get("gcr_mode", -1) >= 0) {
    InkSave::Values values;
    ForEachInkSavingValue(values, read);
    return std::make_shared<InkSave>(name, values, flags.singleColorBlack);
  }
  Classic::Values values;
  ForEachClassicValue(values, read);
  return std::make_shared<Classic>(name, values, flags);
}

}  // namespace

const std::string& StoredName(const TProc& proc) {
  return IsPassing(proc) ? proc.GetFileName() : proc.GetName();
}

// Keeps the spelling that the entry had as long as it differs from the process's name in letter
// case alone: "PRESS A" stays for a process called "Press A". The result may refer to `spelling`,
// so don't pass a temporary and keep the result.
const std::string& StoredName(const TProc& proc, const std::string& spelling) {
  const std::string& name = StoredName(proc);
  return EqualsCi(name, spelling) ? spelling : name;
}

// Tries the lookup that reading an entry will do, by the stored name. Finding something is not
// enough: it must not be a passing process, which later libraries need not have, and a part
// process is refused even when its name is found.
bool CanBeFoundAgain(const TProc& proc) {
  const auto processes = proc.GetLibrary()->GetProcFac();
  const auto found = processes ? processes->FindProc(StoredName(proc)) : nullptr;
  return found && !IsPassing(*found) && !proc.IsPartProc();
}

void TellLack(std::string_view link, std::string_view thing, std::string_view name) {
  std::string text = "The device link ";
  // Links whose name begins with kUnnamed are mentioned without it. Others give: The device link
  // "A" needs the process "B", which the library lacks.
  if (!link.starts_with(TProcLinkFac::kUnnamed)) text.append("\"").append(link).append("\" ");
  text.append("needs the ").append(thing).append(" \"").append(name);
  error_mess_fl(text + "\", which the library lacks.");
}

Items GetLinkItems(const TProcLink& link) {
  // A copy, since the next statement changes a flag for the entry alone and the link must keep its
  // own.
  TProcLinkPar par = link.GetProcLinkPar();
  // On a background, a process has the name of the one on its own paper. Only this table is of the former.
  par.isUserDefined |= IsPassing(*par.source) || IsPassing(*par.destination);

  Items items;
  const auto add = [&](std::string_view item, const auto& value) {
    // Leaving out an empty text makes the reader fall back to its starting value.
    if (std::string text = AsText(value); !text.empty()) items.emplace_back(item, std::move(text));
  };
  const auto isBlackMap = [&](auto... maps) { return ((par.blackMap == maps) || ...); };
  add("src_process", EncodeProcessName(StoredName(*par.source, par.sourceSpelling)));
  add("dst_process", EncodeProcessName(StoredName(*par.destination, par.destinationSpelling)));
  // ReadBlackMap takes these four apart again, so both must change together. SamePure, for
  // example, gives kmap 0, nobm 1 and singlecolorblack 1.
  add("kmap", isBlackMap(BlackGeneration::Black));
  add("nobm", isBlackMap(BlackGeneration::SameAmount, BlackGeneration::SamePure));
  add("singlecolorblack", isBlackMap(BlackGeneration::SamePure));
  add("bgmc", UsesFurtherInks(par) && !isBlackMap(BlackGeneration::Maximum));
  add("illum", par.illuminant->GetName());
  add("clean primaries", par.cleanColors.PrimariesToString());
  add("clean secondaries", par.cleanColors.SecondariesToString());
  // Strings are encoded here and decoded in the matching loop of MakeLinkOfItems; other types go
  // as AsText gives them.
  ForEachSetting([&](std::string_view item, auto, auto get) {
    if constexpr (std::is_same_v<decltype(get(par)), std::string&>)
      add(item, TQor_EncodeIllegalCharacters(get(par)));
    else
      add(item, get(par));
  });
  ForEachPlainItem(par, add);
  // These come from the defaults of OldBlackSettings and not from the link, so they are the same
  // in each entry.
  constexpr OldBlackSettings kOldBlack;
  add("udl_kend", kOldBlack.end);
  add("uld_kstart", kOldBlack.start);
  add("udl_maxk", kOldBlack.isMaximum);
  add("udl_multichannel", kOldBlack.extraInkTransition);
  // Written only where it differs from what the policy implies, which is the reader's fallback.
  // With a multicolour destination and the policy Always, true writes nothing and false writes
  // "0".
  if (par.firstFourOnly != TellsFirstFour(par)) add("first four inks", par.firstFourOnly);

  add("usesmoothblack", par.gcr->GetUseSmoothBlack());
  add("gcr_single_color_black", par.gcr->GetSingleColorBlack());
  add(kNameOfSetItem, TQor_EncodeIllegalCharacters(par.gcr->GetName()));
  if (const auto* const classic = dynamic_cast<const Classic*>(par.gcr.get()))
    ForEachClassicValue(classic->GetValues(), add);
  if (const auto* const inkSave = dynamic_cast<const InkSave*>(par.gcr.get()))
    ForEachInkSavingValue(inkSave->GetValues(), add);
  // The text of the values lets ReadGCRPar and KeepPreset look for the preset by more than its
  // name.
  if (par.gcr->GetKind() == TProcLinkGCRPar::Kind::Preset) add(kPresetItem, par.gcr->GetValuesText());
  add("inks", NameInksOf(par));
  add("digest", link.GetStored().file);
  add("sources", link.GetStored().sources);
  add("engine", link.GetStored().engine);
  return items;
}

// Where the preset found for the entry's name and values has no name itself, the name is removed,
// and ReadGCRPar then searches by the values alone. A topic without gcr_preset, or whose preset is
// not found, stays as it is.
void KeepPreset(const TLibrary& library, RdbTopic& topic) {
  const Reader read{topic};
  const std::string values = read.Get(kPresetItem, std::string());
  const auto presets = values.empty() ? nullptr : library.GetBlackGenerationPresetFac();
  const auto set =
      presets ? presets->FindForLink(read.GetDecoded(kNameOfSetItem), values, Presets::Link::fromElsewhere)
              : nullptr;
  if (set && set->GetName().empty()) topic.Remove(kNameOfSetItem);
}

std::shared_ptr<TProcLink> MakeLinkOfItems(const TLibrary& library, std::string_view product,
                                           ProcLink::FileType type, const RdbTopic& topic) {
  const Reader read{topic};
  const auto processes = library.GetProcFac();
  const auto find = [&](std::string_view item) {
    return TProcFac::AddProcReference(processes->FindProc(read.GetDecoded(item)));
  };
  TProcLinkPar par{.product = std::string(product),
                   .name = TQor_DecodeIllegalCharacters(topic.name),
                   .date = {},
                   .source = find("src_process"),
                   .destination = find("dst_process"),
                   .sourceSpelling = read.GetDecoded("src_process"),
                   .destinationSpelling = read.GetDecoded("dst_process"),
                   .encoding = {},
                   .illuminant = library.GetIlluminant(read.Get("illum", std::string("CIE Illuminant D50"))),
                   .observer = *library.GetDefaultObserver(),
                   .geometry = *library.GetDefaultGeometry(),
                   .gcr = ReadGCRPar(read, library),
                   .resolution = TQor::Resolution{2},
                   .unified = type == ProcLink::FileType::Unified};
  // Reports the first thing that is lacking and gives the null to return. The checks stand before
  // all that follows because the code below uses the destination without asking.
  const auto lacks = [&](std::string_view thing, const std::string& name) {
    TellLack(par.name, thing, name);
    return nullptr;
  };
  if (!par.source) return lacks("process", par.sourceSpelling);
  if (!par.destination) return lacks("process", par.destinationSpelling);
  if (!par.gcr) return lacks("preset of black generation", read.GetDecoded(kNameOfSetItem));
  if (!par.illuminant) return lacks("light", read.Get("illum", std::string()));
  par.cleanColors.PrimariesFromString(read.Get("clean primaries", std::string()));
  par.cleanColors.SecondariesFromString(read.Get("clean secondaries", std::string()));
  // An entry without this item has the mode read from the link's file. When that gives nothing,
  // the starting value stays, and a missing file is not reported.
  if (par.unified && !topic.Find("unified mode")) {
    const auto file = library.SearchFile(product, par.name, TProcLink::GetFileExtension(type),
                                         FileName::encoded, ReportMissing::no);
    par.unifiedMode = TProcLinkUnified::ReadMode(file.path).value_or(par.unifiedMode);
  }
  // A missing string item becomes an empty string, whatever `par` had, while the other types keep
  // their starting value.
  ForEachSetting([&](std::string_view item, auto, auto get) {
    if constexpr (std::is_same_v<decltype(get(par)), std::string&>)
      get(par) = read.GetDecoded(item);
    else
      read(item, get(par));
  });
  ForEachPlainItem(par, read);
  // Comes after the loops, so that the normalized intent is the one that holds.
  par.intent = ReadIntent(read);
  par.refinementDigest = DigestOfRefinement(library, par.refinement);
  // Without a multicolour destination the policy and the tolerance are fixed, whatever the entry
  // tells. With one, a missing or negative policy means Off.
  if (!par.destination->IsMCProc()) {
    par.cmykPolicy = CmykPolicy::Always;
    par.tolerance = 0;
  } else if (read.Get("CMYK Policy", -1) < 0) {
    par.cmykPolicy = CmykPolicy::Off;
  }
  // Has to follow the lines that settle the policy, since the fallback is derived from it.
  par.firstFourOnly = read.Get("first four inks", TellsFirstFour(par));
  FollowInks(par, read.Get("inks", std::string()));
  // The older items count only when the entry has no "black map". This comes last because
  // UsesFurtherInks looks at the policy and the ink mask.
  if (!topic.Find("black map")) par.blackMap = ReadBlackMap(read, par);
  auto link = MakeLinkOfKind(std::move(par));
  const auto get = [&](std::string_view item) { return read.Get(item, std::string()); };
  // The digests belong to the link and not to its settings, so they are set once it exists.
  // Missing items give empty digests.
  link->SetStored({.file = get("digest"), .sources = get("sources"), .engine = get("engine")});
  return link;
}
