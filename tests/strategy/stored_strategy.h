/*
 * Builds a strategy on a press, an ink book and a curve that it first creates in its own copy of
 * the sample library, then saves it under a fixed name. The parts have to exist before the
 * strategy refers to them. Share works on the record that saving left behind.
 */
#pragma once

#include <gtest/gtest.h>

#include <sstream>

#include "cloud/cloud_metadata.h"
#include "cloud/cloud_state.h"
#include "curve/tcurvefactory.h"
#include "exchange/version_record.h"
#include "strategy/strategies.h"
#include "strategy/strategy_record.h"
#include "strategy/tcoltransf_fac.h"

inline constexpr const char *kName = "Day", *kPress = "House press", *kSpots = "House colours",
                            *kCurve = "House gain.dgc";

// A stored strategy that depends on a press, a spot ink and a curve of this library alone.
struct StoredStrategy : StrategyLibrary {
  StoredStrategy() {
    EXPECT_EQ(Get()->GetProcFac()->ProcCopy("crom_offs", kPress, false), 0);
    const auto inks = Get()->GetInkDatabase();
    EXPECT_TRUE(inks->CreateBook(kSpots, {1, 2, 2}, TQor::InkBookType::Local));
    EXPECT_TRUE(inks->AddInk(kSpots, {}, *Ink("goec", "Brick"), "Brick"));
    EXPECT_TRUE(inks->SaveBook(kSpots));
    std::istringstream gain(R"({"type":"dgc","pairs":[[50,65]]})");
    EXPECT_TRUE(Get()->GetCurveFactory()->WriteCurveFromStream(kCurve, TQor::CurveType::DotGain, gain));
    strategy = New(kCoated, kPress);
    strategy->SetName(kName);
    strategy->AdvItemAdd(-1, {.ink = {kSpots, "Brick"}}, TQor::ColTransfInkOption::Default);
    strategy->SetDefaultDGC("House gain");
    EXPECT_EQ(Save(), 0);
  }
  // Replaces what is stored under the name, so tests can change the strategy and save it again.
  int Save() const { return Strategies().SaveColTransf(strategy, {}, TColTransfFac::Existing::replace); }
  TColTransfFac& Strategies() const { return *Get()->GetColTransfFac(); }
  // As if it had been published.
  void Share() const {
    auto record = FindRecord(Get(), kName);
    // The state is taken over after the properties are updated, and the file is written last so
    // that it holds both.
    record->UpdateProperties();
    record->SetCloudStateFromLocalState();
    EXPECT_TRUE(record->WriteFile());
    TQor::TCloudColorObjectMetaData copy;
    copy.nodeId = "node";
    TQor::CloudState& state = GetCloudState(*Get(), kName);
    EXPECT_TRUE(state.SetRecord(std::make_shared<TQor::TCloudColorObjectMetaData>(copy)));
    state.SetEditRights(true);
  }

  std::shared_ptr<TColTransf> strategy;
};
