#include "strategy/job/referenced_inks.h"

#include <algorithm>

#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "strategy/tcoltransf.h"

using TQor::InkInfo;

bool AnyReferencedInk(TColTransf& strategy, WithProcessInks processInks,
                      const std::function<bool(const InkInfo&)>& visit) {
  if (!strategy.IsUsable()) return false;
  if (processInks == WithProcessInks::yes) {
    const auto source = strategy.LoadSrcProc(), destination = strategy.LoadDstProc();
    if (source && destination &&
        (std::ranges::any_of(source->GetInkInfo(), visit) ||
         std::ranges::any_of(destination->GetInkInfo(), visit)))
      return true;
  }

  const StrategySettings& settings = strategy.GetSettings();
  const auto inks = strategy.GetLibrary()->GetInkDatabase();
  const auto anyOfBook = [&](const std::string& book) {
    return inks && std::ranges::any_of(inks->GetInks(book), visit, &TInk::GetInkInfo);
  };
  return (!settings.substrate.IsEmpty() && visit(settings.substrate)) ||
         std::ranges::any_of(settings.inkMappings, visit, &InkMapping::from) ||
         std::ranges::any_of(settings.inkMappings, visit, &InkMapping::to) ||
         std::ranges::any_of(settings.inkBookMappings, anyOfBook, &InkBookMapping::from) ||
         std::ranges::any_of(settings.inkBookMappings, anyOfBook, &InkBookMapping::to) ||
         std::ranges::any_of(settings.inkModifications, visit, &TInkModification::ink) ||
         std::ranges::any_of(settings.inkBasedDgcs, visit, &InkCurve::ink) ||
         std::ranges::any_of(settings.items, visit, &AdvOptItem::ink) ||
         std::ranges::any_of(settings.tuningCurves, visit, &InkCurve::ink);
}

const std::set<InkInfo>& TColTransf::GetReferencedInks() {
  // An unusable strategy names none as yet.
  if (!referencedInks_ || referencedInks_->empty()) {
    auto& inks = referencedInks_.emplace();
    AnyReferencedInk(*this, WithProcessInks::yes, [&](const InkInfo& ink) {
      inks.insert(ink);
      return false;
    });
  }
  return *referencedInks_;
}
