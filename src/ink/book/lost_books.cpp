#include "ink/book/lost_books.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "ink/book/ink_entry.h"
#include "library/json_files.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "platform/text/json_getters.h"
#include "platform/text/json_helpers.h"
#include "platform/text/names.h"

using nlohmann::json;
using TQor::EncryptionType;
using TQor::InkBookType;

namespace {

constexpr std::pair<InkBookType, EncryptionType> kForms[] = {
    {InkBookType::Local, EncryptionType::None}, {InkBookType::ColourLibrary, EncryptionType::AES256}};

// Pages, columns and rows that hold all of them.
std::vector<int> DimensionsOf(const json& inks) {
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
json Describe(const std::string& name, const fs::path& file) {
  for (const auto& [type, encryption] : kForms) {
    const auto document = LoadJsonFile(file, encryption);
    if (!document || !document->is_object() || !document->contains("inks")) continue;
    return {{"bookName", name},
            {"guiName", name},
            {"dimensions", DimensionsOf((*document)["inks"])},
            {"versionNumber", 17000},
            {"measurementCondition", ""},
            {"writeProtected", false},
            {"origin", static_cast<unsigned>(type)}};
  }
  return nullptr;
}

}  // namespace

void FindLostBooks(const TLibrary& library, int area, json& books) {
  for (const fs::path& file : ListFiles(library.GetPath("idb.inks", {}, {}, AreaFolderName(area)), "json")) {
    const std::string name = TQor_DecodeIllegalCharacters(file.stem().native());
    const bool isListed = std::ranges::any_of(books, [&](const json& book) {
      return EqualsCi(TQor::JsonGetOptionalString(book, "bookName", {}), name);
    });
    if (isListed) continue;
    if (json book = Describe(name, file); !book.is_null())
      books[JsonHelpers::ToLower(name)] = std::move(book);
  }
}
