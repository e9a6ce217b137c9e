/*
 * Publishes objects while something goes wrong at a chosen or random moment, and then checks that
 * each is there whole or not at all. A script sees the exchanges of its process and can refuse
 * one, cancel, kill the process or let a colleague in between. Work that has to die or to compete
 * runs as a named task in a process of its own, which gets its access from Arguments and opens the
 * repository with Open. What is left is read back through AuthorOf, a search or the database
 * itself.
 */
#include <SQLiteCpp/SQLiteCpp.h>
#include <gmock/gmock.h>
#include <signal.h>

#include <algorithm>
#include <chrono>
#include <iostream>
#include <random>
#include <set>
#include <sstream>
#include <thread>

#include "platform/cloud/bad_network.h"
#include "platform/cloud/publisher.h"
#include "platform/cloud/tasks.h"
#include "platform/cloud/testing.h"

namespace {

using Cloud::CalibrationRoot;
using Cloud::Path;
using Cloud::Role;
using Cloud::Testing::Exchange;
using Cloud::Testing::Refusal;
using Cloud::Testing::ScriptGuard;

const Path kProfiles = CalibrationRoot() / "Profiles", kTemp = CalibrationRoot() / "Temp";

// The arguments that a process needs to work in the account North.
std::vector<std::string> Arguments(const CloudRepository& folder, Role role, const std::string& more) {
  // Open relies on this order: domain, token, repository. The tasks read the fourth entry
  // themselves, as a number or as the beginning of names.
  return {folder.Domain(), folder.northPeople.at(role).token, folder.north.repositoryId, more};
}

Cloud::RepoAPI Open(const std::vector<std::string>& arguments) {
  return {arguments.at(0), arguments.at(2), {{"VanuCloud-Token", arguments.at(1)}}};
}

// Both streams carry the author, so AuthorOf notices a missing preview and a mixture of two
// publications.
Publisher::Streams StreamsOf(const std::string& author) {
  return {{"content", author}, {"preview", author + " small"}};
}

// Who published the object; empty when there is none. Half an object is a failure.
std::string AuthorOf(const Cloud::RepoAPI& repository, const Path& path) {
  const auto node = Send(repository.GetNode(path));
  if (node.status() != 200) return {};
  const std::string author = ReadStream(repository, path, "content");
  EXPECT_EQ(ReadStream(repository, path, "preview"), author + " small");
  return author;
}

class Publishing : public testing::Test {
 protected:
  Cloud::RepoAPI As(Role role) { return Open(Arguments(folder_, role, {})); }

  CloudRepository folder_;
  // Declared after folder_, because As reads folder_ while this is initialized.
  Cloud::RepoAPI repository_ = As(Role::Users);
};

TEST_F(Publishing, AFailureAtAnyMomentLeavesNothingAndARetrySucceeds) {
  enum class Fault { Refused, Cancelled };
  for (const Fault fault : {Fault::Refused, Fault::Cancelled}) {
    int seen = 0;
    // The fault hits the exchange with the number moment, counted from 0. If an undisturbed
    // publication took 40 exchanges, moment 40 would be the first without a fault; then seen is
    // 40, and the loop ends before 41.
    for (int moment = 0; seen >= moment; ++moment) {  // until the publication ends before the fault
      const std::string name = (fault == Fault::Refused ? "refused " : "cancelled ") + std::to_string(moment);
      SCOPED_TRACE(name);
      Publisher publisher(repository_);
      bool isCancelled = false;
      publisher.isCancelled = [&] { return isCancelled; };
      seen = 0;
      const auto publish = [&] {
        // Lives only as long as this one publication, so the retry and the reads of AuthorOf are
        // neither counted nor disturbed.
        const ScriptGuard script([&](const Exchange&) -> std::optional<Refusal> {
          if (seen++ != moment) return std::nullopt;
          if (fault == Fault::Refused) return Refusal{500, "Out of order"};
          // The exchange itself goes on; the publisher notices the flag when it next asks.
          isCancelled = true;
          return std::nullopt;
        });
        return publisher.Publish(kProfiles, name, StreamsOf("first"));
      };
      const int status = publish();
      EXPECT_EQ(AuthorOf(repository_, kProfiles / name), status == 200 ? "first" : "");
      // A fault need not end the publication. Then the name is taken, and there is nothing to
      // retry.
      if (status == 200) continue;
      // The publisher holds a reference to this flag and would otherwise end the retry after its
      // first answer.
      isCancelled = false;
      EXPECT_EQ(publisher.Publish(kProfiles, name, StreamsOf("second")), 200);
    }
    // Shows that the loop has met a good number of moments and did not stop early.
    EXPECT_GT(seen, 30);
  }
}

TEST_F(Publishing, AColleaguesObjectOfTheSameNameSurvives) {
  Publisher publisher(repository_), colleague(As(Role::SuperUsers));
  int seen = 0;
  for (int moment = 0; seen >= moment; ++moment) {
    const std::string name = "press " + std::to_string(moment);
    SCOPED_TRACE(name);
    int colleaguesStatus = 0;
    seen = 0;
    const ScriptGuard script([&](const Exchange& exchange) -> std::optional<Refusal> {
      // Children of a bulk are left out, so the colleague comes between whole requests. The count
      // is raised before the colleague starts; should those exchanges pass through here as well,
      // none of them matches moment again.
      if (!exchange.child && seen++ == moment)
        colleaguesStatus = colleague.Publish(kProfiles, name, StreamsOf("colleague"));
      return std::nullopt;
    });
    const int status = publisher.Publish(kProfiles, name, StreamsOf("user"));
    // The user was done before the moment came, so the colleague has published nothing and there
    // is no pair to compare.
    if (seen <= moment) break;
    // Whoever puts the object into the folder first wins, and the other must hear 409. Which of
    // them it is depends on the moment.
    EXPECT_THAT((std::vector{status, colleaguesStatus}), testing::UnorderedElementsAre(200, 409));
    EXPECT_EQ(AuthorOf(repository_, kProfiles / name), status == 200 ? "user" : "colleague");
  }
}

TEST_F(Publishing, OneConnectionServesSeveralThreads) {
  constexpr int kThreads = 6, kEach = 10;
  const auto connection = folder_.As(folder_.traveller);
  // This one object is shared by all the threads, and each publication copies it into a Publisher
  // of its own.
  const auto repository = connection.GetRepoAPI(folder_.north.repositoryId);
  const auto query = Cloud::Field(Cloud::PropertyType::Attribute, "nodeType") == "Color:Profile";
  std::vector<std::jthread> threads;
  for (int thread = 0; thread < kThreads; ++thread) {
    threads.emplace_back([&, thread] {
      for (int i = 0; i < kEach; ++i) {
        // The slash belongs to the name: "2/7" is one object in "Profiles" and not a folder with
        // something in it.
        const std::string name = std::to_string(thread) + "/" + std::to_string(i);
        EXPECT_EQ(Publisher(repository).Publish(kProfiles, name, StreamsOf(name)), 200);
        EXPECT_EQ(AuthorOf(repository, kProfiles / name), name);
        // This thread alone has published i + 1 objects by now, and the others can only add to
        // them.
        EXPECT_GT(connection.GetSearchAPI().QueryAndSelect({}, query, {}).result().total, i);
      }
    });
  }
  // Destroying the threads joins them, so the final count of 60 is taken when nobody publishes any
  // more.
  threads.clear();
  EXPECT_EQ(connection.GetSearchAPI().QueryAndSelect({}, query, {}).result().total, kThreads * kEach);
}

// Dies at the exchange with the given number.
const TaskName dieWhilePublishing("die while publishing", [](const std::vector<std::string>& arguments) {
  const int moment = std::stoi(arguments.at(3));
  int seen = 0;
  const ScriptGuard script([&](const Exchange&) -> std::optional<Refusal> {
    // SIGKILL cannot be caught, so no destructor or cleanup of the publisher runs.
    if (seen++ == moment) raise(SIGKILL);
    return std::nullopt;
  });
  // Reached only when the publication has fewer exchanges than moment asks for. The exit code 0
  // then ends the loop of the test.
  return Publisher(Open(arguments)).Publish(kProfiles, "press " + arguments.at(3), StreamsOf("victim")) == 200
             ? 0
             : 1;
});

TEST_F(Publishing, DeathAtAnyMomentLeavesAWholeObjectOrNone) {
  int exitCode = -1, whole = 0, none = 0;
  // Wait gives -1 for a killed process, so this goes on until a publication survives its moment.
  for (int moment = 0; exitCode == -1; ++moment) {
    exitCode =
        StartTask("die while publishing", Arguments(folder_, Role::Users, std::to_string(moment))).Wait();
    const Path path = kProfiles / ("press " + std::to_string(moment));
    (AuthorOf(repository_, path).empty() ? none : whole) += 1;
  }
  EXPECT_EQ(exitCode, 0);
  // Deaths must have fallen on both sides of the step that makes the object visible, or the test
  // would have shown little.
  EXPECT_GT(none, 20);
  EXPECT_GT(whole, 5);
}

// Publishes books of ten inks until it is killed, and writes the name of each that is done.
const TaskName publishBooks("publish books", [](const std::vector<std::string>& arguments) {
  Publisher publisher(Open(arguments));
  for (int book = 0;; ++book) {
    const std::string name = arguments.at(3) + " " + std::to_string(book);
    if (publisher.PublishBook(name, 10) != 200) return 1;
    // The name is written only after the 200, and endl flushes it, so that it has left the process
    // before a kill can come.
    std::cout << name << std::endl;
  }
});

TEST_F(Publishing, WhatWasAnsweredOutlivesTheProcessAndNoBookLacksAnInk) {
  std::mt19937 random(7);
  std::set<std::string> done;
  for (int round = 0; round < 200; ++round) {
    Process publisher = StartTask("publish books", Arguments(folder_, Role::Users, std::to_string(round)));
    // Makes sure that the process is at work, with one book done, before the random delay of less
    // than 8 ms begins.
    publisher.WaitForOutput();
    std::this_thread::sleep_for(std::chrono::microseconds(random() % 8'000));
    publisher.Kill();
    std::istringstream output(publisher.ReadOutput());
    // Tells the kill from a task that gave up by itself with exit code 1.
    ASSERT_EQ(publisher.Wait(), -1);
    for (std::string name; std::getline(output, name);) done.insert(name);

    // Opened for writing because a killed writer can leave a journal behind, and SQLite needs
    // write access to recover it.
    SQLite::Database database(folder_.Folder() + "/repository.sqlite", SQLite::OPEN_READWRITE);
    ASSERT_EQ(database.execAndGet("PRAGMA integrity_check").getString(), "ok");
    SQLite::Statement book(
        database,
        "SELECT book.name, (SELECT count(*) FROM node WHERE parent = book.id) FROM node AS book "
        "JOIN node AS folder ON folder.id = book.parent "
        "WHERE folder.name = 'InkBooks' AND book.account = ?");
    book.bind(1, folder_.north.accountId);
    std::set<std::string> found;
    while (book.executeStep()) {
      found.insert(book.getColumn(0).getString());
      ASSERT_EQ(book.getColumn(1).getInt(), 10) << book.getColumn(0).getString();
    }
    // Includes needs sorted ranges, which sets are. More may be found than was written, as a
    // process can die between the answer and its output; done grows over all rounds, so old books
    // are looked for again.
    ASSERT_TRUE(std::ranges::includes(found, done));
  }
}

TEST_F(Publishing, PutsEachObjectThereOnceThoughServersDieAndConnectionsBreak) {
  constexpr int kAccidents = 5;
  RepositoryServer server(folder_.Folder(), folder_.Folder());
  const BadNetwork network(server.Domain());
  const Cloud::RepoAPI remote(network.Domain(), folder_.north.repositoryId,
                              {{"VanuCloud-Token", folder_.northPeople.at(Role::Users).token}});
  while (Send(remote.GetNode(kProfiles)).status() == 503) {  // only a server that has answered is waited for
  }
  Publisher publisher(remote);
  std::mt19937 random(std::random_device{}());
  int objects = 0;
  for (int deaths = 0; deaths + network.CountCuts() < kAccidents; ++objects) {
    const std::string name = "press " + std::to_string(objects);
    // Joined at the end of each pass, so no two restarts overlap and none outlives the server.
    std::jthread killer;
    if (objects % 4 == 0) {
      const std::chrono::microseconds moment(random() % 50'000);
      // The delay is captured by value, since the variable is gone before the thread has slept.
      killer = std::jthread([&server, moment] {
        std::this_thread::sleep_for(moment);
        server.Restart();
      });
      ++deaths;
    }
    ASSERT_EQ(publisher.Publish(kProfiles, name, StreamsOf(name)), 200) << name;
    ASSERT_EQ(AuthorOf(repository_, kProfiles / name), name);
  }
  const auto search = folder_.As(folder_.traveller).GetSearchAPI();
  const auto isProfile = Cloud::Field(Cloud::PropertyType::Attribute, "nodeType") == "Color:Profile";
  // The query asks for the type and not for a folder, so it does not depend on where a surplus
  // object would lie.
  EXPECT_EQ(search.QueryAndSelect({}, isProfile, {}).result().total, objects);
}

constexpr int kObjects = 500;

// Publishes objects and renames, moves or deletes most, while the repository often asks to slow down.
const TaskName workALot("work a lot", [](const std::vector<std::string>& arguments) {
  int seen = 0;
  const ScriptGuard script([&](const Exchange& exchange) -> std::optional<Refusal> {
    // Children and exchanges marked as done are skipped before the count goes up. Of the others
    // the 5th, 10th, 15th and so on are refused, and the Publisher sends them again.
    if (exchange.child || exchange.done || ++seen % 5) return std::nullopt;
    return Refusal{420, "Slow down"};
  });
  const Cloud::RepoAPI repository = Open(arguments);
  Publisher publisher(repository);
  for (int i = 0; i < kObjects; ++i) {
    const std::string name = arguments.at(3) + std::to_string(i);
    int status = publisher.Publish(kProfiles, name, {{"content", name}});
    // By the remainder of i, an object stays (0), is renamed (1), goes to "Temp" (2) or is deleted
    // (3). The test works out its expectation from the same remainders.
    if (status == 200 && i % 4 == 1)
      status = publisher.Run(repository.RenameNode(kProfiles / name, name + " renamed"));
    if (status == 200 && i % 4 == 2) status = publisher.Run(repository.MoveNode(kProfiles / name, kTemp));
    if (status == 200 && i % 4 == 3) status = publisher.Run(repository.DeleteNode(kProfiles / name));
    if (status != 200) return 1;
  }
  return 0;
});

TEST_F(Publishing, SeveralProcessesWorkInOneRepository) {
  {
    Process first = StartTask("work a lot", Arguments(folder_, Role::Users, "a"));
    Process second = StartTask("work a lot", Arguments(folder_, Role::SuperUsers, "b"));
    EXPECT_EQ(first.Wait(), 0);
    EXPECT_EQ(second.Wait(), 0);
  }
  std::multiset<std::string> expected, found;
  for (const std::string client : {"a", "b"}) {
    for (int i = 0; i < kObjects; ++i) {
      const std::string name = client + std::to_string(i);
      // For client "a" this expects "Profiles/a0", "Profiles/a1 renamed" and "Temp/a2", and
      // nothing for a3. Both clients together leave 750 objects.
      if (i % 4 != 3)
        expected.insert((i % 4 == 2 ? "Temp/" : "Profiles/") + name + (i % 4 == 1 ? " renamed" : ""));
    }
  }
  SQLite::Database database(folder_.Folder() + "/repository.sqlite");
  SQLite::Statement node(
      database,
      "SELECT folder.name || '/' || node.name FROM node JOIN node AS folder ON folder.id = node.parent "
      "WHERE folder.parent IS NOT NULL AND node.account = ?");
  node.bind(1, folder_.north.accountId);
  while (node.executeStep()) found.insert(node.getColumn(0).getString());
  // Multisets, so an object that was there twice would show. The condition on folder.parent has
  // left out nodes directly below a root, such as "Profiles" itself.
  EXPECT_EQ(found, expected);
}

}  // namespace
