/*
 * Checks how messages are recorded, printed and taken. Recording and printing are separate: the
 * levels decide what reaches stderr, while TakeMessages gives what was recorded and empties the
 * record. Further tests cover threads, forked children and the limit of the record.
 */
#include "platform/text/messages.h"

#include <gmock/gmock.h>
#include <sys/wait.h>
#include <unistd.h>

#include <thread>
#include <vector>

using testing::ElementsAre;
using testing::FieldsAre;
using testing::IsEmpty;
using testing::SizeIs;

class Messages : public testing::Test {
 protected:
  // Drops what earlier tests have left in the record, which the whole process shares.
  void SetUp() override { TakeMessages(); }
  void TearDown() override { SetMessageLevels(3, 5); }
};

TEST_F(Messages, AreRecordedWithTheirSource) {
  // The expected lines are counted from here, so the four calls must follow directly, one on each
  // line.
  const unsigned line = __LINE__;
  error_mess_fl("100%s broken");
  zelqor_rdb_err("no topic");
  error_mess_fl("no profile", "sorbel");
  reuse_warn(1, "canceled");
  EXPECT_THAT(TakeMessages(),
              ElementsAre(FieldsAre(LoggedMessage::error, 2, "100%s broken", "messages_test", line + 1),
                          FieldsAre(LoggedMessage::error, 2, "no topic", "zelqor_rdb", line + 2),
                          FieldsAre(LoggedMessage::error, 2, "no profile", "sorbel", line + 3),
                          FieldsAre(LoggedMessage::warning, 1, "canceled", "messages_test", line + 4)));
  EXPECT_THAT(TakeMessages(), IsEmpty());
}

TEST_F(Messages, ArePrintedFromTheirLevelOn) {
  // Keeps only the three letters, whatever else is printed around them.
  const auto printed = [] {
    testing::internal::CaptureStderr();
    error_mess_fl("E");
    reuse_warn(4, "V");
    reuse_warn(5, "W");
    std::string text;
    for (const char c : testing::internal::GetCapturedStderr())
      if (std::string_view("EVW").find(c) != std::string_view::npos) text += c;
    return text;
  };
  // Errors have level 2, below the 3 set for them, and 4 is below the 5 for warnings.
  EXPECT_EQ(printed(), "W");
  SetMessageLevels(1, 0);
  EXPECT_EQ(printed(), "EVW");

  // Silences errors for the calling thread only, as the other thread shows, and returns the former
  // setting.
  EXPECT_EQ(error_set(1), 0);
  EXPECT_EQ(printed(), "VW");
  std::thread([&] { EXPECT_EQ(printed(), "EVW"); }).join();
  EXPECT_EQ(error_set(0), 1);
  // Four calls with three messages each: those not printed are recorded as well.
  EXPECT_THAT(TakeMessages(), SizeIs(12));
}

TEST_F(Messages, OfTheDebuggerAppearOnDemand) {
  testing::internal::CaptureStderr();
  dbg("silent");
  // Returns the former state, so false here and true below.
  EXPECT_FALSE(dbg_switch(true));
  dbg("loud");
  EXPECT_TRUE(dbg_switch(false));
  EXPECT_THAT(testing::internal::GetCapturedStderr(), testing::HasSubstr("loud"));
  EXPECT_THAT(TakeMessages(), ElementsAre(testing::Field(&LoggedMessage::text, "loud")));
}

TEST_F(Messages, ComeFromChildrenThatAreForkedWhileOthersReport) {
  std::vector<std::jthread> threads;
  for (int i = 0; i < 3; ++i)
    threads.emplace_back([](const std::stop_token& end) {
      while (!end.stop_requested()) reuse_warn(1, "busy");
    });
  for (int i = 0; i < 50; ++i) {
    // Only the forking thread goes on in the child. A lock held by another one at that moment
    // would stay locked there for ever.
    const pid_t child = fork();
    if (child == 0) {
      alarm(5);  // ends one that hangs
      // The child starts with a copy of the parent's record, which must go before its own message
      // is counted.
      TakeMessages();
      error_mess_fl("no profile");
      // Leaves without the exit handlers and the test framework, which belong to the parent.
      _exit(TakeMessages().size() == 1 ? 0 : 1);
    }
    int status = -1;
    waitpid(child, &status, 0);
    ASSERT_EQ(status, 0) << i;
  }
}

TEST_F(Messages, ForgetTheOldest) {
  // 1001 messages from "0" to "1000". The record holds 1000, so "0" is dropped.
  for (int i = 0; i <= 1000; ++i) reuse_warn(1, std::to_string(i));
  const auto messages = TakeMessages();
  ASSERT_THAT(messages, SizeIs(1000));
  EXPECT_EQ(messages.front().text, "1");
}
