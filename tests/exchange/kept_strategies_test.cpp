#include "exchange/kept_things.h"
#include "tqor/curve.h"
#include "tqor/curves.h"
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
                     *kCurve = "House.dgc", *kStrategy = "Adverts";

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
  KeptThing::Bytes printed(pixels * TQor_ColTransfGetNumberOfOutputInks(strategy));
  const int status = TQor_ColTransfConvertAligned(strategy, page.data(), printed.data(), pixels);
  TQor_ColTransfEndConvert(strategy);
  return status == 0 ? printed : KeptThing::Bytes();
}

int StoreProcess(const Library& library, const char* from, const char* to) {
  return TQorDB_ProcGetNrs(library, to) > 0 ? 0 : TQorDB_ProcCopy(library, from, to, false);
}

int StoreCurve(const Library& library) {
  try {
    TQor_CurveResourceSaveAs(library, "gain15.dgc", TQor::CurveType::DotGain, kCurve);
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

KeptThing RowOfStrategies(const char* kind, ColTransfType type) {
  KeptThing row;
  row.kind = kind;
  row.names = {kStrategy, kProfile, kCurve};
  row.storeNeeds = [](const Library& library) {
    return StoreProcess(library, "Uncoated press.icc", kProfile) | StoreCurve(library);
  };
  row.store = [=](const Library& library) {
    const Strategy strategy = NewStrategy(library, kProfile, type);
    if (!strategy || TQor_ColTransfSetDefaultDGC(strategy, kCurve) != 0) return -1;
    return TQor_ColTransfSave(strategy, kStrategy, nullptr, true);
  };
  row.print = [](const Library& library) { return Print(library, TQor_ColTransfDBNew(library, kStrategy)); };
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
    return TQor_ColTransfImport(strategy, archive.c_str()) == 0 ? TQor_ColTransfSave(strategy, kStrategy)
                                                                : -1;
  };
  row.shared = {{kProfile, ColorObjectType::Profile},
                {kCurve, ColorObjectType::DotGainCurve},
                {kStrategy, ColorObjectType::Strategy}};
  return row;
}

KeptThing RowOfProcesses(const char* kind, const char* from, const char* name) {
  KeptThing row;
  row.kind = kind;
  row.names = {name};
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

INSTANTIATE_TEST_SUITE_P(Strategies, KeptThings,
                         testing::Values(RowOfStrategies("Classic", ColTransfType::Classic),
                                         RowOfStrategies("Digital", ColTransfType::Digital),
                                         RowOfStrategies("Proof", ColTransfType::Proof)),
                         KeptThing::NameOf);
INSTANTIATE_TEST_SUITE_P(Processes, KeptThings,
                         testing::Values(RowOfProcesses("Profile", "Uncoated press.icc", kProfile),
                                         RowOfProcesses("MeasuredPress", "Sample press", kPress)),
                         KeptThing::NameOf);
