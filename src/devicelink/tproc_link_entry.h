#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/text/topic_text.h"
#include "tqor/kinds.h"

class TLibrary;
class TProc;
class TProcLink;

// The name under which a library finds the process of a stored link again.
const std::string& StoredName(const TProc& proc);
// The same, spelled so if it is that name.
const std::string& StoredName(const TProc& proc, const std::string& spelling);
// Whether a stored link of the process finds it when the library is opened again.
bool CanBeFoundAgain(const TProc& proc);

// What older programs make black in unified links by. They look for it in files, and take an equal link
// alone.
struct OldBlackSettings {
  double end = 0.66, start = 0.33;
  bool isMaximum = false;
  double extraInkTransition = 0.5;
};

// Tells what the library lacks of what a link needs, as the process "House.icc".
void TellLack(std::string_view link, std::string_view thing, std::string_view name);

// The settings of a stored link as the items of a topic, which registries and archives hold.
std::vector<std::pair<std::string, std::string>> GetLinkItems(const TProcLink& link);

// For the settings of a link from elsewhere: it keeps the black-generation preset that it was made with,
// though the library has another one of that name.
void KeepPreset(const TLibrary& library, RdbTopic& topic);

// A link with the settings of the topic and the name that it tells, which has no tables yet. Null, with a
// message, when the library lacks a process, light or preset of it.
std::shared_ptr<TProcLink> MakeLinkOfItems(const TLibrary& library, std::string_view product,
                                           ProcLink::FileType type, const RdbTopic& topic);
