/*
 * Writes ICC profiles with Little CMS, as bytes. ProfileOf samples a Press on even grids in both
 * directions: from inks to Lab by printing, and from Lab to inks by matching. Tables 1 are
 * relative to the paper, while tables 0 also stretch the lightness so that the darkest print
 * becomes black; tables 2 are links to these. WithCurve bends one table of a finished profile.
 */
#include "support/press_profile.h"

#include <lcms2.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <memory>
#include <stdexcept>
#include <vector>

#include "platform/colour/cie.h"
#include "platform/colour/labspace.h"
#include "platform/parallel/parallel_for.h"
#include "support/profiles.h"

namespace {

using Colour = std::array<double, 3>;

// Makes a deleter of a function that frees, so that a unique_ptr needs no room for a function
// pointer.
template <auto Free>
struct FreeWith {
  template <class T>
  void operator()(T* handle) const {
    Free(handle);
  }
};

// Little CMS reports failure by what it returns; here it becomes an exception.
void Require(bool done) {
  if (!done) throw std::runtime_error("Little CMS refuses to write a profile");
}

// Clamped first, because values beyond the range would wrap around in 16 bits.
cmsUInt16Number Word(double fraction) {
  return static_cast<cmsUInt16Number>(std::lround(std::clamp(fraction, 0.0, 1.0) * 65535));
}

// Lab as version 2 of the format has it in 16 bits, as fractions.
constexpr double kWordsOfL = 652.8, kWordsOfAB = 256;
// A lightness of 100 becomes the word 65280 and an a or b of 0 becomes 32768. The highest word
// therefore stands for a lightness of about 100.4.
Colour ToFractions(const Colour& lab) {
  return {lab[0] * kWordsOfL / 65535, (lab[1] + 128) * kWordsOfAB / 65535,
          (lab[2] + 128) * kWordsOfAB / 65535};
}
Colour FromFractions(std::span<const double> fractions) {
  return {fractions[0] * 65535 / kWordsOfL, fractions[1] * 65535 / kWordsOfAB - 128,
          fractions[2] * 65535 / kWordsOfAB - 128};
}

// From the fractions of a grid point to those that stand there.
using Rule = std::function<void(std::span<const double> point, std::span<double> values)>;

// A table over all combinations of evenly spaced inputs.
void WriteTable(cmsHPROFILE profile, cmsTagSignature tag, std::size_t points, std::size_t inputs,
                std::size_t outputs, const Rule& rule) {
  // All combinations: 9 points for 4 inks make 6561 nodes.
  std::size_t count = 1;
  for (std::size_t i = 0; i < inputs; ++i) count *= points;
  std::vector<cmsUInt16Number> words(count * outputs);
  // Fills the nodes from first up to but without end. Each call has buffers of its own and writes
  // only the words of its nodes, so calls can run side by side; the rule has to bear that, too.
  const auto fill = [&](std::size_t first, std::size_t end) {
    std::vector<double> point(inputs), values(outputs);
    for (std::size_t node = first; node < end; ++node) {
      // The node number is read as digits in base `points`, the last input changing fastest, which
      // is the order Little CMS expects. With 9 points and 4 inputs, node 10 is 0, 0, 1, 1, so its
      // last two inputs are 1/8.
      for (std::size_t i = inputs, rest = node; i-- > 0; rest /= points)
        point[i] = static_cast<double>(rest % points) / static_cast<double>(points - 1);
      rule(point, values);
      std::ranges::transform(values, &words[node * outputs], Word);
    }
    return 0;
  };
  TQor::ParallelFor(fill, static_cast<int>(count), 1);

  const std::unique_ptr<cmsPipeline, FreeWith<cmsPipelineFree>> table(
      cmsPipelineAlloc(nullptr, static_cast<unsigned>(inputs), static_cast<unsigned>(outputs)));
  // The pipeline takes over the stage, and the profile gets a copy of the pipeline, which can go
  // at the end.
  Require(cmsPipelineInsertStage(
              table.get(), cmsAT_END,
              cmsStageAllocCLut16bit(nullptr, static_cast<unsigned>(points), static_cast<unsigned>(inputs),
                                     static_cast<unsigned>(outputs), words.data())) &&
          cmsWriteTag(profile, tag, table.get()));
}

void WriteText(cmsHPROFILE profile, cmsTagSignature tag, const std::string& text) {
  const std::unique_ptr<cmsMLU, FreeWith<cmsMLUfree>> translations(cmsMLUalloc(nullptr, 1));
  Require(cmsMLUsetASCII(translations.get(), "en", "US", text.c_str()) &&
          cmsWriteTag(profile, tag, translations.get()));
}

// "CMYK", "7CLR" and so on.
cmsColorSpaceSignature ColourSpaceOf(std::size_t inks) {
  // The number of inks is added to the first character: 7 turns '0' into '7'. That works up to 9.
  constexpr std::size_t kColours = 0x30434C52;  // "0CLR"
  return inks == 4 ? cmsSigCmykData : static_cast<cmsColorSpaceSignature>(kColours + (inks << 24));
}

void WriteInks(cmsHPROFILE profile, const std::vector<std::string>& names) {
  const std::unique_ptr<cmsNAMEDCOLORLIST, FreeWith<cmsFreeNamedColorList>> inks(
      cmsAllocNamedColorList(nullptr, 0, 3, "", ""));
  for (const std::string& name : names)
    Require(cmsAppendNamedColor(inks.get(), name.c_str(), nullptr, nullptr));
  Require(cmsWriteTag(profile, cmsSigColorantTableTag, inks.get()));
}

std::string WithFixedDate(std::string profile) {
  // The header has its date at byte 24, as six big-endian numbers of 16 bits; 0x07E8 is 2024.
  // Without this, the bytes would differ from one run to the next.
  constexpr char kDate[] = {0x07, '\xe8', 0, 1, 0, 1, 0, 0, 0, 0, 0, 0};  // 1 January 2024
  std::ranges::copy(kDate, profile.begin() + 24);
  return profile;
}

}  // namespace

std::string ProfileOf(const Press& press, const std::string& description) {
  const std::size_t inks = press.InkCount();
  const std::vector<double> bare(inks, 1.0);
  const Colour paper = press.XYZ(bare);
  // The tables hold Lab relative to the paper, where bare paper has a lightness of 100, while
  // Press::Match wants Lab on the white of D50.
  const TLabSpace onPaper(paper), onD50(WhiteOfD50());

  Colour darkest;
  // Asks for perfect black and takes what the inks can do instead.
  onPaper.XYZToLab(press.XYZ(press.Match(Colour{0, 0, 0})), darkest);
  const double range = 1 - darkest[0] / 100;  // of the lightness that is printed

  // Profiles count ink from 0 to 1 for solid, device values the other way, hence the 1 minus here
  // and in match.
  const auto print = [&](std::span<const double> amounts) {
    std::vector<double> device(inks);
    std::ranges::transform(amounts, device.begin(), [](double amount) { return 1 - amount; });
    Colour lab;
    onPaper.XYZToLab(press.XYZ(device), lab);
    return lab;
  };
  // Goes through XYZ to change the white from paper to D50 before matching.
  const auto match = [&](Colour lab, std::span<double> amounts) {
    onPaper.LabToXYZ(lab, lab);
    onD50.XYZToLab(lab, lab);
    std::ranges::transform(press.Match(lab), amounts.begin(), [](double device) { return 1 - device; });
  };

  const Profile profile = NewProfile(cmsSigOutputClass, ColourSpaceOf(inks));
  WriteText(profile.get(), cmsSigProfileDescriptionTag, description);
  WriteText(profile.get(), cmsSigCopyrightTag, "Free for any use");
  // The tag wants 1 for full white where Press gives 100.
  const cmsCIEXYZ white{paper[0] / 100, paper[1] / 100, paper[2] / 100};
  Require(cmsWriteTag(profile.get(), cmsSigMediaWhitePointTag, &white));
  // A colour space such as 7CLR tells only how many inks there are, not which.
  if (inks > 4) WriteInks(profile.get(), press.InkNames());

  // Nodes grow as a power of the number of inks: 7 inks take 78,125 at 5 levels but would take
  // 4,782,969 at 9.
  const std::size_t inkLevels = inks > 4 ? 5 : 9, labLevels = inks > 4 ? 17 : 33;
  WriteTable(profile.get(), cmsSigAToB1Tag, inkLevels, inks, 3, [&](auto amounts, auto fractions) {
    std::ranges::copy(ToFractions(print(amounts)), fractions.begin());
  });
  WriteTable(profile.get(), cmsSigBToA1Tag, labLevels, 3, inks,
             [&](auto fractions, auto amounts) { match(FromFractions(fractions), amounts); });
  WriteTable(profile.get(), cmsSigAToB0Tag, inkLevels, inks, 3, [&](auto amounts, auto fractions) {
    Colour lab = print(amounts);
    // If the darkest print has a lightness of 12, range is 0.88 and 12 becomes 0, while paper
    // stays at 100.
    lab[0] = 100 - (100 - lab[0]) / range;
    std::ranges::copy(ToFractions(lab), fractions.begin());
  });
  WriteTable(profile.get(), cmsSigBToA0Tag, labLevels, 3, inks, [&](auto fractions, auto amounts) {
    Colour lab = FromFractions(fractions);
    // The reverse of the stretch above: in the same example, 0 asks for 12, so dark colours keep
    // their differences instead of all ending at the darkest print.
    lab[0] = 100 - (100 - lab[0]) * range;
    match(lab, amounts);
  });
  Require(cmsLinkTag(profile.get(), cmsSigAToB2Tag, cmsSigAToB0Tag) &&
          cmsLinkTag(profile.get(), cmsSigBToA2Tag, cmsSigBToA0Tag));
  return WithFixedDate(BytesOf(profile));
}

std::string WithCurve(const std::string& profile, CurveOf of, const std::function<double(double)>& curve) {
  constexpr int kPoints = 256;
  // Samples the function at 256 even steps from 0 to 1; results outside that range are cut off.
  const auto make = [&](const std::function<double(double)>& valueAt) {
    std::vector<cmsUInt16Number> words;
    for (int i = 0; i < kPoints; ++i) words.push_back(Word(valueAt(i / (kPoints - 1.0))));
    return std::unique_ptr<cmsToneCurve, FreeWith<cmsFreeToneCurve>>(
        cmsBuildTabulatedToneCurve16(nullptr, kPoints, words.data()));
  };
  const auto changed = make(curve), same = make(std::identity());
  const Profile opened = Open(profile);
  // Works on a copy, because what cmsReadTag returns still belongs to the profile.
  const std::unique_ptr<cmsPipeline, FreeWith<cmsPipelineFree>> table(
      cmsPipelineDup(static_cast<cmsPipeline*>(cmsReadTag(opened.get(), cmsSigAToB1Tag))));
  const bool isOfInks = of == CurveOf::inks;
  const auto place = isOfInks ? cmsAT_BEGIN : cmsAT_END;
  // For inks, every channel gets the curve. For Lab, only lightness does, and a and b pass through
  // unchanged.
  std::vector<cmsToneCurve*> curves(isOfInks ? cmsPipelineInputChannels(table.get()) : 3, changed.get());
  if (!isOfInks) curves[1] = curves[2] = same.get();
  cmsPipelineUnlinkStage(table.get(), place, nullptr);  // the curves so far, which do nothing
  Require(cmsPipelineInsertStage(
              table.get(), place,
              cmsStageAllocToneCurves(nullptr, static_cast<unsigned>(curves.size()), curves.data())) &&
          cmsWriteTag(opened.get(), cmsSigAToB1Tag, table.get()));
  return BytesOf(opened);
}

std::string ScreenProfile() { return WithFixedDate(BytesOf(Profile(cmsCreate_sRGBProfile()))); }
