#include "process/tprocfac.h"

#include <gtest/gtest.h>

#include "library/tlibrary.h"
#include "support/library_tree.h"

TEST(ProcessFactory, HasTheStandardProcessesInAnyTree) {
  const LibraryTree tree;
  const auto library = tree.Open();
  ASSERT_TRUE(library);
  const auto factory = library->Get()->GetProcFac();
  struct {
    const char *name, *type;
    int inks;
    double white, full;
  } cases[] = {{"spec", "spec", 36, 1, 0},
               {"XYZ", "xyz", 3, 100, 0},
               {"lab", "lab", 3, 100, 0},
               {"lab_wp", "lab_wp", 6, 100, 0},
               {"calibrator", "mon", 3, 255, 0}};
  for (const auto& [name, type, inks, white, full] : cases) {
    const auto proc = factory->MakeProc(name);
    ASSERT_TRUE(proc) << name;
    EXPECT_EQ(proc->GetType(), type);
    EXPECT_EQ(proc->GetNrInks(), inks) << name;
    EXPECT_EQ(proc->GetHeader().white, white) << name;
    EXPECT_EQ(proc->GetHeader().full, full) << name;
  }
  EXPECT_FALSE(factory->MakeProc("none"));
  EXPECT_EQ(factory->MakeXYZProc(5000), factory->FindProc("xyz_5000"));
  EXPECT_FALSE(factory->MakeLabProc(1000));
}
