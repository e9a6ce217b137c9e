#pragma once

#include <nlohmann/json_fwd.hpp>
#include <span>
#include <vector>

#include "ink/inkcolours.h"
#include "ink/trealink.h"

namespace TQor::InkBook {

// The tints of an ink as books keep them: an object of two texts, "tint" with the percentages and "spec" with
// the spectra. Two characters stand for a number: a percentage with one decimal, a reflectance with three.
// Dark inks print other colours without more of them. A third text, "fine", brings both to ten decimals of 1;
// it may be missing, as other programs don't write it.

nlohmann::json TintsToJson(std::span<const TRealInk::Tint> tints);
nlohmann::json TintsOnWhiteToJson(std::span<const TRealInk::Tint> tints);  // without grey and black

// Only the tints that are there whole; none of anything else.
std::vector<TRealInk::Tint> TintsFromJson(const nlohmann::json& stored);
std::vector<TintOnWhite> TintsOnWhiteFromJson(const nlohmann::json& stored);

// As they come back.
double RoundReflectance(double value);
double GetPercentage(const TRealInk::Tint& tint);

}  // namespace TQor::InkBook
