#include "devicelink/table/tproc_link_dirty.h"

#include <algorithm>
#include <utility>

#include "devicelink/table/ink_pairs.h"
#include "devicelink/table/table_sampling.h"
#include "devicelink/unified/images_by_colour.h"
#include "library/tconfig.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"

namespace {

int GetMostInks(const TLibrary& library) {
  return std::clamp(GetSetting(library, Settings::kInksTogether), 1, kMostInksOfTable);
}

}  // namespace

bool TProcLinkDirty::IsNeededFor(const TProcLinkPar& par) {
  TProc& source = *par.source;
  const int inks = source.GetNrInks();
  if (par.unified || inks <= GetMostInks(*par.GetLibrary()) || EqualsCi(source.GetType(), "spec") ||
      source.IsUnifiedProc() || par.destination->IsPseudoProc())
    return false;
  return inks > kMostInksOfTable || !(source.IsICCProc() || source.IsMCProc());
}

std::shared_ptr<const LinkConverter> TProcLinkDirty::ComputeTables() {
  const TProcLinkPar& par = GetProcLinkPar();
  // Images have their colours made later: this is where a host can stop its job.
  if (!TableProgress(*this, GetProgress(), 1).Advance(0)) return nullptr;
  auto images = MakeImagesByColour(par, GetPipeline());
  // Of more inks than that takes, each colour is converted by itself.
  if (!images) return TProcLink::ComputeTables();
  if (par.encoding != LinkEncoding()) return images;
  return std::make_shared<PairsOfInks>(std::move(images), par.source->GetNrInks(),
                                       par.destination->GetNrInks());
}
