#pragma once

#include <memory>

#include "exchange/shared_kind.h"

class TInkBookJsonFactory;

// Each kind stands in a source file of its own, named after it.
namespace TQor::Cloud {

std::unique_ptr<const SharedKind> MakeSharedCurves(TLibrary& library, ColorObjectType type);
std::unique_ptr<const SharedKind> MakeSharedInkBooks(std::shared_ptr<TInkBookJsonFactory> books);
std::unique_ptr<const SharedKind> MakeSharedInkLimitations(TLibrary& library);
std::unique_ptr<const SharedKind> MakeSharedProfiles(TLibrary& library);
std::unique_ptr<const SharedKind> MakeSharedStrategies(TLibrary& library);

}  // namespace TQor::Cloud
