/*
 * Saves the tables of a link as a block of named fields and makes them again from it. Writing
 * takes the points that were calculated ahead, which must be complete, and for tables of Lab the
 * table from Lab to inks. Reading compares what the file tells with the link's present parameters
 * and stops at the first field that doesn't fit, which gives no tables at all. The order of the
 * fields matters, since later ones are sized by earlier ones. Corrections aren't stored but worked
 * out again once the points are set.
 */
#include <algorithm>
#include <array>
#include <fstream>
#include <istream>
#include <ostream>

#include "devicelink/unified/tproc_link_unified.h"
#include "devicelink/unified/unified_colours.h"
#include "platform/numeric/lab_to_proc_table.h"
#include "platform/streams/field_stream.h"
#include "platform/text/messages.h"

// The tables of a unified link as fields: the grid of the inks that come first with the values of all
// their points, and for points of Lab the table from there to inks. Floats are little-endian.

namespace {

constexpr std::string_view kEndOfField = "@ENDUDLFIELD";

// Older tables of the absolute intent hold Labs on the paper. They are made anew.
int VersionOf(const TProcLinkPar& par, bool isLab) { return isLab && !IsAppearanceMatch(par.intent) ? 7 : 6; }

void WriteFloats(std::ostream& out, std::span<const float> values) {
  out.write(reinterpret_cast<const char*>(values.data()), static_cast<std::streamsize>(values.size_bytes()));
}

// The size of the span sets how many bytes are taken, so callers size it before; false when they
// can't be read.
bool ReadFloats(std::istream& in, std::span<float> values) {
  std::string bytes;
  if (!ReadBytes(in, values.size_bytes(), bytes)) return false;
  std::ranges::copy(bytes, reinterpret_cast<char*>(values.data()));
  return true;
}

// The final 255 of each ink goes without saying.
std::string WithoutSolid(const Gradations& list) { return {list.begin(), list.end() - 1}; }

bool ReadIs(std::istream& in, int wanted) {
  int value;
  return ReadInt(in, value) && value == wanted;
}

// Of a number of inks that is known.
bool ReadGradations(std::istream& in, std::string_view counts, std::vector<Gradations>& gradations) {
  constexpr int kMost = 32;  // and the solid
  for (const char count : counts) {
    std::string levels;
    if (count < 1 || count > kMost || !ReadBytes(in, count, levels)) return false;
    Gradations list(levels.begin(), levels.end());
    list.push_back(255);
    // Levels must rise strictly from 0: stored 0, 64, 128 become 0, 64, 128, 255, while 0, 64, 64
    // is refused, and so is a stored 255, which would meet the one added here.
    if (list.front() != 0 || std::ranges::adjacent_find(list, std::greater_equal()) != list.end())
      return false;
    gradations.push_back(std::move(list));
  }
  return true;
}

}  // namespace

bool TProcLinkUnified::WriteTables(std::ostream& out, const LinkConverter& converter, StreamFor) {
  const auto& tables = static_cast<const UnifiedTables&>(converter);
  const UnifiedGrid& grid = tables.GetGrid();
  // Points that aren't calculated ahead would need the host's function again, which the fields
  // don't hold, so this is refused before anything is written.
  if (GetProcLinkPar().isUserDefined && grid.inksAhead < grid.channels.size()) {
    error_mess_fl("TProcLinkUnified::DoSave : A function for so many inks cannot be saved");
    return false;
  }
  if (!tables.Complete()) return false;
  const auto values = tables.GetPoints().GetValuesAhead();
  const auto write = [&](std::string_view key, const auto& writeValue) {
    WriteWord(out, key);
    writeValue();
    out << ' ' << kEndOfField << ' ';
  };
  const auto writeInt = [&](std::string_view key, int value) { write(key, [&] { WriteInt(out, value); }); };

  out << OpenBracket;
  writeInt("version_number", VersionOf(GetProcLinkPar(), tables.GetLabToProc() != nullptr));
  writeInt("Mode", tables.GetLabToProc() ? 1 : 0);
  writeInt("nr_inks", static_cast<int>(grid.inksAhead));
  // Counts leave out the solid, like the levels in the next field: gradations of 0, 128, 255 are
  // told as 2.
  write("resolutions", [&] {
    for (std::size_t ink = 0; ink < grid.inksAhead; ++ink)
      out.put(static_cast<char>(grid.gradations[ink].size() - 1));
  });
  write("ink_gradations", [&] {
    for (std::size_t ink = 0; ink < grid.inksAhead; ++ink) out << WithoutSolid(grid.gradations[ink]);
  });
  writeInt("nr_output_inks", GetProcLinkPar().destination->GetNrInks());
  write("table_contents", [&] { WriteFloats(out, values); });
  if (const auto& lab = tables.GetLabToProc()) {
    write("fromlab_step_size", [&] {
      for (int axis = 0; axis < 3; ++axis) WriteInt(out, kLabStep);
    });
    writeInt("fromlab_out_of_gamut_reduction", kLabReduction);
    write("fromlab_contents", [&] { WriteFloats(out, lab->GetValues()); });
  }
  out << CloseBracket;
  return true;
}

// Relies on the order in which WriteTables puts the fields: version_number is passed over as
// unknown, and the next key ends the reading whatever it is. If that isn't Mode with 0 or 1, the
// result is empty.
std::optional<TQor::UnifiedMode> TProcLinkUnified::ReadMode(const fs::path& file) {
  std::ifstream in(file.native(), std::ios::binary);
  std::optional<TQor::UnifiedMode> mode;
  in >> OpenBracket;
  ReadFields(in, kEndOfField, [&](const std::string& key) {
    if (key == "version_number") return FieldAnswer::unknown;
    if (int told = 0; key == "Mode" && ReadInt(in, told) && (told == 0 || told == 1))
      mode = TQor::UnifiedMode{told};
    return FieldAnswer::stop;
  });
  return mode;
}

std::shared_ptr<const LinkConverter> TProcLinkUnified::ReadTables(std::istream& in) {
  const int inks = GetProcLinkPar().destination->GetNrInks();
  const bool isLab = HasLab();
  UnifiedGrid grid = MakeGrid();
  std::string counts;
  std::vector<Gradations> gradations;
  std::vector<float> values;
  std::shared_ptr<LabToProcTable> labToProc;

  // False from here stops the reading. The field resolutions has to come before ink_gradations,
  // which reads one list of levels for each of its counts.
  const auto readValue = [&](std::string_view key) {
    if (key == "version_number") return ReadIs(in, VersionOf(GetProcLinkPar(), isLab));
    if (key == "Mode") return ReadIs(in, isLab);
    if (key == "nr_inks") return ReadIs(in, static_cast<int>(grid.inksAhead));
    if (key == "resolutions") return ReadBytes(in, grid.inksAhead, counts);
    if (key == "ink_gradations") return ReadGradations(in, counts, gradations);
    if (key == "nr_output_inks") return ReadIs(in, inks);
    if (key == "table_contents") {
      // Fails when the levels are missing or came twice, as the number of values follows from
      // them.
      if (gradations.size() != grid.inksAhead) return false;
      // The file holds the colours of its own grid, whatever the source would choose by now.
      std::ranges::copy(gradations, grid.gradations.begin());
      // Two inks with 5 and 9 levels have 45 points: 135 floats for Lab, or 180 for a destination
      // of four inks. Without inks ahead there is nothing to read.
      values.resize(grid.inksAhead ? grid.CountPoints(grid.inksAhead) * (isLab ? 3 : inks) : 0);
      return ReadFloats(in, values);
    }
    if (key == "fromlab_step_size")
      return std::ranges::all_of(std::array{kLabStep, kLabStep, kLabStep},
                                 [&](int step) { return ReadIs(in, step); });
    if (key == "fromlab_out_of_gamut_reduction") return ReadIs(in, kLabReduction);
    if (key != "fromlab_contents") return false;
    // The new table's own number of entries sets how many floats are read, which is why the step
    // sizes and the reduction in the file have to equal the constants here.
    labToProc = NewLabToProcTable(inks);
    std::vector<float> entries(labToProc->GetNrEntries() * inks);
    if (!ReadFloats(in, entries)) return false;
    labToProc->SetValues(entries);
    return true;
  };
  in >> OpenBracket;
  const BlockEnd end = ReadFields(in, kEndOfField, [&](const std::string& key) {
    return readValue(key) ? FieldAnswer::read : FieldAnswer::stop;
  });
  // A block that didn't close fails, and so does one whose table from Lab is missing although the
  // link needs it.
  if (end != BlockEnd::closed || !in || isLab != (labToProc != nullptr)) return nullptr;
  auto tables = MakeTables(std::move(grid), std::move(labToProc));
  // Corrections print through the tables, so the points have to be set before.
  if (!tables || !tables->GetPoints().SetValuesAhead(values) || !AddCorrections(*tables)) return nullptr;
  // What older programs have made, or a function, stays as it is.
  return GetStored().sources.empty() || AddGrowingTable(*tables) ? tables : nullptr;
}
