/*
 * Writes a device link as text in brackets and builds it again from that text. Settings are
 * flattened into StoredSettings, and ForEachField walks its fields for WriteSettings and
 * ReadSettings alike, so both know the same keys; the Write and Read overloads give each type its
 * form. ForBinaryStream puts the tables behind the settings, for storage or for a hash, and
 * GetContentHash keeps the digest of the latter. FromBinaryStream needs the settings first, as
 * they decide which kind of link reads the rest, and then finds out whether the stored tables
 * still fit their sources.
 */
#include <array>
#include <concepts>
#include <istream>
#include <ostream>
#include <sstream>

#include "devicelink/black/tgcrblackgenerationveltrapresetfac.h"
#include "devicelink/black/tproc_link_gcr_par.h"
#include "devicelink/link_sources.h"
#include "devicelink/setting_list.h"
#include "devicelink/tproc_link.h"
#include "devicelink/tproc_link_entry.h"
#include "devicelink/tproc_link_fac.h"
#include "devicelink/tproc_link_refinement.h"
#include "library/tlibrary.h"
#include "platform/streams/field_stream.h"
#include "platform/text/digests.h"
#include "platform/text/messages.h"
#include "platform/text/names.h"
#include "process/tprocfac.h"

// A device link as a stream: a block with its settings, which are a block themselves, and its tables in the
// form of its file:
//
//     [proclink [file_type 1  @ENDPROCLINKFIELD name 5 proof @ENDPROCLINKFIELD ... ] @END... classicpl ... ]
//
// Behind the tables it tells their digest, that of what they were made from, and the inks that they are for.

namespace {

using Classic = TProcLinkGCRParClassic;
using InkSave = TProcLinkGCRParInkSave;
using Kind = TProcLinkGCRPar::Kind;

constexpr std::string_view kSettings = "proclink", kDigest = "digest", kSources = "sources", kInks = "inks",
                           kEndOfSetting = "@ENDPROCLINKFIELD";

// ---- the forms of values ----

template <class T>
concept Whole = std::integral<T> || std::is_enum_v<T>;

// A name, which may hold anything.
struct Encoded {
  // A reference, so that the same field list can write the name and read into it. It must not
  // outlive the text that it refers to.
  std::string& text;
};

void Write(std::ostream& out, const std::string& text) { WriteString(out, text); }
void Write(std::ostream& out, Encoded name) { WriteString(out, TQor_EncodeIllegalCharacters(name.text)); }
// Takes bools and enums as well, all as an int. The numbers behind the enums are thus part of the
// format: renumbering one changes what stored links mean.
void Write(std::ostream& out, Whole auto value) { WriteInt(out, static_cast<int>(value)); }
void Write(std::ostream& out, double value) { WriteDouble(out, value); }
template <std::size_t N>
void Write(std::ostream& out, const std::array<double, N>& values) {
  for (const double value : values) WriteDouble(out, value);
}
void Write(std::ostream& out, const std::vector<bool>& mask) {
  WriteInt(out, static_cast<std::int64_t>(mask.size()));
  for (const bool isSelected : mask) WriteInt(out, isSelected);
}
void Write(std::ostream& out, const std::vector<std::vector<double>>& lists) {
  WriteInt(out, static_cast<std::int64_t>(lists.size()));
  for (const auto& list : lists) {
    WriteInt(out, static_cast<std::int64_t>(list.size()));
    for (const double value : list) WriteDouble(out, value);
  }
}

void Read(std::istream& in, std::string& text) {
  // A text that is missing or empty leaves the default in place, such as the name of the usual
  // light. An encoded name is replaced in any case.
  if (std::string read; ReadString(in, read) && !read.empty()) text = std::move(read);
}
void Read(std::istream& in, Encoded name) {
  std::string read;
  ReadString(in, read);
  name.text = TQor_DecodeIllegalCharacters(read);
}
template <Whole T>
void Read(std::istream& in, T& value) {
  if (int read = 0; ReadInt(in, read)) value = static_cast<T>(read);
}
void Read(std::istream& in, double& value) { ReadDouble(in, value); }
template <std::size_t N>
void Read(std::istream& in, std::array<double, N>& values) {
  for (double& value : values) ReadDouble(in, value);
}
void Read(std::istream& in, std::vector<bool>& mask) {
  int count = 0;
  ReadCount(in, kMostInks, count);
  mask.resize(count);
  for (int ink = 0, isSelected = 0; ink < count; ++ink) mask[ink] = ReadInt(in, isSelected) && isSelected;
}
void Read(std::istream& in, std::vector<std::vector<double>>& lists) {
  int count = 0;
  ReadCount(in, kMostInks, count);
  lists.resize(count);
  for (auto& list : lists) {
    ReadCount(in, kMostInks, count);
    list.resize(count);
    for (double& value : list) ReadDouble(in, value);
  }
}

// ---- the settings ----

// Of links whose stream tells none.
constexpr TQor::Resolution kUsualResolution{2};

// As a stream holds them. The values are those of streams that lack some.
struct StoredSettings {
  // While a stream is read, par.gcr stays empty: its parts arrive one by one in the fields below,
  // and MakeGCRPar joins them at the end.
  TProcLinkPar par;
  ProcLink::FileType fileType{};
  std::string source{}, destination{}, light = "CIE Illuminant D50", primaries{}, secondaries{};

  OldBlackSettings oldBlack{};
  std::string gcrName{};
  Kind gcrKind = Kind::None;
  GCRFlags gcrFlags{};
  Classic::Values classic{};
  InkSave::Values inkSave{.range = 0};
  std::string preset{};
};

// The one list for writing and reading, in the order that enters the digest of every link. Fields without a
// meaning for the link are not written.
template <class Visit>
void ForEachField(StoredSettings& link, const Visit& visit) {
  // The last argument of visit tells whether the field is written; the reader ignores it and
  // accepts each key that is listed. A new field should be left out at its default, as the
  // resolution is, or the hashes of links that don't use it change too.
  TProcLinkPar& par = link.par;
  const bool hasCleanColors = !par.cleanColors.IsEmpty(), isClassic = link.gcrKind == Kind::Classic,
             savesInk = link.gcrKind == Kind::InkSaving;
  // There is no destination yet while it is read.
  const bool hasPolicy = par.destination && par.destination->IsMCProc();
  visit("file_type", link.fileType, true);
  visit("name", Encoded{par.name}, true);
  visit("date", par.date, true);
  visit("src_proc_name", Encoded{link.source}, true);
  visit("dst_proc_name", Encoded{link.destination}, true);
  ForEachSetting([&](auto, std::string_view field, auto get) {
    auto& value = get(par);
    using Value = std::remove_reference_t<decltype(value)>;
    // Without a field name the setting is not part of the stream. For the others the type picks
    // the form: texts are encoded as names, and an empty mask is left out.
    if (field.empty()) return;
    if constexpr (std::is_same_v<Value, std::string>)
      visit(field, Encoded{value}, true);
    else if constexpr (std::is_same_v<Value, std::vector<bool>>)
      visit(field, value, !value.empty());
    else
      visit(field, value, true);
  });
  visit("clean_colors_primaries", link.primaries, hasCleanColors);
  visit("clean_colors_secondaries", link.secondaries, hasCleanColors);
  visit("udl_reseparation_kend", link.oldBlack.end, true);
  visit("udl_reseparation_kstart", link.oldBlack.start, true);
  visit("udl_reseparation_maxk", link.oldBlack.isMaximum, true);
  visit("udl_reseparation_mc", link.oldBlack.extraInkTransition, true);
  visit("unified", par.unified, true);
  visit("ucpl", par.ucpl, true);
  visit("illuminant", link.light, true);
  // Older programs neither write nor read these.
  visit("user_defined", par.isUserDefined, par.isUserDefined);
  visit("first_four_inks", par.firstFourOnly, par.firstFourOnly && !hasPolicy);
  visit("unified_mode", par.unifiedMode, par.unified);
  visit("solids", par.solids, !par.solids.empty());
  visit("resolution", par.resolution, par.resolution != kUsualResolution);

  visit("gcr_name", Encoded{link.gcrName}, true);
  visit("gcr_type", link.gcrKind, true);
  visit("gcr_use_smooth_black", link.gcrFlags.smoothBlack, true);
  visit("gcr_single_color_black", link.gcrFlags.singleColorBlack, true);
  visit("gcr_str", link.classic.strength, isClassic);
  visit("gcr_mode", link.inkSave.mode, savesInk);
  visit("gcr_tac", link.inkSave.tac, savesInk);
  // Both kinds share this key and the next, and both go through link.classic: WriteSettings copies
  // the ink-saving values there, and MakeGCRPar takes them back.
  visit("gcr_start", link.classic.start, isClassic || savesInk);
  visit("gcr_maxk", link.classic.maxK, isClassic || savesInk);
  visit("gcr_ucr_sel", link.classic.ucrSelection, isClassic);
  visit("gcr_keep", link.classic.keep, isClassic);
  visit("gcr_break", link.classic.breaks, isClassic);
  visit("gcr_end_cmy", link.classic.endCMY, isClassic);
  visit("gcr_range", link.inkSave.range, savesInk);
  visit("gcr_preset", link.preset, !link.preset.empty());  // older programs know its name alone
}

void WriteSettings(std::ostream& out, const TProcLinkPar& par, ProcLink::FileType fileType) {
  StoredSettings link{.par = par,
                      .fileType = fileType,
                      .source = StoredName(*par.source, par.sourceSpelling),
                      .destination = StoredName(*par.destination, par.destinationSpelling),
                      .light = par.illuminant->GetName(),
                      .primaries = par.cleanColors.PrimariesToString(),
                      .secondaries = par.cleanColors.SecondariesToString(),
                      .gcrName = par.gcr->GetName(),
                      .gcrKind = par.gcr->GetKind(),
                      .gcrFlags = {.smoothBlack = par.gcr->GetUseSmoothBlack(),
                                   .singleColorBlack = par.gcr->GetSingleColorBlack()}};
  if (const auto* const classic = dynamic_cast<const Classic*>(par.gcr.get()))
    link.classic = classic->GetValues();
  if (const auto* const inkSave = dynamic_cast<const InkSave*>(par.gcr.get())) {
    link.inkSave = inkSave->GetValues();
    link.classic.start = link.inkSave.start;
    link.classic.maxK = link.inkSave.maxK;
  }

  if (link.gcrKind == Kind::Preset) link.preset = par.gcr->GetValuesText();

  out << OpenBracket;
  ForEachField(link, [&](std::string_view key, const auto& value, bool isWritten) {
    if (!isWritten) return;
    WriteWord(out, key);
    Write(out, value);
    out << ' ' << kEndOfSetting << ' ';
  });
  out << CloseBracket;
}

// Null when FindForLink has nothing for a preset, which ReadSettings answers with the default.
// Kind None, and a preset in a library that has no preset factory, get the default at once.
std::shared_ptr<const TProcLinkGCRPar> MakeGCRPar(const StoredSettings& link, const TLibrary& library) {
  if (link.gcrKind == Kind::Classic)
    return std::make_shared<Classic>(link.gcrName, link.classic, link.gcrFlags);
  if (const auto presets = library.GetBlackGenerationPresetFac(); presets && link.gcrKind == Kind::Preset)
    return presets->FindForLink(link.gcrName, link.preset,
                                TGcrBlackGenerationVeltraPresetFac::Link::fromElsewhere);
  if (link.gcrKind != Kind::InkSaving) return TProcLinkGCRPar::NewDefault(link.gcrFlags);
  InkSave::Values values = link.inkSave;
  values.start = link.classic.start;
  values.maxK = link.classic.maxK;
  return std::make_shared<InkSave>(link.gcrName, values, link.gcrFlags.singleColorBlack);
}

// Nothing for a stream that ends too early, and when the library lacks a process or the light.
std::optional<TProcLinkPar> ReadSettings(std::istream& in, const TLibrary& library,
                                         const TProcLink::Names& names) {
  StoredSettings link{.par = {.product = names.product,
                              .name = {},
                              .date = {},
                              .source = {},
                              .destination = {},
                              .encoding = {},
                              .observer = *library.GetDefaultObserver(),
                              .geometry = *library.GetDefaultGeometry(),
                              .gcr = {},
                              .resolution = kUsualResolution,
                              .cmykPolicy = TQor::CmykPolicy::Off}};
  in >> OpenBracket;
  // Each key that comes in is looked up by a walk through the whole list, so fields may come in
  // another order than they are written. One that comes twice is read over the first.
  const BlockEnd end = ReadFields(in, kEndOfSetting, [&](const std::string& key) {
    auto answer = FieldAnswer::unknown;
    ForEachField(link, [&](std::string_view known, auto&& value, bool) {
      if (key != known) return;
      Read(in, value);
      answer = FieldAnswer::read;
    });
    return answer;
  });
  if (end != BlockEnd::closed) return std::nullopt;

  TProcLinkPar& par = link.par;
  // A name from the caller goes before the stored one, which is still kept as the spelling.
  const auto find = [&](const std::string& replacement, const std::string& stored) {
    return library.GetProcFac()->MakeProc(replacement.empty() ? stored : replacement);
  };
  if (!names.name.empty()) par.name = names.name;
  par.source = find(names.source, link.source);
  par.destination = find(names.destination, link.destination);
  par.sourceSpelling = link.source;
  par.destinationSpelling = link.destination;
  par.illuminant = library.GetIlluminant(link.light);
  if (!par.illuminant) TellLack(par.name, "light", link.light);
  if (!par.source || !par.destination || !par.illuminant) return std::nullopt;
  // Made from what the library holds now, not read from the stream. It is part of the digest of
  // sources that FromBinaryStream compares, which is how a refinement that has changed since is
  // noticed.
  par.refinementDigest = DigestOfRefinement(library, par.refinement);
  // Without IsMCProc the stored policy and tolerance don't count and are replaced by fixed ones.
  // With it, firstFourOnly has to be worked out here, as the stream leaves it out.
  if (!par.destination->IsMCProc()) {
    par.cmykPolicy = TQor::CmykPolicy::Always;
    par.tolerance = 0;
  } else {
    par.firstFourOnly = par.cmykPolicy == TQor::CmykPolicy::Always && par.destination->KnowsCmykAlone();
  }
  par.gcr = MakeGCRPar(link, library);
  // A lost preset does not make the link fail: a message tells of it, and the link goes on with
  // the default and the stored flags.
  if (!par.gcr) {
    error_mess_fl("The device link " + par.name + " has lost its preset of black generation " + link.gcrName +
                  ": single colours are converted without");
    par.gcr = TProcLinkGCRPar::NewDefault(link.gcrFlags);
  }
  par.cleanColors.PrimariesFromString(link.primaries);
  par.cleanColors.SecondariesFromString(link.secondaries);
  return std::move(par);
}

// Without what a link is called, and what somebody notes about it. Records hold digests that don't know the
// resolution.
TProcLinkPar ContentOf(TProcLinkPar par) {
  // Works on a copy, so the link keeps its own settings. With the usual resolution and
  // isUserDefined false, ForEachField leaves both fields out, and the digest is the same as for a
  // link that never had them.
  par.name.clear();
  par.date.clear();
  par.ucpl = 0;
  par.isUserDefined = false;
  par.resolution = kUsualResolution;
  return par;
}

}  // namespace

bool TProcLink::ForBinaryStream(std::ostream& out, StreamFor purpose) {
  const auto writeSettings = [&] {
    WriteSettings(out, purpose == StreamFor::Hash ? ContentOf(GetProcLinkPar()) : GetProcLinkPar(),
                  GetFileType());
  };
  const Section section = GetSection();
  // A link without a section for tables is its settings block alone, with no outer block around
  // it.
  if (section.key.empty()) {
    writeSettings();
    return out.good();
  }
  // Fetched before the first bracket goes out, so a link whose tables can't be had leaves the
  // stream untouched.
  const auto tables = GetTableBytes(purpose);
  if (!tables) return false;

  const auto endField = [&] { out << ' ' << section.endMarker << ' '; };
  out << OpenBracket;
  WriteWord(out, kSettings);
  writeSettings();
  endField();
  WriteWord(out, section.key);
  out << *tables;
  endField();
  WriteWord(out, kDigest);
  out << MD5String(*tables);
  endField();
  // Kept out of the hash, which thus covers the settings and tables alone.
  if (purpose == StreamFor::Storage) {
    WriteWord(out, kSources);
    out << DigestOfSources(GetProcLinkPar());
    endField();
    WriteWord(out, kInks);
    out << NameInksOf(GetProcLinkPar());
    endField();
  }
  out << CloseBracket;
  return out.good();
}

std::string TProcLink::GetSettingsText() const {
  const TProcLinkPar& par = GetProcLinkPar();
  TProcLinkPar content = ContentOf(par);
  content.resolution = par.resolution;
  content.source = par.destination;  // the name of one that a job has made for itself tells nothing
  std::ostringstream text;
  WriteSettings(text, content, GetFileType());
  // The settings block lacks these three: on reading, the product comes from the caller, and
  // observer and geometry are the library's defaults. Here they have to tell links apart.
  text << par.product << par.observer.GetName() << par.geometry.GetName();
  return std::move(text).str();
}

std::optional<std::string> TProcLink::GetTableBytes(StreamFor purpose) {
  const auto made = MakeTables(Tables::storedOrNew);
  std::ostringstream tables;
  if (!made || !made->Complete() || !WriteTables(tables, *made, purpose) || !tables) return std::nullopt;
  return std::move(tables).str();
}

std::shared_ptr<TProcLink> TProcLink::FromBinaryStream(std::istream& in, const TLibrary& library,
                                                       const Names& names) {
  const auto loading = library.LockLoading();
  std::shared_ptr<TProcLink> link;
  std::optional<std::string> tables;
  std::string sources, inks;
  in >> OpenBracket;
  // Each kind of link has a marker of its own, which is known only behind the settings.
  const BlockEnd end = ReadFields(in, {}, [&](const std::string& key) {
    if (key == kSettings) {
      if (auto par = ReadSettings(in, library, names)) link = MakeLinkOfKind(std::move(*par));
    }
    // The settings have to come first and be readable; with any other key before them the reading
    // ends.
    if (!link) return FieldAnswer::stop;
    const Section section = link->GetSection();
    std::string value;
    // The blank belongs to the marker, as endField writes one before it. Left in the value, it
    // would make the digest of the tables differ.
    if (!ReadCharUpTo(in, " " + std::string(section.endMarker), value)) return FieldAnswer::stop;
    // The digest is checked as soon as it comes, and refused when no tables came before it.
    // Streams that lack digest, sources or inks are still accepted.
    if (key == section.key)
      tables = std::move(value);
    else if (key == kDigest && (!tables || value != MD5String(*tables)))
      return FieldAnswer::stop;
    else if (key == kSources)
      sources = std::move(value);
    else if (key == kInks)
      inks = std::move(value);
    return FieldAnswer::taken;
  });
  if (end == BlockEnd::closed && link && tables) {
    // The first link served to find the section of the tables. Its settings are now brought to the
    // present inks in a copy, from which the final link is made.
    TProcLinkPar par = link->GetProcLinkPar();
    FollowInks(par, inks);
    link = MakeLinkOfKind(std::move(par));
    // Those of other sources are made anew on first use.
    const bool isOutdated =
        !sources.empty() && link->CanComputeTables() && sources != DigestOfSources(link->GetProcLinkPar());
    // Tables ask the press for what their points don't tell, once it is known to be theirs.
    if (!isOutdated) link->SetStored({.sources = std::move(sources)});
    std::istringstream content(*std::move(tables));
    // FollowInks sets inksOfFunction when a user-defined link is for other inks than its processes
    // have now. The tables don't fit these, so they are not read, and the load fails after a
    // message.
    const bool isForInks = link->GetProcLinkPar().inksOfFunction.empty();
    if (!isForInks) error_mess_fl(link->TellChangedSources());
    if (auto read = isForInks ? link->ReadTables(content) : nullptr) {
      // Outdated tables are read all the same, so that broken ones fail the load, but they are not
      // kept.
      if (!isOutdated) link->SetTables(std::move(read));
      return link;
    }
  }
  error_mess_fl("TProcLink::FromBinaryStream : The device link cannot be read");
  BadInputOn(in);
  return nullptr;
}

std::string TProcLink::GetContentHash(bool& failed) {
  failed = false;
  {
    // The lock is not held while the hash is made, so two threads may both do the work; the later
    // one just stores its result again.
    const std::scoped_lock lock(madeMutex_);
    if (!contentHash_.empty()) return contentHash_;
  }
  failed = MakeAcceleration() != 0;
  // This text stands in the place of a hash and is not kept, so a later call tries again. Callers
  // have to look at failed to tell the two apart.
  if (failed) return "error making acceleration";
  std::ostringstream content;
  failed = !ForBinaryStream(content, StreamFor::Hash);
  if (failed) return "error writing data to stream";
  const std::scoped_lock lock(madeMutex_);
  return contentHash_ = MD5String(content.view());
}
