#include "devicelink/tproc_link_fac.h"

#include <algorithm>

#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "platform/text/names.h"
#include "process/tprocfac.h"

// ---- finding ----

TProcLinkFac::Links TProcLinkFac::Select(Among among,
                                         const std::function<bool(const TProcLinkPar&)>& fits) const {
  // Whoever lets go last destroys a link, which must not happen under the lock.
  Links candidates, fitting;
  const std::scoped_lock lock(mutex_);
  if (among != Among::others) candidates = stored_;
  if (among != Among::stored)
    for (const auto& other : others_)
      if (auto link = other.lock()) candidates.push_back(std::move(link));
  std::ranges::copy_if(candidates, std::back_inserter(fitting),
                       [&](const auto& link) { return fits(link->GetProcLinkPar()); });
  return fitting;
}

std::shared_ptr<TProcLink> TProcLinkFac::FindProcLink(std::string_view product, std::string_view name) const {
  const auto found = Select(Among::all, [&](const TProcLinkPar& par) {
    return EqualsCi(par.name, name) && EqualsCi(par.product, product);
  });
  return found.empty() ? nullptr : found.front();
}

TProcLinkFac::Links TProcLinkFac::ListProcLinks(const Filter& filter) const {
  const auto fits = [](std::string_view wanted, std::string_view value) {
    return wanted.empty() || wanted == value;
  };
  return Select(filter.onlyStored ? Among::stored : Among::all, [&](const TProcLinkPar& par) {
    return fits(filter.product, par.product) && fits(filter.source, par.source->GetName()) &&
           fits(filter.destination, par.destination->GetName()) &&
           (filter.blackMap == TQor::BlackGeneration::None || filter.blackMap == par.blackMap) &&
           (filter.intent == TQor::RenderingIntent::None || filter.intent == par.intent) &&
           (!filter.illuminant || filter.illuminant->GetName() == par.illuminant->GetName()) &&
           !par.source->IsScanProc() && !par.destination->IsScanProc();
  });
}

std::shared_ptr<TProcLink> TProcLinkFac::FindMatchingProcLink(const TProcLinkPar& wanted) const {
  const auto found = Select(isSearchDisabled_ ? Among::others : Among::all, [&](const TProcLinkPar& par) {
    return EqualsCi(par.product, wanted.product) && par.DoesTheSameAs(wanted);
  });
  return found.empty() ? nullptr : found.front();
}

// ---- making ----

std::shared_ptr<TProcLink> TProcLinkFac::MakeProcLink(std::string_view product, std::shared_ptr<TProc> source,
                                                      std::shared_ptr<TProc> destination,
                                                      const TQor::ProcLinkPar& request) {
  auto wanted = TProcLinkPar::Make(product, TProcFac::AddProcReference(std::move(source)),
                                   TProcFac::AddProcReference(std::move(destination)), request);
  if (wanted) return MakeProcLink(std::move(*wanted), request.reuse ? Existing::reuse : Existing::ignore);
  error_mess_fl("TProcLinkFac::MakeProcLink : Cannot make process!");
  return nullptr;
}

std::shared_ptr<TProcLink> TProcLinkFac::MakeProcLink(TProcLinkPar wanted, Existing existing) {
  const auto find = [&] { return existing == Existing::reuse ? FindMatchingProcLink(wanted) : nullptr; };
  if (auto link = find()) return link;
  // Somebody else may have made it meanwhile.
  const auto loading = GetLibrary()->LockLoading();
  if (auto link = find()) return link;

  wanted.name = MakeUniqueName();
  wanted.date.clear();
  wanted.ucpl = 0;
  wanted.isUserDefined = false;
  auto link = BuildProcLink(std::move(wanted), existing);
  if (link) List(link);
  return link;
}

std::shared_ptr<TProcLink> TProcLinkFac::BuildProcLink(TProcLinkPar par, Existing) {
  return MakeLinkOfKind(std::move(par));
}

std::shared_ptr<TProcLink> MakeLinkOfKind(TProcLinkPar par) {
  return std::make_shared<TProcLink>(std::move(par));
}

void TProcLinkFac::List(const std::shared_ptr<TProcLink>& link) {
  const std::scoped_lock lock(mutex_);
  std::erase_if(others_, [](const auto& other) { return other.expired(); });
  others_.push_back(link);
}

std::string TProcLinkFac::MakeUniqueName() { return MakeRandomName("procl_"); }

int TProcLinkFac::Clear() {
  const auto loading = GetLibrary()->LockLoading();
  Links stored;
  const std::scoped_lock lock(mutex_);
  stored_.swap(stored);
  others_.clear();
  return 0;
}

void TProcLinkFac::Change(const std::function<void()>& assign) const {
  const std::scoped_lock lock(mutex_);
  assign();
}
