#pragma once

#include <memory>
#include <string_view>

#include "exchange/shared_object.h"

class TInkBookJsonFactory;

// Each type stands in a source file of its own, named after it. The library may lack an object of that name.
namespace TQor::Cloud {

using Library = std::shared_ptr<TLibrary>;
std::unique_ptr<SharedObject> MakeSharedCurve(const Library& library, std::string_view name, CurveType type);
std::unique_ptr<SharedObject> MakeSharedInkBook(std::shared_ptr<TInkBookJsonFactory> books,
                                                std::string_view name);
std::unique_ptr<SharedObject> MakeSharedInkLimitation(const Library& library, std::string_view name);
std::unique_ptr<SharedObject> MakeSharedProfile(const Library& library, std::string_view name);
std::unique_ptr<SharedObject> MakeSharedStrategy(const Library& library, std::string_view name);

}  // namespace TQor::Cloud
