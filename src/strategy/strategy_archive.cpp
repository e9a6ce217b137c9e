/*
 * Writes a strategy and what comes along with it into one packed file, and reads such a file back.
 * Writer turns a StrategyArchive into records; Reader fills one from them, choosing a method for
 * each key from a table. Both rely on the same end marker, keys and count of contents, so a change
 * to one side needs its match on the other. The kind of strategy stands in the description of the
 * packer, not in a record.
 */
#include "strategy/strategy_archive.h"

#include <algorithm>
#include <sstream>
#include <utility>

#include "platform/streams/file_packer.h"
#include "platform/text/names.h"
#include "platform/text/numbers.h"
#include "platform/text/pairs.h"
#include "process/tproc.h"

// An archive begins with the file of the strategy. Records follow, in any order that puts a count before its
// list: a key, its values, and a marker. Readers pass over records that they don't know.

using TQor::ColTransfType;

namespace {

constexpr std::string_view kEnd = "@ENDCOLORSTRATEGYFIELD";
// Under which older programs read it.
constexpr std::string_view kStrategyFile = "_tmp_.ctr", kDescriptionEnd = ": _tmp_";

// Used both ways: a new archive gets the text for its type, and GetType takes the first text that
// a description begins with. So none of them may be the beginning of another.
constexpr std::pair<ColTransfType, std::string_view> kDescriptions[] = {
    {ColTransfType::Classic, "Color Strategy Archive ver1.0"},
    {ColTransfType::Orlend, "Orlend Strategy Archive ver1.0"},
    {ColTransfType::Digital, "Digital Printing Strategy Archive ver1.0"},
    {ColTransfType::Proof, "Proofing Strategy Archive ver1.0"}};

// How many records bring something along. An archive that ends early has fewer.
constexpr std::string_view kContents = "nrOfContents";

using Texts = std::vector<std::string>;
using Failure = ArchiveFailure;

// ---- writing ----

class Writer {
 public:
  Writer(FilePacker& packer, const StrategyArchive& archive) : packer_(packer), archive_(archive) {}

  // The strategy must come first, since Reader unpacks a file before it looks for any key. The
  // single calls aren't checked; the answer is the state of the packer after the last one.
  bool Write() {
    packer_.AddFileAsBuffer({std::string(kStrategyFile), archive_.text});
    Record(kContents, {std::to_string(CountContents())});
    Record("qorversion", {std::to_string(archive_.engineVersion)});
    Record("readOnly", {archive_.isReadOnly ? "1" : "0"});
    WriteNames();
    WriteContent();
    return packer_.GetError(&error_) == FilePacker::done;
  }
  const std::string& GetError() const { return error_; }

 private:
  void Record(std::string_view key, const Texts& texts) {
    Record(key, texts, [] {});
  }
  template <class Body>
  void Record(std::string_view key, const Texts& texts, Body&& writeFiles) {
    packer_.WriteString(key);
    for (const std::string& text : texts) packer_.WriteString(text);
    writeFiles();
    packer_.WriteString(kEnd);
  }
  template <class List>
  void Count(std::string_view key, const List& list) {
    if (list) Record(key, {std::to_string(list->size())});
  }
  void File(std::string_view key, const PackedFile& file) {
    Record(key, {file.name}, [&] { packer_.AddFileAsBuffer(file); });
  }
  void Block(std::string_view key, const std::string& name, std::string_view bytes) {
    Record(key, {name, std::to_string(bytes.size())}, [&] { packer_.WriteBinaryData(bytes); });
  }

  // Has to agree with the records that pass through ReadContent, or Reader takes a whole archive
  // for a cut one. Two books, one profile with private tags and one curve make 2 + 1 + 1 + 1 = 5.
  // Tags are written only beside a profile of their name, so each entry of privateTags needs one.
  std::size_t CountContents() const {
    const StrategyArchive& a = archive_;
    return a.presets.size() + a.books.size() + a.profiles.size() + a.privateTags.size() +
           a.linkRefinement.has_value() + a.refinements.size() + a.link.has_value() + a.curves.size();
  }
  void WriteNames() {
    const StrategyArchive& a = archive_;
    Texts presets, kinds, inks, links;
    for (const auto& [name, kind] : a.presetNames) {
      presets.push_back(name);
      kinds.push_back(kind);
    }
    for (const auto& ink : a.inkNames.value_or(std::vector<TQor::InkInfo>()))
      inks.insert(inks.end(), {ink.GetBookName(), ink.GetInkName()});
    for (const auto& [product, name] : a.linkNames.value_or(std::vector<StrategyArchive::Link>()))
      links.insert(links.end(), {product, name});

    // The counts go first because Reader cuts the names of presets, inks, profiles and curves to
    // them, and its counters start at 0: a list that came before its count would be read as empty.
    Record("nrOfReferencedGcrPresets", {std::to_string(presets.size())});
    Count("nrOfReferencedInks", a.inkNames);
    if (a.profileNames) Record("nrOfReferencedProfiles", {std::to_string(a.profiles.size())});
    Count("nrOfReferencedDeviceLinkProfiles", a.linkNames);
    Count("nrOfReferencedCurves", a.curveNames);
    if (!presets.empty()) Record("gcrPresets", presets);
    if (!presets.empty()) Record("blackgenerationpresettype", kinds);
    // Written even without inks, so that an empty list is still known to be told when it is read
    // back. Empty lists of links and curves get no record.
    if (a.inkNames) Record("referencedInkNames", inks);
    if (a.profileNames) Record("referencedProfileNames", *a.profileNames);
    if (!links.empty()) Record("referencedDeviceLinkProfileNames", links);
    if (a.curveNames && !a.curveNames->empty()) Record("referencedCurveNames", *a.curveNames);
  }

  void WriteContent() {
    const StrategyArchive& a = archive_;
    for (const PackedFile& preset : a.presets) File("blackgenerationpreset", preset);
    // Number and marker share one string here, such as "3 @ENDCOLORSTRATEGYFIELD" for three books.
    // Reader has no entry for this key and passes over it.
    if (a.inkNames) {
      packer_.WriteString("nrOfInkBooks");
      packer_.WriteString(std::to_string(a.books.size()) + " " + std::string(kEnd));
    }
    for (const auto& book : a.books)
      Record("inkBookJson", {book.name, book.guiName},
             [&] { WritePackedBook(packer_, book.content, error_); });
    for (const auto& [name, bytes] : a.profiles) {
      Block("profile", name, bytes);
      const auto tags = a.privateTags.find(name);
      if (tags == a.privateTags.end()) continue;
      std::ostringstream stream;
      WriteProcessList(stream, tags->second);
      Block("profileprivatetags", name, stream.view());
    }
    if (a.linkRefinement) File("devicelinkrefinement", *a.linkRefinement);
    for (const auto& refinement : a.refinements)
      Record("processrefinement", {refinement.name}, [&] {
        packer_.AddFileAsBuffer({"refinement", refinement.text});
        if (refinement.measurements) packer_.AddFileAsBuffer({"measurements", *refinement.measurements});
      });
    if (a.link)
      Record("deviceLinkProfile", {TQor_DecodeIllegalCharacters(a.link->settings.name), a.link->product},
             [&] { WritePackedLink(packer_, *a.link, error_); });
    for (const PackedFile& curve : a.curves) File("curve", curve);
  }

  FilePacker& packer_;
  const StrategyArchive& archive_;
  std::string error_;
};

// ---- reading ----

class Reader {
 public:
  Reader(FilePacker& packer, ArchivePart part, Failure& failure)
      : packer_(packer), part_(part), failure_(failure) {}

  // Takes records until the packer has no more. A failure gives up all that was read so far, and
  // an archive that is wanted with its content has to be complete, too.
  std::optional<StrategyArchive> Read() {
    PackedFile strategy;
    if (packer_.UnpackFileAsBuffer(strategy) != FilePacker::done) return Fail(Failure::strategy);
    archive_.text = std::move(strategy.bytes);
    std::string key;
    while (packer_.ReadString(key) == FilePacker::done) {
      const auto record =
          std::ranges::find(kRecords, std::string_view(key).substr(0, key.find(' ')), &KnownRecord::key);
      const bool isRead = record == std::end(kRecords) ? SkipToEnd() : (this->*record->read)();
      if (!isRead) return Fail(key == "referencedInkNames" ? Failure::inkNames : Failure::content);
    }
    // The loop ends at any status but done, and only noneLeft is the proper end.
    if (packer_.GetError() != FilePacker::noneLeft) return Fail(Failure::content);
    // Without a told count, contents_ is compared with itself, so such an archive passes on its
    // version alone. Where 5 are told and 4 were found, it is not whole.
    const bool isWhole = archive_.engineVersion > 0 && contents_ == contentsTold_.value_or(contents_);
    if (part_ == ArchivePart::all && !isWhole) {
      error_ = "The archive is not complete";
      return Fail(Failure::content);
    }
    return std::move(archive_);
  }

 private:
  // Prefers the message in error_ to that of the packer. Answers nullopt, so that callers can
  // return it directly.
  std::nullopt_t Fail(Failure::At at) {
    failure_ = {at, packer_.GetError(), std::move(error_)};
    if (failure_.text.empty()) packer_.GetError(&failure_.text);
    return std::nullopt;
  }
  bool SkipToEnd() { return packer_.ReadUpTo(kEnd) == FilePacker::done; }

  // All that is left of a record that holds texts alone.
  bool ReadTexts(Texts& texts) {
    // The strings "a", "b" and the marker give two texts, and so do "a" and "b" with the marker
    // joined to it. An empty string before the marker is kept, since a curve may have no name;
    // only an empty rest of the marker's own string is dropped.
    texts.clear();
    for (std::string text; packer_.ReadString(text) == FilePacker::done;) {
      const bool isLast = text.ends_with(kEnd);
      if (isLast) text.resize(text.size() - kEnd.size());
      if (!isLast || !text.empty()) texts.push_back(std::move(text));
      if (isLast) return true;
    }
    return false;
  }
  // A number that is absent or can't be scanned becomes 0 and still counts as read; only a missing
  // marker fails.
  bool ReadNumber(int& number) {
    Texts texts;
    if (!ReadTexts(texts)) return false;
    std::string_view text = texts.empty() ? std::string_view() : texts.front();
    number = ScanNumber<int>(text).value_or(0);
    return true;
  }
  template <int Reader::*Count>
  bool ReadCount() {
    return ReadNumber(this->*Count);
  }
  // The names that count: never more than there are.
  static std::size_t Limit(int count, std::size_t size) {
    // Negative counts go to 0 before the cast, which would turn them into huge ones: -1 of 3 names
    // gives 0, 2 of 3 gives 2, and 5 of 3 gives 3.
    return std::min(static_cast<std::size_t>(std::max(count, 0)), size);
  }
  bool ReadNames(int count, Texts& names) {
    if (!ReadTexts(names)) return false;
    names.resize(Limit(count, names.size()));
    return true;
  }

  // The emplace makes the count known before it is read, so one that can't be scanned is held to
  // be 0 and not absent.
  bool ReadNumberOfContents() { return ReadNumber(contentsTold_.emplace()); }
  bool ReadVersion() { return ReadNumber(archive_.engineVersion); }
  bool ReadProtection() {
    int isReadOnly = 0;
    const bool isRead = ReadNumber(isReadOnly);
    archive_.isReadOnly = isReadOnly != 0;
    return isRead;
  }
  bool ReadInkNames() {
    Texts texts;
    // Book and name alternate, so an odd number of texts means that one is lost.
    if (!ReadTexts(texts) || texts.size() % 2 != 0) return false;
    auto& inks = archive_.inkNames.emplace();
    for (std::size_t i = 0; i < Limit(inks_, texts.size() / 2); ++i)
      inks.emplace_back(std::move(texts[2 * i]), std::move(texts[2 * i + 1]));
    return true;
  }
  bool ReadProfileNames() { return ReadNames(profiles_, archive_.profileNames.emplace()); }
  bool ReadCurveNames() { return ReadNames(curves_, archive_.curveNames.emplace()); }
  bool ReadLinkNames() {
    Texts texts;
    if (!ReadTexts(texts) || texts.size() < 2) return false;
    archive_.linkNames = {{texts[0], texts[1]}};
    return true;
  }
  bool ReadPresetNames() {
    Texts names;
    if (!ReadNames(presets_, names)) return false;
    for (std::string& name : names) archive_.presetNames.push_back({std::move(name), {}});
    return true;
  }
  bool ReadPresetKinds() {
    Texts kinds;
    if (!ReadTexts(kinds)) return false;
    // The shorter list sets the end: kinds beyond the names are dropped, and names beyond the
    // kinds keep an empty one.
    for (std::size_t i = 0; i < std::min(kinds.size(), archive_.presetNames.size()); ++i)
      archive_.presetNames[i].kind = std::move(kinds[i]);
    return true;
  }

  // Begins with these texts. What follows is read only when it is wanted.
  template <class Body>
  bool ReadContent(std::initializer_list<std::string*> texts, Body&& body) {
    ++contents_;
    for (std::string* text : texts)
      if (packer_.ReadString(*text) != FilePacker::done) return false;
    // For names alone the body isn't run, and SkipToEnd passes over the files or bytes; the record
    // was counted all the same. Otherwise the body has to succeed before the marker is looked for.
    return (part_ == ArchivePart::names || body()) && SkipToEnd();
  }
  bool ReadBookContent(StrategyArchive::Book& book, std::initializer_list<std::string*> texts) {
    return ReadContent(texts, [&] {
      auto content = ReadPackedBook(packer_, error_);
      if (!content) return false;
      book.content = *std::move(content);
      return true;
    });
  }
  bool ReadBook() {
    auto& book = archive_.books.emplace_back();
    return ReadBookContent(book, {&book.name, &book.guiName});
  }
  // Older programs copied a book under a temporary name.
  bool ReadCopiedBook() {
    std::string name;
    constexpr std::string_view kCopy = "_tmp_";
    if (packer_.ReadString(name) != FilePacker::done) return false;
    if (name.starts_with(kCopy)) name.erase(0, kCopy.size());
    // The name was read above to be cut, so none is left for ReadContent to read. "_tmp_Spot"
    // becomes "Spot", for both name and guiName.
    return ReadBookContent(archive_.books.emplace_back(name, name), {});
  }
  bool ReadBlock(std::string& name, std::string& bytes) {
    std::string size;
    // The size is read only to get to the bytes behind it; ReadBinaryData isn't given it.
    return ReadContent({&name, &size}, [&] { return packer_.ReadBinaryData(bytes) == FilePacker::done; });
  }
  bool ReadProfile() {
    auto& [name, bytes] = archive_.profiles.emplace_back();
    return ReadBlock(name, bytes);
  }
  bool ReadPrivateTags() {
    std::string name, bytes;
    if (!ReadBlock(name, bytes)) return false;
    std::istringstream in(std::move(bytes));
    archive_.privateTags[name] = ReadProcessList(in);
    return true;
  }
  // Files bear the name that the record tells.
  bool ReadFile(PackedFile& file) {
    std::string name;
    const bool isRead =
        ReadContent({&name}, [&] { return packer_.UnpackFileAsBuffer(file) == FilePacker::done; });
    // Set last, so that it replaces whatever name unpacking gave the file, and is there even where
    // nothing was unpacked.
    file.name = std::move(name);
    return isRead;
  }
  bool ReadLinkRefinement() { return ReadFile(archive_.linkRefinement.emplace()); }
  template <std::vector<PackedFile> StrategyArchive::*Files>
  bool ReadFileOf() {
    return ReadFile((archive_.*Files).emplace_back());
  }
  bool ReadRefinement() {
    auto& refinement = archive_.refinements.emplace_back();
    return ReadContent({&refinement.name}, [&] {
      PackedFile file;
      if (packer_.UnpackFileAsBuffer(file) != FilePacker::done) return false;
      refinement.text = std::move(file.bytes);
      // The second file is optional: any answer but done leaves the measurements empty, and
      // ReadContent goes on to the marker.
      if (packer_.UnpackFileAsBuffer(file) == FilePacker::done)
        refinement.measurements = std::move(file.bytes);
      return true;
    });
  }
  bool ReadLink() {
    std::string name, product;
    return ReadContent({&name, &product}, [&] {
      // Only the product is handed on; the name is read because it comes before it in the record.
      archive_.link = ReadPackedLink(packer_, product, error_);
      return archive_.link.has_value();
    });
  }

  struct KnownRecord {
    std::string_view key;
    bool (Reader::*read)();
  };
  // The size has to be given here, since Read asks for the end of the table. The definition must
  // have just as many entries, or it doesn't compile.
  static const KnownRecord kRecords[22];

  FilePacker& packer_;
  const ArchivePart part_;
  Failure& failure_;
  StrategyArchive archive_;
  std::string error_;
  // As the archive tells them.
  int inks_ = 0, profiles_ = 0, curves_ = 0, presets_ = 0;
  int contents_ = 0;
  std::optional<int> contentsTold_;
};

// Keys are compared whole, so "profile" doesn't catch "profileprivatetags". A new record that
// brings content has to go through ReadContent and be counted in CountContents, or the comparison
// in Read fails.
const Reader::KnownRecord Reader::kRecords[] = {
    {"qorversion", &Reader::ReadVersion},
    {"readOnly", &Reader::ReadProtection},
    {"nrOfReferencedInks", &Reader::ReadCount<&Reader::inks_>},
    {"referencedInkNames", &Reader::ReadInkNames},
    {"nrOfReferencedProfiles", &Reader::ReadCount<&Reader::profiles_>},
    {"referencedProfileNames", &Reader::ReadProfileNames},
    {"referencedDeviceLinkProfileNames", &Reader::ReadLinkNames},
    {"nrOfReferencedCurves", &Reader::ReadCount<&Reader::curves_>},
    {"referencedCurveNames", &Reader::ReadCurveNames},
    {"nrOfReferencedGcrPresets", &Reader::ReadCount<&Reader::presets_>},
    {"gcrPresets", &Reader::ReadPresetNames},
    {"blackgenerationpresettype", &Reader::ReadPresetKinds},
    {kContents, &Reader::ReadNumberOfContents},
    {"inkBookJson", &Reader::ReadBook},
    {"inkBook", &Reader::ReadCopiedBook},
    {"profile", &Reader::ReadProfile},
    {"profileprivatetags", &Reader::ReadPrivateTags},
    {"devicelinkrefinement", &Reader::ReadLinkRefinement},
    {"processrefinement", &Reader::ReadRefinement},
    {"deviceLinkProfile", &Reader::ReadLink},
    {"curve", &Reader::ReadFileOf<&StrategyArchive::curves>},
    {"blackgenerationpreset", &Reader::ReadFileOf<&StrategyArchive::presets>}};

}  // namespace

std::string_view GetArchiveDescriptionForType(ColTransfType type) { return SecondOf(kDescriptions, type); }

namespace {

ColTransfType GetType(const FilePacker& packer) {
  for (const auto& [type, beginning] : kDescriptions)
    if (packer.GetDescription().starts_with(beginning)) return type;
  return ColTransfType::Unknown;
}

}  // namespace

ColTransfType GetTypeOfArchive(const fs::path& file) { return GetType(FilePacker(file, FilePacker::read)); }

bool WriteStrategyArchive(const fs::path& file, const StrategyArchive& archive, ArchiveFailure& failure) {
  FilePacker packer(file, FilePacker::write,
                    std::string(GetArchiveDescriptionForType(archive.type)) + std::string(kDescriptionEnd));
  const auto fail = [&](Failure::At at, std::string text) {
    // Braces are evaluated from left to right, so a message from GetError is in text before text
    // is copied.
    failure = {at, packer.GetError(&text), text};
    return false;
  };
  if (packer.GetError() != FilePacker::done) return fail(Failure::opening, {});
  Writer writer(packer, archive);
  if (!writer.Write()) return fail(Failure::content, writer.GetError());
  // An error may show up only on closing, so the archive counts as written only when Close is
  // done, too.
  return packer.Close() == FilePacker::done || fail(Failure::content, {});
}

std::optional<StrategyArchive> ReadStrategyArchive(const fs::path& file, ArchivePart part,
                                                   ArchiveFailure& failure) {
  FilePacker packer(file, FilePacker::read);
  std::string text;
  if (const int status = packer.GetError(&text); status != FilePacker::done) {
    failure = {Failure::opening, status, std::move(text)};
    return std::nullopt;
  }
  const ColTransfType type = GetType(packer);
  if (type == ColTransfType::Unknown) {
    failure = {Failure::description};
    return std::nullopt;
  }
  auto archive = Reader(packer, part, failure).Read();
  if (archive) archive->type = type;
  return archive;
}
