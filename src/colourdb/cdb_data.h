#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "colourdb/colour_group.h"
#include "colourdb/tcolorrep.h"
#include "platform/files/joint_files.h"
#include "platform/text/fold.h"

// A folder of the library that holds colours in groups. Older ink books keep the colours of their inks there:
// the book "Spots" in "idb.Spots_cdb".
//
// What was read is shared until somebody changes the files. Groups and colours stay as they were handed out,
// and any thread may read them; the folder itself is for one thread at a time.
class CDB_DATA : public TQorObj {
 public:
  class Files;  // for the functions below

  explicit CDB_DATA(std::shared_ptr<TLibrary> library, std::unique_ptr<Files> files);
  ~CDB_DATA() override;  // drops changes that were not written
  Files& GetFiles() const { return *files_; }

 private:
  std::unique_ptr<Files> files_;
};

// ---- opening ----

// Lists no groups in a folder that has no list yet. False when it cannot be written.
bool cdbi_gr_create_group(const std::shared_ptr<TLibrary>& library, std::string_view folder);
// Null without a list of groups.
std::shared_ptr<CDB_DATA> cdb_open(std::shared_ptr<TLibrary> library, std::string_view folder);

// ---- reading ----

// Calls it again when others have written meanwhile. So what it reads here, and in files that change together
// with the folder, belongs together.
void ReadTogether(CDB_DATA& folder, const std::function<void()>& read);
// Functions that take a name take it in any letter case.
bool cdb_gr_group_exists(CDB_DATA& folder, std::string_view group);
// Null for an unknown one.
std::shared_ptr<const ColourGroup> FindColourGroup(CDB_DATA& folder, std::string_view group);

// Without a group that of designers. Null, with a message, for an unknown colour, and for one whose process
// the library lacks or knows with other inks.
ColourHandle cdb_get_color(CDB_DATA& folder, std::string_view group, std::string_view colour);
// The colour in a process: converted as the library converts it now, or as somebody has entered it there by
// hand, as in the conversion tables of older books.
std::optional<std::vector<double>> cdbi_get_col(CDB_DATA& folder, std::string_view group,
                                                std::string_view colour, std::string_view process);
// What somebody has entered of a colour in further processes, by their names.
using GivenValues = std::map<std::string, std::vector<double>, LessCi>;
GivenValues GetGivenValues(CDB_DATA& folder, std::string_view group, std::string_view colour);
// Whether the group keeps colours that are entered in the process; others it keeps as XYZ.
bool cdb_group_supports_proc(CDB_DATA& folder, std::string_view process, std::string_view group);
// Whether a group can keep colours in the process once it supports it.
bool CanKeepColoursIn(std::string_view process);

// ---- changing ----

// The first change takes the lock of the folder and begins with what others have written. From then on this
// object sees its changes, and others see them, all at once, after cdb_update_group. All functions answer
// false, with a message, for what is not possible, and then have changed nothing.
bool cdb_lock_for_write(CDB_DATA& folder);
// Drops what was not written.
void cdb_unlock(CDB_DATA& folder);
// Writes the changes and lets go of the lock. When that fails nothing is written, and both stay. Other files
// of the write area can change together with them: whoever reads those does it in ReadTogether, which
// finishes what a killed program began.
bool cdb_update_group(CDB_DATA& folder, std::span<const JointFiles::Change> others = {});

// Whether the files of such a group can have names.
bool CanNameColourGroup(std::string_view group);
bool cdb_gr_add_group(CDB_DATA& folder, std::string_view group, ColourGroupSettings settings = {});
// With its colours.
bool cdb_gr_rem_group(CDB_DATA& folder, std::string_view group);
bool cdbi_gr_set_group_wp(CDB_DATA& folder, std::string_view group, int protection);

struct AddColour {
  std::string_view name{};  // empty: the colour's own
  bool replaces = false;    // a colour of that name, which otherwise stays
  ColourValues values = ColourValues::plain;
  const GivenValues* given = nullptr;  // null: none
};
// The last one of its group.
bool cdbi_add_color(CDB_DATA& folder, std::string_view group, const ColourHandle& colour,
                    const AddColour& how = {});
bool cdbi_rem_col(CDB_DATA& folder, std::string_view group, std::string_view colour);

// From now on the group keeps values in this process, and in those in which its colours are entered.
bool cdb_gr_set_group_caching(CDB_DATA& folder, std::string_view group, std::string_view process);
// Adds one to the processes of such a group, or removes it with the values in it. Not while a colour is
// entered there.
bool cdb_gr_set_proc_support(CDB_DATA& folder, std::string_view group, std::string_view process,
                             bool isSupported);
