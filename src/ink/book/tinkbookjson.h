#pragma once

#include <chrono>
#include <memory>
#include <nlohmann/json_fwd.hpp>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "ink/book/book_files.h"
#include "ink/book/ink_table_book.h"
#include "ink/book/packed_book.h"
#include "library/new_ink_names.h"
#include "platform/files/files.h"
#include "tqor/json_files.h"

class FilePacker;
struct BookDocuments;  // of a whole book: tinkbookjson_transfer.cpp
class TInkBookJsonFactory;
namespace TQor {
class CloudState;
struct TCloudColorObjectMetaData;
namespace InkBook {
struct TEvent;
}  // namespace InkBook
}  // namespace TQor

// An ink book that is kept as JSON documents: one in the registry of all books, which describes it, and files
// of its own for the inks, their tints, its conversion tables and, for a book shared through a repository,
// the changes that are not published yet. Each is read when it is needed.
class TInkBookJson final : public InkTableBook, public std::enable_shared_from_this<TInkBookJson> {
 public:
  using Json = nlohmann::json;
  static constexpr int kNewestVersion = 26200;       // later books are listed, but not read
  static constexpr int kFirstSharedVersion = 23000;  // of what was shared through a repository

  // A stored book with its entry in the registry of an area (1 is "r", any other "w"), or a new one.
  enum class Origin { stored, created };
  TInkBookJson(const std::shared_ptr<TInkBookJsonFactory>& factory, Json bookDocument, int area,
               Origin origin);
  ~TInkBookJson() override;

  // ---- what it is: tinkbookjson.cpp ----
  std::string GetBookName() const override;
  std::string GetGuiName() const override;
  TQor::InkBookType GetInkBookType() const override;
  TBookDimensions GetDimensions() const override;
  std::string GetMeasurementCondition() const override;
  int GetVersionNumber() const override;
  std::string GetContentHash(bool& failed) override;
  std::int64_t GetLastModificationDate() override;
  bool IsWriteProtected() const override;
  int GetArea() const override { return area_; }
  bool IsStored() const override { return isStored_; }
  TQor::EncryptionType GetEncryptionType() const;
  const Json& GetBookDocument() const { return *book_; }

  std::string GetInkGuiName(std::string_view ink) override;

  // ---- reading, and following the files: tinkbookjson_load.cpp ----
  // With the tints that belong to them.
  bool LoadInks() override;
  bool IsModifiedOnDisk() const override;
  bool IsLockedFromOutside() const override;
  ChangeOutcome RefuseLocked() const override;
  ChangeOutcome PrepareForEdit() override;
  std::shared_ptr<FileLock> HoldFiles() override;
  // Takes over another entry of the registry, and reads the files again on first use. Own changes stay.
  void SetBookDocument(Json bookDocument);
  void Detach() override;

  // ---- changing it: tinkbookjson_edit.cpp ----
  ChangeOutcome SetWriteProtected(bool isProtected) override;
  ChangeOutcome AddPage() override;
  using TInkBook::AddInk;
  ChangeOutcome AddInk(const TInk& ink, TBookPosition position, std::string_view name,
                       AddInkOptions options) override;
  ChangeOutcome ReplaceInk(std::string_view name, const TInk& ink) override;
  ChangeOutcome RenameInk(std::string_view name, std::string_view newName) override;
  ChangeOutcome MoveInk(TBookPosition from, TBookPosition to) override;
  ChangeOutcome RemoveInk(std::string_view name) override;
  // Into a book that nobody lists yet, protected or not. Inks that it has of the same names give way, with
  // their places. False when one of the books cannot be read.
  bool TakeInksOf(TInkBookJson& other);
  ChangeOutcome SetInkGuiName(std::string_view name, std::string_view guiName);
  ChangeOutcome SetInkMeasurementCondition(std::string_view name, std::string_view condition);
  ChangeOutcome SetInkAsMasterStandard(std::string_view name);
  ChangeOutcome SetInkAsDependentStandard(std::string_view name, const InkStandard& standard);
  ChangeOutcome ClearInkStandardizationData(std::string_view name);

  // ---- storing it: tinkbookjson_save.cpp ----
  ChangeOutcome Flush() override;
  ChangeOutcome KeepPrintedColours() override;

  // ---- values of its inks on certain ink sets: conversion_tables.h ----
  // Read on first use.
  const ConversionTables& GetConversionTables() override;
  // As ConversionTables::Set, and also in a protected book.
  ChangeOutcome SetConversionTableValues(TQor::InkSet inkSet, std::string_view table,
                                         std::string_view tableGuiName, std::string_view ink,
                                         std::vector<double> values);

  // ---- a book that is shared through a repository: tinkbookjson_cloud.cpp ----
  TQor::CloudState& GetCloudState() const;
  ChangeOutcome ConvertToLocalBook();  // from now on a local book like any other; writes it
  using CloudMetaData = std::shared_ptr<const TQor::TCloudColorObjectMetaData>;
  CloudMetaData GetCloudMetaData() const;
  // Changes that are not published: those since the last Flush, and those in the file.
  const std::vector<TQor::InkBook::TEvent>& GetEvents() const { return events_; }
  const std::vector<TQor::InkBook::TEvent>& GetStoredEvents();
  bool HasEventsForInk(std::string_view name);

  // As they are now: "book", "inks" and "tints". Null when they cannot be read.
  Json GetDocuments();
  // What makes this book of those, or of none. Nothing when it cannot be read.
  std::vector<TQor::InkBook::TEvent> GetChangesSince(const Json& former);
  // The inks that have other names than in a former version: each looks as it did, in the same place.
  NewInkNames FindNewNames(TInkBookJson& former);
  // From now on a shared book, of which those were published: whatever has changed since is an event. Writes
  // it.
  ChangeOutcome BeginSharing(const Json& published, CloudMetaData record);
  // Puts these into the place of the first stored events, and the record into that of the present one; the
  // caller holds the files. False when there are fewer, and when that cannot be written.
  bool ReplaceStoredEvents(std::size_t count, std::vector<TQor::InkBook::TEvent> events,
                           const CloudMetaData& record);

  // ---- the whole book under another name, in a stream or archive: tinkbookjson_transfer.cpp ----
  ChangeOutcome SaveAs(std::string_view name, std::string_view guiName) override;
  // The next two write the inks of these names alone, or all for none. The second answers nothing when the
  // book must not be copied.
  bool ToBinaryStream(std::ostream& out, const std::function<void(int percent)>& progress = {},
                      const std::vector<std::string>& inks = {});
  std::optional<PackedBook> Pack(const std::vector<std::string>& inks = {});
  bool ExportToArchive(FilePacker& packer, std::string& error);

 private:
  friend class TInkBookJsonFactory;

  // Every change begins with this: it takes over what changed on disk and locks the book's files. The lock
  // ends with it, unless the book had it before or the change was made.
  class Edit {
   public:
    explicit Edit(TInkBookJson& book, std::chrono::milliseconds patience = kPatience);
    ~Edit();
    explicit operator bool() const { return bool(lock_); }
    const ChangeOutcome& GetLock() const { return lock_; }
    void Done();

   private:
    TInkBookJson& book_;
    const bool wasLocked_;
    const ChangeOutcome lock_;
    bool isDone_ = false;
  };
  ChangeOutcome Lock(std::chrono::milliseconds patience = kPatience);
  void Unlock() { lock_.reset(); }

  // Makes a change, unless the book is protected. `change` checks everything before it changes anything.
  ChangeOutcome Change(const std::function<ChangeOutcome()>& change);
  ChangeOutcome CheckInkName(std::string_view name) const;  // whether files can have it
  // Changes the entry of an ink and records an event of that type, whose data are given but for the name.
  ChangeOutcome ChangeInk(std::string_view name, std::string_view event, Json data,
                          const std::function<void(Json& entry)>& change);
  void PutPage();
  // An ink in all documents and the table: what stands of it in the documents, null for no tints. One that
  // has the name gives way.
  struct InkDocuments;
  InkDocuments TakeInk(const std::string& key);
  void PutInk(InkDocuments ink);

  // Holds the lock of the files afterwards, also for a book that was only in memory so far.
  ChangeOutcome LockToStore(TInkBookJsonFactory& factory);
  InkBookFiles::Documents GetChangedDocuments();
  ChangeOutcome TellOthers(TInkBookJsonFactory& factory) const;
  ChangeOutcome RefuseUnwritten() const;

  // False also when the tints are damaged.
  bool LoadWhole();
  std::string TellDamage(InkBookFiles::Document document) const;
  ChangeOutcome RefuseDamaged() const;    // which names the file
  ChangeOutcome RefuseProtected() const;  // nothing is refused in a book that takes changes
  // The document of the inks for other places and times. Entries of earlier programs, which tell amounts of a
  // press alone, tell there what these look like.
  std::shared_ptr<Json> TellPrintedColours() const;
  ChangeOutcome CheckCopying();  // whether the book can and may be copied
  std::unique_ptr<BookDocuments> CopyAsLocalBook(const std::vector<std::string>& inks = {});
  // The document with the entries of these inks alone; itself for none.
  std::shared_ptr<Json> Select(const std::shared_ptr<Json>& document, const char* member,
                               const std::vector<std::string>& inks) const;
  // What describes a shared book from now on describes a protected local copy.
  static void EndSharing(Json& bookDocument);

  // The documents, the table and the inks in it always agree: entries that are no inks are left out. Damaged
  // tints are null. False, with nothing changed, for any other document.
  bool InstallInks(Json inks, std::shared_ptr<Json> tints);
  // Forgets what others have changed since it was read. False when the book is gone.
  bool RefreshFromDisk();
  void Forget();     // whatever was read is read again on first use
  void BecomeNew();  // no inks, and nothing to read

  // Of the files that change together.
  struct FileStates {
    std::optional<FileState> inks, tints;
    bool operator==(const FileStates&) const = default;
  };
  FileStates GetFileStates() const;

  // From its entry among the inks, and that among the tints.
  InkHandle MakeInk(const Json& entry) const;
  InkBookFiles GetFiles() const;
  // Only for a shared book.
  void RecordEvent(TQor::InkBook::TEvent event);

  // What the documents of inks and tints hold, by the names of the inks in lower case.
  static constexpr const char *kInks = "inks", *kTints = "tintAndOverprintData";

  std::weak_ptr<TInkBookJsonFactory> factory_;
  int area_;
  bool isStored_;
  std::shared_ptr<Json> book_, inks_, tints_;  // the last two null until they are read, and when damaged
  struct {
    bool book = false, inks = false, tints = false, conversionTables = false;
  } changed_;
  std::shared_ptr<FileLock> lock_;                 // of a stored book; held from the first change to Flush
  std::weak_ptr<FileLock> heldLock_;               // the same, for those who hold the files
  FileStates lastSeen_;                            // when they were read or written
  std::set<InkBookFiles::Document> damaged_;       // in whose place backups serve, if there are any
  std::chrono::steady_clock::time_point nextTry_;  // to read inks that are damaged
  std::unique_ptr<ConversionTables> conversionTables_;
  std::vector<TQor::InkBook::TEvent> events_, storedEvents_;
  std::optional<FileState> eventsFile_;            // as last read
  std::optional<CloudMetaData> newCloudMetaData_;  // stored with the next Flush; null: removed
};
