#include "platform/cloud/local/search.h"

#include <algorithm>
#include <array>
#include <bit>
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
  kAccount,
  kRepo,
  kState,
  kDate,
  kHasRights
};
constexpr std::size_t kTexts = kState;  // the columns before it
constexpr const char* kColumns =
    "node.id, node.name, node.type, node.parent, node.creator, creator.first, creator.last, creator.email, "
    "node.account, account.repository, node.state, node.modified, ";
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

// Nodes that a search looks at together. What one of them is asked for, the database is asked for all at
// once.
class Batch {
 public:
  explicit Batch(Database& database) : database_(database) {}

  // The next nodes that the user may read. False when there are no more behind them.
  bool Read(Rows& row, std::map<std::string, Standings>& standings) {
    constexpr std::size_t kMost = 256;
    nodes_.clear();
    values_.clear();
    while (nodes_.size() < kMost) {
      if (!row.Next()) return false;
      const Place place{row.Text(kId), row.Text(kParent), row.Text(kName), row.Text(kCreator),
                        row.Number(kHasRights) != 0};
      const Standing standing = standings.at(row.Text(kAccount)).At(place);
      if (!(standing.rights & kRead)) continue;
      Node& node = nodes_.emplace_back();
      for (std::size_t i = 0; i < kTexts; ++i)
        if (!row.IsNull(static_cast<int>(i))) node.texts[i] = row.Text(static_cast<int>(i));
      node.state = row.Number(kState);
      node.date = row.Number(kDate);
      node.temporary = standing.folder == kTemporary && !standing.maker.empty();
    }
    return true;
  }

  std::size_t Size() const { return nodes_.size(); }
  const std::string& Id(std::size_t node) const { return *nodes_[node].texts[kId]; }

  // Null when the node lacks the field.
  const json* Value(std::size_t node, const Field& field) {
    if (field.Type() != PropertyType::Nested) return Top(node, field.Name());
    const std::string& path = field.Name();
    std::size_t end = path.find('.');
    const json* value = Top(node, path.substr(0, end));
    while (value && end != std::string::npos) {
      const std::size_t begin = end + 1;
      end = path.find('.', begin);
      const auto member = value->is_object() ? value->find(path.substr(begin, end - begin)) : value->end();
      value = member == value->end() ? nullptr : &*member;
    }
    return value;
  }

  using Values = std::vector<std::optional<json>>;  // of all nodes; nothing for those that lack the field

  // The fields that come from the repository.
  template <Column column>
  Values Texts() {
    return Each([](const Node& node) { return std::optional<json>(node.texts[column]); });
  }
  Values States() {
    return Each([](const Node& node) { return node.state; });
  }
  Values ModificationDates() {
    return Each([](const Node& node) { return DateText(node.date); });
  }
  Values AreTemporary() {
    return Each([](const Node& node) { return node.temporary; });
  }
  Values ContentVersions() {
    Values versions(nodes_.size(), 0);
    ForEachRow("SELECT node, version FROM content WHERE stream = ? AND version IS NOT NULL AND node",
               "content", "", [&](const Rows& row, std::size_t node) { versions[node] = row.Number(1); });
    return versions;
  }
  Values CustomContents() {
    Values names(nodes_.size(), json::array());
    ForEachRow("SELECT node, stream FROM content WHERE stream <> ? AND version IS NOT NULL AND node",
               "content", " ORDER BY stream",
               [&](const Rows& row, std::size_t node) { names[node]->push_back(row.Text(1)); });
    return names;
  }

 private:
  struct Node {
    std::array<std::optional<std::string>, kTexts> texts;
    std::int64_t state, date;
    bool temporary;
  };

  const json* Top(std::size_t node, const std::string& name) {
    auto known = values_.find(name);
    if (known == values_.end()) known = values_.emplace(name, Load(name)).first;
    const auto& value = known->second[node];
    return value ? &*value : nullptr;
  }
  Values Load(const std::string& name);

  Values Properties(const std::string& name) {
    Values values(nodes_.size());
    ForEachRow("SELECT node, value FROM property WHERE name = ? AND node", name, "",
               [&](const Rows& row, std::size_t node) { values[node] = JsonFromText(row.Text(1)); });
    return values;
  }

  template <class Read>
  Values Each(Read&& read) {
    Values values;
    for (const Node& node : nodes_) values.emplace_back(read(node));
    return values;
  }

  // A query with one argument, which ends before the list of all nodes.
  template <class Work>
  void ForEachRow(const std::string& query, const std::string& argument, const std::string& order,
                  Work&& work) {
    const std::size_t places =
        std::bit_ceil(nodes_.size());  // few different statements; the last node fills them
    std::string list = "?";
    for (std::size_t i = 1; i < places; ++i) list += ", ?";
    Rows row(database_, query + " IN (" + list + ")" + order, argument);
    for (std::size_t i = 0; i < places; ++i) row.Bind(Id(std::min(i, nodes_.size() - 1)));
    while (row.Next()) {
      const auto node = std::ranges::lower_bound(nodes_, row.Text(0), {},
                                                 [](const Node& node) { return *node.texts[kId]; });
      work(row, node - nodes_.begin());
    }
  }

  Database& database_;
  std::vector<Node> nodes_;  // by identifier
  std::map<std::string, Values> values_;
};

struct RepositoryField {
  std::string_view name;
  Batch::Values (Batch::*read)();
};

constexpr std::array<RepositoryField, 15> kRepositoryFields{
    {{"nodeId", &Batch::Texts<kId>},
     {"name", &Batch::Texts<kName>},
     {"nodeType", &Batch::Texts<kType>},
     {"parentNodeId", &Batch::Texts<kParent>},
     {"createdBy", &Batch::Texts<kCreator>},
     {"createdByFirstName", &Batch::Texts<kFirst>},
     {"createdByLastName", &Batch::Texts<kLast>},
     {"createdByEmail", &Batch::Texts<kEmail>},
     {"repo-accountNumber", &Batch::Texts<kAccount>},
     {"repo-repositoryID", &Batch::Texts<kRepo>},
     {"state", &Batch::States},
     {"modificationDate", &Batch::ModificationDates},
     {"isTempCalibrationObject", &Batch::AreTemporary},
     {"contentVersion", &Batch::ContentVersions},
     {"customContent", &Batch::CustomContents}}};

Batch::Values Batch::Load(const std::string& name) {
  const auto own = std::ranges::find(kRepositoryFields, name, &RepositoryField::name);
  return own == kRepositoryFields.end() ? Properties(name) : (this->*own->read)();
}

// One of them.
struct Candidate {
  const json* Value(const Field& field) { return batch.Value(index, field); }

  Batch& batch;
  std::size_t index;
};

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
  Batch batch(database);
  for (bool hasMore = true; hasMore;) {
    hasMore = batch.Read(row, standings);
    for (std::size_t i = 0; i < batch.Size(); ++i) {
      Candidate node{batch, i};
      if (query.Top() && !Matches(*query.Top(), node)) continue;
      ++found.total;
      if (batch.Id(i) > after && static_cast<int>(found.hits.size()) < limit)
        found.hits.push_back(Select(node, fields));
    }
  }
  return found;
}

}  // namespace Cloud::Local
