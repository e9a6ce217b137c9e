/*
 * Turns the text of a strategy file into settings. Loading by name goes through ReloadFromFile,
 * loading from a file already read goes to TakeFile, and TakeText takes a bare text with a cached
 * link. Whatever is read ends in TakeSettings, which repairs and completes it in a fixed order:
 * presets, then the blacks that the file does not tell, then tables and items, which need a
 * destination. A missing light or preset gives a warning, whereas a missing or damaged file marks
 * the strategy as lost.
 */
#include <algorithm>
#include <utility>

#include "devicelink/black/tgcrblackgenerationveltrapreset.h"
#include "devicelink/black/tgcrblackgenerationveltrapresetfac.h"
#include "devicelink/black/tproc_link_gcr_par.h"
#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "platform/text/numbers.h"
#include "process/tprocfac.h"
#include "strategy/file/strategy_file.h"
#include "strategy/tcoltransf.h"
#include "strategy/tcoltransf_fac.h"

// How a strategy comes out of its file.

using TQor::BlackGeneration;

namespace {

// What the flags of older files mean.
BlackGeneration FindOldBlackGeneration(const TopicText& text, bool hasLink) {
  // An item that is missing gives the fallback, but one that is there without a readable number
  // gives 0.
  const auto find = [&](std::string_view item, int otherwise) {
    std::string value;
    if (!str_search_rdb(text, "ICC Process Link Definition for CMYK", item, value)) return otherwise;
    std::string_view rest = value;
    return ScanNumber<int>(rest).value_or(0);
  };
  // A mapping other than 0 is taken as the black generation itself and outranks the flags below.
  if (const int mapping = find("Black Mapping", 0); mapping != 0) return BlackGeneration{mapping};
  // If this flag is missing, the link decides: with one it counts as 1, without one as 0. A file
  // that has a link and none of these items thus gives SameAmount, and one without a link gives
  // Separation.
  if (find("No Black Mapping", hasLink) != 1) return BlackGeneration::Separation;
  return find("Single Color Black", 0) == 1 ? BlackGeneration::SamePure : BlackGeneration::SameAmount;
}

// Damaged files may tell any places.
void CloseGaps(std::vector<ExtraOutputInk>& inks) {
  // Sorting pointers leaves the order of the inks themselves alone. Places 5, 2, 2 and -1 become
  // 2, 0, 1 and -1: equal places keep the order of the list, and negative ones, which have no
  // custom value, stay out.
  std::vector<ExtraOutputInk*> inOrder;
  for (ExtraOutputInk& ink : inks)
    if (ink.customValue >= 0) inOrder.push_back(&ink);
  std::ranges::stable_sort(inOrder, {}, &ExtraOutputInk::customValue);
  for (std::size_t i = 0; i < inOrder.size(); ++i) inOrder[i]->customValue = static_cast<int>(i);
}

}  // namespace

// The strategy comes back even if its file is missing or damaged. Callers have to ask whether it
// is lost rather than test for null.
std::shared_ptr<TColTransf> TColTransf::Load(std::shared_ptr<TLibrary> library, TQor::ColTransfType type,
                                             std::string_view name) {
  auto strategy = std::make_shared<TColTransf>(std::move(library), type);
  strategy->name_ = name;
  strategy->ReloadFromFile();
  return strategy;
}

std::shared_ptr<TColTransf> TColTransf::Load(std::shared_ptr<TLibrary> library, std::string_view name,
                                             const StrategyFile& file) {
  auto strategy = std::make_shared<TColTransf>(std::move(library), file.GetType());
  strategy->name_ = name;
  strategy->TakeFile(file);
  return strategy;
}

// Name and type stay, and the settings become those of a new strategy of the type. The lost mark
// goes too, so a reload that works makes a lost strategy usable again.
void TColTransf::ForgetSettings() {
  errors_.Clear();
  settings_ = StrategySettings(type_);
  isLost_ = false;
  Discard(kNothingElse);
}

void TColTransf::FailToLoad(const std::string& reason) {
  isLost_ = true;
  Fail("TColTransf::LoadColTransf() : Color Strategy " + reason);
}

bool TColTransf::CheckFile(const StrategyFile& file) {
  if (file.isDamaged)
    FailToLoad(name_ + " could not be loaded: the file " + Ostrel::ToUTF8String(file.path) + " is damaged");
  return !file.isDamaged;
}

// A failed check also tells its reason as an error of the strategy. Being lost is told first,
// since then the settings are not those of the file.
bool TColTransf::HasProcesses() {
  const std::string& link = settings_.linkName;
  // Some older files leave their processes to the link.
  const bool isLinkLost = settings_.source.empty() && !link.empty() && !HasStoredLink();
  if (IsLost())
    Fail("The strategy " + name_ + " could not be read, and has no processes.");
  else if (isLinkLost)
    Fail("The library lacks the device link " + link + ", which has the processes of the strategy " + name_);
  return !IsLost() && !isLinkLost;
}

void TColTransf::ReloadFromFile(std::string_view name) {
  ReleaseLoadedObjects();
  // An empty name, or the strategy's own in any case of letters, means a reload. Any other name
  // means that the settings of another strategy are read into this one.
  const bool isOwn = name.empty() || EqualsCi(name, name_);
  if (isOwn) {
    ownLink_ = {};
    cachedLink_.reset();
    isSaved_ = false;
    ownFile_ = {};
  } else {
    // The settings are about to be replaced, and the name of the own cached link with them.
    // UnloadLinks notes it first, so that the link can still be deleted.
    UnloadLinks();
  }
  ForgetSettings();

  const std::string source(isOwn ? name_ : name);
  if (source.empty()) return UpdateSpecialInkConversionTables(TableChoice::reset);
  const auto found =
      GetLibrary()->SearchFile("coltrfrm", source, "ctr", FileName::encoded, ReportMissing::no);
  const auto file = found.status == 0 ? StrategyFile::Read(found.path) : std::nullopt;
  if (!file) {
    FailToLoad(source + (found.status == 0 ? " could not be loaded: empty file" : " not found"));
    return;
  }
  if (isOwn) return TakeFile(*file);
  // The name is lent while the text is read, because messages and the default for "linear" depend
  // on it. ownFile_, ownLink_ and isSaved_ are left alone, since the file belongs to the other
  // strategy. If it is damaged, the settings stay those of a new one.
  const std::string own = std::exchange(name_, source);
  if (CheckFile(*file)) ReadText(file->text, file->path);
  settings_.pressRefinements = ListPressRefinements();
  name_ = own;
}

void TColTransf::TakeFile(const StrategyFile& file) {
  if (!CheckFile(file)) return;
  ReadText(file.text, file.path);
  ownFile_ = {file.path, file.state};
  // Taken from the settings just read, so it has to follow ReadText.
  ownLink_ = OwnLink::Of(settings_);
  isSaved_ = true;
  if (file.isCutOff)
    Warn("TColTransf::LoadColTransf : The file " + Ostrel::ToUTF8String(file.path) +
         " seems to be cut off. Settings that it lacks are as in a new strategy.");
}

void TColTransf::ReadText(const TopicText& text, const fs::path& file) {
  // The settings are stored first because RenameInks works on them. TakeSettings takes its
  // argument by value, so they are moved out before they are assigned again.
  settings_ = ReadSettings(text, type_, *GetLibrary());
  for (const auto& [book, names] : FindNewInkNames(*GetLibrary(), file)) RenameInks(book, names);
  TakeSettings(text, std::move(settings_));
}

void TColTransf::TakeText(const TopicText& text, std::shared_ptr<TProcLink> cachedLink) {
  ReleaseLoadedObjects();
  UnloadLinks();
  ForgetSettings();
  StrategySettings settings = ReadSettings(text, type_, *GetLibrary());
  // The link name in the text may belong to the strategy that the text came from. A cached link is
  // therefore named after the one handed over, or not at all, while a named link stays as read.
  if (settings.linkPolicy == TQor::ColTransfDeviceLinkPolicy::Cached) {
    settings.linkName = cachedLink ? cachedLink->GetName() : "";
    cachedLink_ = std::move(cachedLink);
  }
  TakeSettings(text, std::move(settings));
}

void TColTransf::TakeSettings(const TopicText& text, StrategySettings settings) {
  errors_.Clear();
  settings_ = std::move(settings);
  // Files that lack this item get true just for a strategy called "linear", in any case of
  // letters.
  if (std::string value; !str_search_rdb(text, "put opaque inks last", "value", value))
    settings_.putOpaqueInksLast = EqualsCi(name_, "linear");
  CloseGaps(settings_.extraOutputInks);
  if (const std::string& light = settings_.illuminant; !light.empty() && !GetLibrary()->GetIlluminant(light))
    Warn("TColTransf::LoadColTransf : The library lacks the light " + light + ". No job begins without.");
  // Presets have to be in place before the blacks are completed, because that choice looks at the
  // process settings.
  FollowBlackPresets();

  // The rest asks for processes, which are the same on any substrate: that ink need not be made.
  TQor::InkInfo substrate = std::exchange(settings_.substrate, {});
  const auto destination = LoadDstProc();
  // Called without a destination too: the flags of the file still tell a process black, and the
  // special black has a fallback.
  CompleteBlackGeneration(text, destination.get());
  if (destination) {
    CheckStoredTables();
    for (AdvOptItem& item : settings_.items) item = MakeStoredItem(std::move(item));
    if (const std::string waiting = TellWaitingValues(settings_.items); !waiting.empty())
      Warn("TColTransf::LoadColTransf : " + waiting);
  }
  // Put back after the last request for a process. A return added above this line would lose the
  // substrate.
  settings_.substrate = std::move(substrate);
  // The errors were cleared at the start, so this holds what was told during these steps. The
  // warning about a cut-off file comes later and is not part of it.
  lacks_ = GetError().text;
}

void TColTransf::CompleteBlackGeneration(const TopicText& text, const TProc* destination) {
  InkChoice &process = settings_.process, &special = settings_.special;
  if (process.blackGeneration == BlackGeneration::None) {
    process.blackGeneration = FindOldBlackGeneration(text, !settings_.linkName.empty());
    // This outranks the flags: if the press has more inks than CMYK, the policy is not Always and
    // the free channels go beyond the first four, the black becomes Maximum.
    if (destination && destination->IsMCProc() && process.cmykPolicy != TQor::CmykPolicy::Always &&
        !destination->InkMaskSelectsFirstFourOnly(GetMcChannelMask()))
      process.blackGeneration = BlackGeneration::Maximum;
  }
  if (special.blackGeneration != BlackGeneration::None) return;
  // A file without a noted choice counts as older. The update is run for its other effects, such
  // as the B2A setting of Orlend and Digital strategies, as its black is replaced below. What it
  // left in chosen is emptied, so that it does not pass for somebody's choice.
  const bool isOlder = !settings_.chosen.specialBlack;
  if (isOlder && destination)
    UpdateSpecialBlackGeneration(TQor::ColTransfProfileUpdateSettings::FromDestination);
  if (isOlder) settings_.chosen = {};
  special.blackGeneration = GetUntoldSpecialBlack();
  // Who has set the others, the file doesn't tell.
  if (isOlder) settings_.chosen.specialBlack = special.blackGeneration;
}

BlackGeneration TColTransf::GetUntoldSpecialBlack() {
  const auto processes = GetLibrary()->GetProcFac();
  const auto press =
      processes ? processes->FindProc(GetSrcDstProfileNames().WithDefaults().destination) : nullptr;
  // On an N and K press that matches solids, OfProcess wins even over a noted choice. Then comes
  // the choice, then what suits the press, and Separation if there is no press.
  if (press && press->IsNAndKProc() && settings_.match == TQor::ColTransfMatch::Solids)
    return BlackGeneration::OfProcess;
  if (const auto chosen = settings_.chosen.specialBlack) return *chosen;
  return press ? ChooseSpecialBlack(*press, settings_.process, settings_.special)
               : BlackGeneration::Separation;
}

void TColTransf::FollowBlackPresets() {
  const auto presets = GetLibrary()->GetBlackGenerationPresetFac();
  for (auto* const set : {&settings_.process.gcr, &settings_.special.gcr}) {
    const std::string name = (*set)->GetName();
    if (!presets || name.empty() || (*set)->GetKind() != TProcLinkGCRPar::Kind::Preset) continue;
    auto present = presets->Find(name);
    if (!present) {
      // An empty set of the same name takes the place, so the strategy still refers to the preset
      // that it lacks.
      present = TGcrBlackGenerationVeltraPreset::MakeEmptySet(name);
      Warn("TColTransf::LoadColTransf : The library lacks the black-generation preset " + name +
           ". No job begins without.");
    }
    // An equal set is not replaced, so the strategy keeps the object it has.
    if (!present->IsEqual(**set)) *set = std::move(present);
  }
}

void TColTransf::CheckStoredTables() {
  for (std::size_t book = 0; book < kSpecialBooks; ++book) {
    std::string& table = settings_.specialBooks[book].table;
    const std::string name(kSpecialBookNames[book]);
    // An empty name stands for the default table and needs no check. That is also why an unknown
    // table is just cleared.
    if (table.empty() || std::ranges::count(GetConversionTables(name)->names, table) > 0) continue;
    table.clear();
    const auto inks = GetLibrary()->GetInkDatabase();
    Warn(
        "TColTransf::LoadColTransf : The Color Strategy refers to an unknown conversion table for ink book " +
        (inks ? inks->GetGUINameOfBook(name) : name) + ".\nThe conversion table will be reset to default.");
    dbg(GetError().text);
  }
}
