/*
 * Decides at each Open whether the library kept for a root can be handed out as it is, has to be
 * synchronized, or must be opened anew by the factory.
 */
#include "library/kept_libraries.h"

#include <boost/filesystem/operations.hpp>
#include <cstdlib>

#include "library/tlibrary.h"
#include "library/tlibraryfactory.h"

using TQor::InitError;

bool KeptLibraries::IsOutdated(const Kept& kept) {
  constexpr std::chrono::hours kLongest(12);
  static const bool isAlways = std::atoi(lognam("TQOR_ALWAYS_REFRESH").c_str()) > 0;
  return isAlways || Clock::now() - kept.since > kLongest;
}

std::shared_ptr<TQorLibrary> KeptLibraries::Open(const fs::path& root, const fs::path& curveRoot,
                                                 InitError& error) {
  TLibraryFactory& factory = TLibraryFactory::Instance();
  boost::system::error_code failure;
  // An unknown root gets an empty entry here, for which the wish below stays at forceNew.
  Kept& kept = libraries_[fs::absolute(NormalizeRootPath(root), failure)];
  TLibraryFactory::Wish wish{.root = root, .curveRoot = curveRoot, .forceNew = true};
  if (kept.library) {
    InitError present{};
    // Asked for its error alone, which tells whether the curve root differs.
    factory.GetLibrary({.root = root, .curveRoot = curveRoot}, present);
    wish.synchronize = kept.library->Get()->NeedsSynchronize();
    // A shared library would change under its other holders if it were synchronized, so they keep
    // theirs and this caller gets a new one.
    wish.forceNew = present == InitError::OtherCurveRoot || IsOutdated(kept) ||
                    (wish.synchronize && TLibraryFactory::IsShared(kept.library));
    if (!wish.forceNew && !wish.synchronize) {
      error = InitError::None;
      return kept.library;
    }
  }
  const auto library = factory.GetLibrary(wish, error);
  // A synchronized library keeps its first time, so its age counts from opening. After a failure
  // the former one stays kept.
  if (library && library != kept.library) kept = {library, Clock::now()};
  return library;
}
