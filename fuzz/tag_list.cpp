#include <cstdint>
#include <cstdlib>

#include "empty_library.h"
#include "process/minimal_tag.h"
#include "process/tproc.h"
#include "process/tprocfac.h"

// A list that was read is written as the same bytes from then on, and its processes load or are refused.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const auto read = QorIF_tag_list_set_dblock({reinterpret_cast<const char*>(data), size});
  if (!read) return 0;
  const std::string written = QorIF_tag_list_get_dblock(*read);
  const auto again = QorIF_tag_list_set_dblock(written);
  if (!again || QorIF_tag_list_get_dblock(*again) != written) std::abort();
  static const EmptyLibrary empty;
  for (const MinimalTag& tag : read->tags) {
    const auto proc = zelqor_min_tag_make_proc(*empty.library, tag);
    if (!proc) continue;
    if (proc->Load() != 0) std::abort();
    empty.library->GetProcFac()->RemoveProc(proc->GetName(), TProcFac::InUse::removeToo);
  }
  return 0;
}
