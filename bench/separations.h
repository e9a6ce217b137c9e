/*
 * Supplies benchmarks with separated images, one plane of bytes for each ink, and with links
 * between processes of a sample library. Separations opens that library as it is constructed; its
 * photograph goes from device values to Lab bytes and through a link into planes, to which spot
 * inks can be added. RunOnOneCore runs work in a forked program bound to one core and waits for
 * it.
 */
#pragma once

#include <sched.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdint>
#include <cstdlib>
#include <memory>
#include <random>
#include <span>
#include <utility>
#include <vector>

#include "devicelink/tproc_link_fac.h"
#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "measure.h"
#include "process/tprocfac.h"
#include "support/photograph.h"
#include "support/sample_library.h"

// Images as presses print them: a plane of bytes for each ink.
class Separations {
 public:
  static constexpr const char *kSource = "ISOCoated_v2_eci.icc", *kDestination = "Uncoated press.icc";
  static constexpr int kWidth = 1500, kHeight = 1000;
  using Planes = std::vector<std::vector<std::uint8_t>>;

  explicit Separations(fs::path root = SampleLibrary()) : sample(std::move(root)) {}

  std::shared_ptr<TProcLink> MakeLink(const char* from, const char* to) const {
    const auto processes = library->GetProcFac();
    auto link = library->GetProcLinkFac()->MakeProcLink("dorvu", processes->MakeProc(from),
                                                        processes->MakeProc(to), {});
    // A link is handed out only once its acceleration is made, so callers needn't ask for it.
    Require(link && link->MakeAcceleration() == 0, "The link cannot be made.");
    return link;
  }

  InkHandle GetInk(const char* book, const char* name) const {
    return library->GetInkDatabase()->NewInkByName(book, name);
  }

  // The photograph as that press gets it.
  Planes MakePhotograph(const char* press = kSource) const {
    const auto link = MakeLink("lab", press);
    const auto photograph = Photograph(kWidth, kHeight);
    std::vector<std::uint8_t> labs(photograph.size());
    for (std::size_t i = 0; i < labs.size(); i += 3)
      link->GetProcLinkPar().source->DeviceToBytes(std::span(photograph).subspan(i, 3), 0, 255,
                                                   std::span(labs).subspan(i, 3));
    Planes planes = MakePlanes(link->GetProcLinkPar().destination->GetNrInks(), labs.size() / 3);
    // Reads Lab values pixel by pixel, three bytes apart, but writes each ink to a plane of its
    // own, hence a step of 1.
    Require(link->Convert({.in = PlanesOf<const std::uint8_t>(labs.data(), 3),
                           .inStep = 3,
                           .out = GetStarts<std::uint8_t>(planes),
                           .outStep = 1,
                           .count = planes[0].size()}) == 0,
            "The photograph cannot be separated.");
    return planes;
  }

  // With two spot inks over a third of it each.
  Planes MakePhotographWithSpots() const {
    Planes planes = MakePhotograph();
    const std::size_t count = planes[0].size();
    // Adds planes 4 and 5 after the four of the source; they start at 0.
    planes.resize(6, std::vector<std::uint8_t>(count));
    for (std::size_t i = 0; i < count; ++i) {
      const std::size_t x = i % kWidth, y = i / kWidth;
      // Runs down the left third: 255 at the top, 128 at y = 500, 1 in the last row. Multiplying
      // before dividing matters, as these are whole numbers.
      if (x < kWidth / 3) planes[4][i] = static_cast<std::uint8_t>(255 - 255 * y / kHeight);
      if (y < kHeight / 3) planes[5][i] = static_cast<std::uint8_t>(255 * x / kWidth);
    }
    return planes;
  }

  static Planes MakePlanes(int inks, std::size_t count) {
    return Planes(inks, std::vector<std::uint8_t>(count));
  }
  static Planes MakeNoise(int inks, std::size_t count) {
    Planes planes = MakePlanes(inks, count);
    // A fixed seed gives the same noise in each run.
    std::mt19937 random(1);
    for (auto& plane : planes)
      for (auto& byte : plane) byte = static_cast<std::uint8_t>(random());
    return planes;
  }
  // The pointers hold until the planes are resized or destroyed.
  template <class Byte>
  static std::vector<Byte*> GetStarts(Planes& planes) {
    std::vector<Byte*> starts;
    for (auto& plane : planes) starts.push_back(plane.data());
    return starts;
  }

  // Members are initialised in this order, and each needs the one before; they are destroyed the
  // other way round.
  const fs::path sample;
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
    // Must start the engine itself for it to see one core. What it changes in memory stays in the
    // child; the parent learns no more than the exit status.
    work();
    // Ends the child here, or it would return and go on with the caller's code. Unlike _exit, this
    // writes out buffered output.
    std::exit(0);
  }
  int status = -1;
  Require(child > 0 && waitpid(child, &status, 0) == child && status == 0, "The program on one core failed.");
}
