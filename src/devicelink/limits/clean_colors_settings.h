#pragma once

#include <set>
#include <string>
#include <string_view>
#include <utility>

struct RdbTopic;
class TopicText;

// Which colours a device link keeps clean, so that no other ink gets into them: inks printed alone, and pairs
// of inks. Inks are told by their number.
class TCleanColorsSettings {
 public:
  using Pair = std::pair<int, int>;  // (0, 1) and (1, 0) are two entries

  TCleanColorsSettings() = default;
  // Cyan, magenta and yellow with their overprints, as far as the number of inks goes.
  explicit TCleanColorsSettings(int inks);

  const std::set<int>& GetPrimaries() const { return primaries_; }
  const std::set<Pair>& GetSecondaries() const { return secondaries_; }
  bool IsEmpty() const { return primaries_.empty() && secondaries_.empty(); }
  bool operator==(const TCleanColorsSettings&) const = default;

  void AddPrimary(int ink) { primaries_.insert(ink); }
  void AddSecondary(int first, int second) { secondaries_.emplace(first, second); }

  // "0 1 2 " and "1-0 2-0 2-1 ". Reading adds what the text holds, up to the first thing that is no entry.
  std::string PrimariesToString() const;
  std::string SecondariesToString() const;
  void PrimariesFromString(std::string_view text);
  void SecondariesFromString(std::string_view text);

  // The items of a strategy's topic, which exists. Reading adds them, too. Both answer 0.
  int ReadRdb(const TopicText& strategy, std::string_view topic);
  void WriteRdb(RdbTopic& topic) const;

 private:
  std::set<int> primaries_;
  std::set<Pair> secondaries_;
};
