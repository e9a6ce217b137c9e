#include "ink/tink.h"

#include <gmock/gmock.h>

#include "ink/tpit.h"
#include "library/tlibrary.h"
#include "support/sample_library.h"

namespace {

class Ink : public testing::Test {
 protected:
  const std::shared_ptr<TQorLibrary> opened_ = TQor_Init(SampleLibrary().string());
  const std::shared_ptr<TLibrary> library_ = opened_->Get();

  ColourHandle NewColour(const std::vector<double>& values, const char* process = "lab") const {
    return cdbi_color_new(library_, values, process);
  }
  InkHandle NewInk(TInk::Description description, ColourHandle colour) const {
    return std::make_shared<TInk>(library_, std::move(description), std::move(colour));
  }
};

TEST_F(Ink, TellsHowItsColourIsKnown) {
  const struct {
    const char* process;
    std::vector<double> values;
    bool isLab, isSpectral, followsLight;
  } cases[] = {
      {"lab", {50, 20, -30}, true, false, false},
      {"xyz", {50, 20, 30}, false, false, false},
      {"spec", std::vector<double>(36, 0.5), false, true, true},
      {"srgb.icc", {200, 100, 50}, false, false, false},
  };
  for (const auto& [process, values, isLab, isSpectral, followsLight] : cases) {
    const auto ink = NewInk({}, NewColour(values, process));
    EXPECT_EQ(ink->IsLabInk(), isLab) << process;
    EXPECT_EQ(ink->IsSpectralInk(), isSpectral) << process;
    EXPECT_EQ(ink->IsSingleMeasurementInk(), isSpectral) << process;
    EXPECT_EQ(ink->IsIlluminantIndependent(), followsLight) << process;
    EXPECT_FALSE(ink->IsRealInk() || ink->GetRealInk()) << process;
    EXPECT_EQ(ink->LoadAllData(), 0) << process;
  }
}

TEST_F(Ink, CutsLongNames) {
  const auto ink = NewInk({.name = std::string(300, 'n'), .book = std::string(254, 'b') + "\u00e9"}, {});
  EXPECT_EQ(ink->GetName().size(), TInk::kLongestName);
  EXPECT_EQ(ink->GetBookName(), std::string(254, 'b'));
}

}  // namespace
