/*
 * Builds the converter for images from a grid of the source's inks, the ink amounts at its points
 * and a second way by Lab and black, and gives null when one of the conditions for it fails.
 */
#include "devicelink/unified/images_by_colour.h"

#include <utility>

#include "devicelink/unified/unified_colours.h"
#include "devicelink/unified/unified_tables.h"

std::shared_ptr<const LinkConverter> MakeImagesByColour(const TProcLinkPar& par,
                                                        std::shared_ptr<const LinkPipeline> pipeline) {
  // PointCalculation keeps device values in an array of kMostInks, so more inks wouldn't fit.
  if (!pipeline || par.source->GetNrInks() > static_cast<int>(SharedBuffer::kMostInks)) return nullptr;
  // Comes first, with a copy of the pointer, since MakeInkPoints below takes the pipeline over.
  auto byLabAndBlack = MakeInksOfLabAndBlack(pipeline, par);
  if (!byLabAndBlack) return nullptr;
  return std::make_shared<UnifiedTables>(
      UnifiedGrid::Make(*par.source, UnifiedGrid::Ahead::inksThatPrintTogether),
      MakeInkPoints(std::move(pipeline), par),
      UnifiedTables::Settings{.outputs = static_cast<std::size_t>(par.destination->GetNrInks()),
                              .encoding = par.encoding,
                              .labToProc = nullptr,
                              .byLabAndBlack = std::move(byLabAndBlack),
                              .reduction = InkReduction(par)});
}
