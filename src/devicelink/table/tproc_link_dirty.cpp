#include "devicelink/table/tproc_link_dirty.h"

#include <algorithm>
#include <array>

#include "devicelink/table/overprint_converter.h"
#include "devicelink/table/table_resolution.h"
#include "devicelink/tproc_link_fac.h"
#include "devicelink/unified/images_by_colour.h"
#include "ink/database/tinkdatabase.h"
#include "inkset/inksettable.h"
#include "library/tconfig.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "process/tprocfac.h"

namespace {

int GetMostInks(const TLibrary& library) {
  return std::clamp(GetSetting(library, Settings::kInksTogether), 1, kMostInksOfTable);
}

// How much light from below an ink lets pass is seen over black. The same black for all jobs tells the same.
std::shared_ptr<const LinkPipeline> MakePipelineOverBlack(const TProcLinkPar& par) {
  constexpr std::array kBlack{5.0, 0.0, 0.0};
  const auto& library = par.GetLibrary();
  const auto database = library->GetInkDatabase();
  auto inks = par.source->GetInks();
  const auto black = cdbi_color_new(library, kBlack, "lab");
  inks.insert(inks.begin(), database->AddMeasuredInkLW(TLooseInks::kBook, std::array{0.0, 100.0},
                                                       std::array{inks.front()->GetWhite(), black}));
  TProcLinkPar overBlack = par;
  const int kInk = par.source->GetKInk();
  overBlack.source = library->GetProcFac()->MakeProc({.inks = std::move(inks),
                                                      .kInk = kInk < 0 ? kInk : kInk + 1,
                                                      .name = par.source->GetProposedName(),
                                                      .illuminant = par.illuminant,
                                                      .background = par.source->GetWFC(),
                                                      .overprintModel = par.source->GetOverprintModel()});
  return overBlack.source ? LinkPipeline::Make(overBlack) : nullptr;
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

std::vector<int> TProcLinkDirty::FindProcessInks() const {
  using enum TQor::InkSetInk;
  TProc& source = *GetProcLinkPar().source;
  std::vector<int> inks{source.GetKInk()};
  const auto kinds = GetInkSetInks(*GetLibrary(), source.GetInkInfo(), true);
  for (const auto kind : {Cyan, Magenta, Yellow}) {
    const auto found = std::ranges::find(kinds, kind);
    inks.push_back(found == kinds.end() ? -1 : static_cast<int>(found - kinds.begin()));
  }
  std::ranges::sort(inks);
  const bool hasAll = inks.front() >= 0 && std::ranges::adjacent_find(inks) == inks.end();
  return hasAll ? inks : std::vector<int>();
}

std::shared_ptr<const LinkConverter> TProcLinkDirty::ComputeTables() {
  const TProcLinkPar& par = GetProcLinkPar();
  OverprintConverter::Pipelines pipelines{.all = GetPipeline(), .firstFour = {}, .colours = {}};
  if (!pipelines.all) return nullptr;
  pipelines.colours = par.source->IsInkDefined() ? MakePipelineOverBlack(par) : pipelines.all;
  if (par.PrefersFirstFour()) pipelines.firstFour = GetPipelineOfFirstFour();
  if (!pipelines.colours || (par.PrefersFirstFour() && !pipelines.firstFour)) return nullptr;
  if (!pipelines.firstFour) {
    TProcLinkPar ofAmounts = par;
    ofAmounts.encoding = {};
    pipelines.overprints = MakeImagesByColour(ofAmounts, pipelines.all);
  }

  const auto processInks = FindProcessInks();
  auto converter = std::make_shared<OverprintConverter>(par, processInks, std::move(pipelines));
  if (processInks.empty()) return converter;
  TableProgress progress(*this, GetProgress(), converter->CountProcessColours());
  return converter->MakeProcessTable(progress) ? converter : nullptr;
}

int TProcLinkDirty::GetTableResolution() const {
  return GetTablePoints(GetProcLinkPar(), std::max<int>(2, static_cast<int>(FindProcessInks().size())));
}
