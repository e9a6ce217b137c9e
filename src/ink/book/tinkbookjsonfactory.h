#pragma once

#include <functional>
#include <iosfwd>
#include <memory>
#include <nlohmann/json_fwd.hpp>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "ink/book/tinkbookjson.h"
#include "process/tprocfac.h"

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
  const std::vector<std::shared_ptr<TInkBookJson>>& GetBooks() const { return books_; }
  std::shared_ptr<TInkBookJson> FindBook(std::string_view name) const;

  // In memory until it is flushed. Empty for a name that is taken or makes no file, and for a type that is
  // not made here.
  std::shared_ptr<TInkBookJson> CreateBook(std::string_view name, TBookDimensions dimensions,
                                           TQor::InkBookType type, std::string_view guiName);
  // Forgets what is not stored; a book that never was is gone.
  void CloseBook(std::string_view name);
  // With its files. False for books of the read area and, unless forced, for one whose inks are used.
  enum class InUse { keep, removeToo };
  bool RemoveBook(std::string_view name, InUse inUse);

  // Read a whole book, store it and list it. Empty, with nothing changed, when it is damaged.
  std::shared_ptr<TInkBookJson> ReadFromArchive(FilePacker& packer, std::string_view name,
                                                std::string& error);
  // An empty name leaves the one in the stream.
  std::shared_ptr<TInkBookJson> ReadFromBinaryStream(std::string_view name, std::string_view guiName,
                                                     std::istream& in, IfExists ifExists,
                                                     const std::function<void(int percent)>& progress = {});

  // ---- the registry on disk ----
  std::optional<nlohmann::json> ReadBookDocument(std::string_view name, int area) const;
  // Adds or replaces one entry, whatever others wrote meanwhile, and lists the book when it is new.
  bool WriteBookDocument(const nlohmann::json& bookDocument, int area);
  void TouchRegistry();  // tells others that a book changed
  bool AnyBookIsChangedFromOutside();
  void ReloadRegistry();  // takes over what changed; books with changes of their own keep them

  void ResetEditRights();

 private:
  explicit TInkBookJsonFactory(std::shared_ptr<TLibrary> library) : TQorObj(std::move(library)) {}

  std::vector<std::shared_ptr<TInkBookJson>> books_;  // in order of listing
  std::unordered_map<std::string, std::shared_ptr<TInkBookJson>> byName_;
  std::optional<FileState> registry_;  // of the write area, as last read or written
  bool registryLoaded_ = false;
};
