#pragma once

#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files/files.h"
#include "platform/files/joint_files.h"
#include "platform/text/fold.h"

class TLibrary;

// Inks of a book that have other names now: from the old names to the new ones.
using NewInkNames = std::map<std::string, std::string, LessCi>;

// Presses and strategies that came from a repository learn new names from there as well: when the book that
// tells them was fetched, too, these stay as they are.
enum class FetchedUsers { follow, stay };

// Presses and strategies name inks in their files. A book whose inks get other names is stored together with
// a record: which files go by the former names, each told by its content at that time. Whoever reads such a
// file takes the new names from the record, and saved again it has them itself. So it doesn't matter when a
// file follows, or whether it ever can, and none follows twice.

// By what other names the inks in a file of the writable area go now, in the order in which they got them.
struct RenamedInks {
  std::string book;
  NewInkNames names;
};
std::vector<RenamedInks> FindNewInkNames(const TLibrary& library, const fs::path& file);
std::string TakeNewName(std::span<const RenamedInks> renamed, std::string_view book, std::string ink);

// The record of a book after more renaming, to be stored together with it, for these files and those that
// still go by earlier names. Nothing without any.
std::optional<JointFiles::Change> RecordNewInkNames(const TLibrary& library, std::string_view book,
                                                    const NewInkNames& names,
                                                    std::span<const fs::path> files);
// Those that go by former names still.
std::vector<fs::path> ListFilesWithFormerNames(const TLibrary& library, std::string_view book);

// After files were saved: the record keeps those that could not be. One that gets back its former content
// later names a new ink. Nobody else stores the book meanwhile. The record outlasts the book, whose files
// name the inks of the next one as if they had been saved.
void ForgetFilesWithNewNames(const TLibrary& library, std::string_view book);
// Another one when any record has changed.
using InkNameRecords = std::map<fs::path, std::optional<FileState>>;
InkNameRecords ListInkNameRecords(const TLibrary& library);
