#pragma once

#include <vector>

#include "tqor/devicelink.h"

class TColTransf;
struct InkChoice;
struct LinkEncoding;

// What a strategy asks of every link that it makes: its light, its limits, and how these colours become inks.
// An empty mask leaves all inks free.
TQor::ProcLinkPar MakeLinkPar(const TColTransf& strategy, const InkChoice& choice,
                              const LinkEncoding& encoding, std::vector<bool> inkMask);
