// Device links between two presses: how fast they convert a photograph, against the interpolation alone in
// the same loop, with spot inks, photographs and noise, against links without them, and how fast tables are
// made, against the same link of Little CMS.
//
// Prints a line for each case: its name, millions of pixels or vertices a second of both, their ratio. Little
// CMS makes its table on one thread; its speed counts the vertices of ours.

#include <lcms2.h>

#include <cmath>
#include <string>

#include "devicelink/table/link_table.h"
#include "measure.h"
#include "platform/parallel/parallel_for.h"
#include "separations.h"
#include "support/profiles.h"

namespace {

struct Bench : Separations {
  void MeasureImage(const Comparison& comparison, const std::string& threads) {
    Planes planes = MakePhotograph(), printed = MakePlanes(4, planes[0].size());
    const std::size_t count = planes[0].size();
    const auto in = GetStarts<const std::uint8_t>(planes);
    const auto out = GetStarts<std::uint8_t>(printed);
    const auto link = MakeLink(kSource, kDestination);
    const auto converter = link->GetConverter();
    const md_tetrab& table = dynamic_cast<const LinkTable&>(*converter).GetContent()->table;
    const auto interpolate = [&](std::int32_t first, std::int32_t end) {
      std::array<const std::uint8_t*, 4> from;
      std::array<std::uint8_t*, 4> to;
      for (int ink = 0; ink < 4; ++ink) {
        from[ink] = in[ink] + first;
        to[ink] = out[ink] + first;
      }
      md_tetrab_interp(table, from.data(), 1, to.data(), 1, end - first);
      return 0;
    };
    comparison.Run(("photograph, " + threads).c_str(), count,
                   [&] { TQor_ProcLinkConvert(link, in.data(), 1, out.data(), 1, static_cast<int>(count)); },
                   [&] { TQor::ParallelFor(interpolate, static_cast<std::int32_t>(count), 8 * 4096); });
  }

  // Four process inks and two spot inks, beside an ordinary link of the same process inks.
  void MeasureUnifiedLink(const Comparison& comparison, const std::string& threads) {
    const auto processes = library->GetProcFac();
    const auto source = processes->MakeUnifiedProc(
        {.inks = {GetInk("process", "Cyan"), GetInk("process", "Magenta"), GetInk("process", "Yellow"),
                  GetInk("process", "Black"), GetInk("ClassicColors", "Orange"),
                  GetInk("ClassicColors", "Green")},
         .base = processes->MakeProc(kSource),
         .kInk = 3});
    const auto link = library->GetProcLinkFac()->MakeProcLink(
        "dorvu", source, processes->MakeProc(kDestination), {.unified = true});
    Require(link && link->MakeAcceleration() == 0, "The unified link cannot be made.");
    const auto fourInks = MakeLink(kSource, kDestination);

    Planes photograph = MakePhotographWithSpots();
    const std::size_t count = photograph[0].size();
    Planes printed = MakePlanes(4, count), noise = MakeNoise(6, count);
    const auto out = GetStarts<std::uint8_t>(printed);
    for (auto& [name, image] : {std::pair<const char*, Planes&>("with spot inks, ", photograph),
                                {"noise over six inks, ", noise}}) {
      const auto in = GetStarts<const std::uint8_t>(image);
      const auto convert = [&](const auto& with) {
        Require(TQor_ProcLinkConvert(with, in.data(), 1, out.data(), 1, static_cast<int>(count)) == 0,
                "The image cannot be converted.");
      };
      comparison.Run((name + threads).c_str(), static_cast<double>(count), [&] { convert(link); },
                     [&] { convert(fourInks); });
    }
  }

  void MeasureTable(const Comparison& comparison) {
    const auto link = MakeLink(kSource, kDestination);
    const auto open = [&](const char* profile) { return Open(ReadFile(sample / "r/icc" / profile).value()); };
    const Profile source = open(kSource), destination = open(kDestination);
    comparison.Run(
        "making of the table", std::pow(link->GetTableResolution(), 4),
        [&] { link->MakeAcceleration(TProcLink::Tables::anew); },
        [&] {
          cmsDeleteTransform(cmsCreateTransform(source.get(), TYPE_CMYK_8, destination.get(), TYPE_CMYK_8,
                                                INTENT_RELATIVE_COLORIMETRIC, cmsFLAGS_HIGHRESPRECALC));
        });
  }
};

}  // namespace

int main(int argc, char** argv) {
  const Comparison comparison(argc, argv);
  RunOnOneCore([&] {
    Bench bench;
    bench.MeasureImage(comparison, "one thread");
    bench.MeasureUnifiedLink(comparison, "one thread");
  });
  Bench bench;
  bench.MeasureImage(comparison, "all threads");
  bench.MeasureUnifiedLink(comparison, "all threads");
  bench.MeasureTable(comparison);
}
