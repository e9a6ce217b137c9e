/*
 * Checks that the status of a bulk request tells of failures among its children, which the status
 * of the bulk itself hides.
 */
#include "cloud/queries.h"

#include <gtest/gtest.h>

#include "platform/cloud/requests.h"

using namespace TQor::Cloud;

class CloudQueries : public testing::Test {
 protected:
  ::Cloud::Request Add(const std::string& name) const {
    return repository_.AddNode(::Cloud::CalibrationRoot() / "Temp" / name, ::Cloud::Node({}, "Color:Ink"));
  }

  CloudRepository folder_;
  const ::Cloud::Connection connection_ = folder_.As(folder_.northPeople[::Cloud::Role::Users]);
  const ::Cloud::RepoAPI repository_ = connection_.GetRepoAPI(folder_.north.repositoryId);
};

TEST_F(CloudQueries, AnswerTheFirstFailureInsideABulk) {
  // Both children add the same node, so the second one conflicts and gives 409, while the bulk as
  // a whole answers 200.
  const auto bulk = repository_.Bulk(::Cloud::BulkMode::Continue, {Add("a"), Add("a")});
  EXPECT_EQ(Send(bulk).status(), 200);
  EXPECT_EQ(ResponseStatusWithChildren(*bulk), 409);
  const auto single = Add("b");
  Send(single);
  EXPECT_EQ(ResponseStatusWithChildren(*single), 200);
}
