/*
 * Turns curve content into JSON bytes and back, checks it against its rules, and reads measured
 * pairs from text. One list of keys and members for each structure drives both directions, so that
 * writing and reading cannot drift apart. Parse picks the kind by the stored type, fills a fresh
 * object, checks it where a check exists, sorts its lists and only then hands it over; Format goes
 * the other way by the index of the variant. Strategy trees are checked along the path from the
 * root, by the same rule that gives the types of a new child.
 */
#include "platform/curves/curvecontent.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <nlohmann/json.hpp>
#include <tuple>

#include "platform/text/json_text.h"
#include "platform/text/lines.h"
#include "platform/text/numbers.h"
#include "platform/text/words.h"

namespace Mavel {
namespace {

using nlohmann::json;

constexpr int kVersion = 1;
// Counts the children of one node, not those of the whole tree.
constexpr std::size_t kMostChildren = 1000;
constexpr std::string_view kConditions = "ISLAG";

// The stored members of each structure, read and written by the same list.
template <class Member>
struct Field {
  const char* key;
  Member member;
};
template <class Member>
Field(const char*, Member) -> Field<Member>;

// The pointer only picks the overload and is not read. A key is part of the stored form: after a
// renaming, existing files would silently leave the member at its default, because a missing key
// is no error.
constexpr auto FieldsOf(const DotGainData*) {
  using Data = DotGainData;
  return std::tuple{Field{"annotation", &Data::annotation},
                    Field{"calibration", &Data::calibration},
                    Field{"desiredCurve", &Data::desiredCurve},
                    Field{"pairs", &Data::pairs},
                    Field{"leftMeasuredType", &Data::leftMeasuredType},
                    Field{"rightMeasuredType", &Data::rightMeasuredType},
                    Field{"maxDensity", &Data::maxDensity},
                    Field{"keep0", &Data::keep0},
                    Field{"keep0Range", &Data::keep0Range},
                    Field{"keep100", &Data::keep100},
                    Field{"minValue", &Data::minValue},
                    Field{"maxValue", &Data::maxValue},
                    Field{"smoothingFactor", &Data::smoothingFactor},
                    Field{"optimize", &Data::optimize},
                    Field{"bumpLeft", &Data::bumpLeft},
                    Field{"leftBumpRange", &Data::leftBumpRange},
                    Field{"leftDerivativeValue", &Data::leftDerivativeValue}};
}
constexpr auto FieldsOf(const StrategyNode*) {
  using Data = StrategyNode;
  return std::tuple{Field{"type", &Data::type}, Field{"value", &Data::value}, Field{"value2", &Data::value2},
                    Field{"expanded", &Data::expanded}, Field{"children", &Data::children}};
}
constexpr auto FieldsOf(const StrategyData*) {
  return std::tuple{Field{"annotation", &StrategyData::annotation}, Field{"root", &StrategyData::root}};
}
constexpr auto FieldsOf(const SetData::InkCurve*) {
  using Data = SetData::InkCurve;
  return std::tuple{Field{"book", &Data::book}, Field{"ink", &Data::ink}, Field{"curve", &Data::curve}};
}
constexpr auto FieldsOf(const SetData::Object*) {
  return std::tuple{Field{"name", &SetData::Object::name}, Field{"kind", &SetData::Object::kind}};
}
constexpr auto FieldsOf(const SetData*) {
  return std::tuple{Field{"annotation", &SetData::annotation}, Field{"inks", &SetData::inks},
                    Field{"objects", &SetData::objects}};
}

// Holds for the structures with a list above, so not for CombinerData. An overload added further
// down would not be found from here.
template <class T>
concept Fielded = requires(const T* data) {
  FieldsOf(data);
};

json Written(const std::string& text) { return text; }
json Written(char c) { return std::string(1, c); }
json Written(int number) { return number; }
json Written(double number) { return number; }
json Written(const std::array<double, 2>& pair) { return pair; }

// Declared ahead because structures and lists write each other: a node has a list of children,
// which are nodes again.
template <Fielded Data>
json Written(const Data& data);

template <class T>
json Written(const std::vector<T>& list) {
  json array = json::array();
  for (const auto& element : list) array.push_back(Written(element));
  return array;
}

template <Fielded Data>
json Written(const Data& data) {
  json object;
  // The json object keeps its keys sorted, so the order of the list does not show in the bytes.
  std::apply([&](auto... field) { ((object[field.key] = Written(data.*field.member)), ...); },
             FieldsOf(&data));
  return object;
}

// Each answers whether the value is of the right type; members that are missing keep their defaults.
class Reader {
 public:
  template <Fielded Data>
  bool Read(const json& value, Data& data) {
    if (!value.is_object() || depth_ == kDeepest) return false;
    ++depth_;
    const auto read = [&](auto field) {
      const auto member = value.find(field.key);
      return member == value.end() || Read(*member, data.*field.member);
    };
    // Stops at the first member of a wrong type and leaves the data half filled, which is why
    // ParseAs reads into an object of its own.
    const bool done = std::apply([&](auto... field) { return (read(field) && ...); }, FieldsOf(&data));
    --depth_;
    return done;
  }

 private:
  template <class T>
  bool Read(const json& value, std::vector<T>& list) {
    if (!value.is_array()) return false;
    list.resize(value.size());
    for (std::size_t i = 0; i < list.size(); ++i)
      if (!Read(value[i], list[i])) return false;
    return true;
  }

  bool Read(const json& value, std::array<double, 2>& pair) {
    return value.is_array() && value.size() == 2 && Read(value[0], pair[0]) && Read(value[1], pair[1]);
  }

  bool Read(const json& value, std::string& text) {
    if (!value.is_string()) return false;
    text = value.get_ref<const std::string&>();
    return true;
  }

  bool Read(const json& value, char& c) {
    std::string text;
    if (!Read(value, text) || text.size() != 1) return false;
    c = text[0];
    return true;
  }

  bool Read(const json& value, double& number) {
    if (!value.is_number()) return false;
    number = value;
    return true;
  }

  bool Read(const json& value, int& number) {
    using Range = std::numeric_limits<int>;
    // A double holds each int exactly, and a larger integer stays out of range even when rounded:
    // 2147483648 is refused here instead of wrapping around in the assignment below.
    double exact = 0;
    if (!value.is_number_integer() || !Read(value, exact) || exact < Range::min() || exact > Range::max())
      return false;
    number = value;
    return true;
  }

  // A strategy and, in it, a root, one node of each condition and a curve.
  static constexpr int kDeepest = 8;
  // How many structures are open at the moment; lists do not count. Eight may nest, and a ninth is
  // refused before its members are looked at, which bounds the recursion.
  int depth_ = 0;
};

// An ink node may leave one of its two texts empty, but not both. Where a number is compared, a
// text that is none fails too, as an empty optional equals no number.
bool HasItsValues(const StrategyNode& node) {
  const auto number = NumberOf(node.value);
  switch (node.type) {
    case 'I':
      return !node.value.empty() || !node.value2.empty();
    case 'L':
    case 'A':
      return number.has_value();
    case 'G':
      return number == 1 || number == 2;
    default:
      return !node.value.empty();
  }
}

// Checks everything below the last node of the path, which itself has been checked by the caller.
// The path is shared by the whole recursion, so each push needs its pop before the next sibling is
// judged.
bool AreSound(std::vector<const StrategyNode*>& path) {
  const auto& children = path.back()->children;
  if (children.size() > kMostChildren) return false;
  // Curves are counted here because TypesFor answers for a further child: once a node has its
  // curve, "DC" is missing from the answer, and the test below would refuse the very curve that is
  // there.
  if (std::ranges::count_if(children, IsCurve) > 1) return false;

  const std::string types = TypesFor(path);
  return std::ranges::all_of(children, [&](const StrategyNode& child) {
    if (!HasItsValues(child) || (!IsCurve(child) && types.find(child.type) == types.npos)) return false;
    if (IsCurve(child)) return child.children.empty();
    // A condition gets here only if its type is not yet on the path, so the recursion ends after
    // the five conditions at the latest.
    path.push_back(&child);
    const bool sound = AreSound(path);
    path.pop_back();
    return sound;
  });
}

template <class Data>
Status ParseAs(const json& file, Content& content) {
  Data data;
  if (!Reader().Read(file, data)) return Damaged;
  // A kind without an IsSound of its own, such as SetData, passes once its members have the right
  // types.
  if constexpr (requires { IsSound(data); }) {
    if (!IsSound(data)) return Damaged;
  }
  // The header promises ascending lists, but a file may hold them in any order. Sorting also lets
  // files that differ only in this order give the same bytes when written again.
  if constexpr (std::is_same_v<Data, DotGainData>) std::ranges::sort(data.pairs);
  if constexpr (std::is_same_v<Data, SetData>) {
    std::ranges::sort(data.inks, {}, [](const auto& entry) { return std::tie(entry.book, entry.ink); });
    std::ranges::sort(data.objects, {},
                      [](const auto& object) { return std::tie(object.name, object.kind); });
  }
  content = std::move(data);
  return Done;
}

struct StoredKind {
  const char* type;
  Status (*parse)(const json& file, Content& content);
};
// In the order of the alternatives of Content.
constexpr std::array<StoredKind, 3> kStoredKinds{
    {{"dgc", ParseAs<DotGainData>}, {"icpro", ParseAs<StrategyData>}, {"calvset", ParseAs<SetData>}}};

}  // namespace

bool IsSound(const DotGainData& data) {
  const auto isPercent = [](double value) { return value >= 0 && value <= 100; };
  const auto isType = [](int type) { return type == 0 || type == 1; };
  const auto isFinite = [](const auto& pair) { return std::isfinite(pair[0]) && std::isfinite(pair[1]); };
  // Comparisons with a NaN are false, so isPercent refuses it without a test of its own. The
  // calibration comes last: MakeToneCurve is asked only when all other settings are in range.
  return isPercent(data.keep0Range) && isPercent(data.minValue) && isPercent(data.maxValue) &&
         data.minValue <= data.maxValue && isPercent(data.smoothingFactor) && isPercent(data.leftBumpRange) &&
         data.leftDerivativeValue >= 0 && std::isfinite(data.leftDerivativeValue) && data.maxDensity > 0 &&
         std::isfinite(data.maxDensity) && isType(data.leftMeasuredType) && isType(data.rightMeasuredType) &&
         std::ranges::all_of(data.pairs, isFinite) && (data.calibration.empty() || MakeToneCurve(data));
}

bool IsSound(const StrategyData& data) {
  std::vector path{&data.root};
  return data.root.type == 'R' && AreSound(path);
}

// For a root with an 'I' node below it and no curve there yet, the answer is "SLAGDC". A curve
// takes no children and gets an empty text.
std::string TypesFor(const std::vector<const StrategyNode*>& path) {
  std::string types;
  if (IsCurve(*path.back())) return types;
  for (const char type : kConditions)
    if (std::ranges::find(path, type, &StrategyNode::type) == path.end()) types += type;
  if (std::ranges::none_of(path.back()->children, IsCurve)) types += "DC";
  return types;
}

std::optional<double> NumberOf(std::string_view text) {
  const auto number = ScanNumber<double>(text);
  // ScanNumber takes what it reads off the front of the text, so anything left over, as in "12x",
  // means that the whole was no number.
  return text.empty() ? number : std::nullopt;
}

std::string Format(const Content& content) {
  // Catches the combiner, whose index 3 is past the table, and also a variant left without a
  // value, for which std::visit would throw.
  if (content.index() >= kStoredKinds.size()) return {};
  json file = std::visit(
      [](const auto& data) {
        if constexpr (Fielded<std::remove_cvref_t<decltype(data)>>) return Written(data);
        // Needed only to compile, since the visitor must return json for each alternative; the
        // check above keeps the combiner out.
        return json();
      },
      content);
  // Added after the fields, so a structure listed in kStoredKinds must not use these two keys
  // itself.
  file["type"] = kStoredKinds[content.index()].type;
  file["version"] = kVersion;
  // Bytes that are not valid UTF-8 become replacement characters; by default dump would throw on
  // them.
  return file.dump(-1, ' ', false, json::error_handler_t::replace);
}

Status Parse(std::string_view bytes, Content& content) {
  const json file = JsonFromText(std::string(bytes)).value_or(nullptr);
  if (!file.is_object()) return Damaged;
  // A file without a version is read like a current one. The version is checked before the type,
  // so that a newer file with an unknown type answers NewerVersion and not Damaged.
  if (const auto version = file.find("version"); version != file.end()) {
    if (!version->is_number_integer()) return Damaged;
    if (*version > kVersion) return NewerVersion;
  }
  const auto type = file.find("type");
  if (type == file.end()) return Damaged;
  const auto kind =
      std::ranges::find_if(kStoredKinds, [&](const auto& stored) { return *type == stored.type; });
  return kind == kStoredKinds.end() ? Damaged : kind->parse(file, content);
}

namespace {

// What solid is in a column of tone values. Nothing when these are neither of the three.
std::optional<double> FindSolid(const std::vector<std::array<double, 2>>& pairs, int column) {
  constexpr double kMostPercent = 110, kByte = 255;  // tints can measure darker than solid
  double most = 0;
  for (const auto& pair : pairs) most = std::max(most, pair[column]);
  if (most == kByte) return kByte;
  if (most > kMostPercent) return std::nullopt;
  return most > 1 ? 100 : 1;
}

}  // namespace

std::optional<std::vector<std::array<double, 2>>> ParsePairs(std::string_view text, int skippedLines,
                                                             char separator, std::string& fault) {
  constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";  // spreadsheets write it
  // Left in place, the mark would stick to the first word and spoil the first number.
  if (text.starts_with(kByteOrderMark)) text.remove_prefix(kByteOrderMark.size());
  std::vector<std::array<double, 2>> pairs;
  Lines lines(text);
  for (std::string_view line; lines.Next(line);) {
    if (lines.Number() <= skippedLines) continue;

    std::string words(line);
    std::ranges::replace_if(
        words, [&](char c) { return c == separator || c == '\t'; }, ' ');
    words = normstr(words);
    if (words.empty()) continue;
    const std::string_view first = std::string_view(words).substr(0, words.find(' '));
    // With a single word, `first` is the whole text and substr at its end gives an empty view
    // instead of throwing.
    const auto input = NumberIn(first), output = NumberIn(std::string_view(words).substr(first.size()));
    if (!input || !output) {
      fault = "line " + std::to_string(lines.Number()) + " does not hold two numbers: " + ToUtf8(line);
      return std::nullopt;
    }
    pairs.push_back({*input, *output});
  }
  // Set ahead for both failures below, so it also holds a text after success; the returned
  // optional alone tells whether it counts.
  fault = pairs.empty() ? "holds no numbers" : "the numbers are neither percents, from 0 to 1, nor bytes";
  if (pairs.empty()) return std::nullopt;
  // Each column is judged by itself: inputs up to 100 stay untouched while outputs up to 1 are
  // scaled, 0.5 becoming 50.
  for (const int column : {0, 1}) {
    const auto solid = FindSolid(pairs, column);
    if (!solid) return std::nullopt;
    if (*solid != 100)
      for (auto& pair : pairs) pair[column] *= 100 / *solid;
  }
  return pairs;
}

}  // namespace Mavel
