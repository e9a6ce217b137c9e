#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "library/new_ink_names.h"

class TInkBook;
class TLibrary;
class TProc;
namespace TQor {
class InkInfo;
}

// Saved presses that are made of inks follow them in their books. Their files also tell what the inks looked
// like, for the time when no book has them.

// The inks of a press that has just come from elsewhere for which this library has others. It prints with
// these.
std::string TellOtherInks(const TProc& arrived);
// The same of the stream that it came in, where the library may have had the press.
std::vector<TQor::InkInfo> FindOtherInks(const TProc& press, std::string_view stream);
std::string TellInkNames(const std::vector<TQor::InkInfo>& inks);

// Names its inks of which the books have others than the file that it is stored in.
std::string TellNewInks(TProc& press);
inline bool HasNewInks(TProc& press) { return !TellNewInks(press).empty(); }
// Stores it with these. False, with a message, when that fails.
bool SaveNewInks(const TLibrary& library, const std::string& press);

// Before a book loses an ink, or all of them for an empty name. False, with a message, when the file of a
// press cannot be written: it would go back to an earlier colour.
bool KeepInksOfPresses(const TLibrary& library, const TQor::InkInfo& ink);

// The same before another content takes the place of a book, for what that lacks.
bool KeepInksOfPresses(TInkBook& book, TInkBook& newContent);

// Before a book is stored in which inks got new names: the files of the presses that follow. Those that came
// with the library, or that nobody here may edit, go on with the colours that they have.
std::vector<fs::path> ListPressesOfRenamedInks(const TLibrary& library, std::string_view book,
                                               const NewInkNames& names, FetchedUsers fetched);
// After that: stores the new names in those of these files that are presses, as far as they can be saved.
void SaveNewInkNamesOfPresses(const TLibrary& library, std::span<const fs::path> files);
