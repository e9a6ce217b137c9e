/*
 * Checks how a TPit turns nominal ink amounts into printed ones and how it goes to and from a
 * stream. Amounts count the part left free: 1 is no ink, 0 is the solid, while curves count ink in
 * percent. Inner and Outer spell out the nested blocks that Written is compared with, and Written
 * also supplies the input for the reading tests.
 */
#include "ink/tpit.h"

#include <gtest/gtest.h>

#include <sstream>

namespace {

using namespace std::string_literals;

ToneCurve Gain(double at50) { return MakeToneCurve({.pairs = {{50, at50}}}); }

// The s suffix keeps the four zero bytes; a plain literal would end the string at the first of
// them.
const std::string kVersion = "version \0\0\0\0  "s;

std::string Inner(const std::string& fields) { return "[" + kVersion + "@ENDPITFIELD " + fields + "]"; }
std::string Outer(const std::string& inner) {
  return "[" + kVersion + "@ENDREALPITFIELD pit " + inner + " @ENDREALPITFIELD ]";
}

std::string Written(const TPit& pit) {
  std::ostringstream out;
  pit.ToBinaryStream(out);
  return out.str();
}

}  // namespace

TEST(TPit, MapsAmounts) {
  // At 0.5 half is inked, the curve makes that 70 percent, and 0.3 stays free. At 0.75 the 25
  // percent of ink lie halfway to that point, so 35 percent print and 0.65 stays free.
  const TPit pit(Gain(70));
  struct {
    double device, printed;
  } cases[] = {{1, 1}, {0.5, 0.3}, {0.75, 0.65}, {0.0, 0.0}};
  for (const auto& [device, printed] : cases) {
    EXPECT_NEAR(pit.NominalToPrinted(device), printed, 1e-9);
  }
  EXPECT_EQ(pit.NominalToPrinted(1.2), 1);
  EXPECT_EQ(pit.NominalToPrinted(-0.2), 0);

  // A curve that begins with some ink and reaches the solid early.
  const TPit steep(MakeToneCurve({.pairs = {{0, 10}, {80, 100}, {100, 100}}, .keep0 = 0}));
  // Even without nominal ink this curve prints 10 percent, which leaves 0.9.
  EXPECT_NEAR(steep.NominalToPrinted(1), 0.9, 1e-9);
  EXPECT_EQ(steep.NominalToPrinted(0.1), 0);

  std::array<double, 3> nominal, printed;
  EXPECT_EQ(pit.GetPercentage(nominal, printed), 0);
  EXPECT_EQ(nominal, (std::array{0.0, 50.0, 100.0}));
  EXPECT_NEAR(printed[1], 70, 1e-9);
}

TEST(TPit, PrintsAsAskedForWithoutACurve) {
  const TPit pit;
  EXPECT_FALSE(pit.HasDotGain());
  EXPECT_EQ(pit.NominalToPrinted(0.3), 0.3);
  std::array<double, 3> nominal, printed;
  EXPECT_EQ(pit.GetPercentage(nominal, printed), -1);
}

TEST(TPit, HasItsFormInStreams) {
  EXPECT_EQ(Written(TPit()), Outer(Inner("dgc  @ENDPITFIELD ")));
  const std::string curve = dgcif_streamout_bin(Gain(70));
  const TPit pit(Gain(70), {"wet.dgc", "Deep Green 2", "My spots"});
  EXPECT_EQ(Written(pit),
            Outer(Inner("inkname Deep_Green_2  @ENDPITFIELD inkgroupname My spots  @ENDPITFIELD "
                        "dgcname wet.dgc  @ENDPITFIELD dgc " +
                        curve + " @ENDPITFIELD ")));
}

TEST(TPit, ComesBackFromStreams) {
  const std::string curve = dgcif_streamout_bin(Gain(70));
  struct {
    const char* what;
    std::string text;
    TPit::Names names;
    double at50;
  } cases[] = {
      {"own form",
       Written(TPit(Gain(70), {"wet.dgc", "Deep Green", "spots"})),
       {"wet.dgc", "Deep Green", "spots"},
       0.3},
      {"without a curve", Written(TPit({}, {"gone.dgc", "", ""})), {"gone.dgc", "", ""}, 0.5},
      {"names end at a blank", Written(TPit({}, {"wet proof", "Red", ""})), {"wet", "Red", ""}, 0.5},
      {"older nested block", "[{dgc " + curve + " @ENDPITFIELD }" + kVersion + "@ENDREALPITFIELD ]", {}, 0.3},
      {"unknown fields",
       "[new 1 @ENDREALPITFIELD pit [new 1 @ENDPITFIELD dgc " + curve + " @ENDPITFIELD ] @ENDREALPITFIELD ]",
       {},
       0.3},
  };
  for (const auto& [what, text, names, at50] : cases) {
    // The word behind the block shows that reading takes nothing beyond the closing bracket, so
    // that a caller can read on from there.
    std::istringstream in(text + "next");
    const auto pit = TPit::FromBinaryStream(in);
    ASSERT_TRUE(pit) << what;
    EXPECT_EQ(pit->GetNames().dotGainCurve, names.dotGainCurve) << what;
    EXPECT_EQ(pit->GetNames().ink, names.ink) << what;
    EXPECT_EQ(pit->GetNames().group, names.group) << what;
    EXPECT_NEAR(pit->NominalToPrinted(0.5), at50, 1e-3) << what;
    std::string rest;
    in >> rest;
    EXPECT_EQ(rest, "next") << what;
  }
}

TEST(TPit, IsNotReadFromDamagedStreams) {
  const std::string whole = Written(TPit(Gain(70), {"wet.dgc", "Green", "spots"}));
  // No opening bracket, no inner block, and a curve that can't be decoded.
  std::vector<std::string> damaged{"pit", Outer("none"), Outer(Inner("dgc AAAA @ENDPITFIELD "))};
  // Cuts the sound text at every seventh length, from the empty string on and short of the whole,
  // so that the end falls within names, markers and the curve.
  for (std::size_t length = 0; length < whole.size(); length += 7) damaged.push_back(whole.substr(0, length));
  for (const std::string& text : damaged) {
    std::istringstream in(text);
    EXPECT_EQ(TPit::FromBinaryStream(in), nullptr) << text;
    EXPECT_FALSE(in) << text;
  }
}
