/*
 * Gives tests of strategy items a fixture with its own library, and functions that read items back
 * or print through them. Ink values count down from 1 for no ink, and Percents turns them into
 * amounts for comparison.
 */
#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "ink/book/tinkbookjson.h"
#include "strategy/strategies.h"

using Values = std::vector<double>;

inline const TQor::InkInfo kBrick("pms1000c", "Brick"), kSand("pms1000c", "Sand"), kMoss("goec", "Moss"),
    kPlum("goec", "Plum"), kBlue("ClassicColors", "Blue"), kCyan("process", "Cyan"),
    kOrange("ClassicColors", "Orange"), kGreen("ClassicColors", "Green"), kViolet("ClassicColors", "Violet");

struct StrategyItems : testing::Test {
  StrategyLibrary library;

  std::shared_ptr<TColTransf> New(TQor::ColTransfType type, std::string_view destination = kUncoated) const {
    return library.New(kCoated, destination, type);
  }
  // What Brick prints, from a light tint to the solid.
  std::vector<std::vector<std::uint8_t>> PrintTints(TColTransf& strategy) const {
    // Without a job the test goes on: each tint then yields an empty vector and a failed
    // expectation, not a crash.
    const auto job = strategy.PrepareJob({.inks = {library.Ink("pms1000c", "Brick")}, .makesTables = false});
    EXPECT_TRUE(job) << strategy.GetError().text;
    std::vector<std::vector<std::uint8_t>> tints;
    for (const std::uint8_t tint : {64, 128, 192, 255}) {
      auto& printed = tints.emplace_back(job ? job->GetOutputSpace().GetNrChannels() : 0);
      EXPECT_EQ(job ? job->ConvertAligned(&tint, printed.data(), 1) : -1, 0);
    }
    return tints;
  }
  // A table of the book with one ink.
  void AddTable(const TQor::InkInfo& ink, TQor::InkSet inkSet, std::string_view name,
                const Values& values) const {
    // Opened for editing, since values are set in it. The cast relies on the book being one stored
    // as JSON.
    const auto book = std::static_pointer_cast<TInkBookJson>(
        library.Get()->GetInkDatabase()->GetBook(ink.GetBookName(), TInkDatabase::OpenBook::toEdit));
    ASSERT_TRUE(
        book->SetConversionTableValues(inkSet, name, "Table " + std::string(name), ink.GetInkName(), values));
  }
};

inline TQor::ColTransfInkOption OptionOf(const TColTransf& strategy, int index = 0) {
  return strategy.GetAdvItem(index)->option;
}

inline Values ValuesOf(TColTransf& strategy, int index = 0) {
  // An item without values gives an empty list, which a comparison then shows.
  return strategy.AdvItemGetValues(*strategy.GetAdvItem(index)).value_or(Values());
}

inline Values Percents(Values inkValues) {
  // A value of 0.25 becomes 75 %, and 1 becomes 0 %. The parameter is a copy, so the caller's
  // values stay.
  for (double& value : inkValues) value = 100 - 100 * value;
  return inkValues;
}

// As the strategy converts the ink by its colour.
inline Values Converted(TColTransf& strategy, const InkHandle& ink,
                        TColTransf::Stabilize stabilize = TColTransf::Stabilize::no) {
  return Percents(strategy.GenerateColorimetricConversion(ink, {}, stabilize)->values);
}

inline std::string Inks(const TColTransf& strategy) {
  // Each name is followed by a space, the last one too: two items give "Brick Sand ".
  std::string names;
  for (const AdvOptItem& item : strategy.GetSettings().items) names += item.ink.GetInkName() + " ";
  return names;
}
