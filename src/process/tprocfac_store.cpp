/*
 * Keeps the list of processes and what is stored of them in step while processes are added,
 * replaced, copied, written and removed. Operations that change both take the loading lock, and
 * mutex_ guards the list itself for short moments. ChangeList gets a function that tells which
 * processes leave the list, and the ones that enter it. A process belongs to a registration, which
 * writes and removes its stored form. Edits only mark it as modified, until a flush hands it to
 * that registration.
 */
#include <algorithm>

#include "devicelink/cached_profile.h"
#include "ink/database/tinkdatabase.h"
#include "library/dependent_strategies.h"
#include "library/tlibrary.h"
#include "platform/text/messages.h"
#include "platform/text/names.h"
#include "platform/text/words.h"
#include "process/dependent_links.h"
#include "process/missing_process.h"
#include "process/tprocfac.h"

namespace {

// Whether somebody holds a listed process besides the list and the function that asks.
bool IsHeld(const std::shared_ptr<TProc>& proc) { return proc.use_count() > 2; }

// A process without a registration counts as not writable.
bool IsListedInWritable(const TProc& proc) {
  const auto& registration = proc.GetRegistration();
  return registration && !registration->IsReadOnly();
}

int RemoveStored(TProc& proc) {
  // If the registration refuses, the cached ICC profile and the cloud metadata must stay, as the
  // process does.
  if (proc.GetRegistration()->Remove(proc) != 0) return -1;
  RemoveCachedICC(proc);
  proc.RemoveCloudMetadata();
  return 0;
}

// What is left of a process when another one was saved under its name.
void RemoveRest(TProc& older, TProc& newer) {
  // Only what the newer process doesn't share may go. With the same registration or the same file,
  // removing the older one's would take away what was just saved. Cloud metadata stays if the
  // newer one is a cloud copy.
  if (older.GetRegistration() != newer.GetRegistration()) older.GetRegistration()->Remove(older);
  if (const fs::path file = older.GetFilePath("w"); file != newer.GetFilePath("w"))
    TLibrary::RemoveFile(file);
  if (!newer.IsCloudCache()) older.RemoveCloudMetadata();
}

}  // namespace

// Read-only registrations are passed over, and null means that no writable one fits both kind and
// folder.
std::shared_ptr<TProcRegAndBuild> TProcFac::FindRegAndBuild(TProcRegAndBuild::Kind kind,
                                                            std::string_view subFolder) const {
  const auto all = Registrations();
  const auto found = std::ranges::find_if(all, [&](const Registration& registration) {
    return !registration->IsReadOnly() && registration->GetKind() == kind &&
           registration->GetSubFolder() == subFolder;
  });
  return found == all.end() ? nullptr : *found;
}

// ---- adding ----

int TProcFac::AddProc(ProcHeader header) {
  if (header.name.empty() || header.name.size() > kLongestProcName || header.inks.size() > kMostInks)
    return -1;
  const auto loading = GetLibrary()->LockLoading();
  header.registration = FindRegAndBuild(TProcRegAndBuild::Kind::Index, "cmn");
  // Looked up under the lock, so that two callers can't both add the same name.
  if (!header.registration || FindProc(header.name)) return -1;
  header.fileName = header.name;
  header.sourcePath = header.registration->GetPath();
  header.isSpectral = IsSpectralKind(header.type, header.subtype);
  header.isInDatabase = true;
  const auto proc = MakeProcOfKind(GetLibrary(), std::move(header));
  // No process leaves the list, hence the empty answer.
  ChangeList([](TProcTable&) { return Procs(); }, {proc});
  // Nothing is written here. The mark makes the next flush store the new process.
  proc->SetModified(true);
  return 0;
}

int TProcFac::KeepProc(const std::shared_ptr<TProc>& proc) {
  if (!AddProcReference(proc)) return -1;
  const auto loading = GetLibrary()->LockLoading();
  // It counts as written from now on, so a flush leaves it out until it is edited again.
  proc->SetModified(false);
  // Shared processes have a place of their own: a program that was killed while it moved one has left it in
  // both.
  const auto isOfSameKind = [&](const TProc& listed) {
    return IsListedInWritable(listed) &&
           listed.GetRegistration()->GetKind() == proc->GetRegistration()->GetKind();
  };
  Procs older;
  ChangeList(
      [&](TProcTable& list) {
        // Each removal lets Find reach the next process of that name. The first goes in any case,
        // and further ones only if they are writable and of the same kind as the new one. A
        // writable one followed by a read-only one thus loses the first and keeps the second.
        while (const auto listed = list.Find(proc->GetName())) {
          if (!older.empty() && !isOfSameKind(*listed)) break;
          list.Remove(listed);
          older.push_back(listed);
        }
        // The process may be listed already, perhaps under another name, and must not end up there
        // twice.
        list.Remove(proc);
        return older;
      },
      {proc});
  // The loop above may have met the process itself, whose storage must stay. Read-only ones lose
  // their place in the list but not what is stored.
  for (const auto& each : older)
    if (each != proc && IsListedInWritable(*each)) RemoveRest(*each, *proc);
  return 0;
}

void TProcFac::ReadAgain(const std::shared_ptr<TProc>& proc) {
  const auto loading = GetLibrary()->LockLoading();
  // Null leaves the list as it is. Otherwise a new object takes the place, and whoever holds the
  // old one goes on with that.
  const auto now = proc->GetRegistration()->ListAnew(*proc);
  if (!now) return;
  ChangeList(
      [&](TProcTable& list) {
        list.Remove(proc);
        return Procs{proc};
      },
      {now});
}

void TProcFac::KeepListed(const std::shared_ptr<TProc>& proc) {
  if (proc->IsDatabaseProc()) return;
  const std::scoped_lock lock(mutex_);
  // Another process may have the name by now, and then this one is not put back.
  if (procs_.Find(proc->GetName()) != proc) return;
  procs_.Remove(proc);
  procs_.Add(proc, TProcTable::Keep::always);
}

// A failed copy gives -1 just as a missing source does, but only the missing source is explained
// here.
int TProcFac::ProcCopy(std::string_view from, std::string_view to, bool overwrite) {
  const auto source = FindProc(from);
  if (!source) error_mess_fl(ExplainMissingProcess(*this, from));
  const auto copy = source ? source->Copy(to) : nullptr;
  return copy ? copy->Save(to, overwrite) : -1;
}

std::string TProcFac::MakeUniqueName(std::string_view prefix, std::string_view extension) const {
  constexpr std::size_t kRandomLetters = 16;
  const std::string end = extension.empty() ? std::string() : "." + std::string(extension);
  // The prefix is cut so that the 16 random letters and the extension still fit. With the
  // extension "mon" it may have 20 characters fewer than kLongestProcName.
  const std::string_view start =
      CutText(prefix.empty() ? ProcTopicPrefix : prefix, kLongestProcName - kRandomLetters - end.size());
  return MakeRandomName(start) + end;
}

// ---- writing ----

int TProcFac::FlushRegAndBuild(TProcRegAndBuild& registration) {
  const auto loading = GetLibrary()->LockLoading();
  auto changed = ScanProcObjects();
  std::erase_if(changed, [&](const auto& proc) {
    return proc->GetRegistration().get() != &registration || !proc->IsModified();
  });
  // One that can't note its edits is left out and stays modified. The rest are still written, but
  // the result is -1.
  const auto refused = std::erase_if(changed, [](const auto& proc) { return !proc->NoteEdits(); });
  if (registration.PutChanges(changed) != 0) return -1;
  // Reached only when writing succeeded; after a failure the marks remain and the next flush tries
  // again.
  for (const auto& proc : changed) proc->SetModified(false);
  return refused == 0 ? 0 : -1;
}

int TProcFac::Flush() {
  int result = 0;
  // A registration that fails doesn't keep the others from being written.
  for (const Registration& registration : Registrations())
    if (!registration->IsReadOnly() && FlushRegAndBuild(*registration) != 0) result = -1;
  return result;
}

// ---- removing ----

int TProcFac::RemoveProc(std::string_view name, InUse inUse) {
  // The result is -1 if the process can't be removed, and -2 if it is in use and `keep` was asked
  // for.
  const auto loading = GetLibrary()->LockLoading();
  const auto proc = FindProc(name);
  if (!proc || !IsListedInWritable(*proc)) {
    error_mess_fl(proc
                      ? "The process \"" + proc->GetName() + "\" came with the library, and can't be removed."
                      : ExplainMissingProcess(*this, name));
    return -1;
  }
  const auto inks = GetLibrary()->GetInkDatabase();
  if (inUse == InUse::keep) {
    // At this point the list and `proc` account for two handles, so a third belongs to somebody
    // else.
    const bool isHeld = IsHeld(proc);
    const std::string what = "process \"" + proc->GetName() + "\"";
    if (IsInUse(what, ListStrategiesForProfile(*GetLibrary(), name),
                ListLinksForProcess(*GetLibrary(), name)))
      return -2;
    const auto books = inks ? inks->GetBooksOfPress(name) : std::vector<std::string>();
    if (isHeld || !books.empty()) {
      error_mess_fl("The " + what + " is in use" +
                    (books.empty() ? "." : " by the ink book \"" + books.front() + "\"."));
      return -2;
    }
  }
  // The books must secure their colours while the process is still there to give them. If that
  // fails, nothing has been removed yet.
  if (inUse == InUse::removeToo && inks && !inks->KeepColoursOfPress(name)) return -1;
  // Off the list first: from then on nobody gets it any more, and whoever has it goes on with its colours.
  {
    const std::scoped_lock lock(mutex_);
    procs_.Remove(proc);
  }
  // Off the list, `proc` is the only handle unless somebody else uses the process. For them it is
  // loaded now, before its stored data goes.
  if (proc.use_count() > 1) proc->Load();
  if (RemoveStored(*proc) != 0) {
    const std::scoped_lock lock(mutex_);
    // The stored form is still there, so the process must be found again.
    procs_.Add(proc, TProcTable::Keep::always);
    return -1;
  }
  proc->LeaveLibrary();
  GetLibrary()->RaiseChangeNumber();
  return 0;
}

// ---- those that nobody uses ----

void TProcFac::ChangeUnused(const TProc& proc, const std::function<void()>& change) const {
  // Runs `change` only if nobody uses the process. It runs with mutex_ held, so nobody can fetch a
  // handle from the list meanwhile.
  WhileUnusedLinksRest(*GetLibrary(), proc, [&](int ofLinks) {
    const std::scoped_lock lock(mutex_);
    const auto listed = procs_.Find(proc.GetName());
    // With two handles of resting links, five are known, and a sixth means that the process is in
    // use.
    const int known = 3 + ofLinks;  // of the list, of the caller, and this one
    // Unlike counting handles, taking one more makes sure that this thread sees what others did with theirs.
    if (listed.get() == &proc && listed.use_count() <= known && procs_.Find(proc.GetName()) == listed)
      change();
  });
}

// ---- counting links ----

int TProcFac::CountLink(std::string_view name, void (TProc::*count)()) {
  // Finding the process and counting happen under one lock, so it can't be removed between them by
  // RemoveProc. A missing one gives -1.
  const auto loading = GetLibrary()->LockLoading();
  const auto proc = FindProc(name);
  if (!proc) return -1;
  (*proc.*count)();
  return 0;
}

int TProcFac::AddLinkReference(std::string_view name) { return CountLink(name, &TProc::IncrExtRef); }
int TProcFac::RemoveLinkReference(std::string_view name) { return CountLink(name, &TProc::DecrExtRef); }
