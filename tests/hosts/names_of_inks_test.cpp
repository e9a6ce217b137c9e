/*
 * Checks that what a host sets for an ink in a strategy takes effect whichever name it uses for
 * the ink and its book. kSettings holds five ways to tell a strategy something, and both tests run
 * through them, comparing printed bytes with those of a strategy that was told nothing. The first
 * test uses a stored book with two names, in both storage formats; the second uses an ink that
 * carries a book name though the test creates no such book.
 */
#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "support/sample_library.h"
#include "tqor/ink_modification.h"
#include "tqor/inkdatabase.h"
#include "tqor/process.h"
#include "tqor/strategy.h"
#include "tqor/strategy_inks.h"
#include "tqor/strategy_items.h"
#include "tqor/strategy_jobs.h"
#include "tqor/strategy_settings.h"
#include "tqor/tqor_db.h"

// What a strategy is told of an ink holds, whichever of its names the host has told.

namespace {

using Library = std::shared_ptr<TQorLibrary>;
using Strategy = std::shared_ptr<TColTransf>;
using Inks = std::vector<std::shared_ptr<TInk>>;
using Pixels = std::vector<unsigned char>;

constexpr const char *kCoated = "ISOCoated_v2_eci.icc", *kUncoated = "Uncoated press.icc";
constexpr const char *kBook = "Brand", *kBookForPeople = "Brand colours";

// Without book and name the ink is just a colour, as a baseline or for adding to a book.
std::shared_ptr<TInk> MakeRed(const Library& library, const char* book = nullptr,
                              const char* name = nullptr) {
  const double lab[] = {50, 60, 20};
  return TIDB_GetColorInk(library, "lab", lab, 0, book, nullptr, name);
}

// Each of the three rows holds as many values as there are tints, here one, for the solid.
int Modify(const Strategy& strategy, const char* book, const char* ink) {
  const double solid = 100, by = -30, none = 0;
  const double* const rows[] = {&by, &none, &none};
  return TQor_ColTransfSetInkModification(strategy, TQor_InkModificationNew(book, ink, 1, &solid, rows, -1));
}

int PrintYellow(const Strategy& strategy, const char* book, const char* ink) {
  const double values[] = {1, 1, 0, 1};
  return TQor_ColTransfAdvItemAdd(strategy, -1, ink, book, TQor::ColTransfInkOption::CustomValues, 4, values);
}

const struct {
  const char* name;
  std::function<int(const Strategy&, const char* book, const char* ink)> tell;
} kSettings[] = {
    {"a curve",
     [](const Strategy& strategy, const char* book, const char* ink) {
       return TQor_ColTransfSetInkBasedDGC(strategy, book, ink, "gain15.dgc");
     }},
    {"a mapping",
     [](const Strategy& strategy, const char* book, const char* ink) {
       return TQor_ColTransfAddInkMapping(strategy, book, ink, "ClassicColors", "Green");
     }},
    {"a mapping of its book",
     [](const Strategy& strategy, const char* book, const char*) {
       return TQor_ColTransfAddInkBookMapping(strategy, book, "ClassicColors", "Red", "Green", "", "");
     }},
    {"a modification", Modify},
    {"an item", PrintYellow},
};

// A tint and the solid of the ink.
Pixels Print(const Strategy& strategy, const std::shared_ptr<TInk>& ink) {
  // One byte per pixel goes in and four come out. The 128 can show a curve that leaves the solid
  // as it is.
  const Pixels tints{128, 255};
  Pixels printed(tints.size() * 4);
  EXPECT_EQ(TQor_ColTransfInitConvert(strategy, {ink}), 0) << TQor_ColTransfGetError(strategy);
  EXPECT_EQ(TQor_ColTransfConvertAligned(strategy, tints.data(), printed.data(), 2), 0);
  EXPECT_EQ(TQor_ColTransfEndConvert(strategy), 0);
  return printed;
}

}  // namespace

TEST(StrategiesOfHosts, KnowInksByAnyOfTheirNames) {
  const SampleCopy sample;
  const Library library = TQor_Init(sample.root.string());
  for (const bool json : {true, false}) {
    SCOPED_TRACE(json ? "JSON" : "older files");
    ASSERT_EQ(TIDB_CreateInkBook(library, kBook, kBookForPeople, 1, 1, 1, TQor::InkBookType::Local, json), 0);
    ASSERT_EQ(TIDB_AddInk(library, kBook, -1, 0, 0, MakeRed(library), "Red"), 0);
    ASSERT_EQ(TIDB_SaveBook(library, kBook), 0);
    // The book's second name and small letters are enough to find the ink that was added as Red.
    const auto ink = TIDB_GetInk(library, kBookForPeople, "red");
    ASSERT_TRUE(ink);
    const auto make = [&] {
      return TQor_ColTransfNew(library, TQor::ColTransfType::Classic, "dorvu", kCoated, kUncoated, {});
    };
    const Pixels plain = Print(make(), ink);
    for (const auto& [name, tell] : kSettings) {
      SCOPED_TRACE(name);
      const Strategy asStored = make(), asPeopleKnowIt = make();
      ASSERT_EQ(tell(asStored, kBook, "Red"), 0);
      ASSERT_EQ(tell(asPeopleKnowIt, kBookForPeople, "RED"), 0);
      // Without this, the next line would also hold if both strategies ignored the setting.
      EXPECT_NE(Print(asStored, ink), plain);
      EXPECT_EQ(Print(asPeopleKnowIt, ink), Print(asStored, ink));

      // The book is in use, by any name.
      ASSERT_EQ(TQor_ColTransfSave(asPeopleKnowIt, "User"), 0);
      const std::vector<std::string> user{"User"};
      EXPECT_EQ(TQorDB_ColTransfListForReferencedInk(library, "Red", kBookForPeople), user);
      EXPECT_EQ(TQorDB_ColTransfListForInkBook(library, kBookForPeople), user);
      // The job was told the other name of the book, yet must keep the book from being removed
      // under this one.
      EXPECT_EQ(TIDB_RemoveBook(library, kBook), -1);
      // With no job left that uses the book, RemoveBook can succeed below, and the second pass can
      // create a book of the same name.
      ASSERT_EQ(TQorDB_ColTransfRemove(library, "User"), 0);
    }
    ASSERT_EQ(TIDB_RemoveBook(library, kBook), 0);
  }
}

// An ink of no book is what its host calls it.
TEST(StrategiesOfHosts, KnowInksThatAreMadeForAJob) {
  const SampleCopy sample;
  const Library library = TQor_Init(sample.root.string());
  const auto make = [&] {
    return TQor_ColTransfNew(library, TQor::ColTransfType::Classic, "dorvu", kCoated, kUncoated, {});
  };
  // The same colour without names, so a difference later comes from the setting and not from the
  // colour.
  const Pixels plain = Print(make(), MakeRed(library));
  for (const auto& [name, tell] : kSettings) {
    const auto ink = MakeRed(library, "Job", "Red");
    const Strategy strategy = make();
    ASSERT_EQ(tell(strategy, "Job", "Red"), 0) << name;
    EXPECT_NE(Print(strategy, ink), plain) << name;
  }
}
