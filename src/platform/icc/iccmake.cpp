/*
 * Turns a set of colour tables into the bytes of an ICC profile and a profile object that holds
 * them. The constructor first has the sizes checked, since what follows indexes the tables without
 * looking. Little CMS then gets texts, paper white and three pipelines of curves and grid tables:
 * device to Lab, Lab to device, and gamut. The saved bytes are parsed like those of a foreign
 * profile, and only then come the caller's ink names and the private tag.
 */
#include "platform/icc/iccmake.h"

#include <algorithm>
#include <boost/locale/encoding_utf.hpp>
#include <cmath>
#include <span>

#include "platform/colour/cie.h"
#include "platform/icc/iccprofile.h"
#include "platform/icc/littlecms.h"

namespace {

using Pipeline = std::unique_ptr<cmsPipeline, CloseWith<cmsPipelineFree>>;
using Curves = std::vector<std::array<double, 256>>;

// Shares outside 0 to 1 are clamped, so that the cast cannot wrap: 1.0 gives 65535, 0.5 gives
// 32768, and 1.2 is 65535 too.
cmsUInt16Number Quantise(double share) {
  return static_cast<cmsUInt16Number>(std::lround(65535 * std::clamp(share, 0., 1.)));
}

// Version 2 of the format has L up to 100.390625, a and b from -128 to 127.996.
cmsUInt16Number LabTo16Bit(double value, int channel) {
  // The division only cancels the factor in Quantise, which rounds and clamps. L 100 becomes
  // 65280, and a or b of 0 becomes 32768.
  return Quantise((channel == 0 ? value * 652.8 : (value + 128) * 256) / 65535);
}

// The grid to the power of the inputs: 4 inks on 9 points make 6561.
std::size_t CountPoints(int inputs, int grid) {
  std::size_t points = 1;
  for (int i = 0; i < inputs; ++i) points *= grid;
  return points;
}

// The format counts inks the other way round than device values.
enum class Axes { AsTheyAre, Reversed };

// A table as the format has it, 16-bit numbers with the last input running fastest, of values whose first
// input does. to16Bit makes a number of a value and its output.
template <class To16Bit>
Pipeline MakeTable(int inputs, int outputs, int grid, std::span<const double> values, Axes axes,
                   To16Bit to16Bit) {
  std::vector<cmsUInt16Number> table;
  const std::size_t points = CountPoints(inputs, grid);
  table.reserve(points * outputs);
  for (std::size_t point = 0; point < points; ++point) {
    // Takes the digits of the point in base grid, last input first, and puts them together the
    // other way round. With 2 inputs on a grid of 3, point 1 is (0, 1) and reads source 3;
    // reversed it means (2, 1) and reads source 5.
    std::size_t source = 0, rest = point;
    for (int i = 0; i < inputs; ++i, rest /= grid) {
      const std::size_t place = rest % grid;
      source = source * grid + (axes == Axes::Reversed ? grid - 1 - place : place);
    }
    for (int i = 0; i < outputs; ++i) table.push_back(to16Bit(values[source * outputs + i], i));
  }
  // The pipeline owns each stage put into it and frees them with itself. The stage copies the
  // table, so the vector may go.
  Pipeline pipeline(cmsPipelineAlloc(GetCmsContext(), inputs, outputs));
  cmsPipelineInsertStage(pipeline.get(), cmsAT_END,
                         cmsStageAllocCLut16bit(GetCmsContext(), grid, inputs, outputs, table.data()));
  return pipeline;
}

// Reversing turns both the axis and the values: a coverage of x is a device value of 1 - x, so
// entry 0 comes from curve[255], the value without ink. The caller must insert the stage into a
// pipeline, which then owns it.
cmsStage* MakeCurveStage(const Curves& curves, Axes axes) {
  std::vector<cmsToneCurve*> stageCurves;
  for (const auto& curve : curves) {
    std::array<cmsUInt16Number, 256> values;
    for (int i = 0; i < 256; ++i)
      values[i] = Quantise(axes == Axes::Reversed ? 1 - curve[255 - i] : curve[i]);
    stageCurves.push_back(cmsBuildTabulatedToneCurve16(GetCmsContext(), values.size(), values.data()));
  }
  cmsStage* const stage = cmsStageAllocToneCurves(GetCmsContext(), stageCurves.size(), stageCurves.data());
  // The stage has duplicated the curves, so these are still ours to free.
  for (cmsToneCurve* const curve : stageCurves) cmsFreeToneCurve(curve);
  return stage;
}

// The text twice: as bytes and as UTF-16. Little CMS would write the bytes of UTF-8 in both places.
std::string DescriptionTag(const std::string& text) {
  std::string tag("desc\0\0\0\0", 8);
  // Big-endian: 300 in 4 bytes is 00 00 01 2C.
  const auto append = [&tag](std::size_t number, int size) {
    while (size > 0) tag += static_cast<char>(number >> 8 * --size);
  };
  // Both counts include the closing zero: "Abc" gives 4 here and 4 units in the UTF-16 form.
  append(text.size() + 1, 4);
  tag.append(text).append(1, '\0');
  const auto units = boost::locale::conv::utf_to_utf<char16_t>(text);
  append(0, 4);  // no language
  append(units.size() + 1, 4);
  for (const char16_t unit : units) append(unit, 2);
  append(0, 2);
  return tag.append(70, '\0');  // no third form
}

// Raw tags are stored as they are, so the data must bring their own type signature and the four
// zero bytes behind it.
void WriteTexts(cmsHPROFILE profile, const std::string& description) {
  const std::string tag = DescriptionTag(description);
  cmsWriteRawTag(profile, cmsSigProfileDescriptionTag, tag.data(), tag.size());
  // The format wants a copyright, and nobody gave one.
  constexpr std::string_view none("text\0\0\0\0\0", 9);
  cmsWriteRawTag(profile, cmsSigCopyrightTag, none.data(), none.size());
}

// The table is stored once, under the first signature. The other two link to it, so that the three
// intents give the same colours without tripling the size of the profile.
void WriteForAllIntents(cmsHPROFILE profile, const std::array<cmsTagSignature, 3>& tags,
                        const Pipeline& table) {
  cmsWriteTag(profile, tags[0], table.get());
  cmsLinkTag(profile, tags[1], tags[0]);
  cmsLinkTag(profile, tags[2], tags[0]);
}

// Only for three inks does the type matter. The last case stands for four, because Fit refuses any
// other number before this is asked.
cmsColorSpaceSignature SpaceFor(const TICCTables& tables) {
  switch (tables.inks.size()) {
    case 1:
      return cmsSigGrayData;
    case 2:
      return cmsSig2colorData;
    case 3:
      if (tables.type == "mon") return cmsSigRgbData;
      return tables.hasOtherInks ? cmsSig3colorData : cmsSigCmyData;
    default:
      return tables.hasOtherInks ? cmsSig4colorData : cmsSigCmykData;
  }
}

// With the Lab of each solid.
void WriteInkNames(cmsHPROFILE profile, const TICCTables& tables) {
  const std::size_t inks = tables.inks.size();
  const std::unique_ptr<cmsNAMEDCOLORLIST, CloseWith<cmsFreeNamedColorList>> names(
      cmsAllocNamedColorList(GetCmsContext(), inks, inks, "", ""));
  // The last grid point has 1.0 for every ink, which is bare paper. Going back from there by step
  // takes one ink to solid and leaves the others at none: with 4 inks on a grid of 9 the paper is
  // point 6560, and the solids lie 8, 72, 648 and 5832 before it.
  const std::size_t paper = tables.lab.size() / 3 - 1;
  std::size_t step = tables.gridA2B - 1;
  for (const std::string& ink : tables.inks) {
    std::array<cmsUInt16Number, 3> solid;
    for (int i = 0; i < 3; ++i) solid[i] = LabTo16Bit(tables.lab[3 * (paper - step) + i], i);
    cmsAppendNamedColor(names.get(), ink.c_str(), solid.data(), nullptr);
    step *= tables.gridA2B;
  }
  cmsWriteTag(profile, cmsSigColorantTableTag, names.get());
}

// The ranges come first, as CountPoints relies on them. For 4 inks with grids of 9 and 33, lab
// needs 19683 numbers, device 143748 and gamut 35937.
bool Fit(const TICCTables& tables) {
  const std::size_t inks = tables.inks.size();
  if (inks < 1 || inks > 4 || tables.gridA2B < 2 || tables.gridB2A < 2) return false;
  const std::size_t labPoints = CountPoints(3, tables.gridB2A);
  return (tables.labAxes.empty() || tables.labAxes.size() == 3) && tables.books.size() == inks &&
         tables.dotGain.size() == inks && tables.refinement.size() == inks &&
         tables.lab.size() == 3 * CountPoints(inks, tables.gridA2B) &&
         tables.device.size() == inks * labPoints && tables.gamut.size() == labPoints;
}

// Nothing when a profile cannot hold the tables.
std::string MakeProfile(const TICCTables& tables) {
  const int inks = static_cast<int>(tables.inks.size());
  const bool display = tables.type == "mon";
  const auto space = SpaceFor(tables);
  const ProfileHandle profile(cmsCreateProfilePlaceholder(GetCmsContext()));
  // Has to be set before the tags are written: Little CMS chooses the form of the tables by the
  // version, and LabTo16Bit counts as version 2 does.
  cmsSetProfileVersion(profile.get(), 2.4);
  cmsSetDeviceClass(profile.get(), display ? cmsSigDisplayClass : cmsSigOutputClass);
  cmsSetColorSpace(profile.get(), space);
  cmsSetPCS(profile.get(), cmsSigLabData);

  WriteTexts(profile.get(), tables.description);
  // The other spaces already say which inks they have.
  if (space == cmsSig2colorData || space == cmsSig3colorData || space == cmsSig4colorData)
    WriteInkNames(profile.get(), tables);
  const auto white = WhiteOfD50(), formatWhite = WhiteOfFormat();
  std::array<double, 3> paper;
  // The paper is kept as a share of the white, so a paper equal to D50 gets exactly the white of
  // the format. GetMethod reverses this when it reads the profile.
  for (int i = 0; i < 3; ++i) paper[i] = tables.paper[i] / white[i] * formatWhite[i];
  const cmsCIEXYZ mediaWhite{paper[0], paper[1], paper[2]};
  cmsWriteTag(profile.get(), cmsSigMediaWhitePointTag, &mediaWhite);

  // RGB and grey count light, as device values do; the rest count coverage.
  const Axes axes = space == cmsSigRgbData || space == cmsSigGrayData ? Axes::AsTheyAre : Axes::Reversed;
  const auto toLab = MakeTable(inks, 3, tables.gridA2B, tables.lab, axes, LabTo16Bit);
  // Inserted at the beginning, so the dot gain acts on device values before the table sees them.
  cmsPipelineInsertStage(toLab.get(), cmsAT_BEGIN, MakeCurveStage(tables.dotGain, axes));
  WriteForAllIntents(profile.get(), {cmsSigAToB0Tag, cmsSigAToB1Tag, cmsSigAToB2Tag}, toLab);

  const auto deviceTo16Bit = [axes](double value, int) {
    return Quantise(axes == Axes::Reversed ? 1 - value : value);
  };
  // The inputs are Lab here and keep their direction; only the outputs are turned, by
  // deviceTo16Bit. The refinement curves behind the table therefore get turned values and need the
  // same axes.
  const auto toDevice = MakeTable(3, inks, tables.gridB2A, tables.device, Axes::AsTheyAre, deviceTo16Bit);
  cmsPipelineInsertStage(toDevice.get(), cmsAT_END, MakeCurveStage(tables.refinement, axes));
  // The device table and the gamut table stand on the same Lab grid, so both need the same curves
  // before them.
  const auto placeLab = [&](const Pipeline& table) {
    if (!tables.labAxes.empty())
      cmsPipelineInsertStage(table.get(), cmsAT_BEGIN, MakeCurveStage(tables.labAxes, Axes::AsTheyAre));
  };
  placeLab(toDevice);
  WriteForAllIntents(profile.get(), {cmsSigBToA0Tag, cmsSigBToA1Tag, cmsSigBToA2Tag}, toDevice);

  // A distance of 1 is stored as 256; from 256 upwards everything is stored as 65535.
  const auto distanceTo16Bit = [](double distance, int) { return Quantise(distance / 256); };
  const auto gamut = MakeTable(3, 1, tables.gridB2A, tables.gamut, Axes::AsTheyAre, distanceTo16Bit);
  placeLab(gamut);
  cmsWriteTag(profile.get(), cmsSigGamutTag, gamut.get());
  return SaveProfile(profile.get());
}

}  // namespace

// Leaves the object as it was initialised when the tables do not fit together.
TICCDeviceProf::TICCDeviceProf(const TICCTables& tables) {
  if (!Fit(tables)) return;
  std::string bytes = MakeProfile(tables);
  // Little CMS writes the header itself, so the creator is put into the finished bytes. IsVanu
  // knows the profile by it, and CreateQVBDTag carries it over. Empty bytes have no such place,
  // and replace would throw.
  if (!bytes.empty()) bytes.replace(kCreatorPlace, kOwnCreator.size(), kOwnCreator);
  *this = FromBytes(std::move(bytes));
  if (GetError() != 0) return;
  // FromBytes can only derive names from the colour space and the colorant table; the caller's
  // names and books replace them.
  for (int i = 0; i < GetNrInks(); ++i) {
    SetInkN(i, tables.inks[i]);
    SetGpN(i, tables.books[i]);
  }
  // A profile without its private tag is not kept.
  if (CreateQVBDTag(tables.privateTag) != 0) *this = TICCDeviceProf();
}
