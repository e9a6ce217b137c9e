#pragma once

#include <map>
#include <vector>

#include "separation/ink_groups.h"
#include "separation/txyz2devmcmethod.h"

// Groups of inks whose overprints were measured together, and which of them a request is for.
class MeasuredGroups {
 public:
  using SubMethod = TXYZ2DevMcMethod::SubMethod;
  using InkChoice = TXYZ2DevMethod::InkChoice;

  MeasuredGroups(int channels, std::vector<SubMethod> main, std::vector<SubMethod> extra,
                 TQor::InkSet inkSet);

  // In the order in which they have their turn.
  std::vector<const InkGroup*> Choose(const InkChoice& inks) const;

  std::vector<const InkGroup*> GetMain() const;

  // The main groups come first. Null for a wrong index.
  const InkGroup* Get(int index) const;
  int Find(std::span<const TQor::InkSetInk> inks) const;  // -1 for none
  int GetInkChannel(TQor::InkSetInk ink) const;           // -1 for none

 private:
  struct Measured {
    InkGroup group;
    std::vector<int> channels;
    bool isExtra;

    std::ptrdiff_t CountInks() const;
  };

  bool KeepsChoice(const Measured& group, const std::vector<bool>& excluded) const;
  bool IsSubMethodAllowed(const Measured& group, const InkChoice& inks,
                          const std::vector<bool>& excluded) const;
  bool MissesHues(std::span<const Measured* const> groups, const std::vector<bool>& excluded) const;
  bool IsFree(const Measured& group, TQor::InkSetInk ink) const;

  const int channels_;
  std::vector<Measured> groups_;
  std::map<TQor::InkSetInk, int> inkChannels_;
};

// Which channels a request leaves out. The first four always print.
std::vector<bool> FindExcluded(const TXYZ2DevMethod::InkChoice& inks, int channels);
