// A large ink book against its documents alone: opening it, and reading the tints of all its inks.
//
// Prints a line for each case: its name, millions of inks a second with the book and with the parser alone,
// their ratio.

#include <cmath>
#include <nlohmann/json.hpp>
#include <string>

#include "ink/book/tinkbookjsonfactory.h"
#include "library/tlibrary.h"
#include "measure.h"
#include "support/library_tree.h"

namespace {

// A band of the spectrum that it swallows, more of it with more ink.
Spectrum Reflect(int ink, double fraction) {
  Spectrum spectrum;
  for (int i = 0; i < static_cast<int>(spectrum.size()); ++i) {
    const double distance = (i - ink * 0.618 + 36 * std::floor(ink * 0.618 / 36)) / (3 + ink % 7);
    spectrum[i] = 0.9 * std::pow(0.05 + 0.001 * (ink % 100), (1 - fraction) * std::exp(-distance * distance));
  }
  return spectrum;
}

void Fill(TInkBookJson& book, int inks) {
  for (int ink = 0; ink < inks; ++ink) {
    std::vector<TRealInk::Tint> tints;
    for (const double fraction : {0.0, 0.2, 0.4, 0.6, 0.8, 1.0}) {
      const Spectrum onWhite = Reflect(ink, fraction);
      Spectrum onGrey = onWhite, onBlack = onWhite;
      for (double& value : onGrey) value *= 0.5;
      for (double& value : onBlack) value *= 0.05;
      tints.push_back({fraction, onWhite, onGrey, onBlack});
    }
    const TInk measured(book.GetLibrary(), {.type = TInk::Type::Raster}, TRealInk::Make(std::move(tints)));
    book.AddInk(measured, {}, "Spot colour " + std::to_string(ink));
  }
}

}  // namespace

int main(int argc, char** argv) {
  constexpr int kInks = 5'000;
  const Comparison comparison(argc, argv);
  const LibraryTree tree;
  const auto handle = tree.Open();
  const auto open = [&] { return TInkBookJsonFactory::Create(handle->Get()); };
  const auto parse = [&](const char* folder) {
    if (nlohmann::json::parse(*ReadFile(tree.root / "w/idb" / folder / "Spots.json")).empty()) std::abort();
  };
  {
    const auto books = open();
    const auto book = books->CreateBook("Spots", {1, 5, 5}, TQor::InkBookType::Local, {});
    Fill(*book, kInks);
    if (!book->Flush()) return 1;
  }

  comparison.Run(
      "open a book", kInks, [&] { open()->FindBook("Spots")->GetNumberOfInks(); }, [&] { parse("inks"); });
  comparison.Run(
      "read all tints", kInks,
      [&] {
        const auto books = open();
        for (const InkHandle& ink : books->FindBook("Spots")->GetInks()) ink->LoadAllData();
      },
      [&] {
        parse("inks");
        parse("tintsandoverprints");
      });
}
