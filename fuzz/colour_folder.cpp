/*
 * Fills a colour folder from the input, adds the colour "Red" to the group "spots", saves it, and
 * opens the folder again to see that the other colours are unchanged. The library is made once and
 * serves all runs, so each run writes its three files first and removes what it finds at the end.
 */
#include <cstdint>
#include <cstdlib>
#include <string>

#include "colourdb/cdb_data.h"
#include "empty_library.h"

namespace {

std::shared_ptr<CDB_DATA> Open(const std::shared_ptr<TLibrary>& library) {
  return cdb_open(library, "idb.Spots_cdb");
}

// Everything but the colour that changes.
void ExpectSame(const ColourGroup& before, const ColourGroup& after, std::string_view changed) {
  for (const auto& [name, entry, colour] : before.GetColours()) {
    if (name == changed) continue;
    const ColourGroup::Colour* const same = after.Find(name);
    // The two negations compare whether a colour is there at all, so that the next test may follow
    // both pointers.
    if (!same || same->entry.process != entry.process || !same->colour != !colour) std::abort();
    if (colour && !std::ranges::equal(colour->GetStoredValues(), same->colour->GetStoredValues()))
      std::abort();
  }
}

}  // namespace

// Takes the list of groups, the colours of "spots", and their values in "lab", with a zero byte between them.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const EmptyLibrary empty;
  static const auto& library = empty.library;
  static const fs::path files = empty.root / "w/idb/Spots_cdb";
  fs::create_directories(files);
  std::string_view rest(reinterpret_cast<const char*>(data), size);
  for (const char* const name : {"cdb_group.res", "cdb_spots_gen.res", "cdb_spots_lab.res"}) {
    const std::string_view text = rest.substr(0, rest.find('\0'));
    SaveFile(files / name, text);
    // Without a zero byte the text is all that remains, and the minimum keeps the step within it:
    // "a", zero, "b" gives "a", "b" and an empty third file.
    rest.remove_prefix(std::min(text.size() + 1, rest.size()));
  }

  const auto colours = Open(library);
  const auto before = FindColourGroup(*colours, "spots");
  if (before)
    for (const auto& colour : before->GetColours()) cdbi_get_col(*colours, "spots", colour.name, "xyz");

  const auto red = std::make_shared<TCOLOR>(library, "Red", "lab", std::vector<double>{50, 60, 40});
  if (before && cdbi_add_color(*colours, "spots", red, {.replaces = true})) {
    if (!cdb_update_group(*colours)) std::abort();
    const auto after = Open(library);
    ExpectSame(*before, *FindColourGroup(*after, "spots"), "Red");
    if (!cdb_get_color(*after, "spots", "Red")) std::abort();
  }
  // Files left here would mix with the next input.
  for (const auto& entry : fs::directory_iterator(files)) fs::remove(entry.path());
  return 0;
}
