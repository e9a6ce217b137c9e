/*
 * Checks a strategy, writes it to its file together with the device link stored for it, and makes
 * the text that its content hash is taken from. Save first settles the link and its name, then
 * writes the text, stores the link, puts the file in place and finally deletes links that the
 * former file owned. ownLink_ and ownFile_ note what belongs to this strategy on disk, and the
 * next save uses ownLink_ to find what it may replace. WriteRdbOutput serves both file and hash,
 * with differences where the hash must not depend on the site.
 */
#include <algorithm>
#include <cerrno>
#include <system_error>

#include "devicelink/tproc_link_fac.h"
#include "devicelink/tproc_link_registration.h"
#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "platform/files/files.h"
#include "platform/resourcedb/marked_text.h"
#include "platform/text/digests.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "process/tprocfac.h"
#include "refinement/tprocrefinement.h"
#include "strategy/file/strategy_file.h"
#include "strategy/tcoltransf.h"

// How a strategy gets into its file, with the device link that is stored for it.

using Policy = TQor::ColTransfDeviceLinkPolicy;

// Clears the former error first, so what GetError tells afterwards comes from this check. A true
// answer may still leave a warning about missing inks.
bool TColTransf::CheckValues() {
  const std::string caller = "TColTransf::CheckValues : ";
  SetError({}, false);
  const auto fail = [&](const std::string& reason) {
    Fail(caller + reason);
    return false;
  };
  const auto links = GetLibrary()->GetProcLinkFac();
  const auto processes = GetLibrary()->GetProcFac();
  const auto inks = GetLibrary()->GetInkDatabase();
  if (!GetLibrary()->IsLoaded()) return fail("The library is closed.");
  if (settings_.linkPolicy == Policy::Named && settings_.linkName.empty())
    return fail("No Process Link selected for CMYK.");
  if (!HasProcesses()) return false;
  if (!NeedsDeviceLink()) return true;

  const bool isStored = HasStoredLink();
  if (isStored && !links->GetProcNames(settings_.linkProduct, settings_.linkName))
    return fail("Cannot get name of source or destination process for process link " + settings_.linkName +
                " in " + settings_.linkProduct);
  const Profiles names = GetSrcDstProfileNames().WithDefaults();
  // A stored link needs neither its profiles nor the light, as nothing has to be computed. Both
  // are checked only if the link must be made.
  for (const std::string& name : {names.source, names.destination})
    if (!isStored && !processes->MakeProc(name)) return fail("The profile " + name + " can not be loaded");
  if (const std::string problem = isStored ? "" : GetLightProblem(); !problem.empty()) return fail(problem);

  for (const AdvOptItem& item : settings_.items) {
    // An ink that is missing from its book is tolerated if the item carries values. Without values
    // there is nothing to print it by, and the check fails.
    if (inks->NewInkByInfo(item.ink)) continue;
    Warn(caller + "Ink " + item.ink.GetInkName() + " doesn't exist in book " + item.ink.GetBookName());
    dbg(GetError().text);
    // Jobs bring the ink.
    if (item.LacksValues()) return false;
  }
  return true;
}

bool TColTransf::IsFileChanged() const { return IsUsable() && IsReplaced(); }

// Answers -1 as long as no file state is known.
std::int64_t TColTransf::GetLastModificationDate() const {
  return ownFile_.state ? ownFile_.state->seconds : -1;
}

// An empty answer means failure. A strategy that goes without a link still gives an answer, with
// exists unset, because Save needs the list of former links to clean up.
std::optional<TColTransf::LinkToSave> TColTransf::MakeLinkToSave(std::string_view name,
                                                                 const TProcLink::Progress& progress) {
  const bool isCached = settings_.linkPolicy == Policy::Cached && NeedsDeviceLink();
  // Older files don't tell what was chosen for the press.
  if (!settings_.chosen.specialPolicy) NoteChoices();
  // What is stored under its name is another strategy's, or lost, or for inks that the press had.
  const auto stored = isCached && HasStoredLink() ? GetLibrary()->GetProcLinkFac()->MakeProcLink(
                                                        settings_.linkProduct, settings_.linkName, {})
                                                  : nullptr;
  if (isCached && !settings_.linkName.empty() && !(stored && SuitsPress(*stored))) UnloadLinks();
  if (isCached && LoadCMYKProcLink({}) != 0) return std::nullopt;
  // What no file can hold is made anew when the strategy is loaded, as a link on a substrate is. So is one
  // that was made for the default light in place of a missing one.
  const bool hasLight = settings_.illuminant.empty() || GetLibrary()->GetIlluminant(settings_.illuminant);
  // The order of the conditions matters: links_.process may be used only after isCached, for which
  // the link was loaded above.
  const bool hasLink = isCached && hasLight && !GetSubstrateWfc() && links_.process->CanBeSaved();
  if (isCached && !hasLink && !settings_.linkName.empty()) UnloadLinks();
  // The former links are read here because the old file, which names them, is gone after the save.
  LinkToSave link{.name = settings_.linkName, .ofFormer = FindLinksOfFormer(name)};
  if (!hasLink) return link;
  link.exists = true;
  link.name = ChooseLinkName(name, link.ofFormer);
  // A strategy "Gold" whose link is called "gold" keeps it as it is. Under any other name the link
  // has to be stored, and its tables are made for that.
  link.isNew = !EqualsCi(settings_.linkName, link.name);
  if (link.isNew && LoadCMYKProcLink({.makesTables = true, .progress = progress}) != 0) return std::nullopt;
  return link;
}

// Answers 0 on success. The name may differ from the strategy's own, which stores a copy and
// leaves this object attached to its former file.
int TColTransf::Save(std::string_view name, std::string_view area) {
  const std::string caller = "TColTransf::Save : ";
  if (name.empty()) return Fail(caller + "Cannot save strategy without name");
  if (!GetLibrary()->IsLoaded()) return Fail(caller + "The library is closed.");
  const fs::path path = GetLibrary()->GetPath("coltrfrm", name, "ctr", area, FileName::encoded);
  if (path.empty()) return Fail(caller + "Cannot open file " + std::string(name) + ".ctr");
  const auto link = MakeLinkToSave(name);
  if (!link) return -1;

  // Earlier programs, and libraries without the ink, print what is stored.
  for (AdvOptItem& item : settings_.items)
    if (auto values = item.IsMade() ? AdvItemGetValues(item) : std::nullopt)
      SetValues(item, *std::move(values));
  // Made after the items have received their values above. The link name is passed in, as
  // settings_ takes it over only when the save has succeeded.
  const TopicText text = WriteRdbOutput(link->name);
  GetLibrary()->MakeProduct("coltrfrm", TLibrary::Areas::onlyWritable);
  AtomicFile file(path);
  file.Stream() << MarkedText::Format(text, "=\t");
  // The link stands before the file tells of it, but a full disk shows before the old link is replaced.
  const auto fail = [&] {
    // Taken first, because building the rest of the message could change errno.
    const std::string cause = std::generic_category().message(errno);
    return Fail("TColTransf::WriteRdbOutput : Cannot create file " + Ostrel::ToUTF8String(path) + ": " +
                cause);
  };
  if (!file.Flush()) return fail();
  if (link->isNew && !StoreLink(link->name)) return -1;
  if (!file.Commit()) return fail();

  const auto links = GetLibrary()->GetProcLinkFac();
  // Runs only after the new file is in place; until then the old file still refers to these links.
  // Links without a registration or in a read-only place stay, as does the one that the new file
  // uses.
  for (const OwnLink& former : link->ofFormer) {
    const auto found = links->FindProcLink(former.product, former.name);
    const auto place = found ? found->GetRegistration() : nullptr;
    const bool isKept = link->exists && former.Is(settings_.linkProduct, link->name);
    if (place && !place->IsReadOnly() && !isKept) links->DeleteProcLink(former.product, former.name);
  }
  // After saving "Gold" as "Gold 2", the object is still "Gold", so its link name and file state
  // must not move on to the copy.
  if (!EqualsCi(name, name_)) return 0;
  settings_.linkName = link->name;
  cachedLink_.reset();
  ownLink_ = OwnLink::Of(settings_);
  // Read after the commit, so that it describes the file just written.
  ownFile_ = {path, GetFileState(path)};
  isSaved_ = true;
  return 0;
}

// Only a cached link belongs to a strategy. One chosen by name gives an empty OwnLink, which
// matches nothing, so Save doesn't delete it as a former link.
TColTransf::OwnLink TColTransf::OwnLink::Of(const StrategySettings& settings) {
  const bool isOwn = settings.linkPolicy == Policy::Cached && !settings.linkName.empty();
  return isOwn ? OwnLink{settings.linkProduct, settings.linkName} : OwnLink{};
}

bool TColTransf::OwnLink::Is(std::string_view ofProduct, std::string_view link) const {
  return !name.empty() && EqualsCi(name, link) && EqualsCi(product, ofProduct);
}

// Links come from the file found under the name and, if that is this strategy and its file wasn't
// replaced, from ownLink_. The same link may be listed twice; Save looks each up again before
// deleting.
std::vector<TColTransf::OwnLink> TColTransf::FindLinksOfFormer(std::string_view name) const {
  std::vector<OwnLink> links;
  const auto found = GetLibrary()->SearchFile("coltrfrm", name, "ctr", FileName::encoded, ReportMissing::no);
  const auto file = found.status == 0 ? StrategyFile::Read(found.path) : std::nullopt;
  if (file && !file->isDamaged)
    links.push_back(OwnLink::Of(ReadSettings(file->text, file->GetType(), *GetLibrary())));
  if (EqualsCi(name, name_) && !IsReplaced()) links.push_back(ownLink_);
  return links;
}

// Takes the strategy's name if no link has it or if the link there belonged to the former file.
// Otherwise a number is added: if "Gold" is taken, "Gold0" is tried, then "Gold1".
std::string TColTransf::ChooseLinkName(std::string_view strategy,
                                       const std::vector<OwnLink>& ofFormer) const {
  const std::string& product = settings_.linkProduct;
  const auto isFree = [&](const std::string& name) {
    return std::ranges::any_of(ofFormer, [&](const OwnLink& link) { return link.Is(product, name); }) ||
           !GetLibrary()->GetProcLinkFac()->IsProcLinkPresent(product, name);
  };
  std::string name(strategy);
  for (int i = 0; !isFree(name); ++i) name = std::string(strategy) + std::to_string(i);
  return name;
}

bool TColTransf::StoreLink(std::string_view name) {
  // Under a name that it has already, this strategy or another one finds it.
  const auto link = settings_.linkName.empty() ? links_.process : links_.process->Copy(name);
  // Without a link name in the settings, link is the loaded object itself, so SetName renames it
  // in place. The former name is kept to undo that if saving fails.
  const std::string former = links_.process->GetName();
  if (link) link->SetName(name);
  if (link && GetLibrary()->GetProcLinkFac()->SaveProcLinkInDB(link) == 0) {
    link->UnloadAcceleration();
    return true;
  }
  links_.process->SetName(former);
  Fail("TColTransf::WriteColTransf : " + std::string(settings_.linkName.empty() ? "Saving" : "Copying") +
       " of cmykproclink goes wrong");
  return false;
}

std::string TColTransf::GetContentHash() {
  const Error error = GetError();  // asking for processes may leave one
  // Although the link name is passed, WriteRdbOutput blanks it for a cached link.
  const TopicText text = WriteRdbOutput(settings_.linkName, TextFor::Hash);
  SetError(error);
  return MD5String(text.Format("=\t"));
}

// Joins the refinements that the library lists with those in the settings, without doubles in
// other case. Those known to be for another press are dropped, while those whose press can't be
// found stay.
std::vector<std::string> TColTransf::ListPressRefinements() const {
  std::vector<std::string> all = TProcRefinement::ListForStrategy(*GetLibrary(), name_);
  for (const std::string& name : settings_.pressRefinements)
    if (std::ranges::none_of(all, [&](const std::string& known) { return EqualsCi(known, name); }))
      all.push_back(name);
  const std::string press = GetSrcDstProfileNames().WithDefaults().destination;
  std::erase_if(all, [&](const std::string& name) {
    const auto other = TProcRefinement::FindPress(*GetLibrary(), name);
    return other && !EqualsCi(other->GetName(), press);
  });
  return all;
}

// Works on a copy of the settings, so fitting values and leaving out entries don't alter the
// strategy itself.
TopicText TColTransf::WriteRdbOutput(std::string_view linkName, TextFor purpose) {
  const bool isForStorage = purpose == TextFor::Storage;
  // The same strategy is shared at one site, and not yet at another.
  const int shared = GetDGCs().empty() ? kFirstWithSharedObjects : kFirstWithSharedCurves;
  // The file tells the version that is really needed. The hash uses at least the shared one, so
  // raising a lower need up to it doesn't change the hash.
  const int version = std::max(GetRequiredEngineVersion(), isForStorage ? 0 : shared);
  // Other engines never tell it of Classic strategies: where it follows from the press, all write the same.
  const bool mayFollow = IsClassic() && !(isForStorage && settings_.match == TQor::ColTransfMatch::Solids);
  // Left out only if it equals what GetUntoldSpecialBlack answers. A strategy that isn't Classic
  // tells it in any case, as does one that matches solids when it goes to a file.
  const bool tellsSpecialBlack = !mayFollow || settings_.special.blackGeneration != GetUntoldSpecialBlack();
  StrategyFacts facts{type_, version, NeedsDeviceLink(), tellsSpecialBlack, isForStorage};
  // Silent for the hash, so that asking for it doesn't fill the log.
  const auto warn = [&](const std::string& text) {
    if (!isForStorage) return;
    const std::string message = "TColTransf::WriteRdbOutput : " + text;
    Warn(message);
    error_mess_fl(message);
  };
  const auto namesOf = [](const TQor::InkInfo& ink) { return ink.GetBookName() + " " + ink.GetInkName(); };

  StrategySettings settings = settings_;
  settings.digestOfLight = GetLibrary()->GetDigestOfLight(settings.illuminant);
  settings.pressRefinements = isForStorage ? ListPressRefinements() : std::vector<std::string>();
  // A cached link is named after its strategy, so its name would give equal strategies different
  // hashes. A link chosen by name is part of the content and stays.
  settings.linkName = isForStorage || settings.linkPolicy != Policy::Cached ? linkName : "";
  for (const ExtraOutputInk& extra : settings.extraOutputInks)
    if (!GetLibrary()->GetInkDatabase()->NewInkByInfo(extra.ink))
      warn("Missing extra output ink " + namesOf(extra.ink));
  // As for the inks that the destination has now, or had when it was there.
  if (!settings.items.empty() && GetNumberOfInksInDstProc() > 0) facts.valueInks = GetNamesOfDstProcInks();
  // Without a destination, the first item that knows its inks lends them to those after it. Values
  // are then fitted to this one list.
  for (AdvOptItem& item : settings.items) {
    if (facts.valueInks.empty()) facts.valueInks = item.valueInks;
    if (!item.values.empty() && !facts.valueInks.empty())
      item.FitValues(facts.valueInks, GetNrExtraCustomInks());
  }
  // A modification with 50 offsets is written and one with 51 is left out of the file with a
  // warning. The hash still includes it.
  std::erase_if(settings.inkModifications, [&](const TInkModification& modification) {
    constexpr std::size_t kMost = 50;  // that older engines have room for
    if (!isForStorage || modification.labOffsets.size() <= kMost) return false;
    warn("Too many percentages of ink " + namesOf(modification.ink));
    return true;
  });
  TopicText text;
  WriteSettings(text, settings, facts);
  return text;
}
