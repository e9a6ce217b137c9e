#pragma once

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "api/exported_store.h"
#include "strategy/tcoltransf.h"
#include "strategy/tcoltransf_fac.h"

// What the functions about strategies have in common.

using StrategyHandle = std::shared_ptr<TColTransf>;

inline constexpr InStore<&TLibrary::GetColTransfFac> WithStrategies;

// The frame of those that ask, change or prepare: one thread does so at a time. Who converts takes the next.
template <class Result, class Body>
Result Exported(const StrategyHandle& strategy, Result otherwise, Body&& body) {
  if (!strategy) {
    ReportMissing(kKind<TColTransf>, typeid(Body));
    return otherwise;
  }
  return Guarded(std::move(otherwise), [&]() -> Result {
    const auto lock = strategy->Lock();
    return std::forward<Body>(body)(*strategy);
  });
}

// The frame of those that convert.
template <class Body>
int Running(const StrategyHandle& strategy, Body&& body) {
  return Exported<TColTransf>(strategy, -1, std::forward<Body>(body));
}

// How many entries a list of its settings has.
template <class T>
int CountOf(const StrategyHandle& strategy, std::vector<T> StrategySettings::*list) {
  return Exported(strategy, 0,
                  [&](const TColTransf& s) { return static_cast<int>((s.GetSettings().*list).size()); });
}

// What hosts look for; null names match everything.
inline TColTransfFac::Criteria MakeCriteria(int inks, bool countsMcInks, const char* source,
                                            const char* destination, int engineVersion,
                                            TQor::ColTransfType type, TQor::InkSet inkSet) {
  return {inks, countsMcInks, std::string(View(source)), std::string(View(destination)), engineVersion,
          type, inkSet};
}
