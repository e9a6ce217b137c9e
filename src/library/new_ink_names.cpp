/*
 * Remembers, for files that still name inks as they were before a book was changed, which new
 * names belong to them. Each book has a record with an entry for each such file: a digest of its
 * content and one item for each renaming. An entry holds as long as the file has that content;
 * once it is saved anew, the entry lapses and is dropped when the record is next rewritten.
 * RecordNewInkNames prepares the record, FindNewInkNames looks up a file in all records, and
 * TakeNewName applies what was found.
 */
#include "library/new_ink_names.h"

#include <algorithm>

#include "library/tlibrary.h"
#include "platform/text/digests.h"
#include "platform/text/names.h"
#include "platform/text/topic_text.h"

namespace {

// A topic for each file, by its path in the writable area. Names stand in pairs, the former ones first.
constexpr std::string_view kFolder = "idb.newnames", kExtension = "res", kBackup = "bck", kEquals = "=\t";
constexpr std::string_view kContent = "content", kNames = "names";

fs::path GetArea(const TLibrary& library) { return library.GetPath({}, {}, {}, "w"); }

std::string Format(const NewInkNames& names) {
  std::string text;
  // Spaces part the names, so the encoding must leave none within a name. A to B and C to D become
  // "A B C D".
  for (const auto& [former, name] : names)
    text += (text.empty() ? "" : " ") + TQor_EncodeIllegalCharacters(former) + " " +
            TQor_EncodeIllegalCharacters(name);
  return text;
}

NewInkNames ParseNames(std::string_view text) {
  const auto next = [&text] {
    const std::size_t end = std::min(text.find(' '), text.size());
    std::string name = TQor_DecodeIllegalCharacters(text.substr(0, end));
    // The last name has no space behind it; the smaller value then empties the text instead of
    // reaching past its end.
    text.remove_prefix(std::min(end + 1, text.size()));
    return name;
  };
  NewInkNames names;
  while (!text.empty()) {
    // Read in a statement of its own: in an assignment the right side is evaluated first, which
    // would swap the former and the new name.
    std::string former = next();
    names[std::move(former)] = next();
  }
  return names;
}

// Nothing for a missing file.
std::optional<std::string> DigestOf(const fs::path& file) {
  const auto content = ReadFile(file);
  return content ? std::optional(MD5String(*content)) : std::nullopt;
}

bool GoesByFormerNames(const RdbTopic& entry, const fs::path& file) {
  const std::string* const content = entry.Find(kContent);
  // A file that can't be read has no digest, which equals no content, so its entry lapses too.
  return content && DigestOf(file) == *content;
}

fs::path GetBackup(fs::path record) { return record.replace_extension(kBackup); }

fs::path GetRecord(const TLibrary& library, std::string_view book) {
  return library.GetPath(kFolder, book, kExtension, "w", FileName::encoded);
}

// As far as files still go by former names.
TopicText ReadRecord(const TLibrary& library, const fs::path& record) {
  const TopicText all = TopicText::Parse(ReadFile(record).value_or(""));
  const fs::path area = GetArea(library);
  TopicText text;
  for (const RdbTopic& entry : all.Topics())
    if (GoesByFormerNames(entry, area / entry.name)) text.Add(entry.name, NameCase::exact) = entry;
  return text;
}

// Parses that of the file alone: whoever reads thousands of files asks for each.
std::optional<RdbTopic> ReadEntry(const fs::path& record, const std::string& file) {
  const std::string text = ReadFile(record).value_or("");
  // Searches for the heading just as Format writes it, so both must use the same separator and the
  // same form of the path.
  const std::size_t begin = text.find(RdbTopic{file, {}}.Format(kEquals));
  if (begin == text.npos) return std::nullopt;
  // The entry reaches to the next line that begins with a bracket, or to the end of the text.
  const std::size_t end = std::min(text.find("\n[", begin), text.size());
  return TopicText::Parse(std::string_view(text).substr(begin, end - begin)).Topics().front();
}

}  // namespace

InkNameRecords ListInkNameRecords(const TLibrary& library) {
  InkNameRecords records;
  // Not by GetPath, which looks for a missing one in other letter case among the many files there.
  for (const fs::path& record : ListFiles(library.GetPath("idb", {}, {}, "w") / "newnames", kExtension))
    records[record] = GetFileState(record);
  return records;
}

std::vector<RenamedInks> FindNewInkNames(const TLibrary& library, const fs::path& file) {
  std::vector<RenamedInks> renamed;
  for (const auto& [record, state] : ListInkNameRecords(library)) {
    const auto entry = ReadEntry(record, file.lexically_relative(GetArea(library)).native());
    // The digest is computed only after an entry was found, which spares most of the work for
    // files that no record names.
    if (!entry || !GoesByFormerNames(*entry, file)) continue;
    // A file can have several items, one for each renaming, and they are passed on in the order in
    // which they were recorded.
    for (const auto& [item, value] : entry->items)
      if (item == kNames)
        renamed.push_back({TQor_DecodeIllegalCharacters(record.stem().native()), ParseNames(value)});
  }
  return renamed;
}

std::string TakeNewName(std::span<const RenamedInks> renamed, std::string_view book, std::string ink) {
  // The result of one renaming goes into the next: with A to B and then B to C, A ends as C.
  // Within one renaming a name is looked up once, so inks that exchange their names come out
  // right.
  for (const auto& [ofBook, names] : renamed)
    if (const auto name = names.find(ink); name != names.end() && EqualsCi(ofBook, book)) ink = name->second;
  return ink;
}

std::vector<fs::path> ListFilesWithFormerNames(const TLibrary& library, std::string_view book) {
  const TopicText record = ReadRecord(library, GetRecord(library, book));
  std::vector<fs::path> files;
  for (const RdbTopic& entry : record.Topics()) files.push_back(GetArea(library) / entry.name);
  return files;
}

void ForgetFilesWithNewNames(const TLibrary& library, std::string_view book) {
  const fs::path record = GetRecord(library, book);
  const std::string text = ReadRecord(library, record).Format(kEquals);
  // A record without lapsed entries is not written again. A missing one differs even from an empty
  // text, and then finds nothing to remove below.
  if (text == ReadFile(record)) return;
  if (!text.empty()) {
    SaveFile(record, text);
    return;
  }
  // The backup goes too, or it would outlive the record with entries that no longer count.
  for (const fs::path& file : {record, GetBackup(record)})
    if (IsExistingNonDirectory(file)) TLibrary::RemoveFile(file);
}

std::optional<JointFiles::Change> RecordNewInkNames(const TLibrary& library, std::string_view book,
                                                    const NewInkNames& names,
                                                    std::span<const fs::path> files) {
  const fs::path record = GetRecord(library, book), area = GetArea(library);
  // Without new names or a place for the record there is nothing to store.
  if (names.empty() || record.empty()) return std::nullopt;
  // Lapsed entries are left out first, so a file that was saved since then gets a new entry with
  // its present digest and without the earlier renamings.
  TopicText text = ReadRecord(library, record);
  for (const fs::path& file : files) {
    const std::string name = file.lexically_relative(area).native();
    const auto content = DigestOf(file);
    // A file that is already listed keeps its entry, and with it the renamings it has yet to
    // follow.
    if (content && !text.Find(name, NameCase::exact))
      text.Add(name, NameCase::exact).items.emplace_back(kContent, *content);
  }
  if (text.Topics().empty()) return std::nullopt;
  // The names go to all entries, also to those of files not in `files`: they still go by older
  // names and need this renaming after the earlier ones.
  for (const RdbTopic& entry : text.Topics())
    text.Find(entry.name, NameCase::exact)->items.emplace_back(kNames, Format(names));
  // Nothing is written here: the caller gets the change, to be stored together with the book.
  return JointFiles::Change{record, text.Format(kEquals), GetBackup(record)};
}
