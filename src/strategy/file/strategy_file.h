#pragma once

#include <optional>

#include "platform/files/files.h"
#include "platform/files/paths.h"
#include "platform/text/topic_text.h"
#include "strategy/strategy_settings.h"
#include "tqor/kinds.h"

class TLibrary;

// The newest build of the engine whose strategies this one reads.
inline constexpr int kEngineVersion = 26200;
// Strategies that a repository has, or whose processes or dot-gain curves come from there.
inline constexpr int kFirstWithSharedObjects = 23000, kFirstWithSharedCurves = 26200;

// The file of a strategy, as it was read.
struct StrategyFile {
  TopicText text;
  fs::path path{};
  std::optional<FileState> state{};
  bool isDamaged = false;  // so that nobody can tell what it prints
  bool isCutOff = false;   // one of an earlier version, behind what has to be there

  // Of a file that was read.
  static StrategyFile Parse(std::string_view bytes);
  // Nothing for a file that is missing or empty. Any thread may read.
  static std::optional<StrategyFile> Read(const fs::path& file);

  // What tells whether and how to make the strategy.
  TQor::ColTransfType GetType() const;
  int GetEngineVersion() const;  // the first build of the engine that reads it
};

// What files tell beside the settings.
struct StrategyFacts {
  TQor::ColTransfType type;
  int engineVersion;
  bool needsDeviceLink;      // for process inks
  bool tellsSpecialBlack;    // rather than leave it to what the press asks for
  bool isForStorage = true;  // else for a hash, which leaves out what says nothing about the colours
  // With which the values of all items begin. Behind them these have values for others.
  std::vector<TQor::InkInfo> valueInks{};
};

void WriteSettings(TopicText& file, const StrategySettings& settings, const StrategyFacts& facts);
// What is missing is as a new strategy has it, or as older files mean it. What follows from processes is for
// TColTransf::ReadText: black generation that the file doesn't tell is None, special books have only the name
// of their table, and items may have options that the kind doesn't offer.
StrategySettings ReadSettings(const TopicText& text, TQor::ColTransfType type, const TLibrary& library);

// Names the light when the library has another one than that whose name the file tells. Empty for the same,
// for a missing one, and for older files.
std::string TellOtherLight(const TLibrary& library, const StrategySettings& settings);
