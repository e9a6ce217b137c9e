/*
 * Runs the store against a live PostgreSQL server under disturbance: connections that are cut,
 * texts the server cannot hold, and several servers at work at once. The tests take their stores
 * from NewPostgresqlStore and open them with OpenStore, and Create has to come before other work.
 * A refusal comes back as a value, so a result that tests false means success.
 */
#include "support/postgresql.h"

#include <gmock/gmock.h>

#include <thread>

#include "platform/cloud/local/administration.h"
#include "platform/cloud/local/local_backend.h"
#include "server/store.h"

namespace {

using Cloud::Local::Database;
using Cloud::Local::LocalBackend;
using Cloud::Local::Purpose;
using Cloud::Local::Rows;
using Cloud::Local::Storage;

// What a restart of the database does to all who use it.
void CutOffEverybodyElse(Storage& storage) {
  const auto refused = storage.Transact(Purpose::Read, [](Database& database) {
    // The query spares its own connection, which must live to deliver the answer. It ends the
    // other client connections of the whole database server, not just those of one store.
    Rows cut(database,
             "SELECT count(pg_terminate_backend(pid)) FROM pg_stat_activity "
             "WHERE pid <> pg_backend_pid() AND backend_type = 'client backend'");
    cut.Next();
  });
  ASSERT_FALSE(refused) << refused->message;
}

TEST(Postgresql, WorkThatIsCutOffIsDoneAgain) {
  const auto storage = Server::OpenStore(NewPostgresqlStore()),
             other = Server::OpenStore(NewPostgresqlStore());
  for (const auto& each : {storage, other}) ASSERT_FALSE(each->Create());
  std::int64_t attempts = 0, rows = 0;
  const auto refused = storage->Transact(Purpose::Write, [&](Database& database) {
    ++attempts;
    // The id is the number of the attempt, so a row left over from the first one would not clash
    // with the second but raise the count to 2.
    Change(database, "INSERT INTO principal VALUES (?, 1, '', '', '', '')", std::to_string(attempts));
    if (attempts == 1) CutOffEverybodyElse(*other);
    Rows row(database, "SELECT count(*) FROM principal");
    row.Next();
    rows = row.Number(0);
  });
  EXPECT_FALSE(refused) << refused->message;
  EXPECT_EQ(attempts, 2);
  EXPECT_EQ(rows, 1);
}

TEST(Postgresql, TextsThatItCannotHoldEqualNothing) {
  const auto storage = Server::OpenStore(NewPostgresqlStore());
  ASSERT_FALSE(storage->Create());
  // The length 3 is given because the constructor would otherwise stop at the zero byte and keep
  // only "a".
  for (const std::string& text : {std::string("\xC3"), std::string("a\0b", 3)}) {
    const auto refused = storage->Transact(Purpose::Read, [&](Database& database) {
      EXPECT_FALSE(Rows(database, "SELECT id FROM node WHERE id = ?", text).Next());
    });
    EXPECT_FALSE(refused) << refused->message;
  }
}

TEST(Postgresql, ServersThatBeginTogetherMakeOneRepository) {
  const std::string store = NewPostgresqlStore();
  EXPECT_EQ(Server::OpenStore(store)->Transact(Purpose::Read, [](Database&) {})->status, 503);
  // The threads are joined when this vector goes, which is before the store name that they refer
  // to, as it was declared earlier.
  std::vector<std::jthread> servers;
  for (int i = 0; i < 4; ++i)
    servers.emplace_back([&] {
      const auto refused = Server::OpenStore(store)->Create();
      EXPECT_FALSE(refused) << refused->message;
    });
}

TEST(Postgresql, WhatIsAskedForTwiceAtOnceIsDoneOnce) {
  const std::string store = NewPostgresqlStore();
  auto administration = *Cloud::Local::Administration::Open(Server::OpenStore(store));
  const auto account = *administration.AddAccount("North", "N-100");
  const std::string user = *administration.AddPrincipal(Cloud::UserType::User, "Ugo", "North", "");
  ASSERT_TRUE(administration.SetMembership(account.accountId, user, Cloud::Role::Users));
  const std::string token = *administration.IssueToken(user, std::chrono::hours(1));

  constexpr int kObjects = 20;
  const auto publish = [&](std::vector<std::string>& ids) {
    const auto server = std::make_shared<LocalBackend>("", Server::OpenStore(store), token);
    const Cloud::RepoAPI repository(server, account.repositoryId);
    for (int i = 0; i < kObjects; ++i) {
      const std::string name = std::to_string(i);
      const auto add =
          repository.AddNode(Cloud::CalibrationRoot() / "Profiles" / name, Cloud::Node("Color:Profile"));
      server->RunOnce(name, account.repositoryId, *add);
      const auto& answer = add->GetResponse();
      // A failure leaves its message in place of the id, so the lists differ when only one of the
      // two servers got its node.
      ids.push_back(answer.status() == 200 ? answer.result().at("id").get<std::string>() : answer.message());
    }
  };
  std::vector<std::string> first, second;
  {
    // The end of the block joins this thread, so the first list is complete before the two are
    // compared.
    const std::jthread other([&] { publish(first); });
    publish(second);
  }
  EXPECT_EQ(first, second);
}

}  // namespace
