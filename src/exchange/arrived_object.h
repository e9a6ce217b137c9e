#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "tqor/referenced_objects.h"

class TLibrary;

namespace TQor {

// An object that a download has brought along, read and checked but not yet in the library.
struct ArrivedObject {
  // In the place of the local object, whose holders go on with it. A book keeps its other inks. False, with
  // nothing changed, when that fails.
  std::function<bool()> store;
  // After it was stored: the library is as it was.
  std::function<void()> takeBack;
};

// Nothing for a damaged stream, and for a name that the library cannot store. The stream is needed as long as
// the object.
std::optional<ArrivedObject> ReadArrivedObject(const std::shared_ptr<TLibrary>& library,
                                               const ReferencedObjectInfo& info, const std::string& stream);

}  // namespace TQor
