#include <gmock/gmock.h>

#include "platform/cloud/requests.h"
#include "platform/files/files.h"

namespace {

using Cloud::CheckCredentialsResult;
using Cloud::Role;
using nlohmann::json;
using testing::AllOf;
using testing::ElementsAre;
using testing::Field;
using testing::UnorderedElementsAre;

std::vector<std::string> Names(const auto& accounts) {
  std::vector<std::string> names;
  for (const Cloud::UbaInfo& account : accounts) names.push_back(account.accountName);
  return names;
}

TEST(Identity, UsersSeeThemselvesAndTheirAccounts) {
  CloudRepository folder;
  const auto& reader = folder.northPeople[Role::ReadOnly];
  const auto users = folder.As(folder.traveller).GetVanuCloudUserAPI();
  const auto accounts = folder.As(folder.traveller).GetVanuCloudAccountAPI();
  EXPECT_EQ(users.CheckCredentials(), CheckCredentialsResult::Valid);
  EXPECT_EQ(users.GetUserInfo().name, "Traveller, Tove");
  EXPECT_EQ(users.GetUserInfo().email, "Tove@Traveller.example");
  EXPECT_THAT(users.GetPrincipals(), ElementsAre(folder.traveller.id, "Calibration Users"));
  EXPECT_THAT(users.GetGroupMembership(), ElementsAre("Calibration Users"));

  EXPECT_EQ(accounts.GetUbaInfoForVanuCloudAccount(folder.south.accountId), folder.south);
  EXPECT_EQ(accounts.GetUbaInfoForStandardColorData(), folder.standardColorData);
  EXPECT_THAT(Names(accounts.ListVanuCloudAccounts(Cloud::CloudAccountFilter::All)),
              ElementsAre("North", "South"));
  const auto organizations = Cloud::GetListOfOrganizations(folder.As(folder.traveller).GetIamAPI(), true);
  EXPECT_THAT(Names(organizations.first), ElementsAre("North", "South", "Standard Colour Data"));

  const auto readersAccounts = folder.As(reader).GetVanuCloudAccountAPI();
  EXPECT_TRUE(readersAccounts.GetUbaInfoForVanuCloudAccount(folder.south.accountId).IsIncomplete());
  EXPECT_TRUE(readersAccounts.ListVanuCloudAccounts(Cloud::CloudAccountFilter::CanPublish).empty());

  const CloudRepository::Person stranger{{}, "unknown"};
  EXPECT_EQ(folder.As(stranger).GetVanuCloudUserAPI().CheckCredentials(), CheckCredentialsResult::Refused);
  EXPECT_EQ(folder.As(stranger).GetVanuCloudUserAPI().GetUserInfo().id, "");
}

TEST(Identity, MembersAreFoundByNameAndInPages) {
  CloudRepository folder;
  const auto press =
      *folder.Administration().AddPrincipal(Cloud::UserType::Equipment, "", "Press 5", "", "PRINTER");
  ASSERT_TRUE(folder.Administration().SetMembership(folder.north.accountId, press, Role::Users));
  const auto users = folder.As(folder.northPeople[Role::ReadOnly]).GetVanuCloudUserAPI();

  int total = 0;
  const auto find = [&](std::optional<Cloud::UserType> type, const std::string& text,
                        Cloud::PagingSettings paging) {
    std::vector<std::string> names;
    for (const auto& user : users.GetListOfUsersForUBA(folder.north, paging, &total, type, text).second)
      names.push_back(user.name);
    return names;
  };
  EXPECT_THAT(find({}, "", {}), ElementsAre("Calibration ReadOnly", "Calibration SuperUsers",
                                            "Calibration Users", "North, Olga", "North, Rita", "North, Sven",
                                            "North, Ugo", "Owner", "Press 5, ", "Traveller, Tove"));
  EXPECT_THAT(find(Cloud::UserType::User, "NORTH.EX", {1, 2}), ElementsAre("North, Rita", "North, Sven"));
  EXPECT_EQ(total, 4);
  EXPECT_THAT(find({}, "", {20, 5}), ElementsAre());
  EXPECT_EQ(users.GetListOfUsersForUBA(folder.south, {}, nullptr, {}, "").first,
            Cloud::ListOfUsersForUBAResult::RequestFailed);

  // Who has left still has a name where his identifier stands.
  const auto owner = folder.As(folder.northPeople[Role::Owner]).GetRepoAPI(folder.north.repositoryId);
  ASSERT_EQ(Send(owner.JsonPatchNode(Cloud::CalibrationRoot(), {"Calibration Users", {press}})).status(),
            200);
  ASSERT_TRUE(folder.Administration().SetMembership(folder.north.accountId, press, Role::None));
  const auto iam = folder.As(folder.northPeople[Role::ReadOnly]).GetIamAPI();
  const auto known = iam.GetUserInfoForIds(folder.north.accountId, {"none", press, "Owner"}).result();
  const auto is = [](const std::string& id, const char* name, Cloud::UserType type,
                     Cloud::EquipmentType equipment) {
    return AllOf(Field(&Cloud::UserInfo::id, id), Field(&Cloud::UserInfo::name, name),
                 Field(&Cloud::UserInfo::type, type), Field(&Cloud::UserInfo::equipmentType, equipment));
  };
  using enum Cloud::EquipmentType;
  EXPECT_THAT(known, UnorderedElementsAre(is(press, "Press 5, ", Cloud::UserType::Equipment, Printer),
                                          is("Owner", "Owner", Cloud::UserType::Group, None)));
}

TEST(Identity, NamesInAnotherEncodingBecomeUtf8) {
  CloudRepository folder;
  const auto id = *folder.Administration().AddPrincipal(Cloud::UserType::User, "J\xF6rg", "M\xFCller", "");
  ASSERT_TRUE(folder.Administration().SetMembership(folder.north.accountId, id, Role::Users));
  const auto iam = folder.As(folder.traveller).GetIamAPI();
  const auto users = iam.GetUserInfoForIds(folder.north.accountId, {id}).result();
  EXPECT_EQ(users.at(0).name, "M\xC3\xBCller, J\xC3\xB6rg");
}

TEST(Connection, OnlyFoldersWithARepositoryAnswer) {
  const TemporaryFolder folder;
  const std::string path = Ostrel::ToUTF8String(folder.Path());
  for (const std::string& domain : {std::string(), std::string("cloud.example"), path + "/none", path}) {
    const Cloud::Connection connection(domain, {{"VanuCloud-Token", "secret"}});
    const auto repository = connection.GetRepoAPI("any");
    const auto read = repository.GetNode(Cloud::CalibrationRoot());
    EXPECT_EQ(Send(repository.Bulk(Cloud::BulkMode::Continue, {read})).status(), 503) << domain;
    EXPECT_EQ(read->GetResponse().status(), 503) << domain;
    EXPECT_EQ(connection.GetSearchAPI().QueryAndSelect({}, {}, {}).status(), 503) << domain;
    EXPECT_EQ(connection.GetVanuCloudUserAPI().CheckCredentials(), CheckCredentialsResult::Unreachable)
        << domain;
    EXPECT_EQ(connection.GetIamAPI().GetUserInfoForIds({}, {}).status(), 503) << domain;
    EXPECT_EQ(Cloud::DownloadContent(domain + "?id").first, 503) << domain;
    EXPECT_EQ(Cloud::UploadContent("bytes", {{"address", domain}}).status, 503) << domain;
  }
  for (const json& information : {json(), json("text"), json({{"address", 1}})})
    EXPECT_EQ(Cloud::UploadContent("bytes", information).status, 503) << information;
  EXPECT_TRUE(std::filesystem::is_empty(path)) << "asking makes nothing";
}

TEST(Connection, ItsTextHoldsNoSecrets) {
  const struct {
    const char *domain, *text;
  } cases[] = {{"/srv/colours?", "/srv/colours?"},
               {"cloud.example", "cloud.example"},
               {"user:secret@cloud.example:443/colours?token=secret#secret", "cloud.example:443/colours"},
               {"https://user:secret@cloud.example/?token=secret", "https://cloud.example/"},
               {"not a domain: secret", ""}};
  for (const auto& [domain, text] : cases) EXPECT_EQ(Cloud::Connection(domain, {}).GetString(), text);
}

TEST(Administration, LeavesOtherDatabasesAlone) {
  const TemporaryFolder folder;
  const std::string path = Ostrel::ToUTF8String(folder.Path()) + "/repository.sqlite";
  ASSERT_TRUE(SaveFile(
      path, "notes of somebody else, longer than the header of a database: " + std::string(100, '.')));
  const auto before = ReadFile(path);
  EXPECT_FALSE(Cloud::Local::Administration::Open(Ostrel::ToUTF8String(folder.Path())));
  EXPECT_EQ(ReadFile(path), before);
}

}  // namespace
