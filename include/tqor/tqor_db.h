#pragma once

#include <memory>
#include <string>
#include <vector>

#include "tqor/inkinfo.h"
#include "tqor/library.h"
#include "tqor/procinfo.h"

namespace TQor {

// Who uses a resource. Links and their products stand side by side.
struct ProcReferences {
  std::vector<std::string> strategies{}, procLinks{}, products{};
};

}  // namespace TQor

// What a library knows of its processes by name, and the index that lists them. For an empty library or an
// unknown name the answer is in brackets; functions that answer an int answer 0 when done and -1 when not.

// Registers a process that is still to be measured, or whose file the host writes itself. `white` and `full`
// are what people see for no ink and for a solid. TQorDB_ProcFlush writes the index.
TQOR_EXPORT int TQorDB_ProcAdd(std::shared_ptr<TQorLibrary> library, const char* name, const char* type,
                               double white, double full, int inks, int spectrumLength,
                               const double* spectrum, const char* const* inkNames,
                               const char* const* bookNames, int blackInk, int isComplete, int isProof,
                               const TQor::ProcInfo& info);
TQOR_EXPORT int TQorDB_ProcFlush(std::shared_ptr<TQorLibrary> library);
// With its files. -2 when somebody holds it, unless it goes all the same: then that object lives on.
TQOR_EXPORT int TQorDB_ProcRem(std::shared_ptr<TQorLibrary> library, const char* name, bool evenInUse);
TQOR_EXPORT int TQorDB_ProcCopy(std::shared_ptr<TQorLibrary> library, const char* from, const char* to,
                                bool overwrite);

TQOR_EXPORT int TQorDB_ProcGetNrs(std::shared_ptr<TQorLibrary> library, const char* name);  // its inks (0)
TQOR_EXPORT std::vector<TQor::InkInfo> TQorDB_ProcInkInfo(std::shared_ptr<TQorLibrary> library,
                                                          const char* name);                         // (none)
TQOR_EXPORT std::string TQorDB_ProcGetType(std::shared_ptr<TQorLibrary> library, const char* name);  // ("")
// The file that the process was listed from, for an ICC profile its folder ("").
TQOR_EXPORT std::string TQorDB_ProcGetPath(std::shared_ptr<TQorLibrary> library, const char* name);

// The names of all processes of a type, such as "print"; of every type when it is empty.
TQOR_EXPORT std::vector<std::string> TQorDB_ProcScan(std::shared_ptr<TQorLibrary> library, const char* type);
