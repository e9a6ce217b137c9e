#include <algorithm>
#include <nlohmann/json.hpp>

#include "ink/book/conversion_tables.h"
#include "ink/book/events.h"
#include "ink/book/ink_entry.h"
#include "ink/book/ink_nodes.h"
#include "ink/book/round_to_step.h"
#include "ink/book/tinkbookjson.h"
#include "library/json_files.h"
#include "platform/text/fold.h"
#include "platform/text/json_getters.h"
#include "platform/text/json_helpers.h"

// Changes of a book. They are in memory until Flush.

using namespace TQor::InkBook;
using JsonHelpers::FindConstJsonRefInJson;
using TQor::InkBookType;

namespace {

constexpr const char* kStandard = "standardization";

// Other programs keep three decimals.
bool HaveSameSolid(const nlohmann::json& entry, const nlohmann::json& other) {
  return FindConstJsonRefInJson(entry, "entranceProfile") ==
             FindConstJsonRefInJson(other, "entranceProfile") &&
         std::ranges::equal(TQor::JsonGetOptionalArray(entry, "solidValues", {}),
                            TQor::JsonGetOptionalArray(other, "solidValues", {}), {}, RoundToStep,
                            RoundToStep);
}

bool CanNameInk(std::string_view name) {
  return !name.empty() && name.size() <= TInk::kLongestName && CanBeStored(name);
}

}  // namespace

bool TInkBookJson::Change(const std::function<bool()>& change) {
  if (IsWriteProtected()) return false;
  Edit edit(*this);
  // Somebody else may have protected it meanwhile.
  if (!edit || IsWriteProtected() || !LoadWhole() || !change()) return false;
  edit.Done();
  return true;
}

// ---- the book ----

bool TInkBookJson::SetWriteProtected(bool isProtected) {
  const InkBookType type = GetInkBookType();
  if (type == InkBookType::Cloud || type == InkBookType::UsedToBeCloud) return false;
  Edit edit(*this);
  if (!edit) return false;
  (*book_)["writeProtected"] = isProtected;
  changed_.book = true;
  edit.Done();
  return true;
}

void TInkBookJson::PutPage() {
  const TBookDimensions dimensions = GetDimensions();
  (*book_)["dimensions"] = {dimensions.pages + 1, dimensions.columns, dimensions.rows};
  table_.AddPage();
  changed_.book = true;
}

bool TInkBookJson::AddPage() {
  return Change([this] {
    PutPage();
    RecordEvent(TEvent::Now(kAddPage, {{"inkBookData", *book_}}));
    return true;
  });
}

const ConversionTables& TInkBookJson::GetConversionTables() {
  if (!conversionTables_) {
    const auto stored = isStored_ ? GetFiles().Read(InkBookFiles::Document::conversionTables) : nullptr;
    conversionTables_ =
        std::make_unique<ConversionTables>(stored ? ConversionTables::FromJson(*stored) : ConversionTables());
  }
  return *conversionTables_;
}

bool TInkBookJson::SetConversionTableValues(TQor::InkSet inkSet, std::string_view table,
                                            std::string_view tableGuiName, std::string_view ink,
                                            std::vector<double> values) {
  Edit edit(*this);
  if (!edit || !CanBeStored({table, tableGuiName, ink})) return false;
  GetConversionTables();
  if (!conversionTables_->Set(inkSet, table, tableGuiName, ink, std::move(values))) return false;
  changed_.conversionTables = true;
  edit.Done();
  return true;
}

// ---- which inks it has ----

struct TInkBookJson::InkDocuments {
  Json entry, tints;
  std::vector<ConversionTables::Values> values{};
};

TInkBookJson::InkDocuments TInkBookJson::TakeInk(const std::string& key) {
  table_.Remove(key);
  const auto take = [&key](Json& entries) {
    Json entry;
    if (const auto found = entries.find(key); found != entries.end()) {
      entry = std::move(*found);
      entries.erase(found);
      if (entries.empty()) entries = nullptr;  // as in a new book: both have one hash
    }
    return entry;
  };
  InkDocuments taken{take((*inks_)[kInks]), take((*tints_)[kTints])};
  GetConversionTables();
  taken.values = conversionTables_->Take(taken.entry["inkName"].get<std::string>());
  changed_.inks = true;
  changed_.tints |= !taken.tints.is_null();
  changed_.conversionTables |= !taken.values.empty();
  return taken;
}

void TInkBookJson::PutInk(InkDocuments ink) {
  const std::string name = ink.entry["inkName"], key = JsonHelpers::ToLower(name);
  if (table_.GetInk(key)) {
    InkDocuments former = TakeInk(key);
    // They print the colour, whatever else is told of the ink.
    if (HaveSameSolid(former.entry, ink.entry)) ink.values = std::move(former.values);
  }
  for (auto& [inkSet, table, values] : ink.values)
    conversionTables_->Set(inkSet, table.first, table.second, name, std::move(values));
  changed_.inks = true;
  changed_.tints |= !ink.tints.is_null();
  if (!ink.tints.is_null()) (*tints_)[kTints][key] = std::move(ink.tints);
  const Json& entry = (*inks_)[kInks][key] = std::move(ink.entry);
  table_.Put(key, MakeInk(entry), PositionFromJson(entry));
}

bool TInkBookJson::AddInk(const TInk& ink, TBookPosition position, std::string_view name,
                          AddInkOptions options) {
  return Change([&] {
    const std::string key = JsonHelpers::ToLower(name), holder(table_.FindKey(name));
    const std::string_view neighbour = table_.GetKeyAt(position);
    const bool isReplace = !holder.empty();
    // The abbreviation of another ink is no free name, nor one to replace.
    if (!CanNameInk(name) || (isReplace && (holder != key || !options.replace))) return false;
    if (position && (!IsValidPosition(position) || (!neighbour.empty() && neighbour != key))) return false;

    InkDocuments added{MakeInkEntry(ink, name, position, GetInkBookType()), MakeTintEntry(ink)};
    if (!CanBeStored(added.entry) || (ink.IsRealInk() && added.tints.is_null())) return false;
    if (isReplace && options.keepsStandardization) {
      const Json& present = (*inks_)[kInks][key];
      added.entry.erase(kStandard);
      if (present.contains(kStandard)) added.entry[kStandard] = present[kStandard];
    }
    // This may add a page. Nothing fails after it.
    if (!position) position = GetFreePosition({0, 0, 0}, WhenFull::addPage);
    if (!position) return false;
    added.entry["position"] = PositionToJson(position);

    PutInk(added);
    if (GetInkBookType() == InkBookType::Cloud)
      RecordEvent(TEvent::AddInk(*table_.GetInk(key), added.entry, added.tints, isReplace));
    return true;
  });
}

bool TInkBookJson::TakeInksOf(TInkBookJson& other) {
  if (!LoadWhole() || !other.LoadWhole()) return false;
  const Json& tints = (*other.tints_)[kTints];
  for (const auto& [key, entry] : (*other.inks_)[kInks].items()) {
    TBookPosition position = table_.GetPosition(key);
    if (!position) position = PositionFromJson(entry);
    const std::string_view neighbour = table_.GetKeyAt(position);
    if (!IsValidPosition(position) || (!neighbour.empty() && neighbour != key))
      position = table_.FindFree({0, 0, 0});
    if (!position) {
      PutPage();
      position = table_.FindFree({0, 0, 0});
    }
    InkDocuments ink{entry, tints.value(key, Json())};
    ink.entry["position"] = PositionToJson(position);
    PutInk(std::move(ink));
  }
  GetConversionTables();
  conversionTables_->Add(other.GetConversionTables());
  return true;
}

bool TInkBookJson::ReplaceInk(std::string_view name, const TInk& ink) {
  return Change([&] {
    const std::string key(table_.FindKey(name));
    const TBookPosition position = table_.GetPosition(key);
    return position && AddInk(ink, position, (*inks_)[kInks][key]["inkName"].get<std::string>(),
                              {.replace = true, .keepsStandardization = true});
  });
}

bool TInkBookJson::RenameInk(std::string_view name, std::string_view newName) {
  return Change([&] {
    const std::string key(table_.FindKey(name));
    if (key.empty() || !CanNameInk(newName) || !table_.FindKey(newName).empty()) return false;
    InkDocuments ink = TakeInk(key);
    RecordEvent(TEvent::Now(kRenameInk, {{"inkName", ink.entry["inkName"]}, {"newInkName", newName}}));
    ink.entry["inkName"] = newName;
    ink.entry.erase("guiName");
    PutInk(std::move(ink));
    return true;
  });
}

bool TInkBookJson::RemoveInk(std::string_view name) {
  return Change([&] {
    const std::string key(table_.FindKey(name));
    if (key.empty()) return false;
    RecordEvent(TEvent::Now(kRemoveInk, {{"inkName", TakeInk(key).entry["inkName"]}}));
    return true;
  });
}

// ---- what is told of an ink ----

bool TInkBookJson::ChangeInk(std::string_view name, std::string_view event, Json data,
                             const std::function<void(Json& entry)>& change) {
  return Change([&] {
    const std::string key(table_.FindKey(name));
    if (key.empty() || !CanBeStored(data)) return false;
    Json& entry = (*inks_)[kInks][key];
    change(entry);
    // Whoever fetches a shared book gets the same.
    if (GetInkBookType() == InkBookType::Cloud) entry = TQor::Cloud::AsInRepository(entry);
    table_.Put(key, MakeInk(entry), PositionFromJson(entry));
    changed_.inks = true;
    data["inkName"] = entry["inkName"];
    RecordEvent(TEvent::Now(event, std::move(data)));
    return true;
  });
}

bool TInkBookJson::MoveInk(TBookPosition from, TBookPosition to) {
  return Change([&] {
    const std::string key(table_.GetKeyAt(from));
    if (key.empty() || !IsValidPosition(to) || !table_.GetKeyAt(to).empty()) return false;
    const Json position = PositionToJson(to);
    return ChangeInk(key, kMoveInk, {{"newPosition", position}},
                     [&](Json& entry) { entry["position"] = position; });
  });
}

bool TInkBookJson::SetInkGuiName(std::string_view name, std::string_view guiName) {
  return ChangeInk(name, kSetInkGuiName, {{"inkGuiName", guiName}},
                   [&](Json& entry) { entry["guiName"] = guiName; });
}

bool TInkBookJson::SetInkMeasurementCondition(std::string_view name, std::string_view condition) {
  // Repositories have no event for it.
  return GetInkBookType() != InkBookType::Cloud &&
         ChangeInk(name, {}, {{"mc", condition}}, [&](Json& entry) { entry["mc"] = condition; });
}

bool TInkBookJson::SetInkAsMasterStandard(std::string_view name) {
  return ChangeInk(name, kSetInkAsMasterStandard, Json::object(), [this](Json& entry) {
    // A local book keeps the former master. A repository doesn't.
    if (GetInkBookType() == InkBookType::Cloud) entry.erase(kStandard);
    entry[kStandard]["standardsType"] = "master";
  });
}

bool TInkBookJson::SetInkAsDependentStandard(std::string_view name, const InkStandard& standard) {
  const std::string book = standard.master.GetBookName(), ink = standard.master.GetInkName();
  const Json parameters = standard.printingParameters;
  const Json data{{"masterStandardBookName", book},
                  {"masterStandardInkName", ink},
                  {"masterStandardCloudAccount", standard.cloudAccount},
                  {"printingParameters", parameters}};
  return ChangeInk(name, kSetInkAsDependentStandard, data, [&](Json& entry) {
    entry[kStandard] = {
        {"standardsType", "dependent"},
        {"masterStandard", {{"bookName", book}, {"inkName", ink}, {"cloudAccount", standard.cloudAccount}}},
        {"printingParameters", parameters}};
  });
}

bool TInkBookJson::ClearInkStandardizationData(std::string_view name) {
  return ChangeInk(name, kClearInkStandardizationData, Json::object(),
                   [](Json& entry) { entry.erase(kStandard); });
}
