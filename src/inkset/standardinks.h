#pragma once

#include <span>
#include <string_view>

#include "tqor/colour.h"
#include "tqor/inkinfo.h"

// The inks that ink sets are made of, Cyan to Violet. They are known without any book.

// The first has four of them, the second the others.
inline constexpr std::string_view kStandardInkBooks[] = {"process", "ClassicColors"};
bool IsStandardInkBook(std::string_view book);
// None for other inks.
TQor::InkSetInk FindStandardInk(const TQor::InkInfo& ink);
// The reflectance of the solid on white paper.
std::span<const double, TSpectrum::kCount> GetStandardInkSpectrum(TQor::InkSetInk ink);
