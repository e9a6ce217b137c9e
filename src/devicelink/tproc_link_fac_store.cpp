/*
 * Keeps the device links of a library in step between its folders and memory. Loading walks the
 * folders of the write area, then those of the read area, reads a registry for each kind of link
 * found there, and swaps the results into registrations_ and stored_. Saving, copying and deleting
 * change the registry entry before the list in memory and the counts held by the processes. They
 * take the library's loading lock first; mutex_ guards the lists and comes second where both are
 * needed. Methods call each other under the loading lock, so one thread must be able to take it
 * again.
 */
#include <algorithm>
#include <array>
#include <boost/filesystem/operations.hpp>
#include <map>
#include <set>
#include <utility>

#include "devicelink/link_sources.h"
#include "devicelink/tproc_link_entry.h"
#include "devicelink/tproc_link_fac.h"
#include "devicelink/tproc_link_registration.h"
#include "library/dependent_strategies.h"
#include "library/tlibrary.h"
#include "platform/files/files.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "process/tprocfac.h"

using ProcLink::FileType;

namespace {

constexpr std::array kTypes{FileType::Table, FileType::MultiChannel, FileType::Unified};

int Fail(const std::string& message) {
  error_mess_fl(message);
  return -1;
}

fs::path RegistryIn(const fs::path& folder, FileType type) {
  return folder / std::string(TProcLinkRegAndBuild::GetResourceFileName(type));
}

// In the write area, of the kind of the link.
fs::path FileIn(const TProcLink& link, std::string_view product, std::string_view name) {
  return link.GetLibrary()->GetPath(product, name, TProcLink::GetFileExtension(link.GetFileType()), "w",
                                    FileName::encoded);
}

// Else the link would be gone when the library is opened again.
bool HasLastingProcesses(const TProcLinkPar& par) {
  // Stops at the first process that can't be found again, so the user gets one message even if
  // both are missing.
  for (const auto& proc : {par.source, par.destination}) {
    if (CanBeFoundAgain(*proc)) continue;
    const auto [before, after] =
        proc->IsUnifiedProc()
            ? std::pair(": the library has no files for spot inks that print together with a process, as \"",
                        "\" does. A Proof strategy prints them, too, and can be stored.")
            : std::pair(" without its process \"", "\". Store that first.");
    std::string text = "The device link \"" + par.name + "\" can't be stored";
    text.append(before).append(proc->GetName()).append(after);
    error_mess_fl(text);
    return false;
  }
  return true;
}

// Processes count the links that are stored for them.
void CountLink(const TProcLinkPar& par, int (TProcFac::*count)(std::string_view)) {
  // A link whose source is also its destination counts twice for that process, on adding as on
  // removing, so the two stay balanced.
  const auto processes = par.GetLibrary()->GetProcFac();
  for (const auto& proc : {par.source, par.destination}) (*processes.*count)(proc->GetName());
  processes->Flush();
}

void RemoveSideFiles(const fs::path& file) {
  for (const std::string_view extension : TProcLink::kSideFiles)
    TLibrary::RemoveFile(fs::path(file).replace_extension(std::string(extension)));
}

}  // namespace

// ---- registries ----

std::vector<TProcLinkFac::Registration> TProcLinkFac::FindRegistries() const {
  // Registries that are known already are handed out as the same objects. LoadProcLinks compares
  // them by pointer to tell whether a link still belongs to its registry, so a fresh object for a
  // known path would make it drop all former links of that registry.
  const auto known = Registrations();
  std::vector<Registration> found;
  for (const std::string_view area : {"w", "r"}) {
    // The set sorts the folders, so the result doesn't depend on the order in which the file
    // system lists them. With the error code, an area that can't be opened has no folders instead
    // of throwing.
    std::set<fs::path> folders;
    boost::system::error_code error;
    for (const auto& entry : fs::directory_iterator(GetLibrary()->GetPath({}, {}, {}, area), error))
      folders.insert(entry.path());
    for (const fs::path& folder : folders)
      for (const FileType type : kTypes) {
        const fs::path file = RegistryIn(folder, type);
        if (!IsExistingNonDirectory(file)) continue;
        const auto same = std::ranges::find(known, file, [](const auto& r) { return r->GetPath(); });
        found.push_back(same != known.end() ? *same
                                            : std::make_shared<TProcLinkRegAndBuild>(
                                                  GetLibrary(), file, Ostrel::ToUTF8String(folder.filename()),
                                                  type, area == "r"));
      }
  }
  return found;
}

std::vector<TProcLinkFac::Registration> TProcLinkFac::Registrations() const {
  // The copy lets callers walk the list without holding the mutex.
  const std::scoped_lock lock(mutex_);
  return registrations_;
}

// Finds writable registries alone, so a product that exists just in the read area gives nullptr.
// Looks at what was loaded and not at the disk: a registry file made since then is found after the
// next LoadProcLinks.
std::shared_ptr<TProcLinkRegAndBuild> TProcLinkFac::FindRegAndBuild(std::string_view product,
                                                                    FileType type) const {
  const auto all = Registrations();
  const auto found = std::ranges::find_if(all, [&](const Registration& registration) {
    return !registration->IsReadOnly() && registration->GetFileType() == type &&
           EqualsCi(registration->GetProduct(), product);
  });
  return found == all.end() ? nullptr : *found;
}

int TProcLinkFac::LoadProcLinks() {
  const auto loading = GetLibrary()->LockLoading();
  auto registrations = FindRegistries();
  // Leaves before anything is swapped, so the links loaded earlier stay in use.
  if (registrations.empty())
    return Fail(
        "No folder of " + Ostrel::ToUTF8String(GetLibrary()->GetPath({}, {}, {}, "w")) +
        " has a list of device links: " + std::string(TProcLinkRegAndBuild::GetResourceFileName(kTypes[0])));

  using Names = std::pair<std::string, std::string>;
  // Products and names are told apart without regard to case, so both go into the keys in lower
  // case.
  const auto namesOf = [](const TProcLink& link) {
    return Names(JsonHelpers::ToLower(link.GetProduct()), JsonHelpers::ToLower(link.GetFileName()));
  };
  std::map<Names, std::shared_ptr<TProcLink>> before;
  for (const auto& link : Select(Among::stored, [](const TProcLink&) { return true; }))
    before.emplace(namesOf(*link), link);

  Links links;
  std::set<Names> names;
  for (const Registration& registration : registrations) {
    const std::string product = JsonHelpers::ToLower(registration->GetProduct());
    // Offers Read the link that is in memory already, so that whoever holds it needn't part from
    // the list. It gets nullptr for a name that is new, that came from another registry, or whose
    // light has left the library.
    const auto listed = registration->Read([&](const std::string& name) -> std::shared_ptr<TProcLink> {
      const auto found = before.find({product, JsonHelpers::ToLower(name)});
      if (found == before.end() || found->second->GetRegistration() != registration) return nullptr;
      if (!GetLibrary()->GetIlluminant(found->second->GetProcLinkPar().illuminant->GetName())) return nullptr;
      // Where no successor is made, the former object itself stays in the list.
      const auto successor = MakeSuccessor(*found->second);
      return successor ? successor : found->second;
    });
    // What lies in the write area comes first, and hides what has the same name.
    for (const auto& link : listed)
      if (names.insert(namesOf(*link)).second) links.push_back(link);
  }
  // The lock is declared after both local lists and so is released before them. The former links,
  // swapped into those locals, are destroyed without the mutex held.
  const std::scoped_lock lock(mutex_);
  registrations_.swap(registrations);
  stored_.swap(links);
  return 0;
}

bool TProcLinkFac::HasChangedCacheFiles() const {
  const auto loading = GetLibrary()->LockLoading();
  const auto found = FindRegistries();
  // A differing number tells of registries that came or went. With equal numbers each one is asked
  // for itself.
  return found.size() != Registrations().size() ||
         std::ranges::any_of(found, [](const Registration& r) { return r->HasChanged(); });
}

int TProcLinkFac::NewProduct(std::string_view product, TLibrary::Areas areas) {
  const auto loading = GetLibrary()->LockLoading();
  // An empty product gives the area itself, whose parent is another folder, so the test below
  // refuses it just as it refuses a path two levels deep.
  const fs::path folder = GetLibrary()->GetPath(product, {}, {}, "w");
  // Products are the folders of an area, and not what lies deeper.
  if (folder.parent_path() != GetLibrary()->GetPath({}, {}, {}, "w"))
    return Fail("No product of device links can be called \"" + std::string(product) +
                "\", which is no name of a folder.");
  if (GetLibrary()->MakeProduct(product, areas) != 0) return -1;
  bool isNew = false;
  for (const FileType type : kTypes) {
    if (FindRegAndBuild(product, type)) continue;
    if (!CreateFileIfMissing(RegistryIn(folder, type)))
      return Fail("TProcLinkFac::MakeProduct : Unable to create resource file " +
                  std::string(TProcLinkRegAndBuild::GetResourceFileName(type)) + " for product " +
                  std::string(product));
    isNew = true;
  }
  // FindRegAndBuild sees loaded registries alone, so new files need a reload before a caller can
  // put a link there. If all three kinds were there, nothing is read again.
  return isNew ? LoadProcLinks() : 0;
}

int TProcLinkFac::Clear() {
  const auto loading = GetLibrary()->LockLoading();
  std::vector<Registration> registrations;
  Links links;
  // Declared last for the same reason as in LoadProcLinks: the links go after the mutex is free.
  const std::scoped_lock lock(mutex_);
  registrations_.swap(registrations);
  stored_.swap(links);
  others_.clear();
  return 0;
}

// ---- links ----

bool TProcLinkFac::IsStored(const std::shared_ptr<TProcLink>& link) const {
  // Compares objects and not names: another link of the same name doesn't count as stored.
  const std::scoped_lock lock(mutex_);
  return std::ranges::count(stored_, link) > 0;
}

// Has to run before the file of a stored link is overwritten or deleted, as those who still use
// the link need its tables afterwards. The parameter is a reference and adds nothing to the count:
// two holders are the list and the caller's variable, a third is somebody outside.
void TProcLinkFac::KeepTables(const std::shared_ptr<TProcLink>& stored) {
  // The list and the function that asks hold it, too.
  if (stored.use_count() > 2) stored->MakeAcceleration();
  // Variants belong to the stored link, so they lose their registration together with its file.
  for (const auto& variant : FindVariants(*stored)) {
    variant->MakeAcceleration();
    variant->SetRegistration(nullptr);
  }
}

// Replaces one link by another in the list. Without an older one it just adds, and with a null
// link it just removes, as DeleteProcLink does. The link is taken out before it is added, so
// saving it again doesn't list it twice.
void TProcLinkFac::PutStored(const std::shared_ptr<TProcLink>& older,
                             const std::shared_ptr<TProcLink>& link) {
  // The one that goes is somebody else's from now on.
  if (older && older != link) older->SetRegistration(nullptr);
  const std::scoped_lock lock(mutex_);
  std::erase_if(stored_, [&](const auto& stored) { return stored == older || stored == link; });
  // If neither comes before the other, both share one control block and are the same link. Once it
  // is stored it is no longer among the others.
  std::erase_if(others_, [&](const auto& other) {
    return !other.owner_before(link) && !link.owner_before(other);  // without holding it for a moment
  });
  if (link) stored_.push_back(link);
}

int TProcLinkFac::SaveProcLinkInDB(const std::shared_ptr<TProcLink>& link) {
  if (!link->CanBeSaved()) return Fail("TProcLink::Save : Unable to save this type of device link");
  // The tables are fetched before any file is touched, and there are none while the library isn't
  // loaded.
  const auto tables = link->GetLibrary()->IsLoaded() ? link->GetTableBytes() : std::nullopt;
  const TProcLinkPar& par = link->GetProcLinkPar();
  if (!tables && par.PrefersFirstFour())
    return Fail("The device link \"" + par.name +
                "\" can't be stored: no file tells the tolerance by which it takes more than four inks.");
  if (!tables) return -1;
  if (par.name.empty()) return Fail("A device link is stored under a name, which was empty.");
  const auto loading = GetLibrary()->LockLoading();
  // NewProduct makes the registries that are missing and loads them, which the search for a
  // registration below relies on.
  if (!HasLastingProcesses(par) || NewProduct(par.product, TLibrary::Areas::onlyWritable) != 0) return -1;
  const auto registration = FindRegAndBuild(par.product, link->GetFileType());
  const fs::path file = FileIn(*link, par.product, par.name);
  if (!registration || file.empty()) return -1;

  // Looked up after NewProduct, since a reload there may have put successors in place of the links
  // listed before.
  const auto older = FindStored(par.product, par.name);
  const auto place = older ? older->GetRegistration() : nullptr;
  // A link of the read area is hidden and not replaced: its entry, its file and its counts stay.
  // Just an older link in the write area has something to be cleared away.
  const bool isNew = !place || place->IsReadOnly();
  const fs::path oldFile = isNew ? file : older->GetFilePath();
  if (older) KeepTables(older);
  // The entry is put from within the writing of the file. Any failure ends here, before the list
  // and the counts change.
  if (link->WriteFile(file, *tables, [&] { return registration->Put(*link); }) != 0) return -1;
  // What is left of a link of another kind.
  if (!isNew && place != registration) place->Remove(par.name);
  // The extension follows the kind of the link, so a link that changed its kind has its older file
  // under another path.
  if (oldFile != file) TLibrary::RemoveFile(oldFile);
  if (older != link) RemoveSideFiles(file);

  // Has to be asked before PutStored, after which the link is in the list in any case.
  const bool isRenamed = link != older && IsStored(link);
  PutStored(older, link);
  link->SetRegistration(registration);
  // A link in place of another in the write area takes one count from the older processes and
  // gives one to its own. Saved over itself it changes no count, and over one of the read area it
  // just adds.
  if (!isNew && older != link) CountLink(older->GetProcLinkPar(), &TProcFac::RemoveLinkReference);
  if (isNew || older != link) CountLink(par, &TProcFac::AddLinkReference);
  // Under its former name it is still stored, too.
  return isRenamed ? LoadProcLinks() : 0;
}

bool TProcLinkFac::IsKeptByStrategy(std::string_view product, std::string_view name) const {
  const auto strategies = ListStrategiesWithOwnLink(*GetLibrary(), product, name);
  if (strategies.empty()) return false;
  error_mess_fl("The device link \"" + std::string(name) + "\" of the product \"" + std::string(product) +
                "\" belongs to the strategy \"" + strategies.front() + "\". Another one needs another name.");
  return true;
}

int TProcLinkFac::SaveLinkOfHost(const std::shared_ptr<TProcLink>& link) {
  // A link that is itself the one stored under this name may be saved again, even if a strategy
  // owns it. A different link under that name is refused.
  const bool isTheSame = FindStored(link->GetProduct(), link->GetName()) == link;
  return !isTheSame && IsKeptByStrategy(link->GetProduct(), link->GetName()) ? -1 : SaveProcLinkInDB(link);
}

int TProcLinkFac::CopyProcessLink(std::string_view product, std::string_view name, std::string_view newName,
                                  std::string_view newProduct) {
  const std::string message = "TProcLinkFac::CopyProcessLink : ";
  const auto loading = GetLibrary()->LockLoading();
  const auto link = FindStored(product, name);
  if (!link) return Fail(message + "Process Link " + std::string(name) + " is not found in the database.");
  TProcLinkPar par = link->GetProcLinkPar();
  if (newName.empty() || !HasLastingProcesses(par)) return -1;
  par.name = newName;
  if (!newProduct.empty()) par.product = newProduct;
  // Unlike saving, copying makes no product: the target needs a writable registry already.
  const auto registration = FindRegAndBuild(par.product, link->GetFileType());
  if (!registration) return Fail(message + "Could not find new reg and build");
  const auto copy = MakeLinkOfKind(par);
  if (!copy->CanBeSaved()) return Fail(message + "The product " + par.product + " takes no such device link");

  const fs::path from = link->GetFilePath(), to = FileIn(*link, par.product, par.name);
  // The bytes are copied as they are, so no table is calculated anew.
  const auto bytes = from.empty() ? std::nullopt : ReadFile(from);
  const auto failBecause = [&](const std::string& reason) {
    return Fail(message + "The device link file " + Ostrel::ToUTF8String(from.filename()) +
                " could not be copied to file " + Ostrel::ToUTF8String(to.filename()) +
                ", because of error : " + reason);
  };
  if (!bytes) return failBecause("It cannot be read");
  // Looks for files of all three kinds, so the copy never overwrites one. It also means that the
  // file removed below, when the entry fails, is the one written here.
  if (IsProcLinkPresent(par.product, par.name)) return failBecause("File exists");
  if (to.empty() || !SaveFile(to, *bytes)) return failBecause("It cannot be written");

  // The tables are the same, so their digests hold for the copy, too. They are set before the copy
  // is handed to the registry.
  copy->SetStored(link->GetStored());
  if (registration->Put(*copy) != 0) {
    TLibrary::RemoveFile(to);
    return -1;
  }
  copy->SetRegistration(registration);
  PutStored(FindStored(copy->GetProduct(), copy->GetName()), copy);
  CountLink(copy->GetProcLinkPar(), &TProcFac::AddLinkReference);
  return 0;
}

// Gives -1 if the link isn't stored or something fails, and -2 if strategies still need it, in
// which case nothing has changed.
int TProcLinkFac::DeleteProcLink(std::string_view product, std::string_view name) {
  const auto loading = GetLibrary()->LockLoading();
  const auto link = FindStored(product, name);
  if (!link) return -1;
  if (IsInUse("device link \"" + std::string(name) + "\"",
              ListStrategiesForLink(*GetLibrary(), product, name)))
    return -2;
  KeepTables(link);
  // Asked while the link still has its registration, which PutStored takes away.
  const fs::path file = link->GetFilePath();
  // The entry first: a file without one does no harm.
  if (link->GetRegistration()->Remove(name) != 0) return -1;
  PutStored(link, nullptr);
  CountLink(link->GetProcLinkPar(), &TProcFac::RemoveLinkReference);
  if (!file.empty()) RemoveSideFiles(file);
  // If this fails the link is gone from the registry and the list all the same; just the file is
  // left.
  if (!file.empty() && !TLibrary::RemoveFile(file))
    return Fail("TProcLinkFac::DeleteProcLink : Failed to delete pl " +
                Ostrel::ToUTF8String(file.filename()));
  // The read area may have one of that name, too.
  return IsProcLinkPresent(product, name) ? LoadProcLinks() : 0;
}

void TProcLinkFac::StoreSources(const TProcLink& link) {
  const auto loading = GetLibrary()->LockLoading();
  const auto stored = FindStored(link.GetProduct(), link.GetFileName());
  // Sources are added once, and just if the caller's link has the same digests as the stored one.
  // Otherwise it was made from other tables, and its sources would say nothing about this file.
  if (!stored || !stored->GetStored().sources.empty() || stored->GetStored() != link.GetStored()) return;
  TProcLink::Digests digests = stored->GetStored();
  digests.sources = DigestOfSources(stored->GetProcLinkPar());
  // Variants get the same digests, so that they go on agreeing with the stored link.
  Links same = FindVariants(*stored);
  same.push_back(stored);
  Change([&] {
    for (const auto& each : same) each->SetStored(digests);
  });
  // The read area isn't written, so there the digest lasts as long as the link is in memory.
  if (const auto& place = stored->GetRegistration(); !place->IsReadOnly()) place->Put(*stored);
}

// A name counts as taken whatever the kind of the link. That no file is found is a normal answer
// here, so it isn't reported.
bool TProcLinkFac::IsProcLinkPresent(std::string_view product, std::string_view name) const {
  return std::ranges::any_of(kTypes, [&](FileType type) {
    return GetLibrary()
               ->SearchFile(product, name, TProcLink::GetFileExtension(type), FileName::encoded,
                            ReportMissing::no)
               .status == 0;
  });
}
