/*
 * Picks the tables of the database that match a filter, and lists them by process name or by the
 * name shown to people. Both lists come from the same search, so they agree as long as the
 * processes don't change between the two calls. A book narrows the search by its colour data,
 * opened once for each search.
 */
#include "process/conversion_tables.h"

#include "colourdb/cdb_data.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "platform/text/names.h"
#include "process/tprocfac.h"

namespace {

std::vector<std::shared_ptr<TProc>> FindConversionTables(const TProcFac& processes,
                                                         const ConversionTableFilter& filter) {
  // Stays null without a book, which switches off the last test below.
  std::shared_ptr<CDB_DATA> colours;
  if (!filter.book.empty()) {
    const auto& library = processes.GetLibrary();
    const std::string folder = "idb." + TQor_EncodeIllegalCharacters(filter.book) + "_cdb";
    // Newer books have no such folder, and keep their tables themselves.
    if (library->SearchFile(folder, "cdb_group", "res", FileName::plain, ReportMissing::no).status != 0)
      return {};
    // A folder that doesn't open, or lacks the group of the book, gives an empty list and not an
    // unfiltered one.
    colours = cdb_open(library, folder);
    if (!colours || !cdb_gr_group_exists(*colours, filter.book)) return {};
  }
  auto tables = processes.ScanProcObjects();
  std::erase_if(tables, [&](const auto& proc) {
    const ProcHeader& header = proc->GetHeader();
    // One true term drops the process. The book is asked last, only about tables that passed the
    // rest.
    return !header.isTable || !header.isInDatabase || !EqualsCi(header.type, "print") ||
           (filter.completeOnly && !header.isComplete) ||
           (filter.inks != 0 && proc->GetNrInks() != filter.inks) ||
           (filter.inkSet != TQor::InkSet::Unknown && proc->GetInkSet(false) != filter.inkSet) ||
           (colours && !cdb_group_supports_proc(*colours, proc->GetName(), filter.book));
  });
  return tables;
}

}  // namespace

std::vector<std::string> GetConversionTableProcesses(const TProcFac& processes,
                                                     const ConversionTableFilter& filter) {
  std::vector<std::string> names;
  for (const auto& proc : FindConversionTables(processes, filter)) names.push_back(proc->GetName());
  return names;
}

std::vector<std::string> GetConversionTableNames(const TProcFac& processes,
                                                 const ConversionTableFilter& filter) {
  std::vector<std::string> names;
  for (const auto& proc : FindConversionTables(processes, filter)) names.push_back(proc->GetGuiName());
  return names;
}
