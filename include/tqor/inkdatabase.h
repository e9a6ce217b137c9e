#pragma once

#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "tqor/colour.h"
#include "tqor/inkinfo.h"
#include "tqor/inkset.h"
#include "tqor/library.h"

// Ink books, their inks, and the sets of inks that presses print with.
//
// Names are compared in any letter case. A book has an internal name and one for people; either finds it, but
// only the first closes, removes or migrates it. An empty library or ink, and an unknown name, give the value
// in brackets; functions that answer an int answer 0 when done and -1 when not. A text that is written goes
// into a buffer of 256 bytes, and is empty after a failure.

class TInk;

// ---- inks ----

// By its book and its name or abbreviation (an empty one).
TQOR_EXPORT std::shared_ptr<TInk> TIDB_GetInk(std::shared_ptr<TQorLibrary> library, const char* book,
                                              const char* ink);
TQOR_EXPORT std::shared_ptr<TInk> TIDB_GetInk(std::shared_ptr<TQorLibrary> library, const TQor::InkInfo& ink);
// The first that has the ink: `firstBook`, then the others in their order. `foundBook` receives its name.
TQOR_EXPORT std::shared_ptr<TInk> TIDB_SearchForInk(std::shared_ptr<TQorLibrary> library,
                                                    const char* firstBook, const char* ink,
                                                    const char* const* books, int count, char* foundBook);
// An ink of the colour that a process prints: a value for each of its inks, from 1.0 for none to 0.0. Those
// of "lab", "xyz" and "spec" are the colour itself, the last by 36 reflectances from 0 to 1, for 380 to 730
// nm in steps of 10. For the very colour on the sheet, whatever its paper, see
// TQor_ColTransfSetInksOrSolidsMatch. An ink keeps the colour that the process prints now, in books, archives
// and other libraries, too, whether the process goes, is measured anew, or another one has its name; where
// that prints the same with these values, jobs print them. The ink belongs to no book: name and book, which
// may be null, are what jobs call it. What a strategy tells of an ink of that name holds for it: an item, a
// mapping, a curve or a modification; without a book it is looked for in "nonsaveable". `error`, unless null,
// receives a text that stays good, or null (an empty one).
TQOR_EXPORT std::shared_ptr<TInk> TIDB_GetColorInk(std::shared_ptr<TQorLibrary> library, const char* process,
                                                   const double* values, double opacity = 0,
                                                   const char* book = nullptr, const char** error = nullptr,
                                                   const char* name = nullptr);
TQOR_EXPORT std::shared_ptr<TInk> TIDB_GetInkCopy(std::shared_ptr<TInk> ink);
// The inks of a book whose solids differ least from that of the ink, which is left out, and how much: `most`
// of them, nearest first. `progress`, unless it is empty, can stop the search by true, which leaves what was
// found so far, unsorted.
TQOR_EXPORT std::vector<std::pair<std::shared_ptr<TInk>, double>> TIDB_FindClosestInks(
    std::shared_ptr<TQorLibrary> library, const char* book, std::shared_ptr<TInk> ink,
    TQor::DifferenceFunction difference, int most,
    const std::function<bool(int percent, const std::string& ink)>& progress = {});
// A digest of its colours; names don't count. Without one `failed` is set.
TQOR_EXPORT std::string TIDB_InkGetContentHash(std::shared_ptr<TInk> ink, bool* failed = nullptr);

// ---- names ----

TQOR_EXPORT int TIDB_ZelNameToGUINameOfBook(std::shared_ptr<TQorLibrary> library, const char* book,
                                            char* guiName);
TQOR_EXPORT int TIDB_ZelNameToGUINameOfInk(std::shared_ptr<TQorLibrary> library, const char* book,
                                           const char* ink, char* guiName);
// Another name for people. Only JSON books keep it.
TQOR_EXPORT int TIDB_SetGUINameOfInk(std::shared_ptr<TQorLibrary> library, const char* book, const char* ink,
                                     const char* guiName);
// Back from the names for people; one that no book or ink has stays as it is. Of books only those of the type
// are asked, of PositionFile all.
TQOR_EXPORT int TIDB_GUINameToZelNameOfBook(std::shared_ptr<TQorLibrary> library, const char* guiName,
                                            char* book,
                                            TQor::InkBookType type = TQor::InkBookType::PositionFile);
TQOR_EXPORT int TIDB_GUINameToZelNameOfInk(std::shared_ptr<TQorLibrary> library, const char* book,
                                           const char* guiName, char* ink);
// The ink of a separation of a PostScript or PDF job.
TQOR_EXPORT int TIDB_PSNameToQVNameOfInk(std::shared_ptr<TQorLibrary> library, const char* separation,
                                         char* book, char* ink);

// ---- books ----

// By name; of PositionFile all.
TQOR_EXPORT std::vector<std::string> TIDB_GetBooks(std::shared_ptr<TQorLibrary> library,
                                                   TQor::InkBookType type = TQor::InkBookType::PositionFile);
// By name, not in the order in which they were added.
TQOR_EXPORT std::vector<TQor::InkInfo> TIDB_GetInksInBook(std::shared_ptr<TQorLibrary> library,
                                                          const char* book);
TQOR_EXPORT bool TIDB_BookExists(std::shared_ptr<TQorLibrary> library, const char* book);  // (false)
// Whether it is shared through a repository (false).
TQOR_EXPORT bool TIDB_BookIsCloudBook(std::shared_ptr<TQorLibrary> library, const char* book);
// Whether somebody else is changing it (false).
TQOR_EXPORT bool TIDB_BookIsLockedFromOutside(std::shared_ptr<TQorLibrary> library, const char* book);
// A protected book takes no changes, and is not deleted (false).
TQOR_EXPORT bool TIDB_BookIsWriteProtected(std::shared_ptr<TQorLibrary> library, const char* book);
// Not of books that are or were shared through a repository, nor of one in the files of older programs that
// was never saved; those files are written at once.
TQOR_EXPORT int TIDB_SetBookWriteProtected(std::shared_ptr<TQorLibrary> library, const char* book,
                                           bool isProtected);

// Books and their changes are in memory until they are saved. They are stored as JSON, or else in the files
// of older programs, which know no books shared through a repository.
TQOR_EXPORT int TIDB_CreateInkBook(std::shared_ptr<TQorLibrary> library, const char* name,
                                   const char* guiName = nullptr, int pages = 1, int rows = 1,
                                   int columns = 1, TQor::InkBookType type = TQor::InkBookType::Local,
                                   bool json = true, const char* measurementCondition = nullptr);
TQOR_EXPORT int TIDB_SaveBook(std::shared_ptr<TQorLibrary> library, const char* book);
// Forgets what is not saved; a book that never was is gone.
TQOR_EXPORT int TIDB_CloseBook(std::shared_ptr<TQorLibrary> library, const char* book);
// Deletes it with its files, but none that is protected. Unless forced, no process or strategy may use it. No
// job begins without the ink that its strategy prints on.
TQOR_EXPORT int TIDB_RemoveBook(std::shared_ptr<TQorLibrary> library, const char* book, bool force = false);
// A whole book goes into an archive, or comes out of one or a CIO file and is saved; an empty name leaves
// the one it has there. A book of that name gets the inks that it lacks, unless the others differ. After a
// failure `error`, unless null, tells why.
TQOR_EXPORT int TIDB_ExportInkBook(std::shared_ptr<TQorLibrary> library, const char* book,
                                   const char* archive, char* error = nullptr);
TQOR_EXPORT int TIDB_ImportInkBook(std::shared_ptr<TQorLibrary> library, const char* archive,
                                   const char* name = nullptr, char* error = nullptr);
// A book in the files of older programs becomes a JSON book of the same name; its files are kept below
// "w/idb/migrated". 0 for a JSON book, too. After a failure `error`, unless null, tells why.
TQOR_EXPORT int TIDB_MigrateBook(std::shared_ptr<TQorLibrary> library, const char* book,
                                 char* error = nullptr);
// Forgets everything that is not saved, and reads the list of books again.
TQOR_EXPORT int TIDB_Reload(std::shared_ptr<TQorLibrary> library);

// A page of -1 means the first free place, which fills each page column by column, on a new page when there
// is none. `replace` puts the ink in the place of the one of its name; with a page of -1 it moves. Characters
// that inks may not have in their names become blanks, unless the environment variable TARNIS_NO_INK_ENCODING
// is set.
TQOR_EXPORT int TIDB_AddInk(std::shared_ptr<TQorLibrary> library, const char* book, int page, int row,
                            int column, std::shared_ptr<TInk> ink, const char* name, bool replace = false);
// Saved presses that are made of the ink take over its new name with TIDB_SaveBook, and keep its last colour
// when it is removed. What stored strategies say of it follows its new name, too; who holds one goes on with
// it as it is. -1, too, when the ink would be removed and such a press can only be read, or renamed and such
// a strategy, and for inks that others look for by name: the standard inks of "process" and "ClassicColors",
// any that a measured press or profile prints with, and the substrates of stored strategies.
TQOR_EXPORT int TIDB_RenameInk(std::shared_ptr<TQorLibrary> library, const char* book, const char* ink,
                               const char* newName);
TQOR_EXPORT int TIDB_MoveInk(std::shared_ptr<TQorLibrary> library, const char* book, const char* ink,
                             int page, int row, int column);
TQOR_EXPORT int TIDB_RemoveInk(std::shared_ptr<TQorLibrary> library, const char* book, const char* ink);
// "M1", as TInk_GetMeasurementCondition tells it. Only JSON books that are not shared keep one for each ink.
TQOR_EXPORT int TIDB_SetMeasurementConditionOfInk(std::shared_ptr<TQorLibrary> library, const char* book,
                                                  const char* ink, const char* condition);

// The presses for which an older book holds the inks of its colours, as they were given by hand, and their
// names as people see them, in the same order (none). 0 inks, an unknown set and an empty book match
// everything. The texts stay good until the program ends.
TQOR_EXPORT std::vector<const char*> TQor_GetConversionTableProcesses(std::shared_ptr<TQorLibrary> library,
                                                                      int inks, const char* book,
                                                                      TQor::InkSet inkSet, bool completeOnly);
TQOR_EXPORT std::vector<const char*> TQor_GetConversionTableNames(std::shared_ptr<TQorLibrary> library,
                                                                  int inks, const char* book,
                                                                  TQor::InkSet inkSet, bool completeOnly);

// ---- ink sets ----

TQOR_EXPORT int TIDB_GetNrInksInInkSet(TQor::InkSet set);  // (-1)
// In the order of the channels.
TQOR_EXPORT std::vector<TQor::InkInfo> TIDB_GetInksInInkSet(TQor::InkSet set);
TQOR_EXPORT std::vector<TQor::InkSetInk> TIDB_GetInkSetInksInInkSet(TQor::InkSet set);
TQOR_EXPORT std::string TIDB_GetInkAbbreviationsInInkSet(TQor::InkSet set);  // a letter for each: "cmykogv"
TQOR_EXPORT std::string TIDB_GetInkNameFromInkSetInk(TQor::InkSetInk ink);   // "Cyan"
TQOR_EXPORT std::string TIDB_InkSetNumberToInkSetName(TQor::InkSet set);     // for people ("Unknown")
// Orange counts as red and violet as blue.
TQOR_EXPORT TQor::InkSet TIDB_StandardizeInkSetNumber(TQor::InkSet set);
TQOR_EXPORT TQor::InkSetInk TIDB_StandardizeInkSetInk(TQor::InkSetInk ink);
// Which standard ink each of them is, by its name or else its colour; None for others.
TQOR_EXPORT std::vector<TQor::InkSetInk> TIDB_GetInkSetInks(std::shared_ptr<TQorLibrary> library,
                                                            const std::vector<std::shared_ptr<TInk>>& inks);
// The set that they are. With `exact` orange is no red and violet no blue (Unknown).
TQOR_EXPORT TQor::InkSet TIDB_GetInkSetNumber(std::shared_ptr<TQorLibrary> library,
                                              const std::vector<std::shared_ptr<TInk>>& inks,
                                              bool exact = false);
