/*
 * Prints stacks of inks on a ground and checks the colours against a simulated press, against
 * values worked out by hand, and against each other. A device holds one number for each ink in
 * printing order, and the number is the part left free: 1 prints nothing, 0 a solid. Inks come as
 * measured tints, as single spectra or as Lab values, and Overprint::Make joins them to a ground,
 * with or without a technique made from the measured inks. The result is read as a spectrum
 * through a Printer, or as a colour whose XYZ is turned into Lab under D50.
 */
#include "ink/overprint.h"

#include <gmock/gmock.h>

#include <random>

#include "ink/press_inks.h"
#include "ink/tprintingtechnique.h"
#include "platform/text/messages.h"
#include "support/sample_library.h"

namespace {

using testing::DoubleNear;
using testing::Pointwise;
using Device = std::vector<double>;

Spectrum Flat(double value) {
  Spectrum spectrum;
  spectrum.fill(value);
  return spectrum;
}

// The members are built in the order of their declaration: library_ is taken from opened_, and
// paper_ is printed by press_, so neither pair may be swapped.
class Overprints : public testing::Test {
 protected:
  const std::shared_ptr<TQorLibrary> opened_ = TQor_Init(SampleLibrary().string());
  const std::shared_ptr<TLibrary> library_ = opened_->Get();

  ColourHandle Spectral(const Spectrum& spectrum) const { return cdbi_color_new(library_, spectrum, "spec"); }
  ColourHandle Lab(const std::array<double, 3>& lab) const { return cdbi_color_new(library_, lab, "lab"); }
  InkHandle NewInk(const ColourHandle& colour, double opacity = 0) const {
    return std::make_shared<TInk>(library_, TInk::Description{.opacity = opacity}, colour);
  }
  // The order of the letters is the order of the device values, so inks[3] is black and {1, 1, 1,
  // 0} prints it alone. The tints get the same gain as press_, else the halftones of the two could
  // not be compared.
  std::vector<InkHandle> MeasureCMYK() const {
    std::vector<InkHandle> inks;
    for (const char letter : std::string_view("cmyk"))
      inks.push_back(MeasureInk(library_, letter, {0, 0.1, 0.25, 0.5, 0.75, 0.9, 1}, kGain));
    return inks;
  }

  static constexpr double kGain = 0.15;
  const Press press_{"cmyk", {.gain = kGain}};
  const Spectrum paper_ = press_.Print({{1, 1, 1, 1}});
};

// The absolute intent keeps the tint of the paper in the result, so a ground of Lab 90, 2, -3 is
// not turned into white. The pointer is not tested, so the colour must have an XYZ.
std::array<double, 3> LabOf(const ColourHandle& colour) {
  const auto xyz = cdb_color_get_xyz(colour, nullptr, nullptr, TQor::RenderingIntent::Absolute);
  std::array<double, 3> lab;
  TLabSpace(WhiteOfD50()).XYZToLab(*xyz, lab);
  return lab;
}

// A new Printer for each call means that nothing printed earlier can have a part in the result,
// which makes this the reference for printers that are used again.
Spectrum Printed(const Overprint& overprint, const Device& device) {
  Spectrum printed;
  Overprint::Printer(overprint).Print(device, printed);
  return printed;
}

}  // namespace

// Paper and single solids were measured, so they must come back to within rounding. A single half
// tint may differ by 0.1, while overprints are predictions and get wide limits in CIE2000 units.
TEST_F(Overprints, ArePaperSolidsAndTintsAsMeasuredAndNearThePressBetweenThem) {
  const auto inks = MeasureCMYK();
  struct {
    std::shared_ptr<const TPrintingTechnique> technique;
    // A technique counts any ink underneath as if it were half grey and half black, so black looks weak on
    // it.
    double mostOfColours, mostWithBlack;
  } models[] = {{nullptr, 7, 6}, {TPrintingTechnique::Make(inks), 7, 15}};
  for (const auto& [technique, mostOfColours, mostWithBlack] : models) {
    // Both the ground and the inks have spectra here, which is what IsSpectral asks for; Printed
    // gives a spectrum and relies on it.
    const auto overprint = Overprint::Make(Spectral(paper_), inks, technique);
    ASSERT_TRUE(overprint && overprint->IsSpectral());
    for (const Device& device : {Device{1, 1, 1, 1}, {0, 1, 1, 1}, {1, 0, 1, 1}, {1, 1, 0, 1}, {1, 1, 1, 0}})
      EXPECT_THAT(Printed(*overprint, device), Pointwise(DoubleNear(1e-12), press_.Print(device)));
    EXPECT_LT(Difference(Printed(*overprint, {1, 0.5, 1, 1}), press_.Print({{1, 0.5, 1, 1}})), 0.1);
    for (const Device& device :
         {Device{0, 0, 1, 1}, {0, 1, 0, 1}, {1, 0, 0, 1}, {0, 0, 0, 1}, {0.5, 0.5, 0.5, 1}})
      EXPECT_LT(Difference(Printed(*overprint, device), press_.Print(device)), mostOfColours);
    for (const Device& device : {Device{0, 1, 1, 0}, {1, 0, 1, 0}, {1, 1, 0, 0}, {0.5, 0.5, 0.5, 0.5}})
      EXPECT_LT(Difference(Printed(*overprint, device), press_.Print(device)), mostWithBlack);
  }
}

// One printer is used for a long random run, and each result must equal exactly what a fresh
// printer gives. A value carried over from an earlier device would show as a difference, however
// small.
TEST_F(Overprints, DoNotDependOnWhatWasPrintedBefore) {
  const auto inks = MeasureCMYK();
  for (const auto& technique :
       {std::shared_ptr<const TPrintingTechnique>(), TPrintingTechnique::Make(inks)}) {
    const auto overprint = Overprint::Make(Spectral(paper_), inks, technique);
    Overprint::Printer printer(*overprint);
    // The fixed seed repeats the same run each time. Four levels on four inks make 256 devices, so
    // 300 draws are bound to bring some device back.
    std::mt19937 random(1);
    // A printer that took 0.5 and 0.5005 for the same level would give one of them the colour of
    // the other.
    const double levels[] = {0, 0.5, 0.5005, 1};  // the middle ones are told apart
    for (int i = 0; i < 300; ++i) {
      Device device(4);
      for (double& value : device) value = levels[random() % 4];
      Spectrum printed;
      printer.Print(device, printed);
      ASSERT_EQ(printed, Printed(*overprint, device));
      // The way through a colour object must store the very same numbers as the printer wrote.
      const ColourHandle alone = overprint->Print(device);
      ASSERT_TRUE(std::ranges::equal(alone->GetStoredValues(), printed));
    }
  }
}

// PrintXYZ is a second way to the XYZ that a printed colour tells, and the two must agree to the
// last bit. Grey and cyan on the paper have spectra throughout; the other pairs of ground and inks
// contain a Lab colour and so have to be mixed without them. The stack {red, red} holds one ink
// twice.
TEST_F(Overprints, TellTheXYZOfTheirColours) {
  const InkHandle red = NewInk(Lab({48, 68, 46})), cyan = MeasureInk(library_, 'c', {0, 0.5, 1}),
                  grey = NewInk(Spectral(Flat(0.5)));
  for (const ColourHandle& ground : {Spectral(paper_), Lab({90, 2, -3})})
    for (const std::vector<InkHandle>& inks : {std::vector{cyan, red, grey}, {grey, cyan}, {red, red}}) {
      const auto overprint = Overprint::Make(ground, inks);
      Overprint::Printer printer(*overprint);
      std::mt19937 random(1);
      for (int i = 0; i < 50; ++i) {
        Device device(inks.size());
        // The remainder is 0, 1 or 2, so the value is 0, 0.5 or 1.
        for (double& value : device) value = random() % 3 / 2.0;
        std::array<double, 3> xyz;
        printer.PrintXYZ(device, xyz);
        EXPECT_EQ(xyz, cdb_color_get_xyz(overprint->Print(device), nullptr, nullptr,
                                         TQor::RenderingIntent::Absolute));
      }
    }
}

// The expected value mixes two cases: an opaque ink shows its own 0.5, a clear one multiplies the
// ground by 0.5 / paper. With opacity 0.5 that makes 0.5 * 0.5 + 0.5 * 0.4 * 0.5 / paper = 0.25 +
// 0.1 / paper. The free part shows the ground: 0.75 * 0.5 + 0.25 * 0.4 = 0.475.
TEST_F(Overprints, OfInksKnownByOneSpectrumHideTheirGroundAsFarAsTheyAreOpaque) {
  const ColourHandle half = Spectral(Flat(0.5));
  // The ink's colour was seen on this white, so its own effect is the quotient of the two. The
  // white is read at the same index as the result, as it need not be flat.
  const double paper = cdb_color_new_white(half)->GetStoredValues()[20];
  struct {
    double opacity, free, expected;  // on a ground of 0.4
  } cases[] = {
      {1, 0, 0.5}, {0, 0, 0.4 * 0.5 / paper}, {1, 0.25, 0.475}, {0.5, 0, 0.25 + 0.1 / paper}, {1, 1, 0.4},
  };
  for (const auto& [opacity, free, expected] : cases) {
    const auto overprint = Overprint::Make(Spectral(Flat(0.4)), {NewInk(half, opacity)});
    EXPECT_NEAR(Printed(*overprint, {free})[20], expected, 1e-12) << opacity << " " << free;
  }
}

// Fraction 0 is the solid and fraction 1 the bare paper, here 0.9, 0.2 and 0.02 for white, grey
// and black. The white ink reads 0.7 on all three, so it covers; the glass reads like the paper
// itself, so it changes nothing. Later inks lie on top, hence 0.7 for red under white but 0.3 for
// the reverse.
TEST_F(Overprints, WithATechniqueHideInksThatLieUnderMeasuredOnes) {
  const auto flat = [](double fraction, double onWhite, double onGrey, double onBlack) {
    return TRealInk::Tint{fraction, Flat(onWhite), Flat(onGrey), Flat(onBlack)};
  };
  const auto white = std::make_shared<TInk>(
      library_, TInk::Description(), TRealInk::Make({flat(0, 0.7, 0.7, 0.7), flat(1, 0.9, 0.2, 0.02)}));
  const auto glass = std::make_shared<TInk>(
      library_, TInk::Description(), TRealInk::Make({flat(0, 0.9, 0.2, 0.02), flat(1, 0.9, 0.2, 0.02)}));
  const auto red = NewInk(Spectral(Flat(0.3)), 1);
  struct {
    std::vector<InkHandle> inks;
    double expected;
  } cases[] = {{{red, white}, 0.7}, {{white, red}, 0.3}, {{red, glass}, 0.3}};
  for (const auto& [inks, expected] : cases) {
    // The technique is made from the measured ink alone, wherever it lies in the stack. The
    // reference points into the case, so the span of one handle stays valid.
    const InkHandle& measured = inks[0]->IsRealInk() ? inks[0] : inks[1];
    const auto overprint =
        Overprint::Make(Spectral(Flat(0.9)), inks, TPrintingTechnique::Make({&measured, 1}));
    EXPECT_NEAR(Printed(*overprint, {0, 0})[20], expected, 1e-9);
  }
}

// One colour without a spectrum, be it ground or ink, is enough to make the whole overprint work
// without spectra. A clear ink on white must then still give its own colour, and an opaque one
// must do so on a dark ground. The measured ink is only near the press, hence the tolerance of 5.
TEST_F(Overprints, MixWithoutSpectraToo) {
  const std::array<double, 3> red = {48, 68, 46}, dark = {20, 0, 0};
  const Press press("cmyk");
  const auto cyan = press.Lab({{0, 1, 1, 1}}), paper = press.Lab({{1, 1, 1, 1}});
  struct {
    const char* what;
    ColourHandle ground;
    InkHandle ink;
    double free;
    std::array<double, 3> expected;
    double tolerance;
  } cases[] = {
      {"no ink", Lab(dark), NewInk(Lab(red)), 1, dark, 1e-9},
      {"a filter on white", Lab({100, 0, 0}), NewInk(Lab(red)), 0, red, 1e-6},
      {"a filter on the white of spectra", Spectral(Flat(1)), NewInk(Lab(red)), 0, red, 1e-6},
      {"an opaque ink", Lab(dark), NewInk(Lab(red), 1), 0, red, 1e-6},
      {"a measured ink", Lab(paper), MeasureInk(library_, 'c', {0, 0.5, 1}), 0, cyan, 5},
  };
  for (const auto& [what, ground, ink, free, expected, tolerance] : cases) {
    const auto overprint = Overprint::Make(ground, {ink});
    ASSERT_TRUE(overprint) << what;
    EXPECT_FALSE(overprint->IsSpectral()) << what;
    EXPECT_THAT(LabOf(overprint->Print({{free}})), Pointwise(DoubleNear(tolerance), expected)) << what;
  }
}

// The first ink is raised in steps of 1/255, and no step may change the colour by 1.2 or more. A
// jump would be seen as an edge in a smooth gradient.
TEST_F(Overprints, RunWithoutEdges) {
  const InkHandle red = NewInk(Lab({48, 68, 46}));
  const auto measured = MeasureCMYK();
  const std::vector<InkHandle> stacks[] = {
      {measured[3]},      {measured[0], measured[1]}, {measured[3], measured[1]}, {measured[1], measured[2]},
      {red, measured[1]}, {red, measured[1], red}};
  for (const auto& stack : stacks) {
    std::vector<InkHandle> real;
    // Only measured inks go into the technique; the Lab red stays in the stack but is left out
    // here.
    std::ranges::copy_if(stack, std::back_inserter(real), &TInk::IsRealInk, &InkHandle::operator*);
    for (const auto& technique :
         {std::shared_ptr<const TPrintingTechnique>(), TPrintingTechnique::Make(real)})
      for (const Spectrum& ground : {paper_, Flat(0.3), Flat(0.02)}) {
        const auto overprint = Overprint::Make(Spectral(ground), stack, technique);
        // The first ink fades in under the solids of the others.
        Device device(stack.size(), 0);
        const auto print = [&](double amount) {
          device[0] = 1 - amount;
          return *cdb_color_get_xyz(overprint->Print(device), nullptr, nullptr,
                                    TQor::RenderingIntent::Absolute);
        };
        auto last = print(0);
        double most = 0;
        int equal = 0;
        for (int level = 0; level <= 255; ++level) {
          // The step from nothing to a millionth catches a jump at the moment an ink begins to
          // print at all, which a first step of 1/255 could hide.
          const auto next = print(level == 0 ? 1e-6 : level / 255.0);
          most = std::max(most, TLabSpace(WhiteOfD50()).CalcDeltaE(last, next, {}));
          // A lone ink must also change at each step, or levels would be lost. The tiny first step
          // is exempt, and so are stacks, where a solid on top may hide the ink below.
          equal += level > 0 && stack.size() == 1 && last == next;
          last = next;
        }
        EXPECT_LT(most, 1.2) << stack.size() << " inks on " << ground[20];
        EXPECT_EQ(equal, 0) << "on " << ground[20];
      }
  }
}

// The white is solid in each device, so a nearly black ground and a perfect white one must give
// the same Lab to 0.01, whatever the cyan above it does.
TEST_F(Overprints, OfAnOpaqueWhiteLookTheSameOnAnyGround) {
  const auto cyan = MeasureInk(library_, 'c', {0, 0.5, 1});
  for (const InkHandle& white : {NewInk(Lab({92, 0, 0}), 1), NewInk(Spectral(Flat(0.8)), 1)})
    for (const auto& technique :
         {std::shared_ptr<const TPrintingTechnique>(), TPrintingTechnique::Make({&cyan, 1})})
      for (const double free : {1.0, 0.5, 0.0}) {
        const auto printOn = [&](const Spectrum& ground) {
          return LabOf(Overprint::Make(Spectral(ground), {white, cyan}, technique)->Print(Device{0, free}));
        };
        const auto onBlack = printOn(Flat(0.02));
        EXPECT_THAT(onBlack, Pointwise(DoubleNear(0.01), printOn(Flat(1)))) << free;
        // Without this an overprint that let the white cover the cyan would pass too. It is asked
        // of the solid cyan alone, whose a* must be clearly on the green side.
        EXPECT_TRUE(free > 0 || onBlack[1] < -20) << "the cyan is on top";
      }
}

// An ink without a colour can be made, and it is Make that refuses it. Each refusal leaves one
// message, in the order of the calls; the first TakeMessages drops what was there before, so that
// the count holds.
TEST_F(Overprints, NeedTheColourOfEveryInk) {
  TakeMessages();
  EXPECT_EQ(Overprint::Make(Spectral(paper_), {NewInk(nullptr)}), nullptr);
  EXPECT_EQ(Overprint::Make(nullptr, {NewInk(Spectral(paper_))}), nullptr);
  const auto messages = TakeMessages();
  ASSERT_EQ(messages.size(), 2);
  EXPECT_EQ(messages[0].text,
            "TBackground::NewColor : Error getting ink on white of current overprint color.");
  EXPECT_EQ(messages[1].text, "TBackground::NewColor : Error getting ink on white from background ink (2).");
}
