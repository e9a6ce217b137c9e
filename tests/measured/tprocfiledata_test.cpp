#include "measured/tprocfiledata.h"

#include <gtest/gtest.h>

#include <sstream>

#include "support/library_tree.h"
#include "support/measured_press.h"

namespace {

using Notes = TProcFileData::Notes;

class MeasurementData : public testing::Test {
 protected:
  std::string Written(const TProcFileData& data, Notes notes = Notes::written) const {
    std::ostringstream out;
    data.ForBinaryStream(out, notes);
    return out.str();
  }
  std::shared_ptr<TProcFileData> Read(const std::string& bytes) const {
    std::istringstream in(bytes);
    auto data = TProcFileData::FromBinaryStream(library, in);
    EXPECT_EQ(data != nullptr, in.good());
    return data;
  }

  const LibraryTree tree;
  const std::shared_ptr<TQorLibrary> opened = tree.Open();
  const std::shared_ptr<TLibrary> library = opened->Get();
  const Press press{"cmyk", {.gain = 0.12}};
  const Levels kFew{1, 0.5, 0};
  TProcFileData::Layout SmallChart() const {
    return LayoutOf(TQor::InkSet::CMYK, {SeriesOf("cmyk", "cmyk", {1, 0}, kFew)});
  }
};

TEST_F(MeasurementData, ComesPatchByPatch) {
  TProcFileData data(library, SmallChart());
  EXPECT_EQ(data.GetNrOfSamples(), 54);
  const std::vector<double> solid(4, 0.0);
  const auto patch = MeasurePatch(press, solid);
  EXPECT_TRUE(data.SetWhite(*patch));
  EXPECT_EQ(data.GetWhite()->GetCoord()[0], 1);
  EXPECT_TRUE(data.SetMeasurement(-1, {}, *patch));
  EXPECT_TRUE(data.SetMeasurement(2, {}, *patch));
  EXPECT_EQ(data.GetNrOfMeasured(), 1);
  EXPECT_TRUE(data.SetMeasurement(-1, {}, *patch));
  EXPECT_EQ(data.GetNrOfMeasured(), 3);
  EXPECT_FALSE(data.SetMeasurement(54, {}, *patch));
  const TXYZMeasurement withoutSpectrum(50, 50, 50, TMeasGeom(0), *library->GetDefaultIlluminant(),
                                        *library->GetDefaultObserver(), solid);
  EXPECT_FALSE(data.SetMeasurement(-1, {}, withoutSpectrum));
  EXPECT_FALSE(data.IsComplete());
}

TEST_F(MeasurementData, OfSeveralSeriesFitsTogether) {
  // Each patch is printed anew, and comes out a little different.
  TProcFileData data(library, SevenInks({1, 0}, kFew));
  const std::vector<double> patches = data.GetStructure().GeneratePatches();
  const Press print("cmykogv");
  for (int i = 0; i < 4 * 54; ++i) {
    auto spectrum = print.Print(std::span(patches).subspan(7 * i, 7));
    for (double& value : spectrum) value += 0.0001 * i;
    data.SetMeasurement(-1, std::span(patches).subspan(7 * i, 7),
                        TReflectionSpectrum(TSpectrum(spectrum), TMeasGeom(0)));
  }
  EXPECT_TRUE(data.IsComplete());
  const Grid& grid = data.GetStructure();
  EXPECT_EQ(grid.GetNrOfExtendedSeries(), 12);
  EXPECT_EQ(data.GetCompletedPart(false), 4 * 54);
  EXPECT_EQ(data.GetCompletedPart(true), 4 * 54 + 12 * 18);

  // A patch has one colour, in whatever series it stands; so have the planes that were not measured.
  const std::vector<double> all = grid.GeneratePatches();
  std::map<std::vector<double>, const TOneMeasurement*> known;
  for (int patch = 0; patch < data.GetNrOfSamples(); ++patch) {
    const std::vector<double> device(&all[7 * patch], &all[7 * patch] + 7);
    const TOneMeasurement* const sample = data.GetMeasurement(patch);
    ASSERT_TRUE(sample);
    EXPECT_EQ(std::vector(sample->GetCoord().begin(), sample->GetCoord().end()), device) << patch;
    EXPECT_EQ(known.emplace(device, sample).first->second, sample) << patch;
  }
}

TEST_F(MeasurementData, KeepsThePatchesOfSomeInks) {
  const auto data = MeasureChart(library, SevenInks({1, 0}, kFew), Press("cmykogv"));
  const std::vector inks{3, 1, 2, 4};
  const auto some = data->Select(inks, true);
  ASSERT_TRUE(some);
  EXPECT_EQ(some->GetKInk(), 0);
  EXPECT_EQ(some->GetInks()[3], TQor::InkInfo(TQor::InkSetInk::Orange));
  EXPECT_EQ(some->GetNrOfSamples(), 54);
  EXPECT_TRUE(some->IsComplete());
  for (int patch = 0; patch < 54; ++patch) {
    const auto device = some->GetMeasurement(patch)->GetCoord();
    EXPECT_EQ(some->GetStructure().FindPatch(0, device), patch);
  }
  EXPECT_FALSE(data->Select(std::vector{4, 5}, true));

  // Planes go by what the inks are.
  const auto shuffled = data->Select(std::vector{5, 3, 4, 2, 0, 6, 1}, false);
  ASSERT_TRUE(shuffled);
  EXPECT_EQ(shuffled->GetStructure().GetNrOfExtendedSeries(), 12);
}

TEST_F(MeasurementData, ComesBackFromItsStream) {
  auto layout = SevenInks({1, 0}, kFew);
  layout.date = "today";
  layout.info.chartname = "Chart 1";
  layout.info.illuminant = "D65";
  layout.info.user_info = "two\nlines";
  const auto data = MeasureChart(library, layout, Press("cmykogv"));
  EXPECT_TRUE(data->SetBump({"process", "cyan"}, 0.97));
  std::string bytes = Written(*data);
  bytes.insert(1, "foo 1 2 3 @ENDDATAFIELD ");
  const auto again = Read(bytes);
  ASSERT_TRUE(again);
  EXPECT_TRUE(again->GetStructure().IsSameStructure(data->GetStructure()));
  EXPECT_EQ(again->GetInks(), data->GetInks());
  EXPECT_EQ(again->GetInfo().chartname, "Chart 1");
  EXPECT_EQ(again->GetConditions().illuminant, library->GetIlluminant("D65"));
  EXPECT_EQ(again->GetBump({"Process", "Cyan"}), std::pair(0.97, 0.5));
  for (int patch = 0; patch < data->GetNrOfSamples(); ++patch)
    EXPECT_TRUE(std::ranges::equal(data->GetMeasurement(patch)->GetUniformSpectrum(),
                                   again->GetMeasurement(patch)->GetUniformSpectrum()));
  EXPECT_NE(Written(*again).find(" foo 1 2 3 @ENDDATAFIELD "), std::string::npos);
  EXPECT_EQ(Read(Written(*again)) ? Written(*Read(Written(*again))) : "", Written(*again));
  EXPECT_EQ(Written(*data, Notes::leftOut).find("lines"), std::string::npos);
}

TEST_F(MeasurementData, IsReadFromOlderFiles) {
  // No series, no keys, no cutoffs; Labs.
  const std::string start =
      "[nr_of_inks 2  @ENDDATAFIELD ink 4 Cyan5 Black7 process7 process @ENDDATAFIELD kink 1  @ENDDATAFIELD ";
  const std::string levels = "resolution 2 1 0 2 2 1 0 1 0  @ENDDATAFIELD ";
  const std::string end = "colorspace 1  @ENDDATAFIELD data 2 0 0 10 0 0 1 0 20 0 0  @ENDDATAFIELD ]";
  const auto data = Read(start + levels + end);
  ASSERT_TRUE(data);
  EXPECT_EQ(data->GetStructure().GetSeries()[0].keys, (std::vector{1, 0}));
  EXPECT_EQ(data->GetNrOfMeasured(), 2);
  std::array<double, 3> lab, white;
  library->GetWhiteXYZ(nullptr, nullptr, white);
  data->GetMeasurement(1)->GetLAB(*library->GetDefaultIlluminant(), *library->GetDefaultObserver(), white,
                                  lab);
  EXPECT_NEAR(lab[0], 20, 1e-9);

  // Without a grid, of a later version, and with levels that don't fall.
  for (const std::string bad :
       {"", "version 2  @ENDDATAFIELD resolution 2 1 0 2 2 1 0 1 0  @ENDDATAFIELD ",
        "resolution 2 1 1 2 2 1 0 1 0  @ENDDATAFIELD ", "resolution 2 1 nan 2 2 1 0 1 0  @ENDDATAFIELD "})
    EXPECT_FALSE(Read(std::string(start).append(bad).append(end))) << bad;
  EXPECT_FALSE(Read(start + levels + "]")) << "nothing was measured";
}

TEST_F(MeasurementData, IsReadWholeOrNotAtAll) {
  const std::string whole = Written(*MeasureChart(
      library, LayoutOf(TQor::InkSet::CMYK, {SeriesOf("cmyk", "cmyk", {1, 0}, {1, 0})}), press));
  for (std::size_t size = 0; size < whole.size(); size += size < 1000 ? 1 : 7)
    EXPECT_FALSE(Read(whole.substr(0, size))) << size;
  EXPECT_TRUE(Read(whole));
}

}  // namespace
