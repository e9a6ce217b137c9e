/*
 * Builds a complete strategy with two presses and an ink book at one site, and prints with it so
 * that sites can be compared byte by byte. The fixture creates everything at here only; there gets
 * it by downloading. Presses and book must be published before the strategy that refers to them,
 * which is the order that Publish keeps.
 */
#pragma once

#include <gtest/gtest.h>

#include <span>

#include "exchange/site.h"
#include "ink/database/tinkdatabase.h"
#include "strategy/tcoltransf_fac.h"

// A strategy between two presses, with spot inks of a book of its site.

inline constexpr const char *kName = "Day", *kSource = "Press of the house", *kDestination = "Other press",
                            *kSpots = "House colours";
inline constexpr const char* kSpotInks[] = {"Brick", "Moss"};

inline TColTransfFac& StrategiesOf(const Site& site) { return *site.Library().GetColTransfFac(); }

// A job with all inks of the source and two spot inks.
inline std::vector<std::uint8_t> Print(const Site& site, const char* name = kName,
                                       std::span<const char* const> spotInks = kSpotInks) {
  const auto strategy = StrategiesOf(site).GetColTransf(name);
  // An empty result for a missing strategy cannot equal a real print, so comparisons fail without
  // a null access.
  if (!strategy) return {};
  ConversionRequest request;
  request.inks = strategy->LoadSrcProc()->GetInks();
  // Spot inks follow the source inks within a pixel. With four source inks and two spots a pixel
  // has 6 bytes and the job 3000.
  for (const char* ink : spotInks)
    request.inks.push_back(site.Library().GetInkDatabase()->NewInkByName(kSpots, ink));
  request.inStep = std::ssize(request.inks);
  request.outStep = 0;
  EXPECT_EQ(strategy->InitConvert(request), 0) << strategy->GetError().text;
  constexpr int kPixels = 500;
  std::vector<std::uint8_t> in(kPixels * request.inks.size());
  for (std::size_t i = 0; i < in.size(); ++i) in[i] = static_cast<std::uint8_t>(i * i % 251);
  std::vector<std::uint8_t> out(kPixels * strategy->GetNumberOfOutputInks());
  EXPECT_EQ(strategy->ConvertAligned(in.data(), out.data(), kPixels), 0);
  strategy->EndConvert();
  return out;
}

// Lets the repository win wherever a site has something else under the same name.
inline TQor::Cloud::TDownloadOptions Replacing() {
  TQor::Cloud::TDownloadOptions options;
  options.defaultConflictResolution = TQor::ReferencedObjectConflictResolution::UseCloud;
  return options;
}

class SharedStrategies : public TwoSites {
 protected:
  SharedStrategies() {
    EXPECT_EQ(here.Profiles().ProcCopy("Sample press", kSource, false), 0);
    EXPECT_EQ(here.Profiles().ProcCopy("crom_offs", kDestination, false), 0);
    const auto inks = here.Library().GetInkDatabase();
    EXPECT_TRUE(inks->CreateBook(kSpots, {1, 3, 3}, TQor::InkBookType::Local));
    // Copies the whole book although the strategy names only two of its inks, so tests can tell
    // whether a download brings the book or just the inks needed.
    for (const InkHandle& ink : inks->GetInks("goec"))
      EXPECT_TRUE(inks->AddInk(kSpots, {}, *ink, ink->GetName()));
    EXPECT_TRUE(inks->SaveBook(kSpots));

    const auto strategy =
        TColTransf::New(here.Library().GetSharedPtr(), TQor::ColTransfType::Classic,
                        {.product = "dorvu", .source = kSource, .destination = kDestination});
    strategy->SetName(kName);
    for (const char* ink : kSpotInks)
      strategy->AdvItemAdd(-1, {.ink = {kSpots, ink}}, TQor::ColTransfInkOption::Default);
    EXPECT_EQ(StrategiesOf(here).SaveColTransf(strategy, {}, TColTransfFac::Existing::keep), 0);
  }

  // Has to come before the strategy, whose publication is otherwise refused with
  // NonCloudReferencedObjects.
  void PublishParts() {
    for (const char* name : {kSource, kDestination})
      EXPECT_EQ(here.Publish({name, TQor::Cloud::ColorObjectType::Profile, cloud.north}).first,
                TQor::Cloud::PublishResult::Success);
    EXPECT_EQ(here.Publish({kSpots, TQor::Cloud::ColorObjectType::InkBook, cloud.north}).first,
              TQor::Cloud::PublishResult::Success);
  }
  // A failed assertion ends only this function; the calling test runs on.
  void Publish() {
    PublishParts();
    const auto [result, message] = here.Publish(key);
    ASSERT_EQ(result, TQor::Cloud::PublishResult::Success) << message;
  }

  const Site::Key key{kName, TQor::Cloud::ColorObjectType::Strategy, cloud.north};
};
