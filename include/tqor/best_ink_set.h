#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "tqor/colour.h"
#include "tqor/export.h"

// How well a colour strategy prints the inks of a job.

class TColTransf;
class TInk;

namespace TQor {

// Everything has an entry for each ink, in the order of the list that was asked for.
struct FindBestInkSetStruct {
  // How the strategy treats an ink. Those without a remark are converted and compared.
  enum Category : std::int32_t {
    NotAnalysed = -1,
    Converted = 0,
    ProcessInk = 1,          // of the source; not compared
    RefinedAndMeasured = 2,  // has values of its own, and the Lab that was measured of them counts
    Refined = 3,             // the same without a measured Lab
    CustomValues = 4,
    NotPrinted = 5,    // not compared
    KeptInOutput = 6,  // not compared
    ByConversionTable = 7,
    Unregistered = 8,  // of no book; not compared when the strategy does not convert such inks
    StabilizedColorBuild = 9
  };

  bool withinTolerance = true;  // whether none of those compared differs by more than was allowed
  // From the colour that the ink is to have; -1 when it is not compared. Orlend strategies compare inks
  // of no book only after TQor_ColTransfSetConvertUnregisteredInks, and those that hide others, unless they
  // have an item, only after TQor_ColTransfSetConvertOpaqueInks.
  std::vector<double> deltaE{};
  std::vector<std::int32_t> category{};
  std::vector<std::string> tableName{};  // for people, of the category ByConversionTable
  // Shares of each output ink, 1.0 for solid. Empty for inks that are not compared.
  std::vector<std::vector<double>> outputValues{};
};

}  // namespace TQor

// Converts each of any number of inks as in a job of its own, and compares what it prints with what it is to
// look like. Opacities, of which there may be fewer than inks, are those that the job gives them. With
// `useFirstTable` the books of inks that go by a conversion table take their first one from now on, and such
// an ink tells only values that the strategy stores. The last flag has no meaning.
//
// 0 when done. -1 for an empty strategy or ink, without inks or a place for the result, for a tolerance that
// is not above 0, and when the inks cannot be converted.
TQOR_EXPORT int TQor_ColTransfFindBestInkSet(
    std::shared_ptr<TColTransf> strategy, double maxDeltaE, const std::vector<std::shared_ptr<TInk>>& inks,
    TQor::FindBestInkSetStruct* result,
    TQor::DifferenceFunction difference = TQor::DifferenceFunction::CIE1976, bool useFirstTable = false,
    const std::vector<double>& opacities = {}, bool unused = false);
