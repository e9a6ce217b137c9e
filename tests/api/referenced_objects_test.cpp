/*
 * Checks how objects that others refer to are described and sorted into kinds. The first test puts
 * descriptions into a set to show which fields make two of them the same. The rest turn
 * strategies, links, books, inks and curves into the kinds used for references, and in part back
 * again. What has no counterpart has to come out as None.
 */
#include "tqor/referenced_objects.h"

#include <gtest/gtest.h>

#include <set>

#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "process/tprocempty.h"
#include "support/sample_library.h"
#include "tqor/devicelink.h"
#include "tqor/process.h"

using namespace TQor;

TEST(ReferencedObjects, AreOneInASetWhateverTheirHashesAndDates) {
  using Key = ReferencedObjectExtraMetaDataKey;
  ReferencedObjectInfo ink;
  ink.type = ReferencedObjectType::Ink;
  ink.qorName = "Spot";
  ink.extraMetaData.emplace(Key::InkBookName, "Book");
  ReferencedObjectInfo changed = ink;
  changed.localHash = "hash";
  ReferencedObjectInfo withLab = ink;
  withLab.extraMetaData.emplace(Key::Lab, std::vector<double>(3));

  // ink and changed differ in the hash alone and fall together, while the added Lab counts as a
  // difference: two of three remain, and the one with just the book name sorts first.
  const std::set infos{withLab, ink, changed};
  EXPECT_EQ(infos.size(), 2u);
  EXPECT_EQ(infos.begin()->extraMetaData.size(), 1u);
}

TEST(ReferencedObjects, HaveCounterparts) {
  EXPECT_EQ(MapReferencedObjectSubTypeToColorStrategyType(ReferencedObjectSubType::ProofStrategy),
            ColTransfType::Proof);
  EXPECT_EQ(MapColorStrategyTypeToReferencedObjectSubType(ColTransfType::Classic),
            ReferencedObjectSubType::None);
  EXPECT_EQ(MapReferencedObjectSubTypeToProcLinkFileType(ReferencedObjectSubType::UnifiedLink),
            ProcLink::FileType::Unified);
  EXPECT_EQ(MapReferencedObjectSubTypeToInkBookType(ReferencedObjectSubType::Monitor), InkBookType::None);

  // No sample library is needed here, as the process is made from a header and not looked up.
  const auto library = std::make_shared<TLibrary>("", "");
  EXPECT_EQ(
      MapProfileToReferencedObjectSubType(std::make_shared<TProcEmpty>(library, MakeHeaderOfKind("PRINT"))),
      ReferencedObjectSubType::PressOrProofer);
  EXPECT_EQ(MapReferencedObjectSubTypeToProfileType(ReferencedObjectSubType::Monitor), "mon");
}

TEST(ReferencedObjects, AreToldByLinksBooksAndInks) {
  const auto handle = TQor_Init(SampleLibrary().string());
  const auto find = [&](const char* name) { return TQor_ProcDBNew(handle, name); };
  // Builds a link between two named processes and asks for its kind, which changes with the
  // destination: seven inks make it a multichannel link.
  const auto map = [&](const char* source, const char* destination) {
    return MapDeviceLinkToReferencedObjectSubType(
        TQor_ProcLinkNew(handle, "dorvu", find(source), find(destination), {}));
  };
  EXPECT_EQ(map("srgb.icc", "ISOCoated_v2_eci.icc"), ReferencedObjectSubType::TableLink);
  EXPECT_EQ(map("srgb.icc", "Seven inks.icc"), ReferencedObjectSubType::MultiChannelLink);

  const auto inks = handle->Get()->GetInkDatabase();
  EXPECT_EQ(MapInkBookToReferencedObjectSubType(inks->GetBook("process")),
            ReferencedObjectSubType::OwnInkBook);
  const std::array lab{50.0, 10.0, 10.0};
  // The same database makes the inks in three ways, by Lab, by a spectrum of 36 values and by
  // name; a null ink is answered with None.
  const std::pair<InkHandle, ReferencedObjectSubType> cases[] = {
      {inks->NewColorInk("lab", lab, 0), ReferencedObjectSubType::LabInk},
      {inks->NewColorInk("spec", std::vector(36, 0.5), 0), ReferencedObjectSubType::SolidInk},
      {inks->NewInkByName("process", "Cyan"), ReferencedObjectSubType::SolidTintsAndOverprintsInk},
      {nullptr, ReferencedObjectSubType::None}};
  for (const auto& [ink, subType] : cases) EXPECT_EQ(MapInkToReferencedObjectSubType(ink), subType);
}

TEST(ReferencedObjects, HaveKindsOfCurves) {
  const std::pair<CurveType, ReferencedObjectType> cases[] = {
      {CurveType::DotGain, ReferencedObjectType::DotGainCurve},
      {CurveType::Strategy, ReferencedObjectType::CurveStrategy},
      {CurveType::Reference, ReferencedObjectType::ReferenceCurve}};
  // These three pairs go both ways; Combiner, below, has no partner.
  for (const auto& [curve, referenced] : cases) {
    EXPECT_EQ(TQor_CurveTypeToReferencedObjectType(curve), referenced);
    EXPECT_EQ(TQor_ReferencedObjectTypeToCurveType(referenced), curve);
  }
  EXPECT_EQ(TQor_CurveTypeToReferencedObjectType(CurveType::Combiner), ReferencedObjectType::None);
  EXPECT_EQ(TQor_ReferencedObjectTypeToCurveType(ReferencedObjectType::None), CurveType::None);
}
