#pragma once

#include <array>
#include <string_view>

// Where the nodes of shared colour objects lie: directly in the folder of their kind, which lies directly
// below CalibrationRoot(), and before that in "Temp", where they are put together.
namespace Cloud {

struct Kind {
  std::string_view folder, type;  // of its nodes
  std::string_view part{};        // the type of nodes that lie in such objects alone
};

// By TQor::Cloud::ColorObjectType.
inline constexpr std::array<Kind, 9> kKinds{{{"InkBooks", "Color:InkBook", "Color:Ink"},
                                             {"Profiles", "Color:Profile"},
                                             {"Strategies", "Color:Strategy"},
                                             {"InkLimitations", "Color:InkLimitation"},
                                             {"DotGainCurves", "Calibration:DotGainCurve"},
                                             {"ReferenceCurves", "Calibration:ReferenceCurve"},
                                             {"CurveStrategies", "Calibration:CurveStrategy"},
                                             {"CalvoraCurveSets", "Calibration:CalvoraCurveSet"},
                                             {"Screens", "Calibration:Screen"}}};
inline constexpr std::string_view kTemporary = "Temp";

bool IsFolderOfObjects(std::string_view name);

// Whether nodes of that type may lie in such a folder, or in an object there. Objects may hold nodes of types
// that are unknown here, but no other objects.
bool BelongsInFolder(std::string_view type, std::string_view folder);
bool BelongsInObject(std::string_view type, std::string_view objectType);

}  // namespace Cloud
