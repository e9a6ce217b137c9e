#include <cstdint>
#include <cstdlib>
#include <fstream>

#include "library/tlibrary.h"
#include "platform/files/files.h"
#include "platform/icc/iccprofile.h"
#include "process/tproc.h"
#include "process/tproc_registration.h"

namespace {

const auto library = std::make_shared<TLibrary>("", "");
const TemporaryFolder folder;

std::shared_ptr<TProc> NoneListed(const std::string&) { return nullptr; }

}  // namespace

// Any file can lie where an index or a profile is expected. A profile read without its tables tells the same
// inks as the whole one.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const fs::path file = folder.Path() / "file";
  std::ofstream(file.native(), std::ios::binary).write(reinterpret_cast<const char*>(data), size);
  TProcRegAndBuild::OpenIndex(library, file, false)->Read(NoneListed);
  const auto profiles = TProcRegAndBuild::OpenIccFolder(library, folder.Path(), false)->Read(NoneListed);

  const TICCDeviceProf whole(file);
  if (whole.GetError() != 0) return 0;
  if (profiles.size() != 1 || profiles[0]->GetNrInks() != whole.GetNrInks() ||
      profiles[0]->GetType() != whole.GetType())
    std::abort();
  return 0;
}
