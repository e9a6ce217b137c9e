#pragma once

#include <cstddef>
#include <memory>
#include <string_view>
#include <utility>

#include "api/exported.h"
#include "platform/text/words.h"
#include "strategy/tcoltransf.h"
#include "strategy/tcoltransf_fac.h"

// What the functions that hosts call have in common.

using StrategyHandle = std::shared_ptr<TColTransf>;

// The frame of those that ask, change or prepare: one thread does so at a time. Who converts takes the next.
template <class Result, class Body>
Result Exported(const StrategyHandle& strategy, Result otherwise, Body&& body) {
  if (!strategy) return otherwise;
  return Guarded(std::move(otherwise), [&]() -> Result {
    const auto lock = strategy->Lock();
    return std::forward<Body>(body)(*strategy);
  });
}

template <class Body>
int Running(const StrategyHandle& strategy, Body&& body) {
  return strategy ? Guarded(-1, [&] { return std::forward<Body>(body)(*strategy); }) : -1;
}

// The frame of those without an answer.
template <class Body>
void Do(const StrategyHandle& strategy, Body&& body) {
  Exported(strategy, 0, [&](TColTransf& s) {
    std::forward<Body>(body)(s);
    return 0;
  });
}

// Into a buffer of a host, unless it is null.
inline void WriteName(char* buffer, std::string_view name) {
  constexpr std::size_t kBufferSize = 256;
  if (buffer) strncpy_w0(buffer, kBufferSize, name);
}

// What hosts look for; null names match everything.
inline TColTransfFac::Criteria MakeCriteria(int inks, bool countsMcInks, const char* source,
                                            const char* destination, int engineVersion,
                                            TQor::ColTransfType type, TQor::InkSet inkSet) {
  return {inks, countsMcInks, std::string(View(source)), std::string(View(destination)), engineVersion,
          type, inkSet};
}

inline TColTransf::Progress ToProgress(int (*progress)(void* context, int total, int done), void* context) {
  if (!progress) return {};
  return [=](int total, int done) { progress(context, total, done); };
}
