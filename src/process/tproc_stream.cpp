#include <algorithm>
#include <istream>
#include <ostream>
#include <variant>

#include "platform/streams/field_stream.h"
#include "platform/text/fold.h"
#include "platform/text/names.h"
#include "platform/text/words.h"
#include "process/tproc.h"

namespace {

constexpr std::string_view kEndMarker = "@ENDPROCFIELD";

// ---- the forms of values ----

using Text = std::string ProcHeader::*;

std::string ReadName(std::istream& in) {
  std::string word;
  ReadWord(in, word);
  return TQor_DecodeIllegalCharacters(word);
}

struct Word {
  Text text;

  void Write(std::ostream& out, const ProcHeader& header) const {
    WriteWord(out, TQor_EncodeIllegalCharacters(header.*text));
  }
  void Read(std::istream& in, ProcHeader& header) const { header.*text = ReadName(in); }
};

// An empty text says nothing.
struct CText {
  Text text;

  void Write(std::ostream& out, const ProcHeader& header) const { WriteCString(out, header.*text); }
  void Read(std::istream& in, ProcHeader& header) const {
    if (std::string read; ReadCString(in, read) && !read.empty()) header.*text = read;
  }
};

struct EncodedCText {
  Text text;

  void Write(std::ostream& out, const ProcHeader& header) const {
    WriteCString(out, TQor_EncodeIllegalCharacters(header.*text));
  }
  void Read(std::istream& in, ProcHeader& header) const {
    if (std::string read; ReadCString(in, read) && !read.empty())
      header.*text = TQor_DecodeIllegalCharacters(read);
  }
};

// All between the key and the marker.
struct BareText {
  Text text;

  void Write(std::ostream& out, const ProcHeader& header) const { out << header.*text; }
  void Read(std::istream& in, ProcHeader& header) const {
    std::string read;
    ReadCharUpTo(in, kEndMarker, read);
    header.*text = normstr(read);
  }
};

template <class Value>
struct Number {
  Value ProcHeader::*number;

  void Write(std::ostream& out, const ProcHeader& header) const { WriteInt(out, header.*number); }
  void Read(std::istream& in, ProcHeader& header) const {
    if (int read = 0; ReadInt(in, read)) header.*number = static_cast<Value>(read);
  }
};

// Written for others; reading leaves it to the library.
struct LibraryFlag {
  bool ProcHeader::*flag;

  void Write(std::ostream& out, const ProcHeader& header) const { WriteInt(out, header.*flag); }
  static void Read(std::istream&, ProcHeader&) {}
};

struct InkCount {
  static void Write(std::ostream& out, const ProcHeader& header) {
    WriteInt(out, static_cast<std::int64_t>(header.inks.size()));
  }
  static void Read(std::istream& in, ProcHeader& header) {
    if (int count = 0; ReadCount(in, kMostInks, count)) header.inks.resize(count);
  }
};

// In small letters, as the ink database knows their spelling.
struct InkNames {
  static void Write(std::ostream& out, const ProcHeader& header) {
    for (const auto& ink : header.inks) {
      std::string name = TQor_EncodeIllegalCharacters(JsonHelpers::ToLower(ink.name), kInkNameSet);
      std::ranges::replace(name, ' ', '_');
      WriteWord(out, name);
    }
  }
  static void Read(std::istream& in, ProcHeader& header) {
    for (auto& ink : header.inks) {
      std::string name;
      ReadWord(in, name);
      std::ranges::replace(name, '_', ' ');
      ink.name = TQor_DecodeIllegalCharacters(name);
    }
  }
};

struct InkGroups {
  static void Write(std::ostream& out, const ProcHeader& header) {
    for (const auto& ink : header.inks) WriteWord(out, TQor_EncodeIllegalCharacters(ink.group));
  }
  static void Read(std::istream& in, ProcHeader& header) {
    for (auto& ink : header.inks) ink.group = ReadName(in);
  }
};

struct SaturatedInks {
  static void Write(std::ostream& out, const ProcHeader& header) {
    WriteInt(out, static_cast<std::int64_t>(header.saturatedInks.size()));
    for (const int ink : header.saturatedInks) WriteInt(out, ink);
  }
  static void Read(std::istream& in, ProcHeader& header) {
    int count = 0;
    ReadCount(in, kMostInks, count);
    header.saturatedInks.resize(count);
    for (int& ink : header.saturatedInks) ReadInt(in, ink);
  }
};

// ---- the fields ----

struct Field {
  std::string_view key;
  std::variant<Word, CText, EncodedCText, BareText, Number<int>, Number<bool>, LibraryFlag, InkCount,
               InkNames, InkGroups, SaturatedInks>
      form;
  Text leftOutWhenEmpty = nullptr;
};

// Their order and forms enter the digest of every process. Readers take any order.
constexpr Field kFields[] = {
    {"name", Word{&ProcHeader::name}},
    {"proposed_name", Word{&ProcHeader::proposedName}, &ProcHeader::proposedName},
    {"guiname", Word{&ProcHeader::guiName}, &ProcHeader::guiName},
    {"date", CText{&ProcHeader::date}, &ProcHeader::date},
    {"type", Word{&ProcHeader::type}},
    {"subtype", Word{&ProcHeader::subtype}, &ProcHeader::subtype},
    {"nrinks", InkCount{}},
    {"kink", Number<int>{&ProcHeader::kInk}},
    {"inkn", InkNames{}},
    {"grpn", InkGroups{}},
    {"compl", Number<bool>{&ProcHeader::isComplete}},
    {"edited", Number<bool>{&ProcHeader::isEdited}},
    {"spectral", Number<bool>{&ProcHeader::isSpectral}},
    {"proofer", EncodedCText{&ProcHeader::proofer}},
    {"inklimit", EncodedCText{&ProcHeader::inklimit}},
    {"eplname", CText{&ProcHeader::eplname}},
    {"meascondition", CText{&ProcHeader::meascondition}},
    {"proofpr", Number<bool>{&ProcHeader::isProof}},
    {"extref", Number<int>{&ProcHeader::extref}},
    {"ucpr", Number<int>{&ProcHeader::ucpr}},
    {"cdbsupp", LibraryFlag{&ProcHeader::supportsColourDatabase}},
    {"illum", BareText{&ProcHeader::illum}, &ProcHeader::illum},
    {"screen", EncodedCText{&ProcHeader::screen}, &ProcHeader::screen},
    {"substrate", EncodedCText{&ProcHeader::substrate}, &ProcHeader::substrate},
    {"inktype", EncodedCText{&ProcHeader::inktype}, &ProcHeader::inktype},
    {"orlendid", EncodedCText{&ProcHeader::orlendid}, &ProcHeader::orlendid},
    {"saturated_inks", SaturatedInks{}},
    {"version", Number<int>{&ProcHeader::version}},
};

void WriteFields(std::ostream& out, const ProcHeader& header) {
  out << OpenBracket;
  for (const auto& [key, form, leftOutWhenEmpty] : kFields) {
    if (leftOutWhenEmpty && (header.*leftOutWhenEmpty).empty()) continue;
    WriteWord(out, key);
    std::visit([&](const auto& value) { value.Write(out, header); }, form);
    out << ' ' << kEndMarker << ' ';
  }
  out << CloseBracket;
}

// Names, dates and what others note about a process are no part of its content.
ProcHeader ContentOf(ProcHeader header) {
  for (const Text text : {&ProcHeader::name, &ProcHeader::proposedName, &ProcHeader::guiName,
                          &ProcHeader::date, &ProcHeader::orlendid})
    (header.*text).clear();
  header.extref = 0;
  header.supportsColourDatabase = false;
  return header;
}

// What the library noted about a process holds until a stream tells otherwise.
ProcHeader NotesOf(const ProcHeader& header) {
  ProcHeader notes;
  for (const Text text : {&ProcHeader::guiName, &ProcHeader::proofer, &ProcHeader::inklimit,
                          &ProcHeader::eplname, &ProcHeader::meascondition, &ProcHeader::substrate,
                          &ProcHeader::screen, &ProcHeader::inktype, &ProcHeader::orlendid})
    notes.*text = header.*text;
  for (const auto flag : {&ProcHeader::isProof, &ProcHeader::isTable, &ProcHeader::isEdited,
                          &ProcHeader::supportsColourDatabase, &ProcHeader::isInDatabase})
    notes.*flag = header.*flag;
  notes.version = header.version;
  notes.registration = header.registration;
  return notes;
}

// Takes what the stream tells, also when it ends too early.
void ReadHeader(std::istream& in, ProcHeader& header, const TProc::Progress& progress) {
  constexpr int kCount = std::size(kFields);
  int keys = 0;
  bool tellsSpectral = false;
  in >> OpenBracket;
  ReadFields(in, kEndMarker, [&](const std::string& key) {
    if (progress) progress(std::min(keys++, kCount) * 100 / kCount);
    const auto* field = std::ranges::find(kFields, key, &Field::key);
    if (field == std::end(kFields)) return FieldAnswer::unknown;
    tellsSpectral |= key == "spectral";
    std::visit([&](const auto& value) { value.Read(in, header); }, field->form);
    return std::holds_alternative<BareText>(field->form) ? FieldAnswer::taken : FieldAnswer::read;
  });
  if (!tellsSpectral) header.isSpectral = IsSpectralKind(header.type, header.subtype);
  const ValueRange range = GetValueRangeOfType(header.type);
  header.white = range.white;
  header.full = range.full;
}

}  // namespace

std::ostream& TProc::ForBinaryStream(std::ostream& out, StreamFor purpose) {
  // The header tells all of a process whose device values are colours, but there is nothing to store.
  return purpose == StreamFor::Hash && IsPseudoProc() ? WriteHeader(out, purpose) : BadOutputOn(out);
}

std::ostream& TProc::WriteHeader(std::ostream& out, StreamFor purpose) {
  ProcHeader header = GetHeaderCopy();
  if (IsDataProc()) header.illum.clear();  // measurements tell their own light
  if (purpose == StreamFor::Storage && header.inks.size() > kMostInks) return BadOutputOn(out);
  WriteFields(out, purpose == StreamFor::Hash ? ContentOf(header) : header);
  return out;
}

std::istream& TProc::FromBinaryStream(std::istream& in, const Progress& progress) {
  if (!OpenBracketOn(in)) {
    SetError(2);
    return BadInputOn(in);
  }
  ProcHeader header = NotesOf(header_);
  ReadHeader(in, header, progress);
  if (*isLoading_) {
    // The library's header holds. Data for other inks would not fit it.
    if (header.inks.size() != header_.inks.size()) {
      SetError(2);
      BadInputOn(in);
    }
    return in;
  }
  FreeLoadedData();
  PutOn(nullptr);
  SetError(0);
  header.fileName = header.name;
  FillData(std::move(header));
  Touch();
  return in;
}

std::ostream& TProc::WriteSection(std::ostream& out, StreamFor purpose, const Section& section,
                                  const std::function<void(std::ostream&)>& writeData) {
  const auto endField = [&] { out << ' ' << section.endMarker << ' '; };
  out << OpenBracket << "proc ";
  WriteHeader(out, purpose);
  endField();
  WriteWord(out, section.key);
  writeData(out);
  endField();
  return out << CloseBracket;
}

std::istream& TProc::ReadSection(std::istream& in, const Progress& progress, const Section& section,
                                 const std::function<void(std::istream&)>& readData) {
  const auto report = [&](int percent) {
    if (progress) progress(percent);
  };
  bool hasHeader = false, hasData = false;
  in >> OpenBracket;
  const BlockEnd end = ReadFields(in, section.endMarker, [&](const std::string& key) {
    if (key == "proc") {
      TProc::FromBinaryStream(in, [&](int percent) { report(percent / 2); });
      hasHeader = in && (GetSubType().empty() || EqualsCi(GetSubType(), section.subtype));
      return hasHeader ? FieldAnswer::read : FieldAnswer::stop;
    }
    if (key != section.key || !hasHeader) return FieldAnswer::unknown;
    readData(in);
    hasData = in.good();
    return FieldAnswer::read;
  });
  if (end != BlockEnd::closed || !hasData) {
    if (GetErrorCode() == 0) SetError(2);
    return BadInputOn(in);
  }
  if (!*isLoading_) {
    header_.subtype = section.subtype;
    SetLoaded();
  }
  report(100);
  return in;
}
