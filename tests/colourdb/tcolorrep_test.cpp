/*
 * Checks colour records against a sample library: making them, converting their values between
 * processes, and writing and reading their stored form. A record holds a name, a process and the
 * values of that process, and a conversion takes the record and the name of another process.
 * Failure shows as a null handle or an optional without a value. The fixture is built anew for
 * each test, so no test sees the records of another.
 */
#include "colourdb/tcolorrep.h"

#include <gmock/gmock.h>

#include <thread>

#include "library/tlibrary.h"
#include "platform/colour/labspace.h"
#include "support/sample_library.h"
#include "tqor/library.h"

namespace {

using testing::DoubleNear;
using testing::ElementsAre;
using testing::Pointwise;
using TQor::RenderingIntent;
using Values = std::vector<double>;

constexpr const char *kCoated = "ISOCoated_v2_eci.icc", *kUncoated = "Uncoated press.icc",
                     *kScreen = "srgb.icc";

class ColourRecord : public testing::Test {
 protected:
  const std::shared_ptr<TQorLibrary> opened_ = TQor_Init(SampleLibrary().string());
  const std::shared_ptr<TLibrary> library_ = opened_->Get();

  ColourHandle New(const Values& values, const char* process) const {
    return cdbi_color_new(library_, values, process);
  }
  ColourHandle NewNamed(const char* name, const char* process = "lab",
                        const Values& values = {50, 20, -30}) const {
    // Builds the record directly instead of through cdbi_color_new, which refuses unknown
    // processes and too few values. The tests of the stored form need such records.
    return std::make_shared<TCOLOR>(library_, name, process, values);
  }
};

auto AreNear(const Values& expected, double tolerance) { return Pointwise(DoubleNear(tolerance), expected); }

TEST_F(ColourRecord, HoldsAsManyValuesAsItsProcessHas) {
  // The surplus 7 is dropped, and LAB is matched without regard to case.
  EXPECT_THAT(New({50, 20, -30, 7}, "LAB")->GetStoredValues(), ElementsAre(50, 20, -30));
  EXPECT_EQ(New({50, 20}, "lab"), nullptr);
  EXPECT_EQ(New({50, 20, -30}, "unknown"), nullptr);
  // An optional without a value would not equal Values(), so this asks for a list that is present
  // but empty.
  EXPECT_EQ(cdb_color_get_values(New({1, 2}, ""), "lab"), Values());
}

TEST_F(ColourRecord, ComesBackFromOtherProcesses) {
  // Lab to XYZ is plain arithmetic and must return within 1e-9, while the way through a press or
  // screen profile may lose more.
  const struct {
    const char *process, *other;
    Values values;
    double tolerance;
  } cases[] = {
      {"lab", "xyz", {50, 20, -30}, 1e-9},   {"lab", "lab_wp", {50, 20, -30}, 1e-9},
      {"lab", kCoated, {60, 10, 20}, 1},     {"lab", kScreen, {50, 20, -30}, 0.1},
      {kScreen, "xyz", {200, 100, 50}, 0.5},
  };
  for (const auto& [process, other, values, tolerance] : cases)
    for (const auto intent : {RenderingIntent::Relative, RenderingIntent::Absolute}) {
      const auto there = cdb_color_get_values(New(values, process), other, intent);
      ASSERT_TRUE(there) << other;
      const auto back = cdb_color_get_values(New(*there, other), process, intent);
      ASSERT_TRUE(back) << other;
      EXPECT_THAT(*back, AreNear(values, tolerance)) << process << " through " << other;
    }
}

TEST_F(ColourRecord, GoesFromPaperToPaper) {
  const auto paper = cdb_color_new_white(New({100, 50, 0, 20}, kUncoated));
  // Stored ink values count ink, so bare paper is all zeros. The relative intent calls it Lab 100,
  // 0, 0, whereas the absolute one keeps its real lightness, below 96.
  EXPECT_THAT(paper->GetStoredValues(), ElementsAre(0, 0, 0, 0));
  EXPECT_THAT(*cdb_color_get_values(paper, "lab"), AreNear({100, 0, 0}, 1e-6));
  EXPECT_THAT(*cdb_color_get_values(paper, kCoated), AreNear({0, 0, 0, 0}, 1));
  // 0 is the relative intent of older hosts, and 1 the absolute one.
  EXPECT_EQ(cdb_color_get_values(paper, "lab", RenderingIntent{0}), cdb_color_get_values(paper, "lab"));
  const auto absolute = cdb_color_get_values(paper, "lab", RenderingIntent{1});
  EXPECT_LT((*absolute)[0], 96);
  EXPECT_THAT(*cdb_color_get_values(New(*absolute, "lab"), kUncoated, RenderingIntent::Absolute),
              AreNear({0, 0, 0, 0}, 1));
}

TEST_F(ColourRecord, IsShownOnScreensBesideTheirWhite) {
  // The paper has a Y below 95 and must still fill the screen: its white lands on 255 in each
  // channel, and the screen's white goes back to the paper's XYZ.
  const auto paper = cdb_color_get_values(New({0, 0, 0, 0}, "crom_offs"), "xyz");
  ASSERT_TRUE(paper);
  EXPECT_LT((*paper)[1], 95);
  for (const char* const screen : {kScreen, "calibrator"}) {
    EXPECT_THAT(*cdb_color_get_values(New(*paper, "xyz"), screen), AreNear({255, 255, 255}, 0.5)) << screen;
    EXPECT_THAT(*cdb_color_get_values(New({255, 255, 255}, screen), "xyz"), AreNear(*paper, 1e-6)) << screen;
    const auto blue = cdb_color_get_values(New({40, 80, 190}, screen), "xyz");
    EXPECT_THAT(*cdb_color_get_values(New(*blue, "xyz"), screen), AreNear({40, 80, 190}, 0.5)) << screen;
  }
}

TEST_F(ColourRecord, WhiteFollowsTheKindOfProcess) {
  EXPECT_THAT(cdb_color_new_white(New({50, 20, -30}, "lab"))->GetStoredValues(), ElementsAre(100, 0, 0));
  EXPECT_THAT(cdb_color_new_white(New({50, 20, -30, 90, 100, 80}, "lab_wp"))->GetStoredValues(),
              ElementsAre(100, 0, 0, 0, 0, 0));
  EXPECT_THAT(cdb_color_new_white(New({1, 2, 3}, kScreen))->GetStoredValues(), ElementsAre(255, 255, 255));
  const auto white = cdb_color_new_white(New({50, 20, 30}, "xyz"));
  // The white of an xyz colour is not an xyz record but a spectrum of 36 values.
  EXPECT_TRUE(cdb_color_is_spec(white));
  EXPECT_EQ(white->GetStoredValues()[35], 0.919);
}

TEST_F(ColourRecord, ValuesOfInksTurnIntoDeviceValues) {
  const auto ink = New({50, 0, 200, 100}, kCoated);
  // Stored inks run from 0 to 200 and device values the other way: 50 becomes 1 - 50 / 200 = 0.75,
  // and 200 becomes 0. Lab values pass unchanged.
  EXPECT_EQ(*cdb_color_get_values_scaled(ink, kCoated), (Values{0.75, 1, 0, 0.5}));
  EXPECT_EQ(*cdb_color_get_values_scaled(New({50, 20, -30}, "lab"), "lab"), (Values{50, 20, -30}));
  Values values = {1};
  EXPECT_FALSE(cdb_color_scale_to_proc(library_, "unknown", values));
}

TEST_F(ColourRecord, HasASpectrumOfItsOwnColour) {
  const auto ink = New({50, 120, 20, 10}, kCoated);
  EXPECT_EQ(cdb_color_get_values(ink, "spec"), std::nullopt);
  // The ink has no spectrum to read out, so one is made, whose absolute XYZ must match that of the
  // ink.
  const auto spectral = cdb_color_new_spectral(ink);
  ASSERT_TRUE(cdb_color_is_spec(spectral));
  // Handles compare by address, so a colour that is already spectral must come back as the same
  // object.
  EXPECT_EQ(cdb_color_new_spectral(spectral), spectral);
  for (const auto& colour : {ink, spectral})
    EXPECT_THAT(*cdb_color_get_xyz(colour, nullptr, nullptr, RenderingIntent::Absolute),
                AreNear(*cdb_color_get_values(ink, "xyz", RenderingIntent::Absolute), 1e-6));
}

TEST_F(ColourRecord, GoesToMeasurementsAndBack) {
  const Values device = {0.5, 1};
  for (const auto& colour : {New({50, 20, -30}, "lab"), New(Values(36, 0.25), "spec")}) {
    const auto measured = cdb_color_to_measurement(colour, device);
    ASSERT_TRUE(measured);
    EXPECT_THAT(measured->GetCoord(), ElementsAre(0.5, 1));
    const auto back = cdb_color_new_from_measurement(library_, *measured);
    EXPECT_EQ(back->GetProcess(), colour->GetProcess());
    EXPECT_THAT(back->GetStoredValues(), Pointwise(DoubleNear(1e-9), colour->GetStoredValues()));
  }
  EXPECT_EQ(cdb_color_to_measurement(nullptr, device), nullptr);
}

TEST_F(ColourRecord, ConvertsForManyThreadsAtOnce) {
  const auto colour = New({50, 120, 20, 10}, kUncoated);
  const std::array processes = {"lab", kCoated, "xyz", kScreen};
  std::array<std::vector<std::optional<Values>>, 8> found;
  std::vector<std::thread> threads;
  for (std::size_t t = 0; t < found.size(); ++t)
    threads.emplace_back([&, t] {
      // Each thread appends to its own list, so the lists need no lock. The offset t starts
      // neighbouring threads on different processes while they share one colour and one library.
      for (std::size_t i = 0; i < 100; ++i)
        found[t].push_back(cdb_color_get_values(colour, processes[(t + i) % processes.size()]));
    });
  for (auto& thread : threads) thread.join();
  for (std::size_t t = 0; t < found.size(); ++t)
    for (std::size_t i = 0; i < found[t].size(); ++i)
      ASSERT_EQ(found[t][i], cdb_color_get_values(colour, processes[(t + i) % processes.size()]));
}

// ---- the stored form ----

TEST_F(ColourRecord, IsStoredWithAnyName) {
  Values spectrum(36);
  for (std::size_t i = 0; i < 36; ++i) spectrum[i] = i / 64.0;
  // Several names hold the braces and keywords of the format itself, which a reader must not take
  // for the end of the name.
  const ColourHandle colours[] = {
      NewNamed(""),
      NewNamed("Warm Red"),
      NewNamed(" \n } { color "),
      NewNamed("a procname b"),
      NewNamed("procname"),
      NewNamed("a nrofcoord b"),
      NewNamed(std::string(300, 'n').c_str()),
      NewNamed("Grün;~20"),
      NewNamed("Sky", kUncoated, {50, 120, 20, 10}),
      NewNamed("36 values", "spec", spectrum),
      NewNamed("Elsewhere", "a press that the library lacks", {20, 190, 100, 0}),
  };
  for (const auto& colour : colours) {
    const std::string stored = cdb_color_write(colour, ColourForm::stored).value(), both = stored + "rest";
    std::string_view text = both;
    // On success text moves past the record, so that the next one can be read from it; on failure
    // it keeps its full length.
    const auto read = cdbi_color_new5(library_, text);
    ASSERT_TRUE(read) << colour->GetName();
    EXPECT_EQ(text, "rest");
    EXPECT_EQ(read->GetName(), colour->GetName());
    EXPECT_EQ(read->GetProcess(), colour->GetProcess());
    EXPECT_THAT(read->GetStoredValues(), Pointwise(DoubleNear(1e-5), colour->GetStoredValues()));

    // The last blank may be missing.
    for (std::size_t size = 0; size + 1 < stored.size(); ++size) {
      text = std::string_view(stored).substr(0, size);
      EXPECT_EQ(cdbi_color_new5(library_, text), nullptr) << size << " bytes of " << colour->GetName();
      EXPECT_EQ(text.size(), size);
    }
  }
}

TEST_F(ColourRecord, HasAKnownStoredForm) {
  using namespace std::string_literals;
  // The s suffix keeps the zero bytes. Numbers are little-endian: the count 3 in four bytes, then
  // floats, with 1 as 00 00 80 3f and -2 as 00 00 00 c0.
  EXPECT_EQ(cdb_color_write(NewNamed("Warm Red", "lab", {1, 0, -2}), ColourForm::stored),
            "{ color colorname Warm Red procname lab nrofcoord \3\0\0\0 \0\0\x80\x3f\0\0\0\0\0\0\0\xc0} "s);
  EXPECT_EQ(cdb_color_write(NewNamed("a", "lab", {}), ColourForm::stored), std::nullopt);

  std::string stored = cdb_color_write(NewNamed("", "spec", Values(36)), ColourForm::stored).value();
  for (const char count : {37, -1}) {
    // The 10 is the length of the keyword with its blank, so the low byte of the count changes. It
    // becomes 37, one more than the values present, or 255, since -1 is the byte ff.
    stored[stored.find("nrofcoord ") + 10] = count;
    std::string_view text = stored;
    EXPECT_EQ(cdbi_color_new5(library_, text), nullptr);
  }
}

TEST_F(ColourRecord, HashesEqualWhenItPrintsEqual) {
  const auto hashed = [&](const char* name, const Values& values) {
    return cdb_color_write(NewNamed(name, "lab", values), ColourForm::hash).value();
  };
  const std::string colour = hashed("a", {50, 20.0005, 0});
  // The name does not count, and values are taken to three decimals without the sign of a zero:
  // 50.0004 equals 50, and -0.0001 equals 0.
  EXPECT_EQ(colour, hashed("b", {50.0004, 20.001, -0.0001}));
  EXPECT_NE(colour, hashed("a", {50, 20.002, 0}));
}

}  // namespace
