/*
 * Answers what a book is, mostly from its registry entry in book_, which the constructor receives
 * already parsed, so listing books needs none of their own files. The content hash and the GUI
 * name of an ink load documents first, while the modification date only looks at the states of the
 * files. Members of the entry may be missing or out of range, and the getters then fall back on
 * defaults instead of failing.
 */
#include "ink/book/tinkbookjson.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "cloud/cloud_state.h"
#include "ink/book/conversion_tables.h"
#include "ink/book/events.h"
#include "ink/book/tinkbookjsonfactory.h"
#include "platform/text/digests.h"
#include "platform/text/fold.h"
#include "platform/text/json_getters.h"
#include "platform/text/json_helpers.h"

using JsonHelpers::ToLower;
using TQor::InkBookType;

namespace {

bool IsWordCharacter(char c) {
  return (FoldCase(c) >= 'a' && FoldCase(c) <= 'z') || (c >= '0' && c <= '9') || c == '_';
}

// Without every ".0" between a letter or digit and none, so that 1.0 and 1 are the same.
std::string WithoutZeroFractions(std::string_view text) {
  std::string shorter;
  shorter.reserve(text.size());
  std::size_t copied = 0;
  // Only a fraction that is zero as a whole goes: "[1.0,0.05]" becomes "[1,0.05]", as the 5 after
  // the second ".0" shows that the number goes on.
  for (auto dot = text.find(".0"); dot != text.npos; dot = text.find(".0", dot + 1)) {
    const bool beginsWord = dot == 0 || !IsWordCharacter(text[dot - 1]);
    const bool goesOn = dot + 2 < text.size() && IsWordCharacter(text[dot + 2]);
    if (beginsWord || goesOn) continue;
    shorter += text.substr(copied, dot - copied);
    copied = dot + 2;
  }
  return shorter += text.substr(copied);
}

}  // namespace

TInkBookJson::TInkBookJson(const std::shared_ptr<TInkBookJsonFactory>& factory, Json bookDocument, int area,
                           Origin origin)
    : InkTableBook(factory->GetLibrary()),
      factory_(factory),
      area_(area),
      isStored_(origin == Origin::stored),
      book_(std::make_shared<Json>(std::move(bookDocument))) {
  if (isStored_) {
    lastSeen_ = GetFileStates();
  } else {
    BecomeNew();
    changed_ = {true, true, true, true};
    // The optional now holds a null record, which makes the next Flush remove one; an empty
    // optional would mean that there is nothing to store.
    newCloudMetaData_.emplace();
  }
}

// Defined here, where events.h is included: the header only declares TEvent, and destroying a
// vector of them needs the whole type.
TInkBookJson::~TInkBookJson() = default;

// ---- the book ----

std::string TInkBookJson::GetBookName() const { return TQor::JsonGetOptionalString(*book_, "bookName", {}); }

std::string TInkBookJson::GetGuiName() const {
  return TQor::JsonGetOptionalString(*book_, "guiName", GetBookName());
}

InkBookType TInkBookJson::GetInkBookType() const {
  constexpr int kFirst = static_cast<int>(InkBookType::Local),
                kLast = static_cast<int>(InkBookType::UsedToBeCloud);
  // A number outside the range from Local to UsedToBeCloud counts as Local, so an enumerator added
  // after the last one needs a new kLast.
  const int type = TQor::JsonGetOptionalInt(*book_, "origin", kFirst);
  return type < kFirst || type > kLast ? InkBookType::Local : static_cast<InkBookType>(type);
}

TBookDimensions TInkBookJson::GetDimensions() const {
  // Positions are numbered through.
  constexpr int kMost = 1'000'000;
  std::vector<int> dimensions = TQor::JsonGetOptionalIntArray(*book_, "dimensions", {});
  // Missing numbers become 0 and surplus ones are dropped: [2, -5] gives 2 pages, 0 columns and 0
  // rows.
  dimensions.resize(3);
  for (int& dimension : dimensions) dimension = std::clamp(dimension, 0, kMost);
  return {dimensions[0], dimensions[1], dimensions[2]};
}

std::string TInkBookJson::GetMeasurementCondition() const {
  return TQor::JsonGetOptionalString(*book_, "measurementCondition", {});
}

int TInkBookJson::GetVersionNumber() const { return TQor::JsonGetOptionalInt(*book_, "versionNumber", 0); }

bool TInkBookJson::IsWriteProtected() const {
  // Whoever may change a shared book there may change it here.
  const bool mayEdit = GetInkBookType() == InkBookType::Cloud && GetCloudState().HasEditRights();
  // An entry without this member counts as protected.
  return !mayEdit && TQor::JsonGetOptionalBool(*book_, "writeProtected", true);
}

TQor::EncryptionType TInkBookJson::GetEncryptionType() const {
  return GetInkBookType() == InkBookType::ColourLibrary ? TQor::EncryptionType::AES256
                                                        : TQor::EncryptionType::None;
}

std::string TInkBookJson::GetContentHash(bool& failed) {
  failed = !LoadWhole();
  // The registry entry is left out, so a new GUI name or protection of the book keeps the hash.
  // The dump sorts keys, so their order in the files has no influence either.
  return failed ? std::string() : MD5String(WithoutZeroFractions(inks_->dump() + tints_->dump()));
}

std::int64_t TInkBookJson::GetLastModificationDate() {
  using enum InkBookFiles::Document;
  // Stays -1 when none of the four files exists.
  std::int64_t latest = -1;
  for (const auto document : {inks, tints, conversionTables, events})
    if (const auto file = GetFileState(GetFiles().GetPath(document)))
      latest = std::max(latest, file->seconds);
  return latest;
}

// ---- its inks ----

std::string TInkBookJson::GetInkGuiName(std::string_view ink) {
  if (!LoadInks()) return {};
  const Json& inks = JsonHelpers::FindConstJsonRefInJson(*inks_, kInks);
  return TQor::JsonGetOptionalString(JsonHelpers::FindConstJsonRefInJson(inks, ToLower(ink)), "guiName", {});
}
