/*
 * Checks what an ink says about itself: how its colour is known, how long its names may be, when
 * its tints are loaded, which dot gain curve it uses and when two inks count as the same. The
 * fixture supplies the sample library and builds inks from a description and a colour. Inks with
 * tints are constructed directly, some from ready tints and one from a function that fetches them
 * on demand. Copies made with WithDescription run through several tests, as they share the tints
 * and the curve of their source.
 */
#include "ink/tink.h"

#include <gmock/gmock.h>

#include "ink/tpit.h"
#include "ink/trealpitcache.h"
#include "library/tlibrary.h"
#include "support/sample_library.h"

namespace {

// Colour and description are passed separately, so a test can vary one and hold the other, or pass
// an empty colour handle.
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
  // One row for each way to store a colour. XYZ shows that a colour independent of devices is not
  // yet a Lab ink, and the RGB profile that device values are neither Lab nor spectral.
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
    // Of the four rows, the spectrum is the one for which this answers true.
    EXPECT_EQ(ink->IsIlluminantIndependent(), followsLight) << process;
    EXPECT_FALSE(ink->IsRealInk() || ink->GetRealInk()) << process;
    // An ink without tints has nothing to load, and that counts as success.
    EXPECT_EQ(ink->LoadAllData(), 0) << process;
  }
}

TEST_F(Ink, CutsLongNames) {
  // The last letter of the book takes two bytes in UTF-8, numbers 255 and 256. A cut between them
  // would leave half a letter, so the whole letter goes and 254 bytes remain.
  const auto ink = NewInk({.name = std::string(300, 'n'), .book = std::string(254, 'b') + "\u00e9"}, {});
  EXPECT_EQ(ink->GetName().size(), TInk::kLongestName);
  EXPECT_EQ(ink->GetBookName(), std::string(254, 'b'));
}

TEST_F(Ink, ReadsItsTintsOnceWhateverItIsCalled) {
  const auto tints = TRealInk::Make({{0, Spectrum{0.1}, {}, {}}, {1, Spectrum{0.9}, {}, {}}});
  int asked = 0;
  // The function fails on its first call and delivers on the second. The solid is passed along at
  // once, so the ink has a colour before its tints are read.
  const TInk ink(library_, {}, tints->GetSolid(), [&] { return ++asked == 1 ? nullptr : tints; });
  const auto renamed = ink.WithDescription({.name = "other"});
  EXPECT_TRUE(renamed->IsRealInk());
  // Renaming the ink and asking whether it has tints must not trigger the load, which may mean
  // reading a book.
  EXPECT_EQ(asked, 0);
  EXPECT_EQ(ink.LoadAllData(), -1);  // its book is gone for the moment
  // The failure was not remembered, so the next attempt asks again. Once it succeeds, the renamed
  // copy sees the same tints without a call of its own, which leaves the count at 2.
  EXPECT_EQ(ink.LoadAllData(), 0);
  EXPECT_EQ(renamed->GetRealInk(), tints);
  EXPECT_EQ(renamed->GetWhite()->GetStoredValues()[0], 0.9);
  EXPECT_EQ(asked, 2);
}

TEST_F(Ink, HasTheDotGainOfItsTintsOrOfTheLibrary) {
  // Grey spectra make the dot gain easy to read: solid 0, paper 1 and the half tone as given. A
  // middle of 0.5 lies on the straight line and shows no gain, while 0.3 is darker than nominal.
  const auto measure = [](double middle) {
    const auto grey = [](double reflectance) {
      Spectrum spectrum;
      spectrum.fill(reflectance);
      return spectrum;
    };
    return TRealInk::Make({{0, grey(0), {}, {}}, {0.5, grey(middle), {}, {}}, {1, grey(1), {}, {}}});
  };
  const auto library = library_->GetRealPitCache()->Get("cromalin");
  // A default curve is enough, as it is recognised by its pointer and not by its shape.
  const auto own = std::make_shared<const TPit>();

  const TInk withGain(library_, {.book = "My book"}, measure(0.3));
  ASSERT_TRUE(withGain.GetRealPit());
  EXPECT_NEAR(withGain.GetRealPit()->NominalToPrinted(0.5), 0.3, 0.01);
  // The copy has no book any more and still keeps the curve, because that comes from the tints and
  // not from the description.
  EXPECT_EQ(withGain.GetRealPit(), withGain.WithDescription({})->GetRealPit());
  // Tints without gain say nothing, so the curve comes from the library: the one for the named
  // printing technique or, without one, the usual one for inks in a book.
  EXPECT_EQ(TInk(library_, {.book = "My book"}, measure(0.5)).GetRealPit(), library);
  EXPECT_EQ(TInk(library_, {.book = "My book", .printingTechnique = "news"}, measure(0.5)).GetRealPit(),
            library_->GetRealPitCache()->Get("news"));
  // With neither gain in the tints nor a book, there is no curve at all, and callers have to
  // expect null.
  EXPECT_EQ(TInk(library_, {}, measure(0.5)).GetRealPit(), nullptr);
  // A curve passed in wins over the one that the tints would give.
  EXPECT_EQ(TInk(library_, {}, measure(0.3), own).GetRealPit(), own);
  EXPECT_EQ(NewInk({.book = "nonsaveable"}, {})->GetRealPit(), library);
}

TEST_F(Ink, IsTheSameWithEqualColourOpacityAndStandard) {
  const auto ink = [&](TInk::Description description, double b = 10) {
    return NewInk(std::move(description), NewColour({50, 10, b}));
  };
  const auto reference = ink({.name = "Red", .opacity = 0.5});
  // The name does not count, and an opacity that differs by 0.005 is still equal. The first ink of
  // the list below differs by 0.02 and is not.
  EXPECT_TRUE(reference->IsSameInk(*ink({.name = "Rouge", .opacity = 0.505})));
  // Each of these departs from the reference in one thing that counts: opacity, a tiny step in b*,
  // measurement condition, standard, process with the same numbers, or no colour at all.
  const InkHandle others[] = {
      ink({.opacity = 0.52}),
      ink({.opacity = 0.5}, 10.000001),
      ink({.opacity = 0.5, .measurementCondition = "M1"}),
      ink({.opacity = 0.5, .standard = {.isMaster = true}}),
      NewInk({.opacity = 0.5}, NewColour({50, 10, 10}, "xyz")),
      NewInk({.opacity = 0.5}, {}),
  };
  for (const auto& other : others) EXPECT_FALSE(reference->IsSameInk(*other));

  const auto tints = TRealInk::Make({{0, Spectrum{0.1}, {}, {}}, {1, Spectrum{0.9}, {}, {}}});
  const TInk measured(library_, {.name = "Red", .book = "My book"}, tints);
  EXPECT_TRUE(measured.IsSameInk(*measured.WithDescription({.name = "Red", .book = "My book"})));
  // For inks with tints the book counts as well, even when name and tints are shared.
  EXPECT_FALSE(measured.IsSameInk(*measured.WithDescription({.name = "Red"})));
  // The same solid without the tints is another ink, and so is one with an additional tint between
  // the same ends.
  EXPECT_FALSE(measured.IsSameInk(*NewInk({.name = "Red", .book = "My book"}, measured.GetInkOnWhite())));
  const auto measuredAgain =
      TRealInk::Make({{0, Spectrum{0.1}, {}, {}}, {0.5, Spectrum{0.4}, {}, {}}, {1, Spectrum{0.9}, {}, {}}});
  EXPECT_FALSE(measured.IsSameInk(TInk(library_, {.name = "Red", .book = "My book"}, measuredAgain)));
}

}  // namespace
