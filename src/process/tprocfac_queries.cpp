#include "process/tprocfac.h"

std::string TProcFac::GetType(std::string_view name) const {
  const auto proc = FindProc(name);
  return proc ? proc->GetType() : std::string();
}

int TProcFac::GetNrs(std::string_view name) const {
  const auto proc = FindProc(name);
  return proc ? proc->GetNrInks() : 0;
}
