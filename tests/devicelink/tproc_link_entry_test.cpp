/*
 * Checks that a link survives being turned into the text items of a library entry and back. The
 * fixture builds parameters from a request, writes them with GetLinkItems and reads them with
 * MakeLinkOfItems against the same library. One test runs many settings through this round trip;
 * the other feeds hand-written entries with few or older items and checks what the reader fills
 * in.
 */
#include "devicelink/tproc_link_entry.h"

#include <gtest/gtest.h>

#include "devicelink/black/tgcrblackgenerationveltrapreset.h"
#include "devicelink/black/tgcrblackgenerationveltrapresetfac.h"
#include "devicelink/black/tproc_link_gcr_par.h"
#include "devicelink/tproc_link_fac.h"
#include "library/tlibrary.h"
#include "process/tprocfac.h"
#include "support/sample_library.h"

using ProcLink::FileType;

namespace {

struct LinkEntries : testing::Test {
  // Both processes come from the sample library, so that reading the entry can find them again by
  // name.
  TProcLinkPar MakePar(const TQor::ProcLinkPar& request) const {
    const auto processes = library->GetProcFac();
    auto par = TProcLinkPar::Make("dorvu", processes->MakeProc("Seven inks.icc"),
                                  processes->MakeProc("Uncoated press.icc"), request);
    // The space and the slash need escaping in an entry, which makes the name part of the round
    // trip.
    par->name = "Press 1/2";
    return *par;
  }
  std::shared_ptr<TProcLink> ReadBack(const TProcLinkPar& par) const {
    // This is the escaped form of the name set in MakePar: ~20 stands for the space and ~2f for
    // the slash, so "Press~201~2f2" must read back as "Press 1/2".
    const RdbTopic topic{"Press~201~2f2", GetLinkItems(TProcLink(par))};
    return MakeLinkOfItems(*library, par.product, par.unified ? FileType::Unified : FileType::Table, topic);
  }

  // The order of these members matters: the copy must exist before the library opens in it, and as
  // members die in reverse, the fixture lets go of the library before the copy.
  const SampleCopy sample;
  const std::shared_ptr<TQorLibrary> handle = TQor_Init(sample.root.string());
  const std::shared_ptr<TLibrary> library = handle->Get();
};

TEST_F(LinkEntries, KeepEverySetting) {
  using Classic = TProcLinkGCRParClassic;
  using InkSave = TProcLinkGCRParInkSave;
  // The requests below hold pointers to these two, so they have to live as long as the requests.
  const TObserver observer("10 degree");
  const TMeasGeom geometry("Ill 0, Obs 45");
  // Values such as 0.12345 and 1.0 / 3 show whether the text form keeps enough digits.
  const Classic::Values black{.strength = 0.12345,
                              .start = 0.9,
                              .maxK = 0.1,
                              .ucrSelection = 5000,
                              .keep = {0.1, 0.2, 0.3, 0.4},
                              .breaks = {1, 0, 1, 0},
                              .endCMY = {0.5, 0.25, 1.0 / 3}};
  const auto presets = library->GetBlackGenerationPresetFac();
  // The preset has to be stored before the requests are built, because one of them fetches it with
  // Find.
  ASSERT_EQ(presets->SavePreset(std::make_shared<TGcrBlackGenerationVeltraPreset>(library), "Shop 1",
                                TGcrBlackGenerationVeltraPresetFac::Existing::replace),
            0);
  const TQor::ProcLinkPar requests[] = {
      {},
      {.observer = &observer, .geometry = &geometry},
      {.inNoInk = 255, .inSolid = 0, .outNoInk = 10, .outSolid = 200},
      {.intent = TQor::RenderingIntent::Absolute, .blackMap = TQor::BlackGeneration::Black},
      {.blackMap = TQor::BlackGeneration::SameAmount, .useB2A = false},
      {.blackMap = TQor::BlackGeneration::SamePure, .resolution = TQor::Resolution{5}},
      {.blackMap = TQor::BlackGeneration::OfProcess, .gamutMapping = TQor::GamutMapping::OfProcess},
      {.gcr = std::make_shared<Classic>("My black/2", black, GCRFlags{.singleColorBlack = true})},
      {.gcr =
           std::make_shared<InkSave>("", InkSave::Values{.mode = TQor::BlackGenMode{1}, .tac = 0.8}, true)},
      {.gcr = presets->Find("Shop 1")},
      {.gcr = TProcLinkGCRPar::NewDefault({.smoothBlack = true, .singleColorBlack = true})},
      {.inkMask = {true, false, true, true}, .refinement = "Shop 1.ref", .blackPointCompensation = true},
      {.cleanColors = std::make_shared<TCleanColorsSettings>(4), .maxCoverage = 300},
      {.unified = true, .unifiedMode = TQor::UnifiedMode::DeviceValues, .solids = {{0.1, 1}, {}, {0.3}}},
  };
  for (const auto& request : requests) {
    const TProcLinkPar par = MakePar(request);
    const auto read = ReadBack(par);
    ASSERT_TRUE(read);
    // On a failure the pointer difference prints the index of the request, 0 for the empty one.
    EXPECT_TRUE(read->GetProcLinkPar().DoesTheSameAs(par)) << &request - requests;
    EXPECT_EQ(read->GetName(), par.name);
  }

  // This flag is set on the finished parameters, not through a request, so it gets a round trip of
  // its own.
  TProcLinkPar ofHost = MakePar({});
  ofHost.isUserDefined = true;
  EXPECT_TRUE(ReadBack(ofHost)->GetProcLinkPar().isUserDefined);
}

TEST_F(LinkEntries, OfOlderProgramsHaveTheirDefaults) {
  // With nothing but the two processes given, the values checked below must come from the reader.
  // The ~2e in the source name is an escaped dot.
  const RdbTopic topic{"Old",
                       {{"src_process", "ISOCoated_v2_eci~2eicc"}, {"dst_process", "Uncoated press.icc"}}};
  const auto link = MakeLinkOfItems(*library, "dorvu", FileType::Table, topic);
  ASSERT_TRUE(link);
  const TProcLinkPar& par = link->GetProcLinkPar();
  EXPECT_EQ(par.source->GetName(), "ISOCoated_v2_eci.icc");
  EXPECT_EQ(par.illuminant, library->GetDefaultIlluminant());
  EXPECT_EQ(par.intent, TQor::RenderingIntent::Relative);
  EXPECT_EQ(par.blackMap, TQor::BlackGeneration::SameAmount);
  EXPECT_EQ(par.cmykPolicy, TQor::CmykPolicy::Always);
  EXPECT_EQ(par.resolution, TQor::Resolution{2});
  EXPECT_TRUE(par.useB2A && par.gcr->IsEmpty());

  // Without kmap and nobm black is separated; kmap alone gives Black, nobm alone SameAmount, and
  // nobm with singlecolorblack SamePure. For cmatch, both 1 and -1 mean Absolute, 2 Perceptual and
  // 0 Relative.
  struct {
    const char* items[4];  // kmap, nobm, singlecolorblack, cmatch
    TQor::BlackGeneration blackMap;
    TQor::RenderingIntent intent;
  } cases[] = {
      {{"0", "0", "0", "1"}, TQor::BlackGeneration::Separation, TQor::RenderingIntent::Absolute},
      {{"1", "0", "0", "-1"}, TQor::BlackGeneration::Black, TQor::RenderingIntent::Absolute},
      {{"0", "1", "0", "2"}, TQor::BlackGeneration::SameAmount, TQor::RenderingIntent::Perceptual},
      {{"0", "1", "1", "0"}, TQor::BlackGeneration::SamePure, TQor::RenderingIntent::Relative},
  };
  for (const auto& [items, blackMap, intent] : cases) {
    // A fresh copy for each case keeps the items of one case out of the next.
    RdbTopic old = topic;
    // The names must stand in the order of the items array, since i simply counts along with them.
    for (int i = 0; const char* const item : {"kmap", "nobm", "singlecolorblack", "cmatch"})
      old.Set(item, items[i++]);
    const auto read = MakeLinkOfItems(*library, "dorvu", FileType::Table, old);
    ASSERT_TRUE(read);
    EXPECT_EQ(read->GetProcLinkPar().blackMap, blackMap);
    EXPECT_EQ(read->GetProcLinkPar().intent, intent);
  }

  // A process that the library lacks must yield no link at all, rather than one without a
  // destination.
  RdbTopic lost = topic;
  lost.Set("dst_process", "Gone");
  EXPECT_FALSE(MakeLinkOfItems(*library, "dorvu", FileType::Table, lost));
}

}  // namespace
