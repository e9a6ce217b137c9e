/*
 * Checks how one row of a measurement table becomes a colour of the library: from Lab values, from
 * a spectrum, and from rows that give none. The library supplies the illuminant, observer and
 * white through which the Lab values are read back.
 */
#include "cgats/table_patch.h"

#include <gmock/gmock.h>

#include "library/tlibrary.h"
#include "platform/colour/tcgats.h"
#include "support/library_tree.h"
#include "tqor/colour.h"

namespace {

using testing::DoubleNear;
using testing::ElementsAre;
using testing::Pointwise;

TEST(TablePatch, IsWhatTheTableTells) {
  const LibraryTree tree;
  const auto handle = tree.Open();
  TLibrary& library = *handle->Get();
  const std::vector<std::vector<double>> device{{100, 0, 25, 0}}, lab{{50, 20, -30}};

  const TCgats labs(TCgats::Lists{.device = device, .lab = lab});
  const auto colour = GetMeasurementOfRow(library, labs, 0);
  ASSERT_TRUE(colour);
  // Percentages become coordinates from 0 to 1 counted the other way: 100 gives 0, 25 gives 0.75
  // and 0 gives 1.
  EXPECT_THAT(colour->GetCoord(), ElementsAre(0, 1, 0.75, 1));
  std::array<double, 3> white, measured;
  library.GetWhiteXYZ(nullptr, nullptr, white);
  colour->GetLAB(*library.GetDefaultIlluminant(), *library.GetDefaultObserver(), white, measured);
  EXPECT_THAT(measured, Pointwise(DoubleNear(1e-9), lab[0]));

  // Reflectance that rises by 0.001 for each nm: a wavelength taken for another one would show.
  TCgats::Lists lists{.device = device, .lab = lab, .spectra = {{}}};
  for (int wavelength = 400; wavelength <= 700; wavelength += 10) {
    lists.wavelengths.push_back(wavelength);
    lists.spectra[0].push_back(0.001 * wavelength);
  }
  const auto reflecting = GetMeasurementOfRow(library, TCgats(lists), 0);
  ASSERT_TRUE(reflecting);
  ASSERT_EQ(reflecting->GetUniformSpectrum().size(), TSpectrum::kCount);
  // The table starts at 400 nm but the colour at kFirst, so the index counts steps from kFirst;
  // 550 nm must give 0.001 * 550 = 0.55.
  EXPECT_DOUBLE_EQ(reflecting->GetUniformSpectrum()[(550 - TSpectrum::kFirst) / TSpectrum::kStep], 0.55);

  EXPECT_FALSE(GetMeasurementOfRow(library, TCgats(TCgats::Lists{.device = device}), 0))
      << "nothing was measured";
  // The table has one row, so row 1 is just past its end.
  EXPECT_FALSE(GetMeasurementOfRow(library, labs, 1));
}

}  // namespace
