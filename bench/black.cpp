// The plates that pictures in RGB get on measured presses, by each ready set of black generation and without
// one.
//
// Prints for each press and set the black of greys, in percent, at a lightness of 70, 60 and so on to 20; the
// ink of all together in the darkest grey, and at most in 300,763 colours; and by how much greys miss the
// nearest one that the press prints: at most, and where the darkest is farther than 5.

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <numeric>

#include "devicelink/black/ready_black_sets.h"
#include "devicelink/black/tproc_link_gcr_par.h"
#include "library/tlibrary.h"
#include "measure.h"
#include "platform/files/files.h"
#include "support/charts.h"
#include "support/sample_library.h"
#include "support/usual_presses.h"
#include "tqor/cgats.h"
#include "tqor/devicelink.h"
#include "tqor/measured.h"
#include "tqor/process.h"

namespace {

constexpr int kInks = 4, kBlack = 3;
using Library = std::shared_ptr<TQorLibrary>;

// As a host makes it of the chart that somebody has printed and measured.
std::shared_ptr<TProc> Import(const Library& library, const UsualPress& press) {
  const TemporaryFolder folder;
  const std::string file = (folder.Path() / "chart.txt").string();
  SaveFile(file,
           WriteFile(Measure(press.press, StandardChart(), {.scatter = Scatter::usual}), {.inks = "cmyk"}));
  std::string error;
  auto made = TQor_ProcNewImportCGATS(library, TQor_CGATSOpen(file.c_str(), &error), false, press.name, true,
                                      nullptr, &error, {}, TQor::InkSet::Unknown);
  Require(made != nullptr, error);
  return made;
}

struct Grey {
  double asked, printed, black, ink;
};

// From white to black.
std::vector<Grey> PrintGreys(const Library& library, const std::shared_ptr<TProc>& press,
                             const TQor::ProcLinkPar& request) {
  const auto lab = TQor_ProcLabNew(library, 5000);
  const auto link = TQor_ProcLinkNew(library, "dorvu", lab, press, request);
  std::vector<Grey> greys;
  for (int L = 100; L >= 0; --L) {
    // Bytes of Lab.
    const std::array colour{L * 255 / 110.0, 127.0, 127.0};
    std::array<double, kInks> inks, device;
    std::array<double, 3> printed;
    Require(TQor_ProcLinkConvertAlignedDouble(link, colour.data(), 3, inks.data(), kInks, 1) == 0,
            "A grey has no inks.");
    std::ranges::transform(inks, device.begin(), [](double ink) { return 1 - ink / 255; });
    Require(TQor_ProcToLAB(press, true, device.data(), printed.data()) == 0, "A press has no colours.");
    greys.push_back({static_cast<double>(L), printed[0], inks[kBlack] / 2.55,
                     std::reduce(inks.begin(), inks.end()) / 2.55});
  }
  return greys;
}

// In percent of one solid.
double FindMostInk(const Library& library, const std::shared_ptr<TProc>& press,
                   const TQor::ProcLinkPar& request) {
  constexpr int kLevels = 67, kColours = kLevels * kLevels * kLevels;
  const auto link = TQor_ProcLinkNew(library, "dorvu", TQor_ProcDBNew(library, "srgb.icc"), press, request);
  std::vector<std::uint8_t> colours, printed(kInks * kColours);
  for (int i = 0; i < kColours; ++i)
    for (const int level : {i / (kLevels * kLevels), i / kLevels % kLevels, i % kLevels})
      colours.push_back(static_cast<std::uint8_t>(level * 255 / (kLevels - 1)));
  Require(TQor_ProcLinkConvertAligned(link, colours.data(), 3, printed.data(), kInks, kColours) == 0,
          "A picture cannot be printed.");
  int most = 0;
  for (std::size_t i = 0; i < printed.size(); i += kInks)
    most = std::max(most, std::reduce(&printed[i], &printed[i] + kInks, 0));
  return most / 2.55;
}

void Show(const Library& library, const std::shared_ptr<TProc>& press,
          const std::shared_ptr<const TProcLinkGCRPar>& set) {
  constexpr double kShadows = 5;
  // White of Lab and of RGB is what has no ink.
  const TQor::ProcLinkPar request{.inNoInk = 255, .inSolid = 0, .gcr = set};
  const auto greys = PrintGreys(library, press, request);
  const double darkest = greys.back().printed;
  double missed = 0, missedAbove = 0;
  for (const Grey& grey : greys) {
    const double off = std::abs(grey.printed - std::max(grey.asked, darkest));
    missed = std::max(missed, off);
    if (grey.asked > darkest + kShadows) missedAbove = std::max(missedAbove, off);
  }
  std::printf("  %-15s", set ? set->GetName().c_str() : "none");
  for (int L = 70; L >= 20; L -= 10) std::printf("%5.0f", greys[100 - L].black);
  std::printf("%8.0f%8.1f%8.1f%8.1f\n", greys.back().ink, FindMostInk(library, press, request), missed,
              missedAbove);
  std::fflush(stdout);
}

}  // namespace

int main() {
  const SampleCopy sample;
  const Library library = TQor_Init(sample.root.string());
  std::printf("%-17s%5d%5d%5d%5d%5d%5d%8s%8s%8s%8s\n", "black in greys", 70, 60, 50, 40, 30, 20, "darkest",
              "most", "missed", "lighter");
  for (const UsualPress& usual : MakeUsualPresses()) {
    const auto press = Import(library, usual);
    std::printf("%s\n", usual.name);
    Show(library, press, nullptr);
    for (const auto& set : GetReadyBlackSets()) Show(library, press, set);
  }
}
