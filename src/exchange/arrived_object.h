#pragma once

#include <memory>
#include <string>

#include "tqor/referenced_objects.h"

class TLibrary;

namespace TQor {

// An object that a download has brought along, read and checked but not yet in the library.
class ArrivedObject {
 public:
  // Null for a damaged stream, and for a name that the library cannot store.
  static std::unique_ptr<ArrivedObject> Read(const std::shared_ptr<TLibrary>& library,
                                             const ReferencedObjectInfo& info, const std::string& stream);
  virtual ~ArrivedObject() = default;

  // In the place of the local object, whose holders go on with it. A book keeps its other inks. False, with
  // nothing changed, when that fails.
  virtual bool Store() = 0;
  // After it was stored: the library is as it was.
  virtual void TakeBack() = 0;
};

}  // namespace TQor
