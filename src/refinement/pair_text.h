#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "refinement/refinement_pair.h"
#include "tqor/refinement.h"

struct RdbTopic;
class TopicText;

// ---- in files of refinements: a topic for each colour, "Pair_0" and so on ----

void WriteToRdb(const TRefinementPair& pair, RdbTopic& topic);
// Whether measurements are within tolerance is judged anew by the rules. Nothing for a damaged topic.
std::optional<TRefinementPair> ReadPair(const RdbTopic& topic, int inks, const RefinementRules& rules);

void WritePairs(const std::vector<TRefinementPair>& pairs, TopicText& file);
// Nothing when one of them is missing or damaged.
std::optional<std::vector<TRefinementPair>> ReadPairs(const TopicText& file, int count, int inks,
                                                      const RefinementRules& rules);

// ---- in reports and logs: lines without a line end ----

std::string ReportHeader(std::string_view inkLetters);
// The inks of the first round, and how far the last measurement is off.
struct ReportedPair {
  std::string row;
  std::optional<double> difference;  // nothing without a measurement
};
ReportedPair ReportRow(const TRefinementPair& pair, TQor::DifferenceFunction difference);
// The input, what is printed for it, and what was decided.
std::string ActionText(const TRefinementPair& pair);

// ---- for hosts ----

TQor::TProcRefinementPairHistory GetHistory(const TRefinementPair& pair);
// Of those colours that have one.
std::vector<TQor::TProcRefinementPairHistory> GetHistories(const std::vector<TRefinementPair>& pairs);
