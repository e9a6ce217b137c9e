/*
 * Turns the inks, curves and profiles that a curve needs into two forms: needs for the version
 * record, and named properties for a repository. FillVersionRecord serves both the making and the
 * updating of a record, which differ in how they take its answer. GetCloudProperties puts the
 * common properties first and then adds those of GetTypeSpecificCloudProperties, which the kinds
 * override. No method here keeps results between calls.
 */
#include <algorithm>
#include <nlohmann/json.hpp>

#include "cloud/object_reference.h"
#include "curve/tcurve.h"
#include "exchange/version_record.h"
#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "platform/cloud/values.h"

// What a curve depends on, as the record beside it and a repository have it.

using nlohmann::json;

namespace TQor {

using Cloud::ColorObjectType;
using enum ReferencedObjectType;

namespace {

// The inks that are named in full, by their books.
std::map<std::string, std::vector<InkInfo>> ByBook(const Mavel::Inks& inks) {
  std::map<std::string, std::vector<InkInfo>> books;
  for (const auto& [book, ink] : inks)
    if (!book.empty() && !ink.empty()) books[book].emplace_back(book, ink);
  return books;
}

json ListOf(const Mavel::Inks& inks) {
  json list = json::array();
  for (const auto& [book, ink] : inks)
    if (!book.empty() && !ink.empty()) list.push_back({{"colorBook", book}, {"colorName", ink}});
  return list;
}

}  // namespace

// ---- the record ----

TCurve::ObjectsVersionInfo TCurve::GetObjectsVersionInfo() const {
  const auto type = TReferencedObjectsVersionInfo::CurveTypeToTopObjectType(GetType());
  return TReferencedObjectsVersionInfo::Load(GetLibrary(), name_, type, Branch::w);
}

std::string TCurve::FillVersionRecord(TReferencedObjectsVersionInfo& record) {
  std::vector<TReferencedObjectsVersionInfo::Need> needs;
  // Ink books are skipped here because the loop below adds them together with their inks;
  // otherwise a book could be listed twice.
  for (const auto& [name, type] : GetReferencedResourcesList())
    if (type != InkBook) needs.push_back({type, name});  // with its inks
  const auto database = GetLibrary()->GetInkDatabase();
  for (auto& [book, inks] : ByBook(GetUsedInks())) {
    // Jobs bring the others.
    std::erase_if(inks, [&](const InkInfo& ink) { return !database->NewInkByInfo(ink); });
    // Of a book with three inks of which the database has two, those two are recorded. With none
    // left, the book is left out as well.
    if (!inks.empty()) needs.push_back({InkBook, book, {}, std::move(inks)});
  }
  return record.SetNeeds(needs);
}

bool TCurve::CreateObjectsVersionInfo() {
  const auto type = TReferencedObjectsVersionInfo::CurveTypeToTopObjectType(GetType());
  if (type == TReferencedObjectsVersionInfo::TopObjectType::None) return false;
  TReferencedObjectsVersionInfo record(GetLibrary(), name_, type, Branch::w, nullptr);
  // Empty text means success. Any other answer stops the writing, so a first record is only
  // written when its needs could be set.
  return FillVersionRecord(record).empty() && record.WriteFile();
}

bool TCurve::RemoveObjectsVersionInfo() const {
  const auto record = GetObjectsVersionInfo();
  return !record || record->DeleteFile();
}

// Does nothing for a curve without a record. Unlike CreateObjectsVersionInfo it passes over the
// answer of FillVersionRecord and writes all the same.
bool TCurve::UpdateObjectsVersionInfo() {
  const auto record = GetObjectsVersionInfo();
  if (!record) return true;
  FillVersionRecord(*record);  // what is missing now stays as it was recorded
  return record->WriteFile();
}

bool TCurve::HasIntegrityIssues(bool looksAnew) const {
  const auto record = GetObjectsVersionInfo();
  if (!record) return false;
  return looksAnew ? !record->GetReferencedObjectsWithChanges(true).empty() : record->HasIntegrityIssues();
}

Mavel::Inks TCurveStrategy::GetUsedInks() {
  Mavel::Inks inks = MavelStrategyGetUsedInks(Look());
  // The inks of calibration sets count as the strategy's own, while dot-gain curves are not asked
  // for any. An entry that is there already stays as it is in the merge.
  for (const auto& used : GetNeededCurves())
    if (used->GetType() == CurveType::CalibrationSet) inks.merge(used->GetUsedInks());
  return inks;
}

Mavel::Inks TCalvoraCurveSet::GetUsedInks() { return MavelCalvoraStratGetInks(Look()); }

// ---- the properties of its node ----

std::vector<::Cloud::Property> TCurve::GetCloudProperties() {
  std::vector<::Cloud::Property> properties{
      {"caseSensitiveName", name_}, {"descriptiveName", Ostrel::ToUTF8String(fs::path(name_).stem())}};
  if (std::string text; MavelGetAnnotation(Look(), text) == Mavel::Done)
    properties.push_back({"description", text});
  std::ranges::move(GetTypeSpecificCloudProperties(), std::back_inserter(properties));
  return properties;
}

std::vector<::Cloud::Property> TCurve::GetTypeSpecificCloudProperties() { return {}; }

std::vector<::Cloud::Property> TDotGainCurve::GetTypeSpecificCloudProperties() {
  const std::string desired = GetDesiredCurveName();
  // An empty name must not get into the set, or a reference to a curve without a name would be
  // asked for.
  const auto curves = desired.empty() ? std::set<std::string>() : std::set{desired};
  return {{"referenceCurveName", desired},
          {"referencedReferenceCurves",
           MakeCloudObjectReferences(*GetLibrary(), curves, ColorObjectType::ReferenceCurve)}};
}

std::vector<::Cloud::Property> TCurveStrategy::GetTypeSpecificCloudProperties() {
  const auto inks = MavelStrategyGetUsedInks(Look());
  // This is true for no inks at all, so a strategy without inks is sent as CMYK. A single ink of
  // another book makes it Unknown.
  const bool isProcess = std::ranges::all_of(inks, [](const auto& ink) { return ink.first == "process"; });
  std::set<std::string> sets, curves;
  for (const auto& used : GetNeededCurves()) {
    if (used->GetType() == CurveType::CalibrationSet) sets.insert(used->GetName());
    if (used->GetType() == CurveType::DotGain) curves.insert(used->GetName());
  }
  return {{"inkList", ListOf(inks)},
          {"inkSet", isProcess ? "CMYK" : "Unknown"},
          {"calvoraCurveSetList", sets},
          {"dotGainCurveList", curves},
          {"referencedCalvoraCurveSets",
           MakeCloudObjectReferences(*GetLibrary(), sets, ColorObjectType::CalvoraCurveSet)},
          {"referencedDotGainCurves",
           MakeCloudObjectReferences(*GetLibrary(), curves, ColorObjectType::DotGainCurve)}};
}

std::vector<::Cloud::Property> TCalvoraCurveSet::GetTypeSpecificCloudProperties() {
  constexpr int kDesiredCondition = 3;
  std::string condition;
  // The first object of this kind wins, since a name is only taken while the condition is empty.
  for (const auto& [name, kind] : MavelCalvoraStratGetReferencedObjects(Look()))
    if (kind == kDesiredCondition && condition.empty()) condition = name;
  std::set<std::string> curves, profiles;
  for (const auto& [name, type] : GetReferencedResourcesList()) {
    // Used when the loop above found nothing: the first target profile becomes the condition, and
    // it is still listed among the profiles.
    if (type == TargetProfile && condition.empty()) condition = name;
    if (type == TargetProfile) profiles.insert(name);
    if (type == ReferencedObjectType::ReferenceCurve) curves.insert(name);
  }
  // Unlike for a strategy, one ink of whatever book is enough for Unknown here; only an empty list
  // gives CMYK.
  const auto inks = GetUsedInks();
  return {
      {"referencedReferenceCurves",
       MakeCloudObjectReferences(*GetLibrary(), curves, ColorObjectType::ReferenceCurve)},
      {"referenceCurveList", curves},
      {"referencedProfiles", MakeCloudObjectReferences(*GetLibrary(), profiles, ColorObjectType::Profile)},
      {"desiredPrintingCondition", condition},
      {"inkSet", inks.empty() ? "CMYK" : "Unknown"},
      {"inkList", ListOf(inks)}};
}

}  // namespace TQor
