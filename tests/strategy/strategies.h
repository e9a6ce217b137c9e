/*
 * Opens a private copy of the sample library and offers short ways to fetch inks and create
 * strategies in it. Tests can therefore write to the library without affecting each other.
 */
#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <string_view>

#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "process/tprocfac.h"
#include "strategy/tcoltransf.h"
#include "support/sample_library.h"

inline constexpr const char *kCoated = "ISOCoated_v2_eci.icc", *kUncoated = "Uncoated press.icc",
                            *kSevenInks = "Seven inks.icc", *kScreen = "srgb.icc";

// A copy of the sample library that a program has open.
struct StrategyLibrary {
  static std::shared_ptr<TQorLibrary> Open(const SampleCopy& copy) {
    return TQor_Init(copy.root.string(), "", nullptr, false, true);
  }

  // Must stay ahead of handle, which is opened from its folder. Members are destroyed in reverse
  // order, so handle is released before the copy.
  SampleCopy copy;
  std::shared_ptr<TQorLibrary> handle = Open(copy);

  std::shared_ptr<TLibrary> Get() const { return handle->Get(); }
  InkHandle Ink(std::string_view book, std::string_view ink) const {
    return Get()->GetInkDatabase()->NewInkByName(book, ink);
  }
  std::shared_ptr<TColTransf> New(std::string_view source = kCoated, std::string_view destination = kUncoated,
                                  TQor::ColTransfType type = TQor::ColTransfType::Classic) const {
    return TColTransf::New(
        Get(), type,
        {.product = "dorvu", .source = std::string(source), .destination = std::string(destination)});
  }
};
