#pragma once

#include <array>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "ink/book/tinkbookrdb.h"

// The ink books of the older kind in a library. Each is opened when somebody wants it. Whoever calls holds
// the lock of the ink database.
class OlderBooks : public TQorObj {
 public:
  // `whenGone` hears of each book whose files are there no more.
  OlderBooks(std::shared_ptr<TLibrary> library, std::function<void(const std::string& book)> whenGone);
  ~OlderBooks() override;

  // Whether there is one of that name, if only with damaged files.
  bool Contains(std::string_view name);
  // Null for an unknown one, and for a damaged one.
  std::shared_ptr<TInkBookRdb> FindBook(std::string_view name);
  std::vector<std::shared_ptr<TInkBookRdb>> GetBooks();  // by name

  // In memory until it is flushed. Null, with a message, when there can be no such book.
  std::shared_ptr<TInkBookRdb> CreateBook(const TInkBookRdb::Description& book);
  // Forgets what is not stored; a book that never was is gone.
  void CloseBook(std::string_view name);
  // With its files. False for books of the read area.
  ChangeOutcome RemoveBook(std::string_view name);

  bool AnyBookIsChangedFromOutside() const;
  void Synchronize();  // open books follow their files

 private:
  struct Entry {
    std::shared_ptr<TInkBookRdb> book{};  // null until somebody wants it
    bool isDamaged = false;
  };
  std::shared_ptr<TInkBookRdb> Open(const std::string& name, Entry& entry);
  // Takes over which books are stored, if that may have changed.
  void ListStored();

  const std::function<void(const std::string& book)> whenGone_;
  const std::array<fs::path, 2> folders_;
  std::array<std::optional<FileState>, 2> states_;  // of the folders, when they were listed
  std::map<std::string, Entry, LessCi> books_;      // by name
};
