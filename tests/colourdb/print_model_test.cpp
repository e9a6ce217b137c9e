/*
 * Measures a simulated press through a test chart, builds a print model from the resulting bytes
 * and checks that the model prints as the press does. Colours go in as one value per ink, 1 for
 * paper and 0 for solid, and Miss gives the difference between press and model. The later tests
 * alter the chart or the bytes and look at what FromBytes refuses and which message it leaves.
 */
#include "colourdb/print_model.h"

#include <gmock/gmock.h>

#include <cmath>
#include <random>

#include "platform/streams/raw_numbers.h"
#include "platform/text/messages.h"
#include "support/measurements.h"

namespace {

using testing::ElementsAreArray;
using Colour = std::array<double, 3>;

Colour ToXYZ(const PrintModel& model, const std::vector<double>& device) {
  Colour xyz;
  model.ToXYZ(device, xyz);
  return xyz;
}

class PrintModels : public testing::Test {
 protected:
  // How far the model is from the press, on its paper.
  static double Miss(const Press& press, const PrintModel& model, const std::vector<double>& device) {
    // All inks at 1 is bare paper, which serves as the white of the comparison.
    const TLabSpace onPaper(press.XYZ(std::vector(press.InkCount(), 1.0)));
    return onPaper.CalcDeltaE(press.XYZ(device), ToXYZ(model, device), TQor::DifferenceFunction::CIE1976);
  }
};

TEST_F(PrintModels, PrintWhatWasMeasuredAndWhatLiesBetween) {
  // Grids have steps^3 samples, 5^3 = 125 or 9^3 = 729, and the one for cmyk has 100 more. The
  // mean is a limit on the average miss, and it tightens as the grid gets finer.
  const struct {
    const char* inks;
    int gridSteps, samples;
    double mean;
  } cases[] = {{"cmy", 0, 71, 1.5},
               {"cmyk", 0, 100, 1.7},
               {"cmyk", 5, 225, 1.3},
               {"cmy", 5, 125, 0.7},
               {"cmy", 9, 729, 0.2}};
  std::mt19937 random(1);
  std::uniform_real_distribution<double> anyValue(0, 1);
  for (const auto& [inks, gridSteps, samples, mean] : cases) {
    SCOPED_TRACE(inks + std::to_string(gridSteps));
    const Press press(inks, {.gain = 0.12});
    const auto model = PrintModel::FromBytes(Measure(press, ChartFor(press, gridSteps)));
    ASSERT_TRUE(model);
    const int channels = static_cast<int>(press.InkCount());
    EXPECT_EQ(model->GetNrInks(), channels);
    EXPECT_EQ(model->GetNrSamples(), samples);
    EXPECT_EQ(model->GetNrLevels(), gridSteps > 0 ? gridSteps : 21);

    std::vector<double> device(channels);
    for (int overprint = 0; overprint < 1 << channels; ++overprint) {
      // A set bit prints its ink solid, so the loop goes through all combinations from bare paper
      // to every ink at once.
      for (int ink = 0; ink < channels; ++ink) device[ink] = overprint >> ink & 1 ? 0 : 1;
      EXPECT_LT(Miss(press, *model, device), 1e-4) << overprint;
    }
    // A grid has other steps than the wedges, and lacks black.
    for (int ink = gridSteps > 0 ? 3 : 0; ink < channels; ++ink)
      for (int step = 0; step <= 40; ++step) {
        std::ranges::fill(device, 1.0);
        device[ink] = step / 40.0;
        // Even steps are twentieths, which the 21 levels of a wedge hold, so they must match
        // almost exactly. Odd ones lie halfway between two levels and may miss by up to 0.2.
        EXPECT_LT(Miss(press, *model, device), step % 2 == 0 ? 0.001 : 0.2) << ink << ' ' << step;
      }
    constexpr int kColours = 1000;
    double sum = 0;
    for (int i = 0; i < kColours; ++i) {
      std::ranges::generate(device, [&] { return anyValue(random); });
      sum += Miss(press, *model, device);
    }
    EXPECT_LT(sum / kColours, mean);
  }
}

TEST_F(PrintModels, KnowGridsInAnyOrderAndDirection) {
  const Press press("cmy");
  SFM_PROC_ID chart = ChartFor(press, 5);
  chart.order = {2, 0, 1, 3};
  std::swap(chart.first[1], chart.last[1]);
  const auto model = PrintModel::FromBytes(Measure(press, chart));
  ASSERT_TRUE(model);
  // Quarters lie on a grid of five steps, so a wrong order or direction is not hidden by
  // interpolation errors.
  EXPECT_LT(Miss(press, *model, {0.25, 0.5, 1}), 1e-4);

  chart.steps[2] = 4;
  EXPECT_FALSE(PrintModel::FromBytes(Measure(press, chart)));
}

// Each byte of the header is changed, and colours here and there.
TEST_F(PrintModels, RefuseDamagedFilesOrPrintColours) {
  for (const int gridSteps : {0, 3}) {
    const Press press("cmyk");
    const std::string file = Measure(press, ChartFor(press, gridSteps));
    // Tells whether the file was accepted. A changed file may be, but then its colours must be
    // finite.
    const auto check = [](std::string bytes) {
      const auto model = PrintModel::FromBytes(std::move(bytes));
      if (!model) return false;
      for (const double value : {0.0, 0.4, 1.0})
        for (const double xyz : ToXYZ(*model, std::vector(model->GetNrInks(), value)))
          EXPECT_TRUE(std::isfinite(xyz));
      return true;
    };
    for (std::size_t size = 0; size < file.size(); size += size < 1500 ? 100 : 1)
      EXPECT_FALSE(check(file.substr(0, size))) << size;
    std::mt19937 random(1);
    for (std::size_t i = 0; i < 6000; ++i) {
      std::string changed = file;
      // The first 4000 rounds flip each bit of the first 500 bytes once; the later ones pick a
      // random byte.
      const std::size_t place = i < 500 * 8 ? i / 8 : random() % file.size();
      changed[place] = static_cast<char>(changed[place] ^ 1 << i % 8);
      check(std::move(changed));
    }
  }
  // Refused files leave messages, which a later test would otherwise find.
  TakeMessages();
}

TEST_F(PrintModels, TellWhatIsWrongWithAFile) {
  const std::string file = Measure(Press("cmyk"), ChartFor(Press("cmyk")));
  const struct {
    std::size_t place;
    std::uint32_t value;
    std::string message;
  } cases[] = {
      {0, 0,
       "sfm_print_get_neugeb_fdata : Contact Quarn, programming error, data offset in measurement file "
       "incorrect"},
      {0, 1556, "sfm_print_get_neugeb_fdata : Programming error, data offset in measurement file inccorect"},
      {16, 4, "sfm_print_from_buffer : Unsupported chart"},
      {1544, 0, "sfm_print_from_buffer : The paper has no colour"},
  };
  // Each case overwrites four bytes of a sound file, so that the single message has a single
  // cause.
  for (const auto& [place, value, message] : cases) {
    std::string changed = file;
    StoreRaw(&changed[place], value);
    TakeMessages();
    EXPECT_FALSE(PrintModel::FromBytes(changed));
    const auto messages = TakeMessages();
    ASSERT_EQ(messages.size(), 1u) << message;
    EXPECT_EQ(messages[0].text, message);
  }
}

}  // namespace
