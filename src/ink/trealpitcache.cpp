/*
 * Looks a dot gain up by its lower-case name and reads its file on the first request, under one
 * lock, so that later requests share the same object.
 */
#include "ink/trealpitcache.h"

#include "ink/tpit.h"
#include "library/tlibrary.h"
#include "platform/curves/pondi.h"
#include "platform/text/fold.h"

std::shared_ptr<const TPit> TRealPitCache::Get(std::string_view name) {
  if (name.empty()) return nullptr;
  const std::string key = JsonHelpers::ToLower(name);
  const std::scoped_lock lock(mutex_);
  std::shared_ptr<const TPit>& pit = pits_[key];
  if (!pit) {
    const std::string file = key + ".dgc";
    // The file that came with the library goes first here.
    ToneCurve curve;
    // Area "w" is tried only when "r" gave no curve.
    for (const std::string_view area : {"r", "w"})
      if (!curve) curve = dgcif_load(GetLibrary()->GetPath("pit", file, "dgc", area));
    // Kept even without a curve, so a missing file isn't looked for again.
    pit = std::make_shared<const TPit>(std::move(curve), TPit::Names{file, {}, {}});
  }
  return pit;
}
