#pragma once

#include <nlohmann/json.hpp>
#include <vector>

#include "ink/trealink.h"
#include "platform/cloud/search_api.h"
#include "platform/cloud/values.h"

// A shared ink book is one node, and each of its inks a node below it, named by the ink in lower case. Their
// properties hold what the documents of the book hold here. Only source files include this.
class TInk;

namespace TQor::Cloud {

using Properties = std::vector<::Cloud::Property>;

// The description of a book.
Properties InkBookJsonToProperties(const nlohmann::json& book);
// The entry of an ink with that of its tints, null for none; and its solid, unless its colour is unknown.
struct SolidValues {
  std::vector<double> sRgb, labD50;
};
Properties InkJsonToProperties(const nlohmann::json& ink, const nlohmann::json& tints,
                               const SolidValues& solid);
SolidValues GetSolidValues(const TInk& ink);
// All that any ink can have. An ink in the place of another one loses those that it doesn't bring.
std::vector<std::string> ListInkProperties();
// Those that its entries are made of again.
std::vector<::Cloud::Field> GetInkFields();

// Back, from an object of properties as searches find them. What is missing or of another kind is empty.
nlohmann::json PropertiesToInkBookJson(const nlohmann::json& properties);
nlohmann::json PropertiesToInkJson(const nlohmann::json& properties);
nlohmann::json PropertiesToTintJson(const nlohmann::json& properties);  // null without tints
std::vector<TRealInk::Tint> PropertiesToTints(const nlohmann::json& properties);
// The entry of an ink as everybody has it who fetches the book.
nlohmann::json AsInRepository(const nlohmann::json& ink);

}  // namespace TQor::Cloud
