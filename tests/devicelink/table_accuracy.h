/*
 * Measures how far a link's tables stray from its colour-by-colour conversion. A photograph
 * becomes ink bytes of the source process; those go through ConvertAligned and, as doubles,
 * through the link's pipeline. ToLab of the destination turns both results into Lab, where the
 * distance per pixel is taken.
 */
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <numeric>
#include <span>
#include <vector>

#include "devicelink/tproc_link.h"
#include "platform/numeric/geometry.h"
#include "platform/parallel/parallel_for.h"
#include "support/photograph.h"

using Bytes = std::vector<std::uint8_t>;

// Between what a link prints of a photograph by its tables and what single colours give.
struct Differences {
  double mean, of99Percent;
};

// The size of bytes must be a multiple of the ink count, as each step takes a subspan of exactly
// that many values.
inline std::vector<double> ToDevice(TProc& proc, const Bytes& bytes) {
  const std::size_t inks = proc.GetNrInks();
  std::vector<double> device(bytes.size());
  for (std::size_t i = 0; i < bytes.size(); i += inks)
    proc.BytesToDevice(std::span(bytes).subspan(i, inks), 0, 255, std::span(device).subspan(i, inks));
  return device;
}

// A photograph as the process prints it.
inline Bytes PrintPhotograph(TProc& proc, int width, int height) {
  const auto photograph = Photograph(width, height);
  const std::size_t inks = proc.GetNrInks();
  std::vector<double> device(photograph.size() / 3 * inks);
  EXPECT_EQ(proc.FromLab(photograph, device, {}, {.intent = TQor::RenderingIntent::Relative}), 0);
  Bytes bytes(device.size());
  for (std::size_t i = 0; i < bytes.size(); i += inks)
    proc.DeviceToBytes(std::span(device).subspan(i, inks), 0, 255, std::span(bytes).subspan(i, inks));
  return bytes;
}

// Failed calls are recorded by EXPECT and the measuring goes on, so the returned numbers mean
// something only if the test has no failures.
inline Differences MeasureDifferences(TProcLink& link) {
  TProc &source = *link.GetProcLinkPar().source, &destination = *link.GetProcLinkPar().destination;
  const std::size_t in = source.GetNrInks(), out = destination.GetNrInks();
  const Bytes pixels = PrintPhotograph(source, 150, 100);
  const std::size_t count = pixels.size() / in;

  Bytes printed(count * out);
  EXPECT_EQ(link.MakeAcceleration(), 0);
  EXPECT_EQ(link.ConvertAligned(pixels.data(), in, printed.data(), out, count), 0);

  const auto device = ToDevice(source, pixels);
  std::vector<double> exact(count * out);
  const auto pipeline = link.GetPipeline();
  // Handles the pixels from first up to, but not including, end. Each call makes its own sample,
  // so parallel ranges share none.
  const auto convert = [&](int first, int end) {
    const LinkSample sample = pipeline->MakeSample();
    for (int i = first; i < end; ++i)
      if (sample(std::span(device).subspan(i * in, in), std::span(exact).subspan(i * out, out), nullptr) != 0)
        return -1;
    return 0;
  };
  EXPECT_EQ(TQor::ParallelFor(convert, static_cast<int>(count), 100), 0);

  const TProc::ToXYZPar toLab{.intent = TQor::RenderingIntent::Relative};
  std::vector<double> asked(3 * count), made(3 * count), differences(count);
  EXPECT_EQ(destination.ToLab(exact, asked, toLab), 0);
  EXPECT_EQ(destination.ToLab(ToDevice(destination, printed), made, toLab), 0);
  for (std::size_t i = 0; i < count; ++i) differences[i] = vect_distance(&asked[3 * i], &made[3 * i], 3);
  // Sorting makes the percentile a plain index: 15,000 pixels would give 14,850, leaving 149
  // larger differences above it.
  std::ranges::sort(differences);
  return {std::accumulate(differences.begin(), differences.end(), 0.0) / static_cast<double>(count),
          differences[count * 99 / 100]};
}
