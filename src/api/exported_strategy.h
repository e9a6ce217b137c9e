#pragma once

#include <cxxabi.h>

#include <exception>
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
    ReportLack(kKind<TColTransf>, typeid(Body));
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

// The frame of those that change inks with an option of their own, one after the other. All of them follow: a
// host whose function throws hears no more, and the call fails in the end.
template <class Body>
int ForItems(const StrategyHandle& strategy, int (*progress)(void*, int, int), void* context, Body&& body) {
  return Exported(strategy, -1, [&](TColTransf& s) {
    std::exception_ptr thrown;
    const auto tell = [&, host = ToProgress(progress, context)](int total, int done) {
      if (thrown) return;
      try {
        host(total, done);
      } catch (const abi::__forced_unwind&) {
        throw;
      } catch (...) {
        thrown = std::current_exception();
      }
    };
    const int result = std::forward<Body>(body)(s, progress ? TColTransf::Progress(tell) : nullptr);
    if (thrown) std::rethrow_exception(thrown);
    return result;
  });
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
