#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "platform/curves/mavel.h"
#include "platform/curves/tonecurve.h"

// What a curve of each kind says, and its stored form.
namespace Mavel {

// The types and values are those of TQor::NodeProperties.
struct StrategyNode {
  char type = 'R';
  std::string value = {}, value2 = {};
  int expanded = 0;
  std::vector<StrategyNode> children = {};
};

// Names a curve; every other node but the root is a condition.
inline bool IsCurve(const StrategyNode& node) { return node.type == 'D' || node.type == 'C'; }

struct StrategyData {
  std::string annotation;
  StrategyNode root;
};

struct SetData {
  struct InkCurve {
    std::string book, ink, curve;  // book and ink empty: the curve of all others
  };
  struct Object {
    std::string name;
    int kind = 0;
  };
  std::string annotation;
  std::vector<InkCurve> inks;   // ascending by book and ink
  std::vector<Object> objects;  // ascending by name and kind
};

struct CombinerData {
  std::string annotation;
  std::vector<ToneCurve> curves;  // in the order in which they apply; always open, never stored
};

using Content = std::variant<DotGainData, StrategyData, SetData, CombinerData>;

// Whether every setting is in its range.
bool IsSound(const DotGainData& data);
// Whether each node stands where its type may and has the values it needs.
bool IsSound(const StrategyData& data);

// The types that a new child of the last node may have, the path leading to it from the root.
std::string TypesFor(const std::vector<const StrategyNode*>& path);
// The whole text as a finite number.
std::optional<double> NumberOf(std::string_view text);

// Equal content gives equal bytes. A combiner has no stored form and gives none.
std::string Format(const Content& content);
// Done, Damaged or NewerVersion; the content is written only when done.
Status Parse(std::string_view bytes, Content& content);

// The pairs of a text file: two numbers a line, each column in percents, from 0 to 1, or in bytes up to 255.
// They become percents. Nothing, and what is wrong, for any other text, and for one without a pair.
std::optional<std::vector<std::array<double, 2>>> ParsePairs(std::string_view text, int skippedLines,
                                                             char separator, std::string& fault);

}  // namespace Mavel
