#pragma once

#include <memory>
#include <nlohmann/json_fwd.hpp>
#include <string_view>

#include "ink/book/tinkbook.h"

namespace TQor::InkBook {

// One ink as its book stores it: an entry that tells all but the tints, and those in another document.

// Master standards are told in shared books only.
nlohmann::json MakeInkEntry(const TInk& ink, std::string_view name, TBookPosition position, InkBookType book);
// What the amounts look like by which an ink was given: a member of its entry, which those of earlier
// programs lack. Null for other inks, and when a missing press alone could tell.
inline constexpr const char* kPrintedColour = "printedColor";
nlohmann::json PrintedColourToJson(const TInk& ink);
// Of the ink that had the name before: others have left it when they put a colour in the place of amounts.
void DropFormerPrintedColour(nlohmann::json& entry);
// Null for an ink that was not measured, or whose tints cannot be read.
nlohmann::json MakeTintEntry(const TInk& ink);
nlohmann::json StandardizationToJson(const InkStandard& standard);  // null for none
InkStandard StandardizationFromJson(const nlohmann::json& stored);

// Null without a name, and for a measured ink without its solid. A measured ink of damaged tints has none of
// them.
InkHandle MakeInk(const std::shared_ptr<TLibrary>& library, std::string_view bookName, InkBookType book,
                  const nlohmann::json& entry, nlohmann::json tintEntry);

nlohmann::json PositionToJson(TBookPosition position);
TBookPosition PositionFromJson(const nlohmann::json& entry);  // none when it tells none

}  // namespace TQor::InkBook
