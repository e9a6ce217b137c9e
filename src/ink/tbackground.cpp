#include "ink/tbackground.h"

#include "ink/overprint.h"

std::shared_ptr<const TBackground> TBackground::Overprinted(const InkHandle& ink, double device) const {
  const auto overprint = Overprint::Make(GetColour(), {ink});
  ColourHandle colour = overprint ? overprint->Print({&device, 1}) : nullptr;
  if (!colour) return nullptr;
  return std::make_shared<const TBackground>(
      std::make_shared<TInk>(ink_->GetLibrary(), TInk::Description(), std::move(colour)));
}
