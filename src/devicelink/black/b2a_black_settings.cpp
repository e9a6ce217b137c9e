#include "devicelink/black/b2a_black_settings.h"

#include <array>

#include "library/tconfig.h"
#include "library/tlibrary.h"

B2ABlackSettings GetB2ABlackSettings(const TLibrary& library, int mode) {
  const auto config = library.GetConfig();  // empty after the unloading
  const auto get = [&](std::string_view key, const std::array<int, 2>& percentByMode) {
    const int percent = percentByMode.at(mode);
    return config ? config->GetInt("B2A", key, percent, TConfig::Default::own) : percent;
  };
  return {.start = get("kstart", {33, 34}) / 100.0,
          .end = get("kend", {66, 66}) / 100.0,
          .maximumBlack = get("maxk", {0, 0}) != 0,
          .multiComponentTransitionStart = get("multicomponenttransitionstart", {50, 50}) / 100.0};
}
