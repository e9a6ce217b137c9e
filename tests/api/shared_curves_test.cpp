/*
 * Calls the exported functions on shared curves twice over: first for their failures, then on a
 * curve that refers to another one. The first test runs a table of calls with an empty library and
 * with one that lacks the curve. The second builds a small library on disk and follows the version
 * info of a curve from its creation to its removal, so its calls depend on their order.
 */
#include "tqor/shared_curves.h"

#include <gmock/gmock.h>

#include "api/curve_calls.h"
#include "curve/curve_tree.h"
#include "tqor/curves.h"

using testing::ElementsAre;
using testing::Pair;
using enum TQor::CurveType;

namespace {

// Goes into the call for the creator's e-mail as the place for the answer. It starts with a value
// of its own so that the first test can see whether a failing call has written to it.
std::string text = "7";

// Every function.
#define CURVE "gone.dgc", DotGain
// The text in an entry is what FailureOf must give for a curve that is not there. The message for
// an empty library is the same for each entry, so it stands in the test instead.
const Call kCalls[] = {CALL(TQor_CurveIsCloudCache, "", CURVE),
                       CALL(TQor_CurveIsCloudCacheObjectEditedLocally, "", CURVE),
                       CALL(TQor_CurveGetHasCloudEditRights, "", CURVE),
                       CALL(TQor_CurveIsUsedToBeCloud, "", CURVE, true),
                       CALL(TQor_CurveGetCloudCreatorEmail, "-50 Curve not found", CURVE, text),
                       CALL(TQor_CurveUpdateCloudMetadata, "", CURVE),
                       CALL(TQor_RemoveCurveCloudMetaData, "-50 Curve not found", CURVE),
                       CALL(TQor_CurveGetReferencedResourcesList, "-50 Curve not found", CURVE),
                       CALL(TQor_CurveCreateObjectsVersionInfo, "", CURVE),
                       CALL(TQor_CurveHasObjectsVersionInfo, "", CURVE),
                       CALL(TQor_RemoveCurveVersionInfo, "-50 No curve found", CURVE),
                       CALL(TQor_CurveHasIntegrityIssues, "", CURVE, true),
                       CALL(TQor_CurveGetReferencedObjectsWithChanges, "-50 Curve not found", CURVE),
                       CALL(TQor_CurveGetCloudReferencedObjectsWithLocalChanges, "", CURVE),
                       CALL(TQor_CurveGetNonCloudReferencedObjects, "", CURVE, true),
                       CALL(TQor_CurveGetUsedToBeCloudReferencedObjects, "", CURVE),
                       CALL(TQor_CurveGetChangedUsedToBeCloudReferencedObjects, "", CURVE)};
#undef CURVE

}  // namespace

TEST(SharedCurveExports, ThrowForAnEmptyLibraryAndAnUnknownCurve) {
  const CurveTree tree;
  for (const auto& [name, run, failure] : kCalls) {
    EXPECT_EQ(FailureOf([&] { run({}); }), "-13 No library handle") << name;
    EXPECT_EQ(FailureOf([&] { run(tree.opened); }), failure) << name;
  }
  EXPECT_EQ(text, "7");
}

TEST(SharedCurveExports, RecordWhatACurveDependsOn) {
  const CurveTree tree;
  const Library& library = tree.opened;
  const std::string name = "Press.dgc";
  tree.Write(name, kGain);
  // The wanted curve lies under refdgc, but the reference to it and the list of resources name it
  // without that folder.
  tree.Write("refdgc/Wanted.dgc", kIdentity);
  TQor_CurveDGCSetDesiredCurve(library, name, "Wanted.dgc");
  EXPECT_THAT(TQor_CurveGetReferencedResourcesList(library, name, DotGain),
              ElementsAre(Pair("Wanted.dgc", TQor::ReferencedObjectType::ReferenceCurve)));

  EXPECT_FALSE(TQor_CurveHasObjectsVersionInfo(library, name, DotGain));
  EXPECT_TRUE(TQor_CurveCreateObjectsVersionInfo(library, name, DotGain));
  EXPECT_TRUE(TQor_CurveHasObjectsVersionInfo(library, name, DotGain));
  // Compares the name alone, so the other fields of the entry may hold anything.
  const auto isWanted = testing::Field(&TQor::ReferencedObjectInfo::qorName, "Wanted.dgc");
  EXPECT_THAT(TQor_CurveGetNonCloudReferencedObjects(library, name, DotGain, false), ElementsAre(isWanted));
  // No repository has either of them.
  EXPECT_EQ(TQor_CurveGetReferencedObjectsWithChanges(library, name, DotGain).size(), 2U);
  EXPECT_EQ(TQor_RemoveCurveVersionInfo(library, name, DotGain), 0);
  EXPECT_FALSE(TQor_CurveHasObjectsVersionInfo(library, name, DotGain));
}
