#pragma once

#include <map>
#include <memory>
#include <string>

#include "platform/cloud/connection.h"
#include "platform/cloud/local/administration.h"
#include "platform/files/files.h"
#include "support/repository_server.h"

// A repository of shared colour objects, in a folder that goes with it: accounts North and South with one
// user in every role, a user who belongs to both, and standard colour data with the ink book "Standard Inks".
//
// The environment variable TQOR_TEST_REPOSITORY says how libraries reach it: "server", else as a folder.
class CloudRepository {
 public:
  struct Person {
    std::string id, token;
  };

  CloudRepository();

  std::string Domain() const { return server_ ? server_->Domain() : Folder(); }
  std::string Folder() const { return Ostrel::ToUTF8String(folder_.Path()); }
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
  Cloud::Local::Administration administration_;
  std::unique_ptr<RepositoryServer> server_;
};
