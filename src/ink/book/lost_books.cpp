/*
 * Puts books back into a list when their files exist but the list doesn't name them. FindLostBooks
 * first gathers the unlisted files and asks for the former list only if there are some. Each book
 * then comes from that list or, failing that, from Describe, which reads the file itself.
 */
#include "ink/book/lost_books.h"

#include <algorithm>
#include <map>
#include <nlohmann/json.hpp>

#include "cloud/cloud_state.h"
#include "ink/book/ink_entry.h"
#include "library/json_files.h"
#include "library/tlibrary.h"
#include "platform/files/locks.h"
#include "platform/text/fold.h"
#include "platform/text/json_getters.h"
#include "platform/text/names.h"

using nlohmann::json;
using TQor::EncryptionType;
using TQor::InkBookType;

namespace {

constexpr std::pair<InkBookType, EncryptionType> kForms[] = {
    {InkBookType::Local, EncryptionType::None}, {InkBookType::ColourLibrary, EncryptionType::AES256}};

// Pages, columns and rows that hold all of them.
std::vector<int> DimensionsOf(const json& inks) {
  // Positions count from 0, hence the + 1 below: a single ink at page 0, column 4, row 9 gives 1,
  // 5, 10. Without inks all three stay 1.
  std::vector<int> dimensions{1, 1, 1};
  for (const json& ink : inks) {
    const TBookPosition position = TQor::InkBook::PositionFromJson(ink);
    const int places[] = {position.page, position.column, position.row};
    for (std::size_t i = 0; i < dimensions.size(); ++i)
      dimensions[i] = std::max(dimensions[i], places[i] + 1);
  }
  return dimensions;
}

// Null for a file that has no inks.
json Describe(const TLibrary& library, int area, const std::string& name, const fs::path& file) {
  // The first form that loads as an object with "inks" decides the type.
  for (const auto& [type, encryption] : kForms) {
    const auto document = LoadJsonFile(file, encryption);
    if (!document || !document->is_object() || !document->contains("inks")) continue;
    const bool isShared =
        type == InkBookType::Local &&
        library.GetCloudStates().Get(name, area, TQor::CloudMetaDataObjectKind::InkBook).GetRecord();
    return {{"bookName", name},
            {"guiName", name},
            {"dimensions", DimensionsOf((*document)["inks"])},
            {"versionNumber", 17000},
            {"measurementCondition", ""},
            {"writeProtected", isShared},
            {"origin", static_cast<unsigned>(isShared ? InkBookType::Cloud : type)}};
  }
  return nullptr;
}

// By their names, as lists tell them.
std::map<std::string, const json*, LessCi> ByName(const json& books) {
  // The values point into `books`, so that must outlive the map and stay unchanged while they are
  // used. Of two books with the same name the first stays.
  std::map<std::string, const json*, LessCi> byName;
  for (const json& book : books) byName.emplace(TQor::JsonGetOptionalString(book, "bookName", {}), &book);
  return byName;
}

}  // namespace

std::vector<std::string> FindLostBooks(const TLibrary& library, int area, json& books, LockedBooks locked,
                                       const std::function<json()>& readFormerList) {
  std::vector<std::pair<std::string, fs::path>> unlisted;
  const auto listed = ByName(books);
  for (const fs::path& file : ListFiles(library.GetPath("idb.inks", {}, {}, AreaFolderName(area)), "json")) {
    std::string name = TQor_DecodeIllegalCharacters(file.stem().native());
    if (listed.contains(name)) continue;
    if (locked == LockedBooks::leftOut && flock_held(fs::path(file).replace_extension("lock"))) continue;
    unlisted.emplace_back(std::move(name), file);
  }
  if (unlisted.empty()) return {};

  std::vector<std::string> lost;
  // Kept in a variable because `known` points into it.
  const json former = readFormerList();
  const auto known = ByName(former);
  for (const auto& [name, file] : unlisted) {
    const auto told = known.find(name);
    json book = told == known.end() ? Describe(library, area, name, file) : *told->second;
    if (book.is_null()) continue;
    // A key can be taken although the name is unlisted, as the entry under it may bear another
    // bookName; "pastel" then becomes "pastel_".
    std::string key = JsonHelpers::ToLower(name);
    while (books.contains(key)) key += '_';  // another book stands there
    // A null `books` becomes an object here.
    books[key] = std::move(book);
    lost.push_back(name);
  }
  return lost;
}
