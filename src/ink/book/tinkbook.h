#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "ink/tink.h"
#include "library/tqorobj.h"
#include "platform/text/change_outcome.h"
#include "tqor/colour.h"
#include "tqor/inkset.h"

class ConversionTables;
class FileLock;
class TInkBookJsonFactory;

struct TBookDimensions {
  int pages = -1, columns = -1, rows = -1;

  bool operator==(const TBookDimensions&) const = default;
};

// From 0; a page of -1 is no position. On a page the rows run fastest, then the columns.
struct TBookPosition {
  int page = -1, column = -1, row = -1;

  explicit operator bool() const { return page >= 0; }
  bool operator==(const TBookPosition&) const = default;
};

namespace TQor {

// Who uses the inks of a book.
struct InkReferences {
  std::vector<std::string> strategies, processes;
};

}  // namespace TQor

// A named collection of inks, laid out on pages of columns and rows. Names are compared in any letter case.
//
// Whoever works with a book holds the lock of the ink database meanwhile. Inks that a book handed out stay as
// they are when it changes.
class TInkBook : public TQorObj {
 public:
  using TQorObj::TQorObj;

  // What becomes of a book or ink that has the name of a new one.
  enum class Existing { keep, replace };

  // ---- the book ----
  virtual std::string GetBookName() const = 0;
  virtual std::string GetGuiName() const = 0;  // as people see it
  virtual TQor::InkBookType GetInkBookType() const = 0;
  virtual int GetArea() const = 0;  // 1 is "r", any other "w"
  bool IsInReadArea() const { return GetArea() == 1; }
  virtual bool IsStored() const = 0;  // or only in memory so far
  virtual TBookDimensions GetDimensions() const = 0;
  bool IsValidPosition(TBookPosition position) const;
  virtual std::string GetMeasurementCondition() const = 0;
  virtual int GetVersionNumber() const = 0;
  virtual std::string GetContentHash(bool& failed) = 0;  // `failed`: the inks cannot be read
  virtual std::int64_t GetLastModificationDate() = 0;    // seconds since 1970; -1 when never stored
  virtual bool IsWriteProtected() const = 0;
  virtual bool IsLockedFromOutside() const = 0;    // somebody else is changing it
  virtual ChangeOutcome RefuseLocked() const = 0;  // names the file that tells so
  virtual bool IsModifiedOnDisk() const = 0;       // since it was last read or written here
  // Whether a process or strategy of the library uses its inks. `users` receives all of them.
  bool IsReferenced(TQor::InkReferences& users) const;

  // ---- its inks ----
  virtual int GetNumberOfInks() = 0;
  // By name. Those of an older book have their tints only as long as nobody changes it.
  virtual std::vector<InkHandle> GetInks() = 0;
  virtual InkHandle GetInk(std::string_view nameOrAbbreviation) = 0;
  virtual InkHandle FindInk(TBookPosition position) = 0;
  virtual TBookPosition GetPositionOfInk(std::string_view name) = 0;
  virtual std::string GetInkGuiName(std::string_view ink) = 0;  // empty when it has none of its own
  // Their values on certain ink sets. They may be others after the next change.
  virtual const ConversionTables& GetConversionTables() = 0;
  // From the start on, or anywhere when that is no position. In a full book a new page may be added.
  enum class WhenFull { fail, addPage };
  virtual TBookPosition GetFreePosition(TBookPosition start, WhenFull whenFull) = 0;
  // Behind the last ink; none when that has the last place.
  virtual TBookPosition GetFreePositionAtEnd() = 0;

  // Those whose solid differs least, nearest first, added to `closest`, which is then sorted and cut to
  // `most`. The reference itself is left out. `progress` is asked in order of names whenever the percentage
  // has grown; true stops, which leaves what was found so far, unsorted.
  using Closest = std::vector<std::pair<InkHandle, double>>;
  using Progress = std::function<bool(int percent, const std::string& ink)>;
  virtual void FindClosestInks(const TInk& reference, TQor::DifferenceFunction difference, int most,
                               Closest& closest, const Progress& progress = {}) = 0;

  // ---- changing it ----
  // Changes are in memory until Flush. The first one takes the lock of the book's files, which others
  // respect, and Flush lets go of it. A change that is refused has changed nothing.
  virtual ChangeOutcome PrepareForEdit() = 0;  // takes over what changed on disk, and takes the lock
  // As long as somebody holds this, no other program changes a stored book; this one may. Null at once when
  // somebody else does.
  virtual std::shared_ptr<FileLock> HoldFiles() = 0;
  virtual ChangeOutcome SetWriteProtected(bool isProtected) = 0;
  virtual ChangeOutcome AddPage() = 0;

  struct AddInkOptions {
    bool replace = false;               // the ink that has the name gives way
    bool keepsStandardization = false;  // its part among the standards stays
  };
  // No position: the first free one, with a new page when needed.
  virtual ChangeOutcome AddInk(const TInk& ink, TBookPosition position, std::string_view name,
                               AddInkOptions options) = 0;
  ChangeOutcome AddInk(const TInk& ink, TBookPosition position, std::string_view name) {
    return AddInk(ink, position, name, {});
  }
  // At the same position.
  virtual ChangeOutcome ReplaceInk(std::string_view name, const TInk& ink) = 0;
  // Presses and strategies that name it go by its new name from Flush on.
  virtual ChangeOutcome RenameInk(std::string_view name, std::string_view newName) = 0;
  virtual ChangeOutcome MoveInk(TBookPosition from, TBookPosition to) = 0;
  virtual ChangeOutcome RemoveInk(std::string_view name) = 0;

  virtual ChangeOutcome Flush() = 0;
  // Before a press goes: earlier programs stored amounts of its inks without what they look like. Writes it
  // at once, unless the book has other changes, which are saved together with it.
  virtual ChangeOutcome KeepPrintedColours() = 0;
  // Stores a copy as a new local book, in the place of one that has the name. That one stays when it fails.
  virtual ChangeOutcome SaveAs(std::string_view name, std::string_view guiName) = 0;
  // Lets go of the files, without what is not saved. Inks that others hold stay whole.
  virtual void Detach() = 0;
};

// How a book of that name lies in the library, told without opening it. The files of the older kind count
// before those of the newer one unless the read area has a registry.
TQor::InkBookType GetTypeOfStoredBook(const TInkBookJsonFactory& jsonBooks, std::string_view name);
