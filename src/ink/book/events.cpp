/*
 * Makes events from changes in the program and converts them to and from their stored JSON form. A
 * table lists for each known type which data must be there and what shape they need; reading
 * checks against it, so code that later applies an event can rely on them. Types that the table
 * lacks are read unchecked and kept, but are not taken to concern an ink.
 */
#include "ink/book/events.h"

#include <algorithm>
#include <array>
#include <chrono>

#include "ink/book/ink_nodes.h"
#include "ink/tink.h"
#include "platform/text/fold.h"
#include "platform/text/json_helpers.h"

using JsonHelpers::FindConstJsonRefInJson;
using nlohmann::json;

namespace TQor::InkBook {

namespace {

bool IsObject(const json& value) { return value.is_object(); }
bool IsText(const json& value) { return value.is_string(); }
bool IsYesOrNo(const json& value) { return value.is_boolean(); }
bool IsNumber(const json& value) { return value.is_number(); }
bool IsPosition(const json& value) {
  return value.is_array() && value.size() == 3 && std::ranges::all_of(value, IsNumber);
}
// Checks for two lists of numbers, but not how long each is: [[255, 0, 0], [54, 80, 70]] fits, a
// single list does not.
bool IsSolid(const json& value) {
  const auto isColour = [](const json& colour) {
    return colour.is_array() && std::ranges::all_of(colour, IsNumber);
  };
  return value.is_array() && value.size() == 2 && std::ranges::all_of(value, isColour);
}
// Going through a JSON object visits its values, so the keys are free. An empty object fits.
bool IsTexts(const json& value) { return value.is_object() && std::ranges::all_of(value, IsText); }

struct Member {
  const char* key;
  bool (*fits)(const json& value);
};
constexpr Member kInkName{"inkName", IsText};

struct Kind {
  std::string_view type;
  // Four is what kAddInk fills. FromJson skips entries without a key, so a kind with more required
  // members needs a larger array.
  std::array<Member, 4> required;  // those left over have no key
};
// Lists only what an event cannot do without. "overprintData" and "masterStandardCloudAccount" are
// optional and therefore do not appear, so an event without them is still read.
constexpr Kind kKinds[] = {
    {kAddPage, {{{"inkBookData", IsObject}}}},
    {kAddInk, {{kInkName, {"inkData", IsObject}, {"isReplace", IsYesOrNo}, {"solidLabAndRgb", IsSolid}}}},
    {kRemoveInk, {{kInkName}}},
    {kMoveInk, {{kInkName, {"newPosition", IsPosition}}}},
    {kRenameInk, {{kInkName, {"newInkName", IsText}}}},
    {kSetInkAsMasterStandard, {{kInkName}}},
    {kSetInkAsDependentStandard,
     {{kInkName,
       {"masterStandardBookName", IsText},
       {"masterStandardInkName", IsText},
       {"printingParameters", IsTexts}}}},
    {kClearInkStandardizationData, {{kInkName}}},
    {kSetInkGuiName, {{kInkName, {"inkGuiName", IsText}}}},
};

const Kind* Find(std::string_view type) {
  const auto kind = std::ranges::find(kKinds, type, &Kind::type);
  return kind == std::end(kKinds) ? nullptr : kind;
}

}  // namespace

TEvent TEvent::Now(std::string_view type, json data) {
  using namespace std::chrono;
  const auto now = duration_cast<milliseconds>(system_clock::now().time_since_epoch());
  return {std::string(type), std::move(data), now.count()};
}

TEvent TEvent::AddInk(const TInk& ink, json entry, json tints, bool isReplace) {
  const auto [rgb, lab] = Cloud::GetSolidValues(ink);
  json data{{"inkName", ink.GetName()},
            {"inkData", std::move(entry)},
            {"isReplace", isReplace},
            {"solidLabAndRgb", {rgb, lab}}};
  // A JSON null counts as empty, too. MakeTintEntry gives null for an ink without measured tints,
  // and the key is then left out.
  if (!tints.empty()) data["overprintData"] = std::move(tints);
  return Now(kAddInk, std::move(data));
}

std::optional<TEvent> TEvent::FromJson(const json& stored) {
  const json& version = FindConstJsonRefInJson(stored, "version");
  const json& type = FindConstJsonRefInJson(stored, "type");
  // No version at all is accepted, and so is 1. The number 2, 1.5 or the text "1" are refused.
  const bool isLater = stored.contains("version") && !(version.is_number() && version.get<double>() <= 1);
  if (isLater || !type.is_string() || !stored.contains("data")) return std::nullopt;

  // On a const JSON value, [] needs a key that exists; the check for "data" above sees to that.
  const json& data = stored["data"];
  if (const Kind* kind = Find(type.get_ref<const std::string&>()))
    for (const auto& [key, fits] : kind->required)
      if (key && !fits(FindConstJsonRefInJson(data, key))) return std::nullopt;
  // The stored form has no time, so the event gets the time of reading.
  return Now(type.get_ref<const std::string&>(), data);
}

json TEvent::ToJson() const { return {{"type", type}, {"data", data}, {"version", 1}}; }

// After a rename from "Red" to "Blue" this is true for "blue" and false for "red". Adding a page
// has no ink name and is false for every name.
bool TEvent::ConcernsInk(std::string_view name) const {
  if (!Find(type)) return false;
  const json& ink = FindConstJsonRefInJson(data, type == kRenameInk ? "newInkName" : "inkName");
  return ink.is_string() && EqualsCi(ink.get_ref<const std::string&>(), name);
}

}  // namespace TQor::InkBook
