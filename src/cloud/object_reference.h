#pragma once

#include <nlohmann/json_fwd.hpp>
#include <set>
#include <span>
#include <string>

#include "tqor/cloud_objects.h"

class TLibrary;

// How shared objects name each other. Whoever publishes one asks here; the answers are in the stores above,
// so the functions are defined in exchange/object_reference.cpp.

namespace TQor {

// How an object that is published names others that it needs, without those that no repository has. For ink
// books that the library lacks, the repository is asked for standard ones: hold no lock.
nlohmann::json MakeCloudObjectReferences(const TLibrary& library, const std::set<std::string>& names,
                                         Cloud::ColorObjectType type);

// What published objects say of their inks: the references to their books, and the names that people read.
nlohmann::json MakeInkBookReferences(const TLibrary& library, std::span<const InkInfo> inks);
nlohmann::json MakeInkList(const TLibrary& library, std::span<const InkInfo> inks);

}  // namespace TQor
