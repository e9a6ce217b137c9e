/*
 * Translates rendering intents to names and back, and lists those for all processes and those for
 * ICC profiles. The lists go out through HandOver as a count and a pointer, without a copy.
 */
#include "tqor/rendering.h"

#include "api/exported.h"
#include "library/rendering_intents.h"

using TQor::RenderingIntent;

namespace {

// The host gets a pointer into the list itself, so it mustn't release it, and the storage behind
// the span has to outlast its use. If either place is missing, neither is written.
template <class Value>
void HandOver(std::span<const Value> list, int* count, const Value** values) {
  if (!count || !values) return error_mess_fl("The lists of rendering intents need a place for both answers");
  *count = static_cast<int>(list.size());
  *values = list.data();
}

}  // namespace

const char* TQor_MatchId2MatchName(RenderingIntent intent) {
  const char* const name = GetNameOfIntent(intent);
  // The error is reported and null is still returned, so callers have to check for it.
  if (!name) error_mess_fl("TQor_MatchId2MatchName : Invalid MatchID");
  return name;
}

RenderingIntent TQor_MatchName2MatchId(const char* name) {
  const auto intent = FindIntent(View(name));
  if (!intent) error_mess_fl("TQor_MatchName2MatchId : Invalid MatchName");
  // An unknown name gives None after the error is reported.
  return intent.value_or(RenderingIntent::None);
}

void TQor_GetZelQorMatches(int* count, const RenderingIntent** intents) {
  HandOver(GetIntentsOfAllProcesses().intents, count, intents);
}

void TQor_GetZelQorMatchNames(int* count, const char* const** names) {
  HandOver(GetIntentsOfAllProcesses().names, count, names);
}

void TQor_GetICCMatches(int* count, const RenderingIntent** intents) {
  HandOver(GetIntentsOfProfiles().intents, count, intents);
}

void TQor_GetICCMatchNames(int* count, const char* const** names) {
  HandOver(GetIntentsOfProfiles().names, count, names);
}
