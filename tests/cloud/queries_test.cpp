#include "cloud/queries.h"

#include <gtest/gtest.h>

#include "platform/cloud/requests.h"

using namespace TQor::Cloud;
using nlohmann::json;

class InkQueries : public testing::Test {
 protected:
  ::Cloud::Request Add(const std::string& name, const json& parameters) const {
    const json standardization{{"printingParameters", parameters}};
    return repository_.AddNode(::Cloud::CalibrationRoot() / "Temp" / name,
                               ::Cloud::Node({{"standardization", standardization}}, "Color:Ink"));
  }

  CloudRepository folder_;
  const ::Cloud::Connection connection_ = folder_.As(folder_.northPeople[::Cloud::Role::Users]);
  const ::Cloud::RepoAPI repository_ = connection_.GetRepoAPI(folder_.north.repositoryId);
};

TEST_F(InkQueries, FindInksByAllTheirPrintingParameters) {
  const json coated{{"inkType", "UV"}, {"substrate", "Coated"}};
  ASSERT_EQ(Send(Add("a", coated)).status(), 200);
  ASSERT_EQ(Send(Add("b", {{"inkType", "UV"}, {"substrate", "Kraft"}})).status(), 200);
  const PrintingParameters wanted{{"inkType", "uv"}, {"substrate", "coated"}};
  const auto query = PrintingParametersQuery(wanted);
  const auto found = connection_.GetSearchAPI().QueryAndSelect(folder_.north.accountId, query, {}).get();
  EXPECT_EQ(found.result().total, 1);

  EXPECT_TRUE(AllPrintingParametersMatch(wanted, coated));
  EXPECT_FALSE(AllPrintingParametersMatch(wanted, {{"inkType", "UV"}}));
  EXPECT_TRUE(AllPrintingParametersMatch({{"missing", ""}}, coated));
}

TEST_F(InkQueries, AnswerTheFirstFailureInsideABulk) {
  const auto bulk = repository_.Bulk(::Cloud::BulkMode::Continue, {Add("a", {}), Add("a", {})});
  EXPECT_EQ(Send(bulk).status(), 200);
  EXPECT_EQ(ResponseStatusWithChildren(*bulk), 409);
  const auto single = Add("b", {});
  Send(single);
  EXPECT_EQ(ResponseStatusWithChildren(*single), 200);
}
