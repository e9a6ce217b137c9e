#include "process/ink_finders.h"

#include "library/tlibrary.h"
#include "separation/txyz2dev4chan.h"
#include "separation/txyz2devmcmethod.h"

namespace {

TXYZ2DevSetup SetupOf(TProc& proc, const InkFinders::Condition& condition) {
  return {.channels = proc.GetNrInks(),
          .blackChannel = condition.blackInk,
          .toXYZ = [&proc, light = condition.illuminant, observer = *condition.observer](
                       std::span<const double> device, std::span<double> xyz) {
            return proc.DoToXYZArray(device, xyz, {.illuminant = light, .observer = &observer});
          }};
}

std::shared_ptr<const TXYZ2DevMethod> MakeMethod(TProc& proc, const InkFinders::Condition& condition) {
  const TLibrary& library = *proc.GetLibrary();
  if (proc.GetNrInks() > 4)
    return std::make_shared<TXYZ2DevMcMethod>(library, SetupOf(proc, condition), condition.gridLevels);
  return std::make_shared<TXYZ2Dev4Chan>(library, SetupOf(proc, condition), condition.gridLevels);
}

}  // namespace

InkFinders::Condition::Condition(const TProc& proc, const TIlluminant* light, const TObserver* eye,
                                 int levels)
    : illuminant(light ? light : proc.GetLibrary()->GetDefaultIlluminant()),
      observer(eye ? eye : proc.GetLibrary()->GetDefaultObserver()),
      blackInk(proc.GetKInk()),
      gridLevels(levels) {}

const InkFinders::Finder* InkFinders::FindFinder(const Condition& condition) const {
  return finders_.Find([&](const Finder& finder) {
    return finder.condition.illuminant == condition.illuminant && finder.observer == *condition.observer &&
           finder.condition.blackInk == condition.blackInk &&
           finder.condition.gridLevels == condition.gridLevels;
  });
}

const TXYZ2DevMethod* InkFinders::Find(const Condition& condition) const {
  const Finder* const finder = FindFinder(condition);
  return finder ? finder->method.get() : nullptr;
}

const TXYZ2DevMethod* InkFinders::Make(TProc& proc, const Condition& condition) {
  if (const auto* const known = Find(condition)) return known;
  if (proc.PrepareToXYZ({.illuminant = condition.illuminant, .observer = condition.observer}) != 0)
    return nullptr;
  auto method = MakeMethod(proc, condition);
  if (!method->IsUsable()) return nullptr;
  const TMap map = proc.MakeConversionMap(TQor::RenderingIntent::Absolute, TQor::GamutMapping::OfProcess,
                                          TQor::BlackGeneration::None);
  const auto isKnown = [](const Finder&) { return false; };  // one thread at a time makes them
  return finders_.Add({condition, *condition.observer, std::move(method), map}, isKnown)->method.get();
}

int InkFinders::Convert(const Condition& condition, ColorIn xyz, std::span<double> device, double& quality,
                        const TProc::FromXYZPar& par) const {
  const Finder* const finder = FindFinder(condition);
  if (!finder) return -1;
  const TXYZ2DevMethod::InkChoice inks{.firstFourOnly = par.limits.firstFourOnly, .mask = par.limits.mask};
  TMap map = par.map ? *par.map : finder->map;
  if (InkMaskIsCMY(static_cast<int>(device.size()), par.limits.mask)) map.blackFloor = 1;
  return finder->method->Convert(map, xyz, device, quality, inks) ? 0 : -1;
}
