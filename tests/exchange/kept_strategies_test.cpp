/*
 * Builds rows for two instantiations of KeptThings: strategies that need a profile and a curve, a
 * preset and a refinement, or a paper, and processes that are stored themselves. RowOfStrategies
 * gives the common row; the refined and the paper row start from it and replace what differs, but
 * keep its print, export and import. Printing goes through Print, which sets up a conversion for
 * the inks of kSource, converts one small page and ends it. Stored strategies are fetched by name
 * for each print, while a process prints through a new strategy that is not saved.
 */
#include "exchange/kept_things.h"
#include "tqor/black_presets.h"
#include "tqor/curve.h"
#include "tqor/curves.h"
#include "tqor/devicelink_refinement.h"
#include "tqor/inkdatabase.h"
#include "tqor/process.h"
#include "tqor/strategy.h"
#include "tqor/strategy_archives.h"
#include "tqor/strategy_inks.h"
#include "tqor/strategy_jobs.h"
#include "tqor/strategy_settings.h"
#include "tqor/tqor_db.h"

// Strategies, and the processes that they print with.

namespace {

using Library = KeptThing::Library;
using TQor::ColTransfType;
using TQor::Cloud::ColorObjectType;
using Strategy = std::shared_ptr<TColTransf>;

constexpr const char *kSource = "ISOCoated_v2_eci.icc", *kProfile = "House.icc", *kPress = "House press",
                     *kCurve = "House.dgc", *kBlack = "House black", *kRefinement = "House red",
                     *kBook = "House papers", *kPaper = "Kraft", *kStrategy = "Adverts";

Strategy NewStrategy(const Library& library, const char* press, ColTransfType type) {
  return TQor_ColTransfNew(library, type, "dorvu", kSource, press, {});
}

KeptThing::Bytes Print(const Library& library, const Strategy& strategy) {
  const auto source = strategy ? TQor_ProcDBNew(library, kSource) : nullptr;
  if (!source || TQor_ColTransfInitConvert(strategy, TQor_ProcGetInks(source), nullptr, 0, 0, 255, 0, 0, 255,
                                           1, 0, {}, {}, nullptr, nullptr, nullptr, true) != 0)
    return {};
  const KeptThing::Bytes page{0, 0, 0, 0, 255, 0, 0, 0, 200, 30, 10, 0, 90, 90, 90, 200};
  const int pixels = static_cast<int>(page.size() / 4);
  // The output inks are counted once the conversion is set up, as they need not be four: 4 pixels
  // on 5 inks would take 20 bytes.
  KeptThing::Bytes printed(pixels * TQor_ColTransfGetNumberOfOutputInks(strategy));
  const int status = TQor_ColTransfConvertAligned(strategy, page.data(), printed.data(), pixels);
  // Comes before the status is looked at, so a failed conversion is ended too.
  TQor_ColTransfEndConvert(strategy);
  return status == 0 ? printed : KeptThing::Bytes();
}

// A name in use counts as stored and keeps what it has, whatever from says. That lets storeNeeds
// run twice, but takeNames has an effect only where the name is still free.
int StoreProcess(const Library& library, const char* from, const char* to) {
  return TQorDB_ProcGetNrs(library, to) > 0 ? 0 : TQorDB_ProcCopy(library, from, to, false);
}

int StoreCurve(const Library& library, const char* from) {
  try {
    TQor_CurveResourceSaveAs(library, from, TQor::CurveType::DotGain, kCurve);
    return 0;
  } catch (const TQor::CurveException&) {
    return -1;
  }
}

int RemoveCurve(const Library& library) {
  try {
    TQor_RemoveCurve(library, kCurve, TQor::CurveType::DotGain);
    return 0;
  } catch (const TQor::CurveException&) {
    return -1;
  }
}

// mostBlack tells two presets of the one name apart: 60 where the strategy is stored, 90 where
// others took the name.
int StoreBlack(const Library& library, int mostBlack) {
  const auto preset = TQor_BlackGenerationPresetNew(library, TQor::BlackGenerationType::Preset, "", 300, 10,
                                                    mostBlack, 0, 0, false, false, false);
  return TQor_BlackGenerationVeltraPresetSave(preset, kBlack, nullptr, true, false);
}

// Fills 4 * 14 = 56 corrections with one number: 20 for the strategy's own refinement, 10 for the
// other one under the same name.
int StoreRefinement(const Library& library, int percent) {
  const std::vector<int> corrections(4 * 14, percent);
  const auto refinement = TQor_ProcLinkRefinementNew(library, TQor::InkSet::CMYK, corrections.data());
  return TQor_ProcLinkRefinementSave(library, refinement, kRefinement);
}

// ink is the entry taken from pms1000c; in the book it is called kPaper either way, so Sand and
// Petrol can meet under one name.
int StorePaper(const Library& library, const char* ink) {
  if (!TIDB_BookExists(library, kBook) && TIDB_CreateInkBook(library, kBook) != 0) return -1;
  return TIDB_AddInk(library, kBook, -1, 0, 0, TIDB_GetInk(library, "pms1000c", ink), kPaper, true) |
         TIDB_SaveBook(library, kBook);
}

KeptThing RowOfStrategies(const char* kind, ColTransfType type) {
  KeptThing row;
  row.kind = kind;
  row.names = {kStrategy, kProfile, kCurve};
  row.storeNeeds = [](const Library& library) {
    return StoreProcess(library, "Uncoated press.icc", kProfile) | StoreCurve(library, "gain15.dgc");
  };
  // Same names, other content: a strategy that arrived and simply looked up its names would print
  // with these.
  row.takeNames = [](const Library& library) {
    EXPECT_EQ(StoreProcess(library, kSource, kProfile) | StoreCurve(library, "identity.dgc"), 0);
  };
  row.store = [=](const Library& library) {
    const Strategy strategy = NewStrategy(library, kProfile, type);
    // The profile and the curve are given by name, so both are stored before; a refused curve ends
    // in -1 and nothing is saved.
    if (!strategy || TQor_ColTransfSetDefaultDGC(strategy, kCurve) != 0) return -1;
    return TQor_ColTransfSave(strategy, kStrategy, nullptr, true);
  };
  row.print = [](const Library& library) { return Print(library, TQor_ColTransfDBNew(library, kStrategy)); };
  // The plain removal has to be refused or make no difference; after the other two a job may fail,
  // but not print other bytes.
  row.changes = {{"the profile removed", [](const Library& l) { return TQorDB_ProcRem(l, kProfile); }},
                 {.what = "the profile removed all the same",
                  .make = [](const Library& l) { return TQorDB_ProcRem(l, kProfile, true); },
                  .mayStop = true},
                 {.what = "the curve removed", .make = RemoveCurve, .mayStop = true}};
  row.exportTo = [](const Library& library, const std::string& archive) {
    return TQor_ColTransfExport(TQor_ColTransfDBNew(library, kStrategy), archive.c_str());
  };
  row.importFrom = [=](const Library& library, const std::string& archive) {
    const Strategy strategy = TQor_ColTransfNew(library, type);
    // The import fills a new strategy, and the save gives it the name that print looks for.
    return TQor_ColTransfImport(strategy, archive.c_str()) == 0 ? TQor_ColTransfSave(strategy, kStrategy)
                                                                : -1;
  };
  row.shared = {{kProfile, ColorObjectType::Profile},
                {kCurve, ColorObjectType::DotGainCurve},
                {kStrategy, ColorObjectType::Strategy}};
  return row;
}

// With what no repository takes.
KeptThing RowOfRefinedStrategies() {
  KeptThing row = RowOfStrategies("Refined", ColTransfType::Classic);
  // From here on the names, needs and changes are those of the preset and the refinement. The
  // strategy prints on a profile of the sample library, which no change touches.
  row.names = {kStrategy, kBlack, kRefinement};
  row.storeNeeds = [](const Library& library) {
    return StoreBlack(library, 60) | StoreRefinement(library, 20);
  };
  row.takeNames = [](const Library& library) {
    EXPECT_EQ(StoreBlack(library, 90) | StoreRefinement(library, 10), 0);
  };
  row.store = [](const Library& library) {
    const Strategy strategy = NewStrategy(library, "Uncoated press.icc", ColTransfType::Classic);
    if (!strategy || TQor_ColTransfSetProcessGCRByName(strategy, kBlack) != 0 ||
        TQor_ColTransfSetProcLinkRefinementFile(strategy, kRefinement) != 0)
      return -1;
    return TQor_ColTransfSave(strategy, kStrategy, nullptr, true);
  };
  row.changes = {{"the preset removed",
                  [](const Library& l) { return TQor_BlackGenerationVeltraPresetRemove(l, kBlack); }},
                 {"the refinement removed",
                  [](const Library& l) { return TQor_ProcLinkRefinementRemove(l, kRefinement); }}};
  row.shared.clear();
  return row;
}

KeptThing RowOfStrategiesOnPaper() {
  KeptThing row = RowOfStrategies("OnPaper", ColTransfType::Proof);
  row.names = {kStrategy, kProfile, kBook, kPaper};
  row.storeNeeds = [](const Library& library) {
    return StoreProcess(library, "Uncoated press.icc", kProfile) | StorePaper(library, "Sand");
  };
  row.takeNames = [](const Library& library) { EXPECT_EQ(StorePaper(library, "Petrol"), 0); };
  row.store = [=](const Library& library) {
    const Strategy strategy = NewStrategy(library, kProfile, ColTransfType::Proof);
    if (!strategy || TQor_ColTransfSetOverruleSubstrateColor(strategy, kBook, kPaper) != 0) return -1;
    return TQor_ColTransfSave(strategy, kStrategy, nullptr, true);
  };
  row.changes = {{"the paper removed", [](const Library& l) { return TIDB_RemoveInk(l, kBook, kPaper); }},
                 {"the book removed", [](const Library& l) { return TIDB_RemoveBook(l, kBook); }},
                 {.what = "the book removed all the same",
                  .make = [](const Library& l) { return TIDB_RemoveBook(l, kBook, true); },
                  .mayStop = true}};
  // Takes the place of the curve, between the profile and the strategy, which must stay last to be
  // the one fetched.
  row.shared[1] = {kBook, ColorObjectType::InkBook};
  return row;
}

// A process needs nothing else here, so storeNeeds keeps its default and there are no changes to
// try.
KeptThing RowOfProcesses(const char* kind, const char* from, const char* name) {
  KeptThing row;
  row.kind = kind;
  row.names = {name};
  // Unlike StoreProcess this copies onto a name in use: storing again has to write, or it could
  // not fail on a full or read-only disk as the suite expects.
  row.store = [=](const Library& library) { return TQorDB_ProcCopy(library, from, name, true); };
  row.print = [=](const Library& library) {
    return Print(library, NewStrategy(library, name, ColTransfType::Classic));
  };
  row.exportTo = [=](const Library& library, const std::string& archive) {
    return TQor_ProcExport(TQor_ProcDBNew(library, name), archive.c_str());
  };
  row.importFrom = [=](const Library& library, const std::string& archive) {
    const auto process = TQor_ProcNewImport(library, archive.c_str(), 0, name);
    return process ? TQor_ProcSave(process, name, true) : -1;
  };
  row.shared = {{name, ColorObjectType::Profile}};
  return row;
}

}  // namespace

// gtest takes the test names from kind, so no two rows of one instantiation may share it.
INSTANTIATE_TEST_SUITE_P(Strategies, KeptThings,
                         testing::Values(RowOfStrategies("Classic", ColTransfType::Classic),
                                         RowOfStrategies("Digital", ColTransfType::Digital),
                                         RowOfStrategies("Proof", ColTransfType::Proof),
                                         RowOfRefinedStrategies(), RowOfStrategiesOnPaper()),
                         KeptThing::NameOf);
INSTANTIATE_TEST_SUITE_P(Processes, KeptThings,
                         testing::Values(RowOfProcesses("Profile", "Uncoated press.icc", kProfile),
                                         RowOfProcesses("MeasuredPress", "Sample press", kPress)),
                         KeptThing::NameOf);
