#pragma once

#include <string>
#include <vector>

#include "cloud/tcloudapi.h"

class TLibrary;

namespace TQor::Cloud {

// What a repository has, and how the copy of a library compares. A copy of another object that has the same
// name counts as none.

// By the name that the repository has: hosts may leave out the extension of a curve.
TColorObjectTypeNameAndUBA WithWholeName(const TLibrary& library, TColorObjectTypeNameAndUBA key);

// Without an object when there is none.
TColorObjectInfoWithLocalState FindRepositoryObject(const TLibrary& library,
                                                    const TColorObjectTypeNameAndUBA& key);
// Of one account, or of all that the user can read when it is empty. Empty when the repository fails.
std::vector<TColorObjectInfoWithLocalState> ListRepositoryObjects(const TLibrary& library,
                                                                  ColorObjectType type,
                                                                  const std::string& accountId);

// ---- screens, of which libraries keep none ----
Outcome<PublishResult> PublishScreen(const TLibrary& library, const TColorObjectTypeNameAndUBA& key,
                                     const std::string& mnemonics, const Progress& progress);
// By the identifier, when there is one, whatever the name.
DeleteResult DeleteScreen(const TLibrary& library, const TColorObjectTypeNameAndUBA& key,
                          const std::string& nodeId);

}  // namespace TQor::Cloud
