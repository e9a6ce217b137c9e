/*
 * Turns a refinement into a converter for image bytes. GetConverter first settles whether an
 * earlier refinement or tone curves alone will do. Otherwise it collects what each pair prints,
 * and MakeColourConverter builds a local or a global converter from that. The curves around it
 * translate image bytes to ink bytes and back, with the tone curves on the way out. If a folder is
 * named for it, the colours that come out wrong are logged on the way.
 */
#include "refinement/refinement_converter.h"

#include <algorithm>
#include <cmath>
#include <string>
#include <utility>

#include "platform/files/files.h"
#include "platform/numeric/bytes.h"
#include "platform/text/numbers.h"
#include "refinement/local_converter.h"
#include "refinement/section_converter.h"
#include "refinement/tprocrefinement.h"

namespace {

// Needs no table over several inks, as each ink depends on its own byte alone. The curves in and
// out are joined beforehand, so a pixel takes one lookup per ink.
class CurveConverter : public LinkConverter {
 public:
  explicit CurveConverter(const ImageCurves& curves) {
    for (const ByteCurve& curve : curves.out) curves_.push_back(Join(curves.in, curve));
  }

  int Convert(const LinkPixels& pixels) const override {
    // An ink whose output plane is null is passed over.
    for (std::size_t ink = 0; ink < curves_.size(); ++ink)
      if (pixels.out[ink])
        LookUpBytes(pixels.in[ink], pixels.inStep, pixels.out[ink], pixels.outStep, pixels.count,
                    curves_[ink].data());
    return 0;
  }

 private:
  std::vector<ByteCurve> curves_;
};

// What each colour changes, and by how much.
std::string DescribePoints(std::span<const RefinedColour> colours) {
  std::string text;
  for (std::size_t number = 1; const RefinedColour& colour : colours) {
    const auto points = CorrectPoints(colour);
    text += "Conversions for pair " + std::to_string(number++) + ": " + std::to_string(points.size()) +
            " conversions\n";
    for (std::size_t i = 0; i < points.size(); ++i) {
      text += FormatFixed(static_cast<double>(i + 1), 0, 3) + " - ";
      // Shows the amount that results, which is the ink plus its change.
      for (std::size_t ink = 0; ink < points[i].inks.size(); ++ink)
        text += FormatFixed(points[i].inks[ink] + points[i].change[ink], 5, 3) + ' ';
      text += '\n';
    }
  }
  return text;
}

std::string DescribeMissedColours(const LinkConverter& converter, std::span<const RefinedColour> colours) {
  std::string text;
  for (const auto& [number, printed] : FindMissedColours(converter, colours)) {
    // Numbers count from 0 in the list but from 1 in the text. Each ink shows the refined byte
    // first, then the converted one.
    text += "Bad conversion for sample " + std::to_string(number + 1) + " - ";
    for (std::size_t ink = 0; ink < printed.size(); ++ink)
      text += std::to_string(colours[number].printed[ink]) + '\\' + std::to_string(printed[ink]) + " - ";
    text += '\n';
  }
  return text;
}

// Tells people which colours are not printed as they were refined, if they have named a folder for that.
void LogConversion(const RefinedColours& refined, int iteration) {
  const std::string folder = lognam("ZEL_TMP");
  if (folder.empty()) return;
  std::string text = "Initializing conversion for " + std::to_string(refined.colours.size()) + " samples\n";
  if (!refined.isGlobal) text += DescribePoints(refined.colours);
  const int inks = static_cast<int>(refined.colours[0].inks.size());
  // A converter of its own, with plain curves, so that its output can be compared with refined ink
  // bytes whatever encoding the image has.
  if (const auto converter = MakeColourConverter(refined, ImageCurves::Plain(inks)))
    text += DescribeMissedColours(*converter, refined.colours);
  SaveFile(fs::path(folder) / ("initconvert_" + std::to_string(iteration) + ".txt"), text);
}

}  // namespace

std::shared_ptr<const LinkConverter> MakeColourConverter(const RefinedColours& refined, ImageCurves curves) {
  if (!refined.isGlobal) return MakeLocalConverter(refined.colours, std::move(curves));
  return SectionConverter::Make(refined, std::move(curves));
}

std::shared_ptr<const LinkConverter> MakeCurveConverter(const ImageCurves& curves) {
  return std::make_shared<CurveConverter>(curves);
}

// Goes evenly between the values of the curve, which needs at least one. With 0, 30, 55, 80 and
// 100, byte 51 lies at place 0.8, which gives 24 percent and byte 61.
ByteCurve MakeToneTable(std::span<const double> curve) {
  ByteCurve table;
  for (std::size_t byte = 0; byte < table.size(); ++byte) {
    const double place = static_cast<double>(byte * (curve.size() - 1)) / 255;
    // Byte 255 lies exactly on the last value, so the upper neighbour must not go beyond it.
    const auto lower = static_cast<std::size_t>(place), upper = std::min(lower + 1, curve.size() - 1);
    const double percent = std::lerp(curve[lower], curve[upper], place - static_cast<double>(lower));
    table[byte] = static_cast<std::uint8_t>(std::clamp(percent * 255 / 100 + 0.5, 0.0, 255.0));
  }
  return table;
}

// Here zero and full are the image's bytes for no ink and for solid. Tone curves work on ink
// bytes, so they come before the encoding of the output. There may be no more of them than inks.
ImageCurves TProcRefinement::MakeImageCurves(int zero, int full, ToneCurves tones) const {
  const EncodingCurves encoding({.inNoInk = zero, .inSolid = full, .outNoInk = zero, .outSolid = full});
  ImageCurves curves{encoding.in, std::vector(what_.inks, encoding.out)};
  if (tones == ToneCurves::leftOut) return curves;
  for (std::size_t ink = 0; ink < tones_.curves.size(); ++ink)
    curves.out[ink] = Join(MakeToneTable(tones_.curves[ink]), encoding.out);
  return curves;
}

// `printed` is what the colours print.
RefinedColours TProcRefinement::GetColours(std::span<const std::vector<std::uint8_t>> printed) const {
  RefinedColours refined{
      .colours = {}, .inkSet = what_.inkSet, .inks = GetInks(), .isGlobal = what_.isGlobal};
  // The entries of `printed` must be in the order of the pairs. The colours only refer to these
  // bytes, so `printed` has to outlive the result.
  for (std::size_t i = 0; i < pairs_.size(); ++i)
    refined.colours.push_back(
        {pairs_[i].GetInput(), printed[i], pairs_[i].GetAction() == RefinementAction::Eclipsed});
  return refined;
}

std::shared_ptr<const LinkConverter> TProcRefinement::GetConverter(int zero, int full, ToneCurves tones,
                                                                   std::span<const int> barredInks) const {
  // This comes before the test for content, so a refinement that prints as the previous one needs
  // no pairs of its own.
  if (PrintsAsPrevious()) {
    const auto beginning = MakeBeginning();
    return beginning ? beginning->GetConverter(zero, full, tones, barredInks) : nullptr;
  }
  if (pairs_.empty() && tones_.IsEmpty()) return Refuse("GetConverter", kNoContent), nullptr;
  ImageCurves curves = MakeImageCurves(zero, full, tones);
  // Without pairs barredInks has no bearing, since only the outputs of pairs are chosen by it.
  if (pairs_.empty()) return MakeCurveConverter(curves);

  std::vector<std::vector<std::uint8_t>> printed;
  // A pair whose output has a barred ink falls back on an earlier round without it, or on its
  // input.
  for (const TRefinementPair& pair : pairs_) printed.push_back(pair.GetOutputWithout(barredInks));
  const RefinedColours refined = GetColours(printed);
  LogConversion(refined, iteration_);
  return MakeColourConverter(refined, std::move(curves));
}
