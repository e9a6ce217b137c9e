/*
 * Makes one API call fail while log files are opened, switched and closed, then checks what
 * reached the two callbacks and the two files. The callbacks append to shared strings, which are
 * compared after the callbacks have been taken away again.
 */
#include <gmock/gmock.h>

#include <cstdlib>

#include "platform/files/files.h"
#include "tqor/inklimit.h"

namespace {

using testing::MatchesRegex;

std::string shown, failures;  // NOLINT

TEST(InkLimitLog, TellsOfFailuresAndOfWhatIsAskedFor) {
  TQorIL_SetLogCallBacks([](const char* text) { shown += text; }, [](const char* text) { failures += text; });
  const TemporaryFolder folder;
  const fs::path first = folder.Path() / "first.log", second = folder.Path() / "second.log";
  ASSERT_EQ(TQorIL_OpenLogFile(first.c_str()), 0);
  // A null limit gives step -1 and one error line. It goes to the first file, as the second is
  // opened only afterwards.
  EXPECT_EQ(TQorIL_InkLimitGetCurrentStep(nullptr), QorInkLimit::Step(-1));
  ASSERT_EQ(TQorIL_OpenLogFile(second.c_str()), 0);
  EXPECT_EQ(TQorIL_CloseLogFile(), 0);
  EXPECT_EQ(TQorIL_OpenLogFile((folder.Path() / "missing/third.log").c_str()), -1);
  TQorIL_SetLogCallBacks(nullptr, nullptr);

  EXPECT_EQ(failures, "TQorIL - ERROR - API - Error in TQorIL_InkLimitGetCurrentStep\n");
  EXPECT_EQ(shown, std::getenv("QORINKLIMIT_DEBUG") ? "TQorIL - LOG - API - Get current step\n" : "");
  const std::string time = "[0-9][0-9]:[0-9][0-9]:[0-9][0-9]", day = " on [0-9][0-9]-[0-9][0-9]-[0-9]+: ";
  // Nothing closes the first file by name, so its closing line shows that opening the second ended
  // its session.
  EXPECT_THAT(ReadFile(first).value_or(""),
              MatchesRegex(time + day + "Opened session\\.\n(.*LOG.*\n)?" + time +
                           ":  ERROR  - API - Error in TQorIL_InkLimitGetCurrentStep\n" + time + day +
                           "Closed session\\.\n"));
  EXPECT_THAT(ReadFile(second).value_or(""), MatchesRegex(time + day + "Opened session\\.\n.*"));
}

}  // namespace
