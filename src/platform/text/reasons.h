#pragma once

#include <cstddef>
#include <span>
#include <string>
#include <string_view>

// Why a call of the host did nothing: the errors and warnings of the thread that called.

// All since it last asked, a line each; of more than 100 the first and the last ones.
std::string TakeReasons();
// How many it has ever had.
std::size_t CountReasons();
// Those that came after so many, for an answer that tells them, too. They are not taken.
std::string ReasonsSince(std::size_t count);
// For the error list, which tells each message here.
void KeepReason(const std::string& text);

// Tells which other one may be meant: 'There is no process "Press"; there is "Press.icc".' A place stands
// behind the name: ' in the book "Spots"'.
std::string ThereIsNo(std::string_view thing, std::string_view name, std::span<const std::string> known,
                      std::string_view place = {});
