#pragma once

#include <cstdint>
#include <nlohmann/json.hpp>
#include <optional>
#include <string>
#include <string_view>

class TInk;

namespace TQor::InkBook {

// One change of a shared book, to be made in its repository, too. Its data are those of the change, told by
// the names that they have in files.
struct TEvent {
  std::string type;  // a name below, or of a kind that a later version makes
  nlohmann::json data;
  std::int64_t time;  // milliseconds since 1970: of the change, or when it was read

  static TEvent Now(std::string_view type, nlohmann::json data);
  // An ink came into the book, with its entries among the inks and the tints.
  static TEvent AddInk(const TInk& ink, nlohmann::json entry, nlohmann::json tints, bool isReplace);
  // Nothing for a later form of events, and when data are missing or of another kind.
  static std::optional<TEvent> FromJson(const nlohmann::json& stored);
  nlohmann::json ToJson() const;

  // Whether it is about the ink of that name, in any letter case. An ink that it renames has the new one.
  bool ConcernsInk(std::string_view name) const;
};

// The types, and what their data hold beside "inkName", which all but the first have.
inline constexpr std::string_view
    kAddPage = "addpage",  // "inkBookData": the description of the book with the new page
    kAddInk = "addink",  // "inkData", "isReplace", "solidLabAndRgb" (sRGB, then Lab), perhaps "overprintData"
    kRemoveInk = "removeink",
    kMoveInk = "moveink",      // "newPosition": page, column, row
    kRenameInk = "renameink",  // "newInkName"
    kSetInkAsMasterStandard = "setinkasmasterstandard",
    // "masterStandardBookName", "masterStandardInkName", "masterStandardCloudAccount", "printingParameters"
    kSetInkAsDependentStandard = "setinkasdependentstandard",
    kClearInkStandardizationData = "clearinkstandardizationdata",
    kSetInkGuiName = "setinkguiname";  // "inkGuiName"

}  // namespace TQor::InkBook
