/*
 * Turns a request for a link between two processes of the sample library into a Link, which a test
 * calls like a function: amounts of the source go in, inks of the destination come out. The Make
 * overloads that take names look the processes up and end in the last one, which fixes the
 * resolution and builds parameters and pipeline. As the Link keeps the parameters too, the same
 * processes can tell the Lab of what was asked and of what was printed.
 */
#pragma once

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <string_view>
#include <vector>

#include "devicelink/black/tproc_link_gcr_par.h"
#include "devicelink/link_pipeline.h"
#include "library/tlibrary.h"
#include "process/tprocfac.h"
#include "support/measuring.h"
#include "support/sample_library.h"
#include "tqor/devicelink.h"

// Pipelines between processes of the sample library, and what is asked of the inks of a ramp.

constexpr const char *kCoated = "ISOCoated_v2_eci.icc", *kUncoated = "Uncoated press.icc",
                     *kSeven = "Seven inks.icc", *kScreen = "srgb.icc";

using Values = std::vector<double>;

// A pipeline with its processes, which tell what is printed.
struct Link {
  Values operator()(const Values& source, double* quality = nullptr) const {
    Values inks(par.destination->GetNrInks());
    EXPECT_EQ(sample(source, inks, quality), 0);
    return inks;
  }
  // On the paper.
  std::array<double, 3> Asked(const Values& source) const { return LabOf(*par.source, source); }
  std::array<double, 3> Printed(const Values& inks) const { return LabOf(*par.destination, inks); }

  TProcLinkPar par;
  std::shared_ptr<const LinkPipeline> pipeline;
  // Made from the member above it, so the order of the two matters; Make gives only the first two
  // members and leaves this one to its initializer.
  LinkSample sample = pipeline->MakeSample();

 private:
  std::array<double, 3> LabOf(TProc& proc, const Values& device) const {
    std::array<double, 3> lab{};
    EXPECT_EQ(proc.ToLab(device, lab, par.ToXYZ(TQor::RenderingIntent::Relative)), 0);
    return lab;
  }
};

// By how much an ink of the ramp leaves the straight line between its neighbours, at most.
inline double MostBend(const std::vector<Values>& ramp) {
  double most = 0;
  // Amounts of 0.2, 0.5 and 0.6 give |0.2 - 1.0 + 0.6| = 0.2, which is twice the distance of 0.5
  // from the middle, 0.4. A ramp of fewer than three steps gives 0.
  for (std::size_t i = 2; i < ramp.size(); ++i)
    for (std::size_t ink = 0; ink < ramp[i].size(); ++ink)
      most = std::max(most, std::abs(ramp[i - 2][ink] - 2 * ramp[i - 1][ink] + ramp[i][ink]));
  return most;
}

struct LinkPipelines : testing::Test {
  Link Make(std::string_view source, std::string_view destination, const TQor::ProcLinkPar& request) const {
    return Make(library->GetProcFac()->MakeProc(source), destination, request);
  }
  Link Make(std::shared_ptr<TProc> source, std::string_view destination,
            const TQor::ProcLinkPar& request) const {
    return Make(std::move(source), library->GetProcFac()->MakeProc(destination), request);
  }
  Link Make(std::shared_ptr<TProc> source, std::shared_ptr<TProc> destination,
            TQor::ProcLinkPar request) const {
    request.resolution = TQor::Resolution{2};
    auto par = TProcLinkPar::Make("dorvu", std::move(source), std::move(destination), request);
    auto pipeline = LinkPipeline::Make(par.value());
    // Ends the test here, since a Link takes its sample from the pipeline as soon as it is made.
    if (!pipeline) throw std::runtime_error("The processes do not convert");
    // The parameters are moved out only now, after the pipeline was made from them.
    return {*std::move(par), std::move(pipeline)};
  }

  const std::shared_ptr<TQorLibrary> handle = TQor_Init(SampleLibrary().string());
  const std::shared_ptr<TLibrary> library = handle->Get();
};

inline std::shared_ptr<const TProcLinkGCRPar> ClassicSet(const TProcLinkGCRParClassic::Values& values) {
  return std::make_shared<TProcLinkGCRParClassic>("", values);
}
inline const TProcLinkGCRParClassic::Values kOrdinary{
    .strength = 1, .start = 0.7, .maxK = 0.05, .keep = {0.3, 0.3, 0.3, 0.3}, .breaks = {0.1, 0.1, 0.1, 0.1}};
