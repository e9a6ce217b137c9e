/*
 * Stores a book, copies it under another name, deletes it or moves its files away. Flush writes
 * the position file alone when no ink has changed; otherwise StoreEverything first puts the
 * colours into the colour folder and then hands over all text files in one update. SaveAs fills a
 * second book through the same steps, so its files are touched only by its own Flush. Files are
 * found by the group name that the positions tell, which can differ from the name of the book.
 */
#include <algorithm>
#include <boost/filesystem/operations.hpp>

#include "ink/book/group_colours.h"
#include "ink/book/position_file.h"
#include "ink/book/tinkbookrdb.h"
#include "ink/presses_of_inks.h"
#include "library/tlibrary.h"
#include "platform/files/locks.h"
#include "platform/text/names.h"
#include "platform/text/topic_text.h"

using namespace TQor::InkBook;

namespace {

// Of the group after which the files of the book are named. Nothing for a damaged file.
std::optional<std::string> ReadGroupName(const fs::path& positions) {
  const auto text = ReadFile(positions);
  std::string group;
  // The group name is stored encoded, so it is decoded before anyone compares it or builds paths
  // from it.
  if (!text || !str_search_rdb(TopicText::Parse(*text), "General", "colourgroup", group)) return std::nullopt;
  return TQor_DecodeIllegalCharacters(group);
}

// The files of the write area, first those by which the book is found.
std::vector<fs::path> ListFilesOf(const TLibrary& library, std::string_view group) {
  std::vector<fs::path> files;
  // A position file is named after its book, not its group, so each one has to be opened to see
  // whether it belongs here. These come first in the list, which MoveFiles relies on.
  for (fs::path& file : ListFiles(library.GetPath("idb", {}, {}, "w"), "res"))
    if (file.stem().native().ends_with("_pos"))
      if (const auto named = ReadGroupName(file); named && EqualsCi(*named, group))
        files.push_back(std::move(file));
  for (const TIdbGroup::File file : TIdbGroup::kFiles)
    if (fs::path path = TIdbGroup::GetPath(library, group, file); IsExistingNonDirectory(path))
      files.push_back(std::move(path));
  return files;
}

}  // namespace

// ---- saving ----

ChangeOutcome TInkBookRdb::Flush() {
  if (isDetached_) return Refuse("is closed");
  if (isChanged_) {
    // Pages and moves leave no entry in changedInks_. If it is empty, the colours and the other
    // files are already as they should be.
    const bool isLaidOutOnly = isStored_ && changedInks_.empty();
    // On failure the changes and the lock are kept, so Flush can be tried again.
    if (!(isLaidOutOnly ? StorePositions() : StoreEverything()))
      return Refuse("could not be saved in the folder " +
                    Ostrel::ToUTF8String(GetLibrary()->GetPath("idb", {}, {}, "w")));
    version_ = 0;  // which is not stored
    // The states are taken after writing, so the book doesn't mistake its own files for those of
    // others.
    lastSeen_ = groupSeen_ =
        LookAgain({{GetPositionFile(*GetLibrary(), name_, type_), {}},
                   {TIdbGroup::GetPath(*GetLibrary(), groupName_, TIdbGroup::File::inks), {}}});
    lastModified_.reset();
    isStored_ = true;
    isChanged_ = false;
    changedInks_.clear();
    SetNewNames({}, FetchedUsers::follow);
  }
  // An unchanged book gets here directly: for it, Flush just ends the edit.
  lock_.reset();
  return {};
}

ChangeOutcome TInkBookRdb::KeepPrintedColours() {
  if (!LoadInks()) return Refuse("has damaged files, or none");
  std::vector<InkHandle> inks = table_.GetInks();
  // What remains are inks that have a printed colour in memory but none in their stored entry.
  std::erase_if(inks, [this](const InkHandle& ink) {
    const auto stored = group_.inks.find(ink->GetName());
    return !ink->GetPrintedColour() || stored == group_.inks.end() || !stored->second.printed.empty();
  });
  // This must be noted before the loop, since ReplaceInk sets isChanged_ itself.
  const bool hasChanges = isChanged_;
  // Replacing an ink with itself puts its key into changedInks_, and so its colours are stored
  // anew.
  for (const InkHandle& ink : inks)
    if (ChangeOutcome kept = ReplaceInk(ink->GetName(), *ink); !kept) return kept;
  // If there were unsaved changes before, storing is left to whoever made them.
  return inks.empty() || hasChanges ? ChangeOutcome() : Flush();
}

std::string TInkBookRdb::FormatPositions() const {
  PositionFile file{.group = groupName_, .dimensions = dimensions_};
  // A name for display that differs from the book name at most in letter case is not written.
  if (!EqualsCi(guiName_, name_)) file.guiName = guiName_;
  for (const auto& [position, ink] : GetPlacedInks()) file.inks.emplace_back(ink->GetName(), position);
  return file.Format();
}

bool TInkBookRdb::StorePositions() {
  return SaveFile(GetPositionFile(*GetLibrary(), name_, type_), FormatPositions());
}

bool TInkBookRdb::StoreEverything() {
  // A new book needs its colour folder before anything can be stored in it.
  if (!isStored_ && !MakeColourFolder()) return false;
  if (!colours_ || !cdb_lock_for_write(*colours_)) return false;
  // The changes are made to a copy. The member group_ takes it over only after the files are
  // written, so a failure leaves it as the files tell it.
  auto group = StoreColours();
  if (group) {
    std::vector<JointFiles::Change> changes;
    for (const TIdbGroup::File file : TIdbGroup::kFiles)
      changes.push_back({TIdbGroup::GetPath(*GetLibrary(), groupName_, file), group->Format(file)});
    changes.push_back({GetPositionFile(*GetLibrary(), name_, type_), FormatPositions()});
    // Renamings go into the same update as the files, so neither is stored without the other.
    if (auto newNames = RecordNewNames()) changes.push_back(*std::move(newNames));
    if (cdb_update_group(*colours_, changes)) {
      group_ = std::move(*group);
      return true;
    }
  }
  cdb_unlock(*colours_);
  // A book that was never stored gives up its folder, and the next attempt makes it from scratch.
  if (!isStored_) RemoveColourFolder();
  return false;
}

// Of a new book. Another program may have stored one of that name meanwhile.
bool TInkBookRdb::MakeColourFolder() {
  // The lock of this book is held, but a book of that name may have been stored before it was
  // taken.
  if (FindPositions(*GetLibrary(), name_)) return false;
  RemoveColourFolder();  // that a former book has left
  const std::string folder = GetColourFolder(groupName_);
  GetLibrary()->MakeProduct(folder, TLibrary::Areas::onlyWritable);
  if (!cdbi_gr_create_group(GetLibrary(), folder)) return false;
  colours_ = cdb_open(GetLibrary(), folder);
  return colours_ && AddBookGroups(*colours_, groupName_);
}

void TInkBookRdb::RemoveColourFolder() {
  // The book lets go of the folder before the folder is deleted.
  colours_.reset();
  TLibrary::RemoveDirectoryTree(GetLibrary()->GetPath(GetColourFolder(groupName_), {}, {}, "w"));
}

// What the files shall tell; nothing when a colour cannot be stored.
std::optional<TIdbGroup> TInkBookRdb::StoreColours() const {
  TIdbGroup group = group_;
  // All removals come before the first addition, so that new colours can't be hit by the removal
  // of old ones. After renaming "gold" to "amber", this loop removes what "gold" had and the next
  // one stores "amber".
  for (const auto& [key, given] : changedInks_) {
    const auto former = group.inks.find(key);
    if (former == group.inks.end()) continue;
    if (!RemoveInkColours(*colours_, former->second)) return std::nullopt;
    group.inks.erase(former);
  }
  for (const auto& [key, given] : changedInks_) {
    const InkHandle ink = table_.GetInk(key);
    // This key belongs to an ink that is gone; the first loop has done all there is to do.
    if (!ink) continue;
    auto stored = AddInkColours(*colours_, groupName_, *ink, given);
    if (!stored) return std::nullopt;
    group.inks.emplace(ink->GetName(), std::move(*stored));
  }
  return group;
}

// ---- a copy under another name ----

ChangeOutcome TInkBookRdb::SaveAs(std::string_view name, std::string_view guiName) {
  // Under its own name there is nothing to copy: at most the name for display changes, and the
  // book is stored.
  if (EqualsCi(name, name_)) {
    const auto rename = [&] {
      guiName_ = guiName;
      return ChangeOutcome();
    };
    ChangeOutcome renamed = guiName == guiName_ ? ChangeOutcome() : Change(rename);
    return renamed ? Flush() : renamed;
  }
  if (!LoadInks()) return Refuse("has damaged files, or none");
  const Description description{std::string(name), std::string(guiName),     type_,
                                dimensions_,       group_.printingTechnique, group_.measurementCondition};
  // An existing book of that name is opened and its contents replaced; its type stays its own.
  const auto copy =
      FindPositions(*GetLibrary(), name) ? Open(GetLibrary(), name) : Create(GetLibrary(), description);
  if (!copy) return Refuse("cannot be copied to \"" + std::string(name) + "\"");
  if (copy->IsStored()) KeepInksOfPresses(*copy, *this);
  // ChangeInks checks the protection of the target. If copying fails midway, the half-filled book
  // exists only in memory, and it goes without a Flush.
  ChangeOutcome copied = copy->ChangeInks([&] { return copy->BecomeCopy(*this, description); });
  return copied ? copy->Flush() : copied;
}

ChangeOutcome TInkBookRdb::BecomeCopy(const TInkBookRdb& other, const Description& description) {
  // TakeInk leaves an entry for each former ink, so its stored colours are removed even when the
  // copy has no ink of that name.
  for (const InkHandle& ink : table_.GetInks()) TakeInk(JsonHelpers::ToLower(ink->GetName()));
  guiName_ = description.guiName;
  dimensions_ = description.dimensions;
  group_.printingTechnique = description.printingTechnique;
  group_.measurementCondition = description.measurementCondition;
  table_.Clear(dimensions_);
  for (const InkHandle& ink : other.table_.GetInks()) {
    TInk::Description own = ink->GetDescription();
    own.book = name_;
    InkHandle copy = MakeStorable(GetLibrary(), *ink, std::move(own));
    if (!copy) return Refuse("cannot take the ink \"" + ink->GetName() + "\", whose colours are damaged");
    const std::string key = JsonHelpers::ToLower(ink->GetName());
    // This replaces the empty entry that TakeInk may have left, and includes values that the other
    // book has not stored yet.
    changedInks_[key] = other.GetGivenValues(key);
    PutInk(std::move(copy), other.table_.GetPosition(key));
  }
  return {};
}

// ---- removal ----

ChangeOutcome TInkBookRdb::Destroy(const std::shared_ptr<TLibrary>& library, std::string_view name) {
  const auto found = FindPositions(*library, name);
  const auto group = found ? ReadGroupName(found->file) : std::nullopt;
  // This object serves only for the path of the lock and for the messages. It gets the name of the
  // group, because the lock file is named after that.
  const TInkBookRdb book(library, group.value_or(std::string(name)));
  if (!group) return book.Refuse("has a damaged list of positions, or none");
  const auto lock = flock_get(book.GetLockFile());
  if (!lock) return book.RefuseLocked();

  // All at once where there is a colour folder, so that nobody meets a part of the book.
  std::vector<JointFiles::Change> removals;
  // A change without contents stands for the removal of the file.
  for (const fs::path& file : ListFilesOf(*library, *group)) removals.push_back({file, std::nullopt});
  const std::string folder = GetColourFolder(*group);
  const auto colours = cdb_open(library, folder);
  // Without a colour folder, or when the joint removal fails, the files are deleted one after the
  // other.
  if (!colours || !cdb_update_group(*colours, removals))
    for (const auto& removal : removals) TLibrary::RemoveFile(removal.file);
  TLibrary::RemoveDirectoryTree(library->GetPath(folder, {}, {}, "w"));
  // Success means that the book can't be found any more. Positions that remain, for instance in
  // the read area, make this a refusal.
  return FindPositions(*library, name)
             ? book.Refuse("could not be removed from " + Ostrel::ToUTF8String(found->file))
             : ChangeOutcome();
}

bool TInkBookRdb::MoveFiles(const fs::path& folder) {
  // Lock also refuses damaged books. What is not yet flushed doesn't get into the moved files.
  if (!Lock()) return false;
  const TLibrary& library = *GetLibrary();
  std::vector<fs::path> files = ListFilesOf(library, groupName_);
  const fs::path colours = library.GetPath(GetColourFolder(groupName_), {}, {}, "w");
  // The colour folder goes last, after the files by which the book is found.
  if (IsDirectory(colours)) files.push_back(colours);
  for (const fs::path& file : files) {
    const fs::path target = folder / file.filename();
    // Something of the same name from an earlier move would be in the way of the rename.
    TLibrary::RemoveDirectoryTree(target);
    boost::system::error_code failure;
    fs::rename(file, target, failure);
    // The loop runs over references, so comparing addresses tells the first file. If it can't be
    // moved, nothing has been moved yet and the book stays usable; later failures don't stop the
    // move.
    if (failure && &file == &files.front()) return false;  // without the first the book is gone
  }
  // The files are no longer where the book would look for them, so it is closed, and its lock
  // ends.
  Detach();
  return true;
}
