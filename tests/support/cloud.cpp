/*
 * Fills a temporary repository with accounts, people and a small ink book, and hands out the
 * address at which it is reached. Accounts and people are written straight to the storage through
 * the administration, while the ink book goes through a connection as a client would send it. The
 * storage and the servers work on the same store, so what one writes the others can read. A step
 * that fails throws, so no test starts with a half-filled repository.
 */
#include "support/cloud.h"

#include <stdexcept>

#include "platform/files/paths.h"
#include "server/store.h"
#include "support/postgresql.h"

namespace {

using Cloud::Node;
using Cloud::Role;

// In memory where there is such a place: a test makes many repositories.
fs::path ParentFolder() { return IsDirectory("/dev/shm") ? "/dev/shm" : fs::path(); }

std::string Kind() { return lognam("TQOR_TEST_REPOSITORY"); }

// Unwraps a result that is needed to go on; an empty one becomes an exception.
template <class T>
T Made(std::optional<T> value) {
  if (!value) throw std::runtime_error("The repository cannot be filled");
  return *std::move(value);
}

// The column is the ink's place in the book, whose dimensions {1, 1, 3} leave room for columns 0
// to 2. The same Lab values serve as solidValues and solidLabD50.
Node Ink(const std::string& name, const std::vector<double>& lab, const std::vector<double>& sRgb,
         int column) {
  return Node({{"ownedBy", "Vanu"},
               {"contentCreationInfo.lastModifiedDate", "2024-03-01T12:00:00.000Z"},
               {"caseSensitiveName", name},
               {"descriptiveName", name},
               {"measurementCondition", "M1"},
               {"entranceProfile", "lab"},
               {"profileName", ""},
               {"edited", false},
               {"inkDefinition", "solid"},
               {"opacity", 0.0},
               {"position", {0, 0, column}},
               {"solidValues", lab},
               {"solidSRgb", sRgb},
               {"solidLabD50", lab}},
              "Color:Ink");
}

}  // namespace

// The members are built in the order of the class: the folder first, then the store that may lie
// in it, the storage and the administration. They go in reverse, so the servers are gone before
// the folder is removed.
CloudRepository::CloudRepository()
    : folder_(ParentFolder()),
      store_(Kind() == "postgresql" ? NewPostgresqlStore() : Folder()),
      storage_(Server::OpenStore(store_)),
      administration_(Made(Cloud::Local::Administration::Open(storage_))) {
  const int servers = Kind() == "postgresql" ? 2 : Kind() == "server" ? 1 : 0;
  // Both servers of the PostgreSQL kind get the same store. With no server, libraries use the
  // folder directly.
  for (int i = 0; i < servers; ++i) servers_.push_back(std::make_unique<RepositoryServer>(store_, Folder()));
  north = Made(administration_.AddAccount("North", "N-100"));
  south = Made(administration_.AddAccount("South", "S-200"));
  standardColorData = Made(administration_.AddAccount("Standard Colour Data", "STD", true));
  northPeople = AddPeople(north);
  southPeople = AddPeople(south);
  traveller = AddPerson("Tove", "Traveller");
  for (const auto& account : {north, south})
    administration_.SetMembership(account.accountId, traveller.id, Role::Users);
  // Comes last because it connects through Domain, which needs the servers, and writes to the
  // standard account made above.
  AddStandardInks();
}

std::string CloudRepository::Domain() const {
  // Two servers are handed out as 0, 1, 0, 1, so two calls in a row can name different ones. The
  // counter is atomic because this const method may be called from several threads.
  return servers_.empty() ? Folder() : servers_[asked_++ % servers_.size()]->Domain();
}

void CloudRepository::Transact(const std::function<void(Cloud::Local::Database&)>& work) {
  // Goes to the storage itself, past the servers and the rights of any person. A refusal comes
  // back as a value and is thrown here.
  if (const auto refused = storage_->Transact(Cloud::Local::Purpose::Write, work))
    throw std::runtime_error(refused->message);
}

CloudRepository::Person CloudRepository::AddPerson(const std::string& firstName,
                                                   const std::string& lastName) {
  const std::string email = firstName + "@" + lastName + ".example";
  const std::string id =
      Made(administration_.AddPrincipal(Cloud::UserType::User, firstName, lastName, email));
  // The token is good for one hour. Membership is left to the caller, so a new person starts
  // without any.
  return {id, Made(administration_.IssueToken(id, std::chrono::hours(1)))};
}

std::map<Role, CloudRepository::Person> CloudRepository::AddPeople(const Cloud::UbaInfo& account) {
  const std::map<Role, const char*> firstNames{
      {Role::Owner, "Olga"}, {Role::SuperUsers, "Sven"}, {Role::ReadOnly, "Rita"}, {Role::Users, "Ugo"}};
  std::map<Role, Person> people;
  for (const auto& [role, firstName] : firstNames) {
    // The account name serves as last name, which keeps the emails of North and South apart though
    // both use the same four first names.
    people[role] = AddPerson(firstName, account.accountName);
    administration_.SetMembership(account.accountId, people[role].id, role);
  }
  return people;
}

void CloudRepository::AddStandardInks() {
  // Joins the standard account as its owner in order to write there, and is not kept for the
  // tests.
  const Person editor = AddPerson("Edda", "Editor");
  administration_.SetMembership(standardColorData.accountId, editor.id, Role::Owner);
  const auto repository = As(editor).GetRepoAPI(standardColorData.repositoryId);
  const auto book = Cloud::CalibrationRoot() / "InkBooks" / "standard inks";
  // The book and its three inks travel in one bulk with AllOrNothing, the book first, since the
  // inks are placed beneath it.
  const auto add = repository.Bulk(
      Cloud::BulkMode::AllOrNothing,
      {repository.AddNode(book, Node({{"caseSensitiveName", "Standard Inks"},
                                      {"descriptiveName", "Standard Inks"},
                                      {"measurementCondition", "M1"},
                                      {"versionNumber", 1},
                                      {"applicationWriteProtected", true},
                                      {"abbreviations", false},
                                      {"dimensions", {1, 1, 3}},
                                      {"contentCreationInfo.lastModifiedDate", "2024-03-01T12:00:00.000Z"},
                                      {"ownedBy", "Vanu"}},
                                     "Color:InkBook")),
       repository.AddNodes(book, {{"cyan", Ink("Cyan", {55, -37, -50}, {0, 158, 224}, 0)},
                                  {"magenta", Ink("Magenta", {48, 75, -4}, {226, 0, 122}, 1)},
                                  {"yellow", Ink("Yellow", {89, -4, 93}, {255, 236, 0}, 2)}})});
  if ((*add)().status() != 200) throw std::runtime_error(add->GetResponse().message());
}
