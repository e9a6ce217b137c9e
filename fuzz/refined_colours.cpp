/*
 * Reads colour pairs for two inks from a text, writes them, and reads and writes them again. The
 * two written forms must be the same text. After that the first pair goes through reports and
 * changes, whose results are not checked.
 */
#include <cstdint>
#include <cstdlib>

#include "platform/text/topic_text.h"
#include "refinement/pair_text.h"

// Colours of a refinement that can be read are stored as they are, and can be worked on.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  constexpr int kInks = 2;
  const RefinementRules rules{.tolerance = 0.5};
  const auto file = TopicText::Parse({reinterpret_cast<const char*>(data), size});
  auto pairs = ReadPairs(file, 1, kInks, rules);
  if (!pairs) return 0;
  TopicText stored, again;
  WritePairs(*pairs, stored);
  const auto read = ReadPairs(stored, 1, kInks, rules);
  if (!read) std::abort();
  WritePairs(*read, again);
  if (stored.Format("=") != again.Format("=")) std::abort();

  // A reference, so the calls on `pair` change the element in `pairs`; both texts were compared
  // before that.
  TRefinementPair& pair = pairs->front();
  ReportRow(pair, {});
  ActionText(pair);
  GetHistory(pair);
  TRefinementPair other = pair;
  other.GenerateGridChartAround(9, {}, rules);
  pair.SetMeasurement({50, 0, 0}, rules);
  pair.RevertToPrevious(rules);
  pair.UseInputMeasurement(rules);
  return 0;
}
