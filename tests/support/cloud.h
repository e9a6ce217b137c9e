#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "platform/cloud/connection.h"
#include "platform/cloud/local/administration.h"
#include "platform/cloud/local/storage.h"
#include "platform/files/files.h"
#include "support/repository_server.h"

// A repository of shared colour objects, in a folder that goes with it: accounts North and South with one
// user in every role, a user who belongs to both, and standard colour data with the ink book "Standard Inks".
//
// The environment variable TQOR_TEST_REPOSITORY says how libraries reach it: "server"; "postgresql" for two
// servers in turn over one database, which with_postgresql starts; else as a folder.
class CloudRepository {
 public:
  struct Person {
    std::string id, token;
  };

  CloudRepository();

  std::string Domain() const;
  std::string Folder() const { return Ostrel::ToUTF8String(folder_.Path()); }
  std::string Store() const { return store_; }  // for a server of one's own
  // For a look behind what libraries can see.
  void Transact(const std::function<void(Cloud::Local::Database&)>& work);
  Cloud::Connection As(const Person& person) const { return {Domain(), {{"VanuCloud-Token", person.token}}}; }
  Cloud::Local::Administration& Administration() { return administration_; }
  // Somebody new, who belongs to no account yet.
  Person AddPerson(const std::string& firstName, const std::string& lastName);

  Cloud::UbaInfo north, south, standardColorData;
  std::map<Cloud::Role, Person> northPeople, southPeople;
  Person traveller;  // in both accounts, as one of the users

 private:
  std::map<Cloud::Role, Person> AddPeople(const Cloud::UbaInfo& account);
  void AddStandardInks();

  TemporaryFolder folder_;
  std::string store_;
  std::shared_ptr<Cloud::Local::Storage> storage_;
  Cloud::Local::Administration administration_;
  std::vector<std::unique_ptr<RepositoryServer>> servers_;
  mutable std::atomic<std::size_t> asked_ = 0;
};
