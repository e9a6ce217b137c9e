#include "library/rendering_intents.h"

#include <algorithm>
#include <iterator>
#include <string_view>
#include <utility>

#include "platform/text/fold.h"
#include "platform/text/messages.h"

using TQor::RenderingIntent;

namespace {

constexpr RenderingIntent kOfAll[] = {RenderingIntent::Relative, RenderingIntent::Absolute};
constexpr const char* kNamesOfAll[] = {"Relative Colorimetric", "Absolute Colorimetric"};

constexpr RenderingIntent kOfProfiles[] = {RenderingIntent::Perceptual, RenderingIntent::Relative,
                                           RenderingIntent::Saturation, RenderingIntent::Absolute};
constexpr const char* kNamesOfProfiles[] = {"Perceptual", "Relative Colorimetric", "Saturation",
                                            "Absolute Colorimetric"};

constexpr std::pair<RenderingIntent, const char*> kBackgroundNames[] = {
    {RenderingIntent::Relative, "No Background"}, {RenderingIntent::Absolute, "Background"}};

}  // namespace

const char* TQor_MatchId2MatchName(RenderingIntent intent) {
  const auto found = std::ranges::find(kOfProfiles, NormalizeRenderingIntent(intent));
  if (found != std::end(kOfProfiles)) return kNamesOfProfiles[found - kOfProfiles];
  error_mess_fl("TQor_MatchId2MatchName : Invalid MatchID");
  return nullptr;
}

RenderingIntent TQor_MatchName2MatchId(const char* name) {
  const std::string_view wanted = name ? name : "";
  const auto isWanted = [&](const char* known) { return EqualsCi(known, wanted); };
  const auto found = std::ranges::find_if(kNamesOfProfiles, isWanted);
  if (found != std::end(kNamesOfProfiles)) return kOfProfiles[found - kNamesOfProfiles];
  for (const auto& [intent, known] : kBackgroundNames)
    if (isWanted(known)) return intent;
  error_mess_fl("TQor_MatchName2MatchId : Invalid MatchName");
  return RenderingIntent::None;
}

void TQor_GetZelQorMatches(int* count, const RenderingIntent** intents) {
  *count = std::size(kOfAll);
  *intents = kOfAll;
}

void TQor_GetZelQorMatchNames(int* count, const char* const** names) {
  *count = std::size(kNamesOfAll);
  *names = kNamesOfAll;
}

void TQor_GetICCMatches(int* count, const RenderingIntent** intents) {
  *count = std::size(kOfProfiles);
  *intents = kOfProfiles;
}

void TQor_GetICCMatchNames(int* count, const char* const** names) {
  *count = std::size(kNamesOfProfiles);
  *names = kNamesOfProfiles;
}
