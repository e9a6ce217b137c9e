/*
 * Searches the inks that a strategy's processes and settings name, in one walk that ends as soon
 * as a visitor answers true. GetReferencedInks lets that walk run to its end and keeps what it
 * met, while the filtered kind of walk asks PrintsByColourOf whether the colour behind a name
 * matters. RenameInks changes the names of one book's inks in the settings themselves, after it
 * has removed entries that the new names would collide with.
 */
#include "strategy/job/referenced_inks.h"

#include <algorithm>
#include <iterator>

#include "ink/database/tinkdatabase.h"
#include "inkset/standardinks.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "strategy/tcoltransf.h"

using TQor::InkInfo;

bool AnyReferencedInk(TColTransf& strategy, WithProcessInks processInks,
                      const std::function<bool(const InkInfo&)>& visit) {
  if (!strategy.IsUsable()) return false;
  if (processInks == WithProcessInks::whoseColourCounts)
    return AnyReferencedInk(strategy, WithProcessInks::yes, [&](const InkInfo& ink) {
      // The visitor is asked first, so it also meets inks that count only by name. Its true ends
      // the walk only where PrintsByColourOf agrees.
      return visit(ink) && PrintsByColourOf(ink, strategy);
    });
  if (processInks == WithProcessInks::yes) {
    // Unless both processes load, the inks of neither are visited, and the walk goes on with the
    // settings.
    const auto source = strategy.LoadSrcProc(), destination = strategy.LoadDstProc();
    if (source && destination &&
        (std::ranges::any_of(source->GetInkInfo(), visit) ||
         std::ranges::any_of(destination->GetInkInfo(), visit)))
      return true;
  }

  const StrategySettings& settings = strategy.GetSettings();
  const auto inks = strategy.GetLibrary()->GetInkDatabase();
  // Without an ink database a mapped book adds no inks, and the walk goes on.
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

// The first test that applies decides, so their order matters. The list needs at least one entry,
// because its front is read as the source; a null there only skips the test of the source's inks.
bool PrintsByColourOf(const InkInfo& ink, const StrategySettings& settings, TQor::ColTransfType type,
                      const std::vector<std::shared_ptr<TProc>>& presses) {
  const auto isMadeOfInks = [](const std::shared_ptr<TProc>& press) { return press && press->IsInkProc(); };
  // A preset that the library lacks still has no values, and may be about to come.
  const bool namesPreset = settings.process.gcr->GetKind() == TProcLinkGCRPar::Kind::Preset;
  const bool sharesLink =
      type == TQor::ColTransfType::Proof || (type == TQor::ColTransfType::Digital && namesPreset);
  if (!IsStandardInkBook(ink.GetBookName()) || sharesLink || settings.substrate == ink ||
      std::ranges::any_of(presses, isMadeOfInks))
    return true;
  if (const auto& source = presses.front(); source && std::ranges::count(source->GetInkInfo(), ink) > 0)
    return false;
  // An item for the ink decides alone: if it keeps the ink in the output, the answer is false even
  // where a mapping below leads to that ink.
  const auto item = std::ranges::find(settings.items, ink, &AdvOptItem::ink);
  // Told values fix the ink's own colour, but not what it hides.
  if (item != settings.items.end())
    return !item->IsKeepInOutput() && item->option != TQor::ColTransfInkOption::DoNotProof;
  return std::ranges::count(settings.inkMappings, ink, &InkMapping::to) > 0 ||
         std::ranges::count(settings.inkModifications, ink, &TInkModification::ink) > 0 ||
         std::ranges::count(settings.inkBasedDgcs, ink, &InkCurve::ink) > 0 ||
         std::ranges::any_of(settings.inkBookMappings, [&](const InkBookMapping& mapping) {
           return EqualsCi(mapping.to, ink.GetBookName());
         });
}

bool PrintsByColourOf(const InkInfo& ink, TColTransf& strategy) {
  return PrintsByColourOf(ink, strategy.GetSettings(), strategy.GetType(),
                          {strategy.LoadSrcProc(), strategy.LoadDstProc()});
}

const std::set<InkInfo>& TColTransf::GetReferencedInks() {
  // An unusable strategy names none as yet.
  if (!referencedInks_ || referencedInks_->empty()) {
    // This destroys the former set, so a reference to an empty one from an earlier call is no
    // longer valid.
    auto& inks = referencedInks_.emplace();
    // Answering false keeps the walk going to the last ink, and the set drops those that are met
    // twice.
    AnyReferencedInk(*this, WithProcessInks::yes, [&](const InkInfo& ink) {
      inks.insert(ink);
      return false;
    });
  }
  return *referencedInks_;
}

void TColTransf::RenameInks(std::string_view book, const NewInkNames& names) {
  const auto isOfBook = [&](const InkInfo& ink) { return EqualsCi(ink.GetBookName(), book); };
  // Of an ink that was gone when another one took its name.
  const auto isLeftOver = [&](const auto& setting) {
    // With A renamed to B, an entry for B is left over, unless B gets a new name in the same call,
    // as when both swap names.
    const std::string& name = setting.ink.GetInkName();
    return isOfBook(setting.ink) && !names.contains(name) &&
           std::ranges::any_of(names, [&](const auto& renamed) { return EqualsCi(renamed.second, name); });
  };
  // Books are mapped by the names of inks.
  for (const auto& [former, name] : names)
    std::ranges::move(FindMappingsByBook({std::string(book), former}),
                      std::back_inserter(settings_.inkMappings));
  // Entries have to go before the renaming below: afterwards one that was just renamed from A to B
  // would look left over itself and be lost.
  std::erase_if(settings_.items, isLeftOver);
  std::erase_if(settings_.inkModifications, isLeftOver);
  for (auto* const curves : {&settings_.inkBasedDgcs, &settings_.tuningCurves})
    std::erase_if(*curves, isLeftOver);
  for (InkInfo* const ink : ListNamedInks(settings_))
    if (const auto renamed = names.find(ink->GetInkName()); renamed != names.end() && isOfBook(*ink))
      ink->Set(ink->GetBookName(), renamed->second);
  Discard(kNothingElse);
}
