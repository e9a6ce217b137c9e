#pragma once

#include <memory>
#include <vector>

#include "process/growing_list.h"
#include "process/tproc.h"

class LightColours;
class TXYZ2DevMethod;

// How a process finds the inks of colours from what it prints. There is a method for each condition under
// which its colours differ, or are sampled more finely, and for each choice of inks: a method knows no others
// than those that may print. PrepareFromXYZ makes it, while loading is locked; from then on any thread uses
// it without a lock.
class InkFinders {
 public:
  struct Condition {
    // Null stands for the library's default. Up to four inks are sampled at so many levels.
    Condition(const TProc& proc, const TIlluminant* illuminant, const TObserver* observer, int levels,
              const TProc::FromXYZPar& par);

    const TIlluminant* illuminant;
    const TObserver* observer;
    int blackInk;
    std::vector<bool> mayPrint;  // for each ink
    int gridLevels;
  };

  // Null as long as it has not been made.
  const TXYZ2DevMethod* Find(const Condition& condition) const;
  // Null for a process that cannot be asked for colours, and, with a message, when no ink may print. The
  // process outlives its methods.
  const TXYZ2DevMethod* Make(TProc& proc, const Condition& condition);
  // As TProc::DoFromXYZ.
  int Convert(const TProc& proc, const Condition& condition, ColorIn xyz, std::span<double> device,
              double& quality, const TProc::FromXYZPar& par) const;

  // For when nobody reads.
  void Clear() { finders_.Clear(); }

 private:
  struct Finder {
    Condition condition;
    TObserver observer;  // the caller's may be gone
    std::shared_ptr<const TXYZ2DevMethod> method;
    std::shared_ptr<const LightColours> colours;  // that it finds inks for
    TMap map;                                     // for who asks without one
  };
  const Finder* FindFinder(const Condition& condition) const;

  GrowingList<Finder> finders_;
};
