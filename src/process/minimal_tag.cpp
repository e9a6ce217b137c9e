/*
 * Turns a process into a tag of texts and data, makes a process from a tag again, and packs lists
 * of tags into one block of bytes. The table kKinds joins the two directions: a process is matched
 * to a row by its type and subtype, a tag by its type alone. Screens and measured presses become a
 * file and a listed header in the library, under the loading lock; the other kinds are made
 * straight from their stream. Fields lie at fixed offsets, so readers check the length of the
 * bytes before they load from them.
 */
#include "process/minimal_tag.h"

#include <algorithm>
#include <sstream>

#include "colourdb/measurement_file.h"
#include "colourdb/print_model.h"
#include "colourdb/sfm_mon.h"
#include "library/tlibrary.h"
#include "platform/files/files.h"
#include "platform/streams/raw_numbers.h"
#include "platform/text/digests.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "platform/text/numbers.h"
#include "platform/text/words.h"
#include "process/tprocfac.h"

namespace {

using std::int32_t;

// A text of fixed width, with a zero behind its end.
struct TextField {
  // The offset counts from the start of the record. The width includes the closing zero, so a
  // field of 32 holds 31 bytes of text.
  std::size_t at, width;

  // The bytes must reach beyond the field already, since nothing here makes them longer.
  void Write(std::string& bytes, std::string_view text) const { strncpy_w0(&bytes[at], width, text); }
  // Nothing without an end.
  std::optional<std::string> Read(std::string_view bytes) const {
    // substr throws when the offset lies behind the end, so callers check the size of the record
    // first.
    const std::string_view field = bytes.substr(at, width);
    const std::size_t end = field.find('\0');
    // The text ends at the first zero; what follows it in the field is ignored.
    return end == std::string_view::npos ? std::nullopt : std::optional<std::string>(field.substr(0, end));
  }
};

// Gives the next multiple of the unit, or the size itself if it is one: 313 with unit 8 gives 320
// / 8 * 8 = 320.
std::size_t RoundUp(std::size_t size, std::size_t unit) { return (size + unit - 1) / unit * unit; }

// ---- one tag ----

constexpr TextField kMagic{0, 32}, kName{32, 128}, kType{160, 64}, kUserName{236, 32};
// The numbers sit between two texts: the type ends at 160 + 64 = 224, three numbers of four bytes
// follow, and the user name begins at 236. It ends at 268, and the bytes from there to 300 stay
// zero.
constexpr std::size_t kVersion = 224, kDataSize = 228, kSize = 232, kData = 300;
constexpr std::string_view kMagicText = "ZelQor";

std::string WriteTag(const MinimalTag& tag) {
  // Older programs leave at least three bytes behind the data.
  constexpr std::size_t kRest = 3;
  // Ten bytes of data need 300 + 10 + 3 = 313 bytes, rounded up to 320. Filling with zeros first
  // also clears the gaps and the padding, so equal tags give equal bytes.
  std::string bytes(RoundUp(kData + tag.data.size() + kRest, 8), '\0');
  kMagic.Write(bytes, kMagicText);
  kName.Write(bytes, tag.name);
  kType.Write(bytes, tag.type);
  kUserName.Write(bytes, tag.userName);
  StoreRaw<int32_t>(&bytes[kVersion], 1);
  // Both sizes are kept: the exact one (10 in the example) to cut out the data, the rounded one
  // (320) to find the next tag.
  StoreRaw(&bytes[kDataSize], static_cast<int32_t>(tag.data.size()));
  StoreRaw(&bytes[kSize], static_cast<int32_t>(bytes.size()));
  std::ranges::copy(tag.data, &bytes[kData]);
  return bytes;
}

// Takes the tag from the front of the bytes.
std::optional<MinimalTag> ReadTag(std::string_view& bytes) {
  // The length comes first, as all fields read here lie below kData. A magic text without an end
  // reads as nothing, which equals no text, so it is refused as well.
  if (bytes.size() < kData || kMagic.Read(bytes) != kMagicText) return std::nullopt;
  const auto dataSize = LoadRaw<int32_t>(&bytes[kDataSize]), size = LoadRaw<int32_t>(&bytes[kSize]);
  const auto name = kName.Read(bytes), type = kType.Read(bytes), userName = kUserName.Read(bytes);
  // The signs are tested before the casts, because a negative number would turn into a huge
  // unsigned one. The last condition keeps the data inside their own tag, so they cannot run into
  // the next one.
  const bool fits = dataSize >= 0 && size >= 0 && std::cmp_less_equal(size, bytes.size()) &&
                    static_cast<std::size_t>(size) >= kData + static_cast<std::size_t>(dataSize);
  if (!fits || !name || !type || !userName) return std::nullopt;
  MinimalTag tag{*name, *type, *userName, std::string(bytes.substr(kData, dataSize))};
  // Moves on by the rounded size, so that the padding is skipped and the next tag stands in front.
  // Bytes that were refused above stay where they are.
  bytes.remove_prefix(size);
  return tag;
}

// What the file of a screen or measured press holds; empty when it cannot be loaded.
std::string GetFile(TProc& proc) {
  std::ostringstream out;
  // An empty text stands for failure here; zelqor_min_tag_make then returns no tag.
  return proc.WriteToStream(out) ? out.str() : std::string();
}

// ---- screens: the lines of their file ----

constexpr std::size_t kMonitorSize = 604;
// Each field begins where the one before ends, as 4 + 85 = 89 and 89 + 64 = 153. The first four
// bytes hold a number, and the last field ends at 601. The order is that of the lines in
// zelqor_mon_min_tag_get.
constexpr TextField kMonitorLines[] = {{4, 85},   {89, 64},  {153, 128}, {281, 64}, {345, 64},
                                       {409, 64}, {473, 64}, {537, 32},  {569, 32}};

// The lines are written anew from the parsed numbers instead of copied from the file. So IsSame
// does not depend on how a file spells its numbers, only on their value to the decimals given
// here.
std::string zelqor_mon_min_tag_get(TProc& proc) {
  const auto monitor = ParseMonitor(GetFile(proc));
  if (!monitor) return {};
  // Puts each value right behind its key; blanks between the pairs come from the keys themselves.
  const auto numbers = [](std::initializer_list<std::pair<std::string_view, double>> values, int decimals,
                          int width = 0) {
    std::string line;
    for (const auto& [key, value] : values) line.append(key).append(FormatFixed(value, decimals, width));
    return line;
  };
  // The members are bound by position, so their order in the parsed struct matters. The two
  // conversions, toXYZ and toLuminances, do not go into the lines.
  const auto& [name, white, primaries, gammas, drive, toXYZ, toLuminances, black, full] = *monitor;
  const auto primary = [&](std::string_view key, int i) {
    return numbers({{key, primaries[i][0]}, {" ", primaries[i][1]}}, 5, 7);
  };
  const std::string lines[] = {"name=" + proc.GetName(),
                               numbers({{"cvx=", white[0]}, {" cvy=", white[1]}, {" cvz=", white[2]}}, 5, 7),
                               numbers({{"Y0R=", black[0]},
                                        {" YCR=", full[0]},
                                        {" Y0G=", black[1]},
                                        {" YCG=", full[1]},
                                        {" Y0B=", black[2]},
                                        {" YCB=", full[2]}},
                                       6),
                               primary("red= ", 0),
                               primary("green= ", 1),
                               primary("blue= ", 2),
                               numbers({{"gamma= ", gammas[0]}, {" ", gammas[1]}, {" ", gammas[2]}}, 3, 5),
                               numbers({{"Vref=", drive}}, 6),
                               "ctn=0"};
  std::string data(kMonitorSize, '\0');
  StoreRaw<int32_t>(data.data(), 1);
  // Line i goes to field i, so both arrays need the same number of entries in the same order.
  for (std::size_t i = 0; i < std::size(lines); ++i) kMonitorLines[i].Write(data, lines[i]);
  return data;
}

// What is stored of a tag: the file, and what the library lists.
struct Stored {
  ProcHeader header;
  std::string_view extension;
  std::string content;
};

// The name of the screen itself has no place in the file.
std::optional<Stored> ReadMonitor(const MinimalTag& tag, const std::string& name) {
  if (tag.data.size() != kMonitorSize) return std::nullopt;
  // The first line is the name under which the library will store the screen, which can differ
  // from that in the tag. Field 0 is therefore left out of the loop.
  std::string content = name + "\n";
  for (const TextField& field : std::span(kMonitorLines).subspan(1)) {
    const auto line = field.Read(tag.data);
    // A line break within a field would push all later lines down by one, so such a tag is
    // refused.
    if (!line || line->find('\n') != std::string::npos) return std::nullopt;
    content += *line + "\n";
  }
  // Parsed before anything is stored, so that no file gets into the library that ParseMonitor
  // rejects.
  if (!ParseMonitor(content)) return std::nullopt;
  ProcHeader header = MakeHeaderOfKind("mon", "xyzdevproc");
  header.inks = {{"R_ph", "rgb"}, {"G_ph", "rgb"}, {"B_ph", "rgb"}};
  return Stored{std::move(header), "mon", std::move(content)};
}

// ---- measured presses: their measurement file ----

std::optional<Stored> ReadMeasurements(const MinimalTag& tag, const std::string&) {
  const auto measured = sfm_read_header_from_buffer(tag.data);
  const auto press = PrintModel::FromBytes(tag.data);
  // Both readers have to accept the same bytes: one gives the names and books of the inks, the
  // other their number.
  if (!measured || !press) return std::nullopt;
  ProcHeader header = MakeHeaderOfKind("print", "xyzdevproc");
  for (int i = 0; i < press->GetNrInks(); ++i) header.inks.push_back({measured->inks[i], measured->books[i]});
  // The black ink is at index 3, the fourth, unless the file says that it has none.
  header.kInk = measured->hasNoBlack ? -1 : 3;
  // May be empty; Store then puts in the library's default.
  header.illum = measured->illuminant;
  return Stored{std::move(header), "meas", tag.data};
}

// ---- all others: their stream ----

std::string zelqor_proc_min_tag_get(TProc& proc) {
  std::ostringstream out;
  // The error code is asked after writing, so a stream that was begun but went wrong does not
  // travel.
  return proc.ForBinaryStream(out) && proc.GetErrorCode() == 0 ? out.str() : std::string();
}

// ---- kinds ----

struct Kind {
  std::string_view type;     // in the tag
  std::string_view subtype;  // of the process
  // Empty on failure. It makes the data for a new tag, and IsSame calls it to compare a known
  // process with a tag.
  std::string (*getData)(TProc& proc);
  // What goes into the library; null for kinds that are made from their stream.
  std::optional<Stored> (*read)(const MinimalTag& tag, const std::string& name);
};
// The screen has to stay in the first row: KindOf returns that row by its index and searches the
// others for presses, and IsSame knows screens by its address.
constexpr Kind kKinds[] = {
    {"mon", "xyzdevproc", zelqor_mon_min_tag_get, ReadMonitor},
    {"print", "xyzdevproc", GetFile, ReadMeasurements},
    {"print_inkdef", "inkproc", zelqor_proc_min_tag_get, nullptr},
    {"print_icc", "iccdevproc", zelqor_proc_min_tag_get, nullptr},
    {"print_part", "partproc", zelqor_proc_min_tag_get, nullptr},
    {"print_nandk", "nandk", zelqor_proc_min_tag_get, nullptr},
    {"print_mc", "mc", zelqor_proc_min_tag_get, nullptr},
};

// Null, with a message, for a kind that does not travel.
const Kind* KindOf(const TProc& proc) {
  const bool isMonitor = EqualsCi(proc.GetType(), "mon");
  if (isMonitor && !proc.IsICCProc()) return &kKinds[0];
  if (!isMonitor && !EqualsCi(proc.GetType(), "print")) {
    if (!proc.GetType().empty()) error_mess_fl("tqorproc2index : Not supported type for the moment");
    return nullptr;
  }
  // The first row is left out because it shares the subtype "xyzdevproc" with measured presses. A
  // screen with an ICC profile gets here too, and its subtype "iccdevproc" leads to "print_icc".
  const auto presses = std::span(kKinds).subspan(1);
  const auto isKind = [&](const Kind& kind) { return EqualsCi(kind.subtype, proc.GetSubType()); };
  if (const auto kind = std::ranges::find_if(presses, isKind); kind != presses.end()) return &*kind;
  error_mess_fl("tqorproc2index : The tagging procedure for this process is not yet supported.");
  return nullptr;
}

// Whether both are made of the same; the names of screens don't count.
bool IsSame(TProc& proc, const Kind& kind, const MinimalTag& tag) {
  // Comparing addresses is enough, as each kind in use is a row of kKinds.
  if (KindOf(proc) != &kind) return false;
  const std::string data = kind.getData(proc);
  // For a screen the comparison starts at byte 89, behind the name field, so one that was stored
  // under its second name is still recognised.
  const std::size_t start = &kind == &kKinds[0] ? kMonitorLines[1].at : 0;
  return data.size() == tag.data.size() && data.compare(start, data.npos, tag.data, start) == 0;
}

// Nothing listed without its file. Null when another file has the name already.
std::shared_ptr<TProc> Store(TLibrary& library, const MinimalTag& tag, const std::string& name,
                             Stored stored) {
  const auto pathIn = [&](std::string_view area) {
    return library.GetPath("cmn", name, stored.extension, area, FileName::encoded);
  };
  const fs::path file = pathIn("w");
  // A file that can be read under this name belongs to something else, so the caller goes on to
  // its next name.
  if (file.empty() || IsExistingNonDirectory(pathIn("r"))) return nullptr;
  const auto left = ReadFile(file);  // by a program that was killed
  // Equal content is simply written again below. Different content is left alone and the name
  // given up.
  if (left && *left != stored.content) return nullptr;
  if (library.MakeProduct("cmn", TLibrary::Areas::onlyWritable) != 0 || !SaveFile(file, stored.content)) {
    error_mess_fl("zelqor_min_tag_store_in_Qor : Unable to write in file " + Ostrel::ToUTF8String(file));
    return nullptr;
  }
  TProcFac& processes = *library.GetProcFac();
  stored.header.name = name;
  // Keeps the wanted name when the process has to be stored under the longer one.
  if (name != tag.name) stored.header.proposedName = tag.name;
  if (stored.header.illum.empty()) stored.header.illum = library.GetDefaultIlluminant()->GetName();
  stored.header.userName = tag.userName;
  // The file is already written when the process gets listed, so a listing never points to a file
  // still to come. Only after Flush has succeeded is the process made.
  if (processes.AddProc(std::move(stored.header)) == 0) {
    if (processes.Flush() == 0) return processes.MakeProc(name);
    // If the listing cannot be taken back, the file has to stay, because the listing still refers
    // to it.
    if (processes.RemoveProc(name, TProcFac::InUse::removeToo) != 0) return nullptr;
  }
  // Reached when the process was not listed, or is no longer: the file goes as well, and the name
  // is free again.
  TLibrary::RemoveFile(file);
  return nullptr;
}

std::shared_ptr<TProc> FindOrStore(TLibrary& library, const Kind& kind, const MinimalTag& tag) {
  // Held from the search to the end of storing, so that two threads with the same tag do not both
  // find the name free.
  const auto loading = library.LockLoading();
  const auto processes = library.GetProcFac();
  // The second name is always the same for these data, so that they are stored once.
  for (const std::string& name : {tag.name, tag.name + "_" + MD5String(tag.data).substr(0, 8)}) {
    // For a tag "Press" the names tried are "Press" and then "Press_" with the first eight
    // characters of the digest.
    const auto known = processes->FindProc(name);
    if (known && IsSame(*known, kind, tag)) return processes->MakeProc(name);
    // Read before the test for a taken name, so damaged data end the search at once instead of
    // trying the second name.
    auto stored = kind.read(tag, name);
    if (!stored) return nullptr;
    if (known) continue;
    // Store also returns null when a file blocks the name, and then the second name gets its turn.
    if (auto proc = Store(library, tag, name, std::move(*stored))) return proc;
  }
  return nullptr;
}

// ---- lists ----

constexpr TextField kListName{12, 100};
constexpr std::string_view kListNameText = "ZelQorTagList";
// The block is a header of 120 bytes, a vector of 64 that begins with the number of tags, then the
// tags. The list name ends at 12 + 100 = 112, where the eight reserved bytes follow.
constexpr std::size_t kListVersion = 0, kListDataSize = 4, kHeaderSize = 8, kReserved = 112, kHeader = 120,
                      kCount = 0, kVectorVersion = 4, kVector = 64, kBlock = 512;

}  // namespace

std::optional<MinimalTag> zelqor_min_tag_make(TProc& proc) {
  const Kind* const kind = KindOf(proc);
  // A name of 127 bytes still fits with its zero. A longer one is refused, not cut, since the
  // library finds the process by it; the user name below may be cut.
  if (!kind || proc.GetName().size() >= kName.width) return std::nullopt;
  MinimalTag tag{proc.GetName(), std::string(kind->type),
                 std::string(CutText(proc.GetHeader().userName, kUserName.width - 1)), kind->getData(proc)};
  return tag.data.empty() ? std::nullopt : std::optional(std::move(tag));
}

std::shared_ptr<TProc> zelqor_min_tag_make_proc(TLibrary& library, const MinimalTag& tag) {
  const auto isKind = [&](const Kind& kind) { return EqualsCi(kind.type, tag.type); };
  const auto* const kind = std::ranges::find_if(kKinds, isKind);
  const auto processes = library.GetProcFac();
  if (kind == std::end(kKinds) || !processes || tag.name.empty()) return nullptr;
  // Kinds with a reader are looked up and stored by name. For the rest the stream alone decides
  // what is made, and the name in the tag is not passed on.
  if (kind->read) return FindOrStore(library, *kind, tag);
  auto proc = processes->MakeProcFromBuffer(tag.data);
  // A press that the library has already keeps its own.
  if (proc && !proc->IsDatabaseProc()) proc->SetUserName(tag.userName);
  return proc;
}

std::string QorIF_tag_list_get_dblock(const MinimalTagList& list) {
  std::string tags;
  for (const MinimalTag& tag : list.tags) tags += WriteTag(tag);
  // One tag of 320 bytes gives 120 + 64 + 320 = 504, rounded to 512; two give 824, rounded to
  // 1024.
  std::string bytes(RoundUp(kHeader + kVector + tags.size(), kBlock), '\0');
  StoreRaw<int32_t>(&bytes[kListVersion], 1);
  // Counts the vector and the tags but neither header nor padding: 64 + 320 = 384 for that one
  // tag.
  StoreRaw(&bytes[kListDataSize], static_cast<int32_t>(kVector + tags.size()));
  StoreRaw(&bytes[kHeaderSize], static_cast<int32_t>(kHeader));
  kListName.Write(bytes, kListNameText);
  std::ranges::copy(list.reserved, &bytes[kReserved]);
  StoreRaw(&bytes[kHeader + kCount], static_cast<int32_t>(list.tags.size()));
  StoreRaw<int32_t>(&bytes[kHeader + kVectorVersion], 1);
  std::ranges::copy(tags, &bytes[kHeader + kVector]);
  return bytes;
}

std::optional<MinimalTagList> QorIF_tag_list_set_dblock(std::string_view bytes) {
  const auto fail = [] {
    error_mess_fl("QorIF_tag_list_set_dblock : Invalid Data block!");
    return std::nullopt;
  };
  if (bytes.size() < kHeader || !EqualsCi(kListName.Read(bytes).value_or(""), kListNameText)) return fail();
  const auto headerSize = LoadRaw<int32_t>(&bytes[kHeaderSize]);
  // The sign is tested first, as the sum is unsigned. The sum has to fit because the count is
  // loaded from behind the header.
  if (headerSize < 0 || headerSize + kVector > bytes.size()) return fail();
  MinimalTagList list;
  std::ranges::copy(bytes.substr(kReserved, list.reserved.size()), list.reserved.begin());
  // Found by the stored header size, not by kHeader, so a block with a longer header can be read
  // too.
  const auto count = LoadRaw<int32_t>(&bytes[headerSize + kCount]);
  bytes.remove_prefix(headerSize + kVector);
  // ReadTag takes each tag off the front, so the order of the list is kept. If the count is higher
  // than the tags there, the next read meets padding or the end, and the whole list is refused.
  for (int32_t i = 0; i < count; ++i) {
    auto tag = ReadTag(bytes);
    if (!tag) return fail();
    list.tags.push_back(std::move(*tag));
  }
  return list;
}
