#pragma once

#include <string_view>

// A setting of the library: an integer in its file "qor.cfg".
struct Setting {
  std::string_view topic, key;
  int otherwise;  // without the key
};

// All settings that the engine knows.
namespace Settings {

// ---- how unified links find the inks of colours ----

// 2: single colours of a strategy don't ask the link, but the process.
inline constexpr Setting kConversionMode{"B2A", "b2aconversionmode", 0};
// Not 0: images of links over Lab get no inks, but their Lab in the first three planes: L from 0, a and b as
// signed bytes.
inline constexpr Setting kDisableB2A{"B2A", "disableB2A", 0};
// 1 prints all inks where a colour of a page cannot be printed, 2 where it can: by all links, with tables.
inline constexpr Setting kVisualizeGamut{"B2A", "visualizegamut", 0};
// Not 0: colours far from those that can be printed are interpolated between others.
inline constexpr Setting kApproximateGamutMapping{"B2A", "approximategamutmapping", 1};
// How far that is, in entries of the table.
inline constexpr Setting kIntermediateResolution{"B2A", "intermediateresolutionsize", 5};
// Not 0: each colour beyond the inks gets those of the nearest one that can be printed, and none is
// interpolated.
inline constexpr Setting kTriangulatedGamutMapping{"B2A", "triangulatedgamutmapping", 0};

// ---- more than four inks ----

// Not 0: as little black as possible; and from 1 on in the way of older versions.
inline constexpr Setting kUseMinimalBlack{"mcseparation", "useminimalblack", 0};
inline constexpr Setting kOldBlackGeneration{"mcseparation", "oldblackgeneration", 0};
// Without a profile, only so many inks get a table for all of them together.
inline constexpr Setting kInksTogether{"plfac", "nrcorrectinks", 4};

// ---- spot inks with a process ----

// Above 0 the tints of measured ones follow smooth curves through those that were measured.
inline constexpr Setting kSpectralSpline{"procunified", "spectralspline", 1};
// From 1 on they filter the light of the process inks, whatever these are.
inline constexpr Setting kXYZBlend{"procunified", "xyzblend", 0};
// From 1 on process inks under them print one over the other, and not as their process prints them. Only in
// the classic way of overprinting, and without the setting above.
inline constexpr Setting kClassicProcess{"procunified", "useclassicinkmodelforprocess", 0};
// How much less ink is taken on others in gravure: below 0 as the process prints, 0 none less, above 0 as the
// percentages tell, of which 0 stands for 50, 70 and 100.
inline constexpr Setting kAbsorptionCorrection{"procunified", "absorptioncorrection", -1};
inline constexpr Setting kReductionStart{"procunified", "reductionstart", 0};
inline constexpr Setting kReductionRate{"procunified", "reductionrate", 0};
inline constexpr Setting kReductionEnd{"procunified", "reductionend", 0};
// Above 0 the search for it writes "AbsorptionCorrection.log" in the current folder.
inline constexpr Setting kLogAbsorptionCorrection{"procunified", "logAbsorptionCorrectionCalculation", 0};

// ---- points on each input of the tables of links, fast and accurate; 0 for the usual number ----

struct TablePoints {
  Setting fast, accurate;
};
// To screens, from up to three inks, four and more.
inline constexpr TablePoints kScreen3{{"resolutions", "fastmon3", 0}, {"resolutions", "accumon3", 0}};
inline constexpr TablePoints kScreen4{{"resolutions", "fastmon4", 0}, {"resolutions", "accumon4", 0}};
inline constexpr TablePoints kScreen6{{"resolutions", "fastmon6", 0}, {"resolutions", "accumon6", 0}};
// To print: from CMYK to CMYK or between up to three inks, other links with four inks on a side, and from
// more inks to profiles and to others.
inline constexpr TablePoints kPrint3{{"resolutions", "fastpri3", 0}, {"resolutions", "accupri3", 0}};
inline constexpr TablePoints kPrint4{{"resolutions", "fastpri4", 0}, {"resolutions", "accupri4", 0}};
inline constexpr TablePoints kProfile6{{"resolutions", "fastpri6", 0}, {"resolutions", "accupri6icc", 0}};
inline constexpr TablePoints kPrint6{{"resolutions", "fastpri6", 0}, {"resolutions", "accupri6vanu", 0}};

}  // namespace Settings
