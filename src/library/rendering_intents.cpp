#include "library/rendering_intents.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "platform/text/fold.h"

using TQor::RenderingIntent;

namespace {

constexpr RenderingIntent kOfAll[] = {RenderingIntent::Relative, RenderingIntent::Absolute};
constexpr const char* kNamesOfAll[] = {"Relative Colorimetric", "Absolute Colorimetric"};

constexpr RenderingIntent kOfProfiles[] = {RenderingIntent::Perceptual, RenderingIntent::Relative,
                                           RenderingIntent::Saturation, RenderingIntent::Absolute};
constexpr const char* kNamesOfProfiles[] = {"Perceptual", "Relative Colorimetric", "Saturation",
                                            "Absolute Colorimetric"};

constexpr std::pair<RenderingIntent, std::string_view> kBackgroundNames[] = {
    {RenderingIntent::Relative, "No Background"}, {RenderingIntent::Absolute, "Background"}};

}  // namespace

NamedIntents GetIntentsOfAllProcesses() { return {kOfAll, kNamesOfAll}; }
NamedIntents GetIntentsOfProfiles() { return {kOfProfiles, kNamesOfProfiles}; }

const char* GetNameOfIntent(RenderingIntent intent) {
  const auto* const found = std::ranges::find(kOfProfiles, NormalizeRenderingIntent(intent));
  return found != std::end(kOfProfiles) ? kNamesOfProfiles[found - kOfProfiles] : nullptr;
}

std::optional<RenderingIntent> FindIntent(std::string_view name) {
  const auto isIt = [=](std::string_view known) { return EqualsCi(known, name); };
  const auto* const found = std::ranges::find_if(kNamesOfProfiles, isIt);
  if (found != std::end(kNamesOfProfiles)) return kOfProfiles[found - kNamesOfProfiles];
  for (const auto& [intent, known] : kBackgroundNames)
    if (isIt(known)) return intent;
  return std::nullopt;
}
