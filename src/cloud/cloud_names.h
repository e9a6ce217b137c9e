#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "tqor/cloud_objects.h"
#include "tqor/kinds.h"

// The words that a repository and the library have for the same thing. Letter case counts unless told.

namespace Cloud {
class Path;
}

namespace TQor {

std::string ColTransfTypeToName(ColTransfType type);  // "Unknown" for others
ColTransfType ColTransfTypeFromName(std::string_view name);
std::string MeasurementConditionToName(MeasurementCondition condition);  // "M0"; "Unknown" without one
MeasurementCondition MeasurementConditionFromName(std::string_view name);

namespace Cloud {

std::string ColorObjectTypeToNodeType(ColorObjectType type);
std::optional<ColorObjectType> NodeTypeToColorObjectType(std::string_view type);
// Where the node of an object lies; names of nodes are in lower case. Without a name, the folder of its type.
::Cloud::Path ColorObjectPath(std::string_view name, ColorObjectType type);

// "1970-01-01T00:00:01.250Z" for 1250, the milliseconds since 1970. 0 for any other text.
std::string FormatIsoDateTime(std::int64_t milliseconds);
std::int64_t ParseIsoDateTime(std::string_view text);

// Of D50, D55, D65 and D75, in any letter case. "CIE Illuminant D50" is a full name; the others that find it,
// "D50" and "CIE D50", are taken by the second only.
std::string CanonicalIlluminantName(std::string_view name);  // empty for others
std::string IlluminantToCloudName(std::string_view name);    // "Unknown" for others

// A repository says "Unknown" where the library has an empty text.
std::string EmptyIfUnknown(std::string_view text);
std::string NameOrUnknown(std::string_view text);

// What the colours of an ink book are given in: "xyz", "lab" or "spec", or else "profile" and its name. A
// repository has one text for both.
std::pair<std::string, std::string> SplitEntranceProfile(std::string_view text);
std::string JoinEntranceProfile(std::string_view kind, std::string_view profile);

}  // namespace Cloud
}  // namespace TQor
