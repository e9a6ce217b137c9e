/*
 * Writes the tables of a link as a bracketed block and reads them back, older layouts included.
 * Each field is a key, its content and an end marker. ReadTables lets StoredTables collect the
 * fields in the order of the stream, checks that they fit together and only then turns them into
 * ManyInkTables, from which it builds the converter. Fields can depend on earlier ones: the
 * version and the resolutions must come before the tables they describe, and the ink maps before
 * the tables of the groups.
 */
#include <algorithm>
#include <functional>
#include <istream>
#include <map>
#include <ostream>

#include "devicelink/table/table_resolution.h"
#include "devicelink/table/tproc_link_mc.h"
#include "devicelink/unified/images_by_colour.h"
#include "library/tlibrary.h"
#include "platform/streams/field_stream.h"

// The tables of links with many inks, as files and streams hold them: a block of fields.

namespace {

constexpr std::string_view kEndMarker = "@ENDMCDLFIELD";
constexpr int kWithPlacesOfPoints = 1, kNewestVersion = 5;
constexpr int kMostGroups = 64, kMostPoints = 256;

// With a single table, with groups, with private tags, and of the first four inks alone.
int VersionOf(const TProcLinkPar& par, const ManyInkTables& tables, bool hasTags) {
  // The policy outranks tags and groups: such a link gets version 5 whether or not it has them.
  if (par.cmykPolicy == TQor::CmykPolicy::Always && par.destination->IsMCProc()) return kNewestVersion;
  if (hasTags) return 4;
  return tables.groups.empty() ? 2 : 3;
}

std::string_view BytesOf(const md_tetrab& table) {
  // The view points into the table, which must outlive it. Four inputs of 13 points with four
  // outputs give 28561 * 4 = 114244 bytes.
  const std::size_t size = md_tetrab_get_nrpoints(table) * table.outputs;
  return {reinterpret_cast<const char*>(table.vertices.data()), size};
}

// Each point may have some bytes more, which come first.
bool ReadTable(std::istream& in, int inputs, int outputs, int points, std::vector<md_tetrab>& tables,
               int unused = 0) {
  const auto table = md_tetrab_new(inputs, outputs, points);
  std::string bytes;
  if (!table || !ReadBytes(in, md_tetrab_get_nrpoints(*table) * (unused + outputs), bytes)) return false;
  auto vertex = md_tetrab_dataptr(*table).begin();
  // With five inks and four outputs in version 1, a point takes nine bytes: the first five are
  // passed over and bytes 5 to 8 are copied.
  for (auto point = bytes.begin(); point != bytes.end(); point += outputs)
    vertex = std::copy_n(point += unused, outputs, vertex);
  tables.push_back(std::move(*table));
  return true;
}

// What the second table makes of all points of the first one.
bool JoinTables(const md_tetrab& first, const md_tetrab& second, std::vector<md_tetrab>& tables) {
  const auto joined = md_tetrab_new(first.inputs, second.outputs, first.points);
  if (!joined) return false;
  md_tetrab_interp(second, PlanesOf(first.vertices.data(), first.outputs).data(), first.outputs,
                   PlanesOf(joined->vertices.data(), joined->outputs).data(), joined->outputs,
                   md_tetrab_get_nrpoints(first));
  tables.push_back(std::move(*joined));
  return true;
}

// Whether each group has its table, all with the same points. Fewer than four inks have no groups.
bool Fit(const std::vector<std::vector<int>>& groups, const std::vector<md_tetrab>& tables) {
  // Ranges of different lengths are not equal, so a group without a table or a table without a
  // group fails too.
  return std::ranges::equal(groups, tables, [&](const auto& group, const md_tetrab& table) {
    return group.size() >= 4 && table.inputs == CountInputs(group) && table.points == tables[0].points;
  });
}

bool ReadGroups(std::istream& in, int inks, std::vector<std::vector<int>>& groups) {
  int count = 0;
  if (!ReadCount(in, kMostGroups, count)) return false;
  groups.assign(count, std::vector<int>(inks));
  // Apart from held inks, the numbers in a group must run from 0 without gaps or repeats: 0, 2, 1
  // passes, while 0, 0, 1 and 0, 2 do not.
  for (auto& group : groups) {
    for (int& input : group)
      if (!ReadInt(in, input) || input < kHeldAtNoInk || input >= inks) return false;
    // Each input belongs to one ink.
    for (int input = 0, inputs = CountInputs(group); input < inputs; ++input)
      if (std::ranges::count(group, input) != 1) return false;
  }
  return true;
}

// The tables as their fields tell them.
struct StoredTables {
  int inks, outputs;
  int points = 0, pointsOfLab = 0, pointsOfGroups = 0;
  int byColour = 0;  // whether images know a better way
  std::vector<std::vector<int>> groups{};
  std::vector<md_tetrab> all{}, ofLab{}, ofGroups{};
  std::vector<std::pair<std::string, std::string>> tags{};

  // From behind the opening bracket.
  bool Read(std::istream& in);
  // Must hold before Take, which uses the first table over all inks and pairs groups and tables by
  // their place. A resolution for groups without groups, or the reverse, fails.
  bool AreWhole() const {
    return all.size() == 1 && groups.empty() == (pointsOfGroups == 0) && Fit(groups, ofGroups);
  }
  ManyInkTables Take();
};

bool StoredTables::Read(std::istream& in) {
  int version = 0;
  const auto readPoints = [&] { return ReadCount(in, kMostPoints, points); };
  const auto readTable = [&] {
    // The version is looked at when the table is read, so its field has to come earlier.
    return ReadTable(in, inks, outputs, points, all, version == kWithPlacesOfPoints ? inks : 0);
  };
  const std::map<std::string_view, std::function<bool()>> fields{
      {"version", [&] { return ReadInt(in, version) && version <= kNewestVersion; }},
      {"bycolour", [&] { return ReadInt(in, byColour); }},
      {"resolution", readPoints},
      {"table", readTable},
      {"highresolution", [&] { return ReadCount(in, kMostPoints, pointsOfGroups); }},
      {"lowresolution", readPoints},
      {"inkmaps", [&] { return ReadGroups(in, inks, groups); }},
      {"lowrestables",
       [&] {
         // The names are crossed: this key holds the tables of the groups, whose points come from
         // highresolution, while highrestable holds the one over all inks with the points of
         // lowresolution.
         return std::ranges::all_of(groups, [&](const auto& group) {
           return ReadTable(in, CountInputs(group), outputs, pointsOfGroups, ofGroups);
         });
       }},
      {"labresolution", [&] { return ReadCount(in, kMostPoints, pointsOfLab); }},
      {"labtable", [&] { return ReadTable(in, 3, outputs, pointsOfLab, ofLab); }},
      {"labblacktable", [&] { return ReadTable(in, 4, outputs, pointsOfLab, ofLab); }},
      {"highrestable",
       [&] {
         // A table from Lab has to precede this one, or the bytes here are read as printed inks.
         if (ofLab.empty()) return readTable();
         // Earlier versions went from the inks to Lab, and on from there.
         std::vector<md_tetrab> toLab;
         // The outputs of the first table are the inputs of the second: three for Lab, four with
         // black.
         return ReadTable(in, inks, ofLab.front().inputs, points, toLab) &&
                JoinTables(toLab.front(), ofLab.front(), all);
       }},
      {"privatetag", [&] {
         // A tag read by half stays in the list, but then Read fails and ReadTables drops all that
         // was collected.
         auto& [name, value] = tags.emplace_back();
         return ReadString(in, name) && ReadString(in, value);
       }}};
  return ReadFields(in, kEndMarker, [&](const std::string& key) {
           const auto field = fields.find(key);
           // The name that WriteTables puts in has no entry here and is answered as unknown.
           if (field == fields.end()) return FieldAnswer::unknown;
           return field->second() ? FieldAnswer::read : FieldAnswer::stop;
         }) == BlockEnd::closed;
}

ManyInkTables StoredTables::Take() {
  ManyInkTables tables{.all = std::move(all.front())};
  for (std::size_t i = 0; i < groups.size(); ++i)
    tables.groups.push_back({std::move(groups[i]), std::move(ofGroups[i])});
  return tables;
}

class Writer {
 public:
  explicit Writer(std::ostream& out) : out_(out) {}

  template <class Write>
  void Field(std::string_view key, const Write& write) {
    // Raw table bytes could contain the text of the marker, so a table is read by the size that
    // its inputs, outputs and points give, not up to the marker.
    out_ << key << ' ';
    write(out_);
    out_ << ' ' << kEndMarker << ' ';
  }
  void Number(std::string_view key, int value) {
    Field(key, [value](std::ostream& out) { WriteInt(out, value); });
  }

 private:
  std::ostream& out_;
};

}  // namespace

bool TProcLinkMc::WriteTables(std::ostream& out, const LinkConverter& converter, StreamFor purpose) {
  const auto& made = dynamic_cast<const ManyInkConverter&>(converter);
  // These two tests come before the first output, so that a refusal leaves the stream as it was.
  if (GetProcLinkPar().PrefersFirstFour()) return false;
  if (!made.GetTables()) return false;
  const ManyInkTables& tables = *made.GetTables();
  const auto loading = GetLibrary()->LockLoading();  // for the texts of the host
  Writer writer(out);
  out << OpenBracket;
  writer.Number("version", VersionOf(GetProcLinkPar(), tables, !privateTags_.empty()));
  if (made.HasOtherImages()) writer.Number("bycolour", 1);
  // Outside storage the text of the name is left out, so links that differ in name alone give the
  // same bytes.
  writer.Field("name", [&](std::ostream& to) {
    WriteString(to, purpose == StreamFor::Storage ? std::string_view(GetName()) : std::string_view());
  });
  if (tables.groups.empty()) {
    writer.Number("resolution", tables.all.points);
    writer.Field("table", [&](std::ostream& to) { to << BytesOf(tables.all); });
  } else {
    writer.Number("highresolution", tables.groups.front().table.points);
    writer.Number("lowresolution", tables.all.points);
    writer.Field("inkmaps", [&](std::ostream& to) {
      WriteInt(to, static_cast<int>(tables.groups.size()));
      for (const auto& group : tables.groups)
        for (const int input : group.inputs) WriteInt(to, input);
    });
    writer.Field("lowrestables", [&](std::ostream& to) {
      for (const auto& group : tables.groups) to << BytesOf(group.table);
    });
    writer.Field("highrestable", [&](std::ostream& to) { to << BytesOf(tables.all); });
  }
  if (purpose == StreamFor::Tables) return (out << CloseBracket).good();
  for (const auto& tag : privateTags_)
    writer.Field("privatetag", [&](std::ostream& to) {
      WriteString(to, tag.first);
      WriteString(to, tag.second);
    });
  out << CloseBracket;
  return out.good();
}

std::shared_ptr<const LinkConverter> TProcLinkMc::ReadTables(std::istream& in) {
  const TProcLinkPar& par = GetProcLinkPar();
  StoredTables stored{.inks = par.source->GetNrInks(), .outputs = par.destination->GetNrInks()};
  if (!OpenBracketOn(in)) return nullptr;
  in >> OpenBracket;
  if (!stored.Read(in) || !stored.AreWhole()) return nullptr;
  // Those that came after the file was written stay.
  for (auto& tag : stored.tags)
    if (!FindPrivateTag(tag.first)) privateTags_.push_back(std::move(tag));
  const auto tables = std::make_shared<const ManyInkTables>(stored.Take());
  const auto take = [tables] { return tables; };
  // Making the images is put off: the function copies the parameters and builds its pipeline when
  // called.
  if (stored.byColour)
    return std::make_shared<ManyInkConverter>(
        take, par, [par] { return MakeImagesByColour(par, LinkPipeline::Make(par)); });
  // With a press found for the table, the converter also gets a pipeline and a layout; without one
  // it has the stored tables alone.
  if (auto pipeline = FindPressOf(tables->all))
    return std::make_shared<ManyInkConverter>(take, par, std::move(pipeline), GetTableLayout(par));
  return std::make_shared<ManyInkConverter>(take, par);
}
