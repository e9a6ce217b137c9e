#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "tqor/colour.h"
#include "tqor/stabilize.h"

struct RdbTopic;
class TopicText;

// What a strategy is to do so that its colours print alike from run to run. Any values will do.
struct TStabilizePar {
  struct Option {
    bool isOn = false;
    TQor::StabilizeOption kind = TQor::StabilizeOption::SingleInk;
    double deltaE = 2;      // for single inks
    double percentage = 0;  // for all inks

    bool operator==(const Option& other) const;
  };
  struct InkLimit {
    bool isOn = false;
    int count = 4;
    double deltaE = 0;

    bool operator==(const InkLimit& other) const;
  };
  // Where they may not print together, unless they always may.
  struct BlueBlack {
    bool isAllowed = true;
    double min = 0, max = 100;

    bool operator==(const BlueBlack& other) const;
  };
  // By the options, or by the lists of rules.
  enum class RulesMode { ClassicOrlend = 0, Generic = 1 };

  TStabilizePar() = default;
  // As a strategy of that kind begins.
  explicit TStabilizePar(TQor::ColTransfType type);

  TQor::DifferenceFunction difference = TQor::DifferenceFunction::CIE1976;
  double totalDeltaE = 2;
  InkLimit maxNrInks;
  Option forceSolid{.percentage = 100}, dropBlack, dropMin;
  BlueBlack blueBlack;
  RulesMode rulesMode = RulesMode::ClassicOrlend;
  std::vector<TQor::DropForceRule> dropForceRules;
  std::vector<TQor::AvoidCombinationRule> avoidCombinationRules;

  // What is switched off does not matter.
  bool operator==(const TStabilizePar&) const = default;
  // Whether a strategy of that kind need not store it.
  bool IsDefault(TQor::ColTransfType type) const;
  // The first build of the engine that reads it.
  int GetMinimumBuild(TQor::ColTransfType type) const;

  // The one for the ink, else the one for all inks; null without either.
  const TQor::DropForceRule* GetDropForceRule(TQor::InkSetInk ink) const;

  // A rule to add to these, or to its own ones when there are none.
  TQor::DropForceRule SuggestNewDropForceRule(TQor::InkSet inks,
                                              const std::vector<TQor::DropForceRule>& rules) const;
  // Nothing when there is a rule for every pair.
  std::optional<TQor::AvoidCombinationRule> SuggestNewAvoidCombinationRule(
      TQor::InkSet inks, const std::vector<TQor::AvoidCombinationRule>& rules) const;

  // As items of a topic of a strategy's file, with three decimals: tstabilizepar_rdb.cpp
  void WriteRdb(RdbTopic& topic) const;
  // What is missing is as a strategy of that kind begins.
  static TStabilizePar ReadRdb(const TopicText& text, std::string_view topic, TQor::ColTransfType type);
};

// False when two of them are for the same.
bool AreValid(const std::vector<TQor::DropForceRule>& rules);
bool AreValid(const std::vector<TQor::AvoidCombinationRule>& rules);
