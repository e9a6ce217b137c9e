/*
 * Checks how long Server::Share tells a caller to rest, given the work it has done and the number
 * of users.
 */
#include "server/shares.h"

#include <gtest/gtest.h>

namespace {

using namespace std::chrono_literals;

TEST(Share, WhoTakesMuchLetsOthersGoFirst) {
  const struct {
    const char* who;
    std::chrono::milliseconds work;
    std::size_t users;
    std::chrono::milliseconds least, most;
  } cases[] = {{"somebody alone", 10s, 1, 0s, 0s},
               {"one of many with a short call", 500ms, 50, 0s, 0s},
               {"one of two", 5s, 2, 7s, 12s},
               {"one of many", 2s, 50, 4s, 8s},
               {"one whom clients wait for", 10s, 50, 15s, 30s}};
  for (const auto& [who, work, users, least, most] : cases) {
    Server::Share share(1);
    share.Rest(users);
    share.AddWork(work);
    // This second call counts the work just added: 5 s between two users must bring 7 to 12 s of
    // rest.
    const auto rest = share.Rest(users);
    EXPECT_GE(rest, least) << who;
    EXPECT_LE(rest, most) << who;
  }
}

}  // namespace
