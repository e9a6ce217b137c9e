#pragma once

#include <array>
#include <utility>
#include <vector>

class TSep2Sep;

// What is known of a colour whatever black it is to have. Who asks for it with several amounts of black keeps
// this meanwhile, and no search begins anew. Empty at first.
class KnownEnds {
 public:
  // The thread asks with this for as long as it stands: the way to the search leads through processes of all
  // kinds.
  class InUse {
   public:
    explicit InUse(KnownEnds& known) : before_(std::exchange(inUse_, &known)) {}
    ~InUse() { inUse_ = before_; }
    InUse(const InUse&) = delete;

   private:
    KnownEnds* const before_;
  };

 private:
  friend TSep2Sep;

  // The inks with the least and the most black that print the colour, or the nearest one.
  struct Ends {
    std::array<double, 4> least, most;
    bool isReached;
  };
  struct Found {
    const TSep2Sep* inks;
    int backProjection;
    Ends ends;
  };

  static inline thread_local KnownEnds* inUse_ = nullptr;
  // The first one that was asked for. The way to its inks may lead to others, which are forgotten.
  std::array<double, 3> lab_{};
  std::vector<Found> found_;
};
