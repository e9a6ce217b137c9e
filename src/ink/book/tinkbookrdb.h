#pragma once

#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "ink/book/ink_table.h"
#include "ink/book/tidbgroup.h"
#include "ink/book/tinkbook.h"
#include "platform/files/files.h"

class CDB_DATA;
class FileLock;
struct PositionFile;

// An ink book of the older kind: one resource file lays out its pages, others tell of its inks, and their
// colours lie in a colour folder. All of them change together.
//
// In the read area its inks are what they are; only pages and positions can change.
class TInkBookRdb final : public TInkBook, public std::enable_shared_from_this<TInkBookRdb> {
 public:
  struct Description {
    std::string name, guiName{};
    TQor::InkBookType type = TQor::InkBookType::Local;
    TBookDimensions dimensions{};
    std::string printingTechnique = "cromalin", measurementCondition{};
  };
  // In memory until Flush, but with the lock of its files. Null, with a message, for a name that makes no
  // files, for a book without a place, and for types that such books don't have.
  static std::shared_ptr<TInkBookRdb> Create(std::shared_ptr<TLibrary> library, Description description);
  // Null, with a message, when it has no files or their lists of inks are damaged.
  static std::shared_ptr<TInkBookRdb> Open(std::shared_ptr<TLibrary> library, std::string_view name);
  // Deletes the files of the write area. False when somebody is changing them, or they stay.
  static bool Destroy(const std::shared_ptr<TLibrary>& library, std::string_view name);
  ~TInkBookRdb() override;

  // ---- what it is: tinkbookrdb.cpp ----
  std::string GetBookName() const override { return name_; }
  std::string GetGuiName() const override { return guiName_; }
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

  int GetNumberOfInks() override;
  std::vector<InkHandle> GetInks() override;
  InkHandle GetInk(std::string_view nameOrAbbreviation) override;
  InkHandle FindInk(TBookPosition position) override;
  TBookPosition GetPositionOfInk(std::string_view name) override;
  std::string GetInkGuiName(std::string_view) override { return {}; }
  TBookPosition GetFreePosition(TBookPosition start, WhenFull whenFull) override;
  TBookPosition GetFreePositionAtEnd() override;
  void FindClosestInks(const TInk& reference, TQor::DifferenceFunction difference, int most, Closest& closest,
                       const Progress& progress = {}) override;

  // ---- reading, and following the files ----
  bool IsLockedFromOutside() const override;
  bool IsModifiedOnDisk() const override;
  // Takes over what others have written, unless it has changes of its own.
  void ReloadFromDisk();
  void Detach() override;

  // ---- changing it: tinkbookrdb_edit.cpp ----
  bool PrepareForEdit() override;
  bool SetWriteProtected(bool isProtected) override;  // at once, in the file
  bool AddPage() override;
  using TInkBook::AddInk;
  bool AddInk(const TInk& ink, TBookPosition position, std::string_view name, AddInkOptions options) override;
  bool ReplaceInk(std::string_view name, const TInk& ink) override;
  bool RenameInk(std::string_view name, std::string_view newName) override;
  bool MoveInk(TBookPosition from, TBookPosition to) override;
  bool RemoveInk(std::string_view name) override;

  // ---- storing it: tinkbookrdb_save.cpp ----
  bool Flush() override;
  bool SaveAs(std::string_view name, std::string_view guiName) override;

 private:
  std::string name_, guiName_;
  TQor::InkBookType type_ = TQor::InkBookType::Local;
  TBookDimensions dimensions_;
  int version_ = 0, area_ = 0;
  bool isStored_ = false;
  TIdbGroup group_;  // as it is stored
  InkTable table_;
};
