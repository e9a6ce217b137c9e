#pragma once

#include <compare>
#include <string>

// Accounts, users and roles of a repository of shared colour objects, as exported functions hand them out.
namespace Cloud {

// An account is one organisation with one repository. Identifiers are compared byte by byte, account first.
struct BasicUbaInfo {
  std::string accountId;     // searches and questions about users take it
  std::string repositoryId;  // changes and downloads of objects take it

  bool IsIncomplete() const { return accountId.empty() || repositoryId.empty(); }
  auto operator<=>(const BasicUbaInfo&) const = default;
};

struct UbaInfo : BasicUbaInfo {
  std::string companyCode;
  std::string accountName;  // readable

  auto operator<=>(const UbaInfo&) const = default;
};

enum class UserType : int { None = 0, User = 1, Group = 2, Equipment = 3 };
enum class EquipmentType : int { None = -1, Other = 0, Printer = 1 };
enum class Role : int { Owner = 0, SuperUsers = 1, ReadOnly = 2, Users = 3, None = 4 };

// Ordered by id alone, so a map holds each principal once.
struct UserInfo {
  std::string name;  // last name, ", ", first name; a group's own name
  std::string id;    // the principal identifier that roles hold; empty: nobody
  std::string email;
  UserType type = UserType::None;
  EquipmentType equipmentType = EquipmentType::None;

  bool operator<(const UserInfo& other) const { return id < other.id; }
};

// Missing: the library holds no credentials. The repository itself gives the others.
enum class CheckCredentialsResult : int { Missing = 0, Valid = 1, Refused = 2, Unreachable = 3 };
// NoLocalLibrary: there was no library to ask with. The repository itself gives the others.
enum class ListOfUsersForUBAResult : int { Success = 0, NoLocalLibrary = 1, RequestFailed = 2 };

struct PagingSettings {
  int first = 0;
  int count = 0;  // 0: all that follow
};

enum class CloudAccountFilter : int { All = 0, CanPublish = 1 };  // CanPublish: the user may add objects

}  // namespace Cloud
