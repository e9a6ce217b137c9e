#pragma once

#include "../separation_table.h"
#include "all_inks_method.h"
#include "process/separation_setup.h"
#include "separation/txyz2devmcmethod.h"

// The engine's search for the inks of a colour beside its peer, each by itself, over the same random presses.

namespace all_inks_table {

using separation_table::Finder;

constexpr int kLevels = 5;  // of the engine's search, as presses of many inks have it

inline TXYZ2DevSetup SetupOf(const RandomPress& press) {
  Require(press.proc->PrepareToXYZ({}) == 0, "A press prints no colours.");
  return MakeSeparationSetup(*press.proc, InkFinders::Condition(*press.proc, nullptr, nullptr, kLevels, {}));
}

// The first colours wait until the method is made, as those of a press do.
template <class MakeMethod>
Finder FinderBy(const MakeMethod& make) {
  return [make, method = std::shared_ptr<const TXYZ2DevMethod>()](std::span<const double> labs,
                                                                  std::span<double> device) mutable {
    if (!method) method = make();
    const std::size_t inks = method->GetNrChannels();
    for (std::size_t i = 0; i < labs.size() / 3; ++i) {
      std::array<double, 3> xyz;
      double distance = 0;
      method->GetLabSpace().LabToXYZ(labs.subspan(3 * i).first<3>(), xyz);
      if (!method->Convert({}, xyz, device.subspan(i * inks, inks), distance)) return false;
    }
    return true;
  };
}

inline Finder EngineOf(const RandomPress& press) {
  return FinderBy([&press] {
    return std::make_shared<TXYZ2DevMcMethod>(*press.proc->GetLibrary(), SetupOf(press), kLevels);
  });
}

inline Finder PeerOf(const RandomPress& press) {
  return FinderBy([&press] { return std::make_shared<AllInksMethod>(SetupOf(press)); });
}

}  // namespace all_inks_table

// Of each `every`-th press.
inline void ShowAllInksTable(int every) {
  using namespace separation_table;
  const auto show = [&](const char* name, Finder (*finderOf)(const RandomPress&)) {
    std::printf("%s\n", name);
    std::fflush(stdout);  // before other programs begin
    ShowResults(ExamineAll(every, [&](const RandomPress& press, int number) {
      return Examination(press, number).RunWith(finderOf(press));
    }));
  };
  show("The engine's search", all_inks_table::EngineOf);
  show("\nAll inks at once", all_inks_table::PeerOf);
}
