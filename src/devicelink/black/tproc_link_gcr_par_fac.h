#pragma once

#include <array>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files/files.h"
#include "platform/parallel/forks.h"
#include "platform/text/fold.h"

class TLibrary;
class TProcLinkGCRPar;

// The named black-generation sets of a library, in any letter case. Those of the read area stay as they are;
// others come and go here, and in their file when they are saved. Behind them are the ready sets that every
// library has: whatever is stored under their names hides them. Any thread may ask.
class TProcLinkGCRParFac {
 public:
  using Set = std::shared_ptr<const TProcLinkGCRPar>;

  explicit TProcLinkGCRParFac(const TLibrary& library);

  // Again, it takes over what other programs have changed; what is not saved yet stays.
  void Load();
  bool HasChangedCacheFiles() const;

  // Null for an unknown one.
  Set Find(std::string_view name) const;
  bool IsStored(std::string_view name) const;
  // Those that came with the library first, and those of its own behind them, both in the order of their
  // names.
  std::vector<std::string> ListNames() const;
  std::vector<std::string> ListNamesNoSingleColorBlack() const;

  // False, with nothing changed, without a name or when there is such a set, be it of a later version.
  bool Add(const Set& set);
  // False for an unknown one. What came with the library stays.
  bool Remove(std::string_view name);
  // What other programs have saved meanwhile stays.
  bool SaveAll();

 private:
  struct Area {
    fs::path file;
    std::optional<FileState> seen{};  // of the file when it was read or written here
    std::map<std::string, Set, LessCi> sets{};
  };
  void Read(Area& area);
  Set GetStored(std::string_view name) const;
  Set Get(std::string_view name) const;

  TQor::OfEachProcess<std::mutex> mutex_;
  std::array<Area, 2> areas_;
  Area& own_ = areas_.back();
  std::set<std::string, LessCi> unsaved_;  // names of sets added or removed
};
