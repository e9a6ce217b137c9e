#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <tuple>
#include <variant>
#include <vector>

#include "tqor/curve.h"
#include "tqor/export.h"
#include "tqor/inkset.h"
#include "tqor/kinds.h"

class TInk;
class TInkBook;
class TProc;
class TProcLink;

namespace TQor {

// What a strategy or a curve depends on.
enum class ReferencedObjectType : std::int32_t {
  None = 0,
  Strategy = 1,
  DeviceLink = 2,
  InputProfile = 3,
  OutputProfile = 4,
  InkBook = 5,
  Ink = 6,
  DotGainCurve = 7,
  ReferenceCurve = 8,
  CurveStrategy = 9,
  CalvoraCurveSet = 10,
  TargetProfile = 11,
  CGATSFile = 12
};

// The variant within its type; None also for a classic strategy.
enum class ReferencedObjectSubType : std::int32_t {
  None = 0,
  DigitalStrategy = 1,
  OrlendStrategy = 2,
  ProofStrategy = 3,
  TableLink = 4,
  MultiChannelLink = 5,
  UnifiedLink = 6,
  PressOrProofer = 7,
  Monitor = 8,
  OwnInkBook = 9,
  ColourLibraryInkBook = 10,
  RGBInk = 11,
  LabInk = 12,
  SolidInk = 13,
  SolidAndSubstrateInk = 14,
  SolidAndTintsInk = 15,
  SolidTintsAndOverprintsInk = 16
};

enum class ReferencedObjectExtraMetaDataKey : std::int32_t {
  InkSet = 0,                               // number; of profiles
  MeasurementCondition = 1,                 // text; of profiles and inks
  Product = 2,                              // text; of device links
  NumberOfInksInContentStream = 3,          // number; of ink books
  NumberOfInksInReferencedCloudObject = 4,  // the same
  InkBookName = 5,                          // text; of inks
  Lab = 6                                   // three numbers; of inks
};
using ReferencedObjectExtraMetaDataValue = std::variant<std::int32_t, std::string, std::vector<double>>;

// Dates are milliseconds since 1970.
struct ReferencedObjectInfo {
  std::string guiName, qorName;  // for people, and in the library
  std::string localHash;
  std::int64_t localLastModificationDateWhenHashWasCalculated = -1;
  ReferencedObjectType type = ReferencedObjectType::None;
  ReferencedObjectSubType subType = ReferencedObjectSubType::None;
  std::map<ReferencedObjectExtraMetaDataKey, ReferencedObjectExtraMetaDataValue> extraMetaData;
  // The object of a repository that the local one is a copy of.
  std::string cloudObjectVanuCloudAccount, cloudObjectNodeId;
  std::int32_t cloudObjectStateNr = -1;
  std::string contentStreamId;
  std::int32_t contentStreamStateNr = -1;
  std::int64_t contentStreamLastModificationDate = -1;

  // Sets hold an object once, whatever its hashes, dates and repository.
  bool operator<(const ReferencedObjectInfo& other) const {
    return std::tie(type, qorName, guiName, extraMetaData) <
           std::tie(other.type, other.qorName, other.guiName, other.extraMetaData);
  }
};

// What becomes of an object that a download brings along.
enum class ReferencedObjectConflictResolution : std::int32_t {
  Conflict = -1,  // undecided: the import fails
  UseCloud = 0,   // takes the place of the local one
  KeepLocal = 1,
  Skip = 2
};

// Sub-types by the kinds of the objects themselves, and back. What has no counterpart gives None, Unknown or
// an empty text.
TQOR_EXPORT ReferencedObjectSubType MapProfileToReferencedObjectSubType(std::shared_ptr<TProc> proc);
TQOR_EXPORT std::string MapReferencedObjectSubTypeToProfileType(ReferencedObjectSubType subType);
TQOR_EXPORT ReferencedObjectSubType MapColorStrategyTypeToReferencedObjectSubType(ColTransfType type);
TQOR_EXPORT ColTransfType MapReferencedObjectSubTypeToColorStrategyType(ReferencedObjectSubType subType);
TQOR_EXPORT ReferencedObjectSubType MapDeviceLinkToReferencedObjectSubType(std::shared_ptr<TProcLink> link);
TQOR_EXPORT ProcLink::FileType MapReferencedObjectSubTypeToProcLinkFileType(ReferencedObjectSubType subType);
TQOR_EXPORT ReferencedObjectSubType MapInkBookToReferencedObjectSubType(std::shared_ptr<TInkBook> book);
TQOR_EXPORT InkBookType MapReferencedObjectSubTypeToInkBookType(ReferencedObjectSubType subType);
TQOR_EXPORT ReferencedObjectSubType MapInkToReferencedObjectSubType(std::shared_ptr<TInk> ink);

}  // namespace TQor

TQOR_EXPORT TQor::ReferencedObjectType TQor_CurveTypeToReferencedObjectType(TQor::CurveType type);
TQOR_EXPORT TQor::CurveType TQor_ReferencedObjectTypeToCurveType(TQor::ReferencedObjectType type);
