#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "tqor/rendering.h"

// What colour strategies can be set to. The numbers stand in stored files.
namespace TQor {

// Where the device link for process inks comes from: a stored one by name; made from the settings; or the
// same, but stored for the strategy alone, under its name where that is free.
enum class ColTransfDeviceLinkPolicy : std::int32_t { Named = 0, FromSettings = 1, Cached = 2 };

// What single inks are to match: their appearance, or their measured solids.
enum class ColTransfMatch : std::int32_t { Inks = 0, Solids = 1 };

// Whether the inks of a special ink book are converted by one of its tables.
enum class ColTransfPantoneOption : std::int32_t { ConversionTable = 0, OutputProfile = 1 };

// Where tints come from of inks of which only the solid is known: from the ink, or from tints of its
// converted solid.
enum class UnprofiledInksTintBehavior : std::int32_t { OfInk = 1, OfDestination = 2 };

// How a strategy puts one ink into the output. Each kind of strategy offers some of them.
enum class ColTransfInkOption : std::int32_t {
  Default = 0,  // whatever the strategy chooses
  ConversionTable = 2,
  OutputProfile = 3,
  CustomValues = 4,
  KeepInOutput = 6,  // as a channel of its own
  DoNotProof = 8,
  SmallestDeltaE = 9,
  RefinedOutputProfileValues = 10,
  BestMatch = 11,
  StabilizedColorBuild = 12,
  DigitalOutputProfile = 13,
  RefinedOnThePress = 14
};

// Which inks with an option of their own are converted anew after a change: none, those that the strategy
// converted, those with values of the user, too, or all.
enum class ColTransfRecalculateAdvItem : std::int32_t { None = 0, Converted = 1, WithValues = 2, All = 3 };

enum class ColTransfNeedsConvert : std::int32_t { None = 0, Some = 1, All = 2 };

// What becomes of the CMYK policies when the processes of a strategy change.
struct ColTransfProfileUpdateSettings {
  // Keep them, follow a change of the inks, derive them from the new destination, or take the one below.
  enum : std::int32_t { Keep = 0, FollowInks = 1, FromDestination = 2, Set = 3 };

  std::int32_t Mode = Keep;
  TQor::CmykPolicy CmykPolicy = TQor::CmykPolicy::Off;
  bool UseCmykPolicy = false;  // else Set keeps them, too
};

}  // namespace TQor
