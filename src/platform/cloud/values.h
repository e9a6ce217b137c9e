#pragma once

#include <initializer_list>
#include <nlohmann/json.hpp>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tqor/cloud_account.h"

namespace Cloud {

// The way to a node. Segments stay apart: a name may hold "/" or be "..".
class Path {
 public:
  Path() = default;
  Path(std::initializer_list<std::string> segments) : segments_(segments) {}
  explicit Path(std::vector<std::string> segments) : segments_(std::move(segments)) {}

  Path operator/(const std::string& segment) const;
  Path operator/(const Path& below) const;
  const std::vector<std::string>& Segments() const { return segments_; }
  // Segments joined by "/"; inside one, "%" is written %25 and "/" %2F.
  std::string ToString() const;
  // The last segment of such a text: the name of the node.
  static std::string NameIn(std::string_view text);

 private:
  std::vector<std::string> segments_;
};

// UB:Resources / Calibration / Global: every colour object lies in a folder directly below it.
const Path& CalibrationRoot();
// The text of a role, which also names the group of users that holds it; std::out_of_range for Role::None.
const std::string& RoleName(Role role);

// The values are those other clients send. Only Nested changes what happens here.
enum class PropertyType : int {
  Plain = 0,
  Text = 1,
  Integer = 3,
  Boolean = 5,
  Nested = 6,  // in a search: the name is a path into an object
  Json = 7,
  Attribute = 8,
  Members = 9  // the members of a role
};

struct Property {
  std::string name;  // one flat name, dots included
  nlohmann::json value;
  PropertyType type = PropertyType::Plain;
};

// What a node is made from.
class Node {
 public:
  Node() = default;
  Node(const std::vector<Property>& properties, std::string nodeType);
  explicit Node(std::string nodeType) : type_(std::move(nodeType)) {}

  void AddProperties(const std::vector<Property>& more);  // of two with one name, the later counts
  bool IsEmpty() const { return properties_.empty(); }
  const std::vector<Property>& Properties() const { return properties_; }
  const std::string& Type() const { return type_; }

 private:
  std::vector<Property> properties_;
  std::string type_;
};

}  // namespace Cloud
