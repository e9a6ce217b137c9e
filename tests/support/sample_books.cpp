/*
 * Fills ink books through the engine's own library interface, with colours computed by the
 * synthetic press. WriteBooks makes the books of the sample library; WriteBook adds one of any
 * size to a library that exists. Both open the library, get a book from NewBook, add inks and
 * flush it, and Require throws when a step is refused. Device values are fractions left without
 * ink, so 1 is bare paper and 0 is solid.
 */
#include <boost/filesystem/operations.hpp>
#include <stdexcept>
#include <string>

#include "api/exported.h"
#include "ink/book/tinkbookjsonfactory.h"
#include "ink/database/tinkdatabase.h"
#include "support/press_tints.h"
#include "support/sample_library.h"

void WriteBooks(const fs::path& root);

namespace {

constexpr std::string_view kCondition = "M0";

void Require(bool done, const std::string& what) {
  if (!done) throw std::runtime_error("Cannot write the ink book " + what);
}
void Require(const ChangeOutcome& made, const std::string& what) {
  Require(bool(made), what + ": " + made.WhyNot());
}

// An ink of the press, measured on its white paper, on grey and on a black backing.
TInk Measure(const std::shared_ptr<TLibrary>& library, std::string_view letter) {
  constexpr double kFractions[] = {0, 0.2, 0.4, 0.6, 0.8, 1};
  return TInk(library, {.type = TInk::Type::Raster, .measurementCondition = std::string(kCondition)},
              TRealInk::Make(PrintTints(letter, kFractions)));
}

std::shared_ptr<TInkBookJson> NewBook(const std::shared_ptr<TLibrary>& library, const std::string& name,
                                      TBookDimensions dimensions, std::string_view guiName = {}) {
  // The database itself gives no other book the names of the standard inks.
  auto book = library->GetInkDatabase()->GetJsonBookFactory()->CreateBook(
      name, dimensions, TQor::InkBookType::Local, guiName, kCondition);
  Require(book != nullptr, name);
  return book;
}

void WriteInkSetBook(const std::shared_ptr<TLibrary>& library, const std::string& name,
                     std::string_view letters) {
  const auto book = NewBook(library, name, {1, static_cast<int>(letters.size()), 1});
  for (std::size_t i = 0; i < letters.size(); ++i) {
    const std::string_view letter = letters.substr(i, 1);
    Require(book->AddInk(Measure(library, letter), {}, Press(letter).InkNames().front()), name);
  }
  Require(book->Flush(), name);
}

// Spot colours that a four-colour press can print, and what it prints them with.
void WriteSpotColours(const std::shared_ptr<TLibrary>& library, const std::string& book,
                      const char* guiName) {
  // In the order of the press below: Brick has 10 % cyan, 80 % magenta, 90 % yellow and 20 %
  // black.
  const struct {
    const char* name;
    std::vector<double> device;
  } colours[] = {{"Brick", {0.9, 0.2, 0.1, 0.8}},
                 {"Petrol", {0.05, 0.6, 0.5, 0.7}},
                 {"Sand", {0.95, 0.8, 0.55, 1}},
                 {"Plum", {0.4, 0.1, 0.6, 0.75}},
                 {"Moss", {0.45, 0.7, 0.05, 0.8}}};
  const Press press("cmyk");
  const auto stored = NewBook(library, book, {1, 1, 5}, guiName);
  for (const auto& [name, device] : colours) {
    // The ink is given a single colour instead of tints. The amounts of the four inks go into the
    // conversion table, matched to the Lab colour of the same print.
    const TInk ink(library, {.measurementCondition = std::string(kCondition)},
                   cdbi_color_new(library, press.Print(device), "spec"));
    Require(stored->AddInk(ink, {}, name) &&
                stored->SetConversionTableValues(TQor::InkSet::CMYK, "coated", "Coated paper", name,
                                                 press.Match(press.Lab(device))),
            book);
  }
  Require(stored->Flush(), book);
}

std::shared_ptr<TQorLibrary> Open(const fs::path& root) {
  const auto library = TQor_Init(root.string());
  if (!library) throw std::runtime_error("Cannot open " + root.string());
  return library;
}

}  // namespace

void WriteBooks(const fs::path& root) {
  {
    // Both pointers go at the end of this block, before the files beneath the library are moved.
    const auto opened = Open(root);
    const auto library = opened->Get();
    WriteInkSetBook(library, "process", "cmyk");
    WriteInkSetBook(library, "ClassicColors", "rogbv");
    WriteSpotColours(library, "pms1000c", "Spot colours, coated");
    WriteSpotColours(library, "goec", "More spot colours, coated");
  }
  fs::remove(root / "w/idb/inkbooks.bck");
  // The books were written as local ones under w; here they move to the part under r. This fails
  // if r/idb already has content.
  fs::rename(root / "w/idb", root / "r/idb");
}

void WriteBook(const fs::path& root, std::string_view name, int inks) {
  const auto opened = Open(root);
  const auto library = opened->Get();
  constexpr int kColumns = 10, kRows = 10;
  // One page of 100 places more than the full ones: 250 inks get 3 pages, 100 get 2.
  const auto book = NewBook(library, std::string(name), {inks / (kColumns * kRows) + 1, kColumns, kRows});
  const TInk cyan = Measure(library, "c"), yellow = Measure(library, "y");
  for (int ink = 0; ink < inks; ++ink) {
    // A way from one ink to the other, on which no two are the same.
    auto tints = cyan.GetRealInk()->GetTints();
    std::vector<TRealInk::Tint> mixed(tints.begin(), tints.end());
    // The last tint is bare paper, where there is no ink to mix, so it stays as it is.
    for (std::size_t tint = 0; tint + 1 < mixed.size(); ++tint)
      for (std::size_t i = 0; i < mixed[tint].onWhite.size(); ++i) {
        // Both inks were measured at the same fractions, so tints with the same index belong
        // together.
        const auto& other = yellow.GetRealInk()->GetTints()[tint];
        // The share runs from 0 to just below 1. With 100 inks, ink 1 takes 0.37 of the yellow at
        // i = 0 and 0.48 at i = 1. As 37 is prime, the shares at one i differ between the inks
        // unless their number is a multiple of 37.
        const double share = (ink * 37 + static_cast<int>(i) * 11) % inks / static_cast<double>(inks);
        mixed[tint].onWhite[i] += share * (other.onWhite[i] - mixed[tint].onWhite[i]);
        mixed[tint].onGrey[i] += share * (other.onGrey[i] - mixed[tint].onGrey[i]);
        mixed[tint].onBlack[i] += share * (other.onBlack[i] - mixed[tint].onBlack[i]);
      }
    const TInk spot(library, {.type = TInk::Type::Raster}, TRealInk::Make(std::move(mixed)));
    Require(book->AddInk(spot, {}, "Spot " + std::to_string(ink + 1)), book->GetBookName());
  }
  Require(book->Flush(), book->GetBookName());
}
