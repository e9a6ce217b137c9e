#include "devicelink/tproc_link_fac.h"

std::shared_ptr<TProcLink> TProcLinkFac::MakeProcLink(std::string_view product, std::shared_ptr<TProc> source,
                                                      std::shared_ptr<TProc> destination,
                                                      const TQor::ProcLinkPar& request) {
  auto wanted = TProcLinkPar::Make(product, std::move(source), std::move(destination), request);
  if (!wanted) return nullptr;
  return MakeProcLink(std::move(*wanted), request.reuse ? Existing::reuse : Existing::ignore);
}

std::shared_ptr<TProcLink> TProcLinkFac::MakeProcLink(TProcLinkPar wanted, Existing) {
  return std::make_shared<TProcLink>(std::move(wanted));
}
