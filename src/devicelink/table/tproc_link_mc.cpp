#include "devicelink/table/tproc_link_mc.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <optional>

#include "devicelink/black/tproc_link_gcr_par.h"
#include "devicelink/limits/color_cleaner.h"
#include "devicelink/table/table_resolution.h"
#include "devicelink/table/tproc_link_part.h"
#include "ink/database/inksettable.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "process/tprocfac.h"

namespace {

constexpr int kFewInks = 4;

// The points on each ink of a table over all inks: as many as are made within a second.
int PointsForAll(int inks) {
  constexpr int kPoints[]{13, 7, 5};  // for five inks and more
  return inks > 7 ? 3 : kPoints[inks - kFewInks - 1];
}
int PointsWithoutGroups(const TProcLinkPar& par) {
  constexpr double kMostVertices = 4e6;
  const int inks = par.source->GetNrInks();
  return GetManyInkTablePoints(par, PointsForAll(inks),
                               std::max(3, static_cast<int>(std::pow(kMostVertices, 1.0 / inks))));
}
// More would need gigabytes when they are joined.
int PointsOfGroups(const TProcLinkPar& par) { return GetManyInkTablePoints(par, 13, 13); }

constexpr int kPointsOfLab = 52;  // every fifth byte, exactly

// Three inks that print together with black: one of them can be an extra ink in the place of its complement.
std::vector<std::vector<int>> GetGroups(const TProc& source) {
  const std::size_t inks = source.GetNrInks();
  if (inks <= kFewInks + 1) return {};  // the table over all is as fine
  auto groups = GetExtraInkChannelSubstitutions(source.GetInkSet(false), Places::renumbered);
  if (std::ranges::any_of(groups, [&](const auto& group) { return group.size() != inks; })) return {};
  return groups;
}

}  // namespace

std::shared_ptr<TProcLink> TProcLinkMc::MakeUserDefined(TProcLinkPar par, const LinkSample& sample) {
  par.isUserDefined = true;
  const auto link = std::make_shared<TProcLinkMc>(std::move(par));
  auto tables = link->MakeTables(TableColours(sample));
  if (!tables) return nullptr;
  link->SetTables(std::make_shared<ManyInkConverter>(std::move(*tables), link->GetProcLinkPar()));
  return link;
}

int TProcLinkMc::GetTableResolution() const {
  const TProcLinkPar& par = GetProcLinkPar();
  const int inks = par.source->GetNrInks();
  if (inks <= kFewInks) return GetTablePoints(par, inks);
  return GetGroups(*par.source).empty() ? PointsWithoutGroups(par) : PointsOfGroups(par);
}

std::shared_ptr<const LinkConverter> TProcLinkMc::ComputeTables() {
  const TProcLinkPar& par = GetProcLinkPar();
  std::optional<ManyInkConverter::FirstFour> firstFour;
  if (par.cmykPolicy == TQor::CmykPolicy::WithinTolerance) {
    const auto pipeline = GetPipeline(LinkPipeline::Inks::firstFour);
    auto tables = pipeline ? MakeTables(TableColours(pipeline), Output::inksAndQuality) : nullptr;
    if (!tables) return nullptr;
    firstFour = {std::move(*tables), par.tolerance};
  }
  const auto pipeline = GetPipeline();
  auto tables = pipeline ? MakeTables(TableColours(pipeline)) : nullptr;
  if (!tables) return nullptr;
  return std::make_shared<ManyInkConverter>(std::move(*tables), par, std::move(firstFour));
}

std::unique_ptr<ManyInkTables> TProcLinkMc::MakeTables(const TableColours& colours, Output output) {
  const TProcLinkPar& par = GetProcLinkPar();
  const int inks = par.source->GetNrInks();
  const bool hasQuality = output == Output::inksAndQuality;
  const auto groups = GetGroups(*par.source);
  const int points = groups.empty() ? GetTableResolution() : PointsForAll(inks);
  const auto lab = groups.empty() || par.isUserDefined ? std::nullopt : MakeWayOverLab(output);
  const TableLayout ofAll{.points = points, .hasQuality = hasQuality && !lab, .scale = GetInputScale(par)};
  const TableLayout ofLab{.points = kPointsOfLab, .hasQuality = hasQuality};
  const auto ofGroup = [&](const std::vector<int>& inputs) {
    return TableLayout{.points = PointsOfGroups(par), .inputs = inputs, .hasQuality = hasQuality};
  };
  std::size_t vertices = CountVertices(ofAll, inks) + (lab ? CountVertices(ofLab, 3) : 0);
  for (const auto& group : groups) vertices += CountVertices(ofGroup(group), inks);

  TableProgress progress(*this, GetProgress(), vertices);
  auto made = std::make_unique<ManyInkTables>();
  const auto add = [&](const TProc& source, const TProc& destination, const TableLayout& layout,
                       const TableColours& sampled) {
    auto table = SampleTable(source, destination, layout, sampled, progress);
    if (table) made->all.push_back(std::move(*table));
    return table != nullptr;
  };
  const bool hasAll = lab ? add(*par.source, *lab->lab, ofAll, TableColours(lab->toLab)) &&
                                add(*lab->lab, *par.destination, ofLab, TableColours(lab->fromLab))
                          : add(*par.source, *par.destination, ofAll, colours);
  if (!hasAll) return nullptr;
  if (!lab) CleanColors(made->all.front(), ofAll, par);
  for (const auto& group : groups) {
    auto table = SampleTable(*par.source, *par.destination, ofGroup(group), colours, progress);
    if (!table) return nullptr;
    CleanColors(*table, ofGroup(group), par);
    made->groups.push_back({group, std::move(*table)});
  }
  return made;
}

std::optional<TProcLinkMc::WayOverLab> TProcLinkMc::MakeWayOverLab(Output output) const {
  // What the way leaves out, the groups put right.
  TProcLinkPar plain = GetProcLinkPar();
  plain.blackMap = TQor::BlackGeneration::Separation;
  plain.blackPointCompensation = false;
  auto lab = GetLibrary()->GetProcFac()->MakeLabProc(plain.illuminant->GetColorTemperature());
  if (!lab) return std::nullopt;
  TProcLinkPar fromLab = plain, toLab = std::move(plain);
  fromLab.source = toLab.destination = lab;
  toLab.gcr = TProcLinkGCRPar::NewDefault();
  toLab.inkMask.clear();
  toLab.maxCoverage = 0;
  toLab.refinement.clear();
  const bool firstFour = output == Output::inksAndQuality || toLab.cmykPolicy == TQor::CmykPolicy::Always;
  WayOverLab way{
      std::move(lab), LinkPipeline::Make(toLab, LinkPipeline::Inks::all),
      LinkPipeline::Make(fromLab, firstFour ? LinkPipeline::Inks::firstFour : LinkPipeline::Inks::all)};
  return way.toLab && way.fromLab ? std::optional(std::move(way)) : std::nullopt;
}

int TProcLinkMc::MCConvertAsCMYK(const std::uint8_t* in, std::ptrdiff_t inStep, std::uint8_t* out,
                                 std::ptrdiff_t outStep, std::size_t count) {
  const TProcLinkPar& par = GetProcLinkPar();
  auto whole = GetConverter(std::numeric_limits<std::size_t>::max());
  if (par.source->GetNrInks() < kFewInks || !whole) return 1;
  std::vector<int> places(par.source->GetNrInks(), -1);
  std::iota(places.begin(), places.begin() + kFewInks, 0);
  const int result = ConvertPixels(PartConverter(std::move(whole), std::move(places), par.encoding.inNoInk),
                                   {.in = PlanesOf(in, kFewInks),
                                    .inStep = inStep,
                                    .out = PlanesOf(out, par.destination->GetNrInks()),
                                    .outStep = outStep,
                                    .count = count});
  return result == 0 ? 0 : 1;
}

const std::string* TProcLinkMc::FindPrivateTag(std::string_view name) const {
  const auto tag =
      std::ranges::find_if(privateTags_, [&](const auto& tag) { return EqualsCi(tag.first, name); });
  return tag == privateTags_.end() ? nullptr : &tag->second;
}

int TProcLinkMc::AddPrivateTag(std::string_view name, std::string_view value) {
  const auto loading = GetLibrary()->LockLoading();
  if (name.empty() || MakeAcceleration() != 0 || FindPrivateTag(name)) return -1;
  privateTags_.emplace_back(name, value);
  ForgetContentHash();
  return 0;
}

const std::string* TProcLinkMc::GetPrivateTag(std::string_view name) {
  const auto loading = GetLibrary()->LockLoading();
  return !name.empty() && MakeAcceleration() == 0 ? FindPrivateTag(name) : nullptr;
}
