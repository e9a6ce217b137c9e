#pragma once

#include <array>
#include <cstdint>
#include <nlohmann/json_fwd.hpp>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tqor/referenced_objects.h"

namespace TQor {

// As records of referenced objects spell them. Empty without a name, as of curve strategies and CGATS files.
std::string ReferencedObjectTypeToName(ReferencedObjectType type);
std::string ReferencedObjectSubTypeToName(ReferencedObjectSubType subType);
std::string ReferencedObjectExtraMetaDataKeyToName(ReferencedObjectExtraMetaDataKey key);

// None for any other text; letter case counts.
ReferencedObjectType ReferencedObjectTypeFromName(std::string_view name);
ReferencedObjectSubType ReferencedObjectSubTypeFromName(std::string_view name);

// The variants of referenced objects, by the kinds of the objects themselves, and back. What has no
// counterpart is None, Unknown or an empty text.
ReferencedObjectSubType SubTypeOf(const TProc& process);
ReferencedObjectSubType SubTypeOf(const TProcLink& link);
ReferencedObjectSubType SubTypeOf(const TInkBook& book);
ReferencedObjectSubType SubTypeOf(const TInk& ink);
ReferencedObjectSubType SubTypeOf(ColTransfType strategy);

std::string_view ProcessTypeOf(ReferencedObjectSubType subType);
ProcLink::FileType LinkFileTypeOf(ReferencedObjectSubType subType);
InkBookType InkBookTypeOf(ReferencedObjectSubType subType);
ColTransfType StrategyTypeOf(ReferencedObjectSubType subType);

// What a record of versions keeps of one object that a strategy or a curve depends on. It is a plain value:
// what it says of the library was true when somebody looked last.
struct ReferencedObject {
  ReferencedObjectInfo info{};  // as hosts see it; of an ink with the name of its book
  // The content that was published or downloaded last, and the date of the local object then.
  std::string cloudHash{};
  std::int64_t cloudLastModificationDate = -1;
  // Of the shared object of which that was a copy, or with which it came, as its repository dates it.
  std::int64_t cloudObjectDate = -1;
  // Of an ink book: nobody needs to look at its inks before the book changes.
  bool allReferencedObjectsAreUnchanged = false;
  std::vector<ReferencedObject> referencedObjects{};  // the inks that are used of a book

  // With all that it says about that type, empty or unknown. People see the name until another one is told.
  static ReferencedObject OfType(ReferencedObjectType type, std::string_view name = {});

  bool IsUnchanged() const;  // the local content is the one of the repository; letter case doesn't count
  void SetCloudStateFromLocalState();  // that of its inks, too

  // Others are told nothing of the local content.
  enum class For { library, repository };
  nlohmann::json ToJson(For reader) const;
  // Whatever is missing or of another kind is empty or unknown. Nothing for a type that is not recorded.
  static std::optional<ReferencedObject> FromJson(const nlohmann::json& document);
};

// Nothing that is stored needs what comes after it.
inline constexpr std::array kOrderOfStoring{
    ReferencedObjectType::InkBook,       ReferencedObjectType::InputProfile,
    ReferencedObjectType::OutputProfile, ReferencedObjectType::TargetProfile,
    ReferencedObjectType::DeviceLink,    ReferencedObjectType::ReferenceCurve,
    ReferencedObjectType::DotGainCurve,  ReferencedObjectType::CalvoraCurveSet};

// A process can be several things to a strategy: one that is an input profile is the same as an output
// profile of that name. False for what is no process.
bool AreSameProcess(const ReferencedObjectInfo& a, const ReferencedObjectInfo& b);

}  // namespace TQor
