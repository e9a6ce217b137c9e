/*
 * Opens the sample library through the public functions and checks that its processes, inks,
 * illuminants, version and configuration can be read from it. The one library handle serves every
 * later query.
 */
#include "support/sample_library.h"

#include <gtest/gtest.h>

#include "tqor/illuminants.h"
#include "tqor/ink.h"
#include "tqor/inkdatabase.h"
#include "tqor/library.h"
#include "tqor/process.h"

namespace {

TEST(SampleLibrary, OpensWithItsProcesses) {
  TQor::InitError error;
  const auto library = TQor_Init(SampleLibrary().string(), "", &error);
  // Everything below needs the library, so a failure ends the test here and prints the error as a
  // number.
  ASSERT_TRUE(library) << static_cast<int>(error);
  const struct {
    const char* name;
    int inks;
  } processes[] = {{"ISOCoated_v2_eci.icc", 4},
                   {"Uncoated press.icc", 4},
                   {"Seven inks.icc", 7},
                   {"srgb.icc", 3},
                   {"crom_offs", 4},
                   {"Sample press", 4},
                   {"CMYKOGV_ClassicColors", 7}};
  // Each process is looked up by name, whether that is a profile's file name or a plain name, and
  // must report its number of inks.
  for (const auto& [name, inks] : processes)
    EXPECT_EQ(TQor_ProcGetNrInks(TQor_ProcDBNew(library, name)), inks) << name;
  const struct {
    const char *book, *ink;
    bool isMeasured;
  } inks[] = {{"process", "Cyan", true}, {"ClassicColors", "Violet", true}, {"pms1000c", "Brick", false}};
  for (const auto& [book, name, isMeasured] : inks) {
    const auto ink = TIDB_GetInk(library, book, name);
    ASSERT_TRUE(ink) << name;
    // Brick is the one ink here that must not count as profiled.
    EXPECT_EQ(TInk_IsProfiledInk(ink), isMeasured) << name;
  }
  EXPECT_EQ(TQor_GetListOfIlluminantNames(library).size(), 17u);
  EXPECT_EQ(TQor_GetQorVersionInfo(library).majorVersion, 1);
  EXPECT_EQ(TQor_GetConfigItem(library, "procunified", "spectralspline", 0), 1);
}

}  // namespace
