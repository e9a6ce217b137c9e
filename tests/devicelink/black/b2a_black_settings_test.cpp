/*
 * Checks that the black settings of B2A tables come from qor.cfg in the write area when it gives
 * them, and otherwise from the mode's number.
 */
#include "devicelink/black/b2a_black_settings.h"

#include <gtest/gtest.h>

#include <boost/filesystem/operations.hpp>

#include "library/tlibrary.h"
#include "platform/files/files.h"

namespace {

TEST(B2ABlackSettings, ComeFromTheConfigurationOrTheMode) {
  const TemporaryFolder root;
  fs::create_directories(root.Path() / "r");
  fs::create_directories(root.Path() / "w" / "cmn");
  const auto library = std::make_shared<TLibrary>(root.Path(), root.Path());
  library->ReloadConfig();
  EXPECT_EQ(GetB2ABlackSettings(*library, 0), (B2ABlackSettings{0.33, 0.66, false, 0.5}));
  EXPECT_EQ(GetB2ABlackSettings(*library, 1), (B2ABlackSettings{0.34, 0.66, false, 0.5}));

  // The file counts in percent, so kend=70 comes back as 0.7. What it leaves out stays as mode 0
  // has it.
  ASSERT_TRUE(SaveFile(root.Path() / "w" / "cmn" / "qor.cfg", "[B2A]\nkend=70\nmaxk=1\n"));
  library->ReloadConfig();
  EXPECT_EQ(GetB2ABlackSettings(*library, 0), (B2ABlackSettings{0.33, 0.7, true, 0.5}));
  // Unloading drops the configuration, although the file is still there.
  library->Unload();
  EXPECT_EQ(GetB2ABlackSettings(*library, 0), (B2ABlackSettings{0.33, 0.66, false, 0.5}));
}

}  // namespace
