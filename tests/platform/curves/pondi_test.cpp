/*
 * Checks the plain function interface to tone curves: as a block of text, as a table of 201
 * measured values, and as a file. An empty curve stands for failure throughout, and functions that
 * take a curve answer it with -1 or an empty text.
 */
#include "platform/curves/pondi.h"

#include <gtest/gtest.h>

#include <cmath>

#include "platform/curves/curve_folder.h"

TEST(DotGainBlock, HoldsACurveInText) {
  const std::string identity = dgcif_streamout_bin(MakeToneCurve({}));
  EXPECT_EQ(identity.size(), 402u);
  EXPECT_TRUE(identity.starts_with("AAAUAoA8"));
  EXPECT_TRUE(identity.ends_with("-g"));

  DotGainData measured;
  measured.pairs = {{0, 3}, {20, 31.77}, {71.3, 90}};
  measured.keep0 = 0;
  measured.optimize = 1;
  const ToneCurve curve = MakeToneCurve(measured);
  const std::string block = dgcif_streamout_bin(curve);
  const ToneCurve again = dgcif_new2(std::string(" \t") + block + " \n");
  ASSERT_TRUE(again);
  EXPECT_EQ(dgcif_streamout_bin(again), block);
  // The text is coarser than the curve, hence the tolerance. The loss occurs once only: the reread
  // curve gives the identical text.
  for (double x = 0; x <= 100; x += 0.5) EXPECT_NEAR(again(x), curve(x), 1 / 80.0 + 1e-9) << x;

  EXPECT_EQ(dgcif_streamout_bin({}), "");
  // The last case keeps the right length, so a check of the length alone would not catch it.
  for (const std::string& damaged : {std::string(), block.substr(2), block + "AA", block.substr(1) + "@"})
    EXPECT_FALSE(dgcif_new2(damaged)) << damaged;
}

TEST(DotGainTable, IsTheSameCurveWhenItWasStored) {
  std::array<double, 201> printed;
  for (std::size_t i = 0; i < printed.size(); ++i) printed[i] = 5 + 95 * std::sqrt(i / 200.0);
  const ToneCurve measured = dgcif_new(printed), stored = dgcif_new2(dgcif_streamout_bin(measured));
  EXPECT_EQ(measured(0), 5) << "as measured";
  // Exact equality requires the table to be rounded when the curve is made, not first when it is
  // stored.
  for (double x = 0; x <= 100; x += 0.25) EXPECT_EQ(stored(x), measured(x)) << x;
  for (std::size_t i = 0; i < printed.size(); ++i) EXPECT_NEAR(measured(i / 2.0), printed[i], 0.0126);
}

TEST(DotGainFile, LoadsForwardOrNotAtAll) {
  const CurveFolder curves;
  curves.Write("gain.dgc", R"({"type":"dgc","desiredCurve":"iso","pairs":[[50,65]]})");
  curves.Write("damaged.dgc", R"({"type":"dgc","pairs":[[50]]})");
  curves.Write("set.calvset", R"({"type":"calvset"})");
  for (const char* name : {"missing.dgc", "damaged.dgc", "set.calvset"})
    EXPECT_FALSE(dgcif_load(curves.folder.Path() / name)) << name;

  const ToneCurve curve = dgcif_load(curves.folder.Path() / "gain.dgc");
  ASSERT_TRUE(curve);
  std::array<double, 256> nominal, printed;
  EXPECT_EQ(dgcif_get_perc_double(curve, nominal, printed), 0);
  // Entry 51 of 255 is 20 percent, and the pair gives 20 * 65 / 50 = 26. The desired curve plays
  // no part in this.
  EXPECT_EQ(nominal[51], 51 * 100.0 / 255);
  EXPECT_NEAR(printed[51], 26, 1e-12);
  EXPECT_EQ(dgcif_get_perc_double({}, nominal, printed), -1);

  double value = 0;
  EXPECT_EQ(dgcif_correct(curve, 50, &value), 0);
  EXPECT_EQ(value, 65);
  // A refused call leaves the earlier 65 in value.
  EXPECT_EQ(dgcif_correct(curve, std::nan(""), &value), -1);
  EXPECT_EQ(dgcif_correct({}, 50, &value), -1);
  EXPECT_EQ(value, 65);
}
