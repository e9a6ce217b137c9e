/*
 * Searches the nodes of several accounts and returns the requested fields, a page at a time.
 * Search splits the query with Condition into what the statement tests and what is tested here.
 * Reader runs that statement in ascending order of identifier and drops what the user may not
 * read; a Batch then loads the values that the remaining terms ask for, for many nodes at once.
 * The hits go through further batches that build the answer. Paging, resuming and finding a row's
 * node in its batch all depend on the order by identifier.
 */
#include "platform/cloud/local/search.h"

#include <algorithm>
#include <array>
#include <bit>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <span>
#include <utility>

#include "platform/cloud/kinds.h"
#include "platform/cloud/wire.h"
#include "platform/text/fold.h"
#include "platform/text/json_text.h"

namespace Cloud::Local {
namespace {

using nlohmann::json;

// What a search reads of every node, followed by kStoresRights.
enum Column { kId, kName, kType, kParent, kCreator, kAccount, kState, kDate, kHasRights };
constexpr std::size_t kTexts = kState;  // the columns before it
// The order is that of Column, whose values index the row. The comma at the end is needed, since
// kStoresRights follows as the column kHasRights.
constexpr const char* kColumns = "SELECT id, name, type, parent, creator, account, state, modified, ";

// Names of columns of the table principal, which go into the statement as they are. Creators takes
// them by reference as template arguments, for which they must be named objects; string literals
// would not do.
constexpr const char *kFirst = "first", *kLast = "last", *kEmail = "email";  // of the creator

// Few different statements serve lists of any length: the last value fills them.
std::string InList(std::size_t size) {
  std::string list = " IN (?";
  // Rounded up to a power of two: 5 values give 8 placeholders, while 0 and 1 both give one.
  for (std::size_t i = 1; i < std::bit_ceil(size); ++i) list += ", ?";
  return list + ")";
}
// Binds as many values as InList has made placeholders for the same size: a, b, c, d, e are bound
// as a, b, c, d, e, e, e, e, and the repeats do not change what IN finds. The list must not be
// empty, since its first element is read in any case.
template <class List, class Value>
void BindList(Rows& row, const List& list, Value&& value) {
  for (std::size_t i = 0; i < std::bit_ceil(list.size()); ++i)
    row.Bind(std::invoke(value, list[std::min(i, list.size() - 1)]));
}

// The texts are indexed by Column; an SQL NULL, such as the parent of a root, stays without a
// value. The view is one of those given to Search and must outlive the node.
struct FoundNode {
  std::array<std::optional<std::string>, kTexts> texts;
  std::int64_t state, date;
  bool temporary;
  const View* view;  // of its account

  const std::string& Id() const { return *texts[kId]; }
};

// Nodes that a search looks at together. What one of them is asked for, the database is asked for all at
// once.
class Batch {
 public:
  // Reader gathers up to this many nodes, and SelectAll cuts the hits into pieces of this size. As
  // a power of two, it lets a full batch fill its IN list without repeats.
  static constexpr std::size_t kMost = 256;

  // They are ordered by identifier.
  enum class For { test, answer };
  // Refers to the nodes without copying them, so they must stay in place as long as the batch. A
  // test leaves values of 2,000 characters or more out of the common query, because a comparison
  // can often rule them out by their length; an answer needs them anyway and does so only from
  // 50,000 on.
  Batch(Database& database, std::span<const FoundNode> nodes, For use)
      : database_(database), nodes_(nodes), use_(use), large_(use == For::test ? 2'000 : 50'000) {}
  // What goes into the answer still needs its memory.
  ~Batch() {
    if (use_ == For::test) database_.GiveBack(memory_ + last_.memory);
  }
  // A copy would give back the same memory a second time.
  Batch(const Batch&) = delete;

  // Null when the node lacks the field, or has one that is too long to equal the other value. It holds until
  // the next call.
  const json* Value(std::size_t node, const Field& field, const json* other = nullptr) {
    if (field.Type() != PropertyType::Nested) return Top(node, field.Name(), other);
    const std::string& path = field.Name();
    std::size_t end = path.find('.');
    // For "a.b.c" this reads the property a, and the loop goes on to its member b and then to c.
    // The other value is not passed on: a property can be large although the member that is
    // compared is short.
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
    return Each([](const FoundNode& node) { return std::optional<json>(node.texts[column]); });
  }
  Values Repositories() {
    return Each([](const FoundNode& node) { return node.view->account.repositoryId; });
  }
  // Who isn't a member doesn't learn how to reach those who are.
  template <const char* const& column>
  Values Creators() {
    Values values(nodes_.size());
    ForEachRow(std::string("SELECT node.id, ") + column +
                   " FROM node JOIN principal ON principal.id = node.creator WHERE node.id",
               "", [&](const Rows& row, std::size_t node) {
                 // An address left out counts as a missing field in tests too, so that a search
                 // for it can't confirm a guess.
                 if (column != kEmail || nodes_[node].view->account.member) values[node] = row.Text(1);
               });
    return values;
  }
  Values States() {
    return Each([](const FoundNode& node) { return node.state; });
  }
  Values ModificationDates() {
    return Each([](const FoundNode& node) { return DateText(node.date); });
  }
  Values AreTemporary() {
    return Each([](const FoundNode& node) { return node.temporary; });
  }
  Values ContentVersions() {
    // 0 stands for a node whose stream "content" has no completed upload, so this field is not
    // missing for any node.
    Values versions(nodes_.size(), 0);
    ForEachRow(
        "SELECT node, version FROM content WHERE stream = ? AND version IS NOT NULL AND node", "",
        [&](const Rows& row, std::size_t node) { versions[node] = row.Number(1); }, "content");
    return versions;
  }
  Values CustomContents() {
    // Every node starts with an empty list, to which the rows are added. These come ordered by
    // stream, not by node, which still leaves the names of each node ascending.
    Values names(nodes_.size(), json::array());
    ForEachRow(
        "SELECT node, stream FROM content WHERE stream <> ? AND version IS NOT NULL AND node",
        " ORDER BY stream", [&](const Rows& row, std::size_t node) { names[node]->push_back(row.Text(1)); },
        "content");
    return names;
  }

 private:
  // The first request for a field loads it for the whole batch. If there is no value afterwards,
  // the node either lacks the field or is listed in areLarge_; then the value is read alone,
  // unless the other one is short enough to rule out that they are equal.
  const json* Top(std::size_t node, const std::string& name, const json* other = nullptr) {
    auto known = values_.find(name);
    if (known == values_.end()) known = values_.emplace(name, Load(name)).first;
    const auto& value = known->second[node];
    if (value) return &*value;
    if (!areLarge_.contains({node, name}) || (other && IsShort(*other))) return nullptr;
    return Large(node, name);
  }
  Values Load(const std::string& name);

  Values Properties(const std::string& name) {
    Values values(nodes_.size());
    const auto read = [&](const Rows& row, std::size_t node) {
      // The column is NOT NULL, so a null comes from the CASE: the property exists but is large. A
      // node without the property gives no row at all.
      if (row.IsNull(1)) return void(areLarge_.emplace(node, name));
      // Measured on the text and taken before the JSON is built. It is added to memory_ only after
      // that, so that the destructor does not give back what Take has refused with an exception.
      const std::size_t memory = MeasureJson(row.Bytes(1)).memory;
      database_.Take(memory);
      memory_ += memory;
      values[node] = JsonFromText(row.Text(1));
    };
    ForEachRow(
        "SELECT node, CASE WHEN length(value) < ? THEN value END FROM property WHERE name = ? AND node", "",
        read, large_, name);
    return values;
  }
  // However its numbers are written, it equals no large one.
  bool IsShort(const json& value) const {
    // For a test, up to 499 bytes are short, as 4 * 499 = 1,996 is below 2,000; 500 bytes are not.
    // The handler replaces invalid UTF-8, on which dump would otherwise throw.
    return std::cmp_less(4 * value.dump(-1, ' ', false, json::error_handler_t::replace).size(), large_);
  }
  // Large values are read one at a time: some databases hand over all of an answer at once.
  const json* Large(std::size_t node, const std::string& name) {
    // Several terms may ask for the same value in a row; only a change of node or name costs a
    // query.
    if (last_.node != node || last_.name != name) {
      if (use_ == For::test) database_.GiveBack(last_.memory);
      // Emptied before anything below can throw, or else the destructor would give back the same
      // memory again.
      last_ = {};
      Rows row(database_, "SELECT value FROM property WHERE node = ? AND name = ?", nodes_[node].Id(), name);
      row.Next();
      const std::size_t memory = MeasureJson(row.Bytes(0)).memory;
      // Older repositories have taken in more, which hides no other nodes.
      if (use_ == For::test && memory > kLargestNode) return nullptr;
      database_.Take(memory);
      last_ = {node, name, memory, JsonFromText(row.Text(0))};
    }
    return last_.value ? &*last_.value : nullptr;
  }

  template <class Read>
  Values Each(Read&& read) {
    Values values;
    for (const FoundNode& node : nodes_) values.emplace_back(read(node));
    return values;
  }

  // The arguments come before the list of all nodes, with which the query ends.
  template <class Work, class... Arguments>
  void ForEachRow(const std::string& query, const std::string& order, Work&& work,
                  const Arguments&... arguments) {
    // The query breaks off after the column to be tested: "... AND node" becomes "... AND node IN
    // (?, ?)". The first column selected must be the node's identifier, because the binary search
    // turns it into the index that is passed to work.
    Rows row(database_, query + InList(nodes_.size()) + order, arguments...);
    BindList(row, nodes_, &FoundNode::Id);
    while (row.Next())
      work(row, std::ranges::lower_bound(nodes_, row.Text(0), {}, &FoundNode::Id) - nodes_.begin());
  }

  Database& database_;
  std::span<const FoundNode> nodes_;
  const For use_;
  const std::int64_t large_;  // characters of a value that isn't read with those of the other nodes
  // By field. A map leaves its entries in place, so pointers to these values survive the loading
  // of other fields.
  std::map<std::string, Values> values_;
  // Taken for values_; the large value is counted apart in last_, because it is given back on its
  // own.
  std::size_t memory_ = 0;
  std::set<std::pair<std::size_t, std::string>> areLarge_;  // nodes and their properties
  struct {
    std::size_t node = 0;
    std::string name{};
    std::size_t memory = 0;
    std::optional<json> value{};
  } last_;  // of the large values
};

// A field that is not a stored property. The method fills it for a whole batch, so that it costs
// at most one query.
struct RepositoryField {
  std::string_view name;
  Batch::Values (Batch::*read)();
};

// Load looks here first, so a property stored under one of these names is not found. The size must
// grow with the list: with too large a number, the last entries would have an empty name and a
// null method.
constexpr std::array<RepositoryField, 15> kRepositoryFields{
    {{"nodeId", &Batch::Texts<kId>},
     {"name", &Batch::Texts<kName>},
     {"nodeType", &Batch::Texts<kType>},
     {"parentNodeId", &Batch::Texts<kParent>},
     {"createdBy", &Batch::Texts<kCreator>},
     {"createdByFirstName", &Batch::Creators<kFirst>},
     {"createdByLastName", &Batch::Creators<kLast>},
     {"createdByEmail", &Batch::Creators<kEmail>},
     {"repo-accountNumber", &Batch::Texts<kAccount>},
     {"repo-repositoryID", &Batch::Repositories},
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
  const json* Value(const Field& field, const json* other = nullptr) {
    return batch.Value(index, field, other);
  }

  Batch& batch;
  std::size_t index;
};

// A missing value equals nothing, not even a JSON null. Strings in nested fields are compared by
// EqualsCi, everything else by JSON's own equality, for which 1 and 1.0 are equal but 1 and "1"
// are not.
bool IsEqual(const Query::Term& term, const json* value) {
  if (!value) return false;
  if (term.field.Type() == PropertyType::Nested && value->is_string() && term.value.is_string())
    return EqualsCi(value->get_ref<const std::string&>(), term.value.get_ref<const std::string&>());
  return *value == term.value;
}

// Goes down the tree of terms and stops as soon as the result is certain, so fields of later parts
// may not even be loaded. Without parts, All holds for every node and Any for none.
bool Matches(const Query::Term& term, Candidate& node) {
  const auto matches = [&](const std::shared_ptr<const Query::Term>& part) { return Matches(*part, node); };
  switch (term.kind) {
    case Query::Term::Kind::Equal:
      return IsEqual(term, node.Value(term.field, &term.value));
    case Query::Term::Kind::Unequal:
      // Holds for a node without the field as well. That also gives the right result when Value
      // returns null for a large value because it can't equal this one.
      return !IsEqual(term, node.Value(term.field, &term.value));
    case Query::Term::Kind::All:
      return std::ranges::all_of(term.parts, matches);
    case Query::Term::Kind::Any:
      return std::ranges::any_of(term.parts, matches);
  }
  return false;
}

// A query in two: what the database tests by itself, and the rest.
class Condition {
 public:
  // Only the parts of an All at the top can be handed over one by one, since each of them must
  // hold. Without a term, every node passes. The condition keeps pointers to the terms, so the
  // query must outlive it.
  explicit Condition(const Query::Term* top) {
    if (!top) return;
    if (top->kind == Query::Term::Kind::All)
      for (const auto& part : top->parts) Add(*part);
    else
      Add(*top);
  }

  // A search for the types A or B and the name x gives " AND name IN (?) AND type IN (?, ?)".
  std::string Sql() const {
    std::string sql;
    for (const auto& [column, values] : values_) sql += " AND " + column + InList(values.size());
    return sql;
  }
  // Must go through the columns in the same order as Sql, or values would end up in the wrong
  // lists.
  void Bind(Rows& row) const {
    for (const auto& [column, values] : values_) BindList(row, values, std::identity());
  }
  // Tests the rest only, so it is the whole answer just for nodes that a statement with Sql has
  // returned.
  bool Holds(Candidate node) const {
    return std::ranges::all_of(rest_, [&](const Query::Term* term) { return Matches(*term, node); });
  }

 private:
  // Each column once, and with few different lengths of lists, so that there are few different statements.
  void Add(const Query::Term& term) {
    constexpr std::size_t kMostValues = 1024;
    // An Any without parts has no front to look at. It ends up in rest_, where it holds for no
    // node.
    const bool isAny = term.kind == Query::Term::Kind::Any && !term.parts.empty();
    const char* const column = ColumnOf(isAny ? *term.parts.front() : term);
    const auto isInColumn = [&](const auto& part) { return ColumnOf(*part) == column; };
    // An Any is handed over only when all its parts test the same column. A second term on a
    // column goes to the rest: both must hold, whereas a joint list would accept either.
    if (!column || term.parts.size() > kMostValues || !std::ranges::all_of(term.parts, isInColumn) ||
        values_.contains(column)) {
      rest_.push_back(&term);
      return;
    }
    auto& values = values_[column];
    // ColumnOf has made sure that the values are strings; the conversion from other JSON would
    // throw.
    if (!isAny) values.push_back(term.value);
    for (const auto& part : term.parts) values.push_back(part->value);
  }

  // Null for what the database can't test.
  static const char* ColumnOf(const Query::Term& term) {
    constexpr std::array<std::pair<std::string_view, const char*>, 4> columns{
        {{"nodeType", "type"}, {"name", "name"}, {"nodeId", "id"}, {"parentNodeId", "parent"}}};
    // Only here does SQL test the same as IsEqual: nested strings are compared by EqualsCi, not
    // exactly.
    const bool isText = term.kind == Query::Term::Kind::Equal && term.value.is_string() &&
                        term.field.Type() != PropertyType::Nested;
    for (const auto& [field, column] : columns)
      if (isText && term.field.Name() == field) return column;
    return nullptr;
  }

  std::map<std::string, std::vector<std::string>> values_;  // by column
  std::vector<const Query::Term*> rest_;
};

// The nodes that the user may read and that may match, by identifier.
class Reader {
 public:
  Reader(Database& database, const std::vector<View>& views, const Condition& condition, std::string after)
      : database_(database), views_(views), condition_(condition), last_(std::move(after)) {
    // One for each account, so that what it remembers serves all nodes there. It is built in
    // place, as it can't be copied, and refers to the view, which must outlive the reader.
    for (const View& view : views) accounts_.try_emplace(view.account.accountId, database, view);
  }

  // Empty when there are no more.
  std::vector<FoundNode> Next() {
    std::vector<FoundNode> nodes;
    // Nodes that the user may not read do not fill the list, so an empty one really means the end.
    // The open statement is continued by the next call.
    while (nodes.size() < Batch::kMost && !isDone_) {
      if (!rows_) Ask();
      if (rows_->Next()) {
        ++read_;
        // Moves on for nodes that Read drops too, or the next statement would begin with them
        // again.
        last_ = rows_->Text(kId);
        Read(*rows_, nodes);
      } else {
        // After fewer rows than the limit there are no more. After exactly 10,000 the next
        // statement goes on behind last_; should it find nothing, read_ is 0 and that ends it.
        isDone_ = read_ < kMostRows;
        rows_.reset();
      }
    }
    return nodes;
  }

 private:
  static constexpr std::int64_t kMostRows = 10'000;  // some databases hand over all of an answer at once

  void Ask() {
    read_ = 0;
    rows_.emplace(database_, std::string(kColumns) + kStoresRights + " FROM node WHERE account" +
                                 InList(views_.size()) + condition_.Sql() +
                                 " AND id > ? ORDER BY id LIMIT ?");
    // The values are bound in the order of their placeholders: accounts, condition, identifier,
    // limit. There must be at least one view, which Search sees to.
    BindList(*rows_, views_, [](const View& view) { return view.account.accountId; });
    condition_.Bind(*rows_);
    rows_->Bind(last_);
    rows_->Bind(kMostRows);
  }

  // It lies where its kind does. Older repositories have taken in objects anywhere.
  static bool IsPublished(std::string_view type, const Standing& standing, bool isInObject) {
    if (standing.maker.empty()) return true;  // the root or a folder
    if (standing.folder == kTemporary) return false;
    return isInObject ? BelongsInObject(type, standing.type) : BelongsInFolder(type, standing.folder);
  }

  void Read(const Rows& row, std::vector<FoundNode>& nodes) {
    Standings& standings = accounts_.at(row.Text(kAccount));
    const Place place{row.Text(kId),   row.Text(kParent),  row.Text(kName),
                      row.Text(kType), row.Text(kCreator), row.Number(kHasRights) != 0};
    Standing own;
    const Standing* standing = standings.Inherited(place);
    // At returns a value, which own keeps until the end of the call. The comparison with its
    // address below tells whether the standing was inherited.
    if (!standing) standing = &(own = standings.At(place));
    // Dropped before it is added, so that neither the hits nor the number of matches tell of nodes
    // that the user may not read.
    if (!(standing->rights & kRead)) return;
    FoundNode& node = nodes.emplace_back();
    for (std::size_t i = 0; i < kTexts; ++i)
      if (!row.IsNull(static_cast<int>(i))) node.texts[i] = row.Text(static_cast<int>(i));
    node.state = row.Number(kState);
    node.date = row.Number(kDate);
    // The root has depth 0, a folder 1 and an object 2, so anything deeper lies in an object. An
    // inherited standing counts as lying in one too, which relies on Inherited returning null for
    // the object itself.
    node.temporary = !IsPublished(place.type, *standing, standing != &own || own.depth > 2);
    node.view = &standings.GetView();
  }

  Database& database_;
  const std::vector<View>& views_;
  const Condition& condition_;
  std::map<std::string, Standings> accounts_;
  std::string last_;  // identifier
  std::optional<Rows> rows_;
  std::int64_t read_ = 0;
  bool isDone_ = false;
};

json Select(Candidate& node, const std::vector<Field>& fields) {
  json hit = json::object();
  for (const Field& field : fields) {
    const json* value = node.Value(field);
    if (!value) continue;
    // For "a.b.c" this makes the objects a and b where they do not exist yet and puts a copy of
    // the value at c. A field that the node lacks leaves no empty objects behind.
    json* place = &hit;
    std::string_view rest = field.Name();
    if (field.Type() == PropertyType::Nested)
      for (std::size_t end; (end = rest.find('.')) != std::string_view::npos; rest.remove_prefix(end + 1))
        place = &(*place)[std::string(rest.substr(0, end))];
    (*place)[std::string(rest)] = *value;
  }
  return hit;
}

std::vector<json> SelectAll(Database& database, const std::vector<FoundNode>& nodes,
                            const std::vector<Field>& fields) {
  std::vector<json> hits;
  for (std::size_t first = 0; first < nodes.size(); first += Batch::kMost) {
    // 600 nodes are read as 256, 256 and 88. The hits keep the order of the nodes.
    const std::size_t count = std::min(Batch::kMost, nodes.size() - first);
    Batch batch(database, std::span(nodes).subspan(first, count), Batch::For::answer);
    for (std::size_t i = 0; i < count; ++i) {
      Candidate node{batch, i};
      hits.push_back(Select(node, fields));
    }
  }
  return hits;
}

// Every field is one more question to the database, every term one more to each node.
void CheckSize(const Query& query, const std::vector<Field>& fields) {
  constexpr std::size_t kMostTerms = 10'000, kMostFields = 100;
  // A field that is both tested and returned, or tested repeatedly, counts once.
  std::set<std::string> names;
  for (const Field& field : fields) names.insert(field.Name());
  std::vector<const Query::Term*> terms;
  if (query.Top()) terms.push_back(query.Top());
  // The list grows while it is gone through, which reaches all levels without recursion. It stops
  // soon after the limit is passed; the names are incomplete then, so the number of terms is
  // checked first.
  for (std::size_t i = 0; i < terms.size() && terms.size() <= kMostTerms; ++i) {
    names.insert(terms[i]->field.Name());
    for (const auto& part : terms[i]->parts) terms.push_back(part.get());
  }
  if (terms.size() > kMostTerms)
    throw Refused{413, "A search has at most " + std::to_string(kMostTerms) + " terms"};
  if (names.size() > kMostFields)
    throw Refused{413, "A search has at most " + std::to_string(kMostFields) + " fields"};
}

// What tells a search from others, whatever its page.
std::string KeyOf(const std::vector<View>& views, const Query& query) {
  // The user belongs in it because the matches depend on his rights. Limit and fields are left
  // out: the next page may ask for others and still go on from the counts that were kept.
  std::string text = views.front().user;
  for (const View& view : views) text += ' ' + view.account.accountId;
  return Sha256(text + json(query).dump(-1, ' ', false, json::error_handler_t::replace));
}

}  // namespace

bool IsRepositoryField(std::string_view name) {
  return std::ranges::find(kRepositoryFields, name, &RepositoryField::name) != kRepositoryFields.end();
}

Hits Search(Database& database, Pages& pages, const std::vector<View>& views, const Query& query,
            const std::vector<Field>& fields, int limit, const std::string& after) {
  CheckSize(query, fields);
  // Both KeyOf and the list of accounts in the statement need at least one view.
  if (views.empty()) return {};
  const std::string key = KeyOf(views, query);
  // If the counts up to that identifier are still known, reading starts right behind it. Otherwise
  // it starts from the beginning and counts the earlier matches again without returning them.
  const auto known = after.empty() ? std::nullopt : pages.Find(key, after);
  Pages::Page page = known.value_or(Pages::Page{});
  std::int64_t matches = page.matches;

  const Condition condition(query.Top());
  Reader reader(database, views, condition, known ? after : std::string());
  std::vector<FoundNode> hits;
  constexpr std::size_t kHit = 800, kField = 100;  // bytes, without the values of properties
  // Others may have added more since the matches were counted: the last page looks for itself.
  const auto isDone = [&] { return std::cmp_greater_equal(hits.size(), limit) && page.matches < page.total; };
  // With a limit of 10, 25 matches and counts that start at 0, the first page reads everything and
  // keeps 10 of 25. The second goes on from there and stops at 20. The third finds 5 more, reaches
  // 25 and so reads to the end.
  while (!isDone()) {
    const auto nodes = reader.Next();
    if (nodes.empty()) break;
    Batch batch(database, nodes, Batch::For::test);
    for (std::size_t i = 0; i < nodes.size() && !isDone(); ++i) {
      database.CheckTime();
      if (!condition.Holds({batch, i})) continue;
      // Counted before the next line skips any, since the total includes matches before and behind
      // this page.
      ++matches;
      if (nodes[i].Id() <= after || std::cmp_greater_equal(hits.size(), limit)) continue;
      database.Take(kHit + kField * fields.size());
      hits.push_back(nodes[i]);
      // Stays at the last hit of this page, while matches may run on to the total.
      page.matches = matches;
    }
  }
  // When the nodes have run out, the count is complete and replaces the earlier total; after an
  // early stop that one still serves.
  if (!isDone()) page.total = matches;
  // Kept under the last hit's identifier, with which the next page is asked for, and only if more
  // matches follow.
  if (!hits.empty() && page.matches < page.total) pages.Keep(key, hits.back().Id(), page);
  return {SelectAll(database, hits, fields), static_cast<int>(page.total)};
}

}  // namespace Cloud::Local
