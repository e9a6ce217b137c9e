#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "colourdb/cdb_data.h"
#include "ink/book/tidbgroup.h"

// The colours of the inks of an older book, which lie in the colour folder of the book: the solids of all
// inks in groups named after the book, and what else was measured of an ink in a group of its own.
namespace TQor::InkBook {

// As cdb_open takes it.
std::string GetColourFolder(std::string_view book);

// Two inks with the same name here would share their colours: "Warm Red" and "Warm_red".
std::string GetColourName(std::string_view ink);
// Whether the files of its colours can have names, and none that the colours of the whole book have.
bool CanHaveColours(std::string_view book, std::string_view ink);

// The ink under another description as the files of that library will give it back: what they round is
// rounded, and what they have no place for is gone. One of solid and tints alone becomes one that was
// measured on all grounds. Null when its colours cannot be stored.
InkHandle MakeStorable(const std::shared_ptr<TLibrary>& library, const TInk& ink,
                       TInk::Description description);

// Changes of the folder are written by cdb_update_group. The first makes the groups of a new book.
bool AddBookGroups(CDB_DATA& folder, std::string_view book);
// Takes what MakeStorable gave, in place of whatever a former ink of that name has left, and with what
// presses print it. Nothing when the colours cannot be stored, otherwise what the files shall tell of the
// ink.
std::optional<TIdbGroup::Ink> AddInkColours(CDB_DATA& folder, std::string_view book, const TInk& ink,
                                            const GivenValues& given = {});
bool RemoveInkColours(CDB_DATA& folder, const TIdbGroup::Ink& ink);

// Whether the folder has all that the files tell of the ink, if only in processes that the library lacks.
// Its tints are not read for this.
bool HasColours(CDB_DATA& folder, const TIdbGroup::Ink& ink);
// Null when the folder lacks the colour, or the ink has none.
ColourHandle GetSolid(CDB_DATA& folder, const TIdbGroup::Ink& ink);
// Of amounts of a press; nothing for others, and where earlier programs have stored them.
std::optional<PrintedColour> GetPrinted(const std::shared_ptr<TLibrary>& library, const TIdbGroup::Ink& ink);
// With grounds and tints. Null when the folder lacks one of them.
std::shared_ptr<const TRealInk> ReadInkTints(CDB_DATA& folder, const TIdbGroup::Ink& ink);

}  // namespace TQor::InkBook
