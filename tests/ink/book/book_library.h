#pragma once

#include <gtest/gtest.h>

#include <nlohmann/json.hpp>
#include <string>

#include "cloud/cloud_state.h"
#include "ink/book/tinkbookjson.h"
#include "ink/book/tinkbookjsonfactory.h"
#include "library/tlibrary.h"
#include "support/library_tree.h"

// A library with the books that a test makes. Each store of them stands for a program of its own.
class BookLibrary : public testing::Test {
 protected:
  using Json = nlohmann::json;
  using Books = std::shared_ptr<TInkBookJsonFactory>;

  Books Open() const { return TInkBookJsonFactory::Create(library); }

  // Known by its Lab.
  InkHandle Colour(double lightness, TInk::Description description = {}) const {
    return std::make_shared<TInk>(
        library, std::move(description),
        std::make_shared<TCOLOR>(library, "", "lab", std::vector<double>{lightness, 20, -30}));
  }
  // Its solid reflects that much of the light.
  InkHandle Measured(double solid) const {
    const auto flat = [](double value) {
      Spectrum spectrum;
      spectrum.fill(value);
      return spectrum;
    };
    return std::make_shared<TInk>(library, TInk::Description{.type = TInk::Type::Raster},
                                  TRealInk::Make({{0, flat(solid), flat(solid / 2), flat(0.01)},
                                                  {1, flat(0.9), flat(0.4), flat(0.01)}}));
  }
  static double SolidOf(const InkHandle& ink) { return ink->GetRealInk()->GetSolid()[0]; }

  // Stored, with "Red" and the measured "Blue" on its two places.
  std::shared_ptr<TInkBookJson> MakeSpots(const Books& books) const {
    const auto book = books->CreateBook("Spots", {1, 1, 2}, TQor::InkBookType::Local, "");
    EXPECT_TRUE(book->AddInk(*Colour(50, {.abbreviation = "R1"}), {0, 0, 0}, "Red"));
    EXPECT_TRUE(book->AddInk(*Measured(0.2), {0, 0, 1}, "Blue"));
    EXPECT_TRUE(book->Flush());
    return book;
  }
  // The same book, as if it came from a repository. With the rights to change it.
  std::shared_ptr<TInkBookJson> MakeSharedSpots() const {
    const Books writer = Open();
    Json description = MakeSpots(writer)->GetBookDocument();
    description["origin"] = 3;
    description["writeProtected"] = true;
    EXPECT_TRUE(writer->WriteBookDocument(description, 0));
    books = Open();
    const auto book = books->FindBook("Spots");
    book->GetCloudState().SetEditRights(true);
    return book;
  }

  // Another program finds in the files what this one has in memory.
  void ExpectStored(TInkBookJson& book) const {
    const Books other = Open();
    const auto stored = other->FindBook(book.GetBookName());
    ASSERT_TRUE(stored);
    EXPECT_EQ(stored->GetBookDocument(), book.GetBookDocument());
    bool failed = false;
    EXPECT_EQ(stored->GetContentHash(failed), book.GetContentHash(failed));
    EXPECT_FALSE(failed);
    ASSERT_EQ(stored->GetNumberOfInks(), book.GetNumberOfInks());
    for (const InkHandle& ink : book.GetInks()) {
      const InkHandle same = stored->GetInk(ink->GetName());
      ASSERT_TRUE(same) << ink->GetName();
      EXPECT_TRUE(same->IsSameInk(*ink)) << ink->GetName();
      EXPECT_EQ(stored->GetPositionOfInk(ink->GetName()), book.GetPositionOfInk(ink->GetName()));
    }
  }

  const LibraryTree tree;
  const std::shared_ptr<TQorLibrary> handle = tree.Open();
  const std::shared_ptr<TLibrary> library = handle->Get();
  mutable Books books = Open();
};
