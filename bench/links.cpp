// Device links between two presses: how fast they convert a photograph, against the interpolation alone in
// the same loop, with spot inks, against the same photograph without them, and how fast tables are made,
// against the same link of Little CMS.
//
// Prints a line for each case: its name, millions of pixels or vertices a second of both, their ratio. Little
// CMS makes its table on one thread; its speed counts the vertices of ours.

#include <lcms2.h>
#include <sched.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cmath>
#include <iostream>
#include <string>

#include "devicelink/link_table.h"
#include "devicelink/tproc_link_fac.h"
#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "measure.h"
#include "platform/parallel/parallel_for.h"
#include "process/tprocfac.h"
#include "support/photograph.h"
#include "support/profiles.h"
#include "support/sample_library.h"

namespace {

constexpr const char *kSource = "ISOCoated_v2_eci.icc", *kDestination = "Uncoated press.icc";
constexpr int kWidth = 1500, kHeight = 1000;

using Plane = std::vector<std::uint8_t>;

void Require(bool done, const char* what) {
  if (done) return;
  std::cerr << what << '\n';
  std::exit(1);
}

struct Bench {
  std::shared_ptr<TProcLink> MakeLink(const char* from, const char* to) {
    const auto processes = library->GetProcFac();
    auto link = library->GetProcLinkFac()->MakeProcLink("dorvu", processes->MakeProc(from),
                                                        processes->MakeProc(to), {});
    Require(link && link->MakeAcceleration() == 0, "The link cannot be made.");
    return link;
  }

  // The photograph as the first press prints it.
  std::vector<Plane> MakeImage() {
    const auto link = MakeLink("lab", kSource);
    const auto photograph = Photograph(kWidth, kHeight);
    Plane labs(photograph.size()), inks(photograph.size() / 3 * 4);
    for (std::size_t i = 0; i < labs.size(); i += 3)
      link->GetProcLinkPar().source->DeviceToBytes(std::span(photograph).subspan(i, 3), 0, 255,
                                                   std::span(labs).subspan(i, 3));
    std::vector<Plane> planes(4, Plane(photograph.size() / 3));
    Require(link->Convert(
                {.in = std::array<const std::uint8_t*, 3>{labs.data(), &labs[1], &labs[2]},
                 .inStep = 3,
                 .out = std::array{planes[0].data(), planes[1].data(), planes[2].data(), planes[3].data()},
                 .outStep = 1,
                 .count = planes[0].size()}) == 0,
            "The photograph cannot be separated.");
    return planes;
  }

  void MeasureImage(const Comparison& comparison, const std::string& threads) {
    const auto planes = MakeImage();
    const std::size_t count = planes[0].size();
    std::vector<Plane> printed(4, Plane(count));
    std::vector<const std::uint8_t*> in;
    std::vector<std::uint8_t*> out;
    for (int ink = 0; ink < 4; ++ink) {
      in.push_back(planes[ink].data());
      out.push_back(printed[ink].data());
    }
    const auto link = MakeLink(kSource, kDestination);
    const auto converter = link->GetConverter(count);
    const md_tetrab& table = dynamic_cast<const LinkTable&>(*converter).GetContent().table;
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

  // Two spot inks over a third of the photograph each, beside the same photograph without them.
  void MeasureUnifiedLink(const Comparison& comparison, const std::string& threads) {
    auto planes = MakeImage();
    const std::size_t count = planes[0].size();
    planes.resize(6, Plane(count));
    for (std::size_t i = 0; i < count; ++i) {
      const std::size_t x = i % kWidth, y = i / kWidth;
      if (x < kWidth / 3) planes[4][i] = static_cast<std::uint8_t>(255 - 255 * y / kHeight);
      if (y < kHeight / 3) planes[5][i] = static_cast<std::uint8_t>(255 * x / kWidth);
    }
    std::vector<const std::uint8_t*> in;
    for (const Plane& plane : planes) in.push_back(plane.data());
    std::vector<Plane> printed(4, Plane(count));
    std::vector<std::uint8_t*> out;
    for (Plane& plane : printed) out.push_back(plane.data());

    const auto processes = library->GetProcFac();
    const auto ink = [&](const char* book, const char* name) {
      return library->GetInkDatabase()->NewInkByName(book, name);
    };
    const auto source = processes->MakeUnifiedProc(
        {.inks = {ink("process", "Cyan"), ink("process", "Magenta"), ink("process", "Yellow"),
                  ink("process", "Black"), ink("ClassicColors", "Orange"), ink("ClassicColors", "Green")},
         .base = processes->MakeProc(kSource),
         .kInk = 3});
    const auto link = library->GetProcLinkFac()->MakeProcLink(
        "dorvu", source, processes->MakeProc(kDestination), {.unified = true});
    Require(link && link->MakeAcceleration() == 0, "The unified link cannot be made.");
    const auto fourInks = MakeLink(kSource, kDestination);
    const auto convert = [&](const auto& with) {
      Require(TQor_ProcLinkConvert(with, in.data(), 1, out.data(), 1, static_cast<int>(count)) == 0,
              "The photograph cannot be converted.");
    };
    comparison.Run(("with spot inks, " + threads).c_str(), count, [&] { convert(link); },
                   [&] { convert(fourInks); });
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

  const fs::path sample = SampleLibrary();
  const std::shared_ptr<TQorLibrary> handle = TQor_Init(sample.string());
  const std::shared_ptr<TLibrary> library = handle->Get();
};

// The engine has as many threads as a process has cores when it begins.
template <class Work>
void RunOnOneCore(const Work& work) {
  const pid_t child = fork();
  if (child == 0) {
    cpu_set_t cores;
    CPU_ZERO(&cores);
    CPU_SET(sched_getcpu(), &cores);
    Require(sched_setaffinity(0, sizeof cores, &cores) == 0, "The program cannot stay on one core.");
    work();
    std::exit(0);
  }
  int status = -1;
  Require(child > 0 && waitpid(child, &status, 0) == child && status == 0, "The program on one core failed.");
}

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
