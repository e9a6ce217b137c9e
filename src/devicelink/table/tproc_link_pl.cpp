/*
 * Makes, writes and reads the table of a link between few inks. PassesBlack samples a table of
 * three points to learn whether black prints independently of the other inks. If so, MakeContent
 * samples the others alone and turns black into a curve; else it samples one table over all inks.
 * ComputeTables does this at once or, where the table is to grow with images, hands the LinkTable
 * a function for it. A colour that fails or a host that stops the work ends in null instead of a
 * partial table.
 */
#include "devicelink/table/tproc_link_pl.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <iostream>
#include <iterator>
#include <numeric>

#include "devicelink/limits/color_cleaner.h"
#include "devicelink/table/table_resolution.h"
#include "platform/text/words.h"

namespace {

// Whether black neither depends on the other inks nor changes them. The table has three points on each input.
bool IsBlackApart(const md_tetrab& table, int sourceBlack, int black) {
  constexpr int kRounding = 1;
  md_tetrab copy = table;
  std::vector<std::int32_t> index(table.inputs);
  // Each vertex is compared with two others: its black with the vertex that has the same source
  // black and no other ink, its other inks with the same vertex without black. With black as the
  // last of four inputs, vertex 2, 1, 0, 2 is held against 0, 0, 0, 2 and 2, 1, 0, 0.
  do {
    const std::uint8_t* const printed = md_tetrab_vertex_get(copy, index.data());
    std::vector<std::int32_t> others = index, alone(table.inputs);
    others[sourceBlack] = 0;
    alone[sourceBlack] = index[sourceBlack];
    for (int ink = 0; ink < table.outputs; ++ink) {
      const auto& like = ink == black ? alone : others;
      if (std::abs(printed[ink] - md_tetrab_vertex_get(copy, like.data())[ink]) > kRounding) return false;
    }
  } while (md_tetrab_scan_vertex(copy, index.data()));
  return true;
}

std::vector<ByteCurve> ToCurves(std::span<const double> values) {
  std::vector<ByteCurve> curves(values.size() / 256);
  // Hosts start at solid and count 0 as full ink, while curves start at none and count 255 as
  // full: the first value goes to entry 255, and a value of 0.5 becomes 128. Values outside 0 to 1
  // are cut off.
  for (std::size_t i = 0; i < curves.size() * 256; ++i)
    curves[i / 256][255 - i % 256] =
        static_cast<std::uint8_t>(std::clamp(std::round(255 * (1 - values[i])), 0.0, 255.0));
  return curves;
}

}  // namespace

std::shared_ptr<TProcLink> TProcLinkPl::MakeUserDefined(TProcLinkPar par, const LinkSample& sample,
                                                        const HostCurves& curves) {
  par.isUserDefined = true;
  const auto link = std::make_shared<TProcLinkPl>(std::move(par));
  auto content = link->MakeContent(TableColours(WithCleanColours(link->GetProcLinkPar(), sample)));
  if (!content) return nullptr;
  auto source = ToCurves(curves.source);
  // Black past the table has a curve already.
  for (std::size_t ink = 0; ink < std::min(source.size(), content->sourceCurves.size()); ++ink)
    source[ink] = Join(source[ink], content->sourceCurves[ink]);
  // Without curves from the host, those of the content stay, such as the one for black.
  if (!source.empty()) content->sourceCurves = std::move(source);
  content->destinationCurves = ToCurves(curves.destination);
  link->SetTables(std::make_shared<LinkTable>(std::move(*content), link->GetProcLinkPar().encoding));
  return link;
}

int TProcLinkPl::GetTableResolution() const {
  const TProcLinkPar& par = GetProcLinkPar();
  // The flag counts as one: four inks whose black may pass need the points for three inputs.
  return GetTablePoints(par, par.source->GetNrInks() - MayPassBlack());
}

bool TProcLinkPl::MayPassBlack() const {
  const TProcLinkPar& par = GetProcLinkPar();
  return par.KeepsBlackApart() && par.source->GetNrInks() == 4;
}

bool TProcLinkPl::GrowsWithImages() {
  if (GetProcLinkPar().isUserDefined || !GrowingTable::IsBestFor(GetProcLinkPar())) return false;
  const auto pipeline = MayPassBlack() ? GetPipeline() : nullptr;
  // Where black passes, the content is made at once instead. An empty answer does not equal false,
  // so a colour that fails means no growth either.
  return !MayPassBlack() || (pipeline && PassesBlack(TableColours(pipeline)) == false);
}

std::optional<bool> TProcLinkPl::PassesBlack(const TableColours& colours) const {
  if (!MayPassBlack()) return false;
  const auto coarse = Sample({.points = 3}, colours, {});
  if (!coarse) return std::nullopt;
  const TProcLinkPar& par = GetProcLinkPar();
  return IsBlackApart(*coarse, par.source->GetKInk(), par.destination->GetKInk());
}

std::shared_ptr<const LinkConverter> TProcLinkPl::ComputeTables() {
  const TProcLinkPar& par = GetProcLinkPar();
  if (GrowsWithImages()) {
    const auto pipeline = GetPipelineForKnown();
    const TableLayout layout = GetTableLayout(par);
    // The host hears of the work, though hardly any is left for now.
    if (!pipeline || !MakeProgress(layout).Advance(0)) return nullptr;
    // Copies the parameters and the pipeline and works through a new link, so the function does
    // not need this one.
    const auto make = [=] { return std::make_shared<TProcLinkPl>(par)->MakeContent(TableColours(pipeline)); };
    return std::make_shared<LinkTable>(par, pipeline, layout, make);
  }
  const auto pipeline = GetPipeline();
  if (!pipeline) return nullptr;
  const auto content = MakeContent(TableColours(pipeline));
  if (!content) return nullptr;
  return std::make_shared<LinkTable>(std::move(*content), par.encoding);
}

TableProgress TProcLinkPl::MakeProgress(const TableLayout& layout) {
  return {*this, GetProgress(), CountVertices(layout, GetProcLinkPar().source->GetNrInks())};
}

std::unique_ptr<md_tetrab> TProcLinkPl::Sample(const TableLayout& layout, const TableColours& colours,
                                               TableProgress progress) const {
  const TProcLinkPar& par = GetProcLinkPar();
  return SampleTable(*par.source, *par.destination, layout, colours, progress);
}

std::unique_ptr<LinkTable::Content> TProcLinkPl::MakeContent(const TableColours& colours) {
  const TProcLinkPar& par = GetProcLinkPar();
  const auto passesBlack = PassesBlack(colours);
  if (!passesBlack) return nullptr;
  if (*passesBlack) return MakeContentWithBlackApart(colours);
  const TableLayout layout = GetTableLayout(par);
  auto table = Sample(layout, colours, MakeProgress(layout));
  if (!table) return nullptr;
  return std::make_unique<LinkTable::Content>(LinkTable::Content{
      .table = std::move(*table), .sourceCurves = MakeInputCurves(*par.source, layout.scale)});
}

std::unique_ptr<LinkTable::Content> TProcLinkPl::MakeContentWithBlackApart(const TableColours& colours) {
  const TProcLinkPar& par = GetProcLinkPar();
  const int inks = par.source->GetNrInks(), sourceBlack = par.source->GetKInk();
  const int black = par.destination->GetKInk();
  TableLayout ofOthers{.points = GetTablePoints(par, inks - 1)};
  // The inputs close the gap that black leaves: with black as the first of four inks they are
  // held, 0, 1, 2.
  for (int ink = 0; ink < inks; ++ink)
    ofOthers.inputs.push_back(ink == sourceBlack ? kHeldAtNoInk : ink - (ink > sourceBlack));
  // With 256 points, each vertex stands for one byte of source black, so the ramp can be read off
  // as a curve without interpolation.
  TableLayout ofBlack{.points = 256, .inputs = std::vector(inks, kHeldAtNoInk)};
  ofBlack.inputs[sourceBlack] = 0;
  auto others = Sample(ofOthers, colours, MakeProgress(ofOthers));
  const auto ramp = others ? Sample(ofBlack, colours, {}) : nullptr;
  if (!ramp) return nullptr;

  ByteCurve same;
  std::iota(same.begin(), same.end(), 0);
  std::vector<ByteCurve> curves(inks, same);
  // A vertex holds one byte for each printed ink: with four of them and black the last, byte 128
  // is read at 128 * 4 + 3 = 515.
  for (int byte = 0; byte < 256; ++byte)
    curves[sourceBlack][byte] = ramp->vertices[byte * ramp->outputs + black];
  return std::make_unique<LinkTable::Content>(
      LinkTable::Content{std::move(*others), std::move(curves), {}, sourceBlack, black});
}

bool TProcLinkPl::WriteTables(std::ostream& out, const LinkConverter& tables, StreamFor purpose) {
  const LinkTable::Content* const content = dynamic_cast<const LinkTable&>(tables).GetContent();
  if (!content) return false;
  const TProcLinkPar& par = GetProcLinkPar();
  // Name, date and processes go along for storage alone; with the date in them, other streams of
  // the same table would differ from day to day.
  WriteLinkTable(out, *content,
                 purpose == StreamFor::Storage
                     ? LinkTableNames{par.name, time_get_date(), par.source.get(), par.destination.get()}
                     : LinkTableNames());
  return out.good();
}

std::shared_ptr<const LinkConverter> TProcLinkPl::ReadTables(std::istream& in) {
  const std::string file(std::istreambuf_iterator<char>(in), {});
  const TProcLinkPar& par = GetProcLinkPar();
  const std::shared_ptr content = ReadLinkTable(file, par.source->GetNrInks(), par.destination->GetNrInks());
  if (!content) return nullptr;
  // A table with black apart covers the other inks alone, so no press is sought for it.
  if (auto pipeline = content->black < 0 ? FindPressOf(content->table) : nullptr)
    return std::make_shared<LinkTable>(par, std::move(pipeline), GetTableLayout(par),
                                       [=] { return content; });
  return std::make_shared<LinkTable>(std::move(*content), par.encoding);
}
