/*
 * Converts between Lab and a modified Lab through two interpolation tables that belong to a
 * library. Both directions are loaded together and shared between callers with the same library
 * root. If either table cannot be used, both conversions hand the colour through unchanged, so a
 * round trip stays consistent.
 */
#include "separation/modified_lab.h"

#include <boost/filesystem/fstream.hpp>
#include <cmath>
#include <map>
#include <mutex>
#include <string>

#include "library/tlibrary.h"
#include "platform/numeric/tetrad.h"
#include "platform/parallel/forks.h"
#include "platform/streams/field_stream.h"
#include "platform/text/messages.h"

namespace {

FoundFile FindTable(const TLibrary& library, const std::string& name) {
  return library.SearchFileInDirectory("cmn", name, "dat", "r", FileName::plain, ReportMissing::no);
}

// Null, with a message, without a whole table.
std::unique_ptr<md_tetrad> ReadTable(const TLibrary& library, const std::string& name) {
  constexpr int kPoints = 51;
  const auto refuse = [&](const char* reason) {
    error_mess_fl("TGamutMapFocus::Make" + name + "Table : The file " + name + ".dat is " + reason + ".",
                  "tgamutmap");
    return nullptr;
  };
  const auto [status, path] = FindTable(library, name);
  if (status != 0) return refuse("not found");

  auto table = md_tetrad_new(3, 3, kPoints, 0, 1);
  fs::ifstream in(path, std::ios::binary);
  in >> OpenBracket;
  // Stops at the first value that is missing or not finite, so no half-filled table gets out.
  for (double& value : table->vertices)
    if (!ReadDouble(in, value) || !std::isfinite(value)) return refuse("damaged");
  return in >> CloseBracket ? std::move(table) : refuse("damaged");
}

// The tables hold what ICC profiles of version 2 write as 16 bits: L up to 100 + 25/64, a and b from -128.
constexpr std::array<double, 3> kScale{100.390625, 255.99609375, 255.99609375}, kStart{0, -128, -128};

// Works on a copy, so `from` and `to` may be the same memory.
void Through(const md_tetrad* table, ColorIn from, ColorOut to) {
  std::array<double, 3> colour;
  std::ranges::copy(from, colour.begin());
  if (table) {
    // The table spans 0 to 1 on its axes and in its values: L = 50 becomes about 0.498, and a = 0
    // about 0.5.
    for (int i = 0; i < 3; ++i) colour[i] = (colour[i] - kStart[i]) / kScale[i];
    const auto normal = colour;
    md_tetrad_interp(*table, normal.data(), colour.data());
    for (int i = 0; i < 3; ++i) colour[i] = colour[i] * kScale[i] + kStart[i];
  }
  std::ranges::copy(colour, to.begin());
}

}  // namespace

std::shared_ptr<const ModifiedLab> ModifiedLab::Of(const TLibrary& library) {
  static TQor::MutexOverForks mutex;
  // Weak pointers let a table go with its last holder; the next call reads it again. Reading under
  // the lock keeps two callers from loading the same library twice.
  static auto& shared = *new std::map<fs::path, std::weak_ptr<const ModifiedLab>>;
  const std::lock_guard lock(mutex);
  auto& known = shared[library.GetRoot()];
  auto modified = known.lock();
  if (!modified) known = modified = std::shared_ptr<const ModifiedLab>(new ModifiedLab(library));
  return modified;
}

ModifiedLab::ModifiedLab(const TLibrary& library) {
  const std::string to = "LabToModLab", from = "ModLabToLab";
  // A library need not have them.
  if (FindTable(library, to).status != 0 && FindTable(library, from).status != 0) return;
  toModified_ = ReadTable(library, to);
  // One missing table out of two is reported by ReadTable, and the other is then dropped as well.
  if (toModified_) toLab_ = ReadTable(library, from);
  if (!toLab_) toModified_.reset();
}

ModifiedLab::~ModifiedLab() = default;

void ModifiedLab::LabToModLab(ColorIn lab, ColorOut modified) const {
  Through(toModified_.get(), lab, modified);
}

void ModifiedLab::ModLabToLab(ColorIn modified, ColorOut lab) const { Through(toLab_.get(), modified, lab); }
