#include <fstream>

#include "platform/icc/iccprofile.h"
#include "process/tprocfac.h"

bool TProcFac::IsICCProfileFile(const fs::path& file) {
  std::string start(128, '\0');
  std::ifstream in(file.native(), std::ios::binary);
  return in.read(start.data(), start.size()) && TICCHead(start).ErrNo() == 0;
}
