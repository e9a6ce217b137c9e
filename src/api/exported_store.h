#pragma once

#include "api/exported.h"

// The frame of the exported functions about what a library holds of one kind: the body runs on that store.
// Without one they answer `otherwise`, as without a library.
//
//   return WithProcesses(library, -1, [](TProcFac& processes) { return processes.Flush(); });
//
// Functions about an object give its library.
template <auto GetStore>
struct InStore {
  template <class Result, class Body>
  Result operator()(const LibraryHandle& library, Result otherwise, Body&& body) const {
    return Exported(library, otherwise,
                    [&](const TLibrary& tree) { return (*this)(tree, otherwise, std::forward<Body>(body)); });
  }

  template <class Result, class Body>
  Result operator()(const TLibrary& tree, Result otherwise, Body&& body) const {
    return Exported((tree.*GetStore)(), otherwise, std::forward<Body>(body));
  }
};

inline constexpr InStore<&TLibrary::GetProcFac> WithProcesses;
inline constexpr InStore<&TLibrary::GetProcLinkFac> WithLinks;
