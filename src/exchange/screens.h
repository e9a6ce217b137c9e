#pragma once

#include <string>

#include "cloud/tcloudapi.h"

class TLibrary;

// Screens are in repositories only: libraries keep none.
namespace TQor::Cloud {

using ScreenKey = TColorObjectTypeNameAndUBA;

Outcome<PublishResult> PublishScreen(const TLibrary& library, const ScreenKey& key,
                                     const std::string& mnemonics, const Progress& progress);
// By the identifier, when there is one, whatever the name.
DeleteResult DeleteScreen(const TLibrary& library, const ScreenKey& key, const std::string& nodeId);

}  // namespace TQor::Cloud
