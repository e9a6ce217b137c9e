#pragma once

#include <memory>

#include "devicelink/link_pixels.h"

enum class BlackAlone;
struct TProcLinkPar;

// The same refinement of what a press prints, by which the colours that the link keeps clean stay clean, and
// solids of single inks solid. The link leads from the press to itself; with `BlackAlone::kept` black is one
// of these colours. The refinement has to be prepared; images have 0 for no ink and 255 for solid. Null when
// a colour fails.
std::shared_ptr<const LinkConverter> KeepCleanColours(std::shared_ptr<const LinkConverter> refinement,
                                                      const TProcLinkPar& par, BlackAlone black);
