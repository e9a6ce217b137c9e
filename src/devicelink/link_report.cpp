/*
 * Writes a text report on a device link: the colours that its tables hold, the bytes it prints for
 * each, and how far these miss the source. The ListAmounts overloads turn the tables of each kind
 * of converter into amounts per ink, Combine makes colours of them, and PrintedColours sends those
 * through the link and both processes. WriteTable, WriteUnified and WriteColours lay out the
 * result. WriteLinkReport picks one by the converter's type and commits the file only when that
 * succeeds; DumpLink does it for a stored link found by name.
 */
#include "devicelink/link_report.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <iostream>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "devicelink/table/link_table.h"
#include "devicelink/table/many_ink_tables.h"
#include "devicelink/tproc_link_fac.h"
#include "devicelink/unified/unified_tables.h"
#include "platform/colour/labspace.h"
#include "platform/files/files.h"
#include "platform/numeric/lab_to_proc_table.h"
#include "platform/text/fold.h"
#include "platform/text/names.h"
#include "platform/text/numbers.h"

namespace {

// ---- which colours the tables hold ----

// For each ink of the source the amounts that are combined.
using Amounts = std::vector<Gradations>;

// Those that lie on the points of a table, behind its curve.
Gradations ListAmounts(int points, const ByteCurve* curve = nullptr) {
  // Without a curve the amount is the byte of the point itself; with one it is the byte whose
  // curve value comes closest to it. Of equally close ones the lowest byte wins: when a curve
  // sends both 100 and 101 to 50, a point at 50 gives 100.
  Gradations amounts;
  for (int point = 0; point < points; ++point) {
    const int place = ByteOfPoint(point, points);
    const auto distance = [=](std::uint8_t byte) { return std::abs(byte - place); };
    amounts.push_back(static_cast<std::uint8_t>(
        curve ? std::ranges::min_element(*curve, {}, distance) - curve->begin() : place));
  }
  return amounts;
}

// Black that passes by the table has a list of its own.
std::vector<Amounts> ListAmounts(const LinkTable::Content& content) {
  // The bool counts as one more ink: 3 inputs and a black that passes by make 4 amounts, as
  // Combine needs one for each ink of the source. Black stays at 0 in the first list; in the
  // second it is the only ink that changes.
  const bool passesBlack = content.black >= 0;
  const auto& curves = content.sourceCurves;
  Amounts ofTable;
  for (int ink = 0; ink < content.table.inputs + passesBlack; ++ink)
    ofTable.push_back(ink == content.sourceBlack
                          ? Gradations{0}
                          : ListAmounts(content.table.points, curves.empty() ? nullptr : &curves[ink]));
  if (!passesBlack) return {ofTable};
  Amounts ofBlack(ofTable.size(), {0});
  ofBlack[content.sourceBlack] = ListAmounts(256);
  return {ofTable, ofBlack};
}

// One list for each group, then one for the table of all inks. Only the points of that last table
// are traced back through the input curves. A negative input still takes its place with amount 0,
// so that the inks keep their positions.
std::vector<Amounts> ListAmounts(const ManyInkTables& tables, const std::vector<ByteCurve>& curves) {
  std::vector<Amounts> lists;
  for (const auto& [inputs, table] : tables.groups) {
    Amounts& amounts = lists.emplace_back();
    for (const int input : inputs) amounts.push_back(input >= 0 ? ListAmounts(table.points) : Gradations{0});
  }
  Amounts& amounts = lists.emplace_back();
  for (int ink = 0; ink < tables.all.inputs; ++ink)
    amounts.push_back(ListAmounts(tables.all.points, curves.empty() ? nullptr : &curves[ink]));
  return lists;
}

// Only what is calculated ahead.
std::vector<Amounts> ListAmounts(const UnifiedGrid& grid) {
  // The grid has its own order of inks, and its channels tell where each belongs in a colour. Inks
  // from inksAhead on keep the single amount 0.
  Amounts amounts(grid.channels.size(), {0});
  for (std::size_t ink = 0; ink < grid.inksAhead; ++ink) amounts[grid.channels[ink]] = grid.gradations[ink];
  return {amounts};
}

// All inks of a colour side by side; the last one changes from each colour to the next.
std::vector<std::uint8_t> Combine(const Amounts& amounts) {
  std::size_t count = 1;
  for (const Gradations& ofInk : amounts) count *= ofInk.size();
  std::vector<std::uint8_t> colours(count * amounts.size());
  for (std::size_t i = 0; i < count; ++i) {
    // The number of the colour is read as digits whose bases are the list lengths, last ink first.
    // With lists of 2 and 3 amounts, colour 4 takes 4 % 3 = 1 from the second, and 4 / 3 = 1
    // leaves 1 % 2 = 1 for the first.
    std::size_t rest = i;
    for (std::size_t ink = amounts.size(); ink-- > 0; rest /= amounts[ink].size())
      colours[i * amounts.size() + ink] = amounts[ink][rest % amounts[ink].size()];
  }
  return colours;
}

// ---- what the link prints for them ----

// Bytes are those of the link.
struct Line {
  // Views into the PrintedColours that made the line, which must therefore outlive it.
  std::span<const std::uint8_t> source, printed;
  double deltaE, deltaE2000;
  int coverage;  // percent of one solid
};

class PrintedColours {
 public:
  // Nothing when a colour fails.
  static std::optional<PrintedColours> Make(const TProcLinkPar& par, const LinkConverter& converter,
                                            const Amounts& amounts);

  std::size_t Count() const { return labs_.size() / 3; }
  Line At(std::size_t i) const;

 private:
  PrintedColours(const TProcLinkPar& par, const Amounts& amounts);

  const LinkEncoding codes_;
  // The order of the fields matters: the constructor sizes the arrays below from source_ and the
  // numbers of inks, which must be set before them.
  const std::size_t inks_, printedInks_;
  std::vector<std::uint8_t> source_, printed_;
  std::vector<double> wanted_, labs_;
};

PrintedColours::PrintedColours(const TProcLinkPar& par, const Amounts& amounts)
    : codes_(par.encoding),
      inks_(par.source->GetNrInks()),
      printedInks_(par.destination->GetNrInks()),
      source_(Combine(amounts)),
      printed_(source_.size() / inks_ * printedInks_),
      wanted_(source_.size() / inks_ * 3),
      labs_(wanted_.size()) {
  // Combine gives 0 for no ink and 255 for a solid, but the link expects its own encoding. Where
  // no ink is 255 and a solid 0, amount 51 becomes 255 - 51 = 204.
  for (std::uint8_t& byte : source_)
    byte = static_cast<std::uint8_t>(codes_.inNoInk +
                                     std::lround(byte * (codes_.inSolid - codes_.inNoInk) / 255.0));
}

bool FindLabs(TProc& process, std::span<const std::uint8_t> bytes, int noInk, int solid,
              const TProc::ToXYZPar& conditions, std::span<double> labs) {
  const std::size_t inks = process.GetNrInks();
  std::vector<double> device(bytes.size());
  for (std::size_t i = 0; i < bytes.size(); i += inks)
    process.BytesToDevice(bytes.subspan(i, inks), noInk, solid, std::span(device).subspan(i, inks));
  return process.ToLab(device, labs, conditions) == 0;
}

std::optional<PrintedColours> PrintedColours::Make(const TProcLinkPar& par, const LinkConverter& converter,
                                                   const Amounts& amounts) {
  PrintedColours made(par, amounts);
  const auto in = PlanesOf<const std::uint8_t>(made.source_.data(), par.source->GetNrInks());
  const auto out = PlanesOf(made.printed_.data(), par.destination->GetNrInks());
  const LinkEncoding& codes = par.encoding;
  const auto conditions = par.ToXYZ(par.GetIntentInUse());
  // ConvertPixels has to come first, as it fills printed_, which the second FindLabs reads. Both
  // processes are calculated under the same conditions, so that their colours can be compared.
  if (ConvertPixels(converter, {in, std::ssize(in), out, std::ssize(out), made.Count()}) != 0 ||
      !FindLabs(*par.source, made.source_, codes.inNoInk, codes.inSolid, conditions, made.wanted_) ||
      !FindLabs(*par.destination, made.printed_, codes.outNoInk, codes.outSolid, conditions, made.labs_))
    return std::nullopt;
  return made;
}

Line PrintedColours::At(std::size_t i) const {
  const ColorIn wanted(&wanted_[3 * i], 3), lab(&labs_[3 * i], 3);
  const auto differ = [&](TQor::DifferenceFunction function) {
    return std::sqrt(TLabSpace::CalcSquareDeltaEConvertedStatic(wanted, lab, function));
  };
  Line line{.source = std::span(source_).subspan(i * inks_, inks_),
            .printed = std::span(printed_).subspan(i * printedInks_, printedInks_),
            .deltaE = differ(TQor::DifferenceFunction::CIE1976),
            .deltaE2000 = differ(TQor::DifferenceFunction::CIE2000),
            .coverage = 0};
  // Works in both directions of the encoding: where no ink is 255, both differences are negative.
  // Each ink is cut to whole percents before it is added: with no ink at 0 and a solid at 255,
  // four bytes of 127 give 4 * 49 = 196, not 199.
  for (const int byte : line.printed)
    line.coverage += (byte - codes_.outNoInk) * 100 / (codes_.outSolid - codes_.outNoInk);
  return line;
}

// ---- text ----

void PrintBytes(std::string& text, std::span<const std::uint8_t> bytes) {
  for (const int byte : bytes) text += FormatFixed(byte, 0, 3) += ' ';
}

void PrintColumn(std::string& text, double value) { text += FormatFixed(value, 2, 7) += ' '; }

// ---- links with several tables ----

enum class Coverage { shown, hidden };

bool WriteColours(std::ostream& out, const TProcLinkPar& par, const LinkConverter& converter,
                  const std::vector<Amounts>& lists, Coverage coverage) {
  // Kept across all lists, so that the average weighs each colour alike and a long list counts for
  // more.
  double sum = 0;
  std::size_t count = 0;
  std::string text;
  for (const Amounts& amounts : lists) {
    const auto colours = PrintedColours::Make(par, converter, amounts);
    if (!colours) return false;
    text.clear();
    for (std::size_t i = 0; i < colours->Count(); ++i) {
      const Line line = colours->At(i);
      PrintBytes(text, line.source);
      text += " | ";
      PrintBytes(text, line.printed);
      if (coverage == Coverage::shown) text += "| " + FormatFixed(line.coverage, 0, 3);
      text += "| " + FormatFixed(line.deltaE, 3, 5) + '\n';
      sum += line.deltaE;
    }
    out << text;
    count += colours->Count();
  }
  out << "Average deltaE = | " << FormatFixed(sum / count, 3, 5) << '\n';
  return true;
}

void WriteLabTable(std::ostream& out, const LabToProcTable& table) {
  const auto values = table.GetValues();
  const std::size_t inks = values.size() / table.GetNrEntries();
  // The coordinates are not read from the table but counted along with its rows. They hold only
  // while its entries lie in this order, with the first coordinate changing fastest.
  int lab[] = {0, -128, -128};
  std::string line;
  for (std::size_t first = 0; first < values.size(); first += inks) {
    line.clear();
    for (const int value : lab) PrintColumn(line, value);
    line += ' ';
    for (const float value : std::span(values).subspan(first, inks)) PrintColumn(line, value);
    out << line << '\n';
    // Counts like an odometer in steps of 2: a coordinate that passes 128 returns to its start and
    // moves the next one. After 128 -128 -128 the first would be 130, so the row 0 -126 -128
    // follows.
    for (int i = 0; i < 3 && (lab[i] += 2) > 128; ++i) lab[i] = i == 0 ? 0 : -128;
  }
}

bool WriteUnified(std::ostream& out, const TProcLinkPar& par, const UnifiedTables& tables) {
  if (!WriteColours(out, par, tables, ListAmounts(tables.GetGrid()), Coverage::hidden)) return false;
  out << "The FromLab Table \n/" << std::string(35, '*') << "/\n";
  if (const auto& table = tables.GetLabToProc()) WriteLabTable(out, *table);
  return true;
}

// ---- links with one table ----

bool IsScreen(const TProc& process) {
  return EqualsCi(process.GetType(), "mon") || EqualsCi(process.GetType(), "scanrf");
}

// One letter for each ink. Empty for processes that dumps don't list.
std::string_view GetLetters(const TProc& process) {
  if (process.GetNrInks() == 4) return "CMYK";
  return process.GetNrInks() != 3 ? "" : IsScreen(process) ? "RGB" : "CMY";
}

// Rows are for the bytes of the link.
void WriteCurves(std::ostream& out, std::string_view letters, const std::vector<ByteCurve>& curves,
                 bool isReversed) {
  std::string text;
  if (!curves.empty() && !letters.empty()) {
    text += "  ";
    for (const char letter : letters) text.append(7, ' ') += letter;
    text += '\n';
    // For a reversed link both the index and the value of the curve are turned round, as x ^ 255
    // is 255 - x. If the curve has 200 at 205, the row for byte 50 shows 55.
    const int flip = isReversed ? 255 : 0;
    for (int byte = 0; byte < 256; ++byte) {
      text += FormatFixed(byte, 0, 3) += ' ';
      for (const ByteCurve& curve : curves) text += ' ' + FormatFixed(curve[byte ^ flip] ^ flip, 2, 7);
      text += '\n';
    }
  }
  out << text << '\n';
}

void WriteStatistics(std::ostream& out, const std::vector<Line>& lines, bool hasCoverage) {
  // At least one line is needed, for the averages as well as for the worst line. As a double, the
  // count keeps the fractions of the percentages.
  const double count = std::ssize(lines);
  std::string text = "\n-------------------- statistics -------------------\n\n";
  const auto print = [&](const char* name, double Line::*value) {
    double sum = 0;
    for (const Line& line : lines) sum += line.*value;
    text += name + FormatFixed(sum / count, 2, 6) + '\n';
  };
  print("Average Delta E = ", &Line::deltaE);
  print("Average DE2000  = ", &Line::deltaE2000);
  text += '\n';
  const auto printWorst = [&](const char* name, double Line::*value) {
    const Line& worst = *std::ranges::max_element(lines, {}, value);
    text += name + FormatFixed(worst.*value, 2, 6) + " -> input =";
    for (const int byte : worst.source) text += ' ' + FormatFixed(byte, 0, 3);
    text += '\n';
  };
  printWorst("Maximum Delta E = ", &Line::deltaE);
  printWorst("Maximum DE2000  = ", &Line::deltaE2000);
  text += '\n';

  // Each band begins where the one before it ends.
  constexpr struct {
    const char* name;
    double end;
  } kBands[]{{"% Delta E < 0.5 = ", 0.5},
             {"% Delta E < 1.5 = ", 1.5},
             {"% Delta E < 5.0 = ", 5},
             {"% Delta E > 5.0 = ", HUGE_VAL}};
  double from = 0;
  // Each percentage counts its own band alone, whatever the name says: differences of 0.3, 0.7, 2
  // and 5.0 give 25 % four times. Exactly 5.0 falls into the last band, which has no upper end.
  for (const auto& [name, end] : kBands) {
    const auto within = std::ranges::count_if(
        lines, [from, end = end](const Line& line) { return line.deltaE >= from && line.deltaE < end; });
    text += name + FormatFixed(100 * within / count, 1, 5) + '\n';
    from = end;
  }
  text += '\n';
  if (hasCoverage)
    text += "Maximum TAC     = " + FormatFixed(std::ranges::max(lines, {}, &Line::coverage).coverage, 0, 3) +
            '\n';
  out << text;
}

bool WriteTable(std::ostream& out, const TProcLinkPar& par, const LinkTable& table) {
  if (!table.GetContent()) return false;
  const LinkTable::Content& content = *table.GetContent();
  const std::string_view from = GetLetters(*par.source), to = GetLetters(*par.destination);
  out << (content.sourceCurves.empty() ? "No input curves\n" : "Input curves\n");
  WriteCurves(out, from == "CMY" ? "" : from, content.sourceCurves,
              par.encoding.inNoInk > par.encoding.inSolid);
  out << (content.destinationCurves.empty() ? "No output curves\n" : "Output curves\n");
  WriteCurves(out, to, content.destinationCurves, par.encoding.outNoInk > par.encoding.outSolid);
  out << "Conversion look-up table: \n\n";
  // Others have neither rows nor statistics.
  if (from.empty() || to.empty() || from.size() + to.size() < 7) return true;

  const bool hasCoverage = to.size() == 4;
  std::string text;
  for (const char letter : from) (text.append(2, ' ') += letter) += ' ';
  text += " -->";
  for (const char letter : to) (text.append(2, ' ') += letter) += ' ';
  // The length of the dashes up to the first bar, so it is taken before the titles are added. A
  // letter takes 4 characters like a byte in the rows, and the arrow 4 as well: CMYK to CMYK gives
  // 16 + 4 + 16 + 1 = 37.
  const std::size_t width = text.size() + 1;
  text += hasCoverage ? " | DeltaE | DE2000 | TAC(%)\n" : " | DeltaE | DE2000\n";
  text.append(width, '-') += hasCoverage ? "|--------|--------|--------\n" : "|--------|-------\n";

  std::vector<PrintedColours> lists;
  for (const Amounts& amounts : ListAmounts(content)) {
    auto colours = PrintedColours::Make(par, table, amounts);
    if (!colours) return false;
    lists.push_back(*std::move(colours));
  }
  // Filled only when the last list is in place: the lines are views into the colours, which lists
  // may move as it grows.
  std::vector<Line> lines;
  for (const PrintedColours& colours : lists)
    for (std::size_t i = 0; i < colours.Count(); ++i) lines.push_back(colours.At(i));
  for (const Line& line : lines) {
    PrintBytes(text, line.source);
    text += " |  ";
    PrintBytes(text, line.printed);
    text += " | " + FormatFixed(line.deltaE, 2, 6) + " | " + FormatFixed(line.deltaE2000, 2, 6);
    if (hasCoverage) text += " | " + FormatFixed(line.coverage, 0, 3);
    text += '\n';
  }
  out << text;
  WriteStatistics(out, lines, hasCoverage);
  return true;
}

}  // namespace

int WriteLinkReport(TProcLink& link, const fs::path& file) {
  const TProcLinkPar& par = link.GetProcLinkPar();
  const auto converter = link.GetConverter();
  AtomicFile report(file);
  bool isWritten = false;
  // A null converter, or one of another kind, fails all the casts. Then isWritten stays false,
  // nothing is committed and the result is -1; a ManyInkConverter without tables ends the same
  // way.
  if (const auto* const table = dynamic_cast<const LinkTable*>(converter.get()))
    isWritten = WriteTable(report.Stream(), par, *table);
  else if (const auto* const unified = dynamic_cast<const UnifiedTables*>(converter.get()))
    isWritten = WriteUnified(report.Stream(), par, *unified);
  else if (const auto* const tables = dynamic_cast<const ManyInkConverter*>(converter.get());
           tables && tables->GetTables())
    isWritten = WriteColours(
        report.Stream(), par, *tables,
        ListAmounts(*tables->GetTables(), MakeInputCurves(*par.source, GetInputScale(par))), Coverage::shown);
  return isWritten && report.Commit() ? 0 : -1;
}

int DumpLink(const TLibrary& library, std::string_view product, std::string_view name) {
  const auto links = library.GetProcLinkFac();
  if (!links) return -1;
  // Made with the default encoding at first, since the link itself has to tell its file type and
  // its source.
  auto link = links->MakeProcLink(product, name, LinkEncoding{});
  const bool hasOneTable = link && link->GetFileType() == ProcLink::FileType::Table;
  // Lines for a screen read as its pixels do.
  if (hasOneTable && IsScreen(*link->GetProcLinkPar().source))
    link = links->MakeProcLink(product, name, LinkEncoding{.inNoInk = 255, .inSolid = 0});
  // Tested after both calls, as the second replaces the link and may fail as well.
  if (!link) {
    std::cout << "process Link " << name << " does not exist for product " << product << '\n';
    return -1;
  }
  if (link->GetFileType() == ProcLink::FileType::MultiChannel)
    std::cout << "Device link is a multi-channel device link.\n";
  const fs::path file = Ostrel::FromUTF8String(lognam("ZEL_QOR_LOG")) /
                        Ostrel::FromUTF8String(TQor_EncodeIllegalCharacters(name) + "_pldump.txt");
  if (WriteLinkReport(*link, file) != 0) return -1;
  std::cout << "info written in file " << Ostrel::ToUTF8String(file) << '\n';
  return 0;
}
