#pragma once

#include <memory>
#include <span>

class TProcLinkGCRPar;

// The sets of black generation that every library has: how a press of usual inks gets its black, from little
// to as much as saves ink, each for 300 and for 260 percent of all inks together.
std::span<const std::shared_ptr<const TProcLinkGCRPar>> GetReadyBlackSets();
