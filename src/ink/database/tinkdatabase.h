#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <functional>
#include <iosfwd>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "ink/book/packed_book.h"
#include "ink/book/tinkbook.h"
#include "ink/database/looseinks.h"
#include "ink/presses_of_inks.h"
#include "ink/tink.h"
#include "library/tqorobj.h"
#include "platform/files/paths.h"
#include "platform/parallel/forks.h"
#include "platform/parallel/host_calls.h"
#include "process/tprocfac.h"
#include "tqor/inkinfo.h"

class FilePacker;
class OlderBooks;
class TInkBookJson;
class TInkBookJsonFactory;
class TInkBookRdb;
struct TInkModification;

// Answers what begins with the name of a book or an ink. Names are compared in any letter case; a book is
// also found by the name that people see.
//
// Beside the stored books there are "process" (Cyan, Magenta, Yellow, Black) and "ClassicColors" (Red,
// Orange, Green, Blue, Violet) in any library, and "nonsaveable" for inks without a book. Any thread may ask.
// Messages tell why something could not be done.
class TInkDatabase : public TQorObj {
 public:
  static std::shared_ptr<TInkDatabase> Create(std::shared_ptr<TLibrary> library);
  ~TInkDatabase() override;

  // Guards books and whatever is read on first use: it is the loading lock of the library. Whoever works with
  // a book from GetBook holds it, and the body of a parallel loop never takes it.
  TQor::CallLock Lock() const;

  // ---- all books: tinkdatabase_books.cpp ----
  // Drops every open book, saved or not, and reads the registries again; loose inks stay. 0.
  int Reload();
  // Whether another program changed a book, and taking that over; own changes stay. 0.
  bool AnyBookIsChangedFromOutside() const;
  int Synchronize();
  // Takes the rights to change shared books, as with other credentials. Unsaved changes stay.
  void CloseAllBooks();
  std::shared_ptr<TInkBookJsonFactory> GetJsonBookFactory() const;
  // By name; None means of any type.
  std::vector<std::string> GetBooks(TQor::InkBookType type = TQor::InkBookType::None) const;

  // ---- one book: tinkdatabase_books.cpp ----
  // The name under which it is stored; nothing for an unknown one.
  std::optional<std::string> ResolveBookName(std::string_view book) const;
  // Whether there is such a book; a message tells when not.
  bool HasBook(std::string_view book) const;
  // Null, with a message, for an unknown one. Editing takes the lock of its files.
  enum class OpenBook { toRead, toEdit };
  std::shared_ptr<TInkBook> GetBook(std::string_view book, OpenBook purpose = OpenBook::toRead) const;
  // For an unknown book the value in brackets.
  TQor::InkBookType GetTypeOfBook(std::string_view book) const;                     // (None)
  int GetNumberOfInksInBook(std::string_view book) const;                           // (0)
  bool BookIsWriteProtected(std::string_view book) const;                           // (false)
  bool BookUsesNewFileFormat(std::string_view book) const;                          // JSON (false)
  bool HasOlderBook(std::string_view book) const;                                   // saved or not (false)
  bool BookIsLockedFromOutside(std::string_view book) const;                        // (false)
  std::int64_t GetLastChangeOfBook(std::string_view book) const;                    // seconds since 1970 (-1)
  bool GetBookReferences(std::string_view book, TQor::InkReferences& users) const;  // (false)
  // The names of those with inks that are given by amounts of the press.
  std::vector<std::string> GetBooksOfPress(std::string_view press) const;
  // Before the press goes: they have its colours from now on. False, with a message, when one cannot be
  // stored.
  bool KeepColoursOfPress(std::string_view press);
  // Another program may hold the files of a book for seconds. Other threads go on meanwhile, so this comes
  // before the lock. False when it takes too long.
  bool WaitForFiles(std::string_view book) const;

  // A library without a book "process" or "ClassicColors" of its own has the standard inks there. They are
  // found without the lock; a book is made of them when somebody wants one.
  bool HasStandardInksOnly(std::string_view book) const;
  // Stores that book with the inks of the other one in their place. False, with a message and nothing
  // changed, when it cannot be stored.
  bool ReplaceStandardInks(TInkBookJson& by);

  // In memory until it is saved. False, with a message, for a name that is empty, known or makes no file, and
  // for a type that the format doesn't have.
  enum class BookFormat { json, resourceFiles };
  bool CreateBook(std::string_view name, TBookDimensions dimensions, TQor::InkBookType type,
                  std::string_view measurementCondition = {}, std::string_view guiName = {},
                  BookFormat format = BookFormat::json);
  bool SaveBook(std::string_view book);
  // Presses and strategies go by the names that its inks have in the stored book. This stores them in their
  // files, too, as far as these can be saved, for programs that know no other place. Saving a book does it.
  void SaveNewInkNames(const std::string& book);
  // What is protected takes no changes. A shared book keeps to the rights of its user.
  bool SetBookWriteProtected(std::string_view book, bool isProtected);
  // Stores a copy under the new name.
  using Existing = TInkBook::Existing;
  bool SaveBookAs(std::string_view book, std::string_view newName, std::string_view newGuiName,
                  Existing existing = Existing::keep);
  // Forgets what is not saved; a book that never was is gone. Nothing for a name that only people see, which
  // several books may have: what is lost must be what was meant. The same for the next two.
  bool CloseBook(std::string_view book);
  // Deletes it with its files. Unless forced, not when a process or strategy uses its inks; presses made of
  // them go on with their last colours.
  enum class InUse { keep, removeToo };
  bool DestroyBook(std::string_view book, InUse inUse);
  // The same for hosts, which may not delete what is protected. 0 or -1.
  int RemoveBook(std::string_view book, InUse inUse);

  // ---- inks: tinkdatabase_inks.cpp, tinkdatabase.cpp ----
  // By name, abbreviation, or the name as a legal one is made of it. Null when the book has none.
  InkHandle NewInkByName(std::string_view book, std::string_view ink) const;
  InkHandle NewInkByInfo(const TQor::InkInfo& ink) const;
  // The same, or else the last ink without a book that its host calls so.
  InkHandle FindInkOfJobs(const TQor::InkInfo& ink) const;
  std::vector<InkHandle> GetInks(std::string_view book) const;  // in the order of the book
  // How an ink may be called that a host names: blanks take the place of what names of inks may not hold.
  // They stay when the variable TARNIS_NO_INK_ENCODING is set.
  static std::string MakeInkName(std::string_view wanted);
  // No position: the first free one, with a new page when needed.
  bool AddInk(std::string_view book, TBookPosition position, const TInk& ink, std::string_view name,
              Existing existing = Existing::keep);
  // Presses made of the ink go on with its last colour. One that other presses look for stays, and keeps its
  // name: the standard inks, and those that processes name as theirs.
  bool RemoveInk(std::string_view book, std::string_view ink);
  // Presses made of the ink follow it when the book is saved, as does what strategies say of it. One that a
  // strategy names which can only be read keeps its name.
  bool RenameInk(std::string_view book, std::string_view ink, std::string_view newName);
  bool MoveInk(std::string_view book, std::string_view ink, TBookPosition to);
  // Only JSON books have them.
  bool SetInkGuiName(std::string_view book, std::string_view ink, std::string_view guiName);
  bool SetInkMeasurementCondition(std::string_view book, std::string_view ink, std::string_view condition);
  // As TInkBook::FindClosestInks.
  TInkBook::Closest FindClosestInks(std::string_view book, const TInk& reference,
                                    TQor::DifferenceFunction difference, int most,
                                    const TInkBook::Progress& progress = {}) const;

  // The name under which the book holds the ink; the given name when it holds none.
  std::string GetCompleteInkName(std::string_view book, std::string_view ink) const;
  // Between the names in files and those that people see. What is unknown comes back as it is.
  std::string GetGUINameOfBook(std::string_view book) const;
  std::string GetBookGuiName(std::string_view book) const;  // empty when unknown
  std::string GetGUINameOfInk(std::string_view book, std::string_view ink) const;
  std::string GUINameToInternalNameOfBook(std::string_view guiName,
                                          TQor::InkBookType type = TQor::InkBookType::PositionFile) const;
  std::string GUINameToInternalNameOfInk(std::string_view book, std::string_view guiName) const;
  // The ink of a separation of a PostScript or PDF job; empty when no book has it.
  TQor::InkInfo PSNameToInk(std::string_view separation) const;
  // The first that has the ink: `first`, then the others in their order. With the name of its book.
  std::pair<InkHandle, std::string> SearchForInk(std::string_view first, std::string_view ink,
                                                 std::span<const std::string> books) const;

  // Under the library's defaults; nothing for an unknown ink.
  std::optional<std::array<double, 3>> GetLab(const TQor::InkInfo& ink) const;
  // From four inks on the darkest comes last, the others by rising hue; fewer are all by hue. The hues are in
  // that order, without that of a black. Unknown inks count as white.
  struct TInkOrder {
    std::vector<int> order;
    std::vector<double> hue;
  };
  TInkOrder SortInksByLHC(std::span<const TQor::InkInfo> inks) const;

  // ---- conversion tables of a book: values of its inks on certain ink sets ----
  struct ConversionTable {
    std::string name, guiName;
  };
  std::vector<ConversionTable> GetConversionTables(std::string_view book, TQor::InkSet inkSet) const;
  // 1 for no ink; nothing when the table lacks the ink.
  std::optional<std::vector<double>> GetConversionTableValues(std::string_view table, std::string_view book,
                                                              std::string_view ink) const;

  // ---- inks made from others, all without a book: tinkdatabase_make.cpp ----
  InkHandle AddToNonsaveableBook(const TInk& ink) { return looseInks_.Add(ink); }
  InkHandle NewInkCopy(const TInk& ink);
  // Of values in a process: "lab", "xyz", "spec", or device values as colour records hold them.
  InkHandle NewColorInk(std::string_view process, std::span<const double> values, double opacity);
  // A measured ink of tints on paper, in any order: the lowest percentage is the paper, the highest the
  // solid. In a real book it takes the first free place under that name. Null when that fails.
  InkHandle AddMeasuredInkLW(std::string_view book, std::span<const double> percentages,
                             std::span<const ColourHandle> onWhite, double opacity = 0,
                             std::string_view name = {});
  // The ink as a user changed it: the one given, whatever its book has under that name by now, or else that
  // of the book. Null for an unknown one.
  InkHandle GetInk(const TInkModification& modification, InkHandle ink = {});
  InkHandle NewChangedOpacity(const TInk& ink, double opacity);
  // The spectrum of its paper. Profiles know none, but an ink of the process that was measured on a paper of
  // the same colour does.
  static std::optional<Spectrum> FindPaper(TProc& proc);
  // As it would be measured on the paper of the process; null for an ink that was not measured.
  InkHandle AdjustInkWhitePointToProfile(const TInk& ink, TProc& proc);
  // As if it were measured, on its own paper; null for an ink whose colour cannot be converted.
  InkHandle NewMeasuredInk(const InkHandle& ink);
  // On another paper: with tints that look there as they do on its own one; or as in print, where an ink
  // known by one colour keeps that, and tints as far as they don't show the paper. Other inks it changes as
  // on its own paper. Null for an ink whose colour cannot be converted.
  enum class Keeps { look, colours };
  InkHandle MakeInkOnPaper(const TInk& ink, const Spectrum& paper, Keeps keeps);
  // As in print, on the paper of the process.
  InkHandle MakeInkOnProfilePaper(const TInk& ink, TProc& proc);

  // ---- books in streams and archives: tinkdatabase_transfer.cpp, migration.cpp ----
  // What comes in is stored. Empty names leave those that come with it.
  using Progress = std::function<void(int percent)>;
  // Of these inks alone, or of all for none.
  bool ExportBookToStream(std::string_view book, std::ostream& out, const Progress& progress = {},
                          const std::vector<std::string>& inks = {});
  std::shared_ptr<TInkBook> ImportBookFromStream(std::string_view name, std::string_view guiName,
                                                 std::istream& in, Existing existing,
                                                 const Progress& progress = {});
  // As it travels: a JSON book itself, and a copy of an older one, which is not listed. Null, with a message,
  // for an unknown book and one that cannot be copied.
  std::shared_ptr<TInkBookJson> GetJsonForm(std::string_view name, std::string* reason = nullptr) const;
  // With these inks alone. Nothing for a book that must not be copied.
  std::optional<PackedBook> PackInks(std::string_view book, const std::vector<std::string>& inks);
  // At the packer's current place.
  bool ExportJsonBookToArchive(FilePacker& packer, std::string_view book, std::string& error);
  std::shared_ptr<TInkBook> ImportJsonBookFP(FilePacker& packer, std::string_view name, std::string& error);
  // A book of the older kind becomes a JSON book of the same name. Its files go into a folder for backups.
  // True for a JSON book.
  bool MigrateBook(std::string_view book, std::string& error);
  // An archive of its own.
  bool ExportBook(std::string_view book, const fs::path& archive, std::string& error);
  std::shared_ptr<TInkBook> ImportBook(const fs::path& archive, std::string_view name, std::string& error);

  // ---- books that are shared through a repository, or were; false for any other ----
  bool CachedCloudBookHasLocalChanges(std::string_view book) const;
  bool CachedCloudInkHasLocalChanges(std::string_view book, std::string_view ink) const;

 private:
  explicit TInkDatabase(std::shared_ptr<TLibrary> library);

  InkHandle AddLoose(const InkHandle& ink) { return ink ? looseInks_.Add(*ink) : nullptr; }

  // The same as `WaitForFiles` for an attempt to change it, which is made again when somebody was faster.
  bool TryWhenFree(std::string_view book, const std::function<bool()>& attempt) const;
  // A message tells why a change was refused.
  static bool Tell(const ChangeOutcome& outcome);
  bool Change(std::string_view book, const std::function<ChangeOutcome(TInkBook&)>& change) const;
  // An ink as a change names it.
  bool ChangeInk(std::string_view book, std::string_view ink,
                 const std::function<ChangeOutcome(TInkBook&, const TInk&)>& change);
  // Why an ink can neither go nor have another name; nothing is refused for any other.
  ChangeOutcome CheckNeeds(const TQor::InkInfo& ink) const;
  // One of the texts that only JSON books keep of an ink.
  bool SetInkText(std::string_view book, std::string_view ink, std::string_view text,
                  ChangeOutcome (TInkBookJson::*set)(std::string_view ink, std::string_view text));

  // ---- everything about books goes under the lock ----
  std::unique_ptr<OlderBooks> MakeOlderBooks() const;
  // In the order of look-up. Null without a message.
  std::shared_ptr<TInkBook> FindBook(std::string_view name) const;
  std::shared_ptr<TInkBook> FindBookByGuiName(std::string_view guiName) const;
  std::shared_ptr<TInkBookJson> FindJsonBook(std::string_view name) const;
  // In memory only, and not listed. Null, with the reason, when an ink cannot be copied.
  std::shared_ptr<TInkBookJson> CopyAsJsonBook(TInkBookRdb& book, std::string& reason) const;
  // Not by the name that people see.
  std::shared_ptr<TInkBook> FindBookItself(std::string_view name) const;
  std::vector<std::shared_ptr<TInkBook>> ListBooks(
      TQor::InkBookType type = TQor::InkBookType::None) const;  // by name
  // What a book answers; `otherwise` for an unknown one.
  template <class Result, class Question>
  Result Ask(std::string_view name, Result otherwise, Question question) const {
    const auto lock = Lock();
    const auto book = FindBook(name);
    return book ? std::invoke(question, *book) : otherwise;
  }
  // The same for what only JSON books have: any other book is unknown, too.
  template <class Question>
  bool AskJsonBook(std::string_view name, Question question) const {
    const auto lock = Lock();
    const auto book = FindJsonBook(name);
    return book && question(*book);
  }
  // Whether a new book cannot have the name.
  bool IsTaken(std::string_view name) const;
  // A book that is only here, by one in the other format: of two of one name people would see one.
  bool IsTakenMeanwhile(std::string_view name) const;
  bool HasOlderStandardBook() const;
  std::shared_ptr<TInkBookJson> GetStandardBook(std::string_view name) const;
  void CloseStandardBooks();

  const std::array<InkHandle, 9> standardInks_;  // by InkSetInk
  mutable std::array<std::shared_ptr<TInkBookJson>, 2> standardBooks_;

  mutable TQor::MutexOverForks jsonBooksMutex_;  // guards the pointer alone
  std::shared_ptr<TInkBookJsonFactory> jsonBooks_;

  std::unique_ptr<OlderBooks> olderBooks_;
  std::atomic<bool> hasOlderStandardBook_;

  TLooseInks looseInks_;
};
