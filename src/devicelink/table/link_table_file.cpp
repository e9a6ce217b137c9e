#include <algorithm>
#include <bit>
#include <cstring>
#include <optional>
#include <ostream>
#include <utility>

#include "devicelink/table/link_table.h"
#include "platform/text/fold.h"
#include "platform/text/words.h"

// The file holds an identity and a directory, then the sections that the directory names. Its numbers are
// little-endian, and each structure has exactly the bytes that stand in the file. Slot k of a side is its ink
// number k, 255 stands for none, and what is called unused holds zeros.
//
// Curves and ranges tell device values, in 255ths: 255 is no ink and 0 solid.

namespace {

static_assert(std::endian::native == std::endian::little);

constexpr std::uint8_t kNone = 255;
constexpr std::size_t kSlots = 4, kNameSize = 80;

using Slots = std::array<std::uint8_t, kSlots>;
using Name = std::array<char, kNameSize>;

struct Identity {
  std::array<char, 8> magic{'Z', 'E', 'L', 'Q', 'O', 'R', 'p', 'l'};
  std::array<char, 4> version{'1', '.', '0'};
  std::uint32_t unused = 0;
  std::uint16_t sourceInks = 0, destinationInks = 0;
  std::uint16_t sourceBlack = kNone, black = kNone;  // past the table
  Slots sourceSlots{}, destinationSlots{};
  Name date{}, name{};
  std::uint16_t unused2 = 0;
  std::uint8_t kind = 0;
  std::array<char, 73> unused3{};
};

struct Section {
  std::uint32_t position = 0, size = 0;
};

struct Directory {
  Section processes, table, gamut, sourceCurves, destinationCurves;
  std::array<char, 88> unused{};
};

struct ProcessesHeader {
  Section source{}, destination{};  // positions within the section
  Name sourceName{}, destinationName{};
  std::uint8_t sourceClass = 0, destinationClass = 0;
  std::uint16_t unused = 0;
  std::array<float, 6> unusedWhites{};
  std::array<char, 44> unused2{};
};

struct Range {
  float noInk = 0, solid = 255;  // of bytes of ink
};

struct TableHeader {
  std::uint32_t headerSize = sizeof(TableHeader), dataSize = 0;
  std::uint8_t unused = 0, hasSourceCurves = 1;
  std::uint16_t unused2 = 0;
  std::uint16_t inputs = 0, outputs = 0, points = 0, flag = 1;
  Range source{}, destination{};
  std::array<char, 80> unused3{};
  Slots inputSlots{}, outputSlots{};
  std::array<char, 88> unused4{};
};

// The number of each ink and three unused bytes follow, then the curves.
struct CurvesHeader {
  std::uint32_t headerSize = 0, dataSize = 0;
  std::uint16_t points = std::tuple_size_v<ByteCurve>;
  std::uint8_t unused = 0, flag = 1;
  std::array<float, 4> ranges{255, 0, 255, 0};
  std::array<char, 144> unused2{};
};
constexpr std::size_t kBehindInks = 3;

static_assert(sizeof(Identity) == 268 && sizeof(Directory) == 128 && sizeof(ProcessesHeader) == 248 &&
              sizeof(TableHeader) == 212 && sizeof(CurvesHeader) == 172);

template <class Structure>
void Append(std::string& file, const Structure& structure) {
  file.append(reinterpret_cast<const char*>(&structure), sizeof structure);
}

// Nothing beyond the end.
template <class Structure>
std::optional<Structure> ReadAt(std::string_view file, std::size_t position) {
  if (position > file.size() || file.size() - position < sizeof(Structure)) return std::nullopt;
  Structure structure;
  std::memcpy(&structure, file.data() + position, sizeof structure);
  return structure;
}

Name ToName(std::string_view text) {
  Name name{};
  strncpy_w0(name.data(), name.size(), text);
  return name;
}

Slots SlotsOf(int inks, int without = -1) {
  Slots slots;
  slots.fill(kNone);
  for (int ink = 0, slot = 0; ink < inks; ++ink)
    if (ink != without) slots[slot++] = static_cast<std::uint8_t>(ink);
  return slots;
}

std::uint8_t KindOf(const md_tetrab& table) {
  if (table.outputs == 4 && table.inputs == 3 && table.points == 33) return 0;
  return table.outputs == 4 && table.inputs == 4 && table.points == 16 ? 1 : 2;
}

std::uint8_t ClassOf(const TProc& proc) {
  constexpr std::pair<std::string_view, int> kClasses[]{{"mon", 0}, {"print", 1}, {"lab", 5}};
  constexpr int kOther = 2;
  const auto* const found = std::ranges::find_if(
      kClasses, [&](const auto& known) { return EqualsCi(known.first, proc.GetType()); });
  return static_cast<std::uint8_t>(found == std::end(kClasses) ? kOther : found->second);
}

std::string InksOf(const TProc& proc) {
  std::string section(64, '\0');
  for (const auto& ink : proc.GetHeader().inks) Append(section, ToName(ink.name));
  for (const auto& ink : proc.GetHeader().inks) Append(section, ToName(ink.group));
  return section + '\0';
}

std::string ProcessesSection(const TProc& source, const TProc& destination) {
  const std::string inks = InksOf(source), destinationInks = InksOf(destination);
  ProcessesHeader header{.sourceName = ToName(source.GetName()),
                         .destinationName = ToName(destination.GetName()),
                         .sourceClass = ClassOf(source),
                         .destinationClass = ClassOf(destination)};
  header.source = {sizeof header, static_cast<std::uint32_t>(inks.size())};
  header.destination = {header.source.position + header.source.size,
                        static_cast<std::uint32_t>(destinationInks.size())};
  std::string section;
  Append(section, header);
  return section + inks + destinationInks;
}

std::string TableSection(const LinkTable::Content& content) {
  const md_tetrab& table = content.table;
  const std::size_t size = table.vertices.size() - md_tetrab::kSpareBytes;
  TableHeader header{.dataSize = static_cast<std::uint32_t>(size),
                     .inputs = static_cast<std::uint16_t>(table.inputs),
                     .outputs = static_cast<std::uint16_t>(table.outputs),
                     .points = static_cast<std::uint16_t>(table.points)};
  header.inputSlots = SlotsOf(table.inputs + (content.sourceBlack >= 0), content.sourceBlack);
  header.outputSlots = SlotsOf(table.outputs);
  std::string section;
  Append(section, header);
  return section.append(reinterpret_cast<const char*>(table.vertices.data()), size);
}

// From bytes of ink to device values, and back.
ByteCurve Turn(const ByteCurve& curve) {
  ByteCurve turned;
  for (int byte = 0; byte < 256; ++byte) turned[255 - byte] = 255 - curve[byte];
  return turned;
}

std::string CurvesSection(const std::vector<ByteCurve>& curves) {
  if (curves.empty()) return {};
  CurvesHeader header;
  header.headerSize = static_cast<std::uint32_t>(sizeof header + curves.size() + kBehindInks);
  header.dataSize = static_cast<std::uint32_t>(sizeof(ByteCurve) * curves.size());
  std::string section;
  Append(section, header);
  for (std::size_t ink = 0; ink < curves.size(); ++ink) section += static_cast<char>(ink);
  section.append(kBehindInks, '\0');
  for (const ByteCurve& curve : curves) Append(section, Turn(curve));
  return section;
}

// False when there are others than one for each ink.
bool ReadCurves(std::string_view file, Section section, int inks, std::vector<ByteCurve>& curves) {
  if (section.size == 0) return true;
  const auto header = ReadAt<CurvesHeader>(file, section.position);
  if (!header || header->points != std::tuple_size_v<ByteCurve>) return false;
  std::size_t position = std::size_t{section.position} + header->headerSize;
  for (int ink = 0; ink < inks; ++ink, position += sizeof(ByteCurve)) {
    const auto curve = ReadAt<ByteCurve>(file, position);
    if (!curve) return false;
    curves.push_back(Turn(*curve));
  }
  return true;
}

}  // namespace

void WriteLinkTable(std::ostream& out, const LinkTable::Content& content, const LinkTableNames& names) {
  const auto slotOf = [](int ink) { return static_cast<std::uint16_t>(ink < 0 ? kNone : ink); };
  const int sourceInks = content.table.inputs + (content.sourceBlack >= 0);
  const Identity identity{.sourceInks = static_cast<std::uint16_t>(sourceInks),
                          .destinationInks = static_cast<std::uint16_t>(content.table.outputs),
                          .sourceBlack = slotOf(content.sourceBlack),
                          .black = slotOf(content.black),
                          .sourceSlots = SlotsOf(sourceInks),
                          .destinationSlots = SlotsOf(content.table.outputs),
                          .date = ToName(names.date),
                          .name = ToName(names.name),
                          .kind = KindOf(content.table)};
  Directory directory;
  std::string sections;
  const auto add = [&](Section& entry, const std::string& section) {
    if (section.empty()) return;
    entry = {static_cast<std::uint32_t>(sizeof identity + sizeof directory + sections.size()),
             static_cast<std::uint32_t>(section.size())};
    sections += section;
  };
  if (names.source && names.destination)
    add(directory.processes, ProcessesSection(*names.source, *names.destination));
  add(directory.table, TableSection(content));
  add(directory.sourceCurves, CurvesSection(content.sourceCurves));
  add(directory.destinationCurves, CurvesSection(content.destinationCurves));

  std::string file;
  Append(file, identity);
  Append(file, directory);
  out << file << sections;
}

std::unique_ptr<LinkTable::Content> ReadLinkTable(std::string_view file, int sourceInks,
                                                  int destinationInks) {
  const auto identity = ReadAt<Identity>(file, 0);
  const auto directory = ReadAt<Directory>(file, sizeof(Identity));
  if (!directory || identity->magic != Identity().magic || identity->sourceInks != sourceInks ||
      identity->destinationInks != destinationInks)
    return nullptr;
  const bool isBlackApart = identity->sourceBlack != kNone;
  if (isBlackApart && (identity->sourceBlack >= sourceInks || identity->black >= destinationInks))
    return nullptr;

  const auto header = ReadAt<TableHeader>(file, directory->table.position);
  if (!header || header->inputs != sourceInks - isBlackApart || header->outputs != destinationInks)
    return nullptr;
  const std::size_t position = std::size_t{directory->table.position} + header->headerSize;
  std::size_t size = header->outputs;
  for (int input = 0; input < header->inputs; ++input) size *= header->points;
  if (size != header->dataSize || position > file.size() || size > file.size() - position) return nullptr;
  const auto table = md_tetrab_new(header->inputs, header->outputs, header->points);
  if (!table) return nullptr;
  std::ranges::copy(file.substr(position, size), md_tetrab_dataptr(*table).begin());

  auto content = std::make_unique<LinkTable::Content>(LinkTable::Content{std::move(*table)});
  if (isBlackApart) content->sourceBlack = identity->sourceBlack, content->black = identity->black;
  if (!ReadCurves(file, directory->sourceCurves, sourceInks, content->sourceCurves) ||
      !ReadCurves(file, directory->destinationCurves, destinationInks, content->destinationCurves))
    return nullptr;
  return content;
}
