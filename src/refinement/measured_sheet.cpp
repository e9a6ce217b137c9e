/*
 * Checks a measured sheet against what the process expects before anything is learnt from it:
 * differences are fitted over the ink amounts to find and replace outliers, and the patch without
 * ink tells which white the Labs refer to.
 */
#include "refinement/measured_sheet.h"

#include "cgats/judged_sheet.h"
#include "platform/numeric/geometry.h"
#include "platform/numeric/scattered_values.h"
#include "process/tproc.h"

JudgedPatches JudgePatches(std::span<const MeasuredPatch> patches) {
  constexpr ScatteredValues::Reach kOffProcess{20, 1};  // in Lab
  // Flat lists with one run for each patch: in a chart of four inks, the patch at index 2 has its
  // amounts at 8 to 11 and its differences at 6 to 8.
  std::vector<double> amounts, differences;
  JudgedPatches judged;
  for (const MeasuredPatch& patch : patches) {
    judged.labs.push_back(patch.measured);
    for (const double value : patch.device) amounts.push_back(1 - value);
    for (int i = 0; i < 3; ++i) differences.push_back(patch.measured[i] - patch.expected[i]);
  }
  if (patches.empty()) return judged;
  const int inks = static_cast<int>(patches[0].device.size());
  const ScatteredValues told(inks, amounts, 3, differences, kOffProcess);
  judged.slips = told.GetSlips();
  // Whatever their number and place, slips get the colours that the others tell.
  judged.fault = TellMisread(told.GetError(), {});
  // A slip measured as L 70 where 50 was expected, among patches that tell a difference of 2
  // there, leaves with L 52.
  for (const int slip : judged.slips) {
    LabColour difference;
    told.At(std::span(amounts).subspan(static_cast<std::size_t>(slip) * inks, inks), difference);
    for (int i = 0; i < 3; ++i) judged.labs[slip][i] = patches[slip].expected[i] + difference[i];
  }
  return judged;
}

std::string TellOtherWhite(TProc& press, White expected, const LabColour& paper) {
  constexpr double kAlike = 2, kNoise = 1, kClearly = 3;  // times as near
  constexpr LabColour kWhite{100, 0, 0};
  LabColour asItIs;
  if (press.ToLab(std::vector<double>(press.GetNrInks(), 1.0), asItIs,
                  {.intent = TQor::RenderingIntent::Absolute}) != 0 ||
      Distance(asItIs, kWhite) < kAlike)
    return {};
  // With a neutral paper of L 94 in the process and L 95 on the sheet, fromWhite is 5 and
  // fromPaper 1: 3 * 1 < 5, so these Labs are absolute.
  const double fromWhite = Distance(paper, kWhite), fromPaper = Distance(paper, asItIs);
  if (fromWhite < kNoise && expected == White::ofLight)  // farther off it is a whiter paper
    return "The colours were measured relative to the paper, and the press tells them as they are. "
           "Hand them over so.";
  if (kClearly * fromPaper < fromWhite && expected == White::ofPaper)
    return "The colours were measured as they are, and the refinement takes them relative to the "
           "paper. Hand them over so.";
  return {};
}
