/*
 * Finds the curve that a tree of conditions gives for a question, and lets callers read and edit
 * that tree. Nodes are addressed by position, "0" being the root and "0.2.1" the second child of
 * its third child, so an identifier can go stale when siblings are removed. PathTo turns
 * identifiers into nodes for readers and editors alike. Changes of structure or values run through
 * EditTree, which tests the whole tree afterwards, while lookups go from NameFor to Seek. The last
 * functions do the simpler work for curve sets.
 */
#include <algorithm>
#include <charconv>
#include <cmath>

#include "platform/curves/resource.h"
#include "platform/text/fold.h"

namespace Mavel {
namespace {

// The nodes from the root to the one of this identifier; empty when there is none.
template <class Node>
std::vector<Node*> PathTo(Node& root, std::string_view identifier) {
  // For "0.2.1" the loop takes step "2", then step "1", and the path ends with three nodes. The
  // pointers hold only as long as the children vectors on the way are not changed.
  std::vector<Node*> path{&root};
  if (!identifier.starts_with('0')) return {};
  for (identifier.remove_prefix(1); !identifier.empty();) {
    if (identifier[0] != '.') return {};
    identifier.remove_prefix(1);
    const std::string_view step = identifier.substr(0, identifier.find('.'));
    std::size_t index = 0;
    std::from_chars(step.data(), step.data() + step.size(), index);
    // Writing the number back and comparing refuses what from_chars lets pass: "01" and "1x" both
    // read as 1, and an empty or overflowing step leaves the index at 0 without being "0".
    if (step != std::to_string(index) || index >= path.back()->children.size()) return {};
    path.push_back(&path.back()->children[index]);
    identifier.remove_prefix(step.size());
  }
  return path;
}

std::string ChildOf(const std::string& parent, std::size_t index) {
  return parent + '.' + std::to_string(index);
}
// "0.2.1" gives "0.2", but the root "0" has no dot and gives itself, so callers rule out the root
// first.
std::string ParentOf(const std::string& node) { return node.substr(0, node.rfind('.')); }

bool IsNear(double a, double b) { return std::abs(a - b) <= 0.01; }
// Text that is not a number counts as 0.
double Number(const StrategyNode& node) { return NumberOf(node.value).value_or(0); }

bool Holds(const StrategyNode& condition, const Question& question) {
  switch (condition.type) {
    case 'I':
      return EqualsCi(condition.value, question.book) && EqualsCi(condition.value2, question.ink);
    case 'S':
      return EqualsCi(condition.value, question.dot);
    case 'L':
      return IsNear(Number(condition), question.ruling);
    case 'A':
      return IsNear(Number(condition), question.angle);
    case 'G':
      return Number(condition) == question.data;
  }
  // Curve nodes of type C and D end here, so Seek does not look below them.
  return false;
}

bool SaysTheSame(const StrategyNode& a, const StrategyNode& b) {
  if (a.type != b.type) return false;
  // Numbers are compared by value, so "150" and "150.00" are one condition, and value2 plays no
  // part. For G this is wider than Holds, which wants the exact number.
  if (a.type == 'L' || a.type == 'A' || a.type == 'G') return IsNear(Number(a), Number(b));
  return EqualsCi(a.value, b.value) && EqualsCi(a.value2, b.value2);
}

// Calls `visit` on every node in tree order.
template <class Visit>
void ForEach(const StrategyNode& node, const Visit& visit) {
  visit(node);
  for (const auto& child : node.children) ForEach(child, visit);
}

// Conditions go before the curve beside them, wherever it stands in the list. Let the root have
// curve X and an ink node whose only child is ruling 150 with curve Y: for that ink, 150 gives Y,
// while 175 finds nothing under the ink node and falls back to X. Among conditions that hold, the
// first with a result wins.
std::string Seek(const StrategyNode& node, const Question& question) {
  for (const auto& child : node.children) {
    if (!Holds(child, question)) continue;
    if (std::string found = Seek(child, question); !found.empty()) return found;
  }
  const auto curve = std::ranges::find_if(node.children, IsCurve);
  return curve == node.children.end() ? std::string() : curve->value;
}

// Collects what `visit` adds to a container for each node; empty without strategy.
template <class Container, class Visit>
Container Collect(const ResourcePtr& strategy, const Visit& visit) {
  return With<StrategyData>(strategy, [&](const StrategyData& data) {
    Container found;
    ForEach(data.root, [&](const StrategyNode& node) { visit(node, found); });
    return found;
  });
}

TQor::NodeProperties Describe(const StrategyNode& node, std::string identifier) {
  return {std::move(identifier), node.type, node.value, node.value2, static_cast<int>(node.children.size()),
          node.expanded};
}

// Changes a copy of the tree and keeps it when every node may stand where it does. `change` gives the
// identifier that goes to `result`.
template <class Change>
int EditTree(const ResourcePtr& strategy, std::string& result, const Change& change) {
  return Edit<StrategyData>(strategy, [&](StrategyData& data) -> int {
    std::string identifier;
    const int status = change(data.root, identifier);
    // NodeExists goes on, unlike other negative statuses, because the caller still needs the
    // identifier of the node that is there.
    if (status < 0 && status != NodeExists) return status;
    // The changes themselves do not test where a node may stand; they rely on this.
    if (status >= 0 && !IsSound(data)) return BadValue;
    // Written last, so a refused change leaves the caller's string alone. MavelStrategyRemoveNode
    // depends on it, as its result is also its input.
    result = identifier;
    return status;
  });
}

// A node names a set in full: a dot-gain curve may have the same name but for its extension.
std::string WholeValueOf(const ResourcePtr& strategy, char type, const std::string& value) {
  // The test for null is needed because MavelStrategySetCVCurveSetNode calls this before EditTree
  // has looked at the strategy.
  return strategy && type == 'C' ? strategy->library->FileOf(value, kSetType).name : value;
}

// The child that says the same as `wanted`, added when there is none.
std::size_t Provide(StrategyNode& parent, const StrategyNode& wanted) {
  auto& children = parent.children;
  const auto same =
      std::ranges::find_if(children, [&](const auto& child) { return SaysTheSame(child, wanted); });
  // Without a match this is the size, which is the place the new node gets: 3 when there are three
  // children. It has to be taken before push_back, which may invalidate the iterators.
  const std::size_t index = same - children.begin();
  if (same == children.end()) children.push_back(wanted);
  return index;
}

int SetCurve(const ResourcePtr& strategy, const std::string& parent, const StrategyNode& ink,
             const StrategyNode& curve, std::string& result) {
  return EditTree(strategy, result, [&](StrategyNode& root, std::string& identifier) -> int {
    const auto path = PathTo(root, parent);
    if (path.empty()) return NotThere;
    StrategyNode* holder = path.back();
    identifier = parent;
    // Without book and ink the curve goes right under the parent; otherwise under the ink node,
    // which is added when needed.
    if (!ink.value.empty() || !ink.value2.empty()) {
      const std::size_t index = Provide(*holder, ink);
      holder = &holder->children[index];
      identifier = ChildOf(identifier, index);
    }
    auto& children = holder->children;
    // A holder gets one curve: a present one, of whichever kind, is replaced along with its
    // children and expanded state.
    const auto present = std::ranges::find_if(children, IsCurve);
    identifier = ChildOf(identifier, present - children.begin());
    if (present == children.end())
      children.push_back(curve);
    else
      *present = curve;
    return Done;
  });
}

}  // namespace

std::string NameFor(const StrategyData& strategy, const Question& question) {
  return Seek(strategy.root, question);
}

std::vector<std::string> CurvesNamedBy(const StrategyData& strategy) {
  std::vector<std::string> names;
  ForEach(strategy.root, [&](const StrategyNode& node) {
    if (IsCurve(node) && std::ranges::find(names, node.value) == names.end()) names.push_back(node.value);
  });
  return names;
}

}  // namespace Mavel

using namespace Mavel;

ResourcePtr MavelStrategyNew(const LibraryPtr& library, const std::string& name) {
  return library
             ? std::make_shared<Resource>(library, CurveFile{FileNameOf(name, kStrategyType)}, StrategyData{})
             : nullptr;
}

int MavelStrategyGetInfoOfRoot(const ResourcePtr& strategy, TQor::NodeProperties* info) {
  return With<StrategyData>(strategy, [&](const StrategyData& data) -> int {
    if (!info) return BadValue;
    *info = Describe(data.root, "0");
    return Done;
  });
}

int MavelStrategyGetInfoOfChild(const ResourcePtr& strategy, const std::string& node, int index,
                                TQor::NodeProperties* info) {
  return With<StrategyData>(strategy, [&](const StrategyData& data) -> int {
    if (!info) return BadValue;
    // A negative index needs no test of its own: -1 becomes the largest std::size_t, which PathTo
    // finds beyond the children, and the answer is NotThere.
    const std::string child = ChildOf(node, index);
    const auto path = PathTo(data.root, child);
    if (path.empty()) return NotThere;
    *info = Describe(*path.back(), child);
    return Done;
  });
}

int MavelStrategyGetCurveNodeType(const ResourcePtr& strategy, const std::string& node) {
  return With<StrategyData>(strategy, [&](const StrategyData& data) -> int {
    const auto path = PathTo(data.root, node);
    return path.empty() ? int{NotThere} : path.back()->type;
  });
}

int MavelStrategyGetAllowedElementTypesForInsertion(const ResourcePtr& strategy, const std::string& node,
                                                    std::string& types) {
  return With<StrategyData>(strategy, [&](const StrategyData& data) -> int {
    const auto path = PathTo(data.root, node);
    if (path.empty()) return NotThere;
    types = TypesFor(path);
    return Done;
  });
}

int MavelStrategyInsertNode(const ResourcePtr& strategy, const std::string& parent, char type,
                            const std::string& value, const std::string& value2, std::string& result) {
  return EditTree(strategy, result, [&](StrategyNode& root, std::string& identifier) -> int {
    const auto path = PathTo(root, parent);
    if (path.empty()) return NotThere;
    // Counted before Provide, as an index below the old count tells that the node was there
    // already.
    const std::size_t children = path.back()->children.size();
    const std::size_t index = Provide(*path.back(), {type, WholeValueOf(strategy, type, value), value2});
    identifier = ChildOf(parent, index);
    return index < children ? NodeExists : Done;
  });
}

int MavelStrategyChangeValuesOfNode(const ResourcePtr& strategy, const std::string& node,
                                    const std::string& type, const std::string& value,
                                    const std::string& value2, std::string& result) {
  return EditTree(strategy, result, [&](StrategyNode& root, std::string& identifier) -> int {
    const auto path = PathTo(root, node);
    if (path.empty()) return NotThere;
    if (path.size() == 1 || type.size() > 1) return BadValue;
    StrategyNode& changed = *path.back();
    if (!type.empty()) changed.type = type[0];
    // Uses the new type, so it must follow the line above: a node that becomes a C gets the full
    // name of its set.
    changed.value = WholeValueOf(strategy, changed.type, value);
    changed.value2 = value2;

    const auto& siblings = path[path.size() - 2]->children;
    const auto same = std::ranges::find_if(siblings, [&](const StrategyNode& sibling) {
      return &sibling != &changed && SaysTheSame(sibling, changed);
    });
    // If "0.2" now says the same as the first child of the root, the result is "0.0" with
    // NodeExists.
    identifier = same == siblings.end() ? node : ChildOf(ParentOf(node), same - siblings.begin());
    return same == siblings.end() ? Done : NodeExists;
  });
}

int MavelStrategyRemoveNode(const ResourcePtr& strategy, std::string& node) {
  return EditTree(strategy, node, [&](StrategyNode& root, std::string& identifier) -> int {
    const auto path = PathTo(root, node);
    if (path.empty()) return NotThere;
    if (path.size() == 1) return BadValue;
    auto& siblings = path[path.size() - 2]->children;
    // The distance from the first sibling is the index. Later siblings move down by one, so after
    // removing "0.1" the former "0.2" answers to "0.1".
    siblings.erase(siblings.begin() + (path.back() - siblings.data()));
    identifier = ParentOf(node);
    return Done;
  });
}

int MavelStrategySetExpandedStateOfNode(const ResourcePtr& strategy, const std::string& node, int expanded) {
  // Goes past EditTree because no node moves or changes its meaning, so there is nothing to test
  // and no identifier to return.
  return Edit<StrategyData>(strategy, [&](StrategyData& data) -> int {
    const auto path = PathTo(data.root, node);
    if (path.empty()) return NotThere;
    path.back()->expanded = expanded;
    return Done;
  });
}

int MavelStrategySetDGCNode(const ResourcePtr& strategy, const std::string& parent, const std::string& book,
                            const std::string& ink, const std::string& curve, std::string& result) {
  return SetCurve(strategy, parent, {'I', book, ink}, {'D', curve}, result);
}

int MavelStrategySetCVCurveSetNode(const ResourcePtr& strategy, const std::string& parent,
                                   const std::string& book, const std::string& ink, const std::string& set,
                                   std::string& result) {
  return SetCurve(strategy, parent, {'I', book, ink}, {'C', WholeValueOf(strategy, 'C', set)}, result);
}

std::vector<std::string> MavelStrategyGetReferencedObjects(const ResourcePtr& strategy) {
  return With<StrategyData>(strategy, CurvesNamedBy);
}

std::set<std::string> MavelStrategyGetAllUsedCurves(const ResourcePtr& strategy) {
  std::set<std::string> files;
  // A name is left out only when the library lacks it and IsCalibrationName accepts it; other
  // absent curves are still listed.
  for (const auto& name : MavelStrategyGetReferencedObjects(strategy))
    if (strategy->library->IsThere(strategy->library->Find(name)) || !IsCalibrationName(name))
      files.insert(name);
  return files;
}

std::set<std::string> MavelStrategyGetAllUsedDotShapes(const ResourcePtr& strategy) {
  return Collect<std::set<std::string>>(strategy, [](const StrategyNode& node, auto& found) {
    if (node.type == 'S') found.insert(node.value);
  });
}

std::set<double> MavelStrategyGetAllUsedRulings(const ResourcePtr& strategy) {
  return Collect<std::set<double>>(strategy, [](const StrategyNode& node, auto& found) {
    // Kept as numbers, so "150" and "150.00" give one entry.
    if (node.type == 'L') found.insert(Number(node));
  });
}

Inks MavelStrategyGetUsedInks(const ResourcePtr& strategy) {
  return Collect<Inks>(strategy, [](const StrategyNode& node, auto& found) {
    if (node.type == 'I') found.emplace(node.value, node.value2);
  });
}

std::string MavelStrategyGetCompensationFileNameForDot(const ResourcePtr& strategy, const std::string& book,
                                                       const std::string& ink, const std::string& dot) {
  return With<StrategyData>(strategy, [&](const StrategyData& data) {
    return NameFor(data, {book, ink, dot});
  });
}

std::string MavelStrategyGetCompensationFileNameForRuling(const ResourcePtr& strategy, double ruling) {
  return With<StrategyData>(strategy, [&](const StrategyData& data) {
    return NameFor(data, {"", "", "", ruling});
  });
}

ResourcePtr MavelCalvoraStratNew(const LibraryPtr& library, const std::string& name) {
  return library ? std::make_shared<Resource>(library, CurveFile{FileNameOf(name, kSetType)}, SetData{})
                 : nullptr;
}

Inks MavelCalvoraStratGetInks(const ResourcePtr& set) {
  return With<SetData>(set, [](const SetData& data) {
    Inks inks;
    // An entry with neither book nor ink is skipped; one that has either is kept.
    for (const auto& entry : data.inks)
      if (!entry.book.empty() || !entry.ink.empty()) inks.emplace(entry.book, entry.ink);
    return inks;
  });
}

std::set<std::pair<std::string, int>> MavelCalvoraStratGetReferencedObjects(const ResourcePtr& set) {
  using Objects = std::set<std::pair<std::string, int>>;
  return With<SetData>(set, [](const SetData& data) {
    Objects objects;
    // The kind is part of the key, so one name with two kinds is listed twice.
    for (const auto& object : data.objects) objects.emplace(object.name, object.kind);
    return objects;
  });
}
