/*
 * Makes processes from binary streams, buffers, native files and ICC profiles. Native data passes
 * through MakeProcFromBinaryStream, which lets ReadProc find the right class and then settles what
 * happens if the name is taken. A file import adds a check of the digest before that and one of
 * the inks after it. ICC profiles take a way of their own and are saved at once, while the others
 * are only listed or handed back.
 */
#include <algorithm>
#include <fstream>
#include <sstream>

#include "ink/presses_of_inks.h"
#include "library/tlibrary.h"
#include "platform/files/files.h"
#include "platform/icc/iccmethod.h"
#include "platform/icc/iccprofile.h"
#include "platform/text/digests.h"
#include "platform/text/messages.h"
#include "process/tproc_iccdev.h"
#include "process/tprocempty.h"
#include "process/tprocfac.h"

// Reads the data twice: first as an empty process, just to learn the subtype, then from the same
// place with the class that fits. The stream must therefore be able to seek.
std::shared_ptr<TProc> TProcFac::ReadProc(std::istream& in, const TProc::Progress& progress) const {
  const auto start = in.tellg();
  TProcEmpty firstLook(GetLibrary());
  firstLook.FromBinaryStream(in);
  if (firstLook.GetErrorCode() != 0) return nullptr;
  // The first look may have run into the end, and seekg does nothing on a stream that has failed.
  in.clear();
  in.seekg(start);

  ProcHeader kind;
  kind.subtype = firstLook.GetSubType();
  kind.isComplete = true;
  auto proc = MakeProcOfKind(GetLibrary(), std::move(kind));
  const bool isRead = !proc->IsEmptyProc() && proc->FromBinaryStream(in, progress);
  return isRead && !proc->GetName().empty() && !proc->LacksPaper() ? AddProcReference(proc) : nullptr;
}

std::shared_ptr<TProc> TProcFac::MakeProcFromBinaryStream(std::istream& in, std::string_view name,
                                                          IfExists ifExists,
                                                          const TProc::Progress& progress) {
  // Held from the search for the name until the process is listed, so that others who take this
  // lock can't add the same name in between.
  const auto loading = GetLibrary()->LockLoading();
  const auto proc = ReadProc(in, progress);
  if (!proc) return nullptr;
  proc->SetName(name);

  if (const auto existing = FindProc(proc->GetName())) {
    bool failed = false;
    switch (ifExists) {
      case IfExists::Refuse:
        error_mess_fl("TProcFac::MakeProcFromBinaryStream : Such a process exists, we do not make it new: " +
                      existing->GetName());
        return nullptr;
      case IfExists::Replace:
        return proc;
      case IfExists::UseExisting:
        // If a hash can't be made, the contents count as different and the process gets a new
        // name.
        if (existing->GetContentHash(failed) == proc->GetContentHash(failed) && !failed) return existing;
        [[fallthrough]];
      case IfExists::NewName:
        // The wanted name must be noted before SetName replaces it with the random one.
        proc->SetProposedName(proc->GetName());
        proc->SetName(MakeUniqueName());
    }
  }
  const std::scoped_lock lock(mutex_);
  // The list keeps it only while somebody holds it, so a caller that drops the result gives it up.
  // KeepListed makes it stay.
  procs_.Add(proc, TProcTable::Keep::whileHeld);
  return proc;
}

std::shared_ptr<TProc> TProcFac::MakeProcFromBuffer(std::string_view bytes) {
  std::istringstream in{std::string(bytes)};
  return MakeProcFromBinaryStream(in, {}, IfExists::UseExisting);
}

std::shared_ptr<TProc> TProcFac::MakeProcImport(const fs::path& file, IfExists ifExists,
                                                std::string_view name, TProc::ProcessList* streams) {
  const auto fail = [&file](const std::string& why) {
    error_mess_fl("TProcFac::MakeProcImport : " + why + " import file " + Ostrel::ToUTF8String(file));
    return nullptr;
  };
  auto content = ReadFile(file);
  if (!content) return fail("Cannot open");
  // Those of older programs have none.
  if (const auto digest = TakeDigest(*content); digest && *digest != MD5String(*content))
    return fail("Damaged");
  std::istringstream in(*std::move(content));
  auto proc = MakeProcFromBinaryStream(in, name, ifExists);
  if (!proc) return fail("Cannot take a process from");
  // view() gives the whole content, however far the stream has been read.
  if (const std::string others = TellInkNames(FindOtherInks(*proc, in.view())); !others.empty())
    return fail("The library has its own ink " + others + ", which is not the same as in the");
  // This reads on from where the process ended, so it has to follow MakeProcFromBinaryStream.
  if (streams) *streams = ReadProcessList(in);
  return proc;
}

std::shared_ptr<TProc> TProcFac::ImportICCProfile(const fs::path& file, std::string_view name) {
  const auto content = ReadFile(file);
  // A file that can't be read is treated as empty content here, and the branch below tells the
  // cause.
  const auto proc = std::make_shared<TProcICCDev>(GetLibrary(), content.value_or(""));
  if (proc->GetErrorCode() != 0) {
    const std::string path = "\"" + Ostrel::ToUTF8String(file) + "\"";
    const TICCHead head(content.value_or(""));
    // A header that speaks of 5000 bytes in a file of 3000 is told as cut off, not as a wrong kind
    // of file.
    const bool isCutOff = head.ErrNo() == 0 && head.GetProfileSize() > content->size();
    error_mess_fl(!content   ? "There is no file " + path + "."
                  : isCutOff ? path + " is cut off: it has " + std::to_string(content->size()) + " of " +
                                   std::to_string(head.GetProfileSize()) + " bytes."
                             : path + " is no ICC profile of a press or screen.");
    return nullptr;
  }
  // Tested before saving, so a profile that can't tell its colours leaves nothing in the library.
  if (!proc->GetProfile()->GetMethod({TICCMethodContext::ToXYZ, TICCMethodContext::kAnyIntent})) {
    error_mess_fl("\"" + Ostrel::ToUTF8String(file) +
                  "\" doesn't tell what its inks print: the profile lacks a " +
                  "table from device values to Lab, or has one for other inks than its header says.");
    return nullptr;
  }
  proc->SetName(name);  // which messages tell
  // An existing process is not overwritten. The answer is what the library makes for the name, not
  // the object that read the file.
  return proc->Save(name, false) == 0 ? MakeProc(name) : nullptr;
}

// Looks at the 128 bytes of an ICC header only. A shorter file gives false, and true doesn't
// promise that ImportICCProfile will take the file.
bool TProcFac::IsICCProfileFile(const fs::path& file) {
  std::string start(128, '\0');
  std::ifstream in(file.native(), std::ios::binary);
  return in.read(start.data(), start.size()) && TICCHead(start).ErrNo() == 0;
}

// Goes by the extension in any letter case and doesn't open the file.
bool TProcFac::IsNativeProcessFile(const fs::path& file) {
  constexpr std::string_view extensions[] = {".meas", ".mon", ".proc"};
  return std::ranges::any_of(
      extensions, [&](std::string_view extension) { return EqualsCi(extension, file.extension().native()); });
}
