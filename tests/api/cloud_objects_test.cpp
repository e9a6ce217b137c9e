/*
 * Checks the keys that tell cloud objects apart, the kind a curve set info has once it is made,
 * and the step from curve types to object types and back. The keys are compared both directly and
 * in a set, so equality and order have to agree about letter case.
 */
#include "tqor/cloud_objects.h"

#include <gtest/gtest.h>

#include <set>

#include "tqor/cloud_operations.h"

using namespace TQor;
using namespace TQor::Cloud;

TEST(CloudObjects, AreKeysInAnyLetterCase) {
  const auto key = [](const char* name, ColorObjectType type = ColorObjectType::Profile,
                      const char* account = "north") {
    return TColorObjectTypeNameAndUBA{name, type, {account, "repository"}};
  };
  EXPECT_EQ(key("Press"), key("PRESS"));
  // "B" and "b" are one key, whatever is beside them.
  const std::set keys{key("b"),
                      key("a"),
                      key("B"),
                      key("C"),
                      key("b", ColorObjectType::InkBook),
                      key("b", ColorObjectType::Profile, "south")};
  EXPECT_EQ(keys.size(), 5u);
  // The ink book "b" stands before the profile "a", so the type is weighed before the name.
  EXPECT_EQ(keys.begin()->type, ColorObjectType::InkBook);
  EXPECT_TRUE(keys.contains(key("A")));
}

TEST(CloudObjects, KnowTheirKindFromTheStart) {
  // Held by its base, the info must still tell the kind that was made.
  const std::shared_ptr<TColorObjectInfo> info = std::make_shared<TCalvoraCurveSetInfo>();
  EXPECT_EQ(info->type, ColorObjectType::CalvoraCurveSet);
  const TDownloadOptions options;
  EXPECT_FALSE(options.decideConflictResolutions);
  EXPECT_EQ(options.defaultConflictResolution, ReferencedObjectConflictResolution::KeepLocal);
}

TEST(CloudObjects, HaveKindsOfCurves) {
  const std::pair<CurveType, ColorObjectType> cases[] = {
      {CurveType::DotGain, ColorObjectType::DotGainCurve},
      {CurveType::Strategy, ColorObjectType::CurveStrategy},
      {CurveType::Reference, ColorObjectType::ReferenceCurve}};
  for (const auto& [curve, object] : cases) {
    EXPECT_EQ(TQor_CurveTypeToCloudColorObjectType(curve), object);
    EXPECT_EQ(TQor_CloudColorObjectTypeToCurveType(object), curve);
  }
  // What has no partner falls back: a combiner counts as a dot gain curve, an ink book as no curve
  // type.
  EXPECT_EQ(TQor_CurveTypeToCloudColorObjectType(CurveType::Combiner), ColorObjectType::DotGainCurve);
  EXPECT_EQ(TQor_CloudColorObjectTypeToCurveType(ColorObjectType::InkBook), CurveType::None);
}
