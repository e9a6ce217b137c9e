/*
 * Looks up, makes and lists the device links of a library. Behind it lie two lists: stored_ owns
 * its links while others_ holds weak pointers, and Select walks them under mutex_ with a test that
 * the lookups supply. A request first searches for a link that fits, then goes through
 * BuildProcLink and MakeLinkOfKind, which choose the class, and List makes the result findable.
 * Where a link may be reused or replaced, the loading lock of the library is taken before mutex_
 * and the search is repeated under it, because another thread may have been faster.
 */
#include "devicelink/tproc_link_fac.h"

#include <algorithm>
#include <cmath>

#include "devicelink/black/tproc_link_gcr_par.h"
#include "devicelink/link_sources.h"
#include "devicelink/table/tproc_link_dirty.h"
#include "devicelink/table/tproc_link_mc.h"
#include "devicelink/table/tproc_link_part.h"
#include "devicelink/table/tproc_link_pl.h"
#include "devicelink/unified/tproc_link_unified.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "platform/text/names.h"
#include "process/tprocfac.h"

// ---- finding ----

TProcLinkFac::Links TProcLinkFac::Select(Among among,
                                         const std::function<bool(const TProcLink&)>& fits) const {
  // Whoever lets go last destroys a link, which must not happen under the lock.
  Links candidates, fitting;
  // Locals are destroyed in reverse order, so with the lock declared after both lists it is
  // released before their handles go. Declared above them, it would still be held when the last
  // handle of a link is dropped.
  const std::scoped_lock lock(mutex_);
  if (among != Among::others) candidates = stored_;
  // Stored links come before the others in the candidates, which decides whom FindFirst prefers. A
  // weak pointer whose link is gone yields null and is skipped.
  if (among != Among::stored)
    for (const auto& other : others_)
      if (auto link = other.lock()) candidates.push_back(std::move(link));
  // The test runs under mutex_, so it may read the link but must not make, load or destroy one.
  std::ranges::copy_if(candidates, std::back_inserter(fitting),
                       [&](const auto& link) { return fits(*link); });
  return fitting;
}

std::shared_ptr<TProcLink> TProcLinkFac::FindFirst(Among among,
                                                   const std::function<bool(const TProcLink&)>& fits) const {
  const Links found = Select(among, fits);
  return found.empty() ? nullptr : found.front();
}

// Stored links are compared by their file name, whereas FindProcLink compares the others by
// GetName.
std::shared_ptr<TProcLink> TProcLinkFac::FindStored(std::string_view product, std::string_view name) const {
  return FindFirst(Among::stored, [&](const TProcLink& link) {
    return EqualsCi(link.GetFileName(), name) && EqualsCi(link.GetProduct(), product);
  });
}

std::shared_ptr<TProcLink> TProcLinkFac::FindProcLink(std::string_view product, std::string_view name) const {
  if (auto link = FindStored(product, name)) return link;
  return FindFirst(Among::others, [&](const TProcLink& link) {
    return EqualsCi(link.GetName(), name) && EqualsCi(link.GetProduct(), product);
  });
}

// Takes the settings over the present sources, but the registration and digests of the stored
// link, so that the successor still belongs to the same entry. Null means that there is nothing to
// replace.
std::shared_ptr<TProcLink> TProcLinkFac::MakeSuccessor(const TProcLink& stored) {
  auto par = WithPresentSources(stored.GetProcLinkPar());
  if (!par) return nullptr;
  auto link = MakeLinkOfKind(std::move(*par));
  auto digests = stored.GetStored();
  // An empty digest of the sources would look like an entry that has none, so a word takes its
  // place. The digests then also differ from those of the stored link, which FindVariants
  // compares.
  if (digests.sources.empty()) digests.sources = "changed";
  link->SetStored(std::move(digests));
  link->SetRegistration(stored.GetRegistration());
  return link;
}

// The common cases, an unknown link, one that is not stored and one whose sources are unchanged,
// leave before the loading lock is taken. Under the lock everything is asked again: the link may
// have been deleted meanwhile, which gives null, or already replaced, in which case MakeSuccessor
// gives null and the newer link is returned.
std::shared_ptr<TProcLink> TProcLinkFac::FindPresentLink(std::string_view product, std::string_view name) {
  auto link = FindProcLink(product, name);
  if (!link || !IsStored(link) || !WithPresentSources(link->GetProcLinkPar())) return link;
  const auto loading = GetLibrary()->LockLoading();
  link = FindStored(product, name);
  if (!link) return nullptr;
  auto successor = MakeSuccessor(*link);
  if (!successor) return link;
  // This comes before the exchange, so that holders of the older link and its variants have their
  // tables before the successor takes its place in the list.
  KeepTables(link);
  PutStored(link, successor);
  return successor;
}

// A variant is an unstored link that reads the same file: registration, file name and digests must
// all agree. The file name is compared exactly here, not in any letter case as in FindStored.
TProcLinkFac::Links TProcLinkFac::FindVariants(const TProcLink& stored) const {
  return Select(Among::others, [&](const TProcLink& link) {
    return (link.IsPermanent() || link.HoldsFile()) && link.GetRegistration() == stored.GetRegistration() &&
           link.GetFileName() == stored.GetFileName() && link.GetStored() == stored.GetStored();
  });
}

// Selects by the filter first and then brings outdated stored links up to date. The second step
// takes the loading lock, so it cannot be done inside the test, which runs under mutex_. Links
// from or to a scan process are left out whatever the filter says.
TProcLinkFac::Links TProcLinkFac::ListProcLinks(const Filter& filter) {
  const auto fits = [](std::string_view wanted, std::string_view value) {
    return wanted.empty() || wanted == value;
  };
  Links found = Select(filter.onlyStored ? Among::stored : Among::all, [&](const TProcLink& link) {
    const TProcLinkPar& par = link.GetProcLinkPar();
    return fits(filter.product, par.product) && fits(filter.source, par.source->GetName()) &&
           fits(filter.destination, par.destination->GetName()) &&
           (filter.blackMap == TQor::BlackGeneration::None || filter.blackMap == par.blackMap) &&
           (filter.intent == TQor::RenderingIntent::None || filter.intent == par.intent) &&
           (!filter.illuminant || filter.illuminant->GetName() == par.illuminant->GetName()) &&
           !par.source->IsScanProc() && !par.destination->IsScanProc();
  });
  for (auto& link : found) {
    if (!IsStored(link) || !WithPresentSources(link->GetProcLinkPar())) continue;
    // The names are copied because the link that they come from is let go before they are used.
    const std::string product = link->GetProduct(), name = link->GetFileName();
    link.reset();  // nobody needs its tables for the list
    link = FindPresentLink(product, name);
  }
  // FindPresentLink gives null for a link that was deleted after the selection.
  std::erase(found, nullptr);
  return found;
}

// With the search disabled, stored links are passed over but living unstored ones are still
// reused. When both lists have a match, the stored one wins.
std::shared_ptr<TProcLink> TProcLinkFac::FindMatchingProcLink(const TProcLinkPar& wanted) const {
  return FindFirst(isSearchDisabled_ ? Among::others : Among::all, [&](const TProcLink& link) {
    return EqualsCi(link.GetProduct(), wanted.product) && link.IsOfThisEngine() &&
           link.GetProcLinkPar().DoesTheSameAs(wanted);
  });
}

// ---- making ----

std::shared_ptr<TProcLink> TProcLinkFac::MakeProcLink(std::string_view product, std::shared_ptr<TProc> source,
                                                      std::shared_ptr<TProc> destination,
                                                      const TQor::ProcLinkPar& request) {
  if (!LinkEncoding{request.inNoInk, request.inSolid, request.outNoInk, request.outSolid}.TellsInks())
    return nullptr;
  source = TProcFac::AddProcReference(std::move(source));
  destination = TProcFac::AddProcReference(std::move(destination));
  // Nothing prints spectra.
  if (!source || !destination || EqualsCi(destination->GetType(), "spec")) {
    error_mess_fl("TProcLinkFac::MakeProcLink : Cannot make process!");
    return nullptr;
  }
  // NaN is unequal even to itself, so settings that hold one could not be compared reliably with
  // those of existing links.
  for (const auto& solid : request.solids)
    if (std::ranges::any_of(solid, [](double value) { return std::isnan(value); })) {
      error_mess_fl("TProcLinkFac::MakeProcLink : A value of the solids is no number");
      return nullptr;
    }
  auto wanted = TProcLinkPar::Make(product, std::move(source), std::move(destination), request);
  if (wanted) return MakeProcLink(std::move(*wanted), request.reuse ? Existing::reuse : Existing::ignore);
  error_mess_fl("TProcLinkFac::MakeProcLink : Error while determining the illuminant of the processlink");
  return nullptr;
}

// Searches without the loading lock first, so that reuse need not wait for a link that is being
// made. With Existing::ignore both searches give null and a new link is built in any case.
std::shared_ptr<TProcLink> TProcLinkFac::MakeProcLink(TProcLinkPar wanted, Existing existing) {
  wanted.isUserDefined = false;
  const auto find = [&] { return existing == Existing::reuse ? FindMatchingProcLink(wanted) : nullptr; };
  if (auto link = find()) return link;
  // Somebody else may have made it meanwhile.
  const auto loading = GetLibrary()->LockLoading();
  if (auto link = find()) return link;

  // Name, date and ucpl may have come along from another link. They are set anew after the
  // searches, so a link that is found keeps its own.
  wanted.name = MakeUniqueName();
  wanted.date.clear();
  wanted.ucpl = 0;
  auto link = BuildProcLink(std::move(wanted), existing);
  if (link) List(link);
  return link;
}

// Three ways lead to other bytes. A link with a file gets a variant that shares the file; one
// without a file is made again from its settings, or found by them; a user-defined one without a
// file is refused, as its colours came from a function of the host and its settings cannot bring
// them back.
std::shared_ptr<TProcLink> TProcLinkFac::MakeProcLink(std::string_view product, std::string_view name,
                                                      const LinkEncoding& encoding) {
  if (!encoding.TellsInks()) return nullptr;
  const auto link = FindPresentLink(product, name);
  if (link && link->GetProcLinkPar().encoding == encoding) return link;
  const bool hasFile = link && (link->IsPermanent() || link->HoldsFile());
  if (!link || (link->GetProcLinkPar().isUserDefined && !hasFile)) {
    error_mess_fl("TProcLinkFac::MakeProcLink : No such process link in database: " + std::string(name));
    return nullptr;
  }
  TProcLinkPar wanted = link->GetProcLinkPar();
  wanted.encoding = encoding;
  if (!hasFile) return MakeProcLink(std::move(wanted), Existing::reuse);

  const auto find = [&]() -> std::shared_ptr<TProcLink> {
    for (auto& variant : FindVariants(*link))
      if (variant->GetProcLinkPar().encoding == encoding) return variant;
    return nullptr;
  };
  // Asked before and again under the loading lock, so two threads that want the same encoding end
  // up with one variant.
  if (auto same = find()) return same;
  const auto loading = GetLibrary()->LockLoading();
  if (auto same = find()) return same;
  auto variant = MakeLinkOfKind(std::move(wanted));
  // The variant shares the file and gets its name before List, because from then on other threads
  // can find it.
  variant->ShareFile(*link);
  variant->SetName(MakeUniqueName());
  List(variant);
  return variant;
}

// When the source is not its own base process, the link is made for the base process and a
// TProcLinkPart takes its share of it. Several such sources can thus use one whole link if
// existing allows reuse. Unified links and those that need TProcLinkDirty are made directly.
std::shared_ptr<TProcLink> TProcLinkFac::BuildProcLink(TProcLinkPar par, Existing existing) {
  const auto process = par.source->GetBaseProc();
  TProcLinkPar ofProcess = par;
  ofProcess.source = process;
  // The tables of unified and composite links are smaller for few inks.
  if (process == par.source || par.unified || TProcLinkDirty::IsNeededFor(ofProcess))
    return MakeLinkOfKind(std::move(par));
  // The base process may need a unified link although the given source does not, so this is
  // decided again for it.
  ofProcess.unified = ofProcess.NeedsUnifiedLink();
  // MakeProcLink takes the loading lock again on a thread that may already hold it, so that lock
  // has to be re-entrant. The recursion ends because the source is now the base process, which
  // must be its own base.
  auto whole = MakeProcLink(std::move(ofProcess), existing);
  return whole ? std::make_shared<TProcLinkPart>(std::move(par), std::move(whole)) : nullptr;
}

// The order of the tests matters. A unified link with more inks than kMostInks falls through to
// the kinds below, and the number of inks is checked before a class with a table is chosen.
std::shared_ptr<TProcLink> MakeLinkOfKind(TProcLinkPar par) {
  if (par.unified && par.source->GetNrInks() <= TProcLinkUnified::kMostInks)
    return std::make_shared<TProcLinkUnified>(std::move(par));
  if (TProcLinkDirty::IsNeededFor(par)) return std::make_shared<TProcLinkDirty>(std::move(par));
  // Spectra, or more inks than that towards Lab, would need a table too large or too coarse.
  if (par.source->GetNrInks() > kMostInksOfTable) return std::make_shared<TProcLink>(std::move(par));
  if (par.HasFewInks()) return std::make_shared<TProcLinkPl>(std::move(par));
  return std::make_shared<TProcLinkMc>(std::move(par));
}

namespace {

// The settings that links of a host share. They count as user-defined, so MakeProcLink refuses to
// make them again for other bytes unless they have a file. The unified flag is cleared here, and
// the unified maker sets it again.
TProcLinkPar MakeHostPar(TProcLinkPar par, TQor::BlackGeneration blackMap) {
  par.name = TProcLinkFac::MakeUniqueName();
  par.date.clear();
  par.blackMap = blackMap;
  par.resolution = TQor::Resolution{2};
  par.unified = false;
  par.isUserDefined = true;
  par.ucpl = 1;
  return par;
}

}  // namespace

std::shared_ptr<TProcLink> TProcLinkFac::MakeUserDefinedProcLink(const TProcLink& like,
                                                                 TQor::BlackGeneration blackMap,
                                                                 const LinkSample& function,
                                                                 const HostCurves& curves) {
  TProcLinkPar par = MakeHostPar(like.GetProcLinkPar(), blackMap);
  // The curves reach only the kind for few inks; the other kind works from the function alone.
  auto link = par.HasFewInks() ? TProcLinkPl::MakeUserDefined(std::move(par), function, curves)
                               : TProcLinkMc::MakeUserDefined(std::move(par), function);
  if (link) List(link);
  return link;
}

std::shared_ptr<TProcLink> TProcLinkFac::MakeUnifiedUserDefinedProcLink(const TProcLink& like,
                                                                        LinkSample function) {
  TProcLinkPar par = MakeHostPar(like.GetProcLinkPar(), like.GetProcLinkPar().blackMap);
  par.unified = true;
  par.unifiedMode = TQor::UnifiedMode::DeviceValues;
  // The function is moved into the link, which goes on asking it after this call. What it refers
  // to must therefore live as long as the link.
  auto link = std::make_shared<TProcLinkUnified>(std::move(par), std::move(function));
  List(link);
  return link;
}

// The loading lock is held from reading to listing, so that no link made or loaded under that lock
// can take the name in between. If "a" exists and another "a" is read, Refuse gives null,
// UseExisting gives the old one and drops the new, Replace gives the new one unlisted, and NewName
// lists it under a made-up name.
std::shared_ptr<TProcLink> TProcLinkFac::MakeProcLinkFromBinaryStream(std::istream& in,
                                                                      const TProcLink::Names& names,
                                                                      IfExists ifExists) {
  if (names.product.empty()) return nullptr;
  const auto loading = GetLibrary()->LockLoading();
  auto link = TProcLink::FromBinaryStream(in, *GetLibrary(), names);
  if (!link) return nullptr;
  if (auto existing = FindProcLink(link->GetProduct(), link->GetName())) switch (ifExists) {
      case IfExists::Refuse:
        error_mess_fl(
            "TProcLinkFac::MakeProcLinkFromBinaryStream : The device link already exists, we do not make a "
            "new one");
        return nullptr;
      case IfExists::UseExisting:
        return existing;
      case IfExists::Replace:
        return link;
      case IfExists::NewName:
        link->SetName(MakeUniqueName());
    }
  List(link);
  return link;
}

// Expired entries are cleared here, so the list does not grow without end. Erasing a weak pointer
// destroys no link and may happen under the lock. Nothing looks for duplicates: a link listed
// twice would be found twice.
void TProcLinkFac::List(const std::shared_ptr<TProcLink>& link) {
  const std::scoped_lock lock(mutex_);
  std::erase_if(others_, [](const auto& other) { return other.expired(); });
  others_.push_back(link);
}

std::string TProcLinkFac::MakeUniqueName() { return MakeRandomName(kUnnamed); }

// Takes the same mutex as Select, so a test sees a link either before or after the change. The
// body must not call the lookups, which take that mutex too.
void TProcLinkFac::Change(const std::function<void()>& assign) const {
  const std::scoped_lock lock(mutex_);
  assign();
}

void TProcLinkFac::WhileUnusedRest(const TProc& process,
                                   const std::function<void(int handles)>& function) const {
  const std::scoped_lock lock(mutex_);
  int handles = 0;
  // The loop goes by reference, since a copy would raise the use count to 2 and no link would seem
  // unused. A count of 1 means that stored_ alone holds the link, and the lock keeps Select from
  // handing it out. Two unused links with 2 and 1 handles give 3; one that somebody else holds
  // adds nothing.
  for (const auto& link : stored_)
    if (link.use_count() == 1) handles += link->CountHandlesOf(process);
  // Called under the lock, so that the number still holds while the function acts on it. It must
  // not come back to the factory's lookups.
  function(handles);
}

// ---- asking by name ----

std::optional<TProcLinkFac::ProcNames> TProcLinkFac::GetProcNames(std::string_view product,
                                                                  std::string_view name) const {
  const auto link = FindProcLink(product, name);
  if (!link) return std::nullopt;
  const TProcLinkPar& par = link->GetProcLinkPar();
  // The names are copied into the answer, so they stay valid when the link goes.
  return ProcNames{par.source->GetName(), par.destination->GetName()};
}

// Names and products are appended in step, so equal indices belong together, and what the caller's
// lists held before stays. Without names the answer is just whether there is a link.
bool TProcLinkFac::IsProcessReferenced(std::string_view process, TQor::ProcReferences* names) const {
  const auto links = Select(Among::all, [&](const TProcLink& link) {
    const TProcLinkPar& par = link.GetProcLinkPar();
    return !par.name.starts_with("_tmp_") &&
           (EqualsCi(par.source->GetName(), process) || EqualsCi(par.destination->GetName(), process));
  });
  for (const auto& link : links) {
    if (!names) break;
    names->procLinks.push_back(link->GetName());
    names->products.push_back(link->GetProduct());
  }
  return !links.empty();
}

// Counts sets of whatever kind and unstored links too, unlike ListForPreset, which takes stored
// links with a preset.
bool TProcLinkFac::IsGCRParReferenced(std::string_view set) const {
  return FindFirst(Among::all, [&](const TProcLink& link) {
           return EqualsCi(link.GetProcLinkPar().gcr->GetName(), set);
         }) != nullptr;
}

// Gives file names, by which FindStored finds the links again. The test runs under mutex_, as in
// Select.
std::vector<std::string> TProcLinkFac::ListStored(
    const std::function<bool(const TProcLinkPar&)>& fits) const {
  std::vector<std::string> names;
  for (const auto& link :
       Select(Among::stored, [&](const TProcLink& stored) { return fits(stored.GetProcLinkPar()); }))
    names.push_back(link->GetFileName());
  return names;
}

std::vector<std::string> TProcLinkFac::ListForProcess(std::string_view process) const {
  return ListStored([&](const TProcLinkPar& par) {
    return EqualsCi(par.source->GetName(), process) || EqualsCi(par.destination->GetName(), process);
  });
}

std::vector<std::string> TProcLinkFac::ListForPreset(std::string_view ofBlack) const {
  return ListStored([&](const TProcLinkPar& par) {
    return par.gcr->GetKind() == TProcLinkGCRPar::Kind::Preset && EqualsCi(par.gcr->GetName(), ofBlack);
  });
}

// Links without a refinement are left out first, so an empty argument lists nothing instead of all
// of those.
std::vector<std::string> TProcLinkFac::ListForRefinement(std::string_view refinement) const {
  return ListStored([&](const TProcLinkPar& par) {
    return !par.refinement.empty() && EqualsCi(par.refinement, refinement);
  });
}

void TProcLinkFac::DumpProcLinks(std::ostream& out) const {
  constexpr std::string_view kLine = "-----------------------------------------\n";
  constexpr std::string_view kProducts[] = {"zel3300", "zel7150", "zel7120", "zel7100",   "dorvr",   "dorvdw",
                                            "dorvu",   "gray",    "rgbcre",  "scan",      "sep2sep", "ucr",
                                            "gcr",     "xeikon",  "orlend",  "coltrfrmpl"};
  std::size_t count = 0;
  out << kLine;
  for (const std::string_view product : kProducts) {
    out << "PROCESSLINK TYPE " << product << " :\n-------------------\n";
    const auto links =
        Select(Among::stored, [&](const TProcLink& link) { return EqualsCi(link.GetProduct(), product); });
    for (const auto& link : links) {
      const TProcLinkPar& par = link->GetProcLinkPar();
      out << par.name << "\tsrc: " << par.source->GetName() << "\tdst: " << par.destination->GetName()
          << "\n";
    }
    // The total adds up the links of the products named above, not the length of stored_.
    count += links.size();
  }
  out << "Total nr of process links in factory: " << count << "\n" << kLine << std::flush;
}
