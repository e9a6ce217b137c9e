/*
 * Carries the values of a preset to and from a JSON file, where they lie in an object of their
 * own. One table of keys and members serves both directions. Loading parses the whole text before
 * it assigns anything, so a failure leaves the preset as it was. Load and Save report their
 * failures through Fail, which keeps the message for GetError.
 */
#include "devicelink/black/tgcrblackgenerationveltrapreset.h"

#include <algorithm>
#include <array>
#include <boost/filesystem/operations.hpp>
#include <ctime>
#include <nlohmann/json.hpp>
#include <optional>
#include <variant>

#include "library/json_files.h"
#include "library/tlibrary.h"
#include "platform/files/files.h"
#include "platform/text/json_getters.h"
#include "platform/text/json_helpers.h"
#include "platform/text/messages.h"

using nlohmann::json;

namespace {

using Values = TGcrBlackGenerationVeltraPreset::Values;
constexpr Values kNoValues = TProcLinkGCRParPreset::kNoValues;

// ---- the file ----

constexpr const char* kData = "VeltraData";
// The member is a pointer to an int or to a bool of Values. std::visit picks the right type, so a
// new value needs only another line in the table.
struct Item {
  const char* key;
  std::variant<int Values::*, bool Values::*> member;
};
// The first key also decides whether a document has values at all, so it must be one that each
// file with values contains.
constexpr Item kItems[] = {{"Black Curve", &Values::blackCurve},
                           {"Black Start", &Values::blackStart},
                           {"Black Width", &Values::blackWidth},
                           {"Full Black Separation", &Values::fullBlackSeparation},
                           {"Keep Single Color Black", &Values::keepSingleColorBlack},
                           {"Maximum Black", &Values::maxBlack},
                           {"Total Ink Coverage", &Values::totalInkCoverage},
                           {"Use Intelligent Black", &Values::useIntelligentBlack}};

// False when there is no such value: then the answer is what stands for it.
template <class T>
bool Read(const json& data, const char* key, T& value) {
  // Reads twice with different defaults. A stored 7 comes back as 7 both times, while a missing
  // key gives first 0 and then 1, which differ.
  value = TQor::JsonGetOptional(data, key, T{0});
  return value == TQor::JsonGetOptional(data, key, T{1});
}

// `otherwise` for a document without values; nothing for a damaged one.
std::optional<Values> ValuesOf(const std::string& text, const Values& otherwise) {
  const auto document = JsonFromText(text);
  if (!document) return std::nullopt;
  const json& data = JsonHelpers::FindConstJsonRefInJson(*document, kData);
  if (!data.is_object() || !data.contains(kItems[0].key)) return otherwise;
  // Once the first key is there, all others must be too. A single one missing makes the whole
  // document count as damaged.
  Values values;
  for (const Item& item : kItems) {
    const auto read = [&](auto member) { return Read(data, item.key, values.*member); };
    if (!std::visit(read, item.member)) return std::nullopt;
  }
  return values;
}

std::string Today() {
  const std::time_t now = std::time(nullptr);
  std::tm local;
  localtime_r(&now, &local);
  std::array<char, 20> text;
  // strftime answers the number of characters written, here 10, which becomes the length of the
  // string.
  return {text.data(), std::strftime(text.data(), text.size(), "%Y-%m-%d", &local)};
}

json DocumentOf(const Values& values, double version) {
  json data;
  for (const Item& item : kItems)
    std::visit([&](auto member) { data[item.key] = values.*member; }, item.member);
  return {{kData, data}, {"Creation Date", Today()}, {"Version", version}};
}

// -1 without a file.
std::int64_t TimeOf(const fs::path& file) {
  // With an error code the call doesn't throw but answers -1 when it fails.
  boost::system::error_code ignored;
  return fs::last_write_time(file, ignored);
}

}  // namespace

std::shared_ptr<const TProcLinkGCRPar> TGcrBlackGenerationVeltraPreset::MakeSet() const {
  return std::make_shared<TProcLinkGCRParPreset>(name_, values_);
}

std::shared_ptr<const TProcLinkGCRPar> TGcrBlackGenerationVeltraPreset::MakeEmptySet(std::string name) {
  return std::make_shared<TProcLinkGCRParPreset>(std::move(name), kNoValues, GCRFlags{});
}

// Answers -1 so that callers can record, report and return a failure in one statement.
int TGcrBlackGenerationVeltraPreset::Fail(std::string error) {
  error_ = "TGcrBlackGenerationVeltraPreset::" + std::move(error);
  error_mess_fl(error_);
  return -1;
}

int TGcrBlackGenerationVeltraPreset::Load(const std::string& name, const Values& otherwise) {
  const FoundFile file = GetLibrary()->SearchFile("gcr", name, "json", FileName::encoded, ReportMissing::no);
  if (file.status != 0) return Fail("LoadPreset() : preset " + name + " not found");
  // A file that can't be read becomes an empty text and is reported as an empty file. A text that
  // begins with a null character is treated in the same way.
  const std::string text = ReadFile(file.path).value_or("");
  const std::string failure = "LoadPreset() : Preset " + name + " could not be loaded: ";
  if (text.empty() || text.front() == '\0') return Fail(failure + "empty file");
  const auto values = ValuesOf(text, otherwise);
  if (!values) return Fail(failure + "damaged file");
  // From here on nothing fails, so values and time change together.
  values_ = *values;
  lastModification_ = TimeOf(file.path);
  return 0;
}

// Passes its present values as the fallback, so a file without values leaves them alone, whereas
// ReloadFromFile would empty them.
int TGcrBlackGenerationVeltraPreset::LoadPreset() { return name_.empty() ? 0 : Load(name_, values_); }

int TGcrBlackGenerationVeltraPreset::ReloadFromFile(std::string_view name) {
  // Kept apart from name_ until the file is loaded, so that a failure leaves the old name.
  std::string taken = name.empty() ? name_ : std::string(name);
  if (Load(taken, kNoValues) != 0) return -1;
  name_ = std::move(taken);
  return 0;
}

// Touches neither the error text nor the time of modification, since no file is involved.
int TGcrBlackGenerationVeltraPreset::LoadText(const std::string& text) {
  const auto values = ValuesOf(text, kNoValues);
  if (!values) return -1;
  values_ = *values;
  return 0;
}

int TGcrBlackGenerationVeltraPreset::Save(std::string_view name) {
  if (name.empty()) return Fail("Save : Cannot save preset without name");
  const TLibrary& library = *GetLibrary();
  library.MakeProduct("gcr", TLibrary::Areas::onlyWritable);
  const fs::path path = library.GetPath("gcr", name, "json", "w", FileName::encoded);
  if (path.empty()) return Fail("Save : Cannot open file " + std::string(name) + ".json");
  // The version is asked of a set made from the present values, so file and set agree on it.
  const json document = DocumentOf(values_, MakeSet()->GetVersion());
  if (!SaveJsonFile(path, document, JsonLayout::indented))
    return Fail("WriteRdbOutput : Cannot create file " + Ostrel::ToUTF8String(path));
  // Read after writing, because writing changes the time.
  lastModification_ = TimeOf(path);
  return 0;
}
