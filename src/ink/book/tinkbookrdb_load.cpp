/*
 * Reads the files of a book and keeps it in step with them. Read collects everything in a Content,
 * as deep as asked, and Install then puts it into the book in one go, so a failed read leaves the
 * inks as they were. Opening reads just the lists, LoadInks adds the inks, and tints follow when
 * an ink asks for them. Lock is the gate to changes: it takes the file lock, rereads what others
 * have written, and refuses a book that isn't whole.
 */
#include <algorithm>

#include "colourdb/cdb_data.h"
#include "ink/book/group_colours.h"
#include "ink/book/position_file.h"
#include "ink/book/tinkbookrdb.h"
#include "library/tlibrary.h"
#include "platform/files/locks.h"
#include "platform/text/messages.h"
#include "platform/text/names.h"

// Reading the files of a book, and following them.

using TQor::InkBookType;
using namespace TQor::InkBook;

namespace {

// What tells more of the inks, and what is said when it cannot be read.
constexpr std::pair<TIdbGroup::File, std::string_view> kDetails[] = {
    {TIdbGroup::File::solids, "Can not load inkonwhite file for group "},
    {TIdbGroup::File::grounds, "Can not load blackandwhite file for group "},
    {TIdbGroup::File::tints, "Can not load ksras file for group "},
    {TIdbGroup::File::marks, "Can not load mod file for group "}};

// The result is always false, so a caller can report a problem and clear its flag in one
// assignment.
bool Tell(std::string_view text, std::string_view book) {
  error_mess_fl(std::string(text).append(book));
  return false;
}

}  // namespace

// States holds what the files looked like before they were read, so a write in the meantime shows
// up as a difference later.
struct TInkBookRdb::Content {
  PositionFile positions{};
  InkBookType type = InkBookType::Local;
  TIdbGroup group{};
  int area = 0;
  FileStates states{};
  std::vector<std::pair<InkHandle, TBookPosition>> inks{};
  // This tells a book without inks from one of which only the lists were read; Install makes
  // isRead_ of it.
  bool hasInks = false;
  bool isWhole = true;
};

// ---- reading ----

std::shared_ptr<TInkBookRdb> TInkBookRdb::Open(std::shared_ptr<TLibrary> library, std::string_view name) {
  // The book must belong to a shared_ptr, because MakeInk asks for weak_from_this. The constructor
  // is private, which rules out make_shared.
  const std::shared_ptr<TInkBookRdb> book(new TInkBookRdb(std::move(library), name));
  auto content = book->Read(Depth::lists);
  if (!content) return nullptr;
  book->isStored_ = true;
  book->Install(std::move(*content));
  return book;
}

bool TInkBookRdb::LoadInks() {
  // A detached book is not read again: Detach has cleared isRead_, so the answer is false.
  if (isRead_ || isDetached_) return isRead_;
  auto content = Read(Depth::inks);
  if (!content) return false;
  Install(std::move(*content));
  return true;
}

std::optional<TInkBookRdb::Content> TInkBookRdb::Read(Depth depth) {
  // Nearly always the colour folder has the name of the book; only the positions tell another one.
  constexpr int kMostNames = 2;
  // The first round assumes the current group name. If book "A" names the group "B" in its
  // positions, the folder of "A" is dropped and the second round reads everything again with that
  // of "B". Should the name differ once more, the read fails.
  for (int i = 0; i < kMostNames; ++i) {
    if (!colours_) colours_ = cdb_open(GetLibrary(), GetColourFolder(groupName_));
    std::optional<Content> content;
    if (colours_)
      ReadTogether(*colours_, [&] { content = ReadFiles(depth); });
    else
      content = ReadFiles(depth);
    if (!content || EqualsCi(content->positions.group, groupName_)) return content;
    groupName_ = content->positions.group;
    colours_.reset();
  }
  return std::nullopt;
}

std::optional<TInkBookRdb::Content> TInkBookRdb::ReadFiles(Depth depth) {
  // The lists are indispensable. Problems found in the later steps only make the content
  // incomplete.
  auto content = ReadLists();
  if (!content || depth == Depth::lists) return content;
  ReadDetails(*content);
  if (depth == Depth::inks) ReadInks(*content);
  return content;
}

std::optional<TInkBookRdb::Content> TInkBookRdb::ReadLists() {
  const TLibrary& library = *GetLibrary();
  Content content;
  const auto found = FindPositions(library, name_);
  // Before anything is read: what changes meanwhile is read again the next time.
  if (found) content.states = LookAgain({{found->file, {}}});
  const auto positionText = found ? ReadFile(found->file) : std::nullopt;
  auto positions = positionText ? PositionFile::Parse(*positionText, name_) : std::nullopt;
  if (!positions) {
    Tell("TInkBookRdb::LoadPosFile : Unable to load position file for group ", name_);
    return std::nullopt;
  }
  content.positions = std::move(*positions);
  // Any other type that the position file suggests is treated as Local.
  if (found->type == InkBookType::ColourLibrary) content.type = found->type;

  const std::string& group = content.positions.group;
  // A list of inks in the read area takes precedence over one in the write area, and ReadDetails
  // then takes the other files from the same area.
  const bool isShipped =
      IsExistingNonDirectory(TIdbGroup::GetPath(library, group, TIdbGroup::File::inks, "r"));
  content.area = isShipped ? 1 : 0;
  const fs::path inks = TIdbGroup::GetPath(library, group, TIdbGroup::File::inks, isShipped ? "r" : "w");
  // Merge keeps entries that are already there, so the state noted before the positions were read
  // is not overwritten by a later one. The path from GetPositionFile is watched too when the
  // positions were found elsewhere, so a file that appears there is noticed.
  content.states.merge(LookAgain({{GetPositionFile(library, name_, content.type), {}}, {inks, {}}}));
  const auto text = ReadFile(inks);
  if (text && content.group.Read(TIdbGroup::File::inks, *text, group)) return content;
  Tell("TInkBookRdb::TInkBookRdb : Unable to get the inks of group ", name_);
  return std::nullopt;
}

void TInkBookRdb::ReadDetails(Content& content) {
  const TLibrary& library = *GetLibrary();
  const std::string& group = content.positions.group;
  for (const auto& [file, problem] : kDetails) {
    const fs::path path = TIdbGroup::GetPath(library, group, file, content.area == 1 ? "r" : "w");
    // Without it no ink is marked.
    if (file == TIdbGroup::File::marks && !IsExistingNonDirectory(path)) continue;
    const auto text = ReadFile(path);
    // Reading goes on after a problem, so as much as possible can be shown, but Lock will refuse
    // to change the book.
    if (!text || !content.group.Read(file, *text, group))
      content.isWhole = Tell("TIdbGroup::LoadFromFile : " + std::string(problem), group);
  }
}

void TInkBookRdb::ReadInks(Content& content) {
  const TIdbGroup& group = content.group;
  content.hasInks = true;
  std::map<std::string_view, TBookPosition, LessCi> positions;
  // If a name occurs twice, emplace keeps the first position. Letter case makes no difference.
  for (const auto& [name, position] : content.positions.inks) positions.emplace(name, position);
  // With positions for "cyan" and "gold" but only "cyan" in the group, this is false and the book
  // isn't whole.
  const bool hasAll =
      std::ranges::all_of(positions, [&](const auto& placed) { return group.inks.contains(placed.first); });
  // Then nothing was lost, whatever number of inks the positions tell.
  const bool arePlaced = content.positions.placesAll || positions.size() == group.inks.size();
  bool hasColours = true;
  for (const auto& [name, ink] : group.inks) {
    const auto placed = positions.find(name);
    // An ink without a position still gets into the book, with an empty one.
    content.inks.emplace_back(MakeInk(group, ink),
                              placed == positions.end() ? TBookPosition() : placed->second);
    // The colours are looked up only until the first ink lacks them, as one is enough to spoil the
    // whole.
    hasColours = hasColours && colours_ && HasColours(*colours_, ink);
  }
  content.isWhole =
      content.isWhole && content.positions.isWhole && group.IsWhole() && hasAll && arePlaced && hasColours;
}

InkHandle TInkBookRdb::MakeInk(const TIdbGroup& group, const TIdbGroup::Ink& stored) {
  TInk::Description description{.name = stored.name,
                                .book = name_,
                                .abbreviation = stored.abbreviation,
                                .type = stored.type,
                                .opacity = stored.opacity,
                                .isModified = stored.isModified,
                                .hasExtraMeasurements = stored.hasExtraMeasurements,
                                .printingTechnique = group.printingTechnique};
  const ColourHandle colour = colours_ ? GetSolid(*colours_, stored) : nullptr;
  // Without a measured spectrum there are no tints to fetch later, so this ink gets its colour and
  // its printed values at once.
  if (!stored.IsMeasured() || !cdb_color_is_spec(colour))
    return std::make_shared<TInk>(GetLibrary(), std::move(description), colour, nullptr,
                                  GetPrinted(GetLibrary(), stored));

  Spectrum solid;
  std::ranges::copy(colour->GetStoredValues(), solid.begin());
  // The ink may outlive the book, and the book holds the ink, so a shared pointer here would keep
  // both alive for good. Name and solid are copied to check later that the files still hold the
  // same ink.
  auto readTints = [book = weak_from_this(), name = stored.name, solid] {
    const auto open = book.lock();
    return open ? open->LoadInkTints(name, solid) : nullptr;
  };
  return std::make_shared<TInk>(GetLibrary(), std::move(description), solid, std::move(readTints));
}

std::shared_ptr<const TRealInk> TInkBookRdb::LoadInkTints(const std::string& name, const Spectrum& solid) {
  if (!colours_) return nullptr;
  std::shared_ptr<const TRealInk> tints;
  ReadTogether(*colours_, [&] {
    // While the book is locked, others don't write and group_ is up to date. Otherwise only group_
    // and groupSeen_ are renewed here; lastSeen_ stays, so IsModifiedOnDisk still reports that the
    // inks in the table are old.
    if (!lock_ && LookAgain(groupSeen_) != groupSeen_)
      if (auto content = ReadFiles(Depth::texts)) {
        group_ = std::move(content->group);
        groupSeen_ = std::move(content->states);
      }
    const auto stored = group_.inks.find(name);
    tints = stored == group_.inks.end() ? nullptr : ReadInkTints(*colours_, stored->second);
  });
  // Others may have stored another ink of that name.
  return tints && tints->GetSolid() == solid ? tints : nullptr;
}

// Whatever was pending in changedInks_ is lost here, so this must not run on a book that is being
// edited.
void TInkBookRdb::Install(Content content) {
  table_.Clear(content.positions.dimensions);
  keysOfColours_.clear();
  // The letter case of the group is that of the book.
  if (EqualsCi(content.positions.group, name_)) name_ = content.positions.group;
  groupName_ = content.positions.group;
  guiName_ = content.positions.guiName;
  type_ = content.type;
  dimensions_ = content.positions.dimensions;
  version_ = content.positions.version;
  area_ = content.area;
  isRead_ = content.hasInks;
  isWhole_ = content.isWhole;
  group_ = std::move(content.group);
  // Both start equal. They part when LoadInkTints rereads the texts without the inks.
  lastSeen_ = groupSeen_ = std::move(content.states);
  lastModified_.reset();
  for (auto& [ink, position] : content.inks) PutInk(std::move(ink), position);
  changedInks_.clear();
}

// ---- following the files ----

TInkBookRdb::FileStates TInkBookRdb::LookAgain(FileStates files) {
  // The map is a copy of which only the states are renewed. A missing file has an empty state, so
  // its appearance or removal counts as a change.
  for (auto& [file, state] : files) state = GetFileState(file);
  return files;
}

bool TInkBookRdb::IsModifiedOnDisk() const { return LookAgain(lastSeen_) != lastSeen_; }

void TInkBookRdb::ReloadFromDisk() {
  // A reload during an edit would throw away the unsaved changes.
  if (lock_ || isDetached_ || !IsModifiedOnDisk()) return;
  // The book is read as deep as before, so one that was merely opened doesn't load its inks here.
  // After a failure the states are still noted, or the same damaged files would be read again at
  // each call.
  if (auto content = Read(isRead_ ? Depth::inks : Depth::lists)) {
    Install(std::move(*content));
  } else {
    // What is known stays, but nothing is stored over the damage.
    lastSeen_ = LookAgain(lastSeen_);
    isWhole_ = false;
  }
  GetLibrary()->RaiseChangeNumber();
}

void TInkBookRdb::Detach() {
  // A second call does nothing.
  if (std::exchange(isDetached_, true)) return;
  table_.Clear({});
  keysOfColours_.clear();
  // Unsaved changes end here, and without isRead_ nobody takes the empty table for the contents.
  isRead_ = isChanged_ = false;
  lock_.reset();
}

// ---- locking ----

fs::path TInkBookRdb::GetLockFile() const {
  // The lock is named after the group, as are the colour folder and most of the files it guards.
  return GetLibrary()->GetPath("idb", "idb_" + TQor_EncodeIllegalCharacters(groupName_), "lock", "w");
}

bool TInkBookRdb::IsLockedFromOutside() const { return !lock_ && flock_held(GetLockFile()); }

ChangeOutcome TInkBookRdb::RefuseLocked() const {
  return Refuse("cannot be changed now. " + WhyNotLocked(GetLockFile()));
}

ChangeOutcome TInkBookRdb::Lock() {
  // Only the first change takes the lock; later ones find it and go on without reading anything.
  if (lock_) return {};
  if (isDetached_) return Refuse("is closed");
  GetLibrary()->MakeProduct("idb", TLibrary::Areas::onlyWritable);
  // Who has seen it free may still come second, for a moment.
  const auto lock = flock_get(GetLockFile(), kPatience);
  if (!lock) return RefuseLocked();
  // What others wrote before is read only now that they can't write any more.
  if (!isRead_ || !isWhole_ || IsModifiedOnDisk()) {
    // Damaged files are read again even if they look unchanged to this book, as somebody may have
    // repaired them.
    auto content = Read(Depth::inks);
    if (!content) return Refuse("has damaged files, or none");
    Install(std::move(*content));
  }
  // Until the last step the lock is held by a local variable, so this return and the one above
  // free the files again.
  if (!isWhole_) return Refuse("has damaged files or lacks some, and nothing is stored over them");
  lock_ = lock;
  return {};
}

ChangeOutcome TInkBookRdb::PrepareForEdit() { return Lock(); }

std::shared_ptr<FileLock> TInkBookRdb::HoldFiles() {
  if (lock_) return lock_;
  // The lock moves to the caller and the book doesn't count as being edited: the files are free
  // once the caller lets go. Asking first whether others hold it spares the wait in Lock.
  return IsLockedFromOutside() || !Lock() ? nullptr : std::exchange(lock_, nullptr);
}
