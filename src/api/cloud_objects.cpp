#include "tqor/cloud_objects.h"

#include "platform/text/fold.h"
#include "platform/text/pairs.h"

using TQor::CurveType;
using TQor::Cloud::ColorObjectType;

namespace TQor::Cloud {

bool TColorObjectTypeNameAndUBA::operator==(const TColorObjectTypeNameAndUBA& other) const {
  return type == other.type && EqualsCi(name, other.name) && accountInfo == other.accountInfo;
}

bool TColorObjectTypeNameAndUBA::operator<(const TColorObjectTypeNameAndUBA& other) const {
  if (type != other.type) return type < other.type;
  const int names = strcmp_ci(name, other.name);
  return names != 0 ? names < 0 : accountInfo < other.accountInfo;
}

}  // namespace TQor::Cloud

namespace {

constexpr std::pair<ColorObjectType, CurveType> kCurves[] = {
    {ColorObjectType::DotGainCurve, CurveType::DotGain},
    {ColorObjectType::ReferenceCurve, CurveType::Reference},
    {ColorObjectType::CurveStrategy, CurveType::Strategy},
    {ColorObjectType::CalvoraCurveSet, CurveType::CalibrationSet}};

}  // namespace

CurveType TQor_CloudColorObjectTypeToCurveType(ColorObjectType type) {
  return SecondOf(kCurves, type, CurveType::None);
}

ColorObjectType TQor_CurveTypeToCloudColorObjectType(CurveType type) {
  return FirstOf(kCurves, type, ColorObjectType::DotGainCurve);
}
