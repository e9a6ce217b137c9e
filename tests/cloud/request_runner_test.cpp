/*
 * Checks how RunRepoFunction runs a request to its end: it waits and repeats when the server says
 * it came too early, asks the caller whether to stop, and turns a failure into a status and a
 * message. The requests go to a test repository, and scripts refuse some of them on the way.
 */
#include "cloud/request_runner.h"

#include <gtest/gtest.h>

#include <chrono>
#include <nlohmann/json.hpp>

#include "platform/cloud/testing.h"
#include "support/cloud.h"

using Cloud::Request;
using Cloud::Testing::Exchange;
using Cloud::Testing::Refusal;
using Cloud::Testing::ScriptGuard;
using std::chrono::steady_clock;
using TQor::Cloud::RunRepoFunction;

namespace {

class Requests : public testing::Test {
 protected:
  Request Property(const std::string& name) {
    return repository.SetProperty(Cloud::CalibrationRoot(), {name, 1});
  }

  CloudRepository cloud;
  Cloud::RepoAPI repository =
      cloud.As(cloud.northPeople[Cloud::Role::SuperUsers]).GetRepoAPI(cloud.north.repositoryId);
};

// Refuses the first exchanges of that kind.
ScriptGuard Refuse(int times, Refusal refusal) {
  // The refusals last as long as the returned guard, so callers have to keep it in a variable. The
  // lambda counts down its own copy of times.
  return ScriptGuard([=](const Exchange& exchange) mutable -> std::optional<Refusal> {
    // The countdown stands last in the condition, so exchanges marked as child or done pass
    // without using up a refusal.
    if (exchange.child || exchange.done || times-- <= 0) return std::nullopt;
    return refusal;
  });
}

}  // namespace

TEST_F(Requests, AreRepeatedWhenTheyCameTooEarly) {
  const Request request = Property("a");
  const auto script = Refuse(1, {420, "later"});
  const auto begin = steady_clock::now();
  EXPECT_EQ(RunRepoFunction(request, "Error").status, 200);
  // The request was refused once with 420, so the run must include a wait.
  EXPECT_GE(steady_clock::now() - begin, std::chrono::milliseconds(400));
  EXPECT_EQ((*repository.GetProperty(Cloud::CalibrationRoot(), "a"))().result(), 1);
}

TEST_F(Requests, StopSoonAlsoWhileTheyWait) {
  const auto script = Refuse(100, {420, "later"});
  const auto begin = steady_clock::now();
  // Returns true from one second on, which asks the run to stop. The refusals would go on far
  // longer, and ending within 1.5 seconds takes asking during the waits too.
  const auto isLate = [&](int) { return steady_clock::now() - begin > std::chrono::seconds(1); };
  const auto [status, message] = RunRepoFunction(Property("a"), "Error", {}, 50, isLate);
  EXPECT_EQ(status, 400);
  EXPECT_EQ(message, "");
  EXPECT_LT(steady_clock::now() - begin, std::chrono::milliseconds(1500));
}

TEST_F(Requests, TellWhichOfThemFailed) {
  const std::vector<Request> requests{Property("a"), repository.GetNode(Cloud::CalibrationRoot() / "none")};
  const Request bulk = repository.Bulk(Cloud::BulkMode::Continue, requests);
  // The children are passed along so that the failed one can be named: status and message are
  // those of requests[1], not of the bulk.
  const auto [status, message] = RunRepoFunction(bulk, "Error getting node information", requests);
  EXPECT_EQ(status, 404);
  EXPECT_EQ(message, "Error getting node information: " + requests[1]->GetResponse().message());

  // Just one refusal is scripted, so a second attempt would succeed; the error shows that 403 is
  // not repeated.
  const auto script = Refuse(1, {403, "not you"});
  EXPECT_EQ(RunRepoFunction(Property("b"), "Error").message, "Error: not you");
}
