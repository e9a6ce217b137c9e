/*
 * Lays the texts of the input over the files of a good ink book, opens the book and adds an ink to
 * it. The good book is made once and kept aside, and each run begins with a fresh copy, so no run
 * sees the changes of another. If the changed book can be stored, it is opened a second time and
 * must hold the same inks, with equal hashes and positions.
 */
#include <cstdint>
#include <cstdlib>

#include "empty_library.h"
#include "ink/book/tinkbookrdb.h"

namespace {

std::shared_ptr<TInkBookRdb> Open(const EmptyLibrary& place) {
  return TInkBookRdb::Open(place.library, "Spots");
}

InkHandle Colour(const std::shared_ptr<TLibrary>& library, double lightness) {
  return std::make_shared<TInk>(
      library, TInk::Description{.opacity = 0.5},
      std::make_shared<TCOLOR>(library, "", "lab", std::vector<double>{lightness, 20, -30}));
}

InkHandle Measured(const std::shared_ptr<TLibrary>& library) {
  const auto flat = [](double value) {
    Spectrum spectrum;
    spectrum.fill(value);
    return spectrum;
  };
  return std::make_shared<TInk>(library, TInk::Description{.type = TInk::Type::Raster},
                                TRealInk::Make({{0, flat(0.2), flat(0.1), flat(0.01)},
                                                {0.5, flat(0.5), flat(0.2), flat(0.01)},
                                                {1, flat(0.9), flat(0.4), flat(0.01)}}));
}

// What every run begins with.
fs::path StoreBook(const EmptyLibrary& place) {
  // Holds one ink given by a Lab colour and one with spectra at 0, 0.5 and 1.
  const auto book = TInkBookRdb::Create(place.library, {.name = "Spots", .dimensions = {1, 2, 2}});
  if (!book->AddInk(*Colour(place.library, 50), {}, "Red") ||
      !book->AddInk(*Measured(place.library), {}, "Blue") || !book->Flush())
    std::abort();
  const fs::path stored = place.root / "stored";
  // Moves the folder away rather than copying it; each run puts a copy back in its place.
  fs::rename(place.root / "w/idb", stored);
  return stored;
}

std::string HashOf(const TInk& ink) {
  bool failed = false;
  return ink.GetContentHash(failed);
}

}  // namespace

// Takes the texts of a book, with a zero byte between them; where there is none the good one stays. What can
// still be read of the book is there when it was changed, too.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const EmptyLibrary place;
  // Needs `place`, which must therefore be initialised before it.
  static const fs::path stored = StoreBook(place);
  const fs::path files = place.root / "w/idb";
  fs::remove_all(files);
  fs::copy(stored, files, fs::copy_options::recursive);
  std::string_view rest(reinterpret_cast<const char*>(data), size);
  for (const char* const name : {"cb_Spots_pos.res", "idb_Spots_gen.res", "idb_Spots_col.res",
                                 "idb_Spots_org.res", "idb_Spots_ksras.res", "idb_Spots_mod.res"}) {
    const std::string_view text = rest.substr(0, rest.find('\0'));
    if (!text.empty()) SaveFile(files / name, text);
    // Skips the text and its zero byte. With "ab", a zero byte and "cd" left, the first pass drops
    // three bytes and the second takes "cd"; there the minimum keeps the step from going past the
    // end. The files after that get empty texts and stay good.
    rest.remove_prefix(std::min(text.size() + 1, rest.size()));
  }

  const auto book = Open(place);
  if (!book) return 0;
  // Taken before the new ink is added, to tell what the book held as it was opened.
  std::map<std::string, std::pair<std::string, TBookPosition>> before;
  for (const InkHandle& ink : book->GetInks())
    before[ink->GetName()] = {HashOf(*ink), book->GetPositionOfInk(ink->GetName())};
  // A book that refuses the ink or can't be stored ends the run without an abort.
  if (!book->AddInk(*Colour(place.library, 60), {}, "Green") || !book->Flush()) return 0;
  const auto after = Open(place);
  if (!after || after->GetNumberOfInks() != book->GetNumberOfInks() || !after->GetInk("Green")) std::abort();
  for (const auto& [name, content] : before) {
    const InkHandle ink = after->GetInk(name);
    // The input may have held a "Green" of its own, which is not compared.
    if (name == "Green") continue;
    if (!ink || content != std::pair(HashOf(*ink), after->GetPositionOfInk(name))) std::abort();
  }
  return 0;
}
