#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "platform/files/paths.h"

class LinkConverter;
class TProc;
struct TProcLinkPar;

// Tables that are made for a job alone. Those to a press whose inks are searched take long, and programs that
// start for each page would make the same ones again: so they are kept beside the computed profile of the
// press. Nobody lists these files, and all can be removed at any time.
//
// They are told by everything that they are made from, this engine included. The last ones of each press
// stay. A library that can't be written has none.
class KeptTables {
 public:
  using Tables = std::shared_ptr<const LinkConverter>;
  // How the link makes its tables, and how they become bytes and back. Null and nothing when that fails.
  struct Form {
    std::function<Tables()> make;
    std::function<std::optional<std::string>(const LinkConverter& tables)> write;
    std::function<Tables(std::string bytes)> read;
  };
  // `settings` are all of the link, but for its processes and what else it names.
  static Tables TakeOrMake(const TProcLinkPar& par, const std::string& settings, const Form& form);

  // Of a process that leaves the library.
  static void Remove(const TProc& press);
};
