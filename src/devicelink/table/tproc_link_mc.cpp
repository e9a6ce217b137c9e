/*
 * Samples the tables of links that involve more than four inks and keeps the private tags that
 * hosts attach to such a link. Up to five source inks get one table; with more, a coarse table
 * over all inks can be joined by finer ones over groups of three inks and black. ComputeTables
 * picks between images by colour, a table that grows with images, and tables made at once; the
 * first two are handed a function that samples the tables when called. Adding and getting tags
 * happens under the library's loading lock.
 */
#include "devicelink/table/tproc_link_mc.h"

#include <algorithm>
#include <cmath>

#include "devicelink/limits/color_cleaner.h"
#include "devicelink/table/table_resolution.h"
#include "devicelink/unified/images_by_colour.h"
#include "inkset/inksettable.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "process/gamut_surface.h"

namespace {

constexpr int kFewInks = 4, kBlack = 3;

// The points on each ink of a table over all inks: as many as are made within a second.
int PointsForAll(int inks) {
  // The index is inks - 5, so the count must be five to seven: five inks give 13 points, or 371293
  // vertices, and seven give 5, or 78125.
  constexpr int kPoints[]{13, 7, 5};  // for five inks and more
  return kPoints[inks - kFewInks - 1];
}
int PointsWithoutGroups(const TProcLinkPar& par) {
  constexpr double kMostVertices = 4e6;
  const int inks = par.source->GetNrInks();
  // The last argument is the whole part of the root: 20 points for five inks, 12 for six, 8 for
  // seven.
  return GetManyInkTablePoints(par, PointsForAll(inks),
                               std::max(3, static_cast<int>(std::pow(kMostVertices, 1.0 / inks))));
}
// More would need gigabytes when they are joined.
int PointsOfGroups(const TProcLinkPar& par) { return GetManyInkTablePoints(par, 13, 13); }

// Three inks that print together with black: one of them can be an extra ink in the place of its complement.
std::vector<std::vector<int>> GetGroups(const TProc& source) {
  const std::size_t inks = source.GetNrInks();
  if (inks <= kFewInks + 1) return {};  // the table over all is as fine
  const TQor::InkSet set = source.GetInkSet(false);
  const auto ofSet = GetInkSetInksInInkSet(set), own = GetStandardInks(source);
  // Each ink of the source must be found in the set below, or the index into the group would run
  // past its end.
  if (own.size() != inks || !std::ranges::is_permutation(own, ofSet)) return {};
  auto groups = GetExtraInkChannelSubstitutions(set);
  for (std::vector<int>& group : groups) {
    std::vector<int> places;
    int next = 0;
    for (const TQor::InkSetInk ink : own) {
      const int place = group[std::ranges::find(ofSet, ink) - ofSet.begin()];
      // Black keeps place 3 and held inks stay negative; the others are numbered anew in the order
      // of the source, so places 1, 0, 2, 3 become 0, 1, 2, 3.
      places.push_back(place < 0 || place == kBlack ? place : next++);
    }
    group = std::move(places);
  }
  return groups;
}

}  // namespace

std::shared_ptr<TProcLink> TProcLinkMc::MakeUserDefined(TProcLinkPar par, const LinkSample& sample) {
  par.isUserDefined = true;
  const auto link = std::make_shared<TProcLinkMc>(std::move(par));
  const auto tables = link->MakeTables(TableColours(WithCleanColours(link->GetProcLinkPar(), sample)));
  if (!tables) return nullptr;
  link->SetTables(std::make_shared<ManyInkConverter>([=] { return tables; }, link->GetProcLinkPar()));
  return link;
}

int TProcLinkMc::GetTableResolution() const {
  const TProcLinkPar& par = GetProcLinkPar();
  const int inks = par.source->GetNrInks();
  if (inks <= kFewInks) return GetTablePoints(par, inks);
  return GetGroups(*par.source).empty() ? PointsWithoutGroups(par) : PointsOfGroups(par);
}

// Images from more inks ask the press for what they meet.
bool TProcLinkMc::CanKeepTables() { return GetProcLinkPar().source->GetNrInks() <= kFewInks; }

bool TProcLinkMc::GrowsWithImages() { return GrowingTable::IsBestFor(GetProcLinkPar()); }

std::shared_ptr<const LinkConverter> TProcLinkMc::ComputeTables() {
  const TProcLinkPar& par = GetProcLinkPar();
  const bool mayKnowAll = GrowsWithImages() && par.destination->IsDatabaseProc();
  const auto pipeline = mayKnowAll ? GetPipelineForKnown() : GetPipeline();
  // Captures copies and samples through a link of its own, so the function can run after this link
  // is gone.
  const auto make = [par, pipeline] {
    return std::make_shared<TProcLinkMc>(par)->MakeTables(TableColours(pipeline));
  };
  if (auto images = par.source->GetNrInks() > kFewInks ? MakeImagesByColour(par, pipeline) : nullptr)
    return std::make_shared<ManyInkConverter>(make, par, [images = std::move(images)] { return images; });
  if (pipeline && GrowsWithImages())
    return std::make_shared<ManyInkConverter>(make, par, pipeline, GetTableLayout(par));
  const auto tables = pipeline ? MakeTables(TableColours(pipeline)) : nullptr;
  return tables ? std::make_shared<ManyInkConverter>([=] { return tables; }, par) : nullptr;
}

std::shared_ptr<const ManyInkTables> TProcLinkMc::MakeTables(const TableColours& colours) {
  const TProcLinkPar& par = GetProcLinkPar();
  const int inks = par.source->GetNrInks();
  const auto groups = GetGroups(*par.source);
  // With groups, GetTableResolution answers for the groups; the table over all inks takes the
  // coarser count, such as 5 points for seven inks.
  const int points = groups.empty() ? GetTableResolution() : PointsForAll(inks);
  const TableLayout ofAll{.points = points, .scale = GetInputScale(par)};
  const auto ofGroup = [&](const std::vector<int>& inputs) {
    return TableLayout{.points = PointsOfGroups(par), .inputs = inputs};
  };
  std::size_t vertices = CountVertices(ofAll, inks);
  for (const auto& group : groups) vertices += CountVertices(ofGroup(group), inks);

  // One progress counts the vertices of all tables, so it does not start anew with each group.
  TableProgress progress(*this, GetProgress(), vertices);
  auto all = SampleTable(*par.source, *par.destination, ofAll, colours, progress);
  if (!all) return nullptr;
  const auto made = std::make_shared<ManyInkTables>(ManyInkTables{.all = std::move(*all)});
  for (const auto& group : groups) {
    auto table = SampleTable(*par.source, *par.destination, ofGroup(group), colours, progress);
    if (!table) return nullptr;
    made->groups.push_back({group, std::move(*table)});
  }
  return made;
}

const std::string* TProcLinkMc::FindPrivateTag(std::string_view name) const {
  const auto tag =
      std::ranges::find_if(privateTags_, [&](const auto& tag) { return EqualsCi(tag.first, name); });
  return tag == privateTags_.end() ? nullptr : &tag->second;
}

int TProcLinkMc::AddPrivateTag(std::string_view name, std::string_view value) {
  const auto loading = GetLibrary()->LockLoading();
  // A name that differs from a present one in case alone is refused too, so a text once handed out
  // is not replaced.
  if (name.empty() || MakeAcceleration() != 0 || FindPrivateTag(name)) return -1;
  privateTags_.emplace_back(name, value);
  // WriteTables writes the tags with the tables, so a hash made before no longer fits the content.
  ForgetContentHash();
  return 0;
}

const std::string* TProcLinkMc::GetPrivateTag(std::string_view name) {
  const auto loading = GetLibrary()->LockLoading();
  return !name.empty() && MakeAcceleration() == 0 ? FindPrivateTag(name) : nullptr;
}
