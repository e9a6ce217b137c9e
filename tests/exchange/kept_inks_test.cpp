/*
 * Builds nine rows of inks for the KeptThings suite: four ways to know a colour, each in a JSON
 * book and in an older one, and a ninth whose file has lost its printed colour. A row makes its
 * ink, and Put lays it in the book and saves that. Inks made of a press or profile need it in the
 * library, so only their rows store one first, give its name away and later remove or replace it.
 * A copy to another library goes through Put again, with the ink read from the first.
 */
#include <nlohmann/json.hpp>

#include "exchange/kept_things.h"
#include "library/json_files.h"
#include "library/tlibrary.h"
#include "tqor/ink.h"
#include "tqor/inkdatabase.h"
#include "tqor/tqor_db.h"

// Inks of books, however their colours are known.

namespace {

using Library = KeptThing::Library;
using TQor::Cloud::ColorObjectType;

constexpr const char *kBook = "House", *kInk = "Leaf", *kPress = "House press", *kProfile = "House.icc";

using Ink = std::shared_ptr<TInk>;
using MakeInk = Ink (*)(const Library& library);

Ink MakeMeasured(const Library& library) { return TIDB_GetInk(library, "goec", "Moss"); }
Ink MakeOfLab(const Library& library) {
  const double lab[] = {50, 40, 20};
  return TIDB_GetColorInk(library, "lab", lab);
}
constexpr double kAmounts[] = {0.2, 0.9, 0.5, 1};
Ink MakeOfPress(const Library& library) { return TIDB_GetColorInk(library, kPress, kAmounts); }
Ink MakeOfProfile(const Library& library) { return TIDB_GetColorInk(library, kProfile, kAmounts); }

int Put(const Library& library, const Ink& ink, bool isJson) {
  // isJson counts only when the book is made; a later call adds the ink to the book that is there.
  // A null ink ends in -1 without a save.
  if (!TIDB_BookExists(library, kBook) &&
      TIDB_CreateInkBook(library, kBook, kBook, 1, 3, 3, TQor::InkBookType::Local, isJson) != 0)
    return -1;
  return ink && TIDB_AddInk(library, kBook, -1, 0, 0, ink, kInk, true) == 0 ? TIDB_SaveBook(library, kBook)
                                                                            : -1;
}

// Earlier programs told amounts alone.
int PutAsEarlier(const Library& library) {
  const fs::path file = library->Get()->GetPath("idb.inks", kBook, "json", "w");
  if (Put(library, MakeOfPress(library), true) != 0) return -1;
  const auto inks = LoadJsonFile(file);
  // erase returns how many keys it removed, so 0 means that the colour was not there, and the row
  // fails instead of testing an ordinary book.
  if (!inks || (*inks)["inks"]["leaf"].erase("printedColor") == 0 || !SaveJsonFile(file, *inks)) return -1;
  return TIDB_Reload(library);
}

// None of these may stop a job: whether the call succeeds or is refused, the ink has to print as
// before.
const std::vector<KeptThing::Change> kChangesOfStandardInks = {
    {"a standard ink renamed",
     [](const Library& l) {
       return TIDB_RenameInk(l, "process", "Cyan", "Our cyan") | TIDB_SaveBook(l, "process");
     }},
    {"a standard ink removed",
     [](const Library& l) { return TIDB_RemoveInk(l, "process", "Magenta") | TIDB_SaveBook(l, "process"); }},
    {"the standard inks removed", [](const Library& l) { return TIDB_RemoveBook(l, "process", true); }}};

std::vector<KeptThing> MakeRows() {
  const struct {
    const char* kind;
    MakeInk make;
    const char *press, *source, *other;  // that it needs, a copy of the second; and another one for the name
  } inks[] = {{"Measured", MakeMeasured, nullptr, nullptr, nullptr},
              {"OfLab", MakeOfLab, nullptr, nullptr, nullptr},
              {"OfPress", MakeOfPress, kPress, "Sample press", "crom_offs"},
              {"OfProfile", MakeOfProfile, kProfile, "Uncoated press.icc", "ISOCoated_v2_eci.icc"}};
  std::vector<KeptThing> rows;
  for (const bool isJson : {true, false})
    for (const auto& [kind, make, press, source, other] : inks) {
      KeptThing& row = rows.emplace_back();
      row.kind = std::string(kind) + (isJson ? "" : "InOlderBook");
      // The lambdas copy what they use, as the table of inks is gone when the suite calls them.
      row.store = [=](const Library& library) { return Put(library, make(library), isJson); };
      row.print = [](const Library& library) { return PrintWithInk(library, kBook, kInk); };
      row.names = {kBook, "process"};
      row.changes = kChangesOfStandardInks;
      row.copy = [=](const Library& from, const Library& to) {
        return Put(to, TIDB_GetInk(from, kBook, kInk), isJson);
      };
      row.exportTo = [](const Library& library, const std::string& archive) {
        return TIDB_ExportInkBook(library, kBook, archive.c_str());
      };
      row.importFrom = [](const Library& library, const std::string& archive) {
        return TIDB_ImportInkBook(library, archive.c_str());
      };
      if (isJson) row.shared = {{kBook, ColorObjectType::InkBook}};
      // Without a press the defaults serve: storeNeeds returns 0 and takeNames is empty.
      if (!press) continue;
      row.names.push_back(press);
      row.storeNeeds = [=](const Library& library) {
        return TQorDB_ProcGetNrs(library, press) > 0 ? 0 : TQorDB_ProcCopy(library, source, press, false);
      };
      row.takeNames = [=](const Library& library) {
        EXPECT_EQ(TQorDB_ProcCopy(library, other, press, false), 0);
      };
      row.changes.push_back(
          {"the press removed", [=](const Library& l) { return TQorDB_ProcRem(l, press); }});
      // Even when the forced removal goes through, the ink has to print as before, as no change
      // here sets mayStop.
      row.changes.push_back({"the press removed all the same",
                             [=](const Library& l) { return TQorDB_ProcRem(l, press, true); }});
      row.changes.push_back({"the press measured anew",
                             [=](const Library& l) { return TQorDB_ProcCopy(l, other, press, true); }});
    }
  // Their press counts as used, and what leaves the library brings the colour along.
  KeptThing earlier = rows[2];
  // JSON books come first and OfPress is the third ink, so rows[2] is the press ink in a JSON
  // book.
  earlier.kind = "OfEarlierPrograms";
  earlier.store = PutAsEarlier;
  earlier.changes = kChangesOfStandardInks;
  earlier.changes.push_back(
      {"the press removed", [](const Library& l) { return TQorDB_ProcRem(l, kPress); }});
  rows.push_back(std::move(earlier));
  return rows;
}

}  // namespace

INSTANTIATE_TEST_SUITE_P(InkBooks, KeptThings, testing::ValuesIn(MakeRows()), KeptThing::NameOf);
