#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "colourdb/cdb_data.h"
#include "ink/book/ink_table_book.h"
#include "ink/book/tidbgroup.h"
#include "platform/files/files.h"

class FileLock;

// An ink book of the older kind: one resource file lays out its pages, others tell of its inks, and their
// colours lie in a colour folder. All of them change together.
//
// In the read area its inks are what they are; only pages and positions can change.
class TInkBookRdb final : public InkTableBook, public std::enable_shared_from_this<TInkBookRdb> {
 public:
  struct Description {
    std::string name, guiName{};
    TQor::InkBookType type = TQor::InkBookType::Local;
    TBookDimensions dimensions{};
    std::string printingTechnique = "cromalin", measurementCondition{};
  };
  // In memory until Flush, but with the lock of its files. Null, with a message, for a name that makes no
  // files, for a book without a place, and for types that such books don't have.
  static std::shared_ptr<TInkBookRdb> Create(std::shared_ptr<TLibrary> library, const Description& book);
  // Null, with a message, when it has no files or their lists of inks are damaged.
  static std::shared_ptr<TInkBookRdb> Open(std::shared_ptr<TLibrary> library, std::string_view name);
  // Deletes its files.
  static ChangeOutcome Destroy(const std::shared_ptr<TLibrary>& library, std::string_view name);
  // Moves its files of the write area into a folder: then it is gone. False when they stay.
  bool MoveFiles(const fs::path& folder);
  ~TInkBookRdb() override;

  // ---- what it is: tinkbookrdb.cpp ----
  std::string GetBookName() const override { return name_; }
  std::string GetGuiName() const override { return guiName_.empty() ? name_ : guiName_; }
  TQor::InkBookType GetInkBookType() const override { return type_; }
  int GetArea() const override { return area_; }
  bool IsStored() const override { return isStored_; }
  TBookDimensions GetDimensions() const override { return dimensions_; }
  std::string GetMeasurementCondition() const override { return group_.measurementCondition; }
  const std::string& GetPrintingTechnique() const { return group_.printingTechnique; }
  int GetVersionNumber() const override { return version_; }
  std::string GetContentHash(bool& failed) override;
  std::int64_t GetLastModificationDate() override;
  bool IsWriteProtected() const override { return group_.isWriteProtected; }
  bool IsSystemWriteProtected() const { return group_.isSystemWriteProtected; }

  InkHandle GetInk(std::string_view nameOrAbbreviation) override;
  InkHandle FindInk(TBookPosition position) override;
  std::string GetInkGuiName(std::string_view) override { return {}; }
  const ConversionTables& GetConversionTables() override;  // tinkbookrdb_tables.cpp

  // ---- reading, and following the files: tinkbookrdb_load.cpp ----
  bool LoadInks() override;
  bool IsLockedFromOutside() const override;
  ChangeOutcome RefuseLocked() const override;
  bool IsModifiedOnDisk() const override;
  // Takes over what others have written, unless it is being changed here.
  void ReloadFromDisk();
  ChangeOutcome PrepareForEdit() override;
  std::shared_ptr<FileLock> HoldFiles() override;
  bool IsBeingEdited() const { return lock_ != nullptr; }
  void Detach() override;

  // ---- changing it: tinkbookrdb_edit.cpp ----
  ChangeOutcome SetWriteProtected(bool isProtected) override;  // at once, and only a stored book
  ChangeOutcome AddPage() override;
  using TInkBook::AddInk;
  ChangeOutcome AddInk(const TInk& ink, TBookPosition position, std::string_view name,
                       AddInkOptions options) override;
  ChangeOutcome ReplaceInk(std::string_view name, const TInk& ink) override;
  ChangeOutcome RenameInk(std::string_view name, std::string_view newName) override;
  ChangeOutcome MoveInk(TBookPosition from, TBookPosition to) override;
  ChangeOutcome RemoveInk(std::string_view name) override;

  // ---- storing it: tinkbookrdb_save.cpp ----
  ChangeOutcome Flush() override;
  ChangeOutcome KeepPrintedColours() override;
  ChangeOutcome SaveAs(std::string_view name, std::string_view guiName) override;

 private:
  TInkBookRdb(std::shared_ptr<TLibrary> library, std::string_view name);

  // The files by which others notice changes.
  using FileStates = std::map<fs::path, std::optional<FileState>>;
  static FileStates LookAgain(FileStates files);

  // What was read at one time: the lists of inks, with all that the files tell of them, or with their solids.
  enum class Depth { lists, texts, inks };
  struct Content;
  std::optional<Content> Read(Depth depth);
  std::optional<Content> ReadFiles(Depth depth);
  std::optional<Content> ReadLists();
  void ReadDetails(Content& content);
  void ReadInks(Content& content);
  void Install(Content content);
  // With its tints.
  InkHandle HandOut(const std::function<InkHandle()>& find);
  InkHandle MakeInk(const TIdbGroup& group, const TIdbGroup::Ink& stored);
  // Null when the files no longer have an ink of that name and solid.
  std::shared_ptr<const TRealInk> LoadInkTints(const std::string& name, const Spectrum& solid);
  fs::path GetLockFile() const;
  ChangeOutcome Lock();

  // Makes a change once the files are locked. Unless it is made, the lock ends with it.
  ChangeOutcome Change(const std::function<ChangeOutcome()>& change);
  ChangeOutcome ChangeInks(const std::function<ChangeOutcome()>& change);
  // Whether an ink can have the name, in the place of the one that has the key.
  ChangeOutcome CanTakeInk(const std::string& name, std::string_view formerKey) const;
  void PutInk(InkHandle ink, TBookPosition position);
  // With what presses print an ink, as somebody has given it by hand.
  GivenValues GetGivenValues(const std::string& key) const;
  // Those of the ink, which goes.
  GivenValues TakeInk(const std::string& key);

  std::vector<std::pair<TBookPosition, InkHandle>> GetPlacedInks() const;  // in order of positions
  std::string FormatPositions() const;
  bool StorePositions();
  bool StoreEverything();
  bool MakeColourFolder();
  void RemoveColourFolder();
  std::optional<TIdbGroup> StoreColours() const;
  ChangeOutcome BecomeCopy(const TInkBookRdb& other, const Description& description);

  std::string name_, guiName_;
  std::string groupName_;  // after which the other files and the colour folder are named
  TQor::InkBookType type_ = TQor::InkBookType::Local;
  TBookDimensions dimensions_;
  int version_ = 0, area_ = 0;
  bool isStored_ = false, isDetached_ = false;

  std::shared_ptr<CDB_DATA> colours_;  // null when there is no such folder
  TIdbGroup group_;                    // as the files tell it
  FileStates groupSeen_;               // when that was read or written

  std::map<std::string, std::string> keysOfColours_;  // of inks, by the name that their colours have
  FileStates lastSeen_;                               // when the inks were read or written
  std::optional<std::int64_t> lastModified_;          // of all its files; looked up on first use
  bool isRead_ = false;
  bool isWhole_ = true;  // damaged files can be read as far as possible, but nothing is stored over them

  std::unique_ptr<ConversionTables> conversionTables_;
  int tablesChangeNumber_ = 0;  // of the library, when they were made

  std::shared_ptr<FileLock> lock_;  // from the first change to Flush
  bool isChanged_ = false;
  std::map<std::string, GivenValues> changedInks_;  // by key, also those that are gone
};
