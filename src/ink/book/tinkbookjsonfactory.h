#pragma once

#include <array>
#include <functional>
#include <iosfwd>
#include <memory>
#include <mutex>
#include <nlohmann/json_fwd.hpp>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "ink/book/tinkbookjson.h"
#include "platform/files/files.h"
#include "platform/parallel/forks.h"

// Holds the JSON ink books of a library, and the registries in which they are listed: one in each area. A
// book in the read area hides one of that name in the write area. Whoever calls holds the lock of the ink
// database.
class TInkBookJsonFactory : public TQorObj, public std::enable_shared_from_this<TInkBookJsonFactory> {
 public:
  // Reads the registries; entries that are no books are left out.
  static std::shared_ptr<TInkBookJsonFactory> Create(std::shared_ptr<TLibrary> library);
  ~TInkBookJsonFactory() override;

  // Whether the read area has a registry.
  bool IsRegistryLoaded() const { return registryLoaded_; }
  std::vector<std::shared_ptr<TInkBookJson>> GetBooks() const;          // in any order
  std::shared_ptr<TInkBookJson> FindBook(std::string_view name) const;  // needs no lock
  // Whether there is a stored book of that name, which another program may have made just now.
  bool HasStored(std::string_view name) const;
  // Why no new book can have the name: a book of either kind has it. Empty for a free one.
  std::string WhyTaken(std::string_view name) const;
  static std::string TellTaken(std::string_view name);

  // In memory until it is flushed. Empty for a name that is taken or makes no file, without a place for an
  // ink, and for a type that is not made here.
  std::shared_ptr<TInkBookJson> CreateBook(std::string_view name, TBookDimensions dimensions,
                                           TQor::InkBookType type, std::string_view guiName,
                                           std::string_view measurementCondition = {});
  // The same of a description, and not listed.
  std::shared_ptr<TInkBookJson> MakeBook(const nlohmann::json& bookDocument, int area,
                                         TInkBookJson::Origin origin);
  // Forgets what is not stored; a book that never was is gone.
  void CloseBook(std::string_view name);
  // With its files. Books of the read area stay.
  ChangeOutcome RemoveBook(std::string_view name);

  // ---- books from elsewhere: tinkbookjson_transfer.cpp ----
  // A book that nobody lists, to read its inks or to store it. Empty names leave its own. Null when it is
  // damaged or of a later engine.
  using Existing = TInkBook::Existing;
  std::shared_ptr<TInkBookJson> Unpack(const PackedBook& packed, std::string_view name,
                                       std::string_view guiName);
  std::shared_ptr<TInkBookJson> MakeFromBinaryStream(std::string_view name, std::string_view guiName,
                                                     std::istream& in,
                                                     const std::function<void(int percent)>& progress = {});
  // Lists it, too, in the place of one that has its name. Refused, with nothing changed, when it cannot be
  // stored, and for a name that would hide an older book or the inks of ink sets.
  ChangeOutcome Store(const std::shared_ptr<TInkBookJson>& book, Existing existing);
  // The same at once, or the inks that a book of its name lacks: those of both must be the same. Empty, with
  // nothing changed, when that fails.
  std::shared_ptr<TInkBookJson> ReadFromArchive(FilePacker& packer, std::string_view name,
                                                std::string& error);
  // Empty names leave those in the stream.
  std::shared_ptr<TInkBookJson> ReadFromBinaryStream(std::string_view name, std::string_view guiName,
                                                     std::istream& in, Existing existing,
                                                     const std::function<void(int percent)>& progress = {});

  // One of a repository, by its documents; not stored yet. Null when they describe no book.
  std::shared_ptr<TInkBookJson> MakeDownloaded(nlohmann::json documents, TInkBookJson::CloudMetaData record);

  // ---- the registry on disk ----
  std::optional<nlohmann::json> ReadBookDocument(std::string_view name, int area) const;
  // Whether the file tells of the book, rather than the files of the book itself.
  bool IsListedInFile(std::string_view name, int area) const;
  // Adds or replaces one entry, whatever others wrote meanwhile, and lists the book when it is new.
  ChangeOutcome WriteBookDocument(const nlohmann::json& bookDocument, int area);
  // Lists a book that another program has stored, if there is one of that name.
  void ListIfStored(std::string_view name);
  void TouchRegistry(int area);  // tells others that a book changed
  bool AnyBookIsChangedFromOutside() const;
  void ReloadRegistry();  // takes over what changed; books with changes of their own keep them

  void ResetEditRights();

 private:
  friend class TInkBookJson;

  explicit TInkBookJsonFactory(std::shared_ptr<TLibrary> library) : TQorObj(std::move(library)) {}

  // To the book that is listed under its name.
  ChangeOutcome AddMissingInks(TInkBookJson& arrived);
  void List(const std::shared_ptr<TInkBookJson>& book);
  void ListStored(const nlohmann::json& bookDocument, int area);
  void Unlist(std::string_view name);
  std::shared_ptr<TInkBookJson> MakeBookOf(BookDocuments& documents, std::string_view name,
                                           std::string_view guiName);
  // By their areas.
  using RegistryStates = std::array<std::optional<FileState>, 2>;
  RegistryStates GetRegistryStates() const;
  void ReloadRegistry(int area);
  // Read books whose files others have changed since.
  std::vector<std::shared_ptr<TInkBookJson>> GetOutdatedBooks() const;

  // Changes what the registry holds once its lock is taken. One that cannot be read is replaced by its backup
  // with the change, and never without one.
  ChangeOutcome ChangeRegistry(int area, const std::function<void(nlohmann::json& books)>& change);
  // Own changes are none from outside, unless there was one before.
  ChangeOutcome WithRegistryLocked(const std::function<bool()>& change);

  std::unordered_map<std::string, std::shared_ptr<TInkBookJson>> books_;  // by lower-case name
  mutable TQor::MutexOverForks booksMutex_;  // for changes of the list, and whoever has no other lock
  RegistryStates registries_;                // as last read or written
  bool registryLoaded_ = false;
};
