#pragma once

#include <string_view>

#include "tqor/referenced_objects.h"

namespace TQor {

// The variants of referenced objects, by the kinds of the objects themselves, and back. What has no
// counterpart is None, Unknown or an empty text.
ReferencedObjectSubType SubTypeOf(const TProc& process);
ReferencedObjectSubType SubTypeOf(const TProcLink& link);
ReferencedObjectSubType SubTypeOf(const TInkBook& book);
ReferencedObjectSubType SubTypeOf(const TInk& ink);
ReferencedObjectSubType SubTypeOf(ColTransfType strategy);

std::string_view ProcessTypeOf(ReferencedObjectSubType subType);
ProcLink::FileType LinkFileTypeOf(ReferencedObjectSubType subType);
InkBookType InkBookTypeOf(ReferencedObjectSubType subType);
ColTransfType StrategyTypeOf(ReferencedObjectSubType subType);

}  // namespace TQor
