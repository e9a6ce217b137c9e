// Jobs of a colour strategy, against the device link for their process inks alone.
//
// Prints a line for each case: its name, millions of pixels a second of both, their ratio.

#include <string>

#include "measure.h"
#include "separations.h"
#include "strategy/conversion.h"

namespace {

struct Bench : Separations {
  void Measure(const Comparison& comparison, const std::string& threads) {
    Planes planes = MakePhotographWithSpots(), printed = MakePlanes(4, planes[0].size());
    const std::size_t count = planes[0].size();
    const auto in = GetStarts<const std::uint8_t>(planes);
    const auto out = GetStarts<std::uint8_t>(printed);
    const auto link = MakeLink(kSource, kDestination);
    const auto compare = [&](const std::string& name, const Conversion& job) {
      comparison.Run(
          (name + ", " + threads).c_str(), count,
          [&] {
            Require(RunConversion(job, {in, 1, out, 1, count}) == 0, "The photograph cannot be converted.");
          },
          [&] { TQor_ProcLinkConvert(link, in.data(), 1, out.data(), 1, static_cast<int>(count)); });
    };

    const Conversion fourInks{.encoding = {},
                              .inStep = 1,
                              .outStep = 1,
                              .inputs = 6,
                              .destinationInks = 4,
                              .channels = 4,
                              .fixedCount = 0,
                              .process = Conversion::LinkRoad{link, {{0}, {1}, {2}, {3}}}};
    compare("four inks", fourInks);

    Conversion withCurves = fourInks;
    withCurves.inputCurves.assign(6, MakeByteTable([](double percent) { return percent * percent / 100; }));
    compare("with curves", withCurves);

    Conversion withSpots = fourInks;
    withSpots.spots = {{.link = MakeSpotLink(), .inputs = {{4}, {5}}, .white = {0, 0, 0, 0}}};
    compare("with two spot inks", withSpots);

    Conversion withOpaqueInks = fourInks;
    withOpaqueInks.opaqueInks = {{.input = 4, .opacity = 1, .solid = {0, 50, 100, 0}},
                                 {.input = 5, .opacity = 1, .solid = {80, 0, 100, 0}}};
    compare("with two opaque inks", withOpaqueInks);
  }

  std::shared_ptr<TProcLink> MakeSpotLink() const {
    const auto processes = library->GetProcFac();
    const auto inks =
        processes->MakeProc({.inks = {GetInk("ClassicColors", "Orange"), GetInk("ClassicColors", "Green")}});
    auto link = library->GetProcLinkFac()->MakeProcLink("dorvu", inks, processes->MakeProc(kDestination), {});
    Require(link && link->MakeAcceleration() == 0, "The link for spot inks cannot be made.");
    return link;
  }
};

}  // namespace

int main(int argc, char** argv) {
  const Comparison comparison(argc, argv);
  RunOnOneCore([&] { Bench().Measure(comparison, "one thread"); });
  Bench().Measure(comparison, "all threads");
}
