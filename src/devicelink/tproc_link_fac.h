#pragma once

#include <memory>
#include <string_view>

#include "devicelink/tproc_link.h"
#include "library/tqorobj.h"

// Holds the device links of a library, and makes new ones. A link is told by its product, the folder that it
// is stored in, and its name; both are compared in any letter case.
class TProcLinkFac : public TQorObjFac {
 public:
  // ---- making: tproc_link_fac.cpp ----
  // A link that does what is asked for: one that exists, unless the request wants a new one, else of the kind
  // that suits the processes. Empty, with a message, when there can be none.
  std::shared_ptr<TProcLink> MakeProcLink(std::string_view product, std::shared_ptr<TProc> source,
                                          std::shared_ptr<TProc> destination,
                                          const TQor::ProcLinkPar& request);
  // The same for the settings of another link, changed as they may be. The name does not count.
  enum class Existing { reuse, ignore };
  std::shared_ptr<TProcLink> MakeProcLink(TProcLinkPar wanted, Existing existing);

  int Clear() override { return 0; }
};
