/*
 * Presses are found by the inks that their headers name, loaded, and saved again, so that their
 * files hold the colours that the books have at that moment. KeepInksOfPresses does this before a
 * book loses inks. Renaming takes two steps around storing the book: paths are listed while the
 * old names still match, and those presses are saved afterwards.
 */
#include "ink/presses_of_inks.h"

#include <algorithm>
#include <functional>
#include <memory>
#include <sstream>
#include <vector>

#include "cloud/cloud_state.h"
#include "ink/book/tinkbook.h"
#include "ink/tprocink.h"
#include "library/tlibrary.h"
#include "platform/files/files.h"
#include "platform/text/messages.h"
#include "process/tprocfac.h"

namespace {

using UsesInk = std::function<bool(const ProcHeader::Ink& ink)>;

// As they print now.
std::vector<std::shared_ptr<TProc>> FindPresses(const TLibrary& library, const UsesInk& usesInk) {
  // Headers are asked first, so only presses with a matching ink are loaded. One that cannot be
  // made or loaded is left out without a message here.
  std::vector<std::shared_ptr<TProc>> presses;
  const auto processes = library.GetProcFac();
  if (!processes) return presses;
  for (const auto& proc : processes->ScanProcObjects())
    if (proc->IsInkDefined() && proc->IsDatabaseProc() &&
        std::ranges::any_of(proc->GetHeader().inks, usesInk))
      if (auto press = processes->MakeProc(proc->GetName()); press && press->Load() == 0)
        presses.push_back(std::move(press));
  return presses;
}

// What people call it stays.
bool SaveAgain(TProc& press) {
  // Read before saving, as Save may leave another name; only then is this one set again and the
  // registration flushed.
  const std::string guiName = press.GetGuiName();
  if (press.Save(press.GetName(), true) != 0) {
    error_mess_fl("The press " + press.GetName() + " needs inks that change, and cannot be saved");
    return false;
  }
  if (press.GetGuiName() == guiName) return true;
  press.SetGuiName(guiName);
  return press.GetLibrary()->GetProcFac()->FlushRegAndBuild(*press.GetRegistration()) == 0;
}

}  // namespace

std::string TellOtherInks(const TProc& arrived) {
  const auto* const press = dynamic_cast<const TProcInk*>(&arrived);
  return press ? TellInkNames(press->GetOtherInks()) : std::string();
}

std::string TellInkNames(const std::vector<TQor::InkInfo>& inks) {
  std::string names;
  for (const TQor::InkInfo& ink : inks)
    names += (names.empty() ? "" : ", ") + ink.GetInkName() + " of book " + ink.GetBookName();
  return names;
}

std::vector<TQor::InkInfo> FindOtherInks(const TProc& press, std::string_view stream) {
  if (!press.IsInkProc()) return {};
  // The stream is read into a press made just for this, so the given one lends only its kind and
  // library. An unreadable stream gives the same empty list as one without other inks.
  std::istringstream in{std::string(stream)};
  TProcInk arrived(press.GetLibrary());
  return arrived.FromBinaryStream(in) ? arrived.GetOtherInks() : std::vector<TQor::InkInfo>();
}

std::string TellNewInks(TProc& press) {
  if (!press.IsInkProc() || !press.IsDatabaseProc()) return {};
  return TellInkNames(FindOtherInks(press, ReadFile(press.GetFilePath("w")).value_or("")));
}

bool SaveNewInks(const TLibrary& library, const std::string& press) {
  const auto present = library.GetProcFac()->MakeProc(press);
  return present && present->Load() == 0 && SaveAgain(*present);
}

bool KeepInksOfPresses(const TLibrary& library, const TQor::InkInfo& ink) {
  const std::string &book = ink.GetBookName(), &name = ink.GetInkName();
  bool areKept = true;
  for (const auto& press : FindPresses(library, [&](const ProcHeader::Ink& used) {
         return EqualsCi(used.group, book) && (name.empty() || EqualsCi(used.name, name));
       })) {
    // What an edit leaves to a shared press is to be published like one of its own.
    const bool isEdited = !name.empty() && HasNewInks(*press);
    // HasNewInks had to be asked before this, since saving rewrites the file that it reads. After
    // a failure the result stays false, yet &= lets the remaining presses still be saved. Only an
    // edited press that was saved is marked.
    areKept &= SaveAgain(*press) && (!isEdited || press->GetCloudState().MarkChanged());
  }
  return areKept;
}

bool KeepInksOfPresses(TInkBook& book, TInkBook& newContent) {
  // An ink found under another name counts as lost. One lost ink is enough to save the presses
  // that use any ink of the book, as the empty name below matches them all.
  const auto isKept = [&](const InkHandle& ink) {
    const InkHandle found = newContent.GetInk(ink->GetName());
    return found && EqualsCi(found->GetName(), ink->GetName());
  };
  return std::ranges::all_of(book.GetInks(), isKept) ||
         KeepInksOfPresses(*book.GetLibrary(), {book.GetBookName(), ""});
}

std::vector<fs::path> ListPressesOfRenamedInks(const TLibrary& library, std::string_view book,
                                               const NewInkNames& names, FetchedUsers fetched) {
  std::vector<fs::path> files;
  for (const auto& press : FindPresses(library, [&](const ProcHeader::Ink& used) {
         return EqualsCi(used.group, book) && names.contains(used.name);
       })) {
    const bool isFetched = press->IsCloudCache() || press->IsUsedToBeCloud();
    if (press->IsReadOnly(TProc::CloudRights::ignored) || !press->GetCloudState().MayEdit() ||
        (isFetched && fetched == FetchedUsers::stay))
      continue;
    files.push_back(press->GetFilePath("w"));
  }
  return files;
}

void SaveNewInkNamesOfPresses(const TLibrary& library, std::span<const fs::path> files) {
  const auto processes = library.GetProcFac();
  if (!processes) return;
  for (const auto& proc : processes->ScanProcObjects())
    if (proc->IsInkDefined() && proc->IsDatabaseProc() &&
        std::ranges::count(files, proc->GetFilePath("w")) > 0) {
      // Paths that belong to no such press never get here, and a save that fails does not stop the
      // others.
      processes->ReadAgain(proc);
      SaveNewInks(library, proc->GetName());
    }
}
