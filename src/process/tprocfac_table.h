#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "platform/text/fold.h"
#include "process/tproc.h"

// The 64-bit FNV-1a hash of the name with A to Z as a to z.
std::uint64_t HashProcName(std::string_view name);

// Processes by name, in any letter case, and in the order of listing. Of several with one name, the one in
// the write area hides that in the read area, and both hide those that are registered nowhere.
//
// Its holder guards it. Whoever lets go last destroys a process, so what comes from here goes after the
// guard.
class TProcTable {
 public:
  // Whether the table keeps a process alive, or only knows it until its last holder lets go.
  enum class Keep { always, whileHeld };

  void Add(const std::shared_ptr<TProc>& proc, Keep keep);
  void Remove(const std::shared_ptr<TProc>& proc);
  // Those that the table keeps for that registration.
  std::vector<std::shared_ptr<TProc>> RemoveAllOf(const TProcRegAndBuild& registration);

  // Null without one.
  std::shared_ptr<TProc> Find(std::string_view name) const;
  // Those that Find gives and the table keeps. Others belong to whoever made them, who may be changing them.
  std::vector<std::shared_ptr<TProc>> Objects() const;

 private:
  struct Hash {
    using is_transparent = void;
    std::size_t operator()(std::string_view name) const { return HashProcName(name); }
  };
  struct SameName {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const { return EqualsCi(a, b); }
  };
  struct Listing {
    std::weak_ptr<TProc> known;
    std::shared_ptr<TProc> kept;  // null for whileHeld
    std::shared_ptr<TProcRegAndBuild> registration;
    std::pair<int, std::uint64_t> place;  // a lower one hides a higher one; the number is that of listing
  };
  const Listing* FindListing(std::string_view name) const;

  std::unordered_multimap<std::string, Listing, Hash, SameName> listings_;
  std::uint64_t count_ = 0;  // of all that were ever listed
};
