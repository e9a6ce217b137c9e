#pragma once

#include <gtest/gtest.h>
#include <hwy/targets.h>

// Runs a check once on every instruction set of this machine.
template <class Check>
void OnEveryTarget(Check check) {
  const auto choose = [](std::int64_t targets) {
    hwy::SetSupportedTargetsForTest(targets);
    hwy::GetChosenTarget().Update(hwy::SupportedTargets());
  };
  for (const std::int64_t target : hwy::SupportedAndGeneratedTargets()) {
    SCOPED_TRACE(hwy::TargetName(target));
    choose(target);
    check();
  }
  choose(0);
}
