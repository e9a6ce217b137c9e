#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "devicelink/tproc_link.h"
#include "tqor/devicelink.h"

class InkConverter;
struct InkChoice;

// What a strategy asks of every link that it makes: its light, its limits, and how these colours become inks.
// An empty mask leaves all inks free.
TQor::ProcLinkPar MakeLinkPar(const InkConverter& converter, const InkChoice& choice,
                              std::vector<bool> inkMask);

// Holds the last links that were used, so that their factory finds them.
void Remember(std::vector<std::shared_ptr<TProcLink>>& recent, const std::shared_ptr<TProcLink>& link);

// As TProcLink::MakeAcceleration, while a host hears of it and may stop it.
enum class LinkTables { made, stopped, outOfMemory, failed };
LinkTables MakeLinkTables(TProcLink& link, const TProcLink::Progress& progress);
inline constexpr const char* kStoppedByHost = "The preparation of the job was canceled.";

// The bytes that a link prints without ink; none when it fails.
std::vector<std::uint8_t> PrintPaper(TProcLink& link, TProcLink::Use use);
