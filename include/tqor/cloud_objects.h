#pragma once

#include <string>

// The colour objects of a repository of shared colours, as exported functions describe them.
namespace TQor::Cloud {

// Who made an object.
struct TCreatorInfo {
  std::string name;
  std::string email;

  bool Equals(const TCreatorInfo& other) const { return name == other.name && email == other.email; }
  bool operator<(const TCreatorInfo& other) const { return name < other.name; }
};

}  // namespace TQor::Cloud
