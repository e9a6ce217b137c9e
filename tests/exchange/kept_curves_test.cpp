/*
 * Builds two rows for the KeptThings suite, a dot gain curve and a curve strategy that prints
 * through it. The chain runs from a desired curve over the press curve that refers to it to the
 * node of the strategy. Curve calls report by exception, so StatusOf turns a CurveException into
 * the status that the rows hand to the suite. A curve prints no page here; its compensation table,
 * turned into bytes, stands for the printed job.
 */
#include <array>
#include <cmath>

#include "exchange/kept_things.h"
#include "tqor/curve.h"
#include "tqor/curves.h"

// Curves, and strategies of curves.

namespace {

using Library = KeptThing::Library;
using TQor::CurveType;
using TQor::Cloud::ColorObjectType;

constexpr const char *kPress = "House press.dgc", *kDesired = "House norm.dgc", *kStrategy = "House.icpro";

// 0, or -1 for a refusal.
int StatusOf(const std::function<void()>& call) {
  // Other exceptions pass through to the test, and the calls after the one that throws are
  // skipped.
  try {
    call();
    return 0;
  } catch (const TQor::CurveException&) {
    return -1;
  }
}

int StoreDesired(const Library& library) {
  return StatusOf([&] {
    TQor_CurveDGCNew(library, "draft.dgc");
    TQor_CurveDGCAddMeasuredValue(library, "draft.dgc", CurveType::DotGain, 50, 64, 0);
    TQor_CurveSaveDGCAsDesiredCurve(library, "draft.dgc", kDesired);
  });
}

int StorePress(const Library& library) {
  return StatusOf([&] {
    TQor_CurveDGCNew(library, kPress);
    TQor_CurveDGCAddMeasuredValue(library, kPress, CurveType::DotGain, 50, 75, 0);
    // The desired curve is only named here, so StoreDesired has its turn first, as the storeNeeds
    // of the press row.
    TQor_CurveDGCSetDesiredCurve(library, kPress, kDesired);
    TQor_CurveResourceSaveAs(library, kPress, CurveType::DotGain, "");
  });
}

int StoreStrategy(const Library& library) {
  return StatusOf([&] {
    std::array<char, TQor::kCurveNodeTextSize> node;
    TQor_CurveStrategyNew(library, kStrategy);
    TQor_CurveStrategySetDGCNode(library, kStrategy, "0", "process", "Cyan", kPress, node.data());
    TQor_CurveResourceSaveAs(library, kStrategy, CurveType::Strategy, "");
  });
}

KeptThing::Bytes PrintThrough(const Library& library, const char* curve, CurveType type) {
  std::array<double, 256> table;
  const int status = StatusOf([&] {
    TQor_CurveGetCompensationTable(library, curve, type, table.size(), table.data(), "process", "Cyan", "", 0,
                                   0, TQor::CurveGraphicDataType::LineArt);
  });
  KeptThing::Bytes printed;
  // A fraction of 0.5 becomes 128, as 127.5 rounds away from zero. After a refusal no byte is
  // added, and the suite reads the empty result as no job.
  for (const double fraction : table)
    if (status == 0) printed.push_back(static_cast<std::uint8_t>(std::lround(255 * fraction)));
  return printed;
}

KeptThing::Change Remove(const char* curve, CurveType type) {
  return {.what = curve,
          .make = [=](const Library& l) { return StatusOf([&] { TQor_RemoveCurve(l, curve, type); }); },
          .mayStop = true};
}

std::vector<KeptThing> MakeRows() {
  std::vector<KeptThing> rows;
  // The reference is good only until the next call, which may move the rows to larger storage; so
  // the press row is finished before the strategy is added.
  const auto add = [&](const char* kind, const char* curve, CurveType type) -> KeptThing& {
    KeptThing& row = rows.emplace_back();
    row.kind = kind;
    row.names = {kPress, kDesired, curve};
    row.changes = {Remove(kDesired, CurveType::Reference)};
    row.print = [=](const Library& library) { return PrintThrough(library, curve, type); };
    row.exportTo = [=](const Library& library, const std::string& archive) {
      return StatusOf([&] { TQor_CurveResourceExport(library, curve, archive.c_str(), {}); });
    };
    row.importFrom = [](const Library& library, const std::string& archive) {
      return StatusOf([&] { TQor_CurveResourceImport(library, archive, nullptr, nullptr); });
    };
    row.shared = {{kDesired, ColorObjectType::ReferenceCurve}, {kPress, ColorObjectType::DotGainCurve}};
    return row;
  };
  KeptThing& press = add("DotGainCurve", kPress, CurveType::DotGain);
  press.storeNeeds = StoreDesired;
  press.store = StorePress;
  KeptThing& strategy = add("CurveStrategy", kStrategy, CurveType::Strategy);
  strategy.storeNeeds = [](const Library& library) { return StoreDesired(library) | StorePress(library); };
  strategy.store = StoreStrategy;
  strategy.changes.push_back(Remove(kPress, CurveType::DotGain));
  // Goes behind the two curves, as the suite publishes in this order and fetches the last.
  strategy.shared.emplace_back(kStrategy, ColorObjectType::CurveStrategy);
  return rows;
}

}  // namespace

INSTANTIATE_TEST_SUITE_P(Curves, KeptThings, testing::ValuesIn(MakeRows()), KeptThing::NameOf);
