#pragma once

#include <optional>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

#include "library/tlibrary.h"

// How a library deals with one of its stores. Their table is in store_kinds.cpp. Nothing here has a default:
// a row that leaves something out does not compile.
struct TLibrary::StoreKind {
  static std::span<const StoreKind> All();  // in order of loading

  std::string_view loading;        // what the log tells, unless it is empty
  int (*load)(TLibrary& library);  // the library opens only with 0

  struct Unload {
    int place;  // in the order of unloading, which is not quite the reverse
    std::string_view unloading;
    std::shared_ptr<void> (*take)(Stores& stores);  // out of the library
  };
  std::optional<Unload> unload;

  // When other programs have changed its files.
  struct Follow {
    int place;  // in the order of taking over
    std::string_view takingOver, failure;
    bool (*hasChanged)(const TLibrary& library);
    int (*takeOver)(TLibrary& library);  // 0 when done. Also called when something else has changed.
    bool isVital;                        // after its failure nothing more is taken over
    bool concernsOthers;                 // they are made of what it holds
  };
  std::optional<Follow> follow;
  static std::vector<Follow> ThatFollow();  // in that order

 private:
  // A store that needs the library alone.
  template <auto place>
  static int Make(TLibrary& library);
  template <auto place>
  static std::shared_ptr<void> Take(Stores& stores) {
    return std::move(stores.*place);
  }
};
