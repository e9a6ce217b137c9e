/*
 * Turns paths into text and back, and builds nodes whose property names are unique. ToString
 * escapes each segment before joining, and NameIn undoes this for the last one, so the two must
 * agree on the escapes.
 */
#include "platform/cloud/values.h"

#include <algorithm>
#include <array>
#include <boost/algorithm/string/replace.hpp>

namespace Cloud {
namespace {

std::string Escaped(const std::string& segment) {
  std::string escaped;
  for (const char c : segment) {
    if (c == '%')
      escaped += "%25";
    else if (c == '/')
      escaped += "%2F";
    else
      escaped += c;
  }
  return escaped;
}

}  // namespace

Path Path::operator/(const std::string& segment) const {
  Path path = *this;
  path.segments_.push_back(segment);
  return path;
}

Path Path::operator/(const Path& below) const {
  Path path = *this;
  path.segments_.insert(path.segments_.end(), below.segments_.begin(), below.segments_.end());
  return path;
}

std::string Path::ToString() const {
  std::string text;
  for (const std::string& segment : segments_) {
    // Compares addresses, since a later segment may equal the first.
    if (&segment != &segments_.front()) text += '/';
    text += Escaped(segment);
  }
  return text;
}

std::string Path::NameIn(std::string_view text) {
  // Without a slash rfind gives npos, and npos + 1 is 0: the whole text is the name.
  std::string name(text.substr(text.rfind('/') + 1));
  // %2F goes first: the name "%2F" is written %252F, and undoing %25 first would make it "/".
  boost::algorithm::replace_all(name, "%2F", "/");
  boost::algorithm::replace_all(name, "%25", "%");
  return name;
}

const Path& CalibrationRoot() {
  // Never destroyed, so other statics may still use it at exit.
  static const auto& root = *new Path{"UB:Resources", "Calibration", "Global"};
  return root;
}

const std::string& RoleName(Role role) {
  static const auto& names = *new std::array<std::string, 4>{"Owner", "Calibration SuperUsers",
                                                             "Calibration ReadOnly", "Calibration Users"};
  return names.at(static_cast<std::size_t>(role));
}

Node::Node(const std::vector<Property>& properties, std::string nodeType) : type_(std::move(nodeType)) {
  AddProperties(properties);
}

void Node::AddProperties(const std::vector<Property>& more) {
  for (const Property& property : more) {
    // A property of the same name is replaced where it stands, which keeps the order.
    const auto present = std::ranges::find(properties_, property.name, &Property::name);
    if (present == properties_.end())
      properties_.push_back(property);
    else
      *present = property;
  }
}

}  // namespace Cloud
