#include "platform/cloud/local/search.h"

#include <algorithm>
#include <array>
#include <ctime>
#include <map>
#include <optional>

#include "platform/text/fold.h"
#include "platform/text/json_text.h"

namespace Cloud::Local {
namespace {

using nlohmann::json;

// What a search reads of every node, followed by kStoresRights.
enum Column {
  kId,
  kName,
  kType,
  kParent,
  kCreator,
  kFirst,
  kLast,
  kEmail,
  kState,
  kDate,
  kAccount,
  kRepo,
  kHasRights
};
constexpr const char* kColumns =
    "node.id, node.name, node.type, node.parent, node.creator, creator.first, creator.last, creator.email, "
    "node.state, node.modified, node.account, account.repository, ";
constexpr const char* kTables =
    " FROM node JOIN account ON account.id = node.account "
    "LEFT JOIN principal AS creator ON creator.id = node.creator ";

// 2024-03-01T12:00:00.250Z
std::string DateText(std::int64_t time) {
  const std::time_t seconds = time / 1000;
  std::tm utc;
  gmtime_r(&seconds, &utc);
  std::array<char, 32> text;
  std::strftime(text.data(), text.size(), "%FT%T.", &utc);
  return text.data() + std::to_string(1000 + time % 1000).substr(1) + 'Z';
}

// The node that the search looks at, with its properties as far as anybody asks for them.
class Candidate {
 public:
  Candidate(Database& database, const Rows& row) : database_(database), row_(row) {}

  // After the row has moved on.
  void Begin(bool temporary) {
    temporary_ = temporary;
    values_.clear();
  }

  // Null when the node lacks the field.
  const json* Value(const Field& field) {
    if (field.Type() != PropertyType::Nested) return Top(field.Name());
    const std::string& path = field.Name();
    std::size_t end = path.find('.');
    const json* value = Top(path.substr(0, end));
    while (value && end != std::string::npos) {
      const std::size_t begin = end + 1;
      end = path.find('.', begin);
      const auto member = value->is_object() ? value->find(path.substr(begin, end - begin)) : value->end();
      value = member == value->end() ? nullptr : &*member;
    }
    return value;
  }

  // The fields that come from the repository; nothing when the node lacks one.
  template <Column column>
  std::optional<json> Text() {
    return row_.IsNull(column) ? std::nullopt : std::optional<json>(row_.Text(column));
  }
  std::optional<json> State() { return row_.Number(kState); }
  std::optional<json> ModificationDate() { return DateText(row_.Number(kDate)); }
  std::optional<json> IsTemporary() { return temporary_; }
  std::optional<json> ContentVersion() {
    Rows stream(database_,
                "SELECT version FROM content WHERE node = ? AND stream = 'content' AND version IS NOT NULL",
                row_.Text(kId));
    return stream.Next() ? stream.Number(0) : 0;
  }
  std::optional<json> CustomContent() {
    Rows stream(database_,
                "SELECT stream FROM content WHERE node = ? AND stream <> 'content' AND version IS NOT NULL "
                "ORDER BY stream",
                row_.Text(kId));
    json names = json::array();
    while (stream.Next()) names.push_back(stream.Text(0));
    return names;
  }

 private:
  const json* Top(const std::string& name);

  std::optional<json> Property(const std::string& name) {
    Rows property(database_, "SELECT value FROM property WHERE node = ? AND name = ?", row_.Text(kId), name);
    return property.Next() ? JsonFromText(property.Text(0)) : std::nullopt;
  }

  Database& database_;
  const Rows& row_;
  bool temporary_ = false;
  std::map<std::string, std::optional<json>> values_;
};

struct RepositoryField {
  std::string_view name;
  std::optional<json> (Candidate::*read)();
};

constexpr std::array<RepositoryField, 15> kRepositoryFields{
    {{"nodeId", &Candidate::Text<kId>},
     {"name", &Candidate::Text<kName>},
     {"nodeType", &Candidate::Text<kType>},
     {"parentNodeId", &Candidate::Text<kParent>},
     {"createdBy", &Candidate::Text<kCreator>},
     {"createdByFirstName", &Candidate::Text<kFirst>},
     {"createdByLastName", &Candidate::Text<kLast>},
     {"createdByEmail", &Candidate::Text<kEmail>},
     {"repo-accountNumber", &Candidate::Text<kAccount>},
     {"repo-repositoryID", &Candidate::Text<kRepo>},
     {"state", &Candidate::State},
     {"modificationDate", &Candidate::ModificationDate},
     {"isTempCalibrationObject", &Candidate::IsTemporary},
     {"contentVersion", &Candidate::ContentVersion},
     {"customContent", &Candidate::CustomContent}}};

const json* Candidate::Top(const std::string& name) {
  auto known = values_.find(name);
  if (known == values_.end()) {
    const auto own = std::ranges::find(kRepositoryFields, name, &RepositoryField::name);
    known =
        values_.emplace(name, own == kRepositoryFields.end() ? Property(name) : (this->*own->read)()).first;
  }
  return known->second ? &*known->second : nullptr;
}

bool IsEqual(const Query::Term& term, const json* value) {
  if (!value) return false;
  if (term.field.Type() == PropertyType::Nested && value->is_string() && term.value.is_string())
    return EqualsCi(value->get_ref<const std::string&>(), term.value.get_ref<const std::string&>());
  return *value == term.value;
}

bool Matches(const Query::Term& term, Candidate& node) {
  const auto matches = [&](const std::shared_ptr<const Query::Term>& part) { return Matches(*part, node); };
  switch (term.kind) {
    case Query::Term::Kind::Equal:
      return IsEqual(term, node.Value(term.field));
    case Query::Term::Kind::Unequal:
      return !IsEqual(term, node.Value(term.field));
    case Query::Term::Kind::All:
      return std::ranges::all_of(term.parts, matches);
    case Query::Term::Kind::Any:
      return std::ranges::any_of(term.parts, matches);
  }
  return false;
}

// Conditions that every match fulfils and that the database can test by itself.
class Narrowing {
 public:
  explicit Narrowing(const Query::Term* top) {
    if (!top) return;
    if (top->kind == Query::Term::Kind::All)
      for (const auto& part : top->parts) Consider(*part);
    else
      Consider(*top);
  }

  std::string sql;
  std::vector<std::string> arguments;

 private:
  void Consider(const Query::Term& term) {
    constexpr std::array<std::pair<std::string_view, const char*>, 4> columns{
        {{"nodeType", "type"}, {"name", "name"}, {"nodeId", "id"}, {"parentNodeId", "parent"}}};
    if (term.kind != Query::Term::Kind::Equal || term.field.Type() == PropertyType::Nested ||
        !term.value.is_string())
      return;
    for (const auto& [field, column] : columns) {
      if (term.field.Name() != field) continue;
      sql += std::string(" AND node.") + column + " = ?";
      arguments.push_back(term.value);
    }
  }
};

json Select(Candidate& node, const std::vector<Field>& fields) {
  json hit = json::object();
  for (const Field& field : fields) {
    const json* value = node.Value(field);
    if (!value) continue;
    json* place = &hit;
    std::string_view rest = field.Name();
    if (field.Type() == PropertyType::Nested)
      for (std::size_t end; (end = rest.find('.')) != std::string_view::npos; rest.remove_prefix(end + 1))
        place = &(*place)[std::string(rest.substr(0, end))];
    (*place)[std::string(rest)] = *value;
  }
  return hit;
}

}  // namespace

bool IsRepositoryField(std::string_view name) {
  return std::ranges::find(kRepositoryFields, name, &RepositoryField::name) != kRepositoryFields.end();
}

Hits Search(Database& database, const std::vector<View>& views, const Query& query,
            const std::vector<Field>& fields, int limit, const std::string& after) {
  std::map<std::string, Standings> standings;
  for (const View& view : views) standings.try_emplace(view.account.accountId, database, view);

  Hits found;
  const Narrowing narrowing(query.Top());
  std::string accounts;
  for (const View& view : views) accounts += &view == &views.front() ? "?" : ", ?";
  Rows row(database, std::string("SELECT ") + kColumns + kStoresRights + kTables + "WHERE node.account IN (" +
                         accounts + ")" + narrowing.sql + " ORDER BY node.id");
  for (const View& view : views) row.Bind(view.account.accountId);
  for (const std::string& argument : narrowing.arguments) row.Bind(argument);
  Candidate node(database, row);
  while (row.Next()) {
    const Place place{row.Text(kId), row.Text(kParent), row.Text(kName), row.Text(kCreator),
                      row.Number(kHasRights) != 0};
    const Standing standing = standings.at(row.Text(kAccount)).At(place);
    if (!(standing.rights & kRead)) continue;
    node.Begin(standing.folder == kTemporary && !standing.maker.empty());
    if (query.Top() && !Matches(*query.Top(), node)) continue;
    ++found.total;
    if (place.id > after && static_cast<int>(found.hits.size()) < limit)
      found.hits.push_back(Select(node, fields));
  }
  return found;
}

}  // namespace Cloud::Local
