#include "tqor/cloud_objects.h"

#include "curve/tcurvefactory.h"

TQor::CurveType TQor_CloudColorObjectTypeToCurveType(TQor::Cloud::ColorObjectType type) {
  return CloudColorObjectTypeToCurveType(type);
}

TQor::Cloud::ColorObjectType TQor_CurveTypeToCloudColorObjectType(TQor::CurveType type) {
  return CurveTypeToCloudColorObjectType(type);
}
