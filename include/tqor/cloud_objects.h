#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "tqor/cloud_account.h"
#include "tqor/curve.h"
#include "tqor/export.h"
#include "tqor/inkinfo.h"
#include "tqor/inkset.h"
#include "tqor/kinds.h"

// The colour objects of a repository of shared colours, as exported functions describe them.
namespace TQor::Cloud {

enum class ColorObjectType : int {
  InkBook = 0,
  Profile = 1,
  Strategy = 2,
  InkLimitation = 3,
  DotGainCurve = 4,
  ReferenceCurve = 5,
  CurveStrategy = 6,
  CalvoraCurveSet = 7,
  Screen = 8
};

// Names one object. Letter case of the name does not matter.
struct TColorObjectTypeNameAndUBA {
  std::string name;
  ColorObjectType type{};
  ::Cloud::BasicUbaInfo accountInfo;

  TQOR_EXPORT bool operator==(const TColorObjectTypeNameAndUBA& other) const;
  // By type, name and account.
  TQOR_EXPORT bool operator<(const TColorObjectTypeNameAndUBA& other) const;
};

// Who made an object. Ordered by name alone.
struct TCreatorInfo {
  std::string name;
  std::string email;

  bool Equals(const TCreatorInfo& other) const { return name == other.name && email == other.email; }
  bool operator<(const TCreatorInfo& other) const { return name < other.name; }
};

// One object as a repository lists it. Descriptions travel by pointer, and the type tells which of the
// structures below one is; an ink limitation has no more than this.
struct TColorObjectInfo {
  ColorObjectType type{};
  std::string nodeId;
  std::string name;  // in its own letter case
  std::string description;
  std::int64_t lastModifiedDate = 0;  // of the content; milliseconds since 1970
  ::Cloud::UbaInfo accountInfo;
  TCreatorInfo creator;

  bool operator<(const TColorObjectInfo& other) const { return nodeId < other.nodeId; }
};

struct TInkBookInfo : TColorObjectInfo {
  TInkBookInfo() { type = ColorObjectType::InkBook; }

  std::string measurementCondition;
  std::vector<int> dimensions;  // pages, columns and rows
  bool abbreviations = false;
};

struct TProfileInfo : TColorObjectInfo {
  TProfileInfo() { type = ColorObjectType::Profile; }

  std::string format;
  std::string measurementCondition;
  int numberOfInks = 0;
  std::vector<InkInfo> inks;
  std::string profileType;
  InkSet inkSet = InkSet::Unknown;
  bool isSpectral = false;
  std::string illuminant;
};

struct TColorStrategyInfo : TColorObjectInfo {
  TColorStrategyInfo() { type = ColorObjectType::Strategy; }

  ColTransfType strategyType = ColTransfType::Unknown;
  InkSet inkSet = InkSet::Unknown;
  std::vector<InkInfo> inks;
  std::string inputProfileName;
  InkSet inputProfileInkSet = InkSet::Unknown;
  std::vector<InkInfo> inputProfileInks;
  std::string outputProfileName;
  InkSet outputProfileInkSet = InkSet::Unknown;
  std::vector<InkInfo> outputProfileInks;
  int versionNumber = 0;
};

struct TCurveInfo : TColorObjectInfo {
  explicit TCurveInfo(ColorObjectType kind) { type = kind; }
};

struct TDotGainCurveInfo : TCurveInfo {
  TDotGainCurveInfo() : TCurveInfo(ColorObjectType::DotGainCurve) {}

  std::string referenceCurveName;
};

struct TReferenceCurveInfo : TCurveInfo {
  TReferenceCurveInfo() : TCurveInfo(ColorObjectType::ReferenceCurve) {}
};

struct TCurveStrategyInfo : TCurveInfo {
  TCurveStrategyInfo() : TCurveInfo(ColorObjectType::CurveStrategy) {}

  std::vector<std::string> calvoraCurveSets, dotGainCurves;
};

struct TCalvoraCurveSetInfo : TCurveInfo {
  TCalvoraCurveSetInfo() : TCurveInfo(ColorObjectType::CalvoraCurveSet) {}

  std::string desiredPrintingCondition;
  std::vector<std::string> referenceCurves;
  // Those that a repository has, by the names of their nodes, in lower case.
  std::vector<std::string> referencedReferenceCurves, referencedProfiles;
};

struct TScreenInfo : TColorObjectInfo {
  TScreenInfo() { type = ColorObjectType::Screen; }

  std::string mnemonics;
};

enum class DownloadState : std::int32_t {
  NotDownloaded = 0,  // the library has no copy of this very object
  NewerInCloud = 1,
  Downloaded = 2
};

struct TColorObjectInfoWithLocalState {
  std::shared_ptr<TColorObjectInfo> info;
  DownloadState downloadState = DownloadState::NotDownloaded;
  bool hasLocalChanges = false;  // since the copy was uploaded or downloaded
};

// A stream of an object, as publishing answers it.
struct TContentStreamInfo {
  std::string name;
  int version = -1;
  std::int64_t creationDate = 0;
};

}  // namespace TQor::Cloud

// CurveType::None for objects that are no curves; a dot-gain curve for curves that a repository does not
// know.
TQOR_EXPORT TQor::CurveType TQor_CloudColorObjectTypeToCurveType(TQor::Cloud::ColorObjectType type);
TQOR_EXPORT TQor::Cloud::ColorObjectType TQor_CurveTypeToCloudColorObjectType(TQor::CurveType type);
