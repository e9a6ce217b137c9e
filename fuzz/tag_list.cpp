#include <boost/filesystem/operations.hpp>
#include <cstdint>
#include <cstdlib>

#include "library/tlibrary.h"
#include "platform/colour/illuminantfactory.h"
#include "platform/files/files.h"
#include "process/minimal_tag.h"
#include "process/tproc.h"
#include "process/tprocfac.h"

namespace {

// In memory, as presses and screens are stored.
const TemporaryFolder folder("/dev/shm");

std::shared_ptr<TLibrary> MakeLibrary() {
  const fs::path& root = folder.Path();
  for (const fs::path& place : {root / "r/cmn", root / "w/cmn"}) fs::create_directories(place);
  SaveFile(root / "r/cmn/zelqor_proc.res", "[proc_global]\nnrop = 0\n");
  TIlluminantFactory::WriteStandardIlluminants(root / "r/cmn");
  auto library = std::make_shared<TLibrary>(root, fs::path());
  library->Load();
  return library;
}

}  // namespace

// A list that was read is written as the same bytes from then on, and its processes load or are refused.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const auto read = QorIF_tag_list_set_dblock({reinterpret_cast<const char*>(data), size});
  if (!read) return 0;
  const std::string written = QorIF_tag_list_get_dblock(*read);
  const auto again = QorIF_tag_list_set_dblock(written);
  if (!again || QorIF_tag_list_get_dblock(*again) != written) std::abort();
  static const auto library = MakeLibrary();
  for (const MinimalTag& tag : read->tags) {
    const auto proc = zelqor_min_tag_make_proc(*library, tag);
    if (!proc) continue;
    if (proc->Load() != 0) std::abort();
    library->GetProcFac()->RemoveProc(proc->GetName(), TProcFac::InUse::removeToo);
  }
  return 0;
}
