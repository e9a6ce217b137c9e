#pragma once

#include <functional>
#include <span>
#include <string_view>

#include "tqor/inkinfo.h"

class TLibrary;

// What a press gets of the inks that a chart asks for, where something between them takes some away. Device
// values, also in place. From any thread.
using PrintedInks = std::function<void(std::span<const double> asked, std::span<double> printed)>;

// Through the ink limitation of that name; empty when there is none for such inks. Ink limitations stand
// above the charts, and define the function in inklimit/inklimit_link.cpp.
PrintedInks FindPrintedInks(const TLibrary& library, std::string_view inkLimitation,
                            std::span<const TQor::InkInfo> inks);
