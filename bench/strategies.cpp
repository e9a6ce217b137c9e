// Jobs of a colour strategy, against the device link for their process inks alone.
//
// Prints a line for each case: its name, millions of pixels a second of both, their ratio.

#include <string>

#include "measure.h"
#include "separations.h"
#include "strategy/tcoltransf.h"
#include "tqor/strategy_jobs.h"

namespace {

struct Bench : Separations {
  void Measure(const Comparison& comparison, const std::string& threads) {
    Planes planes = MakePhotographWithSpots(), printed = MakePlanes(4, planes[0].size());
    const auto in = GetStarts<const std::uint8_t>(planes);
    const auto out = GetStarts<std::uint8_t>(printed);
    const auto count = static_cast<int>(planes[0].size());
    const auto link = MakeLink(kSource, kDestination);

    std::vector<InkHandle> inks;
    for (const char* name : {"Cyan", "Magenta", "Yellow", "Black"}) inks.push_back(GetInk("process", name));
    const auto compare = [&](const std::string& name, const std::shared_ptr<TColTransf>& strategy) {
      Require(strategy->InitConvert({.inks = inks}) == 0, strategy->GetError().text.c_str());
      comparison.Run((name + ", " + threads).c_str(), count,
                     [&] {
                       Require(TQor_ColTransfConvert(strategy, in.data(), out.data(), count, 1, 1) == 0,
                               "The photograph cannot be converted.");
                     },
                     [&] { TQor_ProcLinkConvert(link, in.data(), 1, out.data(), 1, count); });
      strategy->EndConvert();
    };
    const auto make = [&] {
      return TColTransf::New(library, TQor::ColTransfType::Classic,
                             {.product = "dorvu", .source = kSource, .destination = kDestination});
    };

    const auto strategy = make(), withDotGain = make(), withOpaqueInks = make();
    compare("four inks", strategy);
    withDotGain->SetDefaultDGC("gain15");
    compare("with dot gain", withDotGain);
    for (const char* name : {"Orange", "Green"}) inks.push_back(GetInk("ClassicColors", name));
    compare("with two spot inks", strategy);
    withOpaqueInks->SetInksOrSolidsMatch(TQor::ColTransfMatch::Solids);
    compare("with two opaque inks", withOpaqueInks);
  }
};

}  // namespace

int main(int argc, char** argv) {
  const Comparison comparison(argc, argv);
  RunOnOneCore([&] { Bench().Measure(comparison, "one thread"); });
  Bench().Measure(comparison, "all threads");
}
