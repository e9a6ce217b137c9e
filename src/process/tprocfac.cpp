/*
 * Keeps the list of a library's processes and hands out shared objects by name, by choice of inks,
 * on a background or for a colour temperature. Register reads an index or a folder of profiles and
 * gives the result to ChangeList, which swaps entries under mutex_ and then tells the processes
 * that left. Parts and copies on backgrounds are remembered by weak pointers, so a repeated
 * request finds the living object without the lists keeping it alive. MakeProcOfKind chooses the
 * class for a header, both for the standard processes and for others.
 */
#include "process/tprocfac.h"

#include <algorithm>
#include <numeric>

#include "ink/tprocink.h"
#include "library/tlibrary.h"
#include "measured/tprocmc.h"
#include "measured/tprocnandk.h"
#include "platform/icc/iccprofile.h"
#include "platform/text/messages.h"
#include "platform/text/names.h"
#include "platform/text/numbers.h"
#include "platform/text/reasons.h"
#include "process/missing_process.h"
#include "process/tproc_iccdev.h"
#include "process/tproc_part.h"
#include "process/tproc_pseudo.h"
#include "process/tproc_xyzdev.h"
#include "process/tprocempty.h"

namespace {

// Gives the constructors of all kinds one signature, so that the table below can hold them as
// plain function pointers.
template <class Kind>
std::shared_ptr<TProc> Make(std::shared_ptr<TLibrary> library, ProcHeader header) {
  return std::make_shared<Kind>(std::move(library), std::move(header));
}

struct KindOfProc {
  std::string ProcHeader::*field;  // that tells it
  std::string_view value;
  std::shared_ptr<TProc> (*make)(std::shared_ptr<TLibrary>, ProcHeader);
  bool isMeasured = false;  // bit by bit: what is not complete has a file already
};
// The first match wins and types stand before subtypes, so a header of type "lab" becomes a Lab
// process whatever its subtype says.
constexpr KindOfProc kKinds[] = {
    {&ProcHeader::type, "spec", Make<TProcReflSpec>},
    {&ProcHeader::type, "xyz", Make<TProcXYZDXX>},
    {&ProcHeader::type, "lab", Make<TProcLabD50>},
    {&ProcHeader::type, "lab_wp", Make<TProcLabDXX>},
    {&ProcHeader::subtype, "iccdevproc", Make<TProcICCDev>},
    {&ProcHeader::subtype, "inkproc", Make<TProcInk>},
    {&ProcHeader::subtype, "partproc", Make<TProcPart>},
    {&ProcHeader::subtype, TProcXYZDev::kSubType, Make<TProcXYZDev>, true},
    {&ProcHeader::subtype, "mc", Make<TProcMC>, true},
    {&ProcHeader::subtype, "nandk", Make<TProcNAndK>, true},
};

// They are answered as if an index held them.
std::vector<ProcHeader> StandardHeaders() {
  std::vector<ProcHeader> headers;
  for (const std::string_view type : {"spec", "xyz", "lab", "lab_wp", "mon"}) {
    ProcHeader header = MakeHeaderOfKind(type);
    header.name = type;
    header.isInDatabase = header.supportsColourDatabase = true;
    headers.push_back(std::move(header));
  }
  // Relies on "mon" being the last type in the loop above. It gets three inks because a screen
  // with any other number is refused when it loads.
  ProcHeader& monitor = headers.back();
  monitor.name = "calibrator";
  monitor.subtype = "xyzdevproc";
  monitor.inks = {{"R_ph", "rgb"}, {"G_ph", "rgb"}, {"B_ph", "rgb"}};
  return headers;
}

}  // namespace

std::shared_ptr<TProc> MakeProcOfKind(std::shared_ptr<TLibrary> library, ProcHeader header) {
  // Older libraries name no kind where a file of measurements tells the colours.
  const bool hasOlderFile = EqualsCi(header.type, "print") || EqualsCi(header.type, "mon");
  // A complete "print" header without a subtype thus becomes a measured press. One that is not
  // complete keeps its empty subtype and ends as a header alone.
  if (header.subtype.empty() && header.isComplete && hasOlderFile) header.subtype = TProcXYZDev::kSubType;

  const auto isKind = [&](const KindOfProc& kind) { return EqualsCi(header.*kind.field, kind.value); };
  const auto* const kind = std::ranges::find_if(kKinds, isKind);
  // An incomplete "iccdevproc" becomes a TProcEmpty, but an incomplete "mc" already gets its own
  // class, since its measurements are still being added.
  const bool hasClass = kind != std::end(kKinds) && (header.isComplete || kind->isMeasured);
  return (hasClass ? kind->make : Make<TProcEmpty>)(std::move(library), std::move(header));
}

// ---- listing ----

int TProcFac::SetLibrary(std::shared_ptr<TLibrary> library) {
  TQorObjFac::SetLibrary(std::move(library));
  std::vector<std::shared_ptr<TProc>> procs;
  for (ProcHeader& header : StandardHeaders())
    procs.push_back(MakeProcOfKind(GetLibrary(), std::move(header)));
  const std::scoped_lock lock(mutex_);
  for (const auto& proc : procs) procs_.Add(proc, TProcTable::Keep::always);
  return 0;
}

int TProcFac::RegisterProcessIndex(std::string_view file, const fs::path& folder, bool readOnly) {
  // An empty folder is handed on as it is, so that Register refuses it. Joined with the file name
  // it would become a path relative to the working directory.
  return Register(folder.empty() ? folder : folder / Ostrel::FromUTF8String(file), readOnly,
                  TProcRegAndBuild::OpenIndex);
}

int TProcFac::RegisterICCProfiles(const fs::path& folder, bool readOnly) {
  return Register(folder, readOnly, TProcRegAndBuild::OpenIccFolder);
}

int TProcFac::Register(const fs::path& place, bool readOnly, decltype(TProcRegAndBuild::OpenIndex)& open) {
  if (place.empty()) return -1;
  // Held to the end, so that no other thread registers the same place between the search and the
  // entry in the list. The list itself is searched in a copy, without mutex_.
  const auto loading = GetLibrary()->LockLoading();
  const auto known = Registrations();
  const auto found = std::ranges::find(known, place, [](const auto& r) { return r->GetPath(); });
  const Registration registration = found == known.end() ? open(GetLibrary(), place, readOnly) : *found;
  if (found != known.end()) {
    // Nothing is read again for an unchanged place; the answer is that of the earlier reading.
    if (!registration->HasChanged()) return registration->GetErrorCode() == 0 ? 0 : -1;
    // What is listed and not written yet would be lost.
    FlushRegAndBuild(*registration);
  }

  // Offers the reader the objects that are already listed from this same place, because others
  // compare processes by pointer. One of the same name from another place is not offered.
  auto procs = registration->Read([&](const std::string& name) {
    auto proc = FindProc(name);
    return proc && proc->GetRegistration() == registration ? proc : nullptr;
  });
  ChangeList(
      [&](TProcTable& list) {
        // Done inside the callback because ChangeList holds mutex_ there.
        if (found == known.end()) registrations_.push_back(registration);
        return list.RemoveAllOf(*registration);
      },
      std::move(procs));
  return registration->GetErrorCode() == 0 ? 0 : -1;
}

// The callback runs under mutex_, so it may change the lists and do no more. Taking off and
// putting on happen under one lock, and nobody finds a process missing in between.
void TProcFac::ChangeList(const std::function<Procs(TProcTable& list)>& takeOff, Procs putOn) {
  Procs takenOff, gone;
  {
    const std::scoped_lock lock(mutex_);
    takenOff = takeOff(procs_);
    for (const auto& proc : putOn) procs_.Add(proc, TProcTable::Keep::always);
  }
  // Sorted by address, as the comparison and the set difference need it, and only after adding,
  // which keeps the order of listing. Taking off A and B and putting on B and C leaves A as gone.
  // With the same objects on both sides nothing has changed, and the change number stays.
  for (Procs* const procs : {&takenOff, &putOn}) std::ranges::sort(*procs);
  if (takenOff == putOn) return;
  std::ranges::set_difference(takenOff, putOn, std::back_inserter(gone));
  // Told without mutex_, since a process may do more than touch the lists when it leaves.
  for (const auto& proc : gone) proc->LeaveLibrary();
  GetLibrary()->RaiseChangeNumber();
}

std::vector<TProcFac::Registration> TProcFac::Registrations() const {
  const std::scoped_lock lock(mutex_);
  return registrations_;
}

bool TProcFac::HasOutsideChanges() const {
  const auto loading = GetLibrary()->LockLoading();
  return std::ranges::any_of(Registrations(), [](const auto& r) { return r->HasChanged(); });
}

int TProcFac::Clear() {
  const auto loading = GetLibrary()->LockLoading();
  std::vector<Registration> registrations;
  TProcTable procs;
  // Declared last, so it is released first. The swapped-out processes and registrations are then
  // destroyed without mutex_, but still under the loading lock, which was declared before them.
  const std::scoped_lock lock(mutex_);
  std::swap(registrations, registrations_);
  std::swap(procs, procs_);
  return 0;
}

// ---- handing out ----

std::shared_ptr<TProc> TProcFac::FindProc(std::string_view name) const {
  const std::scoped_lock lock(mutex_);
  return procs_.Find(name);
}

std::shared_ptr<TProc> TProcFac::FindPresentProc(std::string_view name) {
  const auto proc = FindProc(name);
  // Only a listed process made of inks can be outdated, so all others are answered without taking
  // the loading lock.
  if (!proc || !proc->IsInkDefined() || !proc->IsDatabaseProc()) return proc;
  const auto loading = GetLibrary()->LockLoading();
  const auto successor = proc->MakeSuccessor();
  if (!successor) return proc;
  // Those who hold the old object keep it, while the name leads to the successor from now on.
  ChangeList(
      [&](TProcTable& list) {
        list.Remove(proc);
        return Procs{proc};
      },
      {successor});
  return successor;
}

std::shared_ptr<TProc> TProcFac::MakeProc(std::string_view name) {
  // An empty name is answered without a message, unlike an unknown one or a process in error.
  if (name.empty()) return nullptr;
  auto proc = AddProcReference(FindPresentProc(name));
  if (!proc) error_mess_fl(ExplainMissingProcess(*this, name));
  return proc;
}

std::shared_ptr<TProc> TProcFac::AddProcReference(std::shared_ptr<TProc> proc) {
  if (!proc || proc->GetErrorCode() != 0) return nullptr;
  const auto base = proc->GetBaseProc();
  return base && base->GetErrorCode() == 0 ? proc : nullptr;
}

std::shared_ptr<TProc> TProcFac::MakeProc(std::string_view name, std::span<const int> inks) {
  const auto loading = GetLibrary()->LockLoading();
  const auto whole = MakeProc(name);
  // An empty choice of inks gives null, not the whole process.
  return whole && !inks.empty() ? MakePart(whole, inks) : nullptr;
}

std::shared_ptr<TProc> TProcFac::MakePart(const std::shared_ptr<TProc>& whole, std::span<const int> inks) {
  // A part of a part is one of the process behind both.
  const auto base = whole->GetBaseProc();
  std::vector<int> places;
  for (const int ink : inks) {
    if (ink < 0 || ink >= whole->GetNrInks()) return nullptr;
    // Translates numbers of the given process into those of its base. For a part with inkIds {3,
    // 1}, asking for ink 0 means ink 3 of the base.
    places.push_back(whole->GetHeader().inkIds[ink]);
  }
  std::vector<int> all(base->GetNrInks());
  std::iota(all.begin(), all.end(), 0);
  // Only the full set in its own order is the process itself: with two inks {0, 1} gives the base,
  // but {1, 0} makes a part.
  if (places == all) return base;

  // A part holds its process, so the address stands for no other one as long as the part lives.
  const std::pair key(std::as_const(base).get(), places);
  {
    const std::scoped_lock lock(mutex_);
    // Clears out parts that nobody holds any more, which would otherwise pile up in the map.
    std::erase_if(parts_, [](const auto& part) { return part.second.expired(); });
    const auto found = parts_.find(key);
    if (auto part = found == parts_.end() ? nullptr : found->second.lock()) return part;
  }
  // Made between the two locks, because nothing may be made under mutex_. The callers here hold
  // the loading lock, which keeps a second thread from making the same part meanwhile.
  const auto part = std::make_shared<TProcPart>(base, places, MakeUniqueName());
  const std::scoped_lock lock(mutex_);
  parts_[key] = part;
  procs_.Add(part, TProcTable::Keep::whileHeld);
  return part;
}

std::shared_ptr<TProc> TProcFac::MakeProc(const std::shared_ptr<TProc>& proc,
                                          std::shared_ptr<const TWFC> background) {
  const auto loading = GetLibrary()->LockLoading();
  return AddProcReference(proc) ? PutOn(proc, background) : nullptr;
}

// A process without a background of its own is the answer itself. For others this is null when no
// entry knows them, or when the process on paper is no longer alive.
std::shared_ptr<TProc> TProcFac::FindOnPaper(const std::shared_ptr<TProc>& proc) {
  if (!proc->GetWFC()) return proc;
  const std::scoped_lock lock(mutex_);
  for (const auto& [onPaper, onBackground] : onBackgrounds_)
    if (onBackground.lock() == proc) return onPaper.lock();
  return nullptr;
}

std::shared_ptr<TProc> TProcFac::PutOn(const std::shared_ptr<TProc>& proc,
                                       const std::shared_ptr<const TWFC>& background) {
  if (proc->IsPseudoProc() || proc->IsOnBackground(background.get())) return proc;
  if (proc->IsPartProc()) {
    // The base is moved to the background and the same inks are taken from it again, so equal
    // parts on equal backgrounds are one object too.
    const auto base = PutOn(proc->GetBaseProc(), background);
    return base ? MakePart(base, proc->GetHeader().inkIds) : nullptr;
  }
  const auto onPaper = FindOnPaper(proc);
  if (onPaper && !background) return onPaper;
  std::vector<std::shared_ptr<TProc>> known;
  {
    const std::scoped_lock lock(mutex_);
    std::erase_if(onBackgrounds_, [](const OnBackground& entry) { return entry.proc.expired(); });
    // Collects strong pointers, so the candidates stay alive once the lock is released. Some can
    // be null, when the last holder let go after the clearing above; the loop below skips those.
    for (const auto& [paper, onBackground] : onBackgrounds_)
      if (onPaper && paper.lock() == onPaper) known.push_back(onBackground.lock());
  }
  // Backgrounds are compared without the lock: that may read an ink book. The process may have got other
  // inks.
  for (const auto& other : known)
    if (other && other->GetInkInfo() == proc->GetInkInfo() && other->IsOnBackground(background.get()))
      return other;

  auto copy = proc->Copy(proc->GetName(), background);
  if (!copy) return nullptr;
  copy->SetGuiName(proc->GetGuiName());
  const std::scoped_lock lock(mutex_);
  // An entry always names the process on paper first. Without a background the copy is that
  // process, made because the former one is gone, and the next request for it finds it here.
  if (background)
    onBackgrounds_.push_back({onPaper ? onPaper : proc, copy});
  else
    onBackgrounds_.push_back({copy, proc});
  return copy;
}

template <class Kind>
std::shared_ptr<TProc> TProcFac::MakePseudoProc(std::string_view prefix, double kelvin) {
  const std::string name = std::string(prefix) + FormatNumber(kelvin);
  const auto loading = GetLibrary()->LockLoading();
  const auto known = std::dynamic_pointer_cast<Kind>(FindProc(name));
  // A known process counts only while its light is still the library's illuminant for this
  // temperature. Otherwise a new one takes its name, and holders of the old one keep theirs.
  if (known && known->GetLight() == GetLibrary()->GetIlluminant(kelvin)) return known;
  const auto proc = std::make_shared<Kind>(GetLibrary(), kelvin);
  if (proc->GetErrorCode() != 0) return nullptr;
  proc->SetName(name);
  const std::scoped_lock lock(mutex_);
  // Removed and added under one lock, so the name is never free in between.
  if (known) procs_.Remove(known);
  procs_.Add(proc, TProcTable::Keep::always);
  return proc;
}

std::shared_ptr<TProc> TProcFac::MakeXYZProc(double kelvin) {
  return MakePseudoProc<TProcXYZDXX>("xyz_", kelvin);
}

std::shared_ptr<TProc> TProcFac::MakeLabProc(double kelvin) {
  return MakePseudoProc<TProcLabD50>("lab_", kelvin);
}

std::string ExplainMissingProcess(const TProcFac& processes, std::string_view name) {
  const FoundFile file = processes.GetLibrary()->SearchFile("icc", name, {}, FileName::encoded,
                                                            ReportMissing::no, kProfileFileSet);
  // A profile is blamed only when its file was found and fails to open; the tables are left out,
  // as the check does not need them. In all other cases the message is built from the names that
  // are listed.
  const bool isDamaged =
      !name.empty() && file.status == 0 && TICCDeviceProf::WithoutTables(file.path).GetError() != 0;
  return isDamaged ? "The profile " + Ostrel::ToUTF8String(file.path) + " is damaged, or none."
                   : ThereIsNo("process", name, processes.ScanProcesses());
}
