#include "ink/book/conversion_tables.h"
#include "ink/book/tinkbookrdb.h"
#include "library/tlibrary.h"
#include "process/conversion_tables.h"
#include "process/tprocfac.h"

// Somebody has given by hand with what presses print the inks. The colour folder has the amounts, and the
// names of the presses are those of the tables.
const ConversionTables& TInkBookRdb::GetConversionTables() {
  const auto& library = GetLibrary();
  // Presses come and go, too.
  const int changeNumber = library->GetChangeNumber();
  if (conversionTables_ && tablesChangeNumber_ == changeNumber) return *conversionTables_;
  tablesChangeNumber_ = changeNumber;
  conversionTables_ = std::make_unique<ConversionTables>();
  const auto processes = library->GetProcFac();
  if (!processes || !LoadInks() || !colours_) return *conversionTables_;
  for (const std::string& table : GetConversionTableProcesses(*processes, {.book = groupName_})) {
    const auto press = processes->FindProc(table);
    if (!press) continue;
    const auto add = [&](const std::string& ink, std::optional<std::vector<double>> amounts) {
      if (amounts && cdb_color_scale_to_proc(library, table, *amounts))
        conversionTables_->Set(press->GetInkSet(false), table, press->GetGuiName(), ink, std::move(*amounts));
    };
    for (const auto& [name, ink] : group_.inks) {
      if (!ink.solid || changedInks_.contains(JsonHelpers::ToLower(name))) continue;
      const auto& [colourGroup, colour] = *ink.solid;
      add(name, cdbi_get_col(*colours_, colourGroup, colour, table));
    }
    for (const auto& [key, given] : changedInks_)
      if (const auto amounts = given.find(table); amounts != given.end())
        add(table_.GetInk(key)->GetName(), amounts->second);
  }
  return *conversionTables_;
}
