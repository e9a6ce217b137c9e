#pragma once

#include <functional>
#include <memory>
#include <string>

#include "tqor/referenced_objects.h"

class TLibrary;

namespace TQor {

// Stores an object that a download has brought along, read and checked before, in the place of the local one,
// whose holders go on with it. A book keeps its other inks. It answers how to get the library as it was; an
// empty function, with nothing changed, when that fails. Whoever calls either has locked the loading of the
// library.
using TakeBack = std::function<void()>;
using ArrivedObject = std::function<TakeBack()>;

// Empty for a damaged stream, and for a name that the library cannot store. The stream is needed as long as
// the object.
ArrivedObject ReadArrivedObject(const std::shared_ptr<TLibrary>& library, const ReferencedObjectInfo& info,
                                const std::string& stream);

}  // namespace TQor
